#pragma once
#include "sc/brig/translator.h"

// Arithmetic on values of one scalar type. Plain instructions apply it to their operands, packed ones to each
// element. All of these give the last instruction, or null, and emit nothing, when the operation has no
// meaning for the type.

using ArithmeticSources = AnyOperand[3];

// What the opcode computes: `add`, `fma`, `max` ...
SCInst* GenArithmetic(BrigTranslator& t, uint32_t opcode, const AnyOperand& dst, const ArithmeticSources& src,
                      uint32_t type);
SCInst* GenIntegerArithmetic(BrigTranslator& t, uint32_t opcode, const AnyOperand& dst,
                             const ArithmeticSources& src, uint32_t type);
SCInst* GenFloatArithmetic(BrigTranslator& t, uint32_t opcode, const AnyOperand& dst,
                           const ArithmeticSources& src, uint32_t type);

// Sums and differences that stop at the limits of their integer type.
SCInst* GenSaturatingAddOrSub(BrigTranslator& t, const AnyOperand& dst, const AnyOperand& a,
                              const AnyOperand& b, uint32_t type, bool subtract);

// The limits of an integer type.
AnyOperand GetTypeMaxValue(uint32_t type);
AnyOperand GetTypeMinValue(uint32_t type);

// Rounds a double to an integer: v_rndne_f64, v_trunc_f64, v_ceil_f64 or v_floor_f64, also for chips that
// lack them.
SCInst* GenRoundF64(BrigTranslator& t, const AnyOperand& dst, SCOpcode opcode, const AnyOperand& src);
// Rounds only once.
SCInst* GenF64ToF16(BrigTranslator& t, const AnyOperand& dst, const AnyOperand& src);

// Lets the instructions that are emitted while it lives round their results as a BRIG instruction asks.
// Whatever comes before the result has to be exact.
class BrigRoundScope {
 public:
  BrigRoundScope(BrigTranslator& t, uint32_t round);
  ~BrigRoundScope();
  BrigRoundScope(const BrigRoundScope&) = delete;

 private:
  BrigTranslator& t_;
  const SCRoundMode mode_;
  SCInst* const last_;  // before it
};

// The handler of opcodes that do the above on their operands.
void Arithmetic(BrigTranslator& t, HSAIL_ASM::Inst inst);

// Built in: integer_arithmetic.cpp, float_arithmetic.cpp, conversions.cpp (GenF64ToF16)
