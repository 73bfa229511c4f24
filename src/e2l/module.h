// The translation of one unit: its variables, functions and constants, and what all its functions share.
#pragma once

#include <llvm/ADT/StringSet.h>
#include <llvm/IR/Module.h>
#include <llvm/IR/ValueHandle.h>

#include <memory>

#include "e2l/types.h"

namespace diz2llvm {

class E2lDebug;
class OclType;

class E2lModule {
 public:
  // The module has its data layout. `reflectedTypes` learns the kernels' parameters; it may be null.
  E2lModule(llvm::Module& module, bool namesValues, OclType* reflectedTypes);
  ~E2lModule();

  void translate(const a_scope* fileScope);

  // ---- variables ----

  // The address of a variable with static storage, as a pointer to its declared type.
  llvm::Constant* getGlobal(const a_variable* variable);
  // A new constant that only this module sees.
  llvm::GlobalVariable* getConstantVar(llvm::Constant* value, const llvm::Twine& name,
                                       unsigned space = as_constant);
  llvm::GlobalVariable* getConstantStrVar(std::string_view text, const llvm::Twine& name = ".str");

  // ---- functions ----

  // As a pointer to its declared type.
  llvm::Constant* getFunction(const a_routine* routine);
  // Declares a function of the built-in library, unless the module has one of that name.
  llvm::FunctionCallee getFunctionWithTypename(llvm::FunctionType* type, const llvm::Twine& name);
  // The correctly rounded "div" or "sqrt" for floats, or vectors of them.
  llvm::FunctionCallee getPreciseFunction(std::string_view operation, llvm::Type* type, unsigned operands);
  llvm::AttributeList getFunctionABIAttribute(const a_type* routineType, bool isKernel);

  llvm::Module& module;
  llvm::LLVMContext& context;
  const llvm::DataLayout& layout;
  const bool namesValues;  // not only variables, functions and kernels' parameters
  E2lType types;
  const std::unique_ptr<E2lDebug> debug;  // null without debug information
  uint64_t repeatedBytes = 0;             // that ranges of designators have filled so far

 private:
  void claimName(llvm::GlobalValue* global, std::string_view name);
  llvm::Constant* makeAlias(llvm::Constant* aliasee, std::string_view name, bool isWeak);
  llvm::GlobalVariable* declareGlobalVar(const a_variable* variable);
  void transGlobalVar(const a_variable* variable);
  llvm::Function* transFuncPrototype(const a_routine* routine);
  llvm::Function* transFuncDef(const a_routine* routine);
  void markCallersOfBarriers();
  void initialiseStaticObjects(const a_scope* fileScope);

  OclType* const reflectedTypes_;
  // By IL entity. A variable's handle follows it when its initialiser gives it another type.
  llvm::DenseMap<const void*, llvm::WeakTrackingVH> entities_;
  std::vector<const a_variable*> uninitialised_;
  llvm::StringSet<> definedFunctions_;  // that other modules see
};

// ---- shared by variables and functions ----

llvm::GlobalValue::LinkageTypes linkageOf(a_storage_class storage, bool isWeak);
// Of one that is only declared. It may be missing in the end if all of its declarations are weak.
template <class Entity>
llvm::GlobalValue::LinkageTypes linkageOfDeclaration(const Entity* entity) {
  return entity->is_weak || entity->is_weakref ? llvm::GlobalValue::ExternalWeakLinkage
                                               : llvm::GlobalValue::ExternalLinkage;
}
void declareAgain(llvm::GlobalValue* known, llvm::GlobalValue::LinkageTypes linkage);
// Of a routine or variable that is defined here.
template <class Entity>
llvm::GlobalValue::LinkageTypes linkageOfDefinition(const Entity* entity) {
  const bool isMerged = entity->source_corresp.name_linkage == nlk_merged;
  return isMerged ? llvm::GlobalValue::LinkOnceODRLinkage : linkageOf(entity->storage_class, entity->is_weak);
}
void setGlobalVisibility(llvm::GlobalValue* global, an_elf_visibility_kind visibility);

// A pointer as one of another type. A null is made in its own address space, as spaces need not agree on it.
llvm::Constant* castConstantPointer(llvm::Constant* pointer, llvm::Type* type);

}  // namespace diz2llvm
