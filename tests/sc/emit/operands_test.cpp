/*
 * Checks how operands of single parsed instructions become encoding fields, trailing literal words
 * and register counts, and which operands are refused. Encoding parses one instruction into a
 * fresh compiler and gives it an Assembler; a test calls an Encode method and then may ask Literal
 * for the word that this call left pending. The large table runs over four chips, while the later
 * tests look at the modifiers, the partial registers and the lane controls of particular chips.
 */
#include <gtest/gtest.h>

#include "sc/emit/assembler.h"
#include "sc/ir/parse.h"
#include "sc/sc_test.h"

using namespace sc;

namespace {

// An instruction on registers, and an assembler that has seen nothing yet.
struct Encoding {
  // The assembler is built from the compiler, so the comma expression hands over the parsed cfg
  // first.
  Encoding(TargetChip chip, const std::string& text)
      : compiler(chip),
        cfg(ParseIR(compiler.compiler, "B0\n" + text)),
        inst(cfg->GetMainEntry()->insts.First()),
        assembler((compiler->cfg = cfg, compiler)) {}

  // The word that would follow the instruction, or nothing.
  std::optional<uint32_t> Literal() {
    try {
      // An instruction with the literal code makes the emitter append the pending literal, which
      // is then the last word. With none pending it throws, and that is read as no literal.
      assembler.emitter.EmitSOp1(0, 0, TargetInfo::kLiteral);
    } catch (const CompileError&) {
      return {};
    }
    return assembler.emitter.words.back();
  }

