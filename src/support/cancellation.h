#pragma once
#include <pthread.h>

namespace kcl {

// A host may cancel its thread, which then unwinds its stack from wherever it next writes or waits, in the
// host's functions, too. While one of these lives it doesn't; it ends later.
class CancellationGuard {
 public:
  CancellationGuard() { pthread_setcancelstate(PTHREAD_CANCEL_DISABLE, &hosts_); }
  ~CancellationGuard() { pthread_setcancelstate(hosts_, nullptr); }
  CancellationGuard(const CancellationGuard&) = delete;
  CancellationGuard& operator=(const CancellationGuard&) = delete;

 private:
  int hosts_;
};

}  // namespace kcl
