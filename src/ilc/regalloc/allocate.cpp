// A result that keeps channels of an earlier one lies in its register. So a copy of these channels is made
// first, under the result's own name. Then the copies' two sides are merged wherever they can share a
// register, which leaves few of them, and the graph of ranges gets its colours. When some find none, they
// move to memory and all begins anew.
#include "ilc/regalloc/allocate.h"

#include <utility>

#include "ilc/groups/clause.h"
#include "ilc/groups/whole_quads.h"
#include "ilc/ir/give_up.h"
#include "ilc/regalloc/color.h"
#include "ilc/regalloc/graph.h"
#include "ilc/regalloc/join_moves.h"
#include "ilc/regalloc/spill.h"

namespace ilc {
namespace {

class Allocator {
 public:
  Allocator(CFG* cfg, const RegisterFile& file)
      : cfg_(cfg), file_(file), memory_(cfg), isShort_(cfg->arena) {}

  void Run() {
    constexpr int kMostAttempts = 50;
    cfg_->ComputeFrequencies();
    BindGroups(cfg_, file_);
    CopyKeptChannels();
    {
      const Ranges ranges(cfg_, file_, &cfg_->compiler->passArena);
      TrimCopies(cfg_, ranges, Liveness(cfg_, ranges, &cfg_->compiler->passArena));
    }
    int attempt = 0;
    while (attempt < kMostAttempts && !Attempt()) ++attempt;
    if (attempt == kMostAttempts) RunOut();
    if (cfg_->compiler->OptFlagIsOn(sc::SCFLAG_SCHEDULE)) JoinMoves(cfg_);
  }

 private:
  [[noreturn]] static void RunOut() {
    GiveUp(sc::SCERR_OUT_OF_REGISTERS, "the program needs more registers than it may have");
  }

  void CopyKeptChannels() {
    const Ranges ranges(cfg_, file_, &cfg_->compiler->passArena);
    for (Block* block : cfg_->ReversePostOrder())
      for (IRInst* inst : block->insts) {
        const IRInst* before = inst->GetPWInput();
        if (!before || ranges.Of(before) == ranges.Of(inst)) continue;
        const Channels kept = ranges.DefinedBy(before) & ~WrittenChannels(inst->mask);
        IRInst* copy = kept && IsInRegister(before) ? NewCopy(inst, kept) : nullptr;
        inst->SetPWInput(copy);
      }
  }
  IRInst* NewCopy(IRInst* inst, Channels channels) {
    IRInst* copy = NewIRInst(IrMovFloat, cfg_);
    copy->SetDest(RegR, inst->destNumber);
    copy->Mark(InstPreNamed, inst->Is(InstPreNamed));
    copy->SetParm(1, inst->GetPWInput());
    for (int c = 0; c < 4; ++c) copy->mask[c] = channels >> c & 1 ? kWritten : kMasked;
    copy->In(1).swizzle = DefaultSwizzleFromMask(copy->mask);
    // Among bound groups there is only room behind the value itself.
    const Group group(inst);
    IRInst* place = PlaceBefore(group);
    bool isAmong = false;
    for (const IRInst* bound = place; bound != group.first() && !isAmong; bound = bound->Next())
      isAmong = bound == copy->GetParm(1);
    if (isAmong) place = group.first();
    inst->block->InsertBefore(place, copy);
    copy->Mark(InstBoundToPrevious, isAmong);
    return copy;
  }

