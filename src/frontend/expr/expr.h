// What declarations, statements and the preprocessor ask of the expression scanner: one entry point for
// each place where the grammar has an expression.
//
// Each starts at the expression's first token and leaves the token behind it current. After an error,
// which is reported, the result is the error node or the error constant.
#pragma once

#include "frontend/expr/operand.h"

namespace fe {

// Statements.

// An expression whose value is dropped, unless it is the last of a statement expression.
an_expr_node* scan_void_expression(bool in_statement_expression = false);
// With a variable that the condition has declared, its value is the expression.
an_expr_node* scan_boolean_controlling_expression(a_symbol* declared = nullptr);
// The selector of a switch, promoted.
an_expr_node* scan_integer_expression(a_symbol* declared = nullptr);
// An expression converted to the type as by assignment.
an_expr_node* scan_typed_expression(a_type* type, an_error_code mismatch);
// Also for a void function, which should return no value.
an_expr_node* scan_return_expression(a_type* return_type, an_error_code mismatch);

// Constants.

a_constant scan_pp_expression();
a_constant scan_integral_constant_expression();
// Microsoft's compilers also take a null pointer for a number.
a_constant scan_case_label_expression();
// The value for a parameter of a template, as it stands.
an_operand scan_template_argument();

// Initializers. What an expression initializes depends on its type, so it is scanned first and converted
// later. `is_static` asks for a constant.

struct an_initializer_value {
  a_constant* constant = nullptr;  // unshared; the error constant after an error
  an_expr_node* expr = nullptr;    // instead, when the value is computed at run time
};

// An assignment expression as it stands: arrays haven't decayed yet.
void scan_initializer_operand(an_operand& operand, bool is_static, bool is_for_reference = false);
an_initializer_value convert_initializer_operand(an_operand& operand, a_type* type, bool is_static);
// Of a reference, or of an object whose class has constructors, in C++.
a_dynamic_init* scan_object_initializer(a_type* type, bool is_returned = false);
// The same for any object, from behind the "(" to behind the ")".
a_dynamic_init* scan_initializer_in_parentheses(a_type* type, bool is_static);
// The same for `auto`, which becomes what the value makes of it. With parentheses, from behind the "(".
a_dynamic_init* scan_auto_initializer(a_type*& type, bool is_static, bool in_parentheses);
// The same for what a lambda returns whose type is open, or was told by an earlier return.
a_dynamic_init* scan_returned_auto(a_type*& type);
// The characters of an operand that is a string literal, or null.
a_constant* string_literal_of_operand(const an_operand& operand);

// Other parts of declarations.

// __typeof__ ( expression ) or __typeof__ ( type-name ), from the keyword on.
a_type* scan_typeof_operator();
// decltype ( expression ), from the keyword on. A name alone has the type with which it was declared.
a_type* scan_decltype_operator();
// __underlying_type ( type-name ), from the keyword on.
a_type* scan_underlying_type_operator();

}  // namespace fe
