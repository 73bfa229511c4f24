// The predicates that have been asserted, with their answers.
#include "frontend/preproc/assertions.h"

#include <map>
#include <optional>
#include <set>

#include "frontend/host/memory.h"
#include "frontend/preproc/directives.h"
#include "frontend/preproc/expansion.h"
#include "frontend/preproc/precompiled_headers.h"

namespace fe {
namespace {

struct the_assertions {
  std::map<std::string_view, std::set<std::string>> answers;
};

std::set<std::string>& answers_of(std::string_view predicate) {
  return run_state<the_assertions>().answers[predicate];
}

struct an_assertion {
  std::string_view predicate;
  std::optional<std::string> answer;  // each token with a blank behind it
};

std::nullopt_t fail(an_error_code message, const a_pp_token& token) {
  pos_diagnostic(message, token.position);
  return std::nullopt;
}

// name [ "(" tokens ")" ]
std::optional<an_assertion> scan_assertion(bool needs_answer) {
  const a_pp_token name = next_unexpanded_token();
  if (name.kind != tok_identifier) return fail(ec_exp_identifier, name);
  const a_pp_token opening = next_unexpanded_token();
  if (opening.ends_input() && !needs_answer) return an_assertion{name.header->text(), std::nullopt};
  if (opening.kind != tok_lparen) return fail(ec_exp_lparen, opening);

  std::string answer;
  for (size_t depth = 1;;) {
    const a_pp_token token = next_unexpanded_token();
    if (token.ends_input()) return fail(ec_exp_rparen, token);
    depth += (token.kind == tok_lparen) - (token.kind == tok_rparen);
    if (depth == 0) return an_assertion{name.header->text(), answer};
    answer.append(token.text()) += ' ';
  }
}

}  // namespace

void proc_assert() {
  give_up_creation_of_precompiled_header();
  const std::optional<an_assertion> assertion = scan_assertion(false);
  if (!assertion) return;
  if (assertion->answer) answers_of(assertion->predicate).insert(*assertion->answer);
  check_end_of_directive();
}

void proc_unassert() {
  give_up_creation_of_precompiled_header();
  const std::optional<an_assertion> assertion = scan_assertion(false);
  if (!assertion) return;
  if (assertion->answer) {
    answers_of(assertion->predicate).erase(*assertion->answer);
  } else {
    answers_of(assertion->predicate).clear();
  }
  check_end_of_directive();
}

a_pp_token scan_assert_predicate_reference(const a_pp_token& sharp) {
  const std::optional<an_assertion> test = scan_assertion(true);
  return make_pp_token(test && answers_of(test->predicate).count(*test->answer) ? "1" : "0", sharp.position);
}

}  // namespace fe
