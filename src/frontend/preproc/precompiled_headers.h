// Precompiled headers: what the preprocessor made of the files that a source includes at its beginning, for
// the next source that begins alike.
//
// The source's own directives are always carried out. Where one of them includes a file, the tokens of that
// inclusion come from the precompiled header, and get the positions that they would have had. Nothing behind
// the preprocessor knows the difference.
#pragma once

#include <string>
#include <string_view>

#include "frontend/preproc/pch_file.h"

namespace fe {

struct an_input;

enum class a_pch_mode : uint8_t { none, create, use, automatic };

// What the options have said.
struct the_pch_options {
  a_pch_mode mode = a_pch_mode::none;
  std::string file_name;  // to create or to use
  std::string directory;
  bool messages = true;
  bool verbose = false;
  std::vector<a_pch_option> others;  // those that decide what the preprocessor makes of a file
};

// A whole source, from one run to another. What the preprocessor has to say is said in the first one.

// Before the source's first line is read.
void record_whole_source();
// Reads to its end.
std::string take_whole_source();
// Where a source has ended: the parser reads this one next. The text must live as long as the run.
void replay_whole_source(std::string_view text);

// For the beginning of the source, before its first line is read.
void start_precompiled_headers(std::string_view source);

class a_pch_session;
// Null when no precompiled header is used or made, or no longer.
inline thread_local a_pch_session* pch_session = nullptr;

// The preprocessor calls these while there is a session.

// For an inclusion by the source itself: true if its tokens are there already.
bool enter_precompiled_inclusion(const an_input& input);
void leave_inclusion();
// False when the tokens of the inclusion are used up.
bool take_precompiled_token(a_pp_token& token);

void note_preprocessed_token(const a_pp_token& token);
void note_directive(a_pch_step_kind kind, a_source_position position, const a_pp_token_list& tokens);
void note_pragma_once(const char* path);
// What would have another outcome in another source or at another time.
void give_up_creation_of_precompiled_header();

}  // namespace fe
