#include "ilc/opt/flow/place_fetches.h"

#include "ilc/ir/dominators.h"
#include "ilc/opt/dead_code.h"
#include "ilc/opt/memory/share_accesses.h"
#include "ilc/opt/values/number_values.h"

namespace ilc {
namespace {

bool IsFetch(const IRInst* inst) {
  return inst->destType == RegR && inst->Has<FetchPayload>() && !inst->Data<FetchPayload>().uavResource &&
         !HasEffect(inst);
}

class FetchPlacer {
 public:
  explicit FetchPlacer(CFG* cfg)
      : cfg_(cfg),
        dominators_(cfg),
        depth_(&cfg->compiler->passArena),
        sources_(&cfg->compiler->passArena),
        moved_(&cfg->compiler->passArena, 16) {
    depth_.Assign(cfg->numBlocks, 0);
    sources_.Assign(static_cast<uint32_t>(cfg->numInsts), 0);
  }

  // Returns how many samples now come before the ifs in which they stood.
  int Run(bool hoists) {
    FindDepths();
    FindSources();
    const int hoisted = hoists ? Hoist() : 0;
    Sink();
    return hoisted;
  }

 private:
  // What a value depends on. Both together differ from pixel to pixel.
  enum Source : uint8_t { Fetched = 1, Interpolated = 2 };

  bool IsAlways(const Block* block) const { return depth_.begin()[block->id] == 0; }
  uint8_t& SourcesOf(const IRInst* inst) { return sources_[inst->id]; }

  // How many ifs, loops and subroutines are around a block.
  void FindDepths() {
    uint32_t depth = 0;
    for (const Block* block : cfg_->blocks) {
      depth -= block->IsIfFooter() || block->Is(BlockKind::PostLoopFooter) || block->Is(BlockKind::SubrExit);
      depth_[block->id] = depth;
      depth += block->IsIfHeader() || block->IsLoopHeader() || block->IsSubrEntry();
    }
  }

  void FindSources() {
    sc::Vector<const IRInst*> work(&cfg_->compiler->passArena, 64);
    const auto add = [&](const IRInst* inst, uint8_t sources) {
      if ((SourcesOf(inst) | sources) == SourcesOf(inst)) return;
      SourcesOf(inst) |= sources;
      work.push_back(inst);
    };
    for (const Block* block : cfg_->blocks)
      for (const IRInst* inst : block->insts) {
        if (inst->Is(Attr::TexSample)) add(inst, Fetched);
        if (inst->Is(Attr::LoadInterp)) add(inst, Interpolated);
      }
    while (!work.empty()) {
      const IRInst* inst = work.pop_back();
      for (const Operand* use = inst->readers().first(); use; use = use->NextReader())
        add(use->reader(), SourcesOf(inst));
    }
  }

  // ---- samples that need their neighbours ----

  int Hoist() {
    int count = 0;
    for (Block* block : cfg_->blocks) {
      // Functions stand behind the program, but run within it.
      if (block->IsSubrEntry()) break;
      if (IsAlways(block)) {
        if (block->Is(BlockKind::Simple) || block->Is(BlockKind::Entry)) before_ = block;
        continue;
      }
      for (IRInst *inst = block->insts.First(), *next; inst; inst = next) {
        next = inst->Next();
        if (!inst->Is(Attr::NeedsDerivatives) || !IsFetch(inst) || (block->loopDepth > 0 && FeedsPhi(inst)))
          continue;
        moved_.clear();
        if (!Collect(inst, block)) continue;
        ++count;
        for (IRInst* each : moved_) {
          each->Remove();
          before_->AppendBeforeControl(each);
        }
      }
    }
    return count;
  }

  static bool FeedsPhi(const IRInst* inst) {
    for (const Operand* use = inst->readers().first(); use; use = use->NextReader())
      if (use->reader()->op() == IrPhi) return true;
    return false;
  }

