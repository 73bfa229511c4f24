// The functions of cl_kiv_media_ops and cl_kiv_media_ops2, which treat words as bytes and bit fields.
#include "chip.h"
#include "widths.h"

#define VECTOR_OF_THREE(n, builtin, type) BY_PARTS_3(n, builtin, type, type, type)

// ---- packing ----

uint kiv_pack(float4 x) { return __hsail_packcvt_u8x4_f32(x.x, x.y, x.z, x.w); }

#define VECTOR_UNPACK(n, builtin, unused) BY_PARTS_1(n, builtin, float, uint)
#define DEFINE_UNPACK(which)                                                                       \
  float __kiv_unpack##which##_u32(uint bytes) { return __hsail_unpackcvt_f32_u8x4(bytes, which); } \
  EACH_VECTOR(VECTOR_UNPACK, kiv_unpack##which, )
DEFINE_UNPACK(0)
DEFINE_UNPACK(1)
DEFINE_UNPACK(2)
DEFINE_UNPACK(3)

// ---- functions of three words ----

#define DEFINE_OF_THREE(builtin, type, from_a_b_c)                              \
  type NAME_FOR(builtin, , type)(type a, type b, type c) { return from_a_b_c; } \
  EACH_VECTOR(VECTOR_OF_THREE, builtin, type)

DEFINE_OF_THREE(kiv_bitalign, uint, __hsail_bitalign_b32(a, b, c))
DEFINE_OF_THREE(kiv_bytealign, uint, __hsail_bytealign_b32(a, b, c))
DEFINE_OF_THREE(kiv_lerp, uint, __hsail_lerp_u8x4(a, b, c))
DEFINE_OF_THREE(kiv_sad, uint, __hsail_sad_u32_u8x4(a, b, c))
DEFINE_OF_THREE(kiv_sadhi, uint, __hsail_sadhi_u16x2_u8x4(a, b, c))
DEFINE_OF_THREE(kiv_msad, uint, __qrn_msad_b32(a, b, c))
DEFINE_OF_THREE(kiv_sadw, uint, __qrn_sadw_b32(a, b, c))
DEFINE_OF_THREE(kiv_sadd, uint, __hsail_sad_u32_u32(a, b, c))

uint kiv_sad4(uint4 a, uint4 b, uint sum) {
  sum = __kiv_sad_u32(a.x, b.x, sum);
  sum = __kiv_sad_u32(a.y, b.y, sum);
  sum = __kiv_sad_u32(a.z, b.z, sum);
  return __kiv_sad_u32(a.w, b.w, sum);
}

// Four sums of 16 bits, each for a window that lies one byte further up.
#define VECTOR_QUAD(n, builtin, unused) BY_PARTS_3(n, builtin, ulong, uint, ulong)
#define DEFINE_QUAD(builtin, chips)                                           \
  ulong NAME_FOR(builtin, , ulong)(ulong bytes, uint reference, ulong sums) { \
    return chips(bytes, reference, sums);                                     \
  }                                                                           \
  EACH_VECTOR(VECTOR_QUAD, builtin, )
DEFINE_QUAD(kiv_qsad, __qrn_qsad_b64)
DEFINE_QUAD(kiv_mqsad, __qrn_mqsad_b64)

// ---- bit fields; widths and offsets count modulo 32, as shifts do ----

uint __kiv_bfm_u32(uint width, uint offset) { return __qrn_bfm_b32(width, offset); }
EACH_VECTOR(BY_PARTS_2, kiv_bfm, uint)

#define VECTOR_EXTRACT(n, type, unused) BY_PARTS_3(n, kiv_bfe, type, uint, uint)
#define DEFINE_EXTRACT(type, chips)                                                                   \
  type NAME_FOR(kiv_bfe, , type)(type x, uint offset, uint width) { return chips(x, offset, width); } \
  EACH_VECTOR(VECTOR_EXTRACT, type, )
DEFINE_EXTRACT(uint, __hsail_bitextract_u32)
DEFINE_EXTRACT(int, __hsail_bitextract_s32)

// ---- the order of three numbers ----

#define DEFINE_RANKS(type, min, max, median)         \
  type min(type a, type b), max(type a, type b);     \
  DEFINE_OF_THREE(kiv_min3, type, min(min(a, b), c)) \
  DEFINE_OF_THREE(kiv_max3, type, max(max(a, b), c)) \
  DEFINE_OF_THREE(kiv_median3, type, median(a, b, c))
DEFINE_RANKS(uint, __min_u32, __max_u32, __qrn_med3_u32)
DEFINE_RANKS(int, __min_i32, __max_i32, __qrn_med3_s32)
DEFINE_RANKS(float, __min_f32, __max_f32, __qrn_med3_f32)
