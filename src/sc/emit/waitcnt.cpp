// The chip counts operations on memory and exports in flight, but doesn't stop a wave which uses their
// registers too early. The program has to wait until a counter has fallen far enough: then all operations but
// the latest are done.
#include <algorithm>
#include <functional>

#include "sc/emit/assembler.h"
#include "sc/target/target_info.h"

namespace sc {

namespace {

enum InstCounterType : uint32_t { kVmcnt, kLgkmcnt, kExpcnt, kCounters };
constexpr int32_t waitcnt_max[kCounters] = {15, 15, 7};  // a wait for so many doesn't wait
constexpr uint32_t kShift[kCounters] = {0, 8, 4};        // in the constant of s_waitcnt

// Operations of one kind are done in the order in which they were begun, apart from the first three kinds.
enum WaitEventType : uint32_t {
  kAnywhere,   // by a flat address that may lead to group or private memory
  kSkippable,  // under a check of its descriptor; when that fails it is never counted
  kScalarMemory,
  kVectorMemory,
  kDataShare,
  kGlobalDataShare,
  // Until they have read their registers.
  kExport,
  kPositionExport,
  kParameterExport,
  kGlobalDataShareData,
  kStoreData,
  kKinds
};

// What may depend on an operation: the kinds themselves, scalar registers by their codes, group memory, and
// vector registers.
enum Place : uint32_t {
  kFirstScalar = kKinds,
  kGroupMemory = kFirstScalar + 128,
  kFirstVector,
  kPlaces = kFirstVector + 256
};

struct Places {
  uint32_t first = 0;
  uint32_t count = 0;
};

SCRegType KindOf(const SCOperand* operand) { return operand ? operand->kind : SCREG_UNKNOWN; }

Places PlacesOf(const SCOperand* operand, uint32_t subLoc, uint32_t dwords) {
  const auto from = [&](uint32_t first, uint32_t end) -> Places {
    first += subLoc / 4;
    return {first, std::min(dwords, end - std::min(first, end))};
  };
  switch (KindOf(operand)) {
    case SCREG_V_FIX:
      return from(kFirstVector + static_cast<uint32_t>(operand->num), kPlaces);
    case SCREG_S_FIX:
      return from(kFirstScalar + static_cast<uint32_t>(operand->num), kGroupMemory);
    case SCREG_VCC:
      return from(kFirstScalar + TargetInfo::GetVccSGPRId(), kGroupMemory);
    case SCREG_M_FIX:
      return from(kFirstScalar + TargetInfo::GetM0SGPRId(), kGroupMemory);
    case SCREG_EXEC:
      return from(kFirstScalar + TargetInfo::GetExecMaskSGPRId(), kGroupMemory);
    case SCMEM_LDS:
      return {kGroupMemory, 1};
    default:
      return {};
  }
}

// An array's elements follow the register that the instruction names.
uint32_t ElementsOf(const SCInst* inst) { return static_cast<uint32_t>(inst->GetSrcImmed(2)); }

Places SourcePlaces(const SCInst* inst, uint32_t i) {
  const bool isArray = inst->Is(op::read_array) && i == 1;
  return PlacesOf(inst->GetSrcOperand(i), inst->GetSrcSubLoc(i),
                  isArray ? ElementsOf(inst) : inst->GetSrcDwordSize(i));
}

Places ResultPlaces(const SCInst* inst, uint32_t i) {
  const SCOperand* dst = inst->GetDstOperand(i);
  const bool isArray = inst->Is(op::write_array) && i == 0;
  return PlacesOf(dst, 0, isArray ? ElementsOf(inst) : dst ? dst->DwordSize() : 0);
}

bool MayGoAnywhere(const SCInst* inst) {
  if (!inst->IsFlatMemoryOp()) return false;
  for (const SCInst::src_desc& src : inst->Srcs()) {
    const SCRegType kind = KindOf(src.operand);
    if (kind == SCMEM_LDS || kind == SCMEM_SCRATCH || kind == SCMEM_FLAT_ADDR) return true;
  }
  return false;
}

bool AccessesScalarMemory(const SCInst* inst) {
  return inst->Class() == SCInstClass::ScalarMemLoad || inst->Class() == SCInstClass::ScalarMemStore ||
         inst->Is(op::s_memtime, op::s_memrealtime);
}

bool MayBeSkipped(const SCInst* inst) {
  const auto* buffer = inst->As<SCInstMemBuf>();
  return inst->Has(SCINST_INDEXED_RESOURCE) || (buffer && buffer->rangeCheck);
}

// ---- what is in flight at the start of a block ----

// A place that waits for an operation. Few do at any time, so the others aren't listed.
struct Dependence {
  uint32_t Key() const { return counter * kPlaces + place; }
  bool operator<(const Dependence& other) const { return Key() < other.Key(); }

