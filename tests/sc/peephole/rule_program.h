#pragma once
#include <array>

#include "sc/emit/program.h"
#include "sc/peephole/rule_instance.h"

// A program for rules to work on, with or without IEEE arithmetic. Offsets of the data share may be folded.
struct RuleProgram : Program {
  RuleProgram(TargetChip chip, const std::string& text, bool ieee = true)
      : Program(chip, text, Options(ieee).data()) {}

  SCCFG* cfg() { return compiler->cfg; }
  const PeepholePattern& Read(const Rule& rule) { return *ReadPattern(rule, compiler.get()); }

 private:
  static std::array<uint32_t, 4> Options(bool ieee) {
    std::array<uint32_t, 4> options = {};
    SCSetSCOption(options.data(), SCOption_USE_NONIEEE_OP, !ieee);
    SCSetSCOption(options.data(), SCOption_TRAVO_DS_OFFSET_FOLDING, 1);
    return options;
  }
};
