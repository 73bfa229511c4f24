// Scans `: public A, B` and makes a field for each base.
#include "frontend/classes/base_specifiers.h"

#include <optional>

#include "frontend/classes/virtual_functions.h"
#include "frontend/decl/attributes.h"
#include "frontend/decl/microsoft_modifiers.h"
#include "frontend/decl/parse_state.h"
#include "frontend/diag/diagnostics.h"
#include "frontend/host/debug.h"
#include "frontend/il/alloc.h"
#include "frontend/il/entity_lists.h"
#include "frontend/il/make_types.h"
#include "frontend/il_text/il_text.h"
#include "frontend/symbols/lookup.h"
#include "frontend/symbols/qualified_names.h"
#include "frontend/symbols/references.h"
#include "frontend/symbols/scope_stack.h"
#include "frontend/templates/packs.h"
#include "frontend/templates/scopes.h"
#include "frontend/templates/trials.h"
#include "frontend/types/predicates.h"

namespace fe {
namespace {

std::optional<an_access> access_for(a_token_kind token) {
  switch (token) {
    case tok_public:
      return an_access::as_public;
    case tok_protected:
      return an_access::as_protected;
    case tok_private:
      return an_access::as_private;
    default:
      return std::nullopt;
  }
}

// virtual public    in any order
an_access scan_access_of_base(an_access by_default, bool& is_virtual) {
  std::optional<an_access> access;
  // Starts with the current token and stops at the first that is neither `virtual` nor an access
  // keyword, leaving it for the name.
  for (;; get_token()) {
    if (curr_token == tok_virtual) {
      if (is_opencl()) diagnostic(ec_virtual_not_allowed);
      if (is_virtual) diagnostic(es_error, ec_dupl_decl_specifier);
      // In OpenCL the keyword is reported and then ignored, so the base is treated as an ordinary
      // one.
      is_virtual = !is_opencl();
    } else if (const std::optional<an_access> keyword = access_for(curr_token)) {
      if (access) diagnostic(ec_access_already_specified);
      // After the error for a second keyword, the later one counts.
      access = keyword;
    } else {
      break;
    }
  }
  if (!access)
    diagnostic(es_remark, ec_missing_access_specifier,
               by_default == an_access::as_private ? "private" : "public");
  return access.value_or(by_default);
}

bool names_anything(a_locator name) {
  // The locator is a copy, so clearing its symbol leaves the caller's as it was.
  name.symbol = nullptr;
  return normal_id_lookup(name) || name.error_name;
}

// What isn't a class hides none here.
a_symbol* curr_class_symbol() {
  a_symbol* symbol = curr_type_symbol();
  if (curr_token != tok_identifier || (symbol && is_class_struct_union_type(symbol->type))) return symbol;
  // After `struct A {}; int A;`, the base name A still means the struct. If the plain lookup found
  // no class, a second one asks for class names. A template or pack found that way isn't taken,
  // and the first result stands.
  a_locator name = locator_for_curr_id;
  a_symbol* hidden = normal_id_lookup(name, a_sought::class_name);
  return hidden && hidden->kind != sk_class_template && hidden->kind != sk_pack ? hidden : symbol;
}

// The class that the current token names, or null after an error.
a_type* scan_base_name() {
  a_symbol* symbol = curr_class_symbol();
  if (curr_token != tok_identifier) {
    syntax_error(ec_exp_identifier);
    return nullptr;
  }
  // Copied before get_token() moves on, as the messages below still need the name and its
  // position.
  const a_locator name = locator_for_curr_id;
  get_token();
  // Returns null without a message of its own.
  if (name.error_name || (symbol && is_error_type(symbol->type))) return nullptr;
  if (!symbol || !is_class_struct_union_type(symbol->type)) {
    // A qualified name that finds nothing at all is reported as missing; one that finds something
    // else is reported as not being a class.
    if (!symbol && is_qualified(name) && !names_anything(name))
      report_missing_name(name, a_sought_name::class_name);
    else
      pos_diagnostic(ec_not_a_class_or_struct_name, name.position);
    reference_to_invalid_name(name);
    return nullptr;
  }
  record_symbol_reference(rk_reference, symbol, name.position);
  a_type* type = f_skip_typerefs(symbol->type);
  if (type->incomplete) complete_class_if_possible(type);  // it may turn out to be final
  // One message per base: the first reason that applies. Incompleteness is tested last, so a union
  // or a final class gets its own message even if it is incomplete.
  if (is_union_type(type)) {
    pos_diagnostic(ec_bad_base_class, name.position);
  } else if (f_find_attribute(ak_final, type->source_corresp.attributes)) {
    pos_diagnostic(ec_final_base_class, name.position);
  } else if (type->class_type_supplement->sealed) {
    pos_diagnostic(ec_sealed_base_class, name.position);
  } else if (is_incomplete_type(type)) {
    pos_diagnostic(ec_incomplete_type_not_allowed, name.position);
  } else {
    return type;
  }
  return nullptr;
}

bool is_direct_base(const a_type* type, const a_type* base) {
  // Looks at direct bases only, as the same class may well be an indirect base again. Typedefs
  // have been removed from the names by now, so a base repeated under a typedef's name is found,
  // too.
  for (const a_base_class* earlier : each(type->class_type_supplement->base_classes))
    if (earlier->type == base) return true;
  return false;
}

// The parts of an object that are bases. They double with each level of classes that have two bases of the
// level below, so a class has no more of them than can be laid out quickly.
constexpr int max_base_subobjects = 512;
int count_base_subobjects(const a_type* type) {
  int count = 0;
  // Each base counts itself and all below it: two bases with one base each make 2 + 2 = 4. A
  // virtual base is counted wherever it appears. The limit on accepted classes also bounds this
  // recursion.
  for (const a_base_class* base : each(type->class_type_supplement->base_classes))
    count += 1 + count_base_subobjects(base->type);
  return count;
}

// For a virtual base, a pointer.
a_field* make_base_field(a_type* base, a_source_position position, bool is_virtual) {
  a_field* field = new_il<a_field>();
  field->type = is_virtual ? make_pointer_type(base) : base;
  // A virtual base isn't part of the object at this place; the field just points to it.
  field->is_base_subobject = !is_virtual;
  field->compiler_generated = true;
  field->source_corresp.decl_position = position;
  return field;
}

class a_base_scanner {
 public:
  // Both links are places to insert at. The list of bases has to be empty at the start, since the
  // first base is stored over its head; fields already present are kept and move behind.
  explicit a_base_scanner(a_type* type)
      : type_(type),
        by_default_(type->class_type_supplement->declared_as_class ? an_access::as_private
                                                                   : an_access::as_public),
        link_(&type->class_type_supplement->base_classes),
        field_link_(&type->field_list) {}

