// The quotient is the high half of a product with 2^(32 + n) / divisor, rounded up, shifted by n: see T.
// Granlund and P. Montgomery, "Division by Invariant Integers using Multiplication", 1994.
#include "ilc/opt/rules/divisions.h"

#include "ilc/opt/memory/location.h"
#include "ilc/opt/values/compute.h"
#include "ilc/opt/values/operations.h"
#include "ilc/opt/values/trace.h"

namespace ilc {
namespace {

constexpr uint64_t kTwoTo32 = uint64_t{1} << 32;

struct Reciprocal {
  uint64_t multiplier;  // of up to 33 bits
  uint32_t shift;
};

// How many bits the numbers below it have.
uint32_t BitsBelow(uint32_t number) {
  return number > 1 ? 32 - static_cast<uint32_t>(__builtin_clz(number - 1)) : 0;
}

// The shortest that is exact for numbers of so many bits.
Reciprocal ReciprocalOf(uint32_t divisor, uint32_t bits) {
  uint32_t shift = BitsBelow(divisor);
  const uint64_t rest = ((uint64_t{1} << shift) - divisor) << 32;
  uint64_t low = rest / divisor + kTwoTo32;
  uint64_t high = (rest + (uint64_t{1} << (32 + shift - bits))) / divisor + kTwoTo32;
  for (; low / 2 < high / 2 && shift > 0; --shift) low /= 2, high /= 2;
  return {high, shift};
}

class DivisionReplacer {
 public:
  explicit DivisionReplacer(IRInst* division)
      : division_(division),
        isQuotient_(division->op() == IrDivU32 || division->op() == IrUDivPreVn),
        hasGeneral_(division->op() == IrUDivPreVn || division->op() == IrUModPreVn) {}

  void Run(bool multiplies) {
    constexpr int kGeneral = 3;
    Value results[4] = {};
    bool isBetter = false;
    for (int c = 0; c < 4; ++c) {
      if (division_->mask[c] != kWritten) continue;
      const Value divisor = ReadFor(2, c);
      if (multiplies && divisor.IsConstant() && divisor.bits != 0)
        results[c] =
            isQuotient_ ? Quotient(ReadFor(1, c), divisor.bits) : Remainder(ReadFor(1, c), divisor.bits);
      else if (hasGeneral_)
        results[c] = ReadFor(kGeneral, c);
      else
        return;
      isBetter |= multiplies && divisor.IsConstant();
    }
    const int only = WrittenChannel(division_->mask);
    if (isBetter && only >= 0 && results[only].kind == Value::Channel)
      MakeMove(division_, results[only].leader, ScalarSwizzle[results[only].channel]);
    else if (isBetter)
      MakeMove(division_, Gather(division_, results, division_->mask), kXYZW);
    else if (hasGeneral_)
      MakeMove(division_, division_->GetParm(kGeneral), division_->In(kGeneral).swizzle);
  }

 private:
  Value ReadFor(int i, int channel) const {
    return TraceValue(division_->In(i), PositionRead(division_, i, channel));
  }
  Value Emit(Op op, const Value& a, const Value& b) {
    IRInst* inst = NewOperation(division_->cfg, op, a, b);
    inst->line = division_->line;
    division_->block->InsertBefore(division_, inst);
    return Value::Of(inst, 0);
  }
  Value Emit(Op op, const Value& a, uint64_t number) {
    return Emit(op, a, Value::OfBits(static_cast<uint32_t>(number)));
  }
  Value ShiftRight(const Value& x, uint32_t count) { return count == 0 ? x : Emit(IrLshrInt, x, count); }

  Value Quotient(const Value& x, uint32_t divisor) {
    if ((divisor & (divisor - 1)) == 0) return ShiftRight(x, BitsBelow(divisor));
    const Reciprocal reciprocal = ReciprocalOf(divisor, 32);
    if (reciprocal.multiplier < kTwoTo32)
      return ShiftRight(Emit(IrMulHiUInt, x, reciprocal.multiplier), reciprocal.shift);
    const auto zeros = static_cast<uint32_t>(__builtin_ctz(divisor));
    if (zeros != 0) {
      const Reciprocal ofRest = ReciprocalOf(divisor >> zeros, 32 - zeros);
      return ShiftRight(Emit(IrMulHiUInt, ShiftRight(x, zeros), ofRest.multiplier), ofRest.shift);
    }
    // The multiplier's highest bit counts for x itself, and half of it is added so that the sum has 32 bits.
    const Value high = Emit(IrMulHiUInt, x, reciprocal.multiplier - kTwoTo32);
    const Value half = ShiftRight(Emit(IrSubInt, x, high), 1);
    return ShiftRight(Emit(IrAddInt, half, high), reciprocal.shift - 1);
  }

  Value Remainder(const Value& x, uint32_t divisor) {
    if ((divisor & (divisor - 1)) == 0) return Emit(IrAndInt, x, divisor - 1);
    return Emit(IrSubInt, x, Emit(IrMulLowUInt, Quotient(x, divisor), divisor));
  }

  IRInst* const division_;
  const bool isQuotient_;
  const bool hasGeneral_;  // what the operation gives for any divisor, as its third input
};

}  // namespace

void ReplaceDivisions(CFG* cfg) {
  const bool multiplies = cfg->compiler->OptFlagIsOn(sc::SCFLAG_DIVIDE_BY_PRODUCTS);
  for (Block* block : cfg->blocks)
    for (IRInst* inst : block->insts)
      if (inst->op() == IrDivU32 || inst->op() == IrModU32 || inst->op() == IrUDivPreVn ||
          inst->op() == IrUModPreVn)
        DivisionReplacer(inst).Run(multiplies);
}

}  // namespace ilc
