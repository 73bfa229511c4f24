// Microsoft's words for calling conventions and kinds of pointers. Here there is one of each, so the parser
// needn't see the words: the scanner passes over them, and checks where they stand by the tokens around them.
#pragma once

#include "frontend/lex/keywords.h"
#include "frontend/lex/scanner.h"

namespace fe {

// Calling conventions and kinds of pointers: the parser sees nothing of them but the convention.
inline bool is_microsoft_word(const a_cached_token& token) {
  return token.kind == tok_calling_convention ||
         (token.kind == tok_pointer_modifier && memory_attribute(token.text) == TQ_NONE);
}

// The words between two tokens.
class a_run_of_microsoft_words {
 public:
  // The token in front of them, and whether that is the "*" of a pointer to member.
  a_run_of_microsoft_words(a_token_kind before, bool is_behind_member_pointer)
      : before_(before), is_behind_member_pointer_(is_behind_member_pointer) {}

  void add(const a_cached_token& word);
  void end_before(a_cached_token& token);

 private:
  enum a_word : unsigned;

  void add_calling_convention(a_written_convention convention, a_source_position position);
  void add_pointer_modifier(std::string_view name, a_source_position position);
  bool is_behind_pointer() const { return before_ == tok_star; }

  const a_token_kind before_;
  const bool is_behind_member_pointer_;
  unsigned words_ = 0;
  a_written_convention convention_ = a_written_convention::none;
  a_source_position w64_position_;
};

}  // namespace fe
