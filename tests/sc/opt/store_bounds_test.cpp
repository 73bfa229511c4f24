#include <gtest/gtest.h>

#include "sc/opt/opt_test.h"

using namespace sc;

namespace {

// What stands before the store, and the store.
std::string Checked(const std::string& store, const std::string& before = "") {
  const std::string text = After(HwBug452151StoreBoundsCheck, ("B0\n" + before + store).c_str());
  return text.substr(3 + (before.empty() ? 0 : before.size() + 2));
}

TEST(StoreBounds, AreCheckedByLane) {
  EXPECT_EQ(Checked("uav0 = buffer_store_dword vt1, vt2, st4:16, #0, uav1"),
            "  vt3 = v_mov_b32 vt1\n  b0 = v_cmp_u32.gt st4[8:4], vt3\n"
            "  uav0 = buffer_store_dword vt1, vt2, st4:16, #0, uav1, b0\n");
  EXPECT_EQ(Checked("uav0 = buffer_store_short vt1, vt2, st4:16, st5, uav1 {offset 16}"),
            "  vt3 = v_mov_b32 vt1\n  vt4 = v_add_i32 st5, vt3\n  vt5 = v_add_i32 #16, vt4\n"
            "  b0 = v_cmp_u32.gt st4[8:4], vt5\n"
            "  uav0 = buffer_store_short vt1, vt2, st4:16, st5, uav1, b0 {offset 16}\n");
  EXPECT_EQ(Checked("uav0 = buffer_store_dword vt1, vt2, st4:16, #0, uav1 {idxen, no offen}"),
            "  b0 = v_cmp_u32.gt st4[8:4], vt1\n"
            "  uav0 = buffer_store_dword vt1, vt2, st4:16, #0, uav1, b0 {idxen, no offen}\n");
  EXPECT_EQ(
      Checked("uav0 = buffer_store_dword vt3:8, vt2, st4:16, #0, uav1 {idxen}", "vt3:8 = merge vt1, vt5\n"),
      "  b0 = v_cmp_u32.gt st4[8:4], vt1\n"
      "  uav0 = buffer_store_dword vt3:8, vt2, st4:16, #0, uav1, b0 {idxen}\n");
}

TEST(StoreBounds, OfOtherStoresHold) {
  for (const std::string store :
       {"uav0 = buffer_store_dwordx2 vt1, vt2:8, st4:16, #0, uav1",
        "uav0 = buffer_store_dword vt1, vt2, st4:16, #0, uav1 {no offen}",
        "uav0 = buffer_store_dword vt1:8, vt2, st4:16, #0, uav1 {addr64}",
        "scratch0 = buffer_store_dword vt1, vt2, st4:16, #0, scratch1",
        "uav0 = flat_store_dword vt1:8, vt2, uav1", "vt3 = buffer_load_dword vt1, st4:16, #0, uav1"})
    EXPECT_EQ(Checked(store), "  " + store + "\n");
}

}  // namespace
