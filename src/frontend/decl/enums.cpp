// Scans enumerations, and chooses the integer type that holds their values.
#include <algorithm>

#include "frontend/decl/attribute_lists.h"
#include "frontend/decl/tags.h"
#include "frontend/diag/diagnostics.h"
#include "frontend/diag/severity.h"
#include "frontend/expr/expr.h"
#include "frontend/host/memory.h"
#include "frontend/il/alloc.h"
#include "frontend/il/constants.h"
#include "frontend/il/entity_lists.h"
#include "frontend/il/make_types.h"
#include "frontend/symbols/members.h"
#include "frontend/symbols/references.h"
#include "frontend/symbols/scope_stack.h"
#include "frontend/symbols/symbol_table.h"
#include "frontend/types/integers.h"
#include "frontend/types/layout.h"

namespace fe {
namespace {

constexpr an_integer_kind largest_enum_kind = ik_unsigned_long_long;

// Zero is in every range, so it needn't be left out.
struct a_value_range {
  a_wide_integer least = 0;
  a_wide_integer greatest = 0;

  bool fits(an_integer_kind kind) const {
    return in_range_for_integer_kind(least, kind) && in_range_for_integer_kind(greatest, kind);
  }
  // The kinds are ordered by size. ik_none if none will do.
  an_integer_kind first_fitting_kind(an_integer_kind first) const {
    int kind = first;
    while (kind != ik_none && !fits(an_integer_kind(kind))) ++kind;
    return an_integer_kind(kind);
  }
};

// `next` is the value that it has without an "=". `base` is the enumeration's kind if that is fixed, else
// ik_none.
a_constant scan_enumerator_value(a_wide_integer next, an_integer_kind base) {
  a_constant value;
  if (loop_token(tok_assign)) {
    value = scan_integral_constant_expression();
    if (value.kind != ck_integer) return value;
    next = value_of_integer_constant(value);
  }
  const bool is_fixed = base != ik_none;
  an_integer_kind kind = a_value_range{next, next}.first_fitting_kind(ik_int);
  if (is_fixed) kind = in_range_for_integer_kind(next, base) ? base : ik_none;
  if (!is_fixed && !settings.enum_types_can_be_larger_than_int && kind != ik_int) kind = ik_none;
  if (kind == ik_none) {
    const bool is_cut = is_fixed && settings.microsoft_mode;
    if (is_fixed)
      diagnostic(is_cut ? es_warning : es_error, ec_enum_value_out_of_underlying_range, integer_type(base));
    else
      diagnostic(ec_enum_value_out_of_int_range);
    if (is_cut)
      set_integer_constant(value, an_integer_value(next), base);
    else
      set_error_constant(value);
  } else {
    value = {};
    set_integer_constant(value, an_integer_value(next), kind);
  }
  return value;
}

a_constant* declare_enumerator(a_locator& locator, const a_constant& value) {
  a_constant* constant = alloc_unshared_constant(value);
  a_symbol* symbol = enter_local_symbol(sk_constant, locator);
  symbol->constant = constant;
  set_source_corresp(constant->source_corresp, symbol);
  set_parent_scope(constant->source_corresp, il_scope_for_declaration(constant->source_corresp));
  record_symbol_declaration(rk_declaration | rk_definition, symbol, locator.position);
  return constant;
}

// So that `E::name` finds it, though the scope around has the name, too.
void add_to_scope_of_enum(const a_symbol& enumerator, a_scope* scope) {
  auto* member = alloc_record<a_symbol>(enumerator);
  member->member_of = scope;
  add_to_member_table(member);
}

bool comma_and_name_follow(const a_type* type, an_integer_kind base) {
  const a_source_position comma = pos_curr_token;
  if (!loop_token(tok_comma)) return false;
  if (curr_token != tok_rbrace) return true;
  const bool is_standard = settings.C_dialect == C_dialect_pcc || settings.c99_mode || settings.cpp11_mode ||
                           type->is_scoped_enum || base != ik_none;
  if (!is_standard) {
    pos_diagnostic(settings.strict_ansi_mode ? strict_severity() : es_remark, ec_nonstd_extra_comma, comma);
  }
  return false;
}

// { name [= value], ... [,] }, up to the "}"
a_value_range scan_enumerators(a_type* type, an_integer_kind base) {
  const a_stop_token comma(tok_comma), brace(tok_rbrace);
  a_value_range range;
  a_wide_integer next = 0;
  a_constant** link = &type->enum_info.constant_list;
  get_token();
  if (curr_token == tok_rbrace && (is_cplusplus() || settings.microsoft_mode)) return range;
  do {
    if (curr_token != tok_identifier) {
      syntax_error(ec_exp_identifier);
      continue;
    }
    a_locator locator = locator_for_curr_id;
    get_token();
    a_constant* constant = declare_enumerator(locator, scan_enumerator_value(next, base));
    if (type->assoc_scope && !type->is_scoped_enum)
      add_to_scope_of_enum(*constant->source_corresp.symbol, type->assoc_scope);
    *link = constant;
    link = &constant->next;
    if (constant->kind != ck_integer) continue;
    const a_wide_integer value = value_of_integer_constant(*constant);
    range = {std::min(range.least, value), std::max(range.greatest, value)};
    next = value + 1;
  } while (comma_and_name_follow(type, base));
  return range;
}

// `packed` and `mode` behind the brace are the enumeration's; the others are the declared entities'.
an_attribute* attach_own_attributes(a_type* type, an_attribute* attributes) {
  attach_attributes(extract_attributes(attributes, {ak_packed, ak_mode}), type, iek_type);
  for (an_attribute* attribute : each(attributes)) attribute->syntactic_location = al_specifier;
  return attributes;
}

an_integer_kind choose_kind(const a_type* type, const a_value_range& range) {
  // A `mode` attribute has set the kind.
  const an_integer_kind least = type->int_kind != ik_int                   ? type->int_kind
                                : type->is_packed || il_header.short_enums ? ik_char
                                                                           : ik_int;
  const an_integer_kind kind = range.first_fitting_kind(least);
  if (kind != ik_none) return kind;
  pos_diagnostic(ec_insufficient_enum_range, type->source_corresp.decl_position);
  return largest_enum_kind;
}

a_type* make_enumerator_type(a_type* enumeration, an_integer_kind kind) {
  a_type* type = alloc_type(tk_integer);
  type->int_kind = kind;
  type->enum_info.affiliated_type = enumeration;
  set_type_size(type);
  return type;
}

void complete_enum(a_type* type, const a_value_range& range, an_integer_kind base) {
  const an_integer_kind kind = base == ik_none ? choose_kind(type, range) : base;
  // In GNU C an enumeration without negative values is unsigned, though its enumerators aren't. In C++ they
  // have the enumeration's type.
  type->int_kind =
      range.least < 0 || is_cplusplus() ? kind : int_kind_for_bit_size(bits_in_integer_kind(kind), false);
  type->incomplete = false;
  set_type_size(type);
  a_type* enumerator_type = is_cplusplus() ? type : make_enumerator_type(type, kind);
  for (a_constant* constant : each(type->enum_info.constant_list)) {
    if (constant->kind == ck_integer) constant->type = enumerator_type;
  }
  check_dependent_type_fixup_list(type->source_corresp.symbol);
}

// ": type", or nothing: then a scoped enumeration has int's kind, and the values of another decide.
an_integer_kind scan_enum_base(const a_type* type) {
  const an_integer_kind implied = type->is_scoped_enum ? ik_int : ik_none;
  if (curr_token != tok_colon) return implied;
  get_token();
  const a_source_position position = pos_curr_token;
  const a_type* base = f_skip_typerefs(type_name());
  if (base->bool_type && settings.microsoft_mode && !settings.cpp11_mode) {
    pos_diagnostic(es_error, ec_bool_type_not_allowed, position);
    return implied;
  }
  if (is_integral_type(base) && !base->enum_type) return base->int_kind;
  if (!is_error_type(base)) pos_diagnostic(ec_enum_base_type_must_be_integral, position);
  return implied;
}

a_value_range scan_body(a_type* type, an_integer_kind base) {
  if (!settings.enum_qualifiers_enabled) return scan_enumerators(type, base);
  if (type->is_scoped_enum) {
    type->assoc_scope = push_scope(sck_enum, type);
    const a_value_range range = scan_enumerators(type, base);
    pop_scope();
    return range;
  }
  type->assoc_scope = alloc_scope(sck_enum, no_scope_number);
  type->assoc_scope->assoc_type = type;
  type->assoc_scope->parent = ensure_il_scope_exists(decl_scope());
  return scan_enumerators(type, base);
}

}  // namespace

a_type* enum_specifier(a_decl_specifiers& specifiers, bool starts_declaration) {
  const a_scope_depth_guard scopes;  // a definition can stand outside its scope
  a_type* type = scan_tag_head(specifiers, starts_declaration);
  if (!type) return error_type();
  const bool has_base = curr_token == tok_colon && settings.explicit_enum_base_enabled;
  const bool is_declaration = specifiers.defines_tag || has_base || curr_token == tok_semicolon;
  const an_integer_kind base = is_declaration ? scan_enum_base(type) : ik_none;
  if (!specifiers.defines_tag) {
    if (base != ik_none && type->incomplete) complete_enum(type, {}, base);
    return type;
  }

  specifiers.declares_something = true;
  const a_source_position opening_brace = pos_curr_token;
  const a_value_range range = scan_body(type, base);
  specifiers.attributes = attach_own_attributes(type, scan_end_of_tag_definition(opening_brace));
  complete_enum(type, range, base);
  return type;
}

}  // namespace fe
