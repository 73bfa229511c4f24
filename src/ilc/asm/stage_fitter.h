#pragma once
#include "ilc/asm/stages.h"

namespace ilc {

constexpr int32_t kMostInputs = 32;  // that the client's records hold

// What the stages have in common when inputs and outputs get their places.
class StageFitter {
 protected:
  explicit StageFitter(CFG* cfg)
      : cfg_(cfg), generation_(cfg->chip->facts.generation), temps_(cfg->chip->Registers(cfg).temps) {}

  [[noreturn]] void Refuse(const char* why) const {
    cfg_->compiler->Fail(sc::SCERR_UNSUPPORTED_INSTRUCTION, why);
  }
  [[noreturn]] void RefuseInputs() const {
    cfg_->compiler->Fail(sc::SCERR_BAD_PROGRAM, "there are too many inputs");
  }

  void PutInto(IRInst* load, int32_t number);

  // Exports for the channels of one place become one. Null: there are none.
  IRInst* Join(IRInst* const (&parts)[4]);

  // A new operation before `inst`, on the first channel of a source that it has.
  IRInst* Compute(IRInst* inst, Op op, const Operand& source);

  // All that read the input get this channel of its register.
  IRInst* ReadFrom(IRInst* load, int channel);

  static uint32_t ChannelsRead(const IRInst* inst);

  CFG* const cfg_;
  const Generation generation_;
  const int32_t temps_;
};

void FitPixels(CFG* cfg);

}  // namespace ilc
