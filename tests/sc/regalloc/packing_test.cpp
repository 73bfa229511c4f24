/*
 * Runs PackRegisters on short blocks and compares the printed outcome with the printed form of the
 * expected code. Values that need no more than a byte or a half are put into one register: the
 * later instruction writes its part at an offset and takes the earlier value as an additional
 * source, whose other bytes it keeps. Readers of the earlier value then turn to the later one and
 * pick their bytes by a sub-location, a shift or a bit field extract. The table also holds the
 * cases in which nothing may change.
 */
#include "sc/regalloc/packing.h"

#include <gtest/gtest.h>

#include "sc/ir/parse.h"
#include "sc/ir/print.h"
#include "sc/ir/verify.h"
#include "sc/sc_test.h"

using namespace sc;

namespace {

struct PackingCase {
  const char* name;
  // It follows the text that opens B0 and defines vt1:8, so vt1 can be read at once.
  const char* before;  // behind the definition of vt1
  // Null when the pass must leave the code alone and say so by returning false.
  const char* after;
  // This chip can write a part of a register, which the cases need unless they name another one.
  TargetChip chip = SCCHIP_BRIMMEL;
};
// Lets a failing test show the case's name instead of its bytes.
std::ostream& operator<<(std::ostream& out, const PackingCase& test) { return out << test.name; }

// Selectors of v_perm_b32 show how readers are adapted: bytes 0 to 3 belong to the second source,
// 4 to 7 to the first. In #0x5040100 the bytes 5 and 4 mean the low half of vt3. Once vt3 lies in
// the upper half of the shared register they become 7 and 6, giving #0x7060100. Where vt3 is the
// second source, 1 and 0 become 3 and 2 instead. In the case with five byte values, four fill
// offsets 0 to 3 and the fifth keeps a register of its own.
const PackingCase kCases[] = {
    {"HalvesShareARegister", R"(
  vt2 = v_add_f32 vt1, vt1
  vt3 = v_sub_f32 vt1, vt1
  vt4 = v_mul_f32 vt2:2, vt3:2
  flat_store_short vt1:8, vt3
  flat_store_short vt1:8, vt2
  flat_store_dword vt1:8, vt4
)",
     R"(
  vt2 = v_add_f32 vt1, vt1
  vt3 = v_sub_f32 vt1, vt1, vt2 {dst_offset 2, dst_width 2}
  vt4 = v_mul_f32 vt3:2, vt3[2:2]
  vt5 = v_lshrrev_b32 #16, vt3
  flat_store_short vt1:8, vt5
  flat_store_short vt1:8, vt3
  flat_store_dword vt1:8, vt4
)"},

