#pragma once
#include "llvm/IR/ValueMap.h"
#include "llvm/Support/Alignment.h"
#include "support/left_on_failure.h"

// How far the addresses and integers of one function are known to be aligned.
namespace llvm {
class GEPOperator;

class AlignmentAnalysis {
 public:
  explicit AlignmentAnalysis(const Function& function);

  Align getAlignment(const Value& value);

 private:
  // All of these count low bits that are zero.
  unsigned zerosOf(const Value* value) const { return zeros_->lookup(value); }
  unsigned evaluate(const Value& value) const;
  unsigned evaluateAddress(const GEPOperator& address) const;
  unsigned evaluateLeaf(const Value& value) const;

  const Function& function_;
  const kcl::LeftOnFailure<ValueMap<const Value*, unsigned>> zeros_;
};

}  // namespace llvm
