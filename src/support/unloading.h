// What becomes of the library's objects when the host unloads it, or ends.
#pragma once

namespace kcl {

// Called before the first compile, so that the end of the process is noticed.
void watchForExit();

// For destructors of the library: whether the process ends. Its other threads go on until the very end, and
// may be compiling, so what a compile needs then stays. A host that unloads the library gets everything back.
bool isProcessEnding();

}  // namespace kcl
