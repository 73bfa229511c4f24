// What the pragmas do.
#pragma once

#include "frontend/preproc/pragmas.h"

namespace fe {

void once_pragma(const a_pending_pragma& pragma);
void ident_pragma(const a_pending_pragma& pragma);
void stdc_pragma(const a_pending_pragma& pragma);
void gcc_pragma(const a_pending_pragma& pragma);
void diag_pragma(const a_pending_pragma& pragma);
void debug_pragma(const a_pending_pragma& pragma);
void instantiation_pragma(const a_pending_pragma& pragma);

// These are bound to the construct that follows them.
void record_arg_pragma(const a_pending_pragma& pragma, a_symbol* symbol);
void unroll_pragma(const a_pending_pragma& pragma, a_statement* statement);

}  // namespace fe
