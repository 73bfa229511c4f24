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

// Calls the function. What is left is the standard conversion of its result.
void apply_user_conversion(an_operand& operand, const a_conversion& conversion);

// For a condition. What isn't a class object stays.
void convert_object_to_bool(an_operand& operand);

// For a place that takes any of several built-in types, which `fits` tells: a class object is converted by
// the one function that gives such a type.
void convert_object_to_builtin_type(an_operand& operand, bool (*fits)(const a_type*));

}  // namespace fe
