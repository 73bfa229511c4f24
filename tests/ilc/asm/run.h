#pragma once
#include <gtest/gtest.h>

#include "../il2ir/run.h"
#include "../listing.h"
#include "../steps.h"
#include "ilc/asm/machine_assembler.h"
#include "ilc/asm/stages.h"
#include "ilc/ir/give_up.h"
#include "sc/dump/older/disassemble.h"
#include "vliw/vliw.h"

namespace ilc {

// A program's machine code as text, and behind it what the disassembler has to say against it.
inline std::string ListingOf(const AssembledProgram& program, sc::TargetChip chip) {
  std::string text;
  const sc::DumpOutput out = {&text,
                              [](void* user, const char*, const char* format, va_list arguments) -> int32_t {
                                char piece[4096];
                                std::vsnprintf(piece, sizeof piece, format, arguments);
                                *static_cast<std::string*>(user) += piece;
                                return 0;
                              }};
  sc::older::CodeToList code{program.code.words.data(), program.code.words.size() * sizeof(uint32_t)};
  code.gprCount = static_cast<uint32_t>(program.registers);
  code.tempGprCount = static_cast<uint32_t>(program.clauseRegisters);
  sc::older::CodeStatistics statistics;
  if (!sc::older::Disassemble(out, sc::FactsOf(chip), code, &statistics))
    text += "\nERROR: the listing failed\n";
  return text;
}

// Compiles a program for a chip that issues groups and runs its code. The memories must hold the same as
// behind a run of the IR. Without `inGroups` each operation has one of its own.
class GroupProgram {
 public:
  GroupProgram(const std::string& text, sc::TargetChip chip, bool inGroups = true)
      : chip_(chip), kivil_(text, chip) {
    CFG* cfg = kivil_.graph.get();
    cfg->buffers.groupInfo = kGroupSizes;
    SetOptions(kivil_.graph);
    if (!inGroups) cfg->compiler->ResetOptFlag(sc::SCFLAG_SCHEDULE);
    RunOptimiser(cfg);
  }

  // Gives the listing of the code.
  std::string Compile() {
    CFG* cfg = kivil_.graph.get();
    bool isScheduled = false;
    for (const Step& step : GetSteps()) {
      isScheduled |= step.run == FitStages;
      if (isScheduled) RunStep(step, cfg);
      // Values may move to memory though arrays or unrolled loops take registers.
      if (step.flag == sc::SCFLAG_TRANSFORM_SCRATCH) cfg->compiler->ResetOptFlag(step.flag);
      cfg->hasUnrolledLoops = false;
    }
    code = Assemble(cfg);
    return ListingOf(code, chip_);
  }

  void ExpectSame(const std::function<void(Interp&)>& setUp, Interp::Dim groups = {}) {
    ASSERT_EQ(kivil_.error, 0);
    CFG* cfg = kivil_.graph.get();
    try {
      Interp interp(cfg);
      setUp(interp);
      auto uavs = interp.uavs, constants = interp.constants;
      interp.Run(groups);

      const std::string listing = Compile();
      ASSERT_EQ(ErrorsIn(listing), "") << listing;

      vliw::Machine machine(chip_);
      for (auto& [number, bytes] : uavs)
        machine.bindUav(static_cast<uint32_t>(number), bytes.data(), bytes.size());
      std::vector<uint32_t> returned(16 * 1024);
      for (auto& [number, bytes] : uavs)
        machine.bindReturnBuffer(static_cast<uint32_t>(number), returned.data(), 4 * returned.size());
      for (auto& [number, bytes] : interp.buffers)
        machine.fetchBuffers[static_cast<uint32_t>(number)] = {bytes.data(), bytes.size()};
      constants[kGroupSizes] = Bytes<int32_t>({groups.x, groups.y, groups.z, 0});
      for (auto& [number, bytes] : constants)
        machine.bindConstants(static_cast<uint32_t>(number), bytes.data(), bytes.size());
      for (const AssembledProgram::LoopConstant& loop : code.loopConstants)
        machine.loops[static_cast<uint32_t>(loop.number)] = {static_cast<uint32_t>(loop.count), loop.first,
                                                             loop.step};
      vliw::Program program;
      program.code = code.code.words;
      program.registers = static_cast<unsigned>(code.registers);
      program.clauseRegisters = static_cast<unsigned>(code.clauseRegisters);
      program.discarded = 127 - cfg->chip->Registers(cfg).clauseTemps;
      const int perEntry = cfg->chip->facts.groups.stackUnitsPerEntry;
      program.stackEntries = static_cast<unsigned>((code.stackUnits + perEntry - 1) / perEntry);
      program.groupBytes = static_cast<uint32_t>(cfg->compute.ldsBytes);
      program.scratchRegisters = static_cast<uint32_t>(code.scratchRegisters);
      program.readsOneId = cfg->compute.readsOneId;
      const auto* size = cfg->compute.groupSize;
      vliw::Grid grid;
      for (int i = 0; i < 3; ++i) grid.group[i] = grid.items[i] = static_cast<uint32_t>(std::max(1, size[i]));
      grid.items[0] *= static_cast<uint32_t>(groups.x);
      grid.items[1] *= static_cast<uint32_t>(groups.y);
      grid.items[2] *= static_cast<uint32_t>(groups.z);
      machine.run(program, grid);
      for (auto& [number, bytes] : interp.uavs)
        ASSERT_EQ(uavs[number], bytes) << "UAV " << number << "\n" << listing;
    } catch (const std::exception& failure) {
      FAIL() << failure.what() << "\n" << ListingOf(code, chip_);
    } catch (const AttemptError& failure) {
      FAIL() << failure.reason;
    } catch (const sc::CompileError& failure) {
      FAIL() << "error " << failure.code << "\n" << ToText(*cfg);
    }
  }

  CFG* cfg() { return kivil_.graph.get(); }
  const ComputeInfo& compute() { return cfg()->compute; }

  AssembledProgram code;

 private:
  static constexpr int kGroupSizes = 19;

  sc::TargetChip chip_;
  KivilProgram kivil_;
};

}  // namespace ilc
