// An asm statement of GNU C as a call of LLVM's inline assembly, with x86's registers and constraints.
#include <llvm/IR/InlineAsm.h>

#include "e2l/cpu/cpu.h"
#include "e2l/expr.h"

namespace diz2llvm {
namespace {

using llvm::StringRef;
using llvm::Value;

// Appended to each statement, with or without a clobber list of its own, because x86 instructions
// commonly change the flags.
constexpr const char* kClobberRegisters = "~{dirflag},~{fpsr},~{flags}";

// An operand can allow both memory and a register, as with "g" or "rm". An output then goes to
// memory, while an input is passed as a value.
struct ConstraintInfo {
  const an_asm_operand* operand;
  bool allowsMemory = false;
  bool allowsRegister = false;
  bool isReadAndWritten = false;
  int tiedOperand = -1;  // of an input: the output whose place it shares
};

// `outputs` must already hold the output that a digit refers to. An input "0" is tied to output 0
// and takes over what that one allows, since both share one place. A digit without such an output
// is ignored here.
ConstraintInfo classify(const an_asm_operand* operand, const std::vector<ConstraintInfo>& outputs) {
  const StringRef text = operand->constraints_string;
  ConstraintInfo info{operand, text.find_first_of("gXm") != text.npos,
                      text.find_first_of("gXrADNQRSZabcdeqtuxy") != text.npos, text.startswith("+")};
  const size_t digit = text.find_first_of("0123456789");
  if (operand->is_output_operand || digit == text.npos || size_t(text[digit] - '0') >= outputs.size())
    return info;
  info.tiedOperand = text[digit] - '0';
  info.allowsMemory = outputs[info.tiedOperand].allowsMemory;
  info.allowsRegister = outputs[info.tiedOperand].allowsRegister;
  return info;
}

// The leading '=' or '+' goes because addOutput writes its own prefix: "+a" becomes "{ax}" and
// "=g" becomes "imr". Characters that aren't in the table pass unchanged, among them the digit of
// a tied input.
std::string simplifyConstraint(StringRef text) {
  constexpr std::pair<char, const char*> kSpellings[] = {
      {'=', ""},     {'+', ""},     {'!', ""},     {'*', ""},     {'?', ""},
      {'[', ""},     {'g', "imr"},  {'a', "{ax}"}, {'b', "{bx}"}, {'c', "{cx}"},
      {'d', "{dx}"}, {'S', "{si}"}, {'D', "{di}"}, {'t', "{st}"}, {'u', "{st(1)}"}};
  std::string result;
  for (const char letter : text) {
    const auto* row = llvm::find_if(kSpellings, [letter](const auto& each) { return each.first == letter; });
    result += row == std::end(kSpellings) ? std::string(1, letter) : row->second;
  }
  return result;
}

// Takes what follows a '%' off the text: "0" gives "$0", "k1" gives "${1:k}".
std::string convertPercent(StringRef& text) {
  if (text.consume_front("%")) return "%";
  // LLVM replaces this by a number that is unique to each emitted copy of the statement, which
  // keeps local labels apart.
  if (text.consume_front("=")) return "${:uid}";
  if (text.empty()) return "";
  // At most one letter is taken as the modifier.
  const StringRef modifier = text.take_front(llvm::isAlpha(text[0]));
  text = text.drop_front(modifier.size());
  unsigned number = 0;
  // consumeInteger returns true on failure, so a modifier without a number and an operand given by
  // name both end here.
  if (text.consumeInteger(10, number)) cannotTranslate("this operand reference in an asm statement");
  return modifier.empty() ? "$" + std::to_string(number)
                          : "${" + std::to_string(number) + ":" + modifier.str() + "}";
}

// In a statement without operands and clobbers '%' means nothing.
std::string convertAsmTemplate(StringRef text, bool isSimple) {
  std::string result;
  while (!text.empty()) {
    const char next = text[0];
    text = text.drop_front();
    // LLVM marks operands with '$', so a literal one is doubled: "movl $1, %0" becomes "movl $$1,
    // $0". In a simple statement "%eax" stays as it is.
    result += next == '$' ? "$$" : next == '%' && !isSimple ? convertPercent(text) : std::string(1, next);
  }
  return result;
}

class AsmCall {
 public:
  AsmCall(E2lFunction& function, const an_asm_entry* entry)
      : expr_(function), builder_(function.builder), entry_(entry) {
    // Classifying a tied input looks into outputs_, so the outputs have to come before the inputs
    // in the list.
    for (const an_asm_operand* operand : each(entry->operands))
      (operand->is_output_operand ? outputs_ : inputs_).push_back(classify(operand, outputs_));
  }