    {"MovesForOneReaderGetAnother", R"(
  vt2 = v_mov_b32 #5 {legalizer_move}
  vt3 = v_mov_b32 vt1 {legalizer_move}
  flat_store_short vt1:8, vt2
  flat_store_short vt1:8, vt3
)",
     R"(
  vt2 = v_mov_b32 #5
  vt3 = v_mov_b32 vt1, vt2 {dst_offset 2, dst_width 2}
  flat_store_short vt1:8, vt3
  vt4 = v_lshrrev_b32 #16, vt3
  flat_store_short vt1:8, vt4
)"},

    {"FourBytesShareARegister", R"(
  vt2 = v_add_f32 vt1, vt1
  vt3 = v_sub_f32 vt1, vt1
  vt4 = v_mul_f32 vt1, vt1
  vt5 = v_min_f32 vt1, vt1
  vt6 = v_max_f32 vt1, vt1
  flat_store_byte vt1:8, vt2
  flat_store_byte vt1:8, vt3
  flat_store_byte vt1:8, vt3
  flat_store_byte vt1:8, vt4
  flat_store_byte vt1:8, vt5
  flat_store_byte vt1:8, vt6
)",
     R"(
  vt2 = v_add_f32 vt1, vt1
  vt3 = v_sub_f32 vt1, vt1, vt2 {dst_offset 1, dst_width 1}
  vt4 = v_mul_f32 vt1, vt1, vt3 {dst_offset 2, dst_width 1}
  vt5 = v_min_f32 vt1, vt1, vt4 {dst_offset 3, dst_width 1}
  vt6 = v_max_f32 vt1, vt1
  flat_store_byte vt1:8, vt5
  vt7 = v_bfe_u32 vt5, #8, #8
  flat_store_byte vt1:8, vt7
  flat_store_byte vt1:8, vt7
  vt8 = v_bfe_u32 vt5, #16, #8
  flat_store_byte vt1:8, vt8
  vt9 = v_lshrrev_b32 #24, vt5
  flat_store_byte vt1:8, vt9
  flat_store_byte vt1:8, vt6
)"},

    {"ExtractsKeepSigns", R"(
  vt2 = v_add_f32 vt1, vt1
  vt3 = v_sub_f32 vt1, vt1
  b1 = v_cmp_i32.eq sext(vt3:1), vt1
  vt4 = v_cndmask_b32 b1, #1, vt1
  flat_store_short vt1:8, vt2
  flat_store_dword vt1:8, vt4
)",
     R"(
  vt2 = v_add_f32 vt1, vt1
  vt3 = v_sub_f32 vt1, vt1, vt2 {dst_offset 2, dst_width 1}
  vt5 = v_bfe_i32 vt3, #16, #8
  b1 = v_cmp_i32.eq vt5, vt1
  vt4 = v_cndmask_b32 b1, #1, vt1
  flat_store_short vt1:8, vt3
  flat_store_dword vt1:8, vt4
)"},

    {"PermutationsTakeTheNewBytes", R"(
  vt2 = v_add_f32 vt1, vt1
  vt3 = v_sub_f32 vt1, vt1
  vt4 = v_perm_b32 vt3, vt2, #0x5040100
  vt5 = v_perm_b32 vt2, vt3, #0xd040100
  flat_store_dword vt1:8, vt4
  flat_store_dword vt1:8, vt5
)",
     R"(
  vt2 = v_add_f32 vt1, vt1
  vt3 = v_sub_f32 vt1, vt1, vt2 {dst_offset 2, dst_width 2}
  st0 = s_mov_b32 #0x7060100
  vt4 = v_perm_b32 vt3, vt3, st0
  st1 = s_mov_b32 #0xd040302
  vt5 = v_perm_b32 vt3, vt3, st1
  flat_store_dword vt1:8, vt4
  flat_store_dword vt1:8, vt5
)"},

    {"SumsTakeTheShortForm", R"(
  vt2:2 = v_cvt_f16_f32 vt1
  vt3:2 = v_cvt_f16_f32 vt1
  vt4:2 = v_mad_f16 -vt3:2, vt2:2, vt2:2 {clamp}
  flat_store_short vt1:8, vt4:2
)",
     R"(
  vt2:2 = v_cvt_f16_f32 vt1
  vt3 = v_cvt_f16_f32 vt1, vt2 {dst_offset 2, dst_width 2}
  vt4:2 = v_mac_f16 -vt3[2:2], vt3:2, vt3:2 {clamp}
  flat_store_short vt1:8, vt4:2
)"},

    {"ConstantsAreShared", R"(
  vt2:2 = v_add_u16 #7, vt1:2
  vt3:2 = v_add_u16 #7, vt1:2
  vt4:2 = v_add_u16 #8, vt1:2
  flat_store_dword vt1:8, vt2
  flat_store_dword vt1:8, vt3
  flat_store_dword vt1:8, vt4
)",
     R"(
  vt5 = v_mov_b32 #7
  vt2:2 = v_add_u16 vt5, vt1:2
  vt3:2 = v_add_u16 vt5, vt1:2
  vt4:2 = v_add_u16 #8, vt1:2
  flat_store_dword vt1:8, vt2
  flat_store_dword vt1:8, vt3
  flat_store_dword vt1:8, vt4
)"},

    // Other lanes would find what was there before.
    {"ValuesForOtherLanesStay", R"(
  vt2 = v_add_f32 vt1, vt1
  vt3 = v_sub_f32 vt1, vt1
  exec = s_mov_b64 #-1
  flat_store_short vt1:8, vt2
  flat_store_short vt1:8, vt3
)",
     nullptr},

    {"ValuesForOtherBlocksStay", R"(
  vt2 = v_add_f32 vt1, vt1
  vt3 = v_sub_f32 vt1, vt1
  flat_store_short vt1:8, vt2
B1
  flat_store_short vt1:8, vt3
)",
     nullptr},

    // Ten bits of the second source say which numbers are meant.
    {"ClassesNeedMoreThanAByte", R"(
  vt2 = v_add_f32 vt1, vt1
  vt3 = v_sub_f32 vt1, vt1
  b1 = v_cmp_class_f16 vt1:2, vt2
  vt4 = v_cndmask_b32 b1, #1, vt1
  flat_store_byte vt1:8, vt3
  flat_store_dword vt1:8, vt4
)",
     R"(
  vt2 = v_add_f32 vt1, vt1
  vt3 = v_sub_f32 vt1, vt1, vt2 {dst_offset 2, dst_width 1}
  b1 = v_cmp_class_f16 vt1:2, vt3
  vt4 = v_cndmask_b32 b1, #1, vt1
  vt5 = v_bfe_u32 vt3, #16, #8
  flat_store_byte vt1:8, vt5
  flat_store_dword vt1:8, vt4
)"},

    {"OlderChipsWriteWholeRegisters", R"(
  vt2 = v_add_f32 vt1, vt1
  vt3 = v_sub_f32 vt1, vt1
  flat_store_short vt1:8, vt2
  flat_store_short vt1:8, vt3
)",
     nullptr, SCCHIP_SABREL},
};

struct RegisterPacking : testing::TestWithParam<PackingCase> {};
// Names of the cases become parts of the test names, so they must be unique and consist of
// letters, digits or underscores.
INSTANTIATE_TEST_SUITE_P(Blocks, RegisterPacking, testing::ValuesIn(kCases),
                         [](const auto& info) { return info.param.name; });

TEST_P(RegisterPacking, GivesTheExpectedCode) {
  const PackingCase& test = GetParam();
  const std::string start = "B0 -> B1\n  vt1:8 = init_opnd";
  // Code that opens B1 itself must not get a second one. The search minds upper case, so a mask
  // such as b1 doesn't count.
  const std::string end = std::string(test.before).find("B1") == std::string::npos ? "B1\n" : "";
  const auto parse = [&](TestCompiler& c, const char* code) { return ParseIR(*c.get(), start + code + end); };
  // Both programs number their values from their own compiler's state, so that parsing one can't
  // shift the numbers of the other.
  TestCompiler c(test.chip), other(test.chip);
  SCCFG* cfg = parse(c, test.before);
  // The return value has to agree with the text: true just where other code is expected.
  EXPECT_EQ(PackRegisters(cfg), test.after != nullptr);
  // Printing both sides evens out the layout of the literals. For a null `after` the input is
  // parsed again and must match.
  EXPECT_EQ(ToText(*cfg), ToText(*parse(other, test.after ? test.after : test.before)));
  // Equal text doesn't prove that blocks, definitions and uses are linked properly, so the graph
  // is verified as well.
  EXPECT_EQ("", VerifyCFG(*cfg) + VerifyValues(*cfg));
}

}  // namespace
