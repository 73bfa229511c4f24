#pragma once
#include "ilc/opt/values/value.h"

namespace ilc {

// Where an access goes: base * scale + offset, in the unit of the memory's addresses. Accesses with the same
// base and scale are as far from each other as their offsets say, whatever the base is.
struct Location {
  bool IsNear(const Location& other) const { return base == other.base && scale == other.scale; }

  Value base = {};  // Unseen: the offset is all
  uint32_t scale = 0;
  uint32_t offset = 0;
  int operations = 0;  // that compute it
};

// The input that holds an access's address, if that is one number; else 0.
int AddressInputOf(const IRInst* access);
// Of accesses that have one: what they add to it themselves, and where that is.
uint32_t OwnOffsetOf(const IRInst* access);
Location LocationOf(const IRInst* access);
// Where it is if all that only a run can tell is 0: -1 for `y * width + (x - 1)`, too.
int64_t ConstantOf(const Location& location);

// The state of the memory that an access finds. An input; 0: there is none.
int StateInputOf(const IRInst* access, RegType memory);

// A load becomes a move of what is known to be there.
void MakeMove(IRInst* load, IRInst* source, SwizzleOrMaskInfo swizzle);

}  // namespace ilc
