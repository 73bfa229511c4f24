// The records of types. A type is shared by all that have it.
#pragma once

#include "frontend/il/entry.h"

namespace fe {

enum a_type_kind : uint8_t {
  tk_error,
  tk_void,
  tk_integer,  // also enumerations and bool
  tk_float,
  tk_imaginary,
  tk_complex,
  tk_pointer,  // also the references that stand for a kernel's __local variables
  tk_routine,
  tk_array,
  tk_struct,  // also a class
  tk_union,
  tk_typeref,  // a typedef, a typeof, or qualifiers on another type
  tk_vector,
  tk_ptr_to_member,
  tk_template_param,  // a type that only an instance of a template knows
  tk_nullptr,
  tk_unknown,
};

enum an_integer_kind : uint8_t {
  ik_char,
  ik_signed_char,
  ik_unsigned_char,
  ik_short,
  ik_unsigned_short,
  ik_int,
  ik_unsigned_int,
  ik_long,
  ik_unsigned_long,
  ik_long_long,
  ik_unsigned_long_long,
  ik_none,  // also the number of kinds
};

enum a_character_kind : uint8_t { chk_char, chk_wchar_t, chk_char16_t, chk_char32_t };

enum a_float_kind : uint8_t { fk_half, fk_float, fk_double, fk_long_double, fk_none };

// The code of a named address space.
enum an_address_space : uint8_t {
  as_none,
  as_global,
  as_constant,
  as_local,
  as_private,
  as_region,
  as_autothis
};

// const, volatile, restrict and an address space in one word.
using a_type_qualifier_set = unsigned;
inline constexpr a_type_qualifier_set TQ_NONE = 0;
inline constexpr a_type_qualifier_set TQ_CONST = 0x1;
inline constexpr a_type_qualifier_set TQ_VOLATILE = 0x2;
inline constexpr a_type_qualifier_set TQ_RESTRICT = 0x4;
inline constexpr a_type_qualifier_set TQ_NEAR = 0x10;
inline constexpr a_type_qualifier_set TQ_FAR = 0x20;
inline constexpr int TQ_ADDRESS_SPACE_SHIFT = 6;
inline constexpr a_type_qualifier_set TQ_ADDRESS_SPACE = 7u << TQ_ADDRESS_SPACE_SHIFT;

constexpr a_type_qualifier_set getAddressSpaceQualifier(an_address_space space) {
  return a_type_qualifier_set{space} << TQ_ADDRESS_SPACE_SHIFT;
}
constexpr an_address_space address_space_in(a_type_qualifier_set qualifiers) {
  return an_address_space((qualifiers & TQ_ADDRESS_SPACE) >> TQ_ADDRESS_SPACE_SHIFT);
}

enum a_calling_convention : uint8_t {
  cc_default,
  cc_cdecl,
  cc_fastcall,
  cc_stdcall,
  cc_thiscall,
  cc_clrcall,
  cc_kernel,
};

// How the variable arguments of a call are checked.
enum an_arg_format : uint8_t { af_none, af_printf, af_scanf };

struct a_token_span;  // tokens that the scanner has kept; see token_stream.h

struct a_template_instance;

// What C++ knows of a parameter besides its type.
struct a_param_type_supplement {
  const a_token_span* default_argument = nullptr;  // as written; each call without the argument scans it
  a_scope* default_argument_scope = nullptr;       // where its names are looked up
  a_template_instance* instance = nullptr;         // of a function template, whose parameters it may name
  uint64_t decl_seq_number = 0;  // the newest declaration before it: later ones are not seen
  bool default_being_scanned = false;
  bool is_parameter_pack = false;
  uint32_t pack_element =
      0;  // in a pattern: which elements its packs stand for, from 1; 0 outside of expansions
};

struct a_param_type {
  a_param_type* next = nullptr;
  a_type* type = nullptr;           // adjusted, and without qualifiers
  a_type* declared_type = nullptr;  // as written
  const char* name = nullptr;
  an_attribute* attributes = nullptr;
  a_param_type_supplement* supplement = nullptr;  // null without a default argument and outside of packs
  uint32_t param_num = 0;                         // from 1
  uint16_t qualifiers = TQ_NONE;                  // those that were taken off `type`
  bool is_transparent = false;
  bool nonnull = false;
};

// A type that a function may throw.
struct an_exception_type {
  an_exception_type* next = nullptr;
  a_type* type = nullptr;
};

struct a_routine_type_supplement {
  a_param_type* param_type_list = nullptr;
  an_exception_type* exception_types = nullptr;
  a_routine* assoc_routine = nullptr;  // the routine this type was made for, if any
  a_scope* prototype_scope = nullptr;
  int fmt_arg = 0;       // the number of the format argument
  int sentinel_pos = 0;  // 0: none
  int lint_varargs_count = -1;
  an_arg_format arg_pragma = af_none;
  a_calling_convention calling_convention = cc_default;
  bool explicit_calling_convention = false;
  bool has_ellipsis = false;
  bool has_exception_specification = false;  // only `exception_types` may leave the function
  bool promises_no_exceptions = false;       // by `throw()`, also where exceptions are off
  bool prototyped = false;
  bool lint_argsused_flag = false;
  bool does_not_return = false;
  bool result_should_be_used = false;
  bool is_const = false;       // touches no memory
  bool has_c_linkage = false;  // only where such types differ from C++'s own
};

enum class an_access : uint8_t { as_public, as_protected, as_private, as_inaccessible };

// A direct base class, or one of the virtual ones. Its subobject is a field like any other, at the head of
// the derived class's `field_list`; to reach the base is to select that field. A virtual base is a field of
// complete objects only, behind all others. There the classes derived from it have pointers to it instead.
struct a_base_class {
  a_base_class* next = nullptr;
  a_type* type = nullptr;  // the class itself, without typedefs and qualifiers
  a_type* derived_class = nullptr;
  a_field* field = nullptr;  // of a direct virtual base: the pointer; among `virtual_base_classes`: the base
  a_source_position position;
  an_access access = an_access::as_public;
  bool is_virtual = false;
  bool is_dependent = false;  // a parameter of the class's template decides which class it is
};

// What a class has that a struct of C hasn't. The front end makes one for every struct and union of a C++
// program. Members that come in overload sets are given as the symbol of the set, or of the only member.
// How many bases a pointer to member must reckon with, as the program says.
enum an_inheritance_kind : uint8_t { ihk_any, ihk_single, ihk_multiple, ihk_virtual };

enum an_elf_visibility_kind : uint8_t {
  evk_unspecified,
  evk_hidden,
  evk_protected,
  evk_internal,
  evk_default
};

struct a_class_type_supplement {
  a_base_class* base_classes = nullptr;          // the direct ones, in their order
  a_base_class* virtual_base_classes = nullptr;  // each virtual one once, also those of the bases

