// Powers come as 2 to the power of m * log2(x).
#include <cmath>
#include <iterator>

#include "ilc/opt/peephole/tree.h"
#include "ilc/opt/values/operations.h"
#include "ilc/opt/values/trace.h"

namespace ilc {
namespace {

constexpr uint32_t kOne = 0x3F800000;

// What an operation multiplies with a number, on the way to the logarithm; Unseen: nothing.
Value TakeFactor(const IRInst* inst, int channel, float* factor) {
  // The factor does not record the signs or absolute values of inputs, so either one ends the
  // search.
  for (int i = 1; i <= inst->OperationInputs(); ++i)
    if (!Tree::IsPlain(inst, i)) return {};
  const auto read = [&](int i) { return TraceValue(inst->In(i), PositionRead(inst, i, channel)); };
  *factor = std::ldexp(*factor, inst->shift);
  switch (inst->op()) {
    case IrMovFloat:
      return read(1);
    // x + x counts as 2 * x, but only where both inputs trace to the same value.
    case IrAddFloat:
      *factor *= 2;
      return read(1) == read(2) ? read(1) : Value{};
    case IrMulFloat:
    case IrMulIEEE:
      // The constant may stand on either side, and 3 - i is the other input. For log2(x) * 0.5, i
      // = 2 matches, the factor is halved and the search goes on from input 1.
      for (const int i : {2, 1}) {
        if (!read(i).IsConstant()) continue;
        *factor *= NumberRep{read(i).bits}.AsFloat();
        return read(3 - i);
      }
      return {};
    default:
      return {};
  }
}

// The channel for which the power is computed; -1: there are several. Operations of the scalar slot have one
// result for all channels.
int ChannelOf(const IRInst* inst) {
  // Where one result serves all channels, the first written channel can speak for the rest.
  const bool isScalar = inst->cfg->ops().IsScalarOp(IrExp) && IsBroadcastSwizzle(inst->In(1).swizzle);
  return isScalar ? FindFirstWrittenChannel(RemoveOneZeroes(inst->mask)) : WrittenChannel(inst->mask);
}

void Square(IRInst* inst, const Operand& x) {
  inst->SetOpCode(IrMulFloat);
  for (const int i : {1, 2}) inst->CopyOperand(i, x);
}

// x to the power of 0, 1, 2, 4 and, with a root, 0.5.
bool SmallPower(Tree& t) {
  constexpr int kMostSteps = 3;
  const int channel = ChannelOf(t.root);
  // Special numbers come out differently after the rewrite: in IEEE terms 0 * log2(0) is NaN,
  // while a power of 0 gives 1 here. Hence the fast mode is required.
  if (!t.IsFast() || channel < 0 || !t.IsPlain(t.root, 1)) return false;
  float exponent = 1;
  Value value = TraceValue(t.root->In(1), PositionRead(t.root, 1, channel));
  const auto isLogarithm = [&value] {
    return value.leader->op() == IrLogIEEE || value.leader->op() == IrLogClamp;
  };
  for (int step = 0; step <= kMostSteps; ++step) {
    if (value.kind != Value::Channel || value.leader->clamp || value.leader->destType != RegR) return false;
    if (isLogarithm()) break;
    value = TakeFactor(value.leader, value.channel, &exponent);
  }
  if (!isLogarithm() || value.leader->In(1).negate) return false;
  // A shift on the logarithm's own result scales the exponent too: a shift of 1 doubles it.
  exponent = std::ldexp(exponent, value.leader->shift);
  Operand x = value.leader->In(1);
  // Broadcasts the one source channel that the logarithm read, so that x is right for whichever
  // channel the root writes.
  x.swizzle = ScalarSwizzle[x.swizzle[PositionRead(value.leader, 1, value.channel)]];
  if (exponent == 0) {
    t.root->SetOpCode(IrMovFloat);
    SetConstArg(t.root, 1, Konst{Konst::Float, kOne});
  } else if (exponent == 1) {
    t.root->SetOpCode(IrMovFloat);
    t.Read(t.root, 1, x);
  } else if (exponent == 0.5f && t.cfg->ops().IsOpcodeSupported(IrSqrt)) {
    t.root->SetOpCode(IrSqrt);
    t.Read(t.root, 1, x);
  } else if (exponent == 2) {
    Square(t.root, x);
  } else if (exponent == 4) {
    // The root squares a new square. Its inputs are first set up from x for their swizzle, then
    // pointed at the new instruction; the absolute value is dropped because the square has already
    // applied it.
    IRInst* square = t.New(IrMulFloat);
    Square(square, x);
    x.absolute = false;
    x.swizzle = ScalarSwizzle[channel];
    Square(t.root, x);
    for (const int i : {1, 2}) t.root->SetParm(i, square);
  } else {
    // Nothing has been changed on the way here, so a power such as 3 stays as it was.
    return false;
  }
  return true;
}

// 2 ^ a * 2 ^ b is 2 ^ (a + b).
bool ProductOfPowers(Tree& t) {
  const IRInst *first = t.OwnDef(t.root, 1, IrExp), *second = t.OwnDef(t.root, 2, IrExp);
  const int channel = ChannelOf(t.root);
  if (!t.IsFast() || !first || !second || channel < 0 || t.root->In(1).absolute || t.root->In(2).absolute)
    return false;
  IRInst* sum = t.New(IrAddFloat);
  for (const int i : {1, 2}) {
    const IRInst* power = i == 1 ? first : second;
    // Follows the product's channel through the power to the exponent that belongs to it.
    const int position = PositionRead(power, 1, t.root->In(i).swizzle[channel]);
    t.Read(sum, i, power->In(1));
    sum->In(i).swizzle = ScalarSwizzle[power->In(1).swizzle[position]];
  }
  // Powers multiply their signs, not their exponents' signs: -(2 ^ a) * 2 ^ b is -(2 ^ (a + b)),
  // and two minus signs cancel.
  const bool isNegative = t.root->In(1).negate != t.root->In(2).negate;
  IRInst* power = isNegative ? t.New(IrExp) : t.root;
  power->SetOpCode(IrExp);
  power->SetParm(1, sum);
  power->In(1).swizzle = ScalarSwizzle[channel];
  // The root may still carry the sign of its old first input, which must not reach the exponent.
  power->In(1).negate = power->In(1).absolute = false;
  if (!isNegative) return true;
  t.root->SetOpCode(IrMovFloat);
  // Reading the power clears the input's sign, so the negation has to follow.
  t.Read(t.root, 1, power);
  t.Negate(t.root, 1);
  return true;
}

constexpr TreeRule kRules[] = {
    {IrExp, sc::SCFLAG_POWERS, SmallPower},
    // No chip has this one on.
    {IrMulFloat, sc::SCFLAG_PRODUCTS_OF_POWERS, ProductOfPowers},
};

}  // namespace

TreeRules PowerRules() { return {std::begin(kRules), std::end(kRules)}; }

}  // namespace ilc
