// Pragmas between their directive and their effect. Each waits at the token that follows it, until the parser
// binds it to a declaration or statement, or moves on.
#pragma once

#include <functional>

#include "frontend/lex/scanner.h"

namespace fe {

enum a_pragma_kind : uint8_t {
  pk_printf_args,
  pk_scanf_args,
  pk_lint_argsused,
  pk_lint_varargs,
  pk_lint_notreached,
  pk_instantiate,
  pk_do_not_instantiate,
  pk_can_instantiate,
  pk_define_type_info,
  pk_pack,
  pk_ident,
  pk_once,
  pk_hdrstop,
  pk_no_pch,
  pk_stdc,
  pk_opencl,
  pk_unroll,
  pk_gcc,
  pk_diag_suppress,
  pk_diag_remark,
  pk_diag_warning,
  pk_diag_error,
  pk_diag_once,
  pk_diag_default,
  pk_db_opt,
  pk_db_name,
  pk_push_macro,
  pk_pop_macro,
  pk_start_map_region,
  pk_stop_map_region,
  pk_comment,
  pk_conform,
  pk_include_alias,
  pk_stdarg_header,
  pk_last
};

struct a_pending_pragma {
  a_pending_pragma* next = nullptr;
  a_pragma_kind kind{};
  a_source_position position;  // of the "#", the operator or the comment
  a_source_position name_position;
  const a_token_cache* tokens = nullptr;  // those behind the name
  int lint_count = 0;                     // of a VARARGS comment
};

// Runs the pragmas before the current token, and reports those that needed a construct.
void process_curr_token_pragmas();
// At the first token of a declaration or statement: sets aside, in the innermost scope, the pragmas that bind
// to it, and runs the others. Tells whether any were set aside.
bool select_curr_construct_pragmas(bool keep_earlier = false);
// Binds them to a declared symbol or to a statement.
void process_curr_construct_pragmas(a_symbol* symbol, a_statement* statement = nullptr);
// Drops them, with a message or without.
void cannot_bind_to_curr_construct();
void discard_curr_construct_pragmas();
// Takes those of one kind from them.
a_pending_pragma* extract_specific_pragmas(a_pragma_kind kind);
// Where STDC pragmas may stand: between the file scope's declarations, and at the head of a block.
void check_for_stdc_pragmas();

// For the scanner: a pragma that a comment stands for, and those that have been met since the last token.
a_pending_pragma& add_pseudo_pragma(a_pragma_kind kind, a_source_position position);
a_pending_pragma* take_pragmas_before_token();
a_pending_pragma* copy_of_pragmas(const a_pending_pragma* pragmas);

// For a handler: while `read` runs, the scanner gives the pragma's tokens, then tok_end_of_source. Tokens
// that are left over are an error, unless it returns false, as it has reported something.
void read_pragma(const a_pending_pragma& pragma, const std::function<bool()>& read);

}  // namespace fe
