// Calls of class objects.
#pragma once

#include "frontend/expr/operand.h"

namespace fe {

// Calls one of the class's `operator()`, or a function to whose address the object converts.
an_operand call_object(an_operand object, an_arg_operand_list& arguments, a_source_position end);

}  // namespace fe
