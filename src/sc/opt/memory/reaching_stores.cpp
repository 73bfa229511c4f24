// Finds the write that each load of a known location reads. Precise stores that follow one another in a block
// form a group, which knows the last store to each byte. A load asks the groups on its path back along the
// tokens until one has its bytes or a generic write stops it. At a phi it gets a child phi for its location,
// whose inputs are sought in the same way once all blocks have been seen. Then it's also known what is
// written between a state and those that all paths to it pass, so that most locations need no phi at most
// joins.
#include "sc/opt/memory/reaching_stores.h"

#include "sc/core/compiler.h"
#include "sc/opt/induction_vars.h"

namespace sc {

using Kind = RefineMemoryData::Kind;

namespace {

// The dwords at constant addresses that some stores may change. Some share a bit.
class WrittenDwords {
 public:
  void Add(const MemoryLocation& location) {
    if (location.base) return AddAll();
    for (uint32_t i = 0; i < location.size; ++i)
      bits_[WordOf(location.offset + i)] |= BitOf(location.offset + i);
  }
  void AddAll() { std::fill(std::begin(bits_), std::end(bits_), ~uint64_t{0}); }
  WrittenDwords& operator|=(const WrittenDwords& other) {
    for (uint32_t i = 0; i < kWords; ++i) bits_[i] |= other.bits_[i];
    return *this;
  }
  bool MayHave(const MemoryLocation& location) const {
    for (uint32_t i = 0; i < location.size; ++i)
      if (bits_[WordOf(location.offset + i)] & BitOf(location.offset + i)) return true;
    return false;
  }

 private:
  static constexpr uint32_t kWords = 8;
  static uint32_t WordOf(uint32_t address) { return address / 256 % kWords; }
  static uint64_t BitOf(uint32_t address) { return uint64_t{1} << address / 4 % 64; }

