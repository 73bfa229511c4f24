// Looks for a scope that may use a member among those that are open.
#include "frontend/symbols/access.h"

#include <algorithm>
#include <unordered_map>
#include <unordered_set>

#include "frontend/classes/object_spaces.h"
#include "frontend/diag/diagnostics.h"
#include "frontend/driver/settings.h"
#include "frontend/host/memory.h"
#include "frontend/host/scoped_value.h"
#include "frontend/il/make_types.h"
#include "frontend/symbols/base_classes.h"
#include "frontend/symbols/members.h"
#include "frontend/symbols/scope_stack.h"
#include "frontend/templates/template.h"
#include "frontend/types/predicates.h"

namespace fe {
namespace {

// Decides whether the code being scanned may use a member or a base class, and reports it if not.
// check_access finds the class by way of which a member is named, then either queues the reference
// in the active a_delayed_access_check or asks an_inherited_member. That works out the access
// along the inheritance paths and has has_access_to_class look for an open class or function that
// is entitled to it. Classes noted by note_befriending_class are kept per run, so that friends of
// derived classes can reach protected members.
struct the_befriending_classes {
  std::vector<const a_type*> types;
};

template <class User>
bool is_made_from(const an_il_entity_list_entry& friend_template, const User* user) {
  // Without an instance the user wasn't made from a template, so it can't match a friend template.
  const a_template_instance* instance = instance_with_symbol(*user->source_corresp.symbol);
  return instance && instance->templ == friend_template.entity;
}

// A member function has several routines, but one symbol.
bool is_friend(const an_il_entity_list_entry& entry, const a_type* user) {
  // An entry of kind iek_none stands for a friend template, which is matched through the
  // instance's template. Other entries match by identity.
  return entry.entity == user || (entry.kind == iek_none && is_made_from(entry, user));
}
bool is_friend(const an_il_entity_list_entry& entry, const a_routine* user) {
  if (entry.kind == iek_none) return is_made_from(entry, user);
  if (entry.kind != iek_routine) return false;
  const a_symbol* befriended = static_cast<const a_routine*>(entry.entity)->source_corresp.symbol;
  if (befriended == user->source_corresp.symbol) return true;
  // A template on trial may be meant for the one instance that is a friend.
  const a_template_instance* instance = instance_with_symbol(*user->source_corresp.symbol);
  const a_template_instance* other =
      instance && instance->is_trial && befriended ? instance_with_symbol(*befriended) : nullptr;
  // Reached only for a trial instance: it is enough that both come from the same template, as the
  // final instance isn't settled yet.
  return other && other->templ == instance->templ;
}

template <class User>
bool befriends(const a_type* type, const User* user) {
  for (const an_il_entity_list_entry* entry = type->class_type_supplement->friends; entry;
       entry = entry->next)
    if (is_friend(*entry, user)) return true;
  return false;
}

// Here the user is the template itself, so it is compared directly, with no instance to look up.
bool befriends(const a_type* type, const a_template* user) {
  for (const an_il_entity_list_entry* entry = type->class_type_supplement->friends; entry;
       entry = entry->next)
    if (entry->kind == iek_none && entry->entity == user) return true;
  return false;
}

bool is_member_or_friend(const a_type* user, const a_type* owner, an_access access) {
  // Derivation helps only with protected access. Asking with as_private therefore leaves just the
  // class itself and its friends, which check_protected_access relies on.
  return user == owner || befriends(owner, user) ||
         (access == an_access::as_protected && is_derived_from(user, owner));
}
template <class User>
bool is_member_or_friend(const User* user, const a_type* owner, an_access) {
  // A function or template qualifies here by friendship alone. Membership is found when any_user
  // comes to the class scope around it.
  return befriends(owner, user);
}

template <class User>
bool is_friend_of_derived(const User* user, const a_type* owner) {
  const std::vector<const a_type*>& befriending = run_state<the_befriending_classes>().types;
  return std::any_of(befriending.begin(), befriending.end(), [=](const a_type* type) {
    // If D derives from B and befriends f, then f may use what is protected in B, though B doesn't
    // name f.
    return is_derived_from(type, owner) && befriends(type, user);
  });
}

// Whether the test holds for a function, class or template that is being scanned.
template <class Test>
bool any_user(Test test) {
  if ((declared_for_arguments && test(declared_for_arguments)) || (declared_again && test(declared_again)))
    return true;
  // Going outwards lets a nested class or a local one use the rights of what encloses it.
  for (int depth = depth_scope_stack; depth > file_scope_depth; --depth) {
    const a_scope_stack_entry& entry = scope_stack[depth];
    // The scopes further out belong to the place that led to the instantiation, and they lend it
    // no rights.
    if (entry.kind == sck_instantiation) return false;
    if (entry.kind == sck_class_struct_union && test(entry.type)) return true;
    if (entry.kind == sck_function && test(entry.routine)) return true;
  }
  return false;
}

// Whether one of the open scopes may use what the class keeps to itself. What is protected is there for the
// friends of derived classes, too, who are looked for last, as there may be many.
bool has_access_to_class(const a_type* owner, an_access access) {
  if (access == an_access::as_public) return true;
  const auto has_access = [=](const auto* user) { return is_member_or_friend(user, owner, access); };
  if (any_user(has_access)) return true;
  return access == an_access::as_protected &&
         any_user([=](const auto* user) { return is_friend_of_derived(user, owner); });
}

// What a class makes of a member of its base.
an_access inherited_access(an_access member, an_access base) {
  // Relies on the enumerators being ordered from public to inaccessible. A public member of a
  // protected base becomes protected, and a protected one of a private base becomes private. A
  // private member is inaccessible in the derived class whatever the base's access is.
  if (member >= an_access::as_private || base == an_access::as_inaccessible)
    return an_access::as_inaccessible;
  return std::max(member, base);
}

// A member as the classes see it that inherit it.
class an_inherited_member {
 public:
  explicit an_inherited_member(const a_symbol* member)
      : member_(member), owner_(member->member_of->assoc_type), own_access_(member->access) {}
  // The class's own name, which is a member of it, too.
  explicit an_inherited_member(const a_type* type)
      : member_(type->source_corresp.symbol), owner_(type), own_access_(an_access::as_public) {}

