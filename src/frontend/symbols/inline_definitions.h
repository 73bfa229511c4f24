// C99's inline definitions: functions that are defined for their own source alone, as every declaration says
// `inline` and nothing about storage. Another source has the function that counts, so the two must not differ
// in what belongs to one source. OpenCL and C++ have none.
#pragma once

#include "frontend/symbols/symbol.h"

namespace fe {

inline thread_local bool gnu_c89_inlining_requested = false;

bool has_c99_inline_rules();

// What the function that is being scanned uses, or defines, is judged when the source ends: a later
// declaration may make its definition an ordinary one.
void note_use_in_inline_definition(const a_symbol* symbol, a_source_position position);
void note_static_in_inline_definition(const a_variable* variable, a_source_position position);
void check_inline_definitions();

// C++ as it was when each unit kept its inline functions to itself.
void make_inline_functions_static();

}  // namespace fe
