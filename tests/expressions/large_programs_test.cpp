// Programs that need more than the chip has registers for compile at every level, and compute the same.
#include <gtest/gtest.h>

#include <fstream>
#include <iterator>
#include <numeric>

#include "source_path.h"
#include "wave/runtime.h"

// The host runs it, too.
namespace vault {
using uchar = uint8_t;
using uint = uint32_t;
using ulong = uint64_t;
#include "vault.cl"
}  // namespace vault

namespace {

constexpr uint32_t kItems = 3;

// `out` has the numbers from 0 on to begin with.
void expectResults(const char* source, const std::vector<uint32_t>& expected) {
  for (const wave::Build& build :
       {wave::Build{wave::Chip::Vessa, "-O0"}, wave::Build{wave::Chip::Sabrel, ""}}) {
    std::vector<uint32_t> out(512);
    std::iota(out.begin(), out.end(), 0);
    wave::Executable(wave::Language::OpenCl, source, build).run("k", {{kItems}, {kItems}}, {out});
    out.resize(expected.size());
    EXPECT_EQ(out, expected) << build.options;
  }
}

// 320 dwords of arguments. Nine of them have to outlive the inner call, so they are spilled, too.
TEST(LargePrograms, PassMoreArgumentsThanRegistersHold) {
  const char* source = R"(
      __attribute__((noinline)) ulong16 weigh(ulong16 a, ulong16 b, ulong16 c, ulong16 d, ulong16 e, ulong16 f,
                                              ulong16 g, ulong16 h, ulong16 i, ulong16 j, uchar small, global uint* p) {
        return a + 2 * b + 3 * c + 4 * d + 5 * e + 6 * f + 7 * g + 8 * h + 9 * i + 10 * j + small + *p;
      }
      kernel void k(global uint* out) {
        size_t id = get_global_id(0);
        #define V(n) convert_ulong16(vload16(n, out + id))
        ulong16 r = weigh(V(1), V(2), V(3), V(4), V(5), V(6), V(7), V(8), V(9),
                          weigh(V(9), V(8), V(7), V(6), V(5), V(4), V(3), V(2), V(1), V(10), id, out + 50),
                          200 + id, out + 60);
        out[id] = r.s0 + r.sf;
      })";
  const auto weigh = [](std::vector<uint32_t> values, uint32_t rest) {
    for (uint32_t i = 0; i < values.size(); ++i) rest += (i + 1) * values[i];
    return rest;
  };
  std::vector<uint32_t> expected(kItems);
  for (uint32_t id = 0; id < kItems; ++id)
    for (const uint32_t lane : {0, 15}) {
      const auto v = [&](uint32_t n) { return 16 * n + id + lane; };
      const uint32_t inner = weigh({v(9), v(8), v(7), v(6), v(5), v(4), v(3), v(2), v(1), v(10)}, id + 50);
      expected[id] += weigh({v(1), v(2), v(3), v(4), v(5), v(6), v(7), v(8), v(9), inner}, 200 + id + 60);
    }
  expectResults(source, expected);
}

// Inlined whole, it would have 256 copies of `mix`, each with its array.
TEST(LargePrograms, KeepCallsWhereCopiesWouldMultiply) {
  const char* source = R"(
      #define FOUR(x) x x x x
      uint mix(uint x) { uint a[64]; FOUR(FOUR(FOUR(a[x & 63] = x; x = a[x & 63] * 5 + 1;))) return x; }
      uint mix4(uint x) { FOUR(x = mix(x);) return x; }
      uint mix16(uint x) { FOUR(x = mix4(x);) return x; }
      uint mix64(uint x) { FOUR(x = mix16(x);) return x; }
      kernel void k(global uint* out) { FOUR(*out = mix64(*out);) })";
  wave::Executable program(wave::Language::OpenCl, source, {wave::Chip::Sabrel, "-O0"});
  EXPECT_LT(program.library().DeviceCode(program.symbolOf("k")).size(), 200'000u);

  std::vector<uint32_t> out = {7};
  uint32_t expected = out[0];
  for (int i = 0; i < 256 * 64; ++i) expected = expected * 5 + 1;
  program.run("k", {{1}, {1}}, {out});
  EXPECT_EQ(out[0], expected);
}

// Long functions, of which some take the place of their calls, and a loop whose numbers are spilled.
TEST(LargePrograms, ComputeWhatTheHostDoes) {
  std::ifstream file(sourcePath("tests/expressions/vault.cl"));
  const std::string source = std::string(std::istreambuf_iterator<char>(file), {}) +
                             "kernel void k(global uint* p) { p += get_global_id(0); *p = open_vault(*p); }";
  std::vector<uint32_t> out(64), expected;
  std::iota(out.begin(), out.end(), 0);
  for (const uint32_t id : out) expected.push_back(vault::open_vault(id));
  wave::Executable(wave::Language::OpenCl, source, {wave::Chip::Sabrel, ""}).run("k", {{64}, {64}}, {out});
  EXPECT_EQ(out, expected);
}

}  // namespace
