// Constants and polynomials, written by fit/fit.py.
// clang-format off
#pragma once

#include "pair.h"

#define ERFC_CENTRE 4
#define STIRLING_START 8

// The bits of 2 / pi; the first word stands before the point.
#define TWO_OVER_PI_WORDS \
  0x00000000, 0xa2f9836e, 0x4e441529, 0xfc2757d1, 0xf534ddc0, 0xdb629599, 0x3c439041, 0xfe5163ab, \
  0xdebbc561, 0xb7246e3a, 0x424dd2e0, 0x06492eea, 0x09d1921c, 0xfe1deb1c, 0xb129a73e, 0xe88235f5, \
  0x2ebb4484, 0xe99c7026, 0xb45f7e41, 0x3991d639, 0x835339f4, 0x9c845f8b, 0xbdf9283b, 0x1ff897ff, \
  0xde05980f, 0xef2f118b, 0x5a0a6d1f, 0x6d367ecf, 0x27cb09b7, 0x4f463f66, 0x9e5fea2d, 0x7527bac7, \
  0xebe5f17b, 0x3d0739f7, 0x8a5292ea, 0x6bfb5fb1, 0x1f8d5d08, 0x56033046

#if BITS(T) == 32

#define PI make_pair(0x1.921fb6p+1f, -0x1.777a5cp-24f)
#define INVERSE_PI make_pair(0x1.45f306p-2f, 0x1.b9391p-27f)
#define LN2 make_pair(0x1.62e43p-1f, -0x1.05c61p-29f)
#define LN10 make_pair(0x1.26bb1cp+1f, -0x1.12aabap-25f)
#define LOG2E make_pair(0x1.715476p+0f, 0x1.4ae0cp-26f)
#define LOG10E make_pair(0x1.bcb7b2p-2f, -0x1.5b235ep-27f)
#define LOG10_2 make_pair(0x1.344136p-2f, -0x1.ec10cp-27f)
#define LOG2_10 make_pair(0x1.a934fp+1f, 0x1.2f346ep-24f)
#define TWO_THIRDS make_pair(0x1.555556p-1f, -0x1.555556p-26f)
#define LOG_SQRT_2PI make_pair(0x1.d67f1cp-1f, 0x1.0c97d6p-26f)
#define PI_THIRD_PART (-0x1.ee59dap-49f)

// e^r = 1 + r + r^2 P(r) for |r| <= ln 2 / 2
INLINE T exp_tail(T x) {
  T p = 0x1.a1257ep-13f;
  p = mul_add(p, x, 0x1.6d435p-10f);
  p = mul_add(p, x, 0x1.1110ep-7f);
  p = mul_add(p, x, 0x1.5554e8p-5f);
  p = mul_add(p, x, 0x1.555556p-3f);
  p = mul_add(p, x, 0x1.p-1f);
  return p;
}

// ln((1 + s) / (1 - s)) = 2s + 2/3 s^3 + s^5 P(s^2) for |s| <= 3 - 2 sqrt 2
INLINE T log_tail(T x) {
  T p = 0x1.87a09cp-3f;
  p = mul_add(p, x, 0x1.c6c086p-3f);
  p = mul_add(p, x, 0x1.24928ep-2f);
  p = mul_add(p, x, 0x1.99999ap-2f);
  return p;
}

// sin r = r + r^3 P(r^2) for |r| <= pi / 4
INLINE T sin_tail(T x) {
  T p = -0x1.9aacep-13f;
  p = mul_add(p, x, 0x1.110bf2p-7f);
  p = mul_add(p, x, -0x1.555552p-3f);
  return p;
}

// cos r = 1 - r^2 / 2 + r^4 P(r^2) for |r| <= pi / 4
INLINE T cos_tail(T x) {
  T p = 0x1.9bc182p-16f;
  p = mul_add(p, x, -0x1.6c12a8p-10f);
  p = mul_add(p, x, 0x1.555554p-5f);
  return p;
}

// asin x = x + x^3 P(x^2) for |x| <= 1 / 2
INLINE T asin_tail(T x) {
  T p = 0x1.13fed4p-5f;
  p = mul_add(p, x, 0x1.18f91ep-6f);
  p = mul_add(p, x, 0x1.fd8da2p-6f);
  p = mul_add(p, x, 0x1.6d5bbap-5f);
  p = mul_add(p, x, 0x1.33343p-4f);
  p = mul_add(p, x, 0x1.555554p-3f);
  return p;
}

