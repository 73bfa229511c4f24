// Sets, compares, shares and copies constants.
//
// A constant is built in a record on the stack and then entered into the IL. Shared ones are never changed
// or chained.
#pragma once

#include <string_view>

#include "frontend/il/il_def.h"

namespace fe {

// The value is brought into the range of the kind.
void set_integer_constant(a_constant& constant, an_integer_value value, an_integer_kind kind);
// For any real, integer or pointer type, whose typedefs are kept.
void set_integer_constant(a_constant& constant, an_integer_value value, a_type* type);
void set_float_constant(a_constant& constant, long double value, a_type* type);  // rounds
void set_error_constant(a_constant& constant);
// For a vector, array, struct or union an empty aggregate.
void make_zero_of_proper_type(a_type* type, a_constant& constant);

void set_constant_address_constant(a_constant* target, a_constant& constant);
void set_variable_address_constant(a_variable* variable, a_constant& constant, bool mark_taken);
void set_routine_address_constant(a_routine* routine, a_constant& constant, bool mark_taken);
void set_label_address_constant(a_label* label, a_constant& constant);

// The member must be unshared.
void append_to_aggregate(a_constant& aggregate, a_constant* member);

// What a pointer to a data member is at run time.
a_targ_ptrdiff_t member_address_value(const a_member_address& member);

// The routine, variable, constant or label that a ck_address is based on; null for other kinds.
const void* addressed_entity(const a_constant& constant);

a_constant* make_string_constant(std::string_view text);
inline bool is_ordinary_string_constant(const a_constant& constant) {
  return constant.kind == ck_string && constant.character_kind == chk_char;
}
bool is_address_of_string_constant(const a_constant& constant);

// An arithmetic zero that wasn't cast.
bool is_zero_constant(const a_constant& constant);

// Equal values of compatible types.
bool eq_constants(const a_constant& a, const a_constant& b);

a_constant* alloc_shareable_constant(const a_constant& constant);
a_constant* alloc_unshared_constant(const a_constant& constant);  // flat, and without a name
a_constant* alloc_error_constant();

}  // namespace fe
