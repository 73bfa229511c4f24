// The functions that never get a body: the code generator makes one instruction of each call.
// The many names of atomics, conversions and image operations are declared where they are used.
#pragma once

#include "types.h"

#define PURE __attribute__((const))
// Operands that must stay what they are: merging two calls would make a variable of them.
#define UNMERGED __attribute__((nomerge))

// ---- work-items ----

PURE uint __hsail_get_work_dim(void);
PURE UNMERGED uint __hsail_get_global_id(uint dimension);
PURE UNMERGED size_t __hsail_get_global_offset(uint dimension);
PURE UNMERGED uint __hsail_get_global_size(uint dimension);
PURE UNMERGED uint __hsail_get_group_id(uint dimension);
PURE UNMERGED uint __hsail_get_local_id(uint dimension);
PURE UNMERGED uint __hsail_get_local_size(uint dimension);
PURE UNMERGED uint __hsail_get_enqueued_local_size(uint dimension);
PURE UNMERGED uint __hsail_get_num_groups(uint dimension);
ulong get_clock(void);

// ---- barriers and fences: for all memory, for global memory, for local memory ----

void __hsail_barrier(void);
void __hsail_barrier_group(void);
void __hsail_sync(void);
void __hsail_sync_global(void);
void __hsail_sync_group(void);

// ---- integers ----

PURE uint __hsail_firstbit_u32(uint x);  // the leading zeros; all ones for 0
PURE uint __hsail_popcount_u32_b32(uint x);
PURE int __hsail_mulhi_s32(int a, int b);
PURE uint __hsail_mulhi_u32(uint a, uint b);
PURE long __hsail_mulhi_s64(long a, long b);
PURE ulong __hsail_mulhi_u64(ulong a, ulong b);
PURE int __hsail_mul24_s32(int a, int b);
PURE uint __hsail_mul24_u32(uint a, uint b);
PURE int __hsail_mad24_s32(int a, int b, int c);
PURE uint __hsail_mad24_u32(uint a, uint b, uint c);
PURE uint __hsail_sad_u32_u32(uint a, uint b, uint sum);

// ---- media ----

PURE uint __hsail_bitalign_b32(uint high, uint low, uint bits);
PURE uint __hsail_bytealign_b32(uint high, uint low, uint bytes);
PURE uint __hsail_lerp_u8x4(uint a, uint b, uint rounding);
PURE uint __hsail_sad_u32_u8x4(uint a, uint b, uint sum);
PURE uint __hsail_sadhi_u16x2_u8x4(uint a, uint b, uint sum);
PURE uint __qrn_msad_b32(uint a, uint b, uint sum);
PURE uint __qrn_sadw_b32(uint a, uint b, uint sum);
PURE ulong __qrn_qsad_b64(ulong bytes, ulong reference, ulong sums);
PURE ulong __qrn_mqsad_b64(ulong bytes, uint reference, ulong sums);
PURE uint __qrn_bfm_b32(uint width, uint offset);
PURE int __hsail_bitextract_s32(int x, uint offset, uint width);
PURE uint __hsail_bitextract_u32(uint x, uint offset, uint width);
PURE int __qrn_med3_s32(int a, int b, int c);
PURE uint __qrn_med3_u32(uint a, uint b, uint c);
PURE float __qrn_med3_f32(float a, float b, float c);
PURE uint __hsail_packcvt_u8x4_f32(float x, float y, float z, float w);
PURE UNMERGED float __hsail_unpackcvt_f32_u8x4(uint bytes, uint which);

// ---- floats ----

#define DECLARE_FLOAT_OPERATIONS(type, code)                    \
  PURE type __hsail_abs_##code(type x);                         \
  PURE type __hsail_copysign_##code(type magnitude, type sign); \
  PURE type __hsail_ceil_##code(type x);                        \
  PURE type __hsail_floor_##code(type x);                       \
  PURE type __hsail_round_##code(type x);                       \
  PURE type __hsail_trunc_##code(type x);                       \
  PURE type __hsail_max_##code(type a, type b);                 \
  PURE type __hsail_min_##code(type a, type b);                 \
  PURE type __hsail_fma_##code(type a, type b, type c);         \
  PURE type __hsail_nfma_##code(type a, type b, type c);        \
  PURE type __hsail_nrcp_##code(type x);                        \
  PURE type __hsail_nrsqrt_##code(type x);                      \
  PURE type __hsail_nsqrt_##code(type x);                       \
  PURE type __qrn_fldexp_##code(type x, int exponent);          \
  PURE bool __hsail_class_##code(type x, uint classes)
DECLARE_FLOAT_OPERATIONS(float, f32);
DECLARE_FLOAT_OPERATIONS(double, f64);

PURE float __hsail_ftz_f32(float x);
PURE float __hsail_sqrt_ftz_f32(float x);
PURE double __hsail_sqrt_f64(double x);
PURE float __hsail_ncos_f32(float x);
PURE float __hsail_nsin_f32(float x);
PURE float __hsail_nexp2_f32(float x);
PURE float __hsail_nlog2_f32(float x);
