// Recognises OpenCL's own types, and spells types as OpenCL does.
#include "frontend/opencl/opencl_types.h"

#include "frontend/il/make_types.h"
#include "frontend/types/predicates.h"

namespace fe {
namespace {

// opencl_float_names has no code for half, because no builtin takes half values. Only
// opencl_get_mangled_arg_name uses this one, for what a pointer points to.
constexpr char half_code[] = "f16";

an_opencl_scalar_name name_of_scalar(const a_type* type) {
  type = f_skip_typerefs(type);
  // Kinds past the end of the table, such as `long long`, fall through to the empty result, whose
  // spelling and code are both null.
  if (type->kind == tk_integer && type->int_kind < std::size(opencl_integer_names))
    return opencl_integer_names[type->int_kind];
  if (type->kind == tk_float && type->float_kind < std::size(opencl_float_names))
    return opencl_float_names[type->float_kind];
  return {};
}

std::string width_text(const a_type* type) {
  // Gives "4" for a uint4 and nothing for a scalar, so callers can join it to a name without a
  // test.
  return is_vector_type(type) ? std::to_string(f_skip_typerefs(type)->number_of_elements) : "";
}

// The opaque types are pointers, each to a struct of its own. Null for other types.
const a_type* hidden_struct_of(const a_type* type) {
  const a_type* target = is_pointer_type(type) ? f_skip_typerefs(type_pointed_to(type)) : nullptr;
  return target && target->kind == tk_struct ? target : nullptr;
}

// Compares the hidden structs and not the typedefs, which makes the program's own typedefs and
// qualifiers irrelevant. It works because enter_opaque_type makes a new struct for each type. An
// opaque type that the program doesn't have is null and matches nothing.
bool is_same_opaque_type(const a_type* type, const a_type* opaque) {
  const a_type* hidden = hidden_struct_of(type);
  return hidden && opaque && hidden == hidden_struct_of(opaque);
}

// image_kind_count for other types.
an_image_kind kind_of_image(const a_type* type) {
  // Types that aren't opaque start at the end value, so the loop doesn't run for them. Kinds that
  // the language version lacks have null typedefs and are passed over.
  int kind = hidden_struct_of(type) ? 0 : image_kind_count;
  while (kind < image_kind_count && !is_same_opaque_type(type, opencl_image_types[kind].unannotated)) ++kind;
  return static_cast<an_image_kind>(kind);
}

a_type* integer_type_of_size(const a_type* type, bool is_signed) {
  switch (f_skip_typerefs(type)->size) {
    case 1:
      return integer_type(is_signed ? ik_char : ik_unsigned_char);
    case 2:
      return integer_type(is_signed ? ik_short : ik_unsigned_short);
    case 4:
      return integer_type(is_signed ? ik_int : ik_unsigned_int);
    // Also takes sizes other than 8, so callers first make sure that the scalar has a code.
    default:
      return integer_type(is_signed ? ik_long : ik_unsigned_long);
  }
}

}  // namespace

bool is_opencl_sampler(a_type* type) { return is_same_opaque_type(type, opencl_basic_types.sampler); }
bool is_opencl_event(a_type* type) { return is_same_opaque_type(type, opencl_basic_types.event); }
bool is_opencl_counter32(a_type* type) { return is_same_opaque_type(type, opencl_basic_types.counter32); }
bool is_opencl_counter64(a_type* type) { return is_same_opaque_type(type, opencl_basic_types.counter64); }
bool is_opencl_sema(a_type* type) { return is_same_opaque_type(type, opencl_basic_types.sema); }
bool is_opencl_halftype(a_type* type) { return is_half_type(type); }

an_image_access analyze_image_type(a_type* type) {
  const an_image_kind kind = kind_of_image(type);
  if (kind == image_kind_count) return not_an_image;
  // Walks from the outermost typedef inwards. The annotated typedefs wrap the plain one, so an
  // annotation is met before the walk reaches the pointer. With the program's `typedef __read_only
  // image2d_t T`, the first step passes T and the next finds read_only.
  for (; type->kind == tk_typeref; type = type->typeref_type) {
    if (type == opencl_image_types[kind].read_only) return read_only_image;
    if (type == opencl_image_types[kind].write_only) return write_only_image;
  }
  return unannotated_image;
}

const an_image_info* get_image_type_info(a_type* type) {
  const an_image_kind kind = kind_of_image(type);
  return kind == image_kind_count ? nullptr : &opencl_image_infos[kind];
}

bool is_opencl_image(a_type* type, an_image_kind kind) { return kind_of_image(type) == kind; }

an_image_access get_opencl_imagetype_access_code(std::string_view annotation) {
  if (annotation == read_only_annotation) return read_only_image;
  return annotation == write_only_annotation ? write_only_image : not_an_image;
}

a_type* get_opencl_annotated_imagetype(a_type* image_type, an_image_access access) {
  const an_image_kind kind = kind_of_image(image_type);
  if (kind == image_kind_count) return nullptr;
  // Any access but read_only_image gives the write-only typedef, so the caller must have ruled out
  // not_an_image. An annotation already on the type is replaced, since only the kind is kept.
  return access == read_only_image ? opencl_image_types[kind].read_only : opencl_image_types[kind].write_only;
}

a_type* opencl_get_signed(a_type* scalar) {
  // Tests the code and not the spelling, because half has a spelling but must give null. A float
  // becomes int, a double long and a uchar char.
  return opencl_get_mangledbasetype_name(scalar) ? integer_type_of_size(scalar, true) : nullptr;
}

a_type* opencl_get_unsigned(a_type* scalar) {
  return opencl_get_mangledbasetype_name(scalar) ? integer_type_of_size(scalar, false) : nullptr;
}

a_type* opencl_get_vectortype(a_type* element, int count) {
  // Typedefs are stripped from the element of a vector, but a count of 1 hands back the type just
  // as it came.
  return count == 1 ? element : get_vector_type(f_skip_typerefs(element), count);
}

const char* opencl_get_basetype_name(a_type* scalar) { return name_of_scalar(scalar).spelling; }

const char* opencl_get_mangledbasetype_name(a_type* scalar) { return name_of_scalar(scalar).code; }

std::string opencl_get_type_name(a_type* type) {
  const char* element = opencl_get_basetype_name(skip_vector_type(type));
  return element ? element + width_text(type) : "";
}

std::string opencl_get_mangledtype_name(a_type* type) {
  const char* element = opencl_get_mangledbasetype_name(skip_vector_type(type));
  // The width goes before the code, giving `4u32`, whereas opencl_get_type_name puts it last,
  // giving `uint4`.
  return element ? width_text(type) + element : "";
}

// Adds one letter for each pointer level, then the code of what is left. A pointer to a global
// uint4 gives `g` and `4u32`, so `g4u32`. If the innermost type has no code, only the letters
// remain.
std::string opencl_get_mangled_arg_name(a_type* type) {
  std::string name;
  for (; is_pointer_type(type); type = type_pointed_to(type)) {
    // Images are pointers themselves, so they must be recognised before the level is taken off;
    // otherwise they would end as a letter and a struct without a code.
    if (const an_image_info* image = get_image_type_info(type)) return name + image->fragment;
    name += addrSpaceID2Char(get_pointee_address_space(type));
  }
  return name + (is_half_type(type) ? half_code : opencl_get_mangledtype_name(type));
}

// Indexed by the space's value, in the same order that enter_named_address_spaces relies on.
char addrSpaceID2Char(an_address_space space) { return named_address_spaces[space].letter; }

}  // namespace fe
