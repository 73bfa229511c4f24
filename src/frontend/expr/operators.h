// The scanners of the operators, as they call each other.
//
// One that starts at a token leaves the token behind its construct current, and gives its result positions.
// A binary operator's function is handed both operands, and the caller sets the positions.
#pragma once

#include "frontend/expr/conversions.h"
#include "frontend/expr/operations.h"
#include "frontend/lex/tokens.h"

namespace fe {

struct a_locator;

enum a_precedence : unsigned char {
  prec_none,  // no operator
  prec_comma,
  prec_assignment,
  prec_conditional,
  prec_logical_or,
  prec_logical_and,
  prec_bit_or,
  prec_bit_xor,
  prec_bit_and,
  prec_min_max,
  prec_equality,
  prec_relational,
  prec_shift,
  prec_additive,
  prec_multiplicative,
  prec_member_pointer,
  prec_postfix,
};

// The "+" of "+="; tok_error for any other token.
a_token_kind operator_of_assignment(a_token_kind assignment);
an_operand apply_binary_operator(a_token_kind op, an_operand& left, an_operand& right,
                                 a_source_position position);

// An expression whose operators have at least that precedence.
an_operand scan_expr_full(a_precedence level);
// The same, when its first token, a "(", has been taken.
an_operand scan_expr_after_lparen(a_source_position lparen, a_precedence level);
// The same, for its value, or for what do_operand_transformations leaves with these options.
an_operand scan_rvalue(a_precedence level, unsigned kept = keep_nothing);
// An operand that a constant condition may have skipped.
an_operand scan_conditional_rvalue(a_precedence level, bool is_skipped, unsigned kept = keep_nothing);

// Takes the closing token, and returns where it ends.
a_source_position close_parenthesis();

// Operands.
an_operand scan_literal();
an_operand scan_function_name();
bool joins_function_name();  // the string literal that is the current token
an_operand scan_wide_prefix_operator();
an_operand scan_identifier();
an_operand scan_this();
std::string scan_uuidof_operand();
an_operand scan_uuidof_operator();
an_operand scan_noop_operator();
an_operand scan_assume_operator();
an_operand operand_for_symbol(a_symbol* symbol);
void report_undefined_name(a_symbol* symbol);  // once for a name
an_operand make_field_operand(const an_operand& object, a_field* field, bool through_pointer);
// The way to a field leads through the unnamed members that hold it.
an_operand select_field(const an_operand& object, const a_symbol* field, bool through_pointer);
// `operator T` may be an instance of a template that converts to any type. Null if the class has none.
a_symbol* instance_for_conversion_name(const a_locator& locator, const a_type* class_type);
an_operand scan_address_of_label_operator();
an_operand scan_cast_or_expr(a_source_position lparen);
an_operand scan_functional_cast();  // type ( arguments )
// Behind `( type-name )`, at the "{".
an_operand scan_compound_literal(a_type* type, a_source_position lparen);

// Pointers to members: `&A::m` behind its "&", or null if it is something else; `a.*m`, `p->*m`; `m == n`.
std::optional<an_operand> scan_member_address(a_source_position ampersand);
an_operand make_member_function_pointer(a_symbol* function, a_source_position position);
an_operand scan_member_pointer_operator(an_operand& left);
bool make_member_pointers_alike(const a_binary_operation& operation);
an_operand compare_member_pointers(const a_binary_operation& operation);

// Of `nullptr` and another null pointer constant, if no pointer takes part. Anything else is reported.
a_type* check_compatibility_of_nullptr_operands(const a_binary_operation& operation);

// Prefix operators.
an_operand scan_prefix_incr_decr();
an_operand scan_ampersand_operator();
an_operand scan_indirection_operator();
an_operand scan_arith_prefix_operator();
an_operand scan_real_imag_operator();

// Operators that are keywords.
an_operand scan_sizeof_operator();
an_operand scan_alignof_operator();
an_operand scan_vecstep_operator();
an_operand scan_builtin_offsetof_operator();
an_operand scan_builtin_types_compatible_operator();
an_operand scan_intaddr_operator();
an_operand scan_variable_argument_operator();  // va_start and its kin
// The same, from behind the "(" to the ")". The operator stands at the position.
an_operand scan_variable_argument_operands(a_token_kind kind, a_source_position position);
an_operand scan_varargs_start_operand(a_source_position position);
an_operand scan_type_generic_operator();
an_operand scan_named_cast();
an_operand scan_throw_operator();
an_operand scan_typeid_operator();
an_operand scan_type_trait_operator();
an_operand scan_new_operator();
an_operand scan_delete_operator();

// The `operator delete` that a virtual destructor calls at its end. Null after an error.
a_routine* deallocation_for_destructor(a_type* class_type, a_source_position position);

// Behind the "(", up to the ")". In C++ the arguments stay as they are written.
an_arg_operand_list scan_argument_expression_list();

// Postfix operators, and the conditional one.
an_operand scan_subscript_operator(an_operand& left);
an_operand scan_selection_operator(an_operand& left);
an_operand scan_function_call(an_operand& function);
an_operand scan_postfix_incr_decr(an_operand& operand);
an_operand scan_conditional_operator(an_operand& condition);
an_operand scan_min_max_operator(an_operand& left);

// The name of a field of the struct or union, which is current, and the selection of that field.
an_operand scan_field_name(an_operand& object, bool through_pointer);

// Turns a pointer into the object that it points to.
void dereference(an_operand& pointer, a_source_position position);

// Binary operators. Both operands are rvalues, but for the left one of an assignment.
an_operand do_mult_operator(const a_binary_operation& operation);
an_operand do_add_operator(const a_binary_operation& operation);
an_operand do_shift_operator(const a_binary_operation& operation);
an_operand do_bit_operator(const a_binary_operation& operation);
an_operand do_comparison_operator(const a_binary_operation& operation);
an_operand do_logical_operator(const a_binary_operation& operation);
an_operand do_simple_assignment_operator(const a_binary_operation& operation);
an_operand do_compound_assignment_operator(const a_binary_operation& operation);
an_operand do_comma_operator(const a_binary_operation& operation);

// Whether the left operand of && or || settles the result.
bool short_circuits(an_expr_operator_kind op, const an_operand& left);

// Warnings that the compound assignments share.
void warn_about_zero_divisor(const a_binary_operation& operation);
void warn_about_shift_count(const a_binary_operation& operation, const a_type* shifted_type);

// Reports an operator that has no place in a constant expression; then false.
bool check_not_in_constant_expression(a_source_position position);
// The same for one that takes an address, which some constants are, and for one that looks behind an address
// or into an object, which of those only initializers do.
bool check_address_is_allowed(a_source_position position);
bool check_object_is_allowed(a_source_position position);

}  // namespace fe
