// The target's floating values. Each is held as a long double that is exactly a value of its kind.
//
// Every result is rounded once, to nearest, whatever the locale; the run's thread has the default rounding
// mode.
#pragma once

#include <string>
#include <string_view>

#include "frontend/driver/settings.h"
#include "frontend/il/il_def.h"

namespace fe {

struct a_float_result {
  long double value = 0;
  bool overflow = false;   // became infinite
  bool underflow = false;  // became zero
  bool inexact = false;

  // GNU's compilers take an infinity for what is too large.
  bool is_out_of_range() const { return underflow || (overflow && !is_gnu()); }
};

a_float_result fp_change_kind(long double value, a_float_kind kind);

// A decimal or hexadecimal literal without its suffix.
a_float_result fp_string_to_float(a_float_kind kind, std::string_view text);

// `op` is eok_add, eok_subtract, eok_multiply or eok_divide.
a_float_result fp_operation(an_expr_operator_kind op, a_float_kind kind, long double left, long double right);

// Tells the two zeros apart, and takes a NaN for equal to itself.
bool fp_same_representation(long double a, long double b);

std::string fp_to_string(a_float_kind kind, long double value);

}  // namespace fe
