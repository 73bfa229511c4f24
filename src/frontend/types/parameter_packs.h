// Parameters that stand for any number, in the function types of templates' patterns.
#pragma once

#include "frontend/il/il_def.h"

namespace fe {

inline bool is_parameter_pack(const a_param_type& parameter) {
  return parameter.supplement && parameter.supplement->is_parameter_pack;
}

// A parameter for each element of a class's pack, which a member template expands together with its own:
// `template <class... U> void f(P<T, U>... p)`. From 1; 0 for other parameters.
inline uint32_t pack_element_of(const a_param_type& parameter) {
  return parameter.supplement ? parameter.supplement->pack_element : 0;
}

}  // namespace fe
