#pragma once
#include "ilc/groups/group.h"

namespace ilc {

// Arrays in registers. The projection of an array (type TBI) tells which of its registers is read, and a
// store into it writes one; `destOffset` counts from the first array's first register. An index is added to
// it at run time: the address register holds it, which a move of its own loads, in an earlier group of the
// same clause.
inline bool IsArrayElement(const IRInst* def) { return def->destType == RegTBI; }
inline bool IsArrayStore(const IRInst* inst) { return inst->destType == RegSMB && inst->Is(Attr::Move); }
// The move that loads the index for the instruction's result, for its sources or for an element; null: none
// is used.
const IRInst* AddressOf(const IRInst* inst);
// The index may also be that of a loop that the chip counts. Then the element, or the store, names an
// IrLoopIndex.
bool UsesLoopIndex(const IRInst* inst);

// Registers that waves share are elements, too, of the state that they had; results go there by themselves.
inline bool IsSharedElement(const IRInst* def) {
  return IsArrayElement(def) && def->GetParm(1)->destType == RegSR;
}

// What a group adds to the numbers of registers, as instruction words have it. All its operations add the
// same.
enum IndexMode : int8_t { ByNothing = -1, ByAddress = 0, ByLoop = 4, Shared = 5, SharedByAddress = 6 };
IndexMode IndexModeOf(const IRInst* inst);

// Where an operation of a group finds one channel of a source. The scheduler asks it for read ports and
// literals, the allocator for what must be kept, and the assembler for the words: so all agree.
struct Place {
  enum class Kind : uint8_t {
    Undefined,  // nobody wrote it; any value will do
    Register,   // `number`, as RegisterFile counts
    Array,   // `number` of the registers that hold arrays, behind all others; the index is added, if there is
             // one
    Shared,  // `number` of the registers that waves share
    Inline,  // a value that needs no room: `value`, whose bits are 0, 1, -1, 1.0 or 0.5
    Literal,       // `value`, behind the group
    LateLiteral,   // a literal that the client sets: `value` is its name, as Konst has it
    Constant,      // `number` of the constant buffer that the projection `writer` reads, through a window
    FileConstant,  // `number` of the constant file; the index is added, if there is one
    LdsQueue,      // what the oldest access to group memory returned, which the group takes out
    Special        // what the register's type names: a wave's number, a mask, the timer ...
  };

  Kind kind = Kind::Undefined;
  uint8_t channel = 0;
  bool isIndexed = false;
  bool isInLoop = false;  // by the loop's index, not by the address register's
  bool negate = false;    // an inline value stands for its opposite; an absolute value takes no notice
  int32_t number = -1;
  uint32_t value = 0;
  // Whether a port must read it.
  bool IsInRegister() const { return kind == Kind::Register || kind == Kind::Array || kind == Kind::Shared; }
  friend bool AreOneRegister(const Place& a, const Place& b) {
    return a.IsInRegister() && a.kind == b.kind && a.number == b.number && a.isIndexed == b.isIndexed &&
           a.isInLoop == b.isInLoop;
  }

  // What defines it. A register's channel may come from an earlier instruction, whose channels this one
  // keeps.
  const IRInst* writer = nullptr;
};

// `position` is the channel that the operation computes; it counts in the source's swizzle.
Place PlaceOf(const IRInst* reader, int input, int position);

// What the group before wrote in its slots. A group reads these results without a port. They are lost at a
// clause's end.
struct PreviousResults {
  struct Result {
    int32_t number = -1;
    int8_t channel = -1;
  };
  Result slots[kSlots];

  // The slot that gives the place's value, or -1.
  int SlotOf(const Place& place) const {
    for (int slot = 0; slot < kSlots; ++slot)
      if (place.kind == Place::Kind::Register && slots[slot].number == place.number &&
          slots[slot].channel == place.channel)
        return slot;
    return -1;
  }
};

}  // namespace ilc
