#include "ilc/sched/schedule.h"

#include <algorithm>
#include <cstdlib>

#include "../random_program.h"
#include "../regalloc/compile.h"
#include "ilc/sched/flags.h"

namespace ilc {
namespace {

// How many groups a schedule has, and how many any would need.
struct GroupCount {
  double groups = 0;
  double needed = 0;  // by the longest chain of values or by the slots, whatever is more

  void Add(CFG* cfg) {
    const double width = cfg->chip->facts.groups.hasTransUnit ? 5 : 4;
    std::map<const IRInst*, int> heights;  // groups up to an instruction
    for (const Block* block : cfg->blocks) {
      int longest = 0;
      double slots = 0;
      heights.clear();
      for (Group group = FirstGroup(block); group; group = group.Next()) {
        bool isOne = false;
        for (const IRInst* inst : group) {
          const SlotNeed need = SlotNeedOf(inst);
          const bool isOperation = need != SlotNeed::None && !inst->Is(InstControl);
          if (!isOperation) continue;
          isOne = true;
          slots += need == SlotNeed::Alone ? width : __builtin_popcount(SlotsOf(inst));
          int height = 0;
          for (int i = 1; i <= inst->NumInputs() - inst->HasPWInput(); ++i)
            if (const auto found = heights.find(inst->GetParm(i)); found != heights.end())
              height = std::max(height, found->second);
          longest = std::max(longest, heights[inst] = height + 1);
        }
        groups += isOne;
      }
      needed += std::max<double>(longest, slots / width);
    }
  }
};

TEST(Schedule, KeepsWhatRandomProgramsCompute) {
  constexpr sc::TargetChip kChips[] = {sc::SCCHIP_LARROW, sc::SCCHIP_ZINDAR, sc::SCCHIP_TARSK, sc::SCCHIP_DRALL};
  const char* const wanted = std::getenv("KCL_RANDOM_PROGRAMS");
  const char* const start = std::getenv("KCL_FIRST_PROGRAM");
  const uint32_t first = start ? static_cast<uint32_t>(std::atoi(start)) : 1;
  const uint32_t count = wanted ? static_cast<uint32_t>(std::atoi(wanted)) : 100;
  std::vector<uint32_t> memory(4 * 64);
  for (uint32_t i = 0; i < memory.size(); ++i) memory[i] = i * 2654435761u;
  GroupCount total;
  for (uint32_t seed = first; seed < first + count && !HasFailure(); ++seed) {
    SCOPED_TRACE("seed " + std::to_string(seed));
    kivil::ProgramReader::Options options;
    options.keepCalls = seed % 2;
    KivilProgram program(RandomProgram(seed, kChips[seed % 4] >= sc::SCCHIP_LARROW).Write(), kChips[seed % 4], options);
    SetOptions(program.graph, seed % 3 == 0);
    constexpr int kFlags[] = {sc::SCFLAG_SCHEDULE, SCHEDFLAG_PLACES, SCHEDFLAG_SPLIT_PRODUCTS,
                              SCHEDFLAG_FREE_CHANNELS, SCHEDFLAG_FOLD_QUEUE};
    const uint32_t variant = seed / 8 % 16;
    if (variant < std::size(kFlags)) program.graph.compiler.get()->options.ResetOptFlag(kFlags[variant]);
    const auto setUp = [&](Interp& interp) { interp.uavs[0] = Bytes(memory); };
    CompileAndCompare(program, {seed / 4 % 2 ? 16 : 124, 0}, Groups::Scheduled, setUp,
                      [&](CFG* cfg) { if (variant != 0) total.Add(cfg); });
  }
  EXPECT_LT(total.groups, 1.5 * total.needed);
}

}  // namespace
}  // namespace ilc
