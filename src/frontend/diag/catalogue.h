// The messages as options and pragmas know them: by number, or by tag.
#pragma once

#include <optional>
#include <string_view>

namespace fe {

inline constexpr unsigned last_error_number = 2360;

std::optional<unsigned> error_number_for_tag(std::string_view tag);

}  // namespace fe
