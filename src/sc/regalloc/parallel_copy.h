#pragma once
#include "sc/regalloc/allocation.h"

namespace sc {

// One dword of an operand.
struct CopyPiece {
  SCOperand* operand;
  uint32_t fromByte;

  int32_t Register() const { return operand->num + static_cast<int32_t>(fromByte / 4); }
  bool LiesIn(SCRegType kind, int32_t reg) const { return operand->kind == kind && Register() == reg; }
  void SetAsSource(SCInst* inst, uint32_t i) const;
};

// Whether an instruction from here on needs the condition code that is there.
bool NeedsConditionCode(const SCInst* inst);

// Moves of registers that happen all at once: each reads what was there before any of them wrote. They are
// written in an order in which no register is overwritten while it is still needed.
//
//   ParallelCopy moves(alloc);
//   moves.Add(SCREG_V_FIX, 1, {two, 0});
//   moves.Add(SCREG_V_FIX, 2, {one, 0});
//   moves.ImplementParallelCopies(block, inst);
class ParallelCopy {
 public:
  explicit ParallelCopy(AllocationState& alloc);

  bool IsEmpty() const { return moves_.empty(); }
  // Returns what the move defines. No register may be written twice.
  SCOperand* Add(SCRegType kind, int32_t reg, const CopyPiece& source);
  // Before an instruction, or with null before the block's control flow. Nothing is left to move afterwards.
  void ImplementParallelCopies(SCBlock* block, SCInst* before);

 private:
  SCInst* CreateMovForParallelCopy(SCRegType kind, int32_t reg, const CopyPiece& source);
  static CopyPiece SourceOf(const SCInst* move);
  // How many moves still read a register; null for what isn't one.
  uint32_t* ReadersOf(SCRegType kind, int32_t reg);
  void Insert(SCInst* inst);
  void DropRead(const SCInst* move);

  void MaterializeMovsForParallelCopy();
  void BreakCycle();
  int32_t FindSpare(RegGroup of);
  bool RepeatConstants(RegGroup of);
  void ExchangeRegisters(RegGroup of);

  AllocationState& alloc_;
  Vector<SCInst*> moves_;
  Vector<uint32_t> readers_[2];  // by register
  SCBlock* block_ = nullptr;
  SCInst* before_ = nullptr;
};

}  // namespace sc
