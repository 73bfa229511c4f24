// Lanes that read each other's values, and waves that wait for each other.
#include <gtest/gtest.h>

#include "any_chip.h"

namespace ilc {
namespace {

using wave::Chip;
using Words = std::vector<uint32_t>;
constexpr uint32_t kLanes = 64, kNone = 999;

// Each lane has its number in r0.x and 100 more in r1.x, and leaves its answer in r9.x.
Words Compute(const AnyChip& chip, const std::string& body) {
  AnyShader shader(R"(il_cs_2_0
dcl_num_thread_per_group 64
dcl_wavesize 64
dcl_raw_uav_id(0)
dcl_literal l0, 100, 4, 3, 999
dcl_literal l1, 0, 1, 70, 0
dcl_literal l2, 32, 0, 0, 0
mov r0, vTid0.x000
iadd r1.x, r0.x, l0.x
)" + body + R"(
umul r2.x, r0.x, l0.y
uav_raw_store_id(0) mem.x, r2.x, r9.x
end
)",
                   chip);
  Words answers(kLanes);
  shader.bind(IMM_UAV, 0, answers.data(), 4 * kLanes);
  shader.run({kLanes});
  return answers;
}
template <class Lane>
Words From(Lane&& lane) {
  Words answers;
  for (uint32_t i = 0; i < kLanes; ++i) answers.push_back(lane(i));
  return answers;
}

TEST(KivilLanes, ReceiveWhatTheLaneThatTheyNameHas) {
  for (const Chip chip : {Chip::Vessa, Chip::Sabrel, Chip::Brimmel}) {
    SCOPED_TRACE(wave::nameOf(chip));
    EXPECT_EQ(Compute(chip, "ixor r3.x, r0.x, l0.z\nreceivelane r9.x, r1.x, r3.x, l0.w, l1.x"),
              From([](uint32_t i) { return 100 + (i ^ 3); }));
    // Lanes that don't want it get the third source.
    EXPECT_EQ(Compute(chip, "iand r4.x, r0.x, l1.y\nreceivelane_wave r9.x, r1.x, l0.y, l0.w, r4.x"),
              From([](uint32_t i) { return i & 1 ? kNone : 104; }));
    // So do those that name a lane which isn't there.
    EXPECT_EQ(Compute(chip, R"(mov r9, l1.xxxx
iand r4.x, r0.x, l1.y
if_logicalz r4.x
iadd r3.x, r0.x, l0.z
ishr r3.x, r3.x, l1.y
receivelane r9.x, r1.x, r3.x, l0.w, l1.x
endif)"),
              From([](uint32_t i) {
                const uint32_t lane = (i + 3) / 2;
                return i & 1 ? 0 : lane & 1 ? kNone : 100 + lane;
              }));
  }
}

TEST(KivilLanes, ReadOthersByAPattern) {
  const struct {
    const char* pattern;
    uint32_t (*lane)(uint32_t);  // that each lane reads; kNone: none
    bool isOnAllChips = false;
  } kPatterns[] = {
      {"_mask(0x041F)", [](uint32_t i) { return i ^ 1; }, true},
      {"_qp(27)", [](uint32_t i) { return i ^ 3; }},
      {"_row_mirror", [](uint32_t i) { return i ^ 15; }},
      {"_row_half_mirror", [](uint32_t i) { return i ^ 7; }},
      {"_row_ror(4)", [](uint32_t i) { return (i & 48) | ((i - 4) & 15); }},
      {"_row_shr(1)", [](uint32_t i) { return i & 15 ? i - 1 : kNone; }},
      {"_wf_rol(1)", [](uint32_t i) { return (i + 1) & 63; }},
      {"_wf_shl(1)", [](uint32_t i) { return i == 63 ? kNone : i + 1; }},
  };
  for (const auto& pattern : kPatterns)
    for (const Chip chip : {Chip::Vessa, Chip::Brimmel}) {
      SCOPED_TRACE(std::string(pattern.pattern) + " on " + std::string(wave::nameOf(chip)));
      const std::string body = "read_other" + std::string(pattern.pattern) + " r9.x, r1.x";
      if (chip == Chip::Vessa && !pattern.isOnAllChips) {
        EXPECT_THROW(Compute(chip, body), std::runtime_error);
        continue;
      }
      EXPECT_EQ(Compute(chip, body), From([&](uint32_t i) {
                  const uint32_t lane = pattern.lane(i);
                  return lane == kNone ? 0 : 100 + lane;
                }));
    }
}

// Each stores two numbers behind the first dword of its own, and reads those of the lane with the other half.
TEST(KivilLanes, HaveGroupMemoryOfTheirOwn) {
  for (const Chip chip : {Chip::Vessa, Chip::Brimmel})
    EXPECT_EQ(Compute(chip, R"(dcl_lds_size_per_thread 3
iadd r1.y, r1.x, r1.x
lds_write_vec_lOffset(1) mem.xy, r1
fence_threads_lds
ixor r3.x, r0.x, l2.x
mov r3.y, l1.y
lds_read_vec r4.xy, r3
iadd r9.x, r4.x, r4.y)"),
              From([](uint32_t i) { return 3 * (100 + (i ^ 32)); }));
}

// Only Tarsk's lanes can exchange what they read with their neighbours. No executor does it; the code tells
// it.
TEST(KivilLanes, ExchangeChannelsWithNeighbours) {
  const char* text = R"(il_cs_2_0
dcl_num_thread_per_group 64
dcl_lds_size_per_thread 4
dcl_uav_id(0)_type(buffer)_fmtx(float)
dcl_literal l0, 0, 1, 2, 3
lds_write_vec mem, l0
fence_threads_lds
mov r0, l0
lds_read_vec_neighborExch r1, r0
mov g[0], r1
end
)";
  const std::string code = wave::OlderShader(text, {sc::SCCHIP_TARSK}).disassembly();
  EXPECT_NE(code.find("FFT"), std::string::npos) << code;
  EXPECT_EQ(code.find("WATERFALL"), std::string::npos) << code;
  for (const AnyChip& chip : kAllChips)
    if (!(chip.older == sc::SCCHIP_TARSK)) {
      EXPECT_THROW(AnyShader(text, chip), std::runtime_error);
    }
}

// No executor has the counters that all waves share; the code tells them.
TEST(KivilLanes, WaitForSemaphores) {
  const char* text = R"(il_cs_2_0
dcl_num_thread_per_group 64
dcl_raw_uav_id(0)
dcl_semaphore_id(5)
dcl_literal l0, 0, 1, 2, 3
init_semaphore_id(5)_value(2)
semaphore_wait_id(5)
uav_raw_store_id(0) mem.x, l0.x, l0.y
semaphore_signal_id(5)
end
)";
  const std::string code = AnyShader(text, AnyChip(Chip::Sabrel)).disassembly();
  size_t place = 0;
  for (const char* instruction : {"ds_gws_init", "offset:5", "ds_gws_sema_p", "offset:5", "buffer_store",
                                  "ds_gws_sema_v", "offset:5"}) {
    place = code.find(instruction, place);
    ASSERT_NE(place, std::string::npos) << instruction << " in\n" << code;
  }
}

}  // namespace
}  // namespace ilc
