// The common functions, each by the standard's formula.
#include "real.h"

#define DEGREES_PER_RADIAN ((T)57.295779513082320877)
#define RADIANS_PER_DEGREE ((T)0.017453292519943295769)

T NAME(degrees, )(T x) { return DEGREES_PER_RADIAN * x; }
T NAME(radians, )(T x) { return RADIANS_PER_DEGREE * x; }

T NAME(max, )(T x, T y) { return larger(x, y); }
T NAME(min, )(T x, T y) { return smaller(x, y); }
T NAME(clamp, )(T x, T low, T high) { return smaller(larger(x, low), high); }

T NAME(mix, )(T x, T y, T share) { return x + (y - x) * share; }
T NAME(step, )(T edge, T x) { return x < edge ? 0 : 1; }

T NAME(smoothstep, )(T low, T high, T x) {
  const T t = NAME(clamp, )((x - low) / (high - low), 0, 1);
  return t * t * (3 - 2 * t);
}

T NAME(sign, )(T x) { return is_nan(x) ? 0 : with_sign(x == 0 ? 0 : 1, x); }
