// Everyday slips in words and characters, each with the message that names it and no others behind it.
#include <gtest/gtest.h>

#include "frontend/fixture.h"

namespace fe::test {
namespace {

struct Case {
  std::string source, messages;
  Options options = {};
};

void expectMessages(const std::vector<Case>& cases) {
  for (const auto& [source, messages, options] : cases)
    EXPECT_EQ(compile(source, options).messages(), messages) << source;
}

const Options cplusplus = {"--c++"}, host = {"--opencl=0"};

TEST(MissingSemicolons, BehindADefinitionAreTold) {
  const std::string start = "typedef struct { float x; } V;\nstruct W { float x; }\n";
  expectMessages({
      {start + "float4 f(float4 a) { return a; }\nfloat4 g(float4 a) { return f(a); }", "3: error 65"},
      {start + "V make(float x) { V v; v.x = x; return v; }", "3: error 65"},
      {start + "V* first(V* v) { return v; }", "3: error 65"},
      {start + "typedef float4 vec;\nvec f(vec a) { return a; }", "3: error 65"},
      {start + "constant float t[2] = {1, 2};", "3: error 65"},
      {start + "kernel void k(global float* a) { local float t[4]; t[0] = a[0]; a[1] = t[0]; }",
       "3: error 65"},
      {start + "W operator+(W a, W b) { return a; }", "3: error 65", cplusplus},
      {"template <class T> struct A { T x; };\nenum E { one }\nA<int> f(A<int> a) { return a; }",
       "3: error 65", cplusplus},
      {start + "const w = {1};\nstruct X { int i; } extern x, *f(void);\nstruct Y { int i; } typedef Y;", "",
       host},
  });
}

TEST(ForeignCharacters, AreToldOnceForEachRun) {
  expectMessages({
      {"constant char c = \u2018;", "1: error 7; 1: error 29"},
      {"int f() { return\u00a0\u00a01; }", "1: error 7; 1: error 29"},
      {"constant char text[] = \"\u201c\";  // \u201d", ""},
  });
}

}  // namespace
}  // namespace fe::test
