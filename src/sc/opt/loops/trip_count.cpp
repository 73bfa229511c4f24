// Counts a loop's rounds by running its counter and its exit test on the host. A formula would be quicker,
// but counters wrap around, step over their limit, and round when they are floats.
#include <cmath>

#include "sc/core/compiler.h"
#include "sc/ir/inst_classes.h"
#include "sc/opt/induction_vars.h"
#include "support/bytes.h"

namespace sc {
namespace {

// ---- the operations of a test; a lane mask is 0 or 1 ----

float AsFloat(uint32_t bits) { return kcl::loadAs<float>(&bits); }
uint32_t BitsOf(float value) { return kcl::loadAs<uint32_t>(&value); }

// What the chip makes of these depends on its mode.
bool IsDenormal(uint32_t bits) { return std::fpclassify(AsFloat(bits)) == FP_SUBNORMAL; }

bool RoundsToNearest(const SCInst* inst) {
  const SCInstVectorAlu* alu = inst->AsSCInstVectorAlu();
  return !alu || alu->roundMode == SCROUND_NEAREST;
}

enum Relation : uint8_t { kLess = 1, kEqual = 2, kGreater = 4, kUnordered = 8 };

// The relations in which each condition holds.
constexpr uint8_t kHoldsIn[] = {
    0,                               // F
    kEqual,                          // EQ
    kLess | kGreater | kUnordered,   // NE
    kGreater,                        // GT
    kGreater | kEqual,               // GE
    kLess,                           // LT
    kLess | kEqual,                  // LE
    kLess | kGreater,                // LG
    kLess | kEqual | kUnordered,     // NGT
    kLess | kUnordered,              // NGE
    kGreater | kEqual | kUnordered,  // NLT
    kGreater | kUnordered,           // NLE
    kEqual | kUnordered,             // NLG
};
static_assert(std::size(kHoldsIn) == SCCMP_NLG + 1);

template <class T>
bool Holds(SCCmpCond cond, T a, T b) {
  return kHoldsIn[cond] & (a < b ? kLess : a > b ? kGreater : a == b ? kEqual : kUnordered);
}

// One instruction on the way from the counter to the branch. All its sources but one are constants.
struct TestStep {
  const SCInst* inst;
  uint32_t (*run)(TestStep& step);
  uint32_t src[3];
  uint32_t variable;  // which source comes from the counter
};

uint32_t Same(TestStep& s) { return s.src[0]; }
uint32_t Not(TestStep& s) { return !s.src[0]; }
uint32_t And(TestStep& s) { return s.src[0] & s.src[1]; }
uint32_t Select(TestStep& s) { return s.src[0] ? s.src[2] : s.src[1]; }
uint32_t ToFloat(TestStep& s) { return BitsOf(static_cast<float>(static_cast<int32_t>(s.src[0]))); }
// A flag that one round leaves for the next.
uint32_t Delay(TestStep& s) { return std::exchange(s.src[kEntryEdge], s.src[kBackEdge]); }

template <class T>
uint32_t Compare(TestStep& s) {
  return Holds(s.inst->cond, kcl::loadAs<T>(&s.src[0]), kcl::loadAs<T>(&s.src[1]));
}

struct TestOperation {
  SCOpcode opcode;
  uint32_t (*run)(TestStep& step);
};

constexpr TestOperation kTestOperations[] = {
    {op::if_th_bit1, Same},
    {op::if_th_bit0, Not},
    {op::if_wv_i32, Compare<int32_t>},
    {op::if_wv_u32, Compare<uint32_t>},
    {op::if_wv_f32, Compare<float>},
    {op::v_cmp_i32, Compare<int32_t>},
    {op::v_cmp_u32, Compare<uint32_t>},
    {op::v_cmp_f32, Compare<float>},
    {op::s_not_b64, Not},
    {op::v_and_b32, And},
    {op::s_and_b32, And},
    {op::v_cndmask_b32, Select},
    {op::v_cvt_f32_i32, ToFloat},
    {op::phi, Delay},
};

const TestOperation* FindTestOperation(const SCInst* inst) {
  for (const TestOperation& operation : kTestOperations)
    if (inst->Is(operation.opcode)) return &operation;
  return nullptr;
}

// ---- the test of one loop ----

class ExitTest {
 public:
  explicit ExitTest(const WhileLoop* loop) : loop_(loop), steps_(&loop->header->cfg->compiler->passArena) {}

