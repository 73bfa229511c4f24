#pragma once
#include "sc/analysis/ranges.h"
#include "sc/peephole/match_state.h"
#include "support/bytes.h"

// What rules ask about values and instructions.
namespace sc {

// ---- bits ----

constexpr uint32_t kFloatSignBit = 0x80000000;

// The lowest so many bits of a dword, up to all.
constexpr uint32_t LowBits(uint32_t count) { return count < 32 ? (1u << count) - 1 : ~0u; }
// The bits that an extract reads.
constexpr uint32_t FieldBits(uint32_t offset, uint32_t width) { return LowBits(width % 32) << offset % 32; }
constexpr bool HasAllBits(uint32_t mask, uint32_t bits) { return (mask & bits) == bits; }
// How long the mask's run of ones is, which begins at that bit; 0 for all other masks.
constexpr uint32_t RunOfOnes(uint32_t mask, uint32_t from) {
  const auto length = static_cast<uint32_t>(__builtin_popcount(mask));
  return length + from <= 32 && mask == LowBits(length) << from ? length : 0;
}
constexpr uint32_t ShiftRightSigned(uint32_t value, uint32_t amount) {
  return static_cast<uint32_t>(static_cast<int32_t>(value) >> amount);
}

inline float FloatOfBits(uint32_t bits) { return kcl::loadAs<float>(&bits); }
inline uint32_t FloatBits(float value) { return kcl::loadAs<uint32_t>(&value); }
constexpr bool IsDenormalFloat(uint32_t bits) { return (bits & 0x7f800000) == 0 && (bits & 0x7fffff) != 0; }

// ---- ranges ----

inline bool OperandIsZeroExtended(const SourceRead& read, uint32_t bits) {
  return IsZeroExtended(read.inst, read.src, bits);
}
inline bool OperandIsSignExtended(const SourceRead& read, uint32_t bits) {
  return IsSignExtended(read.inst, read.src, bits);
}

// ---- float modes ----

bool RequiresIeee(const SCInst* inst);
// A move, which keeps denormals, may stand for the instruction.
bool AllowDenorm(const SCInstVectorAlu* inst);
// Whatever the float may be, it is no denormal: arithmetic that flushes them has made it.
bool HasNoDenormals(const SourceRead& read);
// The compare may take denormals for zero.
bool MayFlushInputs(const SCInst* compare);

// ---- compares ----

// What a compare of 32 or 64 bits, or a scalar select, finds for two constants.
bool EvalCmpInstOnConstants(const SCInst* compare, uint64_t a, uint64_t b);

}  // namespace sc
