#include "ilc/sched/channels.h"

#include <utility>

#include "ilc/groups/clause.h"

namespace ilc {
namespace {

// A phi or a partial write joins values of one register, and stores and exports take it as it stands. A move to another
// channel mostly keeps both values alive, which could have one register but for the new channel.
bool WantsItsPlace(const IRInst* reader, int input) {
  const bool isLoad = reader->Is(Attr::UavLoad) || reader->op() == IrScratchLoad;
  if (isLoad && KindOf(reader) == ClauseKind::None) return true;  // it is no fetch
  return reader->op() == IrPhi || reader->Is(Attr::Move) || reader->Is(Attr::MemStore) ||
         reader->Is(Attr::UavStore) || reader->Is(Attr::Gds) || reader->Is(InstExport) ||
         (reader->HasPWInput() && input == reader->NumInputs());
}

}  // namespace

bool InstHasAlternativeForm(const IRInst* inst) {
  constexpr uint32_t kMostReaders = 16;
  const OpTables& ops = inst->cfg->ops();
  const SlotNeed need = SlotNeedOf(inst);
  if (need != SlotNeed::Channels && need != SlotNeed::Trans) return false;
  if (inst->info->opClass == OpClass::Double || ops.CannotPermuteOutputs(inst->op())) return false;
  if (need == SlotNeed::Channels && !ops.ParallelOp(inst->op())) return false;
  if (!RegTypeIsGpr(inst->destType) || WrittenChannel(inst->mask) < 0 || inst->Is(InstPreNamed) ||
      inst->Is(InstExport) || inst->Is(InstCoalescingCopy) || inst->HasPWInput() ||
      inst->readers().size() > kMostReaders)
    return false;
  for (const Operand* use = inst->readers().first(); use; use = use->NextReader())
    if (WantsItsPlace(use->reader(), use->reader()->IndexOf(*use))) return false;
  return true;
}

int MoveWrite(IRInst* inst, int channel) {
  const int before = WrittenChannel(inst->mask);
  if (before == channel) return before;
  for (int i = 1; i <= inst->NumInputs(); ++i) {
    const int from = PositionFor(inst, i, before), to = PositionFor(inst, i, channel);
    if (from == to) continue;
    SwizzleOrMaskInfo& swizzle = inst->In(i).swizzle;
    swizzle[to] = std::exchange(swizzle[from], kAny);
  }
  inst->mask = ScalarMask[channel];
  return before;
}

}  // namespace ilc
