// An ordinary function of a template's type is the template's instance, if the option "guiding_decls" says
// so. One that is only declared gets its body from the template, and takes what can be converted; one with a
// body is a specialisation. To Microsoft's compilers a declaration is one, too, unless it only befriends.
#pragma once

#include "frontend/decl/parse_state.h"
#include "frontend/templates/template.h"

namespace fe {

// For a function without an earlier declaration: the instance of one of the templates of its name that has
// its type, or null.
a_template_instance* instance_for_declaration(a_decl_parse_state& state, a_symbol* functions);

// For a qualified name, which can't declare such an instance first: reports that.
bool report_missing_guide(const a_locator& locator, const a_type* type, a_symbol* functions);

// The symbol of the new declaration is the instance's from now on.
void take_over_instance(a_template_instance& instance, a_symbol* function);

// For each declaration of a function.
void settle_guiding_declaration(const a_decl_parse_state& state, bool is_definition);

// For a new template: makes instances of the functions that were declared before it.
void adopt_earlier_functions(a_template& templ, a_symbol* functions);

}  // namespace fe
