#pragma once
#include "sc/core/error.h"

namespace ilc {

// Ends one attempt to compile a program. Another, in another mode, may succeed, so the client learns the
// reason only when none did.
struct AttemptError : sc::CompileError {
  const char* reason;
};
[[noreturn]] inline void GiveUp(sc::ErrorCode code, const char* reason) {
  throw AttemptError{{code, -1}, reason};
}

// The arrays that lie in registers leave too few to the values.
constexpr auto kArraysTakeRegisters = static_cast<sc::ErrorCode>(34);
// Loops that were written out have more values than there are registers.
constexpr auto kLoopsTakeRegisters = static_cast<sc::ErrorCode>(40);

}  // namespace ilc
