#pragma once
#include "sc/sched/block_dag.h"

// How many registers values hold while instructions are put in order. Only an estimate: blocks are taken in
// their layout, as if the program ran straight through them.

// A value in registers, hung on its operand.
struct SCOperandUsage : SCOpndPhaseData {
  uint32_t reads;      // that still come, behind the blocks that are done
  uint32_t readsLeft;  // the same, in the order that is being built
  bool live;           // counted as holding registers
  bool dead;           // counted as having left them
  bool wasDead;        // before this block
  SCLoadKind inFlight;
};

// Gives the usage to all register operands, and takes it away again.
void CountOperandUses(const SCCFG* cfg);
void ForgetOperandUses(const SCCFG* cfg);

struct SCLiveRegisters {
  int sgprs = 0;
  int vgprs = 0;
  int peakSgprs = 0;
  int peakVgprs = 0;
};

// Follows an order of a block's instructions.
class SCPressureTracker {
 public:
  SCPressureTracker(const SCBlockDAG& dag, const SCLiveRegisters& before) : dag_(dag), before_(before) {}

  void Restart();
  void Issue(const DAGNode* node);
  // The last order stands for the block: what it read is read.
  void Finish();

  const SCLiveRegisters& live() const { return live_; }
  // Registers that wait for loads of a kind.
  uint32_t InFlight(int kind) const { return inFlight_[kind]; }

 private:
  template <class Visit>
  void VisitSources(Visit visit) const;

  const SCBlockDAG& dag_;
  const SCLiveRegisters before_;
  SCLiveRegisters live_;
  uint32_t inFlight_[SCLOAD_KINDS] = {};
};

// Built in: register_pressure.cpp
