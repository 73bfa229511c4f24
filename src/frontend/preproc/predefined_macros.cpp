// The tables of the predefined macros.
#include "frontend/preproc/predefined_macros.h"

#include "frontend/driver/settings.h"
#include "frontend/host/files.h"
#include "frontend/host/memory.h"
#include "frontend/lex/lexer.h"
#include "frontend/preproc/macros.h"
#include "frontend/preproc/predefined_macro_file.h"
#include "frontend/symbols/symbol_table.h"
#include "frontend/types/target.h"

namespace fe {
namespace {

struct a_predefined_macro {
  std::string_view name;
  std::string_view text;
  bool cannot_be_redefined;
};

constexpr a_predefined_macro constant_macros[] = {
    {"__DIZ__", "1", true},  {"__DIZ_VERSION__", "404", true}, {"__WCHAR_TYPE__", "long int", true},
    {"__unix__", "1", true}, {"__linux__", "1", true},
};

constexpr std::pair<std::string_view, a_special_macro> special_macros[] = {
    {"__LINE__", a_special_macro::line},           {"__FILE__", a_special_macro::file},
    {"__BASE_FILE__", a_special_macro::base_file}, {"__COUNTER__", a_special_macro::counter},
    {"__TIMESTAMP__", a_special_macro::timestamp}, {"defined", a_special_macro::defined},
    {"_Pragma", a_special_macro::pragma_operator}, {"__pragma", a_special_macro::microsoft_pragma_operator},
};

// The digits are copied because the macro's tokens go on referring to them. Unlike
// enter_predef_macro, this leaves the macro open to redefinition unless told otherwise.
void enter_number(const char* name, uint64_t value, bool cannot_be_redefined = false) {
  enter_predef_macro(copy_string(std::to_string(value)), name, cannot_be_redefined);
}

void enter_c_macros() {
  if (settings.C_dialect == C_dialect_pcc) return;
  // In gcc mode the macro exists only with C99; other modes, except Microsoft's, have the older
  // value when C99 is off. The outer test thus decides whether there is a macro, the inner one
  // which value it gets.
  if (!settings.microsoft_mode && (settings.c99_mode || !settings.gcc_mode))
    enter_predef_macro(settings.c99_mode ? "199901L" : "199409L", "__STDC_VERSION__", true);
  if (settings.c99_mode) enter_number("__STDC_HOSTED__", 1, true);
}

void enter_cplusplus_macros() {
  const bool is_old = settings.gpp_mode || is_cfront() || !is_microsoft_since(1310);
  enter_predef_macro(is_old ? "1" : "199711L", "__cplusplus", settings.microsoft_mode);
  if (is_cfront()) enter_number("c_plusplus", 1, true);
  if (settings.cpp11_mode) enter_number("__STDC_HOSTED__", 1, true);
  if (settings.wchar_t_is_keyword) enter_number("_WCHAR_T", 1, true);
  if (settings.uliterals_enabled) enter_number("__CHAR16_T_AND_CHAR32_T", 1, true);
  if (settings.bool_is_keyword) enter_number("_BOOL", 1, true);
  if (settings.report_embedded_cplusplus_noncompliance) enter_number("__embedded_cplusplus", 1, true);
  if (settings.array_new_and_delete_enabled) enter_number("__ARRAY_OPERATORS", 1, true);
  if (settings.rtti_enabled) enter_number("__RTTI", 1, true);
  enter_number("__DIZ_RUNTIME_USES_NAMESPACES", 1, true);
  if (settings.implicit_using_std) enter_number("__DIZ_IMPLICIT_USING_STD", 1, true);
  if (settings.variadic_templates_enabled) enter_number("__VARIADIC_TEMPLATES", 1, true);
  if (settings.type_traits_helpers_enabled && !settings.microsoft_mode)
    enter_number("__DIZ_TYPE_TRAITS_ENABLED", 1, true);
}

// As "4.4", or "4.4.1" where there is a patch level.
std::string gnu_version_text() {
  // The version has two decimal digits each for minor version and patch level: 40401 gives 4, 4
  // and 1, hence "4.4.1", and 40400 gives "4.4".
  const uint64_t version = settings.gnu_version, patch_level = version % 100;
  return std::to_string(version / 10000) + '.' + std::to_string(version % 10000 / 100) +
         (patch_level ? '.' + std::to_string(patch_level) : "");
}

// Numbers entered here can be redefined by the program, since enter_number gets no third argument;
// `__VERSION__` and the character types can't.
void enter_gnu_macros() {
  const uint64_t version = settings.gnu_version;
  enter_number("__GNUC__", version / 10000);
  if (settings.gpp_mode) enter_number("__GNUG__", version / 10000);
  if (settings.gpp_mode) enter_number("_GNU_SOURCE", 1);
  // Above 40299 means from 4.3.0 on.
  if (settings.gpp_mode && settings.rtti_enabled && version > 40299) enter_number("__GXX_RTTI", 1);
  enter_number("__GNUC_MINOR__", version % 10000 / 100);
  enter_number("__GNUC_PATCHLEVEL__", version % 100);
  // From 4.1.3 on, gcc mode has exactly one of the two macros. C99 at 40200 still gets the GNU
  // one; C99 at 40300 gets the standard one.
  if (settings.gcc_mode && version > 40102)
    enter_number(settings.c99_mode && version >= 40300 ? "__GNUC_STDC_INLINE__" : "__GNUC_GNU_INLINE__", 1);
  const char* language = settings.gcc_mode ? "gcc " : "g++ ";
  // The inner quotes belong to the value, so that it is a single string literal, such as "DIZ gcc
  // 4.4.1 mode". The joined text is a temporary and has to be copied.
  enter_predef_macro(copy_string("\"DIZ " + (language + gnu_version_text()) + " mode\""), "__VERSION__",
                     true);
  // What follows is for 4.4.0 and later only; a macro for all versions has to be entered above
  // this line.
  if (version <= 40399) return;
  enter_predef_macro("unsigned short", "__CHAR16_TYPE__", true);
  enter_predef_macro("unsigned int", "__CHAR32_TYPE__", true);
}

void enter_microsoft_macros() {
  enter_number("_MSC_VER", settings.microsoft_version);
  for (const char* name : {"_MSC_EXTENSIONS", "_WIN32"}) enter_number(name, 1);
  enter_number("_INTEGRAL_MAX_BITS", 64);
  // C stops here. The macros above hold for both languages, those below tell which C++ features
  // are on.
  if (!is_cplusplus()) return;
  if (settings.rtti_enabled) enter_number("_CPPRTTI", 1, true);
  if (settings.wchar_t_is_keyword) enter_number("_WCHAR_T_DEFINED", 1, true);
  if (settings.wchar_t_is_keyword && settings.microsoft_version > 1299)
    enter_number("_NATIVE_WCHAR_T_DEFINED", 1, true);
  if (settings.bool_is_keyword) enter_number("__BOOL_DEFINED", 1, true);
  if (settings.nullptr_enabled && settings.microsoft_version > 1599)
    enter_number("_NATIVE_NULLPTR_SUPPORTED", 1, true);
}

// A program tests `__SIGNED_CHARS__` for its existence, so where characters are unsigned it is
// left out rather than set to 0. The size and difference types follow the target's width.
void enter_target_macros() {
  if (targ_has_signed_chars) enter_predef_macro("1", "__SIGNED_CHARS__", false);
  for (const char* name : {"__DIZ_SIZE_TYPE__", "__SIZE_TYPE__"}) {
    enter_predef_macro(is_64bit_target ? "unsigned long" : "unsigned int", name);
  }
  for (const char* name : {"__DIZ_PTRDIFF_TYPE__", "__PTRDIFF_TYPE__"}) {
    enter_predef_macro(is_64bit_target ? "long" : "int", name);
  }
}

// What the sources of the run-time library are told about the code that calls it.
constexpr a_predefined_macro runtime_macros[] = {
    {"__DIZ_DELTA_TYPE", "short", true},
    {"__DIZ_VIRTUAL_FUNCTION_INDEX_TYPE", "short", true},
    {"__DIZ_VAR_HANDLE_TYPE", "unsigned short", true},
    {"__DIZ_REGION_NUMBER_TYPE", "unsigned short", true},
    {"__DIZ_NULL_EH_REGION_NUMBER", "65535", true},
    {"__DIZ_ELEM_COUNT_PARAM_TYPE", "int", true},
    {"__DIZ_LOWER_VARIABLE_LENGTH_ARRAYS", "0", true},
    {"__DIZ_ABI_COMPATIBILITY_VERSION", "9999", true},
    {"__DIZ_ABI_CHANGES_FOR_RTTI", "1", true},
    {"__DIZ_ABI_CHANGES_FOR_ARRAY_NEW_AND_DELETE", "1", true},
    {"__DIZ_ABI_CHANGES_FOR_PLACEMENT_DELETE", "1", true},
    {"__DIZ_BSD", "0", true},
    {"__DIZ_SYSV", "0", true},
    {"__DIZ_ANSIC", "1", true},
    {"__DIZ_CPP11_IL_EXTENSIONS_SUPPORTED", "1", true},
};

void enter_runtime_macros() {
  enter_predef_macro(is_64bit_target ? "long" : "int", "__DIZ_JMP_BUF_ELEMENT_TYPE");
  enter_predef_macro(is_64bit_target ? "25" : "39", "__DIZ_JMP_BUF_NUM_ELEMENTS");
  for (const a_predefined_macro& macro : runtime_macros) enter_predef_macro(macro.text, macro.name);
}

// Both texts come from one reading of the clock, so that date and time agree even when midnight
// falls between the two calls. `%e` pads a day of one digit with a blank, as is usual for
// `__DATE__`.
void set_date_and_time_macros() {
  const std::time_t now = std::time(nullptr);
  enter_predef_macro(copy_string(format_time(now, "\"%b %e %Y\"")), "__DATE__")->macro->unlisted = true;
  enter_predef_macro(copy_string(format_time(now, "\"%T\"")), "__TIME__")->macro->unlisted = true;
}

// Operators such as `defined` are entered as macros too. Their replacement is empty, and `special`
// says what to compute at each use. As enter_predef_macro's default applies, "-U" can't remove
// them.
void enter_special_macros() {
  for (const auto& [name, special] : special_macros) {
    if (special == a_special_macro::microsoft_pragma_operator && !settings.microsoft_mode) continue;
    const bool is_extension = special == a_special_macro::counter || special == a_special_macro::timestamp;
    // `__COUNTER__` and `__TIMESTAMP__` exist only in the GNU and Microsoft modes; elsewhere the
    // names stay free for the program.
    if (is_extension && !is_gnu() && !settings.microsoft_mode) continue;
    if (special == a_special_macro::pragma_operator && !settings.pragma_operator_allowed) continue;
    a_macro_def& macro = *enter_predef_macro("", name)->macro;
    macro.special = special;
    macro.unlisted = true;
  }
}

void undefine_command_line_macro(std::string_view text) {
  const a_pp_token_list tokens = tokenize(text, {});
  // The option has to be one identifier and nothing else, since the code below looks at the first
  // token alone. Microsoft's mode drops a bad option without a word.
  if (tokens.size() != 1 || !tokens[0].is_identifier(text)) {
    if (settings.microsoft_mode) return;
    command_line_error(ec_cl_invalid_macro_undefinition, text);
  }
  // A name that is no macro gives null, which is no error here; only a protected macro is refused.
  const a_symbol* macro = find_macro_symbol(tokens[0].header);
  if (macro && macro->macro->cannot_be_redefined) command_line_error(ec_cl_invalid_macro_undefinition, text);
  undefine_macro(tokens[0].header, {});
}

// GNU's and Microsoft's later compilers go by the order of the options. Others undefine last.
void process_command_line_macros(const std::vector<a_def_undef>& items) {
  // With "-U X -D X", going by order leaves X defined. Otherwise the first loop only defines, the
  // second only undefines, and X is gone in the end.
  const bool goes_by_order = is_gnu() || (settings.microsoft_mode && settings.microsoft_version > 1299);
  for (const auto& [text, is_undef] : items) {
    if (!is_undef)
      define_command_line_macro(text);
    else if (goes_by_order)
      undefine_command_line_macro(text);
  }
  if (goes_by_order) return;
  for (const auto& [text, is_undef] : items)
    if (is_undef) undefine_command_line_macro(text);
}

}  // namespace

bool stdc_value_is_one() { return settings.strict_ansi_mode || !settings.stdc_zero_in_nonstrict_mode; }

// The first definition wins: for an existing macro, `text` and `cannot_be_redefined` are ignored
// and its symbol is returned. The order of calls therefore decides between competing values, and a
// caller that cares about the value must compare it, as the reader of the macro file does.
a_symbol* enter_predef_macro(std::string_view text, std::string_view name, bool cannot_be_redefined) {
  a_symbol_header* header = find_symbol_header(name);
  if (a_symbol* existing = find_macro_symbol(header)) return existing;
  a_macro_def macro;
  macro.cannot_be_redefined = cannot_be_redefined;
  const a_pp_token_list tokens = tokenize(text, {});
  macro.replacement.reserve(tokens.size());
  for (const a_pp_token& token : tokens) macro.replacement.push_back({token});
  return enter_macro(header, std::move(macro), {});
}

// The order matters. The compiler's own tables come first, so that the macro file is checked
// against them and can't replace them. The options come last, so that "-U" finds all the macros it
// may have to remove.
void init_predefined_macros(const std::vector<a_def_undef>& defs_from_cmd_line) {
  if (settings.C_dialect != C_dialect_pcc) {
    const bool is_strict_c = settings.strict_ansi_mode && !is_cplusplus();
    // The value is 0 or 1, and only strict C protects it from redefinition.
    enter_number("__STDC__", stdc_value_is_one(), is_strict_c);
    // From here on special_macro_text computes the value at each use, because it differs between
    // system headers and other files. The lookup can't fail, as the macro has just been entered.
    if (settings.stdc_zero_in_system_headers)
      find_macro_symbol(find_symbol_header("__STDC__"))->macro->special = a_special_macro::stdc;
  }
  is_cplusplus() ? enter_cplusplus_macros() : enter_c_macros();
  if (exceptions_are_enabled())
    for (const char* name : {"__EXCEPTIONS", "__PLACEMENT_DELETE"}) enter_number(name, 1, true);
  if (settings.strict_ansi_mode && !settings.long_long_is_standard) enter_number("__NO_LONG_LONG", 1, true);
  if (settings.microsoft_mode) enter_microsoft_macros();
  if (is_gnu()) enter_gnu_macros();
  if (!settings.strict_ansi_mode) enter_number("unix", 1, true);
  if (!is_gnu()) enter_number("__STRICT_ANSI__", 1);
  if (settings.pass_stdarg_references_to_generated_code)
    enter_predef_macro("va_list", "__gnuc_va_list", false);
  for (const a_predefined_macro& macro : constant_macros)
    enter_predef_macro(macro.text, macro.name, macro.cannot_be_redefined);
  enter_target_macros();
  if (settings.building_runtime) enter_runtime_macros();
  // These and the special macros are entered before the file and the options are read, so neither
  // can take their names first.
  set_date_and_time_macros();
  enter_special_macros();
  if (settings.use_predefined_macro_file) read_predefined_macro_file();
  process_command_line_macros(defs_from_cmd_line);
}

}  // namespace fe