  // False: some ranges went to memory.
  bool Attempt() {
    sc::Arena arena(cfg_->compiler);
    const Ranges ranges(cfg_, file_, &arena);
    const Liveness live(cfg_, ranges, &arena);
    sc::Vector<float> costs(&arena);
    EstimateCosts(ranges, &costs);
    sc::InterferenceGraph graph(&arena, static_cast<uint32_t>(ranges.size()));
    for (int32_t i = 0; i < ranges.numFixed(); ++i) graph[i].color = i;
    sc::BitSet spilled(&arena, static_cast<uint32_t>(ranges.size()));
    FindInterferences(cfg_, ranges, live, costs, &graph, &spilled);
    if (spilled.Count() == 0) {
      // What has an input's register can't move to memory.
      MergeCopies(cfg_, ranges, costs, !hasCopiedInputs_, &graph);
      sc::Vector<int32_t> without(&arena);
      sc::Vector<ColorPair> pairs(&arena);
      FindPairs(ranges, &pairs);
      ColorRanges(&graph, file_.temps, SumCosts(&graph, costs), pairs, &without);
      if (without.empty()) {
        Assign(ranges, &graph);
        return true;
      }
      ChooseSpills(&graph, costs, without, &spilled);
    }
    if (cfg_->arrayRegisters != 0 && cfg_->compiler->OptFlagIsOn(sc::SCFLAG_TRANSFORM_SCRATCH))
      GiveUp(kArraysTakeRegisters, "arrays take too many registers");
    // What an array's place depends on is known only where the loop is written out.
    if (cfg_->hasUnrolledLoops && cfg_->scratchSizes.empty())
      GiveUp(kLoopsTakeRegisters, "unrolled loops take too many registers");
    if (!cfg_->compiler->OptFlagIsOn(sc::SCFLAG_SPILL)) RunOut();
    if (!std::exchange(hasCopiedInputs_, true) && CopyInputs()) return false;
    // Merged ranges share their place in memory, too.
    sc::Vector<int32_t> home(&arena);
    for (int32_t i = 0; i < ranges.size(); ++i) home.push_back(graph.Find(i));
    // With few registers, each value that waits takes the one of a load.
    const int32_t near = file_.temps >= 16 ? 2 : 0;
    SpillRanges(cfg_, ranges, home, spilled, near, &memory_, &isShort_);
    return false;
  }

  // Inputs of vertices and pixels can be many, and each has its register. Copies can move to memory. False:
  // there are no inputs.
  bool CopyInputs() {
    if (cfg_->shaderType != ShaderType::Vertex && cfg_->shaderType != ShaderType::Pixel) return false;
    for (const Block* block : cfg_->blocks)  // they get there later
      if (block->Is(BlockKind::SyncBarrier) && block->barrier->op() == IrFetchShaderCall) return false;
    sc::Vector<IRInst*> inputs(&cfg_->compiler->passArena);
    for (IRInst* inst : cfg_->entry->insts)
      if (Ranges::IsSupplied(inst) && IsInRegister(inst) && inst->Is(InstPreNamed)) inputs.push_back(inst);
    if (inputs.empty()) return false;
    IRInst* last = PlaceBehind(Group(inputs.back()));
    for (IRInst* input : inputs) {
      IRInst* copy = NewIRInst(IrMovFloat, cfg_);
      copy->SetDest(RegR, copy->id);
      for (int c = 0; c < 4; ++c) copy->mask[c] = input->mask[c] == kMasked ? kMasked : kWritten;
      cfg_->entry->InsertAfter(last, copy);
      last = copy;
      for (Operand *use = input->readers().first(), *next; use; use = next) {
        next = use->NextReader();
        IRInst* reader = use->reader();
        const bool isKept = reader->HasPWInput() && reader->IndexOf(*use) == reader->NumInputs();
        const bool isBefore = reader->block == cfg_->entry && cfg_->entry->Precedes(reader, copy);
        if (!isKept && !isBefore && reader->op() != IrPhi) reader->SetParm(reader->IndexOf(*use), copy);
      }
      copy->SetParm(1, input);
      copy->In(1).swizzle = DefaultSwizzleFromMask(copy->mask);
    }
    return true;
  }

  // Reads and writes, by how often they run.
  void EstimateCosts(const Ranges& ranges, sc::Vector<float>* costs) {
    costs->Assign(static_cast<uint32_t>(ranges.size()), 0);
    for (int32_t i = 0; i < ranges.numFixed(); ++i) (*costs)[i] = kMustHave;
    for (const Block* block : cfg_->ReversePostOrder()) {
      const auto weight = static_cast<float>(1u << block->frequency);
      for (const IRInst* inst : block->insts) {
        const auto add = [&](int32_t range) { (*costs)[range] += weight; };
        ranges.ForEachRead(inst, [&](const IRInst*, int32_t range, Channels) { add(range); });
        const int32_t range = ranges.WrittenBy(inst);
        if (range == Ranges::kNone) continue;
        add(range);
        if (!inst->Is(InstPreNamed) && isShort_.Get(inst->destNumber)) (*costs)[range] = kMustHave;
      }
    }
  }

