// The operand: an expression while it is being checked, and the ways to make one.
//
// An operation that finds an error reports it once and yields an error operand; an operation that is given
// an error operand yields one without a further message.
#pragma once

#include <vector>

#include "frontend/diag/diagnostics.h"
#include "frontend/il/il_def.h"
#include "frontend/types/conversions.h"
#include "frontend/types/predicates.h"

namespace fe {

struct a_ref_entry;
struct a_template_arg_list;
struct a_symbol;

enum an_operand_kind : unsigned char {
  ok_error,
  ok_expression,
  ok_constant,
  ok_indefinite_function,  // an overload set, which only a call can resolve
};

enum an_operand_state : unsigned char { os_none, os_lvalue, os_rvalue, os_function };

struct an_operand {
  a_type* type = nullptr;
  an_operand_kind kind = ok_error;
  an_operand_state state = os_none;
  bool string_literal = false;
  bool is_unqualified_name = false;  // of functions: the arguments' types may bring in others
  bool has_implicit_object = false;  // of a member function: the name stood without an object
  bool is_expiring = false;          // an lvalue whose value may be moved: an rvalue reference has led to it
  bool is_virtual_call = false;      // of a function with its object, which decides what is called
  a_source_position position{};
  a_source_position end_position{};
  a_ref_entry* ref_entry = nullptr;  // the pending reference to the object that the operand designates
  a_symbol* symbol = nullptr;        // of a function; of an ok_indefinite_function the overload set
  an_operand* object = nullptr;      // of a member function that was selected from it: an lvalue
  union {
    an_expr_node* expr = nullptr;                   // ok_expression
    const a_template_arg_list* template_arguments;  // ok_indefinite_function: those given, or null
  };
  a_constant constant{};  // ok_constant

  bool is_error() const { return kind == ok_error || is_error_type(type); }
  bool is_constant() const { return kind == ok_constant; }
  bool is_expression() const { return kind == ok_expression; }
  bool is_lvalue() const { return state == os_lvalue; }
};

using an_arg_operand_list = std::vector<an_operand>;

// New operands stand at the current token.
an_operand make_error_operand();
an_operand make_expression_operand(an_expr_node* node);  // an lvalue if the node is one
an_operand make_constant_operand(const a_constant& constant);
an_operand make_integer_constant_operand(an_integer_value value, a_type* type);
an_operand make_string_constant_operand(const a_constant& string);
an_operand make_lvalue_variable_operand(a_variable* variable);
// For a routine or an overload set whose name stands at the position.
an_operand make_function_operand(a_symbol* symbol, a_source_position position);

// Stands for what an expression of the type would be, in questions about types. The node is the caller's.
an_operand make_operand_of_type(a_type* type, an_expr_node& node);

// An lvalue of a new temporary.
an_operand make_temporary_operand(a_type* type, a_dynamic_init* init);

// The value becomes the lvalue of a temporary that holds it.
void hold_in_temporary(an_operand& value, a_type* type);
// Whether the value is a part of a temporary. It becomes an lvalue, as a reference to it keeps the whole
// alive.
bool becomes_part_of_object(an_operand& operand);

an_expr_node* make_node_from_operand(const an_operand& operand);
an_expr_node* chain_arguments(const an_arg_operand_list& arguments);
// The operand's value; anything but a constant is reported, and gives the error constant.
a_constant extract_constant_from_operand(an_operand& operand);

// What the tests of conversions need to know.
a_conversion_source conversion_source(const an_operand& operand);

// Gives the operand another value; its place in the source and its pending reference stay.
void replace_operand(an_operand& operand, const an_operand& value);
// Also those of its node. Later messages point at `start`.
void set_operand_positions(an_operand& operand, a_source_position start, a_source_position end);

void conv_to_error_operand(an_operand& operand);

// Reports at the operand, unless it is in error already, and makes it an error.
template <class... Inserts>
void error_in_operand(an_error_code message, an_operand& operand, const Inserts&... inserts) {
  if (!operand.is_error()) pos_diagnostic(message, operand.position, inserts...);
  conv_to_error_operand(operand);
}

// A second operand with the same value as an rvalue. The operand may be rewritten to save its value, so that
// it is computed once: the operand must be evaluated before the copy.
an_operand make_reusable_operand_copy(an_operand& operand);

}  // namespace fe
