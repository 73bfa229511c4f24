// Exceptions are disabled. A try statement is one error, and its block is checked all the same.
#include "frontend/lex/token_stream.h"
#include "frontend/stmt/scanners.h"

namespace fe {

// try { ... } catch (...) { ... }
void try_statement() {
  diagnostic(ec_no_exception_support);
  get_token();
  if (!required_token_no_advance(tok_lbrace, ec_exp_lbrace)) return;
  statement();
  required_token_no_advance(tok_catch, ec_missing_handler);
  while (loop_token(tok_catch)) {
    if (curr_token == tok_lparen) skip_bracketed_tokens();
    if (curr_token == tok_lbrace) skip_bracketed_tokens();
  }
}

}  // namespace fe
