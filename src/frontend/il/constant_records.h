// The records of compile-time values.
#pragma once

#include <cstring>

#include "frontend/il/type_records.h"

namespace fe {

enum a_constant_kind : uint8_t {
  ck_error,
  ck_integer,  // also of pointer type, as in `(int*)0`
  ck_string,
  ck_float,
  ck_complex,
  ck_imaginary,
  ck_address,
  ck_dynamic_init,  // a member of an aggregate that is computed at run time
  ck_aggregate,     // of an array, struct, union or vector
  ck_init_repeat,
  ck_designator,
  ck_ptr_to_member,
  ck_template_param,  // a value that only an instance of a template knows
};

enum an_address_base_kind : uint8_t { abk_routine, abk_variable, abk_constant, abk_label };

// Extended to 64 bits by the signedness of its type.
using an_integer_value = uint64_t;

// A value of any float kind, already rounded to that kind. It is kept as bytes because regions align to 8.
class a_float_value {
 public:
  constexpr a_float_value() = default;
  a_float_value(long double value) { std::memcpy(bytes_, &value, sizeof value); }

  operator long double() const {
    long double value;
    std::memcpy(&value, bytes_, sizeof value);
    return value;
  }

 private:
  unsigned char bytes_[sizeof(long double)] = {};
};

struct an_internal_complex_value {
  a_float_value real;
  a_float_value imag;
};

// A pointer to a member; without a member it is null.
struct a_member_address {
  a_field* field = nullptr;
  a_routine* routine = nullptr;  // instead
  a_targ_ptrdiff_t offset = 0;   // from an object of the pointer's class to the member's own class
};

// The value of an expression in a template's pattern is that of a type, by its text.
using a_template_param_value = a_template_param_type;

struct a_constant {
  a_source_correspondence source_corresp;  // only enumerators have a name
  a_constant* next = nullptr;              // the next enumerator, or member of an aggregate
  a_type* type = nullptr;
  a_constant_kind kind = ck_error;
  a_character_kind character_kind = chk_char;
  bool implicit_cast = false;  // `type` isn't the one that the value had by itself
  bool explicit_cast_applied = false;
  bool non_arithmetic = false;  // written in octal or hexadecimal, or the result of a bit operation
  bool is_simple_zero = false;  // written "0"
  bool from_undefined_preproc_id = false;

  an_integer_value integer_value = 0;  // ck_integer
  a_float_value float_value;           // ck_float, ck_imaginary
  union {
    an_internal_complex_value* complex_value = nullptr;  // ck_complex
    a_member_address* member_address;                    // ck_ptr_to_member
    a_template_param_value* template_param;              // ck_template_param
  };
  a_dynamic_init* dynamic_init = nullptr;  // ck_dynamic_init

  // ck_string
  a_targ_size_t length = 0;  // in bytes, with the terminator
  char* value = nullptr;

  // ck_address
  struct {
    an_address_base_kind kind = abk_variable;
    union {
      a_variable* variable = nullptr;
      a_routine* routine;
      a_constant* constant;
      a_label* label;
    };
    a_targ_ptrdiff_t offset = 0;  // in bytes
  } address;

  // ck_aggregate: the members in order; those missing at the end are zero.
  a_constant* first_constant = nullptr;
  a_constant* last_constant = nullptr;

  // ck_init_repeat
  a_constant* constant = nullptr;
  a_targ_size_t count = 0;

  // ck_designator: the member of a union that the next constant is for.
  a_field* field = nullptr;
};

}  // namespace fe
