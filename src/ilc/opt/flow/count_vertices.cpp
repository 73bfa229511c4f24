// The vertices that a geometry program makes on its way to each block: the fewest and the most.
//
// An if asks before each vertex whether there is still room (il2ir/geometry.cpp). Vertices that it turns away
// count here, too: there is room as long as fewer than the most were tried.
#include "ilc/opt/flow/count_vertices.h"

#include <algorithm>

#include "ilc/opt/flow/dead_branches.h"
#include "ilc/opt/values/trace.h"

namespace ilc {
namespace {

struct Count {
  static constexpr uint32_t kAny = ~0u;

  void Add(uint32_t vertices) {
    fewest += vertices;
    if (most != kAny) most += vertices;
  }

  uint32_t fewest;
  uint32_t most;
};

bool MakesVertex(const IRInst* inst) { return inst->op() == IrEmit || inst->op() == IrEmitThenCut; }

bool AsksForRoom(const Block* block) {
  return block->IsIfHeader() && block->ifRegion->condition->Has<ComparePayload>() &&
         block->ifRegion->condition->Data<ComparePayload>().forVertex;
}

uint32_t TriesIn(const Block* block) {
  if (AsksForRoom(block)) return 1;
  if (block->predecessors.size() == 1 && AsksForRoom(block->predecessors[0])) return 0;
  uint32_t count = 0;
  for (const IRInst* inst : block->insts) count += MakesVertex(inst);
  return count;
}

class VertexCounter {
 public:
  explicit VertexCounter(CFG* cfg)
      : cfg_(cfg),
        tries_(&cfg->compiler->passArena, cfg->numBlocks),
        counts_(&cfg->compiler->passArena, cfg->numBlocks),
        loops_(&cfg->compiler->passArena, 16) {}

  // Whether a test was decided.
  bool Run() {
    FindLoops();
    bool changed = false;
    for (Block* block : cfg_->blocks) {
      Count count = CountBefore(block);
      if (AsksForRoom(block)) changed |= Decide(block->ifRegion->condition, count);
      count.Add(tries_[block->id]);
      counts_[block->id] = count;
    }
    return changed;
  }

 private:
  // Finds the loops that make vertices, which may make any number.
  void FindLoops() {
    sc::Vector<uint32_t> open(&cfg_->compiler->passArena, 16);
    uint32_t all = 0;
    for (const Block* block : cfg_->blocks) {
      if (block->IsLoopHeader()) open.push_back(all);
      all += tries_[block->id] = TriesIn(block);
      if (block->Is(BlockKind::LoopFooter) && open.pop_back() != all)
        loops_.push_back(block->loop->header->id);
    }
    std::sort(loops_.begin(), loops_.end());
  }

  // Blocks stand behind their predecessors but for the way back to a loop's header.
  Count CountBefore(const Block* block) {
    Count count = {Count::kAny, 0};
    for (const Block* from : block->predecessors) {
      if (block->IsLoopHeader() && from == block->loop->footer) continue;
      count.fewest = std::min(count.fewest, counts_[from->id].fewest);
      count.most = std::max(count.most, counts_[from->id].most);
    }
    if (block->predecessors.empty()) count.fewest = 0;
    if (block->IsLoopHeader() && std::binary_search(loops_.begin(), loops_.end(), block->id))
      count.most = Count::kAny;
    cfg_->geometry.countVaries |= count.fewest == 0 && count.most > 0;
    return count;
  }

  bool Decide(IRInst* condition, const Count& count) const {
    const auto limit = static_cast<uint32_t>(cfg_->geometry.maxVertices);
    if (count.most >= limit && count.fewest < limit) return false;
    Konst truth[4];
    std::fill(std::begin(truth), std::end(truth), Konst{Konst::Integer, count.most < limit});
    SetConstArg(condition, 1, truth);
    return true;
  }

  CFG* const cfg_;
  sc::Vector<uint32_t> tries_;  // by block id
  sc::Vector<Count> counts_;    // behind each block, by its id
  sc::Vector<uint32_t> loops_;  // ids of headers
};

// The chip ends a strip with the program. A function may make vertices, so that a cut in front of its call
// stays.
void RemoveLastCuts(CFG* cfg) {
  for (Block* block = cfg->exit; block && !block->IsCall(); block = block->predecessors[0]) {
    for (IRInst *inst = block->insts.Last(), *before; inst; inst = before) {
      before = inst->Prev();
      if (inst->op() == IrEmitThenCut) {
        inst->SetOpCode(IrEmit);
        inst->Mark(InstRoot);
      }
      if (inst->op() == IrEmit) return;
      if (inst->op() != IrCut) continue;
      inst->ReplaceUses(inst->GetParm(1));
      inst->Kill();
    }
    if (block->predecessors.size() != 1 || block->predecessors[0]->successors.size() != 1) return;
  }
}

bool HasOneViewport(const CFG* cfg) {
  Value viewport = {};
  for (const StreamOutput& output : cfg->geometry.outputs) {
    if (output.semantic.usage != UsageViewport || output.channels == 0) continue;
    int channel = 0;
    while (!(output.channels >> channel & 1)) ++channel;
    for (const Block* block : cfg->blocks) {
      for (const IRInst* inst : block->insts) {
        if (inst->op() != IrExportRing || inst->Data<InterfacePayload>().slot != output.slot ||
            inst->Data<InterfacePayload>().stream != output.stream)
          continue;
        const Value value = TraceValue(inst->In(1), channel);
        if (value.kind == Value::Unseen || (viewport.kind != Value::Unseen && viewport != value))
          return false;
        viewport = value;
      }
    }
  }
  return viewport.kind != Value::Unseen;
}

}  // namespace

void CountVertices(CFG* cfg) {
  if (cfg->shaderType != ShaderType::Geometry) return;
  // Other streams have a count of their own when the program doesn't declare them.
  GeometryInfo& geometry = cfg->geometry;
  const bool isOneCount = geometry.declaresStreams || (geometry.streams & (geometry.streams - 1)) == 0;
  if (!isOneCount || !cfg->subroutines.empty())
    geometry.countVaries = geometry.streams != 0;
  else if (VertexCounter(cfg).Run())
    RemoveDeadBranches(cfg);
  RemoveLastCuts(cfg);
  geometry.hasOneViewport = HasOneViewport(cfg);
}

}  // namespace ilc
