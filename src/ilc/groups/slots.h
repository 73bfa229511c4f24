#pragma once
#include "ilc/groups/place.h"

namespace ilc {

// What fits into a group: slots, sources, and what the chip reads at once.
//
//   OpenGroup group(cfg);
//   if (const Placement place = group.Check(inst))
//     group.Apply(inst, place);
//   else
//     group.Close();  // the next one is empty

using SlotSet = uint8_t;  // bit i: the slot i
constexpr SlotSet kVectorSlots = 15, kTransSlot = 1 << SlotT;

// What an operation takes of its group.
enum class SlotNeed : uint8_t {
  None,      // no operation of the machine: phis, literals, constant reads
  Alone,     // all: fetches, memory, control flow, exports, interpolation
  Channels,  // the slot of each channel that it writes; one that writes a single channel may stand in t
  Trans,     // t; without a t the same in x, y and z, and in w if it's needed
  First,     // x: group memory
  Pairs,     // x and y, or z and w: doubles
  All        // x to w: sums over the channels, products of doubles
};
SlotNeed SlotNeedOf(const IRInst* inst);

// What a pixel has from its triangle's corners. The instruction words have their own order of reads.
inline bool IsInterpolation(const IRInst* inst) {
  return inst->op() == IrInterpXY || inst->op() == IrInterpZW || inst->op() == IrInterpLoadP0;
}

// The queue of group memory: what puts something into it, and what takes a result out.
inline bool FillsQueue(const IRInst* inst) { return inst->Is(Attr::LdsRead) || inst->Is(Attr::LdsReturn); }
bool ReadsQueue(const IRInst* inst);

// The slots in which an operation stands. InstTransSlot moves an operation that has the choice into t.
SlotSet SlotsOf(const IRInst* inst);
bool CanStandInTrans(const IRInst* inst);

// What an operation reads in one of its slots, by the fields of the instruction word: two, or three where the
// encoding has them.
struct SlotSource {
  int8_t input = 0;     // 0: a number that the operation brings along
  int8_t position = 0;  // for PlaceOf
  uint32_t number = 0;  // 0 or 1.0
};
int NumFields(const IRInst* inst);
SlotSource SourceOf(const IRInst* inst, int slot, int field);

// The instructions of a group by their slots. One that takes several stands in each.
struct SlotTable {
  const IRInst* at[kSlots] = {};

  void Put(const IRInst* inst, SlotSet slots) {
    for (int slot = 0; slot < kSlots; ++slot)
      if (slots >> slot & 1) at[slot] = inst;
  }
};
SlotTable SlotsOf(Group group);
// An operation in t that has a form for its channel's slot would go there by itself while that is free. So
// another word must stand in this slot; -1: in none.
int SlotToBlock(const SlotTable& slots);

// Calls visit(slot, field, place) for all that is read from somewhere.
template <class Visit>
void ForEachSource(const SlotTable& slots, Visit&& visit) {
  for (int slot = 0; slot < kSlots; ++slot) {
    const IRInst* inst = slots.at[slot];
    if (!inst) continue;
    for (int field = 0; field < NumFields(inst); ++field) {
      const SlotSource source = SourceOf(inst, slot, field);
      if (source.input != 0) visit(slot, field, PlaceOf(inst, source.input, source.position));
    }
  }
}

// The literals behind a group, in their order. A name and a number are never one.
struct GroupLiterals {
  struct Literal {
    uint32_t value;
    bool isLate;
  };
  Literal at[4];
  int count = 0;

  int Words() const { return (count + 1) / 2; }
  int Find(const Place& place) const;  // -1: it isn't there
  bool Add(const Place& place);        // false: there is no room
};

// What a group reads beside registers: false when that is more than the chip takes.
bool CollectLiterals(const SlotTable& slots, GroupLiterals* literals);
bool ConstantsFit(const SlotTable& slots);
// A group either loads the address register or reads and writes arrays by it, and then has nothing to do with
// group memory.
bool IndexingFits(const SlotTable& slots);
// An order of sources for each slot, as instruction words number them. False: there is none. `orders` may be
// null.
bool FindReadOrders(const SlotTable& slots, const PreviousResults& previous, int8_t* orders);
// What the group leaves for the next one of its clause.
PreviousResults ResultsOf(const SlotTable& slots);

// Some operations need another rounding than the clause has, or other denormals. The assembler changes them
// by an instruction of its own, which takes a slot.
enum class FloatMode : int8_t {
  Any = -1,
  Default,
  Up,
  Down,
  Zero,
  DoublesUp,
  DoublesDown,
  DoublesToZero,
  OtherDenormals,  // doubles keep them if the program's don't, and the other way round
};
FloatMode FloatModeOf(const IRInst* inst);

struct Placement {
  SlotSet slots = 0;
  bool fits = false;
  explicit operator bool() const { return fits; }
};

// The group that is being filled. It knows what the group before left, unless a clause began between them.
class OpenGroup {
 public:
  bool IsEmpty() const { return count_ == 0; }
  const SlotTable& slots() const { return slots_; }

  Placement Check(const IRInst* inst) const;
  void Apply(IRInst* inst, const Placement& placement);
  void Close();
  void BeginClause();
  void MayBeginClause();  // or not: nothing is known of the group before

 private:
  bool Fits(const IRInst* inst, SlotSet slots) const;

  SlotTable slots_;
  int count_ = 0;        // of operations
  bool isFull_ = false;  // by one that stands alone
  FloatMode mode_ = FloatMode::Any;
  FloatMode clauseMode_ = FloatMode::Default;
  PreviousResults previous_;
};

}  // namespace ilc
