#pragma once
#include <mutex>
#include <shared_mutex>
#include <string>
#include <vector>

// LLVM's options belong to the process, and compiles run side by side.
namespace llvm {
namespace cl {
class Option;
}

// While it lives, the options are as its words say and nobody changes them. Scopes without words share the
// options; one with words has them alone, and puts them back at its end. A thread has one scope at most.
class OptionScope {
 public:
  // A word is "-name" or "-name=value".
  explicit OptionScope(std::vector<std::string> words);
  ~OptionScope();

  // Why a word was refused; empty when all were taken.
  const std::string& refusal() const { return refusal_; }

 private:
  void apply(const std::string& word);

  std::shared_lock<std::shared_mutex> shared_;
  std::unique_lock<std::shared_mutex> alone_;
  std::vector<cl::Option*> changed_;
  std::string refusal_;
};

// Whether a scope with words is open. For whoever works within a scope.
bool areOptionsChanged();

// From now on every scope ends by telling the time of each pass on the standard error stream, or none does.
void setPassTiming(bool isOn);

}  // namespace llvm
