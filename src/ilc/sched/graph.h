#pragma once
#include "ilc/sched/node.h"

namespace ilc {

// The dependence graph of one block after the other. Edges lead from earlier to later instructions, so the
// order of the nodes is one in which they could issue.
class DependenceGraph {
 public:
  DependenceGraph(CFG* cfg, sc::Arena* arena);

  // Phis, literals, declarations and the end of the block get no nodes.
  void Build(Block* block);
  const sc::Vector<SchedNode*>& nodes() const { return nodes_; }
  // Null: it has none.
  SchedNode* NodeOf(const IRInst* inst) const { return inst ? byId_[inst->id] : nullptr; }
  // Stand for what the block reads of others.
  const sc::Vector<SchedNode*>& inputDefNodes() const { return inputDefNodes_; }

  // The node's result went to another channel than `before`: its readers follow.
  void TransformFlexibleScalar(SchedNode* node, int before);
  // Of an operation that is ready: what it writes to one of its channels is an instruction of its own from
  // now on.
  SchedNode* SplitOff(SchedNode* node, int channel);

  // A new instruction, which has all that it reads, for the node that will read it.
  SchedNode* AddNodeOnFly(IRInst* inst, SchedNode* reader);

  // When the block has its new order: who reads from a register that several instructions write names the one
  // that completed what it wants.
  void NameWriters();

 private:
  struct State {  // of a memory, or of a register of its own kind
    RegType type;
    int32_t number;
    SchedNode* writer;
    uint32_t firstReader;  // in stateReaders_, plus one
  };
  struct StateReader {
    SchedNode* node;
    uint32_t next;
  };

  ChannelSet DefinedBy(const IRInst* inst) const { return defined_[inst->id]; }

  void AddNode(IRInst* inst);
  void BeginWithKills(SchedNode* node);
  SchedNode* FindOrCreateInputDefNode(IRInst* inst);
  bool IsReadElsewhere(const IRInst* inst) const;
  void AddEdge(SchedNode* src, SchedNode* dst, DepType type, int32_t latency, ChannelSet channels = 0);
  void AddRead(SchedNode* node, int input);
  void AddChannelReads(SchedNode* value, SchedNode* node, ChannelSet channels, DepType type);
  void AddQueueOrder(SchedNode* node);
  void AddPartialWrite(SchedNode* node);
  void AddOverwrites(SchedNode* node, IRInst* before);
  bool Join(SchedNode* node, SchedNode* before);
  void ReadState(State& state, SchedNode* node);
  void WriteState(State& state, SchedNode* node);
  State& StateOf(RegType type, int32_t number);

  sc::Arena* const arena_;
  Block* block_ = nullptr;
  sc::Vector<SchedNode*> nodes_;
  sc::Vector<SchedNode*> inputDefNodes_;
  sc::Vector<SchedNode*> byId_;  // by instruction
  sc::Vector<SchedNode*> inputById_;
  sc::Vector<ChannelSet> defined_;  // by instruction: channels that hold something
  sc::Vector<State> states_;
  sc::Vector<StateReader> stateReaders_;
  SchedNode* lastAccess_ = nullptr;  // that puts something into the queue of group memory
  SchedNode* lastTaker_ = nullptr;
  SchedNode* lastRoot_ = nullptr;   // that is seen from outside
  SchedNode* earlyKill_ = nullptr;  // that fetches wait for
};

}  // namespace ilc
