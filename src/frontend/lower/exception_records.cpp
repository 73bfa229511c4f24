// Makes the records whose form the library knows.
#include "frontend/lower/exception_records.h"

#include <string>
#include <unordered_map>

#include "frontend/host/memory.h"
#include "frontend/il/alloc.h"
#include "frontend/il/constants.h"
#include "frontend/il/entity_lists.h"
#include "frontend/il/expr_queries.h"
#include "frontend/il/expressions.h"
#include "frontend/il/make_types.h"
#include "frontend/lower/lowered_types.h"
#include "frontend/lower/type_info.h"
#include "frontend/types/layout.h"
#include "frontend/types/predicates.h"
#include "frontend/types/target.h"

namespace fe {

// Builds the record types, variables, constants and expressions through which lowered code talks
// to the exception library. The types are made once per run and kept; `entry` is assigned last, so
// it doubles as the mark that the others exist. Table rows are constants filled in field order
// that become static arrays, while stack entries are temporaries of the function being lowered.
// For those, make_entry saves the link to the former newest entry, push_entry makes the new one
// current, and pop_entry puts the saved link back. The member names given here are what `part`
// looks up, so both must agree.
const the_exception_types& exception_types() {
  auto& types = run_state<the_exception_types>();
  if (types.entry) return types;
  a_type* any = types.any = make_pointer_type(void_type());
  a_type* number = integer_type(ik_unsigned_short);
  a_type* byte = integer_type(ik_unsigned_char);
  a_type* size = integer_type(targ_size_t_int_kind);
  types.region = make_lowered_struct("__region_descr",
                                     {{"dtor", any}, {"handle", number}, {"next", number}, {"flags", byte}});
  types.array = make_lowered_struct(
      "__array_descr", {{"handle", number}, {"elem_size", size}, {"elem_count", integer_type(ik_long)}});
  types.caught_type =
      make_lowered_struct("__exception_type_spec", {{"tinfo", any}, {"flags", byte}, {"ptr_flags", any}});
  // The host's own jmp_buf.
  a_type* buffer = is_64bit_target ? make_array_type(integer_type(ik_long), 25)
                                   : make_array_type(integer_type(ik_int), 39);
  types.try_block = make_lowered_struct(
      "__eh_try_block",
      {{"setjmp_buffer", buffer}, {"catch_entries", any}, {"rtinfo", any}, {"region_number", number}});
  types.function = make_lowered_struct(
      "__eh_function",
      {{"regions", any}, {"obj_table", any}, {"array_table", any}, {"saved_region_number", number}});
  types.variant = make_lowered_struct(
      "__eh_variant", {{"try_block", types.try_block}, {"function", types.function}, {"throw_spec", any}},
      tk_union);
  types.entry =
      make_lowered_struct("__eh_stack_entry", {{"next", any}, {"kind", byte}, {"variant", types.variant}});
  return types;
}

a_variable* library_variable(const char* name, a_type* type) {
  // One variable per name for the whole run. A later request gets the first variable whatever type
  // it passes, so callers must agree on the type.
  a_variable*& variable = run_state<std::unordered_map<std::string, a_variable*>>()[name];
  if (variable) return variable;
  variable = make_variable(type, sc_extern, il_header.primary_scope);
  variable->source_corresp.name = name;
  variable->source_corresp.name_linkage = nlk_external;
  variable->lowering_generated = true;
  return variable;
}

a_variable* current_region() { return library_variable("__eh_curr_region", integer_type(ik_unsigned_short)); }
a_variable* newest_entry() { return library_variable("__curr_eh_stack_entry", exception_types().any); }

an_expr_node* library_call(const char* name) { return runtime_call(name, void_type(), {}); }

an_expr_node* call_without_return(const char* name) {
  an_expr_node* call = library_call(name);
  // The mark is set on the type of the called routine, so it isn't confined to this one call.
  routine_type_info(routine_from_function_expr(call->operands)->type)->does_not_return = true;
  return call;
}

// ---- expressions and constants ----

// The member of that name.
an_expr_node* part(an_expr_node* object, std::string_view name) {
  // Names are compared while the front end runs, so a misspelt one isn't noticed when it is built;
  // the search then ends in the error node.
  for (a_field* field : each(f_skip_typerefs(object->type)->field_list))
    if (name == field->source_corresp.name) return field_lvalue_selection_expr(object, field);
  return error_node();
}

// Changes the node itself and returns it. An lvalue that is also to be assigned to must be copied
// first, as push_function_entry does with the saved region.
an_expr_node* read(an_expr_node* lvalue) {
  lvalue->is_lvalue = false;
  lvalue->type = rvalue_type(lvalue->type);
  return lvalue;
}

// The cast lets an int go into a narrower member, such as `kind`, which is a single byte.
an_expr_node* set(an_expr_node* target, an_expr_node* value) {
  return make_assignment_expr(target, add_cast_if_necessary(value, rvalue_type(target->type)));
}

an_expr_node* integer(an_integer_value value) { return node_for_integer_constant(value, ik_int); }
an_expr_node* null_address() {
  return add_cast(node_for_integer_constant(0, targ_size_t_int_kind), exception_types().any);
}
an_expr_node* address_of(a_variable* variable) {
  return add_cast(var_addr_expr(variable), exception_types().any);
}

// The constant takes the field's type, so that each number has the width the record gives it.
// Callers walk the field list in step with the values.
a_constant* number_constant(an_integer_value value, const a_field* field) {
  a_constant constant;
  set_integer_constant(constant, value, field->type);
  return alloc_unshared_constant(constant);
}

a_constant* address_constant(a_routine* routine) {
  a_constant constant;
  set_routine_address_constant(routine, constant, true);
  // A table may be the only place that mentions the routine.
  routine->source_corresp.referenced = true;
  constant.type = exception_types().any;
  return alloc_unshared_constant(constant);
}

a_constant* address_constant(a_variable* variable) {
  a_constant constant;
  set_variable_address_constant(variable, constant, true);
  constant.type = exception_types().any;
  return alloc_unshared_constant(constant);
}

a_constant* null_constant() {
  a_constant constant;
  make_zero_of_proper_type(exception_types().any, constant);
  return alloc_unshared_constant(constant);
}

// The rows are linked into the initializer, so each must be a constant of its own and not a shared
// one.
static a_variable* static_table(a_type* element, const std::vector<a_constant*>& rows) {
  a_variable* table = make_static_array(element, rows.size());
  for (a_constant* row : rows) append_to_aggregate(*table->initializer.constant, row);
  return table;
}

an_expr_node* address_of_table(a_type* element, const std::vector<a_constant*>& rows) {
  return rows.empty() ? null_address() : address_of(static_table(element, rows));
}

// The values must come in the order of the type's fields, which nothing here checks. Code that
// changes a row later finds a value by its position behind first_constant.
a_constant* make_row(a_type* type, std::initializer_list<a_constant*> values) {
  a_constant* row = alloc_constant(ck_aggregate);
  row->type = type;
  for (a_constant* value : values) append_to_aggregate(*row, value);
  return row;
}

namespace {

// ---- types that are thrown and caught ----

enum a_type_shape {
  ts_pointer = 1,
  ts_to_const = 2,
  ts_to_volatile = 4,
  ts_reference = 8,
  ts_catches_all = 0x10,
  // Ends a list: set in the last row of a table of types, and in the last byte of pointer_shapes.
  ts_last = 0x20,
  ts_data_member = 0x40,
  ts_member_function = 0x80,
};

int shape_of_qualifiers(const a_type* type) {
  return (is_const_qualified_type(type) ? ts_to_const : 0) |
         (is_volatile_qualified_type(type) ? ts_to_volatile : 0);
}

int shape_of_member_pointer(const a_type* type) {
  if (!is_ptr_to_member_type(type)) return 0;
  return is_ptr_to_member_function_type(type) ? ts_member_function : ts_data_member;
}

}  // namespace

// Takes off a reference first and then the pointers, keeping the qualifiers found below each
// pointer. For `const char*&` the shape is ts_reference | ts_pointer | ts_to_const, 8 + 1 + 2 =
// 11, and pointer_shapes stays null. Qualifiers of the outermost object itself, as in `const int`,
// aren't recorded.
a_thrown_type describe_thrown_type(const a_type* type) {
  a_thrown_type thrown{type};
  if (is_reference_type(type)) {
    thrown.shape |= ts_reference;
    thrown.type = type = type_pointed_to(type);
  }
  thrown.shape |= shape_of_member_pointer(type);
  if (is_pointer_type(type) && !is_pointer_type(type_pointed_to(type))) {
    thrown.type = type_pointed_to(type);
    thrown.shape |= ts_pointer | shape_of_qualifiers(thrown.type) | shape_of_member_pointer(thrown.type);
  } else if (is_pointer_type(type)) {
    // With two or more pointers ts_pointer isn't set; each level gets a byte instead, from the
    // outside in. `int* const*` gives ts_to_const (2) for the inner pointer and then ts_last
    // (0x20) for the int.
    std::vector<a_constant*> levels;
    a_type* byte = integer_type(ik_unsigned_char);
    while (is_pointer_type(thrown.type)) {
      thrown.type = type_pointed_to(thrown.type);
      a_constant level;
      set_integer_constant(level,
                           shape_of_qualifiers(thrown.type) | shape_of_member_pointer(thrown.type) |
                               (is_pointer_type(thrown.type) ? 0 : int(ts_last)),
                           byte);
      levels.push_back(alloc_unshared_constant(level));
    }
    thrown.pointer_shapes = static_table(byte, levels);
  }
  thrown.type = f_skip_typerefs(thrown.type);
  return thrown;
}

a_constant* row_for_type(const a_type* type, bool is_last) {
  // A last row that stands for any type thus has 0x10 | 0x20 = 0x30 as its flags and no type info.
  const a_thrown_type thrown = type ? describe_thrown_type(type) : a_thrown_type{nullptr, ts_catches_all};
  return make_row(exception_types().caught_type,
                  {thrown.type ? address_constant(type_info_for(thrown.type)) : null_constant(),
                   number_constant(thrown.shape | (is_last ? ts_last : 0),
                                   exception_types().caught_type->field_list->next),
                   thrown.pointer_shapes ? address_constant(thrown.pointer_shapes) : null_constant()});
}

// ---- entries ----

an_expr_node* variant(a_variable* entry, std::string_view kind) {
  return part(part(var_lvalue_expr(entry), "variant"), kind);
}

a_variable* make_entry(an_expr_sequence& steps, an_entry_kind kind) {
  // The entry is a variable of the function being lowered, so it has to be off the library's stack
  // before that function returns.
  a_variable* entry = make_lowered_temporary(exception_types().entry);
  // This must run before push_entry overwrites the variable, since pop_entry has no other record
  // of the former entry.
  steps.add(set(part(var_lvalue_expr(entry), "next"), var_rvalue_expr(newest_entry())));
  steps.add(set(part(var_lvalue_expr(entry), "kind"), integer(kind)));
  return entry;
}

an_expr_node* push_entry(a_variable* entry) {
  return set(var_lvalue_expr(newest_entry()), address_of(entry));
}

an_expr_node* pop_entry(a_variable* entry) {
  // The link comes from this entry and not from the newest one, so entries pushed after it are
  // dropped along with it.
  return set(var_lvalue_expr(newest_entry()), read(part(var_lvalue_expr(entry), "next")));
}

}  // namespace fe
