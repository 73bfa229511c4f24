/*
 * Runs compute programs in three work-groups of 256 items and checks what they leave in the
 * buffer. Run assembles the text, maps the member memory as the buffer and dispatches; a test may
 * fill memory before and reads it after. The programs order their accesses by barriers or by a
 * release and acquire pair, which the assembler has to turn into waits.
 */
#include <gtest/gtest.h>

#include <numeric>

#include "sc/emit/program.h"

using namespace sc;

// Programs whose waves work together. The wave executor notices when one reads from group memory what another
// hasn't waited for.

namespace {

class WorkGroups : public testing::TestWithParam<TargetChip> {
 protected:
  static constexpr uint32_t kItems = 256;

  // s4:16 is the buffer's descriptor, s2 the work-group's number, v0 the work-item's.
  void Run(const char* text) {
    Program program(GetParam(), text);
    wave::Kernel kernel = program.Kernel();
    kernel.groupBytes = 4 * kItems;
    wave::Machine machine;
    machine.maxSteps = 1000000;
    const uint64_t address = machine.addBuffer(memory.data(), memory.size() * 4, "memory");
    machine.onStart = [&](wave::Wave& w) {
      w.setPair(4, address);
      w.scalar[6] = static_cast<uint32_t>(memory.size() * 4);
      w.scalar[7] = 0x27fac;
      w.scalar[wave::M0] = kernel.groupBytes;
    };
    // 768 items in groups of 256 give s2 the values 0 to 2.
    machine.run(kernel, {{static_cast<uint32_t>(memory.size()), 1, 1}, {kItems, 1, 1}});
  }

  std::vector<uint32_t> memory = std::vector<uint32_t>(3 * kItems);
};
INSTANTIATE_TEST_SUITE_P(Chips, WorkGroups, testing::Values(SCCHIP_VESSA, SCCHIP_SABREL, SCCHIP_BRIMMEL));

TEST_P(WorkGroups, AddUpNumbers) {
  std::iota(memory.begin(), memory.end(), 1000);
  const std::vector<uint32_t> numbers = memory;
  // Halves the distance s20 from 128 to 1 in eight rounds. In each, items below s20 add the number
  // s20 places on to their own, so that item 0 ends with the group's sum; the first group's is
  // 288640. The barrier after each round keeps a reader from overtaking the writers of the round
  // before.
  Run(R"(
    B0 -> B1
      s2 = s_lshl_b32 s2, #10
      v1 = v_mul_u32_u24 #4, v0
      v2 = buffer_load_dword v1, s4:16, s2
      ds_write_b32 v1, v2
      fence lds0 {sync_barrier}
      s20 = s_mov_b32 #128
    B1 (B0, B1) -> B1, B2
      s22:8 = s_mov_b64 exec
      vcc = v_cmp_u32.gt s20, v0
      exec = s_and_b64 exec, vcc
      s21 = s_lshl_b32 s20, #2
      v4 = v_add_i32 s21, v1
      v5 = ds_read_b32 v4
      v6 = ds_read_b32 v1
      v6 = v_add_i32 v5, v6
      ds_write_b32 v1, v6
      exec = s_mov_b64 s22:8
      fence lds0 {sync_barrier}
      s20 = s_lshr_b32 s20, #1
      scc = s_cmp_u32.gt s20, #0
      s_cbranch_scc1 B1, scc
    B2
      v7 = v_mov_b32 #0
      v8 = ds_read_b32 v7
      buffer_store_dword v1, v8, s4:16, s2
      s_endpgm #0
  )");
  for (uint32_t i = 0; i < memory.size(); ++i) {
    // Rounds down to the group's first item: 300 gives 256.
    const auto first = numbers.begin() + i / kItems * kItems;
    ASSERT_EQ(memory[i], std::accumulate(first, first + kItems, 0u)) << i;
  }
}

// The last wave tells the others that its numbers are there, and has other things to do then.
TEST_P(WorkGroups, TellEachOther) {
  // Waves whose first item is 192 or above write group memory and then release a 1 in the group's
  // first buffer word; the others poll that word with acquire and then read group memory at 768 |
  // 4 * v0. The countdown from 20000 keeps the writer from ending soon, so the others depend on
  // the wait before the release.
  Run(R"(
    B0 -> B1, B2
      s2 = s_lshl_b32 s2, #10
      v1 = v_mul_u32_u24 #4, v0
      v2 = v_mov_b32 #0
      s20 = v_readfirstlane_b32 v0
      scc = s_cmp_u32.lt s20, #192
      s_cbranch_scc1 B2, scc
    B1 -> B4
      v3 = v_add_i32 #7, v0
      v4 = v_mov_b32 #1
      ds_write_b32 v1, v3
      buffer_store_dword v2, v4, s4:16, s2, uav0 {scope workgroup, order release}
      s21 = s_mov_b32 #20000
    B4 (B1, B4) -> B4, B5
      s21 = s_add_i32 s21, #-1
      scc = s_cmp_u32.eq s21, #0
      s_cbranch_scc0 B4, scc
    B5 -> B3
      s_branch B3
    B2 (B0, B2) -> B2, B3
      v5 = buffer_load_dword v2, s4:16, s2, uav0 {scope workgroup, order acquire}
      vcc = v_cmp_u32.eq v5, #1
      s_cbranch_vccz B2, vcc
    B3
      v6 = v_or_b32 #768, v1
      v7 = ds_read_b32 v6
      s_endpgm #0
  )");
  EXPECT_EQ(memory[0], 1u);
}

}  // namespace