  // Members that have no name to look them up by. Generated ones are made when they are first asked for; see
  // special_members.h.
  a_symbol* constructors = nullptr;
  a_symbol* destructor = nullptr;
  a_symbol* assignments = nullptr;  // null until they are asked for
  struct a_conversion_function* conversion_functions = nullptr;

  an_il_entity_list_entry* friends = nullptr;  // routines, and types for classes
  a_template_instance* instance = nullptr;     // null unless the class was made from a template
  struct a_lambda_class* lambda = nullptr;     // null unless the class is that of a lambda

  a_targ_size_t size_without_virtual_base_classes = 0;  // as a base; the size of an object may be greater
  an_alignment alignment_without_virtual_base_classes = 1;
  uint16_t highest_virtual_function_number = 0;
  a_symbol* virtual_functions = nullptr;  // that the class declares, in their order; see virtual_functions.h
  a_field* table_pointer = nullptr;       // to its virtual functions; null if it shares that of a base

  bool declared_as_class = false;  // with the keyword `class`
  bool declares_functions = false;
  bool sealed = false;  // no class may be derived from it
  an_inheritance_kind inheritance_kind = ihk_any;
  an_elf_visibility_kind ELF_visibility = evk_unspecified;  // of its members
  bool has_all_constructors = false;                        // the generated ones have been declared, too
  bool has_defaulted_default_constructor = false;  // `= default`: there is one, whatever else there is
  bool has_defaulted_copy_constructor = false;
  bool is_dependent = false;       // it stands for what a template makes of it, and has no size
  bool has_unknown_bases = false;  // for an error, or on trial: see templates/trials.h
  bool leaves_out_space = false;   // a declaration of a member does: see type_without_space_of_argument

