// Decides which calls are inlined, and gives the callee's parameters and variables their places in the
// caller.
//
// A callee's own calls were inlined before it became inlinable, so inlinings never nest.
#include "frontend/lower/inline.h"

#include <vector>

#include "frontend/diag/diagnostics.h"
#include "frontend/driver/settings.h"
#include "frontend/il/entity_lists.h"
#include "frontend/il/expr_queries.h"
#include "frontend/il/expressions.h"
#include "frontend/il/make_types.h"
#include "frontend/il/walk.h"
#include "frontend/lower/inline_copy.h"
#include "frontend/lower/lower.h"
#include "frontend/types/compare.h"
#include "frontend/types/predicates.h"

namespace fe {
namespace {

// Without a limit, routines that each call the one before twice would double the program at every step.
constexpr size_t most_nodes_in_inlined_body = 2000;

// Counts the nodes of a body, and marks the parameters that are more than values to it.
struct a_body_survey final : an_il_walker {
  // Expressions and statements count alike.
  size_t nodes = 0;

  // The mark is only ever set, never cleared. a_call_expansion::pass reads it later: a parameter
  // that is assigned to or has its address taken needs a variable of its own, and an argument
  // can't stand in for it.
  bool enter_expr(an_expr_node* node) override {
    if (node->kind == enk_variable && node->is_lvalue && node->variable->is_parameter)
      node->variable->param_used_as_lvalue = true;
    ++nodes;
    return true;
  }
  bool enter_statement(a_statement*) override {
    ++nodes;
    return true;
  }
};

// The temporary takes over only the type, the alignments and whether the address is taken. A
// cleanup routine or an assembler name would be lost. A dynamic initialization is fine, since the
// copier turns it into an assignment.
bool can_become_temporary(const a_variable& variable) {
  return (variable.init_kind == initk_none || variable.init_kind == initk_dynamic) &&
         !variable.cleanup_routine && !variable.asm_name;
}

bool declares_only_plain_variables(const a_scope& body) {
  for (const a_variable* variable : each(body.nonstatic_variables))
    if (!can_become_temporary(*variable)) return false;
  // a_call_expansion makes temporaries for the nonstatic variables alone, so a body that declares
  // anything else is refused.
  return !body.variables && !body.types && !body.scopes;
}

// Follows the last statement into nested blocks: { a; { b; return c; } } gives the return. An
// empty block gives null, and the branches of an if are not searched.
const a_statement* last_statement_of(const a_statement* statement) {
  while (statement && statement->kind == stmk_block) {
    statement = statement->statements;
    while (statement && statement->next) statement = statement->next;
  }
  return statement;
}

// The expression that a body ends by returning, or null.
const an_expr_node* returned_expression(const a_scope& body) {
  // A return without an expression gives null as well.
  const a_statement* last = last_statement_of(body.assoc_block);
  return last && last->kind == stmk_return ? last->expr : nullptr;
}

bool can_be_inlined(const a_scope& body) {
  const a_routine& routine = *body.routine;
  const a_routine_type_supplement& info = *routine_type_info(routine.type);
  if (settings.kiv_opencl_enable_debuginfo || routine.never_inline || routine.contains_statement_expression)
    return false;
  // Extra arguments have no parameter to be passed to. Without a prototype a routine is accepted
  // only if it has no parameters.
  if (info.has_ellipsis || (!info.prototyped && body.parameters) || !declares_only_plain_variables(body))
    return false;
  // The value of the call is that of the body's last expression, so a routine that isn't void has
  // to end by returning one.
  if (!returned_expression(body) && !is_void_type(return_type_of(routine.type))) return false;
  // The survey also marks the parameters, so it has to run for every routine that is accepted. One
  // that is refused earlier doesn't need the marks.
  a_body_survey survey;
  survey.traverse(body.assoc_block);
  // The limit is inclusive: a body of 2000 nodes passes, one of 2001 doesn't.
  return survey.nodes <= most_nodes_in_inlined_body && possible_inline_form(body) != an_inline_form::none;
}

void remark_about(const a_routine& routine, an_error_code message, a_source_position position) {
  // A routine without a symbol has no name to report, so nothing is said about it.
  if (const a_symbol* symbol = routine.source_corresp.symbol) pos_diagnostic(message, position, symbol);
}

// A declaration without a prototype lets calls through that don't fit the definition.
bool call_fits(const an_expr_node* call, const a_scope& body) {
  // The first operand is the called function; the arguments follow it.
  const an_expr_node* argument = call->operands->next;
  const a_variable* parameter = body.parameters;
  for (; argument && parameter; argument = argument->next, parameter = parameter->next)
    if (!f_identical_types(argument->type, parameter->type, TCF_IGNORE_QUALIFIERS)) return false;
  // Both lists must end together, or the counts differ. The result types must agree too, as the
  // copied body takes the place of the call.
  return !argument && !parameter &&
         f_identical_types(call->type, return_type_of(body.routine->type), TCF_IGNORE_QUALIFIERS);
}

// Whether a leaf has the same value wherever the body reads it. The body can't reach a variable of the caller
// whose address isn't taken, but another argument can.
bool is_constant_valued_expression(const an_expr_node& argument, bool arguments_have_side_effects) {
  // A constant can't change, so side effects of other arguments don't matter to it.
  if (argument.kind == enk_constant) return true;
  // In f(i, i++) the body would read `i` after the increment if `i` itself were put in place of
  // the parameter; a temporary keeps the value that was passed.
  if (argument.kind != enk_variable || arguments_have_side_effects) return false;
  const a_variable* variable = argument.variable;
  return variable->source_corresp.name && !has_static_storage(variable) && !variable->address_taken &&
         !is_volatile_qualified_type(variable->type);
}

// The inlining of one call.
class a_call_expansion {
 public:
  a_call_expansion(an_expr_node* call, const a_scope& body) : call_(call), body_(body) {
    // All arguments are looked at before the first is passed, because a later one can change a
    // variable that an earlier one reads.
    bool have_side_effects = false;
    for (const an_expr_node* argument : each(call->operands->next))
      have_side_effects |= node_has_side_effects(argument);
    const a_variable* parameter = body.parameters;
    for (an_expr_node* argument : each(call->operands->next)) {
      // The parameter isn't tested for null: call_fits has made sure that there is one for each
      // argument.
      pass(argument, *parameter, have_side_effects);
      parameter = parameter->next;
    }
    // Every expansion gets its own temporaries, so two copies of the same body in one caller don't
    // share variables.
    for (const a_variable* variable : each(body.nonstatic_variables)) make_temporary_for(*variable);
  }

