// Entities with linkage are found by their names with the scopes around them. In C, and without a name, types
// are one when entities that have them are. Each pair is made one first and compared later, so that types
// which name each other are compared once.
#include "frontend/symbols/correspondence.h"

#include <cstring>
#include <deque>
#include <set>
#include <string>
#include <unordered_map>
#include <vector>

#include "frontend/classes/object_spaces.h"
#include "frontend/diag/diagnostics.h"
#include "frontend/driver/settings.h"
#include "frontend/host/debug.h"
#include "frontend/host/memory.h"
#include "frontend/host/scoped_value.h"
#include "frontend/il_text/il_text.h"
#include "frontend/lex/positions.h"
#include "frontend/symbols/correspondence_checks.h"
#include "frontend/symbols/scope_stack.h"
#include "frontend/symbols/symbol_table.h"
#include "frontend/symbols/translation_units.h"
#include "frontend/templates/arguments.h"
#include "frontend/templates/exported.h"
#include "frontend/templates/parameters.h"
#include "frontend/types/compare.h"
#include "frontend/types/predicates.h"

namespace fe {
namespace {

// Joins the entities of the current source to those of the sources before it.
// set_trans_unit_correspondences looks up each symbol with linkage by its full name, and
// relation_between tells whether a symbol of that name is the same, unrelated or in conflict.
// make_correspond puts the same ones into a group whose entries point to one canonical entry, and
// queues the pair. Comparing the queued pairs may reach are_corresponding_types, which can queue
// more. The state stays from source to source, so new symbols are entered only after the current
// source has been dealt with.
struct a_symbol_pair {
  a_symbol* symbol;
  a_symbol* other;
};

struct the_correspondences {
  std::unordered_map<std::string, std::vector<a_symbol*>> by_name;  // what the sources before have
  std::unordered_map<const void*, std::vector<a_symbol*>> symbols;  // by canonical entry, whose own is first
  // Grows at the back while the pair at the front is being compared.
  std::deque<a_symbol_pair> to_compare;
  std::set<std::pair<const a_type*, const a_type*>> same_instances;  // of templates, without members so far
  // Unless this is set, are_corresponding_types joins no types but instances of templates.
  bool is_comparing = false;
};

// ---- what a source has ----

bool is_in_unnamed_namespace(const a_scope* scope) {
  // Climbs until it meets an unnamed namespace, so what is in a named one within it counts too.
  // Without any the scope ends as null, which gives false.
  while (scope && (scope->kind != sck_namespace || scope->assoc_namespace->source_corresp.name))
    scope = scope->parent;
  return scope;
}

// nlk_external is C's linkage here, as linkage_name_of shows, and the comparison lets the kinds
// above it through as well. A position of 0 means that no source declares the entity.
bool has_linkage(const a_source_correspondence& entity) {
  return entity.name && entity.name_linkage >= nlk_external && entity.decl_position.seq != 0 &&
         !entity.is_class_member;
}

// False for every type in C, where a type is joined only by way of the entities that have it. A
// typeref is left out too.
bool is_tag_with_linkage(const a_type& type) {
  const a_source_correspondence& entity = type.source_corresp;
  return is_cplusplus() && type.kind != tk_typeref && entity.name && entity.decl_position.seq != 0 &&
         !entity.is_local_to_function && !is_in_unnamed_namespace(entity.parent_scope);
}

// Templates, namespaces and enumerators.
bool is_other_symbol_with_linkage(const a_symbol& symbol) {
  return is_cplusplus() && symbol.position.seq != 0 && !is_in_unnamed_namespace(symbol.member_of) &&
         (symbol.kind == sk_namespace || symbol.kind == sk_class_template ||
          symbol.kind == sk_function_template || symbol.kind == sk_constant) &&
         (symbol.kind != sk_namespace || symbol.name_space->source_corresp.name);
}

// Types come first, as functions are told apart by them.
std::vector<a_symbol*> symbols_with_linkage(const a_scope_stack_entry& file_scope) {
  std::vector<a_symbol*> symbols;
  for (const a_type* type : each(file_scope.il_scope->types))
    if (is_tag_with_linkage(*type)) symbols.push_back(type->source_corresp.symbol);
  for (const a_variable* variable : each(file_scope.il_scope->variables))
    if (has_linkage(variable->source_corresp)) symbols.push_back(variable->source_corresp.symbol);
  // A routine counts only if its symbol points back to it; otherwise one symbol could be entered
  // for several routines.
  for (const a_routine* routine : each(file_scope.il_scope->routines))
    if (has_linkage(routine->source_corresp) && routine->source_corresp.symbol->routine == routine)
      symbols.push_back(routine->source_corresp.symbol);
  for (a_symbol* symbol = file_scope.symbols; symbol; symbol = symbol->next_in_scope)
    if (is_other_symbol_with_linkage(*symbol)) symbols.push_back(symbol);
  return symbols;
}

const a_template_instance* instance_of(const a_symbol& symbol) {
  if (symbol.kind == sk_routine) return symbol.function ? symbol.function->instance : nullptr;
  const bool is_class = symbol.kind == sk_struct || symbol.kind == sk_union;
  return is_class && symbol.type->class_type_supplement ? symbol.type->class_type_supplement->instance
                                                        : nullptr;
}

// A program has only one, whatever its parameters.
bool is_main(const a_symbol& symbol) {
  // The scope matters: a function `main` in a namespace or class is an ordinary one, told apart by
  // its parameters.
  return symbol.kind == sk_routine && symbol.header->text() == "main" &&
         symbol.routine->source_corresp.parent_scope->kind == sck_file;
}

// "N::A<int>". What has C's linkage belongs to no namespace.
std::string linkage_name_of(const a_symbol& symbol) {
  // This is the key of by_name. Templates have no entry, so their name and scope come from the
  // symbol. The arguments give A<int> and A<char> separate lists, whereas overloads share one and
  // are told apart in relation_between. With C's linkage, f in N and f in M both get the key "f".
  const a_source_correspondence* entity = source_corresp_entry_for_symbol(&symbol);
  std::string name = entity ? form_name(*entity) : symbol.name();
  if (const a_template_instance* instance = instance_of(symbol))
    name += form_template_arguments(instance->arguments);
  const bool has_c_linkage = entity && entity->name_linkage == nlk_external;
  return has_c_linkage ? name
                       : form_enclosing_scopes(entity ? entity->parent_scope : symbol.member_of) + name;
}

// ---- traces ----

bool is_traced(const a_symbol& symbol) {
  return f_db_trace("trans_corresp", [&] { return linkage_name_of(symbol); });
}

std::string name_and_position(const a_symbol& symbol) {
  const a_file_and_line place = conv_seq_to_file_and_line(symbol.position.seq);
  return std::string(symbol.name()) + " (" + symbol_kind_name(symbol.kind) + ") " +
         (place.file ? std::string("in file ") + place.file_name() + " (line " : "(built-in; line ") +
         std::to_string(place.line) + ")\n";
}

void trace_canonical_entry(const a_symbol& symbol, const a_symbol& earlier) {
  if (is_traced(symbol) || is_traced(earlier))
    f_debug->write("Canonical entity " + name_and_position(earlier) + " replaced by " +
                   name_and_position(symbol) + ".\n");
}

// ---- pairs ----

enum class a_relation { none, same, clash };

// One template that only one of the sources exports: its instances would be sought in vain.
bool differ_in_export(const a_template& templ, const a_template& other) {
  // The difference counts only if parameters and pattern agree; otherwise they are two overloads,
  // which may differ in this.
  return templ.is_exported != other.is_exported && have_same_parameters(templ.params, other.params) &&
         f_identical_types(templ.pattern, other.pattern);
}

// Of two symbols with one name.
a_relation relation_between(const a_symbol& symbol, const a_symbol& other) {
  const a_template_instance* instance = instance_of(symbol);
  const a_template_instance* other_instance = instance_of(other);
  // The text that a name has for long arguments is cut.
  if (instance && other_instance && !same_template_arguments(instance->arguments, other_instance->arguments))
    return a_relation::none;
  // A tag may share its name with a variable, function or enumerator, as `struct stat` does with
  // the function stat. With anything else, such as a typedef or a template, it clashes.
  if (symbol.is_tag() != other.is_tag()) {
    const a_symbol_kind kind = symbol.is_tag() ? other.kind : symbol.kind;
    return kind == sk_variable || kind == sk_routine || kind == sk_constant ? a_relation::none
                                                                            : a_relation::clash;
  }
  // Function templates are not joined here, whatever they have in common; the only thing looked
  // for is a difference in export.
  if (symbol.kind == sk_function_template && other.kind == sk_function_template)
    return differ_in_export(*symbol.templ, *other.templ) ? a_relation::clash : a_relation::none;
  if (symbol.is_function() && other.is_function()) {
    if (symbol.kind != sk_routine || other.kind != sk_routine) return a_relation::none;
    // f(int) and f(char) are unrelated overloads, but with C's linkage on both sides the name
    // alone decides. Such a pair is the same even if the parameters differ, and is then queued for
    // comparison like the others.
    const bool have_c_linkage = symbol.routine->source_corresp.name_linkage == nlk_external &&
                                other.routine->source_corresp.name_linkage == nlk_external;
    return have_c_linkage || is_main(symbol) ||
                   param_types_are_identical(symbol.routine->type, other.routine->type)
               ? a_relation::same
               : a_relation::none;
  }
  // Enumerators aren't joined themselves. Equal types mean that their enums are one already, which
  // works because symbols_with_linkage lists types first.
  if (symbol.kind == sk_constant && other.kind == sk_constant)
    return f_identical_types(symbol.constant->type, other.constant->type) ? a_relation::none
                                                                          : a_relation::clash;
  // What is left must be of one kind: a struct and a union of the same name clash, and so do a
  // variable and a function.
  return symbol.kind == other.kind ? a_relation::same : a_relation::clash;
}

// False if there is none.
bool find_corresponding_entity(a_symbol* symbol, const std::vector<a_symbol*>& others) {
  for (a_symbol* other : others) {
    const a_relation relation = relation_between(*symbol, *other);
    if (relation == a_relation::same) make_correspond(symbol, other);
    if (relation == a_relation::clash) report_corresp_mismatch(*symbol, *other);
    // A clash ends the search as well, so that a symbol is reported once and isn't entered as a
    // new one.
    if (relation != a_relation::none) return true;
  }
  return false;
}

// The greater, the better the entity can stand for those that it is one with: a definition before a
// declaration.
int canonical_preference(const a_symbol& symbol) {
  switch (symbol.kind) {
    case sk_struct:
    case sk_union:
    case sk_enum:
      return !symbol.type->incomplete;
    case sk_variable:
      if (symbol.variable->storage_class != sc_unspecified) return 0;
      // A plain `int x;` gets 3, with an initializer 4; if weak, they get 1 and 2. So a strong
      // variable wins over a weak one even if only the weak one is initialized.
      return 1 + (symbol.variable->init_kind != initk_none) + 2 * !symbol.variable->is_weak;
    case sk_routine:
      // A mere declaration gets 0, a weak definition 1 and a strong one 2.
      return routine_defined(symbol.routine) ? 1 + !symbol.routine->is_weak : 0;
    default:
      return 0;
  }
}

// Positions go on counting from source to source, so whatever lies at or after the first line of
// the current one belongs to it.
bool is_of_current_source(const a_type& type) {
  return type.source_corresp.decl_position.seq >= curr_translation_unit->first_line;
}

// Each source may have its own copy of a name, hence the comparison of the text. Two types without
// a name count as equal here.
bool have_same_name(const a_type& a, const a_type& b) {
  const char* name = a.source_corresp.name;
  const char* other = b.source_corresp.name;
  return name && other ? std::strcmp(name, other) == 0 : name == other;
}

}  // namespace

void make_correspond(a_symbol* symbol, a_symbol* other) {
  auto& state = run_state<the_correspondences>();
  a_source_correspondence* entity = source_corresp_entry_for_symbol(symbol);
  if (!entity) return;  // a template
  if (is_traced(*symbol))
    f_debug->write(name_and_position(*symbol) + " should correspond to " + name_and_position(*other) + ".\n");
  a_source_correspondence* other_entity = source_corresp_entry_for_symbol(other);
  // The other may already be in a group, whose key is then its canonical entry. If it isn't, its
  // own entry becomes the key.
  const void* canonical = other_entity->canonical ? other_entity->canonical : other_entity;
  std::vector<a_symbol*> symbols = std::move(state.symbols[canonical]);
  if (symbols.empty()) {
    symbols.push_back(other);
    if (is_traced(*other)) f_debug->write(name_and_position(*other) + " is canonical.\n");
  }
  // The comparison is with the canonical symbol, which need not be the one that was passed.
  state.to_compare.push_back({symbol, symbols.front()});
  symbols.push_back(symbol);
  // Only a strictly better symbol takes over, so of equals the earlier stays. The swap works
  // because the new symbol has just been put last, and it leaves the old canonical one there for
  // the trace.
  if (canonical_preference(*symbol) > canonical_preference(*symbols.front())) {
    std::swap(symbols.front(), symbols.back());
    trace_canonical_entry(*symbol, *symbols.back());
    // The group is about to be stored under the new entry, so the old key must not stay behind
    // with an emptied list.
    state.symbols.erase(canonical);
    canonical = entity;
  }
  // Every member is set again, so that one step leads from any of them to the canonical entry,
  // even after it has changed.
  for (const a_symbol* one : symbols)
    source_corresp_entry_for_symbol(one)->canonical = const_cast<void*>(canonical);
  state.symbols[canonical] = std::move(symbols);
}

// The templates have been compared.
void unite_classes(const a_type& type, const a_type& other) {
  if (canonical_entry(&type) == canonical_entry(&other)) return;
  make_correspond(type.source_corresp.symbol, other.source_corresp.symbol);
  // Takes back the pair that make_correspond has just queued at the end. Nothing may be queued
  // between the two calls, or the wrong pair would go.
  run_state<the_correspondences>().to_compare.pop_back();
  a_field* canonical = canonical_entry(&type)->field_list;
  // Instances of one template with the same arguments have their fields in the same order, so the
  // lists are walked side by side. The walk stops with the shortest, and the canonical class may
  // be either of the two or a third.
  for (a_field *field = type.field_list, *other_field = other.field_list; canonical && field && other_field;
       field = field->next, other_field = other_field->next, canonical = canonical->next)
    field->source_corresp.canonical = other_field->source_corresp.canonical = canonical;
}

// Types of equal arguments may contain each other over and over, so each pair is compared once.
static bool are_same_instance(const a_type& a, const a_type& b) {
  const a_template_instance& instance = *a.class_type_supplement->instance;
  const a_template_instance& other = *b.class_type_supplement->instance;
  auto& known = run_state<the_correspondences>().same_instances;
  // Looked up before the arguments are compared, since comparing them may lead back to this pair.
  // The pair is ordered, so the reverse one is worked out for itself.
  if (known.count({&a, &b})) return true;
  if (!is_same_template(*instance.templ, *other.templ) ||
      !same_template_arguments(instance.arguments, other.arguments))
    return false;
  // An incomplete instance may have no fields to join yet, so the pair is only noted.
  if (a.incomplete || b.incomplete)
    known.insert({&a, &b});
  else
    unite_classes(b, a);
  return true;
}

bool are_corresponding_types(const a_type& a, const a_type& b) {
  if (canonical_entry(&a) == canonical_entry(&b)) return true;
  const auto is_instance = [](const a_type& type) {
    return type.class_type_supplement && type.class_type_supplement->instance;
  };
  // For two instances the template and the arguments decide, whether or not a comparison is under
  // way.
  if (is_instance(a) && is_instance(b)) return are_same_instance(a, b);
  // A new pair needs one type from the current source and one from an earlier one; two types of
  // the same source stay different.
  if (!run_state<the_correspondences>().is_comparing || a.kind != b.kind || a.enum_type != b.enum_type ||
      is_of_current_source(a) == is_of_current_source(b))
    return false;
  // Swaps the two, so that below `a` is the one from the current source. This happens at most
  // once.
  if (!is_of_current_source(a)) return are_corresponding_types(b, a);
  // A type that already has a canonical entry belongs to another group, as the first test has
  // failed. In C++ a type with a name is joined by that name and not because something has it.
  if (a.source_corresp.canonical || !have_same_name(a, b) || (is_cplusplus() && a.source_corresp.name))
    return false;
  // The answer is yes before the members have been looked at: the pair is queued, and a type that
  // contains a pointer to itself then meets the first test instead of recursing without end.
  make_correspond(a.source_corresp.symbol, b.source_corresp.symbol);
  return true;
}

void set_trans_unit_correspondences() {
  if (total_errors) return;
  auto& state = run_state<the_correspondences>();
  const auto remember = [&](const std::vector<a_symbol*>& symbols) {
    for (a_symbol* symbol : symbols) state.by_name[linkage_name_of(*symbol)].push_back(symbol);
  };
  // The first source had nothing to be compared with, so its symbols are entered when the second
  // one's turn comes.
  if (curr_translation_unit == translation_units->next)
    remember(symbols_with_linkage(*translation_units->file_scope));

  const a_scoped_value comparing(state.is_comparing, true);
  std::vector<a_symbol*> new_ones;
  for (a_symbol* symbol : symbols_with_linkage(*curr_translation_unit->file_scope)) {
    const auto others = state.by_name.find(linkage_name_of(*symbol));
    // A symbol that clashes is passed over too, so later sources are compared with the earlier
    // symbol and not with this one.
    if (others != state.by_name.end() && find_corresponding_entity(symbol, others->second)) continue;
    // Kept apart until the end, or else the symbols of this source would be matched with each
    // other.
    new_ones.push_back(symbol);
    if (is_traced(*symbol)) {
      const std::string name = name_and_position(*symbol);
      f_debug->write(name + " has no correspondence.\n" + name + " is canonical.\n");
    }
  }
  // The pair is copied and leaves the queue only after its comparison. Until then it holds the
  // front, so that unite_classes, which removes from the back, takes just what it has added
  // itself.
  for (; !state.to_compare.empty(); state.to_compare.pop_front()) {
    const a_symbol_pair pair = state.to_compare.front();
    compare_corresponding_entities(*pair.symbol, *pair.other);
  }
  remember(new_ones);
}

}  // namespace fe
