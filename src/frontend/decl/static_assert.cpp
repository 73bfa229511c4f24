// Scans `static_assert (condition, "message")`.
#include "frontend/decl/parse_state.h"
#include "frontend/expr/expr.h"
#include "frontend/types/folding.h"
#include "frontend/types/layout.h"
#include "frontend/types/predicates.h"
#include "frontend/types/target.h"

namespace fe {
namespace {

// The characters that a message can show.
std::string as_narrow_text(const a_constant& string) {
  const a_targ_size_t size = size_of_type(array_element_type(string.type));
  std::string text;
  for (a_targ_size_t place = 0; place + size <= string.length; place += size) {
    uint32_t character = 0;
    for (a_targ_size_t byte = size; byte-- > 0;)
      character = character << targ_char_bit | static_cast<unsigned char>(string.value[place + byte]);
    if (character == 0) break;
    text += character < 0x80 ? char(character) : '?';
  }
  return text;
}

}  // namespace

void static_assert_declaration() {
  const a_source_position position = pos_curr_token;
  const a_stop_token parenthesis(tok_rparen);
  get_token();
  if (!required_token(tok_lparen, ec_exp_lparen)) return;
  const a_constant condition = [] {
    const a_stop_token comma(tok_comma);
    return scan_integral_constant_expression();
  }();
  required_token(tok_comma, ec_exp_comma);
  if (required_token_no_advance(tok_string_literal, ec_exp_string_literal)) {
    const bool has_failed = condition.kind == ck_integer && is_false_constant(condition);
    if (has_failed && const_for_curr_token.kind == ck_string)
      pos_diagnostic(ec_static_assert, position, as_narrow_text(const_for_curr_token));
    get_token();
  }
  required_token(tok_rparen, ec_exp_rparen);
}

}  // namespace fe
