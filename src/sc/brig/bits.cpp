// Logic, shifts, fields of bits and counting.
#include <algorithm>

#include "sc/brig/handlers.h"

namespace sc {

using namespace HSAIL_ASM;

namespace {

// Translates HSAIL instructions for logic, shifts, bit fields and bit counts into machine
// instructions. The table kRows binds each opcode to a handler, which then chooses by the operand
// type: 32 bits often map to one instruction, while 64 bits are built from dword halves or 64 bit
// shifts. Types that a handler doesn't cover are reported through the translator, which also emits
// all the code. The handlers for masks and for the first bit rest on the BrigTranslator methods at
// the end.
bool IsDword(uint32_t type) { return getBitSize(type) == 32; }
bool IsLong(uint32_t type) { return getBitSize(type) == 64; }

// ---- logic and shifts ----

struct LogicOps {
  SCOpcode dword;
  SCOpcode mask;  // for a bit of each lane
};

LogicOps LogicOpsOf(uint32_t opcode) {
  switch (opcode) {
    case BRIG_OPCODE_AND:
      return {op::v_and_b32, op::s_and_b64};
    case BRIG_OPCODE_OR:
      return {op::v_or_b32, op::s_or_b64};
    case BRIG_OPCODE_XOR:
      return {op::v_xor_b32, op::s_xor_b64};
    // Only NOT gets here, as kRows binds GenBooleanOp to no other opcode without a case above.
    default:
      return {op::v_not_b32, op::s_not_b64};
  }
}

// The bits of a value don't affect each other here, so 64 bits are handled as two independent
// dwords. A B1 value is a mask over the lanes and takes the scalar 64 bit instruction.
void GenBooleanOp(BrigTranslator& t, InstBasic inst) {
  const LogicOps ops = LogicOpsOf(inst.opcode());
  const uint32_t sources = inst.opcode() == BRIG_OPCODE_NOT ? 1 : 2;
  switch (inst.type()) {
    case BRIG_TYPE_B1:
      t.GenBrigOp(ops.mask, inst, sources);
      break;
    case BRIG_TYPE_B32:
      t.GenBrigOp(ops.dword, inst, sources);
      break;
    case BRIG_TYPE_B64: {
      const BrigOperands x(t, inst);
      if (sources == 1)
        t.GenOpHalves(x.dst, ops.dword, x.a);
      else
        t.GenOpHalves(x.dst, ops.dword, x.a, x.b);
      break;
    }
    default:
      t.UnsupportedType(inst);
  }
}

// Left shifts are the same for both signs; to the right, a signed type brings in copies of its
// sign bit. Other types give op::none, which Shift must catch before it emits anything.
SCOpcode ShiftOpcode(bool left, uint32_t type) {
  switch (type) {
    case BRIG_TYPE_U32:
      return left ? op::v_lshl_b32 : op::v_lshr_b32;
    case BRIG_TYPE_S32:
      return left ? op::v_lshl_b32 : op::v_ashr_i32;
    case BRIG_TYPE_U64:
      return left ? op::v_lshl_b64 : op::v_lshr_b64;
    case BRIG_TYPE_S64:
      return left ? op::v_lshl_b64 : op::v_ashr_i64;
    default:
      return op::none;
  }
}

void Shift(BrigTranslator& t, InstBasic inst) {
  const SCOpcode opcode = ShiftOpcode(inst.opcode() == BRIG_OPCODE_SHL, inst.type());
  if (opcode == op::none) return t.UnsupportedType(inst);
  t.GenBrigOp(opcode, inst, 2);
}

// ---- fields ----

uint32_t LowBits(const AnyOperand& immed, uint32_t bits) {
  // Needs bits to be a power of two. Immediates wrap like counts in registers: with 64, an
  // immediate of 70 gives 6 and one of 64 gives 0.
  return static_cast<uint32_t>(immed.immed()) & (bits - 1);
}

SCInst* GenBitExtract64(BrigTranslator& t, const AnyOperand& dst, const AnyOperand& value,
                        const AnyOperand& offset, const AnyOperand& width, bool isSigned) {
  const SCOpcode shiftRight = isSigned ? op::v_ashr_i64 : op::v_lshr_b64;
  // Must come first, since the code for immediates would shift by 64 for an empty field. A width
  // of 64 ends here, too, as its low six bits are 0.
  if (width.IsImmed() && LowBits(width, 64) == 0) return t.GenOp(dst, op::v_mov_b64, uint64_t{0});
  if (width.IsImmed() && offset.IsImmed()) {
    // A field that leaves the register ends there, as those of 32 bits do.
    const uint32_t first = LowBits(offset, 64);
    const uint32_t bits = std::min(LowBits(width, 64), 64 - first);
    // Pushes the field against the top and then down, so that the right shift clears or sign-fills
    // all above it. Offset 8 and width 16 shift by 40 and 48; offset 60 and width 8 keep 4 bits
    // and shift by 0 and 60.
    return t.GenOp(dst, shiftRight, t.GenOp(op::v_lshl_b64, value, 64 - first - bits), 64 - bits);
  }
  AnyOperand bits, unused;
  if (width.IsImmed()) {
    bits = LowBits(width, 64);
    unused = 64 - LowBits(width, 64);
  } else {
    bits = t.GenOp(op::v_and_b32, width, 63);
    unused = t.GenOp(op::v_sub_i32, 64, bits);
  }
  // An offset in a register can't be clipped beforehand. This shift fills in zeros or the sign
  // from the top, so a field that leaves the register still comes out as with immediates.
  SCInst* atZero = t.GenOp(shiftRight, value, offset);
  SCInst* atTop = t.GenOp(op::v_lshl_b64, atZero, unused);
  // An immediate width is 1 to 63 by now, so the field can't be empty.
  if (width.IsImmed()) return t.GenOp(dst, shiftRight, atTop, unused);
  SCInst* field = t.GenOp(shiftRight, atTop, unused);
  // A width of 0 makes unused 64, and the shifts see only the low six bits of that, which are 0.
  // The field would be the whole shifted value, so zero is selected instead.
  SCInst* isEmpty = t.GenOp(op::v_cmp_u32, bits, 0, SCCMP_EQ);
  return t.GenCndMask(dst, isEmpty, field, uint64_t{0});
}

void GenBitExtract(BrigTranslator& t, InstBasic inst) {
  const bool isSigned = isSignedType(inst.type());
  if (IsDword(inst.type())) {
    t.GenBrigOp(isSigned ? op::v_bfe_i32 : op::v_bfe_u32, inst, 3);
  } else if (IsLong(inst.type())) {
    const BrigOperands x(t, inst);
    GenBitExtract64(t, x.dst, x.a, x.b, x.c, isSigned);
  } else {
    t.UnsupportedType(inst);
  }
}

AnyOperand GenBitMask64(BrigTranslator& t, const AnyOperand& offset, const AnyOperand& width) {
  constexpr uint64_t kOne = 1;
  // Folds to a constant without any instruction: offset 4 and width 8 give 0xff0. A width of 0
  // gives 0, and bits pushed beyond bit 63 are lost.
  if (offset.IsImmed() && width.IsImmed()) return ((kOne << LowBits(width, 64)) - 1) << LowBits(offset, 64);
  SCInst* end = t.GenOp(VTemp(8), op::v_lshl_b64, kOne, width);
  // Subtracting 1 from a single bit sets all bits below it. The borrow has to pass into the high
  // dword, or widths of 32 and more would leave the high half wrong.
  SCInst* ones = t.GenOpWithCarry(VTemp(8), op::v_sub_i32, op::v_subb_u32, end, kOne);
  return t.GenOp(op::v_lshl_b64, ones, offset);
}

void BitMask(BrigTranslator& t, InstBasic inst) {
  const BrigOperands x(t, inst);
  // The mask may be a bare constant, so a merge of one source brings it into the destination.
  if (IsDword(inst.type()))
    t.GenOp(x.dst, op::merge, t.GenBitMask32(x.a, x.b));
  else if (IsLong(inst.type()))
    t.GenOp(x.dst, op::merge, GenBitMask64(t, x.a, x.b));
  else
    t.UnsupportedType(inst);
}

void GenBitInsert(BrigTranslator& t, InstBasic inst) {
  const BrigOperands x(t, inst);
  const AnyOperand &base = x.a, &insert = x.b, &offset = x.c, &width = x.d;
  if (IsDword(inst.type())) {
    const AnyOperand mask = t.GenBitMask32(offset, width);
    // Takes the field where the mask is 1 and the base elsewhere, so excess high bits of the
    // inserted value drop out. Inserting 5 at offset 4 with width 4 into 0xffff uses mask 0xf0 and
    // field 0x50 and gives 0xff5f.
    t.GenOp(x.dst, op::v_bfi_b32, mask, t.GenOp(op::v_lshl_b32, insert, offset), base);
  } else if (IsLong(inst.type())) {
    const AnyOperand mask = GenBitMask64(t, offset, width);
    const AnyOperand field = t.GenOp(op::v_lshl_b64, insert, offset);
    t.GenOpHalves(x.dst, op::v_bfi_b32, mask, field, base);
  } else {
    t.UnsupportedType(inst);
  }
}

void BitSelect(BrigTranslator& t, InstBasic inst) {
  const BrigOperands x(t, inst);
  if (IsDword(inst.type()))
    t.GenOp(x.dst, op::v_bfi_b32, x.a, x.b, x.c);
  else if (IsLong(inst.type()))
    t.GenOpHalves(x.dst, op::v_bfi_b32, x.a, x.b, x.c);
  else
    t.UnsupportedType(inst);
}

void BitReverse(BrigTranslator& t, InstBasic inst) {
  const BrigOperands x(t, inst);
  if (IsDword(inst.type())) {
    t.GenOp(x.dst, op::v_bfrev_b32, x.a);
  } else if (IsLong(inst.type())) {
    // Bit 0 becomes bit 63, so the halves change places besides being reversed.
    SCInst* high = t.GenOp(op::v_bfrev_b32, x.a.lo32());
    SCInst* low = t.GenOp(op::v_bfrev_b32, x.a.hi32());
    t.GenOp(x.dst, op::merge, low, high);
  } else {
    t.UnsupportedType(inst);
  }
}

// ---- counting ----

void PopCount(BrigTranslator& t, InstSourceType inst) {
  // The count instruction adds its second source to the result. That lets the count of the low
  // dword feed the one of the high dword without a separate addition.
  const BrigOperands x(t, inst);
  if (IsDword(inst.sourceType()))
    t.GenOp(x.dst, op::v_bcnt_u32_b32, x.a, 0);
  else if (IsLong(inst.sourceType()))
    t.GenOp(x.dst, op::v_bcnt_u32_b32, x.a.hi32(), t.GenOp(op::v_bcnt_u32_b32, x.a.lo32(), 0));
  else
    t.UnsupportedSourceType(inst);
}

// The position of a bit found in the dword that is searched last: 32 more, unless there was none.
SCInst* GenBehindDword(BrigTranslator& t, const AnyOperand& position) {
  SCInst* moved = t.GenOp(op::v_add_i32, position, 32);
  // Tests the position before the addition, as -1 would have become 31 and looked like a real one.
  // So 5 gives 37, and -1 stays -1.
  SCInst* isNone = t.GenOp(op::v_cmp_i32, position, -1, SCCMP_EQ);
  return t.GenOp(op::v_cndmask_b32, isNone, moved, position);
}

// The dword searched first wins unless it has no such bit. With positions -1 and 4 the result is
// 36; with -1 twice it is -1.
SCInst* GenFirstOf(BrigTranslator& t, const AnyOperand& dst, const AnyOperand& position,
                   const AnyOperand& otherPosition) {
  SCInst* behind = GenBehindDword(t, otherPosition);
  SCInst* isNone = t.GenOp(op::v_cmp_i32, position, -1, SCCMP_EQ);
  return t.GenOp(dst, op::v_cndmask_b32, isNone, position, behind);
}

void FirstBit(BrigTranslator& t, InstSourceType inst) {
  const uint32_t type = inst.sourceType();
  const BrigOperands x(t, inst);
  // GenFirstbit only accepts 32 or 64 bits, so other types must be turned away before the call.
  if (!IsDword(type) && !IsLong(type)) return t.UnsupportedSourceType(inst);
  t.GenFirstbit(x.dst, x.a, getBitSize(type), isSignedType(type));
}

void LastBit(BrigTranslator& t, InstSourceType inst) {
  const BrigOperands x(t, inst);
  if (IsDword(inst.sourceType())) {
    t.GenOp(x.dst, op::v_ffbl_b32, x.a);
  } else if (IsLong(inst.sourceType())) {
    // The lowest set bit is wanted, so the low dword has precedence and the high one counts only
    // if the low one is 0.
    SCInst* inHigh = t.GenOp(op::v_ffbl_b32, x.a.hi32());
    SCInst* inLow = t.GenOp(op::v_ffbl_b32, x.a.lo32());
    GenFirstOf(t, x.dst, inLow, inHigh);
  } else {
    t.UnsupportedSourceType(inst);
  }
}

// A further opcode for GenBooleanOp needs its own case in LogicOpsOf, which otherwise treats it as
// NOT. Shift likewise takes anything but SHL as a shift to the right.
constexpr BrigHandler kRows[] = {
    BrigHandler::Of<Shift>(BRIG_OPCODE_SHL),
    BrigHandler::Of<Shift>(BRIG_OPCODE_SHR),
    BrigHandler::Of<GenBooleanOp>(BRIG_OPCODE_AND),
    BrigHandler::Of<GenBooleanOp>(BRIG_OPCODE_NOT),
    BrigHandler::Of<GenBooleanOp>(BRIG_OPCODE_OR),
    BrigHandler::Of<GenBooleanOp>(BRIG_OPCODE_XOR),
    BrigHandler::Of<PopCount>(BRIG_OPCODE_POPCOUNT),
    BrigHandler::Of<GenBitExtract>(BRIG_OPCODE_BITEXTRACT),
    BrigHandler::Of<GenBitInsert>(BRIG_OPCODE_BITINSERT),
    BrigHandler::Of<BitMask>(BRIG_OPCODE_BITMASK),
    BrigHandler::Of<BitReverse>(BRIG_OPCODE_BITREV),
    BrigHandler::Of<BitSelect>(BRIG_OPCODE_BITSELECT),
    BrigHandler::Of<FirstBit>(BRIG_OPCODE_FIRSTBIT),
    BrigHandler::Of<LastBit>(BRIG_OPCODE_LASTBIT),
};

}  // namespace

const BrigHandlers kBitHandlers = kRows;

// ---- for other handlers, too ----

SCInst* BrigTranslator::GenBFExtract32(bool isSigned, const AnyOperand& src, uint32_t offset,
                                       uint32_t width) {
  // Shifting 1u by 32 would be undefined.
  assert(width < 32);
  const uint32_t mask = (1u << width) - 1;
  if (src.IsScalar()) {
    if (offset == 0 && !isSigned) return GenOp(STemp(4), op::s_and_b32, src, mask);
    // The scalar instruction wants both numbers in one source, the width from bit 16 on: offset 8
    // and width 8 give 0x80008.
    return GenOp(STemp(4), isSigned ? op::s_bfe_i32 : op::s_bfe_u32, src, offset | width << 16);
  }
  if (offset == 0 && !isSigned) return GenOp(VTemp(4), op::v_and_b32, src, mask);
  return GenOp(VTemp(4), isSigned ? op::v_bfe_i32 : op::v_bfe_u32, src, offset, width);
}

SCInst* BrigTranslator::GenFirstbit(const AnyOperand& dst, const AnyOperand& src, uint32_t bits,
                                    bool isSigned) {
  if (bits == 32) return GenOp(dst, isSigned ? op::v_ffbh_i32 : op::v_ffbh_u32, src);
  assert(bits == 64);
  AnyOperand high = src.hi32();
  AnyOperand low = src.lo32();
  if (isSigned) {
    // Of a negative number, the first 0 is wanted.
    SCInst* isNegative = GenOp(op::v_cmp_i32, high, 0, SCCMP_LT);
    // The sign of the whole number stands in the high dword, so that decides for both halves. For
    // -16 they become 0 and 0xf; the search finds nothing in the high one and 28 in the low one,
    // which makes 60.
    const auto invertNegative = [&](const AnyOperand& dword) {
      return GenOp(op::v_cndmask_b32, isNegative, dword, GenOp(op::v_not_b32, dword));
    };
    high = invertNegative(high);
    low = invertNegative(low);
  }
  // Positions count from the top bit, so here the high dword is searched first and the low one
  // lies 32 further.
  SCInst* inHigh = GenOp(op::v_ffbh_u32, high);
  SCInst* inLow = GenOp(op::v_ffbh_u32, low);
  return GenFirstOf(*this, dst, inHigh, inLow);
}

AnyOperand BrigTranslator::GenBitMask32(const AnyOperand& offset, const AnyOperand& width) {
  if (offset.IsImmed() && width.IsImmed()) return ((1u << LowBits(width, 32)) - 1) << LowBits(offset, 32);
  // The instruction takes the width before the offset, the reverse of this method's parameters.
  return GenOp(op::v_bfm_b32, width, offset);
}

}  // namespace sc
