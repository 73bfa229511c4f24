#pragma once
#include "sc/analysis/dominators.h"
#include "sc/ir/parse.h"
#include "sc/ir/print.h"
#include "sc/ir/verify.h"
#include "sc/opt/cfg_passes.h"
#include "sc/sc_test.h"

using namespace sc;

// A graph as text without the parts of blocks' lines that only say where they come from.
inline std::string Body(const SCCFG& cfg) {
  std::string text;
  for (const SCBlock* block : cfg.blocks) {
    text += "B" + std::to_string(block->id) + "\n";
    for (const SCInst* inst : block->insts) text += "  " + ToText(*inst) + "\n";
  }
  return text;
}

// What a pass makes of a graph, which stays sound.
template <class Pass>
std::string After(Pass pass, const char* text, bool structured = true, TargetChip chip = SCCHIP_SABREL) {
  TestCompiler c(chip);
  SCCFG* cfg = ParseIR(*c.get(), text);
  cfg->structured = structured;
  FindDominators(cfg);
  pass(cfg);
  std::string result = VerifyCFG(*cfg) + VerifyValues(*cfg);
  return result + Body(*cfg);
}
