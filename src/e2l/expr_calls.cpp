// Calls, and the builtins that are instructions instead of functions of the library.
#include "e2l/cpu/cpu.h"
#include "e2l/expr.h"
#include "e2l/gnu_builtins.h"
#include "frontend/opencl/builtin_kinds.h"

namespace diz2llvm {
namespace {

using llvm::Value;

// Whether a plain instruction does what a `convert_` builtin of that name asks for: such instructions don't
// saturate, and round toward zero for integers and to nearest for floats.
bool isTrivialConv(llvm::StringRef name, const a_type* from, const a_type* to) {
  // Only element types matter, so a conversion of vectors is judged like one of scalars. Typedefs
  // are stripped first, because the test for equal types compares pointers.
  from = f_skip_typerefs(skip_vector_type(from));
  to = f_skip_typerefs(skip_vector_type(to));
  if (from == to) return true;
  const bool roundsUpOrDown = name.contains("_rtp") || name.contains("_rtn");
  if (!is_integral_type(to)) {
    // An integer source must be strictly smaller than the float: short to float (2 < 4) is exact,
    // int to float (4 < 4 fails) may round. Between floats equal size is enough. An inexact
    // conversion stays plain only without _rtp, _rtn or _rtz.
    const bool isExact = is_integral_type(from) ? from->size < to->size : from->size <= to->size;
    return isExact || !(roundsUpOrDown || name.contains("_rtz"));
  }
  if (!is_integral_type(from)) return !(name.contains("_sat") || roundsUpOrDown || name.contains("_rte"));
  // Between integers only saturation can matter. With _sat, uchar to short is plain because every
  // value fits, but char to ushort is not, since -1 would have to be clamped.
  const bool alwaysFits = from->size < to->size && (astTypeIsSigned(to) || !astTypeIsSigned(from));
  return alwaysFits || !name.contains("_sat");
}

// Holds for single precision only, on targets other than x86 and with the setting on. A vector
// counts by its element type.
bool isPreciseSquareRoot(const an_expr_node* call, const a_routine* builtin) {
  const a_type* element = f_skip_typerefs(skip_vector_type(call->type));
  return settings.kiv_opencl_enable_precisefp32 && !is_x86_target() &&
         sourceName(builtin->source_corresp) == "sqrt" && element->kind == tk_float &&
         element->float_kind == fk_float;
}

// Sees through an explicit `&f` and through a constant that holds a routine's address, unless that
// constant was implicitly cast. Null means that the callee has to be evaluated as a pointer.
const a_routine* routineNamedBy(const an_expr_node* callee) {
  if (is_operation(callee, eok_address_of)) callee = callee->operands;
  if (callee->kind == enk_routine) return callee->routine;
  const bool isAddress = callee->kind == enk_constant && callee->constant->kind == ck_address &&
                         callee->constant->address.kind == abk_routine && !callee->constant->implicit_cast;
  return isAddress ? callee->constant->address.routine : nullptr;
}

}  // namespace

// A builtin gets the first chance. When transBuiltin gives null, the same node is translated again
// as an ordinary call, so a null result must come before any argument has been translated.
Value* E2lExpr::transCall(const an_expr_node* node, const EValue* destination) {
  const a_routine* routine = routineNamedBy(node->operands);
  if (routine && routine->builtin_function_kind != bfk_none)
    if (Value* result = transBuiltin(node, routine)) return result;
  return transOrdinaryCall(node, routine ? unit_.getFunction(routine) : translate(node->operands),
                           destination);
}

// An aggregate is passed as the address of a copy.
Value* E2lExpr::transArgument(const an_expr_node* argument) {
  // No copy is made at this point: the address is that of the object itself, or of a temporary if
  // the argument had no storage.
  if (is_passed_by_address(argument->type)) return transLvalue(argument).address;
  return getParamTypeABI(argument->type) ? translate(argument) : rvalue2lvalue(argument).address;
}

E2lExpr::Arguments E2lExpr::transArguments(const an_expr_node* first) {
  Arguments values;
  for (const an_expr_node* argument : each(first)) values.push_back(transArgument(argument));
  return values;
}

// The LLVM signature comes from the routine's declared type, or from what the callee's pointer
// type leads to. The arguments are then fitted to it, and the result is returned, stored or left
// in memory by the callee.
Value* E2lExpr::transOrdinaryCall(const an_expr_node* node, Value* callee, const EValue* destination) {
  const a_routine* routine = routineNamedBy(node->operands);
  const a_type* calleeType = routine ? routine->type : node->operands->type;
  const a_type* routineType = is_function_type(calleeType) ? calleeType : type_pointed_to(calleeType);
  llvm::FunctionType* type = unit_.types.transFuncType(routineType);

  Arguments arguments = transArguments(node->operands->next);
  const bool returnsInMemory = destination && !getReturnTypeABI(node->type);
  // The address for the result becomes the first argument, ahead of the written ones: a call
  // `f(1)` that returns such a struct passes two arguments.
  if (returnsInMemory) arguments.insert(arguments.begin(), destination->address);
  // The count is checked before the loop below indexes `arguments` by parameter number. Surplus
  // arguments are accepted only by a variadic type.
  if (arguments.size() < type->getNumParams() ||
      (arguments.size() > type->getNumParams() && !type->isVarArg()))
    cannotTranslate("a call without a prototype", node->expr_range.start);
  // LLVM demands that argument types match the parameters exactly. Variadic arguments lie beyond
  // the last parameter and keep their own types.
  for (unsigned i = 0; i < type->getNumParams(); ++i)
    if (arguments[i]->getType() != type->getParamType(i))
      arguments[i] = builder_.emitReinterpret(arguments[i], type->getParamType(i));

  llvm::CallInst* call =
      builder_.CreateCall(type, builder_.emitPointerCast(callee, type->getPointerTo()), arguments);
  call->setAttributes(unit_.getFunctionABIAttribute(routineType, false));
  // Covers results in memory too, which the callee has already written. LLVM allows no name on a
  // void value, so this return precedes setName.
  if (call->getType()->isVoidTy()) return nullptr;
  if (unit_.namesValues) call->setName("call");
  // An aggregate that comes back as a value still has to reach the object that the caller
  // supplied.
  if (destination) builder_.emitStore(call, *destination);
  return call;
}

// ---- builtins ----

// Null for a builtin that is called like any other function.
Value* E2lExpr::transBuiltin(const an_expr_node* node, const a_routine* builtin) {
  // The first operand is the callee; the arguments are chained after it.
  const an_expr_node* first = node->operands->next;
  // For builtins whose number may differ in width from the type of the call. Widening fills with
  // zeros, so a negative narrow number would not keep its sign.
  const auto asResult = [&](Value* number) {
    return builder_.CreateZExtOrTrunc(number, unit_.types.translate(node->type), "conv");
  };
  switch (builtin->builtin_function_kind) {
    case bfk_as:
      return builder_.emitReinterpret(translate(first), unit_.types.translate(node->type));
    case bfk_convert:
      return transBuiltinConv(node, builtin);
    case bfk_shufflevector:
      return transBuiltinShuffleVector(first);
    case bfk_expect:
      // All arguments are translated, so their side effects remain, but only the first one gives
      // the result; the expected value is dropped.
      return asResult(transArguments(first)[0]);
    case bfk_builtin_prefetch:
      return transPrefetch(builder_, transArguments(first));
    case bfk_llvm_memory_barrier:
      transArguments(first);
      // The fence is returned although it has no useful value: null would make transCall emit an
      // ordinary call as well.
      return builder_.CreateFence(llvm::AtomicOrdering::SequentiallyConsistent);
    case bfk_x86_vector:
      return transX86Builtin(builder_, builtin->source_corresp.name, transArguments(first),
                             unit_.types.translate(node->type));
    case bfk_printf:
      // Other targets call printf as a function. Nothing has been translated yet, so the arguments
      // are not evaluated twice.
      return is_x86_target() ? transCpuPrintf(function_, builtin, first) : nullptr;
    case bfk_builtin_pow:
      return builder_.CreateIntrinsic(llvm::Intrinsic::pow, unit_.types.translate(node->type),
                                      transArguments(first));
    default:
      if (!isGnuBuiltin(builtin->builtin_function_kind)) break;
      return asResult(transGnuBuiltin(builder_, builtin->builtin_function_kind, transArguments(first)));
  }
  if (llvm::StringRef(builtin->source_corresp.name).startswith("____builtin_fma_"))
    return builder_.CreateIntrinsic(llvm::Intrinsic::fma, unit_.types.translate(node->type),
                                    transArguments(first));
  if (isPreciseSquareRoot(node, builtin))
    return builder_.CreateCall(unit_.getPreciseFunction("sqrt", unit_.types.translate(node->type), 1),
                               translate(first), "call");
  return nullptr;
}

Value* E2lExpr::transBuiltinConv(const an_expr_node* node, const a_routine* builtin) {
  const an_expr_node* argument = node->operands->next;
  // Decided from the name and the types alone, before the argument is translated, so that falling
  // back to the library function is still possible.
  if (!isTrivialConv(builtin->source_corresp.name, argument->type, node->type)) return nullptr;
  return builder_.transVectorConvert(translate(argument), argument->type, node->type);
}

Value* E2lExpr::transBuiltinShuffleVector(const an_expr_node* arguments) {
  const Arguments values = transArguments(arguments);
  // Two vectors and at least one lane are needed; the size is tested before the first operand is
  // looked at.
  const auto* type =
      values.size() > 2 ? llvm::dyn_cast<llvm::FixedVectorType>(values[0]->getType()) : nullptr;
  if (!type || values[1]->getType() != type) cannotTranslate("a shuffle of these operands");
  llvm::SmallVector<int, 16> mask;
  for (Value* value : llvm::drop_begin(values, 2)) {
    const auto* lane = llvm::dyn_cast<llvm::ConstantInt>(value);
    // Lanes count through both operands: with two vectors of 4, lanes 0 to 3 come from the first
    // and 4 to 7 from the second, while 8 is refused. The comparison is unsigned, so -1 is refused
    // too.
    if (!lane || lane->uge(2 * type->getNumElements())) cannotTranslate("a shuffle with this lane");
    mask.push_back(lane->getZExtValue());
  }
  return builder_.CreateShuffleVector(values[0], values[1], mask);
}

}  // namespace diz2llvm
