// Scalar arithmetic: functions of the sources, with SCC as an optional last parameter.
#include <algorithm>

#include "lanes.h"

namespace wave {

namespace {

using i32 = int32_t;
using i64 = int64_t;
using u32 = uint32_t;
using u64 = uint64_t;

// Turns a parameter's type into the way its source is read: 8 bytes come from a 64-bit source,
// anything else from a 32-bit one. `runScalar` makes one of these for each parameter.
template <class T>
struct ScalarSource {
  T value;
  ScalarSource(const Place& p) {
    if constexpr (sizeof(T) == 8)
      value = static_cast<T>(p.wave.source64(p.instruction, p.index, Operand<T>::type));
    else
      value = static_cast<T>(p.wave.source32(p.instruction, p.index));
  }
};
// Refers to the wave's own SCC, so a function can read the old value and set the new one through
// the same parameter. It uses up an index without reading a source, which is why it has to come
// last.
template <>
struct ScalarSource<bool&> {
  bool& value;
  ScalarSource(const Place& p) : value(p.wave.scc) {}
};

// The type of the result alone chooses where it goes, so a function that returns bool never writes
// its destination register.
template <class T>
void writeResult(Wave& wave, const Instruction& i, T value) {
  if constexpr (std::is_same_v<T, bool>)
    wave.scc = value;
  else if constexpr (sizeof(T) == 8)
    wave.writeScalarPair(i.destination, static_cast<u64>(value));
  else
    wave.writeScalar(i.destination, static_cast<u32>(value));
}

// F's call operator supplies the parameter types, and K numbers the sources. The tuple reads all
// of them before the function runs and the result is written, so the destination may also be a
// source.
template <class F, class R, class... A, size_t... K>
void runScalar(Wave& wave, const Instruction& i, const F& f, R (F::*)(A...) const,
               std::index_sequence<K...>) {
  std::tuple<ScalarSource<A>...> sources(Place{wave, i, K}...);
  writeResult(wave, i, f(std::get<K>(sources).value...));
}

// A compare's result, a bool, goes to SCC.
template <class F>
Operation scalar(F f) {
  // One static for each type F keeps the inner lambda free of captures. Every lambda has its own
  // type; passing two functions of the same type would make both operations run the first.
  static const F kept = f;
  return {[](Wave& w, const Instruction& i) {
    runScalar(w, i, kept, &F::operator(), std::make_index_sequence<Signature<F>::parameters>());
  }};
}

// A result that sets SCC when it isn't 0.
template <class T>
T tested(T result, bool& scc) {
  scc = result != 0;
  return result;
}

void addSums(Table& t) {
  // The comma sets SCC first and then returns the sum. 0xFFFFFFFF + 1 exceeds 32 bits in the
  // 64-bit sum, so SCC becomes 1 and the result 0.
  t["s_add_u32"] = scalar([](u32 a, u32 b, bool& scc) { return scc = u64{a} + b > ~0u, a + b; });
  t["s_sub_u32"] = scalar([](u32 a, u32 b, bool& scc) { return scc = a < b, a - b; });
  t["s_addc_u32"] = scalar([](u32 a, u32 b, bool& scc) {
    u64 sum = u64{a} + b + scc;
    scc = sum > ~0u;
    return static_cast<u32>(sum);
  });
  t["s_subb_u32"] = scalar([](u32 a, u32 b, bool& scc) {
    // The old borrow has to be saved before SCC is overwritten. Adding it to b in 64 bits matters
    // when b is 0xFFFFFFFF: in 32 bits the sum would wrap to 0 and the borrow would be lost.
    u32 borrow = scc;
    scc = a < u64{b} + borrow;
    return a - b - borrow;
  });
  t["s_add_i32"] = scalar([](i32 a, i32 b, bool& scc) {
    i32 sum;
    // SCC is signed overflow here, not a carry. The builtin still stores the wrapped sum:
    // 0x7FFFFFFF + 1 gives 0x80000000 with SCC 1.
    scc = __builtin_add_overflow(a, b, &sum);
    return sum;
  });
  t["s_sub_i32"] = scalar([](i32 a, i32 b, bool& scc) {
    i32 difference;
    scc = __builtin_sub_overflow(a, b, &difference);
    return difference;
  });
  // Unsigned, because signed overflow is undefined in C++; the low 32 bits are the same either
  // way.
  t["s_mul_i32"] = scalar([](u32 a, u32 b) { return a * b; });
  // Also unsigned, so that 0x80000000, which has no positive counterpart, stays as it is.
  t["s_abs_i32"] = scalar([](u32 a, bool& scc) { return tested(a >> 31 ? 0 - a : a, scc); });
  t["s_absdiff_i32"] = scalar([](i32 a, i32 b, bool& scc) {
    // The order is signed but the subtraction unsigned, so that distant values can't overflow. For
    // -3 and 5 the difference is 0xFFFFFFF8, which is negated to 8.
    u32 difference = static_cast<u32>(a) - static_cast<u32>(b);
    return tested(a < b ? 0 - difference : difference, scc);
  });
}

template <class T>
void addOrder(Table& t, const std::string& type) {
  // SCC tells that the first source was chosen. For equal sources it is 0, in the maximum too.
  t["s_min_" + type] = scalar([](T a, T b, bool& scc) { return scc = a < b, std::min(a, b); });
  t["s_max_" + type] = scalar([](T a, T b, bool& scc) { return scc = a > b, std::max(a, b); });
  t["s_cmp_eq_" + type] = scalar([](T a, T b) { return a == b; });
  t["s_cmp_lg_" + type] = scalar([](T a, T b) { return a != b; });
  t["s_cmp_gt_" + type] = scalar([](T a, T b) { return a > b; });
  t["s_cmp_ge_" + type] = scalar([](T a, T b) { return a >= b; });
  t["s_cmp_lt_" + type] = scalar([](T a, T b) { return a < b; });
  t["s_cmp_le_" + type] = scalar([](T a, T b) { return a <= b; });
}

// Fills each group of four bits in which at least one is set: 0x20 becomes 0x30, then 0x3C, is
// masked to 0x10 and multiplied to 0xF0. Bits that the shifts bring down from the next group reach
// only bits 1 to 3, which the mask removes.
template <class T>
T quadsToWhole(T x) {
  T any = x | x >> 1;
  any = (any | any >> 2) & static_cast<T>(0x1111111111111111);
  return any * 15;
}
// One bit for each group of four, packed at the low end: 0xF020 gives 0b1010.
template <class T>
T quadsToBits(T x) {
  T result = 0;
  for (unsigned quad = 0; quad < sizeof(T) * 2; ++quad)
    result |= static_cast<T>((x >> 4 * quad & 15) != 0) << quad;
  return result;
}
template <class T>
T reversed(T x) {
  T result = 0;
  for (unsigned bit = 0; bit < sizeof(T) * 8; ++bit) result = result << 1 | (x >> bit & 1);
  return result;
}
// Gives -1 for 0, for which the builtin is undefined. To find the lowest zero, callers pass the
// complement.
template <class T>
i32 lowestBit(T x) {
  return x ? __builtin_ctzll(x) : -1;
}
// Counts from the top, so bit 31 of 32 gives 0 and bit 0 gives 31. The builtin counts in 64 bits,
// hence 32 fewer for the narrow type. T has to be unsigned, or widening would copy the sign into
// the upper half.
template <class T>
i32 highestBit(T x) {
  return x ? __builtin_clzll(x) - (64 - static_cast<i32>(sizeof(T)) * 8) : -1;
}

template <class T>
void addLogic(Table& t, const std::string& type) {
  t["s_and_" + type] = scalar([](T a, T b, bool& scc) { return tested<T>(a & b, scc); });
  t["s_or_" + type] = scalar([](T a, T b, bool& scc) { return tested<T>(a | b, scc); });
  t["s_xor_" + type] = scalar([](T a, T b, bool& scc) { return tested<T>(a ^ b, scc); });
  t["s_andn2_" + type] = scalar([](T a, T b, bool& scc) { return tested<T>(a & ~b, scc); });
  t["s_orn2_" + type] = scalar([](T a, T b, bool& scc) { return tested<T>(a | ~b, scc); });
  t["s_nand_" + type] = scalar([](T a, T b, bool& scc) { return tested<T>(~(a & b), scc); });
  t["s_nor_" + type] = scalar([](T a, T b, bool& scc) { return tested<T>(~(a | b), scc); });
  t["s_xnor_" + type] = scalar([](T a, T b, bool& scc) { return tested<T>(~(a ^ b), scc); });
  t["s_not_" + type] = scalar([](T a, bool& scc) { return tested<T>(~a, scc); });
  t["s_wqm_" + type] = scalar([](T a, bool& scc) { return tested<T>(quadsToWhole(a), scc); });
  t["s_quadmask_" + type] = scalar([](T a, bool& scc) { return tested<T>(quadsToBits(a), scc); });
  t["s_brev_" + type] = scalar([](T a) { return reversed(a); });

  // SCC follows the count, not the source: it is 0 if there is no zero bit to count.
  t["s_bcnt0_i32_" + type] =
      scalar([](T a, bool& scc) { return tested<i32>(__builtin_popcountll(static_cast<T>(~a)), scc); });
  t["s_bcnt1_i32_" + type] = scalar([](T a, bool& scc) { return tested<i32>(__builtin_popcountll(a), scc); });
  t["s_ff0_i32_" + type] = scalar([](T a) { return lowestBit<T>(~a); });
  t["s_ff1_i32_" + type] = scalar([](T a) { return lowestBit(a); });
  t["s_flbit_i32_" + type] = scalar([](T a) { return highestBit(a); });

  // Shift counts use only their low 5 or 6 bits, so 33 shifts 32 bits by 1. This also avoids
  // shifts by the full width, which C++ leaves undefined.
  constexpr u32 widthMask = sizeof(T) * 8 - 1;
  t["s_mov_" + type] = scalar([](T a) { return a; });
  // SCC is only read here and keeps its value.
  t["s_cselect_" + type] = scalar([](T a, T b, bool& scc) { return scc ? a : b; });
  // Width 4 and offset 8 give 0xF00. A width of 32 in the 32-bit form wraps to 0 and gives no
  // bits.
  t["s_bfm_" + type] =
      scalar([](u32 a, u32 b) { return static_cast<T>((T{1} << (a & widthMask)) - 1) << (b & widthMask); });
  t["s_lshl_" + type] = scalar([](T a, u32 b, bool& scc) { return tested<T>(a << (b & widthMask), scc); });
  t["s_lshr_" + type] = scalar([](T a, u32 b, bool& scc) { return tested<T>(a >> (b & widthMask), scc); });
  t["s_bitcmp0_" + type] = scalar([](T a, u32 b) { return !(a >> (b & widthMask) & 1); });
  t["s_bitcmp1_" + type] = scalar([](T a, u32 b) { return (a >> (b & widthMask) & 1) != 0; });
}

// The field that the second source describes: its offset in the low bits, its width from bit 16 on.
template <class T>
T bitField(T x, u32 field, bool& scc) {
  constexpr u32 bits = sizeof(T) * 8;
  u32 offset = field & (bits - 1), width = field >> 16 & 127;
  T result = 0;
  // Without a width the result is 0; going on would shift by all the bits of the type.
  if (width) {
    result = x >> offset;
    // Moves the field to the top and back, so that a signed T extends its sign. From 0x12345678,
    // offset 4 and width 8 give 0x1234567, then 0x67000000 and finally 0x67. A field that reaches
    // the top or beyond needs only the first shift, which has extended it already.
    if (offset + width < bits) {
      u32 unused = bits - width;
      result = static_cast<T>(static_cast<std::make_unsigned_t<T>>(result) << unused) >> unused;
    }
  }
  return tested(result, scc);
}

// The number of bits at the top that equal the sign. For -8 the complement is 7, which has 29
// zeros above it. Both 0 and -1 have no bit that differs and give -1.
template <class T>
i32 signBits(T x) {
  return highestBit<std::make_unsigned_t<T>>(x < 0 ? ~x : x);
}

void addFields(Table& t) {
  // The signed type makes the shift copy the sign bit downwards.
  t["s_ashr_i32"] = scalar([](i32 a, u32 b, bool& scc) { return tested(a >> (b & 31), scc); });
  t["s_ashr_i64"] = scalar([](i64 a, u32 b, bool& scc) { return tested(a >> (b & 63), scc); });
  t["s_bfe_u32"] = scalar([](u32 a, u32 b, bool& scc) { return bitField(a, b, scc); });
  t["s_bfe_i32"] = scalar([](i32 a, u32 b, bool& scc) { return bitField(a, b, scc); });
  t["s_bfe_u64"] = scalar([](u64 a, u32 b, bool& scc) { return bitField(a, b, scc); });
  t["s_bfe_i64"] = scalar([](i64 a, u32 b, bool& scc) { return bitField(a, b, scc); });
  t["s_flbit_i32"] = scalar([](i32 a) { return signBits(a); });
  t["s_flbit_i32_i64"] = scalar([](i64 a) { return signBits(a); });
  t["s_sext_i32_i8"] = scalar([](u32 a) { return i32{static_cast<int8_t>(a)}; });
  t["s_sext_i32_i16"] = scalar([](u32 a) { return i32{static_cast<int16_t>(a)}; });
  // Copies an entry that `addLogic` makes, so `addFields` has to run after it.
  t["s_mov_fed_b32"] = t["s_mov_b32"];
}

// ---- What reads its destination ----

void addConditionalMoves(Table& t) {
  // Written without `scalar`, which would always store a result. If SCC is 0, the destination
  // stays untouched and the source isn't read.
  t["s_cmov_b32"] = {[](Wave& w, const Instruction& i) {
    if (w.scc) w.writeScalar(i.destination, w.source32(i, 0));
  }};
  t["s_cmov_b64"] = {[](Wave& w, const Instruction& i) {
    if (w.scc) w.writeScalarPair(i.destination, w.source64(i, 0));
  }};
  // The source is a bit number, of which the low 5 bits count, and the other bits of the
  // destination survive. SCC doesn't change.
  t["s_bitset0_b32"] = {[](Wave& w, const Instruction& i) {
    w.writeScalar(i.destination, w.readScalar(i.destination) & ~(1u << (w.source32(i, 0) & 31)));
  }};
  t["s_bitset1_b32"] = {[](Wave& w, const Instruction& i) {
    w.writeScalar(i.destination, w.readScalar(i.destination) | 1u << (w.source32(i, 0) & 31));
  }};
  // The bit number is still a 32-bit source, but 6 of its bits count, and the shifted 1 must have
  // 64 bits to reach the upper register.
  t["s_bitset0_b64"] = {[](Wave& w, const Instruction& i) {
    w.writeScalarPair(i.destination, w.readScalarPair(i.destination) & ~(u64{1} << (w.source32(i, 0) & 63)));
  }};
  t["s_bitset1_b64"] = {[](Wave& w, const Instruction& i) {
    w.writeScalarPair(i.destination, w.readScalarPair(i.destination) | u64{1} << (w.source32(i, 0) & 63));
  }};
}

// Register numbers that M0 is added to.
void addRelativeMoves(Table& t) {
  // `source[0]` serves as a register number rather than being read as an operand: with source 4
  // and M0 = 2, register 6 is read.
  t["s_movrels_b32"] = {[](Wave& w, const Instruction& i) {
    w.writeScalar(i.destination, w.readScalar(i.source[0] + w.readScalar(M0)));
  }};
  // M0 counts single registers here too, so the next pair is 2 further on.
  t["s_movrels_b64"] = {[](Wave& w, const Instruction& i) {
    w.writeScalarPair(i.destination, w.readScalarPair(i.source[0] + w.readScalar(M0)));
  }};
  t["s_movreld_b32"] = {[](Wave& w, const Instruction& i) {
    w.writeScalar(i.destination + w.readScalar(M0), w.source32(i, 0));
  }};
  t["s_movreld_b64"] = {[](Wave& w, const Instruction& i) {
    w.writeScalarPair(i.destination + w.readScalar(M0), w.source64(i, 0));
  }};
}

// The new mask is computed from the source and the old EXEC before anything is written, so the
// destination may be the source. The old EXEC must be saved before `setPair` replaces it. SCC
// tells whether any lane is left.
template <class F>
Operation saveExec(F f) {
  static const F kept = f;
  return {[](Wave& w, const Instruction& i) {
    u64 lanes = kept(w.source64(i, 0), w.exec());
    w.writeScalarPair(i.destination, w.exec());
    w.setPair(EXEC, lanes);
    w.scc = lanes != 0;
  }};
}
void addSaveExecs(Table& t) {
  t["s_and_saveexec_b64"] = saveExec([](u64 a, u64 exec) { return a & exec; });
  t["s_or_saveexec_b64"] = saveExec([](u64 a, u64 exec) { return a | exec; });
  t["s_xor_saveexec_b64"] = saveExec([](u64 a, u64 exec) { return a ^ exec; });
  t["s_andn2_saveexec_b64"] = saveExec([](u64 a, u64 exec) { return a & ~exec; });
  t["s_orn2_saveexec_b64"] = saveExec([](u64 a, u64 exec) { return a | ~exec; });
  t["s_nand_saveexec_b64"] = saveExec([](u64 a, u64 exec) { return ~(a & exec); });
  t["s_nor_saveexec_b64"] = saveExec([](u64 a, u64 exec) { return ~(a | exec); });
  t["s_xnor_saveexec_b64"] = saveExec([](u64 a, u64 exec) { return ~(a ^ exec); });
}

// ---- With a constant of 16 bits ----

template <class F>
Operation compareConstant(F f) {
  static const F kept = f;
  return {[](Wave& w, const Instruction& i) {
    using T = typename Signature<F>::First;
    // Unsigned compares take the constant's 16 bits without a sign, so 0xFFFF means 65535; signed
    // ones keep the immediate's sign.
    T constant = std::is_signed_v<T> ? static_cast<T>(i.immediate) : static_cast<uint16_t>(i.immediate);
    // The destination field names the register to compare, and only SCC is written.
    w.scc = kept(static_cast<T>(w.readScalar(i.destination)), constant);
  }};
}
template <class T>
void addConstantCompares(Table& t, const std::string& type) {
  t["s_cmpk_eq_" + type] = compareConstant([](T a, T b) { return a == b; });
  t["s_cmpk_lg_" + type] = compareConstant([](T a, T b) { return a != b; });
  t["s_cmpk_gt_" + type] = compareConstant([](T a, T b) { return a > b; });
  t["s_cmpk_ge_" + type] = compareConstant([](T a, T b) { return a >= b; });
  t["s_cmpk_lt_" + type] = compareConstant([](T a, T b) { return a < b; });
  t["s_cmpk_le_" + type] = compareConstant([](T a, T b) { return a <= b; });
}
void addConstants(Table& t) {
  addConstantCompares<i32>(t, "i32");
  addConstantCompares<u32>(t, "u32");
  t["s_movk_i32"] = {
      [](Wave& w, const Instruction& i) { w.writeScalar(i.destination, static_cast<u32>(i.immediate)); }};
  t["s_cmovk_i32"] = {[](Wave& w, const Instruction& i) {
    if (w.scc) w.writeScalar(i.destination, static_cast<u32>(i.immediate));
  }};
  // The destination is also the first source. SCC reports signed overflow, while the wrapped sum
  // is stored all the same.
  t["s_addk_i32"] = {[](Wave& w, const Instruction& i) {
    i32 sum;
    w.scc = __builtin_add_overflow(static_cast<i32>(w.readScalar(i.destination)), i.immediate, &sum);
    w.writeScalar(i.destination, static_cast<u32>(sum));
  }};
  // Multiplies without a sign, which gives the same low 32 bits, and leaves SCC alone.
  t["s_mulk_i32"] = {[](Wave& w, const Instruction& i) {
    w.writeScalar(i.destination, w.readScalar(i.destination) * static_cast<u32>(i.immediate));
  }};
}

}  // namespace

// `addLogic<u32>` has to come before `addFields`, which copies its move. For 64 bits there are
// only the two compares for equality, so `addOrder` isn't used.
void addScalarOperations(Table& t) {
  addSums(t);
  addOrder<i32>(t, "i32");
  addOrder<u32>(t, "u32");
  t["s_cmp_eq_u64"] = scalar([](u64 a, u64 b) { return a == b; });
  t["s_cmp_lg_u64"] = scalar([](u64 a, u64 b) { return a != b; });
  addLogic<u32>(t, "b32");
  addLogic<u64>(t, "b64");
  addFields(t);
  addConditionalMoves(t);
  addRelativeMoves(t);
  addSaveExecs(t);
  addConstants(t);
}

}  // namespace wave
