#pragma once

#include <memory>

#include "llvm/ADT/DenseMap.h"

namespace llvm {

class Function;
class Pass;

// Makes LLVM's instruction combining for a pipeline that runs it several times. These passes leave out
// functions that are still as the last of them left them, where no rule would apply.
class RepeatedCombining {
 public:
  Pass* createPass() const;
  void beginModule() const { settled_->clear(); }

 private:
  using Fingerprints = DenseMap<const Function*, uint64_t>;
  struct CombiningPass;

  const std::shared_ptr<Fingerprints> settled_ = std::make_shared<Fingerprints>();
};

}  // namespace llvm
