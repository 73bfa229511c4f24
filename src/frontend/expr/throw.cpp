// `throw`, whose operand initialises an object of its own.
#include "frontend/classes/special_members.h"
#include "frontend/classes/virtual_functions.h"
#include "frontend/diag/diagnostics.h"
#include "frontend/driver/settings.h"
#include "frontend/expr/conversions.h"
#include "frontend/expr/operand_checks.h"
#include "frontend/expr/operators.h"
#include "frontend/host/memory.h"
#include "frontend/il/alloc.h"
#include "frontend/il/make_types.h"
#include "frontend/lex/scanner.h"
#include "frontend/overload/constructors.h"
#include "frontend/types/predicates.h"

namespace fe {
namespace {

bool has_operand() {
  return curr_token != tok_semicolon && curr_token != tok_rparen && curr_token != tok_colon &&
         curr_token != tok_comma;
}

bool check_thrown_type(const a_type* type, a_source_position position) {
  if (is_void_type(type) || is_incomplete_type(type)) {
    pos_diagnostic(is_void_type(type) ? ec_void_throw : ec_incomplete_type_not_allowed, position);
    return false;
  }
  if (!is_pointer_type(type) || !is_incomplete_type(type_pointed_to(type)) ||
      is_void_type(type_pointed_to(type)))
    return true;
  pos_diagnostic(settings.microsoft_mode ? es_warning : es_error, ec_ptr_incomplete_throw, position);
  return settings.microsoft_mode;
}

// False after an error.
bool initialize_exception(an_operand& value, a_throw_supplement& thrown) {
  if (!is_class_struct_union_type(value.type)) do_operand_transformations(value);
  if (value.is_error() || !check_thrown_type(value.type, value.position)) return false;
  thrown.type = rvalue_type(value.type);
  check_not_abstract(thrown.type, value.position);
  const bool is_parameter =
      value.is_expression() && value.expr->kind == enk_variable && value.expr->variable->is_parameter;
  // Who catches it may still need what lives around the `try`.
  if (is_class_struct_union_type(thrown.type) && !is_parameter)
    move_own_object(value, thrown.type, depth_around_try_block);
  thrown.dynamic_init = initialize_object_from(value, thrown.type);
  if (!thrown.dynamic_init) return false;
  add_destructor(thrown.dynamic_init, thrown.type, value.position);
  if (an_object_init* object = thrown.dynamic_init->object)
    thrown.destructor = std::exchange(object->destructor, nullptr);
  return true;
}

}  // namespace

// throw [assignment-expression]
an_operand scan_throw_operator() {
  const a_source_position position = pos_curr_token;
  a_source_position end = end_pos_curr_token;
  if (exceptions_are_enabled())
    embedded_cplusplus_noncompliance_diagnostic(position, ec_exceptions_in_embedded_cplusplus);
  else
    diagnostic(ec_no_exception_support);
  get_token();
  auto* thrown = new_il<a_throw_supplement>();
  bool is_valid = exceptions_are_enabled() && check_not_in_constant_expression(position);
  if (has_operand()) {
    an_operand value = scan_rvalue(prec_assignment, keep_all);
    end = value.end_position;
    is_valid = is_valid && initialize_exception(value, *thrown);
  }
  if (!is_valid) return make_error_operand();
  an_expr_node* node = alloc_expr_node(enk_throw);
  node->type = void_type();
  node->throw_supplement = thrown;
  an_operand result = make_expression_operand(node);
  set_operand_positions(result, position, end);
  return result;
}

}  // namespace fe