// atan x = x + x^3 P(x^2) for |x| <= 1
INLINE T atan_tail(T x) {
  T p = -0x1.38de56p-9f;
  p = mul_add(p, x, 0x1.ba9f66p-7f);
  p = mul_add(p, x, -0x1.25dc12p-5f);
  p = mul_add(p, x, 0x1.0001c6p-4f);
  p = mul_add(p, x, -0x1.6295f8p-4f);
  p = mul_add(p, x, 0x1.c3f168p-4f);
  p = mul_add(p, x, -0x1.246cd2p-3f);
  p = mul_add(p, x, 0x1.99983cp-3f);
  p = mul_add(p, x, -0x1.555554p-2f);
  return p;
}

// erf x = x + x P(x^2) for |x| <= 1
INLINE T erf_tail(T x) {
  T p = 0x1.4a569p-14f;
  p = mul_add(p, x, -0x1.a45088p-11f);
  p = mul_add(p, x, 0x1.54127p-8f);
  p = mul_add(p, x, -0x1.b7fabap-6f);
  p = mul_add(p, x, 0x1.ce2d1p-4f);
  p = mul_add(p, x, -0x1.81273ep-2f);
  p = mul_add(p, x, 0x1.06eba8p-3f);
  return p;
}

// (1 + 2x) e^(x^2) erfc x = P((x - 4) / (x + 4)) for x up to 10.1
INLINE T scaled_erfc(T x) {
  T p = 0x1.c10634p-11f;
  p = mul_add(p, x, 0x1.c76f6cp-8f);
  p = mul_add(p, x, -0x1.053b86p-6f);
  p = mul_add(p, x, 0x1.2a79d6p-5f);
  p = mul_add(p, x, -0x1.10d9b6p-4f);
  p = mul_add(p, x, 0x1.8049bap-4f);
  p = mul_add(p, x, -0x1.9dabd8p-4f);
  p = mul_add(p, x, 0x1.16e8eap-4f);
  p = mul_add(p, x, 0x1.f7e406p-7f);
  p = mul_add(p, x, -0x1.1df1a6p-3f);
  p = mul_add(p, x, 0x1.3ba592p+0f);
  return p;
}

// ln gamma x = (x - 1/2) ln x - x + ln sqrt(2 pi) + P(1 / x^2) / x from 8 on
INLINE T stirling_tail(T x) {
  T p = 0x1.98f67cp-11f;
  p = mul_add(p, x, -0x1.6c1418p-9f);
  p = mul_add(p, x, 0x1.555556p-4f);
  return p;
}

// ln gamma (2 + t) = t P(t) for |t| <= 1 / 4
INLINE T log_gamma_near_two(T x) {
  T p = 0x1.8135d8p-9f;
  p = mul_add(p, x, -0x1.eb7218p-8f);
  p = mul_add(p, x, 0x1.512d66p-6f);
  p = mul_add(p, x, -0x1.13dd36p-4f);
  p = mul_add(p, x, 0x1.4a34ccp-2f);
  p = mul_add(p, x, 0x1.b0ee6p-2f);
  return p;
}

#else

#define PI make_pair(0x1.921fb54442d18p+1, 0x1.1a62633145c07p-53)
#define INVERSE_PI make_pair(0x1.45f306dc9c883p-2, -0x1.6b01ec5417056p-56)
#define LN2 make_pair(0x1.62e42fefa39efp-1, 0x1.abc9e3b39803fp-56)
#define LN10 make_pair(0x1.26bb1bbb55516p+1, -0x1.f48ad494ea3e9p-53)
#define LOG2E make_pair(0x1.71547652b82fep+0, 0x1.777d0ffda0d24p-56)
#define LOG10E make_pair(0x1.bcb7b1526e50ep-2, 0x1.95355baaafad3p-57)
#define LOG10_2 make_pair(0x1.34413509f79ffp-2, -0x1.9dc1da994fd21p-59)
#define LOG2_10 make_pair(0x1.a934f0979a371p+1, 0x1.7f2495fb7fa6dp-53)
#define TWO_THIRDS make_pair(0x1.5555555555555p-1, 0x1.5555555555555p-55)
#define LOG_SQRT_2PI make_pair(0x1.d67f1c864beb5p-1, -0x1.65b5a1b7ff5dfp-55)
#define PI_THIRD_PART (-0x1.f1976b7ed8fbcp-109)

// e^r = 1 + r + r^2 P(r) for |r| <= ln 2 / 2
INLINE T exp_tail(T x) {
  T p = 0x1.1f736615821b6p-29;
  p = mul_add(p, x, 0x1.af4e0af32cc23p-26);
  p = mul_add(p, x, 0x1.27e4db3020f74p-22);
  p = mul_add(p, x, 0x1.71de022180565p-19);
  p = mul_add(p, x, 0x1.a01a01a6eb8e1p-16);
  p = mul_add(p, x, 0x1.a01a01abed10fp-13);
  p = mul_add(p, x, 0x1.6c16c16c162a8p-10);
  p = mul_add(p, x, 0x1.11111111100d2p-7);
  p = mul_add(p, x, 0x1.5555555555556p-5);
  p = mul_add(p, x, 0x1.5555555555557p-3);
  p = mul_add(p, x, 0x1.p-1);
  return p;
}

