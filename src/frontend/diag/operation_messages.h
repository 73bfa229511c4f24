// The names of the messages of operation_messages.def, for the few files that give them.
#pragma once

#include "frontend/diag/diagnostics.h"

namespace fe {

#define MESSAGE(number, name, severity, strict, text) inline constexpr an_error_code ec_##name{number};
#define PHRASE(number, name, text) inline constexpr an_error_code ec_##name{number};
#include "frontend/diag/operation_messages.def"
#undef MESSAGE
#undef PHRASE

// A discretionary error, if an option asks what "Embedded C++" lacks.
void embedded_cplusplus_noncompliance_diagnostic(a_source_position position, an_error_code code);

}  // namespace fe
