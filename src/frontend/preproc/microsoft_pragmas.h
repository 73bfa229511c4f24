// The pragmas that only Microsoft's modes know.
#pragma once

#include <string>

namespace fe {

struct a_pending_pragma;

void push_macro_pragma(const a_pending_pragma& pragma);
void pop_macro_pragma(const a_pending_pragma& pragma);
void map_region_pragma(const a_pending_pragma& pragma);
bool is_in_map_region();
void comment_pragma(const a_pending_pragma& pragma);
void conform_pragma(const a_pending_pragma& pragma);
void include_alias_pragma(const a_pending_pragma& pragma);

// The name that an `#include` means, which has its delimiters.
std::string without_include_alias(const std::string& header_name);

}  // namespace fe
