// Conditional inclusion: #if and its family.
#pragma once

#include "frontend/lex/pp_token.h"

namespace fe {

// Carries out a directive of the family, and skips the groups that it rules out. False for any other name.
bool proc_conditional_directive(const a_pp_token& name);

size_t pp_if_stack_depth();

// For the end of a file.
void verify_that_all_pp_ifs_were_closed();

}  // namespace fe
