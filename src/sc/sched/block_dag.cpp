// Builds the graph of a block: its nodes, and the edges between them with their latencies.

#include "sc/sched/block_dag.h"

#include <algorithm>

#include "sc/core/bitset.h"
#include "sc/ir/inst_classes.h"
#include "sc/ir/shader_info.h"
#include "sc/target/target_info.h"

namespace sc {

// ---- nodes ----

namespace {

LoadKind GetLoadKind(const SCInst* inst) {
  if (!inst->IsLoad()) return SCLOAD_NONE;
  if (inst->IsScalar()) return SCLOAD_SMEM;
  // A load that accesses neither the data share nor memory gets SCLOAD_NONE, just like an
  // instruction that loads nothing. The data share is asked about first, so it wins if both apply.
  return inst->AccessDataShare() ? SCLOAD_LDS : inst->AccessMemory() ? SCLOAD_VMEM : SCLOAD_NONE;
}

}  // namespace

InstDAGNode::InstDAGNode(SCInst* inst, uint32_t order)
    : inst(inst), dest(inst->Dst()), load(GetLoadKind(inst)), order(order) {}

bool InstDAGNode::WritesSgpr() const {
  // VCC can be written without being among the results, and then only the opcode's flag tells of
  // it. Where the carry-out is an operand, the loop below judges it by its kind like other
  // results.
  if (inst->Info().flags & SCOP_WRITES_VCC && inst->GetCarryOutIndex() < 0) return true;
  for (const SCOperand* dst : inst->Dsts())
    if (dst && dst->IsScalar()) return true;
  return false;
}

// ---- latencies ----

namespace {

bool ReadsScalarOf(const SCInst* inst, const SCInst* def) {
  for (const SCInst::src_desc& src : inst->Srcs())
    if (src.operand->IsScalar() && src.operand->Def() == def) return true;
  return false;
}

bool IsM0(const SCOperand* operand) {
  return operand && (operand->kind == SCREG_MTEMP || operand->kind == SCREG_M_FIX);
}

// Sends something for which M0 has to be ready.
bool SendsWithM0(const SCInst* inst) {
  // Null for instructions of other classes, so the test of `gds` must stay behind the one of
  // `share`.
  const auto* share = inst->As<SCInstDataShare>();
  if (!inst->Is(op::s_sendmsg) && !(share && share->gds)) return false;
  return std::any_of(inst->Srcs().begin(), inst->Srcs().end(),
                     [](const SCInst::src_desc& src) { return IsM0(src.operand); });
}

// Gives 2 in two cases, else 1. A message or GDS access that names M0 waits for the write of M0 on
// targets with that dependency. With forwarding on, a result read as the second of two sources
// also gets 2, while one read only as the first gets 1.
int LatencyOfScalarAlu(const SCInst* from, const SCInst* to, const CompilerBase* compiler) {
  if (compiler->target->SaluM0toGdsOrSendDataDependency() && SendsWithM0(to) &&
      std::any_of(from->Dsts().begin(), from->Dsts().end(), IsM0))
    return 2;
  const bool forwards = compiler->OptFlagIsOn(SCFLAG_SGPR_FORWARDING) && to->IsScalar() && to->IsAlu();
  return forwards && to->NumSrcs() == 2 && to->GetSrcDef(1) == from ? 2 : 1;
}

// The first case that fits decides, so the order of the tests matters. The edge's type plays no
// part: an anti edge between two instructions gets the same latency as a data edge.
int Latency(const InstDAGNode* source, const SCInst* to, const CompilerBase* compiler) {
  const SCInst* from = source->inst;
  // Stands before the test for vector sources because those can write scalar registers, too. It
  // doesn't check that the load reads the register, so the 5 holds for whatever edge joins the
  // two.
  if (to->IsVector() && to->IsLoad() && source->WritesSgpr()) return 5;
  if (from->IsVector()) {
    if (from->IsLoad()) return from->AccessDataShare() ? 5 : from->AccessMemory() ? 80 : 1;
    // Without the interlock, a vector memory access that reads a scalar written by a vector ALU
    // instruction has to keep its distance. Loads were dealt with above, so in effect this is for
    // the other accesses, such as stores.
    const bool mayStall = from->IsAlu() && to->IsVector() && to->AccessMemory() &&
                          !compiler->target->HasScalarValuVmemInterlock();
    return mayStall && ReadsScalarOf(to, from) ? 5 : 1;
  }
  if (!from->IsScalar()) return 1;
  if (from->IsLoad()) return 5;
  return from->IsAlu() ? LatencyOfScalarAlu(from, to, compiler) : 1;
}

}  // namespace

// ---- dependences ----

namespace {

// The last accesses to a register, or to a sort of memory.
struct OperandUseInfo {
  struct Reader {
    InstDAGNode* node;
    Reader* next;
  };
  // Null until something in the block writes it. A value from before the block therefore gives its
  // readers no edge.
  InstDAGNode* lastWriter;
  Reader* readers;  // since the last write
};

class OperandUseInfoTable {
 public:
  explicit OperandUseInfoTable(Arena* arena) : entries_(arena) {}

