// Makes the routines that initialise static objects. Their bodies are lowered like any other.
#include "frontend/lower/static_objects.h"

#include <vector>

#include "frontend/driver/settings.h"
#include "frontend/host/memory.h"
#include "frontend/il/alloc.h"
#include "frontend/il/entity_lists.h"
#include "frontend/il/expressions.h"
#include "frontend/il/make_types.h"
#include "frontend/symbols/scope_stack.h"
#include "frontend/types/predicates.h"

namespace fe {
namespace {

struct a_static_initialization {
  a_variable* variable;
  a_dynamic_init* init;
  a_source_position position;
};

std::vector<a_static_initialization>& initializations() {
  return run_state<std::vector<a_static_initialization>>();
}

// An object in constant memory is built like a private one, and is constant from then on.
an_expr_node* place_of(a_variable* variable) {
  a_type* type = type_without_named_address_space_qualifiers(variable->type);
  return add_indirection_to_node(add_cast(var_addr_expr(variable), make_pointer_type(type)));
}

a_statement* statement_for(const a_static_initialization& initialization) {
  a_dynamic_init* init = initialization.init;
  if (!init->object) init->object = alloc_record<an_object_init>();
  init->object->place = place_of(initialization.variable);
  init->object->destructor = nullptr;  // the program never ends before the object
  a_statement* statement = alloc_statement(stmk_init);
  statement->dynamic_init = init;
  statement->position = statement->end_position = initialization.position;
  initialization.variable->init_kind = initk_zero;
  initialization.variable->initializer = {};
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
    link = &(*link)->next;
    if (!is_for_device) continue;
    define_routine(first);
    link = &first;
  }
  if (first && !is_for_device) define_routine(first);
}

}  // namespace fe
