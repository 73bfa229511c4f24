/*
 * Compiles programs with the scheduler and compares what they compute before and after.
 * CompareRandomPrograms() takes the programs of a generator through chips, register limits and
 * options, all derived from the seed, and sums up in a GroupCount how dense the schedules are.
 * Fixed programs add cases that random ones seldom meet, such as constants from chosen buffers and
 * indexed arrays. Two further tests look at when exports go out and at group memory reads that run
 * ahead of a waiting fetch.
 */
#include "ilc/sched/schedule.h"

#include <algorithm>
#include <cstdlib>

#include "../random_program.h"
#include "../regalloc/compile.h"
#include "ilc/ir/parse.h"
#include "random_block.h"

namespace ilc {
namespace {

// How many groups a schedule has, and how many any would need.
struct GroupCount {
  double groups = 0;
  double needed = 0;  // by the longest chain of values or by the slots, whatever is more

  void Add(CFG* cfg) {
    const double width = cfg->chip->facts.groups.hasTransUnit ? 5 : 4;
    // Cleared for each block, so a value from another block counts as height 0.
    std::map<const IRInst*, int> heights;  // groups up to an instruction
    for (const Block* block : cfg->blocks) {
      int longest = 0;
      double slots = 0;
      heights.clear();
      for (Group group = FirstGroup(block); group; group = group.Next()) {
        bool isOne = false;
        for (const IRInst* inst : group) {
          const SlotNeed need = SlotNeedOf(inst);
          // Instructions without a slot and control instructions neither make a group count nor
          // lengthen a chain.
          const bool isOperation = need != SlotNeed::None && !inst->Is(InstControl);
          if (!isOperation) continue;
          isOne = true;
          // An instruction that must be alone uses up the whole group, whatever it fills itself.
          slots += need == SlotNeed::Alone ? width : __builtin_popcount(SlotsOf(inst));
          int height = 0;
          // The last input is left out where HasPWInput() is true, so it doesn't lengthen the
          // chain.
          for (int i = 1; i <= inst->NumInputs() - inst->HasPWInput(); ++i)
            if (const auto found = heights.find(inst->GetParm(i)); found != heights.end())
              height = std::max(height, found->second);
          longest = std::max(longest, heights[inst] = height + 1);
        }
        groups += isOne;
      }
      // A bound for each block, with fractions kept: a chain of 3 and 22 slots on a chip with five
      // give max(3, 4.4) = 4.4.
      needed += std::max<double>(longest, slots / width);
    }
  }
};

// Products wrap at 32 bits. With an odd factor, as the callers use, all words differ; the first is
// 0.
std::vector<uint8_t> Noise(uint32_t count, uint32_t factor) {
  std::vector<uint32_t> words(count);
  for (uint32_t i = 0; i < count; ++i) words[i] = i * factor;
  return Bytes(words);
}

constexpr int kFlags[] = {sc::SCFLAG_SCHEDULE, sc::SCFLAG_PLACES, sc::SCFLAG_SPLIT_PRODUCTS,
                          sc::SCFLAG_FREE_CHANNELS, sc::SCFLAG_FOLD_QUEUE};

// Compiles what `write(seed, hasGroupMemory)` gives for all sorts of chips, with many registers and with few.
// Some programs go without one of the scheduler's options.
template <class Write>
GroupCount CompareRandomPrograms(uint32_t usualCount, Write&& write) {
  constexpr sc::TargetChip kChips[] = {sc::SCCHIP_LARROW, sc::SCCHIP_ZINDAR, sc::SCCHIP_TARSK,
                                       sc::SCCHIP_DRALL};
  constexpr int32_t kRegisters[] = {124, 16, 40, 8};
  // Lets the environment choose the seeds, for instance to repeat a single one that failed. Text
  // that isn't a number counts as 0.
  const auto setting = [](const char* name, uint32_t usual) {
    const char* const value = std::getenv(name);
    return value ? static_cast<uint32_t>(std::atoi(value)) : usual;
  };
  const uint32_t first = setting("KCL_FIRST_PROGRAM", 1), count = setting("KCL_RANDOM_PROGRAMS", usualCount);
  GroupCount total;
  // Stops after the first seed that fails, so its trace is the last one printed.
  for (uint32_t seed = first; seed < first + count && !testing::Test::HasFailure(); ++seed) {
    SCOPED_TRACE("seed " + std::to_string(seed));
    // Chips change with each seed, register limits every 4 and variants every 16, so sixteen seeds
    // in a row pair each chip with each limit. Seed 37 gives SCCHIP_ZINDAR, 16 registers and
    // variant 2, which goes without SCFLAG_SPLIT_PRODUCTS.
    const sc::TargetChip chip = kChips[seed % 4];
    kivil::ProgramReader::Options options;
    options.keepCalls = seed % 2;
    // Relies on the order of the chips' enumerators: those before SCCHIP_LARROW get programs
    // without group memory.
    KivilProgram program(write(seed, chip >= sc::SCCHIP_LARROW), chip, options);
    SetOptions(program.graph, seed % 3 == 0);
    const uint32_t variant = seed / 16 % 16;
    // Variants 5 to 15 keep all options.
    if (variant < std::size(kFlags)) program.graph.compiler.get()->options.ResetOptFlag(kFlags[variant]);
    const auto setUp = [](Interp& interp) {
      // Four words for each of the 64 threads, which address sixteen bytes each.
      interp.uavs[0] = Noise(4 * 64, 2654435761u);
      interp.constants[0] = interp.constants[1] = Noise(4 * 600, 40503);
    };
    CompileAndCompare(program, {kRegisters[seed / 4 % 4], seed % 3 ? 4 : 0}, Groups::Scheduled, setUp,
                      [&](CFG* cfg) {
                        // Variant 0 turns SCFLAG_SCHEDULE off, so its groups say nothing about the
                        // scheduler's density.
                        if (variant != 0) total.Add(cfg);
                      });
  }
  return total;
}

TEST(Schedule, KeepsWhatRandomProgramsCompute) {
  const GroupCount count = CompareRandomPrograms(
      100, [](uint32_t seed, bool hasGroupMemory) { return RandomProgram(seed, hasGroupMemory).Write(); });
  // Holds for the sum over all programs; a single one may be worse.
  EXPECT_LT(count.groups, 1.5 * count.needed);
}
TEST(Schedule, KeepsWhatLongBlocksCompute) {
  CompareRandomPrograms(
      40, [](uint32_t seed, bool hasGroupMemory) { return RandomBlock(seed, hasGroupMemory).Write(); });
}

constexpr char kStart[] = R"(il_cs_2_0
dcl_num_thread_per_group 64, 1, 1
dcl_raw_uav_id(0)
dcl_cb cb0[600]
dcl_cb cb1[600]
dcl_literal l0, 0, 1, 2, 4
dcl_literal l1, 2.5, 3.5, 4.5, 6.5
ishl r0.x, vAbsTid0.x, l0.w
uav_raw_load_id(0) r1, r0.x
)";

// Results in r2.
constexpr struct {
  const char* name;
  sc::TargetChip chip;
  // Masks keep the programs within bounds: r1 & l0.y is 0 or 1, so cb[r4.x] is cb0 or cb1 and
  // x1[r3.x + 1] stays below 3. Where l0.x is the mask, r5.x equals r3.x, but that can be known
  // only after the first load, so the loads through it access the very word that is stored. Sums
  // take operands of 0 or 4, which keeps them exact.
  const char* body;
} kPrograms[] = {
    {"more constants than windows", sc::SCCHIP_TARSK, R"(mad r2, cb0[1], cb0[100], cb1[200]
mad r3, cb0[300], cb1[400], cb0[500]
iadd r2, r2, r3
iadd r2, r2, cb1[16]
)"},
    {"chosen buffers", sc::SCCHIP_LARROW, R"(iand r4.x, r1.x, l0.y
iand r4.y, r1.y, l0.y
iadd r2, cb[r4.x][9], cb[r4.y][300]
ixor r2, r2, cb[r4.x][9]
ixor r2, r2, cb0[17]
)"},
    {"group memory returns what keeps a literal", sc::SCCHIP_ZINDAR, R"(dcl_lds_id(1) 1024
ishl r3.x, vTidInGrp0.x, l0.z
lds_store_id(1) r3.x, r1.y
mov r2, l0
lds_load_id(1) r2.y, r3.x
lds_read_add_id(1) r4.x, r3.x, r1.w
lds_load_id(1) r4.y, r3.x
iadd r2.zw, r2.yyyy, r4.xxxy
)"},
    {"reads of group memory around a store", sc::SCCHIP_LARROW, R"(dcl_lds_id(1) 1024
ishl r3.x, vTidInGrp0.x, l0.z
lds_store_id(1) r3.x, r1.y
lds_load_id(1) r4.x, r3.x
iand r5.x, r4.x, l0.x
iadd r5.x, r5.x, r3.x
lds_load_id(1) r4.y, r5.x
lds_load_id(1) r4.z, r3.x
lds_store_id(1) r3.x, r1.z
lds_load_id(1) r4.w, r3.x
lds_load_id(1) r6.x, r5.x
imad r2, r4, r6.xxxx, r4.wzyx
)"},
    {"more sums than slots", sc::SCCHIP_LARROW, R"(iand r3, r1, l0.wwww
itof r3, r3
dp4 r4.x, r3, r3.wzyx
dp4 r4.y, r3, r3.zwyx
dp4 r4.z, r3, r3_neg(xyzw)
dp3 r4.w, r3, r3.wzyx
dp3 r5.xy, r3, r3.zwyx
dp4 r5.zw, r3.wzyx, r3.yxzw
dp2 r6, r3, r3.wzyx
dp4 r6.y, r3, l1
add r4, r4, r5
add r4, r4, r6
ftoi r2, r4
)"},
    {"elements of arrays", sc::SCCHIP_LARROW, R"(dcl_indexed_temp_array x0[6]
dcl_indexed_temp_array x1[3]
dcl_lds_id(1) 1024
iand r3, r1, l0.y
ishl r5.x, vTidInGrp0.x, l0.z
lds_store_id(1) r5.x, r1.y
mov x0[0], r1
mov x0[1], r1.wzyx
mov x1[r3.x + 1], x0[r3.y]
mov x1[r3.z + 1].xy, cb[r3.w][9]
lds_load_id(1) r4.x, r5.x
iadd x0[r3.x], x1[r3.x + 1], r4.x
iadd r2, x0[r3.x], x1[r3.z + 1]
ixor r2, r2, cb[r3.x][9]
)"},
    {"several roundings", sc::SCCHIP_ZINDAR, R"(itof r3, r1
f2f16_neg_inf r4, r3
f2f16_plus_inf r5, r3
mad r6, r3, r3.yzwx, l1
ixor r2, r4, r5
ixor r2, r2, r6
)"},
};

TEST(Schedule, KeepsWhatProgramsCompute) {
  for (const auto& c : kPrograms) {
    SCOPED_TRACE(c.name);
    KivilProgram program(kStart + std::string(c.body) + "uav_raw_store_id(0) mem, r0.x, r2\nend\n", c.chip);
    SetOptions(program.graph);
    CompileAndCompare(program, {124, 0}, Groups::Scheduled, [&](Interp& interp) {
      interp.uavs[0] = Noise(4 * 64, 2654435761u);
      interp.constants[0] = interp.constants[1] = Noise(4 * 600, 40503);
    });
  }
}

// The first one could go out at once.
TEST(Schedule, HoldsExportsOfPixels) {
  for (const char* stage : {"pixel", "compute"}) {
    TestGraph graph(sc::SCCHIP_LARROW);
    ASSERT_EQ(ParseIR(stage + std::string(R"(
ssa
B0 ENTRY -> B1
  %1:R[0] = IrLoadTemp {assigned}
B1 EXIT (B0)
  %2:EC[0] = IrExportFloat %1 {type EC}
  %3 = IrMulFloat %1, %1.wzyx
  %4 = IrAddFloat %3, %1
  %5:EC[1] = IrExportFloat %4 {type EC, number 1}
)"),
                      graph.get()),
              "");
    SetOptions(graph);
    ScheduleInstructions(graph.get(), {124, 0});
    std::string order;
    // One letter an instruction, E for an export and o for any other.
    for (const IRInst* inst : graph->exit->insts) order += inst->Is(InstExport) ? 'E' : 'o';
    // Both ways are checked: for pixels the two exports must come last together, and for compute
    // they must not.
    EXPECT_EQ(order.substr(order.size() - 2) == "EE", stage == std::string("pixel")) << order;
  }
}

// With many live values a fetch waits for long, and accesses to group memory run ahead of it.
TEST(Schedule, EmptiesTheQueueWhileOthersWait) {
  // r20 to r59 are written before the reads and used after them, so forty values stay alive
  // throughout. The addresses end at 252 + 400 = 652, well inside the 4096 bytes declared.
  constexpr int kLive = 40, kReads = 100;
  for (int shift = 0; shift < 2; ++shift) {
    SCOPED_TRACE(shift);
    std::string text = kStart + std::string("dcl_lds_id(1) 4096\nishl r3.x, vTidInGrp0.x, l0.z\n");
    // Lines with a single %d use just the number; printf ignores the argument left over.
    const auto add = [&text](const char* line, int number) {
      char written[100];
      std::snprintf(written, sizeof written, line, number, number - 1);
      text += written;
    };
    // The first of the forty additions reads r19.
    text += "mov r19, r1\n";
    for (int i = 0; i < kLive; ++i) add("iadd r%d, r1, r%d\n", 20 + i);
    text += "iand r6.x, r20.x, l0.w\nuav_raw_load_id(0) r5, r6.x\n";
    // The second round puts two more operations before the reads, so that they meet the groups at
    // another place.
    for (int i = 0; i < shift; ++i) text += "ixor r1.x, r1.x, r0.x\niadd r1.x, r1.x, l0.y\n";
    for (int i = 0; i < kReads; ++i)
      text += "iadd r3.x, r3.x, l0.w\nlds_load_id(1) r2.x, r3.x\nixor r1.x, r1.x, r2.x\n";
    for (int i = 0; i < kLive; ++i) add("ixor r1, r1, r%d\n", 20 + i);
    KivilProgram program(text + "ixor r1, r1, r5\nuav_raw_store_id(0) mem, r0.x, r1\nend\n",
                         sc::SCCHIP_LARROW);
    SetOptions(program.graph);
    CompileAndCompare(program, {124, 0}, Groups::Scheduled,
                      [](Interp& interp) { interp.uavs[0] = Bytes(std::vector<uint32_t>(4 * 64, 7)); });
  }
}

}  // namespace
}  // namespace ilc
