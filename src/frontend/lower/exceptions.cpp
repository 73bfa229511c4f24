// Makes the tables and entries whose form the library knows, and the code that keeps them up to date.
#include "frontend/lower/exceptions.h"

#include <string>
#include <unordered_map>
#include <unordered_set>

#include "frontend/diag/diagnostics.h"
#include "frontend/driver/settings.h"
#include "frontend/host/memory.h"
#include "frontend/il/alloc.h"
#include "frontend/il/constants.h"
#include "frontend/il/entity_lists.h"
#include "frontend/il/expr_queries.h"
#include "frontend/il/expressions.h"
#include "frontend/il/make_types.h"
#include "frontend/il/walk.h"
#include "frontend/lower/array_loops.h"
#include "frontend/lower/construction.h"
#include "frontend/lower/inline_copy.h"
#include "frontend/lower/lowered_types.h"
#include "frontend/lower/objects.h"
#include "frontend/lower/temporaries.h"
#include "frontend/lower/type_info.h"
#include "frontend/symbols/scope_stack.h"
#include "frontend/types/layout.h"
#include "frontend/types/predicates.h"
#include "frontend/types/target.h"

namespace fe {
namespace {

// ---- what the library knows ----

constexpr int no_region = 0xffff;

enum a_region_flag {
  rf_is_conditional = 2,  // a further entry tells where the flag is
  rf_frees_storage = 4,
  rf_is_array = 8,
  rf_is_base = 0x40,
  rf_counts_elements = rf_is_array | rf_is_base,  // a further entry tells where the number is
};

enum an_entry_kind { ek_function = 1, ek_specification = 2, ek_try_block = 5 };

struct the_exception_types {
  a_type* any = nullptr;  // void *
  a_type* region = nullptr;
  a_type* array = nullptr;
  a_type* caught_type = nullptr;
  a_type* entry = nullptr;
  a_type* variant = nullptr;
  a_type* try_block = nullptr;
  a_type* function = nullptr;
};

const the_exception_types& types() {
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
  a_variable*& variable = run_state<std::unordered_map<std::string, a_variable*>>()[name];
  if (variable) return variable;
  variable = make_variable(type, sc_extern, il_header.primary_scope);
  variable->source_corresp.name = name;
  variable->source_corresp.name_linkage = nlk_external;
  variable->lowering_generated = true;
  return variable;
}

a_variable* current_region() { return library_variable("__eh_curr_region", integer_type(ik_unsigned_short)); }
a_variable* newest_entry() { return library_variable("__curr_eh_stack_entry", types().any); }

an_expr_node* library_call(const char* name) { return runtime_call(name, void_type(), {}); }

an_expr_node* call_without_return(const char* name) {
  an_expr_node* call = library_call(name);
  routine_type_info(routine_from_function_expr(call->operands)->type)->does_not_return = true;
  return call;
}

// ---- expressions and constants ----

// The member of that name.
an_expr_node* part(an_expr_node* object, std::string_view name) {
  for (a_field* field : each(f_skip_typerefs(object->type)->field_list))
    if (name == field->source_corresp.name) return field_lvalue_selection_expr(object, field);
  return error_node();
}

an_expr_node* read(an_expr_node* lvalue) {
  lvalue->is_lvalue = false;
  lvalue->type = rvalue_type(lvalue->type);
  return lvalue;
}

an_expr_node* set(an_expr_node* target, an_expr_node* value) {
  return make_assignment_expr(target, add_cast_if_necessary(value, rvalue_type(target->type)));
}

an_expr_node* integer(an_integer_value value) { return node_for_integer_constant(value, ik_int); }
an_expr_node* null() { return add_cast(node_for_integer_constant(0, targ_size_t_int_kind), types().any); }
an_expr_node* address_of(a_variable* variable) { return add_cast(var_addr_expr(variable), types().any); }

a_constant* number_constant(an_integer_value value, const a_field* field) {
  a_constant constant;
  set_integer_constant(constant, value, field->type);
  return alloc_unshared_constant(constant);
}

a_constant* address_constant(a_routine* routine) {
  a_constant constant;
  set_routine_address_constant(routine, constant, true);
  routine->source_corresp.referenced = true;
  constant.type = types().any;
  return alloc_unshared_constant(constant);
}

a_constant* address_constant(a_variable* variable) {
  a_constant constant;
  set_variable_address_constant(variable, constant, true);
  constant.type = types().any;
  return alloc_unshared_constant(constant);
}

a_constant* null_constant() {
  a_constant constant;
  make_zero_of_proper_type(types().any, constant);
  return alloc_unshared_constant(constant);
}

a_variable* static_table(a_type* element, const std::vector<a_constant*>& rows) {
  a_variable* table = make_static_array(element, rows.size());
  for (a_constant* row : rows) append_to_aggregate(*table->initializer.constant, row);
  return table;
}

an_expr_node* address_of_table(a_type* element, const std::vector<a_constant*>& rows) {
  return rows.empty() ? null() : address_of(static_table(element, rows));
}

// ---- the tables of a function ----

struct a_function_tables {
  std::unordered_map<const a_dynamic_init*, int> region_of;
  std::vector<a_constant*> regions;
  std::vector<a_constant*> arrays;
  a_variable* addresses = nullptr;  // of the objects, as they are while the function runs
  a_targ_size_t address_count = 0;
};

a_function_tables& tables() { return run_state<a_function_tables>(); }

an_expr_node* address_place(int index) {
  return array_element_lvalue_expr(var_lvalue_expr(tables().addresses), index);
}

int new_address() {
  a_function_tables& function = tables();
  // The array gets its size when the function is finished.
  if (!function.addresses) function.addresses = make_lowered_temporary(make_array_type(types().any, 0));
  return function.address_count++;
}

int region_of(const a_dynamic_init* newest) {
  for (; newest; newest = newest->object->earlier_object) {
    const auto region = tables().region_of.find(newest);
    if (region != tables().region_of.end()) return region->second;
  }
  return no_region;
}

a_constant* make_row(a_type* type, std::initializer_list<a_constant*> values) {
  a_constant* row = alloc_constant(ck_aggregate);
  row->type = type;
  for (a_constant* value : values) append_to_aggregate(*row, value);
  return row;
}

int add_region(a_constant* destructor, int handle, int next, int flags) {
  std::vector<a_constant*>& regions = tables().regions;
  if (regions.size() + 1 >= no_region) catastrophe(ec_program_too_large);
  const a_field* field = types().region->field_list->next;
  regions.push_back(make_row(types().region, {destructor, number_constant(handle, field),
                                              number_constant(next, field->next),
                                              number_constant(flags, field->next->next)}));
  return regions.size() - 1;
}

int add_array(int handle, a_targ_size_t element_size, a_targ_ptrdiff_t count) {
  const a_field* field = types().array->field_list;
  tables().arrays.push_back(make_row(
      types().array, {number_constant(handle, field), number_constant(element_size, field->next),
                      number_constant(count, field->next->next)}));
  return tables().arrays.size() - 1;
}

an_expr_node* set_region(int region) {
  return set(var_lvalue_expr(current_region()), node_for_integer_constant(region, ik_unsigned_short));
}

an_expr_node* note_address(int index, an_expr_node* address) { return set(address_place(index), address); }

// ---- types that are thrown and caught ----

enum a_type_shape {
  ts_pointer = 1,
  ts_to_const = 2,
  ts_to_volatile = 4,
  ts_reference = 8,
  ts_catches_all = 0x10,
  ts_last = 0x20,
  ts_data_member = 0x40,
  ts_member_function = 0x80,
};

// What the library needs besides the type at the bottom of the pointers.
struct a_thrown_type {
  const a_type* type;
  int shape = 0;
  a_variable* pointer_shapes = nullptr;  // of a pointer to a pointer: a byte for each level
};

int shape_of_qualifiers(const a_type* type) {
  return (is_const_qualified_type(type) ? ts_to_const : 0) | (is_volatile_qualified_type(type) ? ts_to_volatile : 0);
}

int shape_of_member_pointer(const a_type* type) {
  if (!is_ptr_to_member_type(type)) return 0;
  return is_ptr_to_member_function_type(type) ? ts_member_function : ts_data_member;
}

a_thrown_type describe(const a_type* type) {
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

// Null stands for any type.
a_constant* row_for_type(const a_type* type, bool is_last) {
  const a_thrown_type thrown = type ? describe(type) : a_thrown_type{nullptr, ts_catches_all};
  return make_row(types().caught_type,
                  {thrown.type ? address_constant(type_info_for(thrown.type)) : null_constant(),
                   number_constant(thrown.shape | (is_last ? ts_last : 0), types().caught_type->field_list->next),
                   thrown.pointer_shapes ? address_constant(thrown.pointer_shapes) : null_constant()});
}

// ---- entries ----

an_expr_node* variant(a_variable* entry, std::string_view kind) {
  return part(part(var_lvalue_expr(entry), "variant"), kind);
}

a_variable* push_entry(an_expr_sequence& steps, an_entry_kind kind) {
  a_variable* entry = make_lowered_temporary(types().entry);
  steps.add(set(part(var_lvalue_expr(entry), "next"), var_rvalue_expr(newest_entry())));
  steps.add(set(part(var_lvalue_expr(entry), "kind"), integer(kind)));
  steps.add(set(var_lvalue_expr(newest_entry()), address_of(entry)));
  return entry;
}

an_expr_node* pop_entry(a_variable* entry) {
  return set(var_lvalue_expr(newest_entry()), read(part(var_lvalue_expr(entry), "next")));
}

void put_before_body(a_scope* body, an_expr_node* step) {
  a_statement* block = body->assoc_block;
  a_statement* statement = alloc_expr_statement(step);
  statement->position = statement->end_position = block->position;
  statement->next = block->statements;
  block->statements = statement;
}

void push_function_entry(an_expr_sequence& steps, an_expr_sequence& leaving) {
  a_function_tables& function = tables();
  if (function.addresses) {
    a_type* array = function.addresses->type;
    array->number_of_elements = function.address_count;
    array->size = 0;
    set_type_size(array);
  }
  a_variable* entry = push_entry(steps, ek_function);
  steps.add(set(part(variant(entry, "function"), "regions"), address_of_table(types().region, function.regions)));
  steps.add(set(part(variant(entry, "function"), "obj_table"),
                function.addresses ? address_of(function.addresses) : null()));
  steps.add(
      set(part(variant(entry, "function"), "array_table"), address_of_table(types().array, function.arrays)));
  an_expr_node* region = part(variant(entry, "function"), "saved_region_number");
  steps.add(set(copy_expr_tree(region), var_rvalue_expr(current_region())));
  steps.add(set_region(no_region));
  leaving.add(set(var_lvalue_expr(current_region()), read(region)));
  leaving.add(pop_entry(entry));
}

// ---- bases whose own virtual bases lie elsewhere ----

// Such a base finds its tables by way of its table pointer, which must be set before its destructor is called. So
// there is one more region, whose function does that.
struct a_table_setter {
  a_routine* routine = nullptr;
};

a_type* address_pair() { return make_pointer_type(types().any); }

a_routine* table_setter() {
  a_routine*& routine = run_state<a_table_setter>().routine;
  if (routine) return routine;
  routine = new_il<a_routine>();
  routine->type = make_routine_type(void_type(), {address_pair()});
  routine->storage_class = sc_static;
  routine->compiler_generated = true;
  routine->source_corresp.name = "__set_tables__";
  add_to_routines_list(routine);
  return routine;
}

// Where the pointer is, and what it is to be.
int note_tables(an_expr_sequence& steps, const an_expr_node* preparation) {
  const an_expr_node* assignment = copy_expr_tree(preparation);
  an_expr_node* pointer = assignment->operands;
  an_expr_node* value = pointer->next;
  a_variable* pair = make_lowered_temporary(make_array_type(types().any, 2));
  steps.add(set(array_element_lvalue_expr(var_lvalue_expr(pair), 0), add_address_of_to_node(pointer)));
  steps.add(set(array_element_lvalue_expr(var_lvalue_expr(pair), 1), value));
  const int address = new_address();
  steps.add(note_address(address, address_of(pair)));
  return address;
}

}  // namespace

void define_region_routines() {
  a_routine* routine = run_state<a_table_setter>().routine;
  if (!routine) return;
  a_scope* scope = push_scope(sck_function, nullptr, routine);
  a_variable* pair = alloc_variable(sc_auto);
  pair->type = address_pair();
  pair->is_parameter = true;
  add_to_parameters_list(pair, scope);
  const auto element = [=](int index) {
    return make_lvalue_operator_node(eok_subscript, types().any,
                                     chain({var_rvalue_expr(pair), size_constant(index)}));
  };
  an_expr_node* pointer = add_indirection_to_node(add_cast(read(element(0)), address_pair()));
  scope->assoc_block = alloc_statement(stmk_block);
  scope->assoc_block->statements = alloc_expr_statement(set(pointer, read(element(1))));
  pop_scope();
}

an_expr_node* enter_region(const a_dynamic_init* object, an_expr_node* place) {
  if (!exceptions_are_enabled()) return nullptr;
  const an_object_init& life = *object->object;
  if (!life.destructor) return nullptr;
  const int next = region_of(life.earlier_object);
  const int address = new_address();
  int handle = address, flags = life.is_constructed ? int(rf_is_conditional) : 0;
  if (is_array_type(place->type)) {
    const a_targ_size_t size = size_of_type(skip_array_types(place->type));
    handle = add_array(address, size, size_of_type(place->type) / std::max<a_targ_size_t>(size, 1));
    flags |= rf_is_array;
  } else if (life.is_base) {
    flags |= rf_is_base;
  }
  int region = add_region(address_constant(life.destructor), handle, next, flags);
  an_expr_sequence steps;
  steps.add(note_address(address, add_cast(add_address_of_to_node(place), types().any)));
  const int flag = life.is_constructed ? new_address() : 0;
  const auto add_flag = [&] {
    if (life.is_constructed) add_region(null_constant(), flag, no_region, 0);
  };
  add_flag();
  if (life.is_constructed) steps.add(note_address(flag, address_of(life.is_constructed)));
  if (life.preparation) {
    region = add_region(address_constant(table_setter()), note_tables(steps, life.preparation), region,
                        flags & rf_is_conditional);
    add_flag();
  }
  tables().region_of[object] = region;
  return steps.yield(set_region(region));
}

an_expr_node* move_region(const a_dynamic_init* object) {
  const auto region = tables().region_of.find(object);
  if (region == tables().region_of.end()) return nullptr;
  const int former = region->second;
  const int next = region_of(object->object->earlier_object);
  const auto copy = [&](int number) {
    a_constant* row = alloc_unshared_constant(*tables().regions[number]);
    row->next = nullptr;
    tables().regions.push_back(row);
    return int(tables().regions.size()) - 1;
  };
  const a_constant* destructor = tables().regions[former]->first_constant;
  const a_constant* handle = destructor->next;
  region->second = add_region(alloc_unshared_constant(*destructor), handle->integer_value, next,
                              handle->next->next->integer_value);
  if (object->object->is_constructed) copy(former + 1);
  return set_region(region->second);
}

an_expr_node* return_to_region(const a_dynamic_init* newest) {
  return exceptions_are_enabled() ? set_region(region_of(newest)) : nullptr;
}

an_expr_node* guard_elements(an_expr_node* loop, an_expr_node* first, a_variable* count, a_routine* destructor) {
  if (!exceptions_are_enabled() || !destructor) return loop;
  const int outer = region_of(newest_living_object);
  const int address = new_address(), number = new_address();
  const int array = add_array(address, size_of_type(type_pointed_to(first->type)), -1);
  const int region = add_region(address_constant(destructor), array, outer, rf_counts_elements);
  add_region(null_constant(), number, no_region, 0);
  an_expr_sequence steps;
  steps.add(note_address(address, add_cast(copy_expr_tree(first), types().any)));
  steps.add(note_address(number, address_of(count)));
  steps.add(set(var_lvalue_expr(count), integer(0)));
  steps.add(set_region(region));
  steps.add(loop);
  return steps.yield(set_region(outer));
}

void enter_storage(a_new_delete_supplement& creation) {
  if (!exceptions_are_enabled() || !creation.deallocation || !creation.dynamic_init) return;
  creation.storage = alloc_dynamic_init(dik_none);
  an_object_init* life = creation.storage->object = alloc_record<an_object_init>();
  life->ends_by_exception_only = true;
  life->is_constructed = make_lowered_temporary(integer_type(ik_int));
  append_to_living_objects(creation.storage);
  const int next = region_of(life->earlier_object);
  const int address = new_address();
  tables().region_of[creation.storage] =
      add_region(address_constant(creation.deallocation), address, next, rf_frees_storage | rf_is_conditional);
  add_region(null_constant(), new_address(), no_region, 0);
}

an_expr_node* begin_storage(const a_new_delete_supplement& creation, a_variable* pointer) {
  if (!creation.storage) return nullptr;
  const int region = tables().region_of[creation.storage];
  const auto address_in = [](int row) {
    return int(tables().regions[row]->first_constant->next->integer_value);
  };
  a_variable* flag = creation.storage->object->is_constructed;
  an_expr_sequence steps;
  steps.add(note_address(address_in(region), add_cast(var_rvalue_expr(pointer), types().any)));
  steps.add(note_address(address_in(region + 1), address_of(flag)));
  steps.add(set(var_lvalue_expr(flag), integer(1)));
  return steps.yield(set_region(region));
}

an_expr_node* end_storage(const a_new_delete_supplement& creation) {
  return creation.storage ? set(var_lvalue_expr(creation.storage->object->is_constructed), integer(0)) : nullptr;
}

an_expr_node* add_exception_entries(a_scope* body) {
  if (!exceptions_are_enabled()) return nullptr;
  const a_routine_type_supplement& info = *routine_type_info(body->routine->type);
  an_expr_sequence entering, leaving;
  const bool has_regions = !tables().regions.empty() || body->routine->contains_try_block;
  a_variable* specification = nullptr;
  if (info.has_exception_specification) {
    std::vector<a_constant*> allowed;
    for (const an_exception_type* entry : each(info.exception_types))
      allowed.push_back(row_for_type(entry->type, !entry->next));
    specification = push_entry(entering, ek_specification);
    entering.add(set(variant(specification, "throw_spec"), address_of_table(types().caught_type, allowed)));
  }
  if (has_regions) push_function_entry(entering, leaving);
  if (specification) leaving.add(pop_entry(specification));
  tables() = {};
  if (!has_regions && !specification) return nullptr;
  body->routine->never_inline = true;
  put_before_body(body, entering.yield(discarded(nullptr)));
  return leaving.yield(discarded(nullptr));
}

// (p = __throw_setup(type, size, ...), *p = value, __throw())
void lower_throw(an_expr_node* node) {
  const a_throw_supplement* thrown = node->throw_supplement;
  if (!thrown->dynamic_init) return overwrite_node(node, call_without_return("__rethrow"));
  const a_thrown_type type = describe(thrown->type);
  an_expr_node* info = address_of(type_info_for(type.type));
  an_expr_node* size = size_constant(size_of_type(thrown->type));
  an_expr_node* shape = type.pointer_shapes ? address_of(type.pointer_shapes) : integer(type.shape);
  a_type* any = types().any;
  an_expr_node* memory =
      thrown->destructor
          ? runtime_call("__throw_setup_dtor", any,
                         {info, size, shape, add_cast(function_addr_expr(thrown->destructor), any)})
          : runtime_call(type.pointer_shapes ? "__throw_setup_ptr" : "__throw_setup", any, {info, size, shape});
  an_expr_sequence steps;
  a_variable* object = steps.save(add_cast(memory, make_pointer_type(rvalue_type(thrown->type))));
  if (an_expr_node* step =
          initialization_of(add_indirection_to_node(var_rvalue_expr(object)), *thrown->dynamic_init))
    steps.add(step);
  steps.add(library_call("__exception_started"));
  overwrite_node(node, steps.yield(call_without_return("__throw")));
}

an_expr_node* caught_object(a_type* type) {
  a_variable* address = library_variable("__caught_object_address", types().any);
  return add_indirection_to_node(add_cast(var_rvalue_expr(address), make_pointer_type(type)));
}

// ---- try statements ----

namespace {

// The variables that a block changes and doesn't declare. What it declares is gone when a handler runs.
class a_change_search final : public an_il_walker {
 public:
  std::vector<a_variable*> changed_variables() const {
    std::vector<a_variable*> changed;
    for (a_variable* variable : found_)
      if (!own_.count(variable)) changed.push_back(variable);
    return changed;
  }

