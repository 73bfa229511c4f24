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

const Options cplusplus = {"--c++"}, host = {"--opencl=0"}, old_c = {"--opencl=0", "--old_c"};

TEST(UnknownWords, InFrontOfATypeAreTold) {
  const std::string body = " k(global float* a) { local float t[4]; t[0] = a[0]; a[1] = t[0]; }\n";
  const std::string good = "kernel void good(global float* a) { a[0] = b; }";
  expectMessages({
      {"kernal void" + body + good, "1: error 20; 2: error 20"},
      {"kernal void" + body + good, "1: error 20; 2: error 20", cplusplus},
      {"KERNEL __attribute__((reqd_work_group_size(64, 1, 1))) void" + body + good,
       "1: error 20; 2: error 20"},
      {"INLINE float4 f(float4 x) { return x; }\nINLINE static float g(float x) { return x; }\nfloat h() { "
       "return g(1); }",
       "1: error 20; 2: error 20"},
      {"static INLINE float f(float x) { return x; }\nfloat h() { return f(1); }", "1: error 20"},
      {"unsinged int f(cosnt float* p) { return 1; }", "1: error 20; 1: error 20"},
      {"flaot const x(flaot const* p);", "1: error 20; 1: error 20"},
      {"kernel void k(cosnt global float* a, flaot global* b);", "1: error 20; 1: error 20"},
      {"struct S { cosnt float x; };\ntypedef unsinged long word;\nword f(struct S s) { return s.x; }",
       "1: error 20; 2: error 20"},
      {"kernel void k(glboal float* a, loacl int* b) {\n  global float* c = a;\n  c[0] = b[0]; }",
       "1: error 20; 1: error 20"},
      {"typdef struct { float x; } S;\nfloat f(S s) { return s.x; }", "1: error 20"},
      {"constnat float t[2] = {1, 2};\nfloat f() { return t[1]; }", "1: error 20"},
      {"flaot float4;", "1: error 20", host},  // which is no type here
      {"template <class T> T f(T a) {\n  if (a > 0) { return a; }\n  return -a; }\n"
       "template <typename T> struct V { T x; };\n" +
           good,
       "1: error 20; 4: error 20; 5: error 20"},
  });
}

TEST(UnknownWords, MayBeDeclaredWhereNoTypeIsNeeded) {
  expectMessages({
      {"x __attribute__((aligned(8)));", "1: warning 77", host},
      {"f(a, b) int a; float b; { return a; }", "", old_c},
  });
}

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
      {start + "template <class T> T f(T a) { return a; }", "3: error 65", cplusplus},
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
