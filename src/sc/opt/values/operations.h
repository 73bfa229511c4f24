#pragma once
#include "sc/opt/values/values.h"

// When two instructions compute the same.
namespace sc {

// An instruction with the values that it read when it was numbered last.
struct SC_VNOperation {
  SC_VNOperation(Arena* arena, const SCInst* inst);

  // Reads the sources' values anew. What a phi would get from a block that never runs is left out.
  void Describe(SC_VNValues& values);
  bool operator==(const SC_VNOperation& other) const;

  const SCInst* const inst;
  SCOperand* const result;
  SC_VNInput* const inputs;
  const uint32_t inputCount;
  uint32_t hash = 0;

 private:
  // The block or loop outside which it equals nothing; null for none.
  const SCBlock* const scope_;
};

struct SCOperationKey {
  static constexpr bool kOrderIsStable = false;
  static uint32_t Hash(const SC_VNOperation* operation) { return operation->hash; }
  static bool Equal(const SC_VNOperation* a, const SC_VNOperation* b) { return *a == *b; }
};
using SC_VNOperationTable = InternalHashTable<const SC_VNOperation*, SCOperationKey>;

// Whether an instruction has one result, which follows from its operation and its sources alone.
bool IsFunctionOfSources(const SCInst* inst);
// Compares the operations with all that they have besides operands: modes, modifiers, offsets and the like.
bool CmpIntrinsicProp(const SCInst* a, const SCInst* b);

}  // namespace sc
