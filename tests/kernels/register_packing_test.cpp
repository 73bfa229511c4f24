/*
 * Runs random straight-line kernels on Brimmel and compares their results with what HsailProgram
 * computes from the same text. SmallValues loads sixteen words, mixes them in 48 steps and stores
 * the low byte or half of each, so that many values matter only in part. The test gives both ways
 * the same input and compiles each kernel twice, with plenty of registers and with few.
 */
#include <gtest/gtest.h>

#include <random>

#include "kernels/compile.h"
#include "sc/brig/hsail.h"

using namespace sc;

// Kernels with many bytes and halves alive at a time: on Brimmel several of them share a register.

namespace {

// Each work-item reads the first 64 of its bytes and writes into the other 64. The kernel's text
// has the 128 as a literal, which must change along with kItemBytes.
constexpr uint32_t kItems = 64, kItemBytes = 128, kValues = 16;

// Straight code on $s0 to $s15, at whose end a byte or a half of each is stored.
class SmallValues {
 public:
  explicit SmallValues(uint32_t seed) : random_(seed) {}

  std::string Text() {
    std::string code;
    for (uint32_t i = 0; i < kValues; ++i)
      code += Line("ld_global_u32", Reg(i) + ", [$d0+" + std::to_string(4 * i) + "]");
    for (uint32_t i = 0; i < 48; ++i) code += Operation();
    for (uint32_t i = 0; i < kValues; ++i) {
      const std::string type = Below(2) ? "u8" : "u16";
      code += Line("st_global_" + type, Reg(i) + ", [$d0+" + std::to_string(64 + 4 * i) + "]");
    }
    return R"(version 0:95:$full:$large;
kernel &k(kernarg_u64 %data) {
  workitemabsid_u32 $s0, 0;
  mul_u32 $s0, $s0, 128;
  cvt_u64_u32 $d0, $s0;
  ld_kernarg_u64 $d1, [%data];
  add_u64 $d0, $d1, $d0;
)" + code + "  ret;\n};\n";
  }

 private:
  uint32_t Below(uint32_t limit) { return random_() % limit; }
  static std::string Reg(uint32_t i) { return "$s" + std::to_string(i); }
  std::string Any() { return Reg(Below(kValues)); }
  static std::string Line(const std::string& operation, const std::string& operands) {
    return "  " + operation + " " + operands + ";\n";
  }

  std::string Operation() {
    static constexpr const char* kOperations[] = {"add_u32", "sub_u32", "mul_u32", "and_b32", "or_b32",
                                                  "xor_b32", "shl_u32", "shr_u32", "shr_s32", "max_s32"};
    const std::string to = Any();
    switch (Below(8)) {
      case 0:  // floats that are never negative give no NaNs
        // The mask leaves 0 to 1023, and doubling gives 2046 at most. An f16 holds whole numbers
        // up to 2048 exactly, so nothing is rounded.
        return Line("and_b32", to + ", " + Any() + ", 1023") + Line("cvt_f16_u32", "$s20, " + to) +
               Line("add_f16", to + ", $s20, $s20") + Line("max_f16", to + ", " + to + ", $s20");
      case 1:
        // Sign-extends the low byte: 0x1ff becomes 0xff000000 and then -1.
        return Line("shl_u32", to + ", " + Any() + ", 24") + Line("shr_s32", to + ", " + to + ", 24");
      case 2:
        return Line("cmp_lt_b1_u32", "$c0, " + Any() + ", " + Any()) +
               Line("cmov_b32", to + ", $c0, " + Any() + ", " + Any());
      default:
        return Line(kOperations[Below(std::size(kOperations))], to + ", " + Any() + ", " + Any());
    }
  }

  std::mt19937 random_;
};

TEST(RegisterPacking, KeepsWhatKernelsCompute) {
  for (uint32_t seed = 1; seed <= 40; ++seed) {
    SCOPED_TRACE(seed);
    const std::string text = SmallValues(seed).Text();
    std::mt19937 random(seed);
    std::vector<uint32_t> before(kItems * kItemBytes / 4);
    for (uint32_t& word : before) word = random();

    HsailProgram program(text);
    program.BuildGraph(false);
    const uint64_t data = program.memory.Put(before);
    program.Run({{kItems, 1, 1}, {kItems, 1, 1}}, data);
    const auto launch = KernelLaunch().Buffer(before, program.memory.Get<uint32_t>(data, before.size()));
    // Sixteen values and the two words of $d0 take 18 registers if nothing is shared, so 20 leave
    // little room.
    for (uint32_t registers : {256, 20}) {
      const CompiledKernel kernel = CompileKernel(text, SCCHIP_BRIMMEL, {{}, registers});
      ASSERT_EQ(kernel.code, E_SC_OK);
      ASSERT_EQ(RunKernel(kernel.object, SCCHIP_BRIMMEL, launch), "") << text;
    }
  }
}

}  // namespace
