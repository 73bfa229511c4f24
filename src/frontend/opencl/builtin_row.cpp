// Makes the type that a pattern stands for in one instance of a builtin.
#include "frontend/opencl/builtin_row.h"

#include "frontend/driver/settings.h"
#include "frontend/il/make_types.h"
#include "frontend/types/target.h"

namespace fe {
namespace {

// Each signed code is followed by the unsigned one, and then by the pair of twice the size.
constexpr int codes_to_wider_integer = ec_short - ec_char;

// Both tables start at 0 while image codes start at ec_first_image, so the code must lie from
// there up to, but not including, ec_none.
const an_image_typedefs& image_typedefs(int code) { return opencl_image_types[code - ec_first_image]; }
const an_image_info& image_info(int code) { return opencl_image_infos[code - ec_first_image]; }

// Takes the codes that mean the same in all instances. The OpenCL types come from
// opencl_basic_types as they are, so one that isn't set there gives null, which type_for_pattern
// passes on and resolve_signature takes as a sign to drop the instance.
a_type* fixed_element(an_element_code code) {
  switch (code) {
    case ec_void:
      return void_type();
    case ec_bool:
      return bool_type();
    case ec_half:
      return float_type(fk_half);
    case ec_long_long:
      return integer_type(ik_long_long);
    case ec_ulong_long:
      return integer_type(ik_unsigned_long_long);
    case ec_long_double:
      return float_type(fk_long_double);
    case ec_size_t:
      return opencl_basic_types.size_t_type ? opencl_basic_types.size_t_type
                                            : integer_type(targ_size_t_int_kind);
    case ec_sampler:
      return opencl_basic_types.sampler;
    case ec_event:
      return opencl_basic_types.event;
    case ec_fence_flags:
      return opencl_basic_types.mem_fence_flags;
    case ec_memory_order:
      return opencl_basic_types.memory_order;
    case ec_memory_scope:
      return opencl_basic_types.memory_scope;
    case ec_counter32:
      return opencl_basic_types.counter32;
    case ec_counter64:
      return opencl_basic_types.counter64;
    case ec_sema:
      return opencl_basic_types.sema;
    default:
      // The scalars and the images end up here. The codes that follow from the instance must be
      // resolved in element_for first, or they would be taken for images.
      return code < ec_first_image ? opencl_scalar_type(code) : image_typedefs(code).unannotated;
  }
}

a_type* element_for(an_element_code code, const a_builtin_instance& instance) {
  switch (code) {
    case ec_generic:
      return fixed_element(instance.element);
    case ec_named:
      return fixed_element(instance.named_element);
    case ec_signed:
      return opencl_get_signed(fixed_element(instance.element));
    case ec_unsigned:
      return opencl_get_unsigned(fixed_element(instance.element));
    case ec_floating:
      // Only ec_ulong gives double, so a row that uses this code needs a domain such as nan_codes:
      // ec_long would give float, which is half its size.
      return float_type(instance.element == ec_ulong ? fk_double : fk_float);
    case ec_wider:
      // Goes two codes up: ec_int (4) gives ec_long (6), and ec_uchar (1) gives ec_ushort (3).
      // From ec_long the step would reach ec_float (8), so the domain must stay within
      // below_64_bits.
      return opencl_scalar_type(instance.element + codes_to_wider_integer);
    case ec_relation:
      return element_for(instance.width == 1 ? ec_int : ec_signed, instance);
    case ec_read_only:
      return image_typedefs(instance.element).read_only;
    case ec_write_only:
      return image_typedefs(instance.element).write_only;
    default:
      return fixed_element(code);
  }
}

// Codes below zero are looked up through the instance, and a positive number is the width itself.
// The two image codes need an instance whose element is an image.
int width_for(int code, const a_builtin_instance& instance) {
  switch (code) {
    case wc_generic:
      return instance.width;
    case wc_second:
      return instance.second_width;
    case wc_image_dimension:
      return image_info(instance.element).dimension_width;
    case wc_image_coordinate:
      return image_info(instance.element).coordinate_width;
    default:
      return code;
  }
}

an_address_space default_pointer_space() {
  const bool is_explicit =
      settings.kiv_opencl_enable_pvt_space && !(is_x86_target() && settings.kiv_enable_builtin_table);
  return is_explicit ? as_private : as_none;
}

an_address_space space_for(a_space_code code, const a_builtin_instance& instance) {
  switch (code) {
    case sp_private:
      return default_pointer_space();
    case sp_local:
      return as_local;
    case sp_global:
      return as_global;
    case sp_constant:
      return as_constant;
    case sp_region:
      return as_region;
    case sp_generic:
      // A domain's spaces are real ones, so this ends after one step; an instance space of
      // sp_generic would recurse without end.
      return space_for(instance.space, instance);
    case sp_opposite:
      return instance.space == sp_local ? as_global : as_local;
    default:
      return as_none;
  }
}

}  // namespace

a_type* opencl_scalar_type(int element_code) {
  if (element_code < ec_float) return integer_type(integer_kinds[element_code]);
  return float_type(float_kinds[element_code - ec_float]);
}

a_type* type_for_pattern(const a_type_pattern& pattern, const a_builtin_instance& instance) {
  a_type* element = element_for(pattern.element, instance);
  if (!element) return nullptr;
  a_type* type = opencl_get_vectortype(element, width_for(pattern.width, instance));
  if (pattern.pointer_space == sp_not_a_pointer) return type;

  a_type_qualifier_set qualifiers = pattern.qualifiers;
  // Atomics work on volatile objects only from OpenCL 1.1 on.
  if (settings.kiv_opencl_language_version == opencl_1_0) qualifiers &= ~TQ_VOLATILE;
  // The space and the qualifiers belong to what is pointed to, so they go on before the pointer is
  // made, which itself stays unqualified.
  qualifiers |= getAddressSpaceQualifier(space_for(pattern.pointer_space, instance));
  return make_pointer_type(f_make_qualified_type(type, qualifiers));
}

}  // namespace fe
