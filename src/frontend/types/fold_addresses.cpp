// Address constants: an entity and a byte offset, or a plain number that has a pointer type.
#include "frontend/host/memory.h"
#include "frontend/il/constants.h"
#include "frontend/il/entity_lists.h"
#include "frontend/il/make_types.h"
#include "frontend/types/compare.h"
#include "frontend/types/fold_result.h"
#include "frontend/types/layout.h"
#include "frontend/types/target.h"

namespace fe {
namespace {

a_wide_integer offset_of(const a_constant& pointer) {
  return pointer.kind == ck_address ? pointer.address.offset : value_of_integer_constant(pointer);
}

// False if the offset doesn't fit.
bool add_to_offset(a_constant& pointer, a_wide_integer bytes) {
  const a_wide_integer offset = offset_of(pointer) + bytes;
  if (pointer.kind == ck_address) {
    pointer.address.offset = offset;
    return pointer.address.offset == offset;
  }
  pointer.integer_value = wrap_to_integer_kind(offset, targ_size_t_int_kind);
  return pointer.integer_value == offset;
}

// GNU C counts void and functions as one byte, and so is an address that was cast to an integer counted.
a_targ_size_t scale_of(const a_type* type) {
  if (!is_ptr_or_ref_type(type)) return 1;
  const a_type* pointee = type_pointed_to(type);
  return is_void_type(pointee) || is_function_type(pointee) ? 1 : size_of_type(pointee);
}

std::optional<a_targ_size_t> size_of_addressed_object(const a_constant& pointer) {
  if (is_address_of_string_constant(pointer)) return pointer.address.constant->length;
  if (pointer.kind != ck_address || pointer.address.kind != abk_variable) return std::nullopt;
  const a_type* type = f_skip_typerefs(pointer.address.variable->type);
  if (type->incomplete || type->contains_flexible_array_member) return std::nullopt;
  return type->size;
}

// Finds the constant behind an lvalue or a pointer. It gives no messages: the scanner has done that.
class an_address_folder {
 public:
  an_address_folder(a_constant& result, bool mark_address_taken)
      : result_(result), mark_(mark_address_taken) {}

  bool address_of(const an_expr_node* lvalue) {
    check_stack();
    switch (lvalue->kind) {
      case enk_error:
        set_error_constant(result_);
        return true;
      case enk_constant:
        if (lvalue->constant->kind != ck_string) return false;
        set_constant_address_constant(lvalue->constant, result_);
        return true;
      case enk_variable:
        if (!has_static_storage(lvalue->variable)) return false;
        set_variable_address_constant(lvalue->variable, result_, mark_);
        return true;
      case enk_routine:
        set_routine_address_constant(lvalue->routine, result_, mark_);
        return true;
      case enk_operation:
        return address_of_operation(lvalue);
      default:
        return false;
    }
  }

  bool value_of(const an_expr_node* pointer) {
    check_stack();
    if (pointer->kind == enk_error || pointer->kind == enk_routine) return address_of(pointer);
    if (pointer->kind == enk_constant) {
      result_ = *pointer->constant;
      return result_.kind == ck_address || result_.kind == ck_integer || result_.kind == ck_error;
    }
    if (pointer->kind != enk_operation) return false;
    const an_expr_node* operand = pointer->operands;
    switch (pointer->operation.kind) {
      case eok_parens:
        return value_of(operand);
      case eok_address_of:
        return address_of(operand);
      case eok_array_to_pointer:
        return operand->is_lvalue && address_of(operand) && retype(pointer->type);
      case eok_cast:
        return is_pointer_type(pointer->type) && is_pointer_type(operand->type) &&
               get_pointee_address_space(pointer->type) == get_pointee_address_space(operand->type) &&
               value_of(operand) && retype(pointer->type);
      case eok_padd:
      case eok_psubtract:
        return element(pointer);
      default:
        return false;
    }
  }

