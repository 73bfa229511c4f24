// Lowers `throw`, and turns try statements into calls of "setjmp" and tests.
#include <string>
#include <unordered_set>

#include "frontend/il/alloc.h"
#include "frontend/il/entity_lists.h"
#include "frontend/il/expressions.h"
#include "frontend/il/make_types.h"
#include "frontend/il/walk.h"
#include "frontend/lower/array_loops.h"
#include "frontend/lower/construction.h"
#include "frontend/lower/exception_records.h"
#include "frontend/lower/exceptions.h"
#include "frontend/lower/inline_copy.h"
#include "frontend/lower/lowered_types.h"
#include "frontend/lower/objects.h"
#include "frontend/lower/type_info.h"
#include "frontend/types/layout.h"
#include "frontend/types/predicates.h"
#include "frontend/types/target.h"

namespace fe {

// (p = __throw_setup(type, size, ...), *p = value, __throw())
void lower_throw(an_expr_node* node) {
  const a_throw_supplement* thrown = node->throw_supplement;
  // A `throw` without an operand has no object to build and passes the current exception on.
  if (!thrown->dynamic_init) return overwrite_node(node, call_without_return("__rethrow"));
  const a_thrown_type type = describe_thrown_type(thrown->type);
  an_expr_node* info = address_of(type_info_for(type.type));
  an_expr_node* size = size_constant(size_of_type(thrown->type));
  an_expr_node* shape = type.pointer_shapes ? address_of(type.pointer_shapes) : integer(type.shape);
  a_type* any = exception_types().any;
  // A destructor goes along as a fourth argument. Otherwise the kind of `shape` decides on the
  // function: a table's address needs `__throw_setup_ptr`, a plain number `__throw_setup`.
  an_expr_node* memory =
      thrown->destructor
          ? runtime_call("__throw_setup_dtor", any,
                         {info, size, shape, add_cast(function_addr_expr(thrown->destructor), any)})
          : runtime_call(type.pointer_shapes ? "__throw_setup_ptr" : "__throw_setup", any,
                         {info, size, shape});
  an_expr_sequence steps;
  // The library returns an untyped pointer. It is cast to the type without qualifiers, so that a
  // constant object can be built there too, and saved because the construction needs it again.
  a_variable* object = steps.save(add_cast(memory, make_pointer_type(rvalue_type(thrown->type))));
  if (an_expr_node* step =
          initialization_of(add_indirection_to_node(var_rvalue_expr(object)), *thrown->dynamic_init))
    steps.add(step);
  // Stands behind the construction, so it isn't reached if building the object throws.
  steps.add(library_call("__exception_started"));
  overwrite_node(node, steps.yield(call_without_return("__throw")));
}

// The address is read from the library's variable when the expression runs, so the result is only
// meaningful while an exception is being handled.
an_expr_node* caught_object(a_type* type) {
  a_variable* address = library_variable("__caught_object_address", exception_types().any);
  return add_indirection_to_node(add_cast(var_rvalue_expr(address), make_pointer_type(type)));
}

namespace {

// The variables that a block changes and doesn't declare. What it declares is gone when a handler runs.
class a_change_search final : public an_il_walker {
 public:
  // Filtering waits until the walk is over, so it doesn't matter whether a use or its declaring
  // block was met first. The result has the order of first use, which doesn't depend on hashing.
  std::vector<a_variable*> changed_variables() const {
    std::vector<a_variable*> changed;
    for (a_variable* variable : found_)
      if (!own_.count(variable)) changed.push_back(variable);
    return changed;
  }

 private:
  bool enter_statement(a_statement* statement) override {
    if (statement->kind == stmk_block && statement->block->assoc_scope) {
      // A scope keeps its variables in two lists, and both count as declared inside. Nested blocks
      // are reached in the same way, as the walk goes on.
      for (a_variable* variable : each(statement->block->assoc_scope->variables)) own_.insert(variable);
      for (a_variable* variable : each(statement->block->assoc_scope->nonstatic_variables))
        own_.insert(variable);
    }
    return true;
  }

  // Each mention as an lvalue counts as a change, even a mere read, since a write may also go
  // through an address or a reference. Static objects are left out, as they lie in memory anyway.
  // The set lets each variable in once.
  bool enter_expr(an_expr_node* node) override {
    if (node->kind == enk_variable && node->is_lvalue && !has_static_storage(node->variable) &&
        known_.insert(node->variable).second)
      found_.push_back(node->variable);
    return true;
  }