  // Members are initialized in this order, and each later one needs those before it, so they must
  // not be rearranged.
  TestCompiler compiler;
  SCCFG* cfg;
  SCInst* inst;
  Assembler assembler;
};

// Bit n stands for the chip n places after SCCHIP_VESSA; OLDER is VESSA and SABREL together, NEWER
// is BRIMMEL and QUOR.
enum ChipBits : unsigned { VESSA = 1, SABREL = 2, BRIMMEL = 4, QUOR = 8, OLDER = 3, NEWER = 12, ALL = 15 };

using Encoder = uint32_t (Assembler::*)(const SCInst*, uint32_t);
constexpr Encoder kSSrc8 = &Assembler::EncodeSSrc8, kSSrc7 = &Assembler::EncodeSSrc7,
                  kSSrc6 = &Assembler::EncodeSSrc6, kSSrc5 = &Assembler::EncodeSSrc5,
                  kSrc9 = &Assembler::EncodeSrc9, kVSrc8 = &Assembler::EncodeVSrc8,
                  kSDst7 = &Assembler::EncodeSDst7, kSDstBool = &Assembler::EncodeSDstBool,
                  kVDst8 = &Assembler::EncodeVDst8;

// Negative, so it can't be mistaken for a code that an encoder returns.
constexpr int kRefused = -1;

struct Row {
  unsigned chips;
  const char* text;
  Encoder encode;
  int code;
  uint32_t literal = 0;  // when the code is 255
};

// A suffix as in s4:8[4:4] takes four bytes from byte 4 of the pair at s4, which is s5. The
// narrower fields count in steps: s6 is 3 in pairs and s12 is 3 in fours, so s5 and s10 are
// refused there. Integers 0 to 64 are 128 to 192, and -1 to -16 are 193 to 208. A literal for a
// double is its upper half, so a set low bit is refused; for a 64-bit integer it is sign-extended,
// as 0xffffff9c for -100.
const Row kRows[] = {
    // Registers, whole or in part.
    {ALL, "s0 = s_mov_b32 s5", kSSrc8, 5},
    {ALL, "s0 = s_mov_b32 s4:8[4:4]", kSSrc8, 5},
    {ALL, "s0 = s_mov_b32 m0", kSSrc8, 124},
    {ALL, "s0:8 = s_mov_b64 exec0", kSSrc8, 126},
    {ALL, "s0 = s_mov_b32 exec0[4:4]", kSSrc8, 127},
    {ALL, "s0 = s_mov_b32 vcc0", kSSrc8, 106},
    {ALL, "s0 = s_mov_b32 vcc0[4:4]", kSSrc8, 107},
    {ALL, "s0 = s_mov_b32 scc0", kSSrc8, 253},
    {VESSA, "s0 = s_mov_b32 flat_scratch0", kSSrc8, kRefused},
    {SABREL, "s0 = s_mov_b32 flat_scratch0[4:4]", kSSrc8, 105},
    {NEWER, "s0 = s_mov_b32 flat_scratch0", kSSrc8, 102},
    {ALL, "s0 = s_mov_b32 v5", kSSrc8, kRefused},
    {ALL, "s0 = s_mov_b32 st5", kSSrc8, kRefused},
    {ALL, "s0 = s_mov_b32 s101", kSSrc7, 101},
    {ALL, "s0 = s_mov_b32 vcc0", kSSrc7, kRefused},
    {ALL, "s0 = s_mov_b32 s6:8", kSSrc6, 3},
    {ALL, "s0 = s_mov_b32 s4:16[8:8]", kSSrc6, 3},
    {ALL, "s0 = s_mov_b32 s5:8", kSSrc6, kRefused},
    {ALL, "s0 = s_mov_b32 s12:16", kSSrc5, 3},
    {ALL, "s0 = s_mov_b32 s10:16", kSSrc5, kRefused},
    {ALL, "v0 = v_mov_b32 v4:8[4:4]", kVSrc8, 5},
    {ALL, "v0 = v_mov_b32 s4", kVSrc8, kRefused},
    {ALL, "v0 = v_mov_b32 v255", kSrc9, 511},
    {ALL, "v0 = v_mov_b32 s4", kSrc9, 4},

    // 32-bit constants.
    {ALL, "v0 = v_mov_b32 #0", kSrc9, 128},
    {ALL, "v0 = v_mov_b32 #64", kSrc9, 192},
    {ALL, "v0 = v_mov_b32 #65", kSrc9, 255, 65},
    {ALL, "v0 = v_mov_b32 #-16", kSrc9, 208},
    {ALL, "v0 = v_mov_b32 #-17", kSrc9, 255, 0xffffffef},
    {ALL, "v0 = v_mov_b32 #0xc0800000", kSrc9, 247},
    {OLDER, "v0 = v_mov_b32 #0x3e22f983", kSrc9, 255, 0x3e22f983},
    {NEWER, "v0 = v_mov_b32 #0x3e22f983", kSrc9, 248},
    // 16-bit ones.
    {OLDER, "v0 = v_cvt_f32_f16 #1:2", kSrc9, 255, 1},
    {NEWER, "v0 = v_cvt_f32_f16 #1:2", kSrc9, 129},
    {NEWER, "v0 = v_cvt_f32_f16 #0xc400:2", kSrc9, 247},
    // 64-bit ones: what a literal stands for follows from the operation.
    {ALL, "v0:8 = v_rcp_f64 #0x4000000000000000:8", kSrc9, 244},
    {ALL, "v0:8 = v_rcp_f64 #0x4001000000000000:8", kSrc9, 255, 0x40010000},
    {ALL, "v0:8 = v_rcp_f64 #0x4000000000000001:8", kSrc9, kRefused},
    {ALL, "s0:8 = s_ashr_i64 #-5:8, #1", kSrc9, 197},
    {ALL, "s0:8 = s_ashr_i64 #-100:8, #1", kSrc9, 255, 0xffffff9c},

    // Destinations.
    {ALL, "s7 = s_mov_b32 #0", kSDst7, 7},
    {ALL, "m0 = s_mov_b32 #0", kSDst7, 124},
    {ALL, "exec0 = s_mov_b64 #0", kSDst7, 126},
    {ALL, "vcc0 = s_mov_b64 #0", kSDst7, 106},
    {ALL, "st0 = s_mov_b32 #0", kSDst7, kRefused},
    {ALL, "vcc0 = v_cmp_u32.eq v0, v1", kSDstBool, 106},
    {ALL, "s8:8 = v_cmp_u32.eq v0, v1", kSDstBool, 8},
    {ALL, "b0 = v_cmp_u32.eq v0, v1", kSDstBool, kRefused},
    {ALL, "v9 = v_mov_b32 #0", kVDst8, 9},
    {ALL, "vt9 = v_mov_b32 #0", kVDst8, kRefused},
};

TEST(Operands, HaveTheirCodes) {
  for (TargetChip chip : {SCCHIP_VESSA, SCCHIP_SABREL, SCCHIP_BRIMMEL, SCCHIP_QUOR}) {
    for (const Row& row : kRows) {
      // Relies on the four chips being numbered in a row: for SABREL the mask is shifted by 1, so
      // NEWER, 12, gives an even 6 and the row is skipped.
      if (!(row.chips >> (chip - SCCHIP_VESSA) & 1)) continue;
      SCOPED_TRACE(std::string(row.text) + " on chip " + std::to_string(chip));
      // A new assembler for each row keeps a literal of one row from showing up in the next.
      Encoding e(chip, row.text);
      if (row.code == kRefused) {
        EXPECT_THROW((e.assembler.*row.encode)(e.inst, 0), CompileError);
        continue;
      }
      EXPECT_EQ((e.assembler.*row.encode)(e.inst, 0), static_cast<uint32_t>(row.code));
      if (row.code == TargetInfo::kLiteral)
        EXPECT_EQ(e.Literal(), row.literal);
      else
        EXPECT_FALSE(e.Literal().has_value());
    }
  }
}

TEST(Operands, CountTheirRegisters) {
  // Sixteen bytes from v3 end at v6, and 32 bytes from s20 end at s27, so the counts are 7 and 28.
  Encoding e(SCCHIP_SABREL, "v3:16 = v_mov_b32 s20:32");
  e.assembler.EncodeVDst8(e.inst, 0);
  e.assembler.EncodeSrc9(e.inst, 0);
  EXPECT_EQ(e.assembler.vgprCount, 7u);
  EXPECT_EQ(e.assembler.sgprCount, 28u);
}

TEST(Operands, ModifiersOfTheLongForm) {
  Encoding e(SCCHIP_SABREL, "v0 = v_cndmask_b32 vcc0, -|v1|, -v2 {clamp, omod div2}");
  // Counting starts at source 1, past vcc0, so bit 0 belongs to v1 and bit 1 to v2: only v1 has
  // abs, but both have neg.
  const Vop3Modifiers m = e.assembler.EncodeModifiers(e.inst->AsSCInstVectorAlu(), 1);
  EXPECT_EQ(m.abs, 1u);
  EXPECT_EQ(m.neg, 3u);
  EXPECT_EQ(m.omod, 3u);
  EXPECT_TRUE(m.clamp);
}

// The word behind the instruction, by what the instruction reads and writes of its registers.
TEST(Operands, PartsOfRegisters) {
  // From the lowest byte up, the word holds the first source register, the destination's part, and
  // the parts of the two sources. Parts 0 to 3 are single bytes, 4 and 5 the halves, 6 the whole.
  // In the second case 0x09 is byte 1 with sign extension (8), and 5 is the upper half of v7. In
  // the last case byte 7 of v6:8 is byte 3 of v7, so the register is 7 and the part 3.
  const struct {
    const char* text;
    uint32_t word;
  } cases[] = {
      {"v0 = v_add_f32 v7, v8", 0x06060607},
      {"v0 = v_add_i32 v7[2:2], sext(v8[1:1])", 0x09050607},
      {"v0 = v_add_f32 -v7, |v8| {dst_width 2, dst_offset 2, clamp}", 0x26163507},
      {"v0 = v_cvt_f32_i32 sext(v6:8[7:1]) {dst_width 1, dst_offset 3}", 0x000b1307},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(c.text);
    Encoding e(SCCHIP_BRIMMEL, c.text);
    EXPECT_EQ(e.assembler.EncodeSDWA(e.inst->AsSCInstVectorAlu()), 249u);
    EXPECT_EQ(e.Literal(), c.word);
  }
  // The same instruction has no such form on Sabrel, so the encoder must refuse it rather than
  // return a code.
  Encoding older(SCCHIP_SABREL, cases[0].text);
  EXPECT_THROW(older.assembler.EncodeSDWA(older.inst->AsSCInstVectorAlu()), CompileError);
}

TEST(Operands, NameTheLanesThatTheyReadFrom) {
  const struct {
    const char* lanes;  // by how many, and how
    // Moves within a row have the distance in the low four bits. Rotating left by 3 is written as
    // rotating right by 16 - 3 = 13, hence 0x12d, and a distance of 16 no longer fits.
    int control;
  } cases[] = {
      {"#0x1b {lane quad_permute}", 0x01b},
      {"#1 {lane wave_move, direction shift_left}", 0x130},
      {"#1 {lane wave_move, direction rotate_left}", 0x134},
      {"#1 {lane wave_move, direction shift_right}", 0x138},
      {"#1 {lane wave_move, direction rotate_right}", 0x13c},
      {"#3 {lane row_move, direction shift_left}", 0x103},
      {"#3 {lane row_move, direction shift_right}", 0x113},
      {"#3 {lane row_move, direction rotate_right}", 0x123},
      {"#3 {lane row_move, direction rotate_left}", 0x12d},
      {"#16 {lane row_move, direction rotate_left}", kRefused},
      {"#0 {lane row_mirror}", 0x140},
      {"#0 {lane row_half_mirror}", 0x141},
      {"#0 {lane broadcast15}", 0x142},
      {"#0 {lane broadcast31}", 0x143},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(c.lanes);
    Encoding e(SCCHIP_BRIMMEL, std::string("v0 = v_read_other_b32 v7, #0xa, #0xf, ") + c.lanes);
    const auto* inst = e.inst->AsSCInstVectorAlu();
    if (c.control == kRefused) {
      EXPECT_THROW(e.assembler.EncodeDPP(inst), CompileError);
      continue;
    }
    // The top digits f and a are the two mask operands, the second one uppermost, and the lowest
    // byte is v7. The control has nine bits, so 0x12d makes the word 0xfa092d07.
    EXPECT_EQ(e.assembler.EncodeDPP(inst), 250u);
    // Lanes without a partner get 0.
    EXPECT_EQ(e.Literal(), 0xfa080007 | static_cast<uint32_t>(c.control) << 8);
  }
}

}  // namespace