  // [virtual] [public] name
  void scan() {
    const a_source_position position = pos_curr_token;
    // Remembered before the specifiers are read, so that the check for template arguments below
    // sees all the tokens of this base.
    const size_t start = curr_token_place();
    bool is_virtual = false;
    an_access access = scan_access_of_base(by_default_, is_virtual);
    // Reported for a virtual base and for each base after the first one added.
    if (is_virtual || type_->class_type_supplement->base_classes)
      embedded_cplusplus_noncompliance_diagnostic(position, ec_multiple_inheritance_in_embedded_cplusplus);
    if (type_->class_type_supplement->is_interface && access != an_access::as_public) {
      pos_diagnostic(ec_interface_cannot_have_private_or_protected, position);
      access = an_access::as_public;
    }
    a_type* base = scan_base_name();
    const bool is_dependent = names_argument_of_instance(tokens_since(start));
    // Sticky: one base that failed or may have unknown members marks the class, whatever the
    // others are. A null base must not reach the call.
    type_->class_type_supplement->has_unknown_bases |= !base || may_have_unknown_members(base);
    // The bases of a union are still scanned, so mistakes in them are reported, but none is added.
    if (!base || is_union_type(type_)) return;
    // Only reports; the base is added all the same.
    check_interface(base, position, is_virtual);
    if (is_direct_base(type_, base)) return pos_diagnostic(ec_dupl_base_class_name, position);
    // The base itself isn't in either count. Sums up to 511 pass, and with the base the class then
    // has at most 512.
    if (count_base_subobjects(type_) + count_base_subobjects(base) >= max_base_subobjects)
      return pos_diagnostic(ec_class_too_large, position);
    a_field* field = make_base_field(base, position, is_virtual);
    *link_ = new_il(a_base_class{nullptr, base, type_, field, position, access, is_virtual, is_dependent});
    // Moves to the end of the list, which keeps the bases in the order of their declaration,
    // virtual or not.
    link_ = &(*link_)->next;
    add_field(field, is_virtual);
    // Gathered from each base, so a const member deep in the hierarchy is known without walking it
    // again.
    type_->any_const_member |= base->any_const_member;
    type_->any_volatile_member |= base->any_volatile_member;
    type_->class_type_supplement->any_mutable_member |= base->class_type_supplement->any_mutable_member;
  }

 private:
  void check_interface(const a_type* base, a_source_position position, bool is_virtual) const {
    if (!type_->class_type_supplement->is_interface) return;
    if (is_virtual || !base->class_type_supplement->is_interface)
      pos_diagnostic(
          is_virtual ? ec_interface_cannot_have_virtual_base : ec_interface_must_derive_from_interface,
          position);
  }

  // The pointers to virtual bases lie behind the other bases.
  void add_field(a_field* field, bool is_virtual) {
    // For `: A, virtual B, C`, A is stored and the link moves behind it. The pointer to B goes to
    // the end of the list and leaves the link alone, so C is inserted before it. The fields are
    // then A, C, pointer to B.
    a_field** place = field_link_;
    while (is_virtual && *place) place = &(*place)->next;
    field->next = *place;
    *place = field;
    // Advancing this for a virtual base, too, would put later ordinary bases behind its pointer.
    if (!is_virtual) field_link_ = &field->next;
  }

  a_type* const type_;
  const an_access by_default_;
  a_base_class** link_;
  a_field** field_link_;
};

}  // namespace

// Expects the ":" as the current token and ends at the first token after a base that isn't a
// comma.
void scan_base_specifiers(a_type* type) {
  db_trace("base_specifiers", [&] { return "scanning base classes for " + form_type(type) + '\n'; });
  if (is_union_type(type)) diagnostic(ec_base_class_not_allowed_for_union);
  a_base_scanner bases(type);
  const a_stop_token comma(tok_comma), brace(tok_lbrace);
  do {
    get_token();  // the ":" or ","
    a_pack_expansion expansion({tok_comma, tok_lbrace});
    // A base without `...` is scanned once. An expansion is scanned once for each element, so an
    // empty pack adds no base.
    if (!expansion) bases.scan();
    while (expansion.go_to_next_element()) bases.scan();
  } while (curr_token == tok_comma);
  // Has to wait for the loop to end, when the direct bases are complete.
  collect_virtual_bases(type);
  check_inheritance_kind(type);
}

}  // namespace fe
