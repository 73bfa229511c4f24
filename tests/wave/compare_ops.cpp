// Vector compares, which give a bit for each lane.
#include <cmath>

#include "lanes.h"

namespace wave {

namespace {

// Fills the operation table with vector compares and class tests, starting from addCompares. A
// predicate goes to addBoth, which wraps it twice, once for the plain name and once for the one
// that also narrows EXEC. Integer predicates get there directly, while float ones first pass
// through addFloatCompare, which prepares both operands with comparable and then copies the
// finished entries to the signalling names. Class tests compare no numbers: classOf turns the bits
// of a value into a single set bit, which is tested against the mask operand.
template <class T>
T comparable(T x, const Modes&) {
  return x;
}
// Being no template, this overload wins for Half, so the generic predicates below work on doubles
// and needn't know the half format.
double comparable(Half x, const Modes& m) { return m.widen(x); }

// The compare under the names of both its forms: v_cmp_ and v_cmpx_, which narrows EXEC as well.
template <class F>
void addBoth(Table& t, const std::string& name, F f) {
  t["v_cmp_" + name] = compare<false>(f);
  t["v_cmpx_" + name] = compare<true>(f);
}

// The lambdas' parameter types alone carry the width and sign to compare: 0xFFFFFFFF is less than
// 0 as int32_t, but not as uint32_t.
template <class T>
void addIntegerCompares(Table& t, const std::string& type) {
  addBoth(t, "f_" + type, [](T, T) { return false; });
  addBoth(t, "lt_" + type, [](T a, T b) { return a < b; });
  addBoth(t, "eq_" + type, [](T a, T b) { return a == b; });
  addBoth(t, "le_" + type, [](T a, T b) { return a <= b; });
  addBoth(t, "gt_" + type, [](T a, T b) { return a > b; });
  addBoth(t, "ne_" + type, [](T a, T b) { return a != b; });
  addBoth(t, "ge_" + type, [](T a, T b) { return a >= b; });
  addBoth(t, "t_" + type, [](T, T) { return true; });
}

template <class T, class F>
void addFloatCompare(Table& t, const char* condition, const std::string& type, F f) {
  // Kept in a static so that the lambda below captures nothing. There is one static for each T and
  // F, so every predicate needs a type of its own, as separate lambdas have; a second call with
  // the same types would still use the first predicate.
  static const F kept = f;
  std::string name = std::string(condition) + "_" + type;
  addBoth(t, name, [](T a, T b, const Modes& m) { return kept(comparable(a, m), comparable(b, m)); });
  // Forms that signal for quiet NaNs, too, of which nothing is seen here.
  t["v_cmps_" + name] = t["v_cmp_" + name];
  // Copies finished entries, so addBoth must have run before.
  t["v_cmpsx_" + name] = t["v_cmpx_" + name];
}

template <class T>
void addFloatCompares(Table& t, const std::string& type) {
  addFloatCompare<T>(t, "f", type, [](auto, auto) { return false; });
  addFloatCompare<T>(t, "lt", type, [](auto a, auto b) { return a < b; });
  addFloatCompare<T>(t, "eq", type, [](auto a, auto b) { return a == b; });
  addFloatCompare<T>(t, "le", type, [](auto a, auto b) { return a <= b; });
  addFloatCompare<T>(t, "gt", type, [](auto a, auto b) { return a > b; });
  // Not written as a != b, which would be true for a NaN.
  addFloatCompare<T>(t, "lg", type, [](auto a, auto b) { return a < b || a > b; });
  addFloatCompare<T>(t, "ge", type, [](auto a, auto b) { return a >= b; });
  addFloatCompare<T>(t, "o", type, [](auto a, auto b) { return !std::isunordered(a, b); });
  addFloatCompare<T>(t, "u", type, [](auto a, auto b) { return std::isunordered(a, b); });
  // The negated conditions differ from their opposites when a NaN is involved: for NaN and 1, nge
  // is true but lt is false.
  addFloatCompare<T>(t, "nge", type, [](auto a, auto b) { return !(a >= b); });
  addFloatCompare<T>(t, "nlg", type, [](auto a, auto b) { return !(a < b || a > b); });
  addFloatCompare<T>(t, "ngt", type, [](auto a, auto b) { return !(a > b); });
  addFloatCompare<T>(t, "nle", type, [](auto a, auto b) { return !(a <= b); });
  addFloatCompare<T>(t, "neq", type, [](auto a, auto b) { return !(a == b); });
  addFloatCompare<T>(t, "nlt", type, [](auto a, auto b) { return !(a < b); });
  addFloatCompare<T>(t, "tru", type, [](auto, auto) { return true; });
}

// The value's class as the one bit that v_cmp_class looks for in its mask. `fractionBits` tells the format.
uint32_t classOf(uint64_t bits, unsigned width, unsigned fractionBits, bool keepsDenormals, bool quiets) {
  // These are bit positions. Positive denormals, normals and infinity have no names here but come
  // out as 7, 8 and 9 at the end.
  enum { SignallingNan, QuietNan, NegativeInfinity, NegativeNormal, NegativeDenormal, NegativeZero, Zero };
  bool negative = bits >> (width - 1) & 1;
  uint64_t fraction = bits & ((uint64_t{1} << fractionBits) - 1);
  uint64_t exponent = bits >> fractionBits & ((uint64_t{1} << (width - 1 - fractionBits)) - 1);
  bool allOnes = exponent == (uint64_t{1} << (width - 1 - fractionBits)) - 1;
  // The highest fraction bit marks a quiet NaN: as a float 0x7FC00000 gives 2 and 0x7FA00000 gives
  // 1, or 2 as well if `quiets` is set.
  if (allOnes && fraction) return 1u << (quiets || fraction >> (fractionBits - 1) ? QuietNan : SignallingNan);
  // A denormal that isn't kept counts as a zero: the float 0x80000001 gives 1 << 4 when kept, else
  // 1 << 5.
  unsigned ofNegative = allOnes                      ? NegativeInfinity
                        : exponent                   ? NegativeNormal
                        : fraction && keepsDenormals ? NegativeDenormal
                                                     : NegativeZero;
  // The positive classes follow in the opposite order.
  return 1u << (negative ? ofNegative : Zero + (NegativeZero - ofNegative));
}

void addClasses(Table& t) {
  // Halves ask no mode: their denormals and signalling NaNs are told apart in any case.
  addBoth(t, "class_f16",
          [](Half x, uint32_t mask) { return (classOf(x.bits, 16, 10, true, false) & mask) != 0; });
  addBoth(t, "class_f32", [](uint32_t x, uint32_t mask, const Modes& m) {
    return (classOf(x, 32, 23, m.wave.keepsSources(false), m.wave.ieee()) & mask) != 0;
  });
  addBoth(t, "class_f64", [](uint64_t x, uint32_t mask, const Modes& m) {
    return (classOf(x, 64, 52, m.wave.keepsSources(true), m.wave.ieee()) & mask) != 0;
  });
}

}  // namespace

void addCompares(Table& t) {
  addIntegerCompares<int16_t>(t, "i16");
  addIntegerCompares<uint16_t>(t, "u16");
  addIntegerCompares<int32_t>(t, "i32");
  addIntegerCompares<uint32_t>(t, "u32");
  addIntegerCompares<int64_t>(t, "i64");
  addIntegerCompares<uint64_t>(t, "u64");
  addFloatCompares<Half>(t, "f16");
  addFloatCompares<float>(t, "f32");
  addFloatCompares<double>(t, "f64");
  addClasses(t);
}

}  // namespace wave