  std::vector<a_variable*> found_;
  std::unordered_set<const a_variable*> known_;
  std::unordered_set<const a_variable*> own_;
};

// Puts an entry on the chain of living objects that constructs nothing, and whose `exit` is what
// has to be done on leaving that part of the try statement.
a_dynamic_init* enter_part(an_expr_node* exit) {
  a_dynamic_init* part = alloc_dynamic_init(dik_none);
  part->object = alloc_record<an_object_init>();
  part->object->exit = exit;
  append_to_living_objects(part);
  return part;
}

a_statement* statement_at(a_source_position position, an_expr_node* expr) {
  a_statement* statement = alloc_expr_statement(expr);
  statement->position = statement->end_position = position;
  return statement;
}

// Null statements are skipped. Linking overwrites `next` of each statement but the last, so only
// the last may bring a chain of its own, as the body of the try block does in `finish`.
a_statement* block_at(a_source_position position, std::initializer_list<a_statement*> statements) {
  a_statement* block = alloc_statement(stmk_block);
  block->position = block->end_position = position;
  a_statement** link = &block->statements;
  for (a_statement* statement : statements) {
    if (!statement) continue;
    *link = statement;
    link = &statement->next;
  }
  return block;
}

}  // namespace

// The calls have a fixed order: this constructor before the body is lowered, then `begin_handler`
// and `end_handler` around each handler in the order of the source, and `finish` last. The body is
// lowered in place, as `finish` uses the pointer taken here.
a_try_lowering::a_try_lowering(a_statement* statement)
    : statement_(statement), body_(statement->statements), entry_(make_entry(entering_, ek_try_block)) {
  a_change_search search;
  search.traverse(body_);
  changed_variables_ = search.changed_variables();
  // Objects of the body are newer than this part. Whatever leaves the body early has to take the
  // entry off the library's stack, or an exception would later jump to a buffer that is no longer
  // valid.
  part_ = enter_part(pop_entry(entry_));
}

void a_try_lowering::begin_handler() {
  // The part's predecessor is the newest object from before the try statement. Neither the body's
  // objects nor those of an earlier handler exist in this handler.
  newest_living_object = part_->object->earlier_object;
  part_ = enter_part(library_call("__destroy_exception_object"));
  add_handler_region(part_);
}

// The exception is caught once the handler has its parameter.
void a_try_lowering::end_handler(const a_handler& handler) {
  const a_source_position position = handler.position;
  a_statement* caught = statement_at(position, library_call("__exception_caught"));
  a_statement*& first = handler.statement->statements;
  // With a parameter the call goes behind the first statement, otherwise in front: {init, a, b}
  // becomes {init, caught, a, b}. `place` refers to the link itself, so its old value is saved in
  // `caught->next` before it is replaced.
  a_statement*& place = handler.parameter && first ? first->next : first;
  caught->next = place;
  place = caught;
  a_statement* clause = alloc_statement(stmk_if);
  clause->position = clause->end_position = position;
  a_variable* number = library_variable("__catch_clause_number", integer_type(ik_int));
  // The number goes up once for each handler. It has to agree with the position of the handler's
  // row in the table that `finish` makes, so handlers must end in the order of the source.
  clause->expr =
      make_operator_node(eok_eq, integer_type(ik_int), chain({var_rvalue_expr(number), integer(++number_)}));
  const a_dynamic_init* outer = part_->object->earlier_object;
  // The handler runs in its own region. At its normal end the outer region is restored, and then
  // the part's exit destroys the exception object.
  clause->then_statement =
      block_at(position, {statement_at(position, return_to_region(part_)), handler.statement,
                          statement_at(position, return_to_region(outer)),
                          statement_at(position, part_->object->exit)});
  *next_clause_ = clause;
  // The next clause hangs in this one's else branch, so at most one handler runs.
  next_clause_ = &clause->else_statement;
}

// "setjmp" returns twice, so what the block changes must lie in memory, where the library might see it.
void a_try_lowering::finish() {
  newest_living_object = part_->object->earlier_object;
  const a_source_position position = statement_->position;
  std::vector<a_constant*> caught;
  // One row for each handler, in their order. `catch (...)` has no parameter and so passes a null
  // type; the last row is marked as the end.
  for (const a_handler* handler = statement_->handlers; handler; handler = handler->next)
    caught.push_back(row_for_type(handler->parameter ? handler->parameter->type : nullptr, !handler->next));
  for (a_variable* variable : changed_variables_) entering_.add(show_to_library(variable));
  const auto field = [&](std::string_view name) { return part(variant(entry_, "try_block"), name); };
  entering_.add(set(field("catch_entries"), address_of_table(exception_types().caught_type, caught)));
  entering_.add(set(field("rtinfo"), null_address()));
  entering_.add(set(field("region_number"), var_rvalue_expr(current_region())));
  // Pushing is the result behind all steps, so the library never sees an entry that is only half
  // filled.
  an_expr_node* enter = entering_.yield(push_entry(entry_));

  an_expr_node* buffer = add_cast(add_address_of_to_node(field("setjmp_buffer")), exception_types().any);
  a_statement* test = alloc_statement(stmk_if);
  test->position = test->end_position = position;
  // The first return yields 0 and runs the body; a jump back by the library yields another value
  // and leads to the clauses. The C standard allows "setjmp" in few places, and a comparison with
  // a constant that controls an `if` is one.
  test->expr =
      make_operator_node(eok_eq, integer_type(ik_int),
                         chain({runtime_call("setjmp", integer_type(ik_int), {buffer}), integer(0)}));
  test->then_statement = block_at(position, {body_});
  test->else_statement = clauses_;
  a_statement* whole =
      block_at(position, {statement_at(position, enter), test, statement_at(position, pop_entry(entry_))});
  // The statement changes its kind in place, so pointers to it stay valid. This comes last because
  // the handlers above are read from it as a try statement.
  set_statement_kind(statement_, stmk_block);
  statement_->statements = whole;
}

}  // namespace fe
