// Makes operands of a class's members, with the object that they belong to.
#include "frontend/expr/member_access.h"

#include "frontend/classes/object_spaces.h"
#include "frontend/expr/operations.h"
#include "frontend/expr/operators.h"
#include "frontend/expr/ref_entries.h"
#include "frontend/host/memory.h"
#include "frontend/il/expressions.h"
#include "frontend/lex/scanner.h"
#include "frontend/symbols/scope_stack.h"
#include "frontend/symbols/symbol_table.h"
#include "frontend/types/predicates.h"

namespace fe {
namespace {

a_variable* this_parameter() {
  const bool is_hidden =
      depth_innermost_function_scope == no_scope_depth ||
      scope_stack[depth_innermost_function_scope].number < innermost_scope().hides_locals_below;
  a_variable* first = is_hidden ? nullptr : innermost_function_scope->parameters;
  return first && first->is_this_parameter ? first : nullptr;
}

an_operand make_this_operand(a_variable* parameter) {
  return make_expression_operand(var_rvalue_expr(parameter));
}

bool needs_object(const a_symbol* member) {
  return member->kind == sk_field || is_nonstatic_member_function(member);
}

// Of an overload set, or of a template, some may be static.
bool can_use_object(const a_symbol* member) {
  const bool has_choice = member->kind == sk_overloaded_function || member->kind == sk_function_template;
  return needs_object(member) ||
         (has_choice && member->member_of && member->member_of->kind == sck_class_struct_union);
}

}  // namespace

an_operand select_member(const an_operand& object, a_symbol* member) {
  if (member->kind == sk_field) {
    ref_entry(member, pos_curr_token);
    return select_field(object, member, /*through_pointer=*/false);
  }
  an_operand operand = operand_for_symbol(member);
  if (can_use_object(member)) set_object(operand, object);
  return operand;
}

void set_object(an_operand& function, const an_operand& object) {
  function.object = alloc_record<an_operand>(object);
  taking_address_of_lvalue(*function.object);
}

an_operand make_implicit_member_operand(a_symbol* member) {
  a_variable* parameter = this_parameter();
  if (parameter && f_skip_typerefs(type_pointed_to(parameter->type))->assoc_scope == member->member_of) {
    an_operand object = make_this_operand(parameter);
    dereference(object, object.position);
    return select_member(object, member);
  }
  if (!needs_object(member)) return operand_for_symbol(member);
  pos_diagnostic(ec_member_ref_requires_object, pos_curr_token);
  return make_error_operand();
}

an_operand scan_this() {
  const a_source_range range{pos_curr_token, end_pos_curr_token};
  a_variable* parameter = this_parameter();
  if (!parameter) pos_diagnostic(ec_this_used_incorrectly, range.start);
  an_operand operand = parameter ? make_this_operand(parameter) : make_error_operand();
  get_token();
  set_operand_positions(operand, range.start, range.end);
  return operand;
}

}  // namespace fe