  // Known when the class is complete.
  bool is_pod = true;
  bool has_standard_layout = true;  // its members lie as in a struct of C
  bool is_aggregate = true;         // an initializer list may fill it
  bool is_interface = false;        // Microsoft's `__interface`
  bool abstract = false;
  bool any_virtual_functions = false;  // also those of the bases
  bool any_mutable_member = false;
  bool has_trivial_default_constructor = true;
  bool has_trivial_copy_constructor = true;
  bool has_trivial_assignment = true;
  bool has_trivial_destructor = true;
  bool copy_constructor_takes_const = true;  // the generated one; likewise the assignment
  bool assignment_takes_const = true;
};

// `operator T` has no name that a table could find, so a class lists its own. Those of the bases are found by
// a walk.
struct a_conversion_function {
  a_conversion_function* next = nullptr;
  a_symbol* function = nullptr;
  a_type* type = nullptr;
};

// The place of a template's parameter: depth 1 is the outermost template around it.
struct a_template_param_coordinates {
  int depth = 0;
  int position = 0;  // from 1
};

// A type, or the bound of an array, in a template's pattern. Nothing is known of it; the tokens are scanned
// again for each instance.
struct a_template_param_type {
  a_template_param_coordinates coordinates;  // of a parameter that stands alone; else depth 0
  const char* text = "";  // the tokens, with coordinates for names of parameters; tells two of them apart
  bool is_pack = false;
};

enum a_based_type_kind : uint8_t {
  btk_qualified,
  btk_reference,
  btk_pointer,
  btk_rvalue_reference,
  btk_ptr_to_member,
};

// A type that was derived from the owner of the list, kept so that it is made only once.
struct a_based_type_list_member {
  a_based_type_list_member* next = nullptr;
  a_type* type = nullptr;  // for btk_ptr_to_member the list is the member type's
  a_based_type_kind kind = btk_qualified;
  a_type_qualifier_set qualifiers = TQ_NONE;  // btk_qualified
};

struct a_type {
  a_source_correspondence source_corresp;  // the name is that of the typedef or tag
  a_type* next = nullptr;                  // on the `types` of a scope
  a_based_type_list_member* based_types = nullptr;
  a_targ_size_t size = 0;      // of a typeref 0: ask size_of_type
  an_alignment alignment = 1;  // of a typeref only if set explicitly: ask alignment_of_type
  a_type_kind kind = tk_error;
  bool incomplete = false;
  bool declared_in_function_prototype = false;
  bool alignment_set_explicitly = false;
  bool variables_are_implicitly_referenced = false;
  bool may_alias = false;
  bool originally_unnamed = false;  // an enumeration, struct or union without a tag
  bool is_packed = false;           // an enumeration, struct or union

  // tk_integer
  an_integer_kind int_kind = ik_int;
  bool explicitly_signed = false;
  bool enum_type = false;
  bool bool_type = false;
  a_character_kind character_kind = chk_char;  // of wchar_t and its kin, where they are types of their own
  struct {
    a_constant* constant_list = nullptr;  // of an enumeration: its enumerators
    a_type* affiliated_type = nullptr;    // of the int type of enumerators: their enumeration
  } enum_info;
  bool is_scoped_enum = false;  // its enumerators are members of `assoc_scope`

  // tk_float, tk_imaginary, tk_complex
  a_float_kind float_kind = fk_float;

  // tk_pointer, tk_ptr_to_member
  bool is_reference = false;
  bool is_rvalue_reference = false;  // besides `is_reference`
  union {
    a_type* type_pointed_to = nullptr;
    a_type* object_type;  // of a member function's tk_routine: the class, with the qualifiers of `*this`
  };

  // tk_routine
  a_type* return_type = nullptr;
  union {
    a_routine_type_supplement* routine_type_supplement = nullptr;
    a_class_type_supplement* class_type_supplement;  // of a tk_struct or tk_union; null in C
    a_template_param_type* template_param;           // tk_template_param, and the bound of a tk_array
    a_type* class_of_which_a_member;                 // tk_ptr_to_member
  };

  // tk_array, tk_vector
  a_type* element_type = nullptr;
  a_targ_size_t number_of_elements = 0;  // a vector of 3 has the size and alignment of 4
  bool bound_is_zero = false;            // written `[0]`, not `[]`
  bool is_static = false;                // `static` in the brackets of a parameter

  // tk_struct, tk_union
  a_field* field_list = nullptr;
  a_scope* assoc_scope = nullptr;
  an_alignment max_member_alignment = 0;  // 0: no limit
  bool any_const_member = false;
  bool any_volatile_member = false;
  bool contains_flexible_array_member = false;
  bool is_nonstd_anonymous_union_type = false;
  bool is_empty_class = false;
  bool is_transparent = false;

  // tk_typeref
  a_type* typeref_type = nullptr;
  a_type_qualifier_set qualifiers = TQ_NONE;  // of an array: those in the brackets of a parameter
  bool predeclared = false;
  bool is_ocltype = false;  // the name of one of OpenCL's own types
  bool is_annotatedtype = false;
  bool is_typeof = false;
  bool for_type_attributes = false;  // only there to carry attributes
};

}  // namespace fe
