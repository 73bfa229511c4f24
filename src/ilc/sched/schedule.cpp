// A list scheduler: cycle after cycle it fills a group with the most urgent instructions of those that wait
// for nothing. Fetches and memory accesses come in runs, as each change between them and the ALU ends a
// clause.
#include "ilc/sched/schedule.h"

#include <algorithm>
#include <utility>

#include "ilc/ir/give_up.h"
#include "ilc/ir/straight_paths.h"
#include "ilc/sched/channels.h"
#include "ilc/sched/few_values.h"
#include "ilc/sched/graph.h"
#include "ilc/sched/indexed_constants.h"
#include "ilc/sched/metrics.h"
#include "ilc/sched/operands.h"
#include "ilc/sched/paired_reads.h"
#include "ilc/sched/places.h"
#include "ilc/sched/plain.h"
#include "ilc/sched/products.h"
#include "ilc/sched/spread_channels.h"

namespace ilc {
namespace {

constexpr int32_t kManyRegisters = 32;  // in which values find the channels that groups want

// What the clause that is being filled can still take.
//
// Groups from an access to group memory up to the one that takes its result stand in one clause, and the
// allocator puts nothing between them. So they are few, and want little. The same holds for the address
// register, which serves one array at a time.
class OpenClause {
 public:
  OpenClause(const CFG* cfg, const RegisterFile& file)
      : cfg_(cfg), mostOperations_(std::max(1, file.temps / 8)), all_(cfg), bound_(cfg) {}

  bool HoldsSomething() const { return inFlight_ > 0; }

  bool Takes(const SchedNode* node) const {
    constexpr int kMostInFlight = 4, kMostWords = 48;
    if (node->access) return true;
    const bool takesAddress = node->inst->Is(Attr::MoveToAddress) || node->inst->op() == IrSetCFIndex;
    const bool endsClause = node->inst->Is(Attr::Kill);
    if (HoldsSomething() && (operations_ >= mostOperations_ || words_ >= kMostWords || takesAddress ||
                             endsClause || (node->LeavesSomething() && inFlight_ == kMostInFlight)))
      return false;
    return !ReadsConstants(node->inst) ||
           (Clause(all_).AddConstants(node->inst) && Clause(bound_).AddConstants(node->inst));
  }

  void Add(SchedNode* node) {
    constexpr int kCopy = 2;  // of what a result keeps
    if (SlotNeedOf(node->inst) == SlotNeed::None) return;
    if (ReadsConstants(node->inst)) {
      all_.AddConstants(node->inst);
      bound_.AddConstants(node->inst);
    }
    const bool isLastTaker = node->access && --node->access->takers == 0;
    inFlight_ += node->LeavesSomething() - isLastTaker;
    if (!node->access) ++operations_;
    words_ += __builtin_popcount(SlotsOf(node->inst)) + (node->inst->HasPWInput() ? kCopy : 0);
  }

  void Append(Group group) {
    isNew_ = false;
    if (!all_.Add(group)) {
      all_ = Clause(cfg_);
      all_.Add(group);
    }
    constexpr int kLiterals = 2;
    words_ += kLiterals;
    if (HoldsSomething()) return;
    operations_ = words_ = 0;
    bound_ = Clause(cfg_);
  }

  // False: it has just begun.
  bool Begin() {
    all_ = Clause(cfg_);
    return !std::exchange(isNew_, true);
  }

 private:
  static bool ReadsConstants(const IRInst* inst) {
    for (int i = 1; i <= inst->OperationInputs(); ++i) {
      const IRInst* def = inst->GetParm(i);
      if (def && (def->destType == Regkc || def->destType == Regkc_al)) return true;
    }
    return false;
  }

  const CFG* const cfg_;
  const int mostOperations_;
  Clause all_;
  bool isNew_ = true;
  Clause bound_;  // only the groups that can't be parted
  int inFlight_ = 0;
  int operations_ = 0;  // of those groups
  int words_ = 0;
};

class Scheduler {
 public:
  Scheduler(CFG* cfg, const RegisterFile& file)
      : cfg_(cfg),
        file_(file),
        arena_(&cfg->compiler->passArena),
        graph_(cfg, arena_),
        clause_(cfg, file),
        aluReadyList_(arena_),
        fetchReadyList_(arena_),
        heldList_(arena_),
        members_(arena_),
        foldsPops_(cfg->compiler->OptFlagIsOn(sc::SCFLAG_FOLD_QUEUE)),
        splitsProducts_(cfg->compiler->OptFlagIsOn(sc::SCFLAG_SPLIT_PRODUCTS)) {}

