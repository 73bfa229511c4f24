// Microsoft's attributes, "[name, name(arguments)]" in front of a declaration. Nearly all are for tools that
// write type libraries: their names are known and their arguments skipped. `uuid` names a class for
// `__uuidof`.
#pragma once

#include <string>
#include <string_view>

#include "frontend/driver/settings.h"
#include "frontend/lex/scanner.h"

namespace fe {

// What a declaration declares; a set of these says where an attribute may stand.
enum a_microsoft_target : unsigned {
  mt_none = 0,
  mt_standalone = 1,
  mt_class = 2,
  mt_struct = 4,
  mt_union = 8,
  mt_interface = 16,
  mt_member_function = 32,
  mt_parameter = 64,
  mt_data_member = 128,
  mt_function = 256,
  mt_typedef = 512,
  mt_enum = 1024,
  mt_any = 2048,
};

// The attributes wait for the declaration behind them.
void scan_microsoft_attributes();
inline void scan_microsoft_attributes_if_any() {
  if (settings.microsoft_mode && curr_token == tok_lbracket) scan_microsoft_attributes();
}
void scan_microsoft_attributes_of_parameter();
inline thread_local bool any_microsoft_attributes = false;
// Gives them to what has been declared, and reports those that don't suit it.
void apply_microsoft_attributes(unsigned target, const a_type* type = nullptr);
// At the end of a declaration that has taken none, or behind a list that stands alone.
void drop_microsoft_attributes(bool is_standalone);

// The text of a GUID without its braces, in lower case; empty if it is none.
std::string guid_in(std::string_view text);
void record_uuid(const a_type* type, const std::string& guid, a_source_position position);
// Empty if the type has none.
std::string uuid_of(const a_type* type);

}  // namespace fe
