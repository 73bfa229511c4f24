// Scans the parameters of templates, and passes over what only an instance can scan.
#pragma once

#include "frontend/templates/template.h"

namespace fe {

// From "<" to behind ">". The names are entered into the innermost scope, where each parameter stands for
// itself. `depth` is that of the parameters in patterns.
const a_template_param_list* scan_template_parameters(int depth);

// Of a parameter for values: arrays and functions are given by their addresses.
a_type* type_of_value_declared_as(a_type* type);

// The one with this name, or null.
const a_template_param* find_parameter(const a_template_param_list& params, const a_symbol_header* name);
// Of a class template: reports a pack before the end, and what follows a default argument without having one.
void check_order_of_parameters(const a_template_param_list& params);

bool have_same_parameters(const a_template_param_list& a, const a_template_param_list& b);
// The same, with a message about what differs.
bool check_same_parameters(const a_template& earlier, const a_template_param_list& params,
                           a_source_position position);
// Takes over the default arguments that the list gives, and reports those that are there twice.
void merge_default_arguments(a_template& earlier, const a_template_param_list& params);

// While the arguments of a template are scanned: how many such lists lie around the current token.
inline thread_local int open_template_argument_lists = 0;
// The ">" that is the current token closes one. Reports it if it is the first half of a ">>", which only
// later compilers take for two.
void check_closing_template_angle();

// How far behind the current token an expression or type that begins at `distance` ends: at the first of
// these tokens that lies in no brackets. Those of template arguments count.
size_t end_of_expression(size_t distance, std::initializer_list<a_token_kind> ends);
inline size_t end_of_template_argument(size_t distance) {
  return end_of_expression(distance, {tok_comma, tok_gt});
}
// The distance of the token behind the ">" that belongs to the "<" at `distance`.
size_t end_of_template_arguments(size_t distance);
// For each name that is declared as a template's.
void note_template_name(const a_symbol_header* name);
bool may_name_template(const a_symbol_header* name);
// Whether the "<" behind the identifier at `distance` opens template arguments.
bool names_template(size_t distance);

// Where a name with its qualifiers ends that begins at `distance`. `separator` is the place of the last "::",
// or 0; behind that there may also be an `operator` or a "~", which belong to it.
struct a_name_extent {
  size_t end = 0;
  size_t separator = 0;
  bool has_arguments = false;  // before the separator
};
a_name_extent extent_of_name(size_t distance);

// The parameter as an argument. Of a pack it is one element.
a_template_arg parameter_as_argument(const a_template& templ, const a_template_param& param, int position);

// If the tokens name such a parameter, what they mean to the pattern; else null.
a_template_param_type* dependent_value_of(const a_token_span& tokens);
// The same for the tokens from the current one on.
a_template_param_type* dependent_value_ahead(size_t count);
// `A<T>::X`, for the option by which a call tells T from X.
struct a_dependent_member {
  const a_type* qualifier;
  const char* name;
};
const a_dependent_member* dependent_member_of(const a_template_param_type& value);

// Takes the name behind `typename` if only an instance knows it; else null.
a_type* scan_dependent_type_name();
// Takes `decltype (expression)` if only an instance knows its type; else null.
a_type* scan_dependent_decltype();
// Takes the bound behind a "[" if only an instance knows it; else null.
a_template_param_type* scan_dependent_array_bound();

}  // namespace fe