  // Values in SSA form need no entry, and have none. Of other kinds than registers, all numbers share one.
  // The entry may move with the next call.
  OperandUseInfo* UsageOf(SCRegType kind, uint32_t num) {
    constexpr uint32_t kRegisters = SCOPND_SUBRDESCRIPTOR + 1;
    // Numbered registers lie behind the entries for kinds, scalar and vector ones in turn: number
    // 3 has kRegisters + 6 as a scalar and kRegisters + 7 as a vector register. The two files can
    // thus grow without overlapping.
    if (HasNumbers(kind)) return &entries_[kRegisters + 2 * num + (kind == SCREG_V_FIX)];
    const bool isSpecial = kind >= SCREG_M_FIX && kind <= SCREG_HW;
    return isSpecial || IsMemoryToken(kind) ? &entries_[kind] : nullptr;
  }

  // Calls visit(entry) for each that a part of an operand has.
  template <class Visit>
  void VisitUsages(const SCOperand* operand, uint32_t subLoc, uint32_t size, Visit visit) {
    // Locations and sizes are in bytes, entries in dwords. A part of 8 bytes at subLoc 4 of scalar
    // register 10 visits 11 and 12. A size of 6 is rounded up to two dwords.
    const uint32_t first = static_cast<uint32_t>(operand->num) + subLoc / 4;
    for (uint32_t k = 0; k < (HasNumbers(operand->kind) ? (size + 3) / 4 : 1); ++k)
      if (OperandUseInfo* usage = UsageOf(operand->kind, first + k)) visit(usage);
  }

  // Forgets the readers as well. The new writer already waits for them, so whatever waits for it
  // comes behind them, too.
  static void SetWriter(OperandUseInfo* usage, InstDAGNode* node) { *usage = {node, nullptr}; }
  void AddReader(OperandUseInfo* usage, InstDAGNode* node) {
    using Reader = OperandUseInfo::Reader;
    // Nodes are handled one after the other, so a node that has read this entry before is at the
    // head of the list. Looking there is enough to note it once.
    if (!usage->readers || usage->readers->node != node)
      usage->readers = entries_.arena()->New<Reader>(Reader{node, usage->readers});
  }

 private:
  static bool HasNumbers(SCRegType kind) { return kind == SCREG_S_FIX || kind == SCREG_V_FIX; }

  Vector<OperandUseInfo> entries_;
};

// Gives nodes the edges that lead to them, one node after the other.
class DependenceFinder {
 public:
  DependenceFinder(BlockDAGInfo& dag, Arena* arena) : dag_(dag), usage_(arena) {}

  void Run() {
    // Needs a pass of its own, ahead of the edges. A read of EXEC before its first write must be
    // noted for that write to wait for it, so the flag has to be known from the start.
    for (const SCInst* inst : dag_.block->insts) NoteSpecialRegisters(inst);
    for (uint32_t i = 0; i < dag_.instCount; ++i) {
      node_ = dag_.nodes[i];
      // A phi's inputs belong to the ends of the preceding blocks. With a loop, one may even be
      // defined further down in this block, and an edge from there would lead backwards. Sources
      // go before results, so that an instruction sees the previous writer of a register it also
      // overwrites.
      if (!node_->inst->IsPhi()) ReadSources();
      WriteResults();
    }
  }

 private:
  void NoteSpecialRegisters(const SCInst* inst) {
    for (const SCOperand* dst : inst->Dsts()) writesExec_ |= dst && dst->kind == SCREG_EXEC;
    for (const SCInst::src_desc& src : inst->Srcs()) {
      readsVcc_ |= src.operand->kind == SCREG_VCC;
      readsScc_ |= src.operand->kind == SCREG_SCC;
    }
  }

  void ReadSources() {
    for (const SCInst::src_desc& src : node_->inst->Srcs()) {
      const SCInst* def = src.operand->IsTemp() ? src.operand->Def() : nullptr;
      if (def && def->block == dag_.block && def->phaseData)
        dag_.AddEdge(def->Data<InstDAGNode>(), node_, DAGEdgeInfo::DAG_EDGE_DATA);
      usage_.VisitUsages(src.operand, src.subLoc, src.size,
                         [this](OperandUseInfo* usage) { Read(usage, DAGEdgeInfo::DAG_EDGE_DATA); });
    }
    // Vector instructions depend on EXEC without naming it. If nothing in the block writes it, no
    // order can be broken and the edges are saved.
    if (writesExec_ && node_->inst->IsVector())
      Read(usage_.UsageOf(SCREG_EXEC, 0), DAGEdgeInfo::DAG_EDGE_EXEC);
  }

