#pragma once
#include "llvm/IR/InstrTypes.h"

namespace llvm {
class DominatorTree;
class ICmpInst;
class Loop;
class PHINode;

// What decides at a loop's end whether another iteration follows: the comparison of a bound with a counter,
// with its next value, or with another operation on it.
class LatchTest {
 public:
  explicit LatchTest(const Loop& loop);

  // Compares what the caller has made of `count`, `stays` and `bound` in its place.
  void replace();

  const Loop& loop;
  ICmpInst* test;  // null if the loop ends otherwise
  Value *count = nullptr, *bound = nullptr;
  CmpInst::Predicate stays = CmpInst::BAD_ICMP_PREDICATE;  // another iteration follows if it holds
  PHINode* counter = nullptr;
  BinaryOperator* next = nullptr;  // of the counter and `step`, which doesn't change
  Value *start = nullptr, *step = nullptr;

 private:
  Instruction* branch_ = nullptr;
  bool staysOnTrue_ = false;
};

// Whether each iteration that leads to another one accesses the address by this instruction.
bool accessesAlways(const User& instruction, const Value& address, const Loop& loop,
                    const DominatorTree& dominators);

}  // namespace llvm
