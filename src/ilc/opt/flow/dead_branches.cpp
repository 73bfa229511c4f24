#include "ilc/opt/flow/dead_branches.h"

#include "ilc/opt/flow/regions.h"
#include "ilc/opt/values/numbering.h"

namespace ilc {
namespace {

Value KnownValue(const Operand& input) {
  const int selector = FindBroadcastSwizzle(input.swizzle);
  const bool isKnown = input.parm() && SrcChannelHasData(selector) && input.parm()->KonstIsDefined(selector);
  return isKnown ? Value::OfBits(input.parm()->Data<LiteralPayload>().value[selector].value) : Value{};
}

}  // namespace

void RemoveDeadBranches(CFG* cfg) {
  bool changed = false;
  for (Block* block : cfg->blocks) {
    if (!block->IsIfHeader()) continue;
    IfRegion* region = block->ifRegion;
    const IRInst* condition = region->condition;
    const Value second = condition->OperationInputs() > 1 ? KnownValue(condition->In(2)) : Value::OfBits(0);
    const Block* path = DecidedPath(*region, KnownValue(condition->In(1)), second);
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
