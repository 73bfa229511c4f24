// Constants as expressions and as initializers.
#include "frontend/il/constants.h"

#include <algorithm>
#include <charconv>
#include <cmath>
#include <cstring>

#include "frontend/c_writer/code.h"
#include "frontend/il/entity_lists.h"
#include "frontend/il_text/il_text.h"
#include "frontend/types/integers.h"
#include "frontend/types/layout.h"
#include "frontend/types/passing.h"
#include "frontend/types/target.h"

namespace fe {
namespace {

// Eight digits are enough for 32 bits. `to_chars` writes no terminating zero, hence the string is
// built from the two pointers.
std::string hexadecimal(uint32_t value) {
  char digits[8];
  return {digits, std::to_chars(digits, std::end(digits), value, 16).ptr};
}

// The shortest digits that give the value back.
template <class Float>
std::string digits_of(Float value) {
  char digits[64];
  std::string text(digits, std::to_chars(digits, std::end(digits), value).ptr);
  // Without a point or an exponent the digits would be an integer: 3 becomes `3.0`, for `3f` isn't
  // valid C, while `1e+30` is left as it is. NaN and infinity must not get here; `float_text`
  // handles them first.
  return text.find_first_of(".e") == std::string::npos ? text + ".0" : text;
}

std::string float_text(long double value, a_float_kind kind) {
  // Indexed by the kind, so the order must follow `a_float_kind`.
  static constexpr const char* suffixes[fk_none] = {"f", "f", "", "l"};
  const std::string suffix = suffixes[kind];
  if (std::isnan(value)) return "(__builtin_nan" + suffix + "(\"\"))";
  const std::string sign = std::signbit(value) ? "-" : "";
  if (std::isinf(value)) return '(' + sign + "__builtin_huge_val" + suffix + "())";
  // The value is narrowed to its own type before its digits are sought. The float nearest to 0.1
  // then gives `0.1f`, where its long double form would need many more digits to be told apart.
  const std::string digits = kind == fk_long_double ? digits_of(value)
                             : kind == fk_double    ? digits_of(static_cast<double>(value))
                                                    : digits_of(static_cast<float>(value));
  // Parentheses keep the minus sign from joining an operator in front of it. The sign bit also
  // covers negative zero, which gives `(-0.0)` as a double.
  return sign.empty() ? digits + suffix : '(' + digits + suffix + ')';
}

// At most `size` bytes. A wide character's escape ends with its literal, as the next one may look like a
// digit.
std::string string_literal(const a_constant& string, a_targ_size_t size) {
  static constexpr const char* prefixes[] = {"\"", "L\"", "u\"", "U\""};
  const std::string begin = prefixes[string.character_kind];
  const a_targ_size_t width = character_size[string.character_kind];
  // `string.length` and `size` are both in bytes, the result is in characters: 12 bytes limited to
  // 8, with a width of 4, give 2.
  const a_targ_size_t length = std::min(string.length, size) / width;
  std::string text = begin;
  // In a `u` string, U+20AC followed by `a` becomes `u"\x20ac" u"a"`; in a single literal the
  // escape would go on as `\x20aca`.
  for (a_targ_size_t index = 0; index < length; ++index) {
    // Cleared first, since a narrow character fills only some of its bytes. Copying also avoids a
    // misaligned read.
    uint32_t character = 0;
    std::memcpy(&character, string.value + index * width, width);
    // The final zero is dropped because the literal adds one itself. The test uses the full
    // length, not the limited one, so a zero within the string is still written.
    if (character == 0 && index + 1 == string.length / width) break;
    // Escaped so that two question marks never form a trigraph.
    if (character == '?')
      text += "\\?";
    else if (width == 1 || character < 0x80)
      text += form_char(static_cast<char>(character));
    else
      text += "\\x" + hexadecimal(character) + "\" " + begin;
  }
  return text + '"';
}

}  // namespace

// The least value has no literal of its own.
void a_code_writer::write_integer(const a_constant& constant, const a_type* type) {
  const a_type* bare = f_skip_typerefs(type);
  // The cast uses `type`, not `bare`, so a typedef's name is kept.
  if (bare->kind == tk_pointer) {
    text_ << "((";
    types_.write_type(type);
    // Number and suffix go out as one piece: each `<<` may begin a new line, and a break between
    // them would split the literal.
    text_ << ")" << std::to_string(constant.integer_value) + "ULL"
          << ")";
    return;
  }
  // What is neither a pointer nor an integer is treated as a long long.
  const an_integer_kind kind = bare->kind == tk_integer ? bare->int_kind : ik_long_long;
  const bool is_long = size_of_integer_kind(kind) > size_of_integer_kind(ik_int);
  // An unsigned kind narrower than int gets no `U`, as its value is promoted to int anyway: an
  // unsigned char 200 is `200`, an unsigned int 200 is `200U`. The test relies on the narrow kinds
  // coming before `ik_int`.
  const std::string suffix =
      std::string(int_kind_is_signed(kind) || kind < ik_int ? "" : "U") + (is_long ? "LL" : "");
  const a_wide_integer value = value_of_integer_constant(constant);
  // With a 32-bit int, the least value becomes `(-2147483647 - 1)`, because 2147483648 alone would
  // already have a wider type. A short's -32768 fits in an int and needs no such form.
  const bool is_least = kind >= ik_int && value < 0 && value == min_integer_value_of_kind(kind);
  const std::string digits =
      is_least ? std::to_string(static_cast<int64_t>(value + 1)) : str_for_integer_constant(constant);
  text_ << (value < 0 ? '(' + digits + suffix + (is_least ? " - 1)" : ")") : digits + suffix);
}

// The offset is in bytes, so it is added to a `char *` before the cast to the constant's type: 8
// bytes into an int array `a` gives `((int *)((char *)&a + 8LL))`.
void a_code_writer::write_address(const a_constant& constant) {
  const auto& address = constant.address;
  text_ << "((";
  types_.write_type(constant.type);
  text_ << ")";
  if (address.offset != 0) text_ << "((char *)";
  switch (address.kind) {
    case abk_routine:
      text_ << names_.name_of(address.routine);
      break;
    case abk_variable:
      text_ << "&" << names_.name_of(address.variable);
      break;
    case abk_constant:
      // A string literal becomes a pointer by itself, as a routine's name does. With `&` it would
      // be a pointer to the whole array.
      if (address.constant->kind != ck_string) text_ << "&";
      write_constant(address.constant);
      break;
    case abk_label:
      text_ << "&&" << names_.name_of(address.label);
      break;
  }
  if (address.offset != 0)
    text_ << " + " << std::to_string(address.offset) + "LL"
          << ")";
  text_ << ")";
}

// A string is written at its full length here, since no array limits it. A pointer to member is a
// plain number.
void a_code_writer::write_constant(const a_constant* constant) {
  check_stack();
  switch (constant->kind) {
    case ck_integer:
      return write_integer(*constant, constant->type);
    case ck_float:
      text_ << float_text(constant->float_value, f_skip_typerefs(constant->type)->float_kind);
      return;
    case ck_string:
      text_ << string_literal(*constant, constant->length);
      return;
    case ck_address:
      return write_address(*constant);
    case ck_ptr_to_member:
      text_ << std::to_string(member_address_value(*constant->member_address));
      return;
    default:
      return write_compound_literal(constant, constant->type);
  }
}

void a_code_writer::write_compound_literal(const a_constant* constant, const a_type* type) {
  text_ << "((";
  types_.write_type(type);
  text_ << ")";
  // An aggregate for a struct, array or vector gets its braces from `write_members`. Another
  // constant, such as a string for a char array, gets them here.
  const bool has_braces = constant->kind == ck_aggregate;
  if (!has_braces) text_ << "{";
  write_initializer(constant, type);
  text_ << (has_braces ? ")" : "})");
}

void a_code_writer::write_initializer(const a_constant* constant, const a_type* type) {
  check_stack();
  const bool is_aggregate = is_aggregate_or_union_type(type) || is_vector_type(type);
  // The array's size limits the string: `char a[3] = "abc"` has 4 bytes of text but room for 3, so
  // the final zero isn't reached. An incomplete array takes the whole string. For a pointer the
  // string is an ordinary constant instead.
  if (constant->kind == ck_string && is_array_type(type)) {
    text_ << string_literal(*constant,
                            is_incomplete_array_type(type) ? constant->length : size_of_type(type));
  } else if (constant->kind != ck_aggregate) {
    write_constant(constant);
  } else if (is_aggregate) {
    // Typerefs are skipped because `write_members` reads the fields, the element type and the size
    // directly.
    write_members(constant->first_constant, f_skip_typerefs(type));
  } else if (constant->first_constant) {  // a scalar in braces
    write_initializer(constant->first_constant, type);
  } else {
    // Empty braces around a scalar mean zero.
    text_ << "0";
  }
}

// What isn't mentioned is zero.
void a_code_writer::write_members(const a_constant* first, const a_type* type) {
  text_ << "{";
  std::string_view separator = "";
  a_targ_size_t index = 0;
  const a_field* field = next_initializable_field(type->field_list);
  for (const a_constant* member : each(first)) {
    // A designator writes nothing itself; it only moves on to the field that the next value
    // belongs to.
    if (member->kind == ck_designator) {
      field = member->field;
      continue;
    }
    const bool is_repeated = member->kind == ck_init_repeat;
    const a_targ_size_t count = is_repeated ? member->count : 1;
    const a_constant* value = is_repeated ? member->constant : member;
    if (!is_class_struct_union_type(type)) {
      text_ << std::exchange(separator, ", ");
      // Uses GNU C's range designator: a value repeated 3 times from index 2 gives `[2 ... 4] = `
      // once, and the next element has index 5.
      if (count > 1) text_ << "[" << index << " ... " << index + count - 1 << "] = ";
      write_initializer(value, type->element_type);
      index += count;
    } else if (field) {
      // Such a field gets no text but still uses up its value, so that later values stay with
      // their own fields. Naming each field makes the gap harmless.
      if (!is_found_by_offset(field)) {
        text_ << std::exchange(separator, ", ") << "." << names_.name_of(field) << " = ";
        write_initializer(value, field->type);
      }
      field = next_initializable_field(field->next);
    }
  }
  // C before C23 doesn't allow empty braces, so an object without any written member gets `{0}`. A
  // type of size zero has nothing that the 0 could initialize.
  if (separator.empty() && type->size != 0) text_ << "0";
  text_ << "}";
}

}  // namespace fe
