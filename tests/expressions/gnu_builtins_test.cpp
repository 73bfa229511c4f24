// GNU C's builtin functions, for values that are known only at run time and for constants.
#include "expressions/as_on_host.h"

namespace {

TEST(GnuBuiltins, CountBits) {
  EXPECT_AS_ON_HOST(const unsigned u = x * 0x1010101u + 1; const long l = (long)u << 20 | 1;
                    return __builtin_clz(u | 1) + 100 * __builtin_ctz(u | 1 << 9) + 7 * __builtin_ffs(x) +
                           __builtin_parity(u) * 1000 + __builtin_clzl(l) * 10000 + __builtin_parityl(l) +
                           __builtin_ctzll(l << 7) * 3 + __builtin_ffsl(x * 65536l) * 5 +
                           __builtin_popcountl(l) + __builtin_abs(x););
  EXPECT_AS_ON_HOST(enum {bits = __builtin_clz(1) + 100 * __builtin_ctzl(8) + 1000 * __builtin_ffs(48) +
                                 __builtin_parityll(7) + 10 * __builtin_popcountl(255)};
                    return x + bits;);
}

TEST(GnuBuiltins, ClassifyFloats) {
  EXPECT_AS_ON_HOST(const float zero = x == -20 ? 1.0f : 0.0f; const float f = x == 1   ? 1 / zero
                                                                               : x == 2 ? zero / zero
                                                                               : x == 3 ? zero
                                                                                        : x;
                    return __builtin_isnan(f) + 2 * !!__builtin_isinf(f) + 4 * __builtin_isfinite(f) +
                           8 * __builtin_isnormal(f) + 16 * __builtin_fpclassify(0, 1, 2, 3, 4, f););
  EXPECT_AS_ON_HOST(return x + __builtin_isnan(__builtin_nanf("")) + 2 * (__builtin_inff() > 3e38f) +
                               4 * !!__builtin_isinf(__builtin_huge_val()) +
                               8 * (int)__builtin_powf(x, 2.0f) + (int)__builtin_powf(2.0f, 3.0f););
}

TEST(GnuBuiltins, TellConstants) {
  EXPECT_AS_ON_HOST(int n = x;
                    const int known = __builtin_constant_p(n++) + 2 * __builtin_constant_p(3) +
                                      4 * __builtin_constant_p("text") + 8 * __builtin_constant_p(1.5f);
                    return n * 100 + known;);
}

}  // namespace
