#include "frontend/decl/own_declarations.h"

#include "frontend/decl/parse_state.h"
#include "frontend/host/memory.h"
#include "frontend/lex/lexer.h"
#include "frontend/lex/token_stream.h"
#include "frontend/symbols/scope_stack.h"

namespace fe {

void scan_own_declarations(const std::string& text, a_source_position position) {
  a_token_cache tokens;
  for (const a_pp_token& token : tokenize({copy_string(text), text.size()}, position)) {
    tokens.push_back(convert_directive_token(token));
    const a_symbol* keyword = token.header ? find_keyword_symbol(token.header) : nullptr;
    if (keyword) tokens.back().kind = static_cast<a_token_kind>(keyword->keyword.token);
  }
  tokens.push_back(convert_directive_token({}));
  const a_scope_depth_guard scopes;
  push_scope(sck_instantiation);
  leave_open_function();
  const a_token_replay replay(tokens);
  while (curr_token != tok_end_of_source) namespace_scope_declaration();
}

}  // namespace fe
