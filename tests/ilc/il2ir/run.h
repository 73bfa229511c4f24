#pragma once
#include <functional>
#include <string>

#include "../graph.h"
#include "../interp.h"
#include "../text.h"
#include "ilc/il2ir/translate.h"
#include "ilc/ir/print.h"
#include "ilc/kivil/macros.h"
#include "ilc/ssa/build_ssa.h"

namespace ilc {

// Buffers of the client: c0 and those behind it; the numbers and sizes of groups.
constexpr int kConstantRegisters = 6, kGroupInfo = 7;

// A program in KIVIL, translated for a chip.
class KivilProgram {
 public:
  explicit KivilProgram(const std::string& text, sc::TargetChip chip = sc::SCCHIP_VESSA,
                        const kivil::ProgramReader::Options& options = {})
      : graph(chip) {
    EXPECT_EQ(kivil::faultsOf(text), "");
    std::vector<uint32_t> tokens = kivil::tokensOf(text);
    graph->buffers.constantRegisters = kConstantRegisters;
    graph->buffers.groupInfo = kGroupInfo;
    try {
      // That would also put functions in the place of their calls.
      if (text.find("mcall") != std::string::npos)
        tokens = kivil::expandMacros(tokens.data(), tokens.size()).tokens;
      kivil::ProgramReader program(tokens.data(), tokens.size(), options);
      TranslateProgram(program, graph.get());
    } catch (const sc::CompileError& error) {
      this->error = error.code;
    } catch (const kivil::ProgramFault& fault) {
      error = fault.code;
    }
  }

  // Runs it on registers and in SSA form, which must give the same. `setUp` fills the memories.
  Interp Run(int groups, const std::function<void(Interp&)>& setUp) {
    if (error != 0) throw std::runtime_error("it wasn't translated: error " + std::to_string(error));
    Interp onRegisters(graph.get());
    setUp(onRegisters);
    onRegisters.Run({groups, 1, 1});
    if (!graph->inSsa) BuildSSA(graph.get());
    Interp inSsa(graph.get());
    setUp(inSsa);
    inSsa.Run({groups, 1, 1});
    EXPECT_EQ(inSsa.uavs, onRegisters.uavs);
    return inSsa;
  }

  // With one UAV, whose numbers it gives back.
  std::vector<uint32_t> Run(const std::vector<uint32_t>& memory, int groups = 1) {
    const Interp interp = Run(groups, [&](Interp& run) { run.uavs[0] = Bytes(memory); });
    return Numbers<uint32_t>(interp.uavs.at(0));
  }

  TestGraph graph;
  int error = 0;  // that ended the translation
};

}  // namespace ilc