  uint16_t place;
  uint8_t counter;
  // 16 less the number of operations that there may have been since. So of two paths to a block the larger
  // value holds.
  uint8_t urgency;
};

struct Arrivals {
  explicit Arrivals(Arena* arena) : dependences(arena) {}

  // Adds another path. True when there is something new.
  bool Join(const Arrivals& path) {
    bool changed = false;
    const auto raise = [&changed](auto& mine, auto other) {
      changed |= mine < other;
      mine = std::max(mine, other);
    };
    for (uint32_t c = 0; c < kCounters; ++c) raise(inFlight[c], path.inFlight[c]);
    raise(unknown, path.unknown);
    raise(vcczIsOld, path.vcczIsOld);
    dependences.Reserve(path.dependences.size());
    uint32_t i = 0;
    for (const Dependence& other : path.dependences) {
      while (i < dependences.size() && dependences[i] < other) ++i;
      if (i == dependences.size() || other < dependences[i])
        dependences.InsertAt(i, {other.place, other.counter, 0});
      raise(dependences[i].urgency, other.urgency);
    }
    return changed;
  }

  Vector<Dependence> dependences;  // sorted
  uint8_t inFlight[kCounters] = {};
  bool unknown = false;    // anything may be
  bool vcczIsOld = false;  // see BlockWaitcntBrackets::RenewsVccz
};

// ---- what is in flight at a place in a block ----

// Operations are numbered, by each counter for itself.
class BlockWaitcntBrackets {
 public:
  explicit BlockWaitcntBrackets(CompilerBase* compiler)
      : compiler_(compiler),
        target_(*compiler->target),
        checksVccz_(compiler->OptFlagIsOn(SCFLAG_VCCZ_HAZARD)),
        noted_(&compiler->passArena) {
    const SCShaderInfo* info = compiler->shaderInfo;
    const uint32_t groupSize = info ? info->GetMaxThreadGroupSize() : 0;
    groupHasOneWave_ = groupSize != 0 && groupSize <= static_cast<uint32_t>(target_.GetWaveFrontSize());
    alwaysWaitsForAll_ = info && info->alwaysWaitForAll;
  }

  void MergeInputScoreBrackets(const Arrivals& arrivals) {
    unknown_ = arrivals.unknown;
    vcczIsOld_ = arrivals.unknown || arrivals.vcczIsOld;
    for (const Dependence& old : noted_) operation_[old.counter][old.place] = 0;
    for (uint32_t c = 0; c < kCounters; ++c) {
      done_[c] = 0;
      last_[c] = arrivals.inFlight[c];
    }
    noted_.Assign(arrivals.dependences);
    for (const Dependence& next : noted_)
      operation_[next.counter][next.place] = last_[next.counter] - 16 + next.urgency;
  }

  void Leave(Arrivals* arrivals) const {
    arrivals->unknown = unknown_;
    arrivals->vcczIsOld = checksVccz_ && vcczIsOld_;
    for (uint32_t c = 0; c < kCounters; ++c)
      arrivals->inFlight[c] = static_cast<uint8_t>(std::min(last_[c] - done_[c], 16));
    arrivals->dependences.clear();
    for (Dependence next : noted_) {
      if (!IsInFlight(next.counter, next.place)) continue;
      const int32_t since = last_[next.counter] - operation_[next.counter][next.place];
      next.urgency = static_cast<uint8_t>(16 - std::min(since, 15));
      arrivals->dependences.push_back(next);
    }
    std::sort(arrivals->dependences.begin(), arrivals->dependences.end());
  }

