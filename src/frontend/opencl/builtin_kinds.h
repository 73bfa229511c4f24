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

  // Those of OpenCL.
  bfk_as,
  bfk_convert,
  bfk_shufflevector,
  bfk_printf,
  bfk_other,  // a call like any other, of the built-in library or the code generator
};

constexpr bool is_opencl_builtin_kind(a_builtin_function_kind kind) { return kind >= bfk_as; }

}  // namespace fe
