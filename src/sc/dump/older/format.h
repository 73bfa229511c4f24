/*
 * Declares a printf-style formatter whose arguments the compiler checks against the format.
 */
#pragma once
#include <string>

namespace sc::older {

std::string Format(const char* format, ...) __attribute__((format(printf, 1, 2)));

}  // namespace sc::older
