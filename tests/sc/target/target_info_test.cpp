/*
 * Checks what TargetInfo says of four chips: register limits, numbers of compares, encodings of
 * constants, float modes and which operations there are. Several tests go through a table of cases
 * for the chips in kChips, with a new Chip each time. Where the chips differ, the expected value
 * often hangs on a comparison with SCCHIP_BRIMMEL, so the order of the TargetChip values counts.
 * Compares are held against the opcode tables of hx5.
 */
#include "sc/target/target_info.h"

#include <gtest/gtest.h>

#include "hx5/isa.h"
#include "sc/ir/cfg.h"
#include "sc/sc_test.h"

using namespace sc;
using namespace hx5;

namespace {

// Members are initialized in the order of their declaration, so compiler has to stand before info,
// which is built on it. A temporary, as in Chip(chip)->, lives until the end of the full
// expression.
struct Chip {
  explicit Chip(TargetChip chip) : compiler(chip), info(compiler) {}
  const TargetInfo* operator->() const { return &info; }

  TestCompiler compiler;
  TargetInfo info;
};

// Goes with kBackends, and with the letters VSBQ further down, index by index.
constexpr TargetChip kChips[] = {SCCHIP_VESSA, SCCHIP_SABREL, SCCHIP_BRIMMEL, SCCHIP_QUOR};
constexpr hx5_backend kBackends[] = {hx5_backend::PD, hx5_backend::OX, hx5_backend::wlx8, hx5_backend::wlx81};

// ---- limits ----

TEST(ScTargetInfo, RegistersOfTheKernel) {
  // Limits are multiples of four: 255 gives 252, and with groups of 1024, 84 / 4 = 21 gives 20.
  // Groups of up to 256 leave all registers, 257 halves them. The largest size has to give 24, so
  // no sum may wrap round to a small group, which would give 256.
  const struct {
    uint32_t registers;
    uint32_t groupSize;
    int limit;
  } cases[] = {
      {256, 0, 256},   {255, 0, 252},   {256, 1, 256},  {256, 256, 256},
      {256, 257, 128}, {256, 1024, 64}, {84, 1024, 20}, {256, 0xffffffff, 24},
  };
  Chip chip(SCCHIP_SABREL);
  for (const auto& test : cases) {
    // Changes after info was built, so the limit has to be worked out at the call.
    chip.compiler.state.vectorRegisters = test.registers;
    chip.compiler->maxGroupSize = test.groupSize;
    EXPECT_EQ(chip->GetVectorRegisterLimit(), test.limit) << test.registers << " " << test.groupSize;
  }

  // The scalar limit depends on the CFG: flatScratchInit costs two of the 102 registers. It is
  // still set when the client offers a single register, which has to end in a CompileError.
  chip.compiler->cfg = chip.compiler->irArena.New<SCCFG>(chip.compiler.get());
  EXPECT_EQ(chip->GetScalarRegisterLimit(), 102);
  chip.compiler->cfg->flatScratchInit = MakeSCInst(chip.compiler, op::init_flat_scratch);
  EXPECT_EQ(chip->GetScalarRegisterLimit(), 100);
  chip.compiler.state.scalarRegisters = 1;
  EXPECT_THROW(chip->GetScalarRegisterLimit(), CompileError);
}

// The braces matter: with parentheses the statement would declare a variable called SCCHIP_NONE.
TEST(ScTargetInfo, OtherChipsAreRefused) { EXPECT_THROW(Chip{SCCHIP_NONE}, CompileError); }

TEST(ScTargetInfo, ScalarMemoryOffsets) {
  for (const TargetChip chip : kChips) {
    const uint32_t largest = chip >= SCCHIP_BRIMMEL ? 1048575 : 1023;
    EXPECT_TRUE(Chip(chip)->ScalarMemOffsetInRange(largest));
    EXPECT_FALSE(Chip(chip)->ScalarMemOffsetInRange(largest + 1));
  }
}

// ---- compares ----

// The tables have to name and number compares as the chips' instruction sets do.
TEST(ScTargetInfo, ComparesAreThoseOfTheInstructionSet) {
  const int listed[] = {16 * 4 + 8 * 8, 16 * 4 + 8 * 8, 16 * 6 + 8 * 8, 16 * 6 + 8 * 8};
  for (size_t i = 0; i < 4; ++i) {
    const Chip chip(kChips[i]);
    int found = 0;
    for (int number = 0; number < 256; ++number) {
      const CompareOpEntry& entry = chip->GetCompareOp(number);
      if (entry.opcode < 0) {
        EXPECT_TRUE(entry.opcode == -1 && entry.swapped == -1 && !entry.name);
        continue;
      }
      ++found;
      const hx5_opcode_rec* record = hx5_get_isa(kBackends[i]).find_opcode(entry.name);
      ASSERT_TRUE(record) << entry.name;
      EXPECT_EQ(record->opcode, number) << entry.name;
      EXPECT_EQ(entry.opcode, number);
      // Swapping twice has to lead back. That also proves that swapped leads to a filled entry, as
      // an empty one holds -1.
      EXPECT_EQ(chip->GetCompareOp(entry.swapped).swapped, number) << entry.name;
    }
    // Without this count an empty table would pass.
    EXPECT_EQ(found, listed[i]);
  }
}

// Class compares have one opcode whatever the condition. s_cmpsel_u32 gets the number of the s_cmp
// compare. An operation that is no compare gives -1, and so does 13 cast to a condition.
TEST(ScTargetInfo, ComparesByCondition) {
  const struct {
    SCOpcode opcode;
    SCCmpCond cond;
    const char* name;  // null: the chips have none
  } cases[] = {
      {op::v_cmp_f32, SCCMP_F, "v_cmp_f_f32"},
      {op::v_cmp_f32, SCCMP_NE, "v_cmp_neq_f32"},
      {op::v_cmp_f64, SCCMP_LG, "v_cmp_lg_f64"},
      {op::v_cmp_f32, SCCMP_NGT, "v_cmp_ngt_f32"},
      {op::v_cmp_f32, SCCMP_NGE, "v_cmp_nge_f32"},
      {op::v_cmp_f32, SCCMP_NLT, "v_cmp_nlt_f32"},
      {op::v_cmpx_f64, SCCMP_NLE, "v_cmpx_nle_f64"},
      {op::v_cmp_f32, SCCMP_NLG, "v_cmp_nlg_f32"},
      {op::v_cmp_i32, SCCMP_EQ, "v_cmp_eq_i32"},
      {op::v_cmp_u32, SCCMP_NE, "v_cmp_ne_u32"},
      {op::v_cmp_i64, SCCMP_GT, "v_cmp_gt_i64"},
      {op::v_cmpx_u64, SCCMP_GE, "v_cmpx_ge_u64"},
      {op::v_cmpx_i32, SCCMP_LT, "v_cmpx_lt_i32"},
      {op::v_cmp_u64, SCCMP_LE, "v_cmp_le_u64"},
      {op::v_cmp_i32, SCCMP_LG, nullptr},
      {op::v_cmp_f16, SCCMP_LT, "v_cmp_lt_f16"},
      {op::v_cmpx_f16, SCCMP_LT, "v_cmpx_lt_f16"},
      {op::v_cmp_i16, SCCMP_NE, "v_cmp_ne_i16"},
      {op::v_cmpx_i16, SCCMP_NE, "v_cmpx_ne_i16"},
      {op::v_cmp_u16, SCCMP_GE, "v_cmp_ge_u16"},
      {op::v_cmpx_u16, SCCMP_GE, "v_cmpx_ge_u16"},
      {op::v_cmp_class_f16, SCCMP_F, "v_cmp_class_f16"},
      {op::v_cmpx_class_f16, SCCMP_F, "v_cmpx_class_f16"},
      {op::v_cmp_class_f32, SCCMP_NLG, "v_cmp_class_f32"},
      {op::v_cmpx_class_f32, SCCMP_F, "v_cmpx_class_f32"},
      {op::v_cmp_class_f64, SCCMP_F, "v_cmp_class_f64"},
      {op::v_cmpx_class_f64, SCCMP_F, "v_cmpx_class_f64"},
      {op::s_cmp_i32, SCCMP_EQ, "s_cmp_eq_i32"},
      {op::s_cmp_i32, SCCMP_GT, "s_cmp_gt_i32"},
      {op::s_cmp_i32, SCCMP_LE, "s_cmp_le_i32"},
      {op::s_cmp_i32, SCCMP_NE, nullptr},
      {op::s_cmpsel_u32, SCCMP_GE, "s_cmp_ge_u32"},
      {op::s_cmp_u32, SCCMP_LT, "s_cmp_lt_u32"},
      {op::v_add_f32, SCCMP_EQ, nullptr},
      {op::v_cmp_f32, static_cast<SCCmpCond>(13), nullptr},
  };
  for (size_t i = 0; i < 4; ++i) {
    for (const auto& test : cases) {
      // A name that the chip's instruction set lacks stands for -1, just as null does, so one
      // table serves all four chips.
      const hx5_opcode_rec* record = test.name ? hx5_get_isa(kBackends[i]).find_opcode(test.name) : nullptr;
      EXPECT_EQ(Chip(kChips[i])->ComparisonOpcode(test.opcode, test.cond), record ? record->opcode : -1)
          << (test.name ? test.name : "none") << " on chip " << i;
    }
  }
}

// ---- constants ----

constexpr int kLiteral = TargetInfo::kLiteral;

struct Inline {
  uint64_t value;
  int old;     // Vessa, Sabrel
  int recent;  // Brimmel, Quor
};

template <size_t N, class Encode>
void CheckInline(const Inline (&cases)[N], Encode&& encode) {
  for (const TargetChip chip : kChips)
    for (const Inline& test : cases)
      EXPECT_EQ(encode(*Chip(chip).operator->(), test.value), chip >= SCCHIP_BRIMMEL ? test.recent : test.old)
          << std::hex << test.value << " on chip " << chip;
}

TEST(ScTargetInfo, InlineConstants) {
  // Integers from 0 to 64 become 128 plus the number, so 64 gives 192. From -1 to -16 they become
  // 192 plus the amount, so 0xfffffff0 gives 208. Their neighbours 65 and -17 need a literal.
  // 0x3f000000 is 0.5, 0xc0800000 is -4.0, 0x40400000 is 3.0, and 0x3e22f983 is 1 / (2 * pi),
  // which only the recent chips have.
  const Inline words[] = {
      {0, 128, 128},
      {64, 192, 192},
      {65, kLiteral, kLiteral},
      {0xffffffff, 193, 193},
      {0xfffffff0, 208, 208},
      {0xffffffef, kLiteral, kLiteral},
      {0x3f000000, 240, 240},
      {0xc0800000, 247, 247},
      {0x3e22f983, kLiteral, 248},
      {0x40400000, kLiteral, kLiteral},
  };
  CheckInline(words, [](const TargetInfo& chip, uint64_t value) {
    return chip.EncodeImmediate32(static_cast<uint32_t>(value));
  });
  // In 64 bits 0xffffffff is 4294967295 and not -1, so it needs a literal. Floats are matched as
  // doubles here.
  const Inline doubleWords[] = {
      {64, 192, 192},
      {0xffffffff, kLiteral, kLiteral},
      {0xfffffffffffffff0, 208, 208},
      {0x3fe0000000000000, 240, 240},
      {0x3ff0000000000000, 242, 242},
      {0x4008000000000000, kLiteral, kLiteral},
      {0x3fc45f306dc9c882, kLiteral, 248},
  };
  CheckInline(doubleWords,
              [](const TargetInfo& chip, uint64_t value) { return chip.EncodeImmediate64(value); });
  // The older chips have no codes for 16 bits, not even for 0. 0x3c00 is 1.0, and 0x3c01 is the
  // next number after it.
  const Inline halfWords[] = {
      {0, kLiteral, 128},      {0xfff0, kLiteral, 208}, {0x3c00, kLiteral, 242},
      {0xc400, kLiteral, 247}, {0x3118, kLiteral, 248}, {0x3c01, kLiteral, kLiteral},
  };
  CheckInline(halfWords, [](const TargetInfo& chip, uint64_t value) {
    return chip.EncodeImmediate16(static_cast<uint16_t>(value));
  });
}

TEST(ScTargetInfo, LiteralsFor64Bits) {
  // The type says how 32 bits become 64. A float gives its upper half, so the lower one must be
  // zero. Signed numbers are sign-extended, so 0x80000000 would come out negative and is refused,
  // while unsigned ones are zero-extended and 0xffffffff fits. A result of 0 means that no literal
  // will do.
  const struct {
    SCOpcodeType type;
    uint64_t value;
    uint32_t literal;
  } cases[] = {
      {SCTYPE_FLOAT, 0x4008000000000000, 0x40080000},
      {SCTYPE_FLOAT, 0x4008000000000001, 0},
      {SCTYPE_INT, 0xffffffff80000000, 0x80000000},
      {SCTYPE_INT, 0x80000000, 0},
      {SCTYPE_INT, 0x7fffffff, 0x7fffffff},
      {SCTYPE_UINT, 0xffffffff, 0xffffffff},
      {SCTYPE_UINT, 0x100000000, 0},
      {SCTYPE_BITS, 100, 0},
  };
  const Chip chip(SCCHIP_SABREL);
  for (const auto& test : cases) EXPECT_EQ(chip->EncodeImm64AsLiteral(test.type, test.value), test.literal);
}

TEST(ScTargetInfo, BufferForAllMemory) {
  for (const TargetChip chip : kChips) {
    uint32_t words[4];
    Chip(chip)->EncodeImmediateBuffer(words, 0xffff123456789abc, true, 0xd);
    EXPECT_EQ(words[0], 0x56789abcu);
    // Only 48 bits of the address are kept, so the 0xffff at its top must not reach this word.
    EXPECT_EQ(words[1], 0x1234u);
    EXPECT_EQ(words[2], 0xffffffffu);
    EXPECT_EQ(words[3], chip == SCCHIP_VESSA ? 0x00027facu : 0x29027facu);
  }
}

// ---- operations ----

TEST(ScTargetInfo, KnowsWhichFloatModesAnOperationFollows) {
  const struct {
    SCOpcode opcode;
    // In bytes, and 0 where no float is read or written, as for the result of a compare.
    int input, output;
    ModeFields old, recent;
  } cases[] = {
      {op::v_add_f32, 4, 4, {SCMODE_F32, SCMODE_F32}, {SCMODE_F32, SCMODE_F32}},
      {op::v_cvt_f32_f64, 8, 4, {SCMODE_F16_F64, SCMODE_F32}, {SCMODE_F16_F64, SCMODE_F32}},
      {op::v_cvt_f32_f16, 2, 4, {SCMODE_F32, SCMODE_F32}, {SCMODE_F16_F64, SCMODE_F32}},
      {op::v_cmp_f64, 8, 0, {SCMODE_F16_F64, SCMODE_NONE}, {SCMODE_F16_F64, SCMODE_NONE}},
      {op::v_add_i32, 0, 0, {SCMODE_NONE, SCMODE_NONE}, {SCMODE_NONE, SCMODE_NONE}},
  };
  for (const TargetChip chip : kChips) {
    const Chip info(chip);
    const bool isRecent = chip >= SCCHIP_BRIMMEL;
    for (const auto& test : cases) {
      const char* name = SCOpcodeInfoTable::Get(test.opcode).mnemonic;
      EXPECT_EQ(info->GetWidthOfFloatingInput(test.opcode), test.input) << name;
      EXPECT_EQ(info->GetWidthOfFloatingOutput(test.opcode), test.output) << name;
      const ModeFields fields = info->OperandsControlledBy(test.opcode);
      const ModeFields& expected = isRecent ? test.recent : test.old;
      EXPECT_TRUE(fields.inputs == expected.inputs && fields.output == expected.output) << name;
    }
    EXPECT_TRUE(info->IsDenormModeSupported(op::v_add_f32));
    EXPECT_FALSE(info->IsDenormModeSupported(op::v_rcp_f32));
    // The input of this conversion follows the f16 and f64 mode on the recent chips only, and
    // support for denormals changes along with it.
    EXPECT_EQ(info->IsDenormModeSupported(op::v_cvt_f32_f16), isRecent);
  }
}

// phi tells the two questions apart: it is supported on all four chips but has no hardware opcode
// on any.
TEST(ScTargetInfo, OperationsOfChips) {
  const struct {
    SCOpcode opcode;
    const char* supported;  // by V, S, B, Q
    const char* encoded;
  } cases[] = {
      {op::v_add_f32, "VSBQ", "VSBQ"}, {op::flat_load_dword, "SBQ", "SBQ"}, {op::v_add_f16, "BQ", "BQ"},
      {op::phi, "VSBQ", ""},           {op::image_atomic_rsub, "V", "V"},
  };
  for (const auto& test : cases) {
    std::string supported, encoded;
    for (size_t i = 0; i < 4; ++i) {
      const Chip chip(kChips[i]);
      if (chip->OpcodeIsSupported(test.opcode)) supported += "VSBQ"[i];
      if (chip->HasHwOpcode(test.opcode)) encoded += "VSBQ"[i];
    }
    EXPECT_EQ(supported, test.supported);
    EXPECT_EQ(encoded, test.encoded);
  }
}

}  // namespace
