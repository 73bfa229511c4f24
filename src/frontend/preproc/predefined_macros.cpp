// The tables of the predefined macros.
#include "frontend/preproc/predefined_macros.h"

#include "frontend/driver/settings.h"
#include "frontend/host/files.h"
#include "frontend/host/memory.h"
#include "frontend/lex/lexer.h"
#include "frontend/preproc/macros.h"
#include "frontend/symbols/symbol_table.h"
#include "frontend/types/target.h"

namespace fe {
namespace {

struct a_predefined_macro {
  std::string_view name;
  std::string_view text;
  bool cannot_be_redefined;
};

static_assert(gnu_version == 40400);
constexpr a_predefined_macro constant_macros[] = {
    {"__STDC__", "1", false},
    {"__DIZ__", "1", true},
    {"__DIZ_VERSION__", "404", true},
    {"__GNUC__", "4", false},
    {"__GNUC_MINOR__", "4", false},
    {"__GNUC_PATCHLEVEL__", "0", false},
    {"__CHAR16_TYPE__", "unsigned short", true},
    {"__CHAR32_TYPE__", "unsigned int", true},
    {"__WCHAR_TYPE__", "long int", true},
    {"unix", "1", true},
    {"__unix__", "1", true},
    {"__linux__", "1", true},
};

constexpr a_predefined_macro c_macros[] = {
    {"__STDC_VERSION__", "199901L", true},
    {"__STDC_HOSTED__", "1", true},
    {"__GNUC_STDC_INLINE__", "1", false},
    {"__VERSION__", "\"DIZ gcc 4.4 mode\"", true},
};

constexpr a_predefined_macro cplusplus_macros[] = {
    {"__cplusplus", "1", false},
    {"__GNUG__", "4", false},
    {"_BOOL", "1", true},
    {"_WCHAR_T", "1", true},
    {"__DIZ_RUNTIME_USES_NAMESPACES", "1", true},
    {"__DIZ_TYPE_TRAITS_ENABLED", "1", true},
    {"__VERSION__", "\"DIZ g++ 4.4 mode\"", true},
};

constexpr std::pair<std::string_view, a_special_macro> special_macros[] = {
    {"__LINE__", a_special_macro::line},           {"__FILE__", a_special_macro::file},
    {"__BASE_FILE__", a_special_macro::base_file}, {"__COUNTER__", a_special_macro::counter},
    {"__TIMESTAMP__", a_special_macro::timestamp}, {"defined", a_special_macro::defined},
    {"_Pragma", a_special_macro::pragma_operator},
};

void enter_target_macros() {
  if (targ_has_signed_chars) enter_predef_macro("1", "__SIGNED_CHARS__", false);
  for (const char* name : {"__DIZ_SIZE_TYPE__", "__SIZE_TYPE__"}) {
    enter_predef_macro(is_64bit_target ? "unsigned long" : "unsigned int", name);
  }
  for (const char* name : {"__DIZ_PTRDIFF_TYPE__", "__PTRDIFF_TYPE__"}) {
    enter_predef_macro(is_64bit_target ? "long" : "int", name);
  }
}

void set_date_and_time_macros() {
  const std::time_t now = std::time(nullptr);
  enter_predef_macro(copy_string(format_time(now, "\"%b %e %Y\"")), "__DATE__")->macro->unlisted = true;
  enter_predef_macro(copy_string(format_time(now, "\"%T\"")), "__TIME__")->macro->unlisted = true;
}

void enter_special_macros() {
  for (const auto& [name, special] : special_macros) {
    a_macro_def& macro = *enter_predef_macro("", name)->macro;
    macro.special = special;
    macro.unlisted = true;
  }
}

void undefine_command_line_macro(std::string_view text) {
  const a_pp_token_list tokens = tokenize(text, {});
  if (tokens.size() != 1 || !tokens[0].is_identifier(text)) {
    command_line_error(ec_cl_invalid_macro_undefinition, text);
  }
  const a_symbol* macro = find_macro_symbol(tokens[0].header);
  if (macro && macro->macro->cannot_be_redefined) command_line_error(ec_cl_invalid_macro_undefinition, text);
  undefine_macro(tokens[0].header, {});
}

}  // namespace

a_symbol* enter_predef_macro(std::string_view text, std::string_view name, bool cannot_be_redefined) {
  a_symbol_header* header = find_symbol_header(name);
  if (a_symbol* existing = find_macro_symbol(header)) return existing;
  a_macro_def macro;
  macro.cannot_be_redefined = cannot_be_redefined;
  for (const a_pp_token& token : tokenize(text, {})) macro.replacement.push_back({token});
  return enter_macro(header, std::move(macro), {});
}

void init_predefined_macros(const std::vector<a_def_undef>& defs_from_cmd_line) {
  const auto enter_all = [](const auto& macros) {
    for (const a_predefined_macro& macro : macros)
      enter_predef_macro(macro.text, macro.name, macro.cannot_be_redefined);
  };
  enter_all(constant_macros);
  is_cplusplus() ? enter_all(cplusplus_macros) : enter_all(c_macros);
  enter_target_macros();
  set_date_and_time_macros();
  enter_special_macros();
  for (const auto& [text, is_undef] : defs_from_cmd_line) {
    is_undef ? undefine_command_line_macro(text) : define_command_line_macro(text);
  }
}

}  // namespace fe