  void WriteResults() {
    const SCInst* inst = node_->inst;
    for (const SCOperand* dst : inst->Dsts())
      if (dst) usage_.VisitUsages(dst, 0, dst->size, [this](OperandUseInfo* usage) { Write(usage); });

    // Condition codes change without being named. Few blocks read them; in the others nobody minds.
    if (readsVcc_ && inst->WritesVCC()) Write(usage_.UsageOf(SCREG_VCC, 0));
    // Every scalar instruction counts as a writer here, whether or not it changes SCC. In a block
    // that reads SCC, this keeps all of them in their order.
    if (readsScc_ && inst->IsScalar()) Write(usage_.UsageOf(SCREG_SCC, 0));
    // Work-items that meet here may rely on what the others did before, even where no memory is named.
    if (!inst->IsSyncBarrier()) return;
    // As a writer of each kind of memory, the barrier waits for all accesses noted before it, and
    // later ones wait for it.
    for (int32_t memory = SCMEM_LDS; memory < SCMEM_VALIDMASK; ++memory)
      Write(usage_.UsageOf(static_cast<SCRegType>(memory), 0));
  }

  void Read(OperandUseInfo* usage, DAGEdgeInfo::DAGEdgeType type) {
    InstDAGNode* writer = usage->lastWriter;
    // No edge for a read between two kills, but the reader is noted all the same, so a later write
    // still waits for it.
    if (writer && !(writer->inst->IsKill() && node_->inst->IsKill())) dag_.AddEdge(writer, node_, type);
    usage_.AddReader(usage, node_);
  }

  void Write(OperandUseInfo* usage) {
    // With a write W1, reads R1 and R2 and a write W2, W2 gets an output edge from W1 and anti
    // edges from R1 and R2. A third write then needs only the edge from W2. If the node itself is
    // among the readers, AddEdge drops that edge.
    if (usage->lastWriter) dag_.AddEdge(usage->lastWriter, node_, DAGEdgeInfo::DAG_EDGE_OUTPUT);
    for (const OperandUseInfo::Reader* reader = usage->readers; reader; reader = reader->next)
      dag_.AddEdge(reader->node, node_, DAGEdgeInfo::DAG_EDGE_ANTI);
    usage_.SetWriter(usage, node_);
  }

