// `#include <stdarg.h>` where the compiler stands for the header: no file is read, and the directive travels
// as a pragma does, so that precompiled headers have it too.
#pragma once

#include "frontend/lex/pp_token.h"
#include "frontend/preproc/pragmas.h"

namespace fe {

// For the name of a file, without its delimiters.
bool is_stdarg_header(std::string_view name);
a_pp_token_list stdarg_directive(std::string_view name);
bool is_stdarg_directive(const a_pp_token_list& tokens);

// Brings the macros, their operators and the type.
void include_stdarg_header(const a_pending_pragma& directive);

// The type of the lists that lead through the arguments for a "...". In the program it is also va_list.
constexpr const char* builtin_va_list_name = "__builtin_va_list";
// Null while the program hasn't asked for it.
a_type* builtin_va_list_type();

}  // namespace fe
