/*
 * Checks which waits, cache invalidations and glc bits come with a memory access or fence of a
 * given scope and order. The parameterized test puts the access between other accesses, lists the
 * program and cuts the neighbours away, so that the access and its own synchronisation remain for
 * the comparison. A separate test covers the different invalidation on Vessa.
 */
#include <gtest/gtest.h>

#include "sc/emit/program.h"

using namespace sc;

// How work-items see each other's accesses in order. Group memory and a buffer were accessed before, and are
// afterwards.

namespace {

struct Case {
  const char* access;
  const char* code;  // up to the accesses behind it
};

// googletest finds this overload by its name and then shows a failing case by its IR text instead
// of its raw bytes.
void PrintTo(const Case& c, std::ostream* out) { *out << c.access; }

// Workgroup scope waits without invalidating the cache, and its release waits for lgkmcnt alone;
// the wider scopes wait for both counters, and an acquire there also invalidates. The sequential
// atomic waits for both ahead of it, so behind it only vmcnt is left to wait for.
const Case kCases[] = {
    {"v2 = buffer_load_dword v0, s4:16, #0, uav0 {scope component, order relaxed}",
     "buffer_load_dword v2, v0, s[4:7], 0 offen glc\n"},
    {"v2 = buffer_load_dword v0, s4:16, #0, uav0 {scope system, order acquire}",
     "buffer_load_dword v2, v0, s[4:7], 0 offen glc\ns_waitcnt vmcnt(0) & lgkmcnt(0)\nbuffer_wbinvl1_vol \n"},
    {"v2 = buffer_load_dword v0, s4:16, #0, uav0 {scope workgroup, order acquire}",
     "buffer_load_dword v2, v0, s[4:7], 0 offen\ns_waitcnt vmcnt(0) & lgkmcnt(0)\n"},
    {"buffer_store_dword v0, v2, s4:16, #0, uav0 {glc, scope component, order relaxed}",
     "buffer_store_dword v2, v0, s[4:7], 0 offen\n"},
    {"buffer_store_dword v0, v2, s4:16, #0, uav0 {scope component, order release}",
     "s_waitcnt vmcnt(0) & lgkmcnt(0)\nbuffer_store_dword v2, v0, s[4:7], 0 offen\ns_waitcnt vmcnt(0)\n"},
    {"buffer_store_dword v0, v2, s4:16, #0, uav0 {scope workgroup, order release}",
     "s_waitcnt lgkmcnt(0)\nbuffer_store_dword v2, v0, s[4:7], 0 offen\n"},
    {"buffer_atomic_add v0, v2, s4:16, #0, uav0 {scope component, order relaxed}",
     "buffer_atomic_add v2, v0, s[4:7], 0 offen\n"},
    {"buffer_atomic_add v0, v2, s4:16, #0, uav0 {scope component, order acquire}",
     "buffer_atomic_add v2, v0, s[4:7], 0 offen\ns_waitcnt vmcnt(0) & lgkmcnt(0)\nbuffer_wbinvl1_vol \n"},
    {"buffer_atomic_add v0, v2, s4:16, #0, uav0 {scope component, order release}",
     "s_waitcnt vmcnt(0) & lgkmcnt(0)\nbuffer_atomic_add v2, v0, s[4:7], 0 offen\n"},
    {"buffer_atomic_add v0, v2, s4:16, #0, uav0 {scope system, order sequential}",
     "s_waitcnt vmcnt(0) & lgkmcnt(0)\nbuffer_atomic_add v2, v0, s[4:7], 0 offen\ns_waitcnt "
     "vmcnt(0)\nbuffer_wbinvl1_vol \n"},
    {"fence {scope workgroup, order release}", "s_waitcnt lgkmcnt(0)\n"},
    {"fence {scope component, order acquire}", "s_waitcnt vmcnt(0) & lgkmcnt(0)\nbuffer_wbinvl1_vol \n"},
    {"fence {scope component, order release}", "s_waitcnt vmcnt(0) & lgkmcnt(0)\n"},
    {"fence scratch0, lds0, uav0 {scope system, order acquire_release}",
     "s_waitcnt vmcnt(0) & lgkmcnt(0)\nbuffer_wbinvl1_vol \n"},
    {"fence lds0 {sync_barrier}", "s_waitcnt vmcnt(0) & lgkmcnt(0)\ns_barrier \n"},
    {"fence lds0, uav0 {sync_barrier}", "s_waitcnt vmcnt(0) & lgkmcnt(0)\ns_barrier \n"},
};

class MemoryOrder : public testing::TestWithParam<Case> {};

TEST_P(MemoryOrder, IsKept) {
  // The group memory write and the buffer store are still outstanding when the access comes, so
  // both counters have something to wait for.
  const std::string before = "B0\n ds_write_b32 v8, v9\n buffer_store_dword v8, v9, s4:16, #4\n ";
  const std::string behind = "\n buffer_store_dword v8, v9, s4:16, #8";
  std::string listing = Program(SCCHIP_SABREL, before + GetParam().access + behind).Listing();
  // The first buffer_store is the one from before, and the last is the one behind. An access that
  // is itself a store lies between them and survives both cuts.
  listing.erase(0, listing.find('\n', listing.find("buffer_store")) + 1);
  listing.erase(listing.rfind("buffer_store"));
  EXPECT_EQ(listing, GetParam().code);
}
INSTANTIATE_TEST_SUITE_P(Accesses, MemoryOrder, testing::ValuesIn(kCases));

TEST(MemoryOrderOnVessa, InvalidatesTheWholeCache) {
  // Nothing is outstanding at this fence, so the invalidation comes without a wait.
  EXPECT_EQ(Program(SCCHIP_VESSA, "B0\n fence {scope component, order acquire}").Listing(),
            "buffer_wbinvl1 \n");
}

}  // namespace
