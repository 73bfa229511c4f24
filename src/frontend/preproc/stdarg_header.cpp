/*
 * Stands in for `<stdarg.h>` and `<cstdarg>` without opening a file. An inclusion becomes the
 * tokens of a directive, which is recognized later by its spelling and then carried out. That
 * enters the operators as macros and keywords, and declares va_list by giving the parser a piece
 * of source text. Both tests for the header fail unless stdarg references are passed to the
 * generated code.
 */
#include "frontend/preproc/stdarg_header.h"

#include "frontend/decl/own_declarations.h"
#include "frontend/driver/settings.h"
#include "frontend/host/memory.h"
#include "frontend/lex/lexer.h"
#include "frontend/lex/token_stream.h"
#include "frontend/opencl/predeclared_types.h"
#include "frontend/preproc/predefined_macros.h"
#include "frontend/symbols/lookup.h"
#include "frontend/symbols/symbol_table.h"

namespace fe {
namespace {

constexpr std::string_view cplusplus_header = "cstdarg";

// The macro expands to its own name, so `#ifdef va_start` holds while a use still reaches the
// parser as the keyword. A second inclusion finds both in place and changes nothing.
void enter_operator(a_token_kind kind) {
  const char* name = token_names[kind];
  enter_predef_macro(name, name, /*cannot_be_redefined=*/false);
  if (!settings.do_preprocessing_only && !find_keyword_symbol(find_symbol_header(name)))
    enter_keyword(kind, name);
}

}  // namespace

bool is_stdarg_header(std::string_view name) {
  return settings.pass_stdarg_references_to_generated_code &&
         (name == "stdarg.h" || (is_cplusplus() && name == cplusplus_header));
}

a_pp_token_list stdarg_directive(std::string_view name) {
  return tokenize(copy_string("#include <" + std::string(name) + ">"), {});
}

bool is_stdarg_directive(const a_pp_token_list& tokens) {
  if (!settings.pass_stdarg_references_to_generated_code || tokens.empty() || tokens[0].kind != tok_sharp)
    return false;
  const std::string text = spell_tokens(tokens);
  return text == "#include <stdarg.h>" || text == "#include <cstdarg>";
}

void include_stdarg_header(const a_pending_pragma& directive) {
  for (const a_token_kind kind : {tok_va_start, tok_va_arg, tok_va_end}) enter_operator(kind);
  if (settings.c99_mode || settings.cpp11_mode) enter_operator(tok_va_copy);
  if (settings.do_preprocessing_only) return;

  const bool is_in_namespace = is_cplusplus() && settings.namespaces_enabled;
  // Only the first inclusion declares the type. The built-in name is entered first, because the
  // typedef refers to it.
  if (!builtin_va_list_type()) {
    const std::string name = "typedef " + std::string(builtin_va_list_name) + " va_list;";
    enter_va_list(builtin_va_list_name);
    scan_own_declarations(is_in_namespace ? "namespace std {" + name + "}" : name);
  }
  constexpr size_t place_of_name = 2;  // in `include <name`
  // Done at each inclusion of the C header, so va_list becomes visible outside `std` even if
  // `<cstdarg>` came first.
  if (is_in_namespace && (*directive.tokens)[place_of_name].text != cplusplus_header)
    scan_own_declarations("using std::va_list;");
}

a_type* builtin_va_list_type() {
  const a_symbol* symbol = type_name_lookup(find_symbol_header(builtin_va_list_name));
  return symbol ? symbol->type : nullptr;
}

}  // namespace fe
