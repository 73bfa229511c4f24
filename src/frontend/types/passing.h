// What those who know only C must know of the objects of C++: how functions hand them to each other, and
// where their parts lie.
#pragma once

#include "frontend/types/predicates.h"

namespace fe {

// An object that copies itself or has a destructor is passed and returned in the caller's storage: a copy of
// its bits would be another one.
inline bool is_passed_by_address(const a_type* type) {
  type = f_skip_typerefs(type);
  if (!is_class_struct_union_type(type) || !type->class_type_supplement) return false;
  const a_class_type_supplement& supplement = *type->class_type_supplement;
  return !supplement.has_trivial_copy_constructor || !supplement.has_trivial_destructor;
}

// A base may share its place with other fields, or be shorter than its type: its virtual bases lie elsewhere.
inline bool is_found_by_offset(const a_field* field) {
  const a_type* type = f_skip_typerefs(field->type);
  return field->is_base_subobject &&
         (type->is_empty_class || type->class_type_supplement->virtual_base_classes);
}

}  // namespace fe
