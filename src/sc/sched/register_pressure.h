#pragma once
#include "sc/sched/block_dag.h"

// How many registers values hold while instructions are put in order.
namespace sc {

struct LiveRegisters {
  int liveSgprs = 0;
  int liveVgprs = 0;
  int peakSgprs = 0;
  int peakVgprs = 0;
};

struct OutsideRead;

// A value in registers, hung on its operand.
struct OperandUsage : SCOpndPhaseData {
  OutsideRead* reads;  // in other blocks than that of its definition
  bool outlives;       // it is needed behind the block that is being ordered
  LoadKind inFlight;
  uint32_t usesLeft;  // reads that still come, in the block and the order that is being built
};

// Which values are live where, found by walking from each read up to the definition.
class LiveValues {
 public:
  // Gives the usage to all register operands.
  explicit LiveValues(SCCFG* cfg);
  ~LiveValues();
  LiveValues(const LiveValues&) = delete;
  LiveValues& operator=(const LiveValues&) = delete;

  // The registers that hold values where the block begins.
  LiveRegisters Before(const SCBlock* block) const { return blocks_[block->id].before; }
  // Before the block is put in order, and behind it.
  void Enter(const SCBlock* block) { SetOutlives(block, false); }
  void Leave(const SCBlock* block) { SetOutlives(block, true); }

 private:
  struct Block {
    LiveRegisters before;
    OutsideRead* dying;       // of values that are defined elsewhere and end here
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
class PressureTracker {
 public:
  PressureTracker(const BlockDAGInfo& dag, const LiveRegisters& before) : dag_(dag), before_(before) {}

  void Restart();
  // Counts the registers that the next instruction takes and leaves.
  void Count(const InstDAGNode* node);

  const LiveRegisters& live() const { return live_; }
  // Registers that wait for loads of a kind.
  uint32_t InFlight(int kind) const { return inFlight_[kind]; }

 private:
  const BlockDAGInfo& dag_;
  const LiveRegisters before_;
  LiveRegisters live_;
  uint32_t inFlight_[SCLOAD_KINDS] = {};
};

}  // namespace sc