  // The best that a way to the member leaves; as_inaccessible also for a class that doesn't have it.
  an_access access_in(const a_type* type) {
    if (type == owner_) return own_access_;
    // A using-declaration in the class overrides what the bases would give: `using B::f;` in a
    // public section makes f public even if B is a private base.
    if (const a_symbol* brought = brought_by_using(type)) return brought->access;
    // The results are kept per class, so a base shared by several paths is worked out once.
    const auto [entry, is_new] = access_.try_emplace(type, an_access::as_inaccessible);
    if (!is_new) return entry->second;
    check_stack();
    an_access best = an_access::as_inaccessible;
    // The smallest value is the most permissive. If one path leaves the member private and another
    // leaves it public, the result is public.
    for (const a_base_class* base : each(type->class_type_supplement->base_classes))
      best = std::min(best, inherited_access(access_in(base->type), base->access));
    // Looked up again because the recursive calls may have added entries, and a rehash invalidates
    // the iterator held in entry.
    return access_[type] = best;
  }

  // Whether what is being scanned may use the member by way of the class.
  bool is_accessible_in(const a_type* type) {
    const an_access access = access_in(type);
    if (access != an_access::as_inaccessible && has_access_to_class(type, access)) return true;
    // The class itself declares the member or brings it in, so its bases offer no other way.
    if (type == owner_ || brought_by_using(type)) return false;
    // A class seen before has already failed by another path. The set is never emptied, so one
    // object should answer this for only one starting class, and only once.
    if (!visited_.insert(type).second) return false;
    for (const a_base_class* base : each(type->class_type_supplement->base_classes)) {
      const bool has_member = base->type == owner_ || is_derived_from(base->type, owner_);
      // The member may be usable as one of the base even if the derived class hides it. In a
      // member function of B, a private B::x named by way of a publicly derived D is inaccessible
      // in D, but the step to B is allowed and B may use it.
      if (has_member && has_access_to(*base) && is_accessible_in(base->type)) return true;
    }
    return false;
  }

 private:
  const a_symbol* brought_by_using(const a_type* type) const {
    a_symbol* own = find_in_member_table(type->assoc_scope, member_->header);
    if (!own) return nullptr;
    const a_template_instance* instance = instance_with_symbol(*member_);
    // A projection refers to the template and not to its instances, so an instance is traced back
    // to its template before comparing.
    const a_symbol* declared = instance ? instance->templ->symbol : member_;
    return find_overload(own, [=](const a_symbol* found) {
      return found->kind == sk_projection && found->projected == declared;
    });
  }

