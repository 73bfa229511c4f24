// What has to wait until a class is complete. Arrays do, too; see scope_stack.h.
#pragma once

#include "frontend/diag/diagnostics.h"

namespace fe {

// For a use that an abstract class isn't allowed for. The message comes at the end of the class.
void check_not_abstract_when_complete(const a_type* incomplete_class, a_source_position position,
                                      an_error_code message);

}  // namespace fe
