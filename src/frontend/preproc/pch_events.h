// The directives at the beginning of a source, before its first declaration. Two sources that begin alike can
// share a precompiled header.
#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "frontend/il/entry.h"

namespace fe {

struct a_pch_event {
  std::string directive;  // its name
  std::string text;       // the rest, without comments and with single blanks
  a_line_number line = 0;
};
using a_pch_event_list = std::vector<a_pch_event>;

// Those that a precompiled header can cover: they end with an inclusion, a definition, a pragma or a whole
// conditional.
a_pch_event_list scan_pch_events(std::string_view source);

// How many of the source's events the precompiled header covers, if the source begins as it does. Definitions
// that stand next to each other may have another order.
std::optional<size_t> match_pch_events(const a_pch_event_list& precompiled, const a_pch_event_list& source);

}  // namespace fe
