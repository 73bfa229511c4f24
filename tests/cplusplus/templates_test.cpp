// Templates across the borders of a program: kernels that a runtime finds by name, and linked programs.
#include <gtest/gtest.h>

#include "runtime.h"

namespace {

struct Sample {
  int count;
  float weight;
};

TEST(Cplusplus, OneKernelTemplateRunsUnderTheNamesOfItsInstances) {
  const std::string source = R"(
    struct Sample { int count; float weight; };
    Sample operator+(Sample a, Sample b) { a.count += b.count; a.weight += b.weight; return a; }
    template <class T> T twice(T x) { return x + x; }
    template <class T> kernel void scale(global T* data, int times) {
      size_t i = get_global_id(0);
      T x = data[i];
      for (int n = 0; n < times; ++n) x = twice(x);
      data[i] = x;
    }
    template __attribute__((mangled_name(scale_int))) kernel void scale(global int*, int);
    template __attribute__((mangled_name(scale_float4))) kernel void scale(global float4*, int);
    template __attribute__((mangled_name(scale_sample))) kernel void scale<Sample>(global Sample*, int);)";
  for (const wave::Chip chip : {wave::Chip::Vessa, wave::Chip::Brimmel}) {
    wave::Executable program(wave::Language::OpenCl, source, {chip, "-x clc++"});
    std::vector<int> ints = {1, 2, 3};
    program.run("scale_int", {{3}, {3}}, {ints, 2});
    EXPECT_EQ(ints, (std::vector{4, 8, 12}));
    std::vector<float> floats = {1, 2, 3, 4, 5, 6, 7, 8};
    program.run("scale_float4", {{2}, {2}}, {floats, 1});
    EXPECT_EQ(floats, (std::vector<float>{2, 4, 6, 8, 10, 12, 14, 16}));
    std::vector<Sample> samples = {{1, 0.5f}, {3, 2}};
    program.run("scale_sample", {{2}, {2}}, {samples, 3});
    EXPECT_EQ(samples[0].count, 8);
    EXPECT_EQ(samples[0].weight, 4);
    EXPECT_EQ(samples[1].count, 24);
    EXPECT_EQ(samples[1].weight, 16);
  }
}

std::vector<char> moduleOf(const std::string& source) {
  LibraryProgram program("Vessa");
  program.Insert(KCL_SECTION_SOURCE, source.data(), source.size());
  program.Compile(KCL_TYPE_OPENCL, "-x clc++", KCL_TYPE_LLVMIR_BINARY);
  size_t size = 0;
  const void* data =
      kclExtractSection(program.compiler(), program.binary(), &size, KCL_SECTION_LLVMIR, nullptr);
  const auto* bytes = static_cast<const char*>(data);
  return {bytes, bytes + size};
}

// Both have the function and the member; the linked program has each once.
TEST(Cplusplus, LinkedProgramsShareInstances) {
  const std::string shared = R"(
    template <class T> T larger(T a, T b) { return a < b ? b : a; }
    template <class T> struct Sum { T total; void add(T x); };
    template <class T> void Sum<T>::add(T x) { total += x; }
    template int larger(int, int);
    int helper(int a, int b);)";
  const std::string sources[] = {shared + R"(kernel void run(global int* out) {
                    Sum<int> sum;
                    sum.total = larger(out[0], out[1]);
                    sum.add(helper(out[0], out[1]));
                    out[2] = sum.total;
                  })",
                                 shared + R"(int helper(int a, int b) {
                    Sum<int> sum;
                    sum.total = 100;
                    sum.add(larger(a, b));
                    return sum.total;
                  })"};
  LibraryProgram programs[] = {LibraryProgram("Vessa"), LibraryProgram("Vessa")};
  for (int i = 0; i < 2; ++i) {
    const std::vector<char> code = moduleOf(sources[i]);
    programs[i].Insert(KCL_SECTION_LLVMIR, code.data(), code.size());
  }
  kclBinary* other = programs[1].binary();
  ASSERT_EQ(
      kclLink(programs[0].compiler(), programs[0].binary(), 1, &other, KCL_TYPE_LLVMIR_BINARY, "", nullptr),
      KCL_SUCCESS);
  size_t size = 0;
  const void* linked =
      kclExtractSection(programs[0].compiler(), programs[0].binary(), &size, KCL_SECTION_LLVMIR, nullptr);
  std::vector<int> out = {5, 7, 0};
  wave::Executable(wave::Language::LlvmIr, {static_cast<const char*>(linked), size}, {wave::Chip::Vessa})
      .run("run", {{1}, {1}}, {out});
  EXPECT_EQ(out[2], 7 + 107);
}

}  // namespace
