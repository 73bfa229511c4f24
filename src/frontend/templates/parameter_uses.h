// Whether the types of a template name its parameters.
#pragma once

#include "frontend/templates/template.h"

namespace fe {

// For messages, as a list keeps no symbols.
a_symbol* symbol_of_parameter(const a_template_param& param);

// Reports the parameters of a new function template that no call can tell.
void check_that_parameters_are_used(const a_template& function_template, const a_locator& name);

// Whether a function's pattern has a `decltype` that only an instance knows.
bool has_dependent_type_of_expression(const a_type* function);

// Whether the type names the parameter in any way.
bool names_parameter(const a_type* type, a_template_param_coordinates coordinates);

// Whether an expansion of the type, or of the argument, goes through the pack. Those within it have their
// own.
bool expands_with(const a_type* pattern, a_template_param_coordinates pack);
bool expands_with(const a_template_arg& pattern, a_template_param_coordinates pack);

}  // namespace fe
