#pragma once
#include <cfenv>

// The host's thread may round in any direction, flush denormals or trap on overflow. Code whose results must
// not depend on that computes while one of these lives; the thread then gets its own settings back.
namespace kcl {

class DefaultFloatEnvironment {
 public:
  DefaultFloatEnvironment() {
    std::fegetenv(&hosts_);
    std::fesetenv(FE_DFL_ENV);
  }
  ~DefaultFloatEnvironment() { std::fesetenv(&hosts_); }
  DefaultFloatEnvironment(const DefaultFloatEnvironment&) = delete;
  DefaultFloatEnvironment& operator=(const DefaultFloatEnvironment&) = delete;

 private:
  std::fenv_t hosts_;
};

}  // namespace kcl