  BlockDAGInfo& dag_;
  OperandUseInfoTable usage_;
  InstDAGNode* node_ = nullptr;  // that gets its edges
  // Special registers that matter in the block.
  bool writesExec_ = false;
  bool readsVcc_ = false;
  bool readsScc_ = false;
};

// The allocator takes what lies in registers at the start to be there from the first instruction on.
// Spilled registers need the base of scratch memory from the start, too.
bool StandsFirst(const SCInst* inst) {
  if (inst == inst->block->cfg->scratchBase) return true;
  return inst->Is(op::phi, op::callrtn, op::sys_input, op::init_opnd, op::init_args, op::init_ret_addr);
}

bool StandsLast(const SCInst* inst) { return inst->IsCF() || inst->Is(op::ret_values, op::term_opnd); }

bool KillsOrExportsPosition(const InstDAGNode* node) {
  const bool isPosition = node->dest && (node->dest->kind == SCEXP_POS || node->dest->kind == SCEXP_SPRITE);
  return node->inst->IsKill() || (node->inst->IsExport() && isPosition);
}

}  // namespace

// ---- the graph ----

BlockDAGInfo::BlockDAGInfo(SCBlock* block, Arena* arena)
    : block(block),
      instCount(block->insts.TraverseAllToCount()),
      nodes(arena->NewArray<InstDAGNode*>(instCount)),
      arena_(arena) {}

BlockDAGInfo::~BlockDAGInfo() {
  // Counts to nextOrder_, not instCount, as entries that AddNode hasn't filled hold no node.
  for (uint32_t i = 0; i < nextOrder_; ++i) nodes[i]->inst->phaseData = nullptr;
}

// Numbers the nodes in three groups: what stands first, the body, and the run of last instructions
// at the end. For phi, add, sys_input, mul, branch the order is phi, sys_input, add, mul, branch,
// with the body from 2 to 4. All nodes must exist before the finder runs, since it reaches them
// through phaseData.
void BlockDAGInfo::Build() {
  SCInst* end = block->insts.Last();
  while (end && StandsLast(end)) end = end->Prev();
  SCInst* behind = end ? end->Next() : block->insts.First();
  for (SCInst* inst = block->insts.First(); inst != behind; inst = inst->Next())
    if (StandsFirst(inst)) AddNode(inst);
  bodyBegin_ = nextOrder_;
  for (SCInst* inst = block->insts.First(); inst != behind; inst = inst->Next())
    if (!StandsFirst(inst)) AddNode(inst);
  bodyEnd_ = nextOrder_;
  for (SCInst* inst = behind; inst; inst = inst->Next()) AddNode(inst);

  DependenceFinder(*this, arena_).Run();
}

void BlockDAGInfo::AddNode(SCInst* inst) {
  inst->phaseData = nodes[nextOrder_] = arena_->New<InstDAGNode>(inst, nextOrder_);
  ++nextOrder_;
}

void BlockDAGInfo::AddEdge(InstDAGNode* from, InstDAGNode* to, DAGEdgeInfo::DAGEdgeType type) {
  if (from == to) return;
  // A source remembers only its latest target. That suffices while edges are made target by
  // target: an add that reads one value twice gets one data edge. Edges of different types between
  // the same two nodes are kept apart.
  if (from->lastTarget != to) {
    from->lastTarget = to;
    from->typesToTarget = 0;
  }
  if (from->typesToTarget >> type & 1) return;
  from->typesToTarget |= 1u << type;
  const int latency = Latency(from, to->inst, block->cfg->compiler);
  auto* edge = arena_->New<DAGEdgeInfo>(DAGEdgeInfo{from, to, nullptr, nullptr, latency, type});
  from->succEdges.Append(edge);
  to->predEdges.Append(edge);
  ++to->numPreds;
}

void BlockDAGInfo::RemoveEdge(DAGEdgeInfo* edge) {
  edge->from->succEdges.Remove(edge);
  edge->to->predEdges.Remove(edge);
  --edge->to->numPreds;
}

// Moves kills and position exports, with all they depend on in the body, ahead of the rest. It
// needs the edges from Build, and must come before Reset, which copies the counts of predecessors.
void BlockDAGInfo::PutExportsFirst() {
  InstOrder wanted(arena_);
  for (uint32_t i = 0; i < instCount; ++i)
    if (KillsOrExportsPosition(nodes[i])) wanted.push_back(nodes[i]);
  if (wanted.empty()) return;
  const SCShaderInfo* shader = block->cfg->compiler->shaderInfo;
  const bool loadsFirst = shader && shader->IsVertexShaderLike();
  BitSet needed(arena_, instCount);
  for (const InstDAGNode* node : wanted) needed.Add(node->order);
  // Backwards, so a node's successors are settled before it and one pass finds indirect needs as
  // well. Take a load, a compare and a kill that reads the compare: the compare is needed, the
  // load isn't.
  for (uint32_t i = bodyEnd_; i-- > bodyBegin_;) {
    InstDAGNode* node = nodes[i];
    const SCInst* inst = node->inst;
    if (loadsFirst && inst->IsVector() && inst->AccessMemory()) needed.Add(i);
    for (const DAGEdgeInfo* edge : node->succEdges)
      if (needed.Has(edge->to->order)) needed.Add(i);
    if (!inst->IsLoad() || !inst->AccessMemory()) continue;
    // A load that isn't needed waits for all the wanted nodes. This makes no cycle, as nothing
    // wanted depends on it. A needed load waits only for kills that were already before it.
    for (InstDAGNode* other : wanted)
      if (!needed.Has(i) || (other->inst->IsKill() && other->order < i))
        AddEdge(other, node, DAGEdgeInfo::DAG_EDGE_ANTI);
  }

  // New edges may lead from a higher number to a lower one; moving the needed nodes forward turns
  // them the right way again. Being stable, it keeps the older edges right within each part. The
  // predicate reads the old numbers, so they may change only afterwards.
  std::stable_partition(nodes + bodyBegin_, nodes + bodyEnd_,
                        [&](const InstDAGNode* node) { return needed.Has(node->order); });
  for (uint32_t i = bodyBegin_; i < bodyEnd_; ++i) nodes[i]->order = i;
}

// ---- measures ----

// No edge leads to a node before the one that it comes from.
void BlockDAGInfo::ComputeWeights() {
  // Successors come later in `nodes`, so their weights are ready. A node without measured edges
  // weighs 1; a load with latency 80 to such a node weighs 81.
  for (uint32_t i = instCount; i-- > 0;) {
    InstDAGNode* node = nodes[i];
    node->weight = 1;
    for (const DAGEdgeInfo* edge : node->succEdges)
      if (edge->IsMeasured()) node->weight = std::max(node->weight, edge->latency + edge->to->weight);
  }
}

// Prepares the graph for another scheduling pass. Edges added or removed later don't reach
// waitsFor.
void BlockDAGInfo::Reset() {
  for (uint32_t i = 0; i < instCount; ++i) {
    nodes[i]->waitsFor = nodes[i]->numPreds;
    nodes[i]->scheduled = false;
  }
}

}  // namespace sc
