#pragma once
#include "llvm/IR/IRBuilder.h"
#include "llvm_ext/libcalls/math_names.h"

// Rewrites calls of the math builtins. Unless unsafe math is allowed, a rule keeps the function's accuracy
// and all that it gives for zeros, infinities and NaN.
namespace llvm {
class AAResults;

// Null when it or the number is denormal, zero or infinite: the GPU would flush it.
Constant* normalReciprocal(const ConstantFP& number);

class KIVLibCalls {
 public:
  // Passes over the whole program fit internal functions to the calls that they have. Only before those have
  // run may a rule add a call of one.
  enum class Internals { MayBeSpecialized, AreIntact };

  explicit KIVLibCalls(bool unsafeMath, Internals internals = Internals::MayBeSpecialized,
                       AAResults* aliases = nullptr)
      : unsafeMath_(unsafeMath), internals_(internals), aliases_(aliases) {}

  bool foldCalls(Function& function);

  // Nothing unless the call's types are those that the callee's name promises.
  static std::optional<MathBuiltin> builtinOf(const CallInst& call);

 private:
  // The call at hand. New instructions go before it.
  struct Call : IRBuilder<> {
    Call(CallInst& instruction, const MathBuiltin& builtin)
        : IRBuilder<>(&instruction), instruction(instruction), builtin(builtin) {}
    Value* argument(unsigned index) const { return instruction.getArgOperand(index); }
    Constant* number(double value) const { return ConstantFP::get(instruction.getType(), value); }
    Value* reciprocal(Value* value, const Twine& name) { return CreateFDiv(number(1), value, name); }

    CallInst& instruction;
    const MathBuiltin builtin;
  };

  // Each gives the value that replaces the call, or null.
  Value* fold(Call& call);
  Value* foldSpecialValues(Call& call);
  Value* foldToHardware(Call& call);
  Value* foldDivide(Call& call);
  Value* foldRemainder(Call& call);
  Value* foldFmaMad(Call& call);
  Value* foldRootn(Call& call);
  Value* foldPow(Call& call);
  Value* foldPowerOfBase(Call& call);
  Value* foldExactPower(Call& call, double exponent);
  Value* foldConstantPower(Call& call, double exponent);
  Value* foldPowThroughLogarithm(Call& call, std::optional<double> exponent);
  Value* foldSinCos(Call& call);

  void forwardLoadedArgument(Call& call, unsigned index);
  Function* getFunction(Call& call, StringRef name, FunctionType* type);
  Function* getUnaryFunction(Call& call, StringRef name);
  Value* callUnary(Call& call, StringRef function, Value* argument, const Twine& name);

  const bool unsafeMath_;
  const Internals internals_;
  AAResults* const aliases_;
};

}  // namespace llvm
