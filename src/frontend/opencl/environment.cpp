// Decides what a program finds declared: by its language version, its device and the extensions it enables.
#include "frontend/opencl/environment.h"

#include <iterator>
#include <string>

#include "frontend/driver/settings.h"
#include "frontend/host/memory.h"
#include "frontend/il/make_types.h"
#include "frontend/opencl/builtins.h"
#include "frontend/opencl/predeclared_types.h"
#include "frontend/opencl/x86_builtins.h"
#include "frontend/preproc/extensions.h"
#include "frontend/preproc/predefined_macros.h"
#include "frontend/symbols/scope_stack.h"
#include "frontend/symbols/symbol_table.h"
#include "frontend/types/predicates.h"
#include "frontend/types/target.h"

namespace fe {
namespace {

using Group = a_builtin_group;

// The name comes first here, whereas enter_predef_macro takes the text first. enter_macro does the
// swap, so tables and braced pairs can read as name, then text.
struct a_predefined_macro {
  std::string_view name;
  std::string_view text;
};

// From opencl_1_0 on.
constexpr a_predefined_macro version_macros[] = {
    {"CL_VERSION_1_0", "100"},
    {"CL_VERSION_1_1", "110"},
    {"CL_VERSION_1_2", "120"},
    {"CL_VERSION_2_0", "200"},
};

void enter_macro(const a_predefined_macro& macro) { enter_predef_macro(macro.text, macro.name); }

void enter_named_address_spaces() {
  // The index doubles as the an_address_space value, so named_address_spaces must stay in the
  // order of that enumeration. A space that isn't enabled is skipped but still takes up its index.
  for (size_t space = 0; space < std::size(named_address_spaces); ++space) {
    if (!named_address_spaces[space].enabled) continue;
    full_enter_symbol(named_address_spaces[space].keyword, sk_named_address_space, file_scope_depth)
        ->address_space = static_cast<an_address_space>(space);
  }
}

void enter_version_macros() {
  // The difference serves as an index into version_macros, so the version constants must be
  // consecutive and the table must have a row for each. For opencl_1_2 it is 2: CL_VERSION_1_0,
  // CL_VERSION_1_1 and CL_VERSION_1_2 get defined, and __OPENCL_VERSION__ is 120. opencl_none must
  // not get this far, which enter_system_specific_predeclared_symbols sees to.
  const int chosen = settings.kiv_opencl_language_version - opencl_1_0;
  for (int version = 0; version <= chosen; ++version) enter_macro(version_macros[version]);
  enter_macro({"__OPENCL_VERSION__", version_macros[chosen].text});
  if (settings.kiv_opencl_language_version >= opencl_1_2)
    enter_macro({"__OPENCL_C_VERSION__", version_macros[chosen].text});
}

// The types of a pointer's size are typedefs, and share the `as_` function of the type that they stand for.
void enter_pointer_sized_reinterpretations() {
  // One test on size_t decides for the signed names too. With a size_t of unsigned long,
  // `as_size_t` expands to `as_ulong` and `as_ptrdiff_t` to `as_long`; otherwise they become
  // `as_uint` and `as_int`.
  const bool is_wide = targ_size_t_int_kind == ik_unsigned_long;
  for (const char* name : {"as_size_t", "as_uintptr_t"})
    enter_macro({name, is_wide ? "as_ulong" : "as_uint"});
  for (const char* name : {"as_ptrdiff_t", "as_intptr_t"})
    enter_macro({name, is_wide ? "as_long" : "as_int"});
}

void enter_language_builtins() {
  // The table and the generated groups are alternatives: just one of the two sources is entered,
  // and the groups after the branch go with either.
  if (settings.kiv_enable_builtin_table) {
    enter_builtin_group(Group::tabled);
  } else {
    enter_builtin_group(Group::generated);
    if (settings.kiv_opencl_language_version == opencl_1_0) enter_builtin_group(Group::generated_1_0);
  }
  enter_builtin_group(Group::image_queries);
  enter_builtin_group(Group::conversions);
  enter_pointer_sized_reinterpretations();
}

void enter_device_builtins() {
  enter_builtin_group(is_x86_target() ? Group::cpu : Group::gpu);
  if (is_x86_target() && settings.kiv_opencl_enable_pvt_space) enter_builtin_group(Group::cpu_private_space);
}

// Types come before the groups of builtins, so that the fields of opencl_basic_types are filled
// when names become known. The default extensions come last, because what they enable builds on
// the types entered here.
void enter_opencl_environment() {
  if (settings.named_address_spaces_enabled) enter_named_address_spaces();
  enter_opencl_basic_typedefs();
  // Earlier versions get these types only along with the 2.0 atomics, whose
  // enter_opencl_ocl20_atomic_types calls the same function.
  if (settings.kiv_opencl_language_version >= opencl_2_0) enter_memory_model_types();
  enter_builtin_group(Group::macros);
  if (!is_cplusplus()) enter_builtin_group(Group::c_words);
  enter_version_macros();
  enter_language_builtins();
  enter_device_builtins();
  opencl_pragma_enable_default();
}

}  // namespace

// The GNU groups, the x86 vector builtins and `__x86_64__` don't depend on OpenCL, so they are
// handled even when the language version is opencl_none.
void enter_system_specific_predeclared_symbols() {
  enter_builtin_group(Group::gnu);
  if (is_gnu()) enter_builtin_group(Group::gnu_language);
  enter_x86_vector_builtins();
  if (settings.marchAction == march_x86_64) enter_macro({"__x86_64__", "1"});
  if (settings.kiv_opencl_language_version != opencl_none) enter_opencl_environment();
}

void enter_opencl_double_vectors_macros() {
  // enter_opencl_basic_typedefs stops at float, so names such as double4 exist only after this
  // call. The scalar needs no typedef, as `double` is a keyword.
  enter_vector_typedefs(float_type(fk_double));
  enter_builtin_group(Group::double_macros);
}

void enter_opencl_ocl20_atomics() {
  // With opencl_none, size_t_type and the fields like it are still null, and
  // enter_opencl_ocl20_atomic_types reads names and targets through them.
  if (settings.kiv_opencl_language_version == opencl_none) return;  // whose types they are made of
  enter_opencl_ocl20_atomic_types();
  enter_macro({"ATOMIC_FLAG_INIT", "false"});
  // With an empty text, `ATOMIC_VAR_INIT(5)` leaves `(5)`, a plain initializer.
  enter_macro({"ATOMIC_VAR_INIT", ""});  // the parentheses of its use stay
  enter_builtin_group(Group::c11_atomics);
}

// Until this runs the sema field is null, and is_opencl_sema answers no for each type. A second
// run would make another hidden struct, and types built on the first one would no longer be
// recognised.
void enter_opencl_semaphore() {
  opencl_basic_types.sema = enter_opaque_type("sema_t");
  enter_builtin_group(Group::semaphore);
}

void enter_opencl_global_int32_base_atomics() { enter_builtin_group(Group::global_int32_base_atomics); }
void enter_opencl_global_int32_extended_atomics() {
  enter_builtin_group(Group::global_int32_extended_atomics);
}
void enter_opencl_local_int32_base_atomics() { enter_builtin_group(Group::local_int32_base_atomics); }
void enter_opencl_local_int32_extended_atomics() { enter_builtin_group(Group::local_int32_extended_atomics); }
void enter_opencl_int64_base_atomics() { enter_builtin_group(Group::int64_base_atomics); }
void enter_opencl_int64_extended_atomics() { enter_builtin_group(Group::int64_extended_atomics); }
void enter_opencl_debug_printf() { enter_builtin_group(Group::printf); }
void enter_opencl_video_builtin() { enter_builtin_group(Group::media_ops); }
void enter_opencl_video_builtin2() { enter_builtin_group(Group::media_ops2); }
// counter32_t and counter64_t are there from enter_opencl_basic_typedefs on, with or without the
// extension, so unlike sema_t they need no type made here.
void enter_opencl_atomic_counter32() { enter_builtin_group(Group::counters32); }
void enter_opencl_atomic_counter64() { enter_builtin_group(Group::counters64); }
void enter_opencl_popcnt_builtin() { enter_builtin_group(Group::popcnt); }
void enter_opencl_region_address_space() { enter_builtin_group(Group::region); }
void enter_opencl_subgroups() { enter_builtin_group(Group::subgroups); }

}  // namespace fe
