/*
 * Pairs HSAIL bit instructions with host functions that compute the same result. Each row of
 * kCases holds the text of an instruction and a lambda that works out its value from the inputs,
 * either directly or through the helpers above the table. The one test hands each row to
 * CheckOperation with the same values and counts. The helpers take offsets and widths modulo the
 * size of the value, as the rows do with shift counts, so a count of 64 is a legal input and means
 * 0 to a 64-bit instruction.
 */
#include <gtest/gtest.h>

#include <algorithm>

#include "sc/brig/operation_cases.h"

using namespace sc;

namespace {

using In = OperationInputs;

// The count must be smaller than the number of bits in T, or the shift is undefined. Insert makes
// sure of that by taking its width modulo the size first. A count of 0 gives 0, and 8 gives 0xff.
template <class T>
T Ones(uint32_t count) {
  return static_cast<T>((T{1} << count) - 1);
}

// Fields that leave the value end there.
template <class T>
std::make_unsigned_t<T> Extract(T value, uint32_t offset, uint32_t width) {
  constexpr uint32_t kBits = 8 * sizeof(T);
  offset %= kBits;
  // The width wraps before it is cut to what is left above the offset. For the row with offset 60
  // and width 8, only min(8, 64 - 60) = 4 bits remain.
  width = std::min(width % kBits, kBits - offset);
  // Without this return, the last shift would be by kBits, which is undefined.
  if (width == 0) return 0;
  // The field moves up until its highest bit is the highest bit of the value, which drops whatever
  // was above it. This is done unsigned, so that no sign gets in the way.
  const auto top = static_cast<std::make_unsigned_t<T>>(value) << (kBits - offset - width);
  // The cast back to T chooses the kind of shift: a signed T fills with copies of the field's top
  // bit, an unsigned one with zeros.
  return static_cast<std::make_unsigned_t<T>>(static_cast<T>(top) >> (kBits - width));
}

// Replaces a field of base by the low bits of insert and keeps the rest. Offset 4 and width 8 give
// the mask 0xff0. A field that reaches past the top loses its upper bits in the shift, and a width
// equal to the size of T wraps to 0, which returns base unchanged.
template <class T>
T Insert(T base, T insert, uint32_t offset, uint32_t width) {
  constexpr uint32_t kBits = 8 * sizeof(T);
  const T mask = Ones<T>(width % kBits) << offset % kBits;
  return (insert << offset % kBits & mask) | (base & ~mask);
}

// Bit 0 is taken first and pushed up by each later one, so it ends at the top.
template <class T>
T Reverse(T value) {
  T reversed = 0;
  for (uint32_t i = 0; i < 8 * sizeof(T); ++i) reversed = reversed << 1 | (value >> i & 1);
  return reversed;
}

// Counts from the top down to the first bit that differs from the sign. For an unsigned T, value <
// 0 is false, so that is the highest set bit: 1 gives 31 in 32 bits. A signed -2 gives 31 too. If
// no bit differs, as for 0 or a signed -1, the result is all ones.
template <class T>
uint32_t First(T value) {
  constexpr int kTop = 8 * sizeof(T) - 1;
  for (int i = kTop; i >= 0; --i)
    if ((value >> i & 1) != (value < 0)) return static_cast<uint32_t>(kTop - i);
  return ~0u;
}

// Counts from the bottom, unlike First: 0x80000000 gives 31. Zero has no set bit and gives all
// ones.
template <class T>
uint32_t Last(T value) {
  for (uint32_t i = 0; i < 8 * sizeof(T); ++i)
    if (value >> i & 1) return i;
  return ~0u;
}

// Nested macros would hide less than they save: each row is an instruction and its meaning.
constexpr OperationCase kCases[] = {
    {"and_b1 $c0, $c1, $c2;", [](const In& x) { return x.a & x.b; }},
    {"or_b1 $c0, $c1, $c2;", [](const In& x) { return x.a | x.b; }},
    {"xor_b1 $c0, $c1, 1;", [](const In& x) { return ~x.a; }},
    {"not_b1 $c0, $c1;", [](const In& x) { return ~x.a; }},
    {"and_b32 $s0, $s1, $s2;", [](const In& x) { return x.a & x.b; }},
    {"or_b32 $s0, $s1, $s2;", [](const In& x) { return x.a | x.b; }},
    {"xor_b32 $s0, $s1, $s2;", [](const In& x) { return x.a ^ x.b; }},
    {"not_b32 $s0, $s1;", [](const In& x) { return ~x.a; }},
    {"and_b64 $d0, $d1, $d2;", [](const In& x) { return x.a & x.b; }},
    {"or_b64 $d0, $d1, 0x1200000034;", [](const In& x) { return x.a | 0x1200000034; }},
    {"xor_b64 $d0, $d1, $d2;", [](const In& x) { return x.a ^ x.b; }},
    {"not_b64 $d0, $d1;", [](const In& x) { return ~x.a; }},

    {"shl_u32 $s0, $s1, $s5;", [](const In& x) -> Bits128 { return x.a32() << x.i % 32; }},
    {"shl_s64 $d0, $d1, $s5;", [](const In& x) -> Bits128 { return x.a64() << x.i % 64; }},
    {"shr_u32 $s0, $s1, $s5;", [](const In& x) -> Bits128 { return x.a32() >> x.i % 32; }},
    {"shr_s32 $s0, $s1, $s5;",
     [](const In& x) { return static_cast<Bits128>(static_cast<int32_t>(x.a32()) >> x.i % 32); }},
    {"shr_u64 $d0, $d1, $s5;", [](const In& x) -> Bits128 { return x.a64() >> x.i % 64; }},
    {"shr_s64 $d0, $d1, $s5;",
     [](const In& x) { return static_cast<Bits128>(static_cast<int64_t>(x.a64()) >> x.i % 64); }},

    {"popcount_u32_b32 $s0, $s1;", [](const In& x) -> Bits128 { return __builtin_popcount(x.a32()); }},
    {"popcount_u32_b64 $s0, $d1;", [](const In& x) -> Bits128 { return __builtin_popcountll(x.a64()); }},

    {"bitextract_u32 $s0, $s1, $s5, $s6;",
     [](const In& x) -> Bits128 { return Extract<uint32_t>(x.a32(), x.i, x.j); }},
    {"bitextract_s32 $s0, $s1, $s5, $s6;",
     [](const In& x) -> Bits128 { return Extract(static_cast<int32_t>(x.a32()), x.i, x.j); }},
    {"bitextract_u64 $d0, $d1, $s5, $s6;",
     [](const In& x) -> Bits128 { return Extract<uint64_t>(x.a64(), x.i, x.j); }},
    {"bitextract_s64 $d0, $d1, $s5, $s6;",
     [](const In& x) -> Bits128 { return Extract(static_cast<int64_t>(x.a64()), x.i, x.j); }},
    {"bitextract_s64 $d0, $d1, $s5, 7;",
     [](const In& x) -> Bits128 { return Extract(static_cast<int64_t>(x.a64()), x.i, 7); }},
    {"bitextract_u64 $d0, $d1, 4, $s6;",
     [](const In& x) -> Bits128 { return Extract<uint64_t>(x.a64(), 4, x.j); }},
    {"bitextract_u64 $d0, $d1, 4, 8;",
     [](const In& x) -> Bits128 { return Extract<uint64_t>(x.a64(), 4, 8); }},
    {"bitextract_s64 $d0, $d1, 60, 8;",
     [](const In& x) -> Bits128 { return Extract(static_cast<int64_t>(x.a64()), 60, 8); }},
    {"bitextract_u64 $d0, $d1, $s5, 64;", [](const In&) -> Bits128 { return 0; }},

    {"bitinsert_u32 $s0, $s1, $s2, $s5, $s6;",
     [](const In& x) -> Bits128 { return Insert(x.a32(), x.b32(), x.i, x.j); }},
    {"bitinsert_s32 $s0, $s1, $s2, 4, 8;",
     [](const In& x) -> Bits128 { return Insert(x.a32(), x.b32(), 4, 8); }},
    {"bitinsert_u64 $d0, $d1, $d2, $s5, $s6;",
     [](const In& x) -> Bits128 { return Insert(x.a64(), x.b64(), x.i, x.j); }},
    {"bitinsert_s64 $d0, $d1, $d2, 28, 9;",
     [](const In& x) -> Bits128 { return Insert(x.a64(), x.b64(), 28, 9); }},

    {"bitmask_b32 $s0, $s5, $s6;", [](const In& x) -> Bits128 { return Insert(0u, ~0u, x.i, x.j); }},
    {"bitmask_b32 $s0, 4, 8;", [](const In&) -> Bits128 { return 0xff0; }},
    {"bitmask_b64 $d0, $s5, $s6;",
     [](const In& x) -> Bits128 { return Insert(uint64_t{0}, ~uint64_t{0}, x.i, x.j); }},
    {"bitmask_b64 $d0, 30, 8;", [](const In&) -> Bits128 { return uint64_t{0xff} << 30; }},

    {"bitrev_b32 $s0, $s1;", [](const In& x) -> Bits128 { return Reverse(x.a32()); }},
    {"bitrev_b64 $d0, $d1;", [](const In& x) -> Bits128 { return Reverse(x.a64()); }},
    {"bitselect_b32 $s0, $s1, $s2, $s3;", [](const In& x) { return (x.a & x.b) | (~x.a & x.c); }},
    {"bitselect_b64 $d0, $d1, $d2, $d3;", [](const In& x) { return (x.a & x.b) | (~x.a & x.c); }},

    {"firstbit_u32_u32 $s0, $s1;", [](const In& x) -> Bits128 { return First(x.a32()); }},
    {"firstbit_u32_s32 $s0, $s1;", [](const In& x) -> Bits128 { return First<int32_t>(x.a32()); }},
    {"firstbit_u32_u64 $s0, $d1;", [](const In& x) -> Bits128 { return First(x.a64()); }},
    {"firstbit_u32_s64 $s0, $d1;", [](const In& x) -> Bits128 { return First<int64_t>(x.a64()); }},
    {"lastbit_u32_u32 $s0, $s1;", [](const In& x) -> Bits128 { return Last(x.a32()); }},
    {"lastbit_u32_s64 $s0, $d1;", [](const In& x) -> Bits128 { return Last(x.a64()); }},
};

TEST(BrigBits, EqualWhatTheHostComputes) {
  // The values sit around the borders of 32 and 64 bits. For instance, 0x100000000 is nonzero as a
  // whole but zero in its low half.
  const std::vector<Bits128> values = {0,
                                       1,
                                       0x80000000,
                                       0xffffffff,
                                       0x100000000,
                                       0x0123456789abcdef,
                                       0xfedcba9876543210,
                                       0x8000000000000000,
                                       ~uint64_t{0}};
  // The counts lie on both sides of each register size. As a shift count, 33 means 1 to a 32-bit
  // instruction but stays 33 for a 64-bit one.
  for (const OperationCase& test : kCases) CheckOperation(test, values, {0, 1, 5, 31, 32, 33, 63, 64});
}

}  // namespace
