// Universal character names: "\u" with four hexadecimal digits, or "\U" with eight.
#pragma once

#include <string>
#include <string_view>

#include "frontend/driver/settings.h"
#include "frontend/il/entry.h"

namespace fe {

inline bool starts_universal_character(std::string_view text) {
  return text.size() > 1 && text[0] == '\\' && (text[1] == 'u' || text[1] == 'U') &&
         settings.universal_character_names_allowed;
}

// Takes the name from the start of a literal's text, and returns the code point.
uint32_t scan_universal_character(std::string_view& text, a_source_position position);

// The one spelling that all spellings of an identifier have in common.
std::string make_canonical_identifier(std::string_view identifier, a_source_position position);

void append_utf8(std::string& text, uint32_t code_point);

}  // namespace fe
