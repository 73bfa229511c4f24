#pragma once
#include "sc/sched/block_dag.h"

// How many registers values hold while instructions are put in order. Only an estimate: blocks are taken in
// their layout, as if the program ran straight through them.
namespace sc {

// A value in registers, hung on its operand.
struct SCOperandUsage : SCOpndPhaseData {
  uint32_t committed_uses;  // that still come, behind the blocks that are done
  uint32_t uses_left;       // the same, in the order that is being built
  bool live;                // counted as holding registers
  bool dead;                // counted as having left them
  bool committed_dead;      // before this block
  SCLoadKind inFlight;
};

// Gives the usage to all register operands, and takes it away again.
void build_operand_usage_count(const SCCFG* cfg);
void ForgetOperandUses(const SCCFG* cfg);

struct SCLiveRegisters {
  int live_sgprs = 0;
  int live_vgprs = 0;
  int peak_sgprs = 0;
  int peak_vgprs = 0;
};

// Follows an order of a block's instructions.
class SCPressureTracker {
 public:
  SCPressureTracker(const SCBlockDAGInfo& dag, const SCLiveRegisters& before) : dag_(dag), before_(before) {}

  void Restart();
  // Counts the registers that the next instruction takes and leaves.
  void get_register_usage_counts(const SCInstDAGNode* node);
  // The last order stands for the block: what it read is read.
  void Finish();

  const SCLiveRegisters& live() const { return live_; }
  // Registers that wait for loads of a kind.
  uint32_t InFlight(int kind) const { return inFlight_[kind]; }

 private:
  template <class Visit>
  void VisitSources(Visit visit) const;

  const SCBlockDAGInfo& dag_;
  const SCLiveRegisters before_;
  SCLiveRegisters live_;
  uint32_t inFlight_[SCLOAD_KINDS] = {};
};

}  // namespace sc
