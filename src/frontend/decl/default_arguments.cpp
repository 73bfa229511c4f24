// Keeps default arguments, and scans them where their function was declared.
#include "frontend/decl/default_arguments.h"

#include <utility>

#include "frontend/diag/diagnostics.h"
#include "frontend/diag/error_trap.h"
#include "frontend/driver/settings.h"
#include "frontend/expr/conversions.h"
#include "frontend/expr/expr_stack.h"
#include "frontend/expr/operators.h"
#include "frontend/host/memory.h"
#include "frontend/host/scoped_value.h"
#include "frontend/il/alloc.h"
#include "frontend/lex/token_stream.h"
#include "frontend/overload/initialization.h"
#include "frontend/symbols/access.h"
#include "frontend/symbols/lookup.h"
#include "frontend/symbols/references.h"
#include "frontend/symbols/scope_stack.h"
#include "frontend/templates/parameters.h"
#include "frontend/templates/scopes.h"
#include "frontend/types/predicates.h"

namespace fe {
namespace {

// The class or namespace in which the function is being declared.
a_scope* scope_of_declaration() {
  // Enumerations are stepped over, each time from the entry just below them on the stack.
  int depth = innermost_scope().member_scope_depth;
  while (scope_stack[depth].kind == sck_enum) depth = scope_stack[depth - 1].member_scope_depth;
  return scope_stack[depth].il_scope;
}

// A default argument may call functions that have some in turn: thirty such levels, each with two, would
// never end.
class a_default_argument_count {
 public:
  // Counts the scans begun within one outermost scan, not how deep they are. Two calls per level
  // double the work each time, so thirty levels would mean about a billion scans; the 20,001st
  // gives up instead.
  a_default_argument_count() {
    constexpr int most_in_one_call = 20'000;
    if (depth++ == 0) count = 0;
    if (++count > most_in_one_call) stack_exhausted();
  }
  ~a_default_argument_count() { --depth; }
  // A copy would lower depth a second time, and the count would then start again too early.
  a_default_argument_count(const a_default_argument_count&) = delete;
  a_default_argument_count& operator=(const a_default_argument_count&) = delete;

