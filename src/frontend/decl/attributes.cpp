// Attaches attributes: checks that each may stand on its entity, and calls its handler.
#include <algorithm>

#include "frontend/decl/attribute_handlers.h"
#include "frontend/decl/attribute_lists.h"
#include "frontend/diag/diagnostics.h"
#include "frontend/driver/settings.h"
#include "frontend/host/debug.h"
#include "frontend/il/alloc.h"
#include "frontend/il/entity_lists.h"
#include "frontend/symbols/symbol.h"
#include "frontend/types/integers.h"
#include "frontend/types/predicates.h"

namespace fe {
namespace {

// What an attribute asks of its entity. Those that begin with "preferably" or "not" only warn.
enum class a_requirement {
  none,
  external,
  preferably_external,
  as_weakref,
  never_local,
  not_local,
  never_automatic,
  not_automatic,
  not_register,
  inline_routine,
  kernel,
  member,
  virtual_or_defined,  // a function or a class; whether a member is virtual is seen later
  preferably_defined,
};

// The flag is a template argument, so each instantiation takes nothing but the use and can stand
// as a handler in the rules. It dereferences the routine unchecked: a rule that names it must
// admit functions only.
template <bool a_routine::*flag>
void set_flag(an_attribute_use& use) {
  use.routine()->*flag = true;
}
// The overload for variables. The class that the member pointer belongs to picks between the two.
template <bool a_variable::*flag>
void set_flag(an_attribute_use& use) {
  use.variable()->*flag = true;
}

// Both strings are sets of the letters that entity_letter returns. A letter in targets lets the
// attribute through, and one in ignored_on turns the error for a wrong entity into a warning. The
// handler may be null; the attribute is then checked and nothing more.
struct an_attribute_rule {
  std::string_view targets;
  std::string_view ignored_on;
  a_requirement requirement;
  an_attribute_handler* handler;
};

// By an_attribute_kind.
constexpr an_attribute_rule attribute_rules[] = {
    {},
#define ATTRIBUTE(name, arguments, targets, ignored_on, requirement, handler) \
  {targets, ignored_on, a_requirement::requirement, handler},
#include "frontend/decl/attributes.def"
};

// The entity's letter in attributes.def.
char entity_letter(const an_attribute_use& use) {
  switch (use.kind) {
    case iek_type:
      // The tag position is asked first, so even an attribute that transforms type specifiers
      // counts as 'e' or 'c' there, and never as 'T'.
      if (use.is_in_tag_position()) return is_enum_type(use.type()) ? 'e' : 'c';
      return use.attribute.transforms_type_specifier ? 'T' : 't';
    case iek_field:
      return 'd';
    case iek_label:
      return 'l';
    case iek_param_type:
      return 'p';
    case iek_routine:
      return 'r';
    case iek_variable:
      return 'v';
    default:
      // Kinds without a letter of their own, such as iek_none and iek_statement, share this one.
      return '0';
  }
}

// Of all requirements, just the two about definitions mean anything for a type. A type without a
// symbol passes, as there is no definition to ask for.
void check_class_requirement(an_attribute_use& use, a_requirement requirement) {
  const a_symbol* symbol = use.type()->source_corresp.symbol;
  if ((requirement != a_requirement::virtual_or_defined &&
       requirement != a_requirement::preferably_defined) ||
      !symbol || symbol->defined)
    return;
  use.reject(requirement == a_requirement::preferably_defined ? es_warning : es_error,
             ec_attr_requires_definition, use.attribute.name);
}

void check_requirement(an_attribute_use& use, a_requirement requirement) {
  const a_routine* routine = use.routine();
  const a_variable* variable = use.variable();
  if (use.type()) return check_class_requirement(use, requirement);
  // Fields, labels and parameter types carry no storage class to check, so they pass whatever the
  // rule asks.
  if (!routine && !variable) return;
  const a_storage_class storage_class = routine ? routine->storage_class : variable->storage_class;
  // No storage class at all counts as external, which is the default of C for functions and
  // file-scope variables.
  const bool is_external = storage_class == sc_extern || storage_class == sc_unspecified;
  const bool is_automatic = variable && !has_static_storage(variable);
  const bool is_local = variable && variable->source_corresp.is_local_to_function;
  // The objection is either an error code alone or a severity and a code. The attribute's name
  // goes behind it in both cases, as the argument of the message.
  const auto require = [&](bool holds, auto... objection) {
    if (!holds) use.reject(objection..., use.attribute.name);
  };
  switch (requirement) {
    case a_requirement::none:
    case a_requirement::preferably_defined:
      return;
    case a_requirement::virtual_or_defined:
      // This reads the routine without a test, as inline_routine and kernel do below, so a rule
      // with one of these three must not list 'v' among its targets.
      return require(routine->source_corresp.is_class_member, ec_attr_requires_virtual_function);
    case a_requirement::member:
      if (routine) return require(routine->source_corresp.is_class_member, ec_attr_requires_member_function);
      return require(variable->source_corresp.is_class_member, ec_attr_must_appear_in_class_definition);
    case a_requirement::external:
      return require(is_external, es_error, ec_attribute_requires_external_linkage);
    case a_requirement::preferably_external:
      return require(is_external, ec_attribute_requires_external_linkage);
    case a_requirement::as_weakref:  // once it stood on the name of the other entity
      // The demand turns around with the version: 40199 still wants an external entity, while
      // 40200 and later object to one.
      if (settings.gnu_version < 40200)
        return require(is_external, es_error, ec_attribute_requires_external_linkage);
      return require(!is_external, ec_attr_disallows_external_linkage);
    case a_requirement::never_local:
      return require(!is_local, ec_attribute_does_not_apply_to_local_variable);
    case a_requirement::not_local:
      return require(!is_local, es_warning, ec_attribute_does_not_apply_to_local_variable);
    case a_requirement::never_automatic:
      return require(!is_automatic, es_error, ec_attr_disallows_automatic_storage);
    case a_requirement::not_automatic:
      return require(!is_automatic, ec_attr_disallows_automatic_storage);
    case a_requirement::not_register:
      return require(storage_class != sc_register, ec_attr_disallows_register_storage);
    case a_requirement::inline_routine:
      return require(routine->is_inline, ec_attr_requires_inline);
    case a_requirement::kernel:
      return require(routine->is_ocl_kernel, ec_attribute_not_allowed);
  }
}

void apply_attribute(an_attribute_use& use) {
  if (use.attribute.kind == ak_unrecognized) return;
  // The kinds and the rules are generated from the same attributes.def, so the kind is the index.
  // The empty rule in front belongs to ak_unrecognized, which has returned already.
  const an_attribute_rule& rule = attribute_rules[use.attribute.kind];
  const char letter = entity_letter(use);
  if (rule.targets.find(letter) == std::string_view::npos) {
    // A misplaced attribute is only a warning in three cases: the rule lists the letter, a GNU
    // attribute that doesn't transform the type stands on a type, or a declspec stands on a tag.
    // With targets "v" and an empty ignored_on, a function gives 'r' and thus an error.
    const bool is_ignored =
        rule.ignored_on.find(letter) != std::string_view::npos ||
        (use.type() && !use.attribute.transforms_type_specifier && !use.attribute.is_declspec) ||
        (use.attribute.is_declspec && use.is_in_tag_position());
    return use.reject(is_ignored ? es_warning : es_error, ec_wrong_entity_for_attribute, use.attribute.name);
  }
  db_trace("trace_attributes",
           [&] { return "ATTR apply " + std::string(use.attribute.name) + ".\nATTR END\n"; });
  check_requirement(use, rule.requirement);
  // The kind is read again because the requirement may have turned the attribute down, and
  // ak_unrecognized marks one that can't take effect.
  if (use.attribute.kind != ak_unrecognized && rule.handler) rule.handler(use);
}

// Parameter types and statements keep their list in themselves, all others in their source
// correspondence. Null means that there is nowhere to store a list, as for iek_none.
an_attribute** get_attribute_link(void* entity, an_il_entry_kind kind) {
  if (kind == iek_param_type) return &static_cast<a_param_type*>(entity)->attributes;
  if (kind == iek_statement) return &static_cast<a_statement*>(entity)->attributes;
  a_source_correspondence* declared = entity ? source_corresp_for_il_entry(entity, kind) : nullptr;
  return declared ? &declared->attributes : nullptr;
}

// Splits the list in two without copying. Both parts keep their order, and either may come out
// null.
template <class Predicate>
an_attribute* extract_attributes_if(an_attribute*& list, Predicate is_wanted) {
  an_attribute_list wanted, others;
  for (an_attribute* attribute : each(list)) {
    // Each node is cut off before it is appended, or the last one of either part could still lead
    // into the other.
    attribute->next = nullptr;
    (is_wanted(*attribute) ? wanted : others).append(attribute);
  }
  list = others.first();
  return wanted.first();
}

}  // namespace

// Both bounds are inclusive. They are compared in the wide type, before the cast: 4294967297 cut
// down to a 32-bit int would pass as 1. On failure the attribute becomes ak_unrecognized, so a
// handler must give up when it gets nullopt.
std::optional<int> an_attribute_use::integer(const an_attribute_arg& argument, int least, int greatest) {
  const a_wide_integer value = value_of_integer_constant(*argument.constant);
  if (value >= least && value <= greatest) return int(value);
  pos_diagnostic(ec_invalid_argument_to_attribute, argument.position, attribute.name);
  attribute.kind = ak_unrecognized;
  return std::nullopt;
}

// Takes for granted that there is a first argument and that it is a string constant.
const char* an_attribute_use::string() const { return attribute.arguments->constant->value; }

void attach_attributes(an_attribute* list, void* entity, an_il_entry_kind kind) {
  if (!list) return;
  // The nodes themselves are linked in, so one list can't be attached to two entities. Since the
  // new part is put at the end, the loop below walks only that part and doesn't apply earlier
  // attributes again.
  if (an_attribute** link = get_attribute_link(entity, kind)) *f_last_attribute_link(link) = list;
  for (an_attribute* attribute : each(list)) {
    an_attribute_use use{*attribute, entity, kind};
    apply_attribute(use);
  }
}

a_type* transform_type_with_gnu_attributes(a_type* type, an_attribute*& list) {
  const auto transforms = [](const an_attribute& attribute) { return attribute.transforms_type_specifier; };
  for (an_attribute* attribute : each(extract_attributes_if(list, transforms))) {
    if (is_error_type(type)) break;
    an_attribute_use use{*attribute, type, iek_type};
    apply_attribute(use);
    // The type is read back after each attribute, so the next one works on what the previous one
    // has made of it.
    type = use.type();
  }
  return type;
}

a_type* transform_aliased_type(a_type* type, an_attribute*& list) {
  // These two kinds leave the caller's list, and the others stay in it for the caller to attach.
  an_attribute* for_type = extract_attributes(list, {ak_vector_size, ak_annotate});
  return transform_type_with_gnu_attributes(type, for_type);
}

an_attribute* extract_attributes(an_attribute*& list, std::initializer_list<an_attribute_kind> kinds) {
  return extract_attributes_if(list, [&](const an_attribute& attribute) {
    return std::find(kinds.begin(), kinds.end(), attribute.kind) != kinds.end();
  });
}

an_attribute* copy_of_attributes_list(const an_attribute* list) {
  an_attribute_list copies;
  for (const an_attribute* attribute : each(list)) {
    an_attribute* copy = new_il(*attribute);
    // The copied node still points to its old successor, which belongs to the original list.
    copy->next = nullptr;
    copies.append(copy);
  }
  return copies.first();
}

// For an empty list this is the link itself, otherwise the null link in the last node. Writing
// through it appends in either case.
an_attribute** f_last_attribute_link(an_attribute** link) {
  while (*link) link = &(*link)->next;
  return link;
}

// The type gets a node of its own around it, so that what is set on the node doesn't reach other
// users of the type.
a_type* make_typeref_for_attributes(a_type* type) {
  a_type* typeref = alloc_type(tk_typeref);
  typeref->typeref_type = type;
  typeref->for_type_attributes = true;
  return typeref;
}

}  // namespace fe
