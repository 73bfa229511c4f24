#include "frontend/decl/own_declarations.h"

#include "frontend/decl/parse_state.h"
#include "frontend/driver/settings.h"
#include "frontend/host/memory.h"
#include "frontend/il/make_types.h"
#include "frontend/lex/lexer.h"
#include "frontend/lex/token_stream.h"
#include "frontend/symbols/scope_stack.h"
#include "frontend/symbols/symbol_table.h"

namespace fe {

void scan_own_declarations(const std::string& text, a_source_position position) {
  a_token_cache tokens;
  for (const a_pp_token& token : tokenize({copy_string(text), text.size()}, position)) {
    tokens.push_back(convert_directive_token(token));
    const a_symbol* keyword = token.header ? find_keyword_symbol(token.header) : nullptr;
    if (keyword) tokens.back().kind = static_cast<a_token_kind>(keyword->keyword);
  }
  tokens.push_back(convert_directive_token({}));
  const a_scope_depth_guard scopes;
  push_scope(sck_instantiation);
  leave_open_function();
  const a_token_replay replay(tokens);
  while (curr_token != tok_end_of_source) namespace_scope_declaration();
}

void declare_microsoft_names() {
  const bool is_host = settings.kiv_opencl_language_version == opencl_none;
  const std::string size_type = is_64_bit_target() ? "unsigned long" : "unsigned int";
  if (!is_cplusplus()) return scan_own_declarations("void* _alloca(" + size_type + ");");
  if (is_host) scan_own_declarations("typedef " + size_type + " size_t;");
  if (settings.nullptr_enabled && settings.decltype_enabled)
    scan_own_declarations("namespace std { typedef decltype(nullptr) nullptr_t; }");
  if (!is_host || !settings.bool_is_keyword || is_microsoft_since(1310)) return;
  a_locator name = make_locator("bool");
  enter_typedef_symbol(bool_type(), name, file_scope_depth);
}

}  // namespace fe
