/*
 * Compares the bit sizes of an instruction's types with those of its operands and words the
 * mismatch for the user. Source and destination checks share one rule for registers, which may be
 * larger than their value within limits, while immediates get no such room. The machine model
 * checks compare with b32 or b64 instead. No check changes the instruction or keeps state.
 */
#include "hsail_asm/operand_checks.h"

#include "hsail_asm/names.h"

namespace HSAIL_ASM {

static std::string operandMessage(unsigned i, const std::string& phrase) {
  return "Operand " + std::to_string(i) + " " + phrase;
}

static bool isRegister(const Operand& operand) { return OperandReg(operand) || OperandRegVector(operand); }

// Bit types other than b1 are left out, so a b32 value does not widen into a 64-bit register where
// u32 may.
static bool isIntegerLike(unsigned type) {
  return isIntType(type) && (!isBitType(type) || type == BRIG_TYPE_B1);
}

// Sizes are in bits. An f32 in a 64-bit register needs `allowed.floats`, while a u16 in a 32-bit
// one needs no permission. A 128-bit register takes only values of 128 bits.
static bool fitsRegister(BrigTypeX type, BrigTypeX registerType, Widening allowed) {
  const unsigned size = getTypeSize(type);
  const unsigned room = getTypeSize(registerType);
  if (size == room) return true;
  if (room == 32 && (size == 8 || size == 16)) return true;
  const bool widens = (allowed.integers && isIntegerLike(type)) || (allowed.floats && isFloatType(type));
  return widens && size < room && room < 128;
}

std::string validateDstOperand(const Inst& inst, unsigned i, Widening allowed) {
  const Operand operand = inst.operand(i);
  if (!operand) return operandMessage(i, "is missing");
  const BrigTypeX type = getOperandType(operand);
  // An operand without a type has no size to compare, so it passes even before the register test.
  if (type == BRIG_TYPE_NONE) return {};
  if (!isRegister(operand)) return operandMessage(i, "must be a register or a vector");
  if (fitsRegister(inst.type(), type, allowed)) return {};
  return operandMessage(i, "size does not match operation size");
}

std::string validateSrcOperand(const Inst& inst, unsigned i, Widening allowed, SourceSize expected) {
  const Operand operand = inst.operand(i);
  if (!operand) return operandMessage(i, "is missing");
  const bool isOperation = expected == SourceSize::kOperation;
  const BrigTypeX type = isOperation ? getType(inst) : getSrcType(inst);
  const char* typeName = isOperation ? "operation type" : "source type";

  const bool isWavesize = bool(OperandWavesize(operand));
  // Stands before the return for operands without a type, so a float type refuses a wavesize in
  // either case.
  if (isWavesize && !isIntType(type))
    return operandMessage(i, std::string("cannot be wavesize: incompatible with ") + typeName);
  const BrigTypeX operandType = getOperandType(operand);
  if (operandType == BRIG_TYPE_NONE) return {};

  bool matches = true;
  if (isWavesize || OperandImmed(operand)) {
    if (isOpaqueType(type))
      return operandMessage(i, std::string("cannot be immediate or wavesize; incompatible with ") + typeName);
    // Constants must match exactly: a 32-bit immediate fails for u16, though a 32-bit register
    // would pass.
    matches = getTypeSize(type) == getTypeSize(operandType);
  } else if (isRegister(operand)) {
    matches = fitsRegister(type, operandType, allowed);
  }
  if (matches) return {};
  const bool isImage = InstImage(inst) || InstAtomicImage(inst);
  const char* sizeName = isImage ? "coord type size" : isOperation ? "operation size" : "source type size";
  return operandMessage(i, std::string("size does not match ") + sizeName);
}

std::string validateOperandTypeSize(const Inst& inst, unsigned i, BrigTypeX machineType) {
  const Operand operand = inst.operand(i);
  if (!operand) return operandMessage(i, " is missing");
  // The type itself must equal b32 or b64 here, whereas the next check compares only sizes and so
  // takes u64 for b64.
  const bool matches = getOperandType(operand, machineType == BRIG_TYPE_B64) == machineType;
  return matches ? "" : operandMessage(i, "size must match machine model");
}

std::string validateInstTypeSize(const Inst& inst, BrigTypeX machineType, bool isSourceType) {
  const BrigTypeX type = isSourceType ? getSrcType(inst) : getType(inst);
  if (getTypeSize(type) == getTypeSize(machineType)) return "";
  return std::string(isSourceType ? "Source" : "Instruction") + " type size must match machine model";
}

std::string validateAtomicTypeSize(const Inst& inst, BrigTypeX machineType) {
  const bool isTooLarge = machineType == BRIG_TYPE_B32 && getTypeSize(inst.type()) == 64;
  return isTooLarge ? "Instruction type size 64 is not allowed with small machine model" : "";
}

bool validateDstVector(const OperandRegVector& vector) {
  const auto regs = vector.regs();
  std::vector<SRef> names;
  for (unsigned i = 0; i < regs.size(); ++i) names.push_back(regs[i]);
  // Sorting brings equal names together, so one pass over neighbours finds a repeat: $s1, $s2, $s1
  // becomes $s1, $s1, $s2.
  std::sort(names.begin(), names.end());
  return std::adjacent_find(names.begin(), names.end()) == names.end();
}

}  // namespace HSAIL_ASM
