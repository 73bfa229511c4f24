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

TEST(Recovery, FromForgottenBraces) {
  expectMessages({
      {"kernel void a(global int* x) {\n  if (x[0]) {\n    x[1] = 2;\n}\n\nkernel void b(global int* x) {\n"
       "  x[0] = unknown;\n}",
       "6: error 67; 1: error 67"},
      {"int a(int x) {\n  return x;\n\nstatic inline int b(int x) { return x; }", "4: error 67; 1: error 67"},
      {"int a(int x) {\n  return x;\n\nint b(int x) { return x; }", "4: error 67; 1: error 67", cplusplus},
      {"void a(int x) {\n  if (x) {\n    while (x) {\n      x--;\n}", "2: error 67; 1: error 67"},
      {"struct P {\n  int x;\n\nkernel void a(global struct P* p) {}",
       "4: error 67; 1: error 67; 0: error 40"},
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
      {"void k(const int& restrcit x int n) { n += x; }", "1: error 18; 1: error 256", cplusplus},
  });
}

}  // namespace
}  // namespace fe::test
