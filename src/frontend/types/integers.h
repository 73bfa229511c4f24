// The target's integers.
#pragma once

#include <string>

#include "frontend/il/il_def.h"

namespace fe {

// Holds every value of every kind exactly, and every sum or difference of two.
using a_wide_integer = __int128;

bool int_kind_is_signed(an_integer_kind kind);
a_targ_size_t size_of_integer_kind(an_integer_kind kind);  // also its alignment
int bits_in_integer_kind(an_integer_kind kind);
a_wide_integer min_integer_value_of_kind(an_integer_kind kind);
a_wide_integer max_integer_value_of_kind(an_integer_kind kind);
bool in_range_for_integer_kind(a_wide_integer value, an_integer_kind kind);

// Never plain char; ik_none if there is no such kind.
an_integer_kind int_kind_for_bit_size(a_targ_size_t bits, bool is_signed);

// The low bits of the value, extended as the kind demands.
an_integer_value wrap_to_integer_kind(a_wide_integer value, an_integer_kind kind);

// For a ck_integer; one of pointer type is unsigned.
bool int_constant_is_signed(const a_constant& constant);
a_wide_integer value_of_integer_constant(const a_constant& constant);
std::string str_for_integer_constant(const a_constant& constant);
int cmp_integer_constants(const a_constant& a, const a_constant& b);  // -1, 0 or 1

// With the sign bit of a negative value.
int bits_required_to_represent_integer_constant(const a_constant& constant);

}  // namespace fe
