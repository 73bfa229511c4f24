// Declares the module's functions with their attributes, and has their bodies translated.
#include <llvm/IR/Instructions.h>

#include "e2l/function.h"
#include "e2l/module.h"
#include "frontend/diag/diagnostics.h"
#include "frontend/opencl/builtin_kinds.h"
#include "frontend/opencl/kernel_meta.h"

namespace diz2llvm {
namespace {

using llvm::Attribute;

bool isDefinedHere(const a_routine* routine) {
  return routine->assoc_scope && routine->definition_needed && !routine->suppress_inline_body;
}

// Whether a call may wait for the other work-items of its group. Of another unit's function nothing is known.
bool mayHoldBarrier(const a_routine* routine) {
  // A function with a body here starts out unmarked, because `markCallersOfBarriers` finds out
  // from its calls. Another one counts as waiting unless it is pure or const. Built-ins are judged
  // by name: `sub_group_reduce_add` matches, `get_local_id` doesn't.
  if (routine->builtin_function_kind == bfk_none)
    return !isDefinedHere(routine) && !routine->is_pure && !routine_type_info(routine->type)->is_const;
  const llvm::StringRef name = routine->source_corresp.name;
  return name.contains("barrier") || name.contains("work_group_") || name.contains("sub_group_") ||
         name.contains("wait_group");
}

void addExtension(llvm::AttrBuilder& attributes, const a_type* type) {
  if (astTypeIsPromotable(type))
    attributes.addAttribute(astTypeIsSigned(type) ? Attribute::SExt : Attribute::ZExt);
}

// One buffer may be passed twice, so a pointer has no aliases only if the program or an option says so.
bool hasNoAlias(const a_param_type* parameter, bool isKernel) {
  if (!is_pointer_type(parameter->type)) return false;
  // The qualifier may be on the parameter or in its type. Restrict counts only with its option,
  // whereas the kernel option covers every pointer parameter of a kernel, restrict or not.
  const bool isRestrict = (parameter->qualifiers | f_get_type_qualifiers(parameter->type)) & TQ_RESTRICT;
  return (isRestrict && settings.kiv_enable_force_restrict_noalias) ||
         (isKernel && settings.kiv_enable_force_kernel_arg_noalias);
}

void setFuncAttributes(const a_routine* routine, llvm::Function* function) {
  if (routine_type_info(routine->type)->is_const || routine->is_pure) {
    function->setWillReturn();
    // A result in memory has to be written, and an argument in memory read.
    if (!function->hasStructRetAttr()) {
      // A const function with a `byval` struct still loads it, and so gets `readonly`; `readnone`
      // would let the optimiser drop the stores that fill the struct.
      const bool readsArgument = function->getAttributes().hasAttrSomewhere(Attribute::ByVal);
      const bool readsNothing = routine_type_info(routine->type)->is_const && !readsArgument;
      function->addFnAttr(readsNothing ? Attribute::ReadNone : Attribute::ReadOnly);
    }
  }
  if (mayHoldBarrier(routine)) function->setConvergent();
  if (linkName(routine->source_corresp) == "setjmp") function->addFnAttr(Attribute::ReturnsTwice);
  setGlobalVisibility(function, routine->ELF_visibility);
}

void setDefinitionAttributes(const a_routine* routine, llvm::Function* function, bool isKernel) {
  function->setLinkage(linkageOfDefinition(routine));
  if (routine->section) function->setSection(routine->section);
  function->addFnAttr("no-builtins");  // a program's own `abs` is not the C library's
  if (routine->is_inline && !isKernel) function->addFnAttr("inline");  // tells the linker
  // With this setting a kernel is marked either for no inlining or for inlining at every call,
  // depending on debug information. The next test leaves kernels out, so the two contrary
  // attributes never meet.
  if (isKernel && settings.kiv_opencl_enable_llvmmeta)
    function->addFnAttr(settings.kiv_opencl_enable_debuginfo ? Attribute::NoInline : Attribute::AlwaysInline);
  if (!isKernel && routine->always_inline && !settings.kiv_hsa_disable_always_inline)
    function->addFnAttr(Attribute::AlwaysInline);
}

}  // namespace

llvm::AttributeList E2lModule::getFunctionABIAttribute(const a_type* routineType, bool isKernel) {
  const a_type* returnType = f_skip_typerefs(routineType)->return_type;
  llvm::AttrBuilder result(context);
  llvm::SmallVector<llvm::AttributeSet> parameters;
  // Attribute sets go by position and must match the arguments of `types.transFuncType`. A method
  // that returns a struct in memory and takes one `short` gets three sets: `sret`, an empty one
  // for the object, and `signext`.
  if (getReturnTypeABI(returnType)) {
    addExtension(result, returnType);
  } else {
    llvm::AttrBuilder hidden(context);
    hidden.addStructRetAttr(types.translate(returnType)).addAttribute(Attribute::NoAlias);
    parameters.push_back(llvm::AttributeSet::get(context, hidden));
  }
  if (f_skip_typerefs(routineType)->object_type) parameters.emplace_back();
  for (const a_param_type* parameter : each(routine_type_info(routineType)->param_type_list)) {
    llvm::AttrBuilder attributes(context);
    // A kernel takes by value even those that other functions get by address. An argument that is
    // already meant as an address gets no `byval`, which would copy what it points to.
    const bool isCopied = isKernel || !is_passed_by_address(parameter->type);
    if (isCopied && !getParamTypeABI(parameter->type) && !is_incomplete_type(parameter->type))
      attributes.addByValAttr(types.translate(parameter->type))
          .addAlignmentAttr(alignment_of_type(parameter->type));
    addExtension(attributes, parameter->type);
    if (hasNoAlias(parameter, isKernel)) attributes.addAttribute(Attribute::NoAlias);
    parameters.push_back(llvm::AttributeSet::get(context, attributes));
  }
  return llvm::AttributeList::get(context, llvm::AttributeSet().addAttribute(context, Attribute::NoUnwind),
                                  llvm::AttributeSet::get(context, result), parameters);
}

// The declarations of one external function, of which blocks may have their own, share one function. It has
// the definition's type.
llvm::Function* E2lModule::transFuncPrototype(const a_routine* routine) {
  const std::string_view name = linkNameOf(routine);
  const bool isInternal = routine->storage_class == sc_static && isDefinedHere(routine);
  llvm::FunctionType* type = types.transFuncType(routine->type);
  llvm::Function* known = module.getFunction(name);
  // A static function of this name is another entity; `claimName` renames it if the new one is
  // external.
  if (isInternal || (known && known->hasLocalLinkage())) known = nullptr;
  const auto linkage = isInternal               ? llvm::GlobalValue::InternalLinkage
                       : isDefinedHere(routine) ? llvm::GlobalValue::ExternalLinkage
                                                : linkageOfDeclaration(routine);
  if (known && !isDefinedHere(routine)) {
    declareAgain(known, linkage);
    return known;
  }

  // `known` doesn't tell a declaration from a definition whose body is still to come, so the set
  // keeps the names defined. Internal functions aren't entered, as they may share a name.
  if (!isInternal && isDefinedHere(routine) && !definedFunctions_.insert(name).second)
    cannotTranslate("a second function of this name", routine->source_corresp.decl_position);
  auto* function = llvm::Function::Create(type, linkage, "", module);
  // The definition's type may differ from an earlier declaration's, so a new function replaces it;
  // the casts keep old uses valid and the handles in `entities_` follow. The old one must go
  // before `claimName`, which refuses a name held by an external symbol.
  if (known) {
    known->replaceAllUsesWith(castConstantPointer(function, known->getType()));
    known->eraseFromParent();
  }
  claimName(function, name);
  // This sets the whole list, so it comes before `setFuncAttributes`, which reads `sret` and
  // `byval` from it and adds more.
  function->setAttributes(getFunctionABIAttribute(routine->type, OclMeta::decodeKernel(routine).has_value()));
  setFuncAttributes(routine, function);
  return function;
}

llvm::Constant* E2lModule::getFunction(const a_routine* declared) {
  const a_routine* routine = canonical_entry(declared);
  llvm::Value* function = entities_.lookup(routine);
  if (!function) {
    check_stack();
    const a_routine* aliased = routine->aliased_routine;
    function = !aliased              ? transFuncPrototype(routine)
               : routine->is_weakref ? getFunction(aliased)
                                     : makeAlias(getFunction(aliased), linkNameOf(routine), routine->is_weak);
    entities_[routine] = function;
  }
  return castConstantPointer(llvm::cast<llvm::Constant>(function),
                             types.translate(declared->type)->getPointerTo());
}

// Null when the module gets no body for the routine.
llvm::Function* E2lModule::transFuncDef(const a_routine* routine) {
  error_position = routine->source_corresp.decl_position;
  // An alias is made even if nothing here uses it, since other modules may.
  if (routine->aliased_routine && !routine->is_weakref) getFunction(routine);
  if (routine->aliased_routine || !isDefinedHere(routine)) return nullptr;
  // The cast succeeds only if `getFunction` adds no pointer cast, so the routine's type must be
  // the one the function was made with.
  auto* function = llvm::cast<llvm::Function>(getFunction(routine));
  setDefinitionAttributes(routine, function, OclMeta::decodeKernel(routine).has_value());
  E2lFunction(*this, function).translate(routine);
  return function;
}

llvm::FunctionCallee E2lModule::getFunctionWithTypename(llvm::FunctionType* type, const llvm::Twine& name) {
  const auto attributes = llvm::AttributeList().addFnAttribute(context, Attribute::NoUnwind);
  return module.getOrInsertFunction(name.str(), type, attributes);
}

llvm::FunctionCallee E2lModule::getPreciseFunction(std::string_view operation, llvm::Type* type,
                                                   unsigned operands) {
  const auto* vector = llvm::dyn_cast<llvm::FixedVectorType>(type);
  // Two operands of `<4 x float>` for `div` give `__precise_fp32_div_4f32`; one `float` for `sqrt`
  // gives `__precise_fp32_sqrt_f32`.
  const std::string width = vector ? std::to_string(vector->getNumElements()) : "";
  const llvm::SmallVector<llvm::Type*, 2> parameters(operands, type);
  return getFunctionWithTypename(llvm::FunctionType::get(type, parameters, false),
                                 "__precise_fp32_" + llvm::Twine(operation) + "_" + width + "f32");
}

// Whatever may reach a barrier is convergent, or the optimiser would copy its call into both arms of a
// branch.
void E2lModule::markCallersOfBarriers() {
  std::vector<llvm::Value*> reached;
  for (llvm::Function& function : module)
    if (function.isConvergent()) reached.push_back(&function);
  while (!reached.empty()) {
    llvm::Value* callee = reached.back();
    reached.pop_back();
    // Casts and aliases are followed, as calls may go through them. Any use by a call counts, also
    // as an argument, so a function that passes the callee on is marked as well.
    for (llvm::User* user : callee->users()) {
      if (llvm::isa<llvm::ConstantExpr, llvm::GlobalAlias>(user)) reached.push_back(user);
      auto* call = llvm::dyn_cast<llvm::CallInst>(user);
      // Marked functions are skipped, so each is queued once and recursion ends. If `f` calls `g`
      // and `g` calls `barrier`, first `g` is marked and then `f`.
      if (!call || call->getFunction()->isConvergent()) continue;
      call->getFunction()->setConvergent();
      reached.push_back(call->getFunction());
    }
  }
}

}  // namespace diz2llvm
