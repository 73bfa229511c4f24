// Sine, cosine and tangent, of radians and of half turns.
#include "angles.h"
#include "second_results.h"

INLINE T sine_of_rest(Pair r) {
  const T square = r.hi * r.hi;
  return r.hi + mul_add(square, mul_add(r.hi, sin_tail(square), -0.5f * r.lo), r.lo);
}

INLINE T cosine_of_rest(Pair r) {
  const T square = r.hi * r.hi;
  return 1 + mul_add(square, mul_add(square, cos_tail(square), -0.5f), -r.hi * r.lo);
}

INLINE T sine(Angle angle) {
  const T along = cosine_of_rest(angle.rest), across = sine_of_rest(angle.rest);
  return negated_if(angle.quadrant & 2, angle.quadrant & 1 ? along : across);
}

INLINE T cosine(Angle angle) { return sine((Angle){angle.quadrant + 1, angle.rest}); }
INLINE T tangent(Angle angle) { return quotient(sine(angle), cosine(angle)); }

// An odd function's value at x, from that at |x|.
INLINE T odd(T x, T value) { return AS(T, AS(U, value) ^ (AS(U, x) & SIGN_MASK)); }

T NAME(sin, )(T x) { return odd(x, sine(reduce_radians(magnitude(x)))); }
T NAME(cos, )(T x) { return cosine(reduce_radians(magnitude(x))); }
T NAME(tan, )(T x) { return odd(x, tangent(reduce_radians(magnitude(x)))); }

T POINTER_NAME(sincos, private, )(T x, T* cos_x) {
  const Angle angle = reduce_radians(magnitude(x));
  *cos_x = cosine(angle);
  return odd(x, sine(angle));
}
DEFINE_FORMS_WITH_FLOAT(sincos)

// Adding zero makes every zero positive.
T NAME(sinpi, )(T x) { return odd(x, sine(reduce_half_turns(magnitude(x))) + 0); }
T NAME(cospi, )(T x) { return cosine(reduce_half_turns(magnitude(x))) + 0; }

T NAME(tanpi, )(T x) {
  const Angle angle = reduce_half_turns(magnitude(x));
  const T on_axis = negated_if(angle.quadrant & 2, angle.quadrant & 1 ? INFINITE : 0);
  return odd(x, angle.rest.hi == 0 ? on_axis : tangent(angle));
}
