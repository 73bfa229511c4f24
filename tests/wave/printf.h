#pragma once
#include <string>

#include "wave.h"

namespace wave {

// The text of one call of `printf`. Its record is a row of entries, each a 32-bit size and a value that is
// padded to four bytes: first the address of the format, then the arguments.
std::string formatRecord(const Syscall& call);

}  // namespace wave
