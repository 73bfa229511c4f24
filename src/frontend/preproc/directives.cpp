// Finds the directives among the lines of the source, and carries out the small ones.
#include "frontend/preproc/directives.h"

#include <algorithm>

#include "frontend/diag/severity.h"
#include "frontend/driver/settings.h"
#include "frontend/host/characters.h"
#include "frontend/host/memory.h"
#include "frontend/host/scoped_value.h"
#include "frontend/lex/input.h"
#include "frontend/lex/lexer.h"
#include "frontend/lex/literals.h"
#include "frontend/lex/positions.h"
#include "frontend/preproc/assertions.h"
#include "frontend/preproc/conditionals.h"
#include "frontend/preproc/expansion.h"
#include "frontend/preproc/includes.h"
#include "frontend/preproc/macros.h"
#include "frontend/preproc/pragma_recording.h"
#include "frontend/preproc/precompiled_headers.h"
#include "frontend/symbols/references.h"

namespace fe {
namespace {

struct a_directive {
  a_source_position position;  // of the "#"
  a_pp_token name;
};

void proc_undef() {
  const a_pp_token name = lex_token();
  if (name.kind != tok_identifier) return pos_diagnostic(ec_exp_identifier, name.position);
  if (pch_session) note_directive(a_pch_step_kind::undefine, name.position, {name});
  undefine_macro(name.header, name.position);
  check_end_of_directive();
}

bool is_digit_sequence(const a_pp_token& token) {
  return token.kind == tok_pp_number && std::all_of(token.start, token.start + token.length, is_digit);
}

// number [ string-literal ]. In the form without the word "line", flags may follow.
void proc_line_directive(const a_pp_token& number, bool is_gnu_form) {
  if (!is_digit_sequence(number)) return pos_diagnostic(ec_exp_line_number, number.position);
  a_line_number line = 0;
  if (!conv_digit_sequence(number.text(), line) || (line == 0 && !is_gnu_form)) {
    return pos_diagnostic(ec_bad_line_number, number.position);
  }

  give_up_creation_of_precompiled_header();
  a_source_file section = *curr_input->source_file;
  a_pp_token token = next_expanded_token();
  if (!token.ends_input()) {
    if (token.kind != tok_string_literal || token.start[0] != '"') {
      return pos_diagnostic(ec_exp_file_name, token.position);
    }
    section.file_name = copy_string(string_literal_value(token));
    section.is_include_file = !names_primary_source_file(section.file_name, line);
    section.from_system_include_dir = curr_input->is_system_header;
    token = next_expanded_token();
  }
  for (; is_gnu_form && is_digit_sequence(token); token = next_expanded_token()) {
    constexpr std::string_view system_header_flag = "3";
    section.from_system_include_dir |= token.text() == system_header_flag;
  }
  if (!token.ends_input()) pos_diagnostic(ec_extra_text_in_pp_directive, token.position);
  skip_rest_of_directive();
  renumber_input(alloc_record<a_source_file>(section), std::max<a_line_number>(line, 1));
}

// `tokens` are those of the pragma that have been read.
void proc_pragma(const a_directive& directive, a_pp_token_list tokens = {}) {
  for (a_pp_token token; !(token = lex_token()).ends_input();) tokens.push_back(token);
  record_pragma(tokens, directive.position, a_pragma_form::directive);
}

struct a_directive_row {
  std::string_view name;
  void (*handler)(const a_directive&);
  bool is_extension = false;
  bool is_microsoft = false;
  bool is_unknown_to_strict_mode = false;
};

constexpr a_directive_row directive_rows[] = {
    {"define", [](const a_directive&) { proc_define(); }},
    {"undef", [](const a_directive&) { proc_undef(); }},
    {"include", [](const a_directive&) { proc_include_directive(false); }},
    {"include_next", [](const a_directive&) { proc_include_directive(true); }, true},
    {"import", [](const a_directive&) { proc_import_directive(); }, false, true},
    {"using", [](const a_directive&) { proc_using_directive(); }},
    {"pragma", [](const a_directive& directive) { proc_pragma(directive); }},
    {"ident", [](const a_directive& directive) { proc_pragma(directive, {directive.name}); }, true},
    {"line", [](const a_directive&) { proc_line_directive(next_expanded_token(), false); }},
    {"error", [](const a_directive&) { catastrophe(ec_error_directive, {rest_of_source_line()}); }},
    {"warning", [](const a_directive&) { diagnostic(ec_warning_directive, rest_of_source_line()); }, false,
     false, true},
    {"assert", [](const a_directive&) { proc_assert(); }, true},
    {"unassert", [](const a_directive&) { proc_unassert(); }, true},
};

const a_directive_row* find_row(const a_pp_token& name) {
  for (const a_directive_row& row : directive_rows) {
    const bool is_unknown = (row.is_microsoft && !settings.microsoft_mode) ||
                            (row.is_unknown_to_strict_mode && settings.strict_ansi_mode);
    if (!is_unknown && name.is_identifier(row.name)) return &row;
  }
  return nullptr;
}

void dispatch(const a_directive& directive) {
  const a_pp_token& name = directive.name;
  if (name.ends_input()) return;
  const a_directive_row* row = find_row(name);
  const bool is_line_number = name.kind == tok_pp_number;
  if (settings.strict_ansi_mode && (is_line_number || (row && row->is_extension)))
    diagnostic(ec_nonstd_pp_directive);
  if (is_line_number)
    proc_line_directive(name, true);
  else if (row)
    row->handler(directive);
  else
    diagnostic(ec_bad_pp_directive_keyword);
}

// Anything outside the one conditional means that the file has no include guard.
void note_text_of_file(an_input& file) {
  if (file.guard_state != a_guard_state::open) file.guard_state = a_guard_state::not_guarded;
}

void pp_directive(a_source_position position) {
  const a_scoped_value within_line(in_preprocessing_directive, true);
  const a_directive directive{position, lex_token()};
  const a_scoped_value at_name(error_position, directive.name.position);
  if (!proc_conditional_directive(directive.name)) {
    note_text_of_file(*curr_input);
    dispatch(directive);
  }
  skip_rest_of_directive();
}

}  // namespace

a_pp_token next_source_token() {
  for (;;) {
    const bool is_text = !in_preprocessing_directive;
    an_input* file = curr_input;
    if (pch_session && is_text) {
      a_pp_token precompiled;
      if (take_precompiled_token(precompiled)) return precompiled;
      file = curr_input;
    }
    const a_pp_token token = lex_token();
    const bool is_directive = token.kind == tok_sharp && lexed_token_starts_line;
    if (token.kind != tok_end_of_source && !is_directive) {
      if (is_text) note_text_of_file(*file);
      return token;
    }
    if (is_directive)
      pp_directive(token.position);
    else if (!leave_source_file())
      return token;
  }
}

bool is_known_directive(const a_pp_token& name) {
  return name.ends_input() || name.kind == tok_pp_number || find_row(name);
}

void cpp_driver() {
  const auto next = settings.generate_pp_output ? next_preprocessed_token : next_source_token;
  while (next().kind != tok_end_of_source) {
  }
}

void check_end_of_directive() {
  const a_pp_token token = next_unexpanded_token();
  if (!token.ends_input() && !settings.pcc_preprocessing_mode) {
    pos_diagnostic(settings.strict_ansi_mode ? strict_severity() : es_warning, ec_extra_text_in_pp_directive,
                   token.position);
  }
  skip_rest_of_directive();
}

void skip_rest_of_directive() {
  const a_scoped_value quietly(currently_in_pp_if_skip, true);
  while (!next_unexpanded_token().ends_input()) {
  }
}

bool test_macro_defined(const a_pp_token& name) {
  a_symbol* macro = find_defined_macro(name.header);
  if (macro) record_symbol_reference(rk_reference, macro, name.position);
  return macro;
}

}  // namespace fe
