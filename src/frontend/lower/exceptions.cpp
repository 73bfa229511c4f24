// Makes the table of a function, and the code that keeps the library up to date.
#include "frontend/lower/exceptions.h"

#include <string>
#include <unordered_map>

#include "frontend/diag/diagnostics.h"
#include "frontend/driver/settings.h"
#include "frontend/host/memory.h"
#include "frontend/il/alloc.h"
#include "frontend/il/constants.h"
#include "frontend/il/entity_lists.h"
#include "frontend/il/expr_queries.h"
#include "frontend/il/expressions.h"
#include "frontend/il/make_types.h"
#include "frontend/lower/array_loops.h"
#include "frontend/lower/exception_records.h"
#include "frontend/lower/inline_copy.h"
#include "frontend/lower/lowered_types.h"
#include "frontend/lower/objects.h"
#include "frontend/lower/temporaries.h"
#include "frontend/symbols/scope_stack.h"
#include "frontend/types/layout.h"
#include "frontend/types/predicates.h"
#include "frontend/types/target.h"

namespace fe {
namespace {

// Collects region, array and address tables while a function is lowered, and yields the steps that
// keep them true at run time. Entering an object adds a row whose `next` is the region of the
// nearest older object, then stores the object's address in a slot and makes the region current.
// Rows stay open to change until add_exception_entries, which must come last for a function: it
// turns them into static data, puts the entry before the body and empties the shared tables for
// the next function. Helper routines named in rows get their bodies at the end of the source, from
// define_region_routines.
enum a_region_flag {
  rf_is_conditional = 2,  // a further entry tells where the flag is
  rf_frees_storage = 4,
  rf_is_array = 8,
  rf_is_base = 0x40,
  rf_counts_elements = rf_is_array | rf_is_base,  // a further entry tells where the number is
};

// ---- the tables of a function ----

struct a_function_tables {
  // The region that comes first for an object. Objects without one are absent, and region_of
  // passes over them.
  std::unordered_map<const a_dynamic_init*, int> region_of;
  // The index of a row is its region number. A further entry has to stand directly behind the row
  // it belongs to.
  std::vector<a_constant*> regions;
  std::vector<a_constant*> arrays;
  a_variable* addresses = nullptr;  // of the objects, as they are while the function runs
  a_targ_size_t address_count = 0;
};

// There is one set per run, so it belongs to whichever function is being lowered at the moment.
a_function_tables& tables() { return run_state<a_function_tables>(); }

an_expr_node* address_place(int index) {
  return array_element_lvalue_expr(var_lvalue_expr(tables().addresses), index);
}

// Takes the next free slot of the address array. Slots aren't given back, so a row may hold on to
// its number until the function ends.
int new_address() {
  a_function_tables& function = tables();
  // The array gets its size when the function is finished.
  if (!function.addresses)
    function.addresses = make_lowered_temporary(make_array_type(exception_types().any, 0));
  return function.address_count++;
}

// Walks from the given object to older ones until one has a region. An object without a destructor
// therefore leads to the region of the one before it, and an empty chain to no_region.
int region_of(const a_dynamic_init* newest) {
  for (; newest; newest = newest->object->earlier_object) {
    const auto region = tables().region_of.find(newest);
    if (region != tables().region_of.end()) return region->second;
  }
  return no_region;
}

int add_region(a_constant* destructor, int handle, int next, int flags) {
  std::vector<a_constant*>& regions = tables().regions;
  // Keeps 0xffff free for no_region. The last index given out here is 65533; the + 1 leaves room
  // for the one row that move_region may add behind it without this test.
  if (regions.size() + 1 >= no_region) catastrophe(ec_program_too_large);
  // The first field is the destructor, which comes as a finished constant; the numbers start at
  // the second.
  const a_field* field = exception_types().region->field_list->next;
  regions.push_back(make_row(exception_types().region,
                             {destructor, number_constant(handle, field), number_constant(next, field->next),
                              number_constant(flags, field->next->next)}));
  return regions.size() - 1;
}

// Returns the index of the row, which a region uses as its handle in place of an address slot. A
// count of -1 means that the number is found at run time.
int add_array(int handle, a_targ_size_t element_size, a_targ_ptrdiff_t count) {
  const a_field* field = exception_types().array->field_list;
  tables().arrays.push_back(make_row(
      exception_types().array, {number_constant(handle, field), number_constant(element_size, field->next),
                                number_constant(count, field->next->next)}));
  return tables().arrays.size() - 1;
}

an_expr_node* set_region(int region) {
  return set(var_lvalue_expr(current_region()), node_for_integer_constant(region, ik_unsigned_short));
}

an_expr_node* note_address(int index, an_expr_node* address) { return set(address_place(index), address); }

// Puts the step in front of what the block already has, so of two calls the later one's step runs
// first.
void put_before_body(a_scope* body, an_expr_node* step) {
  a_statement* block = body->assoc_block;
  a_statement* statement = alloc_expr_statement(step);
  statement->position = statement->end_position = block->position;
  statement->next = block->statements;
  block->statements = statement;
}

// Needs the finished tables, because it fixes the length of the address array and turns the rows
// into static data. `leaving` gets the steps that undo the entry.
void push_function_entry(an_expr_sequence& steps, an_expr_sequence& leaving) {
  a_function_tables& function = tables();
  if (function.addresses) {
    a_type* array = function.addresses->type;
    // The array was made with no elements by new_address. Its size is cleared and computed anew
    // now that the number of slots is known.
    array->number_of_elements = function.address_count;
    array->size = 0;
    set_type_size(array);
  }
  a_variable* entry = make_entry(steps, ek_function);
  steps.add(push_entry(entry));
  steps.add(set(part(variant(entry, "function"), "regions"),
                address_of_table(exception_types().region, function.regions)));
  steps.add(set(part(variant(entry, "function"), "obj_table"),
                function.addresses ? address_of(function.addresses) : null_address()));
  steps.add(set(part(variant(entry, "function"), "array_table"),
                address_of_table(exception_types().array, function.arrays)));
  an_expr_node* region = part(variant(entry, "function"), "saved_region_number");
  // The current region is one variable for all functions, and its number means something only with
  // the table of the function that set it. So the caller's number is kept in the entry and put
  // back on leaving. The tree is copied because `read` changes the original below.
  steps.add(set(copy_expr_tree(region), var_rvalue_expr(current_region())));
  steps.add(set_region(no_region));
  leaving.add(set(var_lvalue_expr(current_region()), read(region)));
  leaving.add(pop_entry(entry));
}

// ---- bases whose own virtual bases lie elsewhere ----

// Such a base finds its tables by way of its table pointer, which must be set before its destructor is
// called. So there is one more region, whose function does that.
struct a_table_setter {
  // Null until some base needs it; define_region_routines then writes no such function.
  a_routine* routine = nullptr;
};

a_type* address_pair() { return make_pointer_type(exception_types().any); }

// Makes only the declaration, a static function that takes a `void**`. The body follows at the end
// of the source, so rows can name the routine before that.
a_routine* make_region_routine(const char* name) {
  a_routine* routine = new_il<a_routine>();
  routine->type = make_routine_type(void_type(), {address_pair()});
  routine->storage_class = sc_static;
  routine->compiler_generated = true;
  routine->source_corresp.name = name;
  add_to_routines_list(routine);
  return routine;
}

a_routine* table_setter() {
  a_routine*& routine = run_state<a_table_setter>().routine;
  if (routine) return routine;
  return routine = make_region_routine("__set_tables__");
}

// Where the pointer is, and what it is to be.
int note_tables(an_expr_sequence& steps, const an_expr_node* preparation) {
  // Expects an assignment with the table pointer as its first operand and the value as its second.
  // Works on a copy, as the preparation itself belongs to the object.
  const an_expr_node* assignment = copy_expr_tree(preparation);
  an_expr_node* pointer = assignment->operands;
  an_expr_node* value = pointer->next;
  // The region's function gets a single address, so both parts go into a pair of pointers, and the
  // slot gets the address of that pair. The pair is filled when the object is entered, not when an
  // exception comes.
  a_variable* pair = make_lowered_temporary(make_array_type(exception_types().any, 2));
  steps.add(set(array_element_lvalue_expr(var_lvalue_expr(pair), 0), add_address_of_to_node(pointer)));
  steps.add(set(array_element_lvalue_expr(var_lvalue_expr(pair), 1), value));
  const int address = new_address();
  steps.add(note_address(address, address_of(pair)));
  return address;
}

// ---- memory that is given back with further arguments ----

// A region's function gets one address. So for such an `operator delete` there is one that gets the address
// of a list: of the memory, and of each further argument.
struct a_placement_delete {
  a_routine* routine;
  a_routine* deallocation;
};
using a_placement_delete_list = std::vector<a_placement_delete>;

// Expects at least one parameter, the memory. A second one of whatever type makes the answer true.
bool takes_placement(const a_routine* deallocation) {
  return routine_type_info(deallocation->type)->param_type_list->next;
}

// One routine serves every `new` with the same deallocation function. The length of the list makes
// the names distinct: the first is __delete_placement_0__, the next __delete_placement_1__.
a_routine* placement_delete(a_routine* deallocation) {
  a_placement_delete_list& known = run_state<a_placement_delete_list>();
  for (const a_placement_delete& earlier : known)
    if (earlier.deallocation == deallocation) return earlier.routine;
  const std::string name = "__delete_placement_" + std::to_string(known.size()) + "__";
  // The name is copied because the local string is gone when this function returns, while the
  // routine keeps its name.
  known.push_back({make_region_routine(copy_string(name)), deallocation});
  return known.back().routine;
}

// Where the memory is, and where the arguments are.
an_expr_node* list_of_addresses(an_expr_sequence& steps, a_variable* pointer,
                                const std::vector<a_variable*>& placement) {
  // Element 0 is the memory's own address, but the others are addresses of the variables that hold
  // the arguments. define_placement_delete relies on this difference.
  a_variable* list = make_lowered_temporary(make_array_type(exception_types().any, placement.size() + 1));
  steps.add(set(array_element_lvalue_expr(var_lvalue_expr(list), 0),
                add_cast(var_rvalue_expr(pointer), exception_types().any)));
  for (size_t i = 0; i < placement.size(); ++i)
    steps.add(set(array_element_lvalue_expr(var_lvalue_expr(list), i + 1), address_of(placement[i])));
  return address_of(list);
}

// Begins a function that gets a list of addresses, and returns those.
a_variable* begin_region_routine(a_routine* routine) {
  // The scope stays open. The caller has to fill the statements of its block and then call
  // pop_scope.
  a_scope* scope = push_scope(sck_function, nullptr, routine);
  a_variable* list = alloc_variable(sc_auto);
  list->type = address_pair();
  list->is_parameter = true;
  add_to_parameters_list(list, scope);
  scope->assoc_block = alloc_statement(stmk_block);
  return list;
}

an_expr_node* address_in(a_variable* list, int index) {
  return read(make_lvalue_operator_node(eok_subscript, exception_types().any,
                                        chain({var_rvalue_expr(list), size_constant(index)})));
}

// Builds one call from the list. For `operator delete(void*, int)` it is the function with list[0]
// and `*(int*)list[1]`, matching what list_of_addresses has stored.
void define_placement_delete(const a_placement_delete& function) {
  a_variable* list = begin_region_routine(function.routine);
  an_expr_node* callee = function_rvalue_expr(function.deallocation);
  an_expr_node** link = &callee->next;
  int index = 0;
  for (const a_param_type* parameter :
       each(routine_type_info(function.deallocation->type)->param_type_list)) {
    // A reference is passed as a pointer by now, so for an `int&` the variable holds an `int*`,
    // and the list has the address of that.
    a_type* type = is_reference_type(parameter->type) ? make_pointer_type(type_pointed_to(parameter->type))
                                                      : rvalue_type(parameter->type);
    an_expr_node* address = address_in(list, index);
    *link = index == 0 ? add_cast(address, type)
                       : read(add_indirection_to_node(add_cast(address, make_pointer_type(type))));
    // Each argument is linked behind the one before it, beginning at the callee, as the call takes
    // them all as one chain of operands.
    link = &(*link)->next;
    ++index;
  }
  innermost_function_scope->assoc_block->statements =
      alloc_expr_statement(make_operator_node(eok_call, void_type(), callee));
  pop_scope();
}

}  // namespace

// Has to run after the last function is lowered, since lowering is what adds to the list and asks
// for the table setter.
void define_region_routines() {
  for (const a_placement_delete& function : run_state<a_placement_delete_list>())
    define_placement_delete(function);
  a_routine* routine = run_state<a_table_setter>().routine;
  if (!routine) return;
  a_variable* pair = begin_region_routine(routine);
  // The body is `*(void**)pair[0] = pair[1]`, the counterpart of note_tables.
  an_expr_node* pointer = add_indirection_to_node(add_cast(address_in(pair, 0), address_pair()));
  innermost_function_scope->assoc_block->statements = alloc_expr_statement(set(pointer, address_in(pair, 1)));
  pop_scope();
}

// Adds the rows at once and returns the steps for run time. If two plain objects are the first of
// a function, they get slots 0 and 1, region 0 with no_region as its next, and region 1 with next
// 0. Were the second conditional, region 2 would be its further entry, with slot 2 for the flag.
an_expr_node* enter_region(const a_dynamic_init* object, an_expr_node* place) {
  if (!exceptions_are_enabled()) return nullptr;
  const an_object_init& life = *object->object;
  if (!life.destructor) return nullptr;
  // What remains to be destroyed after this object is whatever the nearest older one with a region
  // needs.
  const int next = region_of(life.earlier_object);
  const int address = new_address();
  int handle = address, flags = life.is_constructed ? int(rf_is_conditional) : 0;
  if (is_array_type(place->type)) {
    // Counts the innermost elements of all dimensions: `T a[2][3]` with a T of 8 bytes has 48 / 8
    // = 6. For a size of 0 the divisor becomes 1. The array row then holds the address slot, and
    // the region holds the number of the array row.
    const a_targ_size_t size = size_of_type(skip_array_types(place->type));
    handle = add_array(address, size, size_of_type(place->type) / std::max<a_targ_size_t>(size, 1));
    flags |= rf_is_array;
  } else if (life.is_base) {
    flags |= rf_is_base;
  }
  int region = add_region(address_constant(life.destructor), handle, next, flags);
  an_expr_sequence steps;
  steps.add(note_address(address, add_cast(add_address_of_to_node(place), exception_types().any)));
  const int flag = life.is_constructed ? new_address() : 0;
  // The further entry has no destructor and is nobody's next; only its handle counts, the slot
  // with the flag's address. It must be added right after the region it belongs to.
  const auto add_flag = [&] {
    if (life.is_constructed) add_region(null_constant(), flag, no_region, 0);
  };
  add_flag();
  if (life.is_constructed) steps.add(note_address(flag, address_of(life.is_constructed)));
  if (life.preparation) {
    // The setter's region becomes the object's first one, with the destructor's region as its
    // next, so the table pointer is set before the destructor runs. It is conditional whenever the
    // destructor is, and so needs a further entry of its own.
    region = add_region(address_constant(table_setter()), note_tables(steps, life.preparation), region,
                        flags & rf_is_conditional);
    add_flag();
  }
  tables().region_of[object] = region;
  // The region becomes current only after the addresses are stored; otherwise the library could
  // read a slot that isn't filled yet.
  return steps.yield(set_region(region));
}

// The routine that the handler calls on its way out takes the place of a destructor. No slot is
// reserved, so the handle is a plain 0. No step is returned either: the region isn't made current
// here.
void add_handler_region(const a_dynamic_init* handler) {
  a_routine* end = routine_from_function_expr(handler->object->exit->operands);
  tables().region_of[handler] =
      add_region(address_constant(end), 0, region_of(handler->object->earlier_object), 0);
}

// Adds a new row with the same destructor, handle and flags but another `next`. The former row
// stays as it was, because code lowered earlier still sets its number, and the older objects were
// alive there.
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
  // The further entry is looked for behind its region, so the new row needs its own copy of it.
  if (object->object->is_constructed) copy(former + 1);
  return set_region(region->second);
}

