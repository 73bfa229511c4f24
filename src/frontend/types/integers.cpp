// Sizes and ranges of the integer kinds, and the values of integer constants.
#include "frontend/types/integers.h"

#include <limits>

#include "frontend/types/predicates.h"
#include "frontend/types/target.h"

namespace fe {

bool int_kind_is_signed(an_integer_kind kind) {
  if (kind == ik_char) return targ_has_signed_chars;
  return kind == ik_signed_char || kind == ik_short || kind == ik_int || kind == ik_long ||
         kind == ik_long_long;
}

// Relies on the enumerators being ordered by size, with each unsigned kind closing its group.
a_targ_size_t size_of_integer_kind(an_integer_kind kind) {
  if (kind <= ik_unsigned_char) return 1;
  if (kind <= ik_unsigned_short) return 2;
  if (kind <= ik_unsigned_int) return 4;
  return kind <= ik_unsigned_long ? targ_sizeof_long : 8;
}

int bits_in_integer_kind(an_integer_kind kind) { return targ_char_bit * size_of_integer_kind(kind); }

// A signed kind gives up one bit for the sign: 32 bits yield 2^31 - 1, or 2^32 - 1 if unsigned.
// The wide type is needed for 2^64 - 1.
a_wide_integer max_integer_value_of_kind(an_integer_kind kind) {
  return (a_wide_integer{1} << (bits_in_integer_kind(kind) - int_kind_is_signed(kind))) - 1;
}

a_wide_integer min_integer_value_of_kind(an_integer_kind kind) {
  return int_kind_is_signed(kind) ? -max_integer_value_of_kind(kind) - 1 : 0;
}

bool in_range_for_integer_kind(a_wide_integer value, an_integer_kind kind) {
  return value >= min_integer_value_of_kind(kind) && value <= max_integer_value_of_kind(kind);
}

// The first match wins, so where long has 8 bytes, 64 bits give a long kind and not long long.
// Without a match the result is ik_none.
an_integer_kind int_kind_for_bit_size(a_targ_size_t bits, bool is_signed) {
  for (int index = ik_signed_char; index < ik_none; ++index) {
    const auto kind = an_integer_kind(index);
    if (a_targ_size_t(bits_in_integer_kind(kind)) == bits && int_kind_is_signed(kind) == is_signed)
      return kind;
  }
  return ik_none;
}

// Shifts the kept bits to the top and back, which clears or sign-extends the rest. For 8 bits, 300
// becomes 44 if unsigned, and 200 becomes -56 if signed.
an_integer_value wrap_to_integer_kind(a_wide_integer value, an_integer_kind kind) {
  const int unused_bits = std::numeric_limits<an_integer_value>::digits - bits_in_integer_kind(kind);
  const an_integer_value at_top = static_cast<an_integer_value>(value) << unused_bits;
  return int_kind_is_signed(kind) ? static_cast<int64_t>(at_top) >> unused_bits : at_top >> unused_bits;
}

bool int_constant_is_signed(const a_constant& constant) { return is_signed_integral_type(constant.type); }

a_wide_integer value_of_integer_constant(const a_constant& constant) {
  if (int_constant_is_signed(constant)) return static_cast<int64_t>(constant.integer_value);
  return constant.integer_value;
}

std::string str_for_integer_constant(const a_constant& constant) {
  return int_constant_is_signed(constant) ? std::to_string(static_cast<int64_t>(constant.integer_value))
                                          : std::to_string(constant.integer_value);
}

int cmp_integer_constants(const a_constant& a, const a_constant& b) {
  // Neither 64-bit operand can overflow the wide difference, and mixed signedness compares by
  // value: -1 is below an unsigned 1.
  const a_wide_integer difference = value_of_integer_constant(a) - value_of_integer_constant(b);
  return (difference > 0) - (difference < 0);
}

int bits_required_to_represent_integer_constant(const a_constant& constant) {
  const a_wide_integer value = value_of_integer_constant(constant);
  // Negative values count a sign bit plus the bits of their complement: -8 needs 1 + 3 = 4, and 5
  // needs 3. Zero still takes one.
  int bits = value < 0;
  for (a_wide_integer rest = value < 0 ? ~value : value; rest != 0; rest >>= 1) ++bits;
  return bits ? bits : 1;
}

}  // namespace fe
