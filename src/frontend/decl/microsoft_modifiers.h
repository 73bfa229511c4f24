// Words of Microsoft's C++ that tell more of a class or a member function. They are names like others
// anywhere else.
#pragma once

#include "frontend/decl/parse_state.h"

namespace fe {

struct a_class_modifiers {
  bool is_abstract = false;
  bool is_sealed = false;  // no class may be derived from it
  an_inheritance_kind inheritance = ihk_any;
};

// In front of the name: `__single_inheritance` and the like, which say what pointers to members can do.
void scan_inheritance_kind(a_class_modifiers& modifiers, bool is_enum);
// Behind the name: `abstract` and `sealed`, if a definition follows them.
void scan_class_modifiers(a_class_modifiers& modifiers, bool is_union);
// The distance of the token behind those at that distance.
size_t distance_behind_class_modifiers(size_t distance);
void apply_class_modifiers(const a_class_modifiers& modifiers, a_type* type, a_source_position position);
// For a class whose bases are known.
void check_inheritance_kind(const a_type* type);

// Behind the parameters of a member function: `abstract`, `override` and `sealed`.
void scan_function_modifiers(a_func_info& info);

}  // namespace fe
