/*
 * Checks what the assembler adds around buffer accesses marked range_check: a comparison of the
 * scalar offset with the buffer's size and a switch that skips the access. One test compares the
 * listing, the other runs the code on either side of the bound. Both build their programs through
 * CheckedProgram, which turns the option on.
 */
#include <gtest/gtest.h>

#include "sc/emit/program.h"

using namespace sc;

// Accesses whose scalar offset lies beyond their buffer.

namespace {

struct CheckedProgram : Program {
  explicit CheckedProgram(const std::string& text) : Program(SCCHIP_SABREL, text, Options().data()) {}
  static std::array<uint32_t, 4> Options() {
    std::array<uint32_t, 4> options = {};
    SCSetSCOption(options.data(), SCOption_RANGE_CHECK_FOR_VMEMOP, 1);
    return options;
  }
};

// s6 is the third word of descriptor s4:16, its size. Accesses with the same descriptor and offset
// share one check; a new offset or descriptor closes it. Skipped loads get zeros under the
// opposite comparison, v1 to v3 here, while stores need nothing.
TEST(RangeChecks, ServeAccessesInARow) {
  EXPECT_EQ(CheckedProgram(R"(B0
      v1 = buffer_load_dword v0, s4:16, s8 {range_check}
      v2:8 = buffer_load_dwordx2 v0, s4:16, s8
      v4 = buffer_load_dword v0, s4:16, s9
      buffer_store_dword v0, v9, s4:16, #16 {range_check}
      buffer_store_dword v0, v9, s4:16, #16
      buffer_store_dword v0, v9, s12:16, #16)")
                .Listing(),
            R"(s_cmp_ge_u32 s8, s6
s_setvskip src_scc, 0
buffer_load_dword v1, v0, s[4:7], s8 offen
buffer_load_dwordx2 v[2:3], v0, s[4:7], s8 offen
s_cmp_lt_u32 s8, s6
s_setvskip src_scc, 0
v_mov_b32 v1, 0
v_mov_b32 v2, 0
v_mov_b32 v3, 0
s_setvskip 0, 0
buffer_load_dword v4, v0, s[4:7], s9 offen
s_cmp_ge_u32 16, s6
s_setvskip src_scc, 0
buffer_store_dword v9, v0, s[4:7], 16 offen
buffer_store_dword v9, v0, s[4:7], 16 offen
s_setvskip 0, 0
buffer_store_dword v9, v0, s[12:15], 16 offen
)");
}

TEST(RangeChecks, GiveZerosAndStoreNothing) {
  for (const uint32_t offset : {4, 8}) {
    CheckedProgram program(R"(B0
      v0 = v_mov_b32 #0
      v1 = buffer_load_dword v0, s4:16, #0
      v2 = buffer_load_dword v0, s4:16, s8 {range_check}
      v3 = v_add_i32 #1, v1
      v3 = v_add_i32 v2, v3
      buffer_store_dword v0, v3, s4:16, s8 {range_check}
      buffer_store_dword v0, v3, s4:16, #0
      s_endpgm #0)");
    // By its descriptor the buffer is 8 bytes long, so 3000 lies beyond it though the memory is
    // there.
    uint32_t memory[] = {10, 200, 3000};
    wave::Machine machine;
    const uint64_t address = machine.addBuffer(memory, sizeof memory, "memory");
    machine.onStart = [&](wave::Wave& w) {
      w.setPair(4, address);
      w.scalar[6] = 8;
      w.scalar[7] = 0x27fac;
      w.scalar[8] = offset;
    };
    machine.run(program.Kernel(), {});
    // Offset 4 reads 200: 1 + 10 + 200 = 211 goes to both words. Offset 8 reads 0, skips its store
    // and leaves 11 in the first word.
    const std::vector<uint32_t> inside = {211, 211, 3000}, beyond = {11, 200, 3000};
    EXPECT_EQ(std::vector<uint32_t>(memory, memory + 3), offset < 8 ? inside : beyond);
  }
}

}  // namespace
