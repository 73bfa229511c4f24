// What the preprocessor writes when options ask for it: the preprocessed text, the raw listing of the lines
// as they were read, and lists of the files.
#pragma once

#include "frontend/lex/pp_token.h"

namespace fe {

enum class an_input_change { entered_include, resumed, other };

// The lines that follow belong to another file, or have other numbers.
void list_input_change(an_input_change change);

// A token of the preprocessed program.
void list_token(const a_pp_token& token);
void list_comment(std::string_view text, a_source_position position);
void list_pragma(const a_pp_token_list& tokens, a_source_position position);

// The raw listing holds back the physical lines of a logical one until it has been scanned.
void list_source_line(std::string_view text);
void list_removed_comment();  // on the line that is being scanned, outside directives
void flush_raw_listing_line();

// A file that a directive names, and one that is really read.
void list_included_file(const char* path);
void list_dependency(const char* path);

void finish_listings();

}  // namespace fe
