// The attributes that make another type of a type, and transparent unions.
#include <string>
#include <string_view>

#include "frontend/decl/attribute_handlers.h"
#include "frontend/decl/attribute_lists.h"
#include "frontend/il/make_types.h"
#include "frontend/types/integers.h"
#include "frontend/types/layout.h"
#include "frontend/types/target.h"

namespace fe {
namespace {

// Rejects the attribute, and with it the type.
template <class... Inserts>
void fail(an_attribute_use& use, an_error_code message, const Inserts&... inserts) {
  use.reject(message, inserts...);
  use.entity = error_type();
}

// The qualifiers of the element become the vector's.
void make_vector(an_attribute_use& use, a_type* element, a_targ_size_t count) {
  a_type* vector = get_vector_type(f_skip_typerefs(element), count);
  if (!vector) return fail(use, ec_vector_size_too_large);
  use.entity = f_make_qualified_type(vector, f_get_type_qualifiers(use.type()));
}

struct a_machine_mode {
  std::string_view name;
  a_targ_size_t size;  // 0: that of a pointer
  bool is_floating;
};

constexpr a_machine_mode machine_modes[] = {
    {"QI", 1, false},  {"HI", 2, false},   {"SI", 4, false},   {"DI", 8, false},
    {"TI", 16, false}, {"SF", 4, true},    {"DF", 8, true},    {"XF", 12, true},
    {"TF", 16, true},  {"byte", 1, false}, {"word", 0, false}, {"pointer", 0, false},
};

const a_machine_mode* find_machine_mode(std::string_view name) {
  for (const a_machine_mode& mode : machine_modes) {
    if (mode.name == name) return &mode;
  }
  return nullptr;
}

std::string_view without_underscores(std::string_view name) {
  const bool has_them = name.size() > 4 && name.substr(0, 2) == "__" && name.substr(name.size() - 2) == "__";
  return has_them ? name.substr(2, name.size() - 4) : name;
}

// Takes the "V4" off "V4SI" and returns the count; 0 for the mode of a scalar.
a_targ_size_t take_vector_prefix(std::string_view& name) {
  for (const a_targ_size_t count : {16, 8, 4, 2, 1}) {
    const std::string prefix = "V" + std::to_string(count);
    if (name.substr(0, prefix.size()) != prefix) continue;
    name.remove_prefix(prefix.size());
    return count;
  }
  return 0;
}

// Null if there is none.
a_type* get_type_with_mode(const a_type* type, const a_machine_mode& mode) {
  const a_targ_size_t size = mode.size != 0 ? mode.size : targ_sizeof_pointer;
  if (!mode.is_floating) {
    const an_integer_kind kind = int_kind_for_bit_size(size * targ_char_bit, is_signed_integral_type(type));
    return kind == ik_none ? nullptr : integer_type(kind);
  }
  for (const a_float_kind kind : {fk_float, fk_double, fk_long_double}) {
    if (size_of_type(float_type(kind)) == size) return float_type(kind);
  }
  return nullptr;
}

// In the declaration of an enumeration, the mode chooses its integer kind.
void apply_mode_to_enum(an_attribute_use& use, const a_type* scalar, a_targ_size_t count) {
  if (count != 0) return use.reject(ec_vector_size_attribute_on_enum_type);
  use.type()->int_kind = scalar->int_kind;
}

}  // namespace

void apply_vector_size(an_attribute_use& use) {
  a_type* element = use.type();
  if (is_nonreal_floating_type(element)) return fail(use, ec_vector_size_attribute_on_complex_type);
  if (!is_arithmetic_type(element) || is_incomplete_type(element)) {
    return fail(use, ec_vector_size_attribute_requires_integral_floating_or_enum_type);
  }
  const a_wide_integer size = value_of_integer_constant(*use.attribute.arguments->constant);
  if (size <= 0 || (size & (size - 1)) != 0) return fail(use, ec_vector_size_must_be_power_of_two);
  if (size % size_of_type(element) != 0) return fail(use, ec_vector_size_must_be_multiple_of_element_size);
  make_vector(use, element, a_targ_size_t(size / size_of_type(element)));
}

void apply_mode(an_attribute_use& use) {
  std::string_view name = without_underscores(use.attribute.arguments->token);
  const a_targ_size_t count = take_vector_prefix(name);
  const a_machine_mode* mode = find_machine_mode(name);
  if (!mode) return fail(use, ec_invalid_argument_to_attribute, use.attribute.name);

  const a_type* type = use.type();
  if (mode->is_floating ? !is_real_floating_type(type) : !is_integral_type(type)) {
    return fail(use, ec_mode_incompatible_with_type, type);
  }
  a_type* scalar = get_type_with_mode(type, *mode);
  if (!scalar) return fail(use, ec_no_type_of_specified_width);
  if (use.is_in_tag_position()) return apply_mode_to_enum(use, scalar, count);
  if (count != 0) return make_vector(use, scalar, count);
  use.entity = f_make_qualified_type(scalar, f_get_type_qualifiers(type));
}

void apply_may_alias(an_attribute_use& use) {
  if (!use.is_in_tag_position()) {
    if (is_class_struct_union_type(use.type()) || is_enum_type(use.type())) {
      return use.reject(es_error, ec_wrong_entity_for_attribute, use.attribute.name);
    }
    if (!is_function_type(use.type())) use.entity = make_typeref_for_attributes(use.type());
  }
  use.type()->may_alias = true;
}

void apply_transparent_union(an_attribute_use& use) {
  a_param_type* parameter = use.parameter();
  a_type* type = f_skip_typerefs(parameter ? parameter->type : use.type());
  if (!is_union_type(type)) return use.reject(ec_transparent_type_is_not_union, type);
  if (use.is_in_tag_position()) {
    type->is_transparent = true;  // until its layout shows otherwise
  } else if (type->incomplete) {
    use.reject(ec_transparent_attribute_ignored);
  } else if (check_transparent_union(type, use.attribute.position)) {
    (parameter ? parameter->is_transparent : type->is_transparent) = true;
  }
}

bool check_transparent_union(a_type* union_type, const a_source_position& position) {
  const a_field* first = union_type->field_list;
  if (!first) return true;
  if (is_floating_type(first->type) || first->is_bit_field) {
    pos_diagnostic(first->is_bit_field ? ec_transparent_union_cannot_have_bit_field_first
                                       : ec_transparent_union_cannot_have_floating_first_field,
                   position, union_type);
    return false;
  }
  const a_targ_size_t size = size_of_type(first->type);
  for (const a_field* field : each(first->next)) {
    const bool widens = is_integral_type(first->type) && is_integral_type(field->type);
    if (widens ? size_of_type(field->type) <= size : size_of_type(field->type) == size) continue;
    if (field->source_corresp.name) {
      pos_diagnostic(ec_union_cannot_be_transparent_sym, position, union_type, field->source_corresp.symbol);
    } else {
      pos_diagnostic(ec_union_cannot_be_transparent, position, union_type, field->type);
    }
    return false;
  }
  return true;
}

}  // namespace fe
