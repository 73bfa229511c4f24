// Calls the library's correctly rounded functions, as the front end does when it is asked to.
#include "llvm/IR/InstIterator.h"
#include "llvm_ext/spir/loader.h"
#include "llvm_ext/spir/steps.h"

namespace KivSpir {
namespace {

std::string codeOf(Type* type) {
  const auto* vector = dyn_cast<FixedVectorType>(type);
  return (vector ? std::to_string(vector->getNumElements()) : "") + "f32";
}

void roundQuotient(Instruction& division) {
  Type* const type = division.getType();
  IRBuilder<> builder(&division);
  const FunctionCallee divide =
      division.getModule()->getOrInsertFunction("__precise_fp32_div_" + codeOf(type), type, type, type);
  division.replaceAllUsesWith(builder.CreateCall(divide, {division.getOperand(0), division.getOperand(1)}));
  division.eraseFromParent();
}

}  // namespace

void roundCorrectly(Module& module) {
  for (Function& function : module) {
    for (Instruction& instruction : make_early_inc_range(instructions(function)))
      if (instruction.getOpcode() == Instruction::FDiv && instruction.getType()->getScalarType()->isFloatTy())
        roundQuotient(instruction);
    StringRef code = function.getName();
    if (function.isDeclaration() && code.consume_front("__sqrt_") && code.endswith("f32"))
      function.replaceAllUsesWith(
          module.getOrInsertFunction(("__precise_fp32_sqrt_" + code).str(), function.getFunctionType())
              .getCallee());
  }
}

}  // namespace KivSpir
