// Looks for a scope that may use a member among those that are open.
#include "frontend/symbols/access.h"

#include <unordered_set>

#include "frontend/diag/diagnostics.h"
#include "frontend/symbols/scope_stack.h"

namespace fe {
namespace {

// A member function has several routines, but one symbol.
bool is_friend(const an_il_entity_list_entry& entry, const a_type* user) { return entry.entity == user; }
bool is_friend(const an_il_entity_list_entry& entry, const a_routine* user) {
  return entry.kind == iek_routine &&
         static_cast<const a_routine*>(entry.entity)->source_corresp.symbol == user->source_corresp.symbol;
}

template <class User>
bool befriends(const a_type* type, const User* user) {
  for (const an_il_entity_list_entry* entry = type->class_type_supplement->friends; entry;
       entry = entry->next)
    if (is_friend(*entry, user)) return true;
  return false;
}

bool is_derived_from(const a_type* type, const a_type* base) {
  std::vector<const a_type*> classes{type};
  std::unordered_set<const a_type*> seen{type};
  for (size_t next = 0; next < classes.size(); ++next)
    for (const a_base_class* entry = classes[next]->class_type_supplement->base_classes; entry;
         entry = entry->next) {
      if (entry->type == base) return true;
      if (seen.insert(entry->type).second) classes.push_back(entry->type);
    }
  return false;
}

bool class_has_access(const a_type* user, const a_type* owner, an_access access) {
  return user == owner || befriends(owner, user) ||
         (access == an_access::as_protected && is_derived_from(user, owner));
}

}  // namespace

bool has_access_to(const a_symbol* member) {
  if (member->access == an_access::as_public || !member->member_of) return true;
  if (member->member_of->kind != sck_class_struct_union) return true;
  const a_type* owner = member->member_of->assoc_type;
  for (int depth = depth_scope_stack; depth > file_scope_depth; --depth) {
    const a_scope_stack_entry& entry = scope_stack[depth];
    if (entry.kind == sck_instantiation) return false;
    if (entry.kind == sck_class_struct_union && class_has_access(entry.type, owner, member->access))
      return true;
    if (entry.kind == sck_function && befriends(owner, entry.routine)) return true;
  }
  return false;
}

void check_access(const a_symbol* member, a_source_position position) {
  if (member->access == an_access::as_public) return;
  if (delayed_access_check)
    delayed_access_check->references_.push_back({member, position});
  else if (!has_access_to(member))
    pos_diagnostic(ec_no_access_to_name, position, member);
}

a_delayed_access_check::a_delayed_access_check() : outer_(delayed_access_check) {
  delayed_access_check = this;
}

void a_delayed_access_check::stop() {
  if (is_active_) delayed_access_check = outer_;
  is_active_ = false;
}

void a_delayed_access_check::perform() const {
  for (const a_reference& reference : references_) check_access(reference.member, reference.position);
}

}  // namespace fe
