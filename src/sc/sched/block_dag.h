#pragma once
#include "sc/ir/cfg.h"

// Which instructions of a block have to stay in which order, and how long one waits for another.

// Why an instruction has to stay behind another.
enum DAGEdgeType : uint8_t {
  DAG_EDGE_DATA,     // it reads what the other wrote
  DAG_EDGE_EXEC,     // it's a vector instruction, and the other changed the active lanes
  DAG_EDGE_ANTI,     // it overwrites what the other read
  DAG_EDGE_OUTPUT,   // it overwrites what the other wrote
  DAG_EDGE_LINEAGE,  // it takes over the register that the other still reads, see min_reg_sequence.cpp
};

struct DAGNode;

struct DAGEdge {
  DAGNode* from;
  DAGNode* to;
  DAGEdge* nextSucc;  // the next edge from the same node
  DAGEdge* nextPred;  // the next edge to the same node
  int latency;        // cycles until the wait is over
  DAGEdgeType type;
};

// Loads, by the memory that they read.
enum SCLoadKind : int8_t { SCLOAD_NONE = -1, SCLOAD_VMEM, SCLOAD_LDS, SCLOAD_SMEM, SCLOAD_KINDS };

struct DAGNode : SCInstPhaseData {
  SCInst* inst;
  uint32_t order;  // its number in the graph
  SCLoadKind load;
  DAGEdge* succs;
  DAGEdge* preds;
  uint32_t predCount;
  int weight;  // cycles that the longest way from here to the end takes

  // While an order is being built.
  uint32_t waitsFor;  // edges from nodes without a place
  int issueCycle;
  bool placed;

  // While the graph is being built.
  DAGEdge* lastSucc;
  DAGEdge* lastPred;
  const DAGNode* lastTarget;  // whom the latest edges lead to, and
  uint32_t typesToTarget;     // a bit for the type of each
};

class SCBlockDAG {
 public:
  SCBlockDAG(SCBlock* block, Arena* arena);
  // Instructions forget their nodes.
  void Detach();

  SCBlock* const block;

  uint32_t size() const { return count_; }
  DAGNode& operator[](uint32_t order) const { return *nodes_[order]; }

  // Phis and what is there when the program or a function begins come first, in their order. What ends the
  // block comes last. Neither needs edges for that; the nodes between them may change places.
  uint32_t BodyBegin() const { return bodyBegin_; }
  uint32_t BodyEnd() const { return bodyEnd_; }
  bool IsInBody(const DAGNode* node) const { return node->order >= bodyBegin_ && node->order < bodyEnd_; }

  // Does nothing when the edge joins a node with itself. Edges to one node have to be added one after the
  // other, or else some may be there twice.
  void AddEdge(DAGNode* from, DAGNode* to, DAGEdgeType type);
  void RemoveEdge(DAGEdge* edge);

  // Positions are wanted early, and pixels that are killed should load nothing. So what these need gets the
  // lowest numbers, and loads for other things wait until they are done.
  void PutExportsFirst();

  void ComputeWeights();
  // Before an order is built.
  void ForgetPlaces();

 private:
  struct Reader {
    DAGNode* node;
    Reader* next;
  };
  struct Access {
    DAGNode* writer;
    Reader* readers;  // since the last write
  };

  void NumberNodes();
  void AddNode(SCInst* inst);
  void NoteSpecialRegisters(const SCInst* inst);
  void FindDependences(DAGNode* node);
  void Read(DAGNode* node, uint32_t place, DAGEdgeType type = DAG_EDGE_DATA);
  void Write(DAGNode* node, uint32_t place);
  void WriteAside(DAGNode* node);

  Arena* arena_;
  DAGNode** nodes_;
  uint32_t count_ = 0;
  uint32_t bodyBegin_ = 0;
  uint32_t bodyEnd_ = 0;
  Vector<Access> accesses_;  // by place: a register, or a sort of memory
  // Special registers that matter here.
  bool writesExec_ = false;
  bool readsVcc_ = false;
  bool readsScc_ = false;
  Vector<DAGNode*> killsAndExports_;
};

// Writes a scalar register or a condition code.
bool WritesScalar(const SCInst* inst);

// Built in: block_dag.cpp
