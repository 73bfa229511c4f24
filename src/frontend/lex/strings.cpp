// Turns character and string literals into constants.
#include <algorithm>

#include "frontend/diag/diagnostics.h"
#include "frontend/driver/settings.h"
#include "frontend/host/characters.h"
#include "frontend/host/memory.h"
#include "frontend/il/alloc.h"
#include "frontend/il/constants.h"
#include "frontend/il/make_types.h"
#include "frontend/lex/literals.h"
#include "frontend/lex/scanner.h"
#include "frontend/lex/universal_characters.h"
#include "frontend/types/integers.h"
#include "frontend/types/target.h"

namespace fe {
namespace {

// Turns the text between a literal's quotes into a constant: an integer for a character literal, a
// run of bytes for strings. An a_character_reader walks over one token, decodes the escapes and
// reports bad ones, and the append functions write its values in the width of the character kind.
// Adjacent strings are gone through twice, since the kind they share must be known before the
// first of them is converted. The kind of a single token is read from its first letter.
a_character_kind character_kind_of(const a_pp_token& token) {
  switch (token.start[0]) {
    case 'L':
      return chk_wchar_t;
    case 'u':
      return chk_char16_t;
    case 'U':
      return chk_char32_t;
    default:
      return chk_char;
  }
}

// Gives the values of the characters between a literal's quotes.
class a_character_reader {
 public:
  // The prefix is measured by the token's own kind, as `kind` may be wider: in "a" L"b" both are
  // read as wide, but the first has just a quote to drop. The token is held by reference and must
  // outlive the reader.
  a_character_reader(const a_pp_token& token, a_character_kind kind)
      : token_(token),
        rest_(token.text().substr(0, token.length - 1).substr(character_kind_of(token) == chk_char ? 1 : 2)),
        max_value_(kind == chk_char       ? UINT8_MAX
                   : kind == chk_char16_t ? UINT16_MAX
                                          : UINT32_MAX) {
    skip_null_characters();
  }

  bool at_end() const { return rest_.empty(); }
  bool at_universal_character() const { return starts_universal_character(rest_); }

  uint32_t take_code_point() {
    const uint32_t code_point = scan_universal_character(rest_, position());
    skip_null_characters();
    return code_point;
  }

  // Must not be called at the end, as the first byte is read unchecked. A value above the limit is
  // reported at the start of its escape and loses the high bits: as a plain character, "\400" is
  // 256 and becomes 0.
  uint32_t take_character() {
    const a_source_position start = position();
    const uint64_t value = take_unchecked();
    if (value > max_value_) pos_diagnostic(ec_bad_character_value, start);
    skip_null_characters();
    return value & max_value_;
  }

  a_source_position position() const { return position_within(token_, rest_.data()); }

 private:
  // Microsoft's languages read on as if there were none.
  void skip_null_characters() {
    // Done at the start and again behind each character, so at_end() is already true when nothing
    // but null characters is left.
    for (; settings.microsoft_mode && !at_end() && rest_[0] == '\0'; rest_.remove_prefix(1))
      pos_diagnostic(ec_null_char_ignored, position());
  }

  unsigned char take_byte() {
    const unsigned char byte = rest_[0];
    rest_.remove_prefix(1);
    return byte;
  }

  uint64_t take_unchecked() {
    if (at_universal_character()) return take_code_point();
    if (rest_[0] == '\0') pos_diagnostic(ec_null_char_in_string, position());
    const unsigned char byte = take_byte();
    if (byte != '\\') return byte;
    if (is_octal_digit(rest_[0])) return take_octal_escape();
    return rest_[0] == 'x' ? take_hex_escape() : take_simple_escape();
  }

  // Stops after three digits: "\1234" is the character 83, followed by "4".
  uint64_t take_octal_escape() {
    uint64_t value = 0;
    for (int digits = 0; digits < 3 && !at_end() && is_octal_digit(rest_[0]); ++digits) {
      value = value * 8 + digit_value(take_byte());
    }
    return value;
  }

