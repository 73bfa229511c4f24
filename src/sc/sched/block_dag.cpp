#include "sc/sched/block_dag.h"

#include <algorithm>

#include "sc/core/bitset.h"
#include "sc/emit/shader_info.h"
#include "sc/ir/inst_classes.h"
#include "sc/target/target_info.h"

bool WritesScalar(const SCInst* inst) {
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
  const auto* share = inst->As<SCInstDataShare>();
  if (!inst->Is(op::s_sendmsg) && !(share && share->gds)) return false;
  return std::any_of(inst->Srcs().begin(), inst->Srcs().end(),
                     [](const SCInst::src_desc& src) { return IsM0(src.operand); });
}

int LatencyOfScalarAlu(const SCInst* from, const SCInst* to, const CompilerBase* compiler) {
  if (compiler->target->facts.saluM0toGdsOrSendDataDependency && SendsWithM0(to) &&
      std::any_of(from->Dsts().begin(), from->Dsts().end(), IsM0))
    return 2;
  const bool forwards = compiler->OptFlagIsOn(SCFLAG_SGPR_FORWARDING) && to->IsScalar() && to->IsAlu();
  return forwards && to->NumSrcs() == 2 && to->GetSrcDef(1) == from ? 2 : 1;
}

int Latency(const SCInst* from, const SCInst* to, const CompilerBase* compiler) {
  if (to->IsVector() && to->IsLoad() && WritesScalar(from)) return 5;
  if (from->IsVector()) {
    if (from->IsLoad()) return from->AccessDataShare() ? 5 : from->AccessMemory() ? 80 : 1;
    const bool mayStall = from->IsAlu() && to->IsVector() && to->AccessMemory() &&
                          !compiler->target->facts.scalarValuVmemInterlock;
    return mayStall && ReadsScalarOf(to, from) ? 5 : 1;
  }
  if (!from->IsScalar()) return 1;
  if (from->IsLoad()) return 5;
  return from->IsAlu() ? LatencyOfScalarAlu(from, to, compiler) : 1;
}

// ---- places ----

constexpr uint32_t kNoPlace = UINT32_MAX;

// Accesses to the same place keep their order. Values in SSA form need no place. Of other kinds than
// registers, all numbers share one.
uint32_t PlaceOf(SCRegType kind, int32_t num) {
  constexpr uint32_t kRegisters = SCOPND_SUBRDESCRIPTOR + 1;
  if (kind == SCREG_S_FIX) return kRegisters + 2 * static_cast<uint32_t>(num);
  if (kind == SCREG_V_FIX) return kRegisters + 2 * static_cast<uint32_t>(num) + 1;
  const bool isSpecial = kind >= SCREG_M_FIX && kind <= SCREG_HW;
  return isSpecial || IsMemoryToken(kind) ? static_cast<uint32_t>(kind) : kNoPlace;
}

uint32_t PlacesOf(SCRegType kind, uint32_t dwords) {
  return kind == SCREG_S_FIX || kind == SCREG_V_FIX ? dwords : 1;
}

SCLoadKind GetLoadKind(const SCInst* inst) {
  if (!inst->IsLoad()) return SCLOAD_NONE;
  if (inst->IsScalar()) return SCLOAD_SMEM;
  return inst->AccessDataShare() ? SCLOAD_LDS : inst->AccessMemory() ? SCLOAD_VMEM : SCLOAD_NONE;
}

// ---- the ends of a block ----

// The allocator takes what lies in registers at the start to be there from the first instruction on.
bool StandsFirst(const SCInst* inst) {
  return inst->Is(op::phi, op::callrtn, op::sys_input, op::init_opnd, op::init_args, op::init_ret_addr);
}

bool StandsLast(const SCInst* inst) { return inst->IsCF() || inst->Is(op::ret_values, op::term_opnd); }

}  // namespace

// ---- building ----

SCBlockDAG::SCBlockDAG(SCBlock* block, Arena* arena)
    : block(block),
      arena_(arena),
      nodes_(arena->NewArray<DAGNode*>(block->insts.TraverseAllToCount())),
      accesses_(arena),
      killsAndExports_(arena) {
  NumberNodes();
  for (uint32_t i = 0; i < count_; ++i) FindDependences(nodes_[i]);
}

