#pragma once
#include "sc/brig/translator.h"

// Arithmetic on values of one scalar type. Plain instructions apply it to their operands, packed ones to each
// element. All of these give the last instruction.
namespace sc {

using ArithmeticSources = AnyOperand[3];

// What the opcode computes: `add`, `fma`, `max` ... Null when it has no meaning for the type.
SCInst* GenArithmetic(BrigTranslator& t, uint32_t opcode, const AnyOperand& dst, const ArithmeticSources& src,
                      uint32_t type);

// With `saturate`, integers stop at the limits of their type.
SCInst* GenAddOrSub(BrigTranslator& t, const AnyOperand& dst, const AnyOperand& a, const AnyOperand& b,
                    uint32_t type, bool subtract, bool saturate);

// The limits of an integer type.
AnyOperand GetTypeMaxValue(uint32_t type);
AnyOperand GetTypeMinValue(uint32_t type);
AnyOperand GetTypeZeroValue(uint32_t type);

// ---- floats ----

// The opcodes that only floats have; null for others.
SCInst* GenFloatArithmetic(BrigTranslator& t, uint32_t opcode, const AnyOperand& dst,
                           const ArithmeticSources& src, uint32_t type);
// Any opcode, computed in single precision.
SCInst* GenArithmeticF16(BrigTranslator& t, uint32_t opcode, const AnyOperand& dst,
                         const ArithmeticSources& src);

SCInst* GenDivF32(BrigTranslator& t, const AnyOperand& dst, const AnyOperand& a, const AnyOperand& b);
SCInst* GenFloatMaxOrMin(BrigTranslator& t, const AnyOperand& dst, SCOpcode opcode, const AnyOperand& a,
                         const AnyOperand& b);
// Of a single or double float, by its size.
SCInst* GenFloatAbs(BrigTranslator& t, const AnyOperand& dst, const AnyOperand& src);
// Rounds a double to an integer: v_rndne_f64, v_trunc_f64, v_ceil_f64 or v_floor_f64, also for chips that
// lack them.
SCInst* GenRoundF64(BrigTranslator& t, const AnyOperand& dst, SCOpcode opcode, const AnyOperand& src);

// Half floats lose their denormals in these where the instruction asks for it, on all chips.
SCInst* GenF16ToF16(BrigTranslator& t, const AnyOperand& dst, const AnyOperand& src);
SCInst* GenF16ToF32(BrigTranslator& t, const AnyOperand& dst, const AnyOperand& src);
SCInst* GenF32ToF16(BrigTranslator& t, const AnyOperand& dst, const AnyOperand& src);
SCInst* GenF64ToF16(BrigTranslator& t, const AnyOperand& dst, const AnyOperand& src);  // rounds only once

// Lets the instructions that are emitted while it lives round their results as a BRIG instruction asks.
// Whatever comes before the result has to be exact.
class BrigRoundScope {
 public:
  BrigRoundScope(BrigTranslator& t, uint32_t round);
  ~BrigRoundScope();
  BrigRoundScope(const BrigRoundScope&) = delete;

 private:
  BrigTranslator& t_;
  const RoundMode mode_;
  SCInst* const last_;  // before it
};

// The handler of opcodes that do the above on their operands.
void Arithmetic(BrigTranslator& t, HSAIL_ASM::Inst inst);

}  // namespace sc