  // Lets the wave wait for whatever the instruction needs. Gives the constant of the s_waitcnt, or -1 when
  // there is nothing to wait for.
  int32_t GenerateSWaitCntInstBefore(const SCInst* inst) {
    waits_ = 0;
    if (unknown_) {
      waits_ = (1u << kCounters) - 1;
      for (uint32_t c = 0; c < kCounters; ++c) done_[c] = last_[c];
      unknown_ = false;
    }
    if (!std::equal(done_, done_ + kCounters, last_)) {
      AwaitOrder(inst);
      AwaitRegisters(inst);
    }
    return waits_ ? Encode() : -1;
  }

  // Whether VCC has to be written again before a branch asks if it is empty. Scalar memory operations spoil
  // the flag that tells when they are done; mostly they were awaited before VCC was written.
  bool RenewsVccz(const SCInst* inst) const { return checksVccz_ && vcczIsOld_ && inst->ReadsVCCZ(); }

  // Notes what the instruction begins.
  void UpdateEventWaitCntAfter(const SCInst* inst) {
    if (inst->WritesVCC() || inst->ReadsVCCZ()) vcczIsOld_ = IsInFlight(kLgkmcnt, kScalarMemory);
    if (inst->AccessDataShare()) {
      const bool global = inst->As<SCInstDataShare>()->gds;
      UpdateByEvent(kLgkmcnt, global ? kGlobalDataShare : kDataShare, inst);
      if (global) BeginReading(kGlobalDataShareData, inst);
    } else if (inst->IsFlatMemoryOp()) {
      const bool anywhere = MayGoAnywhere(inst);
      UpdateByEvent(kVmcnt, anywhere ? kAnywhere : kVectorMemory, inst);
      UpdateByEvent(kLgkmcnt, anywhere ? kAnywhere : kDataShare, inst);
    } else if (inst->ResourceBuffer() || inst->ResourceImage()) {
      const bool skippable = MayBeSkipped(inst);
      UpdateByEvent(kVmcnt, skippable ? kSkippable : kVectorMemory, inst);
      if (target_.MemWriteNeedsExpWait() && (inst->IsStore() || inst->IsAtomic()))
        BeginReading(skippable ? kSkippable : kStoreData, inst);
    } else if (inst->IsExport()) {
      const SCRegType target = KindOf(inst->Dst());
      BeginReading(target == SCEXP_PARAM ? kParameterExport
                   : target == SCEXP_POS ? kPositionExport
                                         : kExport,
                   inst);
    } else if (AccessesScalarMemory(inst)) {
      UpdateByEvent(kLgkmcnt, kScalarMemory, inst);
      vcczIsOld_ = true;
    }
  }

 private:
  static constexpr std::initializer_list<InstCounterType> kAll = {kVmcnt, kLgkmcnt, kExpcnt};

  // ---- waiting ----

  bool IsInFlight(uint32_t c, uint32_t place) const { return operation_[c][place] > done_[c]; }

  void AwaitPlace(InstCounterType c, uint32_t place) {
    if (IsInFlight(c, place)) UpdateByWait(c, CounterOutOfOrder(c) ? last_[c] : operation_[c][place]);
  }
  void AwaitAll(InstCounterType c) {
    if (done_[c] < last_[c]) UpdateByWait(c, last_[c]);
  }
  void UpdateByWait(InstCounterType c, int32_t operation) {
    done_[c] = operation;
    waits_ |= 1u << c;
  }

  bool CounterOutOfOrder(InstCounterType c) const {
    int kinds = 0;
    for (uint32_t kind = 0; kind < kKinds; ++kind) kinds += IsInFlight(c, kind);
    return kinds > 1 || IsInFlight(c, kAnywhere) || IsInFlight(c, kSkippable) || IsInFlight(c, kScalarMemory);
  }

  int32_t Encode() {
    if (alwaysWaitsForAll_) {
      for (uint32_t c = 0; c < kCounters; ++c) done_[c] = last_[c];
      return 0;
    }
    int32_t value = 0;
    for (uint32_t c = 0; c < kCounters; ++c) {
      int32_t left = waitcnt_max[c];
      if (waits_ >> c & 1) {
        left = std::min(last_[c] - done_[c], waitcnt_max[c] - 1);
        done_[c] = last_[c] - left;
      }
      value |= left << kShift[c];
    }
    return value;
  }

  // ---- what instructions wait for ----

