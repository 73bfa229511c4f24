/*
 * Checks Microsoft's dllimport and dllexport on declarations and classes, and the placing of
 * selectany. Both attributes are reduced to a pair of flags, which is compared between a
 * declaration, its earlier ones, the class around it and that class's bases. Members of template
 * instances that carry an interface of their own are remembered for the run while they are
 * declared; the check of a whole class later reads that record. Functions and variables are thus
 * judged one by one, classes together with their bases and fields.
 */
#include "frontend/decl/dll_attributes.h"

#include <unordered_map>
#include <vector>

#include "frontend/classes/special_members.h"
#include "frontend/decl/attribute_handlers.h"
#include "frontend/decl/linkage.h"
#include "frontend/diag/diagnostics.h"
#include "frontend/host/memory.h"
#include "frontend/il/entity_lists.h"
#include "frontend/symbols/qualified_names.h"
#include "frontend/templates/template.h"
#include "frontend/types/predicates.h"

namespace fe {
namespace {

struct a_dll_interface {
  bool is_imported = false;
  bool is_exported = false;

  // Flags are only ever added, so several lists can be gathered into one value, and import and
  // export may both end up set.
  void add(const an_attribute* attributes) {
    for (const an_attribute* attribute : each(attributes)) {
      is_imported |= attribute->kind == ak_dllimport;
      is_exported |= attribute->kind == ak_dllexport;
    }
  }
  bool exists() const { return is_imported || is_exported; }
  bool operator!=(const a_dll_interface& other) const {
    return is_imported != other.is_imported || is_exported != other.is_exported;
  }
};

a_dll_interface interface_of(const a_source_correspondence& entity) {
  a_dll_interface interface;
  interface.add(entity.attributes);
  return interface;
}

a_dll_interface interface_of_class_around(const a_source_correspondence& entity) {
  // Anything that isn't a class member gets an empty interface, just like a member of a class
  // without one.
  const a_scope* scope = entity.is_class_member ? entity.parent_scope : nullptr;
  return scope ? interface_of(scope->assoc_type->source_corresp) : a_dll_interface();
}

// Those that say so themselves, in classes that templates have made.
struct the_dll_members {
  std::unordered_map<const a_type*, std::vector<const a_symbol*>> by_class;
};

bool lies_behind(a_source_position position, a_source_position other) {
  // Columns decide only on the same seq: column 8 lies behind column 5 there, and equal positions
  // don't lie behind each other.
  return position.seq == other.seq ? position.column > other.column : position.seq > other.seq;
}

// `template struct __declspec(dllexport) A<int>;` says it behind the template's name.
bool is_from_instantiation(const a_type* class_type) {
  // An attribute in the template's own definition stands before the template's name, so only one
  // written later, at the instantiation, lies behind it.
  const a_template_instance* instance = class_type->class_type_supplement->instance;
  if (!instance) return false;
  for (const an_attribute* attribute : each(class_type->source_corresp.attributes))
    if (lies_behind(attribute->position, instance->templ->symbol->position)) return true;
  return false;
}

void check_members_of_instance(const a_type* class_type, a_source_position position) {
  // A class without remembered members just gets an empty entry here.
  for (const a_symbol* member : run_state<the_dll_members>().by_class[class_type])
    pos_diagnostic(ec_class_and_inherited_member_instance_have_dll_interface, position, member);
}

void check_bases_of_instance(const a_type* class_type, a_source_position position) {
  for (const a_base_class* base : each(class_type->class_type_supplement->base_classes)) {
    const a_type* type = f_skip_typerefs(base->type);
    // A base that isn't an instance ends the descent, so what lies above it isn't visited.
    if (!type->class_type_supplement->instance) continue;
    // The position stays that of the class first asked about, however far up the member was found.
    check_members_of_instance(type, position);
    check_bases_of_instance(type, position);
  }
}

void check_definition(const a_decl_parse_state& state, const a_source_correspondence& entity) {
  const a_symbol* symbol = entity.symbol;
  // Anything without a symbol is treated as a function. A function may be defined if it is inline,
  // whether this declaration says so or its routine is already marked.
  if (symbol && symbol->kind != sk_routine)
    entity.is_class_member ? pos_diagnostic(ec_dllimport_defined, state.locator.position)
                           : pos_diagnostic(ec_cannot_initialize, state.locator.position, symbol);
  else if (!state.specifiers.is_inline && !(symbol && symbol->routine->is_inline))
    pos_diagnostic(ec_cannot_define_dllimport_function, state.locator.position);
}

// What the new declaration says against the earlier ones.
void check_redeclaration(const a_decl_parse_state& state, const a_source_correspondence& entity,
                         const a_dll_interface& declared) {
  // The entity must still have only its earlier attributes at this point, or the new ones would be
  // compared with themselves.
  const a_dll_interface earlier = interface_of(entity);
  if (!(declared != earlier)) return;
  const a_source_position position = state.locator.position;
  if (is_qualified(state.locator))
    pos_diagnostic(ec_dll_interface_ignored_on_qualified_declaration, position);
  else if (!earlier.exists())
    pos_diagnostic(ec_redeclaration_adds_dll_interface, position, entity.symbol);
  else
    pos_diagnostic(declared.is_exported ? ec_dll_interface_conflict_dllexport_assumed
                                        : ec_dll_interface_conflict_none_assumed,
                   position, entity.symbol);
}

}  // namespace

void check_dll_attributes(const a_decl_parse_state& state, const a_source_correspondence& entity,
                          bool is_definition) {
  if (!settings.microsoft_mode) return;
  a_dll_interface declared;
  // The attributes may stand among the specifiers or elsewhere in the declaration; both lists
  // count as one.
  declared.add(state.specifiers.attributes);
  declared.add(state.attributes);
  const a_source_position position = state.locator.position;
  // A sequence number of 0 is taken to mean that the symbol has no earlier declaration.
  const bool is_first = !entity.symbol || entity.symbol->decl_seq_number == 0;
  // This has to precede the return below: a body without any attribute is still examined if an
  // earlier declaration said dllimport.
  if (is_definition && (declared.is_imported || (!is_first && interface_of(entity).is_imported)))
    check_definition(state, entity);
  if (!declared.exists()) return;
  if (declared.is_imported && declared.is_exported)
    pos_diagnostic(ec_bad_combination_of_dll_attributes, position);
  const a_type* class_type = entity.is_class_member ? entity.parent_scope->assoc_type : nullptr;
  // Only the first declaration is recorded, so that a member isn't listed again when it is
  // redeclared.
  if (class_type && is_first && class_type->class_type_supplement->instance)
    run_state<the_dll_members>().by_class[class_type].push_back(entity.symbol);
  const bool is_of_class = interface_of_class_around(entity).exists();
  // When the interface comes from the instantiation, check_dll_interface_of_class reports such
  // members from the record, so nothing is said here.
  if (is_of_class && is_from_instantiation(class_type)) return;
  // The first case that applies wins, so a declaration gets at most one message from this chain.
  if (is_of_class)
    pos_diagnostic(ec_class_and_member_have_dll_interface, position);
  else if (in_unnamed_namespace())
    pos_diagnostic(ec_dll_interface_in_unnamed_namespace, position);
  else if (state.storage_class == sc_static && !entity.is_class_member)
    pos_diagnostic(ec_dll_interface_requires_external_linkage, position);
  else if (!is_first)
    check_redeclaration(state, entity, declared);
}

void check_dll_interface_of_class(const a_type* class_type) {
  const a_dll_interface own = interface_of(class_type->source_corresp);
  if (!settings.microsoft_mode || !own.exists()) return;
  // There is at least one attribute, because own.exists() was tested first. The position is that
  // of the first in the list.
  const a_source_position position = class_type->source_corresp.attributes->position;
  // Where the interface comes from the template itself, its members were already reported as they
  // were declared. The bases are searched in either case.
  if (is_from_instantiation(class_type)) check_members_of_instance(class_type, position);
  check_bases_of_instance(class_type, position);
  for (const a_base_class* base : each(class_type->class_type_supplement->base_classes)) {
    const a_dll_interface other = interface_of(base->type->source_corresp);
    // A base without an interface passes; import against export doesn't.
    if (other.exists() && other != own)
      pos_diagnostic(ec_base_class_has_different_dll_interface, base->position);
  }
  for (const a_field* field : each(class_type->field_list)) {
    const a_type* type = f_skip_typerefs(field->type);
    // Unnamed fields are passed over, and so are classes without a supplement, which is needed
    // below.
    if (!field->source_corresp.name || !is_class_struct_union_type(type) || !type->class_type_supplement)
      continue;
    // Plain data needs nothing from the library. Constructors or virtual functions make the class
    // of the field matter to users of the interface.
    const bool has_code = constructors_of(type) || type->class_type_supplement->any_virtual_functions;
    if (has_code && !interface_of(type->source_corresp).exists())
      pos_diagnostic(ec_field_without_dll_interface, field->source_corresp.decl_position);
  }
}

// On a class, a function or a variable; the others are warned of in the table.
void apply_dll_interface(an_attribute_use& use) {
  // Without a type the attribute isn't on a class or enumeration, and check_dll_attributes deals
  // with it from the declaration.
  const a_type* type = use.type();
  if (!type) return;
  // Looks at the whole list of the type instead of this one use, so that import and export written
  // separately are seen together.
  const a_dll_interface declared = interface_of(type->source_corresp);
  if (is_enum_type(type))
    use.reject(ec_extended_modifier_ignored_on_enum);
  else if (!is_cplusplus())
    use.reject(ec_struct_declspec_ignored_in_C_mode, use.attribute.name);
  else if (declared.is_imported && declared.is_exported)
    use.reject(ec_bad_combination_of_dll_attributes);
  else if (in_unnamed_namespace())
    pos_diagnostic(ec_dll_interface_in_unnamed_namespace, use.attribute.position);
}

void apply_selectany(an_attribute_use& use) {
  // A static data member is refused. The use must be on a variable, since variable() isn't tested
  // for null.
  if (use.variable()->source_corresp.is_class_member)
    use.reject(ec_decl_modifiers_invalid_for_this_decl, use.attribute.name);
}

}  // namespace fe
