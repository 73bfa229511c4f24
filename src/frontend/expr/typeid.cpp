// `typeid`, which tells a type while the program runs.
#include "frontend/decl/declarations.h"
#include "frontend/diag/diagnostics.h"
#include "frontend/driver/settings.h"
#include "frontend/expr/conversions.h"
#include "frontend/expr/expr_stack.h"
#include "frontend/expr/operand_checks.h"
#include "frontend/expr/operators.h"
#include "frontend/il/alloc.h"
#include "frontend/il/make_types.h"
#include "frontend/lex/scanner.h"
#include "frontend/symbols/lookup.h"
#include "frontend/symbols/members.h"
#include "frontend/symbols/symbol_table.h"
#include "frontend/types/predicates.h"

namespace fe {
namespace {

// The library's class, as the program has declared it; or null.
a_type* type_info_class() {
  a_locator std = make_locator("std", pos_curr_token);
  a_locator name = make_locator("type_info", pos_curr_token);
  const a_symbol* name_space = file_scope_id_lookup(std);
  const a_symbol* found = name_space && name_space->kind == sk_namespace
                              ? find_in_member_table(name_space->name_space->assoc_scope, name.header, true)
                              : type_name_lookup(name.header);
  const bool is_defined =
      found && is_class_struct_union_type(found->type) && !is_incomplete_type(found->type);
  return is_defined ? found->type : nullptr;
}

// Of an object with virtual functions the program asks for its own type. All other expressions are dropped.
a_typeid_operand scan_typeid_operand() {
  if (is_type_name_start()) return {type_name()};
  an_operand operand = scan_expr_full(prec_comma);
  do_operand_transformations(operand, keep_all);
  if (operand.is_error()) return {error_type()};
  const a_type* type = f_skip_typerefs(operand.type);
  const bool is_polymorphic =
      is_class_struct_union_type(type) && type->class_type_supplement->any_virtual_functions;
  if (!operand.is_lvalue() || !is_polymorphic) return {operand.type};
  taking_address_of_lvalue(operand);
  return {operand.type, make_node_from_operand(operand)};
}

}  // namespace

// typeid ( type-name )  or  typeid ( expression )
an_operand scan_typeid_operator() {
  const a_source_position position = pos_curr_token;
  embedded_cplusplus_noncompliance_diagnostic(position, ec_rtti_in_embedded_cplusplus);
  a_type* info = type_info_class();
  if (!info) pos_diagnostic(ec_typeid_needs_typeinfo, position);
  get_token();
  a_stop_token stop(tok_rparen);
  required_token(tok_lparen, ec_exp_lparen);
  a_typeid_operand operand = scan_typeid_operand();
  const a_source_position end = close_parenthesis();
  if (is_reference_type(operand.type)) operand.type = type_pointed_to(operand.type);
  operand.type = f_skip_typerefs(operand.type);
  if (is_class_struct_union_type(operand.type) && is_incomplete_type(operand.type)) {
    pos_diagnostic(settings.microsoft_mode ? ec_typeid_of_incomplete_type : ec_incomplete_type_not_allowed,
                   position);
    if (!settings.microsoft_mode) operand.type = error_type();
  }
  if (!info || is_error_type(operand.type) || !check_not_in_constant_expression(position))
    return make_error_operand();
  an_expr_node* node = alloc_expr_node(enk_typeid);
  node->type = f_make_qualified_type(info, TQ_CONST);
  node->is_lvalue = true;
  node->typeid_operand = new_il<a_typeid_operand>(operand);
  an_operand result = make_expression_operand(node);
  set_operand_positions(result, position, end);
  return result;
}

}  // namespace fe