  void Run() {
    for (Block* block : cfg_->blocks) ScheduleBlock(block);
  }

 private:
  void ScheduleBlock(Block* block) {
    block_ = block;
    for (IRInst* inst : block->insts) inst->Mark(InstGrouped | InstYield | InstTransSlot, false);
    graph_.Build(block);
    const sc::Vector<SchedNode*>& nodes = graph_.nodes();
    if (nodes.empty()) return;
    ComputeNumbers();
    open_.BeginClause();
    clause_.Begin();
    curCycle_ = aluModeStart_ = fetchRunStart_ = 0;
    fetchKind_ = ClauseKind::None;
    issued_ = oldest_ = horizon_ = 0;
    std::fill(live_, live_ + 4, 0);
    for (const SchedNode* node : graph_.inputDefNodes())
      for (int c = 0; c < 4; ++c) live_[c] += node->usesLeft[c] > 0;
    fetchMode_ = false;
    MoveHorizon();
    fetchMode_ = !fetchReadyList_.empty();
    while (issued_ < nodes.size()) ScheduleParallelGroup();
    totalCycles_ += curCycle_;
    graph_.NameWriters();
  }

  // ---- priorities ----

  static bool IsFetch(const SchedNode* node) {
    return !node->IsAlu() && SlotNeedOf(node->inst) != SlotNeed::None;
  }

  void ComputeNumbers() {
    const sc::Vector<SchedNode*>& nodes = graph_.nodes();
    constexpr int kLevels = 4;
    int atLevel[kLevels] = {};
    std::fill(written_, written_ + 4, 0);
    BlockFigures figures;
    SlotUse use;
    figures.hasTrans = use.hasTrans = cfg_->chip->facts.groups.hasTransUnit;
    for (uint32_t i = nodes.size(); i-- > 0;) {
      SchedNode* node = nodes[i];
      SchedPriority& priority = node->priority;
      for (const DepEdge* edge = node->succs; edge; edge = edge->nextSucc) {
        const SchedPriority& next = edge->dst->priority;
        priority.height = std::max(priority.height, next.height + edge->latency);
        const bool isStep = IsFetch(edge->dst) && node->kind != ClauseKind::None;
        priority.fetchLevel = std::max(priority.fetchLevel, next.fetchLevel + isStep);
      }
      if (IsFetch(node)) {
        ++(node->inst->Is(InstExport) ? totalExports_ : figures.fetches);
        if (priority.fetchLevel < kLevels) ++atLevel[priority.fetchLevel];
      }
      PreBalanceWrittenChannel(node);
      use.Add(node->inst);
      figures.longestPath = std::max(figures.longestPath, priority.height);
    }
    for (const SchedNode* node : graph_.inputDefNodes()) figures.inputs += node->inst->Is(InstPreNamed);
    figures.widest = *std::max_element(atLevel, atLevel + kLevels);
    figures.resourceHeight = use.ComputeResourceHeight();
    resourceBound_ = figures.resourceHeight >= figures.longestPath;
    totalFetches_ += figures.fetches;
    holdsExports_ = cfg_->shaderType == ShaderType::Pixel &&
                    LikelyExportBound(figures.resourceHeight + totalCycles_, totalFetches_, totalExports_);
    regCutoffMode_ = cfg_->compiler->OptFlagIsOn(sc::SCFLAG_SAVE_REGISTERS) ||
                     LikelyHighRegisterPressure(figures, cfg_->shaderType, file_.temps);
  }

