// What happens to an operand when its value is used: the standard transformations, promotions and casts.
// Whether a conversion is allowed is the caller's question.
#pragma once

#include "frontend/expr/operand.h"

namespace fe {

// What do_operand_transformations leaves alone.
enum a_transformation_option : unsigned {
  keep_nothing = 0,
  keep_functions = 1,
  keep_arrays = 2,
  keep_lvalues = 4,
  keep_all = keep_functions | keep_arrays | keep_lvalues,
  keep_overloads = 8,  // an overload set, which the type that is asked for resolves
  keep_for_conversion = keep_all | keep_overloads,
  drop_value = 16,  // nobody asks for it, so that C++ doesn't read it
  // Member functions with their object.
  keep_bound_functions = 32,
};

// Whether commas and choices between objects yield objects, as in C++ and the older GNU C.
bool operators_yield_objects();

// Arrays and functions become pointers, and lvalues their values.
void do_operand_transformations(an_operand& operand, unsigned options = keep_nothing);
// A member function with its object, or a pointer to one.
bool is_bound_function(const an_operand& operand);
// The lvalue becomes the value of a reference to it.
void take_reference_to_lvalue(an_operand& operand, a_type* reference_type);
void take_address_of_lvalue(an_operand& operand, a_source_position operator_position);
// The value of a `const` variable that holds a number, or null.
const a_constant* var_constant_value(const a_variable* variable);
// The value of a compound literal in a constant context, or null for any other operand.
const a_constant* compound_literal_constant(const an_operand& operand);
// The same if it can initialize the whole array, whatever the elements' qualifiers.
const a_constant* array_literal_for(const an_operand& operand, a_type* array);

// Converts an rvalue; a scalar reaches a vector through the element type, and true fills it with -1.
void cast_operand(a_type* type, an_operand& operand, bool is_implicit = true);

a_type* operand_type_after_integral_promotion(const an_operand& operand);
void promote_operand(an_operand& operand);
void arg_default_promote_operand(an_operand& operand);
// The common type of the usual arithmetic conversions.
a_type* determine_arithmetic_conversions(const an_operand& left, const an_operand& right);

bool is_bit_field_extract_node(const an_expr_node* node);

}  // namespace fe
