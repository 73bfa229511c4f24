#pragma once
#include "ilc/regalloc/ranges.h"

namespace ilc {

// An array in scratch memory for values that find no register.
class SpillMemory {
 public:
  explicit SpillMemory(CFG* cfg) : cfg_(cfg), free_(cfg->arena) {}

  int32_t NewElement();
  void Free(int32_t element) { free_.push_back(element); }
  IRInst* Load(int32_t element, Channels channels);
  IRInst* Store(IRInst* value, int32_t element);

 private:
  IRInst* Access(Op op, int32_t element);

  CFG* const cfg_;
  IRInst* memory_ = nullptr;  // its state when the program begins
  int32_t buffer_ = -1;
  sc::Vector<int32_t> free_;
};

// Moves ranges to memory: each result is stored behind its group, and loaded before each group that reads it,
// but for the next `near` groups. Literals and constants are read again instead. `home` names for each range
// one whose place it shares, `spilled` has a bit for those that move. `isShort` is marked with the names of
// what remains in registers.
void SpillRanges(CFG* cfg, const Ranges& ranges, const sc::Vector<int32_t>& home, const sc::BitSet& spilled,
                 int32_t near, SpillMemory* memory, sc::Vector<bool>* isShort);

}  // namespace ilc
