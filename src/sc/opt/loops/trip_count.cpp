// Counts a loop's iterations by evaluating its counter and its exit test, one by one. A formula would be
// quicker, but counters wrap around, step over their limit, and round when they are floats.
#include "sc/core/compiler.h"
#include "sc/core/integers.h"
#include "sc/opt/alu_eval.h"
#include "sc/opt/induction_vars.h"

namespace sc {
namespace {

// An instruction of which all sources but one are constants.
struct Step {
  const SCInst* inst;
  AluEvaluator::Sources sources;
  uint32_t variable;

  // Lane masks have all bits set or none. Nothing when the evaluator declines.
  std::optional<uint64_t> Run(AluEvaluator& math, uint64_t value) {
    sources[variable] = value;
    // A flag that one iteration leaves for the next.
    if (inst->IsPhi()) return std::exchange(sources[kEntryEdge], value);
    if (!math.EvalInst(inst, sources)) return std::nullopt;
    if (inst->IsCmp()) return math.aluOut.condBit ? ~uint64_t{0} : 0;
    return math.aluOut.result;
  }
};

class ExitTest {
 public:
  ExitTest(const WhileLoop* loop, const SCInst* branch)
      : loop_(loop), branch_(branch), math_(Compiler()), steps_(&Compiler()->passArena) {}

  // Goes back from the branch to the counter. False when something else has a say.
  bool Trace() {
    constexpr uint32_t kMostSteps = 8;
    if (!branch_->Is(op::if_th_bit0, op::if_th_bit1)) return false;
    for (SCInst* inst = OriginDefOf(branch_, 0); inst && steps_.size() < kMostSteps; inst = AddStep(inst)) {
      counter_ = FindInductionVariable(inst);
      if (!counter_) continue;
      testsUpdatedValue_ = inst == counter_->update;
      return counter_->loop == loop_;
    }
    return false;
  }

  std::optional<int32_t> CountTrips() {
    const std::optional<uint32_t> start = countsFromStart_ ? 0 : ConstantOf(counter_->phi, kEntryEdge);
    const std::optional<uint32_t> stride = ConstantOf(counter_->update, counter_->stepSrc);
    if (!start || !stride) return std::nullopt;
    Step update = {counter_->update, {*stride, *stride}, 1 - counter_->stepSrc};
    uint64_t value = *start;
    for (int32_t trips = 0; trips <= kMostTrips; ++trips) {
      const std::optional<uint64_t> next = update.Run(math_, value);
      const std::optional<bool> leaves = next ? Leaves(testsUpdatedValue_ ? *next : value) : std::nullopt;
      if (!leaves) break;
      if (*leaves) return trips;
      if (trips == 1 && IsFarFromLeaving(*start, *stride)) break;
      value = *next;
    }
    return std::nullopt;
  }

 private:
  CompilerBase* Compiler() const { return loop_->header->cfg->compiler; }

  bool MayBePartOfTest(const SCInst* inst) const {
    if (inst->IsPhi()) return IsHeaderPhi(inst, loop_) && ConstantOf(inst, kEntryEdge);
    return inst->Is(op::v_cmp_i32, op::v_cmp_u32, op::v_cmp_f32, op::s_not_b64, op::v_and_b32, op::s_and_b32,
                    op::v_cndmask_b32, op::v_cvt_f32_i32);
  }

  // Returns the instruction that the step gets its variable from, or null.
  SCInst* AddStep(const SCInst* inst) {
    if (!MayBePartOfTest(inst)) return nullptr;
    Step step = {inst, {}, 0};
    uint32_t variables = 0;
    for (uint32_t i = 0; i < inst->NumFunctionalInputs(); ++i) {
      std::optional<uint32_t> constant = ConstantOf(inst, i);
      if (!constant) constant = DistanceFromStart(inst, i);
      if (constant) {
        step.sources[i] = *constant;
      } else {
        step.variable = i;
        ++variables;
      }
    }
    steps_.push_back(step);
    return variables == 1 ? OriginDefOf(inst, step.variable) : nullptr;
  }

  // A loop from x to x + k runs like one from 0 to k, if it asks for equality: an order may turn where the
  // sum wraps around.
  std::optional<uint32_t> DistanceFromStart(const SCInst* compare, uint32_t src) {
    if (!compare->Is(op::v_cmp_i32, op::v_cmp_u32) ||
        (compare->cond != SCCMP_EQ && compare->cond != SCCMP_NE))
      return std::nullopt;
    const SCInst* limit = OriginDefOf(compare, src);
    SCInst* other = OriginDefOf(compare, 1 - src);
    if (!limit || !other || !limit->Is(op::v_add_i32, op::s_add_i32) || !HasPlainResult(limit))
      return std::nullopt;
    const std::optional<InductionVariable> counter = FindInductionVariable(other);
    const SCInst* start = counter && !counter->IsFloat() ? OriginDefOf(counter->phi, kEntryEdge) : nullptr;
    for (uint32_t i : {0u, 1u}) {
      if (!start || OriginDefOf(limit, i) != start || !ConstantOf(limit, 1 - i)) continue;
      countsFromStart_ = true;
      return ConstantOf(limit, 1 - i);
    }
    return std::nullopt;
  }

  // What a compare with a constant says of a counter changes only where that passes the constant, or wraps
  // around. Long loops needn't be followed up to there, once flags of the first iteration are gone.
  bool IsFarFromLeaving(uint32_t start, uint32_t stride) {
    const Step& test = steps_.back();
    const bool isSigned = test.inst->Is(op::v_cmp_i32);
    if ((!isSigned && !test.inst->Is(op::v_cmp_u32)) || counter_->IsFloat()) return false;
    const bool goesUp = (static_cast<int32_t>(stride) > 0) != counter_->Subtracts();
    const uint32_t step = static_cast<int32_t>(stride) > 0 ? stride : 0 - stride;
    const auto roundsTo = [&](uint32_t value) {
      return step == 0 ? UINT32_MAX : (goesUp ? value - start : start - value) / step;
    };
    const auto limit = static_cast<uint32_t>(test.sources[1 - test.variable]);
    const uint32_t lowest = isSigned ? kSmallestInt : 0, lastBeforeWrap = goesUp ? lowest - 1 : lowest;
    constexpr uint32_t kFarthest = kMostTrips + 2;
    return roundsTo(limit) > kFarthest && roundsTo(lastBeforeWrap) > kFarthest;
  }

  std::optional<bool> Leaves(uint64_t count) {
    std::optional<uint64_t> value = count;
    for (uint32_t i = steps_.size(); value && i-- > 0;) value = steps_[i].Run(math_, *value);
    if (!value) return std::nullopt;
    return (*value != 0) == branch_->Is(op::if_th_bit1);
  }

  const WhileLoop* const loop_;
  const SCInst* const branch_;
  AluEvaluator math_;
  Vector<Step> steps_;  // from the branch back to the counter
  std::optional<InductionVariable> counter_;
  bool testsUpdatedValue_ = false;
  bool countsFromStart_ = false;
};

}  // namespace

std::optional<int32_t> ComputeTripCount(const WhileLoop* loop, const IfWithBreak* test) {
  ExitTest exit(loop, test->header->GetCFInst());
  return exit.Trace() ? exit.CountTrips() : std::nullopt;
}

}  // namespace sc