  uint64_t take_hex_escape() {
    const a_source_position letter = position();
    take_byte();
    if (at_end() || !is_hex_digit(rest_[0])) {
      pos_diagnostic(ec_bad_hex_digit, letter);
      return 'x';
    }
    uint64_t value = 0;
    bool too_large = false;
    while (!at_end() && is_hex_digit(rest_[0])) {
      value = value * 16 + digit_value(take_byte());
      too_large |= value > max_value_;
    }
    // The value may have overflowed its 64 bits, so a bit above the limit is set to make
    // take_character report it. As a plain character, "\x1" with sixteen zeros behind it wraps to
    // 0 but comes back as 256.
    return too_large ? value | (max_value_ + 1) : value;
  }

  uint64_t take_simple_escape() {
    // The two strings run in parallel: a letter's index in the first is that of its meaning in the
    // second. An unknown escape is reported and stands for the letter itself.
    constexpr std::string_view letters = "abfnrtveE\"'?\\", meanings = "\a\b\f\n\r\t\v\33\33\"'?\\";
    const char escape = to_lower(rest_[0]);
    const bool is_known = escape == 'e' ? is_gnu() : rest_[0] != 'a' || settings.C_dialect != C_dialect_pcc;
    const size_t index = is_known ? letters.find(rest_[0]) : letters.npos;
    if (index == letters.npos) pos_diagnostic(ec_unrecognized_char_escape, position());
    const unsigned char letter = take_byte();
    return index == letters.npos ? letter : meanings[index];
  }

