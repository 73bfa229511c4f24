// What C++ changes in expressions: lvalues, references, conversions and calls. Each wrong program has a valid
// neighbour.
#include <gtest/gtest.h>

#include "frontend/fixture.h"

namespace fe::test {
namespace {

TEST(CplusplusExpressions, ConvertMoreStrictly) {
  const std::string declarations =
      "enum E { e1, e2 }; struct S { int a; }; void f(int i, int* p, const int* cp, void* vp, float x, S s, "
      "E e, global int* gp, float4 f4, int4 i4, const int ci) {\n";
  struct Case {
    std::string wrong;
    std::string message;
    std::string neighbour;
  };
  const Case cases[] = {
      {"e = 1;", "error 516", "e = e2; i = e2; e = (E)1;"},
      {"p = vp;", "error 516", "vp = p; p = (int*)vp; p = 0;"},
      {"p = cp;", "error 516", "cp = p;"},
      {"p = i;", "error 516", "p = (int*)(size_t)i;"},
      {"int& r = x;", "error 437", "const int& r = x; i = r;"},
      {"int& r = 1;", "error 437", "const int& r = 1; i = r;"},
      {"int& r = ci;", "error 436", "const int& r = ci; i = r;"},
      {"int& r = *gp;", "error 436", "global int& r = *gp; i = r;"},
      {"global int& r = i;", "error 436", "int& r = i; r = 1;"},
      {"const global int& r = 1;", "error 676", "const int& r = *p; i = r;"},
      {"int& r;", "error 255", "int& r = i; r = 1;"},
      {"int &*r = 0;", "error 251", "int *&r = p; r = 0;"},
      {"void& r = i;", "error 253", "int& r = i; r = 2;"},
      {"int& r[1] = {i};", "error 254", "int a[1] = {i}; int (&r)[1] = a; i = r[0];"},
      {"int& r = i4.x;", "error 437", "const int& r = i4.x; i = r;"},
      {"i + 1 = 2;", "error 139", "(i = 1) = 2; ++i = 3; (i ? i : *p) = 4; (x, i) = 5;"},
      {"i++ = 2;", "error 139", "++++i;"},
      {"(i ? i : x) = 2;", "error 139", "(i ? i : *p) = 2;"},
  };
  const Options options = {"--c++", "--diag_suppress=177,180,552,553"};
  for (const Case& each : cases) {
    const auto compiled = [&](const std::string& text) {
      return compile(declarations + text + "\n}", options);
    };
    EXPECT_EQ(compiled(each.wrong).messages(), "2: " + each.message) << each.wrong;
    EXPECT_EQ(compiled(each.neighbour).messages(), "") << each.neighbour;
  }
}

}  // namespace
}  // namespace fe::test
