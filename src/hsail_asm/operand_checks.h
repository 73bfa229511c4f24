#pragma once
#include <string>

#include "hsail_asm/container.h"

// Rules of one instruction that ask for a register, or for sizes that agree. A check gives the message that
// tells what is wrong, "" when the rule holds. `machineType` is b32 or b64.
namespace HSAIL_ASM {

// Whether a register may be larger than the value that it holds. One of 32 bits always takes 8 and 16 bits.
struct Widening {
  bool integers = false;
  bool floats = false;
};

// Whose size a source operand must have.
enum class SourceSize { kOperation, kSourceType };

std::string validateDstOperand(const Inst& inst, unsigned i, Widening allowed);
std::string validateSrcOperand(const Inst& inst, unsigned i, Widening allowed, SourceSize expected);
std::string validateOperandTypeSize(const Inst& inst, unsigned i, BrigTypeX machineType);
std::string validateInstTypeSize(const Inst& inst, BrigTypeX machineType, bool isSourceType);
std::string validateAtomicTypeSize(const Inst& inst, BrigTypeX machineType);

// False when the vector names a register twice.
bool validateDstVector(const OperandRegVector& vector);

}  // namespace HSAIL_ASM