  // Apart from registers.
  void AwaitOrder(const SCInst* inst) {
    const auto* waits = inst->Data<InstAssemblerPhaseData>();
    // Whoever runs next doesn't know what is in flight. Other lanes only need their registers.
    if (inst->Is(op::s_cbranch_join)) AwaitPlaces({kFirstScalar, kPlaces - kFirstScalar}, kAll);
    if (inst->Is(op::ret, op::s_trap) || (waits && waits->waitAllBefore))
      for (InstCounterType c : kAll) AwaitAll(c);
    if ((waits && waits->waitLdsBefore) || RenewsVccz(inst)) AwaitAll(kLgkmcnt);
    if (waits && waits->writesVcczSource) AwaitPlace(kLgkmcnt, kScalarMemory);
    // Spilled scalars share their slots, and accesses to them would overtake each other.
    if (AccessesScalarMemory(inst) && KindOf(inst->GetSrcOperand(inst->NumSrcs() - 1)) == SCMEM_SCRATCH)
      AwaitPlace(kLgkmcnt, kScalarMemory);
    if (inst->Is(op::fence)) AwaitFence(inst);

    constexpr uint32_t kGeometryDone = 1;
    if (inst->Is(op::s_sendmsg) && inst->As<SCInstScalarOppMisc>()->message == kGeometryDone)
      AwaitAll(kVmcnt);
    if (inst->IsExport() && KindOf(inst->Dst()) == SCEXP_PARAM && compiler_->shaderInfo->IsVertexShader() &&
        compiler_->shaderInfo->OffchipPC())
      AwaitAll(kVmcnt);
  }

  void AwaitFence(const SCInst* fence) {
    // What a single wave does is in order already.
    const bool reachesOthers = !groupHasOneWave_ || !fence->IsGroupFence();
    for (const SCInst::src_desc& src : fence->Srcs()) {
      switch (KindOf(src.operand)) {
        case SCMEM_LDS:
          AwaitAll(kLgkmcnt);
          if (target_.HasBufferLoadToLDS()) AwaitAll(kVmcnt);
          break;
        case SCMEM_GDS:
          if (!reachesOthers) break;
          AwaitAll(kLgkmcnt);
          AwaitAll(kExpcnt);
          break;
        case SCMEM_UAV:
        case SCMEM_RING:
        case SCMEM_SCATTER:
        case SCMEM_TFBUF:
          if (!reachesOthers) break;
          AwaitAll(kVmcnt);
          AwaitAll(kExpcnt);
          break;
        default:
          break;
      }
    }
  }

  void AwaitRegisters(const SCInst* inst) {
    for (uint32_t i = 0; i < inst->NumSrcs(); ++i) AwaitPlaces(SourcePlaces(inst, i), {kVmcnt, kLgkmcnt});

    // Loads from memory into one register arrive one after the other.
    const bool followsLoads =
        inst->IsLoad() && inst->IsVector() && !inst->AccessDataShare() && !MayGoAnywhere(inst);
    for (uint32_t i = 0; i < inst->NumDsts(); ++i) {
      const Places places = ResultPlaces(inst, i);
      AwaitPlaces(places, {kLgkmcnt, kExpcnt});
      if (!followsLoads) AwaitPlaces(places, {kVmcnt});
      // Lanes that are exported have to stay active meanwhile.
      if (KindOf(inst->GetDstOperand(i)) == SCREG_EXEC) {
        AwaitPlace(kExpcnt, kExport);
        AwaitPlace(kExpcnt, kGlobalDataShareData);
      }
    }
  }

  void AwaitPlaces(Places places, std::initializer_list<InstCounterType> counters) {
    for (InstCounterType c : counters)
      for (uint32_t place = places.first; place < places.first + places.count; ++place) AwaitPlace(c, place);
  }

  // ---- what instructions begin ----

  void Count(InstCounterType c, WaitEventType kind) {
    ++last_[c];
    Depend(c, {kind, 1});
    // Full counters hold the wave back, apart from that of the data share. That tells nothing about the
    // oldest operation when others may overtake it.
    if (c != kLgkmcnt && !CounterOutOfOrder(c)) done_[c] = std::max(done_[c], last_[c] - waitcnt_max[c]);
  }

