#include "frontend/expr/builtin_calls.h"

#include <algorithm>

#include "frontend/diag/diagnostics.h"
#include "frontend/diag/error_trap.h"
#include "frontend/expr/conversions.h"
#include "frontend/il/make_types.h"
#include "frontend/opencl/builtin_row.h"
#include "frontend/opencl/opencl_types.h"
#include "frontend/overload/resolution.h"
#include "frontend/symbols/symbol.h"
#include "frontend/types/compare.h"
#include "frontend/types/folding.h"
#include "frontend/types/layout.h"
#include "frontend/types/predicates.h"

namespace fe {
namespace {

a_type* with_lanes_of(const a_type* shape, a_type* element) {
  return is_vector_type(shape) ? opencl_get_vectortype(element, f_skip_typerefs(shape)->number_of_elements)
                               : element;
}

unsigned lanes_of(const a_type* type) {
  return is_vector_type(type) ? f_skip_typerefs(type)->number_of_elements : 1;
}

bool is_scalar_number(const an_operand& value) { return is_arithmetic_type(value.type); }

bool has_element(const a_type* type, std::initializer_list<an_integer_kind> kinds) {
  const a_type* element = f_skip_typerefs(skip_vector_type(type));
  return element->kind == tk_integer && !element->bool_type &&
         std::find(kinds.begin(), kinds.end(), element->int_kind) != kinds.end();
}

struct a_builtin_call {
  std::string_view name;
  an_arg_operand_list& arguments;

  an_operand& first() const { return arguments.front(); }
  an_operand& last() const { return arguments.back(); }
  a_type* first_type() const { return rvalue_type(first().type); }

  bool fail(an_error_code message, an_operand& argument) const {
    error_in_operand(message, argument);
    return false;
  }

