// The LLVM constants of the IL's constants.
#pragma once

#include "e2l/module.h"

namespace diz2llvm {

// The constant as an object of the given type, with that type's size and offsets. Its own LLVM type is
// another where the declared one can't express it: for other members of unions, bit-fields and sparse arrays.
llvm::Constant* transConst(E2lModule& unit, const a_constant* constant, const a_type* type);

// A new read-only object that holds a string or an aggregate, as a pointer to the constant's type.
llvm::Constant* transConstObject(E2lModule& unit, const a_constant* constant);

}  // namespace diz2llvm
