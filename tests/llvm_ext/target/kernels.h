#pragma once
#include <gtest/gtest.h>

#include <string>
#include <vector>

#include "runtime.h"

// Kernels in LLVM IR, compiled for each chip, model and level.
namespace target_test {

// Declares every function that the text calls and neither defines nor declares, with the types of its first
// call.
std::string withDeclarations(const std::string& text);
// "$name" stands for the value of that name. Longer names must come first.
std::string substitute(std::string text, const std::vector<std::pair<std::string, std::string>>& values);
// The kernel "k" with that body. Its work-item's global id is %id.
std::string kernel(const std::string& parameters, const std::string& body);

// Through the whole library.
wave::Executable compile(const std::string& text, const wave::Build& build = {});

struct Generated {
  std::string text;  // HSAIL
  std::string failure;
};
// By the code generator alone, with "-Wb," words.
Generated generate(const std::string& text, bool is64Bit = true, std::vector<std::string> words = {});

// The BRIG image, by the code generator alone.
std::string generateImage(const std::string& text, bool is64Bit);

size_t countOf(const std::string& text, const std::string& part);

class EveryBuild : public testing::TestWithParam<wave::Build> {
 protected:
  bool isLarge() const { return GetParam().model == wave::Model::Large; }
  wave::Executable compile(const std::string& text, const std::string& moreOptions = "") const {
    wave::Build build = GetParam();
    build.options += " " + moreOptions;
    return target_test::compile(text, build);
  }
};

// Each pair of chip, model and level.
std::vector<wave::Build> everyBuild();
std::string nameOf(const testing::TestParamInfo<wave::Build>& build);

#define FOR_EVERY_BUILD(Suite) \
  using Suite = EveryBuild;    \
  INSTANTIATE_TEST_SUITE_P(, Suite, testing::ValuesIn(everyBuild()), target_test::nameOf)

}  // namespace target_test