  // The chip writes several neighbours at once, when their registers are neighbours, too.
  void FindPairs(const Ranges& ranges, sc::Vector<ColorPair>* pairs) {
    constexpr uint32_t kMostPairs = 64;
    for (const Block* block : cfg_->blocks) {
      const IRInst* last = nullptr;
      for (const IRInst* inst : block->insts) {
        if (!IsBurstable(inst)) continue;
        if (last && IsBehind(last, inst) && pairs->size() < kMostPairs) {
          const ColorPair pair = {ranges.Of(last->GetParm(1)), ranges.Of(inst->GetParm(1))};
          if (pair.first != Ranges::kNone && pair.second != Ranges::kNone) pairs->push_back(pair);
        }
        last = inst;
      }
    }
  }
  static bool IsBurstable(const IRInst* inst) {
    return (inst->op() == IrExportFloat || inst->op() == IrExportRing || inst->op() == IrScratchStore) &&
           IsInRegister(inst->GetParm(1));
  }
  static bool IsBehind(const IRInst* first, const IRInst* second) {
    if (first->op() != second->op() || first->destType != second->destType) return false;
    if (first->op() == IrExportFloat) return second->destNumber == first->destNumber + 1;
    if (first->op() == IrScratchStore)
      return second->destNumber == first->destNumber &&
             second->Data<MemoryPayload>().offset == first->Data<MemoryPayload>().offset + 1;
    return second->Data<InterfacePayload>().slot == first->Data<InterfacePayload>().slot + 1;
  }

  static sc::Vector<float>& SumCosts(sc::InterferenceGraph* graph, sc::Vector<float>& costs) {
    for (int32_t i = static_cast<int32_t>(graph->size()); i-- > 0;)
      if (const int32_t root = graph->Find(i); root != i) costs[root] += costs[i];
    return costs;
  }

  // What must have a register takes it from the neighbour that does without most easily.
  void ChooseSpills(sc::InterferenceGraph* graph, const sc::Vector<float>& costs,
                    const sc::Vector<int32_t>& without, sc::BitSet* spilled) {
    const auto costOf = [&costs](int32_t range) { return costs[range]; };
    for (int32_t range : without) {
      int32_t chosen = range;
      for (int32_t edge : (*graph)[range].edges) {
        if (costOf(range) < kMustHave) break;
        const int32_t neighbor = graph->Find(edge);
        if (costOf(neighbor) < costOf(chosen)) chosen = neighbor;
      }
      if (costOf(chosen) >= kMustHave) RunOut();
      spilled->Add(static_cast<uint32_t>(chosen));
    }
    for (int32_t i = 0; i < static_cast<int32_t>(graph->size()); ++i)
      if (spilled->Has(static_cast<uint32_t>(graph->Find(i)))) spilled->Add(static_cast<uint32_t>(i));
  }

  void Assign(const Ranges& ranges, sc::InterferenceGraph* graph) {
    for (Block* block : cfg_->blocks)
      for (IRInst* inst : block->insts) {
        const int32_t range = ranges.Of(inst);
        if (range == Ranges::kNone || inst->Is(InstPreNamed)) continue;
        inst->SetDest(inst->destType, (*graph)[graph->Find(range)].color);
        inst->Mark(InstPreNamed);
      }
    MarkWholeQuads(cfg_);
    for (Block* block : cfg_->blocks)
      for (IRInst* inst : block->insts)
        if (IsPlainCopy(inst) && inst->GetParm(1)->destNumber == inst->destNumber) DropCopy(inst);
  }

  // Removes a copy of a register to itself. What the copy keeps lies there, too, though its readers don't
  // name it any more.
  static void DropCopy(IRInst* copy) {
    copy->ReplaceUses(copy->GetParm(1));
    KillMember(copy);
  }

  CFG* const cfg_;
  const RegisterFile file_;
  SpillMemory memory_;
  bool hasCopiedInputs_ = false;
  sc::Vector<bool> isShort_;  // by name: ranges that loads and stores left
};

}  // namespace

void AllocateRegisters(CFG* cfg) { AllocateRegisters(cfg, cfg->chip->Registers(cfg)); }
void AllocateRegisters(CFG* cfg, const RegisterFile& file) { Allocator(cfg, file).Run(); }

}  // namespace ilc
