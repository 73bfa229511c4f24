// Everyday slips: each is told once, in its place, and what stands behind it is still known.
#include <gtest/gtest.h>

#include "frontend/fixture.h"

namespace fe::test {
namespace {

struct Slip {
  std::string source, messages;
  Options options = {};
};

void expectMessages(const std::vector<Slip>& slips) {
  for (const auto& [source, messages, options] : slips)
    EXPECT_EQ(compile(source, options).messages(), messages) << source;
}

const Options cplusplus = {"--c++"};

TEST(Recovery, FromForgottenSemicolons) {
  expectMessages({
      {"kernel void k(global float* x) {\n"
       "  int i = get_global_id(0)\n"
       "  float t = x[i];\n"
       "  x[i] = t * 2\n"
       "  x[0] = t;\n"
       "}",
       "3: error 65; 5: error 65"},
      {"float f(float x) {\n  float y = x\n  return y\n}", "3: error 65; 4: error 65"},
      {"constant float pi = 3\nkernel void k(global float* x) { x[0] = pi; }", "2: error 65"},
      {"float f(float x)\nfloat g(float x) { return f(x); }", "2: error 65"},
      {"struct P { float x\n  float y; };\nfloat f(struct P p) { return p.x + p.y; }", "2: error 65"},
      {"void f(int n) {\n  for (int i = 0; i < n\n       i++) n = i;\n}", "3: error 65"},
      {"void f(int n) {\n  do n--; while (n)\n  if (n) n = 0\n  else n = 1;\n}", "3: error 65; 4: error 65"},
      {"template <class T> T f(T x) {\n  T y = x\n  T z = y;\n  return z;\n}\n"
       "float g() { return f(1) + f(1.0f); }",
       "3: error 65", cplusplus},
      // What is wrong within a line is passed over up to its end.
      {"void f(int a, int b) {\n  a = a b\n  c;\n  b += a;\n}", "2: error 65"},
      // A macro's words all stand at the beginning of its line.
      {"#define M a b c d e f g h\nint f(int x) {\n  M\n  M;\n  return x;\n}",
       "3: error 20; 3: error 65; 3: error 20; 3: error 65"},
      // Without its "{", the body isn't taken for declarations.
      {"int f(int x)\n  int y = x;\n", "2: error 65"},
      {"template <class T> T f(T x)\n  return x;\n", "2: error 65", cplusplus},
  });
}

TEST(Recovery, FromForgottenBraces) {
  const std::string kernel = "\nkernel void k(global int* x) {}";
  const std::string members =
      "template <class T> struct A { struct B; int f(); template <class U> int g(U); };\n";
  const std::string constructors =
      "template <class T> struct C { int x; C(); }; struct D { int x; template <class T> D(T); };\n";
  expectMessages({
      {"kernel void a(global int* x) {\n  if (x[0]) {\n    x[1] = 2;\n}\n\nkernel void b(global int* x) {\n"
       "  x[0] = unknown;\n}",
       "6: error 67; 1: error 67"},
      {"int a(int x) {\n  return x;\n\nstatic inline int b(int x) { return x; }", "4: error 67; 1: error 67"},
      {"int a(int x) {\n  return x;\n\nint b(int x) { return x; }", "4: error 67; 1: error 67", cplusplus},
      {"void a(int x) {\n  if (x) {\n    while (x) {\n      x--;\n}", "2: error 67; 1: error 67"},
      // A template's tokens are kept, and a missing "}" takes all that stands behind it along.
      {"int a();\ntemplate <class T> T f(T x) {\n  return x;\n" + kernel, "2: error 661", cplusplus},
      {"template <class T> T f(T x);\nint a() { return f(1); }\ntemplate <class T> T f(T x) {\n" + kernel,
       "3: error 661", cplusplus},
      {"template <class T> struct A {};\ntemplate <class T> struct A<T*> {\n  T x;\n" + kernel,
       "2: error 661", cplusplus},
      {members + "template <class T> int A<T>::f() {\n  if (1) {\n    return 1;\n}\n" + kernel,
       "2: error 661", cplusplus},
      {members + "template <class T> template <class U> int A<T>::g(U) {\n" + kernel, "2: error 661",
       cplusplus},
      {members + "template <class T> struct A<T>::B {\n  T x;\n" + kernel, "2: error 661", cplusplus},
      // So does another bracket, and a body that is missing behind initialisers would be the kernel's.
      {constructors + "template <class T> C<T>::C() : x(1 {}\n" + kernel, "2: error 18", cplusplus},
      {constructors + "template <class T> C<T>::C() : x(1) }\nint a();\n" + kernel, "2: error 172",
       cplusplus},
      {constructors + "template <class T> C<T>::C() : x(1)\n" + kernel, "4: error 130", cplusplus},
      {constructors + "template <class T> D::D(T) : x(1 {}\n" + kernel, "2: error 18", cplusplus},
      {constructors + "template <class T> D::D(T) : x(1) }\nint a();\n" + kernel,
       "2: error 130; 2: error 172", cplusplus},
      {constructors + "template <class T> D::D(T) : x(1)\n" + kernel, "4: error 130", cplusplus},
      {"struct P {\n  int x;\n\nkernel void a(global struct P* p) {}",
       "4: error 67; 1: error 67; 0: error 40"},
      {"struct S { kernel void a(global int* x) {} };", "1: error 86", cplusplus},
      // Without its "=", a variable looks like a function.
      {"void f(global int* x) {\n  int2 a (int2){1, 2};\n  x[0] = a.x;\n}\nvoid g() { f(0); }",
       "2: error 65"},
      {"void f(int x) {\n  void* p (void*){&x};\n  p = 0;\n}\nvoid g() { f(0); }", "2: error 65"},
  });
}

TEST(Recovery, FromClosingBracesTooMany) {
  const std::string rest = "int b(int x) {\n  x++;\n  return x;\n}\n";
  expectMessages({
      {"int a(int x) { return x; } }\n" + rest, "1: error 172"},
      {"int a(int x) { return x; } }\n} ;\n" + rest, "1: error 172"},
      {"struct P\n  int x;\n} P;\n" + rest, "2: error 84; 3: error 172"},
      {"namespace N {\ntemplate <>\n}\n" + rest, "3: error 172", cplusplus},
  });
}

TEST(Recovery, AmongParameters) {
  const std::string body = "\n{ int i = get_global_id(0); if (i < n) y[i] = x[i]; }";
  expectMessages({
      {"kernel void k(global int* x global int* y, int n)" + body, "1: error 256"},
      {"kernel void k(global int* x, global int* y int n)" + body, "1: error 256"},
      {"typedef int T;\nvoid k(T* x, T* y T n)" + body, "2: error 256"},
      {"kernel void k(global int* restrcit x, global int* y, int n)" + body, "1: error 18"},
      {"kernel void k(global int cosnt* x, global int* y, int n)" + body, "1: error 18"},
      {"kernel void k(global int* x, global int* y, int n" + body, "2: error 18"},
      {"float f(float x const { return x; }\nfloat g() { return f(1); }", "1: error 18"},
      {"kernel void k(global int* x, global int* y, int n const" + body, "1: error 18"},
      {"struct S {\n  int f(int x const { return x; }\n  int g(int x) const { return f(x); }\n};",
       "2: error 18", cplusplus},
      {"void k(const int& restrcit x int n) { n += x; }", "1: error 18; 1: error 256", cplusplus},
  });
}

}  // namespace
}  // namespace fe::test
