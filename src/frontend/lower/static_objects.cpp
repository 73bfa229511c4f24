// Makes the routines that initialise static objects. Their bodies are lowered like any other.
#include "frontend/lower/static_objects.h"

#include <map>
#include <string>
#include <vector>

#include "frontend/driver/settings.h"
#include "frontend/host/memory.h"
#include "frontend/il/alloc.h"
#include "frontend/il/constants.h"
#include "frontend/il/entity_lists.h"
#include "frontend/il/expressions.h"
#include "frontend/il/make_types.h"
#include "frontend/lower/exceptions.h"
#include "frontend/lower/lowered_types.h"
#include "frontend/symbols/scope_stack.h"
#include "frontend/symbols/translation_units.h"
#include "frontend/types/predicates.h"

namespace fe {
namespace {

// Static objects are queued by `add_static_initialization` and become routines when
// `define_initialization_routines` runs at the end. For each queued object a statement constructs
// it in place, and where a destructor has to run, a second statement passes a record to the
// library. The statements are the bodies of generated routines: one for each object on a device,
// one for each priority on a host. Requests for arrays queue helper routines in turn, so the
// bodies of those can only be made once the statements exist. The queues and the record's type are
// kept in the state of the run.
struct a_static_initialization {
  a_variable* variable;
  a_dynamic_init* init;
  a_source_position position;
};

// The struct type of the destruction records, made at the first request and shared by the later
// ones.
struct a_destruction_type {
  a_type* type = nullptr;
};

// Without what templates are tried with, which never comes to life.
std::vector<a_static_initialization>& initializations() {
  return run_state<std::vector<a_static_initialization>>();
}

// An object in constant memory is built like a private one, and is constant from then on.
an_expr_node* place_of(a_variable* variable) {
  // The cast takes qualifiers such as `const` and the named address space off the type. Without it
  // the construction would store into an lvalue that is still constant.
  a_type* type = make_unqualified_type(type_without_named_address_space_qualifiers(variable->type));
  return add_indirection_to_node(add_cast(var_addr_expr(variable), make_pointer_type(type)));
}

// Gives a copy of the address the type of the record's field that it goes into; the caller's
// constant keeps its own.
a_constant* as_pointer(const a_constant& address, a_type* type) {
  a_constant* pointer = alloc_unshared_constant(address);
  pointer->type = type;
  return pointer;
}

a_statement* statement_for(const a_static_initialization& initialization) {
  a_dynamic_init* init = initialization.init;
  // Place and destructor are written below, so an init without an object needs an empty one.
  if (!init->object) init->object = alloc_record<an_object_init>();
  // This reads the destructor that is cleared below. Made any later, the request would always be
  // null.
  an_expr_node* request = request_for_destruction(initialization.variable, *init);
  init->object->place = place_of(initialization.variable);
  // With the destructor left in, the object's life would end with the routine's body. It has to
  // last until the program ends, when the library destroys it.
  init->object->destructor = nullptr;
  a_statement* statement = alloc_statement(stmk_init);
  statement->dynamic_init = init;
  statement->position = statement->end_position = initialization.position;
  // The statement now owns the init, so the variable starts as zero and no longer refers to it.
  if (initialization.variable->init_kind == initk_dynamic) {
    initialization.variable->init_kind = initk_zero;
    initialization.variable->initializer = {};
  }
  // The request follows the construction, so an object whose constructor throws is never
  // registered.
  if (request) statement->next = alloc_expr_statement(request);
  return statement;
}

// Makes a routine of type `void()` that still lacks a body; `define` supplies that. The name has
// no linkage, and on a device many routines do share the name `__sti__`.
a_routine* make_static_routine(const char* name, a_source_position position) {
  a_routine* routine = new_il<a_routine>();
  routine->type = make_routine_type(void_type());
  routine_type_info(routine->type)->prototyped = true;
  routine->storage_class = sc_static;
  routine->source_corresp.name = name;
  routine->source_corresp.name_linkage = nlk_none;
  routine->source_corresp.decl_position = position;
  routine->compiler_generated = true;
  add_to_routines_list(routine);
  return routine;
}

// Wraps the chain in the block of a new function scope. The chain must not be empty, as the block
// takes its position from the first statement.
void define(a_routine* routine, a_statement* statements) {
  a_scope* scope = push_scope(sck_function, nullptr, routine);
  scope->assoc_block = alloc_statement(stmk_block);
  scope->assoc_block->statements = statements;
  scope->assoc_block->position = scope->assoc_block->end_position = statements->position;
  pop_scope();
}

// Priority 0 stands for none and gives `__sti__`; priority 200 gives `__sti____prio200`.
void define_initialization_routine(a_statement* statements, uint16_t priority = 0) {
  const std::string name = priority ? "__sti____prio" + std::to_string(priority) : "__sti__";
  // The name is copied because the routine outlives the local string.
  a_routine* routine = make_static_routine(copy_string(name), statements->position);
  routine->is_initialization_routine = true;
  routine->ctor_priority = priority;
  define(routine, statements);
}

// An array whose destroying routine has been declared, but has no body yet.
struct an_array_destruction {
  a_routine* routine;
  a_variable* array;
  a_routine* destructor;
};

std::vector<an_array_destruction>& array_destructions() {
  return run_state<std::vector<an_array_destruction>>();
}

// The library calls one function for each object, so an array gets a function that destroys its elements.
a_routine* destructor_for(a_variable* variable, a_routine* destructor) {
  if (!is_array_type(variable->type)) return destructor;
  a_routine* routine = make_static_routine("__std__", variable->source_corresp.decl_position);
  // The record only needs the routine's address, so the body can wait for
  // `define_array_destructions`.
  if (!settings.suppress_il_lowering) array_destructions().push_back({routine, variable, destructor});
  return routine;
}

// In such a function the life of the array seems to begin, and so it ends there.
void define_array_destructions() {
  for (const an_array_destruction& destruction : array_destructions()) {
    a_dynamic_init* life = alloc_dynamic_init(dik_none);
    life->object = alloc_record<an_object_init>();
    life->object->place = var_lvalue_expr(destruction.array);
    life->object->destructor = destruction.destructor;
    a_statement* statement = alloc_statement(stmk_init);
    statement->dynamic_init = life;
    statement->position = statement->end_position = destruction.routine->source_corresp.decl_position;
    define(destruction.routine, statement);
  }
}

}  // namespace

// Builds a static record of the object's address and its destructor, and returns the call that
// hands the record to the library. The record is static because the library uses it long after the
// call.
an_expr_node* request_for_destruction(a_variable* variable, const a_dynamic_init& init) {
  const bool is_for_device = settings.kiv_opencl_language_version != opencl_none;
  if (is_for_device || !init.object || !init.object->destructor) return nullptr;
  a_type* any = make_pointer_type(void_type());
  a_type* function = make_pointer_type(make_routine_type(void_type()));
  // A reference, so that the assignment below stores the type for later calls too.
  a_type*& type = run_state<a_destruction_type>().type;
  if (!type)
    type = make_lowered_struct("__needed_destruction", {{"next", any}, {"object", any}, {"dtor", function}});

  a_constant next, object, destructor;
  make_zero_of_proper_type(any, next);
  set_variable_address_constant(variable, object, true);
  set_routine_address_constant(destructor_for(variable, init.object->destructor), destructor, true);
  a_variable* record = make_variable(type, sc_static, il_header.primary_scope);
  record->lowering_generated = true;
  record->init_kind = initk_static;
  record->initializer.constant = alloc_constant(ck_aggregate);
  record->initializer.constant->type = type;
  // The values are appended in the order of the struct's fields: `next`, `object`, `dtor`.
  append_to_aggregate(*record->initializer.constant, as_pointer(next, any));
  append_to_aggregate(*record->initializer.constant, as_pointer(object, any));
  append_to_aggregate(*record->initializer.constant, as_pointer(destructor, function));
  return runtime_call("__record_needed_destruction", void_type(), {var_addr_expr(record)});
}

void add_static_initialization(a_variable* variable, a_dynamic_init* init, a_source_position position) {
  if (reads_only_exported_templates()) return;
  if (variable->init_kind != initk_static) {
    variable->init_kind = initk_dynamic;
    variable->initializer.dynamic = init;
  }
  // With lowering suppressed the variable is still marked as dynamic above, but gets no routine.
  if (!settings.suppress_il_lowering) initializations().push_back({variable, init, position});
}

// A device runs one for each object, a host one for each priority.
void define_initialization_routines() {
  const bool is_for_device = settings.kiv_opencl_language_version != opencl_none;
  struct a_statement_list {
    a_statement* first = nullptr;
    a_statement* last = nullptr;
  };
  // The map is ordered, so routines are made by ascending priority, and each keeps the order of
  // the source. Objects with the priorities 0, 200, 0 give `__sti__` with the first and third,
  // then `__sti____prio200` with the second.
  std::map<uint16_t, a_statement_list> statements_by_priority;
  for (const a_static_initialization& initialization : initializations()) {
    a_statement* statement = statement_for(initialization);
    if (is_for_device) {
      define_initialization_routine(statement);
      continue;
    }
    a_statement_list& statements = statements_by_priority[initialization.variable->init_priority];
    (statements.last ? statements.last->next : statements.first) = statement;
    while (statement->next) statement = statement->next;
    // `statement_for` may return two statements. `last` must be the second, or linking the next
    // object would overwrite `next` and lose the request for destruction.
    statements.last = statement;
  }
  for (const auto& [priority, statements] : statements_by_priority)
    define_initialization_routine(statements.first, priority);
  // Must follow the loop above, where `statement_for` queues the arrays.
  define_array_destructions();
  define_region_routines();
}

}  // namespace fe