  void emit() {
    // These go behind the declared inputs, because the template refers to operands by number.
    // Placed earlier, they would shift the number of each input.
    Operands readBack;  // the input halves of outputs that are also read
    for (size_t i = 0; i < outputs_.size(); ++i) addOutput(i, readBack);
    for (const ConstraintInfo& input : inputs_) addInput(input);
    llvm::append_range(operands_.constraints, readBack.constraints);
    llvm::append_range(operands_.arguments, readBack.arguments);
    // LLVM wants outputs, inputs and clobbers in this order, and the arguments in the order of the
    // constraints that take one.
    for (const a_named_register_list* clobber : each(entry_->clobbers))
      operands_.constraints.push_back(
          "~{" + std::string(clobber->name == StringRef("flags") ? "cc" : clobber->name) + "}");
    operands_.constraints.push_back(kClobberRegisters);
    storeResults(emitCall());
  }

 private:
  // With isIndirect set, the value is an address through which the statement reads or writes, and
  // its constraint carries a '*'.
  struct Argument {
    Value* value;
    bool isIndirect;
  };
  struct Operands {
    std::vector<std::string> constraints;
    std::vector<Argument> arguments;
  };

  static uint64_t sizeOf(const ConstraintInfo& info) { return size_of_type(info.operand->expr->type); }

  void addOutput(size_t number, Operands& readBack) {
    const ConstraintInfo& output = outputs_[number];
    const std::string constraint = simplifyConstraint(output.operand->constraints_string);
    const EValue object = expr_.transLvalue(output.operand->expr);
    // An aggregate goes by address even when its constraint asks for a register. Outputs passed
    // this way are written by the statement itself and have no entry in destinations_.
    if (output.allowsMemory || astTypeIsAggregate(object.type)) {
      operands_.constraints.push_back("=*" + constraint);
      operands_.arguments.push_back({object.address, true});
    } else {
      operands_.constraints.push_back("=" + constraint);
      // destinations_ and resultTypes_ grow together, as storeResults finds a result by its index.
      destinations_.push_back(object);
      resultTypes_.push_back(builder_.unit.types.translate(object.type));
      // Both halves of a tied pair must have one width. An 8-byte input tied to a 4-byte output
      // makes the result an i64, which storeResults cuts down again.
      for (const ConstraintInfo& input : inputs_)
        if (input.tiedOperand == static_cast<int>(number) && sizeOf(input) > sizeOf(output))
          resultTypes_.back() = builder_.getIntNTy(sizeOf(input) * targ_char_bit);
    }
    if (!output.isReadAndWritten) return;
    const bool inMemory = output.allowsMemory && !output.allowsRegister;
    // An output "+r" with number 0 is read through an input tied to "0", and "+m" passes its
    // address a second time as "*m". The number is right because outputs are the first
    // constraints.
    readBack.constraints.push_back(inMemory                ? "*" + constraint
                                   : output.allowsRegister ? std::to_string(number)
                                                           : constraint);
    // The load is emitted ahead of the call, so the statement sees the value from before it.
    readBack.arguments.push_back({inMemory ? object.address : builder_.emitLoad(object), inMemory});
  }

