/*
 * Generates IR programs as text, runs them on the wave executor and then checks their words for
 * hazards. RandomText writes blocks with random operations and branches, RunProgram sets up the
 * registers with a task and the memory behind them, and the test turns an exception from either
 * step into a fault. Operations write registers with a task only with the value that they already
 * hold, and a shared counter bounds backward jumps, so addresses keep pointing into the buffer and
 * programs end.
 */
#include <gtest/gtest.h>

#include <random>

#include "sc/emit/hazard_checker.h"
#include "sc/emit/program.h"

using namespace sc;

// Assembles programs of random operations and branches, and runs them: the wave executor finds registers that
// are used before their values have arrived. Whether the chip gets the time that it needs between
// instructions is checked on all paths through the code.

namespace {

// Registers with a task. The others are v10 to v25 and s20 to s31.
//   v0, v1    each lane's place in the buffer and in group memory
//   v2:8      its flat address in the buffer; v4:8 in group memory
//   s12:16    the buffer's descriptor, as in s16:16 and v40:16
//   s8:8      a pointer to the buffer, as in v44:8
//   s40, s41  how many branches may still go back; what decides about others
//   s42       the size of group memory
//   s60:8     the distance of far branches
constexpr uint32_t kMemorySize = 4096;

class RandomText {
 public:
  RandomText(TargetChip chip, uint32_t seed) : chip_(chip), random_(seed) {}

  std::string Write() {
    const int blocks = 2 + Below(8);
    for (int block = 0; block < blocks; ++block) {
      // A target equal to blocks is the closing block, which holds s_endpgm. One equal to block +
      // 1 needs no branch, as the wave falls through.
      const int target = Below(blocks + 1);
      const bool last = block == blocks - 1;
      text_ += "B" + std::to_string(block);
      if (last && target == blocks) {
        text_ += " -> B" + std::to_string(blocks) + "\n";
      } else {
        text_ += " -> B" + std::to_string(block + 1);
        if (target != block + 1) text_ += ", B" + std::to_string(target);
        text_ += "\n";
      }
      for (int i = Below(12); i > 0; --i) text_ += " " + Operation() + "\n";
      if (target != block + 1) Branch(target, target <= block);
    }
    text_ += "B" + std::to_string(blocks) + "\n s_endpgm #0\n";
    return text_;
  }

 private:
  int Below(int limit) { return static_cast<int>(random_() % static_cast<uint32_t>(limit)); }

  static std::string Run(char kind, int first, int count) {
    return kind + std::to_string(first) + (count > 1 ? ":" + std::to_string(4 * count) : "");
  }
  // Below(17 - count) keeps the run inside v10 to v25: four registers start at v22 at the latest.
  std::string V(int count = 1) { return Run('v', 10 + Below(17 - count), count); }
  // Starts at a multiple of the run's own length: four registers begin at s20, s24 or s28 and end
  // by s31.
  std::string S(int count = 1) { return Run('s', 20 + Below(12 / count) * count, count); }
  std::string Buffer() { return Below(2) ? "s12:16, #0" : "s16:16, #0"; }

  std::string Operation() {
    static constexpr const char* kWidths[] = {"", "x2", "x3", "x4"};
    const int dwords = 1 + (chip_ == SCCHIP_VESSA ? Below(2) : Below(4));
    const std::string width = kWidths[dwords - 1];
    const std::string data = V(dwords);
    // Cases are ordered by chip: SCCHIP_VESSA draws 0 to 18, SCCHIP_SABREL also the flat accesses
    // from 19 to 22, SCCHIP_BRIMMEL also the default.
    switch (Below(chip_ == SCCHIP_VESSA ? 19 : chip_ == SCCHIP_SABREL ? 23 : 24)) {
      case 0:
      case 1:
        return V() + " = v_add_f32 " + V() + ", " + V();
      case 2:
        return V() + " = v_mov_b32 " + S();
      case 3:
        return S() + " = s_add_i32 " + S() + ", " + S();
      case 4:
        return S() + " = v_readfirstlane_b32 " + V();
      case 5: {
        // Draws 0 to 3 write s16 to s19 from v40 to v43, and 4 and 5 write s8 and s9 from v44 and
        // v45. The values are the same as before, so later accesses still work but depend on a
        // fresh write.
        const int i = Below(6);
        return Run('s', i < 4 ? 16 + i : 4 + i, 1) + " = v_readfirstlane_b32 " + Run('v', 40 + i, 1);
      }
      case 6:
        return S(2) + " = v_cmp_u32.lt " + V() + ", " + V();
      case 7:
        return "vcc = v_cmp_f32.lt " + V() + ", " + V();
      case 8:
      case 9:
        return data + " = buffer_load_dword" + width + " v0, " + Buffer();
      case 10:
      case 11:
        return "buffer_store_dword" + width + " v0, " + data + ", " + Buffer();
      case 12: {
        const std::string value = V();
        return value + " = buffer_atomic_add v0, " + value + ", " + Buffer();
      }
      case 13:
        return V() + " = ds_read_b32 v1";
      case 14:
        return "ds_write_b32 v1, " + V();
      case 15:
        return Below(2) ? V() + " = ds_add_rtn_u32 v1, " + V() + " {gds}" : "m0 = s_mov_b32 s42";
      case 16:
        return S(1 << Below(3)) + " = s_load_dword s8:8, #64";
      case 17:
        return S(2) + " = s_memtime";
      case 18:
        return "hw1 = s_setreg_b32 #0x1801, s42";
      case 19:
      case 20:
        return data + " = flat_load_dword" + width + " v2:8, uav0";
      case 21:
        return V() + " = flat_load_dword v4:8, lds0, uav0";
      case 22:
        return "flat_store_dword" + width + " v2:8, " + data + ", uav0";
      default:
        return V() + " = v_read_other_b32 " + V() + ", #15, #15, #228";
    }
  }

