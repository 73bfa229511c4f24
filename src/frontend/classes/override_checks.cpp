#include "frontend/classes/override_checks.h"

#include <set>
#include <vector>

#include "frontend/classes/object_spaces.h"
#include "frontend/classes/virtual_functions.h"
#include "frontend/decl/attributes.h"
#include "frontend/diag/diagnostics.h"
#include "frontend/il/entity_lists.h"
#include "frontend/symbols/base_classes.h"
#include "frontend/symbols/members.h"
#include "frontend/symbols/scope_stack.h"
#include "frontend/symbols/symbol_table.h"

namespace fe {
namespace {

const an_attribute* attribute_of(const a_symbol* member, an_attribute_kind kind) {
  const a_source_correspondence* entity = source_corresp_entry_for_symbol(member);
  return entity ? f_find_attribute(kind, entity->attributes) : nullptr;
}

// ---- the attributes ----

// The class's own members, each function of a set for itself.
std::vector<const a_symbol*> members_of_innermost_class() {
  std::vector<const a_symbol*> members;
  for (a_symbol* symbol = innermost_scope().symbols; symbol; symbol = symbol->next_in_scope) {
    if (symbol->is_injected_class_name || is_unnamed_symbol(symbol)) continue;
    for_each_overload(symbol, [&](const a_symbol* member) { members.push_back(member); });
  }
  return members;
}

const a_symbol* hidden_member(const a_type* class_type, const a_symbol* own) {
  for (const a_base_class* base : each(class_type->class_type_supplement->base_classes))
    if (const a_symbol* found =
            find_class_member(base->type->assoc_scope, own->header, sought_like(own)).symbol)
      return found;
  return nullptr;
}

// The using-declaration that names it after all.
const a_symbol* projection_of(const a_symbol* hidden, const std::vector<const a_symbol*>& members) {
  for (const a_symbol* member : members)
    if (member->kind == sk_projection && member->projected == hidden) return member;
  return nullptr;
}

void check_hiding_member(const a_type* class_type, const a_symbol* member,
                         const std::vector<const a_symbol*>& members) {
  const a_symbol* hidden = hidden_member(class_type, member);
  const a_symbol* projection = hidden ? projection_of(hidden, members) : nullptr;
  if (const an_attribute* hiding = attribute_of(member, ak_hiding)) {
    if (!hidden) pos_diagnostic(ec_hiding_attr_on_nonhiding_member, hiding->position);
    if (projection) pos_diagnostic(ec_hiding_attr_on_unhidden_member, hiding->position, projection->position);
    return;
  }
  const bool overrides =
      member->kind == sk_routine && member->function && member->function->overrides_base_member;
  const bool is_checked = f_find_attribute(ak_base_check, class_type->source_corresp.attributes);
  if (is_checked && hidden && !projection && !overrides && !attribute_of(member, ak_override))
    pos_diagnostic(ec_hiding_attr_required, member->position,
                   hidden->kind == sk_overloaded_function ? hidden->overloads : hidden);
}

// ---- virtual functions ----

template <class Visit>
void for_each_virtual_function(const a_type* class_type, Visit visit) {
  for (a_symbol* function = class_type->class_type_supplement->virtual_functions; function;
       function = function->function->next_virtual_function)
    visit(function);
}

bool is_projection(const a_symbol* member) { return member->kind == sk_projection; }
bool says_hiding(const a_symbol* member) { return attribute_of(member, ak_hiding); }

void warn_about_hidden_functions(a_symbol* own, const a_symbol* function) {
  for_each_overload(own, [&](a_symbol* member) {
    const bool is_ordinary = member->kind == sk_routine && !member->function->is_static_member;
    if (is_ordinary && !member->function->is_generated)
      pos_diagnostic(ec_virtual_function_decl_hidden, member->position, member, function);
  });
}

// Of the base's functions with one name, which the class declares, too.
void check_overrides_of_name(const a_type* class_type, const a_type* base, a_symbol* own,
                             const a_symbol* function) {
  int count = 0, overridden = 0;
  for_each_virtual_function(base, [&](const a_symbol* other) {
    if (other->header != function->header) return;
    ++count;
    if (own_override(class_type, other)) ++overridden;
  });
  if (overridden == count) return;
  if (overridden == 0) return warn_about_hidden_functions(own, function);
  if (find_overload(own, says_hiding)) return;
  const bool is_checked = f_find_attribute(ak_base_check, class_type->source_corresp.attributes);
  pos_diagnostic(is_checked ? es_error : es_warning, ec_partial_override,
                 class_type->source_corresp.decl_position, function, class_type->source_corresp.symbol);
}

}  // namespace

void check_hiding_attributes() {
  const a_type* class_type = innermost_scope().type;
  const std::vector<const a_symbol*> members = members_of_innermost_class();
  for (const a_symbol* member : members)
    if (!is_projection(member)) check_hiding_member(class_type, member, members);
}

void check_hiding_and_partial_overrides(const a_type* class_type) {
  std::set<const a_symbol_header*> known;
  for (const a_type* base : class_and_bases(class_type)) {
    if (base == class_type) continue;
    for_each_virtual_function(base, [&](const a_symbol* function) {
      a_symbol* own = find_in_member_table(class_type->assoc_scope, function->header);
      if (function->function->special_kind == sfk_destructor || !own ||
          !known.insert(function->header).second)
        return;
      if (own->is_function() && !find_overload(own, is_projection))
        check_overrides_of_name(class_type, base, own, function);
    });
  }
}

}  // namespace fe
