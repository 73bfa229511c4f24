/*
 * Decides ifs whose inputs already settle the comparison, cuts the edge to the path not taken and
 * dissolves the if. Blocks that can't be reached any more are removed once, after the walk over
 * all blocks, and then the regions are updated.
 */
#include "ilc/opt/flow/dead_branches.h"

#include "ilc/opt/flow/regions.h"
#include "ilc/opt/values/numbering.h"

namespace ilc {
namespace {

Value ValueOf(const Operand& input) {
  const int selector = FindBroadcastSwizzle(input.swizzle);
  IRInst* def = input.parm();
  if (!def || !SrcChannelHasData(selector)) return {};
  return def->KonstIsDefined(selector) ? Value::OfBits(def->Data<LiteralPayload>().value[selector].value)
                                       : Value::Of(def, selector);
}

}  // namespace

void RemoveDeadBranches(CFG* cfg) {
  bool changed = false;
  for (Block* block : cfg->blocks) {
    if (!block->IsIfHeader()) continue;
    IfRegion* region = block->ifRegion;
    const IRInst* condition = region->condition;
    // A condition with one input compares it with 0.
    const Value second = condition->OperationInputs() > 1 ? ValueOf(condition->In(2)) : Value::OfBits(0);
    const Block* path = DecidedPath(*region, ValueOf(condition->In(1)), second);
    if (!path) continue;
    cfg->RemoveEdge(block, path == region->thenBlock ? region->elseBlock : region->thenBlock);
    DissolveIf(region);
    changed = true;
  }
  if (!changed) return;
  RemoveUnreachable(cfg);
  UpdateRegions(cfg);
}

}  // namespace ilc
