#pragma once
#include <cxxabi.h>

namespace kcl {

// Calls a function of the host's. One that throws says no, by the answer null. One that ends its thread
// unwinds on.
//
// A forced unwinding has no object, and the sanitizer would take the reference to it for a fault.
template <class Function>
__attribute__((no_sanitize("null"))) auto callHost(Function function) -> decltype(function()) {
  try {
    return function();
  } catch (const abi::__forced_unwind&) {
    throw;
  } catch (...) {
    return decltype(function())();
  }
}

}  // namespace kcl
