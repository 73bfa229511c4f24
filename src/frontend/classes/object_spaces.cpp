// Makes the routines of a member function, one for each address space of its objects.
#include "frontend/classes/object_spaces.h"

#include "frontend/classes/pending_bodies.h"
#include "frontend/host/memory.h"
#include "frontend/il/alloc.h"
#include "frontend/il/entity_lists.h"
#include "frontend/il/make_types.h"
#include "frontend/symbols/scope_stack.h"
#include "frontend/types/predicates.h"
#include "frontend/types/target.h"

namespace fe {
namespace {

// The model's object type already names a space. That one has to come off before
// member_function_type puts another on.
a_type* object_type_without_space(const a_routine* routine) {
  return type_without_named_address_space_qualifiers(f_skip_typerefs(routine->type)->object_type);
}

a_routine* make_routine_for_space(const a_routine& model, an_address_space space) {
  auto* routine = new_il<a_routine>(model);
  // The copy brings along the model's list links, scope and usage flags. They are cleared because
  // this routine joins the list by itself and has not been defined or called yet.
  routine->next = routine->previous = nullptr;
  routine->assoc_scope = nullptr;
  routine->defined = routine->called = routine->address_taken = routine->inlinable = false;
  routine->need_out_of_line_copy = false;
  routine->source_corresp.referenced = false;
  routine->type = member_function_type(model.type, object_type_without_space(&model), space);
  // A generated assignment returns its object, wherever that lies.
  if (model.compiler_generated && is_reference_type(routine->type->return_type))
    routine->type->return_type = make_reference_type(routine->type->object_type);
  // If the model's return type is already a pointer into its own space, member_function_type no
  // longer recognises it as the declared `this`, so the flag decides.
  if (function_supplement(&model)->returns_type_of_this)
    routine->type->return_type = make_pointer_type(routine->type->object_type);
  add_to_routines_list(routine);
  return routine;
}

void scan_body_for(a_routine* routine, const a_pending_body& model) {
  // Works on a copy, since the same body may be queued again for another space with a different
  // routine.
  a_pending_body body = model;
  body.routine = routine;
  add_pending_body(body);
}

}  // namespace

an_object_space_set default_object_spaces() {
  return settings.kiv_opencl_enable_autothis ? any_object_space : object_space(as_none);
}

an_address_space object_space_of(const a_type* type) {
  const an_address_space space = address_space_of(type);
  // Private and unnamed count as one space, so both lead to the same bit and the same table entry.
  return space == as_private ? as_none : space;
}

bool is_qualified_function_type(const a_type* type) {
  const a_type* function = f_skip_typerefs(type);
  return function->kind == tk_routine && function->object_type && is_void_type(function->object_type);
}

a_type* type_of_declared_this(a_type* class_type) {
  // `as_autothis` is a placeholder that member_function_type replaces once the object's space is
  // known.
  return make_pointer_type(f_make_qualified_type(class_type, getAddressSpaceQualifier(as_autothis)));
}

bool is_type_of_declared_this(const a_type* type) {
  return is_pointer_type(type) && address_space_of(type_pointed_to(type)) == as_autothis;
}

a_type* member_function_type(const a_type* type, a_type* object_type, an_address_space space) {
  // Only the type changes here; tables and sets still file this space under `as_none`.
  if (space == as_none && settings.kiv_opencl_enable_pvt_space && !is_x86_target()) space = as_private;
  // The caller's type stays as it was, because the changes below go into a copy.
  a_type* own_type = copy_type(f_skip_typerefs(type));
  own_type->object_type = f_make_qualified_type(object_type, getAddressSpaceQualifier(space));
  // Needs the object type set just above, whose qualifiers the returned pointer takes over.
  if (is_type_of_declared_this(own_type->return_type))
    own_type->return_type = make_pointer_type(own_type->object_type);
  return own_type;
}

void note_first_use(a_function_supplement& function, an_address_space space, a_source_position position) {
  a_first_use& use = function.first_use[space];
  // A zero `seq` marks an empty entry, so the first position is kept and later uses change
  // nothing.
  if (!use.position.seq) use = {position, innermost_scope().instance};
}

a_routine* routine_for_object_space(a_symbol* function, an_address_space space, a_source_position position) {
  if (!is_nonstatic_member_function(function)) return function->routine;
  if (space == as_private) space = as_none;
  a_function_supplement& supplement = *function->function;
  if (space != as_none) note_first_use(supplement, space, position);
  // A reference to the table entry, so that the assignment below stores the new routine. The first
  // call on a `__global` object finds null and makes one; the second gets the same routine back.
  a_routine*& routine = supplement.routine_by_space[space];
  if (!routine) {
    routine = make_routine_for_space(*function->routine, space);
    // Without a body yet, the routine just waits in the table, where set_function_body will find
    // it.
    if (supplement.body) scan_body_for(routine, *supplement.body);
  }
  routine->source_corresp.referenced = true;
  return routine;
}

void set_function_body(a_symbol* function, const a_pending_body& body) {
  a_function_supplement& supplement = *function->function;
  // Stored for spaces that are first asked for later; the loop below serves those that already
  // have a routine.
  supplement.body = alloc_record<a_pending_body>(body);
  if (!is_nonstatic_member_function(function)) return scan_body_for(function->routine, body);
  for (a_routine* routine : supplement.routine_by_space)
    if (routine) scan_body_for(routine, body);
}

}  // namespace fe
