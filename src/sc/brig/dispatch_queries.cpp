// Ids, sizes and pointers that a work-item may ask for.
#include "sc/brig/handlers.h"
#include "sc/target/target_info.h"

namespace sc {

using namespace HSAIL_ASM;

namespace {

// ---- what the dispatch says ----

template <HSAValue value>
void Query(BrigTranslator& t, InstBasic inst) {
  t.GenMov(t.GenBrigOperand(inst, 0), t.Value(value));
}

uint32_t DimensionOf(BrigTranslator& t, Inst inst) {
  // The dimension has to be a constant in the program, because it selects the value while
  // translating.
  const uint32_t dim = t.GetImmediate32(inst, 1);
  if (dim > 2) t.Fail(SCERR_BAD_PROGRAM, "There are three dimensions, from 0 to 2");
  return dim;
}

template <HSAValue value>
void QueryDimension(BrigTranslator& t, InstBasic inst) {
  t.GenMov(t.GenBrigOperand(inst, 0), t.Value(value, DimensionOf(t, inst)));
}

void WorkitemAbsId(BrigTranslator& t, InstBasic inst) {
  const uint32_t dim = DimensionOf(t, inst);
  // The group's id times its size, plus the id within the group: item 5 of group 2 is 133 with
  // groups of 64. It takes WorkgroupSize and not CurrentWorkgroupSize, since a smaller last group
  // would otherwise count its start from its own size.
  SCInst* first =
      t.GenOp(op::s_mul_i32, t.Value(HSAValue::WorkgroupSize, dim), t.Value(HSAValue::WorkgroupId, dim));
  t.GenOp(t.GenBrigOperand(inst, 0), op::v_add_i32, first, t.Value(HSAValue::WorkitemId, dim));
}

// Pointers are as wide as the machine model has them.
template <HSAValue value>
void QueryPointer(BrigTranslator& t, InstSeg inst) {
  // With 32-bit pointers the destination has 4 bytes and gets the low dword of the value.
  t.GenMovTruncate(t.GenBrigOperand(inst, 0), t.Value(value));
}

void NullPtr(BrigTranslator& t, InstSeg inst) { t.GenMovTruncate(t.GenBrigOperand(inst, 0), uint64_t{0}); }

// ---- what the queue says ----

constexpr uint32_t kQueueId = 28;
// These constants are byte offsets from the queue pointer, used by QueryQueue.
constexpr uint32_t kMaxCuId = 112;
constexpr uint32_t kMaxWaveId = 116;

// The value is read from the queue's memory when the kernel runs; just the offset is fixed here.
template <uint32_t offset>
void QueryQueue(BrigTranslator& t, InstBasic inst) {
  t.GenLoad(t.GenBrigOperand(inst, 0), BRIG_TYPE_B32, t.AqlDataAddr(t.Value(HSAValue::QueuePtr), offset));
}

// ---- what the hardware says ----

// The hardware's id of the wave: slot (bits 0 to 3), SIMD unit (4 and 5), compute unit and those around it
// (from 8 on).
SCInst* GetHwId(BrigTranslator& t, uint32_t firstBit, uint32_t bits) {
  constexpr uint32_t kHwId = 4;
  // The instruction takes its field as one constant: the width less 1 from bit 11 on, the first
  // bit from bit 6 on, and the register below. The 6 bits from bit 0 that WaveId asks for are 5 <<
  // 11 | 4.
  return t.GenOp(STemp(4), op::s_getreg_b32, (bits - 1) << 11 | firstBit << 6 | kHwId);
}

void CuId(BrigTranslator& t, InstBasic inst) {
  // The units around the compute unit take a number of bits that differs between chips, so the
  // target adds its part to the 5 fixed ones.
  const uint32_t bits = 5 + static_cast<uint32_t>(t.compiler->target->GetWaveHwIdSeIdSize());
  t.GenOp(t.GenBrigOperand(inst, 0), op::v_mov_b32, GetHwId(t, 8, bits));
}

void WaveId(BrigTranslator& t, InstBasic inst) {
  // Other than s_getreg_b32, s_bfe_u32 wants the plain width, from bit 16 on, and the first bit
  // below it: 0x20004 for the SIMD unit.
  const auto field = [](uint32_t firstBit, uint32_t bits) { return bits << 16 | firstBit; };
  SCInst* id = GetHwId(t, 0, 6);
  SCInst* slot = t.GenOp(STemp(4), op::s_bfe_u32, id, field(0, 4));
  // The slot goes above the two bits of the unit, which gives each wave of a compute unit its own
  // number from 0 to 63. Slot 3 on unit 2 is 3 * 4 + 2 = 14.
  SCInst* high = t.GenOp(STemp(4), op::s_lshl_b32, slot, 2);
  SCInst* unit = t.GenOp(STemp(4), op::s_bfe_u32, id, field(4, 2));
  // The parts are the same for the whole wave and are computed in scalar registers; this last step
  // brings them into the vector register of the result.
  t.GenOp(t.GenBrigOperand(inst, 0), op::v_or_b32, high, unit);
}

void LaneId(BrigTranslator& t, InstBasic inst) { t.GenOp(t.GenBrigOperand(inst, 0), op::lane_id); }

// Accesses to global memory stay on their side of it.
void Clock(BrigTranslator& t, InstBasic inst) {
  const bool hasRealTime = t.compiler->target->OpcodeIsSupported(op::s_memrealtime);
  // Both opcodes give 64 bits, but they read different counters, so the rate of the clock depends
  // on the chip.
  SCInst* time = t.GenOp(STemp(8), hasRealTime ? op::s_memrealtime : op::s_memtime);
  t.AddMemoryTokens(time, SPACE_GLOBAL, SPACE_GLOBAL);
  t.GenOp(t.GenBrigOperand(inst, 0), op::v_mov_b64, time);
}

constexpr BrigHandler kRows[] = {
    BrigHandler::Of<Query<HSAValue::Dim>>(BRIG_OPCODE_DIM),
    BrigHandler::Of<Query<HSAValue::DispatchId>>(BRIG_OPCODE_DISPATCHID),
    BrigHandler::Of<Query<HSAValue::WorkitemFlatId>>(BRIG_OPCODE_WORKITEMFLATID),
    BrigHandler::Of<QueryDimension<HSAValue::CurrentWorkgroupSize>>(BRIG_OPCODE_CURRENTWORKGROUPSIZE),
    BrigHandler::Of<QueryDimension<HSAValue::GridGroups>>(BRIG_OPCODE_GRIDGROUPS),
    BrigHandler::Of<QueryDimension<HSAValue::GridSize>>(BRIG_OPCODE_GRIDSIZE),
    BrigHandler::Of<QueryDimension<HSAValue::WorkgroupId>>(BRIG_OPCODE_WORKGROUPID),
    BrigHandler::Of<QueryDimension<HSAValue::WorkgroupSize>>(BRIG_OPCODE_WORKGROUPSIZE),
    BrigHandler::Of<QueryDimension<HSAValue::WorkitemId>>(BRIG_OPCODE_WORKITEMID),
    BrigHandler::Of<WorkitemAbsId>(BRIG_OPCODE_WORKITEMABSID),
    BrigHandler::Of<QueryPointer<HSAValue::DispatchPtr>>(BRIG_OPCODE_DISPATCHPTR),
    BrigHandler::Of<QueryPointer<HSAValue::QueuePtr>>(BRIG_OPCODE_QPTR),
    BrigHandler::Of<NullPtr>(BRIG_OPCODE_NULLPTR),
    BrigHandler::Of<QueryQueue<kQueueId>>(BRIG_OPCODE_QID),
    BrigHandler::Of<QueryQueue<kMaxCuId>>(BRIG_OPCODE_MAXCUID),
    BrigHandler::Of<QueryQueue<kMaxWaveId>>(BRIG_OPCODE_MAXWAVEID),
    BrigHandler::Of<CuId>(BRIG_OPCODE_CUID),
    BrigHandler::Of<WaveId>(BRIG_OPCODE_WAVEID),
    BrigHandler::Of<LaneId>(BRIG_OPCODE_LANEID),
    BrigHandler::Of<Clock>(BRIG_OPCODE_CLOCK),
};

}  // namespace

const BrigHandlers kDispatchQueryHandlers = kRows;

}  // namespace sc
