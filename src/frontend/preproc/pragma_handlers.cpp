// The small pragmas. Each is read by a function that tells whether all went well.
#include "frontend/preproc/pragma_handlers.h"

#include "frontend/decl/attributes.h"
#include "frontend/diag/severity.h"
#include "frontend/host/debug.h"
#include "frontend/il/alloc.h"
#include "frontend/il/constants.h"
#include "frontend/lex/input.h"
#include "frontend/types/integers.h"
#include "frontend/types/predicates.h"

namespace fe {
namespace {

bool warn(an_error_code message) {
  pos_diagnostic(es_warning, message, pos_curr_token);
  return false;
}

bool fail(an_error_code message) {
  pos_diagnostic(message, pos_curr_token);
  return false;
}

bool warn_if_text_follows() { return curr_token == tok_end_of_source || warn(ec_extra_text_in_pp_directive); }

bool read_ident_string() {
  if (curr_token == tok_string_literal && const_for_curr_token.kind == ck_error) return false;
  if (curr_token != tok_string_literal || !is_ordinary_string_constant(const_for_curr_token)) {
    return fail(ec_bad_ident_string);
  }
  get_token();
  return warn_if_text_follows();
}

a_stdc_pragma_value* take_stdc_state() {
  if (loop_identifier("FP_CONTRACT")) return &curr_fp_contract_state;
  if (loop_identifier("FENV_ACCESS")) return &curr_fenv_access_state;
  return loop_identifier("CX_LIMITED_RANGE") ? &curr_cx_limited_range_state : nullptr;
}

bool read_stdc_setting() {
  a_stdc_pragma_value* state = take_stdc_state();
  if (!state) return warn(ec_unrecognized_stdc_pragma);
  for (const auto& [word, value] : {std::pair("ON", spv_on), {"OFF", spv_off}, {"DEFAULT", spv_default}}) {
    if (loop_identifier(word)) {
      *state = value;
      return true;
    }
  }
  return warn(ec_bad_stdc_pragma_arg);
}

// "visibility" ( "push" "(" kind ")" | "pop" )
bool read_gcc_visibility() {
  if (!loop_identifier("visibility")) return warn(ec_unrecognized_gcc_pragma);
  if (loop_identifier("pop")) {
    pop_ELF_visibility();
    return warn_if_text_follows();
  }
  if (!loop_identifier("push")) return warn(ec_unrecognized_gcc_visibility_pragma);
  if (!loop_token(tok_lparen)) return warn(ec_exp_lparen);
  if (curr_token == tok_identifier) {
    const an_elf_visibility_kind visibility = ELF_visibility_from_string(locator_for_curr_id.header->text());
    if (visibility == an_elf_visibility_kind{}) warn(ec_unrecognized_visibility);
    push_ELF_visibility(visibility);
    get_token();
    if (!loop_token(tok_rparen)) return warn(ec_exp_rparen);
  }
  return warn_if_text_follows();
}

a_severity_change severity_change_of(a_pragma_kind kind) {
  switch (kind) {
    case pk_diag_suppress:
      return a_severity_change::suppress;
    case pk_diag_remark:
      return a_severity_change::to_remark;
    case pk_diag_warning:
      return a_severity_change::to_warning;
    case pk_diag_error:
      return a_severity_change::to_error;
    case pk_diag_once:
      return a_severity_change::show_once;
    default:
      return a_severity_change::restore_default;
  }
}

// [ "=" ] message { "," message }, where a message is a number or a tag.
bool read_message_list(a_severity_change change) {
  loop_token(tok_assign);
  do {
    if (curr_token == tok_int_constant) {
      if (!set_severity_for_error_number(const_for_curr_token.integer_value, change, false)) {
        warn(ec_invalid_error_number);
      }
    } else if (curr_token != tok_identifier) {
      warn(ec_exp_error_argument);
    } else if (!set_severity_for_error_tag(locator_for_curr_id.header->text(), change, false)) {
      warn(ec_invalid_error_tag);
    }
    get_token();
  } while (loop_token(tok_comma));
  return curr_token == tok_end_of_source || warn(ec_exp_comma);
}

// Without a factor, which is kept as 0, the loop is to be unrolled completely. It may stand in parentheses.
bool read_unroll_factor(int& factor) {
  if (curr_token == tok_end_of_source) {
    factor = 0;
    return true;
  }
  int parentheses = 0;
  while (loop_token(tok_lparen)) ++parentheses;
  const uint64_t value = curr_token == tok_int_constant ? const_for_curr_token.integer_value : 0;
  if (value < 1 || value >= INT32_MAX) return fail(ec_invalid_unrollfactor);
  get_token();
  for (; parentheses > 0; --parentheses)
    if (!loop_token(tok_rparen)) return fail(ec_exp_rparen);
  factor = value;
  return true;
}

}  // namespace

void once_pragma(const a_pending_pragma& pragma) {
  curr_input->contents->once = true;
  read_pragma(pragma, [] { return true; });
}

void ident_pragma(const a_pending_pragma& pragma) { read_pragma(pragma, read_ident_string); }

void stdc_pragma(const a_pending_pragma& pragma) { read_pragma(pragma, read_stdc_setting); }

void gcc_pragma(const a_pending_pragma& pragma) { read_pragma(pragma, read_gcc_visibility); }

void diag_pragma(const a_pending_pragma& pragma) {
  read_pragma(pragma, [&] { return read_message_list(severity_change_of(pragma.kind)); });
}

void debug_pragma(const a_pending_pragma& pragma) {
  if (!db_active) return pos_diagnostic(ec_db_opt_needs_debug_option, pragma.name_position);
  std::string argument;
  for (const a_cached_token& token : *pragma.tokens) argument += token.text;
  pragma.kind == pk_db_opt ? void(proc_debug_option(argument)) : proc_debug_name_option(argument);
}

void record_arg_pragma(const a_pending_pragma& pragma, a_symbol* symbol) {
  if (symbol->kind != sk_routine) return;
  f_skip_typerefs(symbol->routine->type)->routine_type_supplement->arg_pragma =
      pragma.kind == pk_printf_args ? af_printf : af_scanf;
}

void unroll_pragma(const a_pending_pragma& pragma, a_statement* statement) {
  if (statement->kind != stmk_for)
    return pos_diagnostic(ec_pragma_must_precede_forloop, pragma.name_position);
  read_pragma(pragma, [&] { return read_unroll_factor(statement->for_loop->unrollfactor); });
}

}  // namespace fe
