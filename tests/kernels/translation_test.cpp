#include <gtest/gtest.h>

#include "hsail_asm/parser.h"
#include "hsail_asm/validator.h"
#include "kernels/corpus.h"
#include "sc/brig/hsail.h"

using namespace sc;

// The validator accepts the kernels, and they compute the right numbers as the compiler's first stage leaves
// them. What goes wrong later is the fault of a later pass.

namespace {

struct Translation : testing::TestWithParam<CorpusKernel> {};
INSTANTIATE_TEST_SUITE_P(Kernels, Translation, testing::ValuesIn(kCorpus),
                         [](const auto& info) { return info.param.name; });

TEST_P(Translation, IsValid) {
  HSAIL_ASM::BrigContainer program;
  std::string errors;
  ASSERT_TRUE(HSAIL_ASM::assemble(GetParam().Text(), program, &errors)) << errors;
  HSAIL_ASM::Validator validator(program);
  EXPECT_TRUE(validator.validate()) << validator.getErrorMsg();
}

TEST_P(Translation, Computes) {
  HsailProgram program(GetParam().Text());
  program.BuildGraph(true);
  const KernelLaunch launch = GetParam().launch();
  std::vector<uint64_t> addresses;
  for (const KernelArgument& argument : launch.arguments)
    addresses.push_back(argument.IsBuffer() ? program.memory.Put(argument.bytes) : 0);
  program.RunGrid({launch.size, launch.group}, launch.ArgumentSegment(addresses));
  for (size_t i = 0; i < addresses.size(); ++i) {
    const KernelArgument& argument = launch.arguments[i];
    if (!argument.IsBuffer()) continue;
    const uint8_t* actual = program.memory.At(addresses[i], argument.bytes.size());
    EXPECT_EQ(argument.Differences(actual), "") << "argument " << i;
  }
}

}  // namespace
