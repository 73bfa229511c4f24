// What the options of a run have asked for, with the defaults. The language is always C99 with the GNU
// extensions.
#pragma once

#include <cstdint>

namespace fe {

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

inline thread_local const char* primary_source_file_name = nullptr;

// Language and target.
inline thread_local an_opencl_version kiv_opencl_language_version = opencl_1_2;
inline thread_local a_march_kind marchAction = march_gpu;
inline thread_local an_sse_level kiv_opencl_sse_level = sse_none;
inline thread_local bool kiv_opencl_disable_doubleconstant = false;
inline thread_local bool kiv_opencl_enable_relaxlang = false;
inline thread_local bool kiv_opencl_enable_pvt_space = false;
inline thread_local bool kiv_opencl_enable_support_all_extension = false;
inline thread_local bool kiv_enable_clang = false;
inline thread_local bool kiv_enable_vecsubscript = false;
inline thread_local bool kiv_enable_builtin_table = true;
inline thread_local bool kiv_enable_builtin_lazy = true;
inline thread_local uint32_t default_max_member_alignment = 0;  // 0: no packing

inline bool is_x86_target() { return marchAction == march_x86 || marchAction == march_x86_64; }
inline bool is_64_bit_target() { return marchAction == march_gpu_64 || marchAction == march_x86_64; }

// Preprocessing.
inline thread_local bool trigraphs_allowed = false;
inline thread_local bool alternative_tokens_allowed = true;
inline thread_local bool allow_dollar_in_id_chars = true;
inline thread_local bool check_concatenations = true;
inline thread_local bool restrict_keyword_enabled = true;
inline thread_local bool nonstd_gnu_keywords_enabled = true;
inline thread_local bool do_preprocessing_only = false;
inline thread_local bool generate_pp_output = false;
inline thread_local bool gen_line_info_in_pp_output = false;
inline thread_local bool gen_old_style_line_dirs = false;
inline thread_local bool keep_comments_in_pp_output = false;
inline thread_local bool list_included_files = false;
inline thread_local bool list_makefile_dependencies = false;
inline thread_local bool list_macro_definitions = false;

// Messages.
inline thread_local bool kiv_opencl_enable_werror = false;
inline thread_local bool suppress_used_before_set_warnings = false;
inline thread_local bool report_gnu_extensions = false;
inline thread_local bool display_compilation_time = false;

// What becomes of the IL.
inline thread_local bool suppress_back_end = false;
inline thread_local bool suppress_il_lowering = false;
inline thread_local bool inlining_enabled = true;
inline thread_local bool remove_unneeded_entities = true;

// For the back end.
inline thread_local an_emit_kind emitAction = emit_llvm;
inline thread_local bool kiv_opencl_enable_llvmmeta = false;
inline thread_local bool kiv_opencl_enable_kernelstructabi = false;
inline thread_local bool kiv_opencl_disable_sret_lowering = false;
inline thread_local bool kiv_opencl_enable_debuginfo = false;
inline thread_local bool kiv_opencl_enable_typereflection = false;
inline thread_local bool kiv_opencl_enable_precisefp32 = false;
inline thread_local bool kiv_enable_forcetargetstring = false;
inline thread_local bool kiv_enable_force_restrict_noalias = true;
inline thread_local bool kiv_enable_force_kernel_arg_noalias = false;
inline thread_local bool kiv_hsa_disable_always_inline = false;

}  // namespace fe
