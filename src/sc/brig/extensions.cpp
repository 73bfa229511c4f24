// The vendor's operations. Most are one instruction of the chip.
#include <algorithm>

#include "sc/brig/handlers.h"

namespace sc {

using namespace HSAIL_ASM;

namespace {

// Translates the vendor's HSAIL opcodes into instructions of the chip. An opcode comes in through
// the rows behind kExtensionHandlers. The plain ones share one handler, which looks up the pair of
// opcode and type in kExtensions and emits the chip's opcode from there with its number of
// sources. A mantissa, packed sums of differences, a wave's priority and a sleep have handlers of
// their own. A new plain operation needs rows in both tables: without the handler's row its opcode
// counts as unsupported, and without the type's row OneInstruction reports its type.
struct ExtensionRow {
  BrigOpcode opcode;
  BrigTypeX type;
  SCOpcode chip;
  uint8_t sources;
};

// Opcode and type together are the key, so a type that is missing here is refused. Where an opcode
// has both U32 and B32, they give the same instruction, as QRNMSAD gives v_msad_u8 for either.
constexpr ExtensionRow kExtensions[] = {
    {BRIG_OPCODE_QRNMAX3, BRIG_TYPE_U32, op::v_max3_u32, 3},
    {BRIG_OPCODE_QRNMAX3, BRIG_TYPE_S32, op::v_max3_i32, 3},
    {BRIG_OPCODE_QRNMAX3, BRIG_TYPE_F32, op::v_max3_f32, 3},
    {BRIG_OPCODE_QRNMIN3, BRIG_TYPE_U32, op::v_min3_u32, 3},
    {BRIG_OPCODE_QRNMIN3, BRIG_TYPE_S32, op::v_min3_i32, 3},
    {BRIG_OPCODE_QRNMIN3, BRIG_TYPE_F32, op::v_min3_f32, 3},
    {BRIG_OPCODE_QRNMED3, BRIG_TYPE_U32, op::v_med3_u32, 3},
    {BRIG_OPCODE_QRNMED3, BRIG_TYPE_S32, op::v_med3_i32, 3},
    {BRIG_OPCODE_QRNMED3, BRIG_TYPE_F32, op::v_med3_f32, 3},
    {BRIG_OPCODE_QRNFLDEXP, BRIG_TYPE_F32, op::v_ldexp_f32, 2},
    {BRIG_OPCODE_QRNFLDEXP, BRIG_TYPE_F64, op::v_ldexp_f64, 2},
    {BRIG_OPCODE_QRNFREXP_EXP, BRIG_TYPE_F32, op::v_frexp_exp_i32_f32, 1},
    {BRIG_OPCODE_QRNFREXP_EXP, BRIG_TYPE_F64, op::v_frexp_exp_i32_f64, 1},
    {BRIG_OPCODE_QRNTRIG_PREOP, BRIG_TYPE_F64, op::v_trig_preop_f64, 2},
    {BRIG_OPCODE_QRNBFM, BRIG_TYPE_B32, op::v_bfm_b32, 2},
    {BRIG_OPCODE_QRNMSAD, BRIG_TYPE_U32, op::v_msad_u8, 3},
    {BRIG_OPCODE_QRNMSAD, BRIG_TYPE_B32, op::v_msad_u8, 3},
    {BRIG_OPCODE_QRNSADW, BRIG_TYPE_U32, op::v_sad_u16, 3},
    {BRIG_OPCODE_QRNSADW, BRIG_TYPE_B32, op::v_sad_u16, 3},
    {BRIG_OPCODE_QRNSADD, BRIG_TYPE_U32, op::v_sad_u32, 3},
    {BRIG_OPCODE_QRNSADD, BRIG_TYPE_B32, op::v_sad_u32, 3},
    {BRIG_OPCODE_QRNMAX, BRIG_TYPE_U32, op::v_max_u32, 2},
    {BRIG_OPCODE_QRNMAX, BRIG_TYPE_S32, op::v_max_i32, 2},
    {BRIG_OPCODE_QRNMAX, BRIG_TYPE_F32, op::v_max_f32, 2},
    {BRIG_OPCODE_QRNMAX, BRIG_TYPE_F64, op::v_max_f64, 2},
    {BRIG_OPCODE_QRNMIN, BRIG_TYPE_U32, op::v_min_u32, 2},
    {BRIG_OPCODE_QRNMIN, BRIG_TYPE_S32, op::v_min_i32, 2},
    {BRIG_OPCODE_QRNMIN, BRIG_TYPE_F32, op::v_min_f32, 2},
    {BRIG_OPCODE_QRNMIN, BRIG_TYPE_F64, op::v_min_f64, 2},
};

void OneInstruction(BrigTranslator& t, InstBasic inst) {
  const auto row = std::find_if(std::begin(kExtensions), std::end(kExtensions), [&](const ExtensionRow& r) {
    return r.opcode == inst.opcode() && r.type == inst.type();
  });
  if (row == std::end(kExtensions)) return t.UnsupportedType(inst);
  SCInst* result = t.GenBrigOp(row->chip, inst, row->sources);
  // Nothing in the instruction says how denormals count, but those of doubles are always kept.
  if (SCInstVectorAlu* alu = result->AsSCInstVectorAlu(); alu && row->type == BRIG_TYPE_F64)
    alu->denormMode = DENORM_KEEP_KEEP;
  // As max and min have it.
  if (result->Is(op::v_max_f32, op::v_max_f64, op::v_min_f32, op::v_min_f64))
    result->AsSCInstVectorAlu()->ieeeMode = SCIEEE_OFF;
}

void Mantissa(BrigTranslator& t, InstBasic inst) {
  // GenNativeFloatOp is used rather than a row of the table because it also handles halves: it
  // widens them to single precision, takes the mantissa there and narrows the result.
  const BrigOperands x(t, inst);
  t.GenNativeFloatOp(x.dst, x.a, inst.type(), op::v_frexp_mant_f32, op::v_frexp_mant_f64);
}

// Of the second source, the chip takes four bytes.
template <SCOpcode opcode>
void ManySumsOfDifferences(BrigTranslator& t, InstBasic inst) {
  // The first source, the sums so far and the result are 64 bits wide, the last two as four sums
  // of 16 bits each.
  if (inst.type() != BRIG_TYPE_U64 && inst.type() != BRIG_TYPE_B64) return t.UnsupportedType(inst);
  const BrigOperands x(t, inst);
  t.GenOp(x.dst, opcode, x.a, x.b.lo32(), x.c);
}

// A priority that isn't known beforehand can't be set, and nothing depends on it.
void Priority(BrigTranslator& t, InstBasic inst) {
  constexpr uint64_t kHighest = 3;
  const AnyOperand priority = t.GenBrigOperand(inst, 0);
  if (!priority.IsImmed()) return;
  // The minimum is taken in 64 bits, before the cast: 0x100000000 becomes 3, where casting first
  // would make it 0.
  const auto level = static_cast<uint32_t>(std::min(priority.immed(), kHighest));
  // The instruction has no destination, so no reader keeps it alive. The root set does.
  t.cfg->AddToRootSet(t.GenOp(AnyOperand(), op::s_setprio, level));
}

// A wish that may be left open.
void Sleep(BrigTranslator&, InstBasic) {}

// QRNSLEEP has a row although its handler emits nothing, since an opcode without a row would count
// as unsupported.
constexpr BrigHandler kRows[] = {
    BrigHandler::Of<OneInstruction>(BRIG_OPCODE_QRNMAX3),
    BrigHandler::Of<OneInstruction>(BRIG_OPCODE_QRNMIN3),
    BrigHandler::Of<OneInstruction>(BRIG_OPCODE_QRNMED3),
    BrigHandler::Of<OneInstruction>(BRIG_OPCODE_QRNFLDEXP),
    BrigHandler::Of<OneInstruction>(BRIG_OPCODE_QRNFREXP_EXP),
    BrigHandler::Of<Mantissa>(BRIG_OPCODE_QRNFREXP_MANT),
    BrigHandler::Of<OneInstruction>(BRIG_OPCODE_QRNTRIG_PREOP),
    BrigHandler::Of<OneInstruction>(BRIG_OPCODE_QRNBFM),
    BrigHandler::Of<Sleep>(BRIG_OPCODE_QRNSLEEP),
    BrigHandler::Of<Priority>(BRIG_OPCODE_QRNPRIORITY),
    BrigHandler::Of<OneInstruction>(BRIG_OPCODE_QRNMSAD),
    BrigHandler::Of<ManySumsOfDifferences<op::v_qsad_pk_u16_u8>>(BRIG_OPCODE_QRNQSAD),
    BrigHandler::Of<ManySumsOfDifferences<op::v_mqsad_pk_u16_u8>>(BRIG_OPCODE_QRNMQSAD),
    BrigHandler::Of<OneInstruction>(BRIG_OPCODE_QRNSADW),
    BrigHandler::Of<OneInstruction>(BRIG_OPCODE_QRNSADD),
    BrigHandler::Of<OneInstruction>(BRIG_OPCODE_QRNMAX),
    BrigHandler::Of<OneInstruction>(BRIG_OPCODE_QRNMIN),
};

}  // namespace

const BrigHandlers kExtensionHandlers = kRows;

}  // namespace sc
