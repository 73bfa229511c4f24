// Vectors written the C++ way, which no other compiler here can compute.
#include <gtest/gtest.h>

#include <string>
#include <vector>

#include "runtime.h"

namespace {

const char* const kSource = R"(
template <class T> const T& larger(const T& a, const T& b) { return a < b ? b : a; }
template <class V, class M> V pick(M mask, V a, V b) { return mask ? a : b; }
template <class V> float sum(const V& v) { return v.x + v.y + v.z + v.w; }
float dot2(const float2& a, float2 b) { return a.x * b.x + a.y * b.y; }
struct Ray {
  float4 origin, direction;
  Ray() : origin(0.0f), direction(float4(1.0f)) {}
  Ray(float4 o, const float4& d) : origin(o), direction(d) {}
  float4 at(float t) const { return origin + direction * t; }
  Ray& operator+=(const float4& by) { origin += by; return *this; }
};

kernel void run(global float* out, float x, float y) {  // 2 and 3
  const float4 v = (float4)(float(x), y, 0, 1), w = (float4)(float2(x), float2(y));
  *out++ = sum(v) * 100 + sum(w);

  // Components are values.
  *out++ = larger(v.x, v.y) * 100 + larger(w.w, x) * 10 + dot2(v.xy, w.zw);

  // Each lane selects for itself, and what is selected has no address.
  *out++ = sum(pick(v > w, v, w)) * 100 + sum(pick(isless(v, w), v, w));
  const float4& selected = v > w ? v : w;
  const float4& chosen = x > 1 ? v : w;
  *out++ = selected.y * 10 + chosen.y - (&chosen == &v ? 100 : 0);

  float4 memory[2] = {float4(7), v};
  *out++ = sum(*new (memory) float4(x)) + sum(memory[1]);
  new (memory + 1) float4((float4)(1, 2, 3, 4));
  *out++ = sum(memory[1].wzyx * (float4)(1, 10, 100, 1000));

  Ray ray(float4(x), (float4)(1, 2, 3, float(y)));
  ray += w;
  *out++ = sum(ray.at(2)) * 100 + sum(Ray().at(y));

  float4 parts(0);
  parts.xy = float2(5);
  parts.hi = convert_float2(int2(y));
  (parts.x += 1) *= 2;
  *out++ = sum(parts);
}
)";

TEST(Vectors, AreWrittenTheCplusplusWay) {
  const std::vector<float> expected = {610, 345, 1105, -67, 14, 1234, 3612, 23};
  for (const wave::Chip chip : {wave::Chip::Vessa, wave::Chip::Brimmel})
    for (const char* options : {"-x clc++", "-x clc++ -O0"}) {
      std::vector<float> out(expected.size());
      wave::Executable(wave::Language::OpenCl, kSource, {chip, options})
          .run("run", {{1}, {1}}, {out, 2.0f, 3.0f});
      EXPECT_EQ(out, expected) << options;
    }
}

}  // namespace
