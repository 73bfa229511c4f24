// Random programs compute the same behind the steps.
#include "../steps.h"

#include <gtest/gtest.h>

#include <cstdlib>

#include "../il2ir/run.h"
#include "../random_program.h"
#include "../ssa/registers.h"
#include "ilc/ssa/leave_ssa.h"

namespace ilc {
namespace {

class Steps : public testing::TestWithParam<sc::TargetChip> {
 protected:
  Steps() : memory_(4 * 64) {
    for (uint32_t i = 0; i < memory_.size(); ++i)
      memory_[i] = i % 5 == 0 ? i % 3 : i * 0x85EBCA6B >> (i % 29);
  }

  std::vector<uint32_t> Run(KivilProgram& program) const {
    Interp interp(program.graph.get());
    interp.uavs[0] = Bytes(memory_);
    interp.Run({});
    return Numbers<uint32_t>(interp.uavs[0]);
  }

  // Looks behind each step, or only behind all of them. Returns the name of what went wrong, or null.
  const char* FindFault(const std::string& text, int seed, bool behindEach) const {
    kivil::ProgramReader::Options options;
    options.keepCalls = seed % 2;
    KivilProgram program(text, GetParam(), options);
    if (program.error != 0) return "translation";
    SetOptions(program.graph, seed % 3 == 0);
    const std::vector<uint32_t> expected = Run(program);
    const char* fault = nullptr;
    RunOptimiser(program.graph.get(), [&](const Step& step) {
      if (behindEach && !fault && Run(program) != expected) fault = step.name;
    });
    if (fault) return fault;
    if (Run(program) != expected) return "some step";
    if (GetParam() == sc::SCCHIP_VESSA) return nullptr;
    LeaveSSA(program.graph.get());
    PutOnRegisters(program.graph.get());
    return Run(program) == expected ? nullptr : "registers";
  }

 private:
  std::vector<uint32_t> memory_;
};

TEST_P(Steps, LeaveRandomProgramsTheirNumbers) {
  const char* const wanted = std::getenv("KCL_RANDOM_PROGRAMS");
  const int count = wanted ? std::atoi(wanted) : 200;
  for (int seed = 1; seed <= count && !HasFailure(); ++seed) {
    const std::string text = RandomProgram(static_cast<uint32_t>(seed) * 0x9E3779B1).Write();
    try {
      if (FindFault(text, seed, false))
        ADD_FAILURE() << FindFault(text, seed, true) << " changes program " << seed << "\n" << text;
    } catch (const sc::CompileError& failure) {
      ADD_FAILURE() << "error " << failure.code << " in program " << seed << "\n" << text;
    } catch (const std::exception& failure) {
      ADD_FAILURE() << failure.what() << " in program " << seed << "\n" << text;
    }
  }
}

INSTANTIATE_TEST_SUITE_P(Chips, Steps, testing::Values(sc::SCCHIP_VESSA, sc::SCCHIP_LARROW, sc::SCCHIP_ZINDAR),
                         [](const auto& chip) { return std::string(sc::FactsOf(chip.param).name); });

}  // namespace
}  // namespace ilc
