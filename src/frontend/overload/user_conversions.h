// Conversions that a function of the program does: a constructor of the destination's class, or a conversion
// function of the source's.
#pragma once

#include "frontend/overload/conversion_search.h"

namespace fe {

// Those of the class and its bases. One in a base is hidden by one to the same type. Templates can only serve
// who knows what to convert to.
std::vector<const a_conversion_function*> conversion_functions_of(const a_type* type,
                                                                  bool with_templates = false);

// The level of the answer is ml_user_conversion or ml_none.
a_conversion find_user_conversion(const an_operand& source, a_type* destination,
                                  a_conversion_context context);

// By a conversion function alone.
a_conversion find_conversion_by_source(const an_operand& source, a_type* destination,
                                       a_conversion_context context);

// The built-in types that a class object may be converted to: any that passes the test, if possible so that
// it converts to `type`.
struct a_wanted_builtin_type {
  a_type* type;
  a_type_test test;
  bool is_lvalue = false;  // a reference to an object that can be changed
};

// By a conversion function alone, whose result stays what it is.
a_conversion find_conversion_to_builtin_type(const an_operand& object, const a_wanted_builtin_type& wanted);

// Calls the function. What is left is the standard conversion of its result.
void apply_user_conversion(an_operand& operand, const a_conversion& conversion);

// For a condition. What isn't a class object stays.
void convert_object_to_bool(an_operand& operand);

// For a place that takes any of several built-in types. What isn't a class object stays, and so does one that
// has no conversion function to such a type.
void convert_object_to_builtin_type(an_operand& operand, a_type_test test);

}  // namespace fe
