#pragma once
#include <atomic>
#include <exception>
#include <utility>

namespace kcl {

// Holds one of LLVM's objects for a scope. LLVM's functions have no clean-up: an exception that passes
// through them, as when memory ends, leaves what they work on half changed, and its destructors would crash.
// So an object whose scope ends by an exception is left behind.
template <class Kind>
class LeftOnFailure {
 public:
  template <class... Arguments>
  explicit LeftOnFailure(Arguments&&... arguments)
      : holder_(new Holder{Kind(std::forward<Arguments>(arguments)...)}) {}
  ~LeftOnFailure() {
    if (std::uncaught_exceptions() > exceptions_)
      holder_->next = left_.exchange(holder_);
    else
      delete holder_;
  }
  LeftOnFailure(const LeftOnFailure&) = delete;
  LeftOnFailure& operator=(const LeftOnFailure&) = delete;

  Kind& operator*() const { return holder_->object; }
  Kind* operator->() const { return &holder_->object; }

 private:
  struct Holder {
    Kind object;
    Holder* next = nullptr;
  };

  static inline std::atomic<Holder*> left_ = nullptr;  // so that leak checkers find them

  const int exceptions_ = std::uncaught_exceptions();
  Holder* const holder_;
};

}  // namespace kcl
