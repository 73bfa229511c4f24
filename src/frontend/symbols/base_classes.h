// The classes from which a class is derived. A class lists its direct bases only. Each search of the rest
// looks at a class once, however many ways lead to it.
#pragma once

#include <vector>

#include "frontend/symbols/sought_names.h"

namespace fe {

// Not of the class itself. Other types than classes have no bases.
bool is_derived_from(const a_type* type, const a_type* base);

struct a_base_path {
  std::vector<const a_base_class*> steps;  // from the derived class on; none if that has no such base
  bool is_ambiguous = false;  // an object has several parts of that class; the steps prefer a direct base
};
a_base_path find_base_path(const a_type* type, const a_type* base);
bool has_virtual_step(const a_base_path& path);

// The class with all its bases, each once.
std::vector<const a_type*> class_and_bases(const a_type* type);

struct a_found_name {
  a_symbol* symbol = nullptr;
  bool is_ambiguous = false;
  bool is_of_several_instances = false;  // then the ambiguous name still means their template
};
// A member of the class or, if it has none of the name, of its bases. A template doesn't see into those that
// its arguments decide.
a_found_name find_class_member(const a_scope* scope, const a_symbol_header* header,
                               a_sought sought = a_sought::any, bool skips_dependent_bases = false);

}  // namespace fe
