// Members that Microsoft's compiler doesn't generate for a class, as they couldn't work. It says so at the
// end of the class.
#pragma once

#include "frontend/il/il_def.h"

namespace fe {

void report_suppressed_members(const a_type* class_type);

}  // namespace fe
