// `__LINE__` and its kin, `defined` and `_Pragma`.
#include "frontend/preproc/special_macros.h"

#include "frontend/driver/settings.h"
#include "frontend/host/files.h"
#include "frontend/host/memory.h"
#include "frontend/lex/input.h"
#include "frontend/lex/lexer.h"
#include "frontend/lex/positions.h"
#include "frontend/preproc/directives.h"
#include "frontend/preproc/expansion.h"
#include "frontend/preproc/pragma_recording.h"
#include "frontend/preproc/predefined_macros.h"
#include "frontend/symbols/references.h"

namespace fe {
namespace {

// One count for the whole thread: the first use gives 0, and each use takes a number, whichever
// file it is in.
thread_local uint64_t counter_macro_value = 0;

// An expansion that ends too early has no position of its own.
a_source_position position_of_operand(const a_pp_token& token, const a_pp_token& name) {
  return token.position.seq ? token.position : name.position;
}

void report_operand(an_error_code message, const a_pp_token& token, const a_pp_token& name) {
  pos_diagnostic(message, position_of_operand(token, name));
}

// defined name | defined "(" name ")"
bool evaluate_defined(const a_pp_token& name) {
  // Read without expansion, or else a name that is defined would be replaced by its value before
  // it could be tested.
  a_pp_token operand = next_unexpanded_token();
  const bool parenthesized = operand.kind == tok_lparen;
  if (parenthesized) operand = next_unexpanded_token();
  // The wrong token is used up, but nothing behind it is read; the operator then counts as false.
  if (operand.kind != tok_identifier) {
    report_operand(ec_exp_identifier, operand, name);
    return false;
  }
  if (parenthesized) {
    const a_pp_token closing = next_unexpanded_token();
    // A missing ")" doesn't change the result. Where the input ends too early it is worth only a
    // remark, except in Microsoft's mode from 1301 on; any other token in its place is an error.
    const bool is_optional = closing.ends_input() && !is_microsoft_since(1301);
    if (closing.kind != tok_rparen)
      pos_diagnostic(is_optional ? es_remark : es_error, ec_exp_rparen, position_of_operand(closing, name));
  }
  return test_macro_defined(operand);
}

// The line that is being read, except for a name that waited in an argument on an earlier one.
a_seq_number line_of_use(const a_pp_token& name) {
  return name.from_macro ? curr_seq_number : std::min(name.position.seq, curr_seq_number);
}

std::string timestamp_text() {
  // The time is that of the file being read at the moment, which may be an included one. Zero
  // means that it isn't known.
  const std::time_t time = curr_input->contents->modification_time;
  return '"' + (time ? format_time(time, "%a %b %e %T %Y") : "<unknown>") + '"';
}

// Starting behind the first quote skips a prefix such as L, and the loop stops before the closing
// quote. Only `\"` and `\\` lose their backslash: `L"a \"b\" \n"` becomes `a "b" \n`.
std::string destringize(std::string_view literal) {
  std::string text;
  for (size_t i = literal.find('"') + 1; i + 1 < literal.size(); ++i) {
    if (literal[i] == '\\' && (literal[i + 1] == '\\' || literal[i + 1] == '"')) ++i;
    text += literal[i];
  }
  return text;
}

}  // namespace

std::string special_macro_text(a_special_macro macro, const a_pp_token& name) {
  switch (macro) {
    case a_special_macro::line:
      return std::to_string(conv_seq_to_file_and_line(line_of_use(name)).line);
    case a_special_macro::file:
      return quoted_file_name(conv_seq_to_file_and_line(name.position.seq).file_name());
    case a_special_macro::base_file:
      return quoted_file_name(settings.primary_source_file_name);
    case a_special_macro::counter:
      return std::to_string(counter_macro_value++);
    case a_special_macro::timestamp:
      return timestamp_text();
    case a_special_macro::stdc:
      return seq_is_in_system_header(curr_seq_number) || !stdc_value_is_one() ? "0" : "1";
    default:
      return evaluate_defined(name) ? "1L" : "0L";
  }
}

// _Pragma "(" string-literal ")"
void proc_pragma_operator(const a_pp_token& name) {
  // The operands are read with expansion, so the string may come from a macro.
  const a_pp_token opening = next_expanded_token();
  if (opening.kind != tok_lparen) return report_operand(ec_exp_lparen, opening, name);
  const a_pp_token literal = next_expanded_token();
  const bool has_string = literal.kind == tok_string_literal;
  if (!has_string) report_operand(ec_exp_string_literal, literal, name);
  // In `_Pragma()` the ")" has been read already; reading on would swallow a token behind the
  // operator.
  if (literal.kind == tok_rparen) return;

  // Read even if the string was wrong, so that in `_Pragma(x)` the ")" doesn't stay behind in the
  // program's text.
  const a_pp_token closing = next_expanded_token();
  if (!has_string) return;
  if (closing.kind != tok_rparen) report_operand(ec_exp_rparen, closing, name);

  const std::string text = destringize(literal.text());
  charge_lasting_tokens(text.size());
  a_pp_token_list tokens = tokenize({copy_string(text), text.size()}, name.position);
  for (a_pp_token& token : tokens) token.from_macro = true;
  record_pragma(tokens, name.position, a_pragma_form::pragma_operator);
}

// __pragma "(" tokens ")"
void proc_microsoft_pragma_operator(const a_pp_token& name) {
  const a_pp_token opening = next_unexpanded_token();
  if (opening.kind != tok_lparen) return report_operand(ec_exp_lparen, opening, name);
  a_pp_token_list tokens;
  for (size_t depth = 1;;) {
    const a_pp_token token = next_unexpanded_token();
    // An operator that isn't closed records nothing, and the tokens read so far are dropped.
    if (token.ends_input()) return report_operand(ec_exp_rparen, token, name);
    // In `__pragma(warning(disable: 1))` the depth goes 1, 2, 1, 0. The inner parentheses are
    // recorded, the last one isn't.
    depth += (token.kind == tok_lparen) - (token.kind == tok_rparen);
    if (depth == 0) break;
    charge_lasting_tokens(1);
    tokens.push_back(token);
  }
  record_pragma(tokens, name.position, a_pragma_form::microsoft_operator);
}

}  // namespace fe
