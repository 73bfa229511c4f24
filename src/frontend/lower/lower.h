// Lowering rewrites finished IL into the few forms that the translator reads.
//
// Afterwards there are no compound assignments, no literals that need a temporary, no casts to bool, no
// complex arithmetic, and no aggregates with members that are computed at run time. Of C++, only references
// and pointers to data members are left, which are pointers and numbers: objects are constructed and
// destroyed by calls.
#pragma once

#include "frontend/il/il_def.h"

namespace fe {

inline thread_local bool il_lowering_underway = false;

// The position that statements made by lowering get.
inline thread_local a_source_position code_pos_for_lowering{};

// For the end of a function, while its scope is the innermost. After an error it does nothing.
void lower_function_body(a_scope* body);

// For the end of a source without errors.
void lower_file_scope();

// An unnamed automatic variable of the function being lowered.
a_variable* make_lowered_temporary(a_type* type);

}  // namespace fe
