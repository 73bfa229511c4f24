// Objects that live as long as the program, but whose values the source leaves to constructors and other
// functions.
//
// The initialisations become routines that are marked as such. No device runs anything before its kernels, so
// there each has a routine of its own, whose outcome the translator computes; a host calls one for all.
#pragma once

#include "frontend/il/il_def.h"

namespace fe {

// In the order of the source. A variable with a constant value keeps it, and is only destroyed in the end.
void add_static_initialization(a_variable* variable, a_dynamic_init* init, a_source_position position);

// Has the library destroy the object when the program ends. Null if there is nothing to do: no device program
// ends before its objects.
an_expr_node* request_for_destruction(a_variable* variable, const a_dynamic_init& init);

// For the end of the source.
void define_initialization_routines();

inline bool initializes_static_objects(const a_routine* routine) {
  return routine->is_initialization_routine && routine->compiler_generated;
}

}  // namespace fe
