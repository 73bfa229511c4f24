// Random programs compute the same behind each step.
#include "../steps.h"

#include <gtest/gtest.h>

#include <cstdlib>

#include "../il2ir/run.h"
#include "../random_program.h"
#include "../ssa/registers.h"
#include "ilc/ssa/leave_ssa.h"

namespace ilc {
namespace {

class Steps : public testing::TestWithParam<sc::TargetChip> {};

TEST_P(Steps, LeaveRandomProgramsTheirNumbers) {
  const char* const wanted = std::getenv("KCL_RANDOM_PROGRAMS");
  const int count = wanted ? std::atoi(wanted) : 100;
  std::vector<uint32_t> memory(4 * 64);
  for (uint32_t i = 0; i < memory.size(); ++i) memory[i] = i % 5 == 0 ? i % 3 : i * 0x85EBCA6B >> (i % 29);
  for (int seed = 1; seed <= count && !testing::Test::HasFailure(); ++seed) {
    const std::string text = RandomProgram(static_cast<uint32_t>(seed) * 0x9E3779B1).Write();
    SCOPED_TRACE("seed " + std::to_string(seed) + "\n" + text);
    kivil::ProgramReader::Options options;
    options.keepCalls = seed % 2;
    try {
      KivilProgram program(text, GetParam(), options);
      ASSERT_EQ(program.error, 0);
      SetOptions(program.graph, seed % 3 == 0);
      const auto run = [&] {
        Interp interp(program.graph.get());
        interp.uavs[0] = Bytes(memory);
        interp.Run({});
        return Numbers<uint32_t>(interp.uavs[0]);
      };
      const std::vector<uint32_t> expected = run();
      RunOptimiser(program.graph.get(), [&](const Step& step) {
        if (testing::Test::HasFailure()) return;
        EXPECT_EQ(run(), expected) << "behind " << step.name;
      });
      if (GetParam() != sc::SCCHIP_LARROW) continue;
      LeaveSSA(program.graph.get());
      PutOnRegisters(program.graph.get());
      EXPECT_EQ(run(), expected) << "on registers";
    } catch (const sc::CompileError& failure) {
      ADD_FAILURE() << "error " << failure.code;
    } catch (const std::exception& failure) {
      ADD_FAILURE() << failure.what();
    }
  }
}

INSTANTIATE_TEST_SUITE_P(Chips, Steps, testing::Values(sc::SCCHIP_VESSA, sc::SCCHIP_LARROW),
                         [](const auto& chip) { return std::string(sc::FactsOf(chip.param).name); });

}  // namespace
}  // namespace ilc
