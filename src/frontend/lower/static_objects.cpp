// Makes the routines that initialise static objects. Their bodies are lowered like any other.
#include "frontend/lower/static_objects.h"

#include <vector>

#include "frontend/driver/settings.h"
#include "frontend/host/memory.h"
#include "frontend/il/alloc.h"
#include "frontend/il/constants.h"
#include "frontend/il/entity_lists.h"
#include "frontend/il/expressions.h"
#include "frontend/il/make_types.h"
#include "frontend/lower/lowered_types.h"
#include "frontend/symbols/scope_stack.h"
#include "frontend/types/predicates.h"

namespace fe {
namespace {

struct a_static_initialization {
  a_variable* variable;
  a_dynamic_init* init;
  a_source_position position;
};

struct a_destruction_type {
  a_type* type = nullptr;
};

std::vector<a_static_initialization>& initializations() {
  return run_state<std::vector<a_static_initialization>>();
}

// An object in constant memory is built like a private one, and is constant from then on.
an_expr_node* place_of(a_variable* variable) {
  a_type* type = type_without_named_address_space_qualifiers(variable->type);
  return add_indirection_to_node(add_cast(var_addr_expr(variable), make_pointer_type(type)));
}

a_constant* as_pointer(const a_constant& address, a_type* type) {
  a_constant* pointer = alloc_unshared_constant(address);
  pointer->type = type;
  return pointer;
}

a_statement* statement_for(const a_static_initialization& initialization) {
  a_dynamic_init* init = initialization.init;
  if (!init->object) init->object = alloc_record<an_object_init>();
  an_expr_node* request = request_for_destruction(initialization.variable, *init);
  init->object->place = place_of(initialization.variable);
  init->object->destructor = nullptr;
  a_statement* statement = alloc_statement(stmk_init);
  statement->dynamic_init = init;
  statement->position = statement->end_position = initialization.position;
  initialization.variable->init_kind = initk_zero;
  initialization.variable->initializer = {};
  if (request) statement->next = alloc_expr_statement(request);
  return statement;
}

void define_routine(a_statement* statements) {
  a_routine* routine = new_il<a_routine>();
  routine->type = make_routine_type(void_type());
  routine_type_info(routine->type)->prototyped = true;
  routine->storage_class = sc_static;
  routine->source_corresp.name = "__sti__";
  routine->source_corresp.name_linkage = nlk_none;
  routine->source_corresp.decl_position = statements->position;
  routine->compiler_generated = routine->is_initialization_routine = true;
  add_to_routines_list(routine);

  a_scope* scope = push_scope(sck_function, nullptr, routine);
  scope->assoc_block = alloc_statement(stmk_block);
  scope->assoc_block->statements = statements;
  scope->assoc_block->position = scope->assoc_block->end_position = statements->position;
  pop_scope();
}

}  // namespace

an_expr_node* request_for_destruction(a_variable* variable, const a_dynamic_init& init) {
  const bool is_for_device = settings.kiv_opencl_language_version != opencl_none;
  if (is_for_device || !init.object || !init.object->destructor || is_array_type(variable->type)) return nullptr;
  a_type* any = make_pointer_type(void_type());
  a_type* function = make_pointer_type(make_routine_type(void_type()));
  a_type*& type = run_state<a_destruction_type>().type;
  if (!type)
    type = make_lowered_struct("__needed_destruction", {{"next", any}, {"object", any}, {"dtor", function}});

  a_constant next, object, destructor;
  make_zero_of_proper_type(any, next);
  set_variable_address_constant(variable, object, true);
  clear_constant(destructor, ck_address);
  destructor.address.kind = abk_routine;
  destructor.address.routine = init.object->destructor;
  a_variable* record = make_variable(type, sc_static, il_header.primary_scope);
  record->lowering_generated = true;
  record->init_kind = initk_static;
  record->initializer.constant = alloc_constant(ck_aggregate);
  record->initializer.constant->type = type;
  append_to_aggregate(*record->initializer.constant, as_pointer(next, any));
  append_to_aggregate(*record->initializer.constant, as_pointer(object, any));
  append_to_aggregate(*record->initializer.constant, as_pointer(destructor, function));
  return runtime_call("__record_needed_destruction", void_type(), {var_addr_expr(record)});
}

void add_static_initialization(a_variable* variable, a_dynamic_init* init, a_source_position position) {
  variable->init_kind = initk_dynamic;
  variable->initializer.dynamic = init;
  initializations().push_back({variable, init, position});
}

void define_initialization_routines() {
  const bool is_for_device = settings.kiv_opencl_language_version != opencl_none;
  a_statement* first = nullptr;
  a_statement** link = &first;
  for (const a_static_initialization& initialization : initializations()) {
    *link = statement_for(initialization);
    while (*link) link = &(*link)->next;
    if (!is_for_device) continue;
    define_routine(first);
    link = &first;
  }
  if (first && !is_for_device) define_routine(first);
}

}  // namespace fe
