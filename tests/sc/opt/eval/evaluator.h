#pragma once
#include <optional>

#include "sc/emit/program.h"
#include "sc/opt/alu_eval.h"

// One instruction, written as the IR's text has it, for the evaluator and for the chip.
struct OneInstruction : Program {
  explicit OneInstruction(const std::string& text, TargetChip chip = SCCHIP_BRIMMEL)
      : Program(chip, "B0\n" + text + "\n s_endpgm #0\n"),
        inst(*compiler->cfg->GetMainEntry()->insts.begin()) {}

  std::optional<AluOut> Evaluate(const AluEvaluator::Sources& sources) {
    AluEvaluator math(compiler);
    return math.EvalInst(inst, sources) ? std::optional(math.aluOut) : std::nullopt;
  }

  SCInst* const inst;
};
