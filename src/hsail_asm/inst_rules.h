#pragma once
#include "hsail_asm/inst_props.h"

// An instruction must obey the rules of its opcode, which inst_rules.def lists.
namespace HSAIL_ASM {

class InstValidator : PropValidator {
 public:
  using PropValidator::PropValidator;

  // The instruction's operands must have passed their own checks.
  void validateInst(const Inst& inst) const;

  struct Rule;

 private:
  void validateRule(const Inst& inst, const Rule& rule) const;
};

}  // namespace HSAIL_ASM
