// Templates across the borders of a program: kernels that a runtime finds by name, and linked programs.
#include <gtest/gtest.h>

#include "linked_units.h"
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

// Where T is `global int`, a template with values of type T takes the call only if no other function does.
TEST(Cplusplus, TemplatesForBuffersGoBeforeThoseForAnyMemory) {
  const char* source = R"(
    template <class T> int fill(T* to, T value) { return 1; }
    template <class T> int fill(global T* to, T value) { return 2; }
    template <class T> int count(T* from, T value) { return 1; }
    template <class T, class U> int count(global T* from, U value) { return 2; }
    template <> int count(global char* from, char value) { return 3; }
    template <class T> int find(T* from, T value) { return 1; }
    template <class T> int find(global T* from, long value) { return 2; }
    template <class T> T twice(const T& x) { return 1; }
    template <class T> T twice(T x) { return 2; }
    template <class T> T third(const T& x) { return 1; }
    int third(long x) { return 2; }
    kernel void run(global int* out) {
      int own = 7;
      out[0] = fill(&own, 5) * 10 + fill(out, 5);
      out[1] = count(&own, 5) * 10 + count(out, 5);
      out[2] = count((global char*)out, 'a');
      out[3] = find(&own, 5) * 10 + find(out, 5);
      out[4] = twice(out[0]);
      out[5] = third(own) * 10 + third(out[0]);
    })";
  std::vector<int> out(6);
  wave::Executable(wave::Language::OpenCl, source, {wave::Chip::Vessa, "-x clc++"})
      .run("run", {{1}, {1}}, {out});
  EXPECT_EQ(out, (std::vector{12, 12, 3, 12, 2, 12}));
}

// Nor does it matter whether something has called the template before.
TEST(Cplusplus, DeclarationsThatCallTemplatesAreForTheSameTypesEverywhere) {
  const char* source = R"(
    template <class T> T twice(const T& x) { return x + x; }
    template <class T> auto kind(const T& x) -> decltype(twice(x)) { return 1; }
    int kind(long x) { return 2; }
    template <class T> using Doubled = decltype(twice(*(T*)0));
    template <class T> Doubled<T> type(const T& x) { return 1; }
    int type(long x) { return 2; }
    template <class T> Doubled<T> form(const T& x) { return 1; }
    int form(long x) { return 2; }
    kernel void run(global int* out) {
      out[0] = kind(out[0]);
      out[1] = twice(out[2]) + kind(out[2]);
      global float* f = (global float*)out;
      out[2] = twice(f[3]) + kind(f[3]);
      out[3] = type(out[3]) * 10 + form(out[3]);
    })";
  std::vector<int> out(4);
  wave::Executable(wave::Language::OpenCl, source, {wave::Chip::Vessa, "-x clc++ -Wf,--c++11"})
      .run("run", {{1}, {1}}, {out});
  EXPECT_EQ(out, (std::vector{2, 2, 2, 22}));
}

TEST(Cplusplus, KernelTemplatesMayHaveVariablesInLocalMemory) {
  const char* source = R"(
    template <class T> kernel void turn(global int* out) {
      T all[64];
      const int i = get_local_id(0);
      all[i] = out[i];
      barrier(CLK_LOCAL_MEM_FENCE);
      out[i] = all[63 - i];
    }
    template __attribute__((mangled_name(run))) kernel void turn<local int>(global int*);)";
  std::vector<int> out(64), turned(64);
  for (int i = 0; i < 64; ++i) out[i] = turned[63 - i] = i;
  wave::Executable(wave::Language::OpenCl, source, {wave::Chip::Vessa, "-x clc++"})
      .run("run", {{64}, {64}}, {out});
  EXPECT_EQ(out, turned);
}

TEST(Cplusplus, InstancesOfAKernelTemplateHaveNamesOfTheirOwn) {
  wave::Executable program(wave::Language::OpenCl,
                           R"(template <class T> kernel void size(global int* out) { *out = sizeof(T); }
                              template kernel void size<int>(global int*);
                              template kernel void size<char>(global int*);
                              template <int n> kernel void number(global int* out) { *out = n; }
                              template kernel void number<7>(global int*);
                              template <> kernel void number<8>(global int* out) { *out = 80; })",
                           {wave::Chip::Vessa, "-x clc++"});
  const std::pair<const char*, int> cases[] = {{"size__tm__2_i__FPagi_v", 4},
                                               {"size__tm__2_c__FPagi_v", 1},
                                               {"number__tm__9_XCiL_1_7__FPagi_v", 7},
                                               {"number__tm__9_XCiL_1_8__S__FPagi_v", 80}};
  for (const auto& [name, expected] : cases) {
    std::vector<int> out(1);
    program.run(name, {{1}, {1}}, {out});
    EXPECT_EQ(out[0], expected) << name;
  }
}

