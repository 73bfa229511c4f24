// The fields of expressions, statements and initialisations.
#include "frontend/il/field_lists.h"

namespace fe {
namespace {

// Hands the fields of one record at a time to a field reader, which decides what to do with them.
// Each call also says how the record holds the field: as its own, as a reference, or as a list.
// The read overloads at the end are the entry points; they pass the common fields and the kind
// first, then let the kind choose the rest, partly through the helpers before them. The tables
// here turn kinds into names by position, so their order must follow the enumerators.
constexpr an_enumeration expr_node_kind{
    "**BAD EXPR NODE KIND**",
    "enk_error enk_operation enk_constant enk_variable enk_field enk_temp_init enk_statement "
    "enk_reuse_value enk_routine enk_new_delete enk_lambda enk_typeid enk_throw"};
constexpr an_enumeration statement_kind{
    "**BAD STATEMENT KIND**",
    "stmk_expr stmk_if stmk_while stmk_goto stmk_label stmk_return stmk_block stmk_end_test_while "
    "stmk_for stmk_switch_case stmk_switch stmk_init stmk_asm stmk_decl stmk_assigned_goto "
    "stmk_empty stmk_try_block"};
constexpr an_enumeration dynamic_init_kind{
    "**BAD DYNAMIC INIT KIND**",
    "dik_none dik_zero dik_constant dik_expression dik_nonconstant_aggregate dik_constructor "
    "dik_bitwise_copy"};
// Built from the operator list itself: each entry becomes its name and a space, and the adjacent
// literals join into one string of the same form as the tables above.
constexpr an_enumeration expr_operator_kind{
    "**BAD EXPR OPERATOR KIND**",
#define OPERATOR(kind, text) #kind " "
#include "frontend/il/operators.def"
};

// Checking the last name catches a name dropped or added anywhere before it, since that shifts the
// last one. Two names swapped in the middle would pass. After appending a kind, move the check to
// the new last enumerator.
static_assert(expr_node_kind(enk_throw) == "enk_throw" && statement_kind(stmk_try_block) == "stmk_try_block");
static_assert(dynamic_init_kind(dik_bitwise_copy) == "dik_bitwise_copy");

// A range counts as absent when both ends have sequence number zero. If just one is set, say start
// 0 and end 12, both ends are still passed.
void read_range(a_field_reader& fields, const char* name, const a_source_range& range) {
  if (!range.start.seq && !range.end.seq) return;
  fields.heading(name);
  fields.position("  start", range.start);
  fields.position("  end", range.end);
}

// FIELD stands for two arguments, the name and the value, and takes the value from the parameter
// called record. That parameter must therefore keep its name in each function that uses FIELD.
void read_new_delete(a_field_reader& fields, const a_new_delete_supplement& record) {
  fields.flag(FIELD(is_new));
  fields.flag(FIELD(is_array));
  fields.owned(FIELD(type));
  fields.owned_if_any(FIELD(count));
  fields.reference(FIELD(routine));
  fields.list(FIELD(arguments));
  fields.owned(FIELD(dynamic_init));
  fields.reference_if_any(FIELD(destructor));
  fields.reference_if_any(FIELD(deallocation));
}

void read_operation(a_field_reader& fields, const an_expr_node& record) {
  fields.word("operation.kind", expr_operator_kind(record.operation.kind));
  fields.word("operation.type_kind", type_kind(record.operation.type_kind));
  fields.flags({{FIELD(operation.returns_lvalue_instead_of_usual_rvalue)},
                {FIELD(operation.compiler_generated)},
                {FIELD(operation.is_gnu_two_operand_question_mark)},
                {FIELD(operation.pointer_operand_is_second)},
                {FIELD(operation.is_virtual_call)},
                {FIELD(operation.initializes)}});
  fields.list(FIELD(operands));
  read_text(fields, FIELD(component_selector));
}

// The kind selects which members are passed; the others are left untouched. There is no default
// case, so a compiler that warns about unhandled enumerators can point out a new kind here.
void read_expr(a_field_reader& fields, const an_expr_node& record) {
  switch (record.kind) {
    case enk_error:
      break;
    case enk_operation:
      return read_operation(fields, record);
    case enk_constant:
      return fields.owned(FIELD(constant));
    case enk_variable:
      return fields.reference(FIELD(variable));
    case enk_field:
      return fields.reference(FIELD(field));
    case enk_temp_init:
      return fields.owned(FIELD(dynamic_init));
    case enk_statement:
      return fields.owned(FIELD(statement));
    case enk_reuse_value:
      return fields.reference(FIELD(reused_value_init));
    case enk_routine:
      return fields.reference(FIELD(routine));
    case enk_new_delete:
      // The supplement is dereferenced without a test, so a node of this kind must have one before
      // it is read. The same holds for typeid and throw below.
      return read_new_delete(fields, *record.new_delete);
    case enk_lambda:
      return fields.owned(FIELD(lambda));
    case enk_typeid:
      fields.owned("type", record.typeid_operand->type);
      return fields.owned("expr", record.typeid_operand->expr);
    case enk_throw:
      fields.owned("type", record.throw_supplement->type);
      fields.owned("dynamic_init", record.throw_supplement->dynamic_init);
      return fields.reference("destructor", record.throw_supplement->destructor);
  }
}

void read_block(a_field_reader& fields, const a_block& record) {
  fields.position(FIELD(final_position));
  fields.reference(FIELD(assoc_scope));
  fields.flag(FIELD(end_of_block_reachable));
  fields.flag(FIELD(is_function_try_block));
  fields.flags({{FIELD(is_statement_expression)}});
}

void read_for_loop(a_field_reader& fields, const a_for_loop& record) {
  fields.owned(FIELD(initialization));
  fields.owned(FIELD(increment));
  fields.owned(FIELD(for_init_scope));
  // A negative factor counts as not given and is left out; 0 and 4 are both passed.
  if (record.unrollfactor >= 0) fields.signed_number(FIELD(unrollfactor));
}

// The case entries carry two links, next and next_on_sorted_list. Just the first chain is passed
// as a list; the sorted one and the default are references into entries, so that no case is listed
// a second time here.
void read_switch(a_field_reader& fields, const a_switch_stmt_descr& record) {
  fields.list(FIELD(cases));
  fields.reference(FIELD(default_case));
  fields.reference(FIELD(sorted_cases));
}

// Reached through a pointer that may be null, which the caller tests. Apart from the flags, each
// part is passed on condition that it is there.
void read_object_init(a_field_reader& fields, const an_object_init& record) {
  fields.reference_if_any(FIELD(constructor));
  fields.list_if_any(FIELD(arguments));
  fields.reference_if_any(FIELD(destructor));
  fields.flags({{FIELD(value_initialization)},
                {FIELD(lives_as_long_as_reference)},
                {FIELD(is_base)},
                {FIELD(builds_outer_object)},
                {FIELD(is_returned)}});
  fields.owned_if_any(FIELD(preparation));
  fields.reference_if_any(FIELD(returned_variable));
}

}  // namespace

// The type, the link and the flags apply to all kinds and come first. The kind precedes the fields
// that depend on it, and the positions close the record, which is why read_expr may return early
// without skipping them.
void read(const an_expr_node& record, a_field_reader& fields) {
  fields.owned(FIELD(type));
  // The owner passes the whole chain as a list, so the link itself is a mere reference; owning it
  // too would claim the following nodes twice.
  fields.reference(FIELD(next));
  fields.flags({{FIELD(is_lvalue)}, {FIELD(result_is_not_used)}});
  fields.word("kind", expr_node_kind(record.kind));
  read_expr(fields, record);
  read_range(fields, FIELD(expr_range));
  fields.position(FIELD(operator_position));
}

void read(const a_lambda& record, a_field_reader& fields) {
  fields.list(FIELD(captures));
  fields.owned(FIELD(closure_class));
  fields.reference(FIELD(call_operator));
  fields.owned(FIELD(closure_init));
}

void read(const a_lambda_capture& record, a_field_reader& fields) {
  fields.reference(FIELD(next));
  fields.reference(FIELD(variable));
  fields.reference(FIELD(closure_field));
  fields.position(FIELD(position));
  fields.flags({{FIELD(by_reference)}});
}

void read(const a_switch_case_entry& record, a_field_reader& fields) {
  fields.reference(FIELD(stmt));
  fields.owned(FIELD(case_value));
  fields.owned_if_any(FIELD(range_end));
  fields.reference(FIELD(next));
  fields.reference(FIELD(next_on_sorted_list));
  fields.position(FIELD(position));
  fields.flags({{FIELD(reachable_by_fall_through)}});
}

void read(const a_handler& record, a_field_reader& fields) {
  fields.reference(FIELD(next));
  fields.owned(FIELD(parameter));
  fields.owned(FIELD(dynamic_init));
  fields.reference_if_any(FIELD(destructor));
  fields.owned(FIELD(statement));
  fields.position(FIELD(position));
}

// The expression is passed for all kinds, ahead of the switch, so a condition or a returned value
// isn't mentioned again in the cases. Nothing follows the switch, hence break and return come to
// the same; a field added after it would be missed by the cases that return.
void read(const a_statement& record, a_field_reader& fields) {
  fields.position(FIELD(position));
  fields.position(FIELD(end_position));
  fields.reference(FIELD(next));
  fields.list_if_any(FIELD(attributes));
  fields.owned(FIELD(expr));
  fields.word("kind", statement_kind(record.kind));
  switch (record.kind) {
    case stmk_expr:
    case stmk_assigned_goto:
    case stmk_empty:
      break;
    case stmk_if:
      fields.owned(FIELD(then_statement));
      fields.owned(FIELD(else_statement));
      break;
    case stmk_while:
    case stmk_end_test_while:
      fields.owned(FIELD(loop_statement));
      break;
    case stmk_goto:
    case stmk_label:
      fields.reference(FIELD(label));
      break;
    case stmk_return:
      fields.owned_if_any(FIELD(dynamic_init));
      break;
    case stmk_block:
      fields.list(FIELD(statements));
      // A block statement must have its a_block, as a for loop and a switch must have their
      // descriptions: none of the three pointers is tested.
      return read_block(fields, *record.block);
    case stmk_for:
      read_for_loop(fields, *record.for_loop);
      return fields.owned(FIELD(loop_statement));
    case stmk_switch_case:
      fields.reference(FIELD(switch_statement));
      return fields.reference(FIELD(case_entry));
    case stmk_switch:
      fields.owned(FIELD(body_statement));
      return read_switch(fields, *record.switch_descr);
    case stmk_init:
      return fields.owned(FIELD(dynamic_init));
    case stmk_asm:
      return fields.owned(FIELD(asm_entry));
    case stmk_decl:
      return read_entities(fields, FIELD(entities));
    case stmk_try_block:
      fields.list(FIELD(statements));
      return fields.list(FIELD(handlers));
  }
}

void read(const a_dynamic_init& record, a_field_reader& fields) {
  fields.reference(FIELD(variable));
  fields.flags({{FIELD(is_compound_literal)}, {FIELD(is_reused_value)}});
  fields.word("kind", dynamic_init_kind(record.kind));
  fields.owned_if_any(FIELD(constant));
  fields.owned_if_any(FIELD(expression));
  // Unlike the supplements of statements, this one is optional, whatever the kind says.
  if (record.object) read_object_init(fields, *record.object);
}

// What is initialised is told by whichever of base_class, field and place is present, so these
// three are passed conditionally, while the initializer is passed in any case.
void read(const a_constructor_init& record, a_field_reader& fields) {
  fields.reference(FIELD(next));
  fields.owned_if_any(FIELD(base_class));
  fields.reference_if_any(FIELD(field));
  fields.owned_if_any(FIELD(place));
  fields.owned(FIELD(initializer));
  fields.position(FIELD(position));
}

}  // namespace fe
