// Converts constants to other types.
#include <algorithm>
#include <cmath>

#include "frontend/driver/settings.h"
#include "frontend/il/alloc.h"
#include "frontend/il/constants.h"
#include "frontend/types/compare.h"
#include "frontend/types/fold_result.h"
#include "frontend/types/layout.h"
#include "frontend/types/target.h"

namespace fe {
namespace {

struct a_constant_conversion {
  bool is_implicit;
  bool constant_required;

  a_fold_result convert(const a_constant& from, a_type* type) const {
    if (f_identical_types(from.type, type, TCF_IGNORE_QUALIFIERS)) {
      a_fold_result result{from};
      result.value.type = type;
      return result;
    }
    if (is_bool_type(type)) {
      const std::optional<bool> value = constant_truth_value(from);
      return value ? a_fold_result::integer(*value, type) : a_fold_result::refused();
    }
    if (is_vector_type(type)) return splat(from, type);
    switch (from.kind) {
      case ck_integer:
        return from_integer(from, type);
      case ck_float:
      case ck_imaginary:
      case ck_complex:
        return from_floating(complex_parts_of(from), type);
      case ck_address:
        return from_address(from, type);
      default:
        return a_fold_result::refused();
    }
  }

  // In a vector, true has all bits set.
  a_fold_result splat(a_constant scalar, a_type* type) const {
    if (!is_arithmetic_type(scalar.type) || scalar.kind == ck_address) return a_fold_result::refused();
    a_type* lane_type = skip_vector_type(type);
    if (is_bool_type(scalar.type)) set_integer_constant(scalar, -scalar.integer_value, lane_type);
    a_fold_result result = convert(scalar, lane_type);
    const a_constant lane = result.value;
    make_zero_of_proper_type(type, result.value);
    for (a_targ_size_t index = 0; index < f_skip_typerefs(type)->number_of_elements; ++index)
      append_to_aggregate(result.value, alloc_unshared_constant(lane));
    return result;
  }

  a_fold_result from_integer(const a_constant& from, a_type* type) const {
    const a_wide_integer value = value_of_integer_constant(from);
    if (is_integral_type(type)) return integer_to_integer(from, type);
    if (is_floating_type(type) && is_integral_type(from.type))
      return from_floating({static_cast<long double>(value), 0}, type);
    if (!is_ptr_or_ref_type(type)) return a_fold_result::refused();

    a_fold_result result = a_fold_result::integer(value, type);
    result.value.explicit_cast_applied = from.explicit_cast_applied || !is_implicit;
    if (is_implicit && value != 0 && is_integral_type(from.type) && !backend_is_sampler_t(type))
      result.warn(ec_non_zero_int_conv_to_pointer);
    return result;
  }

  a_fold_result integer_to_integer(const a_constant& from, a_type* type) const {
    if (is_incomplete_type(type)) return a_fold_result::failed(ec_incomplete_type_not_allowed);
    const a_wide_integer value = value_of_integer_constant(from);
    a_fold_result result = a_fold_result::integer(value, type);
    result.value.non_arithmetic = from.non_arithmetic;
    if (!is_implicit || !is_integral_type(from.type) || value_of_integer_constant(result.value) == value)
      return result;
    if (bits_required_to_represent_integer_constant(from) >
        bits_in_integer_kind(f_skip_typerefs(type)->int_kind))
      result.warn(ec_integer_truncated);
    else if (!from.non_arithmetic)
      result.warn(ec_integer_sign_change);
    return result;
  }

  a_fold_result from_floating(const an_internal_complex_value& value, a_type* type) const {
    if (is_integral_type(type)) return floating_to_integer(value.real, type);
    if (!is_floating_type(type)) return a_fold_result::refused();
    const a_float_kind kind = f_skip_typerefs(type)->float_kind;
    const a_float_result real = fp_change_kind(value.real, kind);
    const a_float_result imag = fp_change_kind(value.imag, kind);
    if (real.is_out_of_range() || imag.is_out_of_range())
      return a_fold_result::failed(ec_float_to_float_conversion);
    return {floating_constant(real.value, imag.value, type)};
  }

  // What doesn't fit is the device's to convert. Where GNU's or Microsoft's C requires a constant, it
  // saturates.
  a_fold_result floating_to_integer(long double value, a_type* type) const {
    const an_integer_kind kind = f_skip_typerefs(type)->int_kind;
    const long double whole = std::trunc(value);
    const long double nearest = std::isnan(whole)
                                    ? 0
                                    : std::clamp<long double>(whole, min_integer_value_of_kind(kind),
                                                              max_integer_value_of_kind(kind));
    const bool saturates =
        constant_required && !is_cplusplus() && (settings.gcc_mode || settings.microsoft_mode);
    if (nearest != whole && !saturates) return a_fold_result::failed(ec_float_to_integer_conversion);
    a_fold_result result = a_fold_result::integer(static_cast<a_wide_integer>(nearest), type);
    if (nearest != whole) result.warn(ec_float_to_integer_conversion);
    return result;
  }

  a_fold_result from_address(const a_constant& from, a_type* type) const {
    if (!is_integral_type(type) && !is_ptr_or_ref_type(type)) return a_fold_result::refused();
    if (size_of_type(type) < targ_sizeof_pointer) return a_fold_result::failed(ec_integer_truncated);
    a_fold_result result{from};
    implicit_cast(result.value, type);
    result.value.explicit_cast_applied |= !is_implicit;
    return result;
  }
};

}  // namespace

void implicit_cast(a_constant& constant, a_type* type) {
  constant.type = type;
  constant.implicit_cast = true;
  break_source_corresp(constant.source_corresp);
}

bool type_change_constant(a_constant& constant, a_type* type, bool is_implicit,
                          const a_fold_context& context) {
  a_constant* const next = constant.next;
  if (constant.kind == ck_error || is_error_type(type))
    set_error_constant(constant);
  else if (!a_constant_conversion{is_implicit, context.constant_required}
                .convert(constant, type)
                .conclude(constant, context))
    return false;
  constant.next = next;
  return true;
}

}  // namespace fe