  // Results in different channels can issue together and share a register.
  void PreBalanceWrittenChannel(SchedNode* node) {
    node->altForm = !node->pwGroup && cfg_->compiler->OptFlagIsOn(sc::SCFLAG_FREE_CHANNELS) &&
                    InstHasAlternativeForm(node->inst);
    if (node->altForm) {
      const int own =
          MoveWrite(node->inst, static_cast<int>(std::min_element(written_, written_ + 4) - written_));
      graph_.TransformFlexibleScalar(node, own);
    }
    // An access takes slot x, whatever it writes.
    written_[0] += file_.temps >= kManyRegisters && SlotNeedOf(node->inst) == SlotNeed::First;
    if (!RegTypeIsGpr(node->inst->destType)) return;
    for (int c = 0; c < 4; ++c) written_[c] += node->inst->mask[c] != kMasked;
  }

  // How many more channels hold something behind it.
  static int32_t EstimateGPRNeed(const SchedNode* node) {
    int32_t need = 0;
    for (const DepEdge* edge = node->preds; edge; edge = edge->nextPred)
      for (int c = 0; c < 4; ++c)
        need -= edge->type == DepType::DepFlow && edge->channels >> c & 1 && !edge->src->isGlobal &&
                edge->src->usesLeft[c] == 1;
    if (RegTypeIsGpr(node->inst->destType))
      for (int c = 0; c < 4; ++c) need += node->inst->mask[c] != kMasked;
    return need;
  }

  bool ComesBefore(const SchedNode* a, const SchedNode* b) const {
    const SchedPriority &p = a->priority, &q = b->priority;
    // While something waits for them, little else may issue.
    if (!a->access != !b->access) return a->access;
    if (!regCutoffMode_) {
      if (resourceBound_ && p.fetchLevel != q.fetchLevel) return p.fetchLevel > q.fetchLevel;
      if (p.height != q.height) return p.height > q.height;
      if (p.fetchLevel != q.fetchLevel) return p.fetchLevel > q.fetchLevel;
    }
    if (p.regsFreed != q.regsFreed) return p.regsFreed > q.regsFreed;
    return a->id < b->id;
  }

  // ---- ready lists ----

  // How far behind each other instructions may issue when registers are scarce.
  int32_t LookAhead() const {
    constexpr uint32_t kNear = 60, kMost = 1 << 16;
    const uint32_t wanted = cfg_->chip->client->minRegLookAheadLimit;
    return static_cast<int32_t>(wanted ? std::min(wanted, kMost) : kNear);
  }

  // Only instructions near the oldest one that is left may issue. That keeps the lists short, and registers
  // free.
  void MoveHorizon() {
    constexpr int32_t kFar = 512;
    const sc::Vector<SchedNode*>& nodes = graph_.nodes();
    while (oldest_ < nodes.size() && nodes[oldest_]->IsIssued()) ++oldest_;
    const uint32_t end =
        std::min(nodes.size(), oldest_ + static_cast<uint32_t>(regCutoffMode_ ? LookAhead() : kFar));
    while (horizon_ < end) {
      SchedNode* node = nodes[horizon_++];
      if (node->pendingPreds == 0 && !node->IsIssued() && !node->isAvailable) DispatchAvailableNode(node);
    }
  }

  void DispatchAvailableNode(SchedNode* node) {
    // What an access left must be taken, wherever that stands.
    if (static_cast<uint32_t>(node->id) >= horizon_ && !node->access) return;
    if (SlotNeedOf(node->inst) == SlotNeed::None && node->readyCycle <= curCycle_)
      return ScheduleInst(node, Placement());
    if (holdsExports_ && node->inst->Is(InstExport)) return heldList_.push_back(node);
    node->isAvailable = true;
    node->priority.regsFreed = std::max(0, -EstimateGPRNeed(node));
    sc::Vector<SchedNode*>& list = IsFetch(node) ? fetchReadyList_ : aluReadyList_;
    const auto place =
        std::upper_bound(list.begin(), list.end(), node,
                         [this](const SchedNode* a, const SchedNode* b) { return ComesBefore(a, b); });
    list.InsertAt(static_cast<uint32_t>(place - list.begin()), node);
  }

  // What a fetch brings is there when its clause has ended.
  bool IsInstReady(const SchedNode* node) const {
    if (node->readyCycle > curCycle_) return false;
    if (node->kind != fetchKind_ || node->kind == ClauseKind::None) return true;
    for (const DepEdge* edge = node->preds; edge; edge = edge->nextPred)
      if (edge->src->kind == fetchKind_ && edge->src->issueCycle >= fetchRunStart_) return false;
    return true;
  }

