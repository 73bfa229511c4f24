// What the options do, where that is more than setting a flag; options.def lists them all.
#include "frontend/driver/command_line.h"

#include <sys/stat.h>

#include <algorithm>
#include <cstdlib>
#include <optional>

#include "frontend/decl/attributes.h"
#include "frontend/diag/diagnostics.h"
#include "frontend/diag/severity.h"
#include "frontend/driver/configuration.h"
#include "frontend/driver/language_modes.h"
#include "frontend/driver/option_words.h"
#include "frontend/driver/settings.h"
#include "frontend/expr/builtin_calls.h"
#include "frontend/host/characters.h"
#include "frontend/host/debug.h"
#include "frontend/host/files.h"
#include "frontend/host/memory.h"
#include "frontend/lex/literals.h"
#include "frontend/preproc/includes.h"
#include "frontend/preproc/precompiled_headers.h"
#include "frontend/symbols/hidden_friends.h"
#include "frontend/symbols/inline_definitions.h"
#include "frontend/types/layout.h"
#include "frontend/types/target.h"

namespace fe {
namespace {

// What the options have said about the settings that follow from the language.
struct a_given_settings {
#define SETTING(type, name, value)
#define LANGUAGE_SETTING(name, value, option) std::optional<bool> name;
#define DERIVED_SETTING(name, value)
#include "frontend/driver/settings.def"
};

// What counts only when all options have been read.
struct the_requests {
  a_given_settings given;
  std::vector<a_def_undef> defs_from_cmd_line;
  std::optional<std::string> output, raw_listing, cross_reference, error_output;
  std::optional<bool> microsoft_bugs;
  bool no_preproc_only = false;
};

the_requests& requests() { return run_state<the_requests>(); }
the_pch_options& precompiled_headers() { return run_state<the_pch_options>(); }
the_include_options& includes() { return run_state<the_include_options>(); }

std::vector<std::string> split_without_blanks(std::string_view text, char separator) {
  std::vector<std::string> items(1);
  for (const char c : text) {
    if (c == separator) {
      items.emplace_back();
    } else if (c != ' ') {
      items.back() += c;
    }
  }
  return items;
}

uint64_t number_of(std::string_view text) {
  uint64_t value = 0;
  if (!text.empty() && (!conv_digit_sequence(text, value) || value > INT64_MAX)) {
    command_line_error(ec_cl_invalid_number, text);
  }
  return value;
}

// The enumerators are numbered like the names, from `first`.
template <class Kind>
Kind kind_named(std::string_view name, std::initializer_list<std::string_view> names, Kind first,
                std::string_view option) {
  const auto found = std::find(names.begin(), names.end(), name);
  if (found == names.end()) command_line_error(ec_cl_invalid_option, std::string(option).append(name));
  return static_cast<Kind>(first + (found - names.begin()));
}

void set_language_version(std::string_view name) {
  settings.kiv_opencl_language_version =
      kind_named(name, {"0", "1.0", "1.1", "1.2", "2.0"}, opencl_none, "--opencl=");
}

void use_cplusplus(bool is_cpp11) {
  settings.C_dialect = C_dialect_cplusplus;
  settings.cpp11_mode = is_cpp11;
}

// Asks for C with or without what the mode brings.
void use_c(bool& mode, bool value) {
  settings.C_dialect = C_dialect_ansi;
  mode = value;
}

void use_gnu_cplusplus(bool value) {
  settings.C_dialect = C_dialect_cplusplus;
  settings.gpp_mode = value;
}

void use_cfront(bool is_2_1) {
  settings.C_dialect = C_dialect_cplusplus;
  settings.cfront_2_1_mode = is_2_1;
  settings.cfront_3_0_mode = !is_2_1;
}

void use_strict_mode(bool only_warns) {
  settings.strict_ansi_mode = true;
  settings.strict_errors_are_warnings = only_warns;
  error_threshold = std::min(error_threshold, only_warns ? es_warning : es_error);
}

void use_microsoft_mode(bool value) {
  settings.microsoft_mode = value;
  settings.microsoft_bugs = requests().microsoft_bugs.value_or(value);
}

uint64_t version_between(uint64_t first, uint64_t last, std::string_view text, an_error_code error) {
  const uint64_t version = number_of(text);
  if (version < first || version > last) command_line_error(error, text);
  return version;
}

void set_gnu_version(std::string_view text) {
  settings.gnu_version = version_between(30200, 999999, text, ec_cl_invalid_gnu_version);
}

void set_microsoft_version(std::string_view text) {
  settings.microsoft_version = version_between(700, 2000, text, ec_cl_invalid_microsoft_version);
  use_microsoft_mode(true);
}

void set_instantiation_mode(std::string_view name) {
  constexpr std::string_view names[] = {"none", "all", "used", "local"};
  const auto* found = std::find(std::begin(names), std::end(names), name);
  if (found == std::end(names)) command_line_error(ec_cl_invalid_instantiation_mode, name);
  settings.instantiation_mode = static_cast<an_instantiation_mode>(found - names);
}

void set_target(std::string_view name) {
  settings.marchAction = kind_named(name, {"gpu", "gpu-64", "x86", "x86-64"}, march_gpu, "--march=");
}

void set_output_form(std::string_view name) {
  settings.emitAction = kind_named(name, {"llvm", "llvmbc", "spir", "spirbc"}, emit_llvm, "--emit=");
}

// The macro that names the device also tells how large its work-groups may be.
void define_macro(std::string_view text) {
  requests().defs_from_cmd_line.push_back({text, false});
  const size_t equals_sign = text.rfind('=');
  if (equals_sign != text.npos && text.substr(equals_sign + 1, 1) == "0") return;
  const std::string_view name = text.substr(0, equals_sign);
  if (name == "__CPU__") setMaxWorkGroupSize(a_work_group_device::cpu);
  if (name == "__Pallow__") setMaxWorkGroupSize(a_work_group_device::small_gpu);
}

void add_include_directory(std::string_view name, bool is_system) {
  if (name == "-") {
    includes().first_for_angle_brackets = includes().search_path.size();
    includes().search_beside_includer = false;
  } else {
    includes().search_path.push_back({std::string(name), is_system});
  }
}

void set_include_suffixes(std::string_view list) {
  if (!list.empty() && list[0] == ':') list.remove_prefix(1);
  if (!list.empty() && list.back() == ':') list.remove_suffix(1);
  includes().suffixes = split_without_blanks(list, ':');
  for (std::string& suffix : includes().suffixes) {
    if (!suffix.empty()) suffix.insert(0, ".");
    db_trace("add_to_file_suffix_list", [&] { return "Added \"" + suffix + "\" to the suffix list.\n"; });
  }
}

void preprocess_only(bool with_output) {
  settings.do_preprocessing_only = true;
  settings.generate_pp_output = with_output;
}

void preprocess(bool with_line_info) {
  preprocess_only(true);
  settings.gen_line_info_in_pp_output = with_line_info;
}

void list_files(bool for_make) {
  if (for_make) preprocess_only(false);
  settings.list_makefile_dependencies = for_make;
  settings.list_included_files = !for_make;
}

void list_macros() {
  preprocess_only(false);
  settings.list_macro_definitions = true;
}

void proc_diag_control_option(std::string_view list, a_severity_change change) {
  for (const std::string& item : split_without_blanks(list, ',')) {
    if (item.empty() || !is_digit(item[0])) {
      if (!set_severity_for_error_tag(item, change, true)) command_line_error(ec_cl_invalid_error_tag, item);
    } else if (!set_severity_for_error_number(number_of(item), change, true)) {
      command_line_error(ec_cl_invalid_error_number, item);
    }
  }
}

void set_error_limit(std::string_view text) {
  error_limit = number_of(text);
  if (error_limit == 0) command_line_error(ec_cl_invalid_error_limit, text);
}

// The same number are shown from either end.
void set_context_limit(std::string_view text) {
  const uint64_t limit = number_of(text);
  settings.context_limit = limit == 1 ? 2 : limit / 2 * 2;
}

void set_pending_instantiations(std::string_view text) {
  const uint64_t limit = number_of(text);
  settings.max_pending_instantiations = limit == 0 ? UINT64_MAX : limit;
}

void set_pack_alignment(std::string_view text) {
  const uint64_t alignment = number_of(text);
  if (!check_pack_alignment_value(alignment)) command_line_error(ec_bad_pack_alignment);
  settings.default_max_member_alignment = alignment;
}

void set_pch_mode(a_pch_mode mode, std::string_view file_name = {}) {
  if (file_name == settings.primary_source_file_name)
    file_open_error(es_command_line_error, ec_precompiled_header, file_name, {an_open_failure::invalid_name});
  precompiled_headers().mode = mode;
  precompiled_headers().file_name = file_name;
}

// Ends the run with the error if there is no directory of the name.
void check_directory(std::string_view name, an_error_code error) {
  struct stat status;
  if (stat(std::string(name).c_str(), &status) != 0 || !S_ISDIR(status.st_mode))
    command_line_error(error, name);
}

void set_directory(std::string_view& setting, std::string_view name, an_error_code error) {
  check_directory(name, error);
  setting = name;
}

void set_pch_directory(std::string_view name) {
  check_directory(name, ec_cl_invalid_pch_directory);
  precompiled_headers().directory = name;
}

void set_default_calling_convention(std::string_view name) {
  constexpr std::string_view names[] = {"__cdecl",    "__fastcall", "__stdcall",
                                        "__thiscall", "__clrcall",  "CL_KERNEL_CALL"};
  const auto* found = std::find(std::begin(names), std::end(names), name);
  if (found == std::end(names)) {
    a_diagnostic message(es_command_line_error, ec_cl_unrecognized_calling_convention, {}, {name});
    for (const std::string_view known : names) message.add_diag_info(ec_cl_calling_convention_name, {known});
    message.issue();
  }
  settings.default_calling_convention = cc_cdecl + (found - names);
}

struct a_flag_row {
  std::string_view name;
  bool a_settings::*setting;  // null where there is nothing that it would change
};

constexpr a_flag_row flags[] = {
    {"suppress_inline_corresp_check", &a_settings::suppress_inline_corresp_check},
    {"allow_anon_types_in_anon_unions", &a_settings::allow_anon_types_in_anon_unions},
    {"packing_applies_to_base_classes", &a_settings::packing_applies_to_base_classes},
    {"stack_referenced_include_directories", &a_settings::stack_referenced_include_directories},
    {"space_used", &a_settings::display_space_used},
    {"use_nonstd_partial_ordering", &a_settings::use_nonstd_partial_ordering},
    {"no_checking_pragmas", nullptr},
    {"warn_on_try_statement", &a_settings::warn_on_try_statement},
    {"disable_access_checking_in_microsoft_enum_bases", nullptr},
    {"pending_generic_constraint_specifier_enabled", nullptr},
    {"generic_arity_overload_allowed", nullptr},
};

void set_flag(std::string_view name, bool value) {
  const auto* flag = std::find_if(std::begin(flags), std::end(flags),
                                  [=](const a_flag_row& row) { return row.name == name; });
  if (flag == std::end(flags)) command_line_error(ec_cl_invalid_flag_name, name);
  if (flag->setting) settings.*flag->setting = value;
}

void set_debug_option(std::string_view text) {
  if (!proc_debug_option(text)) command_line_error(ec_cl_error_in_debug_option_argument);
}

constexpr bool with_argument = true, alone = false;

constexpr an_option_descriptor option_descriptors[] = {
#define OPTION(name, letter, takes_arg, ...) \
  {name, letter, takes_arg, []([[maybe_unused]] std::string_view argument) { __VA_ARGS__; }},
#define ACCEPTED(name, letter, takes_arg) OPTION(name, letter, takes_arg, )
#define RESERVED(name) {name, 0, alone, nullptr},
#include "frontend/driver/options.def"
#define SETTING(type, name, value)
#define LANGUAGE_SETTING(name, value, option)                                 \
  {option, 0, alone, [](std::string_view) { requests().given.name = true; }}, \
      {"no_" option, 0, alone, [](std::string_view) { requests().given.name = false; }},
#define DERIVED_SETTING(name, value)
#include "frontend/driver/settings.def"
};

void derive_language_settings() {
  const a_given_settings& given = requests().given;
#define SETTING(type, name, value)
#define LANGUAGE_SETTING(name, value, option) settings.name = given.name.value_or(value);
#define DERIVED_SETTING(name, value) settings.name = value;
#include "frontend/driver/settings.def"
}

void derive_settings(const std::vector<an_applied_option>& applied) {
  reconcile_language_modes(applied);
  derive_language_settings();
  check_derived_settings(applied);
  select_target(is_64_bit_target(), settings.kiv_opencl_language_version != opencl_none);
  settings.kiv_opencl_enable_llvmmeta = is_x86_target();
  settings.kiv_enable_vecsubscript |= settings.kiv_opencl_sse_level != sse_none;
  settings.stack_referenced_include_directories |= settings.microsoft_mode;
  settings.no_token_separators_in_pp_output |= settings.pcc_preprocessing_mode;
  if (settings.list_macro_definitions) settings.generate_pp_output = false;
  if (requests().no_preproc_only) settings.do_preprocessing_only = false;
  if (!settings.do_preprocessing_only) return;
  settings.suppress_back_end = true;
  const bool is_listing =
      settings.list_makefile_dependencies || settings.list_included_files || settings.list_macro_definitions;
  if (is_listing && error_threshold == es_warning) error_threshold = es_discretionary_error;
}

an_output* open_if_named(const std::optional<std::string>& name, an_error_code kind) {
  return name ? open_output_file(*name, kind, es_command_line_error) : nullptr;
}

void open_output_files() {
  an_output* const log = f_error;
  f_raw_listing = open_if_named(requests().raw_listing, ec_raw_listing);
  f_xref_info = open_if_named(requests().cross_reference, ec_cross_reference);
  if (an_output* file = open_if_named(requests().error_output, ec_error)) f_error = f_debug = file;
  if (settings.generate_pp_output || settings.list_makefile_dependencies || settings.list_macro_definitions) {
    an_output* file = open_if_named(requests().output, ec_preprocessing_output);
    f_pp_output = file ? file : log;
  }
}

// All others may change what the preprocessor makes of a header, or what it means.
constexpr std::string_view options_without_effect_on_headers[] = {"no_line_commands",
                                                                  "preprocess",
                                                                  "comments",
                                                                  "old_line_commands",
                                                                  "dependencies",
                                                                  "trace_includes",
                                                                  "timing",
                                                                  "version",
                                                                  "no_warnings",
                                                                  "remarks",
                                                                  "error_limit",
                                                                  "list",
                                                                  "xref",
                                                                  "error_output",
                                                                  "output",
                                                                  "db_ocl",
                                                                  "db_ocl_name",
                                                                  "db_ocl_predef",
                                                                  "db_ocl_no_predef",
                                                                  "time_limit",
                                                                  "dump_configuration",
                                                                  "no_token_separators_in_pp_output",
                                                                  "emit",
                                                                  "display_error_number",
                                                                  "no_display_error_number",
                                                                  "create_pch",
                                                                  "use_pch",
                                                                  "pch",
                                                                  "pch_messages",
                                                                  "no_pch_messages",
                                                                  "pch_verbose",
                                                                  "no_pch_verbose",
                                                                  "brief_diagnostics",
                                                                  "no_brief_diagnostics",
                                                                  "wrap_diagnostics",
                                                                  "no_wrap_diagnostics",
                                                                  "pending_instantiations",
                                                                  "report_gnu_extensions",
                                                                  "context_limit",
                                                                  "list_macros"};

void note_options_for_precompiled_headers(const std::vector<an_applied_option>& applied) {
  if (precompiled_headers().mode == a_pch_mode::none) return;
  for (const auto& [name, argument] : applied) {
    const auto* end = std::end(options_without_effect_on_headers);
    if (std::find(std::begin(options_without_effect_on_headers), end, name) == end)
      precompiled_headers().others.push_back({std::string(name), std::string(argument)});
  }
}

}  // namespace

static std::vector<an_applied_option> start_with_options(const std::vector<std::string>& words) {
  if (const char* level = std::getenv("KIV_DIZ_DEBUG_LEVEL")) debug_level = std::atoi(level);
  if (const char* directory = std::getenv("DIZ_BASE")) settings.diz_base_directory = directory;
  setMaxWorkGroupSize(a_work_group_device::gpu);
  set_default_severities();
  return apply_options(words, option_descriptors, std::size(option_descriptors));
}

std::vector<a_def_undef> proc_command_line(const std::vector<std::string>& words) {
  const std::vector<an_applied_option> applied = start_with_options(words);
  note_options_for_precompiled_headers(applied);
  derive_settings(applied);
  complete_include_search_path();
  open_output_files();
  return requests().defs_from_cmd_line;
}

void check_options_for_several_sources() {
  if (requests().output || requests().raw_listing || requests().cross_reference)
    command_line_error(ec_cl_output_file_incompatible_with_multiple_inputs);
  if (precompiled_headers().mode != a_pch_mode::none)
    command_line_error(ec_cl_pch_incompatible_with_multiple_inputs);
}

std::vector<a_def_undef> proc_command_line_for_preprocessor(const std::vector<std::string>& words,
                                                            const std::vector<std::string>& own_words) {
  const std::vector<an_applied_option> applied = start_with_options(words);
  requests().defs_from_cmd_line.clear();
  includes().search_path.clear();
  includes().first_for_angle_brackets = 0;
  apply_options(own_words, option_descriptors, std::size(option_descriptors));
  const std::string directory(directory_of(settings.primary_source_file_name));
  if (!directory.empty()) {
    includes().search_path.insert(includes().search_path.begin(), {directory, false});
    if (!includes().search_beside_includer) ++includes().first_for_angle_brackets;
  }
  derive_settings(applied);
  complete_include_search_path();
  return requests().defs_from_cmd_line;
}

}  // namespace fe
