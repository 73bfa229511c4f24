// Templates that one source declares with `export` and another defines. Both are compiled by themselves and linked;
// only the first is told where to look for the definitions.
#include <gtest/gtest.h>

#include <cmath>

#include "e2l/e2l.h"
#include "frontend/driver/settings.h"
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
  const std::string modules[] = {moduleOf(kCaller, {}, {{"definitions.cl", kDefinitions, kMacros}}),
                                 moduleOf(kDefinitions, kMacros)};
  std::vector<Sample> data;
  for (int i = 0; i < 8; ++i) data.push_back({float(i * i), 10.0f - i});
  for (const wave::Chip chip : {wave::Chip::Vessa, wave::Chip::Brimmel}) {
    LibraryProgram programs[] = {LibraryProgram("Vessa"), LibraryProgram("Vessa")};
    for (int i = 0; i < 2; ++i) programs[i].Insert(KCL_SECTION_LLVMIR, modules[i].data(), modules[i].size());
    kclBinary* other = programs[1].binary();
    ASSERT_EQ(
        kclLink(programs[0].compiler(), programs[0].binary(), 1, &other, KCL_TYPE_LLVMIR_BINARY, "", nullptr),
        KCL_SUCCESS);
    size_t size = 0;
    const void* linked =
        kclExtractSection(programs[0].compiler(), programs[0].binary(), &size, KCL_SECTION_LLVMIR, nullptr);

    std::vector<Sample> out(data.size());
    const int count = data.size();
    wave::Executable(wave::Language::LlvmIr, {static_cast<const char*>(linked), size}, {chip})
        .run("run", {{8}, {4}}, {data, out, count});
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

}  // namespace
