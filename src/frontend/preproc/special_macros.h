// The macros and operators whose meaning is computed at each use. Their names have just been read.
#pragma once

#include "frontend/preproc/macros.h"

namespace fe {

// The text of the one token that takes the name's place.
std::string special_macro_text(a_special_macro macro, const a_pp_token& name);

void proc_pragma_operator(const a_pp_token& name);
void proc_microsoft_pragma_operator(const a_pp_token& name);

}  // namespace fe
