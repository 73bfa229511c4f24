// Compares types in which the parameters stand for themselves.
#include "frontend/templates/definitions_on_trial.h"

#include <algorithm>
#include <cstring>
#include <unordered_map>
#include <vector>

#include "frontend/host/memory.h"
#include "frontend/il/make_types.h"
#include "frontend/symbols/scope_stack.h"
#include "frontend/templates/arguments.h"
#include "frontend/templates/member_patterns.h"
#include "frontend/templates/scopes.h"
#include "frontend/types/compare.h"
#include "frontend/types/predicates.h"

namespace fe {
namespace {

// Maps a member to the later overloads noted for it, in the order in which they were noted.
// `member_with_defined_type` chooses among them.
struct the_hidden_overloads {
  std::unordered_map<const a_symbol*, std::vector<a_symbol*>> by_earlier;
};

bool is_on_trial(const a_scope* scope) {
  const a_template_instance* instance = instance_around(scope);
  return instance && instance->is_trial;
}

// What only an instance knows, as `typename T::type`, and what belongs to the class on trial.
bool may_be_any_type(const a_type& type) {
  // A parameter of depth 0 and a pack count as open. Other parameters stay themselves and are
  // compared by name in `surely_differ`.
  if (type.kind == tk_template_param)
    return type.template_param->coordinates.depth == 0 || type.template_param->is_pack;
  return is_error_type(&type) || is_on_trial(type.source_corresp.parent_scope) ||
         (is_class_struct_union_type(&type) && is_on_trial(type.assoc_scope));
}

const a_template_instance* instance_with_type(const a_type& type) {
  return is_class_struct_union_type(&type) ? type.class_type_supplement->instance : nullptr;
}

bool surely_differ(const a_type* a, const a_type* b);

bool arguments_surely_differ(const a_template_instance& a, const a_template_instance& b) {
  // A template parameter may turn out to be the other template, so only two real templates differ
  // for sure.
  if (!means_same_template(*a.templ, *b.templ))
    return a.templ->kind != templk_template_param && b.templ->kind != templk_template_param;
  for (size_t i = 0; i < std::min(a.arguments.count, b.arguments.count); ++i) {
    const a_template_arg &of_a = a.arguments[i], &of_b = b.arguments[i];
    // From a pack on, places no longer correspond, so nothing further can be sure. Arguments that
    // aren't types are never taken as a difference.
    if (of_a.is_pack || of_b.is_pack || of_a.is_expansion || of_b.is_expansion) return false;
    if (of_a.kind == tpk_type && of_b.kind == tpk_type && surely_differ(of_a.type, of_b.type)) return true;
  }
  return false;
}

bool parameters_surely_differ(const a_type& a, const a_type& b) {
  const a_param_type* of_b = routine_type_info(&b)->param_type_list;
  for (const a_param_type* of_a : each(routine_type_info(&a)->param_type_list)) {
    if (!of_b) return false;
    // Outer qualifiers of a parameter aren't part of the function's type: `void f(const int)`
    // defines `void f(int)`.
    if (surely_differ(make_unqualified_type(of_a->type), make_unqualified_type(of_b->type))) return true;
    of_b = of_b->next;
  }
  return false;
}

// Whether no arguments could make the two the same.
bool surely_differ(const a_type* a, const a_type* b) {
  check_stack();
  // Read before the typerefs are skipped, since the type behind them may not show the qualifiers
  // any more.
  const bool are_qualified_alike = f_get_type_qualifiers(a) == f_get_type_qualifiers(b);
  a = f_skip_typerefs(a);
  b = f_skip_typerefs(b);
  // Has to come before kinds and qualifiers are compared: `T` and `const int*` differ in both, yet
  // T may become just that.
  if (may_be_any_type(*a) || may_be_any_type(*b)) return false;
  if (a->kind != b->kind || !are_qualified_alike) return true;
  // Compared by text and not by address, as a declaration and its definition each declare their
  // own parameters.
  if (a->kind == tk_template_param) return std::strcmp(a->template_param->text, b->template_param->text) != 0;
  const a_template_instance *instance_a = instance_with_type(*a), *instance_b = instance_with_type(*b);
  if (instance_a && instance_b) return arguments_surely_differ(*instance_a, *instance_b);
  const a_type *part_of_a = f_underlying_type_of_derived_type(a),
               *part_of_b = f_underlying_type_of_derived_type(b);
  if (!part_of_a) return !f_identical_types(a, b);
  return is_reference_type(a) != is_reference_type(b) ||
         (is_function_type(a) && parameters_surely_differ(*a, *b)) || surely_differ(part_of_a, part_of_b);
}

}  // namespace

void note_overload_on_trial(const a_symbol* earlier, a_symbol* hidden) {
  run_state<the_hidden_overloads>().by_earlier[earlier].push_back(hidden);
}

bool has_overloads_on_trial(const a_symbol* member) {
  return run_state<the_hidden_overloads>().by_earlier.count(member);
}

bool defines_member_on_trial() {
  const a_template_instance* instance = innermost_scope().instance;
  const a_template_text* text = innermost_scope().template_text;
  return instance && instance->is_trial && text && text != &instance->source->definition;
}

// Takes the first candidate without a definition whose type may agree. If all that may agree are
// defined, it is the first of them; if all surely differ, null. Where the type of the definition
// isn't known, no candidate is ruled out.
a_symbol* member_with_defined_type(a_symbol* member) {
  if (!defines_member_on_trial()) return member;
  const a_type* defined = type_in_definition(*innermost_scope().instance, *innermost_scope().template_text);
  std::vector<a_symbol*> members{member};
  if (has_overloads_on_trial(member)) {
    // The entry is known to exist here, so the lookup doesn't add an empty one.
    const std::vector<a_symbol*>& hidden = run_state<the_hidden_overloads>().by_earlier[member];
    members.insert(members.end(), hidden.begin(), hidden.end());
  }
  a_symbol* suitable = nullptr;
  for (a_symbol* candidate : members) {
    // With a defined `member` and two undefined overloads that may all agree, `member` is taken
    // first, the next one replaces it, and the loop stops there.
    if (suitable && candidate->defined) continue;
    const a_type* declared = defined ? type_in_class_template(*candidate) : nullptr;
    if (declared && surely_differ(declared, defined)) continue;
    suitable = candidate;
    if (!candidate->defined) break;
  }
  return suitable;
}

}  // namespace fe
