// Looks for a scope that may use a member among those that are open.
#include "frontend/symbols/access.h"

#include "frontend/classes/object_spaces.h"
#include "frontend/diag/diagnostics.h"
#include "frontend/driver/settings.h"
#include "frontend/symbols/base_classes.h"
#include "frontend/symbols/members.h"
#include "frontend/symbols/scope_stack.h"
#include "frontend/templates/template.h"

namespace fe {
namespace {

template <class User>
bool is_made_from(const an_il_entity_list_entry& friend_template, const User* user) {
  const a_template_instance* instance = instance_with_symbol(*user->source_corresp.symbol);
  return instance && instance->templ == friend_template.entity;
}

// A member function has several routines, but one symbol.
bool is_friend(const an_il_entity_list_entry& entry, const a_type* user) {
  return entry.entity == user || (entry.kind == iek_none && is_made_from(entry, user));
}
bool is_friend(const an_il_entity_list_entry& entry, const a_routine* user) {
  if (entry.kind == iek_none) return is_made_from(entry, user);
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

bool class_has_access(const a_type* user, const a_type* owner, an_access access) {
  return user == owner || befriends(owner, user) ||
         (access == an_access::as_protected && is_derived_from(user, owner));
}

// Whether one of the open scopes may use what the class keeps to itself.
bool has_access_to_class(const a_type* owner, an_access access) {
  if (access == an_access::as_public) return true;
  for (int depth = depth_scope_stack; depth > file_scope_depth; --depth) {
    const a_scope_stack_entry& entry = scope_stack[depth];
    if (entry.kind == sck_instantiation) return false;
    if (entry.kind == sck_class_struct_union && class_has_access(entry.type, owner, access)) return true;
    if (entry.kind == sck_function && befriends(owner, entry.routine)) return true;
  }
  return false;
}

}  // namespace

bool has_access_to(const a_symbol* member) {
  if (!member->member_of || member->member_of->kind != sck_class_struct_union) return true;
  return has_access_to_class(member->member_of->assoc_type, member->access);
}

bool has_access_to(const a_base_class& base) { return has_access_to_class(base.derived_class, base.access); }

bool is_brought_by_using(const a_symbol* member, const a_type* type) {
  const auto is_projection = [=](const a_symbol* found) {
    return found->kind == sk_projection && found->projected == member && has_access_to(found);
  };
  for (const a_type* each_class : class_and_bases(type)) {
    a_symbol* own = find_in_member_table(each_class->assoc_scope, member->header);
    if (own && find_overload(own, is_projection)) return true;
  }
  return false;
}

// A using-declaration in the class that names the member may keep it to that class.
static bool is_withheld_by_using(const a_symbol* member) {
  if (!naming_class || !naming_class->assoc_scope || member->member_of == naming_class->assoc_scope) return false;
  a_symbol* own = find_in_member_table(naming_class->assoc_scope, member->header);
  const a_symbol* projection = own ? find_overload(own, [=](const a_symbol* found) {
    return found->kind == sk_projection && found->projected == member;
  }) : nullptr;
  return projection && !has_access_to(projection);
}

static bool is_special_function(const a_symbol* member) {
  if (member->kind != sk_routine || !member->function) return false;
  return (member->function->special_kind != sfk_none && member->function->special_kind != sfk_operator) ||
         member->header->text() == "operator=";
}

void report_inaccessible(const a_symbol* member, a_source_position position) {
  if (is_cfront() && (member->kind == sk_type || member->is_tag()))
    pos_diagnostic(ec_no_access_to_type_cfront_mode, position, member);
  else
    pos_diagnostic(is_special_function(member) ? ec_inaccessible_special_function : ec_no_access_to_name,
                   position, member);
}

void check_access(const a_symbol* member, a_source_position position) {
  if (is_withheld_by_using(member)) return report_inaccessible(member, position);
  if (member->access == an_access::as_public) return;
  if (delayed_access_check)
    delayed_access_check->references_.push_back({member, position});
  else if (!has_access_to(member) && !(naming_class && is_brought_by_using(member, naming_class)))
    report_inaccessible(member, position);
}

void check_protected_access(const a_symbol* member, const a_type* object_class, a_source_position position) {
  if (member->access != an_access::as_protected || !has_access_to(member)) return;
  const a_type* owner = member->member_of->assoc_type;
  for (const a_type* each_class : class_and_bases(object_class))
    if ((each_class == owner || is_derived_from(each_class, owner)) &&
        has_access_to_class(each_class, an_access::as_private))
      return;
  if (!is_brought_by_using(member, object_class))
    pos_diagnostic(ec_protected_access_problem, position, member, object_class);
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
