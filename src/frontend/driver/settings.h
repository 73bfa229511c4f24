// What the options of a run have asked for, with the defaults: a record with a field for each row of
// settings.def. The language is C99 or the C++ of 2003 or 2011, with the GNU extensions.
#pragma once

#include <cstdint>

namespace fe {

enum a_C_dialect : int { C_dialect_ansi, C_dialect_pcc, C_dialect_cplusplus };
enum an_opencl_version : int { opencl_none, opencl_1_0, opencl_1_1, opencl_1_2, opencl_2_0 };
enum a_march_kind : int { march_gpu = 1, march_gpu_64, march_x86, march_x86_64 };
enum an_emit_kind : int { emit_llvm = 1, emit_llvmbc, emit_spir, emit_spirbc };
enum an_sse_level : int {
  sse_none,
  sse_mmx,
  sse_1,
  sse_2,
  sse_3,
  sse_ssse3,
  sse_4_1,
  sse_4_2,
  sse_5,
  sse_avx,
};

// The version of GNU C whose extensions the language has, as major * 10000 + minor * 100 + patch.
inline constexpr int gnu_version = 40400;

struct a_settings {
#define SETTING(type, name, value) type name = value;
#define LANGUAGE_SETTING(name, value, option) bool name = false;
#define DERIVED_SETTING(name, value) bool name = false;
#include "frontend/driver/settings.def"
};

inline thread_local a_settings settings;

inline bool is_cplusplus() { return settings.C_dialect == C_dialect_cplusplus; }
inline bool is_x86_target() {
  return settings.marchAction == march_x86 || settings.marchAction == march_x86_64;
}
inline bool is_64_bit_target() {
  return settings.marchAction == march_gpu_64 || settings.marchAction == march_x86_64;
}

}  // namespace fe
