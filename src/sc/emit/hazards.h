#pragma once
#include <array>

#include "sc/target/target_info.h"

namespace sc {

// Some instructions may not follow others at once: the chip doesn't wait for the register that both touch. A
// tracker remembers registers of one kind that were touched during the last wait states, and tells how many
// more have to go by.
class DataHazard {
 public:
  // A register stays busy for so many wait states; 0: the chip has no such hazard.
  DataHazard(Arena* arena, SCRegType kind, int waitStates)
      : kind_(kind), waitStates_(waitStates), busy_(arena) {}

  // An instruction was emitted that touches the operand, or its source i. Operands of other kinds don't
  // count.
  void WriteOperand(const SCOperand* operand);
  void HoldSource(const SCInst* inst, uint32_t i);
  // The same for kinds that have one register, which instructions don't always name.
  void WriteImplicit() { MarkRegBusy(0, 1); }

  // Raise `nops` to the wait states that are missing before an instruction may touch these.
  void ReadOperand(const SCInst* inst, uint32_t i, int& nops) const;
  void WriteOperand(const SCOperand* operand, int& nops) const;
  void ReadImplicit(int& nops) const { Await(0, 1, nops); }

  // Wait states until no register is busy any more.
  int BeforeAll() const;

  void Advance(int waitStates) { now_ += waitStates; }
  void Clear() { busy_.clear(); }
  // Registers that are busy at the other tracker's end are busy here, too.
  void Merge(const DataHazard& other);

 private:
  struct Register {
    int32_t num;
    int32_t until;  // by now_
  };

  void MarkRegBusy(int32_t first, uint32_t count);
  void Await(int32_t first, uint32_t count, int& nops) const;
  void Add(int32_t num, int32_t until);

  SCRegType kind_;
  int waitStates_;
  int32_t now_ = 0;
  Vector<Register> busy_;  // each once; may hold some that aren't any more
};

template <SCRegType kind>
struct DataHazardOf : DataHazard {
  DataHazardOf(Arena* arena, int waitStates) : DataHazard(arena, kind, waitStates) {}
};
using DataHazardVector = DataHazardOf<SCREG_V_FIX>;
using DataHazardScalar = DataHazardOf<SCREG_S_FIX>;
using DataHazardMemDescr = DataHazardOf<SCREG_M_FIX>;
using DataHazardExec = DataHazardOf<SCREG_EXEC>;
using DataHazardHardware = DataHazardOf<SCREG_HW>;

// The trackers of a block. Whoever encodes an instruction asks those that matter to it before it is emitted,
// and marks registers afterwards; the emitter lets the time go by.
struct BlockHazards {
  explicit BlockHazards(CompilerBase* compiler);

  void Advance(int waitStates);
  void Clear();
  int BeforeAll() const;
  // Adds what is busy where the wave comes from.
  void Merge(const BlockHazards& predecessor);

  DataHazardScalar laneReads;            // scalar registers that v_readlane writes, for scalar memory
  DataHazardVector vectorToDpp;          // results of vector instructions, for v_read_other
  DataHazardExec execToDpp;              // lane masks in EXEC, for v_read_other
  DataHazardScalar scalarToMemory;       // scalar registers that vector instructions write, for vector memory
  DataHazardMemDescr m0;                 // M0 that scalar instructions write, for GDS and messages
  DataHazardVector interpolated;         // results of interpolations, for v_readlane
  DataHazardHardware hardwareRegisters;  // for s_setreg
  DataHazardVector storeData;            // what stores of three and more dwords still read, for writes

 private:
  BlockHazards(Arena* arena, const TargetInfo& target, bool scalarMemory, bool readlane);

  template <class Self>
  static auto TrackersOf(Self& self) {
    using Tracker = std::conditional_t<std::is_const_v<Self>, const DataHazard, DataHazard>;
    return std::array<Tracker*, 8>{&self.laneReads,         &self.vectorToDpp, &self.execToDpp,
                                   &self.scalarToMemory,    &self.m0,          &self.interpolated,
                                   &self.hardwareRegisters, &self.storeData};
  }
};

}  // namespace sc
