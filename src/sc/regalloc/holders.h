#pragma once
#include <algorithm>

#include "sc/core/vector.h"

namespace sc {

class SCOperand;

// What holds values at the start or the end of a block, by the lowest register of each. Blocks are many and
// leave most registers as they find them, so it consists of pieces, and shares those that equal another's.
class Holders {
 public:
  // `byRegister` is null where nothing begins. It differs little from `similar`, which may be null.
  void Assign(const Vector<SCOperand*>& byRegister, const Holders* similar) {
    count_ = (byRegister.size() + kRegisters - 1) / kRegisters;
    pieces_ = byRegister.arena()->NewArray<const Piece*>(count_);
    for (uint32_t i = 0; i < count_; ++i) {
      Piece piece = {};
      const uint32_t first = i * kRegisters;
      std::copy_n(byRegister.begin() + first, std::min(kRegisters, byRegister.size() - first), piece.holders);
      const Piece* known = similar && i < similar->count_ ? similar->pieces_[i] : nullptr;
      pieces_[i] = known && piece == *known ? known : byRegister.arena()->New<Piece>(piece);
    }
  }

  SCOperand* At(uint32_t reg) const { return pieces_[reg / kRegisters]->holders[reg % kRegisters]; }
  // Under which of `count` registers the holder stands, or -1. It's the first whose dword is live, so it may
  // be another one at each border.
  int32_t Find(const SCOperand* holder, uint32_t first, uint32_t count) const {
    for (uint32_t reg = first; reg < first + count; ++reg)
      if (At(reg) == holder) return static_cast<int32_t>(reg);
    return -1;
  }

  // The first one that is wanted, or null.
  template <class Wanted>
  SCOperand* FindIf(Wanted&& wanted) const {
    for (uint32_t i = 0; i < count_; ++i)
      for (SCOperand* holder : pieces_[i]->holders)
        if (holder && wanted(holder)) return holder;
    return nullptr;
  }
  template <class Visit>
  void ForEach(Visit&& visit) const {
    FindIf([&](SCOperand* holder) { return visit(holder), false; });
  }
  // Calls visit(register, holder) for those that don't stand under the same register in the other map.
  template <class Visit>
  void ForEachUnlike(const Holders& other, Visit&& visit) const {
    for (uint32_t i = 0; i < count_; ++i) {
      if (pieces_[i] == other.pieces_[i]) continue;
      for (uint32_t k = 0; k < kRegisters; ++k) {
        SCOperand* holder = pieces_[i]->holders[k];
        if (holder && holder != other.pieces_[i]->holders[k]) visit(i * kRegisters + k, holder);
      }
    }
  }

 private:
  static constexpr uint32_t kRegisters = 16;
  struct Piece {
    SCOperand* holders[kRegisters];
    bool operator==(const Piece& other) const {
      return std::equal(holders, holders + kRegisters, other.holders);
    }
  };

  const Piece** pieces_ = nullptr;
  uint32_t count_ = 0;
};

}  // namespace sc
