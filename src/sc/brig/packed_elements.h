#pragma once
#include "sc/brig/translator.h"

// The elements of packed values. They are worked on one by one: elements narrower than a register are taken
// out of theirs, extended by their type, and put back into the dwords of the result.
namespace sc {

struct PackedType {
  explicit PackedType(uint32_t packedType);

  uint32_t element;      // the type of its elements
  uint32_t computeType;  // in which they are worked on
  uint32_t bits;         // of an element
  uint32_t count;
  uint32_t chunkBits;  // of the pieces that the whole is made of
  uint32_t chunks;
};

// Element i as a value of the compute type.
AnyOperand GenPackedElement(BrigTranslator& t, const AnyOperand& packed, const PackedType& type, uint32_t i);

// Takes elements in any order. Those that are never set are zero.
class PackedValue {
 public:
  PackedValue(BrigTranslator& t, const PackedType& type) : t_(t), type_(type) {}
  void Set(uint32_t i, const AnyOperand& element);
  SCInst* Merge(const AnyOperand& dst);

 private:
  BrigTranslator& t_;
  const PackedType type_;
  AnyOperand chunks_[4];
};

}  // namespace sc
