// Finds the template arguments that make a pattern the type of something.
//
// A pattern is the type of a function template or the argument list of a partial specialisation, where each
// parameter stands for itself. Deduction only has to find arguments: whether a call can convert its own to
// the types that come of them is checked like for any other function.
#pragma once

#include <optional>

#include "frontend/templates/template.h"

namespace fe {

struct a_call;

// The instance with which the template might take the call. Null if an argument can't be deduced, if two
// deductions disagree, or if the arguments don't suit the declaration. It may suit them only because values
// lie in no address space, as `T f(T*, T)` does where T is `global int`.
a_symbol* function_for_call(a_template& templ, const a_call& call, bool& leaves_out_space);

// The one that the template arguments of `f<int>` tell alone, or null.
a_template_instance* instance_named_by(a_template& templ, const a_template_arg_list& arguments);

// The same as for a call, for the conversion of an object to the type.
a_symbol* function_for_conversion(a_template& templ, a_type* type);

// The instance with this function type, for specialisations and addresses. `explicit_arguments` may be null.
a_template_instance* deduce_for_function_type(a_template& templ, const a_type* type,
                                              const a_template_arg_list* explicit_arguments);

// Of the function templates of a name that have such an instance, the most specialised counts.
a_template_instance* best_instance_with_type(a_symbol* functions, const a_type* type,
                                             const a_template_arg_list* explicit_arguments,
                                             bool& is_ambiguous);

// The same; null, after a message, if there is none.
a_template_instance* find_instance_with_type(a_symbol* functions, const a_type* type,
                                             const a_template_arg_list* explicit_arguments,
                                             a_source_position position);

// The arguments for the parameters of a partial specialisation that give the class these arguments.
std::optional<a_template_arg_list> deduce_for_class(const a_template& specialization,
                                                    const a_template_arg_list& arguments);

// A parameter of a partial specialisation that no arguments of the class could tell, or null.
const a_template_param* parameter_without_deduction(const a_template& specialization);

// Less than 0 if the first is more specialised, more if the second is; 0 if neither is. Of functions, the
// first parameters count, as many as there are arguments.
int compare_templates(const a_template& a, const a_template& b, size_t argument_count);

}  // namespace fe
