// When two types are the same, compatible or interchangeable, and what their composite is.
#pragma once

#include "frontend/il/il_def.h"

namespace fe {

using a_type_compare_flags = unsigned;
inline constexpr a_type_compare_flags TCF_NONE = 0;
inline constexpr a_type_compare_flags TCF_ERROR_MATCHES_ALL = 0x1;  // compatibility only
inline constexpr a_type_compare_flags TCF_IGNORE_QUALIFIERS = 0x2;  // at the top, with the address space
inline constexpr a_type_compare_flags TCF_IGNORE_CALLING_CONVENTION = 0x4;  // at the top
inline constexpr a_type_compare_flags TCF_NO_DEFAULT_PROMOTION = 0x8;  // against a type without prototype
inline constexpr a_type_compare_flags TCF_IGNORE_RETURN_QUALIFIERS = 0x10;

bool f_identical_types(const a_type* a, const a_type* b, a_type_compare_flags flags = TCF_NONE);

// Identical, and a cast wouldn't even change the enumeration that an int belongs to.
bool cast_identical_types(const a_type* a, const a_type* b);

bool f_types_are_compatible(const a_type* a, const a_type* b, a_type_compare_flags flags = TCF_NONE);
bool param_types_are_compatible(const a_type* function_a, const a_type* function_b,
                                a_type_compare_flags flags = TCF_NONE);
// So that no call could tell two overloads apart.
bool param_types_are_identical(const a_type* function_a, const a_type* function_b);

// Passed alike as arguments.
bool interchangeable_types(const a_type* a, const a_type* b);
bool integral_types_the_same_except_for_signedness(const a_type* a, const a_type* b);

// Of two compatible types.
a_type* composite_type(a_type* a, a_type* b);

}  // namespace fe
