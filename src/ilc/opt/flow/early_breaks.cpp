/*
 * Turns an if with a break on one path and a body on the other into an if that only breaks, with
 * the body behind it. The body is then no longer nested in the if. Regions are updated once, after
 * all ifs were tried.
 */
#include "ilc/opt/flow/early_breaks.h"

#include <utility>

#include "ilc/opt/flow/regions.h"
#include "ilc/opt/loops/iterations.h"
#include "ilc/opt/values/relations.h"

namespace ilc {
namespace {

// The break that a path comes to at once.
Block* BreakOf(const Block* path) {
  if (!path || !path->Is(BlockKind::Simple) || path->successors.size() != 1) return nullptr;
  Block* end = path->successors[0];
  return end->Is(BlockKind::Break) && end == path->Next() && end->predecessors.size() == 1 ? end : nullptr;
}

bool BreakFirst(CFG* cfg, IfRegion* region) {
  Block *header = region->header, *footer = region->footer;
  // A single predecessor means that only the body reaches the footer.
  if (header->successors.size() != 2 || footer->predecessors.size() != 1 || footer->successors.size() != 1)
    return false;
  const bool isReversed = !BreakOf(region->thenBlock);
  Block *way = isReversed ? region->elseBlock : region->thenBlock,
        *body = isReversed ? region->thenBlock : region->elseBlock;
  Block *end = BreakOf(way), *last = footer->predecessors[0];
  if (!end || !body || body == footer || body->predecessors.size() != 1 || last->successors.size() != 1)
    return false;
  // An empty body is the form that this function leaves, so a second run changes nothing.
  if (!isReversed && body == last && body->insts.IsEmpty()) return false;

  // The break has to be the then path. "if (a < b) body, else break" becomes "if (a >= b) break";
  // without an exact opposite, as for floats with NaNs, the if stays.
  if (isReversed) {
    ComparePayload& test = region->condition->Data<ComparePayload>();
    const RelOp opposite = OppositeOf(test.relation);
    if (opposite == RelNone) return false;
    test.relation = opposite;
    std::swap(header->successors[0], header->successors[1]);
    for (Block* block : {way, end}) {
      cfg->Remove(block);
      block->removed = false;
      cfg->InsertBefore(body, block);
    }
  }

  // The footer takes its place in front of the body, and leaves there what stands in it.
  while (IRInst* phi = footer->insts.First()) {
    if (phi->op() != IrPhi) break;
    // With one predecessor a phi has one value, which its readers can take directly.
    phi->ReplaceUses(ValueOnEdge(phi, 1));
    phi->Kill();
  }
  // `rest` takes over the footer's instructions and its place behind the body, as they must still
  // run after it.
  Block* rest = cfg->NewBlock();
  rest->routine = header->routine;
  cfg->InsertAfter(footer, rest);
  cfg->SplitEdge(footer, footer->successors[0], rest);
  while (IRInst* inst = footer->insts.First()) {
    inst->Remove();
    rest->Append(inst);
  }
  cfg->Splice(footer);
  footer->removed = false;
  cfg->InsertBefore(body, footer);
  cfg->SplitEdge(header, body, footer);
  // The if gets an empty else path. The order is now header, way, end, stay, footer, body, rest.
  Block* stay = cfg->NewBlock();
  stay->routine = header->routine;
  cfg->InsertBefore(footer, stay);
  cfg->SplitEdge(header, footer, stay);
  region->thenBlock = way;
  region->elseBlock = stay;
  return true;
}

}  // namespace

void BreakFirst(CFG* cfg) {
  bool changed = false;
  for (Block* block : cfg->blocks)
    if (block->IsIfHeader()) changed |= BreakFirst(cfg, block->ifRegion);
  if (changed) UpdateRegions(cfg);
}

}  // namespace ilc