  uint64_t bits_[kWords] = {};
};

}  // namespace

// Stores of one block and one base, with no other write between them.
struct RefineMemoryGroupState {
  RefineMemoryData* before;
  RefineMemoryData* last = nullptr;
  WrittenDwords dwords = {};
  uint32_t exposedUpTo = 0;  // the place of the last store behind which any byte may be read
};

// From a phi, or from a group's last store, to states that all paths to it pass. Others have none.
struct RefineMemoryPath {
  RefineMemoryData* before = nullptr;  // the nearest; null: unknown
  WrittenDwords written;               // since then
  uint32_t length = 0;                 // to the first state, by way of the nearest ones
  RefineMemoryData* farther = nullptr;
  WrittenDwords writtenSinceFarther;
};

RefineMemoryData* RefineMemoryData::FindDefParent() {
  RefineMemoryData* parent = this;
  while (parent->same) parent = parent->same;
  for (RefineMemoryData* data = this; data->same;) data = std::exchange(data->same, parent);
  return parent;
}

ReachingStores::ReachingStores(SCCFG* cfg, SCRegType memory)
    : loads(&cfg->compiler->passArena),
      all(loads.arena()),
      written(loads.arena()),
      children(loads.arena()),
      exposed(loads.arena()),
      arena_(loads.arena()),
      memory_(memory),
      byToken_(arena_),
      byLocation_(arena_) {
  for (const SCBlock* block : cfg->blocks)
    for (SCInst* inst : block->insts) ProcessInst(inst);
  FindPaths();
  CompleteChildren();
  SimplifyChildren();
  for (PreciseLoad& load : loads) load.def = load.def->FindDefParent();
}

RefineMemoryData* ReachingStores::NewRefineMemoryData(SCOperand* token) {
  auto* data = arena_->New<RefineMemoryData>(arena_, token);
  data->id = all.size();
  all.push_back(data);
  return data;
}

RefineMemoryData* ReachingStores::DataOf(SCOperand* token) {
  RefineMemoryData* data = byToken_.Lookup(token);
  if (!data) byToken_.Insert(token, data = NewRefineMemoryData(token));
  return data;
}

// ---- the walk through the program ----

void ReachingStores::ProcessInst(SCInst* inst) {
  // Locations times joins can grow with the square of the program. Each access pays for some steps of the
  // searches; without any left, a search ends where it stands.
  constexpr uint64_t kStepsPerAccess = 128;
  RefineMemoryData* after = nullptr;
  for (SCOperand* dst : inst->Dsts())
    if (dst && dst->kind == memory_) written.push_back(after = DataOf(dst));

  for (uint32_t i = 0; i < inst->NumSrcs() && !inst->IsPhi(); ++i) {
    if (inst->GetSrcOperand(i)->kind != memory_) continue;
    stepsLeft_ += kStepsPerAccess;
    RefineMemoryData* before = DataOf(inst->GetSrcOperand(i));
    const std::optional<MemoryLocation> location = FindPreciseLocation(inst);
    if (location && inst->IsLoad())
      AddLoad(inst, i, *location);
    else if (location)
      AddStore(after, before, *location);
    else if (!inst->IsStore() || inst->block->cfg->IsInRootSet(inst))
      Expose(before);
  }
}

void ReachingStores::AddLoad(SCInst* inst, uint32_t tokenSrc, const MemoryLocation& location) {
  RefineMemoryData* def = FindDef(DataOf(inst->GetSrcOperand(tokenSrc)), location);
  if (!def->Defines(location)) Expose(def);
  loads.push_back({inst, tokenSrc, location, def});
}

void ReachingStores::AddStore(RefineMemoryData* store, RefineMemoryData* before,
                              const MemoryLocation& location) {
  const bool joins = before->group && before->group->last == before && before->location.HasBaseOf(location) &&
                     before->inst()->block == store->inst()->block;
  RefineMemoryGroupState* group =
      joins ? before->group : arena_->New<RefineMemoryGroupState>(RefineMemoryGroupState{before});
  RefineMemoryData* earlier = FindFixedDef(group, location);
  if (earlier && earlier->Defines(location) && earlier->place > group->exposedUpTo)
    earlier->overwritten = true;

  store->kind = Kind::Store;
  store->location = location;
  store->group = group;
  store->place = joins ? before->place + 1 : 1;
  group->last = store;
  group->dwords.Add(location);
  for (uint32_t i = 0; i < location.size; ++i) byLocation_.Replace({group, location.Byte(i)}, store);
}

void ReachingStores::Expose(RefineMemoryData* state) {
  exposed.push_back(state);
  if (state->group) state->group->exposedUpTo = std::max(state->group->exposedUpTo, state->place);
}

// ---- the search for a location's definition ----

namespace {

// In an earlier iteration a base that the loop computes was another address.
bool CanLookThrough(const SCInst* inst, const MemoryLocation& location) {
  if (!inst || !inst->IsPhi() || inst->block->IsFuncEntry()) return false;
  const SCInst* base = location.base ? location.base->Def() : nullptr;
  return !inst->block->IsLoopHeader() || !base || !base->block ||
         !base->block->region->EnclosedIn(inst->block->region);
}

// An earlier state in which the location is the same, or null.
RefineMemoryData* SkipOtherStores(const RefineMemoryData* state, const MemoryLocation& location) {
  const RefineMemoryPath* path = state->path;
  if (!path || location.base) return nullptr;
  if (path->farther && !path->writtenSinceFarther.MayHave(location)) return path->farther;
  return path->before && !path->written.MayHave(location) ? path->before : nullptr;
}

}  // namespace

RefineMemoryData* ReachingStores::FindDef(RefineMemoryData* state, const MemoryLocation& location) {
  while (stepsLeft_ > 0) {
    --stepsLeft_;
    if (RefineMemoryData* earlier = SkipOtherStores(state, location)) {
      state = earlier;
      continue;
    }
    if (CanLookThrough(state->inst(), location)) return FindOrCreateChild(state, location);
    const RefineMemoryGroupState* group = state->group;
    if (!group || group->last != state || !state->location.HasBaseOf(location)) break;
    if (RefineMemoryData* store = FindFixedDef(group, location)) return store;
    state = group->before;
  }
  return state;
}

// The group's last store to any of the bytes.
RefineMemoryData* ReachingStores::FindFixedDef(const RefineMemoryGroupState* group,
                                               const MemoryLocation& location) const {
  RefineMemoryData* last = nullptr;
  for (uint32_t i = 0; i < location.size; ++i) {
    RefineMemoryData* store = byLocation_.Lookup({group, location.Byte(i)});
    if (store && (!last || store->place > last->place)) last = store;
  }
  return last;
}

// ---- paths ----

namespace {

uint32_t LengthOf(const RefineMemoryData* state) { return state->path ? state->path->length : 0; }

// Goes to the nearest state that all paths pass. False when it isn't known.
bool StepBack(RefineMemoryData*& state, WrittenDwords& written) {
  if (!state->path || !state->path->before) return false;
  written |= state->path->written;
  state = state->path->before;
  return true;
}

// Leads twice as far as two equal paths before it, and else to the nearest state. So any state can be reached
// in few steps.
void FindFartherState(RefineMemoryPath& path) {
  path.farther = path.before;
  path.writtenSinceFarther = path.written;
  const RefineMemoryPath* first = path.before ? path.before->path : nullptr;
  const RefineMemoryPath* second = first && first->farther ? first->farther->path : nullptr;
  if (!second || !second->farther) return;
  if (first->length - second->length != second->length - LengthOf(second->farther)) return;
  path.farther = second->farther;
  path.writtenSinceFarther |= first->writtenSinceFarther;
  path.writtenSinceFarther |= second->writtenSinceFarther;
}

}  // namespace

void ReachingStores::FindPaths() {
  Vector<RefineMemoryData*> loops(arena_);  // around the current state, by their headers' phis
  for (RefineMemoryData* state : written) {
    const CFRegion* region = state->inst()->block->region;
    while (!loops.empty() && !region->EnclosedIn(loops.back()->inst()->block->region))
      CloseLoop(loops.pop_back());
    state->path = MakePath(state);
    if (state->path && state->inst()->IsPhi() && state->inst()->block->IsLoopHeader()) loops.push_back(state);
  }
  while (!loops.empty()) CloseLoop(loops.pop_back());
  for (RefineMemoryData* state : written)
    if (state->path) FindFartherState(*state->path);
}

RefineMemoryPath* ReachingStores::MakePath(RefineMemoryData* state) {
  const SCInst* inst = state->inst();
  const bool isLast = state->group && state->group->last == state;
  if (!isLast && (!inst->IsPhi() || inst->block->IsFuncEntry())) return nullptr;
  auto* path = arena_->New<RefineMemoryPath>();
  if (isLast) {
    path->before = state->group->before;
    path->written = state->group->dwords;
  } else if (inst->block->IsLoopHeader()) {
    path->before = DataOf(inst->GetSrcOperand(kEntryEdge));
  } else {
    path->before = FindCommonState(inst, *path);
  }
  if (path->before) path->length = LengthOf(path->before) + 1;
  return path;
}

// The last state that all paths to a join pass, or null.
RefineMemoryData* ReachingStores::FindCommonState(const SCInst* join, RefineMemoryPath& path) {
  uint32_t stepsLeft = 1000;
  RefineMemoryData* common = DataOf(join->GetSrcOperand(0));
  for (uint32_t i = 1; i < join->NumSrcs(); ++i)
    for (RefineMemoryData* other = DataOf(join->GetSrcOperand(i)); common != other;)
      if (stepsLeft-- == 0 || !StepBack(LengthOf(common) < LengthOf(other) ? other : common, path.written))
        return nullptr;
  return common;
}

// Once all its states have their paths: what an iteration may write.
void ReachingStores::CloseLoop(RefineMemoryData* header) {
  const SCInst* phi = header->inst();
  RefineMemoryData* state = phi->NumSrcs() == 2 ? DataOf(phi->GetSrcOperand(kBackEdge)) : nullptr;
  WrittenDwords& written = header->path->written;
  while (state != header)
    if (!state || LengthOf(state) <= LengthOf(header) || !StepBack(state, written)) return written.AddAll();
}

// ---- child phis ----

RefineMemoryData* ReachingStores::FindOrCreateChild(RefineMemoryData* phi, const MemoryLocation& location) {
  if (RefineMemoryData* known = byLocation_.Lookup({phi, location})) return known;
  RefineMemoryData* child = NewRefineMemoryData(phi->token);
  child->kind = Kind::ChildPhi;
  child->location = location;
  phi->phiRefined.push_back(child);
  children.push_back(child);
  byLocation_.Insert({phi, location}, child);
  return child;
}

// The searches make further children.
void ReachingStores::CompleteChildren() {
  for (uint32_t i = 0; i < children.size(); ++i) {
    RefineMemoryData* child = children[i];
    for (const SCInst::src_desc& source : child->inst()->Srcs()) {
      RefineMemoryData* def = FindDef(DataOf(source.operand), child->location);
      if (!def->Defines(child->location)) Expose(def);
      child->defs.push_back(def);
    }
  }
}

namespace {

// The one definition besides itself that a child merges, or null.
RefineMemoryData* FindOnlyDef(RefineMemoryData* child) {
  for (RefineMemoryData*& def : child->defs) def = def->FindDefParent();
  RefineMemoryData* only = nullptr;
  for (RefineMemoryData* def : child->defs) {
    if (def == child || def == only) continue;
    if (only) return nullptr;
    only = def;
  }
  return only;
}

}  // namespace

// In the layout's order only back edges come too late, so it takes an iteration for each level of loops.
void ReachingStores::SimplifyChildren() {
  children.clear();
  for (const RefineMemoryData* phi : written)
    for (RefineMemoryData* child : phi->phiRefined) children.push_back(child);
  for (uint32_t before = 0; before != children.size();) {
    before = children.size();
    uint32_t kept = 0;
    for (RefineMemoryData* child : children) {
      child->same = FindOnlyDef(child);
      if (!child->same) children[kept++] = child;
    }
    children.Truncate(kept);
  }
}

}  // namespace sc
