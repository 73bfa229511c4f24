// What is known when a program is compiled has the value that the chip would compute.
#include <gtest/gtest.h>

#include "wave/runtime_shader.h"

namespace ilc {
namespace {

struct Function {
  const char* name;
  uint32_t argument;
  uint32_t result;
};
constexpr uint32_t kMinusFour = 0xC0800000, kLargest = 0x7F7FFFFF, kAnyNan = 0x7FC00000;
constexpr Function kFunctions[] = {
    {"f2f16", 0x36C00000, 0x60},       // a denormal half
    {"f2f16_near", 0x36C00000, 0x60},  //
    {"f162f", 0x60, 0x36C00000},       //
    {"rsq_zeroop(infinity)", 0, 0x7F800000},
    {"rsq_zeroop(fltmax)", 0, kLargest},
    {"rsq_zeroop(fltmax)", kMinusFour, kAnyNan},
    {"rcp_zeroop(fltmax)", kAnyNan, kAnyNan},
    {"log", 0x7F800000, 0x7F800000},
};

TEST(KnownValues, AreThoseOfTheChip) {
  for (const wave::Chip chip : {wave::Chip::Vessa, wave::Chip::Sabrel, wave::Chip::Brimmel}) {
    for (const Function& function : kFunctions) {
      const std::string name = function.name;
      wave::Shader shader(R"(il_cs_2_0
dcl_num_thread_per_group 64
dcl_raw_uav_id(0)
dcl_cb cb0[1]
dcl_literal l0, 0, )" + std::to_string(function.argument) +
                              ", 0, 0\n" + name + " r1.x, cb0[0].x\n" + name +
                              " r1.y, l0.y\nuav_raw_store_id(0) mem.xy, l0.x, r1\nend\n",
                          {chip});
      std::vector<uint32_t> constants = {function.argument, 0, 0, 0}, results(4);
      shader.bind(IMM_CONST_BUFFER, 0, constants.data(), 16);
      shader.bind(IMM_UAV, 0, results.data(), 16);
      shader.run({64});
      for (uint32_t& result : results)
        if ((result & 0x7FFFFFFF) > 0x7F800000) result = kAnyNan;
      EXPECT_EQ(results[0], function.result) << name << " on " << nameOf(chip);
      EXPECT_EQ(results[1], function.result) << name << " of a literal on " << nameOf(chip);
    }
  }
}

// Three dwords are loaded as four, which end with the buffer.
TEST(KnownValues, EndWithTheirBuffer) {
  for (const wave::Chip chip : {wave::Chip::Vessa, wave::Chip::Sabrel, wave::Chip::Brimmel}) {
    wave::Shader shader(R"(il_cs_2_0
dcl_num_thread_per_group 64
dcl_raw_uav_id(0)
dcl_cb cb0[2]
dcl_literal l0, 0, 16, 0, 0
mov r1.x, l0.x
mov r1.yzw, cb0[1]
uav_raw_store_id(0) mem, l0.x, r1
mov r2, cb0[0]
mov r1.yzw, cb0[r2.x]
uav_raw_store_id(0) mem, l0.y, r1
end
)",
                        {chip});
    std::vector<uint32_t> constants = {1, 2, 3, 4, 5, 6, 7, 8}, results(8);
    shader.bind(IMM_CONST_BUFFER, 0, constants.data(), 4 * constants.size());
    shader.bind(IMM_UAV, 0, results.data(), 4 * results.size());
    shader.run({64});
    EXPECT_EQ(results, (std::vector<uint32_t>{0, 6, 7, 8, 0, 6, 7, 8}));
  }
}

}  // namespace
}  // namespace ilc
