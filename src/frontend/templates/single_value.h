// `T x = ts...;` takes the expansion of a pack that gives one value.
#pragma once

#include "frontend/diag/diagnostics.h"
#include "frontend/expr/operand.h"
#include "frontend/lex/scanner.h"
#include "frontend/templates/packs.h"

namespace fe {

// Calls `scan` for the initializer that begins at the current token. Of several values the first counts.
template <class Scan>
an_operand scan_single_value(Scan scan) {
  const a_source_position position = pos_curr_token;
  a_pack_expansion expansion({tok_comma, tok_semicolon, tok_rbrace});
  if (!expansion) return scan();
  if (!expansion.go_to_next_element()) {
    pos_diagnostic(ec_empty_pack_expansion, position);
    return make_error_operand();
  }
  an_operand value = scan();
  if (expansion.go_to_next_element()) {
    pos_diagnostic(ec_excess_pack_expansion, position);
    while (curr_token != tok_end_of_source) get_token();
  }
  return value;
}

}  // namespace fe
