// Loops that lanes leave at different times, and whose last statement nobody, or not everybody, comes behind.
#include <gtest/gtest.h>

#include "any_chip.h"
#include "items.h"

namespace ilc {
namespace {

// What a work-item finds goes to r1.x, which begins with 0. r0.y is the place of its answer.
struct Loop {
  const char* name;
  const char* text;
  uint32_t (*result)(uint32_t item);
  const char* functions = "";
};
constexpr Loop kLoops[] = {
    {"BreakBehindContinue", R"(
whileloop
  iadd r1.x, r1.x, l0.y
  ult r2.x, r1.x, r0.x
  continue_logicalnz r2.x
  break
endloop)",
     [](uint32_t item) { return std::max(item, 1u); }},

    {"ReturnBehindContinue", R"(
call 1)",
     [](uint32_t item) { return std::max(item, 1u); }, R"(func 1
  whileloop
    iadd r1.x, r1.x, l0.y
    ult r2.x, r1.x, r0.x
    continue_logicalnz r2.x
    ret_dyn
  endloop
  ret
endfunc)"},

    {"BothSidesOfTheLastIfLeave", R"(
mov r2, l0.xxxx
whileloop
  ige r3.x, r2.x, l0.w
  break_logicalnz r3.x
  ige r3.x, r2.x, r0.x
  iadd r2.x, r2.x, l0.y
  if_logicalz r3.x
    iadd r1.x, r1.x, l0.y
    continue
  else
    break
  endif
endloop)",
     [](uint32_t item) { return std::min(item, 3u); }},

    {"NestedIfLeavesAndOthersGoOn", R"(
mov r2, l0.xxxx
whileloop
  iadd r2.x, r2.x, l0.y
  ult r3.x, r2.x, r0.x
  iand r4.x, r2.x, l0.y
  if_logicalnz r4.x
    iadd r1.x, r1.x, l0.w
    if_logicalnz r3.x
      continue
    else
      break
    endif
  endif
  iadd r1.x, r1.x, l0.y
  break_logicalz r3.x
endloop)",
     [](uint32_t item) {
       const uint32_t count = std::max(item, 1u);
       return 3 * ((count + 1) / 2) + count / 2;
     }},

    {"BreakBehindSwitch", R"(
whileloop
  iadd r1.x, r1.x, l0.y
  ult r2.x, r1.x, r0.x
  switch r2.x
  case 0
    break
  default
    continue
  endswitch
  break
endloop)",
     [](uint32_t item) { return std::max(item, 1u); }},

    {"ValuesOfThoseWhoContinue", R"(
mov r5, l0.xxxx
whileloop
  iadd r2.x, r5.x, l0.z
  ult r3.x, r2.x, r0.x
  if_logicalnz r3.x
    imul r5.x, r2.x, l0.w
    iadd r1.x, r1.x, r5.x
    continue
  endif
  iadd r1.x, r1.x, l0.y
  break
endloop)",
     [](uint32_t item) {
       uint32_t sum = 0;
       for (uint32_t last = 0; last + 2 < item; sum += last) last = (last + 2) * 3;
       return sum + 1;
     }},

    // What the others compute goes on by one path, behind which it has another order.
    {"ValuesBesideSureContinue", R"(
iadd r2, r0.xxxx, l0
ixor r3, r0.xxxx, l0.wzyx
mov r4, l0.xxxx
whileloop
  ige r5.x, r4.x, l0.z
  break_logicalnz r5.x
  iadd r4.x, r4.x, l0.y
  iand r5.x, r2.z, l0.y
  if_logicalz r5.x
    ilt r5.x, r0.x, r0.x
    continue_logicalz r5.x
  else
    inegate r2, r3.wzxx
  endif
endloop
iadd r1.x, r2.x, r2.z)",
     [](uint32_t item) { return item & 1 ? -item - (item ^ 3) : 2 * item + 2; }},

    // An iteration that ends with the test is whole for those who leave, too.
    {"ValueBeforeTheLastIteration", R"(
mov r2, l0.xxxx
whileloop
  mov r1.x, r2.x
  iadd r2.x, r2.x, r0.x
  iadd r2.y, r2.y, l0.y
  ige r3.x, r2.y, l0.w
  break_logicalnz r3.x
endloop)",
     [](uint32_t item) { return 2 * item; }},

    // The load in front of the store is another one for those who leave.
    {"LoadBesideBreak", R"(
iand r9.x, r0.x, l0.y
uav_raw_store_id(0) mem.x, r0.y, l0.w
whileloop
  if_logicalnz r9.x
    uav_raw_load_id(0) r6.x, r0.y
    iadd r1.x, r6.x, l0.y
    break
  endif
  uav_raw_load_id(0) r6.x, r0.y
  iadd r1.y, r6.x, l0.z
  uav_raw_store_id(0) mem.x, r0.y, r1.y
  mov r9.x, l0.y
endloop)",
     [](uint32_t item) { return item & 1 ? 4u : 6u; }},
};

TEST(LeavingLoops, TakesEachLaneOutInTime) {
  for (const Loop& loop : kLoops) {
    const std::string start = "ishl r0.y, r0.x, l0.z\nmov r1, l0.xxxx",
                      text = ItemProgram{start + loop.text, "r1.x", "", loop.functions}.Text();
    const Words expected = ForItems(loop.result);
    for (const AnyChip& chip : kAllChips)
      EXPECT_EQ(AnswersOf(AnyShader(text, chip)), expected) << loop.name << " on " << chip.Name();
    for (const SCOption level : {SCOption_C0, SCOption_C1}) {
      wave::ShaderClient client;
      client.options = {level};
      EXPECT_EQ(AnswersOf(wave::Shader(text, client)), expected) << loop.name << " without the optimiser";
    }
  }
}

// The items compare all pairs of eight numbers around 0 and the largest ones with and without a sign.
TEST(LeavingLoops, ComparesNumbersThatHaveNoSign) {
  const auto numberOf = [](uint32_t index) { return (index & 3) * 0x7FFFFFFF + (index >> 2); };
  for (const std::string comparison : {"ult", "uge"})
    for (const std::string condition : {"nz", "z"}) {
      ItemProgram program;
      program.result = "r1.x";
      program.declarations = "dcl_literal l1, 7, 0x7FFFFFFF, 0, 0\n";
      program.body = R"(
iand r2.x, r0.x, l1.x
ushr r2.y, r0.x, l0.w
iand r3.xy, r2, l0.w
ushr r2.xy, r2, l0.z
imad r2.xy, r3, l1.y, r2
mov r1, l0.x
whileloop
  iadd r1.x, r1.x, l0.y
  COMPARISON r3.x, r2.x, r2.y
  break_logicalCONDITION r3.x
  ige r3.x, r1.x, l0.w
  break_logicalnz r3.x
endloop)";
      program.body.replace(program.body.find("COMPARISON"), 10, comparison);
      program.body.replace(program.body.find("CONDITION"), 9, condition);

      const Words expected = ForItems([&](uint32_t item) {
        const bool holds = (numberOf(item & 7) < numberOf(item >> 3)) == (comparison == "ult");
        return holds == (condition == "nz") ? 1u : 3u;
      });
      for (const AnyChip& chip : kAllChips)
        EXPECT_EQ(AnswersOf(AnyShader(program.Text(), chip)), expected)
            << comparison << " and " << condition << " on " << chip.Name();
    }
}

}  // namespace
}  // namespace ilc
