#pragma once
#include "sc/opt/values/values.h"

// When two instructions compute the same.
namespace sc {

// An instruction with the values that it read when it was numbered last.
struct ValueOperation {
  ValueOperation(Arena* arena, const SCInst* inst);

  // Reads the sources' values anew. What a phi would get from a block that never runs is left out.
  void Describe(ValueTable& values);
  bool operator==(const ValueOperation& other) const;

  const SCInst* const inst;
  SCOperand* const result;
  ValueInput* const inputs;
  const uint32_t inputCount;
  uint32_t hash = 0;

 private:
  // The block or loop outside which it equals nothing; null for none.
  const SCBlock* const scope_;
};

struct OperationKey {
  static constexpr bool kOrderIsStable = false;
  static uint32_t Hash(const ValueOperation* operation) { return operation->hash; }
  static bool Equal(const ValueOperation* a, const ValueOperation* b) { return *a == *b; }
};
using OperationTable = InternalHashTable<const ValueOperation*, OperationKey>;

// Whether an instruction has one result, which follows from its operation and its sources alone.
bool IsFunctionOfSources(const SCInst* inst);
// Compares the operations with all that they have besides operands: modes, modifiers, offsets and the like.
bool HaveSameProperties(const SCInst* a, const SCInst* b);

}  // namespace sc
