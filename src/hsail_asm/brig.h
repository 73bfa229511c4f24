#pragma once
#include <cstdint>

// The numbers of BRIG, the binary form of HSAIL: enumerations and the records of bits inside items.
// brig_items.def lays out the items themselves.
namespace Brig {

#define BRIG_ENUM(name, type) enum name : type {
#define BRIG_VALUE(name, number, text) name = number,
#define BRIG_ENUM_END(name) \
  }                         \
  ;
#include "hsail_asm/brig_enums.def"

constexpr uint16_t BRIG_TYPE_PACK_32 = 1 << 5;  // added to an element type, these give the packed types
constexpr uint16_t BRIG_TYPE_PACK_64 = 2 << 5;
constexpr uint16_t BRIG_TYPE_PACK_128 = 3 << 5;

}  // namespace Brig

namespace HSAIL_ASM {
using namespace Brig;

namespace detail {
// Bits [First, First + Count) of a record.
template <unsigned First, unsigned Count, class Bits>
constexpr unsigned getBits(Bits all) {
  return (all >> First) & ((1u << Count) - 1);
}
template <unsigned First, unsigned Count, class Bits>
void setBits(Bits& all, unsigned value) {
  constexpr unsigned mask = ((1u << Count) - 1) << First;
  all = static_cast<Bits>((all & ~mask) | ((value << First) & mask));
}
}  // namespace detail

#define BRIG_BITS(type, name, first, count)                                  \
  type name() const { return type(detail::getBits<first, count>(allBits)); } \
  void name(type value) { detail::setBits<first, count>(allBits, unsigned(value)); }

struct AluModifier {
  uint16_t allBits = 0;
  BRIG_BITS(BrigRound, round, 0, 4)
  BRIG_BITS(bool, ftz, 4, 1)
};

struct MemoryModifier {
  uint16_t allBits = 0;
  BRIG_BITS(bool, aligned, 0, 1)
};

struct ExecutableModifier {
  uint8_t allBits = 0;
  BRIG_BITS(BrigLinkage, linkage, 0, 2)
  BRIG_BITS(bool, isDeclaration, 2, 1)
};

struct SymbolModifier {
  uint8_t allBits = 0;
  BRIG_BITS(BrigLinkage, linkage, 0, 2)
  BRIG_BITS(bool, isDeclaration, 2, 1)
  BRIG_BITS(bool, isConst, 3, 1)
  BRIG_BITS(bool, isArray, 4, 1)
  BRIG_BITS(bool, isFlexArray, 5, 1)
};

struct SamplerModifier {
  uint8_t allBits = 0;
  BRIG_BITS(BrigSamplerFilter, filter, 0, 6)
  BRIG_BITS(bool, isUnnormalized, 6, 1)
};
#undef BRIG_BITS

}  // namespace HSAIL_ASM