// Changes `next` in the row itself, unlike move_region, so the region keeps its number. That works
// because the rows become static data only at the end of the function.
void link_region(const a_dynamic_init* object) {
  const auto region = tables().region_of.find(object);
  if (region != tables().region_of.end())
    tables().regions[region->second]->first_constant->next->next->integer_value =
        region_of(object->object->earlier_object);
}

// Before a function has regions, the current one is its caller's.
an_expr_node* return_to_region(const a_dynamic_init* newest) {
  return exceptions_are_enabled() && !tables().regions.empty() ? set_region(region_of(newest)) : nullptr;
}

// Takes a slot that no region refers to; storing the address is the whole effect.
an_expr_node* show_to_library(a_variable* variable) {
  return note_address(new_address(), address_of(variable));
}

// Gives the array a region whose number of elements is read from `count` at run time, hence the -1
// in the array row. `first` must be a pointer to the element type. Without a destructor region_
// stays -1, and the other methods hand back what they get.
an_element_guard::an_element_guard(an_expr_node* first, a_variable* count, a_routine* destructor,
                                   const std::vector<a_dynamic_init*>& temporaries) {
  if (!exceptions_are_enabled() || !destructor) return;
  outer_region_ = region_of(newest_living_object);
  const int address = new_address(), number = new_address();
  const int array = add_array(address, size_of_type(type_pointed_to(first->type)), -1);
  region_ = add_region(address_constant(destructor), array, outer_region_, rf_counts_elements);
  add_region(null_constant(), number, no_region, 0);
  steps_.add(note_address(address, add_cast(copy_expr_tree(first), exception_types().any)));
  steps_.add(note_address(number, address_of(count)));
  // The count has to be 0 before the region becomes current, so that an exception from the first
  // constructor destroys no elements.
  steps_.add(set(var_lvalue_expr(count), integer(0)));
  steps_.add(set_region(region_));
  // The elements are older than the temporaries.
  for (auto oldest = temporaries.rbegin(); oldest != temporaries.rend() && !has_temporaries_; ++oldest) {
    const auto region = tables().region_of.find(*oldest);
    if (region == tables().region_of.end()) continue;
    // The oldest temporary with a region led to what was there before the array. Now it leads to
    // the elements, and younger temporaries reach them through it, so the search stops here.
    tables().regions[region->second]->first_constant->next->next->integer_value = region_;
    has_temporaries_ = true;
  }
}

