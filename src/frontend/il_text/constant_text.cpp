// Writes constants as source text.
#include <charconv>
#include <cstring>

#include "frontend/driver/settings.h"
#include "frontend/host/memory.h"
#include "frontend/il/constants.h"
#include "frontend/il_text/debug_display.h"
#include "frontend/il_text/il_text.h"
#include "frontend/types/compare.h"
#include "frontend/types/floats.h"
#include "frontend/types/integers.h"
#include "frontend/types/layout.h"
#include "frontend/types/target.h"

namespace fe {
namespace {

// Turns a constant of the IL into text that reads like source. form_constant picks the form by the
// constant's kind and is entered again for members of aggregates, repeated values and constants
// whose address is taken. Integers and addresses are first tried as something the source could
// have named, an enumerator, a literal or a part of an object, and fall back to a cast around a
// number or an address. form_lvalue_constant takes the same path but leaves off the address
// prefix. Nothing is kept between calls.
constexpr a_targ_size_t longest_whole_string = 25;  // with its terminator
constexpr a_targ_size_t length_of_cut_string = 21;
constexpr const char* literal_prefixes[] = {"", "L", "u", "U"};

// The buffer holds 64 digits, enough for a 64-bit value in base 2. to_chars writes no terminator,
// so the string is built from the two ends.
std::string digits_of(uint64_t value, int base) {
  char digits[64];
  return {digits, std::to_chars(digits, std::end(digits), value, base).ptr};
}

std::string cast_to(const a_type* type) { return '(' + form_type(type) + ')'; }

// The enumerator of that value, or null.
const a_constant* enumerator_with_value_of(const a_constant& constant, const a_type* type) {
  // Where several enumerators share a value, the first in the list wins.
  for (const a_constant* enumerator : each(type->enum_info.constant_list))
    if (enumerator->integer_value == constant.integer_value) return enumerator;
  return nullptr;
}

// Its scope is that of the enumeration, or the enumeration itself.
std::string enumerator_text(const a_constant& enumerator, const a_type* type) {
  const std::string scopes = type->is_scoped_enum ? form_type(type) + "::"
                                                  : form_enclosing_scopes(type->source_corresp.parent_scope);
  return scopes + form_name(enumerator.source_corresp);
}

// What C++ has a literal or a name for; else empty.
std::string cplusplus_integer_text(const a_constant& constant, const a_type* type) {
  // The order matters: an enumeration is settled here even if no enumerator fits, and the empty
  // result then sends integer_text on to its cast.
  if (type->enum_type) {
    const a_constant* enumerator = enumerator_with_value_of(constant, type);
    return enumerator ? enumerator_text(*enumerator, type) : "";
  }
  if (type->bool_type) return constant.integer_value ? "true" : "false";
  if (!is_character_type(type) || type->character_kind != chk_char) return "";
  // A literal such as 'a' already has type char, so the other character types need the cast to
  // keep theirs: (unsigned char)'a'.
  return (type->int_kind == ik_char ? "" : cast_to(constant.type)) + '\'' +
         form_char(static_cast<char>(constant.integer_value)) + '\'';
}

std::string integer_text(const a_constant& constant) {
  const a_type* type = f_skip_typerefs(constant.type);
  // In C++ a named enumerator goes on to cplusplus_integer_text instead, which puts its scopes
  // before the name.
  if (constant.source_corresp.name && !(is_cplusplus() && type->enum_type))
    return form_name(constant.source_corresp);
  if (type->kind != tk_integer) return cast_to(constant.type) + str_for_integer_constant(constant);
  // The value is written in hexadecimal behind the prefix of its kind: 65 with prefix L gives
  // L'\x41'.
  if (constant.character_kind != chk_char)
    return literal_prefixes[constant.character_kind] + ("'\\x" + digits_of(constant.integer_value, 16)) +
           '\'';
  if (is_cplusplus())
    if (const std::string text = cplusplus_integer_text(constant, type); !text.empty()) return text;
  // No suffix can express an enumeration or a kind below int, hence the cast. Both comparisons
  // rely on the order of the integer kinds. An unsigned long 5 becomes 5ULL, a short 5 becomes
  // (short)5.
  const bool needs_cast = type->enum_type || type->int_kind < ik_int;
  return (needs_cast ? cast_to(constant.type) : "") + str_for_integer_constant(constant) +
         (int_kind_is_signed(type->int_kind) ? "" : "U") + (type->int_kind >= ik_long ? "LL" : "");
}

std::string float_text(long double value, const a_type* type) {
  static constexpr const char* suffixes[fk_none] = {"", "F", "", "L"};
  // The suffix table is indexed by this kind, so its entries must stay in the order of the float
  // kinds. Typerefs are skipped to reach the type that carries the kind.
  const a_float_kind kind = f_skip_typerefs(type)->float_kind;
  return fp_to_string(kind, value) + suffixes[kind];
}

std::string string_text(const a_constant& string) {
  // The stored length is in bytes. Dividing by the width gives characters, which is what both
  // limits and the loop count.
  const a_targ_size_t width = character_size[string.character_kind];
  const a_targ_size_t length = string.length / width;
  const bool is_cut = length > longest_whole_string;
  // The quote must be a std::string, because adding a char to the prefix pointer would move the
  // pointer instead of joining text.
  std::string text = literal_prefixes[string.character_kind] + std::string(1, '"');
  for (a_targ_size_t index = 0; index < (is_cut ? length_of_cut_string : length); ++index) {
    uint32_t character = 0;
    // Copying bytes works at any alignment. The variable is zeroed first because a narrow
    // character fills just a part of it, and the width must not exceed its four bytes.
    std::memcpy(&character, string.value + index * width, width);
    // Only a null in last place is taken as the terminator and dropped. Nulls further in are
    // shown, and an array without a terminator keeps its last character.
    if (character == 0 && index + 1 == length) break;
    text += width == 1 ? form_char(character) : "\\x" + digits_of(character, 16);
  }
  return text + (is_cut ? "...\"" : "\"");
}

// A designator's text already ends in " = ", so no comma follows it: {{{.x = 1, .y = 2}}}. A
// vector names its type in front of the values.
std::string aggregate_text(const a_constant& aggregate) {
  const bool is_vector = is_vector_type(aggregate.type);
  std::string text = is_vector ? "{{" + form_type(aggregate.type) + '(' : "{{{";
  for (const a_constant* member : each(aggregate.first_constant))
    text += form_constant(*member) + (member->next && member->kind != ck_designator ? ", " : "");
  return text + (is_vector ? ")}}" : "}}}");
}

// An object or a part of one, as an lvalue names it.
struct a_designator {
  std::string text;
  const a_type* type;
  a_targ_ptrdiff_t offset;  // what is left to go

