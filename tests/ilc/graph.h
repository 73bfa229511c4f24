#pragma once
#include "../sc/sc_test.h"
#include "ilc/ir/cfg.h"

namespace ilc {

// A graph of its own for a test, for the chip that is named.
class TestGraph {
 public:
  explicit TestGraph(sc::TargetChip chip = sc::SCCHIP_VESSA)
      : chip(chip),
        compiler(HasShaderCompiler(chip) ? chip : sc::SCCHIP_SABREL),
        cfg_(compiler.get(), NewHwLimits(chip, compiler.get()), &compiler->irArena) {}

  CFG* get() { return &cfg_; }
  CFG* operator->() { return &cfg_; }

  const sc::TargetChip chip;
  TestCompiler compiler;

 private:
  // The older chips have none, and its test client wants one that has.
  static bool HasShaderCompiler(sc::TargetChip chip) { return sc::FactsOf(chip).generation == sc::SCGEN_PD; }
  CFG cfg_;
};

}  // namespace ilc
