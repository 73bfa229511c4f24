// Finds the write that each load of a known location reads. Precise stores that follow one another in a block
// form a group, which knows the last store to each byte. A load asks the groups on its path back along the
// tokens until one has its bytes or a generic write stops it. At a phi it gets a child phi for its location,
// whose inputs are sought in the same way once all blocks have been seen.
#include "sc/opt/memory/reaching_stores.h"

#include "sc/core/compiler.h"

namespace sc {

using Kind = RefineMemoryData::Kind;

// Stores of one block and one base, with no other write between them.
struct RefineMemoryGroupState {
  RefineMemoryData* before;
  RefineMemoryData* last = nullptr;
  uint32_t exposedUpTo = 0;  // the place of the last store behind which any byte may be read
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

}  // namespace

RefineMemoryData* ReachingStores::FindDef(RefineMemoryData* state, const MemoryLocation& location) {
  while (stepsLeft_ > 0) {
    --stepsLeft_;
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
