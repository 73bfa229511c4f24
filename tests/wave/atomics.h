#pragma once
#include <algorithm>
#include <cstdint>
#include <type_traits>

#include "support/bytes.h"

namespace wave {

// Memory's new value from the old one and the operation's data; compares take a second datum. Calls
// visit(name, function) for the operations on T, an unsigned type, with the names that buffers use.
template <class T, class V>
void eachAtomic(V visit) {
  using Signed = std::make_signed_t<T>;
  using Float = std::conditional_t<sizeof(T) == 4, float, double>;
  auto number = [](T x) { return kcl::loadAs<Float>(&x); };
  visit("swap", [](T, T a, T) { return a; });
  visit("add", [](T old, T a, T) { return old + a; });
  visit("sub", [](T old, T a, T) { return old - a; });
  visit("rsub", [](T old, T a, T) { return a - old; });
  visit("smin", [](T old, T a, T) { return Signed(a) < Signed(old) ? a : old; });
  visit("umin", [](T old, T a, T) { return std::min(old, a); });
  visit("smax", [](T old, T a, T) { return Signed(a) > Signed(old) ? a : old; });
  visit("umax", [](T old, T a, T) { return std::max(old, a); });
  visit("and", [](T old, T a, T) { return old & a; });
  visit("or", [](T old, T a, T) { return old | a; });
  visit("xor", [](T old, T a, T) { return old ^ a; });
  visit("inc", [](T old, T a, T) { return old >= a ? 0 : old + 1; });
  visit("dec", [](T old, T a, T) { return old == 0 || old > a ? a : old - 1; });
  visit("cmpswap", [](T old, T a, T expected) { return old == expected ? a : old; });
  visit("fcmpswap", [=](T old, T a, T expected) { return number(old) == number(expected) ? a : old; });
  visit("fmin", [=](T old, T a, T) { return number(a) < number(old) ? a : old; });
  visit("fmax", [=](T old, T a, T) { return number(a) > number(old) ? a : old; });
}

}  // namespace wave
