// Decides what becomes of each loop whose iterations are known: straight code, fewer and longer iterations,
// or the same iterations counted in a scalar register.
#include "sc/core/compiler.h"
#include "sc/ir/builder.h"
#include "sc/opt/induction_vars.h"
#include "sc/opt/loops/unroller.h"

namespace sc {

// ---- how far to unroll ----

std::optional<int32_t> ComputeUnrollFactor(const WhileLoop* loop, LoopSize size, int32_t trips,
                                           int32_t budget) {
  constexpr int32_t kFactors[] = {13, 11, 10, 8, 7, 5, 4, 3};
  constexpr int32_t kFewTrips = 31;
  const int64_t instructions = size.instructions;
  const bool fits = trips * instructions <= budget;
  const std::optional<int32_t> fully = fits ? std::optional(trips) : std::nullopt;

  if (const int32_t wish = loop->unrollFactor; wish != WhileLoop::kUnrollAnyhow) {
    constexpr int64_t kMostWished = 16 * int64_t{kMostUnrolledSize};
    if (wish == WhileLoop::kUnrollFully) return fully;
    if (wish <= 1 || trips % wish != 0) return std::nullopt;
    // Wishes multiply in a nest. One that is too large counts as none.
    if (wish * instructions <= kMostWished) return wish;
  }
  // Beside so much arithmetic the branch costs nothing.
  if (!fits && 4 * int64_t{size.vectorAlu} >= 3 * instructions) return std::nullopt;
  if (fits && (trips <= kFewTrips || trips * instructions < budget / 8)) return trips;
  for (int32_t factor : kFactors)
    if (factor * instructions <= budget && trips % factor == 0) return factor;
  return fully;
}

namespace {

// From the header on. Phis of one source are what unrolling an inner loop has left; they will go.
LoopSize MeasureUpTo(const WhileLoop* loop, const SCBlock* last) {
  LoopSize size;
  for (const SCBlock* block = loop->header; block != last->Next(); block = block->Next())
    for (const SCInst* inst : block->insts) {
      size.instructions += !inst->IsPhi() || inst->NumSrcs() > 1;
      size.vectorAlu += inst->IsVector() && inst->IsAlu();
    }
  return size;
}

// ---- the last iteration ----

bool LoopHasInstructionsAfterIf(const WhileLoop* loop, const IfWithBreak* test) {
  for (const SCBlock* block = test->footer; block != loop->footer->Next(); block = block->Next())
    if (block->HasInstructions()) return true;
  return false;
}

// Whether lanes that go back to the header, and out from there, bring what they would at the break.
bool HeaderCarriesResults(const WhileLoop* loop, const IfWithBreak* test) {
  const auto breakEdge = static_cast<uint32_t>(loop->exit->WhichPredecessor(test->header->GetSuccessor(0)));
  for (const SCInst* phi = loop->exit->insts.First(); phi && phi->IsPhi(); phi = phi->Next()) {
    const SCInst* carrier = phi->GetSrcDef(1 - breakEdge);
    const SCInst::src_desc brought =
        IsHeaderPhi(carrier, loop) ? carrier->Srcs()[kBackEdge] : phi->Srcs()[1 - breakEdge];
    if (brought.operand != phi->GetSrcOperand(breakEdge) || brought.subLoc != phi->GetSrcSubLoc(breakEdge))
      return false;
  }
  return true;
}

// ---- the loops ----

struct CountedLoop {
  WhileLoop* loop;
  IfWithBreak* test;
  int32_t stays;  // how often lanes pass the test
};

class LoopConverter {
 public:
  explicit LoopConverter(SCCFG* cfg)
      : cfg_(cfg),
        loopBudget_(kMostUnrolledSize),
        growthLeft_(kBudgetsPerKernel * loopBudget_),
        loops_(&cfg->compiler->passArena),
        unroller_(cfg) {}

