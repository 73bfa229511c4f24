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
