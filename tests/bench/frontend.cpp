// Times the front end alone, for sources of several shapes at one size and at ten times that size.
//
//   build/bench-frontend
#include "frontend/frontend.h"

#include <malloc.h>

#include <chrono>
#include <climits>
#include <cstdio>
#include <cstdlib>

namespace {

// `pattern` for each number below `count`, which takes the place of its "@".
std::string repeated(const std::string& pattern, int count) {
  std::string all;
  for (int i = 0; i < count; ++i) {
    for (const char c : pattern) all += c == '@' ? std::to_string(i) : std::string(1, c);
  }
  return all;
}

struct Shape {
  const char* name;
  int count;
  const char* head;
  const char* pattern;
  const char* tail;
};

constexpr Shape kShapes[] = {
    {"macro-heavy lines", 100000,
     "#define ADD(a, b) ((a) + (b))\n#define AT(i) p[ADD(i, n)]\n#define STEP(i) AT(i) = ADD(AT(1), i);\n"
     "kernel void k(global int* p, int n) {\n",
     "STEP(@)\n", "}"},
    {"invocations on a line", 50000, "#define SET(i) p[i] = n;\nkernel void k(global int* p, int n) {",
     " SET(@)", "}"},
    {"initialisers", 65536, "constant int a[] = {", "@,\n", "};"},
    {"initialisers as an argument", 65536, "#define TABLE(...) constant int a[] = {__VA_ARGS__};\nTABLE(",
     "@,\n", ")"},
    {"functions with like names", 10000, "", "int a_long_head_@_and_a_long_tail(int i) { return i + @; }\n",
     ""},
    {"calls of builtins", 10000, "kernel void k(global float4* p) {\n",
     "p[@] = mad(sin(p[0]), p[1], 2.0f);\n", "}"},
};

// The shortest of several runs, since others disturb.
double millisecondsFor(const std::string& source) {
  std::chrono::duration<double, std::milli> best = std::chrono::hours(1);
  for (int run = 0; run < 5; ++run) {
    std::string log;
    const auto start = std::chrono::steady_clock::now();
    if (fe::dizcpfe({{}, "bench.cl", source, [] {}}, log) != fe::exit_compiled) {
      std::fputs(log.c_str(), stderr);
      std::exit(1);
    }
    best = std::min<decltype(best)>(best, std::chrono::steady_clock::now() - start);
  }
  return best.count();
}

}  // namespace

int main() {
  // Left to itself, the heap keeps a small run's pages and returns a large one's.
  mallopt(M_TRIM_THRESHOLD, INT_MAX);
  mallopt(M_MMAP_MAX, 0);
  std::printf("%-28s %8.2f ms\n", "a small kernel",
              millisecondsFor("kernel void k(global float* p) { p[get_global_id(0)] *= 2; }"));
  for (const Shape& shape : kShapes) {
    const auto timeOf = [&](int count) {
      return millisecondsFor(shape.head + repeated(shape.pattern, count) + shape.tail);
    };
    const double tenth = timeOf(shape.count / 10), whole = timeOf(shape.count);
    std::printf("%-28s %8.2f ms for %d, %.1f times as long as for a tenth\n", shape.name, whole, shape.count,
                whole / tenth);
  }
}
