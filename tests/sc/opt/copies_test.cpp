/*
 * Checks SimpleCopyPropagation, which lets an instruction read the source of a copy instead of the
 * copy, and IsUselessPhi. LastLine parses a few copies and one reader, tries each source of the
 * reader and prints it. The tables pair that reader with the text expected afterwards, where null
 * means that it must stay as it was. They are grouped by what the copy does to the value: nothing,
 * a sign, a widening, or loading a constant.
 */
#include <gtest/gtest.h>

#include "sc/opt/opt_test.h"

using namespace sc;

namespace {

// The last line when its sources have read past the copies before it.
std::string LastLine(const std::string& text) {
  TestCompiler c;
  SCCFG* cfg = ParseIR(*c.get(), "B0\n" + text);
  SCInst* last = cfg->GetMainEntry()->insts.Last();
  // One attempt for each source. Chains still collapse in it: vt4 = vt3 + vt2 ends as vt1 + vt1
  // although vt3 is a copy of a copy.
  for (uint32_t i = 0; i < last->NumSrcs(); ++i) SimpleCopyPropagation(last, i);
  return ToText(*last);
}

struct Case {
  const char* copies;
  const char* before;
  const char* after;  // null: the same
};

TEST(CopyPropagation, ReadsPastCopies) {
  // A copy can be passed when the reader accepts its source in that place. Conversions need the
  // whole 8 bytes, which a merge of two registers can't offer as one operand, while its upper half
  // alone is simply vt2. Clamp and omod change the value, so these moves aren't copies.
  const Case cases[] = {
      {"vt2 = v_mov_b32 vt1\nvt3 = merge vt2", "vt4 = v_add_i32 vt3, vt2", "vt4 = v_add_i32 vt1, vt1"},
      {"vt3:8 = merge vt1, vt2\nvt4:8 = v_mov_b64 vt3:8", "vt5 = v_not_b32 vt4[4:4]", "vt5 = v_not_b32 vt2"},
      {"vt3:8 = merge vt1, vt2", "vt5 = v_cvt_f32_f64 vt3:8", nullptr},
      {"st2 = s_mov_b32 st1\nvt2 = v_mov_b32 st2", "vt3 = v_not_b32 vt2", "vt3 = v_not_b32 st1"},
      {"st2 = v_readfirstlane_b32 st1", "vt3 = v_not_b32 st2", "vt3 = v_not_b32 st1"},
      {"st2 = v_readfirstlane_b32 vt1", "vt3 = v_not_b32 st2", nullptr},
      // A scalar value can't come from a vector register.
      {"st2 = merge vt1", "st3 = s_not_b32 st2", nullptr},
      {"mt1 = s_mov_b32 #5", "vt3 = ds_read_b32 vt1, lds0, mt1", nullptr},
      {"vt2 = v_mov_b32 vt1 {clamp}", "vt3 = v_not_b32 vt2", nullptr},
      {"vt2 = v_mov_b32 vt1 {omod mul2}", "vt3 = v_not_b32 vt2", nullptr},
  };
  for (const Case& test : cases)
    EXPECT_EQ(LastLine(test.copies + std::string("\n") + test.before), test.after ? test.after : test.before)
        << test.copies;
}

// Two negations cancel, and an absolute value in the reader swallows the sign of the copy. The
// sign sits in the top bit, so the upper half of a register takes it along, while the lower half
// reads vt1 unchanged. An integer reader of the part with the sign has to keep the copy.
TEST(CopyPropagation, TakesSignsAlong) {
  const char* const negated = "vt2 = v_mov_b32 -vt1";
  const char* const absolute = "vt2 = v_mov_b32 |vt1|";
  const Case cases[] = {
      {negated, "vt3 = v_add_f32 vt2, #1.0", "vt3 = v_add_f32 -vt1, #1.0"},
      {negated, "vt3 = v_add_f32 -vt2, #1.0", "vt3 = v_add_f32 vt1, #1.0"},
      {negated, "vt3 = v_add_f32 -|vt2|, #1.0", "vt3 = v_add_f32 -|vt1|, #1.0"},
      {absolute, "vt3 = v_add_f32 -vt2, #1.0", "vt3 = v_add_f32 -|vt1|, #1.0"},
      {negated, "vt3 = v_cvt_f32_f16 vt2[2:2]", "vt3 = v_cvt_f32_f16 -vt1[2:2]"},
      {negated, "vt3 = v_cvt_f32_f16 vt2:2", "vt3 = v_cvt_f32_f16 vt1:2"},
      // These don't see a float there.
      {negated, "vt3 = v_add_i32 vt2, #1", nullptr},
      {negated, "vt3 = v_ldexp_f32 vt4, vt2", nullptr},
      {negated, "vt3 = v_madak_f32 vt2, vt4, #1.0", nullptr},
      {negated, "vt3 = ds_read_b32 vt2, lds0, mt1", nullptr},
      {"vt2:8 = v_mov_b64 -vt1:8", "vt3:8 = v_add_f64 vt2:8, vt4:8", "vt3:8 = v_add_f64 -vt1:8, vt4:8"},
      {"vt2:8 = v_mov_b64 -vt1:8", "vt3 = v_not_b32 vt2", "vt3 = v_not_b32 vt1"},
      {"vt2:8 = v_mov_b64 -vt1:8", "vt3 = v_not_b32 vt2[4:4]", nullptr},
  };
  for (const Case& test : cases)
    EXPECT_EQ(LastLine(test.copies + std::string("\n") + test.before), test.after ? test.after : test.before)
        << test.copies;
}

// The lowest byte of the widened value is that of vt1, so vt2:1 needs no sext. The upper half
// consists of copies of the sign bit, which no part of vt1 holds, so that reader stays.
// ds_read_b32 stays as well, since its address can't be widened in place.
TEST(CopyPropagation, WidensWhereTheCopyDid) {
  const char* const widened = "vt2 = v_mov_b32 sext(vt1:2)";
  const Case cases[] = {
      {widened, "vt3 = v_add_i32 vt2, #1", "vt3 = v_add_i32 sext(vt1:2), #1"},
      {widened, "vt3 = v_add_i32 vt2:1, #1", "vt3 = v_add_i32 vt1:1, #1"},
      {widened, "vt3 = v_add_i32 vt2[2:2], #1", nullptr},
      {widened, "vt3 = ds_read_b32 vt2, lds0, mt1", nullptr},
      {"vt2 = v_mov_b32 vt1[1:1]", "vt3 = v_add_i32 vt2, #1", "vt3 = v_add_i32 vt1[1:1], #1"},
  };
  for (const Case& test : cases)
    EXPECT_EQ(LastLine(test.copies + std::string("\n") + test.before), test.after ? test.after : test.before)
        << test.copies;
}

// The modifier is applied to the constant itself. 0x80ff widened from 16 bits is 0xffff80ff, its
// byte 1 is 0x80 or 128, and the upper half of 0x100000002 is 1.
TEST(CopyPropagation, FoldsModifiersIntoConstants) {
  const Case cases[] = {
      {"vt2 = v_mov_b32 #1.0", "vt3 = v_add_f32 -vt2, vt1", "vt3 = v_add_f32 #-1.0, vt1"},
      {"vt2:8 = v_mov_b64 #-2.0:8", "vt3:8 = v_add_f64 |vt2:8|, vt1:8", "vt3:8 = v_add_f64 #2.0:8, vt1:8"},
      {"vt2 = v_mov_b32 #0x80ff", "vt3 = v_add_i32 sext(vt2:2), vt1", "vt3 = v_add_i32 #0xffff80ff, vt1"},
      {"vt2 = v_mov_b32 #0x80ff", "vt3 = v_add_i32 vt2[1:1], vt1", "vt3 = v_add_i32 #128, vt1"},
      {"vt2:8 = v_mov_b64 #0x100000002:8", "vt3 = v_add_i32 vt2[4:4], vt1", "vt3 = v_add_i32 #1, vt1"},
  };
  for (const Case& test : cases)
    EXPECT_EQ(LastLine(test.copies + std::string("\n") + test.before), test.after) << test.copies;
}

// The result is the index of the source that can replace the phi, or -1. A phi's own value doesn't
// count, so vt9, vt1 gives 1, while vt9, vt9 leaves no value at all and gives -1. Equal constants
// are one value; different parts of vt3 aren't.
TEST(UselessPhi, HasOneValue) {
  const struct {
    const char* phi;
    int value;
  } cases[] = {{"vt9 = phi vt1, vt1", 0},      {"vt9 = phi vt9, vt1", 1}, {"vt9 = phi vt1, vt2", -1},
               {"vt9 = phi #1, #1", 0},        {"vt9 = phi #1, #2", -1},  {"vt9 = phi vt9, vt9", -1},
               {"vt9 = phi vt3, vt3[4:4]", -1}};
  for (const auto& test : cases) {
    TestCompiler c;
    // B2 has two predecessors, one for each source of the phi.
    SCCFG* cfg = ParseIR(*c.get(), std::string("B0 -> B2\nB1 -> B2\nB2\n") + test.phi);
    EXPECT_EQ(IsUselessPhi(cfg->blocks.Last()->insts.First()), test.value) << test.phi;
  }
}

}  // namespace
