// The machine that the program runs on: little-endian, with OpenCL's sizes. Only the size of pointers varies.
#pragma once

#include "frontend/il/il_def.h"

namespace fe {

inline constexpr int targ_char_bit = 8;
inline constexpr an_integer_kind plain_char_int_kind = ik_char;
inline constexpr an_integer_kind targ_bool_int_kind = ik_int;
inline constexpr an_integer_kind targ_wchar_t_int_kind = ik_int;
inline constexpr an_integer_kind targ_char16_t_int_kind = ik_unsigned_short;
inline constexpr an_integer_kind targ_char32_t_int_kind = ik_unsigned_int;
inline constexpr an_integer_kind targ_intmax_kind = ik_long_long;
inline constexpr an_integer_kind targ_uintmax_kind = ik_unsigned_long_long;
inline constexpr a_targ_size_t targ_size_t_max = 0xffffffff;  // the largest object, on every target
inline constexpr an_alignment targ_maximum_pack_alignment = 128;
inline constexpr an_alignment targ_maximum_intrinsic_alignment = 16;

// In bytes, by a_character_kind.
inline constexpr a_targ_size_t character_size[] = {1, 4, 2, 4};

inline thread_local bool targ_has_signed_chars = true;
inline thread_local bool targ_plain_int_bit_field_is_unsigned = false;
inline thread_local bool is_64bit_target = false;
inline thread_local a_targ_size_t targ_sizeof_pointer = 4;  // pointers and longs are aligned to their size
inline thread_local a_targ_size_t targ_sizeof_long = 8;
inline thread_local an_integer_kind targ_size_t_int_kind = ik_unsigned_int;
inline thread_local an_integer_kind targ_ptrdiff_t_int_kind = ik_int;

// Sets the variables above but the first two. Outside OpenCL a long is as wide as a pointer.
inline void select_target(bool is_64bit, bool is_opencl) {
  is_64bit_target = is_64bit;
  targ_sizeof_pointer = is_64bit ? 8 : 4;
  targ_sizeof_long = is_opencl ? 8 : targ_sizeof_pointer;
  targ_size_t_int_kind = is_64bit ? ik_unsigned_long : ik_unsigned_int;
  targ_ptrdiff_t_int_kind = is_64bit ? ik_long : ik_int;
}

}  // namespace fe
