// A function's body in OpenCL C as device code, against the same text on the host.
#pragma once

#include <gtest/gtest.h>

#include <functional>

#include "wave/runtime.h"

constexpr int kLowest = -20;
constexpr uint32_t kItems = 96;

// `body` is that of `int f(int x)`. Neighbouring work-items get neighbouring x, so the lanes of a wave part.
inline void expectAsOnHost(const std::string& body, const std::function<int(int)>& host) {
  const std::string source = "int f(int x) {" + body + "}\n" +
                             "kernel void k(global int* p) { p[get_global_id(0)] = f(p[get_global_id(0)]); }";
  std::vector<int> arguments, expected;
  for (int x = kLowest; arguments.size() < kItems; ++x) {
    arguments.push_back(x);
    expected.push_back(host(x));
  }
  for (const wave::Build& build : {wave::Build{wave::Chip::Sabrel}, wave::Build{wave::Chip::Vessa, "-O0"},
                                   wave::Build{wave::Chip::Vessa, "-x clc++"}}) {
    std::vector<int> numbers = arguments;
    wave::Executable(wave::Language::OpenCl, source, build).run("k", {{kItems}, {kItems}}, {numbers});
    EXPECT_EQ(numbers, expected) << build.options << '\n' << body;
  }
}

#pragma GCC diagnostic ignored "-Wimplicit-fallthrough"
#define EXPECT_AS_ON_HOST(...) expectAsOnHost(#__VA_ARGS__, [](int x) -> int { __VA_ARGS__ })
