// Compares and hashes template arguments, and tells which are known only to an instance.
#pragma once

#include <optional>

#include "frontend/diag/diagnostics.h"
#include "frontend/templates/template.h"

namespace fe {

bool same_template_arguments(const a_template_arg_list& a, const a_template_arg_list& b);
uint32_t hash_template_arguments(const a_template_arg_list& arguments);

// Each declaration has parameters of its own, and the templates among them stand for the same one by their
// places.
bool means_same_template(const a_template& a, const a_template& b);
uint32_t hash_template(const a_template& templ);

// Whether it names a template's parameter.
bool is_dependent_type(const a_type* type);
bool is_dependent(const a_template_arg& argument);
// Why a type can be no argument: before C++11 those were the types which only one function, or nobody, can
// name.
an_error_code objection_to_type_argument(const a_type* type);
// Of an argument that is a template's parameter and nothing else.
std::optional<a_template_param_coordinates> parameter_named_by(const a_template_arg& argument);
bool are_dependent(const a_template_arg_list& arguments);

// The type without typedefs, as arguments are stored.
a_type* type_as_template_argument(a_type* type);
// What the parameter's name stands for in the template's text. It remembers that an address space came with
// the argument.
a_type* type_for_parameter_name(a_type* argument);
// Of what is declared in a template, `T total;` or `typename X<T>::type f();`. It doesn't lie where the
// argument's objects do unless the declaration itself says so.
a_type* type_without_space_of_argument(a_type* type);
// Whether that has made a difference in the declaration that is being scanned, or in a call within it.
inline thread_local bool has_left_out_space = false;

a_template_arg make_type_argument(a_type* type);
a_template_arg make_constant_argument(const a_constant& constant);
a_template_arg make_pack_argument(a_template_param_kind kind, const std::vector<a_template_arg>& elements);
// A copy that lives as long as the run.
a_template_arg_list keep_template_arguments(const std::vector<a_template_arg>& arguments);

// "<int, 3>". Long lists are cut.
std::string form_template_arguments(const a_template_arg_list& arguments);

}  // namespace fe
