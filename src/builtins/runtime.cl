// What code for a 32-bit processor calls where it has no instruction.
#include "types.h"

// Long division, a bit at a time: the operator would call these functions again.
INLINE ulong divide(ulong dividend, ulong divisor, ulong* remainder) {
  ulong rest = 0;
  for (int bit = 0; bit < 64; ++bit) {
    const bool carries = (long)rest < 0;
    rest = rest << 1 | dividend >> 63;
    const bool goes_into = carries || rest >= divisor;
    if (goes_into) rest -= divisor;
    dividend = dividend << 1 | goes_into;
  }
  *remainder = rest;
  return dividend;
}

INLINE ulong negate_if(bool condition, ulong x) { return condition ? -x : x; }
INLINE ulong magnitude(long x) { return negate_if(x < 0, x); }

ulong __kivrt_div_u64(ulong a, ulong b) {
  ulong remainder;
  return divide(a, b, &remainder);
}

ulong __kivrt_mod_u64(ulong a, ulong b) {
  ulong remainder;
  divide(a, b, &remainder);
  return remainder;
}

long __kivrt_div_i64(long a, long b) {
  return negate_if((a ^ b) < 0, __kivrt_div_u64(magnitude(a), magnitude(b)));
}
long __kivrt_mod_i64(long a, long b) { return negate_if(a < 0, __kivrt_mod_u64(magnitude(a), magnitude(b))); }

ulong __kivrt_cvt_f64_to_u64(double x) {
  const uint high = x * 0x1p-32;
  const uint low = x - high * 0x1p32;
  return (ulong)high << 32 | low;
}

ulong __kivrt_cvt_f32_to_u64(float x) { return __kivrt_cvt_f64_to_u64(x); }
