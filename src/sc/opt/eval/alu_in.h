#pragma once
#include <optional>

#include "sc/core/eval/float_unit.h"
#include "sc/opt/alu_eval.h"

// An instruction as the evaluator's parts see it, and the parts: each computes a family of operations, and
// gives nothing for the others.
namespace sc::eval {

struct AluIn {
  uint32_t U32(uint32_t i) const { return static_cast<uint32_t>(src[i]); }
  int32_t I32(uint32_t i) const { return static_cast<int32_t>(src[i]); }
  uint16_t U16(uint32_t i) const { return static_cast<uint16_t>(src[i]); }
  int16_t I16(uint32_t i) const { return static_cast<int16_t>(src[i]); }

  const SCOpcodeInfo& Info() const { return SCOpcodeInfoTable::Get(opcode); }
  // For floats of the first source's width, and of the result's.
  FloatUnit InputUnit() const { return Unit(Info().inputWidths[0]); }
  FloatUnit OutputUnit() const { return Unit(Info().outputWidth); }
  FloatUnit Unit(uint32_t bytes) const {
    const bool alwaysKeeps = bytes == 2 && !hasHalfModes;
    return {FormatOfWidth(bytes), alwaysKeeps ? FloatModes{modes.round, true, true, modes.ieee} : modes};
  }

  SCOpcode opcode;
  SCCmpCond cond;
  AluEvaluator::Sources src;  // with their modifiers applied; a half float has zeros above it
  bool carryIn = false;
  bool clamp = false;
  FloatModes modes = {};
  bool hasHalfModes = false;  // else the chip keeps the denormals of half floats
};

using Outcome = std::optional<AluOut>;

inline AluOut Value(uint64_t bits) { return {bits, false}; }

Outcome EvalScalarOp(const AluIn& in);
Outcome EvalCompare(const AluIn& in);
Outcome EvalIntegerOp(const AluIn& in);
Outcome EvalFloatOp(const AluIn& in);
Outcome EvalConversion(const AluIn& in);
Outcome EvalFunction(const AluIn& in);

// Asks one part after the other until one knows the operation.
template <class... Parts>
Outcome FirstOf(const AluIn& in, Parts... parts) {
  Outcome outcome;
  static_cast<void>(((outcome = parts(in)) || ...));
  return outcome;
}

}  // namespace sc::eval
