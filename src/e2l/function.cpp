// The frame around a routine's statements. Every variable gets a stack slot, which the optimiser turns into
// values.
#include "e2l/function.h"

#include <llvm/IR/ValueSymbolTable.h>
#include <llvm/Transforms/Utils/BasicBlockUtils.h>

#include "e2l/constants.h"
#include "e2l/debug.h"
#include "e2l/stmt.h"
#include "frontend/diag/diagnostics.h"
#include "frontend/opencl/kernel_meta.h"

namespace diz2llvm {

// The order matters: the return slot and block must exist before the body, whose return statements
// use them, and parameters must have storage before the body names them. The checks and the
// clean-up wait until the body is complete.
void E2lFunction::translate(const a_routine* routine) {
  const a_scope* scope = routine->assoc_scope;
  const a_type* returnType = f_skip_typerefs(routine->type)->return_type;
  if (unit.debug) unit.debug->emitFunctionBegin(routine, function_);
  emitStopPoint(scope->assoc_block->position);

  returnBlock_ = builder.createBlock("return");
  llvm::Argument* argument = function_->arg_begin();
  // Without an ABI type the result is returned in memory: the first argument is the address for
  // it. Stepping past that argument lines up the rest with the source's parameters.
  if (!getReturnTypeABI(returnType)) {
    if (unit.namesValues) argument->setName("agg.result");
    returnSlot_ = builder.objectAt(argument++, returnType, llvm::Align(alignment_of_type(returnType)));
  } else if (!is_void_type(returnType)) {
    returnSlot_ = builder.emitTemp(returnType, "retval");
  }
  // The counts must agree here, because the loop below advances through both lists and checks only
  // the end of one.
  if (list_length(scope->parameters) != static_cast<size_t>(function_->arg_end() - argument))
    cannotTranslate("a function without a prototype");
  const bool isKernel = OclMeta::decodeKernel(routine).has_value();
  for (const a_variable* parameter : each(scope->parameters)) transFormal(parameter, argument++, isKernel);

  declareLocals(scope);
  E2lStmt(*this).translate(scope->assoc_block);

  builder.continueIn(returnBlock_);
  emitStopPoint(scope->assoc_block->block->final_position);
  emitReturn(returnType);
  // getLabelBB makes a block as soon as a label is mentioned. If the label's statement never
  // comes, the block remains without a terminator, which LLVM doesn't accept.
  for (llvm::BasicBlock& block : *function_)
    if (!block.getTerminator()) cannotTranslate("a jump to a label that is not placed");
  // Code that no jump reaches, such as statements after a return, leaves blocks without
  // predecessors.
  llvm::EliminateUnreachableBlocks(*function_);
  if (unit.debug) unit.debug->emitRegionEnd();
}

void E2lFunction::emitReturn(const a_type* type) {
  // A result returned in memory is already in the caller's object, so that case returns void like
  // a routine without a result.
  if (returnSlot_.address && getReturnTypeABI(type))
    builder.CreateRet(builder.emitLoad(returnSlot_));
  else
    builder.CreateRetVoid();
}

// Also where no other value gets a name: the kernel's record tells it. The first block may have one already,
// which a parameter wants.
static void nameParameterOfKernel(llvm::Argument* argument, std::string_view name) {
  argument->setName(name);
  // If a block holds the name, setName has given the argument a variant with a suffix. The lookup
  // then finds the block, and takeName moves the exact name over, leaving the block unnamed.
  llvm::Value* owner = argument->getParent()->getValueSymbolTable()->lookup(name);
  if (llvm::isa_and_nonnull<llvm::BasicBlock>(owner)) argument->takeName(owner);
}

// An aggregate arrives as the address of the caller's copy, which serves as its storage.
void E2lFunction::transFormal(const a_variable* parameter, llvm::Argument* argument, bool isKernel) {
  const std::string_view name = linkName(parameter->source_corresp, "unnamedParam");
  if (isKernel)
    nameParameterOfKernel(argument, name);
  else if (unit.namesValues)
    argument->setName(name);
  EValue storage;
  // A parameter passed as a value is stored in a slot, so the body can take its address or assign
  // to it like any other variable.
  if (getParamTypeABI(parameter->type)) {
    storage = builder.emitTemp(parameter->type, llvm::Twine(name) + ".addr", parameter->alignment);
    builder.emitStore(argument, storage);
  } else {
    // With byval the alignment is what the attribute promises, or 1 if it promises none; the
    // type's own alignment may be more than the caller provides.
    storage = builder.objectAt(argument, parameter->type,
                               argument->hasByValAttr() ? argument->getParamAlign().valueOrOne()
                                                        : llvm::Align(alignment_of_type(parameter->type)));
    if (isKernel && settings.kiv_opencl_enable_kernelstructabi) {
      // The body is to work on a private copy: storage becomes the new temporary, and given keeps
      // the old address as the source of the copy.
      const EValue given =
          std::exchange(storage, builder.emitTemp(parameter->type, llvm::Twine(name) + ".copy"));
      builder.emitCopy(given, storage);
    }
  }
  // getLocal finds this entry later and therefore makes no second slot.
  locals_[parameter] = storage;
  // Debug information counts from 1 and leaves out the hidden result: the first parameter is 0 + 1
  // without one and 1 + 0 with one.
  const unsigned number = argument->getArgNo() + !function_->hasStructRetAttr();
  if (unit.debug) unit.debug->emitLocalVariable(parameter, number, storage.address, builder.GetInsertBlock());
}

void E2lFunction::declareLocals(const a_scope* scope) {
  for (const a_variable* variable : each(scope->nonstatic_variables)) {
    if (fixedReferenceOf(variable)) continue;
    // An error that is reported without a position then points at this declaration.
    error_position = variable->source_corresp.decl_position;
    const EValue storage = getLocal(variable);
    if (unit.debug) unit.debug->emitLocalVariable(variable, 0, storage.address, builder.GetInsertBlock());
    if (variable->init_kind == initk_zero)
      builder.emitStoreConstant(llvm::Constant::getNullValue(storage.storedType()), storage);
    if (variable->init_kind == initk_static)
      builder.emitStoreConstant(transConst(unit, variable->initializer.constant, variable->type), storage);
  }
}

EValue E2lFunction::getLocal(const a_variable* variable) {
  // The result variable is the return slot itself, so what is written to it needs no copy on
  // return.
  if (variable->is_function_result) return returnSlot_;
  EValue& storage = locals_[variable];
  // The slot is made at the first mention, whether that is the declaration or a use, and shared
  // from then on.
  if (!storage.address)
    storage =
        builder.emitTemp(variable->type, linkName(variable->source_corresp, "tmp"), variable->alignment);
  return storage;
}

llvm::BasicBlock* E2lFunction::getLabelBB(const a_label* label) {
  llvm::BasicBlock*& block = labels_[label];
  // A goto may precede its label, so whichever comes first creates the block and the other finds
  // it.
  if (!block) block = builder.createBlock(linkName(label->source_corresp, "dummylabel"));
  return block;
}

void E2lFunction::emitStopPoint(a_source_position position) {
  // A seq of 0 stands for no position. It leaves the error position alone and sets a debug
  // location only if there is none yet.
  if (position.seq != 0) error_position = position;
  if (unit.debug && (position.seq != 0 || !builder.getCurrentDebugLocation()))
    builder.SetCurrentDebugLocation(unit.debug->locationOf(position));
}

}  // namespace diz2llvm
