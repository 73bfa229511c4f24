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

void CheckFlow(const std::string& text, uint32_t seed) {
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

// Whose lanes wait takes most scalar registers.
TEST(LoweredOnDevice, IfsNestDeeply) {
  constexpr int kDepth = 48;
  std::string text = "B0 -> B1\n v0:8 = init_opnd\n v2 = sys_input\n vt1 = v_mov_b32 #0\n";
  std::string ends;
  for (int i = 1; i <= kDepth; ++i) {
    const auto name = [i](int part) { return "B" + std::to_string(part * 100 + i); };
    const std::string number = std::to_string(i);
    text += "B" + number + " -> " + name(1) + "\n b9 = v_cmp_u32.ne v2, #" + number + "\n" + name(1) +
            " -> " + name(2) + ", " + name(3) + "  if exit " + name(4) + "\n if_th_bit1 b9\n" + name(2) +
            " -> B" + std::to_string(i + 1) + "\n vt1 = v_add_i32 vt1, #" + number + "\n";
    ends = name(3) + " -> " + name(4) + "\n vt1 = v_mul_lo_u32 vt1, #3\n" + name(4) + " -> " +
           (i == 1 ? "B999" : "B" + std::to_string(400 + i - 1)) + "\n vt1 = v_xor_b32 vt1, #" + number +
           "\n" + ends;
  }
  text += "B" + std::to_string(kDepth + 1) + " -> B" + std::to_string(400 + kDepth) +
          "\n vt1 = v_xor_b32 vt1, v2\n";
  text += ends + R"(B999
    vt90 = v_mov_b32 vt1
    vt91 = v_lshl_b32 v2, #2
    vt91 = v_add_i32 v0, vt91
    vt92:8 = merge vt91, v0:8[4:4]
    flat_store_dword vt92:8, vt90)";
  for (uint32_t strategy = 0; strategy < 3; ++strategy) CheckFlow(text, strategy);
}

// ---- operations that become control flow ----

// They change ?t1, where ? is v or s.
constexpr const char* kReplaced[] = {
    "vt1:8 = v_div_u64 vt1:8, vt2:8",
    "vt1:8 = v_div_i64 vt1:8, vt2:8",
    "vt1:8 = v_mod_u64 vt1:8, vt2:8",
    "vt1:8 = v_mod_i64 vt1:8, vt2:8",
    "st1:8 = s_div_u64 st1:8, st2:8",
    "st1:8 = s_div_i64 st1:8, st2:8",
    "st3 = s_div_u32 st1:8[0:4], st2:8[0:4]\n st1:8 = merge st3, st3",
    "st3 = s_mod_i32 st1:8[0:4], st2:8[0:4]\n st1:8 = merge st3, st3",
    "vt3 = buffer_load_dword vt5, vt9:16, #0\n vt1:8 = merge vt3, vt3",  // a descriptor of each lane's own
};

// Ifs within each other and a loop. The operation stands at one of the letters.
constexpr const char* kPlaces = R"(B0 -> B1
  s0:16 = init_opnd
  s4 = init_opnd
  v2 = sys_input
  vt8 = v_lshl_b32 v2, #2
  vt7 = v_and_b32 vt8, #4
  vt5 = v_and_b32 vt8, #60
  vt7 = v_add_i32 vt7, s0:16[0:4]
  vt9:16 = merge vt7, s0:16[4:4], s0:16[8:4], s0:16[12:4]
  vt6 = v_and_b32 v2, #7
  b1 = v_cmp_u32.lt vt6, #3
  st5 = s_mov_b32 #0
  st3 = s_mul_i32 s4, #70001
  ?t1:8 = merge st3, s4
  st6 = s_add_i32 s4, #2
  ?t2:8 = merge st6, #0
B1 -> B2, B3  if exit B8
  IF
B2 -> B8
  @a
  ?t1:8 = ?_lshl_b64 ?t1:8, #3
  @b
B3 -> B4
  @c
B4 -> B5, B6  if exit B7
  if_wv_u32.eq s4, #3
B5 -> B7
  @d
B6 -> B7
  @e
  ?t1:8 = ?_lshl_b64 ?t1:8, #5
  @f
B7 -> B8
  @g
B8 -> B9
B9 -> B10  loop footer B13 exit B14
B10 -> B11, B12  break_if stay B12
  if_wv_u32.eq st5, #2
B11 -> B14
  @h
B12 -> B13
  @i
  st5 = s_add_i32 st5, #1
  ?t1:8 = ?_lshl_b64 ?t1:8, #1
  @j
B13 -> B9
B14 -> B15
  @k
B15
  vt7 = v_xor_b32 ?t1:8[0:4], ?t1:8[4:4]
  buffer_store_dword vt8, vt7, s0:16, #0
)";

std::string Replace(std::string text, const std::string& word, const std::string& by) {
  for (size_t at = 0; (at = text.find(word, at)) != std::string::npos; at += by.size())
    text.replace(at, word.size(), by);
  return text;
}

// Waves whose s4 is 0, 1, 2 ...
void CheckWaves(const std::string& text) {
  constexpr uint32_t kWaves = 5, kLanes = 8;
  TestCompiler c;
  SCCFG* cfg = ParseIR(c.compiler, text);
  BuildSSA(cfg);
  IRMemory memory;
  const uint64_t out = memory.Allocate(4 * kWaves * kLanes);
  for (uint32_t i = 0; i < kWaves; ++i) {
    IRGroup group(*cfg, memory, kLanes);
    group.sgprs = {static_cast<uint32_t>(out), static_cast<uint32_t>(out >> 32), ~0u, 0, i};
    for (uint32_t lane = 0; lane < kLanes; ++lane) group.vgprs[lane][2] = i * kLanes + lane;
    group.Run();
  }
  const std::vector<uint32_t> expected = memory.Get<uint32_t>(out, kWaves * kLanes);
  for (TargetChip chip : kChips) {
    const auto start = [](wave::Wave& w, uint32_t i) {
      w.scalar[4] = i;
      for (uint32_t lane = 0; lane < kLanes; ++lane) w.vector[2][lane] = i * kLanes + lane;
    };
    ASSERT_EQ(DeviceProgram(chip, text).Run<uint32_t>(kWaves, kLanes, start), expected)
        << "on chip " << chip << "\n"
        << text;
  }
}

// Behind an if the wave has to find the lanes that took its other side, whatever begins or ends a side.
TEST(LoweredOnDevice, ReplacesOperationsAnywhereInIfsAndLoops) {
  for (const std::string operation : kReplaced)
    for (const std::string test : {"if_wv_u32.lt s4, #3", "if_th_bit1 b1"}) {
      if (operation[0] == 's' && test[3] == 't') continue;  // lanes can't have scalars of their own
      for (char place = 'a'; place <= 'k'; ++place) {
        std::string text = Replace(kPlaces, std::string("@") + place, operation);
        for (char other = 'a'; other <= 'k'; ++other) text = Replace(text, std::string("@") + other, "");
        text = Replace(Replace(text, "IF", test), "?", operation.substr(0, 1));
        CheckWaves(text);
        if (HasFailure()) return;
      }
    }
}

TEST(LoweredOnDevice, LanesGoTheirOwnWays) {
  for (bool structured : {true, false})
    for (uint32_t seed = 0; seed < 15 && !HasFailure(); ++seed) {
      SCOPED_TRACE(seed);
      CheckFlow(RandomFlow(seed, structured).Text(), seed);
    }
}

}  // namespace