void SCBlockDAG::Detach() {
  for (uint32_t i = 0; i < count_; ++i) nodes_[i]->inst->phaseData = nullptr;
}

void SCBlockDAG::NumberNodes() {
  SCInst* end = block->insts.Last();
  while (end && StandsLast(end)) end = end->Prev();
  SCInst* behind = end ? end->Next() : block->insts.First();
  for (SCInst* inst = block->insts.First(); inst != behind; inst = inst->Next())
    if (StandsFirst(inst)) AddNode(inst);
  bodyBegin_ = count_;
  for (SCInst* inst = block->insts.First(); inst != behind; inst = inst->Next())
    if (!StandsFirst(inst)) AddNode(inst);
  bodyEnd_ = count_;
  for (SCInst* inst = behind; inst; inst = inst->Next()) AddNode(inst);
}

void SCBlockDAG::AddNode(SCInst* inst) {
  auto* node = arena_->New<DAGNode>();
  node->inst = inst;
  node->order = count_;
  node->load = GetLoadKind(inst);
  nodes_[count_++] = node;
  inst->phaseData = node;
  NoteSpecialRegisters(inst);
}

void SCBlockDAG::NoteSpecialRegisters(const SCInst* inst) {
  for (const SCOperand* dst : inst->Dsts()) writesExec_ |= dst && dst->kind == SCREG_EXEC;
  for (const SCInst::src_desc& src : inst->Srcs()) {
    readsVcc_ |= src.operand->kind == SCREG_VCC;
    readsScc_ |= src.operand->kind == SCREG_SCC;
  }
}

// The nodes before this one have their edges.
void SCBlockDAG::FindDependences(DAGNode* node) {
  const SCInst* inst = node->inst;
  for (const SCInst::src_desc& src : inst->Srcs()) {
    if (inst->IsPhi()) break;
    const SCOperand* operand = src.operand;
    if (operand->IsTemp()) {
      SCInst* def = operand->Def();
      if (def && def->block == block && def->phaseData) AddEdge(def->Data<DAGNode>(), node, DAG_EDGE_DATA);
      continue;
    }
    const uint32_t first = PlaceOf(operand->kind, operand->num + src.subLoc / 4);
    if (first == kNoPlace) continue;
    for (uint32_t k = 0; k < PlacesOf(operand->kind, (src.size + 3u) / 4); ++k) Read(node, first + 2 * k);
  }
  if (writesExec_ && inst->IsVector()) Read(node, SCREG_EXEC, DAG_EDGE_EXEC);

  for (const SCOperand* dst : inst->Dsts()) {
    const uint32_t first = dst ? PlaceOf(dst->kind, dst->num) : kNoPlace;
    if (first == kNoPlace) continue;
    for (uint32_t k = 0; k < PlacesOf(dst->kind, dst->DwordSize()); ++k) Write(node, first + 2 * k);
  }
  WriteAside(node);
  if (inst->IsKill() || (inst->IsExport() && inst->Dst() &&
                         (inst->Dst()->kind == SCEXP_POS || inst->Dst()->kind == SCEXP_SPRITE)))
    killsAndExports_.push_back(node);
}

void SCBlockDAG::Read(DAGNode* node, uint32_t place, DAGEdgeType type) {
  Access& access = accesses_[place];
  if (access.writer && !(access.writer->inst->IsKill() && node->inst->IsKill()))
    AddEdge(access.writer, node, type);
  if (!access.readers || access.readers->node != node)
    access.readers = arena_->New<Reader>(Reader{node, access.readers});
}

void SCBlockDAG::Write(DAGNode* node, uint32_t place) {
  Access& access = accesses_[place];
  if (access.writer) AddEdge(access.writer, node, DAG_EDGE_OUTPUT);
  for (const Reader* reader = access.readers; reader; reader = reader->next)
    AddEdge(reader->node, node, DAG_EDGE_ANTI);
  access = {node, nullptr};
}

