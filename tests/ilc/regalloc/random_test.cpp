#include <cstdlib>

#include "../random_program.h"
#include "compile.h"

namespace ilc {
namespace {

TEST(Allocation, KeepsWhatRandomProgramsCompute) {
  constexpr int32_t kRegisters[] = {124, 16, 8, 32};
  const char* const wanted = std::getenv("KCL_RANDOM_PROGRAMS");
  const uint32_t count = wanted ? static_cast<uint32_t>(std::atoi(wanted)) : 100;
  std::vector<uint32_t> memory(4 * 64);
  for (uint32_t i = 0; i < memory.size(); ++i) memory[i] = i * 2654435761u;
  for (uint32_t seed = 1; seed <= count && !testing::Test::HasFailure(); ++seed) {
    SCOPED_TRACE("seed " + std::to_string(seed));
    kivil::ProgramReader::Options options;
    options.keepCalls = seed % 2;
    KivilProgram program(RandomProgram(seed).Write(), sc::SCCHIP_LARROW, options);
    SetOptions(program.graph, seed % 3 == 0);
    CompileForGroups(
        program, {kRegisters[seed / 2 % 4], seed % 7 < 4 ? 4 : 0},
        [&](Interp& interp) { interp.uavs[0] = Bytes(memory); }, seed % 5 < 3);
  }
}

}  // namespace
}  // namespace ilc