  // ---- registers ----

  // Whether so many values live that more of them might find no register, or leave too few for other waves.
  bool IsTight() const {
    constexpr int32_t kMost = 24;
    return *std::max_element(live_, live_ + 4) >= std::min(kMost, file_.temps * 3 / 4);
  }

  // Whether `a` needs fewer registers, or as many and comes first in the program.
  bool IsMoreFrugal(SchedNode* a, SchedNode* b) const {
    const int32_t p = NeedOf(a), q = NeedOf(b);
    return p != q ? p < q : a->id < b->id;
  }
  int32_t NeedOf(SchedNode* node) const {
    if (std::exchange(node->needCycle, curCycle_) != curCycle_)
      node->gprNeed = std::max(0, EstimateGPRNeed(node));
    return node->gprNeed;
  }

  // The most urgent one that could issue now and wasn't tried yet. All before the place `from` were; it moves
  // on.
  SchedNode* SelectFromReadyList(const sc::Vector<SchedNode*>& list, uint32_t* from) const {
    constexpr int kMostCompared = 64;
    const bool isTight = IsTight();
    SchedNode* best = nullptr;
    int left = kMostCompared;
    for (uint32_t i = isTight ? 0 : *from; i < list.size() && left > 0; ++i) {
      SchedNode* node = list[i];
      if (node->triedCycle == curCycle_ || !IsInstReady(node)) continue;
      if (!isTight || node->access) {
        *from = i + 1;
        return node;
      }
      if (!best || IsMoreFrugal(node, best)) best = node;
      --left;
    }
    return best;
  }
  SchedNode* SelectFromReadyList(const sc::Vector<SchedNode*>& list) const {
    uint32_t from = 0;
    return SelectFromReadyList(list, &from);
  }

  // ---- cycles ----

  void ScheduleParallelGroup() {
    const uint32_t before = issued_;
    PickWhichReadyListNext();
    fetchMode_ ? FillWithFetch() : FillWithOperations();
    AppendGroupToBlock();
    MoveHorizon();
    if (issued_ == before) WaitForNext();
    ++curCycle_;
  }

  void PickWhichReadyListNext() {
    constexpr int32_t kShortRun = 8;
    if (clause_.HoldsSomething()) return;
    SchedNode *fetch = SelectFromReadyList(fetchReadyList_), *alu = SelectFromReadyList(aluReadyList_);
    if (!fetch || !alu) {
      if (fetch || alu) SetFetchMode(fetch);
    } else if (IsTight()) {
      SetFetchMode(IsMoreFrugal(fetch, alu));
    } else if (fetchMode_) {
      const bool isUrgent =
          regCutoffMode_ ? alu->id < fetch->id : alu->priority.height > fetch->priority.height;
      if (isUrgent && fetches_ >= MostFetches()) SetFetchMode(false);
    } else if (regCutoffMode_) {
      if (fetch->id < alu->id - (AwaitsFetches() ? LookAhead() : 0)) SetFetchMode(true);
    } else {
      const SchedPriority &p = fetch->priority, &q = alu->priority;
      const bool isLate = curCycle_ - aluModeStart_ >= kShortRun || p.height >= q.height;
      if (p.fetchLevel >= q.fetchLevel && isLate) SetFetchMode(true);
    }
  }

  // Whether operations will bring more fetches, which could go with the few that are ready.
  bool AwaitsFetches() const {
    int32_t level = 0;
    int count = 0;  // at that level
    for (const SchedNode* node : fetchReadyList_) {
      if (node->priority.fetchLevel > level) count = 0;
      level = std::max(level, node->priority.fetchLevel);
      count += node->priority.fetchLevel == level;
    }
    if (count >= MostFetches()) return false;
    for (const SchedNode* node : aluReadyList_)
      if (node->priority.fetchLevel > level) return true;
    return false;
  }

  // After so many in a run, operations may be more urgent.
  int MostFetches() const {
    constexpr int kFew = 4;
    const auto wanted = static_cast<int>(std::min<uint32_t>(cfg_->chip->client->minRegFetchClauseSize, 64));
    return !regCutoffMode_ ? cfg_->chip->facts.groups.fetchesPerClause : wanted ? wanted : kFew;
  }

