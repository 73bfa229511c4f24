// Finds errors in templates that nobody uses.
//
// When the source has ended without errors, each template is scanned for arguments that are errors. As an
// error is reported once and then travels in silence, what depends on a parameter gives no message, and the
// rest gives those that it deserves. Nothing of what is made then reaches the back end.
#pragma once

#include "frontend/templates/template.h"

namespace fe {

// For each template that the program declares.
void note_template_for_trial(a_template* templ);

const std::vector<a_template*>& declared_templates();

void try_templates();

// Whether a class on trial has bases that nobody knows. Any name may be that of a member, then.
bool may_have_unknown_members(const a_type* class_type);

// A using-declaration brings it from a class in error. Nobody can judge the bodies that may mean it.
void note_unknown_name(a_locator name, bool is_type);
// Of those that name no type. They have no symbol, as the class may declare functions of that name, too.
bool is_unknown_name(const a_symbol_header* name);

// For a name with arguments that are in error: the class on trial whose own name it is, as for the definition
// of a member outside it. Null for others.
a_symbol* class_on_trial_with_arguments(const a_template& templ, const a_token_span& arguments);

}  // namespace fe
