#include "sc/opt/refine_memory.h"

#include <gtest/gtest.h>

#include "sc/opt/translated.h"

// Which accesses stay, and what they wait for. tests/kernels/loops_and_memory_test.cpp runs the results.

namespace {

constexpr uint32_t kSmall = 4, kLarge = 300;

std::string InLoop(const std::string& body) {
  return "@again:" + body + "cmp_lt_b1_u32 $c0, $s1, 99; cbr $c0, @again;";
}

TEST(RefineMemory, PromotesPrivateVariablesWhereItPays) {
  const std::string store = "st_private_u32 $s0, [%a][4];", load = "ld_private_u32 $s1, [%a][4];";
  const std::string other = "st_private_u32 7, [%a][8];", storeAnywhere = "st_private_u32 7, [%a][$s0];";
  const std::string loadAnywhere = "ld_private_u32 $s2, [%a][$s0]; add_u32 $s1, $s1, $s2;";
  const std::string count = load + "add_u32 $s1, $s1, 1; st_private_u32 $s1, [%a][4];";
  const struct {
    std::string body;
    uint32_t words;
    size_t loads, loadsInLoops, stores;
  } cases[] = {
      {store + other + load, kSmall, 0, 0, 0},
      {store + "cmp_eq_b1_u32 $c0, $s0, 0; cbr $c0, @join; st_private_u32 1, [%a][4]; @join:" + load, kSmall,
       0, 0, 0},
      {store + InLoop(count + other), kSmall, 0, 0, 0},
      {store + storeAnywhere + load, kSmall, 1, 0, 2},
      {store + "st_private_u8 1, [%a][5];" + load, kSmall, 1, 0, 1},
      // What the loop starts with is loaded before it.
      {storeAnywhere + InLoop(count), kSmall, 1, 0, 1},
      // The store has another reader.
      {store + load + loadAnywhere, kSmall, 2, 0, 1},
      {store + load + loadAnywhere, kLarge, 1, 0, 1},
      {store + load + "st_private_u32 2, [%a][4];" + loadAnywhere, kSmall, 1, 0, 1},
  };
  for (const auto& test : cases) {
    SCOPED_TRACE(test.body);
    Translated kernel("private_u32 %a[" + std::to_string(test.words) + "];" + test.body);
    kernel.info().AddScratchBuffer(1, test.words);
    kernel.Run(EliminateDeadCode).Run(RefineMemory);
    EXPECT_EQ(kernel.Count(op::buffer_load_dword), test.loads);
    EXPECT_EQ(kernel.CountInLoops(op::buffer_load_dword), test.loadsInLoops);
    const size_t results = 1;  // the kernel stores one
    EXPECT_EQ(kernel.Count(op::buffer_store_dword), test.stores + results);
    EXPECT_EQ(kernel.info().GetTotalScratchSize(), test.loads ? test.words : 0);
  }
}

TEST(ArrayBounds, AreKnownForSomeIndices) {
  const struct {
    const char* index;  // in $s3
    bool staysInside;   // an array of 24 words
  } cases[] = {
      {"and_b32 $s3, $s0, 15", true},
      {"and_b32 $s3, $s0, 31", false},
      {"rem_u32 $s3, $s0, 24", true},
      {"rem_u32 $s3, $s0, 25", false},
      {"and_b32 $s3, $s0, 7; add_u32 $s3, $s3, 16", true},
      {"and_b32 $s3, $s0, 7; add_u32 $s3, $s3, 17", false},
      {"and_b32 $s3, $s0, 7; sub_u32 $s3, $s3, 1", false},
      {"not_b32 $s3, $s0; shr_u32 $s3, $s3, 28", true},
      {"not_b32 $s3, $s0; shr_u32 $s3, $s3, 27", false},
      // A rest without a division.
      {"mulhi_u32 $s3, $s0, 0xaaaaaaab; shr_u32 $s3, $s3, 4; mul_u32 $s3, $s3, 24; sub_u32 $s3, $s0, $s3",
       true},
      {"mulhi_u32 $s3, $s0, 0xaaaaaab5; shr_u32 $s3, $s3, 4; mul_u32 $s3, $s3, 24; sub_u32 $s3, $s0, $s3",
       false},
      {"mulhi_u32 $s3, $s0, 0xaaaaaaab; shr_u32 $s3, $s3, 4; mul_u32 $s3, $s3, 23; sub_u32 $s3, $s0, $s3",
       false},
  };
  for (const auto& test : cases) {
    Translated kernel("private_u32 %a[24];" + std::string(test.index) +
                      "; shl_u32 $s3, $s3, 2; ld_private_u32 $s1, [%a][$s3];");
    kernel.info().AddScratchBuffer(1, 24);
    kernel.Run(EliminateDeadCode).Run(MarkAccessesInBounds);
    ASSERT_EQ(kernel.Count(op::buffer_load_dword), 1u);
    EXPECT_EQ(kernel.Find(op::buffer_load_dword)[0]->Has(SCINST_IN_BOUNDS), test.staysInside) << test.index;
  }
}

// The last load has to wait for the store of the given number, or for a phi.
TEST(RefineMemory, TiesLoadsOfGroupMemoryToTheirStores) {
  const std::string store = "st_group_u32 0, [%g][$s0];", load = "ld_group_u32 $s1, [%g][$s0];";
  constexpr int kPhi = -1;
  const struct {
    std::string body;
    int store;
  } cases[] = {
      {store + "st_group_u32 1, [%g][$s0+4];" + load, 0},
      {store + "sub_u32 $s2, $s0, 4; st_group_u32 1, [%g][$s2];" + load, 0},
      {store + "sub_u32 $s2, $s0, 4; st_group_u32 1, [%g][$s2+4];" + load, 1},
      {store + "not_b32 $s2, $s0; st_group_u32 1, [%g][$s2+4];" + load, 1},
      {store + InLoop("st_group_u32 1, [%g][$s0+4];" + load), 0},
      // One iteration's store is the next one's load.
      {store + InLoop("not_b32 $s0, $s0; st_group_u32 1, [%g][$s0+4];" + load), kPhi},
  };
  for (const auto& test : cases) {
    Translated kernel("group_u32 %g[64];" + test.body + "barrier;");
    kernel.Run(EliminateDeadCode).Run(RefineMemory);
    const SCInst* writer = kernel.Find(op::ds_read_b32).back()->GetSrcDef(1);
    EXPECT_EQ(writer->IsPhi() ? kPhi : static_cast<int>(writer->GetSrcImmed(1)), test.store) << test.body;
  }
}

}  // namespace
