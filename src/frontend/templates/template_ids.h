// Scans template arguments: `A<int>`, `f<3>`.
#pragma once

#include "frontend/templates/template.h"

namespace fe {

// From the name, with a "<" behind it, to the ">", which stays current. Arguments that were left out get
// their defaults. Null after an error.
const a_template_arg_list* scan_template_arguments(const a_template& templ);

// The same for the function templates among these: what is left out is deduced.
const a_template_arg_list* scan_explicit_arguments(a_symbol* functions = nullptr);

// Those from a pack's first on become its list.
void group_packs(const a_template& templ, std::vector<a_template_arg>& arguments);

// Scans the default argument of a parameter for which there is none yet, given those before it. Null if it
// has none, or if it doesn't suit them.
const a_template_arg* default_template_argument(const a_template& templ,
                                                const std::vector<a_template_arg>& arguments);

// Reports what is wrong with a default argument for all arguments. The parameters before it stand for
// themselves.
bool check_default_argument(const a_template_param& param);

// Whether a template can be the argument for the parameter at the index, which has the parameters of its own.
bool suits_template_parameter(const a_template& argument, const a_template& templ,
                              const std::vector<a_template_arg>& arguments, size_t index);

// The value as the type of the parameter at the index. False if it can't be that, or if it must have the type
// already.
bool convert_to_parameter_type(const a_template& templ, const std::vector<a_template_arg>& arguments,
                               size_t index, a_template_arg& value, bool is_exact);

}  // namespace fe
