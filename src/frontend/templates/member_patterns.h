// How the template of a class declares a member of one that it has made.
#pragma once

#include "frontend/templates/template.h"

namespace fe {

// The member's type in which the template's parameters stand for themselves, for messages. Null if nobody can
// tell.
const a_type* type_in_class_template(const a_symbol& member);

// The same of the member's definition outside the class.
const a_type* type_in_definition(a_template_instance& class_instance, const a_template_text& definition);

}  // namespace fe
