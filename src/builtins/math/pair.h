// Numbers with about twice T's digits: the sum of two, of which the second is the first one's rounding error.
// They are for finite values that stay clear of overflow.
#pragma once

#include "real.h"

typedef struct {
  T hi, lo;
} Pair;

INLINE Pair make_pair(T hi, T lo) { return (Pair){hi, lo}; }
INLINE Pair as_pair(T x) { return make_pair(x, 0); }
INLINE T rounded(Pair x) { return x.hi + x.lo; }
INLINE Pair negated(Pair x) { return make_pair(-x.hi, -x.lo); }
INLINE Pair either(bool condition, Pair a, Pair b) {
  return make_pair(condition ? a.hi : b.hi, condition ? a.lo : b.lo);
}
// Exact for a power of two.
INLINE Pair times_exactly(Pair x, T factor) { return make_pair(x.hi * factor, x.lo * factor); }

// ---- exact results of two numbers ----

// `large` is zero, or its exponent is not below the other's.
INLINE Pair ordered_sum(T large, T small) {
  const T sum = large + small;
  return make_pair(sum, small - (sum - large));
}

INLINE Pair exact_sum(T a, T b) {
  const T sum = a + b;
  const T from_b = sum - a;
  return make_pair(sum, (a - (sum - from_b)) + (b - from_b));
}

INLINE Pair exact_product(T a, T b) {
  const T product = a * b;
  return make_pair(product, fused(a, b, -product));
}

INLINE Pair pair_of_int(int n) { return IS_DOUBLE ? as_pair(n) : ordered_sum(n & ~0xffff, n & 0xffff); }

// ---- arithmetic ----

INLINE Pair plus(Pair a, T b) {
  const Pair sum = exact_sum(a.hi, b);
  return ordered_sum(sum.hi, sum.lo + a.lo);
}

INLINE Pair pair_sum(Pair a, Pair b) {
  const Pair sum = exact_sum(a.hi, b.hi);
  return ordered_sum(sum.hi, sum.lo + (a.lo + b.lo));
}

INLINE Pair pair_difference(Pair a, Pair b) { return pair_sum(a, negated(b)); }

INLINE Pair times(Pair a, T b) {
  const Pair product = exact_product(a.hi, b);
  return make_pair(product.hi, mul_add(a.lo, b, product.lo));
}

INLINE Pair pair_product(Pair a, Pair b) {
  const Pair product = times(a, b.hi);
  return make_pair(product.hi, mul_add(a.hi, b.lo, product.lo));
}

INLINE Pair pair_quotient(Pair a, Pair b) {
  const T inverse = reciprocal(b.hi);
  const T guess = a.hi * inverse;
  const T rest = mul_add(-b.lo, guess, fused(-b.hi, guess, a.hi) + a.lo);
  return ordered_sum(guess, rest * inverse);
}

INLINE Pair pair_root(Pair x) {
  const T root = square_root(x.hi);
  const T rest = fused(-root, root, x.hi) + x.lo;
  return make_pair(root, root == 0 ? 0 : 0.5f * rest * reciprocal(root));
}
