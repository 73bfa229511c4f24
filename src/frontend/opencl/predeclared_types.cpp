// The typedefs, opaque types and enumerations of OpenCL C.
#include "frontend/opencl/predeclared_types.h"

#include <string>

#include "frontend/driver/settings.h"
#include "frontend/il/alloc.h"
#include "frontend/il/constants.h"
#include "frontend/il/entity_lists.h"
#include "frontend/il/make_types.h"
#include "frontend/opencl/builtin_row.h"
#include "frontend/symbols/scope_stack.h"
#include "frontend/symbols/symbol_table.h"
#include "frontend/types/layout.h"
#include "frontend/types/target.h"

namespace fe {
namespace {

struct an_enumerator {
  std::string_view name;
  int value;
};

// Each flag has a bit of its own, so `CLK_LOCAL_MEM_FENCE | CLK_GLOBAL_MEM_FENCE` is 3 and both
// can be told apart.
constexpr an_enumerator fence_flags[] = {
    {"CLK_LOCAL_MEM_FENCE", 1},
    {"CLK_GLOBAL_MEM_FENCE", 2},
    {"CLK_IMAGE_MEM_FENCE", 4},
};
constexpr an_enumerator memory_orders[] = {
    {"memory_order_relaxed", 0}, {"memory_order_acquire", 1}, {"memory_order_release", 2},
    {"memory_order_acq_rel", 3}, {"memory_order_seq_cst", 4},
};
constexpr an_enumerator memory_scopes[] = {
    {"memory_scope_work_group", 0},
    {"memory_scope_device", 1},
    {"memory_scope_all_svm_devices", 2},
    {"memory_scope_sub_group", 3},
};

// Declares a symbol for the type and writes the name back into the type itself. Each call
// therefore needs a newly allocated type: a shared one such as int would take on the new name.
void enter_type(std::string_view name, a_symbol_kind kind, a_type* type) {
  a_locator locator = make_locator(name);
  a_symbol* symbol = make_symbol(kind, locator);
  symbol->type = type;
  // The struct behind an opaque type stays incomplete, so its tag counts as declared but not
  // defined.
  symbol->defined = !type->incomplete;
  // Where an extension brings a name that the program has used before, it hides the program's.
  add_symbol_to_symbol_table(symbol, file_scope_depth, /*quiet=*/true);
  set_source_corresp(type->source_corresp, symbol);
  add_to_types_list(type, scope_stack[file_scope_depth].il_scope);
}

// Allocates a new typeref and leaves the target untouched. Its address identifies the typedef
// afterwards, as when analyze_image_type looks for an annotated one.
a_type* enter_typedef(std::string_view name, a_type* target) {
  a_type* type = alloc_type(tk_typeref);
  type->typeref_type = target;
  type->predeclared = true;
  enter_type(name, sk_type, type);
  return type;
}

// Keeps the tag apart from the typedef: `event_t` stands for a pointer to `struct _event_t`.
std::string tag_for(std::string_view name) { return std::string("_").append(name); }

a_type* make_int_type() {
  a_type* type = alloc_type(tk_integer);
  set_type_size(type);
  return type;
}

void enter_enumerator(const an_enumerator& enumerator, a_type* type) {
  a_locator locator = make_locator(enumerator.name);
  a_symbol* symbol = make_symbol(sk_constant, locator);
  symbol->constant = alloc_constant(ck_integer);
  set_integer_constant(*symbol->constant, enumerator.value, type);
  add_symbol_to_symbol_table(symbol, file_scope_depth, /*quiet=*/true);
  set_source_corresp(symbol->constant->source_corresp, symbol);
}

// Makes the tag, the enumerators and a typedef of the plain name, in that order. The array is
// taken by reference so that its length is deduced from the table.
template <size_t count>
a_type* enter_enumeration(std::string_view name, const an_enumerator (&enumerators)[count]) {
  a_type* enumeration = make_int_type();
  enumeration->enum_type = true;
  enter_type(tag_for(name), sk_enum, enumeration);
  // In C++ an enumerator has the type of its enumeration. In C it is an int, so the enumerators
  // get an integer type of their own, tied to the enumeration only by affiliated_type.
  a_type* enumerator_type = is_cplusplus() ? enumeration : make_int_type();
  if (!is_cplusplus()) enumerator_type->enum_info.affiliated_type = enumeration;
  for (const an_enumerator& enumerator : enumerators) enter_enumerator(enumerator, enumerator_type);
  return enter_opencl_typedef(name, enumeration);
}

// The flags are combined with "|", of whose result an enumerated type would warn.
a_type* enter_fence_flags() {
  for (const an_enumerator& flag : fence_flags) enter_enumerator(flag, integer_type(ik_int));
  return enter_opencl_typedef("cl_mem_fence_flags", integer_type(ik_int));
}

// The blank in its name keeps the source from spelling it.
a_type* enter_annotated_image(std::string_view annotation, a_type* image) {
  // Reads the image's name from its typedef, so the plain image must have been entered before. The
  // result is a name such as `__read_only image2d_t`.
  a_type* type = enter_opencl_typedef(std::string(annotation) + ' ' + image->source_corresp.name, image);
  type->is_annotatedtype = true;
  return type;
}

void enter_opencl_imagetypes() {
  for (int kind = 0; kind < image_kind_count; ++kind) {
    const an_image_info& info = opencl_image_infos[kind];
    // Before 1.2 only image2d_t and image3d_t are entered. The skipped kinds keep their null
    // typedefs, which kind_of_image never matches.
    if (info.needs_opencl_1_2 && settings.kiv_opencl_language_version < opencl_1_2) continue;
    a_type* image = enter_opaque_type(info.name, as_global);
    opencl_image_types[kind] = {image, enter_annotated_image(read_only_annotation, image),
                                enter_annotated_image(write_only_annotation, image)};
  }
}

}  // namespace

// Calls on x86-64 keep three pointers' worth of state, and all others the place of the next argument.
void enter_va_list(std::string_view name) {
  a_type* pointer = make_pointer_type(settings.microsoft_mode ? integer_type(ik_char) : void_type());
  // With pointers of 8 bytes the array takes 24. Being an array, it is passed to a function by
  // address, so the callee works on the caller's state.
  enter_typedef(name, settings.marchAction == march_x86_64 ? make_array_type(pointer, 3) : pointer);
}

// The mark sets these typedefs apart from those made by enter_typedef alone, such as bool and
// uint.
a_type* enter_opencl_typedef(std::string_view name, a_type* target) {
  a_type* type = enter_typedef(name, target);
  type->is_ocltype = true;
  return type;
}

// The struct is never completed, so a program can pass such values around but can't look inside.
// Call this once for each type, as the struct's address is its identity. The space qualifies the
// struct and not the pointer.
a_type* enter_opaque_type(std::string_view name, an_address_space space) {
  a_type* hidden = alloc_type(tk_struct);
  hidden->incomplete = true;
  enter_type(tag_for(name), sk_struct, hidden);
  return enter_opencl_typedef(
      name, make_pointer_type(f_make_qualified_type(hidden, getAddressSpaceQualifier(space))));
}

void enter_vector_typedefs(a_type* element) {
  for (const int width : all_widths) {
    // A width of 1 is the scalar itself, which would only repeat its name. Vectors of three came
    // with OpenCL 1.1.
    if (width == 1 || (width == 3 && settings.kiv_opencl_language_version < opencl_1_1)) continue;
    a_type* vector = opencl_get_vectortype(element, width);
    enter_opencl_typedef(opencl_get_type_name(vector), vector);
  }
}

void enter_opencl_basic_typedefs() {
  enter_typedef("bool", bool_type());
  // Only the unsigned scalars need a typedef, since `char`, `short`, `int`, `long` and `float` are
  // keywords of C.
  for (const int code : {ec_uchar, ec_ushort, ec_uint, ec_ulong}) {
    a_type* type = opencl_scalar_type(code);
    enter_typedef(opencl_get_basetype_name(type), type);
  }
  // Relies on the codes from ec_char to ec_float being consecutive, with double outside the range.
  // Its vectors wait for enter_opencl_double_vectors_macros.
  for (int code = ec_char; code <= ec_float; ++code) enter_vector_typedefs(opencl_scalar_type(code));

  the_opencl_basic_types& types = opencl_basic_types;
  // These four keep the typedef and not the integer type behind it, because
  // enter_opencl_ocl20_atomic_types needs both the name and the target.
  types.size_t_type = enter_opencl_typedef("size_t", integer_type(targ_size_t_int_kind));
  types.ptrdiff_t_type = enter_opencl_typedef("ptrdiff_t", integer_type(targ_ptrdiff_t_int_kind));
  types.intptr_t_type = enter_opencl_typedef("intptr_t", integer_type(targ_ptrdiff_t_int_kind));
  types.uintptr_t_type = enter_opencl_typedef("uintptr_t", integer_type(targ_size_t_int_kind));
  enter_opencl_imagetypes();
  types.sampler = enter_opaque_type("sampler_t", as_constant);
  types.event = enter_opaque_type("event_t");
  types.mem_fence_flags = enter_fence_flags();
  types.counter32 = enter_opaque_type("counter32_t");
  types.counter64 = enter_opaque_type("counter64_t");
}

void enter_memory_model_types() {
  // Under 2.0 the types exist before the atomics ask for them again, and a second set would be
  // distinct enumerations of the same names. Both fields are filled together, so testing one is
  // enough.
  if (opencl_basic_types.memory_order) return;
  opencl_basic_types.memory_order = enter_enumeration("memory_order", memory_orders);
  opencl_basic_types.memory_scope = enter_enumeration("memory_scope", memory_scopes);
}

// An atomic type is just another typedef of the plain one, so `atomic_int` is int to the type
// system. enter_opencl_basic_typedefs must have run, as the pointer-sized types are read from its
// fields.
void enter_opencl_ocl20_atomic_types() {
  enter_memory_model_types();
  const the_opencl_basic_types& types = opencl_basic_types;
  for (int code = ec_int; code <= ec_double; ++code) {
    a_type* type = opencl_scalar_type(code);
    enter_opencl_typedef("atomic_" + opencl_get_type_name(type), type);
  }
  // Uses the target of each typedef, so `atomic_size_t` leads straight to the integer type and not
  // by way of `size_t`.
  for (a_type* type : {types.size_t_type, types.ptrdiff_t_type, types.intptr_t_type, types.uintptr_t_type})
    enter_opencl_typedef(std::string("atomic_") + type->source_corresp.name, type->typeref_type);
  enter_opencl_typedef("atomic_flag", integer_type(ik_int));
}

}  // namespace fe