  void replace_statement(a_statement* statement) const {
    a_statement* block = copier_.as_statement(body_.assoc_block);
    // Each assignment is put in front of the block, so going backwards leaves them in the order of
    // the arguments: with two, the second goes in first and ends up behind the first.
    for (auto assignment = assignments_.rbegin(); assignment != assignments_.rend(); ++assignment) {
      a_statement* first = inlined_statement(stmk_expr, *assignment);
      first->next = block->statements;
      block->statements = first;
    }
    // The block stands for the call in the source, so it takes the position of the call, not of
    // the callee.
    block->position = statement->position;
    block->end_position = statement->end_position;
    copy_statement(block, statement);
  }

  // Builds a comma expression of the assignments and then the body, whose last operand gives the
  // value. With `return a * 2`, a call f(x + 1) becomes (t = x + 1, t * 2).
  void replace_call() const {
    an_expr_node* sequence = nullptr;
    for (an_expr_node* assignment : assignments_) sequence = join_expressions(sequence, assignment);
    sequence = join_expressions(sequence, copier_.as_expression(body_.assoc_block));
    // The node is overwritten in place, so its parent needs no change. For a void call `sequence`
    // can be null, and `discarded` makes a void zero of that.
    overwrite_node(call_, is_void_type(call_->type) ? discarded(sequence) : sequence);
  }

