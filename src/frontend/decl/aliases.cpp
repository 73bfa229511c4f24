// How entities appear to the linker: their ELF visibility, and the aliases among them.
#include <unordered_map>
#include <vector>

#include "frontend/decl/attribute_handlers.h"
#include "frontend/decl/linkage.h"
#include "frontend/diag/diagnostics.h"
#include "frontend/driver/settings.h"
#include "frontend/host/memory.h"
#include "frontend/symbols/lookup.h"
#include "frontend/symbols/references.h"
#include "frontend/symbols/scope_stack.h"
#include "frontend/symbols/symbol_table.h"
#include "frontend/symbols/translation_units.h"

namespace fe {
namespace {

// An alias may name what is defined later, so it is resolved at the end.
struct an_alias_fixup {
  a_symbol* alias;
  const char* target;
  a_source_position position;
};

struct a_pushed_visibility {
  an_elf_visibility_kind visibility;
  bool is_of_namespace;
};

struct a_linker_names_state {
  std::vector<a_pushed_visibility> visibility_stack;
  std::vector<an_alias_fixup> alias_fixups;
  std::unordered_map<std::string_view, a_symbol*> asm_names;
};

a_linker_names_state& state() { return run_state<a_linker_names_state>(); }

// A function of C may have been defined by its name in another namespace.
bool is_definition_or_alias(const a_symbol* symbol) {
  return symbol->defined || symbol->declared_as_alias ||
         (is_cplusplus() && symbol->kind == sk_routine && symbol->routine->assoc_scope);
}

// A function or variable that the linker knows by that name, though it belongs to a namespace; else null.
a_symbol* find_unmangled_entity(const a_symbol_header* name) {
  for (a_symbol* external = known_to_translation_unit(name->current_symbols[ns_extern]); external;
       external = known_to_translation_unit(external->next_in_name_chain)) {
    if (!external->extern_descr->has_c_linkage) continue;
    const an_extern_symbol_descr& entity = *external->extern_descr;
    if (external->kind == sk_extern_routine && entity.routine) return entity.routine->source_corresp.symbol;
    if (external->kind == sk_extern_variable && entity.variable)
      return entity.variable->source_corresp.symbol;
  }
  return nullptr;
}

// Null if nothing has the name.
a_symbol* find_alias_target(const an_alias_fixup& fixup) {
  a_locator locator = make_locator(fixup.target, fixup.position);
  a_symbol* target = is_cplusplus() ? find_unmangled_entity(locator.header) : nullptr;
  if (!target) target = file_scope_id_lookup(locator);
  if (target && (target->kind != fixup.alias->kind || is_definition_or_alias(target))) return target;
  const auto named = state().asm_names.find(fixup.target);
  return named != state().asm_names.end() ? named->second : target;
}

template <class Entity>
void resolve_alias(const an_alias_fixup& fixup, Entity* a_symbol::*entity, Entity* Entity::*aliased) {
  Entity* alias = fixup.alias->*entity;
  a_symbol* target = find_alias_target(fixup);
  if (target && target->kind != fixup.alias->kind) {
    return pos_diagnostic(ec_aliased_name_bad_kind, fixup.alias->position, target);
  }
  if (!target || (!is_definition_or_alias(target) && !alias->is_weakref)) {
    alias->asm_name = fixup.target;
    if (alias->is_weakref) return;
    return pos_diagnostic(settings.gnu_version >= 40000 ? es_discretionary_error : es_warning,
                          ec_aliased_name_undeclared, fixup.position, fixup.target);
  }
  for (const Entity* link = target->*entity; link; link = link->*aliased) {
    if (link == alias) return pos_diagnostic(ec_alias_loop, fixup.position);
  }
  alias->*aliased = target->*entity;
  record_symbol_reference(rk_reference | rk_read, target, fixup.alias->position);
}

bool has_own_definition(const a_symbol* alias) {
  if (alias->kind == sk_routine) return alias->routine->assoc_scope != nullptr;
  return alias->variable->init_kind != initk_none || alias->variable->storage_class == sc_unspecified;
}

}  // namespace

an_elf_visibility_kind ELF_visibility_from_string(std::string_view name) {
  if (name == "hidden") return evk_hidden;
  if (name == "protected") return evk_protected;
  if (name == "internal") return evk_internal;
  return name == "default" ? evk_default : evk_unspecified;
}

void push_ELF_visibility(an_elf_visibility_kind visibility, bool is_of_namespace) {
  state().visibility_stack.push_back({visibility, is_of_namespace});
}

void pop_ELF_visibility(bool ends_namespace) {
  std::vector<a_pushed_visibility>& stack = state().visibility_stack;
  if (stack.empty()) return diagnostic(ec_ELF_visibility_stack_empty);
  if (ends_namespace && !stack.back().is_of_namespace) diagnostic(ec_ELF_visibility_pop_mismatch);
  stack.pop_back();
}

bool push_visibility_of_namespace(const an_attribute* attributes) {
  bool is_pushed = false;
  for (const an_attribute* attribute : each(attributes)) {
    if (attribute->kind != ak_visibility || is_pushed) {
      pos_diagnostic(ec_wrong_entity_for_attribute, attribute->position, attribute->name);
      continue;
    }
    const an_elf_visibility_kind visibility =
        ELF_visibility_from_string(attribute->arguments->constant->value);
    if (visibility == evk_unspecified)
      pos_diagnostic(es_error, ec_unrecognized_visibility, attribute->arguments->position);
    push_ELF_visibility(visibility, /*is_of_namespace=*/true);
    is_pushed = true;
  }
  return is_pushed;
}

void update_for_default_ELF_visibility(an_elf_visibility_kind& visibility, const a_type* class_type) {
  if (class_type && visibility == evk_unspecified)
    visibility = class_type->class_type_supplement->ELF_visibility;
  if (visibility != evk_unspecified || innermost_function_scope || state().visibility_stack.empty()) return;
  visibility = state().visibility_stack.back().visibility;
}

void apply_visibility(an_attribute_use& use) {
  if (!settings.gnu_visibility_attribute_enabled)
    return use.reject(ec_unrecognized_attribute, use.attribute.name);
  a_type* type = use.type();
  const bool is_open_class = type && type->class_type_supplement && type->incomplete && is_cplusplus();
  if (type && (!is_open_class || settings.gnu_version < 40000))
    return use.reject(ec_attribute_does_not_apply_to_type, type);
  const an_elf_visibility_kind wanted = ELF_visibility_from_string(use.string());
  if (wanted == evk_unspecified) return use.reject(es_error, ec_unrecognized_visibility);
  an_elf_visibility_kind& visibility = type            ? type->class_type_supplement->ELF_visibility
                                       : use.routine() ? use.routine()->ELF_visibility
                                                       : use.variable()->ELF_visibility;
  if (visibility != evk_unspecified && visibility != wanted) return use.reject(ec_gnu_visibility_conflict);
  visibility = wanted;
}

// A body that is only meant for inlining gives way to the alias.
static void discard_inline_definition(a_routine* routine, a_source_position position) {
  if (!settings.gcc_mode || !routine->is_inline || !routine->definition_for_inlining_only ||
      !routine->assoc_scope)
    return;
  pos_diagnostic(ec_ignoring_inline_definition_because_of_alias, position);
  discard_inline_body(routine);
  routine->source_corresp.symbol->defined = false;
}

void apply_alias(an_attribute_use& use) {
  if (use.routine() && innermost_function_scope) {
    return use.reject(ec_local_function_attribute_ignored, use.attribute.name);
  }
  if (use.routine()) discard_inline_definition(use.routine(), use.attribute.position);
  a_symbol* alias = (use.routine() ? use.routine()->source_corresp : use.variable()->source_corresp).symbol;
  alias->declared_as_alias = true;
  state().alias_fixups.push_back({alias, use.string(), use.attribute.position});
}

void apply_weakref(an_attribute_use& use) {
  apply_weak(use);
  (use.routine() ? use.routine()->is_weakref : use.variable()->is_weakref) = true;
  if (use.attribute.arguments) apply_alias(use);
}

void record_asm_name_for_lookup(a_symbol* symbol, const char* asm_name) {
  a_symbol*& known = state().asm_names[asm_name];
  if (!known || !is_definition_or_alias(known)) known = symbol;
}

void process_alias_fixup_list() {
  for (const an_alias_fixup& fixup : state().alias_fixups) {
    if (has_own_definition(fixup.alias)) {
      pos_diagnostic(ec_alias_cannot_have_definition, fixup.alias->position);
    } else if (fixup.alias->kind == sk_routine) {
      resolve_alias(fixup, &a_symbol::routine, &a_routine::aliased_routine);
    } else {
      resolve_alias(fixup, &a_symbol::variable, &a_variable::aliased_variable);
    }
  }
}

}  // namespace fe
