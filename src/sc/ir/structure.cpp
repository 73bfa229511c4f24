// New loops and ifs around instructions, and operands that have to be the same in all lanes.
#include "sc/ir/structure.h"

#include <array>

#include "sc/core/compiler.h"
#include "sc/ir/builder.h"

namespace sc {

// ---- dominators ----

namespace {

// Changes the control flow graph around instructions while edges, dominators and regions are kept
// in step. A new region starts as a straight chain of empty blocks cut into an existing block;
// then a few edges are exchanged, the dominators of the blocks with changed predecessors are set
// again, and the region object is made last. The loop for a non-uniform operand is built from
// these pieces: a loop, a break at the end of its body, and a comparison with the first active
// lane's value. Other functions here find a loop's only break, or take away a header's exit edge
// that the break makes needless.
uint32_t GetDomDepth(const SCBlock* block) {
  uint32_t depth = 0;
  while ((block = block->dom.parent)) ++depth;
  return depth;
}

// The deeper block climbs first, until both are at one depth; then both climb together until they
// meet. With depths 5 and 3, a goes up two steps before the common walk. A block counts as its own
// dominator, so the result can be a or b.
SCBlock* FindCommonDominator(SCBlock* a, SCBlock* b) {
  uint32_t depthOfA = GetDomDepth(a);
  uint32_t depthOfB = GetDomDepth(b);
  for (; depthOfA > depthOfB; --depthOfA) a = a->dom.parent;
  for (; depthOfB > depthOfA; --depthOfB) b = b->dom.parent;
  for (; a != b; a = a->dom.parent) b = b->dom.parent;
  return a;
}

// Code that can't be reached has no dominators.
void MoveBelow(SCBlock* dominator, SCBlock* block) {
  if (!block->dom.parent) return;
  // A block hangs in the child list of one dominator at a time, so it has to leave the old list
  // before it enters the new one.
  RemoveDomRelation(block->dom.parent, block);
  AddDomRelation(dominator, block);
}

// For a block that isn't a loop header, after its predecessors changed.
void UpdateDominator(SCBlock* block) {
  SCBlock* dominator = nullptr;
  for (SCBlock* pred : block->preds) {
    // A block without a dominator is either the function's entry or can't be reached. The second
    // sort must not take part: its walk upwards would end at once and spoil the common dominator
    // of the others.
    const bool isReached = pred->dom.parent || pred->IsFuncEntry();
    if (isReached) dominator = dominator ? FindCommonDominator(dominator, pred) : pred;
  }
  if (dominator == block->dom.parent) return;
  if (block->dom.parent) RemoveDomRelation(block->dom.parent, block);
  AddDomRelation(dominator, block);
}

}  // namespace

// ---- new regions ----

namespace {

// Splits the block and puts empty blocks between its parts, one behind the other.
template <size_t count>
std::array<SCBlock*, count> InsertBlocksBefore(SCBlock* block, SCInst* inst) {
  // The chain grows at its end: front part, first new block, second, and so on, then the part
  // behind. Each new block goes on the edge between the last one made and the part behind, so the
  // array has the order of control flow.
  SCBlock* behind = block->cfg->SplitBlockBefore(block, inst);
  SCBlock* last = behind->GetPredecessor(0);
  std::array<SCBlock*, count> created;
  for (SCBlock*& next : created) {
    next = CreateBlockOnEdge(last, behind, false);
    RetargetBranch(last, behind, next);
    last = next;
  }
  return created;
}

template <class Region, class... Args>
Region* MakeRegion(std::initializer_list<SCBlock*> blocks, Args... args) {
  SCBlock* header = *blocks.begin();
  auto* region = header->cfg->compiler->irArena.New<Region>(header, args...);
  // The parent has to be read before the loop below gives the header its new region; afterwards
  // the region would become its own parent.
  region->parent = header->region;
  for (SCBlock* block : blocks) block->region = region;
  return region;
}

}  // namespace

IfThenElse* InsertIfThenElseBefore(SCBlock* block, SCInst* inst) {
  // The chain header, then, else, join already has the edges from header to then and from else to
  // join. Exchanging the one between then and else for two others makes the diamond. The edge to
  // the else part is added last, which makes it the header's second successor.
  const auto [header, thenPart, elsePart, join] = InsertBlocksBefore<4>(block, inst);
  RemoveEdge(thenPart, elsePart);
  AddEdge(thenPart, join);
  AddEdge(header, elsePart);

  // In the chain each block was dominated by the one before it. Now neither part lies on every way
  // to the join, so both the join and the else part belong directly below the header.
  MoveBelow(header, join);
  MoveBelow(header, elsePart);
  return MakeRegion<IfThenElse>({header, thenPart, elsePart, join}, join);
}

IfWithBreak* InsertIfBreakBefore(WhileLoop* loop, SCBlock* block, SCInst* inst) {
  // Without an instruction the chain is put at the end of the block, which is how
  // ExpandNonUniformInst() gets its test behind the body's code.
  const auto [header, breakPart, stay] = InsertBlocksBefore<3>(block, inst);
  assert(header->region && header->region->EnclosedIn(loop));
  RemoveEdge(breakPart, stay);
  AddEdge(breakPart, loop->exit);
  AddEdge(header, stay);

  MoveBelow(header, stay);
  // The loop's exit has a new predecessor, and its dominator may have to move up to a block that
  // all ways out share. For a loop made without a header exit, the first break is what gives the
  // exit a predecessor at all.
  UpdateDominator(loop->exit);
  return MakeRegion<IfWithBreak>({header, breakPart, stay}, stay);
}

WhileLoop* InsertLoopBefore(SCBlock* block, SCInst* inst, bool headerExit) {
  const auto [header, body, footer, exit] = InsertBlocksBefore<4>(block, inst);
  RemoveEdge(footer, exit);
  AddEdge(footer, header);
  if (headerExit) AddEdge(header, exit);
  // With a header exit this puts the exit below the header. Without one the exit has no
  // predecessor yet, so no dominator is found until InsertIfBreakBefore() adds an edge and
  // computes it again.
  UpdateDominator(exit);
  // The depth is taken while the header still belongs to the surrounding region, hence the 1 on
  // top.
  return MakeRegion<WhileLoop>({header, body, footer, exit}, exit, footer, header->LoopDepth() + 1);
}

// ---- ways out of loops ----

IfWithBreak* FindOnlyBreak(const WhileLoop* loop) {
  const SCBlock* leave = nullptr;
  for (const SCBlock* pred : loop->exit->preds) {
    // The header's own way out doesn't count as a break. It is either a direct edge or leads
    // through a block of the loop that only the header reaches.
    const bool isOfHeader = pred == loop->header || (pred->region == loop && pred->NumPreds() == 1 &&
                                                     pred->GetPredecessor(0) == loop->header);
    if (isOfHeader) continue;
    if (leave) return nullptr;
    leave = pred;
  }
  IfWithBreak* test = leave ? leave->region->AsIfWithBreak() : nullptr;
  // The if must lie directly in the loop, or some iterations could pass it by, and there must be
  // no continue that skips it. The order of the successors is checked too, since callers take the
  // first as the way out.
  const bool isOnlyWay = test && test->parent == loop && !loop->HasContinue() &&
                         test->header->GetSuccessor(0) == leave &&
                         test->header->GetSuccessor(1) == test->footer;
  return isOnlyWay ? test : nullptr;
}

bool LoopsLeaveByHeader(const SCCFG& cfg) {
  for (const SCBlock* block : cfg.blocks) {
    // A header with two successors already has its way out. For the others, only a break that
    // branches by one of the two instructions below makes the answer false. Its header must have
    // its branch by now.
    if (!block->IsLoopHeader() || block->NumSuccs() == 2) continue;
    const IfWithBreak* test = FindOnlyBreak(block->region->AsWhileLoop());
    if (test && test->header->GetCFInst()->Is(op::if_th_bit0, op::if_th_bit1)) return false;
  }
  return true;
}

namespace {

// From where the header's own exit edge comes in behind the loop: from the header itself, or from a block
// that serves nothing else. Null when the header has none.
SCBlock* FindHeaderExit(const WhileLoop* loop) {
  if (HasEdge(loop->header, loop->exit)) return loop->header;
  SCBlock* other = loop->header->GetSuccessor(1);
  return other && other->NumPreds() == 1 && other->NumSuccs() == 1 && HasEdge(other, loop->exit) ? other
                                                                                                 : nullptr;
}

bool RemoveHeaderExit(WhileLoop* loop) {
  SCBlock* from = FindHeaderExit(loop);
  // A branch instruction in the header means that the exit edge is really used, so it stays.
  // Exactly one break and a second predecessor make sure that the exit can still be reached
  // without the edge.
  if (!from || loop->header->GetCFInst() || loop->NumBreaks() != 1 || loop->exit->NumPreds() < 2)
    return false;

  // Phi sources are matched to predecessors by position, so the place has to be looked up, and the
  // sources removed, while the edge still exists.
  const auto place = static_cast<uint32_t>(loop->exit->WhichPredecessor(from));
  for (SCInst* phi = loop->exit->insts.First(); phi && phi->IsPhi(); phi = phi->Next())
    phi->RemoveSrcOperand(place);
  RemoveEdge(from, loop->exit);
  UpdateDominator(loop->exit);
  if (from == loop->header) return true;
  // The block in between served only this exit. Its last edge and its place in the dominator tree
  // have to go before it is deleted.
  RemoveEdge(loop->header, from);
  RemoveDomRelation(loop->header, from);
  from->RemoveAndDelete();
  return true;
}

}  // namespace

bool RemoveWhileLoopExtraEdge(SCCFG* cfg) {
  bool changed = false;
  for (SCBlock* block : cfg->blocks)
    if (block->IsLoopHeader()) changed |= RemoveHeaderExit(block->region->AsWhileLoop());
  return changed;
}

// ---- operands that have to be uniform ----

namespace {

SCBuilder WriteBefore(SCBlock* block, SCInst* position) {
  SCBuilder b(block->cfg->compiler);
  return position ? b.Before(position) : b.AtEnd(block);
}

}  // namespace

// Each round takes the first active lane's value, and all lanes with that value run the
// instruction and leave. With values 7, 7 and 3, the first round serves two lanes and the second
// round the last one. The instruction itself moves into the break part, so a lane runs it just
// once.
bool ExpandNonUniformInst(SCInst* inst, uint32_t src, bool headerExit) {
  // Operand, place and size are kept from before the conversion, which makes the source point at
  // the scalar copy. The comparison further down needs the original vector value.
  SCOperand* operand = inst->GetSrcOperand(src);
  if (!operand->IsVector()) return false;
  const uint16_t subLoc = inst->GetSrcSubLoc(src);
  const uint32_t dwords = inst->GetSrcDwordSize(src);

  WhileLoop* loop = InsertLoopBefore(inst->block, inst, headerExit);
  SCBlock* body = loop->header->GetSuccessor(0);
  IfWithBreak* test = InsertIfBreakBefore(loop, body, nullptr);
  inst->block->Remove(inst);
  test->header->GetSuccessor(0)->InsertAfterPhis(inst);

  // The value is read and compared at the end of the body, in front of the test's header, so both
  // are computed anew in each round from the lanes that are left.
  const SCInst* value = ConvertVectorOperandToScalar(inst, src, body, nullptr);
  SCInst* same = InsertMultiDwordCompareEQ(value->Dst(), 0, operand, subLoc, dwords, body, nullptr);
  SCCFG* cfg = body->cfg;
  cfg->AddToRootSet(SCBuilder(cfg->compiler).AtEnd(test->header).run(op::if_th_bit1, same));
  return true;
}

SCInst* ConvertVectorOperandToScalar(SCInst* inst, uint32_t src, SCBlock* block, SCInst* position,
                                     Vector<SCInst*>* created) {
  Vector<SCInst*> own(&block->cfg->compiler->passArena);
  if (!created) created = &own;
  created->clear();

  // The size is read before the source is replaced, and it is given back to the new source, which
  // starts at byte 0 of the scalar value.
  const uint16_t size = inst->GetSrcSize(src);
  const uint32_t dwords = inst->GetSrcDwordSize(src);
  const SCSource value = SCSource(inst->GetSrcOperand(src)).Bytes(inst->GetSrcSubLoc(src), size);
  SCBuilder b = WriteBefore(block, position);
  for (uint32_t i = 0; i < dwords; ++i) created->push_back(b.sop(op::v_readfirstlane_b32, value.Dword(i)));
  // A lane read yields one dword, so wider values are put together again. For 12 bytes there are
  // three reads and a merge, and the list holds four instructions; for one dword the read itself
  // is the last instruction.
  if (dwords > 1) {
    SCInst* merge = b.run(op::merge);
    for (uint32_t i = 0; i < dwords; ++i) merge->SetSrcOperand(i, (*created)[i]->Dst());
    b.add(merge, SCREG_STEMP, static_cast<uint16_t>(4 * dwords));
    created->push_back(merge);
  }
  inst->SetSrcOperandSublocSize(src, created->back()->Dst(), 0, size);
  return created->back();
}

SCInst* InsertMultiDwordCompareEQ(SCOperand* scalar, uint16_t scalarSubLoc, SCOperand* vector,
                                  uint16_t vectorSubLoc, uint32_t dwords, SCBlock* block, SCInst* position) {
  SCBuilder b = WriteBefore(block, position);
  SCInst* same = nullptr;
  // Takes two dwords at a time and a single one at the end: 5 dwords are compared as 2, 2 and 1,
  // at bytes 0, 8 and 16. The comparison is of integers, so equal bits are equal even for a NaN;
  // otherwise a loop that waits for equality would never let such a lane go. With 0 dwords the
  // result is null.
  for (uint32_t i = 0, step; i < dwords; i += step) {
    step = dwords - i > 1 ? 2 : 1;
    SCInst* equal = b.cmp(step == 2 ? op::v_cmp_u64 : op::v_cmp_u32, SCCMP_EQ,
                          SCSource(scalar).Bytes(scalarSubLoc + 4 * i, 4 * step),
                          SCSource(vector).Bytes(vectorSubLoc + 4 * i, 4 * step));
    same = same ? b.mask(op::s_and_b64, same, equal) : equal;
  }
  return same;
}

bool ExpandDescriptorLoad(SCInst* inst, uint32_t src, uint16_t size) {
  // A source that already has the descriptor's full size is left as it is, even in vector
  // registers; making it uniform isn't done here. For a descriptor of 16 bytes, 4 dwords end here
  // and 2 dwords are taken as its address.
  if (4 * inst->GetSrcDwordSize(src) == size) return false;
  // This has to be asked before the conversion, after which the source is scalar. It is also the
  // answer when no load follows, since then the conversion was the only change.
  const bool isVector = inst->GetSrcOperand(src)->IsVector();
  if (isVector) ConvertVectorOperandToScalar(inst, src, inst->block, inst);
  if (inst->GetSrcDwordSize(src) != 2) return isVector;

  SCBuilder b = WriteBefore(inst->block, inst);
  // The load takes the address from the source as it stands now, before the next line replaces it
  // with the loaded descriptor.
  SCInst* load = b.run(op::s_load_dword, SCSource(inst, src), 0);
  inst->SetSrcOperand(src, b.add(load, SCREG_STEMP, size));
  inst->Set(SCINST_EXEC_DEPENDENT);
  return true;
}

}  // namespace sc
