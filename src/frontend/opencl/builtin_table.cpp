// Turns builtins.def into rows. The words in which its rows are written stand here.
#include "frontend/opencl/builtin_table.h"

#include <iterator>

#include "frontend/driver/settings.h"

namespace fe {
namespace {

constexpr int any_version = opencl_none;
constexpr int v1_0 = opencl_1_0;
constexpr int v1_1 = opencl_1_1;
constexpr int v1_2 = opencl_1_2;
constexpr int v2_0 = opencl_2_0;

// Sets of elements.

constexpr a_code_set scalars = {ec_char, ec_uchar, ec_short, ec_ushort, ec_int,
                                ec_uint, ec_long,  ec_ulong, ec_float,  ec_double};
constexpr a_code_set integers = {ec_char, ec_uchar, ec_short, ec_ushort, ec_int, ec_uint, ec_long, ec_ulong};
constexpr a_code_set signed_integers = {ec_char, ec_short, ec_int, ec_long};
constexpr a_code_set below_64_bits = {ec_char, ec_uchar, ec_short, ec_ushort, ec_int, ec_uint};
constexpr a_code_set words = {ec_int, ec_uint, ec_long, ec_ulong, ec_float, ec_double};
constexpr a_code_set integer_words = {ec_int, ec_uint, ec_long, ec_ulong};
constexpr a_code_set ints = {ec_int, ec_uint};
constexpr a_code_set longs = {ec_long, ec_ulong};
constexpr a_code_set floats = {ec_float, ec_double};
constexpr a_code_set nan_codes = {ec_uint, ec_ulong};
constexpr a_code_set int_only = {ec_int};
constexpr a_code_set uint_only = {ec_uint};
constexpr a_code_set float_only = {ec_float};

template <class... Kinds>
constexpr a_code_set image_set(Kinds... kinds) {
  return {(ec_first_image + int{kinds})...};
}
constexpr a_code_set images =
    image_set(image1d, image1d_array, image1d_buffer, image2d, image2d_array, image3d);
constexpr a_code_set images_with_height = image_set(image2d, image2d_array, image3d);
constexpr a_code_set image_arrays = image_set(image1d_array, image2d_array);
constexpr a_code_set sampled_images = image_set(image1d, image1d_array, image2d, image2d_array, image3d);

// Sets of widths.

constexpr a_code_set vector_widths = {2, 3, 4, 8, 16};
constexpr a_code_set widths_to_4 = {1, 2, 3, 4};
constexpr a_code_set widths_3_4 = {3, 4};

// Sets of address spaces.

constexpr a_code_set shared = {sp_local, sp_global};
constexpr a_code_set writable = {sp_private, sp_local, sp_global};
constexpr a_code_set readable = {sp_private, sp_local, sp_global, sp_constant};
constexpr a_code_set shared_or_region = {sp_local, sp_global, sp_region};
constexpr a_code_set writable_or_region = {sp_private, sp_local, sp_global, sp_region};
constexpr a_code_set readable_or_region = {sp_private, sp_local, sp_global, sp_constant, sp_region};
constexpr a_code_set c11_spaces = {sp_none, sp_local, sp_global, sp_region};

// Domains.

constexpr a_builtin_domain once{};
constexpr a_builtin_domain shuffles{scalars, vector_widths, {sp_none}, vector_widths};

constexpr a_builtin_domain over(a_code_set elements, a_code_set widths = all_widths,
                                a_code_set spaces = {sp_none}) {
  return {elements, widths, spaces};
}
constexpr a_builtin_domain each_of(a_code_set elements) { return {elements}; }
constexpr a_builtin_domain atomics(a_code_set elements, a_code_set spaces) { return {elements, {1}, spaces}; }
constexpr a_builtin_domain towards(a_code_set destinations, a_code_set sources = int_only) {
  return {sources, all_widths, {sp_none}, {1}, destinations};
}

// Types that are the same in all instances.

constexpr a_type_pattern Void{ec_void};
constexpr a_type_pattern Bool{ec_bool};
constexpr a_type_pattern Char{ec_char};
constexpr a_type_pattern Int{ec_int};
constexpr a_type_pattern Uint{ec_uint};
constexpr a_type_pattern Ulong{ec_ulong};
constexpr a_type_pattern UlongLong{ec_ulong_long};
constexpr a_type_pattern Half{ec_half};
constexpr a_type_pattern Float{ec_float};
constexpr a_type_pattern Size{ec_size_t};
constexpr a_type_pattern Sampler{ec_sampler};
constexpr a_type_pattern Event{ec_event};
constexpr a_type_pattern Flags{ec_fence_flags};
constexpr a_type_pattern Order{ec_memory_order};
constexpr a_type_pattern Scope{ec_memory_scope};
constexpr a_type_pattern Counter32{ec_counter32};
constexpr a_type_pattern Counter64{ec_counter64};
constexpr a_type_pattern Sema{ec_sema};
constexpr a_type_pattern Image3d{static_cast<an_element_code>(ec_first_image + int{image3d})};

// Types that follow the instance. T is its element at its width.

constexpr a_type_pattern T{ec_generic, wc_generic};
constexpr a_type_pattern Scalar{ec_generic};
constexpr a_type_pattern Named{ec_named, wc_generic};
constexpr a_type_pattern Signed{ec_signed, wc_generic};
constexpr a_type_pattern Unsigned{ec_unsigned, wc_generic};
constexpr a_type_pattern Floating{ec_floating, wc_generic};
constexpr a_type_pattern Wider{ec_wider, wc_generic};
constexpr a_type_pattern Relation{ec_relation, wc_generic};
constexpr a_type_pattern Mask{ec_unsigned, wc_second};
constexpr a_type_pattern Shuffled{ec_generic, wc_second};
constexpr a_type_pattern Atomic{ec_generic, 1, sp_generic, TQ_VOLATILE};
constexpr a_type_pattern Image{ec_generic};
constexpr a_type_pattern ReadOnly{ec_read_only};
constexpr a_type_pattern WriteOnly{ec_write_only};
constexpr a_type_pattern Dimensions{ec_int, wc_image_dimension};

constexpr a_type_pattern N(a_type_pattern scalar) { return {scalar.element, wc_generic}; }
constexpr a_type_pattern four(a_type_pattern scalar) { return {scalar.element, 4}; }
constexpr a_type_pattern coordinate(a_type_pattern scalar) { return {scalar.element, wc_image_coordinate}; }
constexpr a_type_pattern pointer(a_type_pattern target, a_space_code space = sp_generic) {
  return {target.element, target.width, space};
}
constexpr a_type_pattern const_pointer(a_type_pattern target, a_space_code space = sp_generic) {
  return {target.element, target.width, space, TQ_CONST};
}

constexpr std::string_view half_stores =
    "vstore_half# vstore_half#_rte vstore_half#_rtz vstore_half#_rtp vstore_half#_rtn "
    "vstorea_half# vstorea_half#_rte vstorea_half#_rtz vstorea_half#_rtp vstorea_half#_rtn";

#define ROW(form, group, version, kind, domain, names, suffix, ...) \
  {a_builtin_form::form, a_builtin_group::group, version, kind, domain, names, suffix, {{__VA_ARGS__}}},
#define PLAIN(group, version, names, ...) ROW(plain, group, version, bfk_other, once, names, "", __VA_ARGS__)
#define GNU(kind, names, ...) ROW(plain, gnu, any_version, kind, once, names, "", __VA_ARGS__)
#define VARIADIC(group, kind, domain, names, ...) \
  ROW(variadic, group, any_version, kind, domain, names, "", __VA_ARGS__)
#define FAMILY(group, version, ...) ROW(overloaded, group, version, bfk_other, __VA_ARGS__)
#define CONVERSION(...) ROW(overloaded, conversions, v1_0, bfk_convert, __VA_ARGS__)
#define TABLED(...) FAMILY(tabled, __VA_ARGS__)
#define GENERATED(...) FAMILY(generated, __VA_ARGS__)

constexpr a_builtin_row rows[] = {
#include "frontend/opencl/builtins.def"
#include "frontend/opencl/generated_builtins.def"
};

}  // namespace

const a_builtin_row* the_builtin_rows::begin() const { return std::begin(rows); }
const a_builtin_row* the_builtin_rows::end() const { return std::end(rows); }

}  // namespace fe
