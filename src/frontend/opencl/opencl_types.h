// The types that OpenCL C predeclares: which they are, and how they are spelt in messages and in the names
// of builtins.
#pragma once

#include <array>
#include <string>
#include <string_view>

#include "frontend/il/il_def.h"

namespace fe {

// Each is the typedef that bears the name, or null while the program doesn't have it.
struct the_opencl_basic_types {
  a_type* size_t_type;
  a_type* ptrdiff_t_type;
  a_type* intptr_t_type;
  a_type* uintptr_t_type;
  a_type* sampler;
  a_type* event;
  a_type* mem_fence_flags;
  a_type* memory_order;
  a_type* memory_scope;
  a_type* counter32;
  a_type* counter64;
  a_type* sema;
};
inline thread_local the_opencl_basic_types opencl_basic_types{};

inline a_type* get_opencl_sizet() { return opencl_basic_types.size_t_type; }
inline a_type* get_opencl_ptrdifft() { return opencl_basic_types.ptrdiff_t_type; }
inline a_type* get_opencl_intptrt() { return opencl_basic_types.intptr_t_type; }
inline a_type* get_opencl_uintptrt() { return opencl_basic_types.uintptr_t_type; }
inline a_type* get_opencl_event() { return opencl_basic_types.event; }

// These see through typedefs and qualifiers.
bool is_opencl_sampler(a_type* type);
bool is_opencl_event(a_type* type);
bool is_opencl_counter32(a_type* type);
bool is_opencl_counter64(a_type* type);
bool is_opencl_sema(a_type* type);
bool is_opencl_halftype(a_type* type);

// Images.

enum an_image_kind {
  image1d,
  image1d_array,
  image1d_buffer,
  image2d,
  image2d_array,
  image3d,
  image_kind_count
};

enum an_image_access { not_an_image, read_only_image, write_only_image, unannotated_image };

struct an_image_info {
  const char* name;
  const char* fragment;  // in the names of builtins
  int dimension_width;
  int coordinate_width;
  bool needs_opencl_1_2;
};
inline constexpr an_image_info opencl_image_infos[image_kind_count] = {
    {"image1d_t", "image1d", 1, 1, true},         {"image1d_array_t", "image1da", 1, 2, true},
    {"image1d_buffer_t", "image1db", 1, 1, true}, {"image2d_t", "image2d", 2, 2, false},
    {"image2d_array_t", "image2da", 2, 4, true},  {"image3d_t", "image3d", 4, 4, false},
};

// The typedefs of one kind of image; null in a version that doesn't have it.
struct an_image_typedefs {
  a_type* unannotated;
  a_type* read_only;
  a_type* write_only;
};
inline thread_local std::array<an_image_typedefs, image_kind_count> opencl_image_types{};

// These see through the program's typedefs and qualifiers, and serve the translator as well.
an_image_access analyze_image_type(a_type* type);
const an_image_info* get_image_type_info(a_type* type);  // null for other types
bool is_opencl_image(a_type* type, an_image_kind kind);

inline constexpr std::string_view read_only_annotation = "__read_only";
inline constexpr std::string_view write_only_annotation = "__write_only";

// What the text of an `annotate` attribute asks for; not_an_image for any other text.
an_image_access get_opencl_imagetype_access_code(std::string_view annotation);
a_type* get_opencl_annotated_imagetype(a_type* image_type, an_image_access access);

// Scalars and vectors.

// The integer type of the size of an integer, a float or a double; null for other types and `long long`.
a_type* opencl_get_signed(a_type* scalar);
a_type* opencl_get_unsigned(a_type* scalar);
inline a_type* get_shuffle_mask_type(a_type* element) { return opencl_get_unsigned(element); }
// For a count of 1, the element itself.
a_type* opencl_get_vectortype(a_type* element, int count);

// Names.

struct an_opencl_scalar_name {
  const char* spelling;  // uint
  const char* code;      // u32
};

// By an_integer_kind, as far as OpenCL has them.
inline constexpr an_opencl_scalar_name opencl_integer_names[] = {
    {"char", "i8"}, {"char", "i8"},  {"uchar", "u8"}, {"short", "i16"}, {"ushort", "u16"},
    {"int", "i32"}, {"uint", "u32"}, {"long", "i64"}, {"ulong", "u64"},
};
// By a_float_kind. There are no builtins over half values, only over pointers to them.
inline constexpr an_opencl_scalar_name opencl_float_names[] = {
    {"half", nullptr}, {"float", "f32"}, {"double", "f64"}};

// A type that OpenCL has no name for gives null, or an empty text.

const char* opencl_get_basetype_name(a_type* scalar);         // uint
const char* opencl_get_mangledbasetype_name(a_type* scalar);  // u32
std::string opencl_get_type_name(a_type* type);               // uint4
std::string opencl_get_mangledtype_name(a_type* type);        // 4u32
std::string opencl_get_mangled_arg_name(a_type* type);        // also g4u32, cf16, image2d
char addrSpaceID2Char(an_address_space space);

}  // namespace fe
