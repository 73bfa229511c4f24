// Deep nests need more scalar registers than there are, at each level of the optimiser.
#include <gtest/gtest.h>

#include "any_chip.h"

namespace ilc {
namespace {

// Lane i begins with i. Each level takes the next number, and goes on into the next one while that has bit 2.
std::string NestOfIfs(int depth) {
  std::string text, ends;
  for (int i = 0; i < depth; ++i) {
    text += "iadd r0.x, r0.x, l0.x\niand r2.x, r0.x, l0.z\nif_logicalnz r2.x\nixor r1.x, r1.x, r0.x\n";
    ends += "iadd r1.x, r1.x, l0.x\nendif\n";
  }
  return text + ends;
}
uint32_t ResultOfIfs(uint32_t lane, int depth) {
  uint32_t number = lane, result = 0, entered = 0;
  for (int i = 0; i < depth && ++number & 4; ++i, ++entered) result ^= number;
  return result + entered;
}

// Each loop runs once.
std::string NestOfLoops(int depth) {
  std::string text, ends;
  for (int i = 0; i < depth; ++i) {
    const std::string counter = "r" + std::to_string(10 + i) + ".x";
    text += "mov " + counter + ", l0.w\nwhileloop\nige r2.x, " + counter +
            ", l0.x\nbreak_logicalnz r2.x\niadd r1.x, r1.x, r0.x\n";
    ends = "iadd r1.x, r1.x, l0.x\niadd " + counter + ", " + counter + ", l0.x\nendloop\n" + ends;
  }
  return text + ends;
}

TEST(KivilNesting, DeepNestsFindRegisters) {
  constexpr int kIfs = 100, kLoops = 70;
  for (const bool isLoop : {false, true}) {
    for (const SCOption level : {SCOption_C0, SCOption_C1, SCOption_C2}) {
      wave::ShaderClient client;
      client.options = {level};
      std::vector<uint32_t> results(64);
      wave::Shader shader(R"(il_cs_2_0
dcl_num_thread_per_group 64
dcl_raw_uav_id(0)
dcl_literal l0, 1, 2, 4, 0
mov r0, vaTid0.xxxx
mov r1, l0.wwww
ishl r5.x, r0.x, l0.y
)" + (isLoop ? NestOfLoops(kLoops) : NestOfIfs(kIfs)) +
                              "uav_raw_store_id(0) mem.x, r5.x, r1.x\nend\n",
                          client);
      shader.bind(IMM_UAV, 0, results.data(), results.size() * sizeof(uint32_t));
      shader.run({64});
      for (uint32_t i = 0; i < 64; ++i)
        EXPECT_EQ(results[i], isLoop ? kLoops * (i + 1) : ResultOfIfs(i, kIfs)) << i;
    }
  }
}

// Every third case goes on into the next one, and a tenth leave early.
TEST(KivilNesting, ManyCasesAreNotNested) {
  constexpr int kCases = 2000, kDefault = 1000;
  const auto valueOf = [](int i) { return i % 7 == 6 ? 0 : 3 * ((i * 1201) % kCases) - kCases; };
  std::string text = R"(il_cs_2_0
dcl_num_thread_per_group 64
dcl_raw_uav_id(0)
dcl_literal l0, 1, 2, 3, 0
mov r0, vaTid0.xxxx
ishl r5.x, r0.x, l0.y
uav_raw_load_id(0) r1.x, r5.x
mov r2.x, l0.w
switch r1.x
)";
  for (int i = 0; i < kCases; ++i) {
    if (i == kDefault) text += "default\nixor r2.x, r2.x, l0.z\n";
    text += "case " + std::to_string(static_cast<uint32_t>(valueOf(i))) + "\niadd r2.x, r2.x, r1.x\n";
    if (i % 10 == 0) text += "iand r3.x, r0.x, l0.x\nif_logicalnz r3.x\nbreak\nendif\n";
    text += "imul r2.x, r2.x, l0.z\n";
    if (i % 3 != 0) text += "break\n";
  }
  text += "endswitch\nuav_raw_store_id(0) mem.x, r5.x, r2.x\nend\n";

  std::vector<uint32_t> numbers(64), expected;
  for (uint32_t lane = 0; lane < 64; ++lane) {
    const uint32_t number = numbers[lane] =
        static_cast<uint32_t>(valueOf(37 * static_cast<int>(lane)) + (lane % 5 == 0));
    int i = 0;
    while (i < kCases && static_cast<uint32_t>(valueOf(i)) != number) ++i;
    const int first = i;
    if (first == kCases) i = kDefault;
    uint32_t result = 0;
    for (bool goesOn = true; goesOn; ++i) {
      if (i == kDefault && i != first) result ^= 3;
      result += number;
      if (i % 10 == 0 && lane % 2 == 1) break;
      result *= 3;
      goesOn = i % 3 == 0;
    }
    expected.push_back(result);
  }
  for (const AnyChip& chip : kAllChips) {
    std::vector<uint32_t> results = numbers;
    AnyShader shader(text, chip);
    shader.bind(IMM_UAV, 0, results.data(), results.size() * sizeof(uint32_t));
    shader.run({64});
    EXPECT_EQ(results, expected) << chip.Name();
  }
}

}  // namespace
}  // namespace ilc
