// Reads lvalues, lets arrays and functions decay, and takes addresses. Where a constant is needed the
// result is one, or an error.
#include "frontend/classes/object_spaces.h"
#include "frontend/driver/settings.h"
#include "frontend/expr/conversions.h"
#include "frontend/expr/expr_stack.h"
#include "frontend/expr/operand_checks.h"
#include "frontend/host/memory.h"
#include "frontend/il/constants.h"
#include "frontend/il/expressions.h"
#include "frontend/il/make_types.h"
#include "frontend/overload/constructors.h"
#include "frontend/templates/deduction.h"
#include "frontend/templates/instances.h"
#include "frontend/types/compare.h"
#include "frontend/types/integers.h"
#include "frontend/types/predicates.h"
#include "frontend/types/target.h"

namespace fe {
namespace {

const a_variable* variable_of(const an_operand& operand) {
  return operand.is_expression() && operand.expr->kind == enk_variable ? operand.expr->variable : nullptr;
}

// "abc"[1]
std::optional<an_operand> character_of_string_literal(const an_operand& operand) {
  if (!operand.is_expression() || !is_operation(operand.expr, eok_subscript)) return std::nullopt;
  const an_expr_node* pointer = operand.expr->operands;
  const an_expr_node* index = pointer->next;
  const a_constant* string = expr_is_pointer_to_string_literal(pointer);
  if (!string || !is_character_type(operand.type)) return std::nullopt;
  if (index->kind != enk_constant || index->constant->kind != ck_integer) return std::nullopt;
  if (index->constant->integer_value >= string->length) return std::nullopt;
  return make_integer_constant_operand(string->value[index->constant->integer_value],
                                       rvalue_type(operand.type));
}

void replace_by_value_of_variable(an_operand& operand, const a_constant& value) {
  a_constant copy;
  copy.kind = value.kind;
  copy.type = rvalue_type(operand.type);
  copy.implicit_cast = value.implicit_cast;
  copy.integer_value = value.integer_value;
  copy.float_value = value.float_value;
  copy.address = value.address;
  replace_operand(operand, make_constant_operand(copy));
}

// C++ reads no constant at run time, so what is initialized with one is ready before the program starts.
bool is_read_as_constant(const a_variable* variable) {
  return is_cplusplus() && variable && (settings.gpp_mode || is_integral_type(variable->type)) &&
         var_constant_value(variable);
}

void read_lvalue_as_constant(an_operand& operand) {
  const a_variable* variable = variable_of(operand);
  if (const a_constant* literal = compound_literal_constant(operand)) {
    replace_operand(operand, make_constant_operand(*literal));
  } else if (const a_constant* value = variable ? var_constant_value(variable) : nullptr) {
    if (!is_cplusplus()) pos_diagnostic(ec_const_var_in_C_const_expr, operand.position);
    replace_by_value_of_variable(operand, *value);
  } else if (const std::optional<an_operand> character = character_of_string_literal(operand)) {
    replace_operand(operand, *character);
  } else {
    error_in_operand(ec_expr_not_constant, operand);
  }
}

// The choice between two objects reads the chosen one.
void read_lvalue_node(an_expr_node* node) {
  if (node->operation.returns_lvalue_instead_of_usual_rvalue) {
    check_stack();
    node->operation.returns_lvalue_instead_of_usual_rvalue = false;
    if (node->operation.kind == eok_question || node->operation.kind == eok_comma)
      for (an_expr_node* value : each(node->operands->next)) read_lvalue_node(value);
  }
  node->is_lvalue = false;
  node->type = rvalue_type(node->type);
}

void conv_lvalue_to_rvalue(an_operand& operand, bool is_dropped) {
  const bool is_void =
      is_void_type(operand.type) || (is_dropped && is_cplusplus() && is_incomplete_type(operand.type));
  if (is_incomplete_type(operand.type) && !is_void) error_in_operand(ec_incomplete_type_not_allowed, operand);
  if (!check_lvalue_access(operand)) return;
  reading_lvalue(operand);
  if (expr_stack->needs_constant()) return read_lvalue_as_constant(operand);
  const a_variable* variable = variable_of(operand);
  if (is_read_as_constant(variable))
    return replace_by_value_of_variable(operand, *var_constant_value(variable));
  an_expr_node* node = operand.expr;
  if (is_void) {
    // There is nothing to read behind a `void*`; only the address is computed.
    node = add_cast(add_address_of_to_node(node), void_type());
  } else {
    read_lvalue_node(node);
  }
  replace_operand(operand, make_expression_operand(node));
}

// Replaces an lvalue by a pointer to it, or to its first element.
void conv_lvalue_to_pointer(an_operand& operand, an_expr_operator_kind op, a_type* pointer_type) {
  taking_address_of_lvalue(operand);
  an_expr_node* node = make_node_from_operand(operand);
  if (expr_stack->needs_constant()) {
    a_constant address;
    if (!node->is_lvalue || !constant_lvalue_address(node, address, true))
      return error_in_operand(ec_expr_not_constant, operand);
    if (address.type != pointer_type) implicit_cast(address, pointer_type);
    return replace_operand(operand, make_constant_operand(address));
  }
  if (op == eok_address_of && is_operation(node, eok_indirect)) {
    node = add_cast_if_necessary(node->operands, pointer_type);
  } else {
    node = make_operator_node(op, pointer_type, node);
    node->operation.compiler_generated = op == eok_array_to_pointer;
  }
  replace_operand(operand, make_expression_operand(node));
}

void do_array_to_pointer_conversion(an_operand& operand) {
  const bool string_literal = operand.string_literal;
  conv_lvalue_to_pointer(operand, eok_array_to_pointer,
                         type_after_array_to_pointer_transformation(operand.type));
  operand.string_literal = string_literal;
}

void conv_function_designator_to_ptr_to_function(an_operand& operand) {
  if (operand.expr->kind == enk_routine && !expr_stack->needs_constant())
    return replace_operand(operand, make_expression_operand(function_addr_expr(operand.expr->routine)));
  conv_lvalue_to_pointer(operand, eok_address_of, make_pointer_type(operand.type));
}

bool is_vector_component_operand(const an_operand& operand) {
  return operand.is_expression() &&
         (is_operation(operand.expr, eok_vector_proj) || is_operation(operand.expr, eok_vector_subscript));
}

}  // namespace

const a_constant* var_constant_value(const a_variable* variable) {
  const a_type* type = variable->type;
  const bool is_const = is_const_qualified_type(type) || address_space_of(type) == as_constant;
  const bool may_be_pointer = settings.gpp_mode && is_pointer_type(type);
  if (!is_const || is_volatile_qualified_type(type) || !(may_be_pointer || is_arithmetic_type(type)))
    return nullptr;
  const a_constant* value = nullptr;
  if (variable->init_kind == initk_static) value = variable->initializer.constant;
  if (variable->init_kind == initk_dynamic && variable->initializer.dynamic->kind == dik_constant)
    value = variable->initializer.dynamic->constant;
  if (!value) return nullptr;
  const bool is_address = value->kind == ck_address && value->address.kind != abk_constant;
  return value->kind == ck_integer || value->kind == ck_float || is_address ? value : nullptr;
}

const a_constant* compound_literal_constant(const an_operand& operand) {
  const a_variable* variable = variable_of(operand);
  const bool is_literal = variable && variable->is_compound_literal && variable->init_kind == initk_static;
  return is_literal ? variable->initializer.constant : nullptr;
}

const a_constant* array_literal_for(const an_operand& operand, a_type* array) {
  const a_constant* literal = compound_literal_constant(operand);
  if (!literal || !is_array_type(operand.type)) return nullptr;
  // With all of them, the elements' own qualifiers make no difference.
  const auto qualified = [](a_type* type) { return f_make_qualified_type(type, TQ_CONST | TQ_VOLATILE); };
  const bool fits = f_types_are_compatible(qualified(operand.type), qualified(array), TCF_IGNORE_QUALIFIERS);
  return fits ? literal : nullptr;
}

// `f<int>` may leave no argument of the template open.
static void choose_specialization(an_operand& operand) {
  const bool is_template = operand.kind == ok_indefinite_function && operand.template_arguments &&
                           operand.symbol->kind == sk_function_template;
  if (!is_template) return;
  if (a_template_instance* instance = instance_named_by(*operand.symbol->templ, *operand.template_arguments))
    replace_operand(operand, make_function_operand(function_of_instance(*instance), operand.position));
}

bool is_bound_function(const an_operand& operand) {
  return operand.object && (is_ptr_to_member_type(operand.type) || operand.kind == ok_indefinite_function ||
                            is_nonstatic_member_function(operand.symbol));
}

void do_operand_transformations(an_operand& operand, unsigned options) {
  if (operand.is_error()) return;
  choose_specialization(operand);
  if (is_bound_function(operand)) {
    if (!(options & keep_bound_functions)) error_in_operand(ec_bound_function_must_be_called, operand);
    return;
  }
  if (operand.kind == ok_indefinite_function) {
    if (options & keep_overloads) return;
    error_in_operand(ec_indeterminate_overloaded_function, operand, operand.symbol);
  } else if (is_array_type(operand.type)) {
    if (!(options & keep_arrays)) do_array_to_pointer_conversion(operand);
  } else if (operand.state == os_function) {
    if (!(options & keep_functions)) conv_function_designator_to_ptr_to_function(operand);
  } else if (operand.is_lvalue()) {
    if (!(options & keep_lvalues)) conv_lvalue_to_rvalue(operand, options & drop_value);
  }
}

bool operators_yield_objects() {
  return is_cplusplus() || (settings.gcc_mode && settings.gnu_version < 40000);
}

void take_reference_to_lvalue(an_operand& operand, a_type* reference_type) {
  if (!operand.is_error()) conv_lvalue_to_pointer(operand, eok_address_of, reference_type);
}

// The kind of integer that fills the bit field's place in the object exactly.
static std::optional<an_integer_kind> kind_of_whole_bit_field(const a_field* field, const a_type* object) {
  if (!settings.addr_of_bit_field_allowed || settings.strict_ansi_mode) return std::nullopt;
  if (!field->bit_size || field->bit_size % 8 || field->offset_bit_remainder) return std::nullopt;
  for (int kind = ik_char; kind <= ik_unsigned_long_long; ++kind) {
    const a_type* type = integer_type(an_integer_kind(kind));
    const bool fits = type->size * 8 == field->bit_size &&
                      int_kind_is_signed(an_integer_kind(kind)) == field->bit_field_is_signed;
    if (fits && type->alignment <= object->alignment && field->offset % type->alignment == 0)
      return an_integer_kind(kind);
  }
  return std::nullopt;
}

// (T *)((char *)&object + offset)
static bool take_address_of_bit_field(an_operand& operand) {
  an_expr_node* object = operand.expr->operands;
  const a_field* field = object->next->field;
  const bool is_pointer = is_operation(operand.expr, eok_points_to_field);
  const a_type* type = f_skip_typerefs(is_pointer ? type_pointed_to(object->type) : object->type);
  const std::optional<an_integer_kind> kind = kind_of_whole_bit_field(field, type);
  if (!kind) return false;
  pos_diagnostic(es_warning, ec_address_of_bit_field, operand.position);
  const auto pointer_to = [&](an_integer_kind pointed_to) {
    return make_pointer_type(type_plus_qualifiers_from_second_type(integer_type(pointed_to), operand.type));
  };
  if (!is_pointer) object = add_address_of_to_node(object);
  object = add_cast(object, pointer_to(ik_char));
  object->next = node_for_integer_constant(field->offset, targ_ptrdiff_t_int_kind);
  an_expr_node* place = make_operator_node(eok_padd, object->type, object);
  replace_operand(operand, make_expression_operand(add_cast(place, pointer_to(*kind))));
  return true;
}

void take_address_of_lvalue(an_operand& operand, a_source_position operator_position) {
  if (is_cplusplus() && operand.kind == ok_indefinite_function) return;
  do_operand_transformations(operand, keep_all);
  if (is_cplusplus() && is_class_struct_union_type(operand.type)) {
    const bool is_value = !operand.is_lvalue();
    if (is_value && !becomes_part_of_object(operand)) hold_in_temporary(operand, operand.type);
    if (is_value || is_new_object(operand)) pos_diagnostic(ec_taking_address_of_temporary, operator_position);
  }
  if (is_vector_component_operand(operand)) {
    error_in_operand(ec_opencl_address_of_vectorfield, operand);
  } else if (operand.state == os_function) {
    conv_function_designator_to_ptr_to_function(operand);
  } else if (!operand.is_lvalue()) {
    error_in_operand(ec_expr_not_an_lvalue_or_function_designator, operand);
  } else if (operand.is_expression() && is_bit_field_extract_node(operand.expr)) {
    if (take_address_of_bit_field(operand)) return;
    pos_diagnostic(ec_address_of_bit_field, operator_position);
    conv_to_error_operand(operand);
  } else {
    conv_lvalue_to_pointer(operand, eok_address_of, make_pointer_type(operand.type));
  }
}

}  // namespace fe