// Goes through the prepared steps, then the loop, then back to the outer region. It uses up
// steps_, so it is for one call only.
an_expr_node* an_element_guard::around(an_expr_node* loop) {
  if (region_ < 0) return loop;
  steps_.add(loop);
  return steps_.yield(set_region(outer_region_));
}

// The temporaries of an element make their own regions current, so the array's region must be set
// again before the next element. Without such temporaries it stays current for the whole loop.
an_expr_node* an_element_guard::end_element(an_expr_node* construction) const {
  return has_temporaries_ ? join_expressions(construction, set_region(region_)) : construction;
}

// Puts the memory into the chain as if it were an object, so that regions of the arguments lowered
// next lead to it. Only rows and slots are made here; begin_storage fills the slots.
void enter_storage(a_new_delete_supplement& creation) {
  if (!exceptions_are_enabled() || !creation.deallocation || !creation.dynamic_init) return;
  creation.storage = alloc_dynamic_init(dik_none);
  an_object_init* life = creation.storage->object = alloc_record<an_object_init>();
  life->ends_by_exception_only = true;
  life->is_constructed = make_lowered_temporary(integer_type(ik_int));
  // The object must be in the chain before its earlier_object is asked for below.
  append_to_living_objects(creation.storage);
  const int next = region_of(life->earlier_object);
  const int address = new_address();
  a_routine* deallocation = takes_placement(creation.deallocation) ? placement_delete(creation.deallocation)
                                                                   : creation.deallocation;
  // The row gets flags 4 | 2 = 6, and its further entry follows at once, at the region's number
  // plus one. begin_storage counts on that.
  tables().region_of[creation.storage] =
      add_region(address_constant(deallocation), address, next, rf_frees_storage | rf_is_conditional);
  add_region(null_constant(), new_address(), no_region, 0);
}

