// The words that are keywords from the start.
#pragma once

#include <string_view>

#include "frontend/il/type_records.h"

namespace fe {

void keyword_init();

// TQ_NEAR or TQ_FAR for a word that says how far an object is, in whatever spelling, else TQ_NONE.
a_type_qualifier_set memory_attribute(std::string_view word);

}  // namespace fe
