#pragma once
#include <memory>

#include "../sc/sc_test.h"
#include "ilc/ir/cfg.h"

namespace ilc {

// A graph of its own for a test, for the chip that is named.
class TestGraph {
 public:
  explicit TestGraph(sc::TargetChip chip = sc::SCCHIP_VESSA)
      : compiler(HasShaderCompiler(chip) ? chip : sc::SCCHIP_SABREL),
        limits_(NewHwLimits(chip)),
        cfg_(compiler.get(), limits_.get(), &compiler->irArena) {}

  CFG* get() { return &cfg_; }
  CFG* operator->() { return &cfg_; }

  TestCompiler compiler;

 private:
  // The older chips have none, and its test client wants one that has.
  static bool HasShaderCompiler(sc::TargetChip chip) { return sc::FactsOf(chip).generation == sc::SCGEN_PD; }

  std::unique_ptr<HwLimits> limits_;
  CFG cfg_;
};

}  // namespace ilc
