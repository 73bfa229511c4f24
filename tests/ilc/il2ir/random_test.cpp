// Random programs compute on each chip what the interpreter does.
#include <gtest/gtest.h>

#include <cstdlib>

#include "../bridge/device.h"
#include "../random_program.h"
#include "run.h"

namespace ilc {
namespace {

TEST(RandomPrograms, ComputeOnEachChipWhatTheInterpreterDoes) {
  const char* const wanted = std::getenv("KCL_RANDOM_PROGRAMS");
  const int count = wanted ? std::atoi(wanted) : 60;
  std::vector<uint32_t> memory(4 * 128);
  for (uint32_t i = 0; i < memory.size(); ++i) memory[i] = i % 5 == 0 ? i % 3 : i * 0x85EBCA6B >> (i % 29);
  for (int seed = 1; seed <= count && !HasFailure(); ++seed) {
    const std::string text = RandomProgram(static_cast<uint32_t>(seed) * 0x9E3779B1).Write();
    SCOPED_TRACE("seed " + std::to_string(seed) + "\n" + text);
    constexpr sc::TargetChip kChips[] = {sc::SCCHIP_VESSA, sc::SCCHIP_SABREL, sc::SCCHIP_BRIMMEL};
    kivil::ProgramReader::Options options;
    options.keepCalls = seed % 2;
    DeviceClient client;
    client.optimisation = seed / 6 % 3;
    // Registers are spilled, but not the arguments of calls.
    if (client.optimisation > 0 && !options.keepCalls && seed % 7 == 0) client.vectorRegisters = 24;
    try {
      KivilProgram program(text, kChips[seed % 3], options);
      const std::vector<uint32_t> expected = program.Run(memory, 2);
      DeviceProgram device(program.graph, client);
      device.uavs[0] = Bytes(memory);
      device.Run({2, 1, 1});
      EXPECT_EQ(Numbers<uint32_t>(device.uavs[0]), expected);
    } catch (const sc::CompileError& failure) {
      ADD_FAILURE() << "error " << failure.code;
    } catch (const std::exception& failure) {
      ADD_FAILURE() << failure.what();
    }
  }
}

}  // namespace
}  // namespace ilc
