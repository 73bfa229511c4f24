// The table of pragmas, and their way from the directive to the handler.
#include "frontend/preproc/pragmas.h"

#include <algorithm>

#include "frontend/driver/settings.h"
#include "frontend/host/debug.h"
#include "frontend/host/memory.h"
#include "frontend/lex/input.h"
#include "frontend/lex/token_stream.h"
#include "frontend/preproc/expansion.h"
#include "frontend/preproc/extensions.h"
#include "frontend/preproc/listings.h"
#include "frontend/preproc/microsoft_pragmas.h"
#include "frontend/preproc/pragma_handlers.h"
#include "frontend/preproc/pragma_recording.h"
#include "frontend/preproc/precompiled_headers.h"
#include "frontend/preproc/stdarg_header.h"
#include "frontend/symbols/scope_stack.h"
#include "frontend/types/layout.h"

namespace fe {
namespace {

enum class a_pragma_time {
  preprocessing,     // at once, also when the source is only preprocessed
  immediate,         // at once
  when_reached,      // when the parser moves past it
  with_declaration,  // bound to the next one
  with_statement,
};

enum a_pragma_trait : unsigned {
  expands_macros = 1,
  is_comment = 2,      // has no name that a directive could use, and is dropped in silence when misplaced
  directive_only = 4,  // not for `_Pragma`
  cplusplus_only = 8,
  microsoft_only = 16,
  gnu_only = 32,
  c99_only = 64,
};

struct a_pragma_description {
  a_pragma_kind kind;
  std::string_view name;
  a_pragma_time time;
  unsigned traits;
  void (*handler)(const a_pending_pragma&);
};

void misplaced_stdc_pragma(const a_pending_pragma& pragma) {
  pos_diagnostic(ec_stdc_pragma_not_allowed_here, pragma.position);
}

// The class `type_info` has taken its own.
void misplaced_type_info_pragma(const a_pending_pragma& pragma) {
  pos_diagnostic(es_error, ec_pragma_may_not_be_used_here, pragma.position);
}

constexpr a_pragma_description descriptions[] = {
    {pk_printf_args, "__printf_args", a_pragma_time::with_declaration, 0, nullptr},
    {pk_scanf_args, "__scanf_args", a_pragma_time::with_declaration, 0, nullptr},
    {pk_lint_argsused, "ARGSUSED", a_pragma_time::with_declaration, is_comment, nullptr},
    {pk_lint_varargs, "VARARGS", a_pragma_time::with_declaration, is_comment, nullptr},
    {pk_lint_notreached, "NOTREACHED", a_pragma_time::with_statement, is_comment, nullptr},
    {pk_instantiate, "instantiate", a_pragma_time::when_reached, cplusplus_only, instantiation_pragma},
    {pk_do_not_instantiate, "do_not_instantiate", a_pragma_time::when_reached, cplusplus_only,
     instantiation_pragma},
    {pk_can_instantiate, "can_instantiate", a_pragma_time::when_reached, cplusplus_only,
     instantiation_pragma},
    {pk_define_type_info, "define_type_info", a_pragma_time::with_declaration, cplusplus_only,
     misplaced_type_info_pragma},
    {pk_pack, "pack", a_pragma_time::when_reached, expands_macros, pack_pragma},
    {pk_ident, "ident", a_pragma_time::when_reached, expands_macros, ident_pragma},
    {pk_once, "once", a_pragma_time::preprocessing, 0, once_pragma},
    {pk_hdrstop, "hdrstop", a_pragma_time::preprocessing, directive_only, nullptr},
    {pk_no_pch, "no_pch", a_pragma_time::preprocessing, directive_only, nullptr},
    {pk_stdc, "STDC", a_pragma_time::when_reached, c99_only, misplaced_stdc_pragma},
    {pk_opencl, "OPENCL", a_pragma_time::immediate, 0, opencl_pragma},
    {pk_unroll, "unroll", a_pragma_time::with_statement, expands_macros, nullptr},
    {pk_gcc, "GCC", a_pragma_time::when_reached, gnu_only, gcc_pragma},
    {pk_diag_suppress, "diag_suppress", a_pragma_time::immediate, 0, diag_pragma},
    {pk_diag_remark, "diag_remark", a_pragma_time::immediate, 0, diag_pragma},
    {pk_diag_warning, "diag_warning", a_pragma_time::immediate, 0, diag_pragma},
    {pk_diag_error, "diag_error", a_pragma_time::immediate, 0, diag_pragma},
    {pk_diag_once, "diag_once", a_pragma_time::immediate, 0, diag_pragma},
    {pk_diag_default, "diag_default", a_pragma_time::immediate, 0, diag_pragma},
    {pk_db_opt, "db_opt", a_pragma_time::immediate, expands_macros, debug_pragma},
    {pk_db_name, "db_name", a_pragma_time::immediate, expands_macros, debug_pragma},
    {pk_push_macro, "push_macro", a_pragma_time::preprocessing, microsoft_only, push_macro_pragma},
    {pk_pop_macro, "pop_macro", a_pragma_time::preprocessing, microsoft_only, pop_macro_pragma},
    {pk_start_map_region, "start_map_region", a_pragma_time::when_reached, microsoft_only | expands_macros,
     map_region_pragma},
    {pk_stop_map_region, "stop_map_region", a_pragma_time::when_reached, microsoft_only | expands_macros,
     map_region_pragma},
    {pk_comment, "comment", a_pragma_time::when_reached, microsoft_only | expands_macros, comment_pragma},
    {pk_conform, "conform", a_pragma_time::when_reached, microsoft_only | expands_macros, conform_pragma},
    {pk_include_alias, "include_alias", a_pragma_time::preprocessing, microsoft_only, include_alias_pragma},
    {pk_stdarg_header, "", a_pragma_time::preprocessing, directive_only, include_stdarg_header},
};

constexpr bool descriptions_are_in_order() {
  for (size_t i = 0; i < std::size(descriptions); ++i) {
    if (descriptions[i].kind != i) return false;
  }
  return std::size(descriptions) == pk_last;
}
static_assert(descriptions_are_in_order());

const a_pragma_description* look_up_pragma_id(const a_pp_token& name) {
  unsigned unknown = is_comment;
  if (!is_cplusplus()) unknown |= cplusplus_only;
  if (!settings.microsoft_mode) unknown |= microsoft_only;
  if (!is_gnu() || settings.gnu_version < 40200) unknown |= gnu_only;
  if (!settings.c99_mode) unknown |= c99_only;
  const auto found =
      std::find_if(std::begin(descriptions), std::end(descriptions), [&](const auto& description) {
        return !(description.traits & unknown) && name.is_identifier(description.name);
      });
  return found == std::end(descriptions) ? nullptr : found;
}

// Those that have been met since the last token.
thread_local a_pending_pragma* first_waiting = nullptr;
thread_local a_pending_pragma* last_waiting = nullptr;

a_pending_pragma& add_to_waiting(a_pending_pragma pragma) {
  a_pending_pragma* added = alloc_record<a_pending_pragma>(std::move(pragma));
  (first_waiting ? last_waiting->next : first_waiting) = added;
  return *(last_waiting = added);
}

// Takes the pragmas that satisfy the predicate from a list, and returns them in their order.
template <class Predicate>
a_pending_pragma* extract_pragmas(a_pending_pragma*& list, Predicate is_wanted) {
  a_pending_pragma* extracted = nullptr;
  a_pending_pragma** extracted_end = &extracted;
  a_pending_pragma** kept_end = &list;
  for (a_pending_pragma* pragma : each(list)) {
    a_pending_pragma**& end = is_wanted(*pragma) ? extracted_end : kept_end;
    *std::exchange(end, &pragma->next) = pragma;
  }
  *extracted_end = *kept_end = nullptr;
  return extracted;
}

bool binds_to_construct(const a_pending_pragma& pragma) {
  return descriptions[pragma.kind].time >= a_pragma_time::with_declaration;
}

void warn_about_place(const a_pending_pragma& pragma, an_error_code message) {
  if (!(descriptions[pragma.kind].traits & is_comment)) pos_diagnostic(message, pragma.position);
}

void report_misplaced(const a_pending_pragma& pragma) {
  if (pragma.kind == pk_define_type_info) return misplaced_type_info_pragma(pragma);
  const bool needs_declaration = descriptions[pragma.kind].time == a_pragma_time::with_declaration;
  warn_about_place(pragma,
                   needs_declaration ? ec_pragma_must_precede_declaration : ec_pragma_must_precede_statement);
}

void run_pragma(const a_pending_pragma& pragma) {
  if (const auto handler = descriptions[pragma.kind].handler) handler(pragma);
}

a_pending_pragma* take_curr_construct_pragmas() {
  return std::exchange(innermost_scope().curr_construct_pragmas, nullptr);
}

const a_token_cache* cache_pragma_tokens(const a_pp_token_list& operands, a_source_position end) {
  auto* cache = alloc_record<a_token_cache>();
  for (const a_pp_token& token : operands) cache->push_back(convert_directive_token(token));
  a_pp_token terminator;
  terminator.position = end;
  cache->push_back(convert_directive_token(terminator));
  return cache;
}

void note_pragma(a_pragma_kind kind, const a_pp_token_list& written, a_source_position position,
                 a_pragma_form form) {
  if (kind == pk_no_pch) return give_up_creation_of_precompiled_header();
  if (kind == pk_once) return note_pragma_once(curr_input->path);
  note_directive(
      form == a_pragma_form::directive ? a_pch_step_kind::pragma : a_pch_step_kind::pragma_operator, position,
      written);
}

}  // namespace

void record_pragma(const a_pp_token_list& written, a_source_position position, a_pragma_form form) {
  const a_pragma_description* description = is_stdarg_directive(written) ? &descriptions[pk_stdarg_header]
                                            : written.empty()            ? nullptr
                                                                         : look_up_pragma_id(written[0]);
  if (!description) {
    list_pragma(written, position);
    if (!settings.do_preprocessing_only)
      pos_diagnostic(ec_unrecognized_pragma, written.empty() ? position : written[0].position);
    return;
  }
  if (form != a_pragma_form::directive && description->traits & directive_only) {
    return pos_diagnostic(form == a_pragma_form::pragma_operator ? ec_invalid_pragma_operator
                                                                 : ec_invalid_microsoft_pragma_operator,
                          position);
  }

  a_pp_token_list operands(written.begin() + 1, written.end());
  if (description->traits & expands_macros) {
    operands = expand_tokens(operands.data(), operands.data() + operands.size());
  }
  a_pp_token_list listed = operands;
  listed.insert(listed.begin(), written[0]);
  if (pch_session) note_pragma(description->kind, listed, position, form);
  list_pragma(listed, position);
  if (settings.do_preprocessing_only && description->time != a_pragma_time::preprocessing) return;

  db_trace("pragma_string", [&] { return "pp-token pragma string: '" + spell_tokens(listed) + "'\n"; });
  a_pending_pragma pragma{nullptr, description->kind, position, written[0].position,
                          cache_pragma_tokens(operands, written.back().position)};
  if (description->time <= a_pragma_time::immediate) return run_pragma(pragma);
  add_to_waiting(std::move(pragma));
}

a_pending_pragma& add_pseudo_pragma(a_pragma_kind kind, a_source_position position) {
  give_up_creation_of_precompiled_header();
  return add_to_waiting({nullptr, kind, position, position, {}});
}

a_pending_pragma* take_pragmas_before_token() { return std::exchange(first_waiting, nullptr); }

a_pending_pragma* copy_of_pragmas(const a_pending_pragma* pragmas) {
  a_pending_pragma* copies = nullptr;
  a_pending_pragma** end = &copies;
  for (; pragmas; pragmas = pragmas->next) {
    *end = alloc_record<a_pending_pragma>(*pragmas);
    end = &(*end)->next;
  }
  return copies;
}

void process_curr_token_pragmas() {
  for (const a_pending_pragma* pragma : each(std::exchange(curr_token_pragmas, nullptr))) {
    binds_to_construct(*pragma) ? report_misplaced(*pragma) : run_pragma(*pragma);
  }
}

bool select_curr_construct_pragmas(bool keep_earlier) {
  a_pending_pragma*& selected = innermost_scope().curr_construct_pragmas;
  if (!keep_earlier) selected = nullptr;
  if (curr_token_pragmas) {
    a_pending_pragma** end = &selected;
    while (*end) end = &(*end)->next;
    *end = extract_pragmas(curr_token_pragmas, binds_to_construct);
    process_curr_token_pragmas();
  }
  return selected;
}

void process_curr_construct_pragmas(a_symbol* symbol, a_statement* statement) {
  for (const a_pending_pragma* pragma : each(take_curr_construct_pragmas())) {
    if (pragma->kind == pk_unroll && statement) {
      unroll_pragma(*pragma, statement);
    } else if ((pragma->kind == pk_printf_args || pragma->kind == pk_scanf_args) && symbol) {
      record_arg_pragma(*pragma, symbol);
    } else {
      report_misplaced(*pragma);
    }
  }
}

void cannot_bind_to_curr_construct() {
  for (const a_pending_pragma* pragma : each(take_curr_construct_pragmas())) {
    pragma->kind == pk_define_type_info ? misplaced_type_info_pragma(*pragma)
                                        : warn_about_place(*pragma, ec_pragma_may_not_be_used_here);
  }
}

void discard_curr_construct_pragmas() {
  for (const a_pending_pragma* pragma : each(take_curr_construct_pragmas()))
    if (pragma->kind == pk_define_type_info) misplaced_type_info_pragma(*pragma);
}

a_pending_pragma* extract_specific_pragmas(a_pragma_kind kind) {
  return extract_pragmas(innermost_scope().curr_construct_pragmas,
                         [kind](const a_pending_pragma& pragma) { return pragma.kind == kind; });
}

void check_for_stdc_pragmas() {
  const auto is_stdc = [](const a_pending_pragma& pragma) { return pragma.kind == pk_stdc; };
  for (const a_pending_pragma* pragma : each(extract_pragmas(curr_token_pragmas, is_stdc)))
    stdc_pragma(*pragma);
}

void read_pragma(const a_pending_pragma& pragma, const std::function<bool()>& read) {
  const a_token_replay replay(*pragma.tokens);
  if (read() && curr_token != tok_end_of_source)
    pos_diagnostic(es_error, ec_extra_text_in_pp_directive, pos_curr_token);
}

}  // namespace fe
