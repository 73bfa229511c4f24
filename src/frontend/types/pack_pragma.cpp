// `#pragma pack`, which limits the alignment of the members of the structs and unions that follow it.
#include <algorithm>
#include <deque>
#include <string>
#include <vector>

#include "frontend/diag/diagnostics.h"
#include "frontend/driver/settings.h"
#include "frontend/host/memory.h"
#include "frontend/preproc/pragmas.h"
#include "frontend/types/layout.h"
#include "frontend/types/local_pack.h"
#include "frontend/types/target.h"

namespace fe {
namespace {

struct a_saved_pack_value {
  std::string identifier;
  an_alignment value;
};

struct a_pack_state {
  an_alignment value = 0;  // 0: no limit
  const a_symbol* owner = nullptr;
  std::vector<a_saved_pack_value> stack;
};

struct the_pack_states {
  std::deque<a_pack_state> states{1};  // that of the source, and the local ones
};

a_pack_state& pack_state() { return run_state<the_pack_states>().states.back(); }

// Microsoft's and GNU compilers go on after what others refuse.
an_error_severity severity_of_misuse() { return settings.microsoft_mode || is_gnu() ? es_warning : es_error; }

bool take_word(std::string_view word) {
  return curr_token_is_identifier_string(word) && loop_token(tok_identifier);
}

// value: integer-constant
bool scan_value() {
  if (curr_token != tok_int_constant) {
    diagnostic(ec_exp_int_constant);
    return false;
  }
  const uint64_t value = const_for_curr_token.integer_value;
  const bool is_valid = (value == 0 && is_gnu()) || check_pack_alignment_value(value);
  if (!is_valid) diagnostic(settings.microsoft_mode ? es_warning : es_error, ec_bad_pack_alignment);
  if (is_valid || !settings.microsoft_mode) pack_state().value = is_valid ? value : 0;
  get_token();
  return true;
}

// An unknown identifier is reported, and one entry is popped all the same.
void pop(const std::string& identifier, a_source_position position) {
  std::vector<a_saved_pack_value>& stack = pack_state().stack;
  if (stack.empty()) return pos_diagnostic(severity_of_misuse(), ec_empty_pack_alignment_stack, position);
  if (!identifier.empty()) {
    const auto found = std::find_if(stack.rbegin(), stack.rend(), [&](const a_saved_pack_value& saved) {
      return saved.identifier == identifier;
    });
    if (found == stack.rend())
      pos_diagnostic(severity_of_misuse(), ec_not_found_on_pack_alignment_stack, position, identifier);
    else
      stack.erase(found.base(), stack.end());
  }
  pack_state().value = stack.back().value;
  stack.pop_back();
}

// Behind `push` or `pop`: [, identifier] [, value]
bool scan_stack_operation(bool is_push, a_source_position position) {
  std::string identifier;
  bool has_more = loop_token(tok_comma);
  if (has_more && curr_token == tok_identifier) {
    identifier = il_string_for_curr_token();
    get_token();
    has_more = loop_token(tok_comma);
  }
  if (is_push)
    pack_state().stack.push_back({identifier, pack_state().value});
  else
    pop(identifier, position);

  if (has_more) return scan_value();
  if (curr_token == tok_rparen || curr_token == tok_end_of_source) return true;
  diagnostic(ec_exp_comma);
  return false;
}

// What Microsoft's compiler reads behind `show`.
void skip_arguments_of_show() {
  if (!settings.microsoft_mode || curr_token == tok_rparen || curr_token == tok_end_of_source) return;
  diagnostic(ec_pragma_pack_show_args_ignored);
  while (curr_token != tok_rparen && curr_token != tok_end_of_source) get_token();
}

// nothing | value | show | push ... | pop ...
bool scan_arguments() {
  const a_source_position position = pos_curr_token;
  a_pack_state& state = pack_state();
  if (take_word("push")) return scan_stack_operation(true, position);
  if (take_word("pop")) return scan_stack_operation(false, position);
  if (take_word("show")) {
    pos_diagnostic(ec_value_of_pragma_pack_show, position,
                   state.value ? std::to_string(state.value) : "not set");
    skip_arguments_of_show();
  } else if (curr_token == tok_rparen || curr_token == tok_end_of_source) {
    state.value = 0;
  } else {
    return scan_value();
  }
  return true;
}

}  // namespace

an_alignment current_max_alignment_for_class_members() {
  return pack_state().value ? pack_state().value : settings.default_max_member_alignment;
}

an_alignment& pragma_pack_alignment() { return pack_state().value; }

bool check_pack_alignment_value(uint64_t value) {
  return value != 0 && value <= targ_maximum_pack_alignment && (value & (value - 1)) == 0;
}

a_local_pack::a_local_pack(an_alignment value, const a_symbol* owner) {
  run_state<the_pack_states>().states.push_back({value, owner, {}});
}
a_local_pack::~a_local_pack() { run_state<the_pack_states>().states.pop_back(); }

void pack_pragma(const a_pending_pragma& pragma) {
  const an_alignment before = pack_state().value;
  read_pragma(pragma, [] {
    if (!loop_token(tok_lparen)) diagnostic(severity_of_misuse(), ec_exp_lparen);
    if (!scan_arguments()) return false;
    const bool is_closed = loop_token(tok_rparen);
    if (!is_closed) diagnostic(severity_of_misuse(), ec_exp_rparen);
    return is_closed;
  });
  if (pack_state().owner && pack_state().value != before)
    pos_diagnostic(ec_local_pragma_pack, pragma.position, pack_state().owner);
}

}  // namespace fe
