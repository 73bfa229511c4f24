// What a function template can't be, and what a further declaration of it can't say.
#pragma once

#include "frontend/decl/parse_state.h"
#include "frontend/templates/template.h"

namespace fe {

// For the specifiers alone.
void check_specifiers_of_template(const a_decl_specifiers& specifiers);

// For compilers that know no default arguments of the parameters: reports them, and goes on without.
const a_template_param_list* without_default_arguments(const a_template_param_list& params);

void check_new_function_template(a_decl_parse_state& state);

void check_redeclaration(const a_template& earlier, const a_decl_parse_state& state);

}  // namespace fe
