#pragma once
#include <cstddef>
#include <functional>

// Parsers and LLVM recurse as deep as a program nests, and runtimes call on small stacks. Such work runs on a
// thread of its own while the caller waits.
namespace kcl {

constexpr size_t kLargeStackSize = size_t{32} << 20;

// Runs `body` on a new thread with the large stack and waits for it. That thread has fresh thread-local
// variables, the "C" locale and the default float environment, and takes none of the host's signals. An
// exception that leaves `body` is thrown again here; std::bad_alloc tells that there is no thread to be had.
void runOnLargeStack(const std::function<void()>& body);

// Within a body: runs `body` on the thread that waits for it, as a runtime's callbacks expect. Elsewhere it
// is a plain call.
void runOnCallersThread(const std::function<void()>& body);

}  // namespace kcl
