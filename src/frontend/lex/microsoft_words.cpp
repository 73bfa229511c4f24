/*
 * Checks a run of Microsoft's words for duplicates, conflicts and wrong places, and keeps only the
 * calling convention for later. The constructor gets the token in front of the run, add is called
 * for each word in order, and end_before closes the run with the token behind it. The check of
 * `w64` waits for that last call, because it needs the tokens on both sides.
 */
#include "frontend/lex/microsoft_words.h"

#include <algorithm>

#include "frontend/diag/diagnostics.h"

namespace fe {

// Each word is a bit of its own, so `words_` can hold several and a mask can ask for either of a
// pair.
enum a_run_of_microsoft_words::a_word : unsigned {
  ptr32 = 1,
  ptr64 = 2,
  sptr = 4,
  uptr = 8,
  w64 = 16,
  unaligned = 32,
};

// Some words have one underscore, some none.
static std::string_view without_underscores(std::string_view name) {
  return name.substr(std::min(name.find_first_not_of('_'), name.size()));
}

static a_written_convention convention_for(std::string_view name) {
  // Whatever isn't one of the three names counts as cdecl.
  return name == "thiscall"   ? a_written_convention::thiscall
         : name == "stdcall"  ? a_written_convention::stdcall
         : name == "fastcall" ? a_written_convention::fastcall
                              : a_written_convention::cdecl;
}

void a_run_of_microsoft_words::add(const a_cached_token& word) {
  const std::string_view name = without_underscores(word.header->text());
  if (word.kind == tok_pointer_modifier)
    add_pointer_modifier(name, word.position);
  else if (name == "clrcall")
    pos_diagnostic(ec_clrcall_requires_cppcli, word.position);
  else
    add_calling_convention(convention_for(name), word.position);
}

void a_run_of_microsoft_words::add_calling_convention(a_written_convention convention,
                                                      a_source_position position) {
  if (convention_ == convention)
    pos_diagnostic(ec_dupl_calling_convention, position);
  else if (convention_ != a_written_convention::none)
    pos_diagnostic(es_error, ec_conflicting_calling_conventions, position);
  // After a conflict the later convention wins.
  convention_ = convention;
}

void a_run_of_microsoft_words::add_pointer_modifier(std::string_view name, a_source_position position) {
  const unsigned word = name == "ptr32"   ? ptr32
                        : name == "ptr64" ? ptr64
                        : name == "sptr"  ? sptr
                        : name == "uptr"  ? uptr
                        : name == "w64"   ? w64
                                          : unaligned;
  const bool is_width = word & (ptr32 | ptr64), is_sign = word & (sptr | uptr);
  // The duplicate is tested first: a second `ptr32` would otherwise be reported as a conflict with
  // itself. Each word gets one message at most.
  if (words_ & word)
    pos_diagnostic(ec_dupl_type_qualifier, position);
  else if (is_width && !is_behind_pointer())
    pos_diagnostic(ec_microsoft_ptr_width_must_follow_star, position);
  else if (is_width && (words_ & (ptr32 | ptr64)))
    pos_diagnostic(ec_microsoft_ptr_width_conflict, position);
  else if (is_sign && is_behind_member_pointer_)
    pos_diagnostic(ec_microsoft_ptr_signedness_on_ptr_to_member, position);
  else if (is_sign && !is_behind_pointer())
    pos_diagnostic(ec_microsoft_ptr_signedness_must_follow_star, position);
  else if (is_sign && (words_ & (sptr | uptr)))
    pos_diagnostic(ec_microsoft_ptr_signedness_conflict, position);
  if (word == w64) w64_position_ = position;
  // Recorded even after an error, so that later words are compared with it.
  words_ |= word;
}

// Names of types may stand for an int.
static bool is_wrong_type_for_w64(a_token_kind token) {
  switch (token) {
    case tok_c99_bool:
    case tok_char:
    case tok_double:
    case tok_float:
    case tok_short:
    case tok_void:
    case tok_wchar_t:
      return true;
    default:
      return false;
  }
}

void a_run_of_microsoft_words::end_before(a_cached_token& token) {
  // `char __w64` and `__w64 char` are both wrong, hence the look at either side.
  if ((words_ & w64) && (is_wrong_type_for_w64(before_) || is_wrong_type_for_w64(token.kind)))
    pos_diagnostic(ec_invalid_type_for_w64, w64_position_);
  token.convention = convention_;
}

}  // namespace fe