 private:
  a_variable* make_temporary_for(const a_variable& variable) {
    a_variable* temporary = make_lowered_temporary(variable.type);
    temporary->address_taken = variable.address_taken;
    temporary->alignment = variable.alignment;
    temporary->pointer_target_alignment = variable.pointer_target_alignment;
    // From here on the copier replaces each use of the variable by the temporary.
    copier_.remap(&variable, temporary);
    return temporary;
  }

  void pass(an_expr_node* argument, const a_variable& parameter, bool arguments_have_side_effects) {
    // Saves the temporary if the body only reads the parameter and the argument keeps its value.
    // The copied body then sees the argument itself, and constants can be folded.
    if (!parameter.param_used_as_lvalue && is_scalar_type(parameter.type) &&
        !is_volatile_qualified_type(parameter.type) &&
        is_constant_valued_expression(*argument, arguments_have_side_effects))
      return copier_.remap(&parameter, argument);
    a_variable* temporary = make_temporary_for(parameter);
    temporary->initialization_rewritten_as_assignment = true;
    // The argument's tree moves into the assignment and is evaluated exactly once, however often
    // the body reads the parameter.
    assignments_.push_back(
        make_operator_node(eok_assign, argument->type, chain({var_lvalue_expr(temporary), argument})));
  }

  an_expr_node* const call_;
  const a_scope& body_;
  a_body_copier copier_;
  std::vector<an_expr_node*> assignments_;  // of the arguments to their temporaries
};

}  // namespace

void set_up_routine_for_inlining(a_scope* body) {
  a_routine& routine = *body->routine;
  routine.inlinable = can_be_inlined(*body);
  // Being refused is no error: calls stay calls, and do_inlining_of_call asks for an out-of-line
  // copy.
  if (!routine.inlinable) remark_about(routine, ec_cannot_inline, routine.source_corresp.decl_position);
}

void do_inlining_of_call(an_expr_node* call, a_statement* statement) {
  // Null if the call doesn't name its routine directly; such a call stays as it is.
  a_routine* routine = routine_from_function_expr(call->operands);
  if (!routine) return;
  // The order of the tests matters: the scope is used only once the routine is known to be
  // inlinable, and so to have a body.
  if (!routine->is_inline || !routine->inlinable || !call_fits(call, *routine->assoc_scope)) {
    routine->need_out_of_line_copy = true;
  } else if (statement) {
    // A whole statement can be replaced by a block, so here any form will do, loops included.
    a_call_expansion(call, *routine->assoc_scope).replace_statement(statement);
  } else if (possible_inline_form(*routine->assoc_scope) == an_inline_form::expression) {
    a_call_expansion(call, *routine->assoc_scope).replace_call();
  } else {
    // The body can only be copied as statements, but the call stands within an expression. This
    // call remains, so the routine must exist on its own.
    routine->need_out_of_line_copy = true;
    remark_about(*routine, ec_cannot_inline_call, code_pos_for_lowering);
  }
}

// Must run after the last call has been lowered, because each call that remains sets
// need_out_of_line_copy.
void mark_inlined_routines_as_unreferenced() {
  for (a_routine* routine : each(il_header.primary_scope->routines)) {
    if (!routine->is_inline || !routine->inlinable) continue;
    const bool is_exported = routine->storage_class == sc_unspecified && !routine->suppress_inline_body;
    // A pointer to the routine, or a use from elsewhere, needs a real routine even if every call
    // here was replaced.
    if (routine->address_taken || is_exported) routine->need_out_of_line_copy = true;
    if (!routine->need_out_of_line_copy) routine->source_corresp.referenced = false;
  }
}

}  // namespace fe
