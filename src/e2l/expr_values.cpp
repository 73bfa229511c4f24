// The values of expressions: operators, casts, and the operators that branch.
#include "e2l/constants.h"
#include "e2l/expr.h"

namespace diz2llvm {

using llvm::BasicBlock;
using llvm::Value;

// The IL changes the qualifiers of pointers freely, so a pointer gets its node's type here.
Value* E2lExpr::translate(const an_expr_node* node) {
  // Recursion over nested operands passes through here, so the stack is checked on each level,
  // before the node is looked at.
  check_stack();
  Value* value = transValue(node);
  // The node is translated before this test, so a void expression still emits its side effects.
  // Its callers get null and must not use the result.
  if (is_void_type(node->type)) return nullptr;
  if (!value) cannotTranslate("an expression without a value", node->expr_range.start);
  // The value and the IL type must both be pointers for the cast. A function's node has a function
  // type, so its address is returned as it stands.
  if (!value->getType()->isPointerTy() || !is_ptr_or_ref_type(node->type)) return value;
  return builder_.emitPointerCast(value, unit_.types.translate(node->type));
}

Value* E2lExpr::translateToBool(const an_expr_node* node) {
  if (is_vector_type(node->type)) cannotTranslate("a vector as a condition", node->expr_range.start);
  // The stop point comes before the operand's translation, so that the test belongs to the
  // condition's end in the source.
  function_.emitStopPoint(node->expr_range.end);
  return builder_.emitConvToBool(translate(node));
}

void E2lExpr::transInto(const an_expr_node* node, const EValue& destination) {
  // Three ways to fill the destination: a scalar is computed and stored, a constant aggregate is
  // written without a source object, and any other aggregate is copied from the object that holds
  // it.
  if (!astTypeIsAggregate(destination.type))
    builder_.emitStore(translate(node), destination);
  else if (node->kind == enk_constant)
    builder_.emitStoreConstant(transConst(unit_, node->constant, destination.type), destination);
  else
    builder_.emitCopy(transLvalue(node), destination);
}

void E2lExpr::discard(const an_expr_node* node) {
  // An lvalue or aggregate is only located, which spares a load whose result nobody wants.
  if (node->is_lvalue || astTypeIsAggregate(node->type))
    transLvalue(node);
  else
    translate(node);
}

Value* E2lExpr::transValue(const an_expr_node* node) {
  switch (node->kind) {
    case enk_operation:
      return transOperation(node);
    case enk_constant:
      return is_void_type(node->type) ? nullptr : transConst(unit_, node->constant, node->type);
    case enk_routine:
      return unit_.getFunction(node->routine);
    case enk_variable:
      // declareLocals gives such a reference no slot, so its constant address has to be used here;
      // looking it up as an object would create an uninitialised slot.
      if (const a_constant* address = fixedReferenceOf(node->variable))
        return transConst(unit_, address, node->variable->type);
      [[fallthrough]];
    default: {
      // Whatever has no case of its own is found as an object in memory and then loaded. A void
      // one is translated for its effects alone.
      const EValue object = transLvalue(node);
      return is_void_type(node->type) ? nullptr : builder_.emitLoad(object);
    }
  }
}

// Operators that compute a value return from the switch. Those that designate an object break out
// of it, are located by transObjectOperation and are loaded at the end.
Value* E2lExpr::transOperation(const an_expr_node* node) {
  const an_expr_node* operand = node->operands;
  const an_expr_operator_kind op = node->operation.kind;
  if (is_comparison_operator(op)) return transBinary(node);
  if (is_incr_or_decr_operator(op)) return transIncrement(node);
  switch (op) {
    case eok_add:
    case eok_subtract:
    case eok_multiply:
    case eok_divide:
    case eok_remainder:
    case eok_shiftl:
    case eok_shiftr:
    case eok_and:
    case eok_or:
    case eok_xor:
    case eok_pdiff:
      return transBinary(node);
    case eok_padd:
    case eok_psubtract:
      return transPointerSum(node);
    case eok_negate: {
      Value* value = translate(operand);
      // The test looks at the LLVM type, so that a vector of floats is negated as floats, too.
      return value->getType()->isFPOrFPVectorTy() ? builder_.CreateFNeg(value, "tmp")
                                                  : builder_.CreateNeg(value, "tmp");
    }
    case eok_complement:
      return builder_.CreateNot(translate(operand), "tmp");
    case eok_not:
      // The operand becomes a truth value before it is inverted: for 5, inverting the bits would
      // give -6, while the logical result must be 0.
      return builder_.emitTruthValue(builder_.CreateNot(builder_.emitConvToBool(translate(operand)), "lnot"),
                                     node->type);
    case eok_land:
    case eok_lor:
      return builder_.emitTruthValue(transLogicalOp(node), node->type);
    case eok_parens:
    case eok_unary_plus:
      return translate(operand);
    case eok_comma:
      // The left operand runs first and only for its effects; the right one gives the value.
      discard(operand);
      return translate(operand->next);
    case eok_address_of:
    case eok_reference_to:
    case eok_array_to_pointer:
      return transAddressOf(operand);
    case eok_cast:
    case eok_bool_cast:
      return transCast(node);
    case eok_assign:
      return transAssignment(node);
    case eok_question:
      return transCondOp(node);
    case eok_call:
      return transCall(node);
    case eok_va_start:
    case eok_va_arg:
    case eok_va_end:
    case eok_va_copy:
      return transVarArgOperation(node);
    case eok_vector_proj:
      // A vector that is a mere value has no address, so its lanes are picked directly. The lanes
      // of an lvalue go the way of objects below.
      if (!operand->is_lvalue) return builder_.emitSelectLanes(translate(operand), selectedLanes(node));
      break;
    default:
      break;
  }
  const EValue object = transObjectOperation(node);
  // An empty address means that no object was produced for this operator either, so nothing is
  // left that could translate it.
  if (!object.address) cannotTranslate("this operator", node->operator_position);
  // A function can't be loaded; its address is its value.
  if (is_function_type(node->type)) return object.address;
  return is_void_type(node->type) ? nullptr : builder_.emitLoad(object);
}

// ---- arithmetic ----

Value* E2lExpr::transBinary(const an_expr_node* node) {
  const an_expr_operator_kind op = node->operation.kind;
  // The operands' type decides how to compute, since a comparison's own type says nothing about
  // them: 0xFFFFFFFF < 1 is false for unsigned operands, but true if they are taken as signed.
  const a_type* type = node->operands->type;
  // Separate statements keep the left operand's instructions first. As arguments of one call, C++
  // would leave their order open.
  Value* left = translate(node->operands);
  Value* right = translate(node->operands->next);
  if (is_comparison_operator(op))
    return builder_.emitTruthValue(builder_.emitCompare(op, left, right, type), node->type);
  if (op != eok_pdiff) return builder_.emitBinary(op, left, right, type);
  // The difference is signed, so -1 stays -1 when the node's type is wider.
  return builder_.CreateSExtOrTrunc(builder_.emitPdiff(left, right, type), unit_.types.translate(node->type),
                                    "conv");
}

// The pointer may stand on either side.
Value* E2lExpr::transPointerSum(const an_expr_node* node) {
  const an_expr_node* indexNode = node->operands->next;
  Value* pointer = translate(node->operands);
  Value* index = translate(indexNode);
  // In `2 + p` the first operand is the index. Both are swapped only after translation, which
  // keeps the source order of effects, and indexNode follows so that normIndex gets the integer's
  // type and not the pointer's.
  if (index->getType()->isPointerTy()) {
    std::swap(pointer, index);
    indexNode = node->operands;
  }
  index = builder_.normIndex(index, indexNode->type);
  // `p - 3` is emitted as p plus -3. The negation follows normIndex because an unsigned 32-bit 3,
  // negated first and zero-extended to 64 bits afterwards, would be 4294967293.
  if (node->operation.kind == eok_psubtract) index = builder_.CreateNeg(index, "sub.ptr.neg");
  return builder_.emitPointerAdd(pointer, index);
}

// ---- changes of objects ----

// A bit-field's new value is what fits into it.
Value* E2lExpr::transAssignment(const an_expr_node* node) {
  const EValue object = transLvalue(node->operands);
  Value* value = translate(node->operands->next);
  builder_.emitStore(value, object);
  // Storing 9 in an unsigned field of 3 bits leaves 1, and the assignment's value is that 1, hence
  // the load.
  return object.kind == EValue::EVK_Bitfield ? builder_.emitLoad(object) : value;
}

Value* E2lExpr::transIncrement(const an_expr_node* node) {
  const an_expr_operator_kind op = node->operation.kind;
  const bool goesUp = op == eok_pre_incr || op == eok_post_incr;
  // The operand is located once, and the load and the store share that object, so side effects
  // within the operand happen once.
  const EValue object = transLvalue(node->operands);
  Value* before = builder_.emitLoad(object);
  llvm::Type* type = before->getType();
  Value* after = nullptr;
  if (type->isPointerTy()) {
    // A pointer moves by one element. The constant is made as signed so that -1 fills the whole
    // width of the size type.
    after = builder_.emitPointerAdd(before,
                                    llvm::ConstantInt::getSigned(unit_.types.getSizeType(), goesUp ? 1 : -1));
  } else {
    // For a vector type, both constants have a one in each lane.
    Value* one = type->isFPOrFPVectorTy() ? llvm::ConstantFP::get(type, 1) : llvm::ConstantInt::get(type, 1);
    after = builder_.emitBinary(goesUp ? eok_add : eok_subtract, before, one, object.type);
  }
  builder_.emitStore(after, object);
  // The postfix forms give the old value. The prefix forms give the new one, read back from a
  // bit-field: an unsigned field of 2 bits that holds 3 is incremented to 4, but keeps 0.
  if (op == eok_post_incr || op == eok_post_decr) return before;
  return object.kind == EValue::EVK_Bitfield ? builder_.emitLoad(object) : after;
}

Value* E2lExpr::transAddressOf(const an_expr_node* operand) {
  const EValue object = transAddressable(operand);
  if (!is_array_type(operand->type)) return object.address;
  // The first zero stays at the array itself, the second selects its first element. Where the node
  // wants a pointer to the whole array, translate() casts the result.
  return builder_.CreateConstInBoundsGEP2_32(object.storedType(), object.address, 0, 0, "ptr");
}

Value* E2lExpr::transCast(const an_expr_node* node) {
  const an_expr_node* operand = node->operands;
  // The operand is still evaluated for its effects, and the comma then yields null as for other
  // void expressions.
  if (is_void_type(node->type)) return discard(operand), nullptr;
  if (astTypeIsAggregate(operand->type)) cannotTranslate("this cast", node->expr_range.start);
  return builder_.transCastScalar(translate(operand), operand->type, node->type);
}

// ---- operators that branch ----

Value* E2lExpr::transCondOp(const an_expr_node* node, const EValue* destination) {
  // The operands are the test and then the two arms. With a destination each arm writes its result
  // there and the function returns null; without one, the arms' values meet in a phi.
  const an_expr_node* test = node->operands;
  BasicBlock* const arms[] = {builder_.createBlock("cond.then"), builder_.createBlock("cond.else")};
  BasicBlock* end = builder_.createBlock("cond.end");
  builder_.CreateCondBr(translateToBool(test), arms[0], arms[1]);

  llvm::SmallVector<std::pair<Value*, BasicBlock*>, 2> results;
  const an_expr_node* operand = test;
  for (BasicBlock* arm : arms) {
    operand = operand->next;
    builder_.continueIn(arm);
    if (destination) {
      transInto(operand, *destination);
    } else if (is_void_type(node->type)) {
      discard(operand);
    } else {
      Value* value = translate(operand);
      // The conversion has to be emitted inside the arm: a phi needs incoming values of one type,
      // and nothing but phis may stand before it in its block.
      value = builder_.transCastScalar(value, operand->type, node->type);
      // A nested `?:` in the arm ends in a block of its own. The phi must name the block that
      // really jumps to the end, which need not be the one the arm began in.
      results.emplace_back(value, builder_.GetInsertBlock());
    }
    builder_.emitBranchTo(end);
  }
  builder_.continueIn(end);
  if (results.empty()) return nullptr;
  llvm::PHINode* phi = builder_.CreatePHI(results[0].first->getType(), 2, "cond");
  for (const auto& [value, block] : results) phi->addIncoming(value, block);
  return phi;
}

// One bit; or one for each lane of vectors, of which both are always computed.
Value* E2lExpr::transLogicalOp(const an_expr_node* node) {
  if (!is_vector_type(node->type)) return transShortCircuit(node);
  Value* left = builder_.emitConvToBool(translate(node->operands));
  Value* right = builder_.emitConvToBool(translate(node->operands->next));
  return node->operation.kind == eok_land ? builder_.CreateAnd(left, right, "lorand")
                                          : builder_.CreateOr(left, right, "lorand");
}

// The optimiser compares each operand's block with all the others.
constexpr size_t kMostShortcuts = 10000;

// All of `a && b && c` ends in one block. With a block for each operator, LLVM would merge them one by one.
Value* E2lExpr::transShortCircuit(const an_expr_node* node) {
  const auto kind = node->operation.kind;
  llvm::SmallVector<const an_expr_node*> later;
  // `a && b && c` is a tree that leans left, so this collects c, then b, and leaves node at a. A
  // different operator or a parenthesis ends the chain and is translated as an operand. The loop
  // also keeps long chains from recursing once for each operator.
  for (; node->kind == enk_operation && node->operation.kind == kind; node = node->operands)
    later.push_back(node->operands->next);

  if (later.size() > kMostShortcuts) cannotTranslate("a condition of this length", node->expr_range.start);

  const bool isAnd = kind == eok_land;
  Value* value = translateToBool(node);
  BasicBlock* end = builder_.createBlock(isAnd ? "land.end" : "lor.end");
  llvm::SmallVector<BasicBlock*> shortcuts;
  // The operands were collected from the last to the first, so they are reversed into the order of
  // evaluation.
  for (const an_expr_node* operand : llvm::reverse(later)) {
    // Taken after the previous operand's translation, which may have moved to another block; the
    // branch below is emitted in this one.
    shortcuts.push_back(builder_.GetInsertBlock());
    BasicBlock* next = builder_.createBlock(isAnd ? "land.rhs" : "lor.rhs");
    // A false operand settles `&&`, a true one settles `||`; either way the rest is skipped.
    builder_.CreateCondBr(value, isAnd ? next : end, isAnd ? end : next);
    builder_.continueIn(next);
    value = translateToBool(operand);
  }
  // This must be read before continueIn changes the insertion block, since the last operand's
  // value arrives from here.
  BasicBlock* last = builder_.GetInsertBlock();
  builder_.continueIn(end);
  llvm::PHINode* phi =
      builder_.CreatePHI(builder_.getInt1Ty(), later.size() + 1, isAnd ? "land.cond" : "lor.cond");
  // For `a && b && c` the phi has three entries: false from the blocks that tested a and b, and
  // c's own value from the last block.
  for (BasicBlock* shortcut : shortcuts) phi->addIncoming(builder_.getInt1(!isAnd), shortcut);
  phi->addIncoming(value, last);
  return phi;
}

}  // namespace diz2llvm
