/*
 * Compiles one random program for each seed and compares what it computes after every step. Chip,
 * options, way of grouping and number of registers all follow from the seed, so the number in the
 * trace is enough to repeat a case.
 */
#include <cstdlib>

#include "../random_program.h"
#include "compile.h"

namespace ilc {
namespace {

TEST(Allocation, KeepsWhatRandomProgramsCompute) {
  constexpr sc::TargetChip kChips[] = {sc::SCCHIP_DRALL, sc::SCCHIP_TARSK, sc::SCCHIP_LARROW,
                                       sc::SCCHIP_ZINDAR};
  // Groups that hang together want many at once.
  constexpr int32_t kRegisters[] = {124, 8, 32, 16};
  const char* const wanted = std::getenv("KCL_RANDOM_PROGRAMS");
  // Text that isn't a number counts as 0, and then no program is run.
  const uint32_t count = wanted ? static_cast<uint32_t>(std::atoi(wanted)) : 60;
  std::vector<uint32_t> memory(4 * 64);
  for (uint32_t i = 0; i < memory.size(); ++i) memory[i] = i * 2654435761u;
  // Starts at 1 because RandomProgram can't use 0, and stops at the first seed that fails.
  for (uint32_t seed = 1; seed <= count && !testing::Test::HasFailure(); ++seed) {
    SCOPED_TRACE("seed " + std::to_string(seed));
    kivil::ProgramReader::Options options;
    options.keepCalls = seed % 2;
    const bool hasGroupMemory = kChips[seed % 4] >= sc::SCCHIP_LARROW;
    KivilProgram program(RandomProgram(seed, hasGroupMemory).Write(), kChips[seed % 4], options);
    SetOptions(program.graph, seed % 3 == 0);
    // The chip changes with each seed, the grouping with every fourth and the registers with every
    // twentieth. Seed 27 has 27 / 4 % 5 = 1, which is Packed, and 27 / 20 % 2 * 2 = 2, which is 32
    // registers; packed groups only get 124 or 32.
    const auto groups = static_cast<Groups>(seed / 4 % 5);
    const bool isPacked = groups == Groups::Packed;
    const RegisterFile file = {kRegisters[isPacked ? seed / 20 % 2 * 2 : seed / 20 % 4], isPacked ? 4 : 0};
    CompileAndCompare(program, file, groups, [&](Interp& interp) { interp.uavs[0] = Bytes(memory); });
  }
}

}  // namespace
}  // namespace ilc
