#pragma once
#include "ilc/opt/values/numbering.h"

namespace ilc {

// What conditions tell of integers on the paths behind them: x is 5 where x == 5 was true, and so is what x was
// computed from. The last facts are the first to be forgotten.
class Facts {
 public:
  explicit Facts(const Numbering& numbering, sc::Arena* arena, uint32_t insts)
      : numbering_(numbering), bySlot_(arena, 4 * insts), learnt_(arena, 16) {}

  // From the condition that leads to this block, if there is one.
  void LearnFor(const Block* path);
  uint32_t size() const { return learnt_.size(); }
  void ForgetAllBut(uint32_t size);

  bool Find(const Value& value, uint32_t* bits) const;

 private:
  struct Fact {
    bool isKnown;
    uint32_t bits;
  };
  static uint32_t SlotOf(const Value& value) {
    return 4 * static_cast<uint32_t>(value.leader->id) + value.channel;
  }
  void Learn(Value value, uint32_t bits);

  const Numbering& numbering_;
  sc::Vector<Fact> bySlot_;
  sc::Vector<uint32_t> learnt_;  // slots
};

}  // namespace ilc
