// Operations that reach across the lanes of a wave, and secondary results.
#include "ilc/bridge/handlers.h"

namespace ilc {

using namespace sc;

namespace {

void ReadLane(IRTranslator& t, const IRInst* inst) {
  t.ForEachChannel(inst, [&](int c) {
    const SCSource value = t.Read(inst, 1, c);
    if (inst->op() != IrReadLane) return t.b.sop(op::v_readfirstlane_b32, value);
    return t.b.sop(op::v_readlane_b32, value, t.Uniform(t.Read(inst, 2, c)));
  });
}

void LaneId(IRTranslator& t, const IRInst* inst) {
  t.ForEachChannel(inst, [&](int) { return t.b.vop(op::lane_id); });
}

// A bit for each lane whose value isn't 0, in x and y.
void Ballot(IRTranslator& t, const IRInst* inst) {
  SCInst* lanes = t.b.run(op::v_cmp_u32, t.Read(inst, 1, t.FirstPosition(inst, 1)), 0);
  lanes->cond = SCCMP_NE;
  lanes->Set(SCINST_BALLOT);
  t.b.add(lanes, SCREG_STEMP, 8);
  for (int c = 0; c < 4; ++c)
    if (inst->mask[c] == kWritten) t.SetResult(inst, c, lanes, c & 1);
}

// The state of a memory behind an access is no value; what an atomic operation found there is one.
void Projection(IRTranslator& t, const IRInst* inst) {
  if (InfoOf(inst->destType).kind == RegKind::ExportSlot) return;
  for (int c = 0; c < 4; ++c)
    if (inst->mask[c] == kWritten) t.values.SetSame(inst, c, 1, c);
}

constexpr Handler kRows[] = {
    {IrReadLane, ReadLane},
    {IrReadFirstLane, ReadLane},
    {IrSPoison, ReadLane},
    {IrLaneId, LaneId},
    {IrBallot, Ballot},
    {IrProjection, Projection},
};

}  // namespace

const Handlers kLaneHandlers = kRows;

}  // namespace ilc
