// Static data members of classes that templates have made. Their definitions outside the class are scanned
// for those that somebody uses; for others they may be wrong.
#pragma once

#include "frontend/decl/parse_state.h"
#include "frontend/templates/template.h"

namespace fe {

// For a definition, behind its declarator. Passes over it and returns true if nobody has asked for the
// variable so far, or if it has no effect, as the program defines the member of this class itself.
bool postpone_member_variable(a_decl_parse_state& state, a_symbol* member);

// Whether an explicit instantiation asks for it.
bool is_requested(const a_variable* variable);

// For the end of the source: false if nothing was left to do.
bool define_wanted_variables();

// Behind the end: those that the program has asked for, and no template defines.
void report_undefined_variables();

// template int A<int>::n;   With `extern`, another unit defines it.
void instantiate_variable(a_decl_parse_state& state, a_symbol* member, bool is_elsewhere);

bool is_member_of_instance(const a_symbol* member);
void request_member_variable(a_symbol* member, bool is_elsewhere, a_source_position position);

// For who needs its type: an array gets its bound from the definition.
void complete_type_of_member_variable(a_variable* variable);

}  // namespace fe