  void addInput(const ConstraintInfo& input) {
    const an_expr_node* node = input.operand->expr;
    const bool inMemory = input.allowsMemory && !input.allowsRegister;
    Value* value = inMemory ? expr_.transLvalue(node).address : expr_.translate(node);
    // The opposite case to the widening in addOutput: a 4-byte input tied to an 8-byte output is
    // taken as an i32 and zero-extended to i64. Reinterpreting it first lets values that aren't
    // integers pass by their bits.
    if (!inMemory && input.tiedOperand >= 0 && sizeOf(input) < sizeOf(outputs_[input.tiedOperand]))
      value = builder_.CreateZExt(
          builder_.emitReinterpret(value, builder_.getIntNTy(sizeOf(input) * targ_char_bit)),
          builder_.getIntNTy(sizeOf(outputs_[input.tiedOperand]) * targ_char_bit), "conv");
    operands_.constraints.push_back((inMemory ? "*" : "") +
                                    simplifyConstraint(input.operand->constraints_string));
    operands_.arguments.push_back({value, inMemory});
  }

  llvm::CallInst* emitCall() {
    std::vector<Value*> values;
    std::vector<llvm::Type*> types;
    for (const Argument& argument : operands_.arguments) {
      values.push_back(argument.value);
      types.push_back(argument.value->getType());
    }
    // A single result is returned bare and several as a struct, which storeResults has to take
    // apart in the same way.
    llvm::Type* result = resultTypes_.empty() ? builder_.getVoidTy()
                         : resultTypes_.size() == 1
                             ? resultTypes_[0]
                             : llvm::StructType::get(builder_.getContext(), resultTypes_);
    auto* type = llvm::FunctionType::get(result, types, false);
    const std::string constraints = llvm::join(operands_.constraints, ",");
    // InlineAsm::get expects constraints that match the function type, so a mismatch is refused
    // before it is called.
    if (!llvm::InlineAsm::Verify(type, constraints)) cannotTranslate("these constraints of an asm statement");
    const std::string text =
        convertAsmTemplate(textOf(entry_->asm_string), !entry_->operands && !entry_->clobbers);
    // The last argument of get marks side effects, so LLVM keeps the statement even when its
    // results aren't used.
    llvm::CallInst* call =
        builder_.CreateCall(type, llvm::InlineAsm::get(type, text, constraints, true), values);
    call->setDoesNotThrow();
    // LLVM needs the pointee type of an indirect operand as an attribute of the call.
    for (unsigned i = 0; i < values.size(); ++i)
      if (operands_.arguments[i].isIndirect)
        call->addParamAttr(i, llvm::Attribute::get(call->getContext(), llvm::Attribute::ElementType,
                                                   types[i]->getPointerElementType()));
    return call;
  }

  void storeResults(llvm::CallInst* call) {
    for (unsigned i = 0; i < destinations_.size(); ++i) {
      Value* value = destinations_.size() == 1 ? call : builder_.CreateExtractValue(call, i, "asmresult");
      const a_type* type = destinations_[i].type;
      // The types differ when a wider tied input enlarged the result. An i64 for a 4-byte float is
      // cut to i32 and its bits are then taken as the float.
      if (llvm::Type* stored = builder_.unit.types.translate(type); stored != value->getType())
        value = builder_.emitReinterpret(
            builder_.CreateTrunc(value, builder_.getIntNTy(size_of_type(type) * targ_char_bit)), stored);
      // emitStore also takes bit-fields and vector lanes, so an output needn't be a whole object.
      builder_.emitStore(value, destinations_[i]);
    }
  }

  E2lExpr expr_;
  E2lBuild& builder_;
  const an_asm_entry* entry_;
  std::vector<ConstraintInfo> outputs_;
  std::vector<ConstraintInfo> inputs_;
  Operands operands_;
  std::vector<EValue> destinations_;  // of the outputs in registers
  std::vector<llvm::Type*> resultTypes_;
};

}  // namespace

void transAsmStmt(E2lFunction& function, const an_asm_entry* entry) { AsmCall(function, entry).emit(); }

}  // namespace diz2llvm
