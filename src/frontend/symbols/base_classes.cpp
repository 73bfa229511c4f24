// Walks the graph that the lists of direct bases make.
#include "frontend/symbols/base_classes.h"

#include <algorithm>
#include <unordered_map>
#include <unordered_set>

#include "frontend/classes/class_parts.h"
#include "frontend/classes/object_spaces.h"
#include "frontend/classes/virtual_functions.h"
#include "frontend/driver/settings.h"
#include "frontend/host/memory.h"
#include "frontend/il/make_types.h"
#include "frontend/symbols/correspondence.h"
#include "frontend/symbols/members.h"
#include "frontend/symbols/translation_units.h"
#include "frontend/symbols/using_directives.h"
#include "frontend/templates/template.h"
#include "frontend/types/predicates.h"

namespace fe {
namespace {

// Answers questions about the graph of bases: whether one class derives from another, by which
// steps, and which member a name means. is_derived_from and find_base_path rest on a_way_counter,
// which remembers the count for each class it has passed. find_class_member runs an
// a_member_search, which goes from base to base, or over the parts of a whole object once virtual
// bases are involved. What they remember lives only as long as one question, so a class completed
// later isn't judged by old results.
const a_base_class* direct_bases_of(const a_type* type) {
  return type->class_type_supplement ? type->class_type_supplement->base_classes : nullptr;
}

// Several sources may declare one class.
bool is_same_class(const a_type* a, const a_type* b) {
  // Equal pointers settle most of it cheaply; the other test is needed only with several sources,
  // and may itself make two types one.
  return a == b || (translation_units && are_corresponding_types(*a, *b));
}

// Counts the ways from a class to its base, up to 2.
class a_way_counter {
 public:
  explicit a_way_counter(const a_type* base) : base_(base) {}

  // Adds up the ways of the direct bases. If D has the bases B and C, and both have A, then B and
  // C give 1 each and D gives 2. A class that doesn't lead to the base keeps 0.
  int ways_from(const a_type* type) {
    if (is_same_class(type, base_)) return 1;
    const auto [entry, is_new] = ways_.try_emplace(type, 0);
    if (!is_new) return entry->second;
    check_stack();
    int ways = 0;
    for (const a_base_class* direct : each(direct_bases_of(type))) ways += ways_from(direct->type);
    // Stored by key and not through `entry`, as the recursion may have made the map rehash, which
    // invalidates iterators. The cap keeps stacked diamonds, which double the count at each level,
    // from overflowing.
    return ways_[type] = std::min(ways, 2);
  }

 private:
  const a_type* const base_;
  std::unordered_map<const a_type*, int> ways_;
};

// Several ways may lead to one virtual base.
size_t count_parts(const a_type* type, const a_type* base) {
  // Counts objects, not ways: where B and C share a virtual A, two ways lead to A but there is one
  // part.
  const a_class_parts object(type);
  return std::count_if(object.parts().begin(), object.parts().end(),
                       [=](const a_class_part& part) { return is_same_class(part.type, base); });
}

// What has no object is the same in whatever part of one it is found.
bool belongs_to_object(a_symbol* member) {
  // Static data, types and enumerators don't belong to an object. One nonstatic function or
  // template among the overloads is enough to make the whole set belong to one.
  if (member->kind == sk_field || member->kind == sk_function_template) return true;
  return member->is_function() && find_overload(member, [](a_symbol* function) {
           function = skip_projection(function);
           return function->kind == sk_function_template || is_nonstatic_member_function(function);
         });
}

class a_member_search {
 public:
  a_member_search(const a_symbol_header* header, a_sought sought) : header_(header), sought_(sought) {}

  a_found_name find_in(const a_scope* scope, bool skips_dependent_bases = false) {
    if (a_symbol* own = own_member(scope)) return {own};
    const a_found_name inherited = find_in_bases(scope, skips_dependent_bases);
    // In `struct X : other::X`, X is the class itself, which the scope around it has.
    const a_symbol* class_name = scope->assoc_type->source_corresp.symbol;
    // The empty result leaves the name unfound in the class, so that it isn't taken for the type
    // which the base brings.
    const bool is_hidden = inherited.symbol && class_name && class_name->header == header_ &&
                           (inherited.symbol->is_tag() || inherited.symbol->kind == sk_type);
    return is_hidden && settings.class_name_injection_enabled ? a_found_name{} : inherited;
  }

 private:
  a_found_name find_in_bases(const a_scope* scope, bool skips_dependent_bases) {
    const a_base_class* bases = direct_bases_of(scope->assoc_type);
    if (!bases) return {};
    // Going base by base would meet a shared virtual base on several ways and couldn't tell that a
    // class on another way hides its member.
    if (has_virtual_bases(scope->assoc_type)) return find_in_parts(a_class_parts(scope->assoc_type));
    const auto [entry, is_new] = found_.try_emplace(scope);
    if (!is_new) return entry->second;
    check_stack();
    a_found_name result;
    for (const a_base_class* direct : each(bases))
      if (direct->type->assoc_scope && !(skips_dependent_bases && direct->is_dependent))
        join(result, find_in_base(*direct->type));
    // Stored by key, because the recursion may have invalidated `entry`. An empty result is
    // remembered too.
    return found_[scope] = result;
  }

  a_symbol* own_member(const a_scope* scope) const {
    a_symbol* member = sought_ == a_sought::tag ? nullptr : find_in_member_table(scope, header_);
    // The second look is made for a tag, or when the first gives nothing or a member of a kind
    // that isn't sought.
    if (!member || !is_sought(member, sought_)) member = find_in_member_table(scope, header_, true);
    return member && is_sought(member, sought_) ? skip_projection(member) : nullptr;
  }

