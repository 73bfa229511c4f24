#pragma once
#include <optional>
#include <string>
#include <vector>

#include "llvm/ADT/DenseMap.h"
#include "llvm/ADT/MapVector.h"

// Which values of a function are live where. It describes the function as it was when it was computed.
namespace llvm {
class BasicBlock;
class Function;
class Instruction;
class Value;
class raw_ostream;

// Sets of values, as their numbers in rising order. What a PHI takes counts as used in the PHI's block, but
// is live only on the edge that it comes by.
struct BasicBlockLiveInfo {
  std::vector<unsigned> liveIn, liveOut, defs, uses;
};

class LivenessAnalysis {
 public:
  explicit LivenessAnalysis(const Function& function);
  // Nothing unless the hook record asks for it, and the function has more values than there are registers.
  static std::optional<LivenessAnalysis> calculateLiveness(const Function& function);

  const BasicBlockLiveInfo& infoOf(const BasicBlock& block) const { return blocks_.find(&block)->second; }

  const Value* valueOf(unsigned number) const { return values_[number]; }

  // Where the most values are live: just before the instruction.
  struct FatPoint {
    size_t liveValues;
    const Instruction* instruction;
  };
  FatPoint getFatPoint(const BasicBlock& block) const;
  FatPoint getFatPoint() const;

  void print(raw_ostream& out) const;

 private:
  void trace(unsigned number);
  unsigned numberOf(const Value* value) const { return numbers_.lookup(value); }
  void printBlock(raw_ostream& out, const BasicBlock& block, const std::vector<std::string>& names) const;

  const Function* function_;
  std::vector<const Value*> values_ = {nullptr};  // the arguments and the instructions with uses, from 1 on
  DenseMap<const Value*, unsigned> numbers_;
  MapVector<const BasicBlock*, BasicBlockLiveInfo> blocks_;
};

// How many values are live behind each block. Nothing when calculateLiveness has nothing; else it takes a
// fraction of that one's memory.
std::optional<DenseMap<const BasicBlock*, size_t>> countLiveOut(const Function& function);

}  // namespace llvm
