// The names of messages that one place alone gives. They stand apart from the others, so that a new one is
// nothing to all the rest that reports.
#pragma once

#include "frontend/diag/diagnostics.h"

namespace fe {

#define MESSAGE(number, name, severity, strict, text) PHRASE(number, name, text)
#define PHRASE(number, name, text) inline constexpr auto ec_##name = an_error_code{number};
#include "frontend/diag/rare_messages.def"
#undef MESSAGE
#undef PHRASE

}  // namespace fe