// ln((1 + s) / (1 - s)) = 2s + 2/3 s^3 + s^5 P(s^2) for |s| <= 3 - 2 sqrt 2
INLINE T log_tail(T x) {
  T p = 0x1.e0499f72e39b9p-4;
  p = mul_add(p, x, 0x1.df7a2eafecf14p-4);
  p = mul_add(p, x, 0x1.1118d458653bcp-3);
  p = mul_add(p, x, 0x1.3b1395976d2fp-3);
  p = mul_add(p, x, 0x1.745d177b22bcfp-3);
  p = mul_add(p, x, 0x1.c71c71c6ea01fp-3);
  p = mul_add(p, x, 0x1.2492492492524p-2);
  p = mul_add(p, x, 0x1.999999999999ap-2);
  return p;
}

// sin r = r + r^3 P(r^2) for |r| <= pi / 4
INLINE T sin_tail(T x) {
  T p = 0x1.5dfa4399a5f77p-33;
  p = mul_add(p, x, -0x1.ae5fdbc5929d5p-26);
  p = mul_add(p, x, 0x1.71de3768b91acp-19);
  p = mul_add(p, x, -0x1.a01a019e5ff52p-13);
  p = mul_add(p, x, 0x1.1111111110b1ap-7);
  p = mul_add(p, x, -0x1.5555555555554p-3);
  return p;
}

// cos r = 1 - r^2 / 2 + r^4 P(r^2) for |r| <= pi / 4
INLINE T cos_tail(T x) {
  T p = -0x1.906cc8e9926ecp-37;
  p = mul_add(p, x, 0x1.1eeb5144ec937p-29);
  p = mul_add(p, x, -0x1.27e4fa00ec0bbp-22);
  p = mul_add(p, x, 0x1.a01a019f3cd0fp-16);
  p = mul_add(p, x, -0x1.6c16c16c1691ap-10);
  p = mul_add(p, x, 0x1.5555555555555p-5);
  return p;
}

// asin x = x + x^3 P(x^2) for |x| <= 1 / 2
INLINE T asin_tail(T x) {
  T p = 0x1.d72b2bc8155f8p-6;
  p = mul_add(p, x, -0x1.e6aaa8a0a04ccp-7);
  p = mul_add(p, x, 0x1.1d189408314eep-6);
  p = mul_add(p, x, 0x1.65a9c4dfcf8b2p-8);
  p = mul_add(p, x, 0x1.52420b04b37bep-7);
  p = mul_add(p, x, 0x1.782651caa6547p-7);
  p = mul_add(p, x, 0x1.c9cf07674736ap-7);
  p = mul_add(p, x, 0x1.1c4d35cf95421p-6);
  p = mul_add(p, x, 0x1.6e8bb1c8209a2p-6);
  p = mul_add(p, x, 0x1.f1c71c1db0623p-6);
  p = mul_add(p, x, 0x1.6db6db6e31f13p-5);
  p = mul_add(p, x, 0x1.3333333332ecap-4);
  p = mul_add(p, x, 0x1.5555555555556p-3);
  return p;
}

// atan x = x + x^3 P(x^2) for |x| <= 1
INLINE T atan_tail(T x) {
  T p = 0x1.2f07811f9f6e9p-16;
  p = mul_add(p, x, -0x1.a359b96a4eee4p-13);
  p = mul_add(p, x, 0x1.1325b2f8964bep-10);
  p = mul_add(p, x, -0x1.ca3677db66678p-9);
  p = mul_add(p, x, 0x1.123baedb61abdp-7);
  p = mul_add(p, x, -0x1.fd0e4de8fed9p-7);
  p = mul_add(p, x, 0x1.843f4bca23369p-6);
  p = mul_add(p, x, -0x1.00390504e9f2fp-5);
  p = mul_add(p, x, 0x1.3328700bb8169p-5);
  p = mul_add(p, x, -0x1.5d02278205cc7p-5);
  p = mul_add(p, x, 0x1.841dcf603a209p-5);
  p = mul_add(p, x, -0x1.aebbb1647a168p-5);
  p = mul_add(p, x, 0x1.e1d0239d392a6p-5);
  p = mul_add(p, x, -0x1.110fff599e4d2p-4);
  p = mul_add(p, x, 0x1.3b1399d1dcdc7p-4);
  p = mul_add(p, x, -0x1.745d15ee35819p-4);
  p = mul_add(p, x, 0x1.c71c71bb00a6cp-4);
  p = mul_add(p, x, -0x1.24924924753ecp-3);
  p = mul_add(p, x, 0x1.999999999962p-3);
  p = mul_add(p, x, -0x1.5555555555555p-2);
  return p;
}

