// Sets LLVM's options one by one. Its own parser would end the process on "-help" and read the file of
// "@name".
#include "llvm_ext/support/options.h"

#include <atomic>

#include "llvm/ADT/STLExtras.h"
#include "llvm/IR/OptBisect.h"
#include "llvm/IR/PassTimingInfo.h"
#include "llvm/Pass.h"
#include "llvm/Support/CommandLine.h"

namespace llvm {
namespace {

std::shared_mutex optionsLock;
std::mutex turnstile;  // lets a scope that needs the options alone get its turn among many that share them
std::atomic<bool> timePasses = false;
bool areChanged = false;  // belongs to whoever has the lock

// Options with these in their names end the process, start a program, write a file or can't be put back. The
// last two turn on what neither our target nor our passes know.
constexpr StringLiteral kForbiddenNames[] = {"help",          "view-",       "dot-",
                                             "abort",         "crash",       "debug-counter",
                                             "print-changed", "global-isel", "opaque-pointers"};

// Texts are names of files, mostly.
bool takesText(const cl::Option& option) {
  return dynamic_cast<const cl::opt<std::string>*>(&option) ||
         dynamic_cast<const cl::opt<std::string, true>*>(&option) ||
         dynamic_cast<const cl::list<std::string>*>(&option);
}

bool isAllowed(const cl::Option& option) {
  return option.ArgStr != "version" && !takesText(option) && !dynamic_cast<const cl::alias*>(&option) &&
         none_of(kForbiddenNames, [&](StringRef part) { return option.ArgStr.contains(part); });
}

bool suitsValue(const cl::Option& option, bool hasValue) {
  return option.getValueExpectedFlag() != (hasValue ? cl::ValueDisallowed : cl::ValueRequired);
}

constexpr std::pair<StringLiteral, unsigned> kFixedOptions[] = {
    {"loop-unswitch-threshold", 0},      // a loop that is doubled for a condition costs a wave both copies
    {"memdep-block-number-limit", 200},  // value numbering is quadratic up to this many blocks
    {"combiner-tokenfactor-inline-limit", 64},  // so many accesses are ordered anew when one of them changes
    {"instcombine-code-sinking", false},        // the pipeline does it at its end
};

// Takes no memory.
bool setFixedOptions() {
  for (const auto& [name, value] : kFixedOptions)
    if (cl::Option* option = cl::getRegisteredOptions().lookup(name)) {
      if (auto* isOn = dynamic_cast<cl::opt<bool>*>(option))
        isOn->setInitialValue(value != 0);
      else
        static_cast<cl::opt<unsigned>*>(option)->setInitialValue(value);
    }
  return true;
}

// The first call makes the options of LLVM's support library, behind a lock that stays closed when memory
// ends.
__attribute__((constructor)) void makeCommonOptions() { cl::getRegisteredOptions(); }

}  // namespace

OptionScope::OptionScope(std::vector<std::string> words) {
  [[maybe_unused]] static const bool areFixed = setFixedOptions();
  if (timePasses) words.push_back("-time-passes");

  const std::lock_guard turn(turnstile);
  if (words.empty()) {
    shared_ = std::shared_lock(optionsLock);
    return;
  }
  alone_ = std::unique_lock(optionsLock);
  areChanged = true;
  changed_.reserve(words.size());
  for (const std::string& word : words)
    if (refusal_.empty()) apply(word);
}

OptionScope::~OptionScope() {
  if (TimePassesIsEnabled) reportAndResetTimings();
  for (cl::Option* option : changed_) option->reset();
  if (!alone_) return;
  if (OptBisector.isConstructed())
    OptBisector->setLimit(OptBisect::Disabled);  // "-opt-bisect-limit" keeps it there
  areChanged = false;
}

void OptionScope::apply(const std::string& word) {
  const auto [name, value] = StringRef(word).ltrim('-').split('=');
  cl::Option* option = word[0] == '-' ? cl::getRegisteredOptions().lookup(name) : nullptr;
  if (!option) {
    refusal_ = "Error: unknown back-end option '" + word + "'.\n";
  } else if (!isAllowed(*option)) {
    refusal_ = "Error: the back-end option '" + word + "' is not allowed.\n";
  } else {
    changed_.push_back(option);
    if (option->getNumOccurrencesFlag() == cl::Optional) option->reset();  // the later word holds
    if (!suitsValue(*option, StringRef(word).contains('=')) || option->addOccurrence(0, name, value))
      refusal_ = "Error: bad value in the back-end option '" + word + "'.\n";
  }
}

bool areOptionsChanged() { return areChanged; }

void setPassTiming(bool isOn) { timePasses = isOn; }

}  // namespace llvm
