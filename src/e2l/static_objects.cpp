// Objects whose constructors run before the program. A host calls their routines. On a device nothing runs
// before the kernels, so there the outcome is computed here, and what can't be is an error.
#include "frontend/lower/static_objects.h"

#include <llvm/IR/IRBuilder.h>
#include <llvm/IR/InstIterator.h>
#include <llvm/IR/IntrinsicInst.h>
#include <llvm/Transforms/Utils/Cloning.h>
#include <llvm/Transforms/Utils/Evaluator.h>
#include <llvm/Transforms/Utils/ModuleUtils.h>

#include "e2l/module.h"
#include "support/left_on_failure.h"

namespace diz2llvm {
namespace {

using llvm::GlobalVariable;

// The variable in another address space that the constant leads to by way of a private pointer, or null.
GlobalVariable* variableSeenAsPrivate(llvm::Value* constant) {
  // The search goes inward through first operands: in a getelementptr of an address space cast of
  // @v, the getelementptr is skipped and the cast yields @v. A plain variable is no constant
  // expression and gives null.
  auto* expression = llvm::dyn_cast<llvm::ConstantExpr>(constant);
  if (!expression) return nullptr;
  llvm::Value* operand = expression->getOperand(0);
  if (expression->getOpcode() != llvm::Instruction::AddrSpaceCast) return variableSeenAsPrivate(operand);
  return llvm::dyn_cast<GlobalVariable>(operand->stripInBoundsOffsets());
}

// While the object is being built it lies in private memory, as its constructor expects.
class PrivateCopy {
 public:
  explicit PrivateCopy(llvm::Function* routine) {
    for (llvm::Instruction& instruction : llvm::instructions(routine))
      for (llvm::Value* operand : instruction.operands())
        if (!object_) object_ = variableSeenAsPrivate(operand);
    // Without such an object `copy_` stays null, and moveBack has nothing to do.
    if (!object_) return;
    // The copy is writable so that the evaluator can store into it. It starts from the object's
    // own initialiser, so whatever the constructor leaves alone keeps its value.
    copy_ = new GlobalVariable(*routine->getParent(), object_->getValueType(), false,
                               GlobalVariable::InternalLinkage, object_->getInitializer());
    replaceCasts(object_, copy_);
  }

  // False if the object knows where it was built.
  bool moveBack() {
    if (!copy_) return true;
    object_->setInitializer(copy_->getInitializer());
    copy_->setInitializer(nullptr);
    // Constant expressions that only the erased routine needed still count as users of the copy
    // until they are dropped here. A use that remains is a real one, for example an object that
    // stores its own address.
    copy_->removeDeadConstantUsers();
    const bool isForgotten = copy_->use_empty();
    if (isForgotten) copy_->eraseFromParent();
    return isForgotten;
  }

 private:
  // `place` is within the copy what is cast to a private pointer here.
  static void replaceCasts(llvm::Constant* original, llvm::Constant* place) {
    // For a private pointer to a member, the getelementptr on the object is rebuilt on the copy
    // and handed down as `place`. The cast found among its users is then replaced by that place.
    for (llvm::User* user : llvm::make_early_inc_range(original->users())) {
      auto* expression = llvm::dyn_cast<llvm::ConstantExpr>(user);
      // Users that are no constant expressions keep the object in its own address space.
      if (!expression) continue;
      llvm::Type* type = expression->getType();
      if (expression->getOpcode() == llvm::Instruction::AddrSpaceCast)
        expression->replaceAllUsesWith(llvm::ConstantExpr::getBitCast(place, type));
      else if (expression->getOpcode() == llvm::Instruction::BitCast)
        replaceCasts(expression,
                     llvm::ConstantExpr::getBitCast(place, type->getPointerElementType()->getPointerTo()));
      else if (const auto* element = llvm::dyn_cast<llvm::GEPOperator>(expression))
        replaceCasts(expression, llvm::ConstantExpr::getGetElementPtr(
                                     element->getSourceElementType(), place,
                                     llvm::SmallVector<llvm::Value*>(element->indices())));
    }
  }

  GlobalVariable* object_ = nullptr;
  GlobalVariable* copy_ = nullptr;
};

// The functions that constructors call, in a form that LLVM's evaluator takes: it knows no copies of bytes.
class EvaluatedFunctions {
 public:
  // Copies can call each other or themselves, and a function with users left can't be erased. So
  // all bodies are dropped before the first function goes.
  ~EvaluatedFunctions() {
    for (llvm::Function* copy : copies_) copy->dropAllReferences();
    for (llvm::Function* copy : copies_) copy->eraseFromParent();
  }

  void prepare(llvm::Function* routine) {
    for (llvm::Instruction& instruction : llvm::make_early_inc_range(llvm::instructions(routine))) {
      // A memcpy is a call as well, so it has to be tested for first. copyByParts may erase it,
      // hence the iterator that moves on early.
      if (auto* copy = llvm::dyn_cast<llvm::MemCpyInst>(&instruction)) {
        copyByParts(copy);
      } else if (auto* call = llvm::dyn_cast<llvm::CallInst>(&instruction)) {
        llvm::Function* callee = call->getCalledFunction();
        // The call is redirected and the callee itself left as it is, since the rest of the module
        // may use it. Calls through a pointer and calls of mere declarations stay.
        if (callee && !callee->isDeclaration()) call->setCalledFunction(copyOf(callee));
      }
    }
  }

