#pragma once
#include "ilc/groups/clause.h"
#include "ilc/ir/cfg.h"

namespace ilc {

// The dependences between the instructions of a block, from which the scheduler finds their order.

struct SchedNode;

using ChannelSet = uint8_t;  // bit 0: x

enum class DepType : uint8_t {
  DepFlow,   // the later one reads what the earlier one wrote
  DepOrder,  // both change a state
  DepAnti    // it overwrites what the earlier one reads. They may issue together.
};

struct DepEdge {
  SchedNode* src;
  SchedNode* dst;
  DepType type;
  ChannelSet channels;  // of the value that is read
  int32_t latency;      // cycles from the issue of the one to that of the other
  DepEdge* nextSucc;
  DepEdge* nextPred;
};

// Results that write different channels of one register, in any order. Each but the first keeps what the ones
// before it wrote.
struct PartialWriteGroup {
  static constexpr int kMostMembers = 4;

  SchedNode* members[kMostMembers] = {};
  int count = 0;
  ChannelSet written = 0;
};

struct SchedPriority {
  int32_t fetchLevel = 0;  // fetches and instructions of the control flow between it and the block's end
  int32_t height = 1;      // cycles of the longest path to there
  int32_t regsFreed = 0;   // channels that it reads last, beyond those that it writes
};

struct SchedNode {
  SchedNode(IRInst* inst, int32_t id) : inst(inst), id(id), kind(KindOf(inst)) {}

  IRInst* const inst;
  const int32_t id;  // its place in the program's order; -1: it stands for a value from another block
  const ClauseKind kind;
  SchedPriority priority;

  int32_t pendingPreds = 0;
  bool isAvailable = false;  // it stands in a list
  int32_t readyCycle = 0;
  int32_t issueCycle = -1;
  int32_t triedCycle = -1;  // it didn't fit
  int32_t gprNeed = 0;      // channels that it would take more than free ...
  int32_t needCycle = -1;   // ... in this cycle

  DepEdge* succs = nullptr;
  DepEdge* preds = nullptr;
  PartialWriteGroup* pwGroup = nullptr;  // null: it shares its register with nobody
  int32_t usesLeft[4] = {};              // readers that haven't issued, by channel
  bool isGlobal = false;                 // others than the block's nodes read it
  bool altForm = false;                  // its result may go to another channel
  // What left something for it that a clause's end would lose: an access to group memory, whose result it
  // takes from the queue, or the move that loaded the index of its array.
  SchedNode* access = nullptr;
  int32_t takers = 0;  // for which it left something itself
  int32_t depth = 0;   // cycles from the block's start, or very many: it waits for a fetch

  bool IsAlu() const { return kind == ClauseKind::Alu; }
  bool LeavesSomething() const { return FillsQueue(inst) || inst->Is(Attr::MoveToAddress); }
  bool IsIssued() const { return issueCycle >= 0; }
};

}  // namespace ilc