an_expr_node* begin_storage(const a_new_delete_supplement& creation, a_variable* pointer,
                            const std::vector<a_variable*>& placement) {
  if (!creation.storage) return nullptr;
  const int region = tables().region_of[creation.storage];
  // The slots that enter_storage took are recorded only in the rows, so they are read back from
  // there.
  const auto handle_of = [](int row) {
    return int(tables().regions[row]->first_constant->next->integer_value);
  };
  a_variable* flag = creation.storage->object->is_constructed;
  an_expr_sequence steps;
  // A plain `operator delete` gets the memory itself, the made-up routine the list that has it as
  // its first element.
  an_expr_node* memory = takes_placement(creation.deallocation) ? list_of_addresses(steps, pointer, placement)
                                                                : var_rvalue_expr(pointer);
  steps.add(note_address(handle_of(region), add_cast(memory, exception_types().any)));
  steps.add(note_address(handle_of(region + 1), address_of(flag)));
  // The flag goes up after both addresses are stored, so it doesn't announce memory that the
  // library can't find.
  steps.add(set(var_lvalue_expr(flag), integer(1)));
  return steps.yield(set_region(region));
}

// Only lowers the flag. The region may still be reached from others, but as it is conditional the
// memory is then left to the finished object.
an_expr_node* end_storage(const a_new_delete_supplement& creation) {
  return creation.storage ? set(var_lvalue_expr(creation.storage->object->is_constructed), integer(0))
                          : nullptr;
}

