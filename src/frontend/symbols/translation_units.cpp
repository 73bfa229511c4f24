// Gives each source its file scope, and changes between them.
#include "frontend/symbols/translation_units.h"

#include "frontend/host/memory.h"
#include "frontend/il/alloc.h"
#include "frontend/lex/positions.h"
#include "frontend/symbols/scope_stack.h"
#include "frontend/symbols/symbol_table.h"
#include "frontend/templates/instances.h"

namespace fe {
namespace {

a_translation_unit* add_unit(const char* source_name) {
  auto* unit = alloc_record<a_translation_unit>();
  a_translation_unit** end = &translation_units;
  // The loop leaves the last unit's number behind, so the increment below gives 1 to the first
  // unit, and 3 to one that follows unit 2.
  for (; *end; end = &(*end)->next) unit->number = (*end)->number;
  *end = unit;
  ++unit->number;
  unit->source_name = source_name;
  // Later units don't get a lower first_line than earlier ones, and secondary_translation_unit_at
  // needs the list in that order.
  unit->first_line = seq_number_last_read() + 1;
  return unit;
}

// The entry stays outside the stack until switch_translation_unit puts it there. File scopes share
// one number, so the number alone doesn't tell which source is meant.
a_scope_stack_entry* make_file_scope(const a_translation_unit& unit) {
  auto* entry = alloc_record<a_scope_stack_entry>();
  entry->kind = sck_file;
  entry->number = file_scope_number;
  entry->depth = file_scope_depth;
  entry->decl_scope_at_push = entry->function_depth = no_scope_depth;
  entry->translation_unit = unit.number;
  entry->il_scope = alloc_scope(sck_file, file_scope_number);
  return entry;
}

bool is_predeclared(const a_symbol* symbol) { return symbol->position.seq == 0; }

// The newest come first, and the predeclared ones last. The other sources get a set with these alone.
void leave_predeclared_functions(a_symbol* set) {
  a_symbol* predeclared = find_overload(set, is_predeclared);
  if (!predeclared || predeclared == set->overloads) return;
  // Copied before the set is marked, so the copy gets no mark of this source. It follows the set
  // in the name chain, where known_to_translation_unit skips the marked set and comes to the copy.
  // If the source adds f(int) to a predeclared f(long), the copy starts at f(long), and both sets
  // share that part of the list.
  auto* others = alloc_record<a_symbol>(*set);
  others->overloads = predeclared;
  // The copy is reached by its name and isn't linked into the scope's list, so it must not keep
  // the set's neighbours.
  others->next_in_scope = others->prev_in_scope = nullptr;
  set->next_in_name_chain = others;
  set->translation_unit = curr_translation_unit->number;
}

// The marks aren't needed before another source follows.
void mark_symbols_of_first_unit(a_scope_stack_entry& file_scope) {
  file_scope.translation_unit = curr_translation_unit->number;
  for (a_symbol* symbol = file_scope.symbols; symbol; symbol = symbol->next_in_scope) {
    // A symbol with translation_unit 0 is known to every source, so predeclared ones stay
    // unmarked.
    if (!is_predeclared(symbol))
      symbol->translation_unit = file_scope.translation_unit;
    else if (symbol->kind == sk_overloaded_function)
      leave_predeclared_functions(symbol);
  }
}

template <class Entry>
void join(Entry*& first, Entry*& last, Entry* other_first, Entry* other_last) {
  // Otherwise `last` would become null although the list has entries, and the next join would
  // overwrite `first`.
  if (!other_first) return;
  (last ? last->next : first) = other_first;
  last = other_last;
}

template <class Entity>
void join_removable(Entity*& first, Entity*& last, Entity* other_first, Entity* other_last) {
  // Must come before join, which moves `last` to the end of the added list.
  if (other_first) other_first->previous = last;
  join(first, last, other_first, other_last);
}

void join_file_scopes(a_scope& into, a_scope& from) {
  join(into.types, into.last.type, from.types, from.last.type);
  join_removable(into.variables, into.last.variable, from.variables, from.last.variable);
  join_removable(into.nonstatic_variables, into.last.nonstatic_variable, from.nonstatic_variables,
                 from.last.nonstatic_variable);
  join_removable(into.routines, into.last.routine, from.routines, from.last.routine);
  join(into.asm_entries, into.last.asm_entry, from.asm_entries, from.last.asm_entry);
  join(into.scopes, into.last.scope, from.scopes, from.last.scope);
  join(into.namespaces, into.last.name_space, from.namespaces, from.last.name_space);
}

// Functions have lost their bodies when they were read; but a constant's value may have been asked for since.
void leave_definitions_to_own_source(const a_scope& file_scope) {
  for (a_variable* variable : each(file_scope.variables)) {
    const a_name_linkage_kind linkage = variable->source_corresp.name_linkage;
    const a_scope* scope = variable->source_corresp.parent_scope;
    const bool is_of_instance =
        scope && scope->kind == sck_class_struct_union && scope->assoc_type->class_type_supplement->instance;
    // These keep their initializers. Of the rest, `int n = 3;` becomes a mere `extern int n;`,
    // while a storage class that was stated is kept.
    if (linkage == nlk_none || linkage == nlk_merged || is_of_instance) continue;
    variable->init_kind = initk_none;
    variable->initializer = {};
    if (variable->storage_class == sc_unspecified) variable->storage_class = sc_extern;
  }
}

}  // namespace

void note_first_translation_unit() {
  if (translation_units) return;
  curr_translation_unit = add_unit(il_header.primary_source_file->file_name);
  // add_unit counted from the lines already read, but these belong to the first source too.
  curr_translation_unit->first_line = 1;
  curr_translation_unit->file_scope = &scope_stack[file_scope_depth];
  mark_symbols_of_first_unit(scope_stack[file_scope_depth]);
  // hash_declared_type goes by names instead of addresses once there are units, so hashes made
  // before would no longer match.
  hash_instances_again();
}

void begin_secondary_translation_unit(const char* source_name, bool only_for_exported_templates) {
  // The list must start with the first source, since its head is taken for that one everywhere.
  note_first_translation_unit();
  a_translation_unit* unit = add_unit(source_name);
  unit->file_scope = make_file_scope(*unit);
  unit->only_for_exported_templates = only_for_exported_templates;
  switch_translation_unit(unit);
}

// The current unit, the file scope on the stack and the primary IL scope must change together.
// Scopes above the file scope stay as they are.
void switch_translation_unit(a_translation_unit* unit) {
  curr_translation_unit = unit;
  scope_stack.entries[file_scope_depth] = unit->file_scope;
  il_header.primary_scope = unit->file_scope->il_scope;
}

// A null scope, or one whose file scope belongs to no unit, gives the current unit.
a_translation_unit* translation_unit_of(const a_scope* scope) {
  while (scope && scope->kind != sck_file) scope = scope->parent;
  a_translation_unit* unit = translation_units;
  while (unit && unit->file_scope->il_scope != scope) unit = unit->next;
  return unit ? unit : curr_translation_unit;
}

const a_translation_unit* secondary_translation_unit_at(a_source_position position) {
  const a_translation_unit* found = nullptr;
  for (const a_translation_unit* unit = translation_units; unit && unit->first_line <= position.seq;
       unit = unit->next)
    found = unit;
  return found == translation_units ? nullptr : found;
}

// To be called once: the lists are linked together without copying, and linking them again would
// close them into rings.
void join_translation_units() {
  if (!translation_units) return;
  switch_translation_unit(translation_units);
  for (a_translation_unit* unit = translation_units->next; unit; unit = unit->next) {
    a_scope& file_scope = *unit->file_scope->il_scope;
    if (unit->only_for_exported_templates) leave_definitions_to_own_source(file_scope);
    join_file_scopes(*il_header.primary_scope, file_scope);
  }
}

}  // namespace fe
