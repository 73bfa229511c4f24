// Compares, hashes and stores template arguments.
#include "frontend/templates/arguments.h"

#include <algorithm>
#include <cstring>

#include "frontend/classes/object_spaces.h"
#include "frontend/driver/settings.h"
#include "frontend/host/memory.h"
#include "frontend/il/alloc.h"
#include "frontend/il/constants.h"
#include "frontend/il/make_types.h"
#include "frontend/il_text/il_text.h"
#include "frontend/symbols/translation_units.h"
#include "frontend/types/compare.h"
#include "frontend/types/predicates.h"

namespace fe {
namespace {

// Not linear, or a pointer to an array and an array of pointers would have the same hash.
constexpr uint32_t combine(uint32_t hash, uint64_t value) {
  // Folds the upper half of the value into the lower one, so that both halves of an address count.
  // The result depends on the order of the calls.
  hash = (hash ^ static_cast<uint32_t>(value ^ value >> 32)) * 0x9e3779b1;
  return hash ^ hash >> 15;
}

uint32_t combine_text(uint32_t hash, const char* text) {
  for (; *text; ++text) hash = combine(hash, *text);
  return hash;
}

// Several sources may declare one class, under one name.
uint32_t hash_declared_type(const a_type* type) {
  // While there is one source, a type is known by its address. With several, equal classes are
  // different objects but share the header of their name. Types without a symbol then get one
  // common hash, which costs just a comparison.
  const void* identity = type;
  if (translation_units)
    identity = type->source_corresp.symbol ? type->source_corresp.symbol->header : nullptr;
  return combine(0, reinterpret_cast<uintptr_t>(identity));
}

// Identical types have equal hashes. No order depends on the table of instances, so addresses may count.
uint32_t hash_type(const a_type* type) {
  check_stack();
  const a_type* bare = f_skip_typerefs(type);
  // An array adds no qualifiers here; those of its element type enter with the element's hash.
  const uint32_t hash = combine(bare->kind, bare->kind == tk_array ? TQ_NONE : f_get_type_qualifiers(type));
  switch (bare->kind) {
    case tk_integer:
      // An enumeration goes by its declaration, not by the integer kind that it is stored in.
      return bare->enum_type ? combine(hash, hash_declared_type(bare)) : combine(hash, bare->int_kind);
    case tk_float:
    case tk_imaginary:
    case tk_complex:
      return combine(hash, bare->float_kind);
    case tk_pointer:
      return combine(hash, hash_type(bare->type_pointed_to));
    case tk_array:
    case tk_vector:
      return combine(combine(hash, bare->number_of_elements), hash_type(bare->element_type));
    case tk_routine:
      // Parameters are left out, so `void(int)` and `void(char)` have the same hash and must be
      // told apart by comparison.
      return combine(hash, hash_type(bare->return_type));
    case tk_struct:
    case tk_union:
      return combine(hash, hash_declared_type(bare));
    case tk_template_param:
      return combine_text(hash, bare->template_param->text);
    default:
      return hash;
  }
}

// The constant's type and an offset from the addressed entity don't enter the hash. Such constants
// may collide, which is allowed; equal ones must not differ.
uint32_t hash_value(const a_constant& constant) {
  if (constant.kind == ck_template_param) return combine_text(constant.kind, constant.template_param->text);
  if (constant.kind == ck_address)
    return combine(constant.kind, reinterpret_cast<uintptr_t>(addressed_entity(constant)));
  return combine(constant.kind, constant.integer_value);
}

// What same_template_argument takes for equal must give the same hash here. is_expansion and
// pack_element are compared there but not hashed, so they can lead to collisions at most.
uint32_t hash_argument(const a_template_arg& argument) {
  if (argument.is_pack) return combine(argument.pack.count, hash_template_arguments(argument.pack));
  switch (argument.kind) {
    case tpk_type:
      return hash_type(argument.type);
    case tpk_nontype:
      return hash_value(*argument.constant);
    case tpk_template:
      return hash_template(*argument.templ);
  }
  return 0;
}

bool same_template_argument(const a_template_arg& a, const a_template_arg& b) {
  // The kinds must agree before the switch, which chooses the member to read in both arguments by
  // the kind of `a`.
  if (a.kind != b.kind || a.is_pack != b.is_pack || a.is_expansion != b.is_expansion ||
      a.pack_element != b.pack_element)
    return false;
  if (a.is_pack) return same_template_arguments(a.pack, b.pack);
  switch (a.kind) {
    case tpk_type:
      return f_identical_types(a.type, b.type);
    case tpk_nontype:
      return eq_constants(*a.constant, *b.constant);
    case tpk_template:
      return means_same_template(*a.templ, *b.templ);
  }
  return false;
}

bool is_dependent_function(const a_type& function) {
  for (const a_param_type* parameter : each(function.routine_type_supplement->param_type_list))
    if (is_dependent_type(parameter->type)) return true;
  return is_dependent_type(function.return_type);
}

// See type_for_parameter_name. Only its typeref has neither a name nor anything to say.
bool is_parameter_name(const a_type& type) {
  return type.kind == tk_typeref && !type.source_corresp.name && type.qualifiers == TQ_NONE &&
         !type.is_typeof && !type.for_type_attributes;
}

}  // namespace

// A real template equals just itself. Template parameters are equal by depth and position, or by
// the text of a dependent name; one with such a name doesn't equal one without.
bool means_same_template(const a_template& a, const a_template& b) {
  if (&a == &b) return true;
  if (a.kind != templk_template_param || b.kind != templk_template_param) return false;
  if (a.dependent_name || b.dependent_name)
    return a.dependent_name && b.dependent_name && std::strcmp(a.dependent_name, b.dependent_name) == 0;
  return a.depth == b.depth && a.position == b.position;
}

uint32_t hash_template(const a_template& templ) {
  // Follows the distinctions of means_same_template: address, dependent name, or depth and
  // position. A change to one of the two functions needs the same change in the other.
  if (templ.kind != templk_template_param) return reinterpret_cast<uintptr_t>(&templ) >> 4;
  return templ.dependent_name ? combine_text(0, templ.dependent_name) : combine(templ.depth, templ.position);
}

bool same_template_arguments(const a_template_arg_list& a, const a_template_arg_list& b) {
  check_stack();
  // Lists of different lengths are unequal, and two empty ones are equal.
  return std::equal(a.begin(), a.end(), b.begin(), b.end(), same_template_argument);
}

uint32_t hash_template_arguments(const a_template_arg_list& arguments) {
  check_stack();
  uint32_t hash = 0;
  // The order counts, so `<int, char>` and `<char, int>` are hashed differently in general. An
  // empty list gives 0.
  for (const a_template_arg& argument : arguments) hash = combine(hash, hash_argument(argument));
  return hash;
}

// Takes compound types apart until a template parameter is found, and looks through typedefs at
// each level.
bool is_dependent_type(const a_type* type) {
  check_stack();
  type = f_skip_typerefs(type);
  switch (type->kind) {
    case tk_template_param:
      return true;
    case tk_pointer:
      return is_dependent_type(type->type_pointed_to);
    case tk_ptr_to_member:
      return is_dependent_type(type->type_pointed_to) || is_dependent_type(type->class_of_which_a_member);
    case tk_array:
      // The bound alone may depend on a parameter, as in `int[N]`.
      return type->template_param || is_dependent_type(type->element_type);
    case tk_routine:
      return is_dependent_function(*type);
    case tk_struct:
    case tk_union:
      // A class without a supplement counts as not dependent.
      return type->class_type_supplement && type->class_type_supplement->is_dependent;
    default:
      return false;
  }
}

an_error_code objection_to_type_argument(const a_type* type) {
  if (settings.local_types_as_template_args_enabled) return ec_no_error;
  check_stack();
  type = f_skip_typerefs(type);
  // Takes off one level per call, so for `Local**` the class itself is judged in the third call.
  if (const a_type* part = f_underlying_type_of_derived_type(type)) return objection_to_type_argument(part);
  if (!type->enum_type && !is_class_struct_union_type(type)) return ec_no_error;
  if (type->source_corresp.is_local_to_function) return ec_local_type_in_template_arg;
  // In `typedef struct {} S;` the class has got a name from the typedef, so it is accepted.
  return type->originally_unnamed && !type->source_corresp.name ? ec_unnamed_type_in_template_arg
                                                                : ec_no_error;
}

bool is_dependent(const a_template_arg& argument) {
  // One dependent element is enough, so an empty pack isn't dependent.
  if (argument.is_pack) return are_dependent(argument.pack);
  switch (argument.kind) {
    case tpk_type:
      return is_dependent_type(argument.type);
    case tpk_nontype:
      return argument.constant->kind == ck_template_param;
    case tpk_template:
      return argument.templ->kind == templk_template_param;
  }
  return false;
}

// Gives a result just if the argument is the parameter itself: `T` has coordinates, `T*` has none.
// Packs and template parameters with a dependent name have none either.
std::optional<a_template_param_coordinates> parameter_named_by(const a_template_arg& argument) {
  if (argument.is_pack) return std::nullopt;
  if (argument.kind == tpk_template) {
    if (argument.templ->kind != templk_template_param || argument.templ->dependent_name) return std::nullopt;
    return a_template_param_coordinates{argument.templ->depth, argument.templ->position};
  }
  const a_template_param_type* param = nullptr;
  if (argument.kind == tpk_type && argument.type->kind == tk_template_param)
    param = argument.type->template_param;
  if (argument.kind == tpk_nontype && argument.constant->kind == ck_template_param)
    param = argument.constant->template_param;
  // A depth of 0 doesn't count as naming a parameter.
  return param && param->coordinates.depth > 0 ? std::optional(param->coordinates) : std::nullopt;
}

bool are_dependent(const a_template_arg_list& arguments) {
  return std::any_of(arguments.begin(), arguments.end(), is_dependent);
}

// OpenCL's own types are told apart by their names.
a_type* type_as_template_argument(a_type* type) {
  a_type* bare = skip_typerefs_not_is_ocltype(type);
  // Typedefs go, but the qualifiers they carried are put back: with `typedef const int C`, the
  // argument C becomes `const int`. An array is kept as it was written.
  return bare->kind == tk_array ? type : f_make_qualified_type(bare, f_get_type_qualifiers(type));
}

a_type* type_for_parameter_name(a_type* argument) {
  // Without an address space there is nothing to mark, and the argument serves as it is.
  if (address_space_of(argument) == as_none) return argument;
  // The typeref made by an earlier call is found among the argument's based types, so that one
  // argument doesn't get a new type at each call.
  for (const a_based_type_list_member* based : each(argument->based_types))
    if (based->kind == btk_qualified && based->qualifiers == TQ_NONE) return based->type;
  a_type* type = alloc_type(tk_typeref);
  type->typeref_type = argument;
  argument->based_types =
      new_il<a_based_type_list_member>({argument->based_types, type, btk_qualified, TQ_NONE});
  return type;
}

// Leaves out an address space that came in with a template argument. If T is `local int`, `T[2]`
// leads through the array to the typeref of type_for_parameter_name, and the space is dropped.
// `T*` stops at the pointer and is returned unchanged, as is a type with a space of its own
// outside that typeref.
a_type* type_without_space_of_argument(a_type* type) {
  const a_type* level = type;
  while (!is_parameter_name(*level)) {
    const bool has_space = level->kind == tk_typeref && address_space_in(level->qualifiers) != as_none;
    if (has_space || (level->kind != tk_typeref && level->kind != tk_array)) return type;
    level = f_underlying_type_of_derived_type(level);
  }
  // Set here but not cleared, so whoever wants to know about one type has to reset it before the
  // call.
  has_left_out_space = true;
  return type_without_named_address_space_qualifiers(type);
}

// Leaves `kind` at its default, which therefore has to be tpk_type.
a_template_arg make_type_argument(a_type* type) {
  a_template_arg argument;
  argument.type = type_as_template_argument(type);
  return argument;
}

a_template_arg make_constant_argument(const a_constant& constant) {
  a_template_arg argument;
  argument.kind = tpk_nontype;
  argument.constant = alloc_shareable_constant(constant);
  return argument;
}

// `kind` is that of the elements. Comparison and hashing look at is_pack first and then take the
// elements one by one.
a_template_arg make_pack_argument(a_template_param_kind kind, const std::vector<a_template_arg>& elements) {
  a_template_arg argument;
  argument.kind = kind;
  argument.is_pack = true;
  argument.pack = keep_template_arguments(elements);
  return argument;
}

// The list refers to the new array, not to the vector, which may die afterwards. Packs among the
// arguments aren't copied in depth: their elements stay where they are.
a_template_arg_list keep_template_arguments(const std::vector<a_template_arg>& arguments) {
  auto* args = alloc_array<a_template_arg>(arguments.size());
  std::copy(arguments.begin(), arguments.end(), args);
  return {args, arguments.size()};
}

std::string form_template_arguments(const a_template_arg_list& arguments) {
  constexpr size_t longest_text = 300;
  check_stack();
  std::string text;
  for (const a_template_arg& argument : arguments) {
    // Stops as soon as the text is too long, so that deeply nested arguments aren't written out in
    // full just to be cut off.
    if (text.size() > longest_text) break;
    if (!text.empty()) text += ", ";
    if (argument.is_pack) {
      const std::string pack = form_template_arguments(argument.pack);
      // Takes off the brackets that the inner call added: for a pack of char and long behind int,
      // `<char, long>` becomes `char, long`, and the whole is `<int, char, long>`.
      text += pack.substr(1, pack.size() - 2);
    } else if (argument.kind == tpk_type) {
      text += form_type(argument.type);
    } else if (argument.kind == tpk_nontype) {
      text += is_reference_type(argument.constant->type) ? form_lvalue_constant(*argument.constant)
                                                         : form_constant(*argument.constant);
    } else {
      text += form_enclosing_scopes(argument.templ->scope) + argument.templ->symbol->name();
    }
  }
  // The text is cut to 300 characters; with the dots and brackets the result has 305 at most.
  if (text.size() > longest_text) text = text.substr(0, longest_text) + "...";
  return '<' + text + '>';
}

const a_template_instance* instance_with_symbol(const a_symbol& symbol) {
  if (symbol.kind == sk_struct || symbol.kind == sk_union) {
    const a_class_type_supplement* supplement = symbol.type->class_type_supplement;
    // A class's type may be reached through other symbols too. These give null, as just the one
    // that the instance names counts.
    return supplement && supplement->instance && supplement->instance->symbol == &symbol
               ? supplement->instance
               : nullptr;
  }
  // A routine symbol may have no `function`, and then has no instance.
  return symbol.kind == sk_routine && symbol.function ? symbol.function->instance : nullptr;
}

}  // namespace fe
