#pragma once
#include <array>

#include "sc/ir/inst.h"

// Computes an ALU instruction whose sources are known, and gives the bits that the chip would write:
//
//   AluEvaluator math(compiler);
//   if (math.EvalInst(inst, {2, 3})) Fold(inst, math.aluOut.result);
namespace sc {

struct AluOut {
  uint64_t result = 0;   // in the low end, with zeros above the result's width; 0 for a compare
  bool condBit = false;  // a compare's outcome, a carry or borrow, the scalar condition code
};

class AluEvaluator {
 public:
  // For each source the bytes that it reads, in the low end and before its modifiers. A carry or a lane mask
  // is a source like the others.
  static constexpr uint32_t kMaxSources = 4;
  using Sources = std::array<uint64_t, kMaxSources>;

  explicit AluEvaluator(const CompilerBase* compiler) : compiler_(compiler) {}

  // False for an operation that isn't modelled, and where lanes would get different results.
  bool EvalInst(const SCInst* inst, const Sources& sources);
  // The same for an instruction whose sources are immediates; false if one is not.
  bool EvalInst(const SCInst* inst);

  AluOut aluOut;  // of the last evaluation that answered true

 private:
  const CompilerBase* compiler_;
};

}  // namespace sc
