// Finds what the back end needs: all that can be reached from the entities which others may use.
//
// Entities wait on work lists, so that a long chain of calls doesn't become a deep recursion.
#include "frontend/il/needed.h"

#include <vector>

#include "frontend/host/debug.h"
#include "frontend/host/memory.h"
#include "frontend/il/entity_lists.h"
#include "frontend/il/walk.h"
#include "frontend/il_text/il_text.h"

namespace fe {
namespace {

// Decides which routines and variables are kept, and takes the others off the lists of the file
// scope. Marking starts from the entities that are needed by themselves, then follows bodies,
// scopes, initializers and aliases until no entity is waiting. The needed flag is the state that
// both passes share, so the marking must be done before the elimination. The same flag ends the
// walk where entities refer to each other, since an entity that has it isn't queued again.
bool is_needed_by_itself(const a_routine& routine) {
  if (routine.aliased_routine) return !routine.implicit_alias && routine.storage_class != sc_static;
  if (!routine.assoc_scope) return false;
  if (routine.is_ocl_kernel || routine.is_initialization_routine || routine.is_finalization_routine ||
      routine.has_gnu_used_attribute)
    return true;
  if (routine.storage_class == sc_static) return routine.is_weak;
  if (routine.source_corresp.name_linkage == nlk_merged) return false;  // each unit has its own
  return !routine.definition_for_inlining_only;
}

bool is_needed_by_itself(const a_variable& variable) {
  // A dynamic initializer may have side effects, so the variable stays even if it is static and
  // nothing mentions it.
  if (variable.init_kind == initk_dynamic || variable.section) return true;
  if (variable.storage_class == sc_static) return variable.is_weak || variable.has_gnu_used_attribute;
  return variable.storage_class == sc_unspecified || variable.aliased_variable;
}

class a_needed_marker final : an_il_walker {
 public:
  // Null is accepted, so that follow() can pass on an alias target or a cleanup routine without a
  // test.
  void mark(a_routine* routine) { mark(routine ? canonical_entry(routine) : nullptr, routines_); }
  void mark(a_variable* variable) { mark(variable ? canonical_entry(variable) : nullptr, variables_); }

  void mark_all_that_is_reached() {
    // Following an entity from one list can add to either, so both must be empty at the end.
    while (!routines_.empty() || !variables_.empty()) {
      follow_one(routines_);
      follow_one(variables_);
    }
  }

 private:
  template <class Entity>
  static void mark(Entity* entity, std::vector<Entity*>& waiting) {
    if (!entity || entity->source_corresp.needed) return;
    // The flag is set on queueing, not on following. Two routines that call each other thus enter
    // the list once each, and the loop ends.
    entity->source_corresp.needed = true;
    waiting.push_back(entity);
  }

  template <class Entity>
  void follow_one(std::vector<Entity*>& waiting) {
    if (waiting.empty()) return;
    Entity* entity = waiting.back();
    // Taken off before it is followed, because following may push onto this same list.
    waiting.pop_back();
    follow(*entity);
  }

  void follow(a_routine& routine) {
    routine.definition_needed = true;
    mark(routine.aliased_routine);
    // Without a scope there is no body to follow.
    if (!routine.assoc_scope) return;
    follow(*routine.assoc_scope);
    traverse(routine.assoc_scope->assoc_block);
  }

  void follow(const a_variable& variable) {
    mark(variable.aliased_variable);
    mark(variable.cleanup_routine);
    if (variable.init_kind == initk_static) traverse(variable.initializer.constant);
    if (variable.init_kind == initk_dynamic && has_static_storage(&variable))
      traverse(variable.initializer.dynamic);
  }

  // A function's variables stay with it, used or not.
  void follow(const a_scope& scope) {
    check_stack();
    for (a_variable* variable : each(scope.variables)) mark(variable);
    for (a_variable* variable : each(scope.nonstatic_variables)) mark(variable);
    for (const a_scope* inner : each(scope.scopes)) follow(*inner);
  }

  // A mention is enough, whether it calls, reads or takes an address, and even if the code around
  // it never runs.
  bool enter_expr(an_expr_node* node) override {
    if (node->kind == enk_variable) mark(node->variable);
    if (node->kind == enk_routine) mark(node->routine);
    return true;
  }

  // The address in an initializer such as `int* p = &x;` may be held in a constant with no
  // expression node for `x`, so enter_expr would not see it.
  bool enter_constant(a_constant* constant) override {
    if (constant->kind == ck_address && constant->address.kind == abk_variable)
      mark(constant->address.variable);
    if (constant->kind == ck_address && constant->address.kind == abk_routine)
      mark(constant->address.routine);
    return true;
  }

  std::vector<a_routine*> routines_;
  std::vector<a_variable*> variables_;
};

}  // namespace

void set_needed_flags_at_end_of_file_scope() {
  db_trace("needed_flags", [] { return "Start of set_needed_flags_at_end_of_file_scope\n"; });
  a_needed_marker marker;
  for (a_routine* routine : each(il_header.primary_scope->routines))
    if (is_needed_by_itself(*routine)) marker.mark(routine);
  for (a_variable* variable : each(il_header.primary_scope->variables))
    if (is_needed_by_itself(*variable)) marker.mark(variable);
  marker.mark_all_that_is_reached();
}

static void trace_elimination(const a_source_correspondence& entity, const std::string& kind,
                              const std::string& parameters = "") {
  // Above debug level 2 the line is written in any case; at lower levels the dump_elim trace
  // decides.
  if (debug_level <= 2 && !f_db_trace("dump_elim", [&] { return form_qualified_name(entity) + parameters; }))
    return;
  f_debug->write((entity.needed ? "Not removing " : "Removing ") + kind + form_qualified_name(entity) + '\n');
}

void eliminate_unneeded_il_entries() {
  a_scope* file_scope = il_header.primary_scope;
  for (a_routine* routine : each(file_scope->routines)) {
    // Tested before the call because the declarator text is an argument, and would otherwise be
    // built for each routine even when nothing is traced.
    if (db_active)
      trace_elimination(routine->source_corresp, "routine ", form_function_declarator(routine->type));
    if (!routine->source_corresp.needed) remove_from_routines_list(routine);
  }
  for (a_variable* variable : each(file_scope->variables)) {
    if (db_active) trace_elimination(variable->source_corresp, "variable ");
    if (!variable->source_corresp.needed) remove_from_variables_list(variable, file_scope);
  }
}

}  // namespace fe
