// Tells the IL of the templates that the program declares.
#pragma once

#include "frontend/templates/template.h"

namespace fe {

// At the end of the source.
void put_templates_into_il();

}  // namespace fe
