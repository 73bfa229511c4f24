// Parameters that stand for any number, in the function types of templates' patterns.
#pragma once

#include "frontend/il/il_def.h"

namespace fe {

inline bool is_parameter_pack(const a_param_type& parameter) {
  return parameter.supplement && parameter.supplement->is_parameter_pack;
}

}  // namespace fe
