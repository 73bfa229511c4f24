// Templates that one source declares with `export` and another defines. Both are compiled by themselves and
// linked; only the first is told where to look for the definitions.
#include <gtest/gtest.h>

#include <algorithm>

#include "e2l/e2l.h"
#include "frontend/driver/settings.h"
#include "linked_units.h"
#include "runtime.h"

namespace {

const std::string kShared = R"(
  export template <class T> T smoothed(global const T* data, int i, int count);
  export template <class T> class Filter {
   public:
    explicit Filter(float weight);
    void add(T value);
    T result() const;
   private:
    T sum;
    float weight;
  };)";

const std::string kCaller = kShared + R"(
  struct Sample {
    float height, width;
    Sample scaled(float by) const { Sample s = {height * by, width * by}; return s; }
  };
  Sample operator+(Sample a, Sample b) { Sample s = {a.height + b.height, a.width + b.width}; return s; }
  void clear(Sample& s) { s.height = s.width = 0; }

  kernel void run(global Sample* data, global Sample* out, int count) {
    int i = get_global_id(0);
    Filter<Sample> filter(0.5f);
    filter.add(smoothed(data, i, count));
    filter.add(data[i]);
    out[i] = filter.result();
  })";

const std::string kDefinitions = kShared + R"(
  constant float table[] = {WEIGHTS};
  static int clamped(int i, int count) { return i < 0 ? 0 : i < count ? i : count - 1; }
  static float doubled(float x);

  export template <class T> T smoothed(global const T* data, int i, int count) {
    T sum = data[i].scaled(table[0]);
    for (int k = 1; k < 3; ++k)
      sum = sum + data[clamped(i - k, count)].scaled(table[k]) + data[clamped(i + k, count)].scaled(table[k]);
    return sum;
  }
  template <class T> Filter<T>::Filter(float weight) : weight(doubled(weight)) { clear(sum); }
  template <class T> void Filter<T>::add(T value) { sum = sum + value.scaled(weight); }
  template <class T> T Filter<T>::result() const { return sum; }

  static float doubled(float x) { return 2 * x; })";

const std::vector<std::string> kMacros = {"-DWEIGHTS=0.5f, 0.2f, 0.05f"};

std::string moduleOf(const std::string& source, std::vector<std::string> words,
                     const std::vector<fe::a_secondary_source>& others = {}) {
  words.insert(words.end(), {"--emit=llvmbc", "--opencl=1.2", "--march=gpu", "--c++"});
  diz2llvm::FrontEndCommand command{words, "test.cl", source};
  command.changeSettings = [] { fe::settings.export_template_allowed = true; };
  command.secondarySources = others;
  std::string module, log;
  EXPECT_EQ(diz2llvm::openclFrontEnd(command, module, log), 0) << log;
  EXPECT_EQ(log, "");
  return module;
}

struct Sample {
  float height, width;
};

Sample weighted(Sample sum, Sample sample, float by) {
  return {sum.height + sample.height * by, sum.width + sample.width * by};
}

TEST(ExportedTemplates, AreMadeByTheSourceThatCallsThem) {
  const std::string program = linkedUnits(
      {moduleOf(kCaller, {}, {{"definitions.cl", kDefinitions, kMacros}}), moduleOf(kDefinitions, kMacros)});
  std::vector<Sample> data;
  for (int i = 0; i < 8; ++i) data.push_back({float(i * i), 10.0f - i});
  const int count = data.size();
  for (const wave::Chip chip : {wave::Chip::Vessa, wave::Chip::Brimmel}) {
    std::vector<Sample> out(data.size());
    wave::Executable(wave::Language::LlvmIr, program, {chip}).run("run", {{8}, {4}}, {data, out, count});
    for (int i = 0; i < count; ++i) {
      Sample expected = weighted({0, 0}, data[i], 1.5f);
      for (const auto& [distance, weight] : {std::pair(1, 0.2f), {2, 0.05f}})
        for (const int sign : {-1, 1})
          expected = weighted(expected, data[std::clamp(i + sign * distance, 0, count - 1)], weight);
      EXPECT_NEAR(out[i].height, expected.height, 1e-4) << i;
      EXPECT_NEAR(out[i].width, expected.width, 1e-4) << i;
    }
  }
}

