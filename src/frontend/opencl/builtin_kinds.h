// What a predeclared routine's `builtin_function_kind` tells.
#pragma once

#include <cstdint>

namespace fe {

enum a_builtin_function_kind : uint16_t {
  bfk_none,

  // Those of GNU C. The routine's name tells the x86 vector builtins apart.
  bfk_expect,
  bfk_builtin_popcount,
  bfk_builtin_prefetch,
  bfk_llvm_memory_barrier,
  bfk_x86_vector,

  // Those of OpenCL, by family. Calls of overloaded builtins need only the first two and the special ones
  // at the end; the families guide the call of a generic routine, when overloading is switched off.
  bfk_as = 450,
  bfk_convert,
  bfk_float1,
  bfk_float2,
  bfk_float_int,
  bfk_fmax_fmin,
  bfk_float_int_pointer,
  bfk_float_float_pointer,
  bfk_float3,
  bfk_remquo,
  bfk_integer1,
  bfk_abs,
  bfk_nan,
  bfk_any_all,
  bfk_integer2,
  bfk_abs_diff,
  bfk_upsample,
  bfk_mul24,
  bfk_integer3,
  bfk_mad24,
  bfk_step,
  bfk_smoothstep,
  bfk_select,
  bfk_max_min,
  bfk_clamp_bitselect,
  bfk_shuffle,
  bfk_shuffle2,
  bfk_shufflevector,
  bfk_video1_1,
  bfk_video1_3,
  bfk_video2_3,
  bfk_atomic1,  // by the number of arguments
  bfk_atomic2,
  bfk_atomic3,
  bfk_atomic4,
  bfk_atomic5,
  bfk_atomic6,
  bfk_atomic_init,
  bfk_image_read,
  bfk_image_write,
  bfk_image_get,
  bfk_async_copy,
  bfk_async_strided_copy,
  bfk_prefetch,
  bfk_load,
  bfk_half_load,
  bfk_store,
  bfk_half_store,
  bfk_printf,
  bfk_image_other,
  bfk_misc,
  bfk_other,
  bfk_tabled,  // whatever the family: it is never resolved by its kind
};

constexpr bool is_opencl_builtin_kind(int kind) { return kind >= bfk_as && kind <= bfk_tabled; }

}  // namespace fe
