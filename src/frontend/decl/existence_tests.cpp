// Microsoft's `__if_exists (name) { ... }` and `__if_not_exists (name) { ... }`: the braces hold
// declarations, members or statements that the program only has if the name is declared, or isn't.
#include <optional>

#include "frontend/decl/declarations.h"
#include "frontend/diag/error_trap.h"
#include "frontend/host/memory.h"
#include "frontend/lex/token_stream.h"
#include "frontend/symbols/lookup.h"
#include "frontend/symbols/qualified_names.h"

namespace fe {
namespace {

// No answer where there is no name.
std::optional<bool> is_declared_name() {
  const an_error_trap trap;  // a name that its class lacks is an answer, not an error
  if (!scan_qualified_name()) return std::nullopt;
  a_locator name = locator_for_curr_id;
  name.symbol = nullptr;
  const a_symbol* symbol = normal_id_lookup(name);
  return symbol && symbol->kind != sk_undefined;
}

}  // namespace

bool enter_tested_block() {
  check_stack();
  const bool is_wanted = curr_token == tok_if_exists;
  get_token();
  required_token(tok_lparen, ec_exp_lparen);
  bool is_entered = false;
  {
    const a_stop_token parenthesis(tok_rparen);
    if (const std::optional<bool> is_declared = is_declared_name())
      is_entered = *is_declared == is_wanted;
    else
      diagnostic(ec_exp_identifier);
    if (curr_token != tok_rparen) get_token();
    required_token(tok_rparen, ec_exp_rparen);
  }
  if (curr_token != tok_lbrace) {
    diagnostic(ec_exp_lbrace);
    return false;
  }
  if (!is_entered) {
    skip_bracketed_tokens();
    return false;
  }
  get_token();
  return true;
}

}  // namespace fe
