// What an OpenCL C program may use without declaring it: types, macros and builtin functions.
#pragma once

namespace fe {

struct a_symbol_header;

// Fills the file scope, which has just been pushed, and enables the version's default extensions.
void enter_system_specific_predeclared_symbols();

// What enabling an extension brings. Each may run once.
void enter_opencl_double_vectors_macros();  // a macro that the program has defined already stays
void enter_opencl_global_int32_base_atomics();
void enter_opencl_global_int32_extended_atomics();
void enter_opencl_local_int32_base_atomics();
void enter_opencl_local_int32_extended_atomics();
void enter_opencl_int64_base_atomics();
void enter_opencl_int64_extended_atomics();
void enter_opencl_ocl20_atomics();  // with their types, atomic_init and macros
void enter_opencl_debug_printf();
void enter_opencl_video_builtin();
void enter_opencl_video_builtin2();
void enter_opencl_atomic_counter32();
void enter_opencl_atomic_counter64();
void enter_opencl_popcnt_builtin();
void enter_opencl_region_address_space();
void enter_opencl_semaphore();
void enter_opencl_subgroups();

// Declares, at file scope, all overloads of the builtins that are pending for a name.
void declare_pending_builtins(a_symbol_header* header);

}  // namespace fe