  // A scalar becomes any number or vector; all else has to be what is expected.
  bool convert(an_operand& argument, a_type* expected) const {
    if (is_scalar_number(argument) && (is_arithmetic_type(expected) || is_vector_type(expected)))
      cast_operand(expected, argument);
    else if (!f_types_are_compatible(argument.type, expected, TCF_IGNORE_QUALIFIERS))
      error_in_operand(ec_opencl_builtin_bad_type, argument, expected, argument.type);
    return !argument.is_error();
  }
  // Reports all that don't fit.
  bool convert_others(a_type* expected) const {
    bool fit = true;
    for (size_t i = 1; i < arguments.size(); ++i) fit &= convert(arguments[i], expected);
    return fit;
  }
  // In any address space.
  bool expect_pointer(an_operand& argument, a_type* target) const {
    if (is_pointer_type(argument.type) &&
        f_identical_types(type_pointed_to(argument.type), target, TCF_IGNORE_QUALIFIERS))
      return true;
    error_in_operand(ec_opencl_builtin_bad_type, argument, make_pointer_type(target), argument.type);
    return false;
  }
  // The lead decides about the types of the others.
  bool lead_with_floats(an_operand& lead) const {
    if (is_real_floating_type(skip_vector_type(lead.type))) return true;
    if (!is_scalar_number(lead)) return fail(ec_opencl_builtin_floatonly, lead);
    cast_operand(float_type(fk_float), lead);
    return true;
  }
  bool lead_with_uints(std::initializer_list<an_integer_kind> kinds) const {
    if (has_element(first().type, kinds)) return true;
    if (!is_scalar_number(first())) return fail(ec_opencl_builtin_uintonly, first());
    cast_operand(integer_type(ik_unsigned_int), first());
    return true;
  }
};

// ---- mathematics ----

bool check_floats(const a_builtin_call& call) {
  return call.lead_with_floats(call.first()) && call.convert_others(call.first_type());
}

bool check_float_and_int(const a_builtin_call& call) {
  return call.lead_with_floats(call.first()) &&
         call.convert_others(with_lanes_of(call.first().type, integer_type(ik_int)));
}

bool check_float_and_int_pointer(const a_builtin_call& call) {
  if (!call.lead_with_floats(call.first())) return false;
  const bool fits = call.arguments.size() < 3 || call.convert(call.arguments[1], call.first_type());
  return call.expect_pointer(call.last(), with_lanes_of(call.first().type, integer_type(ik_int))) && fits;
}

bool check_float_and_pointer(const a_builtin_call& call) {
  return call.lead_with_floats(call.first()) && call.expect_pointer(call.last(), call.first_type());
}

bool check_floats_after_last(const a_builtin_call& call) {
  if (!call.lead_with_floats(call.last())) return false;
  a_type* type = rvalue_type(call.last().type);
  return call.convert(call.first(), type) & call.convert_others(type);
}

bool check_integers(const a_builtin_call& call) {
  if (!is_integral_type(skip_vector_type(call.first().type)))
    return call.fail(ec_opencl_builtin_sulongsmaller, call.first());
  return call.convert_others(call.first_type());
}

bool check_ints(const a_builtin_call& call) {
  if (!has_element(call.first().type, {ik_int, ik_unsigned_int}))
    return call.fail(ec_opencl_builtin_suintonly, call.first());
  return call.convert_others(call.first_type());
}

bool check_nan_code(const a_builtin_call& call) {
  return call.lead_with_uints({ik_unsigned_int, ik_unsigned_long});
}

bool check_signed(const a_builtin_call& call) {
  an_operand& value = call.first();
  if (is_integral_type(value.type)) {
    if (a_type* type = opencl_get_signed(value.type)) cast_operand(type, value);
    return true;
  }
  const bool is_signed = is_vector_type(value.type) && is_signed_integral_type(skip_vector_type(value.type));
  return is_signed || call.fail(ec_opencl_builtin_signedonly, value);
}

bool check_upsampled(const a_builtin_call& call) {
  a_type* type = call.first().type;
  if (!has_element(type, {ik_char, ik_signed_char, ik_unsigned_char, ik_short, ik_unsigned_short, ik_int,
                          ik_unsigned_int}))
    return call.fail(ec_opencl_builtin_suintsmaller, call.first());
  return call.convert_others(with_lanes_of(type, opencl_get_unsigned(skip_vector_type(type))));
}

bool check_alike(const a_builtin_call& call) {
  for (size_t i = 1; i < call.arguments.size(); ++i)
    if (!call.convert(call.arguments[i], call.first_type())) return false;
  return true;
}

// ---- vectors ----

bool check_select(const a_builtin_call& call) {
  an_operand &a = call.arguments[0], &b = call.arguments[1], &condition = call.arguments[2];
  const bool widens_first = is_vector_type(b.type) && !is_vector_type(a.type);
  if (widens_first ? !call.convert(a, rvalue_type(b.type)) : !call.convert(b, rvalue_type(a.type)))
    return false;
  if (!is_integral_type(skip_vector_type(condition.type)))
    return call.fail(ec_opencl_builtin_select_badcond, condition);
  if (is_vector_type(condition.type) && !is_vector_type(a.type))
    for (an_operand* value : {&a, &b})
      cast_operand(with_lanes_of(condition.type, rvalue_type(value->type)), *value);
  a_type* element = skip_vector_type(a.type);
  if (!is_vector_type(condition.type) && is_vector_type(a.type))
    cast_operand(with_lanes_of(a.type, rvalue_type(condition.type)), condition);
  else if (!is_vector_type(a.type) && size_of_type(condition.type) != size_of_type(element))
    if (a_type* type = opencl_get_signed(element)) cast_operand(type, condition);
  return (lanes_of(condition.type) == lanes_of(a.type) &&
          size_of_type(skip_vector_type(condition.type)) == size_of_type(element)) ||
         call.fail(ec_opencl_builtin_select_badcond, condition);
}

bool check_shuffle(const a_builtin_call& call) {
  an_operand& mask = call.last();
  if (!is_vector_type(call.first().type)) return call.fail(ec_opencl_builtin_bad_arg, call.first());
  if (call.arguments.size() == 3 && !call.convert(call.arguments[1], call.first_type())) return false;
  if (!is_vector_type(mask.type)) return call.fail(ec_opencl_builtin_bad_arg, mask);
  a_type* index = get_shuffle_mask_type(skip_vector_type(call.first().type));
  return call.convert(mask, with_lanes_of(mask.type, index));
}

// Two vectors and for each lane of the result its number in them, which must be known.
bool check_constant_shuffle(const a_builtin_call& call, a_source_position end) {
  const auto fail = [&](an_operand& argument) {
    return call.fail(ec_kiv_builtin_shufflevector_bad_type, argument);
  };
  const size_t count = call.arguments.size();
  if (count > 0 && !is_vector_type(call.first().type)) return fail(call.first());
  if (count > 1 && !f_identical_types(call.arguments[1].type, call.first_type(), TCF_IGNORE_QUALIFIERS))
    return fail(call.arguments[1]);
  if (count < 2 || count != 2 + lanes_of(call.first().type)) {
    pos_diagnostic(ec_kiv_builtin_shufflevector_bad_num_arg, end);
    return false;
  }
  for (size_t i = 2; i < count; ++i) {
    an_operand& lane = call.arguments[i];
    if (!lane.is_constant() || !is_scalar_number(lane)) return fail(lane);
    cast_operand(integer_type(ik_int), lane);
  }
  return true;
}

// ---- media ----

bool check_uints(const a_builtin_call& call) {
  return call.lead_with_uints({ik_unsigned_int}) && call.convert_others(call.first_type());
}

bool check_quad_sums(const a_builtin_call& call) {
  if (!has_element(call.first().type, {ik_unsigned_long})) {
    if (!is_scalar_number(call.first())) return call.fail(ec_opencl_builtin_uintonly, call.first());
    cast_operand(integer_type(ik_unsigned_long), call.first());
  }
  a_type* type = call.first_type();
  return call.convert(call.arguments[1], with_lanes_of(type, integer_type(ik_unsigned_int))) &&
         call.convert(call.arguments[2], type);
}

// ---- memory ----

bool is_shared(an_address_space space) { return space == as_global || space == as_local; }

bool check_atomic(const a_builtin_call& call) {
  a_type* type = call.first_type();
  if (!is_opencl_counter32(type) && !is_opencl_counter64(type)) {
    a_type* target = is_pointer_type(type) ? rvalue_type(type_pointed_to(type)) : nullptr;
    const bool is_word = target && !is_vector_type(target) &&
                         (has_element(target, {ik_int, ik_unsigned_int, ik_long, ik_unsigned_long}) ||
                          (is_real_floating_type(target) && f_skip_typerefs(target)->float_kind == fk_float));
    if (!is_word || !is_shared(get_pointee_address_space(type)))
      return call.fail(ec_opencl_builtin_atomic_bad_type, call.first());
    type = target;
  }
  for (size_t i = 1; i < call.arguments.size(); ++i)
    if (!call.convert(call.arguments[i], type)) return false;
  return true;
}

bool check_async_copy(const a_builtin_call& call) {
  an_operand &target = call.arguments[0], &source = call.arguments[1], &event = call.last();
  const an_address_space space =
      is_pointer_type(target.type) ? get_pointee_address_space(target.type) : as_none;
  if (!is_shared(space)) return call.fail(ec_opencl_builtin_expect_global_local, target);
  a_type* element = rvalue_type(type_pointed_to(target.type));
  const an_address_space other = space == as_local ? as_global : as_local;
  if (!is_pointer_type(source.type) || get_pointee_address_space(source.type) != other ||
      !f_identical_types(type_pointed_to(source.type), element, TCF_IGNORE_QUALIFIERS)) {
    error_in_operand(other == as_local ? ec_opencl_builtin_expect_constlocal_withpointee
                                       : ec_opencl_builtin_expect_constglobal_withpointee,
                     source, element);
    return false;
  }
  for (size_t i = 2; i + 1 < call.arguments.size(); ++i)
    if (!call.convert(call.arguments[i], get_opencl_sizet())) return false;
  const bool is_no_event = event.is_constant() && is_null_pointer_constant(event.constant);
  return is_no_event || call.convert(event, get_opencl_event());
}

bool check_prefetch(const a_builtin_call& call) {
  if (!is_pointer_type(call.first().type) || get_pointee_address_space(call.first().type) != as_global)
    return call.fail(ec_opencl_builtin_expect_constglobal, call.first());
  return call.convert(call.last(), get_opencl_sizet());
}

// The pointer comes last.
bool check_load_or_store(const a_builtin_call& call) {
  const bool is_store = call.arguments.size() == 3;
  const bool is_half = call.name.find("half") != call.name.npos;
  a_type* type = call.last().type;
  a_type* element = is_pointer_type(type) ? rvalue_type(skip_vector_type(type_pointed_to(type))) : nullptr;
  const bool is_writable = element && (!is_store || get_pointee_address_space(type) != as_constant);
  if (is_writable && (is_half ? is_opencl_halftype(element) : opencl_get_basetype_name(element) != nullptr))
    return true;
  return call.fail(is_half ? ec_opencl_builtin_halfldst_bad_type : ec_opencl_builtin_ldst_bad_type,
                   call.last());
}

// ---- images: their access is checked wherever they are called ----

bool check_image_query(const a_builtin_call& call) {
  return get_image_type_info(call.first().type) ||
         call.fail(ec_opencl_builtin_image_expectimage, call.first());
}

bool has_coordinate_of(const an_operand& image, const an_operand& coordinate, bool may_be_float) {
  const a_type* element = f_skip_typerefs(skip_vector_type(coordinate.type));
  const bool is_float = element->kind == tk_float && element->float_kind == fk_float;
  return static_cast<int>(lanes_of(coordinate.type)) == get_image_type_info(image.type)->coordinate_width &&
         (has_element(element, {ik_int}) || (may_be_float && is_float));
}

bool check_image_read(const a_builtin_call& call) {
  an_operand &image = call.first(), &sampler = call.arguments[1], &coordinate = call.last();
  if (!get_image_type_info(image.type) || analyze_image_type(image.type) == write_only_image)
    return call.fail(ec_opencl_builtin_image_expectreadonlyimage, image);
  if (!is_opencl_sampler(sampler.type) && !sampler.is_constant())
    return call.fail(ec_opencl_builtin_image_expectsampler, sampler);
  return has_coordinate_of(image, coordinate, true) || call.fail(ec_opencl_builtin_image_coord, coordinate);
}

bool check_image_write(const a_builtin_call& call) {
  const an_image_info* image = get_image_type_info(call.first().type);
  if (!image || analyze_image_type(call.first().type) == read_only_image)
    return call.fail(ec_opencl_builtin_image_expectwriteonlyimage, call.first());
  a_type* component = call.name.back() == 'f'                          ? float_type(fk_float)
                      : call.name.substr(call.name.size() - 2) == "ui" ? integer_type(ik_unsigned_int)
                                                                       : integer_type(ik_int);
  return call.convert(call.arguments[1],
                      opencl_get_vectortype(integer_type(ik_int), image->coordinate_width)) &&
         call.convert(call.last(), opencl_get_vectortype(component, 4));
}

// ---- the families ----

struct a_builtin_family {
  size_t argument_count;
  bool (*check)(const a_builtin_call& call);
  std::string_view names;  // separated by blanks; "*" at the end stands for any rest
};

constexpr a_builtin_family families[] = {
    {1, check_floats,
     "acos acosh acospi asin asinh asinpi atan atanh atanpi cbrt ceil cos cosh cospi erfc erf lgamma exp "
     "exp2 exp10 "
     "expm1 fabs floor log log2 log10 log1p logb rint round rsqrt sin sinh sinpi sqrt tan tanh tanpi tgamma "
     "trunc "
     "half_cos half_exp half_exp2 half_exp10 half_log half_log2 half_log10 half_recip half_rsqrt half_sin "
     "half_sqrt "
     "half_tan native_cos native_exp native_exp2 native_exp10 native_log native_log2 native_log10 "
     "native_recip "
     "native_rsqrt native_sin native_sqrt native_tan degrees radians sign normalize fast_normalize length "
     "fast_length ilogb isfinite isinf isnan isnormal signbit"},
    {2, check_floats,
     "atan2 atan2pi copysign fdim fmod hypot nextafter pow powr remainder half_divide half_powr "
     "native_divide "
     "native_powr maxmag minmag cross dot dot3 distance fast_distance isequal isnotequal isgreater "
     "isgreaterequal "
     "isless islessequal islessgreater isordered isunordered fmax fmin"},
    {3, check_floats, "fma mad mix"},
    {2, check_float_and_int, "ldexp rootn pown"},
    {2, check_float_and_int_pointer, "frexp lgamma_r"},
    {3, check_float_and_int_pointer, "remquo"},
    {2, check_float_and_pointer, "fract modf sincos"},
    {2, check_floats_after_last, "step"},
    {3, check_floats_after_last, "smoothstep"},
    {1, check_integers, "clz popcount abs"},
    {2, check_integers, "add_sat hadd rhadd mul_hi rotate sub_sat abs_diff"},
    {3, check_integers, "mad_hi mad_sat"},
    {2, check_ints, "mul24"},
    {3, check_ints, "mad24"},
    {1, check_nan_code, "nan"},
    {1, check_signed, "any all"},
    {2, check_upsampled, "upsample"},
    {2, check_alike, "max min"},
    {3, check_alike, "clamp bitselect"},
    {3, check_select, "select"},
    {2, check_shuffle, "shuffle"},
    {3, check_shuffle, "shuffle2"},
    {1, check_uints, "kiv_unpack0 kiv_unpack1 kiv_unpack2 kiv_unpack3"},
    {3, check_uints, "kiv_bitalign kiv_bytealign kiv_lerp kiv_sad kiv_sadhi"},
    {3, check_quad_sums, "kiv_qsad kiv_mqsad"},
    {1, check_atomic, "atom_inc atom_dec atomic_inc atomic_dec"},
    {2, check_atomic,
     "atom_add atom_sub atom_xchg atom_min atom_max atom_and atom_or atom_xor atomic_add atomic_sub "
     "atomic_xchg "
     "atomic_min atomic_max atomic_and atomic_or atomic_xor"},
    {3, check_atomic, "atom_cmpxchg atomic_cmpxchg"},
    {3, check_image_read, "read_imagef read_imagei read_imageui"},
    {3, check_image_write, "write_imagef write_imagei write_imageui"},
    {1, check_image_query, "get_image_*"},
    {4, check_async_copy, "async_work_group_copy"},
    {5, check_async_copy, "async_work_group_strided_copy"},
    {2, check_prefetch, "prefetch"},
    {2, check_load_or_store, "vload*"},
    {3, check_load_or_store, "vstore*"},
};

const a_builtin_family* family_of(std::string_view name) {
  for (const a_builtin_family& family : families) {
    bool is_member = false;
    for_each_word(family.names, [&](std::string_view word) {
      const bool is_prefix = word.back() == '*';
      if (is_prefix) word.remove_suffix(1);
      is_member |= is_prefix ? name.substr(0, word.size()) == word : name == word;
    });
    if (is_member) return &family;
  }
  return nullptr;
}

bool check_conversion(const a_symbol* function, const a_builtin_call& call) {
  const a_type* result = return_type_of(function->routine->type);
  return lanes_of(call.first().type) == lanes_of(result) ||
         call.fail(ec_opencl_builtin_convert_bad_type, call.first());
}

}  // namespace

a_symbol* select_builtin_of_family(const an_operand& function, an_arg_operand_list& arguments,
                                   a_source_position end) {
  const a_builtin_call call{function.symbol->name(), arguments};
  const a_symbol* builtin = find_overload(function.symbol, [](const a_symbol*) { return true; });
  const bool is_conversion = builtin->routine->builtin_function_kind == bfk_convert;
  const bool is_constant_shuffle = builtin->routine->builtin_function_kind == bfk_shufflevector;
  const a_builtin_family* family = is_conversion ? nullptr : family_of(call.name);
  if (!is_conversion && !is_constant_shuffle && !family)
    return select_overloaded_builtin(function.symbol, arguments, function.position);

  const size_t count = is_constant_shuffle ? arguments.size() : is_conversion ? 1 : family->argument_count;
  if (arguments.size() != count) {
    pos_diagnostic(ec_opencl_builtin_bad_num_arg, arguments.size() < count ? end : arguments[count].position);
    return nullptr;
  }
  const auto is_error = [](const an_operand& argument) { return argument.is_error(); };
  if (std::any_of(arguments.begin(), arguments.end(), is_error)) return nullptr;
  const bool fits = is_constant_shuffle ? check_constant_shuffle(call, end)
                    : is_conversion     ? check_conversion(builtin, call)
                                        : family->check(call);
  if (!fits) return nullptr;

  a_symbol* chosen = nullptr;
  {
    const an_error_trap trap;
    chosen = select_overloaded_builtin(function.symbol, arguments, function.position);
  }
  if (!chosen) pos_diagnostic(ec_opencl_builtin_bad_arg, function.position);
  return chosen;
}

}  // namespace fe
