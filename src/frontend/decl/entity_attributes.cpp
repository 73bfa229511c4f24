// The attributes that set properties of a variable, routine, field or type.
#include <algorithm>

#include "frontend/decl/attribute_handlers.h"
#include "frontend/diag/diagnostics.h"
#include "frontend/il/alloc.h"
#include "frontend/il/constants.h"
#include "frontend/il/make_types.h"
#include "frontend/symbols/lookup.h"
#include "frontend/symbols/references.h"
#include "frontend/symbols/symbol_table.h"
#include "frontend/types/conversions.h"
#include "frontend/types/integers.h"
#include "frontend/types/layout.h"
#include "frontend/types/target.h"

namespace fe {
namespace {

constexpr int greatest_reserved_priority = 100;

// Zero where the attribute has no effect.
an_alignment requested_alignment(an_attribute_use& use) {
  const an_attribute_arg* argument = use.attribute.arguments;
  if (!argument) return targ_maximum_intrinsic_alignment;
  const int value = use.integer(*argument, 0).value_or(0);
  if (value == 0 || check_pack_alignment_value(value)) return value;
  use.reject(ec_bad_attribute_alignment);
  return 0;
}

// Whether the routine can be called with the variable's address.
bool can_clean_up(const a_routine* routine, a_variable* variable, a_source_position position) {
  const a_routine_type_supplement& type = *routine_type_info(routine->type);
  if (!type.prototyped) return true;
  a_std_conv_descr conversion;
  if (list_length(type.param_type_list) != 1 ||
      !impl_conversion_possible({make_pointer_type(variable->type)}, type.param_type_list->type,
                                ec_nonstandard_conversion_for_cleanup, conversion)) {
    return false;
  }
  if (conversion.message != ec_no_error) pos_diagnostic(ec_nonstandard_conversion_for_cleanup, position);
  return true;
}

}  // namespace

void apply_aligned(an_attribute_use& use) {
  const bool is_refused = use.attribute.is_std
                              ? use.routine() || (use.type() && !use.is_in_tag_position())
                              : use.routine() && !use.attribute.is_declspec && settings.gnu_version < 40300;
  if (is_refused) return use.reject(es_error, ec_wrong_entity_for_attribute, use.attribute.name);
  const an_alignment alignment = requested_alignment(use);
  if (alignment == 0) return;
  if (use.attribute.is_std && use.field() && use.field()->is_bit_field)
    return use.reject(ec_attr_disallows_bit_field, use.attribute.name);
  const a_type* aligned = use.field() ? use.field()->type : use.variable() ? use.variable()->type : nullptr;
  if (use.attribute.is_std && aligned && alignment < alignment_of_type(aligned))
    return use.reject(ec_invalid_alignment_reducing_attr);
  if (a_field* field = use.field()) {
    const an_alignment pack = use.attribute.is_declspec ? 0 : current_max_alignment_for_class_members();
    field->alignment = pack == 0 ? alignment : std::min(alignment, pack);
  } else if (a_variable* variable = use.variable()) {
    variable->alignment = use.attribute.is_declspec ? std::max(alignment, variable->alignment) : alignment;
  } else {
    a_type* type = use.routine() ? use.routine()->type : use.type();
    if (use.attribute.is_declspec && use.type()) {
      if (type->kind == tk_typeref && alignment_of_type(type->typeref_type) > alignment)
        return use.reject(ec_declspec_align_reduction_ignored);
      if (is_enum_type(type)) return use.reject(ec_extended_modifier_ignored_on_enum);
      if (type->alignment_set_explicitly) pos_diagnostic(ec_multiple_declspec_align, use.attribute.position);
    }
    type->alignment = alignment;
    type->alignment_set_explicitly = true;
  }
}

void apply_packed(an_attribute_use& use) {
  if (a_field* field = use.field()) {
    field->is_packed = true;
    return;
  }
  use.type()->is_packed = true;
  if (!is_enum_type(use.type())) use.type()->max_member_alignment = 1;
}

void apply_always_inline(an_attribute_use& use) {
  use.routine()->is_inline = use.routine()->always_inline = true;
  if (use.routine()->never_inline) pos_diagnostic(ec_inline_gnu_noinline_conflict, use.attribute.position);
}

void apply_noinline(an_attribute_use& use) {
  use.routine()->never_inline = true;
  if (use.routine()->is_inline) pos_diagnostic(ec_inline_gnu_noinline_conflict, use.attribute.position);
}

void apply_gnu_inline(an_attribute_use& use) {
  if (!use.routine()->is_inline) return use.reject(ec_gnu_inline_requires_inline);
  use.routine()->gnu_c89_inline = true;
}

void apply_cleanup(an_attribute_use& use) {
  const an_attribute_arg& name = *use.attribute.arguments;
  a_locator locator = make_locator(name.token, name.position);
  a_symbol* symbol = normal_id_lookup(locator);
  a_variable* variable = use.variable();
  if (!symbol || symbol->kind != sk_routine) return use.reject(ec_invalid_cleanup_routine);
  if (!can_clean_up(symbol->routine, variable, name.position)) {
    return use.reject(ec_bad_type_for_cleanup_routine);
  }
  if (variable->storage_class != sc_auto) {
    return use.reject(ec_attribute_cleanup_requires_automatic_storage);
  }
  record_symbol_reference(rk_reference, symbol, name.position);
  symbol->routine->called = true;
  variable->cleanup_routine = symbol->routine;
  variable->source_corresp.symbol->referenced = variable->source_corresp.symbol->value_used = true;
}

void apply_constructor_or_destructor(an_attribute_use& use) {
  a_routine* routine = use.routine();
  if (f_skip_typerefs(routine->type)->object_type)
    return use.reject(ec_attribute_ignored_on_nonstatic_member_function, use.attribute.name);
  const bool is_constructor = use.attribute.kind == ak_constructor;
  record_symbol_reference(rk_reference, routine->source_corresp.symbol, use.attribute.position);
  if (const an_attribute_arg* argument = use.attribute.arguments) {
    const std::optional<int> priority = use.integer(*argument, 1, std::numeric_limits<uint16_t>::max());
    if (!priority) return;
    if (*priority <= greatest_reserved_priority)
      pos_diagnostic(ec_ctor_dtor_priority_reserved, argument->position);
    (is_constructor ? routine->ctor_priority : routine->dtor_priority) = uint16_t(*priority);
  }
  (is_constructor ? routine->is_initialization_routine : routine->is_finalization_routine) = true;
}

void apply_init_priority(an_attribute_use& use) {
  a_variable* variable = use.variable();
  if (!is_class_struct_union_type(skip_array_types(variable->type)) || variable->storage_class == sc_extern)
    return pos_diagnostic(ec_bad_variable_for_init_priority, use.attribute.position);
  const std::optional<int> priority =
      use.integer(*use.attribute.arguments, 1, std::numeric_limits<uint16_t>::max());
  if (!priority) return;
  if (*priority <= greatest_reserved_priority)
    pos_diagnostic(ec_init_priority_reserved, use.attribute.arguments->position);
  variable->init_priority = uint16_t(*priority);
}

void apply_deprecated(an_attribute_use& use) {
  if (use.type() && use.type()->for_type_attributes) {
    return use.reject(ec_wrong_entity_for_attribute, use.attribute.name);
  }
  if (use.type() && settings.microsoft_mode && use.is_in_tag_position()) {
    if (is_enum_type(use.type())) return use.reject(ec_extended_modifier_ignored_on_enum);
    if (use.type()->originally_unnamed)
      return use.reject(ec_attribute_ignored_on_unnamed_type, use.attribute.name);
  }
  // The text came with later versions.
  const bool takes_text = is_gnu() ? settings.gnu_version >= 40500 : is_microsoft_since(1400);
  const an_attribute_arg* text = use.attribute.arguments;
  if (text && !takes_text)
    use.reject(ec_invalid_argument_to_attribute, use.attribute.name);
  else if (text && text->constant && !is_ordinary_string_constant(*text->constant))
    pos_diagnostic(ec_wide_deprecation_string, text->position);
  source_corresp_for_il_entry(use.entity, use.kind)->is_deprecated = true;
}

void apply_section(an_attribute_use& use) {
  if (use.attribute.is_declspec && use.routine())
    return use.reject(es_error, ec_wrong_entity_for_attribute, use.attribute.name);
  (use.routine() ? use.routine()->section : use.variable()->section) = use.string();
}

void apply_unused(an_attribute_use& use) {
  if (use.routine()) use.routine()->has_gnu_unused_attribute = true;
  if (use.variable()) use.variable()->has_gnu_unused_attribute = true;
  if (use.label()) use.label()->has_gnu_unused_attribute = true;
  if (use.type()) use.type()->variables_are_implicitly_referenced = true;
}

void apply_used(an_attribute_use& use) {
  (use.routine() ? use.routine()->has_gnu_used_attribute : use.variable()->has_gnu_used_attribute) = true;
}

void apply_weak(an_attribute_use& use) {
  (use.routine() ? use.routine()->is_weak : use.variable()->is_weak) = true;
}

}  // namespace fe