  // Inner loops come first: what becomes of them counts for the size of those around.
  int Run() {
    for (SCBlock* block : cfg_->blocks)
      if (block->IsLoopHeader()) NoteIfCounted(block->region->AsWhileLoop());
    if (loops_.empty()) return 0;
    while (!loops_.empty()) ConvertToFor(loops_.pop_back());
    unroller_.Finish();
    return unrolled_;
  }

 private:
  // A few lines of loops mustn't become a kernel that takes minutes to compile.
  static constexpr int32_t kBudgetsPerKernel = 3;

  void NoteIfCounted(WhileLoop* loop) {
    const bool headerHasExit = loop->header->NumSuccs() == 2 && loop->exit->NumPreds() == 2;
    IfWithBreak* test = headerHasExit ? FindExitTest(loop) : nullptr;
    const std::optional<int32_t> stays = test ? ComputeTripCount(loop, test) : std::nullopt;
    if (!stays) return;
    MakePreheader(loop);
    loops_.push_back({loop, test, *stays});
  }

  void ConvertToFor(const CountedLoop& counted) {
    const auto [loop, test, stays] = counted;
    const bool lastIterationIsWhole =
        !LoopHasInstructionsAfterIf(loop, test) && HeaderCarriesResults(loop, test);
    const int32_t trips = stays + lastIterationIsWhole;
    const LoopSize size = MeasureUpTo(loop, loop->footer);
    const int32_t budget = std::min(loopBudget_, size.instructions + growthLeft_);
    std::optional<int32_t> factor = ComputeUnrollFactor(loop, size, trips, budget);

    if (!factor && int64_t{stays} * size.instructions > budget) {
      test->header->GetCFInst()->RemoveAndDelete();
      return CountInScalar(loop, stays, 1, SCCMP_EQ, test->header);
    }
    // What stands before the test is repeated behind the loop, which doubles it at each level of a nest.
    if (!lastIterationIsWhole && trips > 0) growthLeft_ -= MeasureUpTo(loop, test->header).instructions;
    unroller_.RemoveBreakFromLoop(loop, test, !lastIterationIsWhole);
    if (!cfg_->compiler->OptFlagIsOn(SCFLAG_UNROLL)) factor.reset();
    if (factor && trips > 0) {
      ++unrolled_;
      growthLeft_ -= (*factor - 1) * size.instructions;
    }
    if (factor && (*factor == trips || trips == 0)) return unroller_.UnrollFully(loop, trips);
    if (factor) unroller_.Unroll(loop, *factor);
    CountInScalar(loop, trips, factor.value_or(1), SCCMP_GT, loop->header);
  }

  // Counts down from `start`, and ends a block with the branch that compares the count with 0.
  void CountInScalar(const WhileLoop* loop, int32_t start, int32_t step, SCCmpCond cond, SCBlock* block) {
    SCBuilder b(cfg_->compiler);
    const SCInst* first = b.AtEnd(loop->header->GetPredecessor(kEntryEdge)).sop(op::s_mov_b32, start);
    SCInst* counter = b.AfterPhis(loop->header).run(op::phi, first);
    b.add(counter, SCREG_STEMP, 4);
    counter->SetSrcOperand(kBackEdge, b.AtEnd(loop->footer).sop(op::s_sub_i32, counter, step)->Dst());
    SCInst* branch = b.AtEnd(block).run(op::if_wv_u32, counter, 0);
    branch->cond = cond;
    cfg_->AddToRootSet(branch);
  }

  SCCFG* const cfg_;
  const int32_t loopBudget_;   // instructions that one loop may come to have
  int32_t growthLeft_;         // and that all loops together may still gain
  Vector<CountedLoop> loops_;  // in the layout's order
  Unroller unroller_;
  int unrolled_ = 0;
};

}  // namespace

int ConvertCountedLoops(SCCFG* cfg) { return cfg->structured ? LoopConverter(cfg).Run() : 0; }

}  // namespace sc
