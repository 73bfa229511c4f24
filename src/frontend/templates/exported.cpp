// Finds the definitions of exported templates in other sources, by the places and names of the templates.
#include "frontend/templates/exported.h"

#include <algorithm>
#include <cinttypes>
#include <cstdio>
#include <unordered_map>

#include "frontend/classes/object_spaces.h"
#include "frontend/classes/pending_bodies.h"
#include "frontend/diag/diagnostics.h"
#include "frontend/driver/settings.h"
#include "frontend/host/debug.h"
#include "frontend/host/memory.h"
#include "frontend/host/text_hash.h"
#include "frontend/mangle/mangle.h"
#include "frontend/symbols/correspondence.h"
#include "frontend/symbols/members.h"
#include "frontend/symbols/scope_stack.h"
#include "frontend/symbols/symbol_table.h"
#include "frontend/symbols/translation_units.h"
#include "frontend/templates/arguments.h"
#include "frontend/templates/instances.h"
#include "frontend/templates/member_variables.h"
#include "frontend/templates/parameters.h"
#include "frontend/types/compare.h"
#include "frontend/types/predicates.h"

namespace fe {
namespace {

struct the_exported_templates {
  std::vector<a_template*> all;
  std::unordered_map<const a_template*, a_template*> definitions;  // as far as they have been asked for
};

// Of a class, those of its members outside it, or of a partial specialisation's.
bool has_definition(const a_template& templ) {
  if (templ.kind == templk_function) return templ.definition.exists();
  return !templ.member_definitions.empty() ||
         std::any_of(
             templ.specializations.begin(), templ.specializations.end(),
             [](const a_template* specialization) { return !specialization->member_definitions.empty(); });
}

// Whether two scopes have the same names around them. Classes made from templates also have the same
// arguments.
bool correspond(const a_scope* a, const a_scope* b) {
  for (; a && b && a->kind == b->kind && a != b; a = a->parent, b = b->parent) {
    if (a->kind == sck_file) return true;
    if (symbol_of_scope(*a)->header != symbol_of_scope(*b)->header) return false;
    if (a->kind != sck_class_struct_union) continue;
    const a_template_instance* of_a = a->assoc_type->class_type_supplement->instance;
    const a_template_instance* of_b = b->assoc_type->class_type_supplement->instance;
    if (!of_a != !of_b || (of_a && !same_template_arguments(of_a->arguments, of_b->arguments))) return false;
  }
  return a == b;
}

a_type* class_in_defining_source(const a_template_instance& class_instance);

// The template of another source that corresponds to this one and is defined there, or null.
a_template* exported_definition(const a_template& templ) {
  if (!templ.is_exported) return nullptr;
  the_exported_templates& exported = run_state<the_exported_templates>();
  const auto [entry, is_new] = exported.definitions.try_emplace(&templ, nullptr);
  if (!is_new) return entry->second;
  // A member's template exists for each class that its own class's template makes.
  const a_template_instance* class_around = templ.scope->kind == sck_class_struct_union
                                                ? templ.scope->assoc_type->class_type_supplement->instance
                                                : nullptr;
  if (class_around && class_in_defining_source(*class_around)) {
    while (scan_member_definitions()) {
    }
  }
  for (a_template* other : exported.all)
    if (has_definition(*other) && translation_unit_of(other->scope) != translation_unit_of(templ.scope) &&
        is_same_template(templ, *other))
      return exported.definitions[&templ] = other;
  return nullptr;
}

// The class with the same arguments that the exported template makes in the source that defines its members,
// or null.
a_type* class_in_defining_source(const a_template_instance& class_instance) {
  a_template* definition = exported_definition(*class_instance.templ);
  if (!definition) return nullptr;
  const a_translation_unit_guard unit(definition->scope);
  a_type* type =
      class_for_template_arguments(*definition, class_instance.arguments, class_instance.position)->type;
  if (!complete_class_if_possible(type)) return nullptr;
  unite_classes(*type, *class_instance.type);
  return type;
}

// Constructors have the name of the class, which means the class.
a_symbol* functions_like(const a_symbol& member, const a_type& type) {
  const a_class_type_supplement& info = *type.class_type_supplement;
  if (member.function->special_kind == sfk_constructor) return info.constructors;
  if (member.function->special_kind == sfk_destructor) return info.destructor;
  return find_in_member_table(type.assoc_scope, member.header);
}

a_symbol* member_in_defining_source(const a_symbol& member) {
  const a_type* type =
      class_in_defining_source(*member.member_of->assoc_type->class_type_supplement->instance);
  a_symbol* functions = type ? functions_like(member, *type) : nullptr;
  if (!functions || !functions->is_function()) return nullptr;
  const std::string name = mangled_function_name(member.routine);
  return find_overload(functions, [&](const a_symbol* candidate) {
    return candidate->kind == sk_routine && mangled_function_name(candidate->routine) == name;
  });
}

a_symbol* function_in_defining_source(const a_template_instance& instance) {
  a_template* definition = exported_definition(*instance.templ);
  if (!definition) return nullptr;
  const a_translation_unit_guard unit(definition->scope);
  a_template_instance* other = instance_of_function_template(*definition, instance.arguments);
  if (!other) return nullptr;
  if (other->is_explicit_specialization) {
    pos_diagnostic(ec_exported_instantiation_and_specialized, instance.position, instance.symbol);
    return nullptr;
  }
  if (!other->requested_by) other->requested_by = instance.requested_by;
  other->position = instance.position;
  other->kernel_name = instance.kernel_name;
  return function_of_instance(*other);
}

// The function of another source whose body serves this routine, or null.
a_symbol* defining_function(const a_routine& routine) {
  const a_symbol* function = routine.source_corresp.symbol;
  if (!function || function->kind != sk_routine || !function->function || function->function->body)
    return nullptr;
  if (const a_template_instance* instance = function->function->instance)
    return instance->is_explicit_specialization ? nullptr : function_in_defining_source(*instance);
  const a_scope* scope = function->member_of;
  const bool is_of_instance = scope && scope->kind == sck_class_struct_union && !routine.compiler_generated &&
                              scope->assoc_type->class_type_supplement->instance;
  return is_of_instance ? member_in_defining_source(*function) : nullptr;
}

// Whatever has the routine for its canonical entry gets the other one.
void replace_by(a_routine& routine, a_routine* other) {
  if (routine.source_corresp.canonical)
    for (a_translation_unit* unit = translation_units; unit; unit = unit->next)
      for (a_routine* each_routine : each(unit->file_scope->il_scope->routines))
        if (each_routine->source_corresp.canonical == &routine)
          each_routine->source_corresp.canonical = other;
  routine.source_corresp.canonical = other;
}

// Whether the program asks for all members of the class.
bool is_asked_for(const a_routine& routine) {
  const a_scope* scope =
      routine.source_corresp.is_class_member ? routine.source_corresp.parent_scope : nullptr;
  const a_template_instance* instance = scope ? scope->assoc_type->class_type_supplement->instance : nullptr;
  return instance && instance->is_explicitly_instantiated && !routine.compiler_generated;
}

bool make_instance(a_routine& routine) {
  if (routine.assoc_scope || !(is_used(&routine) || is_asked_for(routine))) return false;
  if (a_routine* canonical = canonical_entry(&routine); canonical != &routine)
    return !is_used(canonical) && (canonical->called = true);
  a_symbol* function = defining_function(routine);
  if (!function) return false;
  const a_type* object_type = f_skip_typerefs(routine.type)->object_type;
  const a_translation_unit_guard unit(function->routine->source_corresp.parent_scope);
  a_routine* other = routine_for_object_space(function, object_type ? object_space_of(object_type) : as_none);
  other->called = true;
  other->has_gnu_used_attribute |= routine.has_gnu_used_attribute || is_asked_for(routine);
  replace_by(routine, other);
  return true;
}

// The same for a static data member, which its class only declares.
bool make_instance(a_variable& variable) {
  const a_symbol* member = variable.source_corresp.symbol;
  if (!variable.source_corresp.is_class_member || !member || variable.storage_class != sc_extern ||
      !(variable.source_corresp.referenced || is_requested(&variable)))
    return false;
  if (a_variable* canonical = canonical_entry(&variable); canonical != &variable)
    return !std::exchange(canonical->source_corresp.referenced, true);
  const a_template_instance* instance = member->member_of->assoc_type->class_type_supplement->instance;
  const a_type* type = instance ? class_in_defining_source(*instance) : nullptr;
  const a_symbol* other = type ? find_in_member_table(type->assoc_scope, member->header) : nullptr;
  if (!other || other->kind != sk_variable || other->variable == &variable) return false;
  other->variable->source_corresp.referenced = true;
  variable.source_corresp.canonical = other->variable;
  return true;
}

}  // namespace

bool is_same_template(const a_template& a, const a_template& b) {
  return a.kind == b.kind && a.symbol->header == b.symbol->header &&
         have_same_parameters(a.params, b.params) && a.object_qualifiers == b.object_qualifiers &&
         (a.kind != templk_function || f_identical_types(a.pattern, b.pattern)) &&
         correspond(a.scope, b.scope);
}

void declare_export(a_template& templ, bool has_export, bool is_definition, a_source_position position) {
  const a_template_instance* class_around = innermost_scope().instance;
  const bool is_exported = has_export || (class_around && class_around->templ->is_exported);
  if (!is_exported || templ.is_exported) return;
  if (has_export && !is_definition && templ.definition.exists())
    return pos_diagnostic(ec_export_after_definition, position);
  templ.is_exported = true;
  run_state<the_exported_templates>().all.push_back(&templ);
}

bool lacks_exported_definitions() {
  const std::vector<a_template*>& all = run_state<the_exported_templates>().all;
  return std::any_of(all.begin(), all.end(), [](const a_template* templ) {
    return templ->kind == templk_class || !templ->definition.exists();
  });
}

void identify_exporting_unit(const a_token_span& source) {
  const std::vector<a_template*>& all = run_state<the_exported_templates>().all;
  const bool exports = std::any_of(all.begin(), all.end(), [](const a_template* templ) {
    return has_definition(*templ) && translation_unit_of(templ->scope) == curr_translation_unit;
  });
  if (!exports) return;
  uint64_t hash = hash_of_no_text;
  for (size_t place = source.first; place < source.end; ++place) {
    const a_cached_token& token = (*source.tokens)[place];
    hash = text_hash({"", 1}, text_hash(token.text, hash));  // with a NUL, so that they can't run together
    if (token.kind == tok_string_literal)
      hash = text_hash({token.constant->value, token.constant->length}, hash);
  }
  char id[17];
  std::snprintf(id, sizeof id, "%016" PRIx64, hash);
  note_first_translation_unit();
  curr_translation_unit->module_id = copy_string(id);
  db_trace("module_id", [&] { return "make_module_id: final string = " + std::string(id) + '\n'; });
}

bool make_exported_instances() {
  if (run_state<the_exported_templates>().all.empty() || total_errors) return false;
  bool has_made = false;
  for (a_translation_unit* unit = translation_units; unit; unit = unit->next) {
    const a_scope& file_scope = *unit->file_scope->il_scope;
    for (a_routine* routine = file_scope.routines; routine; routine = routine->next)
      has_made |= make_instance(*routine);
    for (a_variable* variable = file_scope.variables; variable; variable = variable->next)
      has_made |= make_instance(*variable);
  }
  return has_made;
}

}  // namespace fe
