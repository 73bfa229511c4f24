// Choices by the sign of a float, and comparisons as such choices. No chip has these rules on.
#include <cmath>
#include <iterator>

#include "ilc/opt/peephole/tree.h"
#include "ilc/opt/values/numbering.h"
#include "ilc/opt/values/trace.h"

namespace ilc {
namespace {

// Each rule here takes a tree whose root is a float comparison, a choice or the condition of an
// if, and rewrites the root in place, or returns false before it has changed anything.
// IrCndGEFloat, the choice by "not less than 0", is the common form: comparisons and the choices
// by "greater" and "equal" become one, and ComparisonWithHalf and ChoiceByChoice start from it.
// ConditionByChoice goes past a choice to what that choice tests. A rewrite that sends NaNs the
// other way needs IsFast.
constexpr uint32_t kOne = 0x3F800000, kHalf = 0x3F000000, kSign = 0x80000000;

// The number that an input is everywhere. False: it isn't one, or it is no number.
bool FindNumber(const IRInst* inst, int i, float* number) {
  const Operand& input = inst->In(i);
  const int selector = FindBroadcastSwizzle(input.swizzle);
  if (!SrcChannelHasData(selector) || !input.parm() || !input.parm()->KonstIsDefined(selector)) return false;
  uint32_t bits = input.parm()->Data<LiteralPayload>().value[selector].value;
  // The absolute value comes before the sign, so both together give -|x|: 1.0 and -1.0 both become
  // -1.0.
  if (input.absolute) bits &= ~kSign;
  if (input.negate) bits ^= kSign;
  *number = NumberRep{bits}.AsFloat();
  return !std::isnan(*number) && Tree::IsNumber(inst, i, bits);
}

// x > y as 0 < x - y ? 1 : 0.
bool DifferenceForComparison(Tree& t) {
  if (!t.IsFast()) return false;
  const Op op = t.root->op();
  const bool isGreater = op == IrSetGTFloat, isEqual = op == IrSetEFloat || op == IrSetNEFloat;
  const bool oneIfHolds = op == IrSetEFloat || op == IrSetGEFloat;
  // For "greater" the operands change places, and so do the results: x > y is y - x >= 0 ? 0 : 1.
  // With x = 3 and y = 1, -2 >= 0 fails and gives 1.
  IRInst* difference = t.New(IrAddFloat);
  t.Read(difference, 1, t.root->In(isGreater ? 2 : 1));
  t.Read(difference, 2, t.root->In(isGreater ? 1 : 2));
  t.Negate(difference, 2);
  t.root->SetOpCode(IrCndGEFloat);
  t.Read(t.root, 1, difference);
  // -|x - y| is not less than 0 only where the difference is 0, so equality becomes a test of the
  // sign as well.
  t.root->In(1).negate = t.root->In(1).absolute = isEqual;
  for (const int i : {2, 3}) {
    t.root->In(i).swizzle = t.root->In(1).swizzle;
    t.root->In(i).negate = t.root->In(i).absolute = false;
    SetConstArg(t.root, i, Konst{Konst::Float, oneIfHolds == (i == 2) ? kOne : 0});
  }
  return true;
}

// Turn the other choices by a sign into one by "not less than 0".
bool GreaterAsNotLess(Tree& t) {
  // x > 0 ? p : q becomes -x >= 0 ? q : p. A NaN fails both tests and would get p instead of q.
  if (!t.IsFast()) return false;
  t.root->ExchangeSourceOperands(2, 3);
  t.Negate(t.root, 1);
  t.root->SetOpCode(IrCndGEFloat);
  return true;
}
bool EqualAsNotLess(Tree& t) {
  // -|x| >= 0 holds for 0 and -0 alone. A NaN fails it as it fails x == 0, so this one holds
  // without IsFast.
  t.root->In(1).absolute = t.root->In(1).negate = true;
  t.root->SetOpCode(IrCndGEFloat);
  return true;
}

// 0.5 - a >= 0 ? p : q
bool ComparisonWithHalf(Tree& t) {
  // The difference may also be there as -(a - 0.5), so the outer sign decides which half is looked
  // for and which sign a must have.
  const Operand outer = t.root->In(1);
  const IRInst* sum = t.OwnDef(t.root, 1, IrAddFloat);
  if (!t.IsFast() || !sum || outer.absolute || sum->In(1).absolute ||
      !t.IsNumber(sum, 2, outer.negate ? kHalf | kSign : kHalf) || sum->In(1).negate == outer.negate)
    return false;
  t.Read(t.root, 1, sum->In(1), outer);
  t.root->In(1).negate = false;
  // a <= 0.5 ? p : q is a > 0.5 ? q : p. Where a is 0.5, both give p.
  t.root->ExchangeSourceOperands(2, 3);
  t.root->SetOpCode(IrCnd05);
  return true;
}

// A choice by the result of a choice between two numbers.
bool ChoiceByChoice(Tree& t) {
  const Operand outer = t.root->In(1);
  const IRInst* inner = t.Def(t.root, 1, IrCndGEFloat);
  float numbers[2];
  if (!inner || !FindNumber(inner, 2, &numbers[0]) || !FindNumber(inner, 3, &numbers[1])) return false;
  bool isFirst[2];
  for (int i = 0; i < 2; ++i) {
    const float size = outer.absolute ? std::fabs(numbers[i]) : numbers[i];
    // This is the root's own test, done now for each number with the outer modifiers on it.
    isFirst[i] = (outer.negate ? -size : size) >= 0;
  }
  // Numbers such as 1 and 0 both pass, so the inner condition doesn't matter and the root is a
  // plain move.
  if (isFirst[0] == isFirst[1]) {
    t.Read(t.root, 1, t.root->In(isFirst[0] ? 2 : 3));
    t.root->SetOpCode(IrMovFloat);
    return true;
  }
  t.Read(t.root, 1, inner->In(1), outer);
  // With -1 and 1 the root takes its first value where the inner test fails, so its values change
  // places. NaNs fail the inner test before and after.
  if (isFirst[1]) t.root->ExchangeSourceOperands(2, 3);
  return true;
}

// An if by a choice between two numbers: the choice's own condition decides.
bool ConditionByChoice(Tree& t) {
  constexpr struct {
    Op choice;
    RelOp relation;
    RelOp opposite;
    bool knowsNans;  // the opposite is true for them, too
  } kChoices[] = {{IrCndEFloat, RelEq, RelNe, true},
                  {IrCndGTFloat, RelGt, RelLe, false},
                  {IrCndGEFloat, RelGe, RelLt, false}};
  const IRInst* choice = t.Def(t.root, 1);
  const Operand outer = t.root->In(1);
  if (!choice || !t.root->block->IsIfHeader()) return false;
  for (const auto& row : kChoices) {
    if (row.choice != choice->op()) continue;
    const IfRegion& region = *t.root->block->ifRegion;
    const int channel = FindBroadcastSwizzle(outer.swizzle);
    const Value limit = TraceValue(t.root->In(2)), first = TraceValue(choice->In(2), channel),
                second = TraceValue(choice->In(3), channel);
    if (choice->In(2).negate || choice->In(2).absolute || choice->In(3).negate || choice->In(3).absolute)
      return false;
    // Where the if goes is worked out for each of the two numbers. Unless both are decided,
    // nothing can be said.
    const Block* paths[] = {DecidedPath(region, first, limit), DecidedPath(region, second, limit)};
    if (!paths[0] || !paths[1]) return false;
    if (paths[0] == paths[1]) {
      // Either number leads to the same path, so the first one can stand for the choice.
      SetConstArg(t.root, 1, Konst{Konst::Float, first.bits});
      return true;
    }
    const bool holds = paths[0] == region.thenBlock;
    // For (x > 0 ? 0 : 1) != 0 the test becomes x <= 0. A NaN got the 1 and went to the then path,
    // but fails x <= 0.
    if (!holds && !row.knowsNans && !t.IsFast()) return false;
    t.Read(t.root, 1, choice->In(1), outer);
    // The choice compares with 0, so the old limit goes, and its modifiers with it.
    SetConstArg(t.root, 2, 0.0f);
    t.root->In(2).negate = t.root->In(2).absolute = false;
    t.root->Data<ComparePayload>().relation = holds ? row.relation : row.opposite;
    return true;
  }
  return false;
}

// The turns into IrCndGEFloat are listed under both flags, since the rules of either flag look for
// that operation alone.
constexpr TreeRule kRules[] = {
    {IrCmp2, sc::SCFLAG_CONDITIONS_BY_CHOICES, ConditionByChoice},
    {IrSetEFloat, sc::SCFLAG_DIFFERENCES, DifferenceForComparison},
    {IrSetNEFloat, sc::SCFLAG_DIFFERENCES, DifferenceForComparison},
    {IrSetGTFloat, sc::SCFLAG_DIFFERENCES, DifferenceForComparison},
    {IrSetGEFloat, sc::SCFLAG_DIFFERENCES, DifferenceForComparison},
    {IrCndGTFloat, sc::SCFLAG_COMPARE_WITH_HALF, GreaterAsNotLess},
    {IrCndEFloat, sc::SCFLAG_COMPARE_WITH_HALF, EqualAsNotLess},
    {IrCndGTFloat, sc::SCFLAG_CHOICES, GreaterAsNotLess},
    {IrCndEFloat, sc::SCFLAG_CHOICES, EqualAsNotLess},
    {IrCndGEFloat, sc::SCFLAG_COMPARE_WITH_HALF, ComparisonWithHalf},
    {IrCndGEFloat, sc::SCFLAG_CHOICES, ChoiceByChoice},
};

}  // namespace

TreeRules ChoiceRules() { return {std::begin(kRules), std::end(kRules)}; }

}  // namespace ilc
