// How functions hand objects to each other.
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

}  // namespace fe
