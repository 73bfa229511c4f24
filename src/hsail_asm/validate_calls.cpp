// The arguments of a call must agree with what the called function, or the signature, declares.
#include "hsail_asm/validate.h"

namespace HSAIL_ASM {

namespace {
struct Formal {
  BrigTypeX type;
  unsigned alignment;
  bool isArray;
  uint64_t dim;
};

template <class Declaration>
Formal formalOf(const Declaration& declared) {
  return {declared.type(), getPhysicalAlignment(declared), declared.modifier().isArray(), declared.dim()};
}

struct ArgumentLists {
  OperandArgumentList out;
  OperandArgumentList in;
};
}  // namespace

static void validateCallArg(const OperandArgumentList& list, const DirectiveVariable& actual,
                            const Formal& formal) {
  const SymbolModifier modifier = actual.modifier();
  validate(list, actual.segment() == BRIG_SEGMENT_ARG, "Call arguments must be defined in arg segment");
  validate(list, actual.type() == formal.type, "Incompatible types of formal and actual parameters");
  validate(list, getPhysicalAlignment(actual) == formal.alignment,
           "Incompatible alignment of formal and actual parameters");
  if (!formal.isArray) {
    validate(list, !modifier.isArray(), "Actual parameter must be scalar (not array)");
    return;
  }
  validate(list, modifier.isArray(), "Actual parameter must be an array");
  validate(list, !modifier.isFlexArray(), "Actual parameter must have fixed size (cannot be flexible array)");
  validate(list, formal.dim == 0 || formal.dim == actual.dim(),
           "Incompatible formal and actual parameters: arrays must have the same length");
}

// Calls may share lists of functions and of arguments, so that a small program could ask for ever more
// comparisons. No program whose calls have lists of their own comes near the limit.
static void countComparisons(ValidatorImpl& state, const Inst& call, const ArgumentLists& lists) {
  const BrigContainer& program = state.container;
  const uint64_t size =
      uint64_t(program.directives().size()) + program.insts().size() + program.operands().size();
  state.comparedArguments += 1 + lists.out.elementCount() + lists.in.elementCount();
  validate(call, state.comparedArguments <= 64 * size,
           "Calls share too long lists of functions or arguments");
}

// `formal` is the first of the function's arguments that the list stands for.
static void validateArguments(const ValidatorImpl& state, const OperandArgumentList& list, Directive formal) {
  const auto actuals = list.elements();
  for (unsigned i = 0; i < actuals.size(); ++i, formal = state.next(formal))
    validateCallArg(list, actuals[i], formalOf(DirectiveVariable(formal)));
}

static void validateFuncArgs(ValidatorImpl& state, const Inst& call, const ArgumentLists& lists,
                             const DirectiveFunction& function) {
  countComparisons(state, call, lists);
  if (lists.out.elementCount() != 0) {  // a call may drop the results
    validate(lists.out, lists.out.elementCount() == function.outArgCount(),
             "Invalid number of output parameters");
    validateArguments(state, lists.out, state.next(function));
  }
  validate(lists.in, lists.in.elementCount() == function.inArgCount(), "Invalid number of input parameters");
  validateArguments(state, lists.in, function.firstInArg());
}

static void validateSignatureArgs(ValidatorImpl& state, const Inst& call, const ArgumentLists& lists,
                                  const DirectiveSignature& signature) {
  countComparisons(state, call, lists);
  const auto formals = signature.args();
  const auto outputs = lists.out.elements();
  const auto inputs = lists.in.elements();
  validate(call, outputs.size() == 0 || outputs.size() == signature.outArgCount(),
           "Invalid number of output parameters");
  for (unsigned i = 0; i < outputs.size(); ++i) validateCallArg(lists.out, outputs[i], formalOf(formals[i]));
  validate(call, inputs.size() == signature.inArgCount(), "Invalid number of input parameters");
  for (unsigned i = 0; i < inputs.size(); ++i)
    validateCallArg(lists.in, inputs[i], formalOf(formals[signature.outArgCount() + i]));
}

// The rules of the opcode have seen to both lists, and to the kinds of the other operands.
void validateCall(ValidatorImpl& state, const Inst& call) {
  const ArgumentLists lists{call.operand(0), call.operand(2)};
  if (const OperandFunctionRef direct = call.operand(1)) {
    validateFuncArgs(state, call, lists, direct.ref());
    return;
  }
  if (const OperandSignatureRef signature = call.operand(3))
    validateSignatureArgs(state, call, lists, signature.ref());
  const OperandFunctionList functions = call.operand(3);
  for (unsigned i = 0; i < functions.elements().size(); ++i)
    validateFuncArgs(state, call, lists, functions.elements()[i]);
}

}  // namespace HSAIL_ASM
