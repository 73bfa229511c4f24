// Whole programs in KIVIL, which have to compute right.
#include <gtest/gtest.h>

#include "run.h"

namespace ilc {
namespace {

constexpr sc::TargetChip kChips[] = {sc::SCCHIP_VESSA, sc::SCCHIP_LARROW};

std::vector<uint32_t> Count(uint32_t size, uint32_t first = 0) {
  std::vector<uint32_t> numbers(size);
  for (uint32_t i = 0; i < size; ++i) numbers[i] = first + i;
  return numbers;
}

TEST(KivilPrograms, LoadAddStore) {
  for (sc::TargetChip chip : kChips) {
    KivilProgram program(R"(il_cs_2_0
dcl_num_thread_per_group 64, 1, 1
dcl_raw_uav_id(0)
dcl_literal l0, 2, 5, 0, 0
ishl r0.x, vAbsTid0.x, l0.x
uav_raw_load_id(0) r1.x, r0.x
iadd r1.x, r1.x, l0.y
uav_raw_store_id(0) mem.x, r0.x, r1.x
end
)",
                         chip);
    EXPECT_EQ(program.Run(Count(128, 10), 2), Count(128, 15)) << ToText(*program.graph.get());
  }
}

}  // namespace
}  // namespace ilc
