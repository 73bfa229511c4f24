// The lists of a scope. Each has a tail, and those that lose members have back links, so nothing is searched.
#include "frontend/il/entity_lists.h"

#include "frontend/host/debug.h"
#include "frontend/il/alloc.h"

namespace fe {
namespace {

// Declared entities are chained in the order of entry, with the head and the tail of a list both
// held by the scope. The named functions pick that pair, and the templates do the linking and
// supply a missing parent. Variables and routines go through append_removable, which also links
// them backwards, so that they can be taken out from the middle. Parameters are variables too, but
// they are linked forwards only.
template <class Entry>
void append(Entry* entry, Entry*& first, Entry*& last) {
  entry->next = nullptr;
  (last ? last->next : first) = entry;
  last = entry;
}

template <class Entity>
void append_entity(Entity* entity, a_scope* scope, Entity*& first, Entity*& last) {
  append(entity, first, last);
  // A parent that was set earlier stays, so an entity can be listed in one scope and belong to
  // another.
  if (!entity->source_corresp.parent_scope) set_parent_scope(entity->source_corresp, scope);
}

template <class Entity>
void append_removable(Entity* entity, a_scope* scope, Entity*& first, Entity*& last) {
  // The old tail must be read first: after the append, `last` is the entity itself.
  entity->previous = last;
  append_entity(entity, scope, first, last);
}

template <class Entity>
void unlink(Entity* entity, Entity*& first, Entity*& last) {
  // Without a `previous`, a listed entity must be the head. An unlisted one that got past this
  // test would overwrite `first` with its own `next` and lose the list.
  if (!entity->previous && entity != first) return;  // it isn't listed
  (entity->previous ? entity->previous->next : first) = entity->next;
  (entity->next ? entity->next->previous : last) = entity->previous;
  // With both links cleared, a second removal does nothing, and the entity can be entered again.
  entity->next = entity->previous = nullptr;
}

}  // namespace

void set_parent_scope(a_source_correspondence& entity, a_scope* scope) {
  entity.parent_scope = scope;
  if (scope->routine) entity.enclosing_routine = scope->routine;
}

void add_to_scopes_list(a_scope* scope, a_scope* parent) {
  scope->parent = parent;
  // A nested scope takes over its parent's routine, so the parent must have its own by now;
  // set_parent_scope later reads it from here.
  if (!scope->routine) scope->routine = parent->routine;
  append(scope, parent->scopes, parent->last.scope);
}

void add_to_types_list(a_type* type, a_scope* scope) {
  append_entity(type, scope, scope->types, scope->last.type);
  db_trace("dump_type_lists", [&] {
    const char* name = type->source_corresp.name;
    return std::string("Added to types list:  ") + (name ? name : "<unnamed>") + '\n';
  });
}

void add_to_parameters_list(a_variable* parameter, a_scope* scope) {
  append_entity(parameter, scope, scope->parameters, scope->last.parameter);
}

void add_to_labels_list(a_label* label, a_scope* scope) {
  append_entity(label, scope, scope->labels, scope->last.label);
}

void add_to_asm_entries_list(an_asm_entry* entry, a_scope* scope) {
  append_entity(entry, scope, scope->asm_entries, scope->last.asm_entry);
}

void add_to_namespaces_list(a_namespace* name_space, a_scope* scope) {
  append_entity(name_space, scope, scope->namespaces, scope->last.name_space);
}

void add_to_variables_list(a_variable* variable, a_scope* scope) {
  // At file scope the storage class doesn't matter: everything goes to `variables`.
  if (has_static_storage(variable) || scope->kind == sck_file)
    append_removable(variable, scope, scope->variables, scope->last.variable);
  else
    append_removable(variable, scope, scope->nonstatic_variables, scope->last.nonstatic_variable);
}

// The scope must be the one in which the variable was entered. Given the tail of another scope's
// list, unlink would overwrite this scope's tail.
void remove_from_variables_list(a_variable* variable, a_scope* scope) {
  // Only the ends of a list matter, and the storage class may have changed since the variable was entered.
  if (variable == scope->nonstatic_variables || variable == scope->last.nonstatic_variable)
    unlink(variable, scope->nonstatic_variables, scope->last.nonstatic_variable);
  else
    unlink(variable, scope->variables, scope->last.variable);
}

void add_to_routines_list(a_routine* routine) {
  a_scope* scope = il_header.primary_scope;
  append_removable(routine, scope, scope->routines, scope->last.routine);
}

void remove_from_routines_list(a_routine* routine) {
  a_scope* scope = il_header.primary_scope;
  unlink(routine, scope->routines, scope->last.routine);
}

void move_to_end_of_routines_list(a_routine* routine) {
  // Appending resets `next`, so without the removal the routines behind this one would be cut off.
  remove_from_routines_list(routine);
  add_to_routines_list(routine);
}

a_variable* make_variable(a_type* type, a_storage_class storage_class, a_scope* scope) {
  a_variable* variable = alloc_variable(storage_class);
  variable->type = type;
  add_to_variables_list(variable, scope);
  return variable;
}

// Takes the candidate itself, not its predecessor: for `int a; int : 3; int b;` the unnamed field
// leads to `b`, while `a` is returned as it is. The result is null if nothing else follows.
a_field* next_initializable_field(a_field* field) {
  while (field && field->is_bit_field && !field->source_corresp.name) field = field->next;
  return field;
}

an_attribute* f_find_attribute(an_attribute_kind kind, an_attribute* list) {
  while (list && list->kind != kind) list = list->next;
  return list;
}

}  // namespace fe