  // Backward branches share s40, which starts at 20: it is lowered before the test, so at most 19
  // of them are taken in a run, and the signed comparison keeps refusing below zero. Forward ones
  // depend either on data through vcc or on bit 2 of s41, which grows by 7: 7, 14, 21 and 28 have
  // the bit set, 35 doesn't and is the first to jump.
  void Branch(int target, bool back) {
    const std::string label = " B" + std::to_string(target);
    const std::string way = Below(4) == 0 ? " s60:8 =" : "";  // for any distance
    if (back)
      text_ += " s40 = s_add_i32 s40, #-1\n scc = s_cmp_i32.gt s40, #0\n" + way + " s_cbranch_scc1" + label +
               ", scc\n";
    else if (Below(3) == 0)
      text_ += " vcc = v_cmp_u32.lt " + V() + ", " + V() + "\n" + way + " s_cbranch_vccz" + label + ", vcc\n";
    else
      text_ += " s41 = s_add_i32 s41, #7\n s43 = s_and_b32 s41, #4\n scc = s_cmp_u32.eq s43, #0\n" + way +
               " s_cbranch_scc1" + label + ", scc\n";
  }

  const TargetChip chip_;
  std::mt19937 random_;
  std::string text_;
};

void RunProgram(Program& program) {
  // Static, so what one program stores is there for the next.
  alignas(256) static uint8_t memory[kMemorySize];
  wave::Kernel kernel = program.Kernel();
  kernel.groupBytes = kMemorySize;
  wave::Machine machine;
  machine.maxSteps = 100000;
  const uint64_t address = machine.addBuffer(memory, sizeof memory, "memory");
  machine.onStart = [&](wave::Wave& w) {
    const uint32_t descriptor[] = {static_cast<uint32_t>(address), static_cast<uint32_t>(address >> 32),
                                   kMemorySize, 0x27fac};
    for (uint32_t i = 0; i < 4; ++i) w.scalar[12 + i] = w.scalar[16 + i] = descriptor[i];
    w.setPair(8, address);
    w.scalar[40] = 20;
    w.scalar[41] = 0;
    w.scalar[42] = w.scalar[wave::M0] = kMemorySize;
    for (uint32_t lane = 0; lane < wave::laneCount; ++lane) {
      // Lanes lie 16 bytes apart, the size of an x4 access, so they don't write into each other's
      // place.
      const uint32_t place = lane * 16;
      w.vector[0][lane] = w.vector[1][lane] = w.vector[4][lane] = place;
      w.vector[5][lane] = wave::groupAperture;
      w.vector[2][lane] = static_cast<uint32_t>(address + place);
      w.vector[3][lane] = static_cast<uint32_t>((address + place) >> 32);
      for (uint32_t i = 0; i < 4; ++i) w.vector[40 + i][lane] = descriptor[i];
      for (uint32_t i = 0; i < 2; ++i) w.vector[44 + i][lane] = descriptor[i];
    }
  };
  machine.run(kernel, {});
}

class RandomPrograms : public testing::TestWithParam<TargetChip> {};

TEST_P(RandomPrograms, WaitForAllTheyNeed) {
  uint32_t options[4] = {};
  SCSetSCOption(options, SCOption_TRAVO_READLANE_SMRD_WORKAROUND_BUG343479, 1);
  // For a given chip the seed alone determines the text, so the one in the message brings a
  // failure back.
  for (uint32_t seed = 0; seed < 400; ++seed) {
    const std::string text = RandomText(GetParam(), seed).Write();
    Program program(GetParam(), text, options);
    std::string fault;
    try {
      RunProgram(program);
      // RunProgram has to come first: its call to Kernel fills program.code.
      fault = HazardChecker(program.compiler->target->facts, program.code, true).FindFault();
    } catch (const std::exception& exception) {
      fault = exception.what();
    }
    ASSERT_EQ(fault, "") << "seed " << seed << "\n" << text << program.Listing();
  }
}
INSTANTIATE_TEST_SUITE_P(Chips, RandomPrograms, testing::Values(SCCHIP_VESSA, SCCHIP_SABREL, SCCHIP_BRIMMEL));

}  // namespace
