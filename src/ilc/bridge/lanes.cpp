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

// A shift or a pattern tells whom each lane reads.
void ReadOther(IRTranslator& t, const IRInst* inst) {
  constexpr int32_t kRow = 1, kQuad = 6, kMask = 7;
  constexpr SCLaneControl kControls[] = {SCLANE_WAVE_MOVE,       SCLANE_ROW_MOVE,    SCLANE_ROW_MIRROR,
                                         SCLANE_ROW_HALF_MIRROR, SCLANE_BROADCAST15, SCLANE_BROADCAST31,
                                         SCLANE_QUAD_PERMUTE};
  const LanePayload& how = inst->Data<LanePayload>();
  if (how.mode < 0 || how.mode > kMask) t.Unsupported(inst);
  if (how.mode == kMask)
    return t.ForEachChannel(inst, [&](int c) {
      SCInst* swizzle = t.b.vop(op::ds_swizzle_b32, t.Read(inst, 1, c));
      swizzle->As<SCInstDataShare>()->SetOffset(static_cast<uint32_t>(how.pattern));
      return swizzle;
    });
  // A wave's lanes move by one.
  if (!t.target.OpcodeIsSupported(op::v_read_other_b32) || (how.mode == 0 && how.select != 1))
    t.Unsupported(inst);
  t.ForEachChannel(inst, [&](int c) {
    const SCSource sources[] = {t.b.vop(op::v_mov_b32, t.Read(inst, 1, c)), how.rowMask, how.bankMask,
                                how.select};
    const bool hasSelect = how.mode == kRow || how.mode == kQuad;
    SCInst* read = t.b.emit(op::v_read_other_b32, SCREG_VTEMP, sources, hasSelect ? 4 : 3);
    auto* alu = read->As<SCInstVectorAlu>();
    alu->laneControl = kControls[how.mode];
    if (how.mode <= kRow) alu->laneDirection = static_cast<SCLaneDirection>(how.pattern);
    alu->boundControl = how.bound;
    return read;
  });
}

// What a lane has that each lane names for itself.
void ReceiveLane(IRTranslator& t, const IRInst* inst) {
  const int first = FindFirstWrittenChannel(inst->mask);
  if (first < 0) return;
  const SCSource lane = t.b.vop(op::v_mov_b32, t.Read(inst, 2, first));
  // Who doesn't get it.
  SCInst* others = t.b.run(op::v_cmp_u32, t.Read(inst, 4, first), 0);
  others->cond = SCCMP_NE;
  t.b.add(others, SCREG_BOOL, 8);
  if (inst->Data<LanePayload>().mode == 0) {
    SCInst* isThere = t.b.run(op::lane_active, lane);
    t.b.add(isThere, SCREG_BOOL, 8);
    t.b.add(isThere, SCREG_VTEMP, 8);
    SCInst* either = t.b.run(op::s_orn2_b64, others, isThere);
    t.b.add(either, SCREG_BOOL, 8);
    others = either;
  }
  t.ForEachChannel(inst, [&](int c) {
    const SCSource value = t.b.vop(op::v_mov_b32, t.Read(inst, 1, c)), instead = t.Read(inst, 3, c);
    SCInst* received = t.b.vop(op::v_receivelane_b32, value, lane, 0, 0);
    received->As<SCInstVectorAlu>()->receiveMode = static_cast<uint8_t>(inst->Data<LanePayload>().mode);
    return t.b.vop(op::v_cndmask_b32, others, received, instead);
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
  if (t.info->IsPixelShader()) t.order.Reads(lanes, MemoryPixels);
  for (int c = 0; c < 4; ++c)
    if (inst->mask[c] == kWritten) t.SetResult(inst, c, lanes, c & 1);
}

void GetStatus(IRTranslator& t, const IRInst* inst) {
  for (int c = 0; c < 4; ++c)
    if (inst->mask[c] == kWritten) t.values.SetSame(inst, c, 1, c);
}

// The state of a memory behind an access is no value; what an atomic operation found there is one, and so is
// the status of a fetch.
void Projection(IRTranslator& t, const IRInst* inst) {
  if (inst->Data<ProjectionPayload>().status) {
    const IRInst* fetch = inst->GetParm(1);
    const SCInst* load = fetch ? t.FindStatus(fetch) : nullptr;
    if (!load) t.Unsupported(inst);
    return t.ForEachChannel(
        inst, [=](int) { return load; }, load->Dst()->size / 4 - 1);
  }
  if (InfoOf(inst->destType).kind == RegKind::ExportSlot) return;
  for (int c = 0; c < 4; ++c)
    if (inst->mask[c] == kWritten) t.values.SetSame(inst, c, 1, c);
}

constexpr Handler kRows[] = {
    {IrReadLane, ReadLane},   {IrReadFirstLane, ReadLane},  {IrSPoison, ReadLane},
    {IrReadOther, ReadOther}, {IrReceiveLane, ReceiveLane}, {IrLaneId, LaneId},
    {IrBallot, Ballot},       {IrProjection, Projection},   {IrGetSampleReturnCode, GetStatus},
};

}  // namespace

const Handlers kLaneHandlers = kRows;

}  // namespace ilc
