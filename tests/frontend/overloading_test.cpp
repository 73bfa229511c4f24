// Which instance of a builtin a call chooses when its arguments need conversions.
#include <gtest/gtest.h>

#include "frontend/fixture.h"
#include "frontend/il/il_def.h"

namespace fe::test {
namespace {

std::string calledRoutines() {
  std::string names;
  for (const a_routine* routine : each(il_header.primary_scope->routines))
    if (routine->called) names += routine->source_corresp.name;
  return names;
}

TEST(Overloading, CallsChooseTheNaturalInstance) {
  const std::pair<const char*, const char*> cases[] = {
      {"sin(1)", "__sin_f32"},
      {"sin(d)", "__sin_f64"},
      {"native_exp(0.5)", "__native_exp_f32"},
      {"pow(x, 2)", "__pow_f32"},
      {"pow(f4, 2)", "__pow_4f32"},
      {"mul24(c, c)", "__mul24_i32"},
      {"mad24(c, u, u)", "__mad24_u32"},
      {"min(c, c)", "__min_u8"},
      {"abs(u > 1)", "__abs_i32"},
      {"convert_float((bool)u)", "__convert_float_i32"},
      {"atomic_add(gu, 1)", "__atomic_add_gu32"},
      {"vload4(0, gu)", "__vload4_gu32"},
      {"frexp(x, (int*)&u)", "__frexp_f32_pi32"},
      {"f4 > 0 ? f4 : 1", "__select_4f32_4i32"},
  };
  for (const auto& [call, instance] : cases) {
    std::string chosen;
    const Compiled result =
        compile("void f(uchar c, uint u, float x, double d, float4 f4, __global uint* gu) { (void)(" +
                    std::string(call) + "); }",
                {}, [&] { chosen = calledRoutines(); });
    EXPECT_EQ(result.log, "") << call;
    EXPECT_EQ(chosen, instance) << call;
  }
}

// The two calls differ only in the value of an argument.
TEST(Overloading, ARememberedChoiceKnowsNullPointers) {
  const Compiled result = compile(
      "void f(__local int* l, __global int* g) { async_work_group_copy(l, g, 4, 0);\n"
      "async_work_group_copy(l, g, 4, 1); }");
  EXPECT_EQ(result.messages(), "2: error 307");
}

TEST(Overloading, AnAmbiguityListsTheRivalsAndTheArguments) {
  const std::string log = compile("int f(int i, uint u) { return min(i, u); }").log;
  for (const char* line : {"min(int, int)", "min(uint, uint)", "argument types are: (int, uint)"})
    EXPECT_NE(log.find(line), std::string::npos) << log;
  EXPECT_EQ(log.find("float"), std::string::npos) << log;
}

}  // namespace
}  // namespace fe::test
