/*
 * Runs DsCombine over short blocks of IR text and compares the printed result, or searches it for
 * the paired opcode. Combined puts the block label in front of the instructions and cuts it off
 * the output, so the expectations hold just instructions. TwoLoads writes the usual input, two
 * loads that differ in offset and result.
 */
#include <gtest/gtest.h>

#include "sc/opt/opt_test.h"

using namespace sc;

namespace {

std::string Combined(const std::string& accesses) {
  return After(DsCombine, ("B0\n" + accesses).c_str()).substr(3);
}

// Two loads from one address, at these offsets.
std::string TwoLoads(const char* first, const char* second, const char* width = "b32") {
  // The std::string makes this a comparison of characters; two const char* would compare
  // addresses.
  const std::string size = width == std::string("b64") ? ":8" : "";
  const auto load = [&](const char* result, const char* offset) {
    return result + size + " = ds_read_" + width + " vt1, lds0, mt1 {offset " + offset + "}\n";
  };
  return load("vt2", first) + load("vt3", second);
}

TEST(DsCombine, PairsLoads) {
  // Single loads count offsets in bytes and pairs in elements: 4 / 4 = 1 and 1020 / 4 = 255, the
  // most that eight bits hold.
  EXPECT_EQ(Combined(TwoLoads("4", "1020")),
            "  vt4:8 = ds_read2_b32 vt1, lds0, mt1 {offset 1, offset1 255}\n"
            "  vt2 = v_mov_b32 vt4\n  vt3 = v_mov_b32 vt4[4:4]\n");
  // 1024 / 4 = 256 no longer fits, but both offsets are multiples of 64 elements, 256 bytes: 256 /
  // 256 = 1 and 1024 / 256 = 4.
  EXPECT_EQ(Combined(TwoLoads("256", "1024")),
            "  vt4:8 = ds_read2st64_b32 vt1, lds0, mt1 {offset 1, offset1 4}\n"
            "  vt2 = v_mov_b32 vt4\n  vt3 = v_mov_b32 vt4[4:4]\n");
  EXPECT_EQ(Combined(TwoLoads("16", "8", "b64")),
            "  vt4:16 = ds_read2_b64 vt1, lds0, mt1 {offset 2, offset1 1}\n"
            "  vt2:8 = v_mov_b64 vt4:8\n  vt3:8 = v_mov_b64 vt4[8:8]\n");
}

TEST(DsCombine, SharesAddressesForFarOffsets) {
  const std::string text = Combined(TwoLoads("2000", "2004") +
                                    "vt5 = ds_read_b32 vt1, lds0, mt1 {offset 2008}\n"
                                    "vt6 = ds_read_b32 vt1, lds0, mt1 {offset 2012}\n");
  // 2000 / 4 = 500 is too large and 2000 is no multiple of 256, so an addition moves the base. The
  // second pair reuses vt7: 2008 - 2000 = 8 bytes is element 2.
  EXPECT_EQ(text.substr(0, text.find("  vt2 =")),
            "  vt7 = v_add_i32 vt1, #2000\n  vt8:8 = ds_read2_b32 vt7, lds0, mt1 {offset1 1}\n");
  EXPECT_NE(text.find("= ds_read2_b32 vt7, lds0, mt1 {offset 2, offset1 3}"), text.npos) << text;
}

TEST(DsCombine, PairsStoresThatNobodyLooksBetween) {
  const std::string first = "lds0 = ds_write_b32 vt1, vt2, lds0, mt1 {offset 8}\n";
  const std::string second = "lds0 = ds_write_b32 vt1, #5, lds0, mt1\n";
  EXPECT_EQ(Combined(first + second),
            "  lds0 = ds_write2_b32 vt1, vt2, #5, lds0, mt1 {offset 2}\n  lds0 = mem_merge lds0\n");
  // The load reads the state that the first store left, and the fence orders the two stores.
  for (const std::string between : {"vt3 = ds_read_b32 vt4, lds0, mt1\n", "lds0 = fence lds0\n"})
    EXPECT_EQ(Combined(first + between + second).find("write2"), std::string::npos) << between;
  EXPECT_EQ(Combined(first + first).find("write2"), std::string::npos);
}

TEST(DsCombine, KeepsTheStateBetweenStoresForLaterReaders) {
  // The load reads lds1 though it stands after both stores, so the pair has to define lds1, and
  // lds2 has to follow from it.
  EXPECT_EQ(Combined("lds1 = ds_write_b32 vt1, vt2, lds0, mt1 {offset 8}\n"
                     "lds2 = ds_write_b32 vt1, #5, lds1, mt1\n"
                     "vt3 = ds_read_b32 vt4, lds1, mt1\n"),
            "  lds1 = ds_write2_b32 vt1, vt2, #5, lds0, mt1 {offset 2}\n  lds2 = mem_merge lds1\n"
            "  vt3 = ds_read_b32 vt4, lds1, mt1\n");
}

TEST(DsCombine, LeavesOthersAlone) {
  // In turn: 2 is no multiple of the element size, 65532 is too far away, bytes have no paired
  // form, and the widths differ.
  for (const std::string& text :
       {TwoLoads("0", "2"), TwoLoads("0", "65532"),
        std::string("vt2 = ds_read_u8 vt1, lds0, mt1\n"
                    "vt3 = ds_read_u8 vt1, lds0, mt1 {offset 1}\n"),
        std::string("vt2 = ds_read_b32 vt1, lds0, mt1\nvt3:8 = ds_read_b64 vt1, lds0, mt1 {offset 8}\n")})
    EXPECT_EQ(Combined(text).find("read2"), std::string::npos) << text;
}

}  // namespace
