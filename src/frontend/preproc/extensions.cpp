// The table of the extensions, and `#pragma OPENCL`.
#include "frontend/preproc/extensions.h"

#include <algorithm>
#include <array>
#include <utility>

#include "frontend/driver/settings.h"
#include "frontend/host/debug.h"
#include "frontend/opencl/environment.h"
#include "frontend/preproc/macros.h"
#include "frontend/preproc/pragmas.h"
#include "frontend/preproc/predefined_macros.h"
#include "frontend/symbols/symbol_table.h"

namespace fe {
namespace {

// Both fp64 rows of the table lead here. If "double" is a keyword by now, nothing is entered a
// second time.
void enter_double_precision() {
  if (find_keyword_symbol(find_symbol_header("double"))) return;
  enter_keyword(tok_double, "double");
  enter_predef_macro("2", "DBL_RADIX");
  enter_opencl_double_vectors_macros();
}

// The flags are thread-local, so that a table can't hold their addresses.
using a_flag_setter = void (*)(bool);
void set_fp64(bool on) { cl_khr_fp64_enable = on; }
void set_3d_image_writes(bool on) { cl_khr_3d_image_writes_enable = on; }
void set_counters32(bool on) { cl_khr_atomic_counters32_enable = on; }
void set_counters64(bool on) { cl_khr_atomic_counters64_enable = on; }
// From OpenCL 1.1 on the language has them, whatever a pragma says.
void set_byte_stores(bool on) {
  cl_khr_byte_addressable_store_enable = on || settings.kiv_opencl_language_version >= opencl_1_1;
}

// has_version refuses this value before it compares, so a row that leaves a version out is never
// enabled through it.
constexpr an_opencl_version never = opencl_none;

struct an_extension {
  std::string_view name;
  void (*enable_hook)() = nullptr;  // declares what it brings
  a_flag_setter set_flag = nullptr;
  an_opencl_version default_version = never;  // from which it is supported and enabled on every target
  an_opencl_version core_version = never;     // from which it is enabled where it is supported
};

// A row's index is also the index of its state, so rows may be moved or added without other
// changes. Two names for the same thing, such as cl_khr_fp64 and cl_kiv_fp64, name the same hook,
// and enable relies on that. The names must be literals, because the debug output prints them up
// to their terminating null.
constexpr an_extension extensions[] = {
    {"cl_khr_fp64", enter_double_precision, set_fp64, never, opencl_1_2},
    {"cl_kiv_fp64", enter_double_precision, set_fp64},
    {"cl_khr_byte_addressable_store", nullptr, set_byte_stores, opencl_1_1},
    {"cl_khr_global_int32_base_atomics", enter_opencl_global_int32_base_atomics},
    {"cl_khr_global_int32_extended_atomics", enter_opencl_global_int32_extended_atomics},
    {"cl_khr_local_int32_base_atomics", enter_opencl_local_int32_base_atomics},
    {"cl_khr_local_int32_extended_atomics", enter_opencl_local_int32_extended_atomics},
    {"cl_khr_int64_base_atomics", enter_opencl_int64_base_atomics},
    {"cl_khr_int64_extended_atomics", enter_opencl_int64_extended_atomics},
    {"cl_khr_3d_image_writes", nullptr, set_3d_image_writes},
    {"cl_kiv_c11_atomics", enter_opencl_ocl20_atomics, nullptr, opencl_2_0},
    {"cl_kiv_printf", enter_opencl_debug_printf, nullptr, opencl_1_2},
    {"cl_kiv_media_ops", enter_opencl_video_builtin, nullptr, opencl_1_2},
    {"cl_kiv_media_ops2", enter_opencl_video_builtin2},
    {"cl_kiv_atomic_counters32", enter_opencl_atomic_counter32, set_counters32},
    {"cl_ext_atomic_counters_32", enter_opencl_atomic_counter32, set_counters32},
    {"cl_kiv_atomic_counters64", enter_opencl_atomic_counter64, set_counters64},
    {"cl_ext_atomic_counters_64", enter_opencl_atomic_counter64, set_counters64},
    {"cl_kiv_popcnt", enter_opencl_popcnt_builtin},
    {"cl_kiv_region_address_space", enter_opencl_region_address_space},
    {"cl_kiv_semaphore", enter_opencl_semaphore},
    {"cl_kiv_vec3", nullptr, nullptr, never, opencl_1_1},
    {"cl_khr_subgroups", enter_opencl_subgroups},
    {"cl_kiv_svm"},
};

// Disabling clears only `enabled`. What the hook has declared stays, so `hook_done` is never taken
// back, and enabling again merely sets the flag.
struct an_extension_state {
  bool supported = false;
  bool enabled = false;
  bool hook_done = false;
};
thread_local std::array<an_extension_state, std::size(extensions)> states{};

// The index comes from the address, so the argument must be an element of the table itself; a copy
// of a row would give a meaningless index.
an_extension_state& state_of(const an_extension& extension) { return states[&extension - extensions]; }

// With language version 2.0, a row with opencl_1_2 passes and one with `never` doesn't.
bool has_version(an_opencl_version version) {
  return version != never && settings.kiv_opencl_language_version >= version;
}

const an_extension* find_supported_extension(std::string_view name) {
  for (const an_extension& extension : extensions) {
    if (extension.name == name && state_of(extension).supported) return &extension;
  }
  return nullptr;
}

// May be called repeatedly: the hook runs at most once, while the state and the flag are set each
// time.
void enable(const an_extension& extension) {
  if (extension.enable_hook && !state_of(extension).hook_done) {
    // Marks every row with this hook, not only this one. After cl_khr_fp64, enabling cl_kiv_fp64
    // doesn't run enter_double_precision again.
    for (const an_extension& other : extensions)
      state_of(other).hook_done |= other.enable_hook == extension.enable_hook;
    extension.enable_hook();
  }
  state_of(extension).enabled = true;
  if (extension.set_flag) extension.set_flag(true);
}

// Picks the four int32 rows and the two int64 rows. cl_kiv_c11_atomics also ends in "_atomics" but
// has another prefix, so it is left out.
bool has_atomics(const an_extension& extension) {
  return extension.name.substr(0, 7) == "cl_khr_" && extension.name.find("_atomics") != extension.name.npos;
}

// They share their names, so that one alone would hide what the others have.
void enable_atomics() {
  for (const an_extension& extension : extensions)
    if (has_atomics(extension) && state_of(extension).supported) enable(extension);
}

// The flag is cleared only if this very extension was on. Disabling cl_kiv_fp64, which was never
// enabled, therefore leaves the flag that cl_khr_fp64 has set.
void disable(const an_extension& extension) {
  if (std::exchange(state_of(extension).enabled, false) && extension.set_flag) extension.set_flag(false);
}

// Returns false so that a reader can report and give up in one statement. The default position is
// evaluated at each call and is that of the token current then.
bool fail(an_error_code message, a_source_position position = pos_curr_token) {
  pos_diagnostic(message, position);
  return false;
}

// "all" is tested first, because it is no row of the table and would otherwise be reported as
// unrecognized.
void disable_by_pragma(const an_extension* extension, const a_locator& name) {
  if (name.header->text() == "all") {
    std::for_each(std::begin(extensions), std::end(extensions), disable);
  } else if (!extension) {
    pos_diagnostic(ec_opencl_unrecognized_extension_ignore, name.position);
  } else if (!has_version(extension->core_version)) {
    disable(*extension);
  }
}

// name ":" ( "enable" | "disable" )
bool read_extension_behaviour() {
  if (curr_token != tok_identifier) return fail(ec_exp_identifier);
  // Kept before get_token moves on, since the name is needed again once the behaviour is known.
  const a_locator name = locator_for_curr_id;
  const an_extension* extension = find_supported_extension(name.header->text());
  if (extension && has_version(extension->core_version)) diagnostic(ec_opencl_extension_enabled_in_core);
  get_token();
  if (!loop_token(tok_colon)) return fail(ec_exp_colon);

  if (loop_identifier("disable")) {
    disable_by_pragma(extension, name);
    return true;
  }
  if (!loop_identifier("enable"))
    return fail(curr_token == tok_identifier ? ec_bad_token : ec_exp_identifier);
  // "all" ends here too: it can be disabled, but it is no extension that could be enabled.
  if (!extension) {
    const bool is_half = name.header->text() == "cl_khr_f16";
    return fail(is_half ? ec_opencl_f16_not_supported : ec_opencl_unrecognized_extension_enable,
                name.position);
  }
  enable(*extension);
  // From 1.1 on, one atomics extension brings in all the others that the target supports. In 1.0
  // just the named one is enabled.
  if (has_atomics(*extension) && settings.kiv_opencl_language_version >= opencl_1_1) enable_atomics();
  return true;
}

bool read_opencl_pragma() {
  if (loop_identifier("EXTENSION")) return read_extension_behaviour();
  // FP_CONTRACT is accepted with its three settings and has no effect here.
  if (loop_identifier("FP_CONTRACT") &&
      (loop_identifier("ON") || loop_identifier("OFF") || loop_identifier("DEFAULT")))
    return true;
  if (curr_token == tok_identifier) return fail(ec_bad_token);
  get_token();
  return true;
}

}  // namespace

// True says only that the name has the prefix and the language is 1.1 or later. If the target
// supports none of the atomics, nothing has been declared, so the name must still be looked up
// again.
bool enable_extensions_for_undeclared(std::string_view name) {
  if (name.substr(0, 5) != "atom_" || settings.kiv_opencl_language_version < opencl_1_1) return false;
  enable_atomics();
  return true;
}

// Must run before opencl_pragma_enable_default: it assigns `supported` afresh and would wipe out
// what the defaults have added.
void opencl_record_supported_extension() {
  const auto is_announced = [](std::string_view macro) {
    return settings.kiv_opencl_enable_support_all_extension || find_macro_symbol_by_name(macro);
  };
  for (const an_extension& extension : extensions) {
    state_of(extension).supported = is_announced(extension.name);
    if (debug_level > 0 && state_of(extension).supported) {
      f_debug->print("supported extension %s\n", extension.name.data());
    }
  }
  is_image_supported = is_announced("__IMAGE_SUPPORT__");
  // Its functions need OpenCL 2.0. Before, a program may enable it, but isn't told that there are any.
  const a_symbol* subgroups = find_macro_symbol_by_name("cl_khr_subgroups");
  if (subgroups && settings.kiv_opencl_language_version < opencl_2_0) undefine_macro(subgroups->header, {});
}

// A default version makes an extension supported by itself, a core version does not. In OpenCL
// 1.2, cl_khr_byte_addressable_store is enabled even if no macro announced it, but cl_khr_fp64
// only if one did.
void opencl_pragma_enable_default() {
  for (const an_extension& extension : extensions) {
    const bool by_default = has_version(extension.default_version);
    state_of(extension).supported |= by_default;
    if (by_default || (has_version(extension.core_version) && state_of(extension).supported))
      enable(extension);
  }
}

void opencl_pragma(const a_pending_pragma& pragma) { read_pragma(pragma, read_opencl_pragma); }

bool opencl_pragma_kiv_svm_enabled() {
  const an_extension* svm = find_supported_extension("cl_kiv_svm");
  return svm && state_of(*svm).enabled;
}

}  // namespace fe