  // A member hides those of the bases of its class, whatever other ways lead to them.
  a_found_name find_in_parts(const a_class_parts& object) const {
    std::vector<std::pair<int, a_symbol*>> found;
    // Part 0 is the class itself, whose own members find_in has already tried.
    for (int part = 1; part < int(object.parts().size()); ++part) {
      if (a_symbol* member = member_or_name_of(*object.parts()[part].type)) found.emplace_back(part, member);
    }
    a_found_name result;
    for (const auto& [part, member] : found) {
      // A part's member is hidden if another part with such a member contains it. Say B and C
      // share a virtual A, and both A and B have x: the part of B contains that of A, so B's x
      // alone remains.
      const bool is_hidden = std::any_of(found.begin(), found.end(), [&, place = part](const auto& other) {
        return other.first != place && object.contains(other.first, place);
      });
      if (!is_hidden) join(result, {member});
    }
    return result;
  }

  // A base's name is also a member of it, which another member hides.
  a_symbol* member_or_name_of(const a_type& base) const {
    if (a_symbol* member = own_member(base.assoc_scope)) return member;
    a_symbol* name = base.source_corresp.symbol;
    return settings.class_name_injection_enabled && name && name->header == header_ ? name : nullptr;
  }

  a_found_name find_in_base(const a_type& base) {
    a_symbol* own = member_or_name_of(base);
    return own ? a_found_name{own} : find_in(base.assoc_scope);
  }

  static void join(a_found_name& result, const a_found_name& other) {
    if (!other.symbol) return;
    if (!result.symbol) {
      result = other;
      return;
    }
    // With A twice in an object, an enumerator of A is the same by either way, but a field of A
    // would be in two places and is ambiguous.
    const bool is_same = names_same_entity(result.symbol, other.symbol) && !belongs_to_object(other.symbol);
    if (is_same && !other.is_ambiguous) return;
    const auto names_template = [](const a_found_name& found) {
      return template_of(*found.symbol) && (!found.is_ambiguous || found.is_of_several_instances);
    };
    // Bases B<int> and B<char> make the name B ambiguous as a class, though it still means the
    // template B. This must be worked out before is_ambiguous is set below, since names_template
    // reads the old value.
    result.is_of_several_instances = names_template(result) && names_template(other) &&
                                     template_of(*result.symbol) == template_of(*other.symbol);
    result.is_ambiguous = true;
  }

  // That of an instance's name, or null.
  static const a_template* template_of(const a_symbol& name) {
    const a_class_type_supplement* supplement = name.is_tag() ? name.type->class_type_supplement : nullptr;
    return supplement && supplement->instance ? supplement->instance->templ : nullptr;
  }

  const a_symbol_header* const header_;
  const a_sought sought_;
  std::unordered_map<const a_scope*, a_found_name> found_;
};

}  // namespace

std::vector<const a_type*> class_and_bases(const a_type* type) {
  std::vector<const a_type*> classes{f_skip_typerefs(type)};
  std::unordered_set<const a_type*> seen;
  // The list is its own queue, so nearer bases come first: D, then its bases B and C, then B's
  // base A. An index is used because push_back may move the elements.
  for (size_t next = 0; next < classes.size(); ++next)
    for (const a_base_class* direct : each(direct_bases_of(classes[next])))
      if (seen.insert(direct->type).second) classes.push_back(direct->type);
  return classes;
}

bool is_derived_from(const a_type* type, const a_type* base) {
  if (!is_class_struct_union_type(type) || !is_class_struct_union_type(base)) return false;
  type = f_skip_typerefs(type);
  base = f_skip_typerefs(base);
  // An instance not yet completed has no bases to show, so this must come before they are read.
  if (type->incomplete) complete_class_if_possible(const_cast<a_type*>(type));
  if (is_same_class(type, base) || !direct_bases_of(type)) return false;
  return a_way_counter(base).ways_from(type) > 0;
}

a_base_path find_base_path(const a_type* type, const a_type* base) {
  a_base_path path;
  if (!is_derived_from(type, base)) return path;
  type = f_skip_typerefs(type);
  base = f_skip_typerefs(base);
  a_way_counter counter(base);
  // Two ways alone don't make it ambiguous, as they may meet in one virtual base. The parts are
  // counted only when there are two ways.
  path.is_ambiguous = counter.ways_from(type) > 1 && count_parts(type, base) > 1;
  if (path.is_ambiguous)
    for (const a_base_class* direct : each(direct_bases_of(type)))
      if (is_same_class(direct->type, base)) return path.steps.push_back(direct), path;
  // Takes the first direct base that still leads to the goal. is_derived_from has shown that there
  // is a way, so the inner loop finds one before the list ends.
  while (!is_same_class(type, base)) {
    const a_base_class* direct = direct_bases_of(type);
    while (counter.ways_from(direct->type) == 0) direct = direct->next;
    path.steps.push_back(direct);
    type = direct->type;
  }
  return path;
}

bool has_virtual_step(const a_base_path& path) {
  return std::any_of(path.steps.begin(), path.steps.end(),
                     [](const a_base_class* step) { return step->is_virtual; });
}

a_found_name find_class_member(const a_scope* scope, const a_symbol_header* header, a_sought sought,
                               bool skips_dependent_bases) {
  return a_member_search(header, sought).find_in(scope, skips_dependent_bases);
}

}  // namespace fe
