// What type traits ask about classes, besides the flags of their supplements.
#pragma once

#include "frontend/il/il_def.h"

namespace fe {

bool throws_nothing(const a_routine* routine);  // as its declaration promises

// Whether all functions of the class that do it promise to throw nothing. Those of the compiler do so if the
// members' do. True for what isn't a class.
bool has_nothrow_default_constructor(const a_type* type);
bool has_nothrow_copy_constructor(const a_type* type);
bool has_nothrow_assignment(const a_type* type);

// Whether the class or a base of it has a member that must be given its value at once: a constant or a
// reference.
bool has_const_member(const a_type* type);

// Whether an object of the type, or of its elements', has a part that may change though the object is
// constant.
bool has_mutable_part(const a_type* type);

// Whether nothing but its members' classes can keep them from lying as in a struct of C.
bool has_standard_layout_itself(const a_type* class_type);

}  // namespace fe
