#pragma once
#include "ilc/ir/constant.h"
#include "ilc/ir/inst.h"
#include "sc/core/hash.h"

namespace ilc {

// Constants are never immediate operands: every value is a channel of an IrLoadConst in the entry block, and
// equal sets of values share one. The pool finds them by value, so a literal that holds 1, 2 and 3 also
// serves for 2.
class LiteralPool {
 public:
  explicit LiteralPool(CFG* cfg);

  // An instruction that holds the first `count` values, in any of its channels: byte j of `channels` tells
  // where the j-th is.
  IRInst* FindOrCreate(const Konst* values, int count, SwizzleOrMaskInfo* channels);

 private:
  struct Holder {
    uint64_t value;
    IRInst* inst;
    int8_t channel;
  };
  struct ByValue {
    static constexpr bool kOrderIsStable = true;
    static uint32_t Hash(uint64_t value) {
      return sc::HashInt32(static_cast<uint32_t>(value) ^ static_cast<uint32_t>(value >> 32));
    }
    static uint32_t Hash(const Holder& holder) { return Hash(holder.value); }
    static bool Equal(const Holder& holder, uint64_t value) { return holder.value == value; }
    static bool Equal(const Holder& a, const Holder& b) { return a.inst == b.inst && a.channel == b.channel; }
  };

  CFG* cfg_;
  sc::InternalHashTable<Holder, ByValue> holders_;
  int32_t nextNumber_ = -1;  // the program's own literals have numbers from 0
};

// Input i reads these values, in each position that its swizzle uses.
void SetConstArg(IRInst* inst, int i, const Konst (&values)[4]);
void SetConstArg(IRInst* inst, int i, Konst value);
inline void SetConstArg(IRInst* inst, int i, float value) { SetConstArg(inst, i, Konst::OfFloat(value)); }
inline void SetConstArg(IRInst* inst, int i, int32_t value) { SetConstArg(inst, i, Konst::OfInt(value)); }

// What input i reads, for the positions that `mask` writes: with the input's modifiers, unless the reader is
// a phi. False where some position isn't a known literal. `size` 8: x and z are the low halves of 64-bit
// values, which have no sign; 2: the sign is bit 15.
bool SrcIsConstGetValue(const IRInst* inst, int i, SwizzleOrMaskInfo mask, ChannelNumberReps* values,
                        int size = 4);
// One value in all of these positions.
bool SrcIsDuplicatedConst(const IRInst* inst, int i, SwizzleOrMaskInfo mask, Konst* value);

}  // namespace ilc