  // With all that it is computed from in its block, inputs first. False: something can't leave.
  bool Collect(IRInst* inst, const Block* block) {
    constexpr uint32_t kMost = 32;
    if (moved_.Contains(inst)) return true;
    if (moved_.size() == kMost || (!IsPure(inst) && !IsFetch(inst))) return false;
    for (int i = 1; i <= inst->NumInputs(); ++i) {
      IRInst* def = inst->GetParm(i);
      if (def && !dominators_.Dominates(def->block, before_) && (def->block != block || !Collect(def, block)))
        return false;
    }
    moved_.push_back(inst);
    return true;
  }

  // ---- fetches for one path ----

  void Sink() {
    for (Block* block : cfg_->blocks) {
      if (!IsAlways(block)) continue;
      for (IRInst *inst = block->insts.Last(), *next; inst; inst = next) {
        next = inst->Prev();
        if (!IsFetch(inst)) continue;
        Block* path = PathFor(inst);
        if (!path || (inst->Is(Attr::NeedsDerivatives) && !GetsAllPixels(path))) continue;
        inst->Remove();
        path->InsertAfterPhis(inst);
      }
    }
  }

  // The block in an if that all readers lie behind; null: there is none, or some lanes come there anyway.
  Block* PathFor(const IRInst* inst) const {
    Block* path = nullptr;
    for (const Operand* use = inst->readers().first(); use; use = use->NextReader()) {
      const IRInst* reader = use->reader();
      Block* place = reader->block;
      if (place->IsSubrEntry()) return nullptr;
      if (reader->op() == IrPhi) place = place->predecessors[reader->IndexOf(*use) - 1];
      path = dominators_.FindLCA(path, place);
      if (!path) return nullptr;
    }
    while (path && path->successors.size() > 1)
      path = path->predecessors.empty() ? nullptr : path->predecessors[0];
    if (!path || IsAlways(path) || path->loopDepth > 0 || !path->Is(BlockKind::Simple)) return nullptr;
    const Block* header = path;
    while (header && !header->IsIfHeader()) header = header->dom.parent;
    if (!header) return nullptr;
    const uint8_t sources = sources_.begin()[header->ifRegion->condition->id];
    return sources == (Fetched | Interpolated) ? nullptr : path;
  }

  // Whether the ifs around a block are decided by what is the same for all.
  bool GetsAllPixels(const Block* block) {
    while (!IsAlways(block)) {
      block = block->dom.parent;
      if (!block ||
          (block->IsIfHeader() ? !IsSameForAll(block->ifRegion->condition) : !block->Is(BlockKind::Simple)))
        return false;
    }
    return true;
  }

  bool IsSameForAll(IRInst* condition) {
    constexpr uint32_t kMost = 32;
    moved_.clear();
    moved_.push_back(condition);
    for (uint32_t next = 0; next < moved_.size(); ++next) {
      IRInst* inst = moved_[next];
      if (next == kMost) return false;
      if (inst->IsLoadConst() || inst->op() == IrMemInit || inst->destType == RegB) continue;
      if (inst != condition && !IsPure(inst)) return false;
      for (int i = 1; i <= inst->NumInputs(); ++i) {
        if (!inst->GetParm(i)) return false;
        if (!moved_.Contains(inst->GetParm(i))) moved_.push_back(inst->GetParm(i));
      }
    }
    return true;
  }

  CFG* const cfg_;
  Dominators dominators_;
  sc::Vector<uint32_t> depth_;   // by block id
  sc::Vector<uint8_t> sources_;  // by instruction id
  sc::Vector<IRInst*> moved_;
  Block* before_ = nullptr;  // the last one that all lanes come by
};

}  // namespace

void PlaceFetches(CFG* cfg) {
  if (cfg->shaderType != ShaderType::Pixel || cfg->compiler->options.IfConversion() == 3) return;
  cfg->ComputeLoopDepths();
  FindDominators(cfg);
  if (FetchPlacer(cfg).Run(!cfg->compiler->OptFlagIsOn(sc::SCFLAG_KEEP_SAMPLES)) < 2) return;
  // Both parts of an if may have had the same one.
  NumberValues(cfg);
  ShareFetches(cfg);
}

}  // namespace ilc