an_expr_node* add_exception_entries(a_scope* body) {
  if (!exceptions_are_enabled()) return nullptr;
  const a_routine_type_supplement& info = *routine_type_info(body->routine->type);
  an_expr_sequence entering, leaving;
  // A function with a try block needs its entry even if it has no object to destroy.
  const bool has_regions = !tables().regions.empty() || body->routine->contains_try_block;
  a_variable* specification = nullptr;
  if (info.has_exception_specification) {
    std::vector<a_constant*> allowed;
    for (const an_exception_type* entry : each(info.exception_types))
      allowed.push_back(row_for_type(entry->type, !entry->next));
    // The specification's entry is pushed first and so lies below that of the function; `leaving`
    // takes them off in the opposite order. `throw()` has no rows, which gives a null table.
    specification = make_entry(entering, ek_specification);
    entering.add(push_entry(specification));
    entering.add(
        set(variant(specification, "throw_spec"), address_of_table(exception_types().caught_type, allowed)));
  }
  if (has_regions) push_function_entry(entering, leaving);
  if (specification) leaving.add(pop_entry(specification));
  // Must follow push_function_entry, which reads the tables, and happens even if no entry is made,
  // so that the next function starts with region 0 and slot 0.
  tables() = {};
  if (!has_regions && !specification) return nullptr;
  body->routine->never_inline = true;
  put_before_body(body, entering.yield(discarded(nullptr)));
  return leaving.yield(discarded(nullptr));
}

}  // namespace fe
