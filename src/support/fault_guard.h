// Calls into code of others that may read where no memory is, when its input is damaged.
#pragma once
#include <functional>

namespace kcl {

// False when the body touched memory that it mustn't. It was left in the middle then: none of its destructors
// ran, and what it changed is in no state to be used or destroyed. Exceptions pass through.
//
// While a body runs, the library stands in front of the process's handlers for such faults. They get those of
// all other code, as before.
bool runGuarded(const std::function<void()>& body);

}  // namespace kcl
