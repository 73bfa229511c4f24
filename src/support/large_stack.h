#pragma once
#include <cstddef>
#include <functional>

// Parsers and LLVM recurse as deep as a program nests, and runtimes call on small stacks. Such work runs on a
// thread of its own while the caller waits.
namespace kcl {

#ifdef __SANITIZE_ADDRESS__
constexpr size_t kLargeStackSize = size_t{64}
                                   << 20;  // functions take more room; more than this, ASan forgets
#else
constexpr size_t kLargeStackSize = size_t{32} << 20;
#endif

// Runs `body` on a thread with the large stack and waits for it. That thread has the "C" locale and the
// default float environment, and takes none of the host's signals. An exception that leaves `body` is thrown
// again here; std::bad_alloc tells that there is no thread to be had. Within a body it is a plain call.
void runOnLargeStack(const std::function<void()>& body);

// The same for a body that needs fresh thread-local variables: its thread runs nothing else.
void runOnNewThread(const std::function<void()>& body);

// Within a body: runs `body` on the thread that waits for it, as a runtime's callbacks expect. Elsewhere it
// is a plain call.
void runOnCallersThread(const std::function<void()>& body);

// To start a thread takes longer than some of the work on it. While a scope is open, all that the scope's own
// thread runs on the large stack shares one.
class LargeStackScope {
 public:
  LargeStackScope();
  ~LargeStackScope();
  LargeStackScope(const LargeStackScope&) = delete;
  LargeStackScope& operator=(const LargeStackScope&) = delete;
};

}  // namespace kcl
