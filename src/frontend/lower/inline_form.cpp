// Decides whether a body can be copied into an expression, only among statements, or not at all.
//
// Control must run through it from top to bottom: the only jumps are those that go where it would go anyway.
#include <algorithm>

#include "frontend/host/memory.h"
#include "frontend/lower/inline_copy.h"
#include "frontend/types/predicates.h"

namespace fe {
namespace {

// What comes after a statement.
struct a_sequel {
  const a_statement* statement = nullptr;  // the next to run, if that is plain to see
  bool is_end_of_body = false;
};

an_inline_form possible_if(bool condition) {
  return condition ? an_inline_form::expression : an_inline_form::none;
}

bool is_simple_initialization(const a_dynamic_init& init) {
  if (is_array_type(init.variable->type)) return false;
  return init.kind == dik_expression || (init.kind == dik_constant && init.constant->kind != ck_aggregate);
}

an_inline_form form_of(const a_statement* statement, a_sequel sequel = {});

an_inline_form form_of_block(const a_statement& block, a_sequel sequel) {
  an_inline_form form = an_inline_form::expression;
  for (const a_statement* inner : each(block.statements))
    form = std::max(form, form_of(inner, inner->next ? a_sequel{inner->next} : sequel));
  return form;
}

an_inline_form form_of(const a_statement* statement, a_sequel sequel) {
  check_stack();
  if (!statement) return an_inline_form::expression;
  switch (statement->kind) {
    case stmk_expr:
    case stmk_decl:
    case stmk_empty:
      return an_inline_form::expression;
    case stmk_block:
      return form_of_block(*statement, sequel);
    case stmk_if:
      return std::max(form_of(statement->then_statement), form_of(statement->else_statement));
    case stmk_while:
    case stmk_end_test_while:
      return std::max(an_inline_form::statement, form_of(statement->loop_statement));
    case stmk_for:
      return std::max({an_inline_form::statement, form_of(statement->for_loop->initialization),
                       form_of(statement->loop_statement)});
    case stmk_goto:
      return possible_if(sequel.statement && sequel.statement->kind == stmk_label &&
                         sequel.statement->label == statement->label);
    case stmk_label:
      return possible_if(!statement->label->address_taken);
    case stmk_return:
      return possible_if(sequel.is_end_of_body);
    case stmk_init:
      return possible_if(is_simple_initialization(*statement->dynamic_init));
    default:
      return an_inline_form::none;
  }
}

}  // namespace

an_inline_form possible_inline_form(const a_scope& body) {
  return form_of(body.assoc_block, {nullptr, true});
}

}  // namespace fe
