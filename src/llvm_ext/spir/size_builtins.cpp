// The drafts of SPIR leave the width of size_t open and compute with it through functions. Their calls become
// instructions; a call whose types don't suit its name stays, and fails in the link.
#include "llvm_ext/spir/steps.h"

namespace KivSpir {
namespace {

// Null where the call doesn't suit.
using Builder = Value* (*)(IRBuilder<>& builder, CallInst& call);

bool hasIntegers(const CallInst& call, unsigned count) {
  return call.arg_size() >= count &&
         all_of(make_range(call.arg_begin(), call.arg_begin() + count), [&](Value* value) {
           return value->getType()->isIntegerTy() && value->getType() == call.getArgOperand(0)->getType();
         });
}

Value* convert(IRBuilder<>& builder, CallInst& call) {
  Type* type = call.getType();
  if (!hasIntegers(call, 1) || !(type->isIntOrPtrTy() || type->isFloatingPointTy())) return nullptr;
  Value* value = call.getArgOperand(0);
  return builder.CreateCast(CastInst::getCastOpcode(value, false, type, false), value, type, "spir_unary");
}

template <Instruction::BinaryOps operation>
Value* binary(IRBuilder<>& builder, CallInst& call) {
  if (!hasIntegers(call, 2) || call.getType() != call.getArgOperand(0)->getType()) return nullptr;
  return builder.CreateBinOp(operation, call.getArgOperand(0), call.getArgOperand(1), "spir_binary");
}

Value* copy(IRBuilder<>&, CallInst& call) {
  return call.arg_size() > 0 && call.getArgOperand(0)->getType() == call.getType() ? call.getArgOperand(0)
                                                                                   : nullptr;
}

Value* invert(IRBuilder<>& builder, CallInst& call) {
  return hasIntegers(call, 1) && copy(builder, call) ? builder.CreateNot(call.getArgOperand(0), "spir_unary")
                                                     : nullptr;
}

Value* compare(IRBuilder<>& builder, CallInst& call) {
  const auto* code = call.arg_size() == 3 ? dyn_cast<ConstantInt>(call.getArgOperand(2)) : nullptr;
  if (!code || !hasIntegers(call, 2) || !call.getType()->isIntegerTy()) return nullptr;
  const auto predicate = CmpInst::Predicate(code->getLimitedValue(CmpInst::BAD_ICMP_PREDICATE));
  if (!CmpInst::isIntPredicate(predicate)) return nullptr;
  Value* holds = builder.CreateICmp(predicate, call.getArgOperand(0), call.getArgOperand(1), "spir_compare");
  return builder.CreateSExt(holds, call.getType(), "spir_unary");
}

// Null unless the call gives a pointer to something that has a size.
Type* pointeeOf(const CallInst& call) {
  Type* pointee = call.getType()->isPointerTy() ? call.getType()->getPointerElementType() : nullptr;
  return pointee && pointee->isSized() ? pointee : nullptr;
}

Value* advance(IRBuilder<>& builder, CallInst& call) {
  if (!pointeeOf(call) || !copy(builder, call) || call.arg_size() != 2) return nullptr;
  return builder.CreateGEP(pointeeOf(call), call.getArgOperand(0), call.getArgOperand(1), "spir_gep");
}

Value* allocate(IRBuilder<>& builder, CallInst& call) {
  if (!pointeeOf(call) || call.getType()->getPointerAddressSpace() != kPrivate) return nullptr;
  return builder.CreateAlloca(pointeeOf(call), nullptr, "spir_alloca");
}

Value* pointerWidth(IRBuilder<>&, CallInst& call) {
  if (!call.getType()->isIntegerTy()) return nullptr;
  return ConstantInt::get(call.getType(), call.getModule()->getDataLayout().getPointerSizeInBits());
}

Value* null(IRBuilder<>&, CallInst& call) {
  return call.getType()->isIntOrPtrTy() ? Constant::getNullValue(call.getType()) : nullptr;
}

struct Rule {
  StringLiteral name;  // behind "__spir_"; a final "*" stands for any rest
  Builder build;
};
constexpr Rule kRules[] = {
    {"sizet_convert_*", convert},
    {"sizet_add", binary<Instruction::Add>},
    {"sizet_sub", binary<Instruction::Sub>},
    {"sizet_mul", binary<Instruction::Mul>},
    {"sizet_udiv", binary<Instruction::UDiv>},
    {"sizet_sdiv", binary<Instruction::SDiv>},
    {"sizet_urem", binary<Instruction::URem>},
    {"sizet_srem", binary<Instruction::SRem>},
    {"sizet_or", binary<Instruction::Or>},
    {"sizet_and", binary<Instruction::And>},
    {"sizet_xor", binary<Instruction::Xor>},
    {"sizet_shl", binary<Instruction::Shl>},
    {"sizet_lshr", binary<Instruction::LShr>},
    {"sizet_ashr", binary<Instruction::AShr>},
    {"sizet_not", invert},
    {"sizet_cmp", compare},
    {"sizet_add_ptr*", advance},
    {"sizet_alloca", allocate},
    {"size_of_sizet", pointerWidth},
    {"size_of_pointer", pointerWidth},
    {"sampler_initialize", copy},
    {"globals_initializer", copy},
    {"eventt_null", null},
    {"get_null_ptr*", null},
};

const Rule* findRule(StringRef name) {
  if (!name.consume_front("__spir_")) return nullptr;
  for (const Rule& rule : kRules)
    if (rule.name.endswith("*") ? name.startswith(rule.name.drop_back()) : name == rule.name) return &rule;
  return nullptr;
}

}  // namespace

void replaceSpirBuiltins(Module& module) {
  for (Function& function : module) {
    if (!function.isDeclaration() || !function.getName().contains("__spir_")) continue;
    if (const Rule* rule = findRule(DemangledName(function.getName()).base))
      replaceCalls(function, rule->build);
  }
}

}  // namespace KivSpir
