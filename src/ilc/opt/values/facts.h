#pragma once
#include "ilc/opt/values/numbering.h"

namespace ilc {

// What conditions tell of integers on the paths behind them: x is 5 where x == 5 was true, and isn't where it
// was false. From there it goes on to what x was computed from. The last facts are the first to be forgotten.
class Facts {
 public:
  explicit Facts(const Numbering& numbering, sc::Arena* arena, uint32_t insts)
      : numbering_(numbering), bySlot_(arena, 4 * insts), learnt_(arena, 16) {}

  // From the condition that leads to this block, if there is one.
  void LearnFor(const Block* path);
  uint32_t size() const { return learnt_.size(); }
  void ForgetAllBut(uint32_t size);

  bool Find(const Value& value, uint32_t* bits) const;
  bool Differs(const Value& value, uint32_t bits) const;
  // Of a comparison with a number that the value is known not to be.
  bool Decide(const Expression& comparison, uint32_t* truth) const;

 private:
  struct Fact {
    enum Kind : uint8_t { None, Is, IsNot };
    Kind kind;
    uint32_t bits;
  };
  struct Change {
    uint32_t slot;
    Fact before;
  };
  static uint32_t SlotOf(const Value& value) {
    return 4 * static_cast<uint32_t>(value.leader->id) + value.channel;
  }
  void LearnCondition(const IfRegion* region, bool holds);
  // The value is this number, or any other.
  void Learn(Value value, uint32_t bits, bool isEqual);
  void LearnWay(const Value& phi, uint32_t bits, bool isEqual);
  bool MayBe(const Value& value, uint32_t bits) const;

  const Numbering& numbering_;
  sc::Vector<Fact> bySlot_;
  sc::Vector<Change> learnt_;
  int steps_ = 0;  // that are still taken for one condition
};

}  // namespace ilc
