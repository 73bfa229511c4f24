/*
 * Turns the order of memory accesses into data dependence: each memory has a token in SSA form,
 * which accesses take as a source and writers also give anew. Finish first gathers what each
 * function touches, calls included, then places phis where written states meet, and last walks
 * each function's dominator tree to add the operands. On that walk current_ holds the state of
 * each memory at the place reached, and undo_ holds what to put back when a subtree is left.
 * Finish works from the notes in accesses_, so they have to be there before it runs.
 */
#include "ilc/bridge/memory_order.h"

#include "sc/analysis/dominators.h"
#include "sc/core/walk_dominated.h"
#include "sc/ir/builder.h"
#include "sc/ir/shader_info.h"
#include "sc/target/target_info.h"

namespace ilc {

using namespace sc;

namespace {

// In the order in which instructions name them.
constexpr SCRegType kTokens[kMemories] = {SCMEM_SCRATCH, SCMEM_LDS,       SCMEM_GDS,
                                          SCMEM_UAV,     SCMEM_VALIDMASK, SCMEM_RING};

// The last one is a mask of lanes.
constexpr uint16_t SizeOf(int memory) { return kTokens[memory] == SCMEM_VALIDMASK ? 8 : 4; }

// The index found is also the number of the memory's bit in Memory. A kind that isn't in the table
// would give kMemories, one past the end of current_, so RenameBlock asks IsMemoryToken first.
int MemoryOf(const SCOperand* token) {
  const auto* found = std::find(std::begin(kTokens), std::end(kTokens), token->kind);
  return static_cast<int>(found - kTokens);
}

}  // namespace

MemoryOrder::MemoryOrder(SCCFG* graph)
    : graph_(graph),
      arena_(&graph->compiler->passArena),
      accesses_(arena_),
      used_(arena_),
      m0_(arena_),
      undo_(arena_) {}

void MemoryOrder::Note(SCInst* inst, uint8_t reads, uint8_t writes) {
  // Only pixels change what others see.
  const bool isPixel = graph_->compiler->shaderInfo->IsPixelShader();
  // With the pixels' token as a source, the store depends on the last kill before it and can't
  // move ahead of it.
  if (isPixel && writes & MemoryShared && (inst->IsStore() || inst->IsAtomic())) reads |= MemoryPixels;
  // This replaces an earlier note for the instruction and clears its m0, so SetM0 has to come
  // after Reads or Writes.
  accesses_[inst->id] = {reads, writes, nullptr};
}

// A function accesses what it does itself and what its callees do.
void MemoryOrder::FindCallsAccesses() {
  // Callees may be visited after their callers, so rounds repeat until no set grows. If A calls B,
  // B calls C and they are visited in that order, what C uses reaches B in the second round and A
  // in the third; a fourth finds nothing new. Recursion ends as well, since a set has only six
  // bits to gain.
  for (bool grew = true; grew;) {
    grew = false;
    for (FuncRegion* func : graph_->functions.Reversed()) {
      uint8_t used = 0;
      for (const SCBlock* block = func->header; block != func->exit->Next(); block = block->Next()) {
        // Reads are enough here, because Writes notes its memories as reads, too.
        for (const SCInst* inst : block->insts) used |= accesses_.Get(inst->id).reads;
        if (block->calledFunc) used |= Used(block->calledFunc->header);
      }
      grew |= used != Used(func->header);
      Used(func->header) = used;
    }
  }
}

// The order matters: PlacePhis asks what callees use to find the blocks that write, and Rename
// fills in phis that must already stand.
void MemoryOrder::Finish() {
  FindCallsAccesses();
  for (int memory = 0; memory < kMemories; ++memory) PlacePhis(memory);
  for (FuncRegion* func : graph_->functions) Rename(func);
}

// ---- SSA form ----

void MemoryOrder::PlacePhis(int memory) {
  const auto bit = static_cast<uint8_t>(1 << memory);
  Vector<SCBlock*> writers(arena_);
  for (SCBlock* block : graph_->blocks) {
    // A call counts as a writer even if its callee only reads the memory, since RenameBlock lets
    // it give a new token for all that the callee uses.
    bool writes = block->calledFunc && Used(block->calledFunc->header) & bit;
    for (const SCInst* inst : block->insts) writes |= (accesses_.Get(inst->id).writes & bit) != 0;
    if (writes) writers.push_back(block);
  }
  // Without a writer the first state holds throughout, and no paths bring different ones together.
  if (writers.empty()) return;
  Vector<Vector<SCBlock*>*> frontiers(arena_);
  BuildDominatorFrontiers(false, graph_, &frontiers, true);
  Vector<bool> placed(arena_);
  // A phi is a new state itself, so its block joins the list while the loop runs, and the frontier
  // of that block gets phis in turn. The loop goes by index because push_back may move the
  // elements.
  for (uint32_t i = 0; i < writers.size(); ++i) {
    const Vector<SCBlock*>* frontier = frontiers.Get(writers[i]->id);
    for (uint32_t k = 0; frontier && k < frontier->size(); ++k) {
      SCBlock* join = frontier->begin()[k];
      // One phi for each block and memory is enough. This test also ends the loop where blocks lie
      // in each other's frontiers, as in loops of the program.
      if (placed[join->id]) continue;
      placed[join->id] = true;
      SCInst* phi = MakeSCInst(graph_->compiler, op::phi);
      phi->SetDstRegWithSize(0, kTokens[memory], 0, SizeOf(memory));
      join->Insert(phi);
      writers.push_back(join);
    }
  }
}

// Sources are added before any result, so an instruction that reads and writes takes the old state
// and leaves the new one. Reads of 10, which is MemoryLds | MemoryGlobal, append the tokens of LDS
// and then UAV.
void MemoryOrder::AddTokens(SCInst* inst, Access access) {
  for (int memory = 0; memory < kMemories; ++memory)
    if (access.reads >> memory & 1) inst->SetSrcOperand(inst->NumSrcs(), current_[memory]);
  for (int memory = 0; memory < kMemories; ++memory) {
    if (!(access.writes >> memory & 1)) continue;
    const uint32_t place = inst->NumDsts();
    inst->SetDstRegWithSize(place, kTokens[memory], 0, SizeOf(memory));
    // The old state has to be saved before the next line replaces it.
    undo_.push_back({memory, current_[memory]});
    current_[memory] = inst->GetDstOperand(place);
  }
  if (inst->AccessDataShare())
    inst->SetSrcOperand(inst->NumSrcs(), access.m0 ? access.m0 : M0(inst->block->GetOwningFunc()));
  constexpr int kLasting = MemoryGlobal | MemoryGds | MemoryRing;
  const bool lasts = access.writes & kLasting || inst->IsAtomic() || inst->Is(op::fence);
  // Roots stay even if nobody takes their token. Plain stores to scratch or group memory aren't
  // among them and live only through a later user of their state.
  if (lasts) graph_->AddToRootSet(inst);
}

// How far the data share reaches. Each function sets it anew, as callers may not need it.
SCOperand* MemoryOrder::M0(FuncRegion* func) {
  SCOperand*& m0 = m0_[func->header->id];
  if (m0) return m0;
  SCInst* set = MakeSCInst(graph_->compiler, op::s_mov_b32);
  set->SetSrcImmed(0, graph_->compiler->target->GetTotalLdsSize());
  set->SetDstRegWithSize(0, SCREG_MTEMP, graph_->compiler->NewTemp(SCREG_MTEMP), 4);
  // At the top of the first block the value reaches every access in the function, so one
  // instruction serves them all.
  func->header->InsertAfterPhis(set);
  return m0 = set->Dst();
}

void MemoryOrder::RenameBlock(SCBlock* block) {
  for (SCInst* inst : block->insts) {
    if (inst->IsPhi()) {
      if (!IsMemoryToken(inst->Dst()->kind)) continue;
      const int memory = MemoryOf(inst->Dst());
      undo_.push_back({memory, current_[memory]});
      current_[memory] = inst->Dst();
      continue;
    }
    Access access = accesses_.Get(inst->id);
    // The access is a copy, so the table keeps its note. The call takes and gives one token for
    // each memory that the callee uses, matching the sources that Rename adds to init_args.
    if (inst->Is(op::call)) access.reads = access.writes = Used(block->calledFunc->header);
    if (access.reads) AddTokens(inst, access);
  }
  // Now current_ holds what leaves this block. The phis of a loop's header, visited earlier, get
  // the source for their back edge here.
  for (SCBlock* succ : block->succs) {
    const auto edge = static_cast<uint32_t>(succ->WhichPredecessor(block));
    for (SCInst* phi = succ->insts.First(); phi && phi->IsPhi(); phi = phi->Next())
      if (IsMemoryToken(phi->Dst()->kind)) phi->SetSrcOperand(edge, current_[MemoryOf(phi->Dst())]);
  }
}

namespace {

// Whether work-items may wait for what others write to group memory: by an atomic operation, or for another
// wave behind a fence that is no barrier. Then they need the last stores, too.
bool MayWaitForGroup(const SCCFG* graph) {
  const CompilerBase* compiler = graph->compiler;
  const uint32_t size = compiler->shaderInfo->GetMaxThreadGroupSize();
  // A size of 0 counts as more than one wave. If waves have 64 lanes, a group of 64 fits into one
  // and a group of 128 doesn't.
  const bool hasWaves = size == 0 || size > static_cast<uint32_t>(compiler->target->GetWaveFrontSize());
  for (const SCBlock* block : graph->blocks)
    for (const SCInst* inst : block->insts)
      if (inst->Is(op::fence) ? hasWaves && !inst->IsSyncBarrier()
                              : inst->IsAtomic() && inst->AccessDataShare())
        return true;
  return false;
}

}  // namespace

// Gives each memory that the function uses a first state, which is also what its callers hand over, and keeps
// the last one alive.
void MemoryOrder::Rename(FuncRegion* func) {
  const uint8_t used = Used(func->header);
  SCInst* initArgs = func->header->GetFirstAfterPhis();
  while (initArgs && !initArgs->Is(op::init_args)) initArgs = initArgs->Next();
  // Stages of the graphics pipeline find each other's results in the memory of their group.
  int lasting = MemoryGlobal;
  if (!initArgs && (!graph_->compiler->shaderInfo->IsComputeShader() || MayWaitForGroup(graph_)))
    lasting |= MemoryLds;
  for (int memory = kMemories; memory-- > 0;) {
    // Clears what the function before left behind, so that its tokens don't get into this one.
    current_[memory] = nullptr;
    if (!(used >> memory & 1)) continue;
    SCInst* first = MakeSCInst(graph_->compiler, op::init_opnd);
    first->SetDstRegWithSize(0, kTokens[memory], 0, SizeOf(memory));
    initArgs ? func->header->InsertBefore(initArgs, first) : func->header->InsertAfterPhis(first);
    if (initArgs) graph_->AddToRootSet(first);
    current_[memory] = first->Dst();
  }
  if (initArgs)
    for (int memory = 0; memory < kMemories; ++memory)
      if (used >> memory & 1) initArgs->SetSrcOperand(initArgs->NumSrcs(), current_[memory]);

  const auto enter = [&](SCBlock* block) {
    const uint32_t before = undo_.size();
    RenameBlock(block);
    // Only the exit block goes on, with the final states that RenameBlock has just left in
    // current_.
    if (block != func->exit) return before;
    SCBuilder b(graph_->compiler);
    SCInst* results = block->insts.Last();
    if (results && results->Is(op::ret_values))
      b.Before(results);
    else
      b.AtEnd(block);
    // A function with init_args hands back every state it uses. Otherwise only lasting ones are
    // kept: a compute program that uses scratch and global memory ends with one term_opnd, for
    // global memory.
    for (int memory = 0; memory < kMemories; ++memory)
      if (used >> memory & 1 && (initArgs || lasting >> memory & 1)) {
        SCInst* last = b.run(op::term_opnd, current_[memory]);
        last->SetDstRegWithSize(0, SCREG_UNKNOWN, 0, 4);
        graph_->AddToRootSet(last);
      }
    return before;
  };
  // A block's states end with it.
  WalkDominated(func->header, arena_, enter, [&](uint32_t before) {
    // The newest entry goes first. If a block turned state 1 into 2 and then 3, this restores 2
    // and then 1, which is what the block's siblings in the tree have to see.
    while (undo_.size() > before) {
      const Undo undo = undo_.pop_back();
      current_[undo.memory] = undo.before;
    }
  });
}

}  // namespace ilc