// What an instruction changes without saying so. Few blocks read condition codes; in the others, nobody minds
// who writes them.
void SCBlockDAG::WriteAside(DAGNode* node) {
  const SCInst* inst = node->inst;
  if (readsVcc_ && inst->WritesVCC()) Write(node, SCREG_VCC);
  if (readsScc_ && inst->IsScalar()) Write(node, SCREG_SCC);
  // Work-items that meet here may rely on what the others did before, even where no memory is named.
  if (!inst->IsSyncBarrier()) return;
  for (uint32_t memory = SCMEM_LDS; memory < SCMEM_VALIDMASK; ++memory) Write(node, memory);
}

void SCBlockDAG::AddEdge(DAGNode* from, DAGNode* to, DAGEdgeType type) {
  if (from == to) return;
  if (from->lastTarget != to) {
    from->lastTarget = to;
    from->typesToTarget = 0;
  }
  if (from->typesToTarget >> type & 1) return;
  from->typesToTarget |= 1u << type;
  const int latency = Latency(from->inst, to->inst, block->cfg->compiler);
  auto* edge = arena_->New<DAGEdge>(DAGEdge{from, to, nullptr, nullptr, latency, type});
  (from->lastSucc ? from->lastSucc->nextSucc : from->succs) = edge;
  (to->lastPred ? to->lastPred->nextPred : to->preds) = edge;
  from->lastSucc = edge;
  to->lastPred = edge;
  ++to->predCount;
}

void SCBlockDAG::RemoveEdge(DAGEdge* edge) {
  const auto unlink = [edge](DAGEdge*& first, DAGEdge*& last, DAGEdge* DAGEdge::*next) {
    DAGEdge* before = nullptr;
    for (DAGEdge* it = first; it != edge; it = it->*next) before = it;
    (before ? before->*next : first) = edge->*next;
    if (last == edge) last = before;
  };
  unlink(edge->from->succs, edge->from->lastSucc, &DAGEdge::nextSucc);
  unlink(edge->to->preds, edge->to->lastPred, &DAGEdge::nextPred);
  --edge->to->predCount;
}

void SCBlockDAG::PutExportsFirst() {
  if (killsAndExports_.empty()) return;
  const SCShaderInfo* shader = block->cfg->compiler->shaderInfo;
  const bool loadsFirst = shader && shader->IsVertexShaderLike();
  BitSet needed(arena_, count_);
  for (const DAGNode* node : killsAndExports_) needed.Add(node->order);
  for (uint32_t i = bodyEnd_; i-- > bodyBegin_;) {
    DAGNode* node = nodes_[i];
    const SCInst* inst = node->inst;
    if (loadsFirst && inst->IsVector() && inst->AccessMemory()) needed.Add(i);
    for (const DAGEdge* edge = node->succs; edge; edge = edge->nextSucc)
      if (needed.Has(edge->to->order)) needed.Add(i);
    if (!inst->IsLoad() || !inst->AccessMemory()) continue;
    for (DAGNode* other : killsAndExports_)
      if (!needed.Has(i) || (other->inst->IsKill() && other->order < i)) AddEdge(other, node, DAG_EDGE_ANTI);
  }

  Vector<DAGNode*> ordered(arena_, count_);
  for (bool wanted : {true, false})
    for (uint32_t i = bodyBegin_; i < bodyEnd_; ++i)
      if (needed.Has(i) == wanted) ordered.push_back(nodes_[i]);
  for (uint32_t i = 0; i < ordered.size(); ++i) {
    nodes_[bodyBegin_ + i] = ordered[i];
    ordered[i]->order = bodyBegin_ + i;
  }
}

// ---- measures ----

// No edge leads to a node before the one that it comes from.
void SCBlockDAG::ComputeWeights() {
  for (uint32_t i = count_; i-- > 0;) {
    DAGNode* node = nodes_[i];
    node->weight = 1;
    for (const DAGEdge* edge = node->succs; edge; edge = edge->nextSucc)
      if (edge->type != DAG_EDGE_EXEC)
        node->weight = std::max(node->weight, edge->latency + edge->to->weight);
  }
}

void SCBlockDAG::ForgetPlaces() {
  for (uint32_t i = 0; i < count_; ++i) {
    nodes_[i]->waitsFor = nodes_[i]->predCount;
    nodes_[i]->placed = false;
  }
}
