// What has to agree is a row with a property, and with when it may differ all the same. Properties that
// follow from others, as the size of a class from its members, are compared only where those agree: one
// difference is one error.
#include "frontend/symbols/correspondence_checks.h"

#include <algorithm>
#include <cstring>
#include <set>
#include <string>
#include <tuple>
#include <unordered_map>
#include <vector>

#include "frontend/classes/object_spaces.h"
#include "frontend/classes/pending_bodies.h"
#include "frontend/decl/attributes.h"
#include "frontend/diag/diagnostics.h"
#include "frontend/driver/settings.h"
#include "frontend/host/memory.h"
#include "frontend/il/constants.h"
#include "frontend/il/entity_lists.h"
#include "frontend/lex/positions.h"
#include "frontend/symbols/correspondence.h"
#include "frontend/symbols/scope_stack.h"
#include "frontend/symbols/symbol_table.h"
#include "frontend/symbols/translation_units.h"
#include "frontend/templates/parameters.h"
#include "frontend/templates/template.h"
#include "frontend/types/compare.h"
#include "frontend/types/layout.h"
#include "frontend/types/predicates.h"

namespace fe {
namespace {

// One row of a comparison table. `same` tests the property. `may_differ` is asked only when `same`
// has failed, so the functions used there can rely on the two values being different. A row
// without it tolerates no difference.
template <class Entity>
struct a_property {
  bool (*same)(const Entity&, const Entity&);
  bool (*may_differ)(const Entity&, const Entity&) = nullptr;
};

// Serves as the `same` of a row for a plain data member, with the member pointer as template
// argument, so that such a row needs no function of its own.
template <auto field, class Entity>
bool same(const Entity& a, const Entity& b) {
  return a.*field == b.*field;
}

// Stops at the first row that fails and doesn't tell which one it was. The caller therefore issues
// one error for the entity, however many rows would fail.
template <class Entity, size_t count>
bool agree(const a_property<Entity> (&properties)[count], const Entity& a, const Entity& b) {
  return std::all_of(std::begin(properties), std::end(properties), [&](const a_property<Entity>& property) {
    return property.same(a, b) || (property.may_differ && property.may_differ(a, b));
  });
}

// Entries are paired by position, so a different order counts as a difference.
template <class Entry, class Same>
bool same_lists(const Entry* a, const Entry* b, Same same_entries) {
  for (; a && b; a = a->next, b = b->next)
    if (!same_entries(*a, *b)) return false;
  // Equal only if both lists ended together, as both pointers are null then. With lists of two and
  // three entries the loop ends with `a` null and `b` at the third, which gives false.
  return a == b;
}

// Compares what is written, not where: positions of the tokens play no part.
bool same_tokens(const a_token_span& a, const a_token_span& b) {
  // The lengths have to be compared first. std::equal gets no end for the second range and would
  // read past it if that one were shorter.
  return a.end - a.first == b.end - b.first &&
         std::equal(a.tokens->begin() + a.first, a.tokens->begin() + a.end, b.tokens->begin() + b.first,
                    [](const a_cached_token& x, const a_cached_token& y) {
                      return x.kind == y.kind && x.text == y.text;
                    });
}

// Access is kept in the symbol, not in the entity. If just one of the two has a symbol they count
// as different, and if neither has one, as the same.
template <class Entity>
bool same_access(const Entity& a, const Entity& b) {
  const a_symbol* symbol = a.source_corresp.symbol;
  const a_symbol* other = b.source_corresp.symbol;
  return symbol && other ? symbol->access == other->access : symbol == other;
}

// Asks only whether each name is external or not. Two linkages that are both something other than
// nlk_external pass as equal.
template <class Entity>
bool same_language_linkage(const Entity& a, const Entity& b) {
  return (a.source_corresp.name_linkage == nlk_external) == (b.source_corresp.name_linkage == nlk_external);
}

template <class Entity>
bool compatible_types(const Entity& a, const Entity& b) {
  return f_types_are_compatible(a.type, b.type);
}

// ---- reports ----

void report(const a_symbol& entity, a_source_position other, an_error_code message_for_one_file,
            an_error_code message) {
  // The error goes to the place of `entity`. The other declaration is only mentioned in it, so the
  // order of the arguments decides where the user is sent.
  const a_source_position position = entity.position;
  const a_source_file* file = conv_seq_to_file_and_line(position.seq).file;
  const a_source_file* other_file = conv_seq_to_file_and_line(other.seq).file;
  const bool is_one_file = file && other_file && std::strcmp(file->file_name, other_file->file_name) == 0;
  // Has to come before the lookup below, because the message is part of the key.
  if (is_one_file) message = message_for_one_file;
  // Kept across calls. Entities that share one position, as several made from the same piece of
  // source text, give one error for each message instead of one per entity.
  auto& reported = run_state<std::set<std::tuple<an_error_code, a_seq_number, a_column_number>>>();
  if (!reported.emplace(message, position.seq, position.column).second) return;

  // No secondary unit at that position means that the other declaration belongs to the first
  // source, hence the fallback to `translation_units` below.
  const a_translation_unit* unit = secondary_translation_unit_at(other);
  // Both declarations stand in one file, as with a header that two sources include. Pointing to
  // the other position would show the same file again, so the message names the source instead.
  if (is_one_file)
    return pos_diagnostic(message, position, &entity, (unit ? unit : translation_units)->source_name);
  a_diagnostic diagnostic(message, position, {&entity});
  diagnostic.add_diag_info(ec_corresp_decl_at, {other});
  diagnostic.issue();
}

// In contrast to a mismatch, the two may agree in everything here. What is wrong is that both are
// definitions.
void report_second_definition(const a_symbol& entity, const a_symbol& other) {
  report(entity, other.position, ec_entity_defined_in_other_trans_unit, ec_entity_defined_twice);
}

// ---- attributes ----

constexpr an_attribute_kind attributes_that_may_be_missing[] = {ak_constructor, ak_destructor};
// These are skipped altogether: neither their absence nor different arguments matter. Those in the
// list above may be absent on one side, but if both sides have them, their arguments must agree.
constexpr an_attribute_kind attributes_that_may_differ[] = {
    ak_aligned,  ak_deprecated, ak_flatten,     ak_format_arg, ak_mode,
    ak_nocommon, ak_noinline,   ak_noreturn,    ak_nothrow,    ak_unused,
    ak_used,     ak_volatile,   ak_vector_size, ak_weak,       ak_weakref};

template <size_t count>
bool is_among(an_attribute_kind kind, const an_attribute_kind (&kinds)[count]) {
  return std::find(std::begin(kinds), std::end(kinds), kind) != std::end(kinds);
}

// The kinds are compared first, so each later test looks at the part that this kind uses in both
// arguments. Arguments of other kinds agree if their kinds do.
bool same_arguments(const an_attribute& a, const an_attribute& b) {
  return same_lists(a.arguments, b.arguments, [](const an_attribute_arg& x, const an_attribute_arg& y) {
    return x.kind == y.kind && (x.kind != aak_token || std::strcmp(x.token, y.token) == 0) &&
           (x.kind != aak_constant || eq_constants(*x.constant, *y.constant)) &&
           (x.kind != aak_type || f_identical_types(x.type, y.type));
  });
}

// Checks one direction only: what `attributes` has must be in `others`. It issues the error itself
// and stops at the first one, so a caller that gets false must not report again.
bool others_have_attributes(const an_attribute* attributes, an_attribute* others, a_source_position other) {
  for (const an_attribute* attribute : each(attributes)) {
    // The standard spelling of noreturn is taken out of the tolerated ones: it has to be on both
    // declarations, while the other spelling may be on one alone.
    const bool may_differ = is_among(attribute->kind, attributes_that_may_differ) &&
                            !(attribute->is_std && attribute->kind == ak_noreturn);
    if (attribute->kind == ak_unrecognized || may_differ) continue;
    const an_attribute* found = f_find_attribute(attribute->kind, others);
    // A constructor attribute on one side only is accepted here. With a priority of 200 on one
    // side and 300 on the other, it is found, the arguments differ, and the conflict is reported.
    if (found ? same_arguments(*attribute, *found)
              : is_among(attribute->kind, attributes_that_may_be_missing))
      continue;
    a_diagnostic diagnostic(found ? ec_conflicting_attribute_in_other_translation_unit
                                  : ec_missing_attribute_in_other_translation_unit,
                            attribute->position, {attribute->name});
    diagnostic.add_diag_info(ec_corresp_decl_at, {other});
    diagnostic.issue();
    return false;
  }
  return true;
}

// Runs the check both ways, since each run misses what only the second list has. The second run is
// left out if the first has failed, so a conflict isn't reported from both sides.
bool same_attributes(an_attribute* attributes, a_source_position position, an_attribute* others,
                     a_source_position other) {
  return others_have_attributes(attributes, others, other) &&
         others_have_attributes(others, attributes, position);
}

// ---- functions ----

const a_function_supplement& supplement_of(const a_routine& routine) {
  // Stands in for a missing supplement, so that such a routine compares like one whose supplement
  // has only default values. It is static because a reference to it is returned.
  static constexpr a_function_supplement none;
  const a_function_supplement* supplement = function_supplement(&routine);
  return supplement ? *supplement : none;
}

template <auto field>
bool same_in_supplement(const a_routine& a, const a_routine& b) {
  return supplement_of(a).*field == supplement_of(b).*field;
}

// The flag is compared apart from the list, because a list without entries looks the same whether
// there is no specification or one that names no types. The order of the types counts.
bool same_exceptions(const a_routine& a, const a_routine& b) {
  const a_routine_type_supplement& type = *routine_type_info(a.type);
  const a_routine_type_supplement& other = *routine_type_info(b.type);
  return type.has_exception_specification == other.has_exception_specification &&
         same_lists(type.exception_types, other.exception_types,
                    [](const an_exception_type& x, const an_exception_type& y) {
                      return f_identical_types(x.type, y.type);
                    });
}

bool same_object_qualifiers(const a_routine& a, const a_routine& b) {
  return qualifiers_of_object(a.type) == qualifiers_of_object(b.type);
}

// Nothing in its source relies on an own body of the function. A virtual one is left out even if
// it is never called, since the class's table of virtual functions can refer to it.
bool is_declared_only(const a_routine& routine) {
  return !routine_defined(&routine) && !routine.address_taken && !routine.called &&
         !supplement_of(routine).is_virtual;
}

// The one that isn't inline must not have got a use that the other one's definition doesn't serve.
bool may_differ_in_inline(const a_routine& a, const a_routine& b) {
  // Only reached when the flags differ, so exactly one of the two is inline. Example: one source
  // defines `inline int f()`, another has just `int f();` and never calls it, which is accepted.
  // Once the second source calls `f` or takes its address, it is an error.
  const a_routine& inline_one = a.is_inline ? a : b;
  const a_routine& other = a.is_inline ? b : a;
  return is_cplusplus() && is_declared_only(other) &&
         (routine_defined(&inline_one) || !other.source_corresp.is_class_member);
}

// Asked when just one of the two has the flag. The one without it may be a mere declaration, but
// not a definition: the other source relies on a promise that this definition doesn't make.
template <bool a_routine::*field>
bool lacks_definition_without(const a_routine& a, const a_routine& b) {
  return !routine_defined(a.*field ? &b : &a);
}

// True also if neither returns: it is the agreement of the two that counts.
bool both_return(const a_routine& a, const a_routine& b) {
  return routine_type_info(a.type)->does_not_return == routine_type_info(b.type)->does_not_return;
}
// The same rule as in lacks_definition_without, for a flag that is kept in the type and not in the
// routine.
bool returning_one_lacks_definition(const a_routine& a, const a_routine& b) {
  return !routine_defined(routine_type_info(a.type)->does_not_return ? &b : &a);
}

// For settings that affect only how a body is compiled. Without two bodies there is nothing that
// could disagree.
bool one_lacks_definition(const a_routine& a, const a_routine& b) {
  return !routine_defined(&a) || !routine_defined(&b);
}

// A routine that comes from no template gives false, like an instance made from the general
// template.
bool is_explicit_specialization(const a_routine& routine) {
  const a_template_instance* instance = supplement_of(routine).instance;
  return instance && instance->is_explicit_specialization;
}

// An instance's body is that of its template.
a_token_span body_of_instance(const a_routine& routine) {
  // An instance of a function template has the tokens in its template, while a function with a
  // stored body that belongs to an instance has them in that body. An empty result means that
  // there is nothing to compare, not that the body is empty.
  const a_function_supplement& supplement = supplement_of(routine);
  if (supplement.instance) return supplement.instance->templ->definition.body;
  return supplement.body && supplement.body->instance ? supplement.body->tokens : a_token_span();
}

// Compares spelling, not meaning: `return x + 1;` and `return 1 + x;` differ. Inline functions
// that come from no template give an empty span and pass.
bool same_body_of_inline_instance(const a_routine& a, const a_routine& b) {
  if (settings.suppress_inline_corresp_check || (!a.is_inline && !b.is_inline)) return true;
  const a_token_span body = body_of_instance(a), other = body_of_instance(b);
  return body.empty() || other.empty() || same_tokens(body, other);
}

// The rows with a second function are those where a difference can be harmless, mostly because one
// side has no definition. The comparison of bodies, which goes through all their tokens, is last
// and is reached only if everything else agrees.
constexpr a_property<a_routine> routine_properties[] = {
    {compatible_types},
    {same_object_qualifiers},
    {same_exceptions},
    {same<&a_routine::compiler_generated>},
    {same_in_supplement<&a_function_supplement::is_static_member>},
    {same_in_supplement<&a_function_supplement::is_virtual>},
    {same_in_supplement<&a_function_supplement::pure_virtual>},
    {same_in_supplement<&a_function_supplement::is_explicit>},
    {same<&a_routine::is_inline>, may_differ_in_inline},
    {[](const a_routine& a, const a_routine& b) {
      return is_explicit_specialization(a) == is_explicit_specialization(b);
    }},
    {same<&a_routine::never_throws>, lacks_definition_without<&a_routine::never_throws>},
    {both_return, returning_one_lacks_definition},
    {same<&a_routine::fp_contract>, one_lacks_definition},
    {same<&a_routine::fenv_access>, one_lacks_definition},
    {same<&a_routine::cx_limited_range>, one_lacks_definition},
    {same_access},
    {same_language_linkage},
    {same_body_of_inline_instance},
};

// Weak, inline and merged functions may be defined in several sources. Any other definition has to
// be the only one in the program.
bool has_only_definition(const a_routine& routine) {
  return routine_defined(&routine) && !routine.is_weak && !routine.is_inline &&
         routine.source_corresp.name_linkage != nlk_merged;
}

bool same_parameter_attributes(const a_routine& a, const a_routine& b) {
  const a_routine_type_supplement& type = *routine_type_info(a.type);
  const a_routine_type_supplement& other = *routine_type_info(b.type);
  // Without a prototype there are no declared parameters whose attributes could be compared.
  if (!type.prototyped || !other.prototyped) return true;
  return same_lists(type.param_type_list, other.param_type_list,
                    [&](const a_param_type& x, const a_param_type& y) {
                      // The position of the whole function's declaration is used for each of its
                      // parameters.
                      return same_attributes(x.attributes, a.source_corresp.decl_position, y.attributes,
                                             b.source_corresp.decl_position);
                    });
}

void compare(a_symbol& symbol, a_symbol& other, const a_routine& a, const a_routine& b) {
  // A mismatch ends the comparison, so that two different functions of one name aren't also
  // reported as one defined twice.
  if (!agree(routine_properties, a, b)) return report_corresp_mismatch(symbol, other);
  if (has_only_definition(a) && has_only_definition(b)) return report_second_definition(symbol, other);
  // The result isn't needed: same_attributes has issued its error by then, and nothing follows
  // that would depend on it.
  same_parameter_attributes(a, b);
}

// ---- variables ----

bool same_member_constant(const a_variable& a, const a_variable& b) {
  // Only static members with a constant initialiser on both sides are compared. If one source
  // lacks the value there is no conflict. Constants outside of classes pass here.
  return !a.source_corresp.is_class_member || a.init_kind != initk_static || b.init_kind != initk_static ||
         eq_constants(*a.initializer.constant, *b.initializer.constant);
}

constexpr a_property<a_variable> variable_properties[] = {
    {compatible_types}, {same_member_constant}, {same_access}, {same_language_linkage}};

// Without an initialiser, C only has a tentative one.
bool has_only_definition(const a_variable& variable) {
  // Example: `int n;` in two C sources is no error, as both are tentative, but `int n = 1;` in
  // both is. In C++ already the first form is a definition. Variables declared extern or static
  // have another storage class and drop out.
  return variable.storage_class == sc_unspecified && !variable.is_weak &&
         variable.source_corresp.name_linkage != nlk_merged &&
         (is_cplusplus() || variable.init_kind != initk_none);
}

void compare(a_symbol& symbol, a_symbol& other, const a_variable& a, const a_variable& b) {
  if (!agree(variable_properties, a, b)) return report_corresp_mismatch(symbol, other);
  // The test mode turns off only the error for the second definition. Differences are still
  // reported above.
  if (has_only_definition(a) && has_only_definition(b) && !settings.trans_unit_test_mode)
    report_second_definition(symbol, other);
}

// ---- classes ----

// What a class declares besides its fields.
struct the_class_members {
  // The key is the scope of the class. Types, variables and routines come from the lists of the
  // units, templates and projections from note_class_members, so the entries are in no useful
  // order.
  std::unordered_map<const a_scope*, std::vector<a_symbol*>> by_scope;
  const a_translation_unit* last_unit = nullptr;  // of those whose lists of entities have been looked through
};

// The lists hold the entities of a whole source. Only those that are directly in a class and have
// a symbol are kept.
template <class Entity>
void add_members(the_class_members& members, const Entity* first) {
  for (const Entity* entity : each(first)) {
    const a_scope* scope = entity->source_corresp.parent_scope;
    if (scope && scope->kind == sck_class_struct_union && entity->source_corresp.symbol)
      members.by_scope[scope].push_back(entity->source_corresp.symbol);
  }
}

// Left out is what a class can have without declaring it: generated functions, instances of member
// templates, which depend on what each source uses, and types without a name. Counting them would
// make equal classes look different.
bool is_declared_in_class(const a_symbol* symbol) {
  if (symbol->kind != sk_routine) return !symbol->is_tag() || !is_unnamed_symbol(symbol);
  return !symbol->routine->compiler_generated &&
         !(symbol->function && (symbol->function->is_generated || symbol->function->instance));
}

// In their order.
std::vector<a_symbol*> declared_members(const a_type& type) {
  auto& members = run_state<the_class_members>();
  // Each unit is looked through once, the first call catching up on all units so far. The current
  // unit must therefore not come before `last_unit`, and its lists must be complete, because
  // entities added to them later aren't seen.
  while (members.last_unit != curr_translation_unit) {
    members.last_unit = members.last_unit ? members.last_unit->next : translation_units;
    const a_scope& scope = *members.last_unit->file_scope->il_scope;
    add_members(members, scope.types);
    add_members(members, scope.variables);
    add_members(members, scope.routines);
  }
  std::vector<a_symbol*> declared;
  const std::vector<a_symbol*>& all = members.by_scope[type.assoc_scope];
  std::copy_if(all.begin(), all.end(), std::back_inserter(declared), is_declared_in_class);
  // Brings members from the separate lists back into the order of their declarations, on which the
  // pairing in compare_members depends.
  std::sort(declared.begin(), declared.end(),
            [](const a_symbol* a, const a_symbol* b) { return a->decl_seq_number < b->decl_seq_number; });
  // std::unique drops only neighbours that are equal, so it has to follow the sorting.
  declared.erase(std::unique(declared.begin(), declared.end()), declared.end());
  return declared;
}

bool is_template(const a_symbol& symbol) {
  return symbol.kind == sk_class_template || symbol.kind == sk_function_template;
}

// What depends on the parameters has no entities that could correspond.
bool same_templates(const a_template& a, const a_template& b) {
  return have_same_parameters(a.params, b.params) && a.object_qualifiers == b.object_qualifiers &&
         (a.kind != templk_function || f_identical_types(a.pattern, b.pattern) ||
          same_tokens(a.declaration.tokens, b.declaration.tokens));
}

// With `differs` the caller still has to report the class as a whole. With `reported` a more exact
// error has been issued, and the caller must stay silent.
enum class a_comparison { same, differs, reported };

// Functions, variables and types are compared later; those with a name for linkers correspond already.
a_comparison compare_members(const a_type& a, const a_type& b) {
  // Members are paired by position, so two classes that declare `f` and `g` in opposite order
  // differ.
  const std::vector<a_symbol*> members = declared_members(a), others = declared_members(b);
  if (members.size() != others.size()) return a_comparison::differs;
  for (size_t i = 0; i != members.size(); ++i) {
    a_symbol& member = *members[i];
    a_symbol& other = *others[i];
    if (member.header->text() != other.header->text()) return a_comparison::differs;
    // If only one of them is a template, this is passed over, and the comparison of kinds below
    // finds the difference.
    if (is_template(member) && is_template(other)) {
      const bool is_same_kind = member.kind == other.kind;
      if (is_same_kind && member.access == other.access && same_templates(*member.templ, *other.templ))
        continue;
      report(member, other.position, ec_entity_differs_in_other_trans_unit,
             is_same_kind ? ec_corresp_decl_incompatible : ec_corresp_member_template_is_different_kind);
      return a_comparison::reported;
    }
    if (member.kind != other.kind) return a_comparison::differs;
    // Joins the two so that their own comparison happens later. Nested classes and enumerations
    // aren't joined here, and a member without an entry for correspondence is checked by name and
    // kind only.
    if (source_corresp_entry_for_symbol(&member) && !member.is_tag()) make_correspond(&member, &other);
  }
  return a_comparison::same;
}

constexpr a_property<a_field> field_properties[] = {
    {compatible_types},
    {same<&a_field::is_bit_field>},
    {same<&a_field::bit_size>},
    {same<&a_field::bit_field_is_signed>},
    {same<&a_field::is_anonymous_parent_object>},
    {same<&a_field::is_mutable>},
    {same_access},
};

// Those that the class itself declares.
const a_field* next_declared_field(const a_field* field) {
  // Returns the given field itself if it is a declared one, so to move on the caller has to pass
  // the `next` of the last result. Null gives null.
  while (field &&
         (field->is_base_subobject || (field->compiler_generated && !field->is_anonymous_parent_object)))
    field = field->next;
  return field;
}

a_comparison compare_fields(const a_type& type, const a_type& other) {
  const a_field* a = next_declared_field(type.field_list);
  const a_field* b = next_declared_field(other.field_list);
  for (; a && b; a = next_declared_field(a->next), b = next_declared_field(b->next)) {
    const char* name = a->source_corresp.name;
    const char* other_name = b->source_corresp.name;
    // Fields can be without a name. Two such fields match, one with and one without a name don't,
    // and strcmp never gets a null pointer.
    if (name && other_name ? std::strcmp(name, other_name) != 0 : name != other_name)
      return a_comparison::differs;
    if (!same_attributes(a->source_corresp.attributes, a->source_corresp.decl_position,
                         b->source_corresp.attributes, b->source_corresp.decl_position))
      return a_comparison::reported;
    if (agree(field_properties, *a, *b)) continue;
    // Without a name there is no field that the message could point to, so the whole class is
    // reported.
    if (!name) return a_comparison::differs;
    report_corresp_mismatch(*a->source_corresp.symbol, *b->source_corresp.symbol);
    return a_comparison::reported;
  }
  // If one class has more fields, just one of the pointers is null here.
  return a == b ? a_comparison::same : a_comparison::differs;
}

bool same_bases(const a_type& a, const a_type& b) {
  const a_class_type_supplement* supplement = a.class_type_supplement;
  const a_class_type_supplement* other = b.class_type_supplement;
  if (!supplement || !other) return true;
  // The order of the bases counts: `struct D : A, B` and `struct D : B, A` differ, even though
  // they have the same bases.
  return same_lists(
      supplement->base_classes, other->base_classes, [](const a_base_class& x, const a_base_class& y) {
        return f_identical_types(x.type, y.type) && x.is_virtual == y.is_virtual && x.access == y.access;
      });
}

// A template is no entry of the IL.
bool same_friends(const a_type& a, const a_type& b) {
  const a_class_type_supplement* supplement = a.class_type_supplement;
  const a_class_type_supplement* other = b.class_type_supplement;
  if (!supplement || !other) return true;
  return same_lists(supplement->friends, other->friends,
                    [](const an_il_entity_list_entry& x, const an_il_entity_list_entry& y) {
                      if (x.kind != y.kind) return false;
                      if (x.kind == iek_type)
                        return f_identical_types(static_cast<a_type*>(x.entity),
                                                 static_cast<a_type*>(y.entity));
                      // Functions are the same if they have one canonical entry, so friends must
                      // have been made to correspond before this runs. For entries that are
                      // neither types nor functions, equal kinds are enough.
                      return x.kind != iek_routine || canonical_entry(static_cast<a_routine*>(x.entity)) ==
                                                          canonical_entry(static_cast<a_routine*>(y.entity));
                    });
}

// The fields have the same sizes, and yet the classes differ.
bool same_layout(const a_type& a, const a_type& b) {
  // Example: a class holds a member of type `S`, which has 4 bytes in one source and 8 in the
  // other. The sizes of the class differ, but so do those of the field, and the result is true
  // because the error belongs to `S`. With equal fields and sizes of 8 and 16 it is false.
  if (a.size == b.size && a.alignment == b.alignment) return true;
  return !same_lists(a.field_list, b.field_list, [](const a_field& x, const a_field& y) {
    return size_of_type(x.type) == size_of_type(y.type) &&
           alignment_of_type(x.type) == alignment_of_type(y.type);
  });
}

template <auto field>
bool same_in_class(const a_type& a, const a_type& b) {
  return !a.class_type_supplement || a.class_type_supplement->*field == b.class_type_supplement->*field;
}

// True also if neither is specialized.
bool both_specialized(const a_type& a, const a_type& b) {
  const auto is_specialized = [](const a_type& type) {
    const a_template_instance* instance =
        type.class_type_supplement ? type.class_type_supplement->instance : nullptr;
    return instance && instance->is_explicit_specialization;
  };
  return is_specialized(a) == is_specialized(b);
}

// Reached only after fields and members have turned out the same, so a failing row is a difference
// of the class itself and is reported for the class.
constexpr a_property<a_type> class_properties[] = {
    {same<&a_type::kind>},
    {same<&a_type::originally_unnamed>},
    {same<&a_type::is_nonstd_anonymous_union_type>},
    {same<&a_type::max_member_alignment>},
    {same_in_class<&a_class_type_supplement::declared_as_class>},
    {same_in_class<&a_class_type_supplement::inheritance_kind>},
    {same_in_class<&a_class_type_supplement::is_interface>},
    {same_in_class<&a_class_type_supplement::sealed>},
    {both_specialized},
    {same_bases},
    {same_friends},
    {same_access},
    {same_layout},
};

// Also the fields that no declaration has named. If the classes differ, that is an error anyway.
void make_fields_correspond(const a_type& type, const a_type& other) {
  a_field* other_field = other.field_list;
  for (a_field* field : each(type.field_list)) {
    // The other class has fewer fields. Those left over keep the canonical entry that they have.
    if (!other_field) return;
    // Takes the canonical entry of the other field, not that field itself. With three sources, a
    // field of the third that is paired with one of the second thus leads straight to that of the
    // first.
    field->source_corresp.canonical = canonical_entry(other_field);
    other_field = other_field->next;
  }
}

void compare_classes(a_symbol& symbol, a_symbol& other) {
  const a_type& type = *symbol.type;
  const a_type& other_type = *other.type;
  make_fields_correspond(type, other_type);
  // Each step runs only if the one before found no difference, which leaves at most one error per
  // pair of classes from the steps themselves.
  a_comparison result = compare_fields(type, other_type);
  if (result == a_comparison::same) result = compare_members(type, other_type);
  if (result == a_comparison::same && !agree(class_properties, type, other_type))
    result = a_comparison::differs;
  if (result == a_comparison::differs) report_corresp_mismatch(symbol, other);
}

// ---- enumerations ----

void compare_enums(a_symbol& symbol, a_symbol& other) {
  const a_constant* a = symbol.type->enum_info.constant_list;
  const a_constant* b = other.type->enum_info.constant_list;
  // Stops at the first pair with different names. With `red, green` against `red, blue` it ends at
  // the second pair, `a` and `b` aren't null, and the enumeration is reported below. If the names
  // agree and only a value differs, the error is for that enumerator, and nothing else is
  // compared.
  for (; a && b && std::strcmp(a->source_corresp.name, b->source_corresp.name) == 0; a = a->next, b = b->next)
    if (!eq_constants(*a, *b))
      return report_corresp_mismatch(*a->source_corresp.symbol, *b->source_corresp.symbol);
  if (a || b || symbol.type->is_scoped_enum != other.type->is_scoped_enum ||
      symbol.type->int_kind != other.type->int_kind || !same_access(*symbol.type, *other.type))
    report_corresp_mismatch(symbol, other);
}

// ---- namespaces ----

void compare(a_symbol& symbol, a_symbol& other, const a_namespace& a, const a_namespace& b) {
  // The scope of a namespace leads back to that namespace, while that of an alias leads to the one
  // it stands for. So both have to be aliases or neither, and they must end at corresponding
  // namespaces.
  const a_namespace* meant = a.assoc_scope->assoc_namespace;
  const a_namespace* other_meant = b.assoc_scope->assoc_namespace;
  if ((meant == &a) != (other_meant == &b) || canonical_entry(meant) != canonical_entry(other_meant))
    report_corresp_mismatch(symbol, other);
}

}  // namespace

// Adds the members that the lists of types, variables and routines don't contain. It has to run
// before the class is compared, and `scope` has to be the one that the type has as `assoc_scope`,
// or declared_members won't find them.
void note_class_members(const a_scope& scope, const a_symbol* first) {
  std::vector<a_symbol*>& members = run_state<the_class_members>().by_scope[&scope];
  const auto note = [&](a_symbol* member) {
    if (is_template(*member) || member->kind == sk_projection) members.push_back(member);
  };
  // A function template can be one of several overloads under a single symbol of the scope, so
  // each overload is looked at.
  for (; first; first = first->next_in_scope) for_each_overload(const_cast<a_symbol*>(first), note);
}

void report_corresp_mismatch(const a_symbol& entity, const a_symbol& other) {
  report(entity, other.position, ec_entity_differs_in_other_trans_unit, ec_corresp_decl_incompatible);
}

// Both symbols must have an entry for correspondence, and `other` must be of a kind that fits that
// of `symbol`, as the switch looks at `symbol` alone and reads the same part of both.
void compare_corresponding_entities(a_symbol& symbol, a_symbol& other) {
  const a_source_correspondence& entity = *source_corresp_entry_for_symbol(&symbol);
  const a_source_correspondence& other_entity = *source_corresp_entry_for_symbol(&other);
  // The errors for attributes have been issued already. Going on could add a second one for the
  // same pair.
  if (!same_attributes(entity.attributes, entity.decl_position, other_entity.attributes,
                       other_entity.decl_position))
    return;
  switch (symbol.kind) {
    // Struct and union share a case, so that one declared as the other reaches the row for the
    // kind in class_properties.
    case sk_struct:
    case sk_union:
      // A type that one source only declares has nothing to compare yet, and that is no error.
      if (!symbol.type->incomplete && !other.type->incomplete) compare_classes(symbol, other);
      break;
    case sk_enum:
      if (!symbol.type->incomplete && !other.type->incomplete) compare_enums(symbol, other);
      break;
    case sk_type:
      if (!f_identical_types(symbol.type, other.type)) report_corresp_mismatch(symbol, other);
      break;
    case sk_routine:
      return compare(symbol, other, *symbol.routine, *other.routine);
    case sk_variable:
      return compare(symbol, other, *symbol.variable, *other.variable);
    case sk_namespace:
      return compare(symbol, other, *symbol.name_space, *other.name_space);
    default:
      break;
  }
}

}  // namespace fe
