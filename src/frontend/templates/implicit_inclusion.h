// Definitions of templates that a header only declares, and that stand beside it in a file of the same name:
// those of x.h in x.cpp. With "--implicit_include", the first instance that lacks its body has that file
// scanned at the end of the source.
#pragma once

#include "frontend/templates/template.h"

namespace fe {

// Both tell whether a file has been scanned.
bool include_definition_of(const a_template& function_template);
bool include_definitions_of_members();

}  // namespace fe