  // Goes back from the branch to the counter. False when something else has a say.
  bool Trace(SCInst* branch) {
    constexpr uint32_t kMostSteps = 8;
    for (SCInst* inst = branch; inst && steps_.size() < kMostSteps; inst = AddStep(inst)) {
      counter_ = FindInductionVariable(inst);
      if (!counter_) continue;
      testsUpdatedValue_ = inst == counter_->update;
      return counter_->loop == loop_ && ReadCounter();
    }
    return false;
  }

  std::optional<int32_t> CountTrips() {
    uint32_t value = start_;
    for (int32_t trips = 0; trips <= kMostTrips; ++trips) {
      const uint32_t next = Advance(value);
      if (counter_->IsFloat() && (IsDenormal(value) || IsDenormal(next))) break;
      const std::optional<bool> leaves = Leaves(testsUpdatedValue_ ? next : value);
      if (!leaves) break;
      if (*leaves) return trips;
      value = next;
    }
    return std::nullopt;
  }

 private:
  bool Suits(const SCInst* inst) const {
    if (inst->IsPhi()) return IsHeaderPhi(inst, loop_) && ConstantOf(inst, kEntryEdge);
    return inst->IsCF() || (HasPlainResult(inst) && RoundsToNearest(inst) && !inst->Has(SCINST_BALLOT));
  }

  // Returns the instruction that the step gets its variable from, or null.
  SCInst* AddStep(const SCInst* inst) {
    const TestOperation* operation = FindTestOperation(inst);
    if (!operation || !Suits(inst)) return nullptr;
    TestStep step = {inst, operation->run, {}, 0};
    uint32_t variables = 0;
    for (uint32_t i = 0; i < inst->NumFunctionalInputs(); ++i) {
      std::optional<uint32_t> constant = ConstantOf(inst, i);
      if (!constant) constant = DistanceFromStart(inst, i);
      if (constant && inst->InputBool(i)) return nullptr;  // its bits may differ between lanes
      if (constant) {
        step.src[i] = *constant;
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
    if (compare->Info().inputType == SCTYPE_FLOAT || (compare->cond != SCCMP_EQ && compare->cond != SCCMP_NE))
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

  bool ReadCounter() {
    const std::optional<uint32_t> start = countsFromStart_ ? 0 : ConstantOf(counter_->phi, kEntryEdge);
    const std::optional<uint32_t> step = ConstantOf(counter_->update, counter_->stepSrc);
    if (!start || !step) return false;
    start_ = *start;
    step_ = *step;
    return !counter_->IsFloat() || (RoundsToNearest(counter_->update) && !IsDenormal(step_));
  }

  uint32_t Advance(uint32_t value) const {
    if (!counter_->IsFloat()) return counter_->Subtracts() ? value - step_ : value + step_;
    return BitsOf(counter_->Subtracts() ? AsFloat(value) - AsFloat(step_) : AsFloat(value) + AsFloat(step_));
  }

  std::optional<bool> Leaves(uint32_t value) {
    for (uint32_t i = steps_.size(); i-- > 0;) {
      TestStep& step = steps_[i];
      step.src[step.variable] = value;
      if (step.run == Compare<float> && (IsDenormal(step.src[0]) || IsDenormal(step.src[1])))
        return std::nullopt;
      value = step.run(step);
    }
    return value != 0;
  }

  const WhileLoop* const loop_;
  Vector<TestStep> steps_;  // the branch first
  std::optional<InductionVariable> counter_;
  bool testsUpdatedValue_ = false;
  bool countsFromStart_ = false;
  uint32_t start_ = 0;
  uint32_t step_ = 0;
};

}  // namespace

std::optional<int32_t> ComputeTripCount(const WhileLoop* loop, const IfWithBreak* test) {
  ExitTest exit(loop);
  return exit.Trace(test->header->GetCFInst()) ? exit.CountTrips() : std::nullopt;
}

}  // namespace sc
