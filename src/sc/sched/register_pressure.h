#pragma once
#include "sc/sched/block_dag.h"

// How many registers values hold while instructions are put in order.
namespace sc {

struct SCLiveRegisters {
  int live_sgprs = 0;
  int live_vgprs = 0;
  int peak_sgprs = 0;
  int peak_vgprs = 0;
};

struct SCOutsideRead;

// A value in registers, hung on its operand.
struct SCOperandUsage : SCOpndPhaseData {
  SCOutsideRead* reads;  // in other blocks than that of its definition
  bool outlives;         // it is needed behind the block that is being ordered
  SCLoadKind inFlight;
  uint32_t uses_left;  // reads that still come, in the block and the order that is being built
};

// Which values are live where, found by walking from each read up to the definition.
class SCLiveValues {
 public:
  // Gives the usage to all register operands.
  explicit SCLiveValues(SCCFG* cfg);
  ~SCLiveValues();
  SCLiveValues(const SCLiveValues&) = delete;
  SCLiveValues& operator=(const SCLiveValues&) = delete;

  // The registers that hold values where the block begins.
  SCLiveRegisters Before(const SCBlock* block) const { return blocks_[block->id].before; }
  // Before the block is put in order, and behind it.
  void Enter(const SCBlock* block) { SetOutlives(block, false); }
  void Leave(const SCBlock* block) { SetOutlives(block, true); }

 private:
  struct Block {
    SCLiveRegisters before;
    SCOutsideRead* dying;     // of values that are defined elsewhere and end here
    const SCOperand* enters;  // the last value that was found live at its start
    const SCOperand* leaves;  // and at its end
  };

  void NoteReads(const SCInst* inst);
  void Follow(const SCOperand* operand);
  void SetOutlives(const SCBlock* block, bool outlives);

  SCCFG* const cfg_;
  Vector<Block> blocks_;         // by id
  Vector<const SCBlock*> path_;  // at whose end the value is live
};

// Follows an order of a block's instructions.
class SCPressureTracker {
 public:
  SCPressureTracker(const SCBlockDAGInfo& dag, const SCLiveRegisters& before) : dag_(dag), before_(before) {}

  void Restart();
  // Counts the registers that the next instruction takes and leaves.
  void get_register_usage_counts(const SCInstDAGNode* node);

  const SCLiveRegisters& live() const { return live_; }
  // Registers that wait for loads of a kind.
  uint32_t InFlight(int kind) const { return inFlight_[kind]; }

 private:
  const SCBlockDAGInfo& dag_;
  const SCLiveRegisters before_;
  SCLiveRegisters live_;
  uint32_t inFlight_[SCLOAD_KINDS] = {};
};

}  // namespace sc