std::string moduleOf(const std::string& source) {
  LibraryProgram program("Vessa");
  program.Insert(KCL_SECTION_SOURCE, source.data(), source.size());
  program.Compile(KCL_TYPE_OPENCL, "-x clc++", KCL_TYPE_LLVMIR_BINARY);
  size_t size = 0;
  const void* data =
      kclExtractSection(program.compiler(), program.binary(), &size, KCL_SECTION_LLVMIR, nullptr);
  return {static_cast<const char*>(data), size};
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
  std::vector<int> out = {5, 7, 0};
  const std::string program = linkedUnits({moduleOf(sources[0]), moduleOf(sources[1])});
  wave::Executable(wave::Language::LlvmIr, program, {wave::Chip::Vessa}).run("run", {{1}, {1}}, {out});
  EXPECT_EQ(out[2], 7 + 107);
}

// The names tell the units which of several functions is meant.
TEST(Cplusplus, LinkedProgramsCallEachOthersOverloadsAndMembers) {
  const std::string shared = R"(
    namespace shapes {
    struct Box {
      int width, height;
      Box(int side);
      Box(int w, int h);
      Box(const Box& other);
      ~Box();
      int size() const;
      int size(int border);
      static int count(global int* boxes);
      Box& operator+=(const Box& other);
      operator float() const;
    };
    Box operator*(const Box& box, int times);
    }
    int kind(int); int kind(uint); int kind(float4); int kind(global int*); int kind(local int*);
    int kind(const shapes::Box&); int kind(const shapes::Box*);
    int home(int); int home(char);)";
  const std::string caller = shared + R"(
    int home(int i) { return i * 2; }
    int home(char c) { return c * 3; }
    kernel void run(global int* out) {
      local int shared[1];
      shapes::Box a(3), b(4, 5);
      out[0] = a.size() * 100 + b.size(1);
      a += b;
      shapes::Box c = a * 2;
      out[1] = c.width * 100 + c.height;
      out[2] = int(float(c) * 10);
      out[3] = shapes::Box::count(out);
      out[4] = kind(1) + kind(2u) * 10 + kind((float4)(3)) * 100;
      out[4] += kind(out) * 1000 + kind(shared) * 10000 + kind(c) * 100000;
      out[5] = kind(&c);
    })";
  const std::string definitions = shared + R"(
    namespace shapes {
    Box::Box(int side) : width(side), height(side) {}
    Box::Box(int w, int h) : width(w), height(h) {}
    Box::Box(const Box& other) : width(other.width + 1), height(other.height) {}
    Box::~Box() { width = height = -1; }
    int Box::size() const { return width * height; }
    int Box::size(int border) { return (width + border) * (height + border); }
    int Box::count(global int* boxes) { return boxes[0] > 0 ? 77 : 0; }
    Box& Box::operator+=(const Box& other) { width += other.width, height += other.height; return *this; }
    Box::operator float() const { return width / 4.0f; }
    Box operator*(const Box& box, int times) { return Box(box.width * times, box.height * times); }
    }
    int kind(int) { return home(1) - 1; }
    int kind(uint) { return home((char)1) - 1; }
    int kind(float4) { return 3; }
    int kind(global int*) { return 4; }
    int kind(local int*) { return 5; }
    int kind(const shapes::Box&) { return 6; }
    int kind(const shapes::Box* box) { return box->width + 7; })";
  const std::string program = linkedUnits({moduleOf(caller), moduleOf(definitions)});
  for (const wave::Chip chip : {wave::Chip::Vessa, wave::Chip::Brimmel}) {
    std::vector<int> out(6);
    wave::Executable(wave::Language::LlvmIr, program, {chip}).run("run", {{1}, {1}}, {out});
    EXPECT_EQ(out, (std::vector{930, 1416, 35, 77, 654321, 21}));
  }
}

}  // namespace
