#pragma once
#include <memory>

#include "../sc/sc_test.h"
#include "ilc/ir/cfg.h"

namespace ilc {

// A graph of its own for a test, for the chip that is named.
class TestGraph {
 public:
  explicit TestGraph(sc::TargetChip chip = sc::SCCHIP_VESSA)
      : compiler(chip), limits_(NewHwLimits(chip)), cfg_(compiler.get(), limits_.get(), &compiler->irArena) {}

  CFG* get() { return &cfg_; }
  CFG* operator->() { return &cfg_; }

  TestCompiler compiler;

 private:
  std::unique_ptr<HwLimits> limits_;
  CFG cfg_;
};

}  // namespace ilc
