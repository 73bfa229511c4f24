// The functions that trade accuracy for speed (native_ and half_), and those that do the opposite.
#include "coefficients.h"

T NAME(native_recip, )(T x) { return CHIP(nrcp)(x); }
T NAME(native_divide, )(T x, T y) { return x * CHIP(nrcp)(y); }
T NAME(native_sqrt, )(T x) { return CHIP(nsqrt)(x); }
T NAME(native_rsqrt, )(T x) { return CHIP(nrsqrt)(x); }

#if !IS_DOUBLE

float __native_exp2_f32(float x) { return __hsail_nexp2_f32(x); }
float __native_exp_f32(float x) { return __hsail_nexp2_f32(x * LOG2E.hi); }
float __native_exp10_f32(float x) { return __hsail_nexp2_f32(x * LOG2_10.hi); }
float __native_log2_f32(float x) { return __hsail_nlog2_f32(x); }
float __native_log_f32(float x) { return __hsail_nlog2_f32(x) * LN2.hi; }
float __native_log10_f32(float x) { return __hsail_nlog2_f32(x) * LOG10_2.hi; }
float __native_powr_f32(float x, float y) { return __hsail_nexp2_f32(y * __hsail_nlog2_f32(x)); }
float __native_sin_f32(float x) { return __hsail_nsin_f32(x); }
float __native_cos_f32(float x) { return __hsail_ncos_f32(x); }
float __native_tan_f32(float x) { return __native_divide_f32(__hsail_nsin_f32(x), __hsail_ncos_f32(x)); }

// The native functions have ten good bits and more, but for the trigonometric ones.
float __sin_f32(float x), __cos_f32(float x), __tan_f32(float x);
#define DEFINE_HALF(builtin, prefix) \
  float __half_##builtin##_f32(float x) { return prefix##builtin##_f32(x); }
DEFINE_HALF(recip, __native_)
DEFINE_HALF(sqrt, __native_)
DEFINE_HALF(rsqrt, __native_)
DEFINE_HALF(exp, __native_)
DEFINE_HALF(exp2, __native_)
DEFINE_HALF(exp10, __native_)
DEFINE_HALF(log, __native_)
DEFINE_HALF(log2, __native_)
DEFINE_HALF(log10, __native_)
DEFINE_HALF(sin, __)
DEFINE_HALF(cos, __)
DEFINE_HALF(tan, __)
float __half_divide_f32(float x, float y) { return x / y; }
float __half_powr_f32(float x, float y) { return __native_powr_f32(x, y); }

// ---- correctly rounded, for -cl-fp32-correctly-rounded-divide-sqrt ----

// No quotient of floats lies within two roundings of a double from the middle between two floats. A plain
// division of doubles would be narrowed to the fast one by the optimiser.
float __precise_fp32_div_f32(float x, float y) { return x * (1 / (double)y); }
float __precise_fp32_sqrt_f32(float x) { return __hsail_sqrt_ftz_f32(x); }

EACH_VECTOR(BY_PARTS_2, precise_fp32_div, float)
#define VECTOR_OF_ONE(n, builtin, type) BY_PARTS_1(n, builtin, type, type)
EACH_VECTOR(VECTOR_OF_ONE, precise_fp32_sqrt, float)

#else

// OpenCL has the rest for floats only. The front end can declare them for doubles, too, where they gain
// nothing.
#define DEFINE_PLAIN(builtin)                                                \
  double __##builtin##_f64(double x);                                        \
  double __native_##builtin##_f64(double x) { return __##builtin##_f64(x); } \
  double __half_##builtin##_f64(double x) { return __##builtin##_f64(x); }
DEFINE_PLAIN(exp)
DEFINE_PLAIN(exp2)
DEFINE_PLAIN(exp10)
DEFINE_PLAIN(log)
DEFINE_PLAIN(log2)
DEFINE_PLAIN(log10)
DEFINE_PLAIN(sin)
DEFINE_PLAIN(cos)
DEFINE_PLAIN(tan)
double __sqrt_f64(double x), __rsqrt_f64(double x), __powr_f64(double x, double y);
double __half_sqrt_f64(double x) { return __sqrt_f64(x); }
double __half_rsqrt_f64(double x) { return __rsqrt_f64(x); }
double __half_recip_f64(double x) { return 1 / x; }
double __half_divide_f64(double x, double y) { return x / y; }
double __half_powr_f64(double x, double y) { return __powr_f64(x, y); }
double __native_powr_f64(double x, double y) { return __powr_f64(x, y); }

#endif
