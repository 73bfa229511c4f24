// Members that Microsoft's `__declspec(property(get = f, put = g))` declares. They have no place in the
// object: reading one calls the first member function, and assigning to it the second.
#include "frontend/expr/properties.h"

#include "frontend/decl/attributes.h"
#include "frontend/expr/calls.h"
#include "frontend/expr/conversions.h"
#include "frontend/expr/expr_stack.h"
#include "frontend/expr/member_access.h"
#include "frontend/expr/operators.h"
#include "frontend/il/make_types.h"
#include "frontend/lex/scanner.h"
#include "frontend/symbols/lookup.h"
#include "frontend/symbols/symbol_table.h"
#include "frontend/types/predicates.h"

namespace fe {
namespace {

enum an_accessor { get_accessor, put_accessor };

const an_attribute* property_of(const a_symbol* member) {
  if (!member || member->kind != sk_field) return nullptr;
  for (const an_attribute* attribute : each(member->field->source_corresp.attributes))
    if (attribute->kind == ak_property) return attribute;
  return nullptr;
}

const an_attribute* find_property(const a_type* type) {
  if (!is_class_struct_union_type(type) || is_incomplete_type(type)) return nullptr;
  a_locator name = locator_for_curr_id;
  name.symbol = nullptr;
  return name.qualified ? nullptr : property_of(class_qualified_id_lookup(name, f_skip_typerefs(type)));
}

an_operand call_accessor(an_accessor kind, const an_operand& object, const an_attribute& property,
                         an_arg_operand_list arguments, a_source_position position) {
  const bool is_put = kind == put_accessor;
  const char* name = (is_put ? property.arguments->next : property.arguments)->token;
  if (!name) {
    pos_diagnostic(is_put ? ec_no_put_property : ec_no_get_property, position);
    return make_error_operand();
  }
  a_locator locator = make_locator(name, position);
  a_symbol* accessor = class_qualified_id_lookup(locator, f_skip_typerefs(object.type));
  if (!accessor || !accessor->is_function()) {
    pos_diagnostic(is_put ? ec_put_property_function_missing : ec_get_property_function_missing, position,
                   name);
    return make_error_operand();
  }
  an_operand function = select_member(object, accessor, locator);
  return make_call(function, arguments, position);
}

bool selects_part(a_token_kind token) {
  return token == tok_period || token == tok_arrow || token == tok_lbracket || token == tok_lparen;
}

// ++ property   -- property   property ++   property --
std::optional<an_operand> step_property(an_operand& object, const an_attribute& property,
                                        a_source_position position) {
  const bool is_postfix = curr_token == tok_plus_plus || curr_token == tok_minus_minus;
  const bool is_prefix = !is_postfix && expr_stack->step != tok_error && !selects_part(curr_token);
  if (!is_postfix && !is_prefix) return std::nullopt;
  const a_token_kind step = is_postfix ? curr_token : std::exchange(expr_stack->step, tok_error);
  if (is_postfix) get_token();
  const an_operand again = make_reusable_operand_copy(object);
  an_operand before = call_accessor(get_accessor, again, property, {}, position);
  do_operand_transformations(before);
  if (before.is_error()) return before;
  hold_in_temporary(before, before.type);
  an_operand result = make_reusable_operand_copy(before);
  an_operand one = make_integer_constant_operand(1, integer_type(ik_int));
  do_operand_transformations(before);
  an_operand after =
      apply_binary_operator(step == tok_plus_plus ? tok_plus : tok_minus, before, one, position);
  if (is_prefix) {
    hold_in_temporary(after, after.type);
    result = make_reusable_operand_copy(after);
    do_operand_transformations(after);
  }
  an_operand put = call_accessor(put_accessor, object, property, {after}, position);
  return put.is_error() ? put : apply_binary_operator(tok_comma, put, result, position);
}

}  // namespace

std::optional<an_operand> scan_property(an_operand& object, bool through_pointer) {
  const a_type* type =
      through_pointer && is_pointer_type(object.type) ? type_pointed_to(object.type) : object.type;
  const an_attribute* property = settings.microsoft_mode ? find_property(type) : nullptr;
  if (!property) return std::nullopt;

  const a_source_position position = pos_curr_token;
  if (through_pointer) dereference(object, position);
  get_token();
  if (std::optional<an_operand> stepped = step_property(object, *property, position)) return stepped;
  const a_token_kind op = operator_of_assignment(curr_token);
  if (expr_stack->level > prec_assignment || (op == tok_error && curr_token != tok_assign))
    return call_accessor(get_accessor, object, *property, {}, position);

  get_token();
  an_operand value = scan_rvalue(prec_assignment, keep_for_conversion);
  if (op == tok_error) return call_accessor(put_accessor, object, *property, {value}, position);
  const an_operand again = make_reusable_operand_copy(object);
  an_operand before = call_accessor(get_accessor, again, *property, {}, position);
  do_operand_transformations(before);
  do_operand_transformations(value);
  return call_accessor(put_accessor, object, *property, {apply_binary_operator(op, before, value, position)},
                       position);
}

}  // namespace fe
