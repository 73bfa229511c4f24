// Keeps the stack of open conditionals. A group is skipped by the same code that reads its directives when it
// isn't: each conditional knows whether one of its groups may still be taken.
#include "frontend/preproc/conditionals.h"

#include "frontend/driver/settings.h"
#include "frontend/expr/expr.h"
#include "frontend/host/memory.h"
#include "frontend/host/scoped_value.h"
#include "frontend/lex/input.h"
#include "frontend/lex/lexer.h"
#include "frontend/lex/token_stream.h"
#include "frontend/preproc/assertions.h"
#include "frontend/preproc/directives.h"
#include "frontend/preproc/expansion.h"

namespace fe {
namespace {

struct a_conditional {
  enum a_state {
    taking,     // the current group is part of the program
    searching,  // no group has been so far
    done,       // an earlier one was, or the whole conditional is skipped
  };
  a_source_position position;
  a_state state;
  bool else_seen = false;
};

struct the_conditionals {
  std::vector<a_conditional> stack;
};

std::vector<a_conditional>& pp_if_stack() { return run_state<the_conditionals>().stack; }

size_t depth_within_file() { return pp_if_stack().size() - curr_input->base_pp_if_stack_depth; }

bool is_skipping() { return !pp_if_stack().empty() && pp_if_stack().back().state != a_conditional::taking; }

a_token_cache scan_condition_tokens() {
  a_token_cache tokens;
  do {
    const a_pp_token token = next_expanded_token();
    tokens.push_back(
        convert_directive_token(token.kind == tok_sharp ? scan_assert_predicate_reference(token) : token));
  } while (tokens.back().kind != tok_newline);
  return tokens;
}

bool evaluate_pp_if_expression() {
  const a_scoped_value reading(currently_in_pp_if_skip, false);
  const a_scoped_value in_expression(in_pp_if_expression, true);
  const uint64_t errors_before = total_errors;
  const a_token_cache tokens = scan_condition_tokens();
  const a_token_replay replay(tokens);
  const a_constant value = scan_pp_expression();
  if (curr_token != tok_newline && total_errors == errors_before) {
    pos_diagnostic(ec_extra_text_in_pp_directive, pos_curr_token);
  }
  return value.kind == ck_integer && value.integer_value != 0;
}

// For #ifdef and #ifndef.
bool test_name(bool wanted_defined) {
  const a_pp_token name = lex_token();
  if (name.kind != tok_identifier) {
    pos_diagnostic(name.kind == tok_pp_number ? es_warning : es_error, ec_exp_identifier, name.position);
    return false;
  }
  if (!wanted_defined && curr_input->guard_state == a_guard_state::nothing_seen) {
    curr_input->guard_state = a_guard_state::open;
    curr_input->guard = name.header;
  }
  check_end_of_directive();
  return test_macro_defined(name) == wanted_defined;
}

void perform_if(const a_pp_token& directive) {
  a_conditional::a_state state = a_conditional::done;
  if (!is_skipping()) {
    const std::string_view name = directive.text();
    const bool condition = name == "if" ? evaluate_pp_if_expression() : test_name(name == "ifdef");
    state = condition ? a_conditional::taking : a_conditional::searching;
  }
  if (curr_input->guard_state != a_guard_state::open) curr_input->guard_state = a_guard_state::not_guarded;
  pp_if_stack().push_back({directive.position, state});
}

bool has_open_conditional(const a_pp_token& directive) {
  if (depth_within_file() > 0) return true;
  pos_diagnostic(ec_missing_pp_if, directive.position);
  return false;
}

// #elif and #else.
void start_next_group(const a_pp_token& directive, bool is_else) {
  if (!has_open_conditional(directive)) return;
  if (pp_if_stack().back().else_seen) {
    const bool is_tolerated =
        settings.C_dialect == C_dialect_pcc || (settings.microsoft_mode && settings.microsoft_version < 1200);
    return pos_diagnostic(!is_else       ? es_error
                          : is_tolerated ? es_warning
                                         : es_discretionary_error,
                          ec_pp_else_already_appeared, directive.position);
  }
  if (depth_within_file() == 1) curr_input->guard_state = a_guard_state::not_guarded;
  if (is_else) check_end_of_directive();

  a_conditional& conditional = pp_if_stack().back();
  conditional.else_seen = is_else;
  if (conditional.state != a_conditional::searching) {
    conditional.state = a_conditional::done;
  } else if (is_else || evaluate_pp_if_expression()) {
    conditional.state = a_conditional::taking;
  }
}

void end_conditional(const a_pp_token& directive) {
  if (!has_open_conditional(directive)) return;
  pp_if_stack().pop_back();
  if (depth_within_file() == 0 && curr_input->guard_state == a_guard_state::open) {
    curr_input->guard_state = a_guard_state::closed;
  }
  check_end_of_directive();
}

bool update_conditionals(const a_pp_token& directive) {
  const std::string_view name = directive.text();
  if (name == "if" || name == "ifdef" || name == "ifndef") {
    perform_if(directive);
  } else if (name == "elif" || name == "else") {
    start_next_group(directive, name == "else");
  } else if (name == "endif") {
    end_conditional(directive);
  } else {
    return false;
  }
  return true;
}

// Passes over lines up to the "#" of a directive; false at the end of the file.
bool skip_to_directive() {
  const a_scoped_value across_lines(in_preprocessing_directive, false);
  for (;;) {
    const a_token_kind kind = lex_token().kind;
    if (kind == tok_end_of_source) return false;
    if (kind == tok_sharp && lexed_token_starts_line) return true;
  }
}

void skip_to_endif() {
  const a_scoped_value skipping(currently_in_pp_if_skip, true);
  while (is_skipping()) {
    skip_rest_of_directive();
    if (!skip_to_directive()) return;
    const a_pp_token name = lex_token();
    if (!update_conditionals(name) && settings.strict_ansi_mode && !is_known_directive(name))
      pos_diagnostic(es_warning, ec_bad_pp_directive_keyword, name.position);
  }
}

}  // namespace

bool proc_conditional_directive(const a_pp_token& name) {
  if (!update_conditionals(name)) return false;
  skip_to_endif();
  return true;
}

size_t pp_if_stack_depth() { return pp_if_stack().size(); }

void verify_that_all_pp_ifs_were_closed() {
  for (; depth_within_file() > 0; pp_if_stack().pop_back()) {
    pos_diagnostic(ec_missing_endif, pp_if_stack().back().position);
  }
}

}  // namespace fe
