#include <gtest/gtest.h>

#include <fstream>
#include <random>
#include <set>

#include "kernels/compile.h"
#include "sc/brig/hsail.h"
#include "source_path.h"

using namespace sc;

// Every arithmetic instruction of HSAIL gives the same as device code and as the program that the translation
// makes. The instructions are those of the parser's corpus.

namespace {

constexpr uint32_t kItems = 64;
constexpr uint32_t kWordsOfItem = 32;

std::vector<std::string> Instructions() {
  std::vector<std::string> instructions;
  for (const char* name : {"arithmetic", "bits", "conversions"}) {
    std::ifstream file(sourcePath("tests/hsail_asm/corpus/") + name + ".hsail");
    for (std::string line; std::getline(file, line);)
      if (line.rfind("  ", 0) == 0 && line.find(';') != std::string::npos)
        instructions.push_back(line.substr(2, line.find(';') - 1));
  }
  return instructions;
}

std::set<std::string> RegistersOf(const std::string& instruction) {
  std::set<std::string> registers;
  for (size_t at = instruction.find('$'); at != std::string::npos; at = instruction.find('$', at + 1))
    registers.insert(instruction.substr(at, 3));
  return registers;
}

// A kernel that loads the instruction's registers from its item's part of a buffer, and stores them again.
std::string KernelAround(const std::string& instruction) {
  std::string load, store;
  uint32_t offset = 0;
  for (const std::string& reg : RegistersOf(instruction)) {
    const char* type = reg[1] == 'q' ? "b128" : reg[1] == 'd' ? "u64" : "u32";
    const uint32_t size = reg[1] == 'q' ? 16 : reg[1] == 'd' ? 8 : 4;
    offset = static_cast<uint32_t>(kcl::alignUp(offset, size));
    const std::string place = ", [$d8+" + std::to_string(offset) + "];\n";
    offset += size;
    if (reg[1] == 'c') {
      load += "ld_global_u32 $s8" + place + "and_b32 $s8, $s8, 1;\ncmp_ne_b1_u32 " + reg + ", $s8, 0;\n";
      store += "cmov_b32 $s8, " + reg + ", 1, 0;\nst_global_u32 $s8" + place;
    } else {
      load += std::string("ld_global_") + type + " " + reg + place;
      store += std::string("st_global_") + type + " " + reg + place;
    }
  }
  return R"(version 0:95:$full:$large;
kernel &k(kernarg_u64 %data) {
  workitemid_u32 $s8, 0;
  mul_u32 $s8, $s8, 128;
  cvt_u64_u32 $d9, $s8;
  ld_kernarg_u64 $d8, [%data];
  add_u64 $d8, $d8, $d9;
)" + load +
         instruction + "\n" + store + "};\n";
}

bool Has(const std::string& text, const char* part) { return text.find(part) != std::string::npos; }

// Random numbers of the type that the instruction reads, which its name ends with.
std::vector<uint32_t> Input(const std::string& instruction) {
  const std::string name = instruction.substr(0, instruction.find(' '));
  const std::string type = name.substr(name.rfind('_'));
  const bool positive = Has(name, "sqrt") || Has(name, "log");
  std::mt19937 random(1);
  std::vector<uint32_t> words(kItems * kWordsOfItem);
  for (size_t i = 0; i < words.size(); ++i) {
    words[i] = random();
    const float any = static_cast<float>(static_cast<int>(words[i] % 3201) - 1600) / 16;
    const float number = positive ? std::fabs(any) + 1 : any;
    const double wide = number;
    if (Has(type, "f16")) words[i] = (words[i] & 0x03ff03ff) | 0x3c003c00;
    if (Has(type, "f32")) std::memcpy(&words[i], &number, sizeof(number));
    if (Has(name, "_b1_f32") && i % 3 == 0) words[i] &= 0x807fffff;  // denormals
    if (Has(type, "f64") && i % 2) std::memcpy(&words[i - 1], &wide, sizeof(wide));
  }
  return words;
}

template <class T>
KernelLaunch LaunchWith(const std::vector<uint32_t>& before, const std::vector<uint32_t>& after,
                        double tolerance) {
  std::vector<T> numbers[2];
  for (int i : {0, 1}) {
    const std::vector<uint32_t>& words = i ? after : before;
    numbers[i].resize(words.size() * 4 / sizeof(T));
    std::memcpy(numbers[i].data(), words.data(), words.size() * 4);
  }
  return KernelLaunch().Buffer(numbers[0], numbers[1], tolerance);
}

// Native operations and fast divisions are nearly right.
double ToleranceOf(const std::string& instruction) {
  return instruction[0] == 'n' || Has(instruction, "div_ftz") ? 1e-5 : 0;
}

TEST(Instructions, ComputeTheSameAsDeviceCode) {
  const std::vector<std::string> instructions = Instructions();
  ASSERT_GT(instructions.size(), 900u);
  int ran = 0;
  for (size_t i = 0; i < instructions.size(); ++i) {
    SCOPED_TRACE(instructions[i]);
    const auto chip = static_cast<TargetChip>(SCCHIP_VESSA + i % 3);
    const std::string text = KernelAround(instructions[i]);
    const std::vector<uint32_t> before = Input(instructions[i]);
    std::vector<uint32_t> after;
    try {
      HsailProgram program(text, chip);
      program.BuildGraph();
      const uint64_t data = program.memory.Put(before);
      program.Run({{kItems, 1, 1}, {kItems, 1, 1}}, data);
      after = program.memory.Get<uint32_t>(data, before.size());
    } catch (const CompileError&) {
      continue;  // what the chips don't support is tested elsewhere
    } catch (const IRFault& fault) {
      ASSERT_TRUE(Has(fault.what(), "lacks this operation")) << fault.what();
      continue;
    }
    const double tolerance = ToleranceOf(instructions[i]);
    const KernelLaunch launch = Has(instructions[i], "f64")   ? LaunchWith<double>(before, after, tolerance)
                                : Has(instructions[i], "f32") ? LaunchWith<float>(before, after, tolerance)
                                                              : LaunchWith<uint32_t>(before, after, 0);
    const CompiledKernel compiled = CompileKernel(text, chip);
    ASSERT_EQ(compiled.code, E_SC_OK);
    EXPECT_EQ(RunKernel(compiled.object, chip, launch), "");
    ++ran;
  }
  EXPECT_GT(ran, 850);
}

}  // namespace
