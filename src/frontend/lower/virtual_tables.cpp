// Makes the tables as constants, each when something first points to it.
#include "frontend/lower/virtual_tables.h"

#include <algorithm>
#include <deque>
#include <map>
#include <string>
#include <vector>

#include "frontend/classes/class_parts.h"
#include "frontend/classes/member_functions.h"
#include "frontend/classes/object_spaces.h"
#include "frontend/classes/virtual_functions.h"
#include "frontend/diag/diagnostics.h"
#include "frontend/driver/settings.h"
#include "frontend/host/debug.h"
#include "frontend/host/memory.h"
#include "frontend/il/alloc.h"
#include "frontend/il/constants.h"
#include "frontend/il/entity_lists.h"
#include "frontend/il/expr_queries.h"
#include "frontend/il/expressions.h"
#include "frontend/il/make_types.h"
#include "frontend/il_text/il_text.h"
#include "frontend/lower/inline_copy.h"
#include "frontend/lower/lowered_types.h"
#include "frontend/lower/temporaries.h"
#include "frontend/lower/type_info.h"
#include "frontend/mangle/mangle.h"
#include "frontend/symbols/base_classes.h"
#include "frontend/symbols/scope_stack.h"
#include "frontend/types/layout.h"
#include "frontend/types/predicates.h"
#include "frontend/types/target.h"

