#include <gtest/gtest.h>

#include "hsail_asm/container.h"
#include "sc/brig/passes.h"
#include "sc/driver/pass_list.h"
#include "sc/emit/program.h"
#include "sc/interp.h"
#include "sc/lower/arithmetic.h"
#include "sc/lower/random_flow.h"

using namespace sc;

// Programs with scalar arithmetic and branches of the whole wave go through all steps of a compile, and their
// device code runs in the wave executor.

namespace {

constexpr TargetChip kChips[] = {SCCHIP_VESSA, SCCHIP_SABREL, SCCHIP_BRIMMEL};

// A program that has a buffer's descriptor in s0:16.
class DeviceProgram {
 public:
  DeviceProgram(TargetChip chip, const std::string& text, uint32_t schedulerStrategy = 0)
      : program_(chip, text) {
    CompilerBase& compiler = program_.compiler.compiler;
    program_.compiler.state.schedulerStrategy = schedulerStrategy;
    BuildSSA(compiler.cfg);
    compiler.passArena.ReleaseInternal();
    if (!compiler.cfg->structured) compiler.SwitchOffStructuredPasses();
    HSAIL_ASM::BrigContainer none;
    PassState state{&none, 0};
    RunPasses(compiler, state);
    const auto* words = static_cast<const uint32_t*>(program_.info->objectHeader);
    program_.code.assign(words, words + program_.info->codeLength / 4);
  }

  // Returns what the waves leave in the buffer, an element for each lane. start(wave, number) gives each wave
  // its other inputs.
  template <class T, class Start>
  std::vector<T> Run(uint32_t waves, uint32_t lanes, Start start) {
    std::vector<T> results(waves * lanes);
    wave::Machine machine;
    const uint64_t buffer = machine.addBuffer(results.data(), results.size() * sizeof(T), "results");
    uint32_t started = 0;
    machine.maxSteps = 1'000'000;
    machine.onStart = [&](wave::Wave& w) {
      program_.compiler->target->EncodeImmediateBuffer(w.scalar, buffer, false, 0);
      start(w, started++);
    };
    machine.run(program_.Kernel(), {{waves * lanes, 1, 1}, {lanes, 1, 1}});
    return results;
  }

 private:
  Program program_;
};

// ---- arithmetic on scalar registers ----

// By s6, or by a constant.
template <class T>
void CheckScalar(const std::string& opcode, const T* constant, const std::vector<std::pair<T, T>>& pairs,
                 T (*expected)(T, T)) {
  const std::string width = sizeof(T) == 8 ? ":8" : "";
  const std::string operation = "st1" + width + " = " + opcode + " s4" + width + ", " +
                                (constant ? Immediate(*constant) : "s6" + width);
  const std::string text = "B0 -> B1\n s0:16 = init_opnd\n s4" + width + " = init_opnd\n s6" + width +
                           " = init_opnd\n v2 = sys_input\nB1 -> B2\n " + operation +
                           "\n buffer_store_dword" + (sizeof(T) == 8 ? "x2" : "") + " v2, st1" + width +
                           ", s0:16, #0\nB2\n";
  for (TargetChip chip : kChips) {
    const auto waves = static_cast<uint32_t>(pairs.size());
    const std::vector<T> results = DeviceProgram(chip, text).Run<T>(waves, 1, [&](wave::Wave& w, uint32_t i) {
      kcl::storeAs(&w.scalar[4], pairs[i].first);
      kcl::storeAs(&w.scalar[6], pairs[i].second);
      w.vector[2][0] = static_cast<uint32_t>(i * sizeof(T));
    });
    for (size_t i = 0; i < pairs.size(); ++i)
      ASSERT_EQ(results[i], expected(pairs[i].first, pairs[i].second))
          << operation << " with " << pairs[i].first << ", " << pairs[i].second << " on chip " << chip;
  }
}

template <class T>
void CheckScalar(const std::string& opcode, T (*expected)(T, T), T (*byVariable)(T, T) = nullptr) {
  CheckScalar<T>(opcode, nullptr, Pairs<T>(), byVariable ? byVariable : expected);
  for (int divisor : {0, 1, 3, 7, 8, 14, 641, -1, -8}) {
    const auto constant = static_cast<T>(divisor);
    std::vector<std::pair<T, T>> pairs;
    for (const T n : Numbers<T>()) pairs.emplace_back(n, constant);
    CheckScalar<T>(opcode, &constant, pairs, expected);
  }
}

TEST(LoweredOnDevice, DividesUniformWords) {
  CheckScalar<uint32_t>("s_div_u32", Divide);
  CheckScalar<int32_t>("s_div_i32", Divide);
  CheckScalar<uint32_t>("s_mod_u32", Remainder);
  CheckScalar<int32_t>("s_mod_i32", Remainder, ScalarRemainder);
}

TEST(LoweredOnDevice, DividesAndMultipliesUniformLongs) {
  CheckScalar<uint64_t>("s_div_u64", Divide);
  CheckScalar<int64_t>("s_div_i64", Divide);
  CheckScalar<uint64_t>("s_mul_u64", [](uint64_t a, uint64_t b) { return a * b; });
}

// ---- control flow ----

constexpr uint32_t kLanes = 64;

std::vector<uint32_t> ResultsOfEachAlone(const std::string& text) {
  TestCompiler c;
  SCCFG* cfg = ParseIR(c.compiler, text);
  BuildSSA(cfg);
  IRMemory memory;
  const uint64_t out = memory.Allocate(4 * kLanes);
  IRGroup group(*cfg, memory, kLanes);
  for (uint32_t i = 0; i < kLanes; ++i)
    group.vgprs[i] = {static_cast<uint32_t>(out), static_cast<uint32_t>(out >> 32), i};
  group.Run();
  return memory.Get<uint32_t>(out, kLanes);
}

// Not every chip has flat addresses.
std::string StoringToBuffer(std::string text) {
  text.insert(text.find('\n') + 1, " s0:16 = init_opnd\n");
  return text.substr(0, text.rfind("flat_store_dword")) + "buffer_store_dword vt91, vt90, s0:16, #0\n";
}

void CheckFlow(uint32_t seed, bool structured) {
  const std::string text = RandomFlow(seed, structured).Text();
  const std::vector<uint32_t> expected = ResultsOfEachAlone(text);
  constexpr uint32_t kStrategies[] = {0, 2, 3};  // search, few registers, latency
  for (uint32_t i = 0; i < std::size(kChips); ++i) {
    DeviceProgram program(kChips[i], StoringToBuffer(text), kStrategies[(seed + i) % 3]);
    const auto start = [](wave::Wave& w, uint32_t) {
      for (uint32_t lane = 0; lane < kLanes; ++lane) w.vector[0][lane] = 0, w.vector[2][lane] = lane;
    };
    ASSERT_EQ(program.Run<uint32_t>(1, kLanes, start), expected) << "on chip " << kChips[i] << "\n" << text;
  }
}

TEST(LoweredOnDevice, LanesGoTheirOwnWays) {
  for (bool structured : {true, false})
    for (uint32_t seed = 0; seed < 15 && !HasFailure(); ++seed) {
      SCOPED_TRACE(seed);
      CheckFlow(seed, structured);
    }
}

}  // namespace
