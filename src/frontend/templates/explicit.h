// Declarations about single instances.
#pragma once

#include "frontend/templates/template.h"

namespace fe {

// These begin behind `template` and behind `template <>`.
void explicit_instantiation();
void explicit_specialization();

inline thread_local bool in_explicit_instantiation = false;

}  // namespace fe
