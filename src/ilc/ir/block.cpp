// Blocks: their instructions.
#include "ilc/ir/block.h"

#include "ilc/ir/cfg.h"

namespace ilc {

// Puts instructions into a block and answers questions about places in it. Each insertion links
// the instruction into the list and then goes through Placed, which ties it to the block and drops
// the numbering. Precedes numbers the block again only when it is next asked, so a run of
// insertions costs no counting. WhichPredecessor likewise keeps its last hit, as the start of the
// next search.
const char* TypeName(BlockKind kind) {
  // Indexed by the enum's value, so the names must stand in the order of BlockKind.
  static constexpr const char* kNames[] = {"SIMPLE",
                                           "ENTRY",
                                           "EXIT",
                                           "ANY",
                                           "LOOP_HEADER",
                                           "LOOP_FOOTER",
                                           "POST_LOOP_FOOTER",
                                           "IF_HEADER",
                                           "IF_FOOTER",
                                           "JUMP_TABLE",
                                           "JUMP_TABLE_FOOTER",
                                           "BREAK",
                                           "CONTINUE",
                                           "BARRIER",
                                           "CALL_BLOCK",
                                           "SUBR_ENTRY",
                                           "SUBR_EXIT",
                                           "INLINE_FUNC_END",
                                           "MIRROR"};
  return kNames[static_cast<int>(kind)];
}

bool Block::HasLoop() const {
  return kind == BlockKind::LoopHeader || kind == BlockKind::LoopFooter ||
         kind == BlockKind::PostLoopFooter || kind == BlockKind::Break || kind == BlockKind::Continue;
}

int Block::WhichPredecessor(const Block* block) const {
  const uint32_t count = predecessors.size();
  // Begins at the last hit and wraps around: with 3 predecessors and lastAsked 2 it looks at 2, 0
  // and 1. A hit that lies behind the end, since predecessors have gone, starts at 0.
  for (uint32_t i = 0, place = lastAsked; i < count; ++i, ++place) {
    if (place >= count) place = 0;
    if (predecessors.begin()[place] != block) continue;
    lastAsked = place;
    return static_cast<int>(place);
  }
  return -1;
}

namespace {

void Placed(Block* block, IRInst* inst) {
  inst->block = block;
  inst->Mark(InstAlive);
  block->numbered = false;
  // A line that the instruction brings along is kept.
  if (block->kind != BlockKind::Entry && inst->line < 0) inst->line = block->cfg->currentLine;
}

}  // namespace

void Block::Append(IRInst* inst) {
  insts.Append(inst);
  Placed(this, inst);
}

void Block::Insert(IRInst* inst) {
  insts.Insert(inst);
  Placed(this, inst);
}

void Block::InsertBefore(IRInst* position, IRInst* inst) {
  inst->sc::DListNode::InsertBefore(position);
  Placed(this, inst);
}

void Block::InsertAfter(IRInst* position, IRInst* inst) {
  inst->sc::DListNode::InsertAfter(position);
  Placed(this, inst);
}

IRInst* Block::FirstAfterPhis() const {
  IRInst* inst = insts.First();
  while (inst && inst->op() == IrPhi) inst = inst->Next();
  return inst;
}

void Block::InsertAfterPhis(IRInst* inst) {
  IRInst* position = FirstAfterPhis();
  // There is no position when the block is empty or holds nothing but phis; then its end is the
  // right place.
  position ? InsertBefore(position, inst) : Append(inst);
}

void Block::AppendBeforeControl(IRInst* inst) {
  IRInst* last = insts.Last();
  last && last->Is(InstControl) ? InsertBefore(last, inst) : Append(inst);
}

bool Block::Precedes(const IRInst* first, const IRInst* second) const {
  if (!numbered) {
    uint32_t order = 0;
    for (const IRInst* inst : insts) inst->order = order++;
    numbered = true;
  }
  // Numbers compare only within one block. An instruction doesn't precede itself.
  return first->order < second->order;
}

}  // namespace ilc
