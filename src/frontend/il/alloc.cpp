// Makes the IL entries that have a kind, with their supplements.
#include "frontend/il/alloc.h"

#include "frontend/driver/settings.h"

namespace fe {

// What new_il<Record>() gives, made in its place.
template <class Record>
static Record* make() {
  // No destructor is registered, so `Record` must not need one.
  return new (alloc_in_region(sizeof(Record))) Record{};
}

a_type* alloc_type(a_type_kind kind) {
  auto* type = make<a_type>();
  type->kind = kind;
  // An array may still lack its bound and a class its members, so these begin as incomplete; the
  // other kinds are complete from the start.
  type->incomplete = kind == tk_void || kind == tk_array || kind == tk_struct || kind == tk_union;
  if (kind == tk_routine) type->routine_type_supplement = new_il<a_routine_type_supplement>();
  // In C no class supplement is made, so code for both languages can't count on one.
  if ((kind == tk_struct || kind == tk_union) && is_cplusplus())
    type->class_type_supplement = new_il<a_class_type_supplement>();
  return type;
}

void clear_constant(a_constant& constant, a_constant_kind kind) {
  // This clears the source correspondence as well. The kind has to be set afterwards, or the reset
  // would wipe it out.
  constant = {};
  constant.kind = kind;
  if (kind == ck_complex) constant.complex_value = new_il<an_internal_complex_value>();
}

a_constant* alloc_constant(a_constant_kind kind) {
  auto* constant = make<a_constant>();
  clear_constant(*constant, kind);
  return constant;
}

an_expr_node* alloc_expr_node(an_expr_node_kind kind) {
  auto* node = make<an_expr_node>();
  node->kind = kind;
  return node;
}

// Always makes a new supplement, even if the kind stays the same: a block set to `stmk_block`
// again gets an empty `a_block`. The old one is not freed before the run ends.
void set_statement_kind(a_statement* statement, a_statement_kind kind) {
  statement->kind = kind;
  statement->expr = nullptr;
  statement->then_statement = nullptr;
  statement->else_statement = nullptr;
  if (kind == stmk_block) statement->block = new_il<a_block>();
  if (kind == stmk_for) statement->for_loop = new_il<a_for_loop>();
  if (kind == stmk_switch) statement->switch_descr = new_il<a_switch_stmt_descr>();
}

a_statement* alloc_statement(a_statement_kind kind) {
  auto* statement = make<a_statement>();
  set_statement_kind(statement, kind);
  return statement;
}

a_dynamic_init* alloc_dynamic_init(a_dynamic_init_kind kind) {
  auto* init = make<a_dynamic_init>();
  init->kind = kind;
  return init;
}

a_variable* alloc_variable(a_storage_class storage_class) {
  auto* variable = make<a_variable>();
  variable->storage_class = storage_class;
  return variable;
}

a_label* alloc_label() {
  auto* label = new_il<a_label>();
  // In C and C++ a label belongs to its whole function, whatever block it stands in.
  label->source_corresp.is_local_to_function = true;
  return label;
}

// Fills in the scope alone; linking it to other scopes is left to the caller.
a_scope* alloc_scope(a_scope_kind kind, a_scope_number number, a_routine* routine) {
  auto* scope = make<a_scope>();
  scope->kind = kind;
  scope->number = number;
  scope->routine = routine;
  return scope;
}

// `kind` must be the true kind of `entry`, as the casts from `void*` check nothing, and a wrong
// one gives a pointer into an unrelated record.
a_source_correspondence* source_corresp_for_il_entry(void* entry, an_il_entry_kind kind) {
  switch (kind) {
    case iek_constant:
      return &static_cast<a_constant*>(entry)->source_corresp;
    case iek_type:
      return &static_cast<a_type*>(entry)->source_corresp;
    case iek_variable:
      return &static_cast<a_variable*>(entry)->source_corresp;
    case iek_field:
      return &static_cast<a_field*>(entry)->source_corresp;
    case iek_routine:
      return &static_cast<a_routine*>(entry)->source_corresp;
    case iek_label:
      return &static_cast<a_label*>(entry)->source_corresp;
    case iek_asm_entry:
      return &static_cast<an_asm_entry*>(entry)->source_corresp;
    // Callers that pass entries of any kind have to test for this null.
    default:
      return nullptr;
  }
}

}  // namespace fe
