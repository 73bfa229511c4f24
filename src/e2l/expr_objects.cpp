// The objects that expressions stand for: variables, what pointers lead to, members, lanes, and temporaries.
#include "e2l/constants.h"
#include "e2l/expr.h"
#include "e2l/stmt.h"
#include "frontend/expr/vector_selector.h"

namespace diz2llvm {
namespace {

// What a pointer promises of its target: the type's alignment, or what an attribute of its variable says.
llvm::Align astExpPointerToAlignment(const an_expr_node* pointer) {
  // Only a pointer variable named directly carries a declared alignment. For `p + 1` the alignment
  // of the target type counts.
  const an_alignment declared =
      pointer->kind == enk_variable ? pointer->variable->pointer_target_alignment : 0;
  // llvm::Align accepts no zero, so a type that reports alignment 0 counts as aligned to 1.
  return llvm::Align(declared ? declared
                              : std::max<an_alignment>(alignment_of_type(type_pointed_to(pointer->type)), 1));
}

}  // namespace

EValue E2lExpr::transLvalue(const an_expr_node* node) {
  // Nested operands come back here through transObjectOperation, so the depth of the recursion
  // follows that of the source expression.
  check_stack();
  switch (node->kind) {
    case enk_variable:
      // Such a reference is read as a value and put in a temporary, instead of being looked up as
      // a variable with storage.
      return fixedReferenceOf(node->variable) ? rvalue2lvalue(node) : transVarDecl(node->variable);
    case enk_routine:
      return {unit_.getFunction(node->routine), node->type, llvm::Align()};
    case enk_constant:
      // Of the constants, only strings are objects in the module; a number is stored in a
      // temporary.
      if (node->constant->kind != ck_string) return rvalue2lvalue(node);
      return builder_.objectAt(transConstObject(unit_, node->constant), node->type,
                               llvm::Align(alignment_of_type(node->type)));
    case enk_statement: {
      // A statement expression of type void yields an EValue without an address, and its block is
      // then told of no destination.
      const EValue result = is_void_type(node->type) ? EValue() : builder_.emitTemp(node->type);
      E2lStmt(function_).transCompoundStmt(node->statement, result.address ? &result : nullptr);
      return result;
    }
    case enk_operation: {
      const EValue object = transObjectOperation(node);
      if (object.address) return object;
      // Falling back on a computed value works for scalars and vectors only, because aggregates
      // exist only as objects.
      if (astTypeIsAggregate(node->type)) cannotTranslate("this operator", node->operator_position);
      return rvalue2lvalue(node);
    }
    default:
      cannotTranslate("this expression", node->expr_range.start);
  }
}

// No address for an operator that computes a value.
EValue E2lExpr::transObjectOperation(const an_expr_node* node) {
  const an_expr_node* operand = node->operands;
  const an_expr_operator_kind op = node->operation.kind;
  switch (op) {
    case eok_indirect:
    case eok_ref_indirect:
      return transDeref(operand, node->type);
    case eok_subscript:
      return is_vector_type(operand->type) ? transVectorSubscript(node) : transArraySubscript(node);
    case eok_dot_field:
    case eok_points_to_field:
      return transMemberExpr(node);
    case eok_vector_proj:
      return transVectorProj(node);
    case eok_vector_subscript:
      return transVectorSubscript(node);
    case eok_lvalue_cast:
    case eok_lvalue_adjust: {
      EValue object = transLvalue(operand);
      // A plain object is seen at the same address under the new type. Bitfields and lanes have no
      // address to retype, so they pass through with their old type.
      return object.kind == EValue::EVK_Plain
                 ? builder_.objectAt(object.address, node->type, object.alignment)
                 : object;
    }
    case eok_comma:
      discard(operand);
      return transLvalue(operand->next);
    case eok_parens:
    case eok_lvalue:
      return transLvalue(operand);
    default:
      break;
  }
  // Scalars and vectors leave here without an address, and transLvalue then makes a temporary from
  // their value. What follows builds aggregates in memory.
  if (!astTypeIsAggregate(node->type)) return {};

  if (op == eok_cast) return transAggregateCast(node);
  if (op == eok_va_arg) {
    const llvm::Align alignment(alignment_of_type(node->type));
    // For an aggregate the result of the operation is an address, not a loaded value.
    return builder_.objectAt(transVarArgOperation(node), node->type, alignment);
  }
  if (op == eok_assign) {
    const EValue object = transLvalue(operand);
    // A call that initializes an object writes its result straight into it, without a temporary.
    // Any other assignment goes through transInto.
    if (node->operation.initializes && is_operation(operand->next, eok_call))
      transCall(operand->next, &object);
    else
      transInto(operand->next, object);
    return object;
  }
  // The call, or whichever branch of `?:` runs, fills this temporary. Other operators return no
  // address, which transLvalue reports as an error.
  const EValue result = builder_.emitTemp(node->type);
  if (op == eok_call)
    transCall(node, &result);
  else if (op == eok_question)
    transCondOp(node, &result);
  else
    return {};
  return result;
}

EValue E2lExpr::rvalue2lvalue(const an_expr_node* node) {
  // A void expression is evaluated for its effects only. The undefined pointer still counts as an
  // address, so callers that test for one don't take it for a failure.
  if (is_void_type(node->type))
    return translate(node), EValue{llvm::UndefValue::get(builder_.getInt8PtrTy()), node->type, llvm::Align()};
  const EValue temporary = builder_.emitTemp(node->type);
  transInto(node, temporary);
  return temporary;
}

// An object with an address of its own. A single lane has one; other parts are copied.
EValue E2lExpr::transAddressable(const an_expr_node* node) {
  const EValue object = transLvalue(node);
  if (object.kind == EValue::EVK_Plain) return object;
  // True for one lane, chosen by a computed index or by a selector of one letter: its type is the
  // element type. Bitfields and selections of several lanes go on to the copy below.
  if (object.kind != EValue::EVK_Bitfield && !is_vector_type(object.type)) {
    // The lane may lie anywhere in the vector: a float in a vector aligned to 16 is sure of 4
    // bytes only.
    const llvm::Align alignment = llvm::commonAlignment(object.alignment, size_of_type(object.type));
    llvm::Value* first = builder_.objectAt(object.address, object.type, alignment).address;
    // A computed index takes precedence over a selected lane. For `v.z` lane 2 is used, which lies
    // 8 bytes into a vector of floats.
    llvm::Value* lane = object.index ? object.index : builder_.getInt32(object.indices[0]);
    return builder_.objectAt(builder_.emitPointerAdd(first, lane, "ptr"), object.type, alignment);
  }
  // Reads through this address see the value at this moment; writes to it don't reach the original
  // object.
  const EValue copy = builder_.emitTemp(object.type);
  builder_.emitStore(builder_.emitLoad(object), copy);
  return copy;
}

EValue E2lExpr::transVarDecl(const a_variable* variable) {
  // Automatic variables belong to the function being translated. Those of any other storage class
  // are looked up in the module.
  if (variable->storage_class == sc_auto || variable->storage_class == sc_register)
    return function_.getLocal(variable);
  return builder_.objectAt(unit_.getGlobal(variable), variable->type,
                           llvm::Align(alignment_of_variable(variable)));
}

// ---- through pointers ----

// An array within a packed struct is less aligned than the type of its elements tells.
EValue E2lExpr::transDeref(const an_expr_node* pointer, const a_type* type) {
  EValue object;
  // A decayed array is reached through the object itself, so that its real alignment is kept
  // instead of the one its element type promises.
  if (is_operation(pointer, eok_array_to_pointer)) {
    const EValue array = transAddressable(pointer->operands);
    object = builder_.objectAt(array.address, type, array.alignment);
  } else {
    object = builder_.objectAt(translate(pointer), type, astExpPointerToAlignment(pointer));
  }
  // Added to whatever is set already: a volatile target type makes the access volatile, but a
  // plain one never clears the mark.
  object.isVolatile |= is_or_has_volatile_qualified_type(type_pointed_to(pointer->type));
  return object;
}

EValue E2lExpr::transArraySubscript(const an_expr_node* node) {
  const an_expr_node* pointer = node->operands;
  const an_expr_node* index = pointer->next;
  // C also allows `2[p]`, where the index comes first.
  if (!is_pointer_type(pointer->type)) std::swap(pointer, index);
  // This is the element at index 0; the address is then moved on by the index.
  EValue element = transDeref(pointer, type_pointed_to(pointer->type));
  element.address =
      builder_.emitPointerAdd(element.address, builder_.normIndex(translate(index), index->type), "arrayidx");
  // The index is unknown, so only what holds for every element may be claimed: in an array aligned
  // to 16, structs of 12 bytes are sure of 4.
  element.alignment = llvm::commonAlignment(element.alignment, size_of_type(element.type));
  return element;
}

// ---- parts of objects ----

EValue E2lExpr::transMemberExpr(const an_expr_node* node) {
  const an_expr_node* operand = node->operands;
  // With `.` the operand is the object itself; with `->` it is a pointer to follow. The second
  // operand names the field.
  const EValue whole = node->operation.kind == eok_dot_field
                           ? transLvalue(operand)
                           : transDeref(operand, type_pointed_to(operand->type));
  return builder_.emitStructElementPtr(whole, operand->next->field, node->type);
}

llvm::SmallVector<int, 4> selectedLanes(const an_expr_node* projection) {
  const a_vector_selection selection = vector_project_parse_selector(
      f_skip_typerefs(projection->operands->type)->number_of_elements, projection->component_selector);
  // Only the first `count` indices belong to the selection.
  return {selection.indices.begin(), selection.indices.begin() + selection.count};
}

EValue E2lExpr::transVectorProj(const an_expr_node* node) {
  // Nothing is loaded here. The address stays that of the whole vector, and only the list of lanes
  // describes the part, so the result can be read or assigned.
  EValue object = transLvalue(node->operands);
  llvm::SmallVector<int, 4> lanes = selectedLanes(node);
  // A selection from a selection is mapped to lanes of the stored vector: in `v.wzyx.xy` the inner
  // lanes are 3, 2, 1, 0, so 0 and 1 become 3 and 2.
  if (object.kind == EValue::EVK_VectorProj) {
    // One past the last stored lane. It marks a selected lane that the inner selection lacks, such
    // as lane 3 of a selection of three.
    const int absent = llvm::cast<llvm::FixedVectorType>(object.storedType())->getNumElements();
    for (int& lane : lanes)
      lane = static_cast<size_t>(lane) < object.indices.size() ? object.indices[lane] : absent;
  }
  object.kind = EValue::EVK_VectorProj;
  object.type = node->type;
  object.indices = std::move(lanes);
  return object;
}

EValue E2lExpr::transVectorSubscript(const an_expr_node* node) {
  const an_expr_node* index = node->operands->next;
  EValue object = transLvalue(node->operands);
  object.index = builder_.normIndex(translate(index), index->type);
  // The index counts within the selection, so it is looked up in a constant vector of the stored
  // lanes: for `v.wzyx[i]` with i = 1, element 1 of 3, 2, 1, 0 gives lane 2.
  if (object.kind == EValue::EVK_VectorProj) {
    const llvm::SmallVector<uint32_t, 4> lanes(object.indices.begin(), object.indices.end());
    object.index = builder_.CreateExtractElement(llvm::ConstantDataVector::get(unit_.context, lanes),
                                                 object.index, "tmp");
  }
  object.kind = EValue::EVK_VectorElem;
  object.type = node->type;
  return object;
}

// To the operand's own type, or to a union that has a member of it.
EValue E2lExpr::transAggregateCast(const an_expr_node* node) {
  const an_expr_node* operand = node->operands;
  // Nothing is copied when only typedefs differ: the result is the operand's own object.
  if (f_skip_typerefs(operand->type) == f_skip_typerefs(node->type)) return transLvalue(operand);
  if (!is_union_type(node->type)) cannotTranslate("this cast", node->expr_range.start);
  const EValue result = builder_.emitTemp(node->type);
  // The union's storage is viewed as the operand's type and written through that view. Bytes
  // beyond the operand's size are not set here.
  transInto(operand, builder_.objectAt(result.address, operand->type, result.alignment));
  return result;
}

}  // namespace diz2llvm