 private:
  static inline thread_local int depth = 0;
  static inline thread_local int count = 0;
};

// Then it sees what that has declared.
bool is_in_open_function(const a_scope* scope) {
  while (scope && scope != innermost_function_scope) scope = scope->parent;
  // Null, and so false, if the walk leaves the outermost scope without meeting the function.
  return scope;
}

// Tells whether the value suits the parameter, too, if it is only a test.
an_operand scan_default_argument(const a_param_type& parameter, an_expr_kind kind, bool is_test = false) {
  a_param_type_supplement& supplement = *parameter.supplement;
  // Reached when a default leads back to itself, as in int f(int a = f()). The error operand ends
  // the recursion; a message is given here only for a template's instance.
  if (supplement.default_being_scanned) {
    if (supplement.instance) diagnostic(ec_recursive_def_arg_instantiation);
    return make_error_operand();
  }
  const a_default_argument_count count;
  const a_scoped_value being_scanned(supplement.default_being_scanned, true);
  const a_scoped_value naming(naming_class, nullptr);  // that of the call
  const a_token_replay replay(*supplement.default_argument);
  const a_scope_depth_guard scopes;
  // Both are saved before the scopes below are pushed, and put back once these are in place.
  const int level_of_call = decl_scope_level, function = depth_innermost_function_scope;
  push_scope(sck_instantiation);
  // Limits lookup to what had been declared when the default was written, though the call may
  // stand much later.
  innermost_scope().newest_visible = supplement.decl_seq_number;
  if (is_in_open_function(supplement.default_argument_scope))
    innermost_scope().hides_locals_below = scope_stack[depth_scope_stack - 1].hides_locals_below;
  // An instance needs its template parameters declared again. Otherwise the scope of the
  // declaration is reopened, except for the file scope, which needs no reopening.
  if (supplement.instance)
    declare_parameters_of_instance(*supplement.instance);
  else if (supplement.default_argument_scope->kind != sck_file)
    reopen_scope(supplement.default_argument_scope);
  return_to_function(function);  // to which a lambda belongs
  decl_scope_level = level_of_call;
  return in_expr_context(kind, [&] {
    expr_stack->in_default_argument = true;
    an_operand argument = scan_rvalue(prec_assignment, keep_for_conversion);
    // The replay holds just the argument's tokens, so anything left after one expression is an
    // error.
    if (curr_token != tok_end_of_source) syntax_error(ec_unexpected_end_of_default_arg);
    // A call converts the operand later by itself; a test has no such later step, so the type is
    // checked here.
    if (is_test) prep_initializer_operand(argument, parameter.type, ec_bad_default_arg_type);
    argument.ref_entry = nullptr;
    return argument;
  });
}

// What is wrong with it was reported where it was declared, and so were the warnings.
an_operand scan_default_argument_of_call(const a_param_type& parameter) {
  // In an operand that isn't evaluated, such as that of sizeof, the default isn't evaluated
  // either.
  const an_expr_kind kind = expr_stack->potentially_evaluated ? ek_normal : ek_sizeof;
  {
    const an_error_trap trap;
    an_operand argument = scan_default_argument(parameter, kind);
    // If something was caught though no error has been counted so far, the scan is repeated
    // outside the trap, so that the failure doesn't go unreported.
    if (!trap.has_caught() || total_errors > 0) return argument;
  }
  return scan_default_argument(parameter, kind);
}

// Filled as functions are declared and emptied by check_default_arguments. The pointers aren't
// owned, so the parameter types must live until then.
struct the_unchecked_defaults {
  std::vector<const a_param_type*> parameters;
};

bool is_in_class() {
  // Jumps from each member scope to the one around it, so a class further out counts too. Depth 0
  // ends the walk unexamined.
  for (int depth = innermost_scope().member_scope_depth; depth;
       depth = scope_stack[depth - 1].member_scope_depth)
    if (scope_stack[depth].kind == sck_class_struct_union) return true;
  return false;
}

// Each call makes a class of its own from it.
bool has_lambda(const a_token_span& text) {
  // Starting with a parenthesis makes a leading bracket count as a lambda. After an identifier, a
  // closing parenthesis or a closing bracket it is a subscript, as in a[0], f()[0] or a[0][1].
  a_token_kind before = tok_lparen;
  for (size_t place = text.first; place < text.end; ++place) {
    const a_token_kind kind = (*text.tokens)[place].kind;
    if (kind == tok_lbracket && before != tok_identifier && before != tok_rparen && before != tok_rbracket)
      return settings.lambdas_enabled;
    before = kind;
  }
  return false;
}

// int f(int a, int b = a);    No call can tell what that is.
void check_that_no_parameter_is_named(const a_token_span& text) {
  // A lambda may name parameters of its own, which tokens alone don't tell apart.
  if (has_lambda(text)) return;
  a_token_kind before = tok_assign;
  for (size_t place = text.first; place < text.end; ++place) {
    const a_cached_token& token = (*text.tokens)[place];
    // In p->a or N::a the name a is looked up elsewhere, so a parameter called a doesn't matter.
    const bool is_member = before == tok_period || before == tok_arrow || before == tok_colon_colon;
    const a_symbol* symbol =
        token.kind == tok_identifier && !is_member ? innermost_ordinary_name(token.header) : nullptr;
    // The operand of sizeof isn't evaluated and may name a parameter; from there on nothing is
    // checked.
    if (token.kind == tok_sizeof) return;
    if (symbol && symbol->kind == sk_parameter &&
        scope_stack[scope_depth_of_symbol(symbol)].kind == sck_func_prototype)
      return pos_diagnostic(ec_param_not_allowed, token.position);
    before = token.kind;
  }
}

// For (int a, int b = 1, int c) the first loop stops at b and the second at c, which is the error.
// With a default for c as well, or an empty list, the second ends at null.
void check_that_defaults_are_last(const a_param_type* parameter, a_source_position position) {
  while (parameter && !has_default_argument(parameter)) parameter = parameter->next;
  while (parameter && has_default_argument(parameter)) parameter = parameter->next;
  if (parameter) pos_diagnostic(ec_default_arg_not_at_end, position);
}

}  // namespace

a_param_type_supplement* scan_default_argument_tokens(bool is_allowed) {
  // Scanning goes on after the message, so that the tokens are still consumed.
  if (!is_allowed) pos_diagnostic(ec_default_arg_expr_not_allowed, pos_curr_token);
  get_token();
  auto* supplement = new_il<a_param_type_supplement>();
  const a_source_position position = pos_curr_token;
  const a_token_span tokens =
      skip_tokens(end_of_expression(0, {tok_comma, tok_rparen, tok_semicolon, tok_ellipsis, tok_rbrace}));
  if (tokens.empty()) {
    pos_diagnostic(ec_exp_primary_expr, position);
    return nullptr;
  }
  check_that_no_parameter_is_named(tokens);
  // The span is copied to a record of its own because the supplement outlives this call. The scope
  // and sequence number beside it let a later scan see what was visible here.
  supplement->default_argument = alloc_record<a_token_span>(tokens);
  supplement->default_argument_scope = scope_of_declaration();
  supplement->decl_seq_number = decl_seq_counter;
  return supplement;
}

void merge_default_arguments(a_type* declared, a_type* earlier, a_source_position position) {
  a_param_type* parameter = routine_type_info(declared)->param_type_list;
  for (a_param_type* before = routine_type_info(earlier)->param_type_list; before && parameter;
       before = before->next, parameter = parameter->next) {
    // Where both have a default, each keeps its own after the message. Otherwise the two share one
    // supplement, so what is marked on it holds for both declarations.
    if (has_default_argument(before) && has_default_argument(parameter))
      pos_diagnostic(ec_default_arg_already_defined, position);
    else if (has_default_argument(before))
      parameter->supplement = before->supplement;
    else
      before->supplement = parameter->supplement;
  }
  // Only the merged list can be judged: after f(int, int = 2), a second f(int = 1, int) is right,
  // since both lists now have 1 and 2.
  check_that_defaults_are_last(routine_type_info(declared)->param_type_list, position);
}

void add_default_arguments_to_check(a_type* function_type, a_source_position position) {
  const a_param_type* first = routine_type_info(function_type)->param_type_list;
  check_that_defaults_are_last(first, position);
  // What a template makes may have wrong ones, if nobody needs them.
  const a_template_instance* instance = innermost_scope().instance;
  // Instances that aren't trials leave here, after the order of the defaults has been checked but
  // before any is queued.
  if (instance && !instance->is_trial) return;
  for (const a_param_type* parameter = first; parameter; parameter = parameter->next)
    if (has_default_argument(parameter)) run_state<the_unchecked_defaults>().parameters.push_back(parameter);
  if (!is_in_class()) check_default_arguments();
}

void check_default_arguments() {
  // The list is taken out before the loop, so that parameters queued during a scan go into a fresh
  // one and don't disturb the iteration.
  for (const a_param_type* parameter : std::exchange(run_state<the_unchecked_defaults>().parameters, {}))
    if (!has_lambda(*parameter->supplement->default_argument))
      scan_default_argument(*parameter, ek_sizeof, /*is_test=*/true);
}

void add_default_arguments(an_arg_operand_list& arguments, const a_param_type* parameter) {
  // For f(1) with (int a, int b = 2, int c = 3) this steps past a, and b and c are appended.
  // Surplus arguments lead to null, and nothing is added.
  for (size_t given = 0; parameter && given < arguments.size(); ++given) parameter = parameter->next;
  // Taken before the scans, which replay other tokens. The added operands are thus placed at the
  // call and not at the declaration.
  const a_source_range place{pos_curr_token, end_pos_curr_token};
  for (; parameter && has_default_argument(parameter); parameter = parameter->next) {
    arguments.push_back(scan_default_argument_of_call(*parameter));
    set_operand_positions(arguments.back(), place.start, place.end);
  }
}

}  // namespace fe