// The first source calls a template of the second, which calls one of the third and one of the first. All
// know the same class.
TEST(ExportedTemplates, CallEachOther) {
  const std::string shared = R"(
    namespace geometry {
    struct Vec {
      float x, y;
      float dot(Vec other) const { return x * other.x + y * other.y; }
    };
    inline Vec operator+(Vec a, Vec b) { Vec sum = {a.x + b.x, a.y + b.y}; return sum; }
    }
    namespace tools {
    export template <class T> T total(global const T* data, int count);
    export template <class T, class Function> T mapped(T x, Function f);
    export template <class T> struct Pair {
      T first, second;
      export template <class Function> T joined(Function f) const;
    };
    export template <class T> T twice(T x);
    })";
  const std::string sources[] = {shared + R"(
    export template <class T> T tools::twice(T x) { return x + x; }
    struct Longer {
      geometry::Vec operator()(geometry::Vec a, geometry::Vec b) const { return a.dot(a) < b.dot(b) ? b : a; }
    };
    kernel void run(global geometry::Vec* data, int count) {
      tools::Pair<geometry::Vec> pair = {tools::total(data, count), data[0]};
      data[0] = pair.joined(Longer());
    })",
                                 shared + R"(
    using geometry::Vec;
    static Vec offset() { Vec one = {1, 1}; return one; }
    struct Halved { Vec operator()(Vec v) const { v.x /= 2; v.y /= 2; return v; } };
    namespace tools {
    export template <class T> T total(global const T* data, int count) {
      Vec sum = offset();
      for (int i = 0; i < count; ++i) sum = sum + mapped(data[i], Halved());
      return twice(sum);
    }
    })",
                                 shared + R"(
    export template <class T, class Function> T tools::mapped(T x, Function f) { return f(x); }
    template <class T> template <class Function> T tools::Pair<T>::joined(Function f) const {
      return f(first, second);
    })"};
  const std::vector<fe::a_secondary_source> others = {{"second.cl", sources[1], {}},
                                                      {"third.cl", sources[2], {}}};
  const std::string program =
      linkedUnits({moduleOf(sources[0], {}, others), moduleOf(sources[1], {}), moduleOf(sources[2], {})});
  for (const wave::Chip chip : {wave::Chip::Vessa, wave::Chip::Brimmel}) {
    std::vector<float> data = {1, 2, 3, 4, 5, 6};
    wave::Executable(wave::Language::LlvmIr, program, {chip}).run("run", {{1}, {1}}, {data, 3});
    EXPECT_EQ(data[0], 2 * (1 + 4.5f));
    EXPECT_EQ(data[1], 2 * (1 + 6));
  }
}

// Only the source that asks for a kernel knows its name.
TEST(ExportedTemplates, MayBeKernels) {
  const std::string shared = "export template <class T> kernel void scale(global T* data, int times);\n";
  const std::string caller =
      shared + "template __attribute__((mangled_name(scale_int))) kernel void scale(global int*, int);\n";
  const std::string definition = shared + R"(
    static int squared(int x) { return x * x; }
    export template <class T> kernel void scale(global T* data, int times) {
      data[get_global_id(0)] *= squared(times);
    })";
  const std::string program =
      linkedUnits({moduleOf(caller, {}, {{"b.cl", definition, {}}}), moduleOf(definition, {})});
  std::vector<int> data = {1, 2, 3};
  wave::Executable(wave::Language::LlvmIr, program, {wave::Chip::Vessa})
      .run("scale_int", {{3}, {3}}, {data, 3});
  EXPECT_EQ(data, (std::vector{9, 18, 27}));
}

}  // namespace