 private:
  bool address_of_operation(const an_expr_node* lvalue) {
    const an_expr_node* operand = lvalue->operands;
    switch (lvalue->operation.kind) {
      case eok_parens:
        return address_of(operand);
      case eok_indirect:
        return value_of(operand);
      case eok_lvalue_adjust:
        return address_of(operand) && retype(make_pointer_type(lvalue->type));
      case eok_subscript:
        return element(lvalue);
      case eok_dot_field:
        return operand->is_lvalue && address_of(operand) && member(lvalue);
      case eok_points_to_field:
        return value_of(operand) && member(lvalue);
      default:
        return false;
    }
  }

  bool retype(a_type* type) {
    if (result_.kind != ck_error) implicit_cast(result_, type);
    return true;
  }

  bool member(const an_expr_node* selection) {
    const a_field* field = selection->operands->next->field;
    return !field->is_bit_field && (result_.kind == ck_error || add_to_offset(result_, field->offset)) &&
           retype(make_pointer_type(selection->type));
  }

  bool element(const an_expr_node* node) {
    const an_expr_node* pointer = node->operands;
    const an_expr_node* index = pointer->next;
    if (!is_ptr_or_ref_type(pointer->type)) std::swap(pointer, index);
    if (index->kind != enk_constant || !value_of(pointer)) return false;
    if (result_.kind == ck_error) return true;
    const a_fold_result sum = fold_pointer_offset(result_, node->operation.kind, *index->constant);
    result_ = sum.value;
    return sum.folded && sum.severity != es_error;
  }

  a_constant& result_;
  const bool mark_;
};

}  // namespace

a_fold_result fold_pointer_offset(const a_constant& pointer, an_expr_operator_kind op,
                                  const a_constant& index) {
  if (index.kind != ck_integer) return a_fold_result::refused();
  const a_wide_integer bytes = value_of_integer_constant(index) * scale_of(pointer.type);
  a_fold_result result{pointer};
  if (!add_to_offset(result.value, op == eok_subtract || op == eok_psubtract ? -bytes : bytes))
    return a_fold_result::failed(ec_integer_overflow);

  // One past the end is still a valid pointer.
  const std::optional<a_targ_size_t> size = size_of_addressed_object(pointer);
  const a_wide_integer offset = offset_of(result.value);
  if (size && is_ptr_or_ref_type(pointer.type) && (offset < 0 || offset > *size))
    result.warn(op == eok_subscript ? ec_subscript_out_of_range : ec_pointer_outside_base_object);
  return result;
}

a_fold_result fold_pointer_difference(const a_constant& left, const a_constant& right, a_type* type) {
  if (addressed_entity(left) != addressed_entity(right)) return a_fold_result::refused();
  const a_targ_size_t scale = scale_of(left.type);
  if (scale == 0) return a_fold_result::failed(ec_integer_overflow);
  return a_fold_result::integer((offset_of(left) - offset_of(right)) / scale, type);
}

std::optional<int> compare_pointers(const a_constant& left, const a_constant& right) {
  if (addressed_entity(left) != addressed_entity(right)) return std::nullopt;
  return (offset_of(left) > offset_of(right)) - (offset_of(left) < offset_of(right));
}

bool constant_lvalue_address(const an_expr_node* lvalue, a_constant& result, bool mark_address_taken) {
  return an_address_folder(result, mark_address_taken).address_of(lvalue);
}

bool constant_rvalue_pointer(const an_expr_node* pointer, a_constant& result, bool mark_address_taken) {
  return an_address_folder(result, mark_address_taken).value_of(pointer);
}

a_constant* constant_is_pointer_to_string_literal(const a_constant& constant) {
  if (!is_address_of_string_constant(constant) || constant.address.offset != 0 ||
      !is_pointer_type(constant.type))
    return nullptr;
  a_constant* string = constant.address.constant;
  return f_identical_types(type_pointed_to(constant.type), array_element_type(string->type),
                           TCF_IGNORE_QUALIFIERS)
             ? string
             : nullptr;
}

a_constant* expr_is_pointer_to_string_literal(const an_expr_node* expr) {
  a_constant pointer;
  return constant_rvalue_pointer(expr, pointer, false) ? constant_is_pointer_to_string_literal(pointer)
                                                       : nullptr;
}

}  // namespace fe
