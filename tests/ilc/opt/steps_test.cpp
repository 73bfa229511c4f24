// Random programs compute the same behind the steps.
#include "../steps.h"

#include <gtest/gtest.h>

#include <cstdlib>
#include <sstream>

#include "../il2ir/run.h"
#include "../random_program.h"
#include "../ssa/registers.h"
#include "ilc/ssa/leave_ssa.h"

namespace ilc {
namespace {

class Steps : public testing::TestWithParam<sc::TargetChip> {
 protected:
  Steps() : memory_(4 * 64) {
    for (uint32_t i = 0; i < memory_.size(); ++i)
      memory_[i] = i % 5 == 0 ? i % 3 : i * 0x85EBCA6B >> (i % 29);
  }

  // Of a program that was shortened: it may never end.
  static constexpr const char* kUnusable = "it can't be run at all";

  static bool IsFast(int seed) { return seed % 3 == 0; }

  std::vector<uint32_t> Run(KivilProgram& program) const {
    Interp interp(program.graph.get());
    interp.uavs[0] = Bytes(memory_);
    interp.Run({});
    return Numbers<uint32_t>(interp.uavs[0]);
  }

  // Looks behind each step, or only behind all of them. Returns what went wrong, or nothing.
  std::string FindFault(const std::string& text, int seed, bool behindEach) const {
    kivil::ProgramReader::Options options;
    options.keepCalls = seed % 2;
    KivilProgram program(text, GetParam(), options);
    if (program.error != 0) return kUnusable;
    SetOptions(program.graph, IsFast(seed));
    std::vector<uint32_t> expected;
    try {
      expected = Run(program);
    } catch (const std::exception&) {
      return kUnusable;
    }
    std::string place = "some step";
    try {
      std::string fault;
      RunOptimiser(program.graph.get(), [&](const Step& step) {
        place = step.name;
        if (behindEach && fault.empty() && Run(program) != expected) fault = place + " changes the numbers";
      });
      if (!fault.empty()) return fault;
      if (Run(program) != expected) return "the numbers change";
      if (GetParam() == sc::SCCHIP_VESSA) return "";
      place = "SSA form's end";
      LeaveSSA(program.graph.get());
      PutOnRegisters(program.graph.get());
      return Run(program) == expected ? "" : place + " changes the numbers";
    } catch (const sc::CompileError& failure) {
      return "error " + std::to_string(failure.code) + " behind " + place;
    } catch (const std::exception& failure) {
      return failure.what() + (" behind " + place);
    }
  }

  // Leaves out all lines that the fault doesn't need. Those that give the registers their first values stay.
  std::string Shorten(const std::string& text, int seed, const std::string& fault) const {
    const size_t lastValue = text.find("mov x0[7]");
    size_t fixed = 0;
    std::vector<std::string> lines;
    std::istringstream stream(text);
    for (std::string line; std::getline(stream, line); lines.push_back(line + "\n"))
      fixed += static_cast<size_t>(stream.tellg()) <= text.find('\n', lastValue) + 1;
    const auto textWithout = [&](size_t first, size_t count) {
      std::string rest;
      for (size_t i = 0; i < lines.size(); ++i)
        if (i < first || i >= first + count) rest += lines[i];
      return rest;
    };
    for (size_t count = lines.size() / 2; count > 0;) {
      bool isShorter = false;
      for (size_t first = fixed; first + count <= lines.size();) {
        const std::string rest = textWithout(first, count);
        if (kivil::faultsOf(rest).empty() && FindFault(rest, seed, false) == fault) {
          lines.erase(lines.begin() + static_cast<long>(first),
                      lines.begin() + static_cast<long>(first + count));
          isShorter = true;
        } else {
          ++first;
        }
      }
      if (!isShorter || count > lines.size()) count = std::min(count - 1, lines.size());
    }
    return textWithout(0, 0);
  }

 private:
  std::vector<uint32_t> memory_;
};

TEST_P(Steps, LeaveRandomProgramsTheirNumbers) {
  const char* const wanted = std::getenv("KCL_RANDOM_PROGRAMS");
  const int count = wanted ? std::atoi(wanted) : 200;
  for (int seed = 1; seed <= count && !HasFailure(); ++seed) {
    const std::string text =
        RandomProgram(static_cast<uint32_t>(seed) * 0x9E3779B1, true, !IsFast(seed)).Write();
    const std::string fault = FindFault(text, seed, false);
    if (fault.empty()) continue;
    const std::string shorter = Shorten(text, seed, fault);
    ADD_FAILURE() << "program " << seed << ": " << FindFault(shorter, seed, true) << "\n" << shorter;
  }
}

INSTANTIATE_TEST_SUITE_P(Chips, Steps,
                         testing::Values(sc::SCCHIP_VESSA, sc::SCCHIP_LARROW, sc::SCCHIP_ZINDAR),
                         [](const auto& chip) { return std::string(sc::FactsOf(chip.param).name); });

}  // namespace
}  // namespace ilc