namespace fe {
namespace {

// ---- the types ----

a_type* function_pointer() { return make_pointer_type(make_routine_type(void_type())); }

a_type* void_pointer() { return make_pointer_type(void_type()); }
a_type* byte_pointer() { return make_pointer_type(integer_type(ik_char)); }

an_expr_node* read(an_expr_node* lvalue) {
  lvalue->is_lvalue = false;
  lvalue->type = rvalue_type(lvalue->type);
  return lvalue;
}

an_expr_node* moved(an_expr_node* pointer, an_expr_operator_kind op, an_expr_node* bytes, a_type* type) {
  return add_cast(make_operator_node(op, byte_pointer(), chain({add_cast(pointer, byte_pointer()), bytes})),
                  type);
}

// ---- where an object points to its table ----

const a_base_class* shared_base(const a_type* type) {
  type = f_skip_typerefs(type);
  return type->class_type_supplement->table_pointer ? nullptr : base_with_shared_table(type);
}

// The part of the object that has the pointer.
an_expr_node* part_with_table(an_expr_node* object) {
  while (const a_base_class* base = shared_base(object->type)) object = base_in_object(object, base);
  return object;
}

an_expr_node* table_pointer_of(an_expr_node* part) {
  return field_lvalue_selection_expr(part, f_skip_typerefs(part->type)->class_type_supplement->table_pointer);
}

an_expr_node* table_entry(an_expr_node* table, a_targ_size_t number) {
  an_expr_node* entries = add_cast(table, make_pointer_type(table_entry_type().type));
  return make_lvalue_operator_node(eok_subscript, table_entry_type().type,
                                   chain({entries, node_for_integer_constant(number, targ_size_t_int_kind)}));
}

// ---- the tables ----

struct a_table {
  a_variable* variable;
  a_class_parts object;  // the complete one, or that under construction
  int part;
};

// Of an object: its class, and for one under construction the parts of the whole that lead to it.
using a_place = std::vector<const void*>;

struct the_tables {
  std::map<std::pair<a_place, int>, a_variable*> by_place;  // of the object, and the number of the part
  std::deque<a_table> undefined;
  std::map<const a_type*, a_variable*> lists;
};

the_tables& tables() { return run_state<the_tables>(); }

// Without the length in front of a plain class's name.
std::string bare_name(const a_type* type) {
  const std::string name = mangled_type_name(type);
  return name.substr(std::min(name.find_first_not_of("0123456789"), name.size()));
}

// Tells several bases of one class apart: "__A", "__A1".
std::string occurrence_of(const a_class_parts& object, int part) {
  const std::vector<a_class_part>& parts = object.parts();
  const auto count_before = [&](int end) {
    return std::count_if(parts.begin() + 1, parts.begin() + end,
                         [&](const a_class_part& other) { return other.type == parts[part].type; });
  };
  if (count_before(int(parts.size())) < 2) return "";
  bool is_shared = false;
  for (int outer = part; parts[outer].base; outer = parts[outer].outer)
    is_shared |= parts[outer].base->is_virtual;
  const auto earlier = count_before(part);
  return "__A" + (is_shared || earlier == 0 ? "" : std::to_string(earlier));
}

// "1B__" for a base of the class B, "4B__C__" for its base C.
std::string path_name(const a_class_parts& object, int part) {
  const std::string occurrence = part == 0 ? "" : occurrence_of(object, part);
  std::string names;
  for (; object.parts()[part].outer >= 0; part = object.parts()[part].outer)
    names = bare_name(object.parts()[part].type) + (names.empty() ? "" : "__") + names;
  return names.empty() ? names : std::to_string(names.size()) + names + occurrence + "__";
}

// A base that is being constructed has another table than the finished object's part.
std::string table_name(const a_table& table) {
  const a_type* type = table.object.parts()[0].type;
  const a_type* whole = table.object.complete_type();
  const char* separator = table.part == 0 ? "__in__" : "__";
  return "__vtbl__" + path_name(table.object, table.part) +
         (type == whole ? "" : mangled_type_name(type) + separator) + mangled_type_name(whole);
}

// The outermost part that uses the table pointer of this one. The table has the functions of both.
int part_with_all_functions(const a_class_parts& object, int part) {
  for (;;) {
    const a_class_part& inner = object.parts()[part];
    if (inner.outer < 0 || base_with_shared_table(object.parts()[inner.outer].type) != inner.base)
      return part;
    part = inner.outer;
  }
}

unsigned highest_function_number(const a_class_parts& object, int part) {
  return object.parts()[part_with_all_functions(object, part)]
      .type->class_type_supplement->highest_virtual_function_number;
}

a_variable* table_for(const a_class_parts& object, int part, const a_place& place) {
  a_variable*& variable = tables().by_place[{place, part}];
  if (variable) return variable;
  variable = make_static_array(table_entry_type().type, highest_function_number(object, part) + 1);
  tables().undefined.push_back({variable, object, part});
  return variable;
}

a_constant* address_of_routine(a_routine* routine) {
  a_constant* constant = alloc_constant(ck_address);
  constant->type = function_pointer();
  constant->address.kind = abk_routine;
  constant->address.routine = routine;
  routine->source_corresp.referenced = routine->address_taken = true;
  return constant;
}

void append_entry(a_table& table, a_targ_ptrdiff_t distance, a_constant* function) {
  a_constant* entry = alloc_constant(ck_aggregate);
  entry->type = table_entry_type().type;
  append_to_aggregate(*entry, table_entry_number(distance, table.object.complete_type()));
  append_to_aggregate(*entry, table_entry_number(0, table.object.complete_type()));
  append_to_aggregate(*entry, function);
  append_to_aggregate(*table.variable->initializer.constant, entry);
}

// The function that the part's class has under the number, and the part that declares it.
std::pair<int, a_symbol*> function_with_number(const a_class_parts& object, int part, unsigned number) {
  for (;;) {
    const a_type* type = object.parts()[part].type;
    for (a_symbol* function = type->class_type_supplement->virtual_functions; function;
         function = function->function->next_virtual_function)
      if (function->function->virtual_number == number) return {part, function};
    const a_base_class* base = base_with_shared_table(type);
    int index = 0;
    for (const a_base_class* other = type->class_type_supplement->base_classes; other != base;
         other = other->next)
      ++index;
    part = object.parts()[part].bases[index];
  }
}

// ---- functions that return a pointer to a class derived from the expected one ----

bool needs_adjustment(const a_type* result, const a_type* expected) {
  if (!is_ptr_or_ref_type(result) || !is_derived_from(type_pointed_to(result), type_pointed_to(expected)))
    return false;
  a_targ_size_t offset = 0;
  for (const a_base_class* step : find_base_path(type_pointed_to(result), type_pointed_to(expected)).steps) {
    if (step->is_virtual) return true;
    offset += step->field->offset;
  }
  return offset != 0;
}

// Calls the function, and converts what it returns.
a_routine* make_wrapper(a_routine* function, const a_routine* overridden) {
  a_routine* wrapper = new_il<a_routine>();
  a_type* type = copy_type(f_skip_typerefs(function->type));
  type->return_type = return_type_of(overridden->type);
  wrapper->type = type;
  wrapper->storage_class = sc_static;
  wrapper->compiler_generated = true;
  wrapper->source_corresp.name = copy_string("__VFE__" + std::string(function->source_corresp.name));
  add_to_routines_list(wrapper);

  a_scope* scope = push_scope(sck_function, nullptr, wrapper);
  an_expr_node* callee = function_rvalue_expr(function);
  an_expr_node** link = &callee->next;
  const auto add_parameter = [&](a_type* parameter_type) {
    a_variable* parameter = alloc_variable(sc_auto);
    parameter->type = parameter_type;
    parameter->is_parameter = true;
    add_to_parameters_list(parameter, scope);
    *link =
        is_class_struct_union_type(parameter_type) ? var_lvalue_expr(parameter) : var_rvalue_expr(parameter);
    link = &(*link)->next;
  };
  add_parameter(make_pointer_type(type->object_type));
  for (const a_param_type* parameter : each(routine_type_info(type)->param_type_list))
    add_parameter(parameter->type);
  a_type* result = return_type_of(function->type);
  an_expr_node* call = make_operator_node(eok_call, make_pointer_type(type_pointed_to(result)), callee);
  an_expr_node* converted =
      make_operator_node(eok_base_class_cast, make_pointer_type(type_pointed_to(type->return_type)), call);
  a_statement* statement = alloc_statement(stmk_return);
  statement->expr = add_cast(converted, type->return_type);
  scope->assoc_block = alloc_statement(stmk_block);
  scope->assoc_block->statements = statement;
  pop_scope();
  return wrapper;
}

a_routine* routine_for_entry(a_symbol* function, const a_symbol* expected) {
  if (function->function->pure_virtual) return runtime_routine("__pure_virtual_called", void_type());
  a_routine* routine = routine_for_object_space(function, as_none);
  const bool is_destructor = function->function->special_kind == sfk_destructor;
  if (is_destructor ||
      !needs_adjustment(return_type_of(routine->type), return_type_of(expected->routine->type)))
    return routine;
  using a_wrapper_map = std::map<std::pair<const a_symbol*, const a_symbol*>, a_routine*>;
  a_routine*& wrapper = run_state<a_wrapper_map>()[{function, expected}];
  if (!wrapper) wrapper = make_wrapper(routine, expected->routine);
  return wrapper;
}

// The first virtual function with a body of its own, whose unit has the class's tables. Null if there is
// none.
const a_routine* vtbl_decider_function_for_class(const a_type* type) {
  const a_symbol* function = type->class_type_supplement->virtual_functions;
  while (function && (function->function->pure_virtual || function->routine->is_inline))
    function = function->function->next_virtual_function;
  return function ? function->routine : nullptr;
}

// Whether the unit has the class's tables for all others, leaves them to another, or has its own ones.
a_vtbl_definition vtbl_emission(const a_type* type) {
  const bool is_shared = class_has_linkage(type) && !type->class_type_supplement->instance;
  if (!is_shared) return vtbl_where_used;
  const a_routine* decider = vtbl_decider_function_for_class(type);
  if (!decider) return settings.virtual_function_table_definition;
  return decider->assoc_scope ? vtbl_here : vtbl_elsewhere;
}

void fill(a_table& table) {
  table.variable->source_corresp.name = copy_string(table_name(table));
  const a_vtbl_definition emission = vtbl_emission(table.object.complete_type());
  db_trace("vtbl", [&] {
    return "\nDefining virtual function table for " + form_type(table.object.parts()[table.part].type) + '\n';
  });
  if (emission != vtbl_where_used) {
    table.variable->storage_class = emission == vtbl_here ? sc_unspecified : sc_extern;
    table.variable->source_corresp.name_linkage = nlk_external;
  }
  if (emission == vtbl_elsewhere) {
    table.variable->init_kind = initk_none;
    table.variable->initializer.constant = nullptr;
    return;
  }
  const std::vector<a_class_part>& parts = table.object.parts();
  const a_targ_ptrdiff_t place = parts[table.part].offset;
  a_constant type_info;
  if (settings.generate_rtti_typeinfo) {
    set_variable_address_constant(type_info_for(parts[0].type), type_info, true);
    type_info.type = function_pointer();
  } else {
    make_zero_of_proper_type(function_pointer(), type_info);
  }
  append_entry(table, parts[0].offset - place, alloc_unshared_constant(type_info));
  const int user = part_with_all_functions(table.object, table.part);
  for (unsigned number = 1; number <= highest_function_number(table.object, table.part); ++number) {
    const auto [part, function] = function_with_number(table.object, user, number);
    const a_class_parts::an_overrider overrider = table.object.final_overrider(part, function);
    append_entry(table, parts[overrider.part].offset - place,
                 address_of_routine(routine_for_entry(overrider.function, function)));
  }
}

// ---- lists of tables, for classes with virtual bases ----

bool takes_list(const a_type* type) { return has_virtual_bases(type) && has_table_pointer(type); }

// The bases whose constructors get lists of their own, as the class around them builds them. The virtual ones
// come last, as only a complete object builds them.
std::vector<int> bases_with_lists(const a_class_parts& object, bool is_complete) {
  std::vector<int> bases;
  for (const bool is_virtual : {false, true})
    for (int part = 1; part < int(object.parts().size()) && (!is_virtual || is_complete); ++part) {
      const a_class_part& base = object.parts()[part];
      const bool is_built = is_virtual ? base.base->is_virtual : base.outer == 0 && !base.base->is_virtual;
      if (is_built && takes_list(base.type)) bases.push_back(part);
    }
  return bases;
}

size_t count_table_pointers(const a_class_parts& object) {
  return std::count_if(object.parts().begin(), object.parts().end(), [](const a_class_part& part) {
    return part.type->class_type_supplement->table_pointer != nullptr;
  });
}

// Of the list for a class that is a base.
size_t list_length(const a_type* type) {
  const a_class_parts object(type);
  size_t length = count_table_pointers(object);
  for (const int base : bases_with_lists(object, false)) length += list_length(object.parts()[base].type);
  return length;
}

// The tables of an object, and behind them the lists for its bases.
void collect_tables(const a_class_parts& object, const a_place& place, std::vector<a_variable*>& list) {
  for (int part = 0; part < int(object.parts().size()); ++part)
    if (object.parts()[part].type->class_type_supplement->table_pointer)
      list.push_back(table_for(object, part, place));
  for (const int base : bases_with_lists(object, place.size() == 1)) {
    a_place inner = place;
    inner.push_back(object.parts()[base].base);
    collect_tables(a_class_parts(object, base), inner, list);
  }
}

a_variable* make_list(const std::vector<a_variable*>& variables) {
  a_variable* list = make_static_array(void_pointer(), variables.size());
  for (a_variable* table : variables) {
    a_constant address;
    set_variable_address_constant(table, address, true);
    address.type = void_pointer();
    append_to_aggregate(*list->initializer.constant, alloc_unshared_constant(address));
  }
  return list;
}

a_variable* list_for(const a_type* type) {
  a_variable*& list = tables().lists[type];
  if (!list) {
    std::vector<a_variable*> variables;
    collect_tables(a_class_parts(type), {type}, variables);
    list = make_list(variables);
  }
  return list;
}

an_expr_node* address_of_table(a_variable* table) { return add_cast(var_addr_expr(table), void_pointer()); }

a_statement* block_of(an_expr_node* steps) {
  a_statement* block = alloc_statement(stmk_block);
  block->statements = alloc_expr_statement(steps);
  return block;
}

an_expr_node* part_in(an_expr_node* whole, const a_class_parts& object, int part) {
  const a_class_part& place = object.parts()[part];
  return place.outer < 0 ? whole : base_in_object(part_in(whole, object, place.outer), place.base);
}

a_statement* statement_if(an_expr_node* condition, an_expr_node* then_steps, an_expr_node* else_steps) {
  a_statement* statement = alloc_statement(stmk_if);
  statement->expr = condition;
  statement->then_statement = block_of(then_steps);
  if (else_steps) statement->else_statement = block_of(else_steps);
  return statement;
}

}  // namespace

const a_table_entry_type& table_entry_type() {
  auto& entry = run_state<a_table_entry_type>();
  if (entry.type) return entry;
  a_type* number = integer_type(ik_short);
  entry.type = make_lowered_struct("__mptr", {{"d", number}, {"i", number}, {"f", function_pointer()}});
  entry.distance = entry.type->field_list;
  entry.number = entry.distance->next;
  entry.function = entry.number->next;
  return entry;
}

a_constant* table_entry_number(a_targ_ptrdiff_t value, const a_type* class_type) {
  if (value != static_cast<int16_t>(value))
    pos_diagnostic(ec_integer_overflow_class_internal, class_type->source_corresp.decl_position, class_type);
  a_constant constant;
  set_integer_constant(constant, value, ik_short);
  return alloc_unshared_constant(constant);
}

an_expr_node* virtual_call(an_expr_node* function, an_expr_node* object, an_expr_node* arguments,
                           a_type* type) {
  const a_routine* routine = routine_from_function_expr(function);
  an_expr_sequence steps;
  an_expr_node* part = part_with_table(add_indirection_to_node(var_rvalue_expr(steps.save(object))));
  a_variable* place = steps.save(add_cast(add_address_of_to_node(part), byte_pointer()));
  an_expr_node* table = read(table_pointer_of(
      add_indirection_to_node(add_cast(var_rvalue_expr(place), make_pointer_type(part->type)))));
  a_variable* entry =
      steps.save(add_address_of_to_node(table_entry(table, function_supplement(routine)->virtual_number)));
  const auto field = [&](a_field* sought) {
    return read(field_lvalue_selection_expr(var_rvalue_expr(entry), sought));
  };
  an_expr_node* callee = add_cast(field(table_entry_type().function), function->type);
  callee->next = moved(var_rvalue_expr(place), eok_padd, field(table_entry_type().distance), object->type);
  callee->next->next = arguments;
  return steps.yield(make_operator_node(eok_call, type, callee));
}

an_expr_node* complete_object_address(an_expr_node* pointer) {
  an_expr_sequence steps;
  const an_object_table object = table_of_object(var_rvalue_expr(steps.save(pointer)));
  an_expr_node* distance =
      read(field_lvalue_selection_expr(table_entry(object.table, 0), table_entry_type().distance));
  return steps.yield(moved(object.place, eok_padd, distance, void_pointer()));
}

an_object_table table_of_object(an_expr_node* pointer) {
  an_expr_node* object = add_indirection_to_node(copy_expr_tree(pointer));
  // A class may have virtual functions only through a virtual base.
  while (!has_table_pointer(f_skip_typerefs(object->type))) {
    const a_base_class* base = f_skip_typerefs(object->type)->class_type_supplement->base_classes;
    while (!base->type->class_type_supplement->any_virtual_functions) base = base->next;
    object = base_in_object(object, base);
  }
  an_expr_node* part = part_with_table(object);
  return {add_address_of_to_node(copy_expr_tree(part)), read(table_pointer_of(part))};
}

a_table_setup::a_table_setup(an_expr_node* self, const a_type* class_type, a_variable* completeness)
    : self_(self), class_type_(f_skip_typerefs(class_type)), completeness_(completeness) {}

an_expr_node* a_table_setup::self() const { return add_indirection_to_node(copy_expr_tree(self_)); }

a_statement* a_table_setup::find_tables(bool is_constructor) {
  if (!has_virtual_bases(class_type_)) return nullptr;
  an_expr_sequence complete;
  const a_class_parts object(class_type_);
  if (is_constructor) {
    // Each part learns where its virtual bases are.
    for (int part = 0; part < int(object.parts().size()); ++part)
      for (const a_base_class* base : each(object.parts()[part].type->class_type_supplement->base_classes)) {
        if (!base->is_virtual) continue;
        const a_base_class* own = class_type_->class_type_supplement->virtual_base_classes;
        while (own->type != base->type) own = own->next;
        an_expr_node* pointer = field_lvalue_selection_expr(part_in(self(), object, part), base->field);
        complete.add(make_assignment_expr(
            pointer, add_address_of_to_node(field_lvalue_selection_expr(self(), own->field))));
      }
  }
  an_expr_node* given = nullptr;
  if (has_table_pointer(class_type_)) {
    a_type* list_type = make_pointer_type(void_pointer());
    tables_ = make_lowered_temporary(list_type);
    complete.add(make_assignment_expr(var_lvalue_expr(tables_),
                                      add_cast(var_addr_expr(list_for(class_type_)), list_type)));
    given = make_assignment_expr(var_lvalue_expr(tables_),
                                 add_cast(read(table_pointer_of(part_with_table(self()))), list_type));
  }
  return statement_if(var_rvalue_expr(completeness_), complete.yield(discarded(nullptr)), given);
}

an_expr_node* a_table_setup::preparation_of_base(const a_base_class* base) const {
  if (!takes_list(base->type)) return nullptr;
  const a_class_parts object(class_type_);
  size_t index = count_table_pointers(object);
  for (const int part : bases_with_lists(object, true)) {
    const a_class_part& other = object.parts()[part];
    if (other.type == base->type && other.base->is_virtual == base->is_virtual) break;
    index += list_length(other.type);
  }
  // A class without a table pointer has such bases only as virtual ones, which it builds when it is complete.
  an_expr_node* tables =
      tables_ ? var_rvalue_expr(tables_)
              : add_cast(var_addr_expr(list_for(class_type_)), make_pointer_type(void_pointer()));
  an_expr_node* list = make_lvalue_operator_node(
      eok_subscript, void_pointer(), chain({tables, node_for_integer_constant(index, targ_size_t_int_kind)}));
  an_expr_node* pointer = table_pointer_of(part_with_table(base_in_object(self(), base)));
  return make_assignment_expr(pointer, add_cast(add_address_of_to_node(list), void_pointer()));
}

a_statement* a_table_setup::point_to_tables() const {
  const a_class_parts object(class_type_);
  an_expr_sequence steps;
  a_targ_size_t index = 0;
  for (int part = 0; part < int(object.parts().size()); ++part) {
    if (!object.parts()[part].type->class_type_supplement->table_pointer) continue;
    an_expr_node* table =
        tables_
            ? read(make_lvalue_operator_node(
                  eok_subscript, void_pointer(),
                  chain({var_rvalue_expr(tables_), node_for_integer_constant(index, targ_size_t_int_kind)})))
            : address_of_table(table_for(object, part, {class_type_}));
    steps.add(make_assignment_expr(table_pointer_of(part_in(self(), object, part)), table));
    ++index;
  }
  if (index == 0) return nullptr;
  an_expr_node* all = steps.yield(discarded(nullptr));
  // Without a list, the class changes nothing in its virtual bases unless it is the whole object.
  return completeness_ && !tables_ ? statement_if(var_rvalue_expr(completeness_), all, nullptr)
                                   : alloc_expr_statement(all);
}

// Others rely on those that belong here, whether this unit uses them or not.
static void make_tables_for_other_units(const a_scope* scope) {
  check_stack();
  for (a_type* type : each(scope->types)) {
    if (!is_class_struct_union_type(type) || type->kind == tk_typeref || type->incomplete ||
        !type->assoc_scope)
      continue;
    if (type->class_type_supplement->any_virtual_functions && vtbl_emission(type) == vtbl_here) {
      std::vector<a_variable*> list;
      collect_tables(a_class_parts(type), {type}, list);
    }
    make_tables_for_other_units(type->assoc_scope);
  }
  for (const a_namespace* name_space : each(scope->namespaces))
    if (name_space->assoc_scope->parent == scope) make_tables_for_other_units(name_space->assoc_scope);
}

void define_virtual_tables() {
  if (is_cplusplus() && !is_opencl()) make_tables_for_other_units(il_header.primary_scope);
  std::deque<a_table>& undefined = tables().undefined;
  for (; !undefined.empty(); undefined.pop_front()) fill(undefined.front());
  define_type_infos();
}

}  // namespace fe
