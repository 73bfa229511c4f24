// Makes entities that no declaration of the program introduces.
#include "frontend/lower/lowered_types.h"

#include <map>
#include <string>

#include "frontend/host/memory.h"
#include "frontend/il/alloc.h"
#include "frontend/il/entity_lists.h"
#include "frontend/il/expressions.h"
#include "frontend/il/make_types.h"
#include "frontend/types/layout.h"

namespace fe {

a_type* make_lowered_struct(const char* name, std::initializer_list<a_lowered_member> members,
                            a_type_kind kind) {
  a_type* type = alloc_type(kind);
  type->source_corresp.name = name;
  a_field** link = &type->field_list;
  for (const a_lowered_member& member : members) {
    *link = new_il<a_field>();
    (*link)->source_corresp.name = member.name;
    (*link)->type = member.type;
    (*link)->compiler_generated = true;
    link = &(*link)->next;
  }
  do_class_layout(type);
  return type;
}

a_variable* make_static_array(a_type* element, a_targ_size_t count) {
  a_variable* variable = make_variable(make_array_type(element, count), sc_static, il_header.primary_scope);
  variable->lowering_generated = true;
  variable->init_kind = initk_static;
  variable->initializer.constant = alloc_constant(ck_aggregate);
  variable->initializer.constant->type = variable->type;
  return variable;
}

a_routine* runtime_routine(const char* name, a_type* result, std::initializer_list<a_type*> parameters) {
  a_routine*& routine = run_state<std::map<std::string, a_routine*>>()[name];
  if (routine) return routine;
  routine = new_il<a_routine>();
  routine->type = make_routine_type(result, parameters);
  routine->storage_class = sc_extern;
  routine->source_corresp.name = name;
  routine->source_corresp.name_linkage = nlk_external;
  routine->compiler_generated = true;
  add_to_routines_list(routine);
  return routine;
}

an_expr_node* runtime_call(const char* name, a_type* result, std::initializer_list<an_expr_node*> arguments) {
  a_routine* routine = runtime_routine(name, result);
  if (!routine_type_info(routine->type)->param_type_list)
    for (const an_expr_node* argument : arguments) add_param_type(routine->type, argument->type);
  an_expr_node* callee = function_rvalue_expr(routine);
  callee->next = chain(arguments);
  return make_operator_node(eok_call, result, callee);
}

}  // namespace fe