  const a_pp_token& token_;
  std::string_view rest_;
  uint64_t max_value_;
};

// The lowest byte comes first: 0x20AC as a char16_t is stored as AC 20.
void append_character(std::string& bytes, uint32_t value, a_character_kind kind) {
  for (size_t i = 0; i < character_size[kind]; ++i) bytes += static_cast<char>(value >> i * targ_char_bit);
}

void append_utf16(std::string& bytes, uint32_t code_point) {
  if (code_point <= UINT16_MAX) return append_character(bytes, code_point, chk_char16_t);
  // 0x1F600 less 0x10000 is 0xF600, whose upper bits lead to 0xD83D; the lower ten bits lead to
  // 0xDE00. Those are the same with or without the subtraction.
  constexpr uint32_t first_of_pair = 0xD800, second_of_pair = 0xDC00, first_code_point = 0x10000;
  append_character(bytes, first_of_pair + ((code_point - first_code_point) >> 10), chk_char16_t);
  append_character(bytes, second_of_pair + (code_point & 0x3FF), chk_char16_t);
}

// GNU's strings hold UTF-8; the others have one byte for each character.
void append_plain_code_point(std::string& bytes, a_character_reader& reader) {
  const a_source_position position = reader.position();
  const uint32_t code_point = reader.take_code_point();
  if (is_gnu()) return append_utf8(bytes, code_point);
  if (code_point > UINT8_MAX) pos_diagnostic(ec_character_not_latin_1, position);
  bytes += static_cast<char>(code_point);
}

// Universal characters bypass take_character where one of them may need several units, as in plain
// and char16_t strings. In the wider kinds a code point fits into one unit.
void append_string_literal(std::string& bytes, const a_pp_token& token, a_character_kind kind) {
  for (a_character_reader reader(token, kind); !reader.at_end();) {
    if (kind == chk_char && reader.at_universal_character()) {
      append_plain_code_point(bytes, reader);
    } else if (kind == chk_char16_t && reader.at_universal_character()) {
      append_utf16(bytes, reader.take_code_point());
    } else {
      append_character(bytes, reader.take_character(), kind);
    }
  }
}

an_error_code multicharacter_warning(a_character_kind kind, size_t count) {
  if (kind != chk_char) return ec_too_many_characters;
  return count > size_of_integer_kind(ik_int) ? ec_leading_character_ignored_in_char_literal
                                              : ec_multi_char_literal;
}

}  // namespace

void conv_char_literal(const a_pp_token& token, a_constant& constant) {
  const a_character_kind kind = character_kind_of(token);
  a_character_reader reader(token, kind);
  if (reader.at_end() && kind == chk_wchar_t && settings.microsoft_mode) {
    pos_diagnostic(ec_empty_wide_character, token.position);
    set_integer_constant(constant, 0, is_cplusplus() ? character_type(kind) : integer_type(ik_int));
    constant.character_kind = kind;
    return;
  }
  if (reader.at_end()) {
    pos_diagnostic(ec_zero_length_string, token.position);
    return set_error_constant(constant);
  }
  if (kind == chk_char16_t && reader.at_universal_character()) {
    // A copy looks ahead, so the reader itself still stands at the first character.
    a_character_reader ahead = reader;
    if (ahead.take_code_point() > UINT16_MAX) {
      pos_diagnostic(ec_no_char16_t_representation, token.position);
      return set_error_constant(constant);
    }
  }

  // The first of several plain characters is the most significant; of wide ones it alone counts.
  uint32_t value = reader.take_character();
  // Where plain char is signed, '\xff' becomes -1 here. Later characters are joined as values from
  // 0 to 255: 'ab' is 0x6162, and in 'abcde' the 'a' is shifted out.
  if (kind == chk_char) value = wrap_to_integer_kind(value, plain_char_int_kind);
  size_t count = 1;
  for (; !reader.at_end(); ++count) {
    const uint32_t next = reader.take_character();
    if (kind == chk_char) value = value << targ_char_bit | next;
  }
  const bool has_too_many =
      kind == chk_char ? !is_gnu() && count > size_of_integer_kind(ik_int) : kind != chk_wchar_t && count > 1;
  if (has_too_many) {
    pos_diagnostic(es_error, ec_too_many_characters, token.position);
    return set_error_constant(constant);
  }
  if (count > 1) pos_diagnostic(multicharacter_warning(kind, count), token.position);

  // In C a wide literal gets the type int below, which fits wchar_t only as long as that is an int
  // on the target.
  static_assert(targ_wchar_t_int_kind == ik_int);
  const bool is_char = is_cplusplus() && kind == chk_char && count == 1;
  const bool is_wide = is_cplusplus() && kind != chk_char;
  // In C++ 'a' is a char, 'ab' an int and L'a' a wchar_t; in C all three are ints.
  set_integer_constant(constant, static_cast<int32_t>(value),
                       in_pp_if_expression ? integer_type(targ_intmax_kind)
                       : is_wide           ? character_type(kind)
                                           : integer_type(is_char ? plain_char_int_kind : ik_int));
  constant.character_kind = kind;
}

void conv_string_literals(const a_pp_token_list& tokens, a_constant& constant) {
  a_character_kind kind = chk_char;
  for (const a_pp_token& token : tokens) {
    const a_character_kind other = character_kind_of(token);
    const bool has_plain = kind == chk_char || other == chk_char;
    // The first token can't clash, as `kind` is still plain then. Behind it, two different
    // prefixes are reported whatever the setting says.
    if (kind != other && (!has_plain || (&token != &tokens.front() && !settings.mixed_string_concat_enabled)))
      pos_diagnostic(ec_mixed_string_concatenation, token.position);
    // This needs chk_char to be the lowest kind, so that a prefix wins over a plain neighbour.
    kind = std::max(kind, other);
  }
  std::string bytes;
  for (const a_pp_token& token : tokens) append_string_literal(bytes, token, kind);
  // One terminator ends the whole string. It counts in the type, which is measured in characters,
  // and in the length, which is measured in bytes.
  append_character(bytes, 0, kind);

  clear_constant(constant, ck_string);
  constant.type = string_literal_type(kind, bytes.size() / character_size[kind]);
  constant.character_kind = kind;
  constant.length = bytes.size();
  constant.value = copy_string(bytes);
}

// Adds no terminator. A prefix is dropped, and the characters are read as plain ones.
std::string string_literal_value(const a_pp_token& token) {
  std::string bytes;
  append_string_literal(bytes, token, chk_char);
  return bytes;
}

}  // namespace fe
