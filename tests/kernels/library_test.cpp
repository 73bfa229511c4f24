/*
 * Compiles each kernel of the corpus through LibraryProgram and checks the device code in two
 * ways. Some tests hand it to RunKernel, whose empty string means that the results agree; the
 * others compare the bytes of compilations that must not differ. The parameterised tests take one
 * kernel each, while the last test walks the corpus itself.
 */
#include "kernels/library.h"

#include <gtest/gtest.h>

#include <future>

#include "kernels/compile.h"

// The kernels, compiled as a runtime does it: through the library's interface.

namespace {

// Of the chips that the library's table has for HSAIL.
constexpr const char* kChips[] = {"Vessa", "Sabrel"};

struct Library : testing::TestWithParam<CorpusKernel> {};
INSTANTIATE_TEST_SUITE_P(Kernels, Library, testing::ValuesIn(kCorpus),
                         [](const auto& info) { return info.param.name; });

TEST_P(Library, CompilesKernelsThatCompute) {
  const CorpusKernel& kernel = GetParam();
  const std::string text = kernel.Text();
  for (int chip = 0; chip < 2; ++chip) {
    SCOPED_TRACE(kChips[chip]);
    const std::vector<uint8_t> code =
        LibraryProgram(text, kChips[chip]).DeviceCode(std::string("&") + kernel.name);
    // The chip's number is counted from SCCHIP_VESSA, so kChips must keep the order of TargetChip:
    // 0 is Vessa and 1 is Sabrel.
    EXPECT_EQ(RunKernel(code, static_cast<TargetChip>(SCCHIP_VESSA + chip), kernel.launch()), "");
  }
}

TEST_P(Library, CompilesForBrimmelsInstructionSet) {
  const CorpusKernel& kernel = GetParam();
  LibraryProgram program(kernel.Text(), "Brimmel");
  EXPECT_EQ(RunKernel(program.DeviceCode(std::string("&") + kernel.name), SCCHIP_BRIMMEL, kernel.launch()),
            "");
}

TEST_P(Library, GivesEqualCodeForTextAndBrig) {
  LibraryProgram text(GetParam().Text(), "Sabrel"), brig("Sabrel");
  // The second program gets no text: its four sections come from the first one's binary, and all
  // are in place before Compile.
  for (const kclSection section : {KCL_SECTION_BRIG_CODE, KCL_SECTION_BRIG_DIRECTIVES,
                                   KCL_SECTION_BRIG_OPERANDS, KCL_SECTION_BRIG_STRTAB}) {
    size_t size = 0;
    const void* data = kclExtractSection(text.compiler(), text.binary(), &size, section, nullptr);
    brig.Insert(section, data, size);
  }
  brig.Compile(KCL_TYPE_HSAIL_BINARY);
  const std::string name = std::string("&") + GetParam().name;
  EXPECT_TRUE(brig.DeviceCode(name) == text.DeviceCode(name));
}

// Also when two threads compile at the same time.
TEST(Library, GivesEqualCodeForEqualText) {
  for (const CorpusKernel& kernel : kCorpus) {
    SCOPED_TRACE(kernel.name);
    const std::string text = kernel.Text(), name = std::string("&") + kernel.name;
    const auto compile = [&] { return LibraryProgram(text, "Sabrel").DeviceCode(name); };
    const std::vector<uint8_t> first = compile();
    std::future<std::vector<uint8_t>> others[2];
    // std::launch::async starts a thread for each compilation instead of deferring it to get().
    // The lambda holds text and name by reference, so both futures are collected before the round
    // ends.
    for (auto& other : others) other = std::async(std::launch::async, compile);
    for (auto& other : others) EXPECT_TRUE(other.get() == first);
  }
}

}  // namespace
