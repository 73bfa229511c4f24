#pragma once
#include "sc/ir/cfg.h"

// Which instructions of a block have to stay in which order, and how long one waits for another.
namespace sc {

struct InstDAGNode;

struct DAGEdgeInfo {
  // Why an instruction has to stay behind another.
  enum DAGEdgeType : uint8_t {
    DAG_EDGE_DATA = 1,  // it reads what the other wrote
    DAG_EDGE_EXEC,      // it's a vector instruction, and the other changed the active lanes
    DAG_EDGE_ANTI,      // it overwrites what the other read
    DAG_EDGE_OUTPUT,    // it overwrites what the other wrote
    DAG_EDGE_LINEAGE,   // it takes over the register that the other still reads, see min_reg_sequence.cpp
  };

  // True if the edge counts in weights and heights.
  bool IsMeasured() const { return type != DAG_EDGE_EXEC; }
  bool CarriesValue() const { return type == DAG_EDGE_DATA || type == DAG_EDGE_OUTPUT; }
  bool JoinsLineages() const { return type == DAG_EDGE_LINEAGE; }

  InstDAGNode* from;
  InstDAGNode* to;
  DAGEdgeInfo* nextSucc;  // the next edge from the same node
  DAGEdgeInfo* nextPred;  // the next edge to the same node
  int latency;            // cycles until the wait is over
  DAGEdgeType type;
};

// The edges from a node, or to it, in the order in which they were made. They are linked by `Next`.
template <DAGEdgeInfo* DAGEdgeInfo::*Next>
class DAGEdgeList {
 public:
  struct Iterator {
    DAGEdgeInfo* edge;
    DAGEdgeInfo* operator*() const { return edge; }
    void operator++() { edge = edge->*Next; }
    bool operator!=(const Iterator& other) const { return edge != other.edge; }
  };
  Iterator begin() const { return {first_}; }
  Iterator end() const { return {nullptr}; }

  void Append(DAGEdgeInfo* edge) {
    (last_ ? last_->*Next : first_) = edge;
    last_ = edge;
  }
  void Remove(DAGEdgeInfo* edge) {
    DAGEdgeInfo* before = nullptr;
    for (DAGEdgeInfo* other = first_; other != edge; other = other->*Next) before = other;
    (before ? before->*Next : first_) = edge->*Next;
    if (last_ == edge) last_ = before;
  }

 private:
  DAGEdgeInfo* first_ = nullptr;
  DAGEdgeInfo* last_ = nullptr;
};

// Loads, by the memory that they read.
enum LoadKind : int8_t { SCLOAD_NONE = -1, SCLOAD_VMEM, SCLOAD_LDS, SCLOAD_SMEM, SCLOAD_KINDS };

struct InstDAGNode : SCInstPhaseData {
  InstDAGNode(SCInst* inst, uint32_t order);

  // Writes a scalar register or a condition code.
  bool WritesSgpr() const;
  bool IsReady() const { return waitsFor == 0; }

  SCInst* const inst;
  const SCOperand* const dest;  // the first result, or null
  const LoadKind load;
  uint32_t order;  // its number in the graph
  DAGEdgeList<&DAGEdgeInfo::nextSucc> succEdges;
  DAGEdgeList<&DAGEdgeInfo::nextPred> predEdges;
  uint32_t numPreds = 0;
  int weight = -1;  // cycles of the longest path from here to the end

  // While an order is being built.
  uint32_t waitsFor = 0;  // edges from nodes without a place
  int issueCycle = 0;
  bool scheduled = false;

  // While the graph is being built.
  const InstDAGNode* lastTarget = nullptr;  // whom the latest edges lead to, and
  uint32_t typesToTarget = 0;               // a bit for the type of each
};

using InstOrder = Vector<InstDAGNode*>;

// The graph of one block. While it exists, each instruction has its node as phase data.
class BlockDAGInfo {
 public:
  BlockDAGInfo(SCBlock* block, Arena* arena);
  ~BlockDAGInfo();
  BlockDAGInfo(const BlockDAGInfo&) = delete;
  BlockDAGInfo& operator=(const BlockDAGInfo&) = delete;

  // Makes nodes and edges.
  void Build();
  // Positions are wanted early, and pixels that are killed should load nothing. So what these need gets the
  // lowest numbers, and loads for other things wait until they are done.
  void PutExportsFirst();

  // Does nothing when the edge joins a node with itself. Edges to one node have to be added one after the
  // other, or else some may be there twice.
  void AddEdge(InstDAGNode* from, InstDAGNode* to, DAGEdgeInfo::DAGEdgeType type);
  void RemoveEdge(DAGEdgeInfo* edge);

  void ComputeWeights();
  // Before an order is built.
  void Reset();

  // Phis and what is there when the program or a function begins come first, in their order. What ends the
  // block comes last. Neither needs edges for that; the nodes between them may change places.
  uint32_t BodyBegin() const { return bodyBegin_; }
  uint32_t BodyEnd() const { return bodyEnd_; }
  bool IsInBody(const InstDAGNode* node) const { return node->order >= bodyBegin_ && node->order < bodyEnd_; }

  SCBlock* const block;
  const uint32_t instCount;
  InstDAGNode** const nodes;  // by their order

 private:
  void AddNode(SCInst* inst);

  Arena* arena_;
  uint32_t nextOrder_ = 0;
  uint32_t bodyBegin_ = 0;
  uint32_t bodyEnd_ = 0;
};

}  // namespace sc
