#include "ilc/opt/memory/pair_stores.h"

#include "ilc/opt/memory/location.h"

namespace ilc {
namespace {

// The later one writes both: first what lies lower. False when they are too far from each other.
bool Join(IRInst* first, IRInst* second) {
  constexpr int32_t kFarthest = 255;
  const Location a = LocationOf(first), b = LocationOf(second);
  const auto distance = static_cast<int32_t>(b.offset - a.offset);
  if (!a.IsNear(b) || distance == 0 || distance % 4 != 0 || distance < -kFarthest || distance > kFarthest)
    return false;
  const int state = StateInputOf(second, RegLDS);
  if (second->GetParm(state) != first || !first->HasSingleUse()) return false;
  second->SetParm(state, first->GetParm(StateInputOf(first, RegLDS)));
  LdsPayload how = second->Data<LdsPayload>();
  how.distance = distance < 0 ? -distance : distance;
  second->SetOpCode(IrLDSWriteRel);
  second->CopyOperand(3, distance < 0 ? first->In(2) : second->In(2));
  if (distance > 0) {
    second->CopyOperand(1, first->In(1));
    second->CopyOperand(2, first->In(2));
    how.offset = first->Data<LdsPayload>().offset;
  }
  second->Data<LdsPayload>() = how;
  first->Kill();
  return true;
}

}  // namespace

void PairStores(CFG* cfg) {
  for (Block* block : cfg->blocks) {
    IRInst* last = nullptr;  // with nothing but arithmetic behind it
    for (IRInst* inst : block->insts) {
      if (inst->op() == IrLDSWrite)
        last = last && Join(last, inst) ? nullptr : inst;
      else if (inst->Has<LdsPayload>() || !inst->Is(Attr::Alu))
        last = nullptr;
    }
  }
}

}  // namespace ilc
