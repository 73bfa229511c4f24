// All that a "(" can open at the start of an operand: a parenthesized expression, a statement expression,
// a cast, a compound literal and a vector literal.
#include "frontend/expr/casts.h"

#include "frontend/classes/virtual_functions.h"
#include "frontend/decl/declarations.h"
#include "frontend/diag/diagnostics.h"
#include "frontend/driver/settings.h"
#include "frontend/expr/conversions.h"
#include "frontend/expr/expr_stack.h"
#include "frontend/expr/operand_checks.h"
#include "frontend/expr/operators.h"
#include "frontend/il/alloc.h"
#include "frontend/il/constants.h"
#include "frontend/il/entity_lists.h"
#include "frontend/il/expressions.h"
#include "frontend/il/make_types.h"
#include "frontend/lex/scanner.h"
#include "frontend/overload/initialization.h"
#include "frontend/stmt/statements.h"
#include "frontend/symbols/scope_stack.h"
#include "frontend/types/compare.h"
#include "frontend/types/layout.h"
#include "frontend/types/predicates.h"

namespace fe {
namespace {

// Statement expressions.

a_type* type_of_last_statement(const a_statement* block) {
  const a_statement* last = block->statements;
  while (last && last->next) last = last->next;
  return last && last->kind == stmk_expr && !last->expr->result_is_not_used ? last->expr->type : void_type();
}

bool declares_destructible_object(const a_statement* block) {
  for (const a_statement* statement : each(block->statements))
    if (statement->kind == stmk_init && statement->dynamic_init->object &&
        statement->dynamic_init->object->destructor)
      return true;
  return false;
}

an_operand scan_statement_expression(a_source_position lparen) {
  const a_scope_kind scope = innermost_scope().kind;
  const bool in_block = scope == sck_block || scope == sck_function;
  if (!in_block || expr_stack->kind < ek_normal) {
    pos_diagnostic(expr_stack->in_default_argument ? ec_statement_expr_in_default_arg
                   : in_block                      ? ec_expr_not_constant
                                                   : ec_statement_expression_in_function_only,
                   lparen);
    flush_until_matching_token();
    loop_token(tok_rbrace);
    return make_error_operand();
  }
  if (settings.report_gnu_extensions) pos_diagnostic(ec_statement_expression_is_gnu_extension, lparen);
  an_expr_node* node = alloc_expr_node(enk_statement);
  node->statement = statement_expression_body();
  if (declares_destructible_object(node->statement)) {
    pos_diagnostic(ec_destr_in_statement_expr, lparen);
    return make_error_operand();
  }
  node->type = type_of_last_statement(node->statement);
  innermost_function_scope->routine->contains_statement_expression = true;
  return make_expression_operand(node);
}

// Literals.

// `(float4)(float)x` is a cast of a cast.
bool vector_literal_follows(const a_type* type) {
  return settings.kiv_opencl_language_version != opencl_none && !settings.kiv_enable_clang &&
         is_vector_type(type) && curr_token == tok_lparen && !next_is_type_name_start();
}

an_operand scan_vector_literal(a_type* type) {
  type = rvalue_type(type);
  a_dynamic_init* init = scan_vector_literal_initializer(type, expr_stack->needs_constant());
  if (!init) return make_error_operand();
  if (init->kind == dik_constant) return make_constant_operand(*init->constant);
  return init->kind == dik_expression ? make_expression_operand(init->expression)
                                      : make_temporary_operand(type, init);
}

// In a constant expression a compound literal is a static object, so that its address is a constant too.
an_operand make_lvalue_operand_from_compound_constant(a_type* type, a_constant* constant) {
  a_variable* variable = make_variable(type, sc_static, scope_stack[file_scope_depth].il_scope);
  variable->is_compound_literal = true;
  variable->init_kind = initk_static;
  variable->initializer.constant = constant;
  return make_lvalue_variable_operand(variable);
}

a_type* check_compound_literal_type(a_type* type, a_source_position position) {
  if (is_error_type(type)) return type;
  const bool is_complete = is_object_type(is_array_type(type) ? array_element_type(type) : type);
  if (address_space_of(type) != as_none)
    pos_diagnostic(ec_type_with_named_address_space_not_allowed, position);
  else if (!is_complete)
    pos_diagnostic(ec_bad_compound_literal_type, position, type);
  else
    return type;
  return error_type();
}

// Casts.

// GNU C casts a struct to its own type, and a value to a union that has a member for it.
bool cast_to_class(a_type* type, an_operand& operand, a_source_position position) {
  if (f_identical_types(type, operand.type, TCF_IGNORE_QUALIFIERS)) return true;
  if (!is_union_type(type)) return false;
  a_field* member = transparent_union_conversion_possible(operand, type);
  if (!member) {
    member = transparent_union_conversion_possible(operand, type, true);
    if (!member) return false;
    pos_diagnostic(ec_opencl_sema_cast_to_union, position);
  }
  prep_transparent_union_conversion_operand(type, member, operand);
  return true;
}

bool has_lvalue_casts() {
  const bool is_old_gnu =
      settings.gpp_mode ? settings.gnu_version < 30400 : settings.gcc_mode && settings.gnu_version < 40000;
  const bool is_other_c =
      settings.C_dialect == C_dialect_pcc || settings.SVR4_C_mode || settings.microsoft_mode;
  return is_old_gnu || (is_other_c && !is_cplusplus());
}

// Older compilers take a cast between alike scalars for another view of the same object.
bool cast_as_lvalue(a_type* type, an_operand& operand) {
  if (!has_lvalue_casts() || !operand.is_lvalue() || expr_stack->kind < ek_normal) return false;
  const a_type* from = operand.type;
  const bool is_bit_field = operand.is_expression() && is_bit_field_extract_node(operand.expr);
  const auto is_suitable = [](const a_type* each) {
    return is_scalar_type(each) && !is_bool_type(each) && !is_floating_type(each) && !is_half_type(each);
  };
  if (is_bit_field || !is_suitable(from) || !is_suitable(type) || size_of_type(from) != size_of_type(type) ||
      (is_cplusplus() && is_pointer_type(from) != is_pointer_type(type)))
    return false;
  an_operand view = make_expression_operand(
      make_lvalue_operator_node(eok_lvalue_cast, type, make_node_from_operand(operand)));
  replace_operand(operand, view);
  return true;
}

// Microsoft's C++ ignores a cast of an array to its own type.
an_operand scan_cast_to_array(a_type* type, a_source_position lparen) {
  an_operand operand = scan_rvalue(prec_postfix, keep_all);
  if (!operand.is_error() && f_identical_types(type, operand.type)) {
    pos_diagnostic(ec_nonstd_ignored_array_cast, lparen);
  } else {
    if (!operand.is_error()) pos_diagnostic(ec_cast_to_bad_type, lparen, type);
    conv_to_error_operand(operand);
  }
  set_operand_positions(operand, lparen, operand.end_position);
  return operand;
}

an_operand scan_cast(a_type* type, a_source_position lparen, a_source_position type_position) {
  if (settings.microsoft_bugs && is_cplusplus() && is_array_type(type))
    return scan_cast_to_array(type, lparen);
  type = check_cast_target_type(type, type_position);
  const unsigned kept = is_cplusplus()       ? keep_for_conversion | keep_bound_functions
                        : has_lvalue_casts() ? keep_lvalues
                                             : keep_nothing;
  an_operand operand = in_cast_context(type, !settings.strict_ansi_mode || curr_token == tok_float_constant,
                                       [&] { return scan_rvalue(prec_postfix, kept); });
  if (cast_as_lvalue(type, operand)) {
    ;  // it is what it was
  } else if (is_cplusplus()) {
    apply_cplusplus_cast(type, operand, ck_any_cast, lparen);
  } else {
    a_ref_entry* object = operand.ref_entry;
    do_operand_transformations(operand);
    apply_value_cast(type, operand, lparen);
    if (operators_yield_objects()) operand.ref_entry = object;  // an assignment may still write it
  }
  operand.string_literal = false;
  set_operand_positions(operand, lparen, operand.end_position);
  return operand;
}

an_operand scan_after_type_name(a_source_position lparen) {
  const a_source_position type_position = pos_curr_token;
  a_type* type = nullptr;
  bool defines_type = false;
  {
    a_stop_token stop(tok_rparen);
    type = type_name(&defines_type);
    close_parenthesis();
  }
  const bool may_define_type =
      !is_cplusplus() || (settings.gpp_mode && (settings.gnu_version < 30400 || curr_token == tok_lbrace));
  if (defines_type && !may_define_type) pos_diagnostic(ec_type_definition_not_allowed, type_position);
  if (curr_token == tok_lbrace && settings.compound_literals_allowed)
    return scan_compound_literal(type, lparen);
  if (!vector_literal_follows(type)) return scan_cast(type, lparen, type_position);
  an_operand literal = scan_vector_literal(type);
  set_operand_positions(literal, lparen, pos_curr_token);
  return literal;
}

// The first C++ compilers gave the function's address for a pointer to a member.
bool cast_member_to_function(a_type* type, an_operand& operand, a_source_position position) {
  const bool is_member = is_cfront() && operand.is_constant() && operand.constant.kind == ck_ptr_to_member &&
                         operand.constant.member_address->routine;
  if (!is_member || !is_pointer_type(type) || !is_function_type(type_pointed_to(type)) ||
      expr_stack->needs_constant())
    return false;
  pos_diagnostic(ec_ptr_to_member_cast_to_ptr_to_function, position);
  replace_operand(operand,
                  make_expression_operand(function_addr_expr(operand.constant.member_address->routine)));
  cast_operand(type, operand, false);
  return true;
}

an_error_code message_for_enums(an_error_code c, an_error_code cplusplus) {
  return is_cplusplus() && !is_cfront() ? cplusplus : c;
}

// What a cast may not do in a constant expression, or ec_no_error.
an_error_code objection_to_constant_cast(const a_type* type, const an_operand& operand) {
  const a_type* from = operand.type;
  const auto is_unchecked = [](const a_type* each) {
    return kind_of(each) == tk_template_param || is_vector_type(each) || is_nullptr_type(each);
  };
  const bool is_open = operand.is_constant() && operand.constant.kind == ck_template_param;
  const bool is_number =
      is_arithmetic_type(from) || (operand.is_constant() && operand.constant.kind == ck_integer);
  if (is_unchecked(type) || is_unchecked(from) || is_open) return ec_no_error;
  switch (expr_stack->kind) {
    case ek_integral_constant:
      if (!is_integral_type(type) && !(is_pointer_type(type) && is_number))
        return message_for_enums(ec_cast_not_integral, ec_cast_not_integral_or_enum);
      return is_number ? ec_no_error
                       : message_for_enums(ec_expr_not_arithmetic, ec_expr_not_arithmetic_or_enum);
    case ek_template_argument:
      if (is_integral_type(type)) return is_number ? ec_no_error : ec_non_arith_operation_in_templ_arg;
      return operand.is_constant() && is_null_pointer_constant(operand.constant)
                 ? ec_no_error
                 : ec_non_integral_operation_in_templ_arg;
    case ek_init_constant:
      if (is_pointer_type(type) && !is_pointer_type(from) && !is_integral_type(from))
        return ec_expr_not_pointer;
      if (is_ptr_to_member_type(type) && !is_ptr_to_member_type(from) && !is_integral_type(from))
        return ec_expr_not_ptr_to_member;
      return is_scalar_type(type) || is_gnu() ? ec_no_error : ec_cast_not_scalar;
    default:
      return ec_no_error;
  }
}

}  // namespace

bool makes_number_of_constant(const a_type* type) {
  const bool is_for_number =
      expr_stack->kind == ek_integral_constant || expr_stack->kind == ek_template_argument;
  return is_for_number && expr_stack->evaluated && (is_integral_type(type) || is_error_type(type));
}

a_type* check_cast_target_type(a_type* type, a_source_position position) {
  if (is_error_type(type) || check_for_half_type(type, position)) return error_type();
  if (is_array_type(type) && settings.cfront_2_1_mode) {
    type = type_after_array_to_pointer_transformation(type);
    pos_diagnostic(ec_nonstd_array_cast, position, type);
  }
  if (is_array_type(type) || is_function_type(type)) {
    pos_diagnostic(ec_cast_to_bad_type, position, type);
    return error_type();
  }
  if (is_incomplete_type(type) && !is_void_type(type)) {
    pos_diagnostic(ec_incomplete_type_not_allowed, position);
    return error_type();
  }
  const bool takes_abstract_class = settings.microsoft_bugs && settings.microsoft_version < 1300;
  if (is_cplusplus() && !takes_abstract_class &&
      !check_not_abstract(type, position, ec_cast_to_abstract_class))
    return error_type();
  const bool keeps_qualifiers = is_cplusplus() && is_class_struct_union_type(type);
  if (type->kind == tk_typeref && type->qualifiers != TQ_NONE && !keeps_qualifiers)
    pos_diagnostic(ec_cast_to_qualified_type, position);
  return rvalue_type(type);
}

void apply_value_cast(a_type* type, an_operand& operand, a_source_position position) {
  if (is_error_type(type) || operand.is_error()) return conv_to_error_operand(operand);
  a_std_conv_descr conversion;
  if (is_void_type(type)) {
    warn_if_result_should_be_used(operand);
    // Left to the initializer: Microsoft's C takes `(void)0` for a null pointer.
    if (settings.microsoft_bugs && !is_cplusplus() && expr_stack->needs_constant())
      return replace_operand(operand,
                             make_expression_operand(add_cast(make_node_from_operand(operand), type)));
    return cast_operand(type, operand, false);
  }
  if (expr_stack->is_constant_expression()) {
    const an_error_code objection = objection_to_constant_cast(type, operand);
    if (objection != ec_no_error) {
      pos_diagnostic(objection, position);
      return conv_to_error_operand(operand);
    }
  }
  if (is_class_struct_union_type(type)) {
    if (is_gnu() && cast_to_class(type, operand, position)) return;
    pos_diagnostic(ec_cast_to_bad_type, position, type);
  } else if (expl_conversion_possible(conversion_source(operand), type, ec_bad_cast, conversion)) {
    // What no implicit conversion does may still be what the program asks for.
    if (conversion.message == ec_bad_cast)
      pos_diagnostic(es_warning, ec_bad_cast, position);
    else if (conversion.message != ec_no_error)
      pos_diagnostic(conversion.message, position, operand.type, type);
    return cast_operand(type, operand, false);
  } else if (cast_member_to_function(type, operand, position)) {
    return;
  } else {
    pos_diagnostic(ec_bad_cast, position);
  }
  conv_to_error_operand(operand);
}

an_operand scan_compound_literal(a_type* type, a_source_position lparen) {
  type = check_compound_literal_type(type, lparen);
  if (expr_stack->kind == ek_integral_constant && expr_stack->is_constant_expression()) {
    pos_diagnostic(ec_bad_integral_compound_literal, lparen);
    type = error_type();
  }
  const bool is_static = expr_stack->needs_constant();
  if (settings.report_gnu_extensions && !settings.c99_mode && !is_error_type(type))
    pos_diagnostic(ec_compound_literal_is_nonstandard, lparen);
  a_dynamic_init* init = scan_compound_literal_initializer(type, is_static);
  an_operand literal = make_error_operand();
  if (init && !is_error_type(type))
    literal = is_static && init->kind == dik_constant
                  ? make_lvalue_operand_from_compound_constant(type, init->constant)
                  : make_temporary_operand(type, init);
  set_operand_positions(literal, lparen, pos_curr_token);
  return literal;
}

// Microsoft's C++ allows the keyword in front of a value, too. Only an instance tells which it is.
static bool skip_needless_typename() {
  const bool is_needless = curr_token == tok_typename && innermost_scope().instance;
  if (is_needless) get_token();
  return is_needless;
}

an_operand scan_cast_or_expr(a_source_position lparen) {
  const bool in_source = expr_stack->kind != ek_pp;
  const a_source_position start = pos_curr_token;
  const bool has_typename = settings.microsoft_bugs && skip_needless_typename();
  if (in_source && is_type_name_start()) return scan_after_type_name(lparen);
  if (has_typename && !is_functional_cast_start()) pos_diagnostic(ec_invalid_typename_specifier, start);
  a_stop_token stop(tok_rparen);
  const bool has_statements = in_source && curr_token == tok_lbrace && is_gnu();
  an_operand operand = has_statements ? scan_statement_expression(lparen) : scan_expr_full(prec_comma);
  set_operand_positions(operand, lparen, close_parenthesis());
  return operand;
}

}  // namespace fe