  void Depend(InstCounterType c, Places places) {
    for (uint32_t place = places.first; place < places.first + places.count; ++place) {
      if (operation_[c][place] == 0)
        noted_.push_back({static_cast<uint16_t>(place), static_cast<uint8_t>(c), 0});
      operation_[c][place] = last_[c];
    }
  }

  void SetExportScore(Places places) { Depend(kExpcnt, places); }

  void UpdateByEvent(InstCounterType c, WaitEventType kind, const SCInst* inst) {
    Count(c, kind);
    for (uint32_t i = 0; i < inst->NumDsts(); ++i) {
      const Places places = ResultPlaces(inst, i);
      // Accesses to group memory follow each other, unless one of them comes from outside.
      if (places.first != kGroupMemory || inst->GetLDS()) Depend(c, places);
    }
    if (inst->Class() == SCInstClass::ScalarMemStore) Depend(c, SourcePlaces(inst, 2));
  }

  // For operations that hold their registers until they have read them.
  void BeginReading(WaitEventType kind, const SCInst* inst) {
    Count(kExpcnt, kind);
    for (uint32_t i = 0; i < inst->NumSrcs(); ++i) {
      // Stores read their address at once.
      const bool isSlow = (kind != kStoreData && kind != kSkippable) || i == 1;
      if (isSlow && KindOf(inst->GetSrcOperand(i)) == SCREG_V_FIX) SetExportScore(SourcePlaces(inst, i));
    }
    for (uint32_t i = 1; inst->IsExport() && i < inst->NumDsts(); ++i) SetExportScore(ResultPlaces(inst, i));
  }

  CompilerBase* const compiler_;
  const TargetInfo& target_;
  const bool checksVccz_;
  bool groupHasOneWave_;
  bool alwaysWaitsForAll_;

  bool unknown_ = false;
  bool vcczIsOld_ = false;
  uint32_t waits_ = 0;                          // a bit for each counter that the instruction waits for
  int32_t last_[kCounters] = {};                // begun
  int32_t done_[kCounters] = {};                // and all before it
  int32_t operation_[kCounters][kPlaces] = {};  // on which the place depends
  Vector<Dependence> noted_;                    // the places for which that isn't 0
};

// ---- the program ----

class WaitInserter {
 public:
  explicit WaitInserter(CompilerBase* compiler)
      : compiler_(compiler),
        cfg_(compiler->cfg),
        brackets_(compiler),
        behind_(&compiler->passArena),
        records_(&compiler->passArena, cfg_->NumBlockIds()),
        places_(&compiler->passArena, cfg_->NumBlockIds()),
        open_(&compiler->passArena) {}

  void Run() {
    for (SCBlock* block : cfg_->blocks) {
      RemoveWaits(block);
      if (compiler_->OptFlagIsOn(SCFLAG_VCCZ_HAZARD)) MarkVcczSource(block->GetCFInst());
      places_[block->id] = records_.size();
      records_.push_back({block, nullptr, 0, false});
    }
    Reach(cfg_->GetMainEntry(), Arrivals(&compiler_->passArena));
    Settle();
    // Functions, and what nothing seems to lead to.
    Arrivals anything(&compiler_->passArena);
    anything.unknown = true;
    for (const Record& record : records_) {
      const bool isCalled = record.block->IsFuncEntry() && !record.block->IsMainEntry();
      if (isCalled || (!record.arrivals && !IsPassedBy(record.block))) Reach(record.block, anything);
      Settle();
    }
    for (const Record& record : records_) {
      if (!record.arrivals) continue;
      brackets_.MergeInputScoreBrackets(*record.arrivals);
      InsertWaitcntInBlock(record.block);
    }
  }

 private:
  struct Record {
    SCBlock* block;
    Arrivals* arrivals;  // null: not reached
    uint32_t visits;
    bool changed;  // there is more in flight than when it was last visited
  };

  static void RemoveWaits(SCBlock* block) {
    for (SCInst* inst : block->insts)
      if (inst->Is(op::s_waitcnt)) block->Remove(inst);
  }

  // Branches around a loop's end leave empty blocks behind, to which no wave comes.
  static bool IsPassedBy(const SCBlock* block) {
    for (const SCInst* inst : block->insts)
      if (HasCode(inst)) return false;
    return std::none_of(block->preds.begin(), block->preds.end(), [](const SCBlock* pred) {
      const SCInst* branch = pred->GetCFInst();
      return branch && branch->Is(op::s_setpc_b64, op::s_cbranch_join);
    });
  }

