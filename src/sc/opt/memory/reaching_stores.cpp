// Finds the write that each load of a known location reads. Precise stores that follow one another in a block
// form a group, which knows the last store to each byte. A load asks the groups on its way back along the
// tokens until one has its bytes or a generic write stops it. At a phi it gets a child phi for its location,
// whose inputs are sought in the same way once all blocks have been seen.
#include "sc/opt/memory/reaching_stores.h"

#include "sc/core/compiler.h"

namespace sc {

using Kind = SCRefineMemoryData::Kind;

// Stores of one block and one base, with no other write between them.
struct SCRefineMemoryGroupState {
  SCRefineMemoryData* before;
  SCRefineMemoryData* last = nullptr;
  uint32_t exposedUpTo = 0;  // the place of the last store behind which any byte may be read
};

SCRefineMemoryData* SCRefineMemoryData::FindDefParent() {
  SCRefineMemoryData* parent = this;
  while (parent->same) parent = parent->same;
  for (SCRefineMemoryData* data = this; data->same;) data = std::exchange(data->same, parent);
  return parent;
}

SCReachingStores::SCReachingStores(SCCFG* cfg, SCRegType memory)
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
  for (SCPreciseLoad& load : loads) load.def = load.def->FindDefParent();
}

SCRefineMemoryData* SCReachingStores::NewRefineMemoryData(SCOperand* token) {
  auto* data = arena_->New<SCRefineMemoryData>(arena_, token);
  data->id = all.size();
  all.push_back(data);
  return data;
}

SCRefineMemoryData* SCReachingStores::DataOf(SCOperand* token) {
  SCRefineMemoryData* data = byToken_.Lookup(token);
  if (!data) byToken_.Insert(token, data = NewRefineMemoryData(token));
  return data;
}

// ---- the walk through the program ----

void SCReachingStores::ProcessInst(SCInst* inst) {
  // Locations times joins can grow with the square of the program. Each access pays for some steps of the
  // searches; without any left, a search ends where it stands.
  constexpr uint64_t kStepsPerAccess = 128;
  SCRefineMemoryData* after = nullptr;
  for (SCOperand* dst : inst->Dsts())
    if (dst && dst->kind == memory_) written.push_back(after = DataOf(dst));

  for (uint32_t i = 0; i < inst->NumSrcs() && !inst->IsPhi(); ++i) {
    if (inst->GetSrcOperand(i)->kind != memory_) continue;
    stepsLeft_ += kStepsPerAccess;
    SCRefineMemoryData* before = DataOf(inst->GetSrcOperand(i));
    const std::optional<SCMemoryLocation> location = FindPreciseLocation(inst);
    if (location && inst->IsLoad())
      AddLoad(inst, i, *location);
    else if (location)
      AddStore(after, before, *location);
    else if (!inst->IsStore() || inst->block->cfg->IsInRootSet(inst))
      Expose(before);
  }
}

void SCReachingStores::AddLoad(SCInst* inst, uint32_t tokenSrc, const SCMemoryLocation& location) {
  SCRefineMemoryData* def = FindDef(DataOf(inst->GetSrcOperand(tokenSrc)), location);
  if (!def->Defines(location)) Expose(def);
  loads.push_back({inst, tokenSrc, location, def});
}

void SCReachingStores::AddStore(SCRefineMemoryData* store, SCRefineMemoryData* before,
                                const SCMemoryLocation& location) {
  const bool joins = before->group && before->group->last == before && before->location.HasBaseOf(location) &&
                     before->inst()->block == store->inst()->block;
  SCRefineMemoryGroupState* group =
      joins ? before->group : arena_->New<SCRefineMemoryGroupState>(SCRefineMemoryGroupState{before});
  SCRefineMemoryData* earlier = FindFixedDef(group, location);
  if (earlier && earlier->Defines(location) && earlier->place > group->exposedUpTo)
    earlier->overwritten = true;

  store->kind = Kind::Store;
  store->location = location;
  store->group = group;
  store->place = joins ? before->place + 1 : 1;
  group->last = store;
  for (uint32_t i = 0; i < location.size; ++i) byLocation_.Replace({group, location.Byte(i)}, store);
}