  // To the element or field that holds the offset.
  bool step_down() {
    const a_type* bare = f_skip_typerefs(type);
    if (bare->kind == tk_array && size_of_type(bare->element_type) != 0) {
      // With four-byte elements, offset 6 into a gives a[1] with 2 bytes left. The index is not
      // checked against the array's bounds. The test above keeps elements of size zero from
      // causing a division by zero.
      const auto size = static_cast<a_targ_ptrdiff_t>(size_of_type(bare->element_type));
      *this = {text + '[' + std::to_string(offset / size) + ']', bare->element_type, offset % size};
      return true;
    }
    for (const a_field* field : each(bare->field_list)) {
      // For a field that starts after the offset the unsigned difference wraps to a huge value, so
      // one comparison rejects fields on either side. With four-byte fields at 0 and 4, offset 6
      // gives 6, then 2, and the second is taken. In a union the first field that covers the
      // offset wins.
      const a_targ_size_t within = static_cast<a_targ_size_t>(offset) - field->offset;
      if (field->is_bit_field || within >= size_of_type(field->type)) continue;
      // A field without a name adds nothing to the path, so its members appear to belong to the
      // object around it.
      const char* name = field->source_corresp.name;
      *this = {name ? text + '.' + name : text, field->type, static_cast<a_targ_ptrdiff_t>(within)};
      return true;
    }
    return false;
  }
};

// Labels must be handled by the caller before this, since the default case reads the address as
// that of another constant.
a_designator addressed_object(const a_constant& pointer) {
  const auto& address = pointer.address;
  switch (address.kind) {
    case abk_routine:
      return {form_qualified_name(address.routine->source_corresp), address.routine->type, address.offset};
    case abk_variable:
      return {form_qualified_name(address.variable->source_corresp), address.variable->type, address.offset};
    default:
      return {form_constant(*address.constant), address.constant->type, address.offset};
  }
}

std::string plus(a_targ_ptrdiff_t offset) {
  // A negative number brings its own sign: 3 gives " + 3" and -3 gives " -3".
  return offset == 0 ? "" : (offset > 0 ? " + " : " ") + std::to_string(offset);
}

const char* prefix_of_address(const a_type* type) {
  // References are told in words, since no operator yields one. The rvalue test comes first so
  // that it is not hidden by the general one.
  type = f_skip_typerefs(type);
  return type->is_rvalue_reference ? "rvalue reference to " : type->is_reference ? "reference to " : "&";
}

std::string address_text(const a_constant& pointer, bool as_lvalue = false) {
  if (pointer.address.kind == abk_label) return "&&" + form_name(pointer.address.label->source_corresp);
  const a_designator object = addressed_object(pointer);
  if (is_ptr_or_ref_type(pointer.type)) {
    const auto is_pointee = [&](const a_type* type) {
      return f_identical_types(type, type_pointed_to(pointer.type), TCF_IGNORE_QUALIFIERS);
    };
    // The search works on a copy, as the fallback below needs the whole object and its full
    // offset.
    a_designator part = object;
    do {
      // The outermost part of the right type with no offset left is chosen. Functions go without a
      // prefix, as their name alone converts to a pointer.
      if (part.offset == 0 && is_pointee(part.type))
        return (as_lvalue || is_function_type(part.type) ? "" : prefix_of_address(pointer.type)) + part.text;
      // An array decays to a pointer to its elements, so an int pointer 8 bytes into an array a of
      // four-byte ints reads a + 2.
      if (is_array_type(part.type) && is_pointee(array_element_type(part.type))) {
        const auto size = static_cast<a_targ_ptrdiff_t>(size_of_type(array_element_type(part.type)));
        if (size != 0 && part.offset % size == 0) return part.text + plus(part.offset / size);
      }
    } while (part.step_down());
  }
  // No part has the pointee's type, so the address is built from bytes: (T *)((char *)&x + 6), or
  // just (T *)&x at offset 0.
  const std::string start = '&' + object.text;
  return cast_to(pointer.type) +
         (object.offset == 0 ? start : "((char *)" + start + plus(object.offset) + ')');
}

std::string member_address_text(const a_member_address& member) {
  if (member.field) return '&' + form_qualified_name(member.field->source_corresp);
  return member.routine ? '&' + form_qualified_name(member.routine->source_corresp) : "0";
}

}  // namespace

std::string form_char(char character) {
  constexpr std::string_view escaped = "'\"\\\a\b\t\n\v\f\r";
  constexpr std::string_view letters = "'\"\\abtnvfr";
  // The two strings run in parallel: the position of a character in the first is that of its
  // escape letter in the second.
  if (const size_t index = escaped.find(character); index != escaped.npos) return {'\\', letters[index]};
  if (character >= ' ' && character <= '~') return {character};
  // The cast keeps characters above 127 from being widened as negative numbers. Padding to three
  // digits stops a digit that follows from joining the escape: 27 becomes \033.
  const std::string octal = digits_of(static_cast<unsigned char>(character), 8);
  return '\\' + std::string(3 - octal.size(), '0') + octal;
}

std::string form_lvalue_constant(const a_constant& reference) {
  return reference.kind == ck_address ? address_text(reference, true) : form_constant(reference);
}

std::string form_constant(const a_constant& constant) {
  // Nested constants recurse through here, so the depth depends on the input.
  check_stack();
  switch (constant.kind) {
    case ck_integer:
      return integer_text(constant);
    case ck_string:
      return string_text(constant);
    case ck_float:
      return '(' + float_text(constant.float_value, constant.type) + ')';
    case ck_imaginary:
      return '(' + float_text(constant.float_value, constant.type) + "*__I__)";
    case ck_complex:
      return '(' + float_text(constant.complex_value->real, constant.type) + " + " +
             float_text(constant.complex_value->imag, constant.type) + "i)";
    case ck_address:
      return address_text(constant);
    case ck_dynamic_init:
      return "dynamic-init: " + db_dynamic_initializer(constant.dynamic_init);
    case ck_aggregate:
      return aggregate_text(constant);
    case ck_init_repeat:
      return '<' + std::to_string(constant.count) + " repetitions of " + form_constant(*constant.constant) +
             '>';
    case ck_designator:
      return '.' + form_name(constant.field->source_corresp) + " = ";
    case ck_ptr_to_member:
      return member_address_text(*constant.member_address);
    case ck_template_param:
      return constant.source_corresp.name ? constant.source_corresp.name : "...";
    case ck_error:
      break;
  }
  return "<error-constant>";
}

}  // namespace fe