  static void MarkVcczSource(const SCInst* branch) {
    if (!branch || !branch->ReadsVCCZ()) return;
    for (const SCInst::src_desc& src : branch->Srcs()) {
      SCInst* writer = KindOf(src.operand) == SCREG_VCC ? src.operand->Def() : nullptr;
      while (writer && writer->block && !InstAssemblerPhaseData::Of(writer).writesVcczSource) {
        InstAssemblerPhaseData::Of(writer).writesVcczSource = true;
        const bool copies = writer->Is(op::s_mov_b64) && KindOf(writer->GetSrcOperand(0)) == SCREG_VCC;
        writer = copies ? writer->GetSrcDef(0) : nullptr;
      }
    }
  }

  // Visits blocks until each knows all that may be in flight. Those of an inner loop are done first.
  void Settle() {
    while (!open_.empty()) {
      std::pop_heap(open_.begin(), open_.end(), std::greater<>());
      Record& record = records_[open_.pop_back()];
      record.changed = false;
      ++record.visits;
      Visit(record);
    }
  }

  void Visit(const Record& record) {
    brackets_.MergeInputScoreBrackets(*record.arrivals);
    for (const SCInst* inst : record.block->insts) {
      if (!HasCode(inst)) continue;
      brackets_.GenerateSWaitCntInstBefore(inst);
      brackets_.UpdateEventWaitCntAfter(inst);
      if (!inst->IsKill()) continue;
      brackets_.Leave(&behind_);  // it may end the program
      Reach(cfg_->GetMainExit(), behind_);
    }
    brackets_.Leave(&behind_);
    const SCWaveSuccessors succs(record.block);
    if (succs.next) Reach(succs.next, behind_);
    if (succs.target) Reach(succs.target, behind_);
  }

  void Reach(const SCBlock* block, const Arrivals& path) {
    // Waits change what is in flight behind them, so some loops might take long to settle.
    constexpr uint32_t kMostVisits = 20;
    const uint32_t place = places_[block->id];
    Record& record = records_[place];
    const bool isNew = !record.arrivals;
    if (isNew) record.arrivals = compiler_->passArena.New<Arrivals>(&compiler_->passArena);
    if (record.arrivals->unknown || (!record.arrivals->Join(path) && !isNew)) return;
    if (record.visits >= kMostVisits) record.arrivals->unknown = true;
    if (std::exchange(record.changed, true)) return;
    open_.push_back(place);
    std::push_heap(open_.begin(), open_.end(), std::greater<>());
  }

  // ---- once that is known ----

  void InsertWaitcntInBlock(SCBlock* block) {
    for (SCInst* inst : block->insts) {
      if (!HasCode(inst)) continue;
      const bool renewsVccz = brackets_.RenewsVccz(inst);
      const int32_t wait = brackets_.GenerateSWaitCntInstBefore(inst);
      brackets_.UpdateEventWaitCntAfter(inst);
      if (wait >= 0) {
        SCInst* waiting = MakeSCInst(compiler_, op::s_waitcnt);
        waiting->SetSrcImmed(0, static_cast<uint16_t>(wait));
        block->InsertBefore(inst, waiting);
      }
      if (renewsVccz) WriteVccAgain(inst);
    }
  }

  void WriteVccAgain(SCInst* branch) {
    SCInst* move = MakeSCInst(compiler_, op::s_mov_b64);
    move->SetDstRegWithSize(0, SCREG_VCC, 0, 8);
    move->SetSrcOperand(0, move->Dst());
    branch->block->InsertBefore(branch, move);
  }

  CompilerBase* const compiler_;
  SCCFG* const cfg_;
  BlockWaitcntBrackets brackets_;
  Arrivals behind_;          // what the block that is being visited leaves
  Vector<Record> records_;   // in layout order
  Vector<uint32_t> places_;  // there, by block id
  Vector<uint32_t> open_;    // places of those that changed: a heap, the first on top
};

}  // namespace

void InsertWaitcnt(CompilerBase* compiler) { WaitInserter(compiler).Run(); }

}  // namespace sc