  void SetFetchMode(bool on) {
    if (fetchMode_ == on) return;
    fetchMode_ = on;
    fetches_ = 0;
    if (!on) aluModeStart_ = curCycle_;
    fetchKind_ = ClauseKind::None;
    open_.BeginClause();
  }

  void FillWithFetch() {
    if (SchedNode* node = SelectFromReadyList(fetchReadyList_)) {
      fetchReadyList_.RemoveAt(static_cast<uint32_t>(fetchReadyList_.Find(node)));
      if (node->kind != fetchKind_) fetchRunStart_ = curCycle_;
      fetchKind_ = node->kind;
      ++fetches_;
      ScheduleInst(node, Placement());
    }
  }

  bool IsFull() const {
    const SlotTable& slots = open_.slots();
    for (int slot = 0; slot < kSlots - !cfg_->chip->facts.groups.hasTransUnit; ++slot)
      if (!slots.at[slot]) return false;
    return true;
  }

  void FillWithOperations() {
    constexpr int kMostMisses = 32;
    uint32_t from = 0;
    for (int misses = 0; misses < kMostMisses && !IsFull();) {
      SchedNode* node = SelectFromReadyList(aluReadyList_, &from);
      if (!node) return;
      node->triedCycle = curCycle_;
      const uint32_t before = issued_;
      const bool isTooMuch = !members_.empty() && IsTight() && NeedOf(node) > 0;
      if (isTooMuch || !clause_.Takes(node)) {
        ++misses;
      } else if (FoldLDSQueuePop(node)) {
        // Both are done.
      } else if (const Placement placement = FindPlace(node)) {
        aluReadyList_.RemoveAt(static_cast<uint32_t>(aluReadyList_.Find(node)));
        ScheduleInst(node, placement);
      } else if (!SplitToFit(node)) {
        ++misses;
      }
      if (issued_ != before) from = 0;  // others may be ready now
    }
  }

  // An operation that writes one channel, where nobody minds which, may write one whose slot is free.
  Placement FindPlace(SchedNode* node) {
    const Placement place = open_.Check(node->inst);
    if ((place && place.slots != kTransSlot) || !node->altForm ||
        SlotNeedOf(node->inst) != SlotNeed::Channels)
      return place;
    const int own = WrittenChannel(node->inst->mask);
    for (int c = 0; c < 4; ++c) {
      if (open_.slots().at[c]) continue;
      MoveWrite(node->inst, c);
      if (const Placement other = open_.Check(node->inst); other && other.slots != kTransSlot) {
        graph_.TransformFlexibleScalar(node, own);
        return other;
      }
    }
    MoveWrite(node->inst, own);
    return place;
  }

  // The sum waits for its last product, which finds room.
  bool SplitOffProduct(SchedNode* node, int term) {
    IRInst* product = SplitProduct(node->inst, term);
    for (int c = 0; c < 4; ++c) {
      MoveWrite(product, c);
      const Placement placement = open_.Check(product);
      if (!placement) continue;
      AddSplitProduct(node->inst, term, product);
      aluReadyList_.RemoveAt(static_cast<uint32_t>(aluReadyList_.Find(node)));
      ScheduleInst(graph_.AddNodeOnFly(product, node), placement);
      return true;
    }
    product->Kill();
    return false;
  }

  // Of a vector that finds no room, some channels may.
  bool SplitToFit(SchedNode* node) {
    IRInst* inst = node->inst;
    if (node->access) return false;
    if (const int term = resourceBound_ && splitsProducts_ ? SplittingOrder(inst) : 0)
      return SplitOffProduct(node, term);
    if (SlotNeedOf(inst) != SlotNeed::Channels || !cfg_->ops().ParallelOp(inst->op()) ||
        !RegTypeIsGpr(inst->destType) || inst->Is(InstPreNamed) || inst->Is(InstCoalescingCopy))
      return false;
    bool isSplit = false;
    for (int c = 3; c >= 0 && FindFirstWrittenChannel(inst->mask) != FindLastWrittenChannel(inst->mask);
         --c) {
      if (inst->mask[c] != kWritten) continue;
      const SwizzleOrMaskInfo mask = std::exchange(inst->mask, ScalarMask[c]);
      const Placement placement = open_.Check(inst);
      inst->mask = mask;
      if (!placement) continue;
      ScheduleInst(graph_.SplitOff(node, c), placement);
      isSplit = true;
    }
    return isSplit;
  }

