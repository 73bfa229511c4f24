#pragma once
#include "sc/target/target_info.h"

// Some instructions may not follow others at once: the chip doesn't wait for the register that both touch. A
// tracker remembers registers of one kind that were touched during the last wait states, and tells how many
// more have to go by.
class SCDataHazard {
 public:
  // A register stays busy for so many wait states; 0: the chip has no such hazard.
  SCDataHazard(Arena* arena, SCRegType kind, int waitStates)
      : kind_(kind), waitStates_(waitStates), busy_(arena) {}

  // An instruction was emitted that touches the operand. Operands of other kinds don't count.
  void MarkBusy(const SCOperand* operand) { MarkBusy(operand, 0, operand->DwordSize()); }
  // The same for source i alone.
  void MarkBusy(const SCInst* inst, uint32_t i) {
    MarkBusy(inst->GetSrcOperand(i), inst->GetSrcSubLoc(i) / 4, inst->GetSrcDwordSize(i));
  }
  // Wait states that are missing before an instruction may read its source i, or write the operand.
  int BeforeRead(const SCInst* inst, uint32_t i) const;
  int BeforeWrite(const SCOperand* operand) const;

  // Wait states until no register is busy any more.
  int BeforeAll() const;

  void Advance(int waitStates) { now_ += waitStates; }
  // Registers that are busy at the other tracker's end are busy here, too.
  void Merge(const SCDataHazard& other);

 private:
  struct Register {
    int32_t num;
    int32_t until;  // by now_
  };

  void MarkBusy(const SCOperand* operand, int32_t from, uint32_t count);
  int MissingFor(int32_t first, uint32_t count) const;
  void Add(int32_t num, int32_t until);

  SCRegType kind_;
  int waitStates_;
  int32_t now_ = 0;
  Vector<Register> busy_;  // each once; may hold some that aren't any more
};

// The trackers of a block. Whoever encodes an instruction asks those that matter to it before it is emitted,
// and marks registers afterwards; the emitter lets the time go by.
struct SCBlockHazards {
  explicit SCBlockHazards(CompilerBase* compiler);

  void Advance(int waitStates);
  int BeforeAll() const;
  // Adds what is busy where the wave comes from.
  void Merge(const SCBlockHazards& predecessor);

  SCDataHazard laneReads;          // scalar registers that v_readlane writes, for scalar memory
  SCDataHazard vectorToDpp;        // results of vector instructions, for v_read_other
  SCDataHazard execToDpp;          // lane masks in EXEC, for v_read_other
  SCDataHazard scalarToMemory;     // scalar registers that vector instructions write, for vector memory
  SCDataHazard m0;                 // M0 that scalar instructions write, for GDS and messages
  SCDataHazard interpolated;       // results of interpolations, for v_readlane
  SCDataHazard hardwareRegisters;  // for s_setreg
  SCDataHazard storeData;          // what stores of three and more dwords still read, for writes

 private:
  SCBlockHazards(Arena* arena, const SCChipFacts& chip, bool scalarMemory, bool readlane);
};

// Built in: hazards.cpp
