// Pointer, array, qualified and routine types. A type remembers the pointer and qualified types made from it.
#include "frontend/driver/settings.h"
#include "frontend/host/memory.h"
#include "frontend/il/alloc.h"
#include "frontend/il/make_types.h"
#include "frontend/lower/lower.h"
#include "frontend/types/layout.h"

namespace fe {
namespace {

// Derives types from others and returns the existing record where the same derivation was made
// before. Pointers, references and qualified types are looked up in a list on the base, by kind
// and qualifiers, and added after make has run, so entries that make itself adds to that base are
// kept. Array and routine types are new at each call, so equal ones may differ in address.
// Qualifiers on an array go to its innermost element, which means copying the dimensions.
// copy_type gives a type of its own to code that has to change one.
template <class Make>
a_type* based_type(a_type* base, a_based_type_kind kind, a_type_qualifier_set qualifiers, Make make) {
  for (const a_based_type_list_member* member : each(base->based_types))
    if (member->kind == kind && member->qualifiers == qualifiers) return member->type;
  a_type* derived = make();
  base->based_types = new_il<a_based_type_list_member>({base->based_types, derived, kind, qualifiers});
  return derived;
}

// References are tk_pointer too; the flag is what tells them apart.
a_type* new_pointer_type(a_type* base, bool is_reference) {
  a_type* pointer = alloc_type(tk_pointer);
  pointer->type_pointed_to = base;
  pointer->is_reference = is_reference;
  set_type_size(pointer);
  return pointer;
}

// The dimensions of an array, over another innermost element. An aligned typedef passes its alignment on, but
// not as GNU's compilers before 4.0 have it.
a_type* copy_array_levels(const a_type* array, a_type* element) {
  // Gives int[2][3] over const int as a copy of [2], a copy of [3] and then const int. For a type
  // that isn't an array the loop doesn't run and the element itself comes back, which callers rely
  // on.
  const bool keeps_alignment = !is_gnu() || settings.gnu_version >= 40000;
  a_type* outermost = nullptr;
  a_type** link = &outermost;
  for (; is_array_type(array); array = array_element_type(array)) {
    a_type* level = copy_type(f_skip_typerefs(array));
    break_source_corresp(level->source_corresp);
    // The alignment is read from the type with its typedefs, since the copy is made from the array
    // beneath them. A typedef aligned to 16 over an array aligned to 4 makes a level with an
    // explicit 16.
    if (const an_alignment alignment = alignment_of_type(array);
        keeps_alignment && alignment != level->alignment) {
      level->alignment = alignment;
      level->alignment_set_explicitly = true;
    }
    *link = level;
    link = &level->element_type;
  }
  *link = element;
  return outermost;
}

a_type* make_qualified_array_type(a_type* array, a_type_qualifier_set qualifiers) {
  a_type* element = skip_array_types(array);
  a_type* qualified_element = f_make_qualified_type(element, qualifiers);
  // The element had these qualifiers already, so no copy is needed.
  if (qualified_element == element) return array;
  const auto make = [=] { return copy_array_levels(array, qualified_element); };
  // An incomplete array may still get its bound, which a remembered copy would miss.
  return is_incomplete_type(array) ? make() : based_type(array, btk_qualified, qualifiers, make);
}

bool is_named_or_typeof(const a_type* type) {
  return type->kind == tk_typeref && (type->source_corresp.name || type->is_typeof);
}

// Returns the link itself rather than its target, so that the caller can replace what it points
// to. Any type but a pointer must be a typeref.
a_type*& link_toward_function(a_type* type) {
  return type->kind == tk_pointer ? type->type_pointed_to : type->typeref_type;
}

}  // namespace

a_type* make_pointer_type(a_type* base) {
  const auto make = [=] { return new_pointer_type(base, false); };
  // Without a base there is no list to remember the pointer in, so each such call makes a new one.
  return base ? based_type(base, btk_pointer, TQ_NONE, make) : make();
}

a_type* make_reference_type(a_type* base) {
  return based_type(base, btk_reference, TQ_NONE, [=] { return new_pointer_type(base, true); });
}

a_type* make_rvalue_reference_type(a_type* base) {
  return based_type(base, btk_rvalue_reference, TQ_NONE, [=] {
    a_type* reference = new_pointer_type(base, true);
    reference->is_rvalue_reference = true;
    return reference;
  });
}

// Gets each pointer to member function type once, when make_ptr_to_member_type creates it; one
// found in the list isn't entered again.
std::vector<a_type*>& member_function_pointer_types() {
  struct the_types {
    std::vector<a_type*> list;
  };
  return run_state<the_types>().list;
}

// Searches by itself because the class is part of the key, which based_type doesn't compare.
// Typedefs of the class are skipped first, so a class and its typedef lead to the same type.
a_type* make_ptr_to_member_type(a_type* member, a_type* class_type) {
  class_type = f_skip_typerefs(class_type);
  for (const a_based_type_list_member* based : each(member->based_types))
    if (based->kind == btk_ptr_to_member && based->type->class_of_which_a_member == class_type)
      return based->type;
  a_type* type = alloc_type(tk_ptr_to_member);
  type->type_pointed_to = member;
  type->class_of_which_a_member = class_type;
  if (f_skip_typerefs(member)->kind == tk_routine) member_function_pointer_types().push_back(type);
  set_type_size(type);
  member->based_types =
      new_il<a_based_type_list_member>({member->based_types, type, btk_ptr_to_member, TQ_NONE});
  return type;
}

a_type* make_array_type(a_type* element_type, a_targ_size_t count) {
  a_type* array = alloc_type(tk_array);
  array->element_type = element_type;
  array->number_of_elements = count;
  set_type_size(array);
  return array;
}

a_type* f_make_qualified_type(a_type* type, a_type_qualifier_set qualifiers) {
  if (qualifiers == TQ_NONE) return type;
  if (is_array_type(type)) return make_qualified_array_type(type, qualifiers);

  const a_type_qualifier_set present = f_get_type_qualifiers(type);
  // A type has at most one address space, and the one present wins.
  if (present & TQ_ADDRESS_SPACE) qualifiers &= ~TQ_ADDRESS_SPACE;
  // Dropping what is there already makes const on a const int return the type unchanged.
  qualifiers &= ~present;
  if (is_reference_type(type)) qualifiers &= TQ_RESTRICT;
  if (qualifiers == TQ_NONE) return type;

  // One typeref holds them all.
  while (type->kind == tk_typeref && type->qualifiers && !type->source_corresp.name) {
    qualifiers |= type->qualifiers;
    type = type->typeref_type;
  }
  return based_type(type, btk_qualified, qualifiers, [=] {
    a_type* qualified = alloc_type(tk_typeref);
    qualified->typeref_type = type;
    qualified->qualifiers = qualifiers;
    return qualified;
  });
}

a_type* type_plus_qualifiers_from_second_type(a_type* type, const a_type* from) {
  return f_make_qualified_type(type, f_get_type_qualifiers(from) & ~TQ_ADDRESS_SPACE);
}

// In C++ an array loses the qualifiers of its element. Otherwise the result lies just below the
// last typeref with qualifiers: const over a typedef of int gives that typedef, but volatile over
// a typedef of const int gives int, as the name covers a qualifier.
a_type* make_unqualified_type(a_type* type) {
  if (is_array_type(type) && is_cplusplus()) {
    a_type* element = skip_array_types(type);
    a_type* bare = make_unqualified_type(element);
    return bare == element ? type : copy_array_levels(type, bare);
  }
  a_type* unqualified = type;
  for (; type->kind == tk_typeref; type = type->typeref_type)
    if (type->qualifiers) unqualified = type->typeref_type;
  return unqualified;
}

a_type* type_without_named_address_space_qualifiers(a_type* type) {
  if (address_space_of(type) == as_none) return type;
  a_type* element = skip_array_types(type);
  // All qualifiers go and those other than the address space are put back; a const element thus
  // stays const.
  a_type* bare = type_plus_qualifiers_from_second_type(make_unqualified_type(element), element);
  return copy_array_levels(type, bare);
}

a_type* rvalue_type(a_type* type) {
  // Class objects in C++ keep their qualifiers apart from the address space; other values lose
  // them all, as do class objects once lowering is underway.
  const bool is_object = is_class_struct_union_type(type) && is_cplusplus() && !il_lowering_underway;
  return is_object ? type_without_named_address_space_qualifiers(type) : make_unqualified_type(type);
}

a_type* type_after_array_to_pointer_transformation(const a_type* array_type) {
  return make_pointer_type(array_element_type(array_type));
}

a_param_type* make_param_type(a_type* type) {
  auto* param = new_il<a_param_type>();
  param->type = type;
  return param;
}

// Walks to the end of the list and numbers from 1, so the third parameter added gets 3.
void add_param_type(a_type* routine_type, a_type* type) {
  a_param_type** link = &routine_type_info(routine_type)->param_type_list;
  uint32_t number = 1;
  for (; *link; link = &(*link)->next) ++number;
  *link = make_param_type(type);
  (*link)->param_num = number;
}

a_type* make_routine_type(a_type* return_type, std::initializer_list<a_type*> param_types) {
  a_type* routine_type = alloc_type(tk_routine);
  routine_type->return_type = return_type;
  // An empty list then means a function without parameters, not one whose parameters are unknown.
  routine_type->routine_type_supplement->prototyped = true;
  for (a_type* type : param_types) add_param_type(routine_type, type);
  return routine_type;
}

a_type* return_type_of(const a_type* routine_type) {
  return rvalue_type(f_skip_typerefs(routine_type)->return_type);
}

a_type* copy_type(const a_type* type) {
  a_type* copy = new_il(*type);
  copy->next = nullptr;
  // The remembered types were derived from the original and point to it, not to the copy.
  copy->based_types = nullptr;
  if (type->kind == tk_routine) {
    copy->routine_type_supplement = new_il(*type->routine_type_supplement);
    // Each parameter is replaced by its copy, whose next still leads to the original's following
    // one, to be replaced in turn. Adding a parameter to the copy then leaves the original alone.
    for (a_param_type** link = &copy->routine_type_supplement->param_type_list; *link; link = &(*link)->next)
      *link = new_il(**link);
  }
  return copy;
}

// Returns the function type beneath the slot, which must lead to one through pointers and
// typerefs. If no typedef or typeof is met on the way, the type is returned as it is. A top level
// that exists for type attributes is kept and the work starts below it.
a_type* ensure_underlying_function_type_is_modifiable(a_type*& slot) {
  a_type** link = slot->for_type_attributes ? &slot->typeref_type : &slot;
  a_type* type = *link;
  while (type->kind != tk_routine && !is_named_or_typeof(type)) type = link_toward_function(type);
  if (type->kind == tk_routine) return type;

  // The function type is shared through a typedef: every level down to it is copied, and the names go.
  for (;; link = &link_toward_function(*link)) {
    *link = copy_type(*link);
    a_type* level = *link;
    if (level->kind == tk_routine) return level;
    if (is_named_or_typeof(level)) {
      // Saved across the call that clears the source information, since the attributes must
      // survive the loss of the name.
      an_attribute* attributes = level->source_corresp.attributes;
      break_source_corresp(level->source_corresp);
      level->source_corresp.attributes = attributes;
      level->for_type_attributes = attributes != nullptr;
      level->is_typeof = false;
    }
  }
}

}  // namespace fe
