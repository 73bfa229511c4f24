#pragma once
#include "sc/ir/inst_classes.h"

// Values of 64 bits, which vector instructions compute by halves.
namespace sc {

// Half of a 64-bit value: a dword of a register, or a constant.
struct Half {
  SCOperand* reg;  // null: a constant
  uint32_t value;  // the constant, or the byte of the register that the half begins with

  SCInst* Def() const { return reg ? reg->Def() : nullptr; }
  bool operator==(const Half& other) const { return reg == other.reg && value == other.value; }
};

struct Wide {
  Half lo;
  Half hi;

  bool IsConstant() const { return !lo.reg && !hi.reg; }
  uint64_t Constant() const { return uint64_t{hi.value} << 32 | lo.value; }
  // Both halves stand side by side in a register.
  bool IsPair() const { return lo.reg && lo.reg == hi.reg && hi.value == lo.value + 4; }
  bool operator==(const Wide& other) const { return lo == other.lo && hi == other.hi; }
};

Half ReadHalf(const SCInst* reader, uint32_t src, uint32_t byte);
// The same, or what a merge put there.
Half ReadPart(const SCInst* reader, uint32_t src, uint32_t byte);
Wide ReadWide(const SCInst* reader, uint32_t src);
// Whether another block can read the same there. Behind a loop, each lane has the numbers with which it left,
// but a scalar register doesn't.
bool HoldsIn(const Half& half, const SCBlock* reader);
bool HoldsIn(const Wide& value, const SCBlock* reader);

// Takes whole registers as they are: no sign is changed, and nothing is extended.
bool IsPlain(const SCInst* inst);
// The instruction that adds up or subtracts the high halves, if the value is a sum or a difference.
const SCInst* GetSum(const Wide& value);
bool Subtracts(const SCInst* high);
// Any pairing of the halves gives the same sum; this one keeps registers together.
Wide GetTerm(const SCInst* high, uint32_t i);

}  // namespace sc