// erf x = x + x P(x^2) for |x| <= 1
INLINE T erf_tail(T x) {
  T p = -0x1.ac9585a44fe29p-31;
  p = mul_add(p, x, 0x1.d76af6ca49787p-27);
  p = mul_add(p, x, -0x1.5c131500d3f88p-23);
  p = mul_add(p, x, 0x1.b981d78881a5dp-20);
  p = mul_add(p, x, -0x1.f4ca838adb73bp-17);
  p = mul_add(p, x, 0x1.f9a2be4f731a1p-14);
  p = mul_add(p, x, -0x1.c02db0665e53dp-11);
  p = mul_add(p, x, 0x1.565bccfa44156p-8);
  p = mul_add(p, x, -0x1.b82ce31203772p-6);
  p = mul_add(p, x, 0x1.ce2f21a040f66p-4);
  p = mul_add(p, x, -0x1.812746b0379c1p-2);
  p = mul_add(p, x, 0x1.06eba8214db68p-3);
  return p;
}

// (1 + 2x) e^(x^2) erfc x = P((x - 4) / (x + 4)) for x up to 27.3
INLINE T scaled_erfc(T x) {
  T p = -0x1.2f525cc0a5124p-27;
  p = mul_add(p, x, -0x1.3d22078f8c2p-27);
  p = mul_add(p, x, 0x1.b54b68fe6a468p-24);
  p = mul_add(p, x, 0x1.f4c1f3d01f374p-25);
  p = mul_add(p, x, -0x1.b7bd8a9171e77p-21);
  p = mul_add(p, x, 0x1.4d5ad6bc5a3b8p-22);
  p = mul_add(p, x, 0x1.7f02611747d18p-18);
  p = mul_add(p, x, -0x1.78e5168151ef8p-17);
  p = mul_add(p, x, -0x1.99588d1d97e13p-16);
  p = mul_add(p, x, 0x1.3be293d910c86p-13);
  p = mul_add(p, x, -0x1.a1df0f9e4229bp-13);
  p = mul_add(p, x, -0x1.8d4abf27d73e6p-11);
  p = mul_add(p, x, 0x1.49c67243a814ap-8);
  p = mul_add(p, x, -0x1.09623856a57b1p-6);
  p = mul_add(p, x, 0x1.3079edf7cc1e5p-5);
  p = mul_add(p, x, -0x1.0fb06dff592cbp-4);
  p = mul_add(p, x, 0x1.7fee004e06858p-4);
  p = mul_add(p, x, -0x1.9ddb23c3dc2fcp-4);
  p = mul_add(p, x, 0x1.16ecefcfa58fcp-4);
  p = mul_add(p, x, 0x1.f7f5df66fb91ap-7);
  p = mul_add(p, x, -0x1.1df1ad154a293p-3);
  p = mul_add(p, x, 0x1.3ba5916e9fd7fp+0);
  return p;
}

// ln gamma x = (x - 1/2) ln x - x + ln sqrt(2 pi) + P(1 / x^2) / x from 8 on
INLINE T stirling_tail(T x) {
  T p = 0x1.4bffc9d8b455bp-8;
  p = mul_add(p, x, -0x1.ef8d748aeb0f2p-10);
  p = mul_add(p, x, 0x1.b92c33f9445e5p-11);
  p = mul_add(p, x, -0x1.38134d4f8896fp-11);
  p = mul_add(p, x, 0x1.a01a017dcf9e1p-11);
  p = mul_add(p, x, -0x1.6c16c16c149f4p-9);
  p = mul_add(p, x, 0x1.5555555555555p-4);
  return p;
}

// ln gamma (2 + t) = t P(t) for |t| <= 1 / 4
INLINE T log_gamma_near_two(T x) {
  T p = -0x1.4b0475abb3a5fp-17;
  p = mul_add(p, x, 0x1.676129283dc27p-16);
  p = mul_add(p, x, -0x1.78965e87ebc0ep-15);
  p = mul_add(p, x, 0x1.a0da608542ad8p-14);
  p = mul_add(p, x, -0x1.d3fdf9cbcce01p-13);
  p = mul_add(p, x, 0x1.0b370cb22cf9ap-11);
  p = mul_add(p, x, -0x1.38ac5bc6c847dp-10);
  p = mul_add(p, x, 0x1.7add6e40c314bp-9);
  p = mul_add(p, x, -0x1.e404fc21c1e42p-8);
  p = mul_add(p, x, 0x1.51322ac7f38dep-6);
  p = mul_add(p, x, -0x1.13e001a5575eap-4);
  p = mul_add(p, x, 0x1.4a34cc4a60f97p-2);
  p = mul_add(p, x, 0x1.b0ee6072093cep-2);
  return p;
}

#endif
