// Assertions: `#assert machine(gpu)` makes `#if #machine(gpu)` true.
#pragma once

#include "frontend/lex/pp_token.h"

namespace fe {

void proc_assert();
void proc_unassert();

// Reads the test behind a "#" in a condition, and returns the number that it stands for.
a_pp_token scan_assert_predicate_reference(const a_pp_token& sharp);

}  // namespace fe
