// The entry points: each opens the context of its place in the grammar, scans, and converts the result as
// that place demands.
#include "frontend/decl/auto_types.h"
#include "frontend/diag/diagnostics.h"
#include "frontend/driver/settings.h"
#include "frontend/expr/conversions.h"
#include "frontend/expr/expr.h"
#include "frontend/expr/expr_stack.h"
#include "frontend/expr/operand_checks.h"
#include "frontend/expr/operators.h"
#include "frontend/il/alloc.h"
#include "frontend/il/constants.h"
#include "frontend/il/expressions.h"
#include "frontend/il/make_types.h"
#include "frontend/lex/scanner.h"
#include "frontend/overload/constructors.h"
#include "frontend/overload/initialization.h"
#include "frontend/overload/user_conversions.h"
#include "frontend/templates/single_value.h"
#include "frontend/types/compare.h"
#include "frontend/types/predicates.h"

namespace fe {
namespace {

// Builds the operand from the symbol and reads no tokens, so a condition that has declared a
// variable can be checked like a scanned expression. `kept` names the transformations to leave for
// later.
an_operand value_of_variable(a_symbol* variable, unsigned kept) {
  an_operand operand = operand_for_symbol(variable);
  do_operand_transformations(operand, kept);
  return operand;
}

// Scans a full expression, whose value `finish` checks and converts.
template <class Finish>
an_expr_node* scan_full_expression(Finish finish, unsigned kept = keep_nothing,
                                   a_symbol* variable = nullptr) {
  // `finish` and the making of the node both run before the context is popped, so references that
  // a conversion adds are still pending in this entry and get recorded with the rest.
  return in_expr_context(ek_normal, [&] {
    an_operand operand = variable ? value_of_variable(variable, kept) : scan_rvalue(prec_comma, kept);
    finish(operand);
    return make_node_from_operand(operand);
  });
}

// The kind of context decides what may take part while scanning; the test below only looks at what
// comes out. `takes_pointer` softens the test for integer constants whose type isn't integral.
a_constant scan_integral_constant(an_expr_kind kind, bool takes_pointer = false) {
  return in_expr_context(kind, [&] {
    an_operand operand = scan_rvalue(prec_assignment);
    // A constant fails by its kind or by its type. 2.5 has the wrong kind and is an error either
    // way; a null pointer is an integer constant of pointer type, which `takes_pointer` turns into
    // a warning, and its number is still extracted.
    if (operand.is_constant() && (operand.constant.kind != ck_integer || !is_integral_type(operand.type))) {
      if (!takes_pointer || operand.constant.kind != ck_integer)
        error_in_operand(ec_expr_not_integral_constant, operand);
      else
        pos_diagnostic(es_warning, ec_expr_not_integral_constant, operand.position);
    }
    return extract_constant_from_operand(operand);
  });
}

// Asked when the expression has been scanned and the token behind it is current. In `({ f(); x;
// })` the token behind `x` is ";" and the next is "}", so `x` gives the value; behind `f()` the
// next token is `x`, so that value is dropped.
bool ends_statement_expression() {
  return curr_token == tok_rbrace || (curr_token == tok_semicolon && next_token() == tok_rbrace);
}

// A static object needs a constant, and `ek_init_constant` sorts below `ek_normal`, which is what
// `needs_constant()` tests.
an_expr_kind initializer_context(bool is_static) { return is_static ? ek_init_constant : ek_normal; }

// What an object is initialized from may be an object itself.
unsigned kept_for_initializer() { return is_cplusplus() ? keep_for_conversion : keep_nothing; }

// Only a compound literal of its type initializes a whole array.
void prep_array_initializer(an_operand& operand, a_type* type) {
  // A match is replaced by a fresh constant operand; without one the error names both types.
  if (const a_constant* literal = array_literal_for(operand, type))
    replace_operand(operand, make_constant_operand(*literal));
  else
    error_in_operand(ec_bad_initializer_type, operand, operand.type, type);
}

// Stops at a comma, which separates initializers here: in `T a = x, b = y` only `x` is scanned.
an_operand scan_kept_value() { return scan_rvalue(prec_assignment, keep_for_conversion); }
// Behind `return`, a comma is the operator.
an_operand scan_returned_value() { return scan_rvalue(prec_comma, keep_for_conversion); }

a_dynamic_init* make_erroneous_init() {
  // Stands in when initialization yields null, so that the callers in this file never hand a null
  // initializer on.
  a_dynamic_init* init = alloc_dynamic_init(dik_constant);
  init->constant = alloc_error_constant();
  return init;
}

}  // namespace

an_expr_node* scan_void_expression(bool in_statement_expression) {
  bool is_used = false;
  // `finish` runs after the scan and before anything else takes a token, which is the only moment
  // when the lookahead for the end of a statement expression is right.
  an_expr_node* node = scan_full_expression(
      [&](const an_operand& operand) {
        is_used = in_statement_expression && ends_statement_expression();
        // The last value of a statement expression is its result, so neither warning applies to
        // it.
        if (is_used) return;
        warn_expression_has_no_effect(operand);
        warn_if_result_should_be_used(operand);
      },
      drop_value);
  // The mark goes on the node, which exists only once the scan has returned; hence `is_used` lives
  // outside the lambda.
  if (!is_used) set_expr_result_not_used(node);
  return node;
}

an_expr_node* scan_boolean_controlling_expression(a_symbol* declared) {
  const auto finish = [](an_operand& operand) {
    // In C++ the scan has kept class objects whole for this conversion. The transformations that
    // were put off follow it, and the checks then see a plain value.
    convert_object_to_bool(operand);
    do_operand_transformations(operand);
    if (is_vector_type(operand.type)) error_in_operand(ec_expr_not_arithmetic_or_enum_or_pointer, operand);
    check_boolean_controlling_expr(operand);
  };
  return scan_full_expression(finish, kept_for_initializer(), declared);
}

an_expr_node* scan_integer_expression(a_symbol* declared) {
  const auto finish = [](an_operand& operand) {
    // A class object is converted first, to a type that satisfies `is_integral_type`; the checks
    // below would otherwise see the class itself.
    if (is_cplusplus()) convert_object_to_builtin_type(operand, is_integral_type);
    do_operand_transformations(operand);
    // The order of the alternatives matters: a scoped enumeration skips the check and goes
    // straight to promotion, while any other type is promoted only when the check accepts it.
    if (is_scoped_enum_type(operand.type) || check_integral_or_enum_operand(operand))
      promote_operand(operand);
    // In this dialect the selector ends up as int even if promotion left it wider, so a long
    // selector is narrowed. An operand already in error is left alone.
    if (settings.C_dialect == C_dialect_pcc && !operand.is_error())
      cast_operand(integer_type(ik_int), operand);
  };
  return scan_full_expression(finish, kept_for_initializer(), declared);
}

an_expr_node* scan_typed_expression(a_type* type, an_error_code mismatch) {
  return scan_full_expression([&](an_operand& operand) { prep_initializer_operand(operand, type, mismatch); },
                              kept_for_initializer());
}

an_expr_node* scan_return_expression(a_type* return_type, an_error_code mismatch) {
  if (!is_void_type(return_type)) {
    return scan_full_expression(
        [&](an_operand& operand) {
          // Conversion comes first, because the warning has to judge what is really returned, for
          // example the pointer that an array has decayed to.
          prep_initializer_operand(operand, return_type, mismatch);
          warn_about_returned_local_address(operand);
        },
        kept_for_initializer());
  }
  an_expr_node* node = scan_full_expression([](const an_operand& operand) {
    warn_if_result_should_be_used(operand);
    const bool is_tolerated = settings.microsoft_mode && !is_cplusplus();
    // `return f();` passes without a diagnostic when f returns void, and an operand in error isn't
    // reported twice. Otherwise the value is a warning in GNU C mode and an error elsewhere,
    // except in Microsoft's C.
    if (!operand.is_error() && !is_void_type(operand.type) && !is_tolerated)
      pos_diagnostic(settings.gcc_mode ? es_warning : es_error, ec_value_returned_in_void_function,
                     operand.position);
  });
  // The expression is kept for its side effects, while its value goes nowhere.
  set_expr_result_not_used(node);
  return node;
}

a_constant scan_pp_expression() { return scan_integral_constant(ek_pp); }

a_constant scan_case_label_expression() {
  return settings.microsoft_mode ? scan_integral_constant(ek_init_constant, true)
                                 : scan_integral_constant_expression();
}

a_constant scan_integral_constant_expression() {
  // For g++ the version decides: 39999 still takes any constant, 40000 wants an integral constant
  // expression. The other two modes don't look at the version.
  const bool takes_any_constant =
      settings.gcc_mode || settings.microsoft_mode || (settings.gpp_mode && settings.gnu_version < 40000);
  return scan_integral_constant(takes_any_constant ? ek_init_constant : ek_integral_constant);
}

static an_operand scan_operand_as_it_stands(an_expr_kind context, bool is_for_reference = false) {
  return in_expr_context(context, [=] {
    an_operand value = scan_expr_full(prec_assignment);
    // In C++ a class object, or an lvalue that a reference may bind to, has to stay an object,
    // since the later conversion may need its identity and not just its value.
    const bool is_object =
        is_cplusplus() && (is_class_struct_union_type(value.type) || (is_for_reference && value.is_lvalue()));
    // An indefinite function skips the transformations altogether and reaches the later
    // conversion, which knows the target type, as it is.
    const bool is_open = is_cplusplus() && value.kind == ok_indefinite_function;
    if (!is_open) do_operand_transformations(value, is_object ? keep_arrays | keep_lvalues : keep_arrays);
    // The reference ends with the context. All that can happen to a named array is that it decays, and to an
    // object that it is copied.
    if (is_array_type(value.type) || is_object) taking_address_of_lvalue(value);
    value.ref_entry = nullptr;
    return value;
  });
}

void scan_initializer_operand(an_operand& operand, bool is_static, bool is_for_reference) {
  // First of two steps. The caller settles the type and then calls `convert_initializer_operand`,
  // which opens a second context; pass the same `is_static` to both, so that they make the same
  // demand for a constant.
  operand = scan_operand_as_it_stands(initializer_context(is_static), is_for_reference);
}

an_operand scan_template_argument() {
  an_operand value = scan_operand_as_it_stands(ek_template_argument);
  // A floating value such as 1.5 is refused at once in this mode, but a floating lvalue goes
  // through, because it may be the argument of a reference parameter.
  if (settings.gpp_mode && is_floating_type(value.type) && !value.is_lvalue())
    error_in_operand(expr_not_integral_or_any_enum_code(), value);
  return value;
}

an_initializer_value convert_initializer_operand(an_operand& operand, a_type* type, bool is_static) {
  // The return type is spelled out because a lambda can't deduce one from the braced lists below.
  return in_expr_context(initializer_context(is_static), [&]() -> an_initializer_value {
    if (is_array_type(type))
      prep_array_initializer(operand, type);
    else
      prep_initializer_operand(operand, type, ec_bad_initializer_type);
    // One of the two members is filled. A static object never gets an expression: whatever isn't
    // constant goes to the extraction of a constant instead.
    if (operand.is_expression() && !is_static) return {nullptr, operand.expr};
    return {alloc_unshared_constant(extract_constant_from_operand(operand)), nullptr};
  });
}

a_dynamic_init* scan_object_initializer(a_type* type, bool is_returned) {
  return in_expr_context(ek_normal, [&] {
    an_operand operand = scan_single_value(is_returned ? scan_returned_value : scan_kept_value);
    // An object of the same class, qualifiers aside, isn't converted here; `const T` for `T` goes
    // straight to `initialize_object_from`. A reference always takes the conversion, even when the
    // types match.
    const bool is_object =
        !is_reference_type(type) && f_types_are_compatible(operand.type, type, TCF_IGNORE_QUALIFIERS);
    if (!is_object) prep_initializer_operand(operand, type, ec_bad_initializer_type);
    // Only a returned value comes here, and before the initialization, which has to work with the
    // operand as this step leaves it.
    if (is_returned) move_own_object(operand, type);
    a_dynamic_init* init = initialize_object_from(operand, type);
    return init ? init : make_erroneous_init();
  });
}

a_dynamic_init* scan_initializer_in_parentheses(a_type* type, bool is_static) {
  // Taken before the arguments are scanned, as the current token will be another one afterwards.
  const a_source_position position = pos_curr_token;
  // A class with constructors gets a normal context even when static, since the arguments of a
  // constructor needn't be constants.
  return in_expr_context(initializer_context(is_static && !has_constructors(type)), [&] {
    const a_stop_token parenthesis(tok_rparen);
    an_arg_operand_list arguments = scan_argument_expression_list();
    close_parenthesis();
    a_dynamic_init* init = initialize_from_arguments(type, arguments, position);
    return init ? init : make_erroneous_init();
  });
}

static a_dynamic_init* initialize_auto(a_type*& type, an_arg_operand_list& arguments,
                                       a_source_position position, an_error_code inconsistency) {
  // Deduction needs exactly one value. `auto x(1, 2)` and an empty list both hand it the error
  // operand. The result is written through the reference, so the caller's type changes even if the
  // initialization fails afterwards.
  type = deduce_auto_type(type, arguments.size() == 1 ? arguments[0] : make_error_operand(), position,
                          inconsistency);
  // An erroneous type is sorted out first, so no initialization is tried for it. A class object is
  // then initialized from its one value as by `=`, and any other type as from parentheses.
  a_dynamic_init* init = is_error_type(type) ? nullptr
                         : is_class_struct_union_type(type)
                             ? initialize_object_from(arguments[0], type)
                             : initialize_from_arguments(type, arguments, position);
  return init ? init : make_erroneous_init();
}

a_dynamic_init* scan_auto_initializer(a_type*& type, bool is_static, bool in_parentheses) {
  const a_source_position position = pos_curr_token;
  // The type is still open, so unlike in `scan_initializer_in_parentheses` the context can't
  // depend on constructors; `is_static` alone decides.
  return in_expr_context(initializer_context(is_static), [&] {
    an_arg_operand_list arguments;
    if (in_parentheses) {
      const a_stop_token parenthesis(tok_rparen);
      arguments = scan_argument_expression_list();
      close_parenthesis();
    } else {
      // A list of one lets both spellings share `initialize_auto`.
      arguments.push_back(scan_single_value(scan_kept_value));
    }
    return initialize_auto(type, arguments, position, ec_inconsistent_deduction_of_auto);
  });
}

a_dynamic_init* scan_returned_auto(a_type*& type) {
  const a_source_position position = pos_curr_token;
  return in_expr_context(ek_normal, [&] {
    // With the comma as an operator, `return a, b;` still gives a single value, the one of `b`,
    // from which the type is deduced.
    an_arg_operand_list value{scan_single_value(scan_returned_value)};
    return initialize_auto(type, value, position, ec_lambda_returns_with_diff_types);
  });
}

a_constant* string_literal_of_operand(const an_operand& operand) {
  // The result is an unshared copy, so the caller may alter it without touching the operand or
  // another constant.
  return operand.is_constant() && operand.constant.kind == ck_string
             ? alloc_unshared_constant(operand.constant)
             : nullptr;
}

}  // namespace fe
