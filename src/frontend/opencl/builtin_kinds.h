// What a predeclared routine's `builtin_function_kind` tells.
#pragma once

#include <cstdint>

namespace fe {

enum a_builtin_function_kind : uint16_t {
  bfk_none,

  // Those of GNU C. The first look at their operands otherwise than a call does.
  bfk_choose_expr,
  bfk_classify_type,
  bfk_constant_p,
  bfk_va_start,
  bfk_varargs_start,
  bfk_va_arg,
  bfk_va_end,
  bfk_va_copy,
  // Of constants they are constants.
  bfk_builtin_abs,
  bfk_builtin_clz,
  bfk_builtin_ctz,
  bfk_builtin_ffs,
  bfk_builtin_parity,
  bfk_builtin_popcount,
  bfk_builtin_inf,
  bfk_builtin_nan,
  bfk_builtin_pow,
  bfk_builtin_strlen,
  bfk_builtin_isnan,
  bfk_builtin_isinf,
  bfk_builtin_isfinite,
  bfk_builtin_isnormal,
  bfk_builtin_fpclassify,
  bfk_va_arg_pack,
  bfk_expect,
  bfk_builtin_prefetch,
  bfk_llvm_memory_barrier,
  bfk_x86_vector,  // whose names tell them apart

  // Those of OpenCL.
  bfk_as,
  bfk_convert,
  bfk_shufflevector,
  bfk_printf,
  bfk_other,  // a call like any other, of the built-in library or the code generator
};

constexpr bool scans_own_operands(a_builtin_function_kind kind) {
  return kind >= bfk_choose_expr && kind <= bfk_va_copy;
}
constexpr bool is_folded_builtin_kind(a_builtin_function_kind kind) {
  return kind >= bfk_builtin_abs && kind <= bfk_builtin_fpclassify;
}
constexpr bool classifies_floats(a_builtin_function_kind kind) {
  return kind >= bfk_builtin_isnan && kind <= bfk_builtin_fpclassify;
}
constexpr bool is_opencl_builtin_kind(a_builtin_function_kind kind) { return kind >= bfk_as; }

}  // namespace fe