void SCReachingStores::Expose(SCRefineMemoryData* state) {
  exposed.push_back(state);
  if (state->group) state->group->exposedUpTo = std::max(state->group->exposedUpTo, state->place);
}

// ---- the search for a location's definition ----

namespace {

// In an earlier round a base that the loop computes was another address.
bool CanLookThrough(const SCInst* inst, const SCMemoryLocation& location) {
  if (!inst || !inst->IsPhi() || inst->block->IsFuncEntry()) return false;
  const SCInst* base = location.base ? location.base->Def() : nullptr;
  return !inst->block->IsLoopHeader() || !base || !base->block ||
         !base->block->region->EnclosedIn(inst->block->region);
}

}  // namespace

SCRefineMemoryData* SCReachingStores::FindDef(SCRefineMemoryData* state, const SCMemoryLocation& location) {
  while (stepsLeft_ > 0) {
    --stepsLeft_;
    if (CanLookThrough(state->inst(), location)) return FindOrCreateChild(state, location);
    const SCRefineMemoryGroupState* group = state->group;
    if (!group || group->last != state || !state->location.HasBaseOf(location)) break;
    if (SCRefineMemoryData* store = FindFixedDef(group, location)) return store;
    state = group->before;
  }
  return state;
}

// The group's last store to any of the bytes.
SCRefineMemoryData* SCReachingStores::FindFixedDef(const SCRefineMemoryGroupState* group,
                                                   const SCMemoryLocation& location) const {
  SCRefineMemoryData* last = nullptr;
  for (uint32_t i = 0; i < location.size; ++i) {
    SCRefineMemoryData* store = byLocation_.Lookup({group, location.Byte(i)});
    if (store && (!last || store->place > last->place)) last = store;
  }
  return last;
}

// ---- child phis ----

SCRefineMemoryData* SCReachingStores::FindOrCreateChild(SCRefineMemoryData* phi,
                                                        const SCMemoryLocation& location) {
  if (SCRefineMemoryData* known = byLocation_.Lookup({phi, location})) return known;
  SCRefineMemoryData* child = NewRefineMemoryData(phi->token);
  child->kind = Kind::ChildPhi;
  child->location = location;
  phi->phiRefined.push_back(child);
  children.push_back(child);
  byLocation_.Insert({phi, location}, child);
  return child;
}

// The searches make further children.
void SCReachingStores::CompleteChildren() {
  for (uint32_t i = 0; i < children.size(); ++i) {
    SCRefineMemoryData* child = children[i];
    for (const SCInst::src_desc& source : child->inst()->Srcs()) {
      SCRefineMemoryData* def = FindDef(DataOf(source.operand), child->location);
      if (!def->Defines(child->location)) Expose(def);
      child->defs.push_back(def);
    }
  }
}

namespace {

// The one definition besides itself that a child merges, or null.
SCRefineMemoryData* FindOnlyDef(SCRefineMemoryData* child) {
  for (SCRefineMemoryData*& def : child->defs) def = def->FindDefParent();
  SCRefineMemoryData* only = nullptr;
  for (SCRefineMemoryData* def : child->defs) {
    if (def == child || def == only) continue;
    if (only) return nullptr;
    only = def;
  }
  return only;
}

}  // namespace

// In the layout's order only back edges come too late, so it takes a round for each level of loops.
void SCReachingStores::SimplifyChildren() {
  children.clear();
  for (const SCRefineMemoryData* phi : written)
    for (SCRefineMemoryData* child : phi->phiRefined) children.push_back(child);
  for (uint32_t before = 0; before != children.size();) {
    before = children.size();
    uint32_t kept = 0;
    for (SCRefineMemoryData* child : children) {
      child->same = FindOnlyDef(child);
      if (!child->same) children[kept++] = child;
    }
    children.Truncate(kept);
  }
}

}  // namespace sc
