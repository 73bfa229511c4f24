// The names of the messages of operation_messages.def, for the few files that give them.
#pragma once

#include "frontend/diag/diagnostics.h"

namespace fe {

#define MESSAGE(number, name, severity, strict, text) inline constexpr an_error_code ec_##name{number};
#include "frontend/diag/operation_messages.def"
#undef MESSAGE

}  // namespace fe