 private:
  llvm::Function* copyOf(llvm::Function* function) {
    llvm::Function*& known = copyByFunction_[function];
    if (known) return known;
    check_stack();
    const kcl::LeftOnFailure<llvm::ValueToValueMapTy> values;
    // The entry is set before prepare walks the copy. A function that calls itself then finds its
    // copy in the map; otherwise it would be cloned without end.
    llvm::Function* copy = known = llvm::CloneFunction(function, *values);
    copy->setLinkage(llvm::GlobalValue::InternalLinkage);
    copies_.push_back(copy);
    // This insertion can move the map's entries, so `known` must not be used from here on.
    copyByFunction_[copy] = copy;
    prepare(copy);
    return copy;
  }

  static void copyByParts(llvm::MemCpyInst* copy) {
    llvm::Value* to = copy->getRawDest()->stripPointerCasts();
    llvm::Type* type = to->getType()->getPointerElementType();
    const auto* size = llvm::dyn_cast<llvm::ConstantInt>(copy->getLength());
    const llvm::DataLayout& layout = copy->getModule()->getDataLayout();
    // Only a copy of exactly one object of the destination's type is split. For a struct of a char
    // and an int, 8 bytes become two loads and stores; a copy of 4 bytes stays a memcpy.
    if (!size || !type->isSized() || layout.getTypeAllocSize(type) != size->getZExtValue()) return;
    llvm::IRBuilder<> builder(copy);
    llvm::Value* from = builder.CreatePointerCast(copy->getRawSource()->stripPointerCasts(),
                                                  type->getPointerTo(copy->getSourceAddressSpace()));
    if (!copyParts(builder, type, from, to)) return;
    copy->eraseFromParent();
  }

  static bool copyParts(llvm::IRBuilder<>& builder, llvm::Type* type, llvm::Value* from, llvm::Value* to) {
    constexpr uint64_t kMostElements = 1024;
    if (!type->isAggregateType()) return builder.CreateStore(builder.CreateLoad(type, from), to);
    const uint64_t count = type->isStructTy() ? type->getStructNumElements() : type->getArrayNumElements();
    // The limit holds for each level and not for the total: 1025 elements are refused, 1000 arrays
    // of 1000 are not.
    if (count > kMostElements) return false;
    for (unsigned i = 0; i < count; ++i) {
      llvm::Type* part = type->isStructTy() ? type->getStructElementType(i) : type->getArrayElementType();
      if (!copyParts(builder, part, builder.CreateConstGEP2_32(type, from, 0, i),
                     builder.CreateConstGEP2_32(type, to, 0, i)))
        return false;
    }
    return true;
  }

  llvm::DenseMap<llvm::Function*, llvm::Function*> copyByFunction_;
  std::vector<llvm::Function*> copies_;
};

// Its variables die with the evaluator.
bool evaluate(llvm::Function* routine) {
  llvm::Evaluator evaluator(routine->getParent()->getDataLayout(), nullptr);
  llvm::Constant* result = nullptr;
  const llvm::SmallVector<llvm::Constant*, 0> noArguments;
  if (!evaluator.EvaluateFunction(routine, result, noArguments)) return false;
  for (const auto& [variable, value] : evaluator.getMutatedInitializers()) variable->setInitializer(value);
  return true;
}

// The order matters. The object must be swapped for its copy before the evaluation, and the
// routine must be gone before moveBack, which would otherwise find its uses of the copy and return
// false.
bool computeOutcome(llvm::Function* routine, EvaluatedFunctions& functions) {
  PrivateCopy copy(routine);
  functions.prepare(routine);
  if (!evaluate(routine)) return false;
  routine->eraseFromParent();
  return copy.moveBack();
}

}  // namespace

void E2lModule::initialiseStaticObjects(const a_scope* fileScope) {
  constexpr int kLastPriority = 65535;
  // One set serves all routines, so a function that several constructors call is cloned once. The
  // clones go when this function returns.
  EvaluatedFunctions functions;
  for (const a_routine* routine : each(fileScope->routines)) {
    if (!initializes_static_objects(routine)) continue;
    auto* function = llvm::cast<llvm::Function>(getFunction(routine));
    // A routine without a priority gets 65535 and so runs after those with a lower number. On a
    // device the routines are evaluated in the order of the list, and each sees the initialisers
    // that earlier ones left.
    if (settings.kiv_opencl_language_version == opencl_none)
      llvm::appendToGlobalCtors(module, function,
                                routine->ctor_priority ? routine->ctor_priority : kLastPriority);
    else if (!computeOutcome(function, functions))
      cannotTranslate("a static object that is not constant", routine->source_corresp.decl_position);
  }
}

}  // namespace diz2llvm
