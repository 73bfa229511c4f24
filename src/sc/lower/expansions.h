#pragma once
#include "sc/core/integers.h"
#include "sc/ir/builder.h"

// The code behind ExpanderEarly and ExpanderLate. Each function here replaces one instruction: the new
// code stands before it, and its result is read instead. What precedes the instruction in its block stays
// there; new blocks follow in the layout.
namespace sc {

// expand_div32.cpp, expand_div32_scalar.cpp. A zero divisor gives the number with all bits set, or, signed,
// the number that is farthest from zero with the dividend's sign.
void ExpandVectorUnsignedDivide(SCInst* inst);
void ExpandVectorUnsignedRemainder(SCInst* inst);
void ExpandVectorSignedDivide(SCInst* inst);
void ExpandVectorSignedRemainder(SCInst* inst);
void ExpandScalarUnsignedDivide(SCInst* inst);
void ExpandScalarUnsignedRemainder(SCInst* inst);
void ExpandScalarSignedDivide(SCInst* inst);
void ExpandScalarSignedRemainder(SCInst* inst);

// expand_div64.cpp. The same for 64 bits.
void ExpandVectorU64Divide(SCInst* inst);
void ExpandVectorU64Remainder(SCInst* inst);
void ExpandVectorI64Divide(SCInst* inst);
void ExpandVectorI64Remainder(SCInst* inst);
void ExpandScalarU64Divide(SCInst* inst);
void ExpandScalarI64Divide(SCInst* inst);

// expand_mul64.cpp. The scans give -1 when there is no such bit.
void ExpandVectorU64Multiply(SCInst* inst);
void ExpandScalarU64Multiply(SCInst* inst);
void ExpandVectorU64FindFirstHigh(SCInst* inst);
void ExpandVectorI64FindFirstHigh(SCInst* inst);
void ExpandVectorB64FindFirstLow(SCInst* inst);

// expand_float.cpp
void ExpandVectorFloatDivide(SCInst* inst);
void ExpandVectorIeeeDivide(SCInst* inst);
void ExpandVectorF16Divide(SCInst* inst);
void ExpandVectorDoubleDivide(SCInst* inst);
void ExpandVectorFloatSqrt(SCInst* inst);
void ExpandVectorDoubleSqrt(SCInst* inst);
void ExpandVectorFloatRcp(SCInst* inst);
void ExpandVectorFloatRsq(SCInst* inst);
void ExpandVectorFloatRcpLegacy(SCInst* inst);
void ExpandVectorFloatRsqLegacy(SCInst* inst);
void ExpandVectorFloatLog(SCInst* inst);
void ExpandVectorDoubleRcp(SCInst* inst);
void ExpandVectorDoubleRsq(SCInst* inst);
void ExpandVectorDoubleRound(SCInst* inst);
void ExpandVectorFloatMullit(SCInst* inst);

// expand_memory.cpp
void ExpandReceiveLane(SCInst* inst);
void ExpandBufferLoad(SCInst* inst);
void ExpandBufferStore(SCInst* inst);
// Gives an instruction a resource or a sampler in scalar registers. True when it had to be brought there; a
// source of -1 is none.
bool ExpandDescriptor(SCInst* inst, int source, uint16_t size);

// ---- what they share ----

inline SCBuilder WriteBefore(SCInst* inst) { return SCBuilder(inst->block->cfg->compiler).Before(inst); }

// Whoever reads the instruction's result reads that of `now` from here on. The instruction is gone.
inline void ReplaceInst(SCInst* inst, SCInst* now) {
  now->SetDstOperand(0, inst->Dst());
  now->location = inst->location;
  inst->block->Remove(inst);
}

// A constant for vector operations that are used to read registers: moved into one unless it is an inline
// constant.
SCSource VectorConstant(SCBuilder& b, uint32_t value);

// How to divide by a constant that is no power of two without dividing. With h the upper half of the product
// (n >> shiftBefore) * factor, n / d is h >> shiftAfter. Where the factor has a 33rd bit, it is
// (h + (n - h) / 2) >> shiftAfter.
struct DivisionByConstant {
  explicit DivisionByConstant(uint32_t divisor);

  uint32_t factor;
  uint32_t shiftBefore = 0;
  uint32_t shiftAfter;
  bool has33Bits = false;
};

// Right for the smallest number, too, which has none among signed numbers.
inline uint32_t MagnitudeOf(int32_t value) {
  return value < 0 ? 0u - static_cast<uint32_t>(value) : static_cast<uint32_t>(value);
}

// What signed operations on two constants give.
uint32_t FoldSignedDivide(int32_t n, int32_t d);
uint32_t FoldSignedRemainder(int32_t n, int32_t d);
// Replaces a signed operation whose divisor is a constant, by its result when the dividend is one, too.
void ExpandSignedByConstant(SCInst* inst, uint32_t (*fold)(int32_t, int32_t),
                            SCInst* (*byConstant)(SCBuilder&, const SCSource&, int32_t));

// A 64-bit value in lanes, in two registers.
struct Halves {
  Halves(const SCSource& low, const SCSource& high) : lo(low), hi(high) {}
  explicit Halves(const SCSource& whole) : lo(whole.Lo()), hi(whole.Hi()) {}

  SCSource lo;
  SCSource hi;
};
Halves GenerateAddU64(SCBuilder& b, const Halves& x, const Halves& y);
Halves GenerateSubU64(SCBuilder& b, const Halves& x, const Halves& y);
// The product's lower and upper 64 bits.
Halves GenerateMultiplyLowU64(SCBuilder& b, const Halves& x, const Halves& y);
Halves GenerateMultiplyHighU64(SCBuilder& b, const Halves& x, const Halves& y);

}  // namespace sc
