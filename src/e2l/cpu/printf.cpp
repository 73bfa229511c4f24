// printf on the CPU: a conversion of a vector becomes one conversion for each lane, with commas between them.
#include "e2l/cpu/cpu.h"
#include "e2l/expr.h"

namespace diz2llvm {
namespace {

using llvm::StringRef;

const a_constant* literalOf(const an_expr_node* node) {
  while (is_operation(node, eok_cast) || is_operation(node, eok_array_to_pointer)) node = node->operands;
  if (node->kind != enk_constant) return nullptr;
  const a_constant* constant = node->constant;
  if (constant->kind == ck_address && constant->address.kind == abk_constant && constant->address.offset == 0)
    constant = constant->address.constant;
  return constant->kind == ck_string ? constant : nullptr;
}

// "%5v2hld" gives "%5d,%5d". The length "hl" means 32 bits, and only vectors have it.
std::string expandConversion(StringRef conversion) {
  constexpr unsigned kWidths[] = {2, 3, 4, 8, 16};
  auto [head, tail] = conversion.split('v');
  unsigned lanes = 0;
  if (tail.consumeInteger(10, lanes) || !llvm::is_contained(kWidths, lanes)) return conversion.str();
  tail.consume_front("hl");
  return llvm::join(std::vector<std::string>(lanes, (head + tail).str()), ",");
}

std::string transVectorFormatPrintf(StringRef format) {
  std::string result;
  for (size_t start; (start = format.find('%')) != StringRef::npos;) {
    const size_t last = format.find_first_of("diouxXfFeEgGaAcsp%", start + 1);
    if (last == StringRef::npos) break;
    result += format.take_front(start).str() + expandConversion(format.slice(start, last + 1));
    format = format.drop_front(last + 1);
  }
  return result + format.str();
}

// With the promotions of C's variable arguments.
void updateArgs(E2lBuild& builder, llvm::Value* value, const a_type* type,
                std::vector<llvm::Value*>& arguments) {
  if (auto* vector = llvm::dyn_cast<llvm::FixedVectorType>(value->getType())) {
    for (unsigned i = 0; i < vector->getNumElements(); ++i)
      updateArgs(builder, builder.CreateExtractElement(value, builder.getInt32(i)), skip_vector_type(type),
                 arguments);
    return;
  }
  if (value->getType()->isFloatingPointTy())
    value = builder.CreateFPCast(value, builder.getDoubleTy(), "conv");
  if (astTypeIsPromotable(type))
    value = builder.CreateIntCast(value, builder.getInt32Ty(), astTypeIsSigned(type), "conv");
  arguments.push_back(value);
}

}  // namespace

llvm::Value* transCpuPrintf(E2lFunction& function, const a_routine* printf, const an_expr_node* arguments) {
  E2lBuild& builder = function.builder;
  llvm::FunctionType* type = function.unit.types.transFuncType(printf->type);
  const a_constant* literal = literalOf(arguments);
  llvm::Value* format = literal ? function.unit.getConstantStrVar(transVectorFormatPrintf(textOf(literal)))
                                : E2lExpr(function).translate(arguments);
  std::vector<llvm::Value*> values = {builder.emitPointerCast(format, type->getParamType(0))};
  for (const an_expr_node* argument : each(arguments->next))
    updateArgs(builder, E2lExpr(function).translate(argument), argument->type, values);

  const llvm::FunctionCallee lookUp = function.unit.getFunctionWithTypename(
      llvm::FunctionType::get(type->getPointerTo(), {builder.getInt32Ty()}, false), "__kiv_get_builtin_fptr");
  llvm::CallInst* call =
      builder.CreateCall(type, builder.CreateCall(lookUp, builder.getInt32(0), "call"), values, "call");
  call->setDoesNotThrow();
  return call;
}

}  // namespace diz2llvm
