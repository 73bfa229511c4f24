// Passes over the module's functions and variables as wholes: which are needed, where they belong, their
// names.
#include "llvm/ADT/StringExtras.h"
#include "llvm/IR/InstIterator.h"
#include "llvm/IR/Instructions.h"
#include "llvm/IR/Module.h"
#include "llvm/Transforms/Utils/Cloning.h"
#include "llvm_ext/target/kernel_info.h"
#include "llvm_ext/target/passes/passes.h"
#include "llvm_ext/target/types.h"

namespace llvm::HSAIL {

// ---- uses ----

std::vector<CallInst*> callsOf(Function* function) {
  std::vector<CallInst*> calls;
  if (!function) return calls;
  for (Use& use : function->uses())
    if (auto* call = dyn_cast<CallInst>(use.getUser()); call && call->isCallee(&use)) calls.push_back(call);
  return calls;
}

GlobalSet namedBy(const GlobalValue& global) {
  SetVector<const Constant*> constants;
  const auto addOperands = [&](const User& user) {
    for (const Value* operand : user.operands())
      if (isa_and_nonnull<Constant>(operand) && !isa<ConstantData>(operand))
        constants.insert(cast<Constant>(operand));
  };
  addOperands(global);
  if (const auto* function = dyn_cast<Function>(&global)) for_each(instructions(function), addOperands);

  GlobalSet named;
  for (size_t i = 0; i < constants.size(); ++i) {
    if (const auto* other = dyn_cast<GlobalValue>(constants[i]))
      named.insert(other);
    else
      addOperands(*constants[i]);
  }
  return named;
}

GlobalSet reachableFrom(ArrayRef<const GlobalValue*> roots) {
  GlobalSet reached(roots.begin(), roots.end());
  for (size_t i = 0; i < reached.size(); ++i) reached.set_union(namedBy(*reached[i]));
  return reached;
}

// ---- what is needed ----

void resolveAliases(Module& module) {
  for (GlobalAlias& alias : make_early_inc_range(module.aliases())) {
    alias.replaceAllUsesWith(alias.getAliasee());
    alias.eraseFromParent();
  }
}

void separateCalledKernels(Module& module) {
  for (Function& kernel : module) {
    if (!isKernelFunc(kernel) || kernel.isDeclaration() || callsOf(&kernel).empty()) continue;
    ValueToValueMapTy map;
    Function* body = CloneFunction(&kernel, map);
    body->setName(kernel.getName() + "_body");
    body->setLinkage(GlobalValue::InternalLinkage);
    body->setCallingConv(CallingConv::C);
    for (CallInst* call : callsOf(&kernel)) {
      call->setCalledFunction(body);
      call->setCallingConv(CallingConv::C);
    }
  }
}

void removeUnreachableGlobals(Module& module) {
  std::vector<const GlobalValue*> roots;
  for (const Function& function : module)
    if (!function.isDeclaration() && (isKernelFunc(function) || function.hasExternalLinkage()))
      roots.push_back(&function);
  const GlobalSet needed = reachableFrom(roots);

  std::vector<GlobalValue*> unneeded;
  for (GlobalValue& global : module.global_values())
    if (!needed.count(&global)) unneeded.push_back(&global);
  for (GlobalValue* global : unneeded) {
    if (auto* function = dyn_cast<Function>(global)) function->deleteBody();
    if (auto* variable = dyn_cast<GlobalVariable>(global)) variable->setInitializer(nullptr);
    if (isa<GlobalIFunc>(global)) global->dropAllReferences();
  }
  for (GlobalValue* global : unneeded) {
    global->removeDeadConstantUsers();
    global->eraseFromParent();
  }
  for (const Function& function : module) function.removeDeadConstantUsers();
}

// ---- where variables belong ----

void findVariableOwners(const Module& module, HSAILModuleInfo& info) {
  for (const Function& function : module) {
    for (const GlobalValue* global : namedBy(function)) {
      const auto* variable = dyn_cast<GlobalVariable>(global);
      if (!variable || !isPerLaunch(variable->getAddressSpace())) continue;
      const auto [owner, isFirstUser] = info.owners.try_emplace(variable, &function);
      if (!isFirstUser || !isKernelFunc(function)) owner->second = nullptr;
    }
  }
  for (const GlobalVariable& variable : module.globals())
    if (const Function* owner = info.owners.lookup(&variable)) info.ownVariables[owner].push_back(&variable);
}

namespace {

bool usesNullPointer(const GlobalValue* global, unsigned space) {
  const auto isNull = [&](const Value* value) {
    return isa<ConstantPointerNull>(value) && value->getType()->getPointerAddressSpace() == space;
  };
  const auto* function = dyn_cast<Function>(global);
  return function && any_of(instructions(*function),
                            [&](const Instruction& user) { return any_of(user.operands(), isNull); });
}

// Group memory is scarce, so only kernels that can tell the difference pay for a gap.
bool mayTakeVariableForNull(const GlobalSet& reached, unsigned space) {
  const auto liesThere = [&](const GlobalValue* global) {
    return isa<GlobalVariable>(global) && global->getAddressSpace() == space;
  };
  return any_of(reached, liesThere) &&
         any_of(reached, [&](const GlobalValue* global) { return usesNullPointer(global, space); });
}

}  // namespace

void reserveNullAddresses(Module& module, HSAILModuleInfo& info) {
  Type* const type = Type::getInt32Ty(module.getContext());
  for (const Function& kernel : make_filter_range(module, isKernelFunc)) {
    const GlobalSet reached = reachableFrom(&kernel);
    for (const unsigned space : {kGroup, kPrivate}) {
      if (!mayTakeVariableForNull(reached, space)) continue;
      auto* gap = new GlobalVariable(module, type, false, GlobalValue::InternalLinkage, UndefValue::get(type),
                                     kernel.getName() + "_null" + Twine(space), nullptr,
                                     GlobalValue::NotThreadLocal, space);
      info.owners[gap] = &kernel;
      auto& variables = info.ownVariables[&kernel];
      variables.insert(variables.begin(), gap);
    }
  }
}

// ---- names ----

namespace {

// The printer gives such names to variables of its own.
bool isReserved(StringRef name) {
  if (name == "privateStack" || name == "spillStack") return true;
  return (name.consume_front("Samp") || name.consume_front("arg_p") || name.consume_front("param_p") ||
          name.consume_front("ret_r")) &&
         all_of(name, isDigit);
}

void sanitizeGlobalValueName(GlobalValue& global) {
  const StringRef name = global.getName();
  std::string plain = name.str();
  std::replace_if(
      plain.begin(), plain.end(), [](char c) { return !isAlnum(c); }, '_');
  if (!name.empty() && !isDigit(name.front()) && plain == name && !isReserved(name)) return;
  // LLVM would make the name unique with a dot.
  const std::string stem = "__hsa_replaced_" + plain;
  std::string unique = stem;
  for (unsigned number = 1; global.getParent()->getNamedValue(unique); ++number)
    unique = stem + utostr(number);
  global.setName(unique);
}

}  // namespace

void cleanUpIdentifiers(Module& module) {
  for (GlobalVariable& variable : module.globals()) sanitizeGlobalValueName(variable);
  for (Function& function : module) {
    if (function.isDeclaration()) continue;
    if (isKernelFunc(function))
      function.setCallingConv(CallingConv::SPIR_KERNEL);  // whatever becomes of its name
    sanitizeGlobalValueName(function);
  }
}

}  // namespace llvm::HSAIL
