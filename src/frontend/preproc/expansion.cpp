// Macro expansion. The replacement of an invocation is pushed on a stack of tokens that are read before any
// more of the source, and so it is rescanned together with what follows it. Its macro stays switched off
// until a token behind the replacement is asked for; the macro's name, met in the meantime, is inert for
// good.
#include "frontend/preproc/expansion.h"

#include <algorithm>

#include "frontend/diag/diagnostics.h"
#include "frontend/driver/settings.h"
#include "frontend/host/memory.h"
#include "frontend/host/output.h"
#include "frontend/host/scoped_value.h"
#include "frontend/lex/lexer.h"
#include "frontend/lex/scanner.h"
#include "frontend/preproc/directives.h"
#include "frontend/preproc/listings.h"
#include "frontend/preproc/macros.h"
#include "frontend/preproc/precompiled_headers.h"
#include "frontend/preproc/special_macros.h"
#include "frontend/preproc/substitution.h"
#include "frontend/symbols/references.h"

namespace fe {
namespace {

// Forty lines of macros that double each other would fill any memory, or run for days. Tokens that pass
// through many macros are work each time, but take their room once.
constexpr size_t max_room_of_an_invocation = size_t{1} << 22;
constexpr size_t max_work_of_an_invocation = size_t{1} << 25;
constexpr size_t max_work_of_a_run = size_t{1} << 27;

// A run of tokens on the stack.
struct a_context {
  a_macro_def* macro;  // null for an argument, behind which the input seems to end
  size_t base;
};

struct the_expander {
  a_pp_token_list stack;  // the next token is the last
  std::vector<a_context> contexts;
  size_t argument_depth = 0;
  bool space_pending = false;  // stood before an invocation
  size_t passing_tokens = 0;   // in arguments and replacements: gone when their invocation is replaced
  size_t lasting_tokens = 0;   // and text, of the outermost invocation
  size_t work_of_invocation = 0;
  size_t work_of_run = 0;
};

the_expander& expander() { return run_state<the_expander>(); }

void take_room(size_t& room, size_t tokens) {
  const the_expander& state = expander();
  room += tokens;
  if (state.stack.size() + state.passing_tokens + state.lasting_tokens > max_room_of_an_invocation)
    catastrophe(ec_requested_size_too_large);
}

void count_work(size_t tokens) {
  the_expander& state = expander();
  state.work_of_invocation += tokens;
  state.work_of_run += tokens;
  if (state.work_of_invocation > max_work_of_an_invocation || state.work_of_run > max_work_of_a_run)
    catastrophe(ec_requested_size_too_large);
}

void begin_outermost_invocation() {
  the_expander& state = expander();
  if (state.contexts.empty()) state.passing_tokens = state.lasting_tokens = state.work_of_invocation = 0;
}

void push_context(a_macro_def* macro, const a_pp_token* first, const a_pp_token* last) {
  the_expander& state = expander();
  state.contexts.push_back({macro, state.stack.size()});
  state.stack.insert(state.stack.end(), std::reverse_iterator(last), std::reverse_iterator(first));
  if (macro) macro->is_expanding = true;
}

enum class a_token_origin { source, stack, end_of_argument };

// Leaves the expansions that have been read to their end.
a_token_origin origin_of_next_token(the_expander& state) {
  for (; !state.contexts.empty(); state.contexts.pop_back()) {
    const a_context& context = state.contexts.back();
    if (state.stack.size() > context.base) return a_token_origin::stack;
    if (!context.macro) return a_token_origin::end_of_argument;
    context.macro->is_expanding = false;
  }
  return a_token_origin::source;
}

bool lparen_follows() {
  const a_token_origin origin = origin_of_next_token(expander());
  if (origin == a_token_origin::source) return next_token_character() == '(';
  return origin == a_token_origin::stack && expander().stack.back().kind == tok_lparen;
}

void warn_of_empty_arguments(const a_macro_arguments& arguments, const a_pp_token& name) {
  for (size_t i = 0; i < arguments.count(); ++i)
    if (arguments.raw(i).empty()) pos_diagnostic(ec_empty_macro_argument, name.position);
}

// In Microsoft's C, an empty argument too many does no harm.
bool has_text_beyond(size_t parameters, const a_macro_arguments& arguments) {
  for (size_t i = parameters; i < arguments.count(); ++i)
    if (!settings.microsoft_bugs || !arguments.raw(i).empty()) return true;
  return false;
}

void check_argument_count(a_symbol* symbol, const a_macro_def& macro, const a_pp_token& name,
                          const a_macro_arguments& arguments) {
  const bool is_lax = settings.pcc_preprocessing_mode || settings.SVR4_C_mode || settings.microsoft_mode;
  const an_error_severity severity = is_lax ? es_warning : es_discretionary_error;
  const bool may_lack_the_rest =
      macro.variadic && (settings.extended_variadic_macros_allowed || settings.microsoft_mode);
  const size_t parameters = macro.parameters.size();
  if (has_text_beyond(parameters, arguments))
    pos_diagnostic(severity, ec_too_many_macro_args, name.position, symbol);
  else if (arguments.count() + may_lack_the_rest < parameters)
    pos_diagnostic(severity, ec_too_few_macro_args, name.position, symbol);
}

// Reads from behind the "(" to the ")". False if that is missing.
bool collect_arguments(a_symbol* symbol, const a_macro_def& macro, const a_pp_token& name,
                       a_macro_arguments& arguments) {
  const size_t parameters = macro.parameters.size();
  const bool skips_empty = settings.microsoft_bugs && settings.microsoft_version < 1310;
  size_t depth = 0;
  for (a_pp_token token; (token = next_unexpanded_token()).kind != tok_rparen || depth > 0;) {
    if (token.ends_input()) {
      pos_diagnostic(ec_exp_rparen, name.position);  // the input's end tells nobody where to look
      pos_diagnostic(ec_improperly_terminated_macro_call, name.position);
      return false;
    }
    charge_passing_tokens(1);
    depth += (token.kind == tok_lparen) - (token.kind == tok_rparen);
    const bool takes_the_rest = macro.variadic && arguments.count() + 1 == parameters;
    const bool parts_arguments = depth == 0 && !takes_the_rest && !token.joins_arguments;
    token.joins_arguments &= depth == 0;
    if (token.kind != tok_comma || !parts_arguments)
      arguments.add(token);
    else if (!skips_empty || !arguments.at_start_of_argument())
      arguments.end_argument();
  }
  if (parameters > 0 || !arguments.is_empty()) arguments.end_argument();
  if (settings.strict_ansi_mode && !settings.c99_mode && !settings.cpp11_mode)
    warn_of_empty_arguments(arguments, name);
  check_argument_count(symbol, macro, name, arguments);
  while (arguments.count() < parameters) arguments.end_argument();
  return true;
}

// In K&R C a macro may be expanded within its own expansion.
constexpr ptrdiff_t max_nested_expansions = 299;

bool is_endless_recursion(const a_macro_def& macro) {
  const std::vector<a_context>& contexts = expander().contexts;
  return settings.pcc_preprocessing_mode &&
         std::count_if(contexts.begin(), contexts.end(), [&](const a_context& context) {
           return context.macro == &macro;
         }) > max_nested_expansions;
}

void replace_invocation(a_symbol* symbol, a_macro_def& macro, const a_pp_token& name) {
  const a_scoped_value passing(expander().passing_tokens, expander().passing_tokens);
  a_macro_arguments arguments;
  if (macro.function_like) {
    next_unexpanded_token();
    if (!collect_arguments(symbol, macro, name, arguments)) return;
  }
  if (is_endless_recursion(macro)) return pos_diagnostic(ec_macro_recursion, name.position);
  const a_pp_token_list replacement = substitute(symbol, macro, arguments, name.position);
  push_context(&macro, replacement.data(), replacement.data() + replacement.size());
  expander().space_pending = name.space_before;
}

// The date and the time are unlisted macros with a text.
bool differs_between_runs(const a_macro_def& macro) {
  return macro.special == a_special_macro::counter || macro.special == a_special_macro::base_file ||
         (macro.special == a_special_macro::none && macro.unlisted);
}

// Tells whether the name is gone. If not, it may have become the token that it stands for.
bool invoke_special_macro(a_special_macro macro, a_pp_token& name) {
  if (macro >= a_special_macro::pragma_operator) {
    // Within an argument it waits for the rescan, so that it runs where, and as often as, the argument is
    // used.
    if (expander().argument_depth > 0 || in_preprocessing_directive) return false;
    macro == a_special_macro::pragma_operator ? proc_pragma_operator(name)
                                              : proc_microsoft_pragma_operator(name);
    return true;
  }
  if (macro == a_special_macro::defined && !in_pp_if_expression) return false;
  const bool space_before = name.space_before;
  name = make_pp_token(special_macro_text(macro, name), name.position);
  name.space_before = space_before;
  return false;
}

// The same for any macro.
bool macro_invocation(a_symbol* symbol, a_pp_token& name) {
  check_stack();
  begin_outermost_invocation();
  // A directive among the arguments may give the symbol another definition.
  a_macro_def& macro = *symbol->macro;
  if (pch_session && differs_between_runs(macro)) give_up_creation_of_precompiled_header();
  if (macro.special != a_special_macro::none) return invoke_special_macro(macro.special, name);
  if (macro.function_like && !lparen_follows()) return false;
  record_symbol_reference(rk_reference, symbol, name.position);
  replace_invocation(symbol, macro, name);
  return true;
}

}  // namespace

void charge_passing_tokens(size_t tokens) {
  count_work(tokens);
  take_room(expander().passing_tokens, tokens);
}

void charge_lasting_tokens(size_t tokens) {
  count_work(tokens);
  take_room(expander().lasting_tokens, tokens);
}

a_pp_token next_unexpanded_token() {
  the_expander& state = expander();
  const bool space_pending = std::exchange(state.space_pending, false);
  a_pp_token token;
  const a_token_origin origin = origin_of_next_token(state);
  if (origin == a_token_origin::source) {
    token = next_source_token();
  } else if (origin == a_token_origin::stack) {
    token = state.stack.back();
    state.stack.pop_back();
    const a_symbol* symbol = token.header ? find_macro_symbol(token.header) : nullptr;
    token.inert |= symbol && symbol->macro->is_expanding && !settings.pcc_preprocessing_mode;
  }
  token.space_before |= space_pending;
  return token;
}

a_pp_token next_expanded_token() {
  the_expander& state = expander();
  for (;;) {
    a_pp_token token = next_unexpanded_token();
    a_symbol* symbol = token.header && !token.inert ? find_macro_symbol(token.header) : nullptr;
    const a_scoped_value place_of_catastrophes(error_position, token.position);
    if (symbol && macro_invocation(symbol, token)) continue;
    if (!state.contexts.empty())
      take_room(state.argument_depth > 0 ? state.passing_tokens : state.lasting_tokens, 1);
    return token;
  }
}

a_pp_token next_preprocessed_token() {
  const a_pp_token token = next_expanded_token();
  const bool is_recorded = pch_session;
  if (f_pp_output || f_raw_listing) list_token(token);
  if (is_recorded) note_preprocessed_token(token);
  return token;
}

a_pp_token_list expand_tokens(const a_pp_token* first, const a_pp_token* last) {
  the_expander& state = expander();
  const a_scoped_value nested(state.argument_depth, state.argument_depth + 1);
  begin_outermost_invocation();
  push_context(nullptr, first, last);
  a_pp_token_list expanded;
  expanded.reserve(last - first);
  for (a_pp_token token; (token = next_expanded_token()).kind != tok_end_of_source;)
    expanded.push_back(token);
  state.contexts.pop_back();
  return expanded;
}

}  // namespace fe
