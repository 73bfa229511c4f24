// Single instructions: what they make of their operands.
#include <gtest/gtest.h>

#include <cmath>
#include <random>
#include <set>

#include "assembly.h"
#include "digits.h"
#include "wave_state.h"

namespace wave {
namespace {

using B = hx5_field;

constexpr Chip chips[] = {Chip::Vessa, Chip::Sabrel, Chip::Brimmel};

// Walks through each chip's instruction table and compares in both directions: an instruction
// without a step fails unless it is listed, and so does a listed one that has gained a step. For
// images the list works the other way round and names those that are expected to have one.
TEST(Opcodes, AllOfComputeKernelsHaveSemantics) {
  // Graphics, and what needs other hardware than the shader's.
  const std::set<std::string_view> others = {
      "v_interp_p1lv_f16",       "ds_gws_init",
      "ds_gws_sema_v",           "ds_gws_sema_br",
      "ds_gws_sema_p",           "ds_gws_barrier",
      "ds_gws_sema_release_all", "ds_ordered_count",
      "ds_condxchg32_rtn_b64",   "ds_condxchg32_rtn_b128",
      "buffer_store_lds_dword",  "s_rfe_b64",
      "s_rfe_restore_b64",       "s_mov_regrd_b32",
      "s_getreg_regrd_b32",
  };
  const std::set<std::string_view> ofImages = {
      "image_load",         "image_load_mip",      "image_store",       "image_store_mip",
      "image_get_resinfo",  "image_sample",        "image_sample_o",    "image_sample_b",
      "image_sample_b_o",   "image_sample_d",      "image_sample_d_o",  "image_sample_l",
      "image_sample_l_o",   "image_sample_lz",     "image_sample_lz_o", "image_gather4_lz",
      "image_gather4_lz_o", "image_gather4_c_lz",  "image_sample_c",    "image_sample_c_lz",
      "image_sample_c_b",   "image_sample_c_d",    "image_sample_c_l",  "image_get_lod",
      "image_sample_d_cl",  "image_gather4_b",     "image_gather4_b_o", "image_gather4_l",
      "image_gather4_l_o",  "image_gather4_c_lz_o"};
  for (Chip chip : chips)
    for (const hx5_opcode_rec& opcode : isaOf(chip).opcodes()) {
      const bool isOfImages = opcode.encoding == hx5_enc::MIMG;
      // The prefix has 13 characters. Atomics are expected as a family, so they need no entry in
      // ofImages.
      const bool isAtomic = std::string_view(opcode.name).substr(0, 13) == "image_atomic_";
      const bool expected = isOfImages ? isAtomic || ofImages.count(opcode.name) : !others.count(opcode.name);
      EXPECT_EQ(findOperation(opcode.name).step != nullptr, expected) << opcode.name;
    }
}

struct Case {
  const char* name;
  // The third is a vector operand or, for instructions that read a mask, the lane's bit in it; a
  // fourth is the lane's bit in VCC.
  std::vector<uint64_t> sources;
  uint64_t result;
  int bit = -1;  // of the lane in the mask that is written; -1: none is looked at
  // Bits 0 to 7 become the kernel's floatMode, bit 8 dx10Clamp and bit 9 ieeeMode; 0x1C0 is a
  // floatMode of 0xC0 with dx10Clamp on.
  uint32_t mode = 0x1C0;
};

void PrintTo(const Case& c, std::ostream* out) {
  *out << c.name;
  for (uint64_t source : c.sources) *out << " " << hex(source);
}

// Runs one instruction in a wave whose registers hold the sources.
template <class Set, class Get>
void runOne(Chip chip, const Assembly& code, uint32_t mode, Set set, Get get) {
  Kernel kernel;
  kernel.chip = chip;
  kernel.code = code.words;
  kernel.floatMode = static_cast<uint8_t>(mode);
  kernel.dx10Clamp = mode >> 8 & 1;
  kernel.ieeeMode = mode >> 9 & 1;
  Machine machine;
  // Called when the wave's start values are in place, so the sources overwrite them; `get` is
  // called after the group's last wave has ended and sees the final registers.
  machine.onStart = set;
  machine.onEnd = get;
  machine.run(kernel, {});
}

unsigned sizeOf(const hx5_operand_slot& slot, const hx5_opcode_rec& opcode) {
  return slot.size ? slot.size : opcode.size;
}

// Sources stand in v2, v4 and v6, masks in s[10:11]; results come to v0 and s[20:21].
void checkVector(Chip chip, const Case& c) {
  SCOPED_TRACE(testing::PrintToString(c) + " on chip " + std::to_string(static_cast<int>(chip)));
  // The caller has to make sure that the chip knows the name; VectorTable asks find_opcode first.
  const hx5_opcode_rec& opcode = *isaOf(chip).find_opcode(c.name);
  bool isCompare = opcode.encoding == hx5_enc::VOPC, writesMask = opcode.opf.has(hx5_opf::VCCD);
  bool readsMask = opcode.opf.has(hx5_opf::VCCS);
  Assembly code(chip);
  uint32_t third = readsMask ? 10 : c.sources.size() > 2 ? v(6) : 0;
  uint32_t destination = isCompare ? 20 : 0;
  // This form carries a second destination, the mask in s[20:21]. VDST isn't given, and the value
  // is still read from v0.
  if (writesMask) {
    code.vop3(c.name, {{B::SRC0, v(2)}, {B::SRC1, v(4)}, {B::SRC2, third}, {B::SDST, 20}});
  } else {
    code.vop3(c.name, {{B::VDST, destination}, {B::SRC0, v(2)}, {B::SRC1, v(4)}, {B::SRC2, third}});
  }
  code("s_endpgm");
  // Sources are written for this lane alone, and a few results depend on its number:
  // v_mbcnt_lo_u32_b32 counts the bits of 0xFF below lane 5 and adds 1, which gives the 6 in the
  // table.
  constexpr unsigned lane = 5;
  runOne(
      chip, code, c.mode,
      [&](Wave& w) {
        // Each source takes a pair of registers, low word first, whatever its size: 0x100000002 as
        // the first source puts 2 into v2 and 1 into v3. A source of 32 bits leaves 0 in the upper
        // one.
        for (unsigned n = 0; n < c.sources.size(); ++n)
          for (unsigned half = 0; half < 2; ++half)
            w.vector[2 + 2 * n + half][lane] = static_cast<uint32_t>(c.sources[n] >> 32 * half);
        if (readsMask) w.setPair(10, c.sources[2] << lane);
        // Written in any case, so that instructions which read VCC find a known value: 0 when
        // there's no fourth source.
        w.setPair(VCC, c.sources.size() > 3 ? c.sources[3] << lane : 0);
      },
      [&](Wave& w) {
        uint64_t mask = w.pair(20);
        if (isCompare || c.bit >= 0) {
          EXPECT_EQ(mask >> lane & 1, isCompare ? c.result : static_cast<uint64_t>(c.bit));
        }
        if (isCompare) return;
        // v1 belongs to the result only if the decoded destination is longer than a word;
        // otherwise it holds something else and must not be compared.
        const hx5_operand_rec& form = *isaOf(chip).decode(code.words[0], code.words[1]).operands;
        uint64_t high = sizeOf(form.destination[0], opcode) > 1 ? w.vector[1][lane] : 0;
        EXPECT_EQ(hex(high << 32 | w.vector[0][lane]), hex(c.result));
      });
}

constexpr uint32_t bitsOf(float f) {
  union {
    float number;
    uint32_t bits;
  } u{f};
  return u.bits;
}
uint64_t bitsOf(double d) { return loadAs<uint64_t>(&d); }

// denormal32 is the smallest one, 2^-149. The two NaNs are quiet ones with the sign set.
constexpr uint32_t nan32 = 0xFFC00000, inf32 = 0x7F800000, denormal32 = 1;
constexpr uint64_t nan64 = 0xFFF8000000000000;
// The lowest two bits choose how singles are rounded: 1 up, 2 down, 3 towards zero. 0x30 keeps
// denormal singles and 0xC0 those of doubles and halves, so upKeepingSingles = 0x131 flushes
// doubles.
constexpr uint32_t up = 0x1C1, down = 0x1C2, zero = 0x1C3, keeps = 0x1F0, upKeepingSingles = 0x131,
                   ieee = 0x3C0;

// A row gives the sources in the instruction's own order, so in reversed forms the first is
// subtracted or is the shift: v_subrev_i32 of 3 and 10 is 7. Shifts count modulo the width:
// v_lshlrev_b32 by 33 makes 3 a 6.
TEST(Opcodes, VectorTable) {
  // Several rows come in pairs where one setting or one step makes the difference. 1 + 2^-25 is 1
  // to nearest, but 0x3F800001 when rounding up. For the square of 1 + 2^-23 less 1 + 2^-22,
  // v_mad_f32 rounds the product first and gives 0, while v_fma_f32 keeps 2^-46, which is
  // 0x28800000.
  const std::vector<Case> cases = {
      // Integers
      {"v_add_i32", {0xFFFFFFFF, 1}, 0, 1},
      {"v_add_u32", {0xFFFFFFFE, 1}, 0xFFFFFFFF, 0},
      {"v_sub_i32", {0, 1}, 0xFFFFFFFF, 1},
      {"v_subrev_i32", {3, 10}, 7, 0},
      {"v_addc_u32", {0xFFFFFFFF, 0, 1}, 0, 1},
      {"v_subb_u32", {5, 5, 1}, 0xFFFFFFFF, 1},
      {"v_subbrev_u32", {5, 7, 1}, 1, 0},
      {"v_mul_hi_i32", {0xFFFFFFFF, 5}, 0xFFFFFFFF},
      {"v_mul_hi_u32", {0xFFFFFFFF, 5}, 4},
      {"v_mul_i32_i24", {0xFF800000, 2}, 0xFF000000},
      {"v_mul_hi_i32_i24", {0x00800000, 0x00800000}, 0x4000},
      {"v_mad_u32_u24", {0xFF000003, 5, 7}, 22},
      {"v_mad_u64_u32", {0xFFFFFFFF, 0xFFFFFFFF, 2}, 0xFFFFFFFE00000003, 0},
      {"v_lshlrev_b32", {33, 3}, 6},
      {"v_ashrrev_i32", {4, 0x80000000}, 0xF8000000},
      {"v_lshl_b64", {0x80000001, 64 + 4}, 0x800000010},
      {"v_ashrrev_i64", {4, 0x8000000000000000}, 0xF800000000000000},
      {"v_alignbit_b32", {1, 0x80000000, 31}, 3},
      {"v_bfe_i32", {0xF0, 4, 4}, 0xFFFFFFFF},
      {"v_bfe_i32", {0xF0000000, 28, 8}, 0xFFFFFFFF},
      {"v_bfe_u32", {0xF0, 4, 0}, 0},
      {"v_bfi_b32", {0xFF00, 0x1234, 0xABCD}, 0x12CD},
      {"v_bfm_b32", {4, 8}, 0xF00},
      {"v_bfrev_b32", {0x12}, 0x48000000},
      {"v_bcnt_u32_b32", {0xF0F, 100}, 108},
      {"v_mbcnt_lo_u32_b32", {0xFF, 1}, 6},
      {"v_mbcnt_hi_u32_b32", {0xFF, 1}, 1},
      {"v_ffbh_i32", {1}, 31},
      {"v_ffbh_i32", {0xFFFFFFFF}, 0xFFFFFFFF},
      {"v_ffbh_u32", {0}, 0xFFFFFFFF},
      {"v_ffbl_b32", {8}, 3},
      {"v_med3_i32", {5, 0xFFFFFFFE, 3}, 3},
      {"v_sad_u8", {0x10203040, 0x00FF00FF, 5}, 0x10 + 223 + 0x30 + 191 + 5},
      {"v_msad_u8", {0x10203040, 0x00FF00FF, 5}, 419},
      {"v_lerp_u8", {0x01FF0002, 0x02010004, 0x01000000}, 0x02800003},
      {"v_perm_b32", {0x80000000, 0x12345678, 0x0C0D0B00}, 0x00FFFF78},
      {"v_cndmask_b32", {1, 2, 1}, 2},
      {"v_cndmask_b32", {1, 2, 0}, 1},
      {"v_cvt_pk_i16_i32", {0xFFFF0000, 0x12345}, 0x7FFF8000},
      // Single precision
      {"v_add_f32", {bitsOf(1.0f), 0x33000000}, 0x3F800000},
      {"v_add_f32", {bitsOf(1.0f), 0x33000000}, 0x3F800001, -1, up},
      {"v_sub_f32", {bitsOf(1.0f), 0x33000000}, 0x3F7FFFFF, -1, zero},
      {"v_add_f32", {bitsOf(1.0f), bitsOf(-1.0f)}, 0x80000000, -1, down},
      {"v_min_f32", {bitsOf(1.0f), denormal32}, denormal32},  // chosen as a zero, but handed on as it is
      {"v_max_f32", {denormal32, 0}, denormal32},
      {"v_add_f32", {denormal32, denormal32}, 0},
      {"v_add_f32", {denormal32, denormal32}, 2, -1, keeps},
      {"v_mul_f32", {inf32, 0}, nan32},
      {"v_mul_legacy_f32", {inf32, 0}, 0},
      {"v_mad_f32", {bitsOf(3.0f), bitsOf(4.0f), bitsOf(5.0f)}, bitsOf(17.0f)},
      {"v_mad_f32", {0x3F800001, 0x3F800001, 0xBF800002}, 0},
      {"v_fma_f32", {0x3F800001, 0x3F800001, 0xBF800002}, 0x28800000},
      {"v_min_f32", {0x7FC00000, bitsOf(1.0f)}, bitsOf(1.0f)},
      {"v_min_f32", {0, 0x80000000}, 0x80000000},
      {"v_max_f32", {0x80000000, 0}, 0},
      {"v_max_f32", {0x7F800001, bitsOf(1.0f)}, bitsOf(1.0f)},
      {"v_max_f32", {0x7F800001, bitsOf(1.0f)}, 0x7FC00001, -1, ieee},
      {"v_med3_f32", {bitsOf(1.0f), 0x7FC00000, bitsOf(2.0f)}, bitsOf(1.0f)},
      {"v_med3_f32", {bitsOf(3.0f), bitsOf(1.0f), bitsOf(2.0f)}, bitsOf(2.0f)},
      {"v_floor_f32", {bitsOf(-0.5f)}, bitsOf(-1.0f)},
      {"v_floor_f32", {0x80000001}, 0x80000000},
      {"v_floor_f32", {0x80000001}, bitsOf(-1.0f), -1, keeps},
      {"v_ceil_f32", {bitsOf(-0.5f)}, 0x80000000},
      {"v_rndne_f32", {bitsOf(2.5f)}, bitsOf(2.0f), -1, up},
      {"v_fract_f32", {bitsOf(-1.25f)}, bitsOf(0.75f)},
      {"v_fract_f32", {inf32}, nan32},
      {"v_frexp_mant_f32", {bitsOf(-6.0f)}, bitsOf(-0.75f)},
      {"v_frexp_exp_i32_f32", {bitsOf(-6.0f)}, 3},
      {"v_frexp_exp_i32_f32", {inf32}, 0xFFFFFFFF},
      {"v_ldexp_f32", {bitsOf(3.0f), 0xFFFFFFFF}, bitsOf(1.5f)},
      {"v_rcp_f32", {0x80000000}, 0xFF800000},
      {"v_rcp_f32", {bitsOf(4.0f)}, bitsOf(0.25f)},
      {"v_rcp_legacy_f32", {0}, 0},
      {"v_rcp_clamp_f32", {0}, 0x7F7FFFFF},
      {"v_rsq_f32", {bitsOf(-1.0f)}, nan32},
      {"v_sqrt_f32", {0x80000000}, 0x80000000},
      {"v_log_f32", {0}, 0xFF800000},
      {"v_log_f32", {bitsOf(8.0f)}, bitsOf(3.0f)},
      {"v_exp_f32", {0xFF800000}, 0},
      {"v_exp_f32", {bitsOf(-2.0f)}, bitsOf(0.25f)},
      {"v_sin_f32", {bitsOf(0.25f)}, bitsOf(1.0f)},
      {"v_sin_f32", {denormal32}, 6, -1, keeps},
      {"v_cos_f32", {bitsOf(0.5f)}, bitsOf(-1.0f)},
      // Division
      {"v_div_scale_f32", {bitsOf(3.0f), bitsOf(3.0f), bitsOf(1.0f)}, bitsOf(3.0f), 0},
      {"v_div_scale_f32", {0x7F000000, 0x7F000000, bitsOf(1.0f)}, 0x5F000000, 1},
      {"v_div_scale_f32", {bitsOf(1.0f), 0, bitsOf(1.0f)}, nan32, 1},
      {"v_div_fmas_f32", {bitsOf(2.0f), bitsOf(3.0f), bitsOf(4.0f), 0}, bitsOf(10.0f)},
      {"v_div_fmas_f32", {bitsOf(2.0f), bitsOf(3.0f), bitsOf(4.0f), 1}, bitsOf(10.0f * 0x1p64f)},
      {"v_div_fmas_f32", {bitsOf(0x1p100f), denormal32, bitsOf(0x1p-49f), 0}, bitsOf(0x1p-48f)},
      {"v_div_fmas_f32", {0, 0, bitsOf(1.0f), 1}, bitsOf(0x1p-64f)},
      {"v_div_fixup_f32", {bitsOf(9.0f), bitsOf(-2.0f), bitsOf(1.0f)}, bitsOf(-9.0f)},
      {"v_div_fixup_f32", {bitsOf(9.0f), 0, bitsOf(-1.0f)}, 0xFF800000},
      {"v_div_fixup_f32", {bitsOf(9.0f), 0, 0}, nan32},
      {"v_div_fixup_f32", {bitsOf(9.0f), 0x7F000000, 0x00800000}, 0},
      // Double precision
      {"v_add_f64", {bitsOf(1.5), bitsOf(2.25)}, bitsOf(3.75)},
      {"v_mul_f64", {bitsOf(1.5), bitsOf(-2.0)}, bitsOf(-3.0)},
      {"v_fma_f64", {bitsOf(1.5), bitsOf(2.0), bitsOf(0.5)}, bitsOf(3.5)},
      {"v_add_f64", {1, 1}, 2},
      {"v_add_f64", {1, 1}, 0, -1, 0x100},
      {"v_div_fmas_f64", {bitsOf(2.0), bitsOf(3.0), bitsOf(4.0), 1}, bitsOf(10.0 * 0x1p128)},
      {"v_fract_f64", {bitsOf(2.75)}, bitsOf(0.75)},
      {"v_rcp_f64", {0}, 0x7FF0000000000000},
      {"v_rcp_f64", {bitsOf(3.0)}, 0x3FD5555555555555, -1, 0x1C4},  // to nearest, though doubles round up
      {"v_sqrt_f64", {bitsOf(-1.0)}, nan64},
      {"v_trig_preop_f64", {bitsOf(1.0), 0}, 0x3FE45F306DC9C882},
      // Conversions
      {"v_cvt_i32_f32", {bitsOf(-3.9f)}, 0xFFFFFFFD},
      {"v_cvt_i32_f32", {0x7FC00000}, 0},
      {"v_cvt_i32_f32", {bitsOf(3e9f)}, 0x7FFFFFFF},
      {"v_cvt_u32_f32", {bitsOf(-3.9f)}, 0},
      {"v_cvt_u32_f64", {bitsOf(4294967295.5)}, 0xFFFFFFFF},
      {"v_cvt_f32_u32", {0xFFFFFFFF}, 0x4F800000},
      {"v_cvt_f32_u32", {0xFFFFFFFF}, 0x4F7FFFFF, -1, zero},
      {"v_cvt_f64_i32", {0xFFFFFFFF}, bitsOf(-1.0)},
      {"v_cvt_f32_f64", {bitsOf(0.1)}, bitsOf(0.1f)},
      {"v_cvt_f32_f64", {1}, denormal32, -1, keeps | up},
      {"v_cvt_f32_f64", {1}, 0, -1, upKeepingSingles},
      {"v_cvt_f64_f32", {bitsOf(0.1f)}, bitsOf(double{0.1f})},
      {"v_cvt_f16_f32", {bitsOf(65520.0f)}, 0x7C00},
      {"v_cvt_f16_f32", {bitsOf(1.0f + 0x1p-11f)}, 0x3C00},
      {"v_cvt_f16_f32", {bitsOf(0x1p-24f)}, 1},
      {"v_cvt_f32_f16", {0x8001}, bitsOf(-0x1p-24f)},
      {"v_cvt_pkrtz_f16_f32", {bitsOf(65519.0f), bitsOf(-1.0f)}, 0xBC007BFF},
      {"v_cvt_flr_i32_f32", {bitsOf(-1.5f)}, 0xFFFFFFFE},
      {"v_cvt_rpi_i32_f32", {bitsOf(-1.5f)}, 0xFFFFFFFF},
      {"v_cvt_off_f32_i4", {8}, bitsOf(-0.5f)},
      {"v_cvt_pknorm_i16_f32", {bitsOf(0.5f), bitsOf(-9.0f)}, 0x80014000},
      {"v_cvt_pk_u8_f32", {bitsOf(300.0f), 2, 0x11223344}, 0x11FF3344},
      // Half precision
      {"v_add_f16", {0x3C00, 0x1000}, 0x3C00},
      {"v_add_f16", {0x3C00, 0x1000}, 0x3C01, -1, 0x1C4},
      {"v_add_f16", {0x3C00, 0xBC00}, 0x8000, -1, 0x1C8},
      {"v_mul_f16", {0x7BFF, 0x4000}, 0x7C00},
      {"v_fma_f16", {0x3C01, 0x3C01, 0xBC02}, 0x0010},
      {"v_mad_f16", {0x3C01, 0x3C01, 0xBC02}, 0},
      {"v_fract_f16", {0x8001}, 0x3BFF},
      {"v_rcp_f16", {0}, 0x7C00},
      {"v_add_u16", {0xFFFF, 2}, 1},
      // Compares
      {"v_cmp_lt_f32", {bitsOf(1.0f), 0x7FC00000}, 0},
      {"v_cmp_nge_f32", {bitsOf(1.0f), 0x7FC00000}, 1},
      {"v_cmp_eq_f32", {denormal32, 0}, 1},
      {"v_cmp_eq_f32", {denormal32, 0}, 0, -1, keeps},
      {"v_cmp_lg_f64", {bitsOf(1.0), nan64}, 0},
      {"v_cmp_gt_i32", {0, 0xFFFFFFFF}, 1},
      {"v_cmp_gt_u32", {0, 0xFFFFFFFF}, 0},
      {"v_cmp_lt_i64", {0xFFFFFFFF00000000, 0}, 1},
      {"v_cmp_class_f32", {0x7F800001, 1}, 1},
      {"v_cmp_class_f32", {0x7F800001, 1}, 0, -1, ieee},
      {"v_cmp_class_f32", {0xFF800000, 4}, 1},
      {"v_cmp_class_f32", {denormal32, 0x80}, 1, -1, keeps},
      {"v_cmp_class_f64", {bitsOf(1.0), 0x100}, 1},
  };
  for (const Case& c : cases) {
    // Instructions that a chip lacks are passed over for it; the count makes sure that a misspelt
    // name can't pass by being unknown to all three.
    int chipsWithIt = 0;
    for (Chip chip : chips)
      if (isaOf(chip).find_opcode(c.name)) {
        checkVector(chip, c);
        ++chipsWithIt;
      }
    EXPECT_GT(chipsWithIt, 0) << c.name;
  }
}

TEST(Opcodes, HaveTheChipsDigitsWhereThoseAreWanted) {
  // The switch lies outside the wave, so it is on only for these two checks. With it v_rcp_f64 of
  // 3 gives 0x3FD5555554000000, where VectorTable expects 0x3FD5555555555555.
  hasChipDigits = true;
  checkVector(Chip::Sabrel, {"v_rcp_f64", {bitsOf(3.0)}, 0x3FD5555554000000});  // a first guess
  checkVector(Chip::Sabrel, {"v_rcp_f32", {bitsOf(3.0f)}, bitsOf(0x1.555554p-2f)});
  hasChipDigits = false;
}

// SCC is 1 before each instruction and serves as the carry: s_addc_u32 of 0xFFFFFFFF and 0 wraps
// to 0, s_subb_u32 of 5 and 5 gives 0xFFFFFFFF, and s_cselect_b64 takes its first source.
TEST(Opcodes, ScalarTable) {
  // Not 0, so the final comparison wants SCC to be true, the value it started with.
  constexpr int untouched = -1;
  const struct {
    const char* name;
    uint64_t first, second;
    uint64_t result;  // compares have none
    int scc;          // untouched: as before, which is 1
  } cases[] = {
      {"s_add_u32", 0xFFFFFFFF, 1, 0, 1},
      {"s_add_i32", 0x7FFFFFFF, 1, 0x80000000, 1},
      {"s_add_i32", 0xFFFFFFFF, 1, 0, 0},
      {"s_addc_u32", 0xFFFFFFFF, 0, 0, 1},
      {"s_sub_u32", 1, 2, 0xFFFFFFFF, 1},
      {"s_sub_i32", 0x80000000, 1, 0x7FFFFFFF, 1},
      {"s_subb_u32", 5, 5, 0xFFFFFFFF, 1},
      {"s_min_i32", 0xFFFFFFFF, 1, 0xFFFFFFFF, 1},
      {"s_max_u32", 0xFFFFFFFF, 1, 0xFFFFFFFF, 1},
      {"s_mul_i32", 0xFFFFFFFF, 5, 0xFFFFFFFB, untouched},
      {"s_absdiff_i32", 3, 0xFFFFFFFE, 5, 1},
      {"s_abs_i32", 0xFFFFFFFE, 0, 2, 1},
      {"s_cselect_b64", 0x100000002, 3, 0x100000002, untouched},
      {"s_and_b64", 0xF00000000, 0xFF, 0, 0},
      {"s_orn2_b32", 0, 0xFFFFFFF0, 0xF, 1},
      {"s_xnor_b32", 5, 5, 0xFFFFFFFF, 1},
      {"s_lshl_b32", 3, 33, 6, 1},
      {"s_ashr_i64", 0x8000000000000000, 63, 0xFFFFFFFFFFFFFFFF, 1},
      {"s_bfm_b64", 4, 40, 0xF0000000000, untouched},
      {"s_bfe_i32", 0xF0, 0x40004, 0xFFFFFFFF, 1},
      {"s_bfe_u32", 0xF0, 4, 0, 0},
      {"s_bfe_u64", 0xF0000000000, 0x200028, 0xF, 1},
      {"s_not_b32", 0xFFFFFFFF, 0, 0, 0},
      {"s_wqm_b32", 0x10, 0, 0xF0, 1},
      {"s_wqm_b64", 0x8000000000000001, 0, 0xF00000000000000F, 1},
      {"s_quadmask_b32", 0x80000010, 0, 0x82, 1},
      {"s_brev_b64", 1, 0, 0x8000000000000000, untouched},
      {"s_bcnt0_i32_b32", 0xFFFFFFFF, 0, 0, 0},
      {"s_bcnt1_i32_b64", 0x8000000000000001, 0, 2, 1},
      {"s_ff1_i32_b64", 0x8000000000000000, 0, 63, untouched},
      {"s_ff0_i32_b32", 0xFFFFFFFF, 0, 0xFFFFFFFF, untouched},
      {"s_flbit_i32_b32", 1, 0, 31, untouched},
      {"s_flbit_i32", 0x40000000, 0, 1, untouched},
      {"s_flbit_i32_i64", 0xFFFFFFFF00000000, 0, 32, untouched},
      {"s_sext_i32_i8", 0x80, 0, 0xFFFFFF80, untouched},
      {"s_bitset1_b32", 4, 0, 0x10, untouched},
      {"s_cmp_gt_i32", 0xFFFFFFFF, 1, 0, 0},
      {"s_cmp_gt_u32", 0xFFFFFFFF, 1, 0, 1},
      {"s_bitcmp1_b64", uint64_t{1} << 40, 40, 0, 1},
      {"s_andn2_saveexec_b64", 0xFFFFFFFFFFFFFFF0, 0, 0xFFFFFFFFFFFFFFFF, 0},
  };
  for (Chip chip : chips)
    for (const auto& c : cases) {
      SCOPED_TRACE(std::string(c.name) + " " + hex(c.first) + " " + hex(c.second));
      // All three chips must have each instruction of this table, as the result is dereferenced at
      // once.
      const hx5_opcode_rec& opcode = *isaOf(chip).find_opcode(c.name);
      Assembly code(chip);
      // The encoding decides which fields there are: SOP1 takes no second source, and SOPC has no
      // destination register, only SCC.
      if (opcode.encoding == hx5_enc::SOP2) code(c.name, {{B::SDST, 20}, {B::SSRC0, 4}, {B::SSRC1, 6}});
      if (opcode.encoding == hx5_enc::SOP1) code(c.name, {{B::SDST, 20}, {B::SSRC0, 4}});
      if (opcode.encoding == hx5_enc::SOPC) code(c.name, {{B::SSRC0, 4}, {B::SSRC1, 6}});
      code("s_endpgm");
      runOne(
          chip, code, 0,
          [&](Wave& w) {
            w.setPair(4, c.first);
            w.setPair(6, c.second);
            // Zero beforehand, so that a 32-bit result compares equal with an upper word of 0, a
            // compare is seen to leave the pair alone, and s_bitset1_b32, which changes one bit of
            // its destination, turns 4 into 0x10.
            w.setPair(20, 0);
            w.scc = true;
          },
          [&](Wave& w) {
            EXPECT_EQ(hex(w.pair(20)), hex(c.result));
            EXPECT_EQ(w.scc, c.scc != 0);
          });
    }
}

// The instructions of a division in the order that refines a reciprocal; together they round as the host
// does.
template <class T>
void checkDivision(Chip chip, const std::string& type, uint32_t step) {
  Assembly code(chip);
  constexpr uint32_t one = 242, ofFirst = 1;
  // Numbers count values, not registers: with step 2, value 3 is the pair v[6:7]. VDST takes the
  // register's number without v().
  auto r = [&](uint32_t number) { return v(number * step); };  // 1: denominator, 2: numerator
  auto op = [&](const char* name, uint32_t to, uint32_t a, uint32_t b = 0, uint32_t c = 0,
                uint32_t negated = 0) {
    code.vop3(name + type,
              {{B::VDST, to * step}, {B::SRC0, a}, {B::SRC1, b}, {B::SRC2, c}, {B::NEG, negated}});
  };
  // Source 0 chooses which of the two is scaled and has to repeat source 1 or source 2.
  // Denominator and numerator are both passed each time, because whether to scale depends on the
  // two together.
  auto scale = [&](uint32_t to, uint32_t what) {
    code("v_div_scale_" + type,
         {{B::VDST, to * step}, {B::SRC0, r(what)}, {B::SRC1, r(1)}, {B::SRC2, r(2)}, {B::SDST, VCC}});
  };
  scale(3, 1);
  // Has to come second: both calls write VCC, and v_div_fmas below needs the numerator's.
  scale(4, 2);
  op("v_rcp_", 5, r(3));
  // Newton's steps: value 6 is the error 1 - d * x, and x becomes x + x * error, which squares the
  // error. For d = 3 and x = 0.33 the error is 0.01; then x = 0.3333 and the error is 0.0001.
  for (int round = 0; round < 2; ++round) {
    op("v_fma_", 6, r(3), r(5), one, ofFirst);
    op("v_fma_", 5, r(6), r(5), r(5));
  }
  op("v_mul_", 7, r(4), r(5));
  // The remainder n - d * q, which needs the single rounding of fma: the two are so close that a
  // rounded product would lose the difference.
  op("v_fma_", 8, r(3), r(7), r(4), ofFirst);
  // Singles get one more correction of the quotient. The remainder is then computed anew for the
  // final step, which would otherwise apply the old one twice.
  if (step == 1) {
    op("v_fma_", 7, r(8), r(5), r(7));
    op("v_fma_", 8, r(3), r(7), r(4), ofFirst);
  }
  // The last correction, q + remainder * x. For a lane whose VCC bit is set it also undoes the
  // scaling: in the table, 2 * 3 + 4 becomes 10 * 2^64 for singles.
  op("v_div_fmas_", 7, r(8), r(5), r(7));
  // Takes the unscaled operands, because the sign, zeros, infinities and NaNs follow from them: in
  // the table, denominator 0 and numerator -1 turn a quotient of 9 into minus infinity.
  op("v_div_fixup_", 0, r(7), r(1), r(2));
  code("s_endpgm");

  using Bits = std::conditional_t<sizeof(T) == 4, uint32_t, uint64_t>;
  // A fixed seed: each call draws the same numbers, so a failure can be repeated.
  std::mt19937_64 random(3);
  // Filled when the wave starts and read when it has ended; [0] has the denominators, [1] the
  // numerators, by lane.
  std::vector<Bits> operands[2];
  for (int round = 0; round < 200; ++round)
    runOne(
        chip, code, keeps,
        [&](Wave& w) {
          for (unsigned n = 0; n < 2; ++n) {
            operands[n].clear();
            for (unsigned l = 0; l < laneCount; ++l) {
              // Random bits rather than random numbers, so the exponents spread over their whole
              // range and NaNs turn up too.
              operands[n].push_back(static_cast<Bits>(random()));
              // Doubles have their denominators in v2 and v3 and their numerators in v4 and v5;
              // singles use v1 and v2.
              for (unsigned word = 0; word < step; ++word)
                w.vector[(n + 1) * step + word][l] =
                    static_cast<uint32_t>(uint64_t{operands[n][l]} >> 32 * word);
            }
          }
        },
        [&](Wave& w) {
          for (unsigned l = 0; l < laneCount; ++l) {
            T denominator = loadAs<T>(&operands[0][l]), numerator = loadAs<T>(&operands[1][l]);
            // The host divides with its own rounding, which runSlice's guard has restored by now;
            // the mode `keeps` matches it by keeping denormals.
            T expected = numerator / denominator;
            uint64_t bits = w.vector[0][l] | (step == 2 ? uint64_t{w.vector[1][l]} << 32 : 0);
            T result = loadAs<T>(&bits);
            // NaNs are unequal to themselves, so they are asked for separately, and any NaN will
            // do; == also takes zeros of either sign for equal.
            EXPECT_TRUE(result == expected || (std::isnan(result) && std::isnan(expected)))
                << numerator << " / " << denominator << " gives " << result << ", not " << expected;
          }
        });
}

TEST(Opcodes, DivisionRoundsCorrectly) {
  for (Chip chip : chips) {
    checkDivision<float>(chip, "f32", 1);
    checkDivision<double>(chip, "f64", 2);
  }
}

}  // namespace
}  // namespace wave