  const a_symbol* const member_;
  const a_type* const owner_;
  const an_access own_access_;
  std::unordered_map<const a_type*, an_access> access_;
  std::unordered_set<const a_type*> visited_;
};

bool is_member_of_class(const a_symbol* symbol) {
  return symbol->member_of && symbol->member_of->kind == sck_class_struct_union;
}

// Whether the symbol is that of a class from which the other one is derived.
bool names_base(const a_symbol* symbol, const a_type* derived) {
  return derived && symbol->is_tag() && symbol->type && is_derived_from(derived, symbol->type);
}

bool is_constructor_or_destructor(const a_symbol* member) {
  if (member->kind != sk_routine || !member->function) return false;
  return member->function->special_kind == sfk_constructor ||
         member->function->special_kind == sfk_destructor;
}

// The class by way of which the member is being named.
const a_type* named_in(const a_symbol* member) {
  const a_type* owner = member->member_of->assoc_type;
  // Constructors and destructors aren't inherited, so they are judged in their own class even when
  // a derived class is the naming one.
  if (is_constructor_or_destructor(member)) return owner;
  return naming_class && naming_class->assoc_scope && is_derived_from(naming_class, owner)
             ? f_skip_typerefs(naming_class)
             : owner;
}

}  // namespace

void note_befriending_class(const a_type* type) {
  // A class that isn't noted here is passed over by is_friend_of_derived, whatever friends it has.
  run_state<the_befriending_classes>().types.push_back(type);
}

const a_type* class_naming(const a_symbol* member, const a_locator& name) {
  const a_type* owner =
      is_cplusplus() && is_member_of_class(member) ? member->member_of->assoc_type : nullptr;
  if (!owner && !(is_cplusplus() && member->is_tag())) return nullptr;
  if (is_qualified(name)) return name.qualified->class_type;
  // Visits the open scopes with members from the inside out. The next search starts one entry
  // below the scope just seen, which would otherwise be found again, and depth 0 ends the walk.
  for (int depth = innermost_scope().member_scope_depth; depth;
       depth = scope_stack[depth - 1].member_scope_depth) {
    const a_type* type = scope_stack[depth].type;
    if (scope_stack[depth].kind != sck_class_struct_union) continue;
    if (names_base(member, type) || (owner && (type == owner || is_derived_from(type, owner)))) return type;
  }
  return owner;
}

bool has_access_to(const a_symbol* member) {
  return !is_member_of_class(member) || has_access_to_class(member->member_of->assoc_type, member->access);
}

bool has_access_to(const a_base_class& base) { return has_access_to_class(base.derived_class, base.access); }

bool has_access_to_base(const a_type* derived, const a_type* base) {
  // Treats the base's own name as a public member of it, so only the access of the inheritance
  // steps counts.
  return an_inherited_member(base).is_accessible_in(derived);
}

static bool is_special_function(const a_symbol* member) {
  if (member->kind != sk_routine || !member->function) return false;
  // sfk_operator is left out as too general, and assignment is then picked out by its name.
  return (member->function->special_kind != sfk_none && member->function->special_kind != sfk_operator) ||
         member->header->text() == "operator=";
}

void report_inaccessible(const a_symbol* member, a_source_position position) {
  if (is_access_ignored) return;
  if (is_cfront() && (member->kind == sk_type || member->is_tag()))
    pos_diagnostic(ec_no_access_to_type_cfront_mode, position, member);
  else
    pos_diagnostic(is_special_function(member) ? ec_inaccessible_special_function : ec_no_access_to_name,
                   position, member);
}

void check_access(const a_symbol* member, a_source_position position) {
  // A base class may be named that isn't a member of any class. It is then checked through its own
  // name, which derived classes inherit.
  const bool is_base = names_base(member, naming_class);
  if (!is_base && !is_member_of_class(member)) return;
  const a_type* named_class = is_base ? naming_class : named_in(member);
  if (delayed_access_check) {
    // The naming class is stored too, because naming_class may have changed by the time the
    // reference is checked.
    delayed_access_check->references_.push_back({member, named_class, position});
    return;
  }
  an_inherited_member inherited = is_base ? an_inherited_member(member->type) : an_inherited_member(member);
  if (!inherited.is_accessible_in(named_class)) report_inaccessible(member, position);
}

void check_protected_access(const a_symbol* member, const a_type* object_class, a_source_position position) {
  if (is_access_ignored || !is_member_of_class(member)) return;
  const a_type* owner = member->member_of->assoc_type;
  if (object_class != owner && !is_derived_from(object_class, owner)) return;
  an_inherited_member inherited(member);
  // Only a member that is protected in the object's class and otherwise usable concerns this
  // check. One that can't be used at all is left to check_access.
  if (inherited.access_in(object_class) != an_access::as_protected ||
      !inherited.is_accessible_in(object_class))
    return;
  // Some class between the object's and the owner must count the user as its member or friend.
  // With D and E both derived from B, code in D may use B's protected member on a D but not on an
  // E, since neither E nor B grants D private access.
  for (const a_type* each_class : class_and_bases(object_class))
    if ((each_class == owner || is_derived_from(each_class, owner)) &&
        has_access_to_class(each_class, an_access::as_private))
      return;
  pos_diagnostic(ec_protected_access_problem, position, member, object_class);
}

void check_object_access(const a_symbol* function, const a_type* type, a_source_position position) {
  if (function->access != an_access::as_protected) return;
  const a_type* object_class = f_skip_typerefs(skip_array_types(type));
  check_protected_access(
      function, naming_class && is_derived_from(naming_class, object_class) ? naming_class : object_class,
      position);
}

// Checks nest: each one remembers the one it displaces and stop() puts that back, so they have to
// be stopped innermost first.
a_delayed_access_check::a_delayed_access_check() : outer_(delayed_access_check) {
  delayed_access_check = this;
}

void a_delayed_access_check::stop() {
  // Guarded by is_active_, so a second call can't reinstate outer_ over a check that was begun
  // since.
  if (is_active_) delayed_access_check = outer_;
  is_active_ = false;
}

// Call this after stop(), or check_access would append to the list being walked. If an outer check
// is active by then, the references pass to it and aren't judged yet.
void a_delayed_access_check::perform() const {
  for (const a_reference& reference : references_) {
    const a_scoped_value naming(naming_class, reference.named_in);
    check_access(reference.member, reference.position);
  }
}

}  // namespace fe