  // The only reader of what a move takes from the queue can take it itself, if it waits for nothing else.
  bool FoldLDSQueuePop(SchedNode* pop) {
    IRInst* move = pop->inst;
    if (!pop->access || !FillsQueue(pop->access->inst) || !foldsPops_ || pop->isGlobal || pop->pwGroup ||
        move->HasPWInput() || move->clamp || move->shift || move->readers().empty())
      return false;
    IRInst* inst = move->readers().first()->reader();
    SchedNode* node = graph_.NodeOf(inst);
    int32_t edges = 0;
    for (const DepEdge* edge = pop->succs; edge; edge = edge->nextSucc) edges += edge->dst == node;
    if (!node || node->pendingPreds != edges || node->readyCycle > curCycle_ || node->pwGroup ||
        node->access || SlotNeedOf(inst) != SlotNeed::Channels || !cfg_->ops().ParallelOp(inst->op()) ||
        inst->HasPWInput() || !clause_.Takes(node))
      return false;
    for (const Operand* use = move->readers().first(); use; use = use->NextReader())
      if (use->reader() != inst) return false;

    SwizzleOrMaskInfo before[3];
    const int inputs = inst->OperationInputs();
    bool reads[4] = {};
    for (int i = 1; i <= inputs; ++i) {
      before[i - 1] = inst->In(i).swizzle;
      reads[i] = inst->GetParm(i) == move;
      if (!reads[i]) continue;
      inst->SetParm(i, move->GetParm(1));
      inst->In(i).swizzle = CombineSwizzle(move->In(1).swizzle, before[i - 1]);
    }
    const Placement placement = open_.Check(inst);
    if (!placement) {
      for (int i = 1; i <= inputs; ++i) {
        if (reads[i]) inst->SetParm(i, move);
        inst->In(i).swizzle = before[i - 1];
      }
      return false;
    }
    aluReadyList_.RemoveAt(static_cast<uint32_t>(aluReadyList_.Find(pop)));
    clause_.Add(pop);
    ++node->pendingPreds;  // so that it isn't dispatched
    Retire(pop);
    move->Kill();
    node->pendingPreds = 0;
    ScheduleInst(node, placement);
    return true;
  }

  void ScheduleInst(SchedNode* node, const Placement& placement) {
    members_.push_back(node->inst);
    if (placement) {
      open_.Apply(node->inst, placement);
      clause_.Add(node);
    }
    Retire(node);
  }

  // Notes that the node is issued: its readers needn't wait for it any more.
  void Retire(SchedNode* node) {
    node->issueCycle = curCycle_;
    ++issued_;
    for (const DepEdge* edge = node->preds; edge; edge = edge->nextPred)
      for (int c = 0; c < 4; ++c)
        if (edge->type == DepType::DepFlow && edge->channels >> c & 1 && --edge->src->usesLeft[c] == 0)
          live_[c] -= !edge->src->isGlobal;
    for (int c = 0; c < 4 && RegTypeIsGpr(node->inst->destType); ++c)
      live_[c] += node->inst->mask[c] != kMasked && (node->isGlobal || node->usesLeft[c] > 0);
    for (const DepEdge* edge = node->succs; edge; edge = edge->nextSucc) {
      SchedNode* next = edge->dst;
      next->readyCycle = std::max(next->readyCycle, curCycle_ + edge->latency);
      if (--next->pendingPreds == 0) DispatchAvailableNode(next);
    }
  }

  void AppendGroupToBlock() {
    for (IRInst* inst : members_) {
      inst->Remove();
      block_->AppendBeforeControl(inst);
      inst->Mark(InstGrouped, inst != members_.back());
    }
    if (!members_.empty()) clause_.Append(Group(members_.back()));
    members_.clear();
    open_.Close();
    open_.MayBeginClause();
  }

