// Shows the IL record by record, each field under its own name. The text goes to `f_debug`.
#pragma once

#include "frontend/il/il_def.h"

namespace fe {

void disp_file_scope_il();
void disp_routine_scope_il(const a_routine& routine);  // the body of a routine that has one
void dump_il();                                        // all bodies

}  // namespace fe
