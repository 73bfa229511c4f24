// How the template of a class declares a member of one that it has made.
#pragma once

#include "frontend/templates/template.h"

namespace fe {

// The member's type in which the template's parameters stand for themselves, for messages. Null if nobody can
// tell.
const a_type* type_in_class_template(const a_symbol& member);

}  // namespace fe
