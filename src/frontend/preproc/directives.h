// The directives, and what their handlers share. A handler is called behind the directive's name; what it
// leaves of the line is passed over in silence.
#pragma once

#include "frontend/diag/diagnostics.h"
#include "frontend/lex/pp_token.h"

namespace fe {

// The next token of the files, before macro expansion. The directives on the way are carried out.
a_pp_token next_source_token();

// Reads the source only for the sake of the preprocessor's output.
void cpp_driver();

// Also for what ends the line at once, and for GNU's `# 3 "file"`.
bool is_known_directive(const a_pp_token& name);

// Warns if the line goes on.
void check_end_of_directive();
void skip_rest_of_directive();

// For `#ifdef` and `defined`.
bool test_macro_defined(const a_pp_token& name);

}  // namespace fe