 private:
  bool enter_statement(a_statement* statement) override {
    if (statement->kind == stmk_block && statement->block->assoc_scope) {
      for (a_variable* variable : each(statement->block->assoc_scope->variables)) own_.insert(variable);
      for (a_variable* variable : each(statement->block->assoc_scope->nonstatic_variables))
        own_.insert(variable);
    }
    return true;
  }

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

a_try_lowering::a_try_lowering(a_statement* statement)
    : statement_(statement),
      body_(statement->statements),
      entry_(make_lowered_temporary(types().entry)) {
  a_change_search search;
  search.traverse(body_);
  changed_variables_ = search.changed_variables();
  part_ = enter_part(pop_entry(entry_));
}

void a_try_lowering::begin_handler() {
  newest_living_object = part_->object->earlier_object;
  part_ = enter_part(library_call("__destroy_exception_object"));
  tables().region_of[part_] = add_region(address_constant(routine_from_function_expr(part_->object->exit->operands)), 0,
                                         region_of(part_->object->earlier_object), 0);
}

// The exception is caught once the handler has its parameter.
void a_try_lowering::end_handler(const a_handler& handler) {
  const a_source_position position = handler.position;
  a_statement* caught = statement_at(position, library_call("__exception_caught"));
  a_statement*& first = handler.statement->statements;
  a_statement*& place = handler.parameter && first ? first->next : first;
  caught->next = place;
  place = caught;
  a_statement* clause = alloc_statement(stmk_if);
  clause->position = clause->end_position = position;
  a_variable* number = library_variable("__catch_clause_number", integer_type(ik_int));
  clause->expr = make_operator_node(eok_eq, integer_type(ik_int),
                                    chain({var_rvalue_expr(number), integer(++number_)}));
  const a_dynamic_init* outer = part_->object->earlier_object;
  clause->then_statement = block_at(
      position, {statement_at(position, set_region(region_of(part_))), handler.statement,
                 statement_at(position, set_region(region_of(outer))), statement_at(position, part_->object->exit)});
  *next_clause_ = clause;
  next_clause_ = &clause->else_statement;
}

// The library never reports another number. But as far as the back end knows, the variables that the block
// changes may be read behind the last test, and the block may begin once more: so they stay in memory.
void a_try_lowering::finish() {
  newest_living_object = part_->object->earlier_object;
  const a_source_position position = statement_->position;
  a_statement* label = nullptr;
  if (!changed_variables_.empty()) {
    label = alloc_statement(stmk_label);
    label->position = label->end_position = position;
    label->label = alloc_label();
    label->label->exec_stmt = label;
    add_to_labels_list(label->label, innermost_function_scope);
    an_expr_sequence uses;
    for (a_variable* variable : changed_variables_)
      uses.add(runtime_call("__suppress_optim_on_vars_in_try", void_type(), {address_of(variable)}));
    a_statement* again = alloc_statement(stmk_goto);
    again->position = again->end_position = position;
    again->label = label->label;
    *next_clause_ = block_at(position, {statement_at(position, uses.yield(discarded(nullptr))), again});
  }

  std::vector<a_constant*> caught;
  for (const a_handler* handler = statement_->handlers; handler; handler = handler->next)
    caught.push_back(row_for_type(handler->parameter ? handler->parameter->type : nullptr, !handler->next));
  an_expr_sequence entering;
  entering.add(set(part(var_lvalue_expr(entry_), "next"), var_rvalue_expr(newest_entry())));
  entering.add(set(part(var_lvalue_expr(entry_), "kind"), integer(ek_try_block)));
  entering.add(set(part(variant(entry_, "try_block"), "catch_entries"), address_of_table(types().caught_type, caught)));
  entering.add(set(part(variant(entry_, "try_block"), "rtinfo"), null()));
  entering.add(set(part(variant(entry_, "try_block"), "region_number"), var_rvalue_expr(current_region())));
  an_expr_node* enter = entering.yield(set(var_lvalue_expr(newest_entry()), address_of(entry_)));

  an_expr_node* buffer = part(variant(entry_, "try_block"), "setjmp_buffer");
  a_statement* test = alloc_statement(stmk_if);
  test->position = test->end_position = position;
  test->expr = make_operator_node(
      eok_eq, integer_type(ik_int),
      chain({runtime_call("setjmp", integer_type(ik_int), {add_cast(add_address_of_to_node(buffer), types().any)}),
             integer(0)}));
  test->then_statement = block_at(position, {label, body_});
  test->else_statement = clauses_;
  a_statement* whole =
      block_at(position, {statement_at(position, enter), test, statement_at(position, pop_entry(entry_))});
  set_statement_kind(statement_, stmk_block);
  statement_->statements = whole;
}

}  // namespace fe