  // Exports go out one behind the other, when there is nothing else to do.
  bool ReleaseExports() {
    if (heldList_.empty() || !aluReadyList_.empty() || !fetchReadyList_.empty()) return false;
    holdsExports_ = false;
    while (!heldList_.empty()) DispatchAvailableNode(heldList_.pop_back());
    return true;
  }

  // Nothing could issue: time passes until something can.
  void WaitForNext() {
    if (ReleaseExports()) return;
    if (!fetchMode_ && !clause_.HoldsSomething() && clause_.Begin()) return;
    int32_t next = std::numeric_limits<int32_t>::max();
    for (const auto* list : {&aluReadyList_, &fetchReadyList_})
      for (const SchedNode* node : *list)
        if (node->readyCycle > curCycle_) next = std::min(next, node->readyCycle);
    if (next != std::numeric_limits<int32_t>::max()) {
      curCycle_ = next - 1;
      return;
    }
    // What the last fetches brought is there when another clause begins.
    if (fetchKind_ == ClauseKind::None)
      GiveUp(sc::SCERR_INTERNAL, "the scheduler found no place for an instruction");
    fetchKind_ = ClauseKind::None;
  }

  CFG* const cfg_;
  const RegisterFile file_;
  sc::Arena* const arena_;
  DependenceGraph graph_;
  OpenGroup open_;
  OpenClause clause_;
  Block* block_ = nullptr;

  sc::Vector<SchedNode*> aluReadyList_;  // the most urgent first
  sc::Vector<SchedNode*> fetchReadyList_;
  sc::Vector<SchedNode*> heldList_;  // exports
  sc::Vector<IRInst*> members_;      // of the group
  uint32_t issued_ = 0;
  uint32_t oldest_ = 0;   // node that hasn't issued
  uint32_t horizon_ = 0;  // the first node that has to wait for older ones

  int32_t written_[4] = {};  // results of the block, by channel
  int32_t live_[4] = {};     // values that the block reads or makes, by channel

  int32_t curCycle_ = 0;
  int32_t aluModeStart_ = 0;
  ClauseKind fetchKind_ = ClauseKind::None;  // of the fetches that were issued last, one behind the other ...
  int32_t fetchRunStart_ = 0;                // ... from this cycle on
  int fetches_ = 0;                          // since the last operation
  bool fetchMode_ = false;                   // fetches and memory accesses are issued, one after the other
  bool holdsExports_ = false;                // until all else has issued
  int totalCycles_ = 0, totalFetches_ = 0, totalExports_ = 0;  // of the blocks so far
  const bool foldsPops_;
  const bool splitsProducts_;
  bool resourceBound_ = false;  // slots are scarcer than time
  bool regCutoffMode_ = false;  // and registers scarcer than both
};

}  // namespace

void ScheduleInstructions(CFG* cfg, const RegisterFile& file, void (*reorder)(CFG*)) {
  if (!cfg->compiler->OptFlagIsOn(sc::SCFLAG_SCHEDULE)) return SchedulePlainly(cfg);
  JoinStraightPaths(cfg);
  LegaliseOperands(cfg);
  ReadIndexedConstants(cfg);
  if (cfg->compiler->OptFlagIsOn(sc::SCFLAG_FOLD_QUEUE)) PairReads(cfg, file.temps >= kManyRegisters);
  if (cfg->compiler->OptFlagIsOn(sc::SCFLAG_FOLD_MOVES)) FoldMoves(cfg);
  if (cfg->compiler->OptFlagIsOn(sc::SCFLAG_SPREAD_CHANNELS)) {
    SpreadChannels(cfg);
    SpreadCoordinates(cfg);
  }
  if (reorder) reorder(cfg);
  Scheduler(cfg, file).Run();
  if (cfg->compiler->OptFlagIsOn(sc::SCFLAG_PLACES) && file.temps >= kManyRegisters)
    FindPlacesInClauses(cfg, file);
}
void ScheduleInstructions(CFG* cfg) {
  const bool savesRegisters = cfg->compiler->OptFlagIsOn(sc::SCFLAG_MIN_REG_SCHEDULE);
  ScheduleInstructions(cfg, cfg->chip->Registers(cfg), savesRegisters ? MinRegSchedule : nullptr);
}

}  // namespace ilc
