// Temporaries that live as long as the reference that is bound to them.
#pragma once

#include "frontend/il/il_def.h"

namespace fe {

// Of those that the initialized object, or a member that is a reference, refers to. A static one outlives the
// function.
void extend_lives_of_temporaries(const a_dynamic_init* init, const a_type* type, bool is_static);

}  // namespace fe
