// Declarations that the compiler makes in the program's name.
#pragma once

#include <string>

#include "frontend/il/il_def.h"

namespace fe {

// Scans the text's declarations as if they stood in the file scope, between two of the program's own. They
// can come at any token. Without a position, all sources know their names.
void scan_own_declarations(const std::string& text, a_source_position position = {});

// The names that Microsoft's compiler knows without a header.
void declare_microsoft_names();

}  // namespace fe
