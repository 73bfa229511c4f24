// OpenCL's extensions: which of them the target has, and which the program has enabled.
#pragma once

#include <string_view>

namespace fe {

struct a_pending_pragma;

inline thread_local bool cl_khr_fp64_enable = false;
inline thread_local bool cl_khr_byte_addressable_store_enable = false;
inline thread_local bool cl_khr_3d_image_writes_enable = false;
inline thread_local bool cl_khr_atomic_counters32_enable = false;
inline thread_local bool cl_khr_atomic_counters64_enable = false;
inline thread_local bool is_image_supported = false;

// The target has the extensions whose names are macros by now, or all if the options say so.
void opencl_record_supported_extension();
// Enables those that the language version has without a pragma.
void opencl_pragma_enable_default();
// Programs call the atom_ functions without the pragma, as other compilers let them. For such a name, which
// nothing declares, this enables the target's extensions that bring them. False for any other name.
bool enable_extensions_for_undeclared(std::string_view name);
void opencl_pragma(const a_pending_pragma& pragma);
bool opencl_pragma_kiv_svm_enabled();

}  // namespace fe
