// The messages as options and pragmas know them: by number, or by tag.
#pragma once

#include <cstdint>
#include <optional>
#include <string_view>

namespace fe {

// Whether options may name a message by the number, though it may be none any more.
bool is_error_number(uint64_t number);

std::optional<unsigned> error_number_for_tag(std::string_view tag);

}  // namespace fe
