// What the options of a run have asked for, with the defaults: a record with a field for each row of
// settings.def. The language is GNU C99 or GNU C++ unless they ask for another.
#pragma once

#include <cstdint>
#include <optional>
#include <string_view>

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

// Which instances of templates are made that the source doesn't ask for.
enum an_instantiation_mode : int { tim_none, tim_all, tim_used, tim_local };

// Where the virtual function tables go that no function decides about.
enum a_vtbl_definition : int { vtbl_where_used, vtbl_elsewhere, vtbl_here };

struct a_settings {
#define SETTING(type, name, value) type name = value;
#define LANGUAGE_SETTING(name, value, option) bool name = false;
#define DERIVED_SETTING(name, value) bool name = false;
#include "frontend/driver/settings.def"
};

// As a copy of a constant, the settings need no initialisation that each use would have to look after.
inline constexpr a_settings default_settings;
inline thread_local a_settings settings = default_settings;

inline bool is_cplusplus() { return settings.C_dialect == C_dialect_cplusplus; }
// GNU C or GNU C++.
inline bool is_gnu() { return settings.gcc_mode || settings.gpp_mode; }
inline bool is_cfront() { return settings.cfront_2_1_mode || settings.cfront_3_0_mode; }
// What Microsoft's compiler has had since the version, and the others always.
inline bool is_microsoft_since(uint64_t version) {
  return !settings.microsoft_mode || settings.microsoft_version >= version;
}
// What only Microsoft's C++ has had since the version.
inline bool has_microsoft_of(uint64_t version) {
  return settings.microsoft_mode && is_cplusplus() && settings.microsoft_version >= version;
}
inline bool exceptions_are_enabled() { return settings.exceptions_enabled; }
// Otherwise, arrays take what `operator new` gives.
inline bool has_array_new_and_delete() {
  return settings.array_new_and_delete_enabled || settings.kiv_opencl_language_version != opencl_none;
}
// C++ without the habits of any compiler.
inline bool is_plain_cplusplus() {
  return is_cplusplus() && !settings.strict_ansi_mode && !settings.microsoft_mode && !settings.gpp_mode &&
         !is_cfront();
}
inline bool is_x86_target() {
  return settings.marchAction == march_x86 || settings.marchAction == march_x86_64;
}
inline bool is_64_bit_target() {
  return settings.marchAction == march_gpu_64 || settings.marchAction == march_x86_64;
}

}  // namespace fe
