// Moves, operations that rearrange packed values, and those on bytes and pixels.
#include <cmath>
#include <optional>

#include "sc/brig/handlers.h"
#include "support/bytes.h"

namespace sc {

using namespace HSAIL_ASM;

// ---- one instruction of the chip ----

namespace {

// Turns BRIG instructions that move, combine, rearrange or convert packed values and bytes into
// chip instructions. The table at the end ties opcodes to handlers, which read their operands
// through the translator and emit code into it, or report a type they have no code for. The
// handlers for packed values share Packing, which says in which chunk and at which bit an element
// lies. They split the sources into chunks, work on those and merge them into the destination.
// Immediates are folded while translating where possible, and an index in a register costs
// compares and selects at run time.
template <SCOpcode opcode, uint32_t sources>
void Same(BrigTranslator& t, Inst inst) {
  t.GenBrigOp(opcode, inst, sources);
}

// The chip takes the higher dword first.
template <SCOpcode opcode>
void Align(BrigTranslator& t, InstBasic inst) {
  const BrigOperands x(t, inst);
  t.GenOp(x.dst, opcode, x.b, x.a, x.c);
}

// The opcode stays none for combinations without an instruction, and these are reported. The high
// form exists for U8X4 only.
void SumOfDifferences(BrigTranslator& t, InstSourceType inst) {
  const bool high = inst.opcode() == BRIG_OPCODE_SADHI;
  const uint32_t type = inst.sourceType();
  SCOpcode opcode = op::none;
  if (type == BRIG_TYPE_U8X4) opcode = high ? op::v_sad_hi_u8 : op::v_sad_u8;
  if (type == BRIG_TYPE_U16X2 && !high) opcode = op::v_sad_u16;
  if (type == BRIG_TYPE_U32 && !high) opcode = op::v_sad_u32;
  if (opcode == op::none) return t.UnsupportedSourceType(inst);
  t.GenBrigOp(opcode, inst, 3);
}

void ByteToFloat(BrigTranslator& t, InstSourceType inst) {
  constexpr SCOpcode kOpcodes[] = {op::v_cvt_f32_ubyte0, op::v_cvt_f32_ubyte1, op::v_cvt_f32_ubyte2,
                                   op::v_cvt_f32_ubyte3};
  // Operand 2 is the number of the byte and must be a constant from 0 to 3, because it selects the
  // instruction itself. The check has to come before the table is read.
  const uint32_t byte = t.GetImmediate32(inst, 2);
  if (byte >= std::size(kOpcodes)) return t.UnsupportedType(inst);
  t.GenBrigOp(kOpcodes[byte], inst, 1);
}

// What a constant float becomes, if it is a byte.
std::optional<uint32_t> ConstantByte(const AnyOperand& source) {
  if (!source.IsImmed()) return {};
  const auto bits = static_cast<uint32_t>(source.immed());
  const auto number = kcl::loadAs<float>(&bits);
  // The range test is negated so that NaN fails it too. A fraction such as 1.5 gives no constant,
  // which leaves its rounding to the chip.
  if (!(number >= 0 && number <= 255) || number != std::trunc(number)) return {};
  return static_cast<uint32_t>(number);
}

void FloatsToBytes(BrigTranslator& t, InstSourceType inst) {
  const BrigOperands x(t, inst);
  const AnyOperand* const sources[] = {&x.a, &x.b, &x.c, &x.d};
  uint32_t constants = 0;
  // Bytes that aren't constant count as 0 here and are filled in below. Constants 1.0 and 2.0 at
  // places 0 and 2 give 0x00020001.
  for (uint32_t i = 0; i < 4; ++i) constants |= ConstantByte(*sources[i]).value_or(0) << 8 * i;
  AnyOperand packed = constants;
  // Each conversion replaces byte i and hands on the other three, so the steps form a chain
  // through `packed`. With four constants there is no step, and one move remains.
  for (uint32_t i = 0; i < 4; ++i)
    if (!ConstantByte(*sources[i])) packed = t.GenOp(VTemp(4), op::v_cvt_pk_u8_f32, *sources[i], i, packed);
  t.GenMov(x.dst, packed);
}

}  // namespace

// ---- moves ----

namespace {

void Combine(BrigTranslator& t, Inst inst) {
  AnyOperand elements[4];
  const uint32_t count = t.GenBrigVecOperand(elements, inst, 1);
  t.GenOpList(t.GenBrigOperand(inst, 0), op::merge, elements, count);
}

void Move(BrigTranslator& t, InstBasic inst) {
  // A source that is a list of registers has to be joined, just as in a combine.
  if (OperandRegVector(inst.operand(1))) return Combine(t, inst);
  const BrigOperands x(t, inst);
  t.GenMov(x.dst, x.a);
}

void Expand(BrigTranslator& t, InstSourceType inst) {
  AnyOperand dsts[4];
  const uint32_t count = t.GenBrigVecOperand(dsts, inst, 0);
  const AnyOperand src = t.GenBrigOperand(inst, 1);
  // The instruction's type is that of one destination, so its size is also the distance between
  // pieces: with 32 bits they start at bytes 0, 4, 8 and 12.
  const uint32_t size = getBitSize(inst.type()) / 8;
  for (uint32_t i = 0; i < count; ++i) t.GenMov(dsts[i], src.Piece(i * size, size));
}

}  // namespace

// ---- packed values ----

namespace {

// Exact for powers of two only, and undefined for 0.
uint32_t Log2(uint32_t value) { return static_cast<uint32_t>(__builtin_ctz(value)); }

// How the elements of a packed type lie in registers: several in a dword, or one in a chunk of its own.
struct Packing {
  // For U8X16 this gives 8 bits, 16 elements, chunks of 4 bytes, 4 elements in each and 4 chunks.
  // For U64X2 it gives 2 chunks of 8 bytes with one element each.
  explicit Packing(uint32_t type)
      : bits(getBitSize(packedType2elementType(type))),
        count(getPackedTypeDim(type)),
        chunkSize(bits == 64 ? 8 : 4),
        perChunk(8 * chunkSize / bits),
        chunks(count / perChunk) {}

  // Element 5 of a U16X8 lies in the chunk at byte 5 / 2 * 4 = 8, and there FirstBit gives 5 % 2 *
  // 16 = 16.
  AnyOperand ChunkWith(const AnyOperand& value, uint32_t element) const {
    return value.Piece(element / perChunk * chunkSize, chunkSize);
  }
  uint32_t FirstBit(uint32_t element) const { return element % perChunk * bits; }

  // The fields are initialized in the order of their declaration, and the later ones are computed
  // from the earlier ones, so this order must stay.
  uint32_t bits;  // of an element
  uint32_t count;
  uint32_t chunkSize;  // in bytes
  uint32_t perChunk;
  uint32_t chunks;
};

// ---- shuffle, unpacklo, unpackhi ----

struct ElementChoice {
  bool fromSecond;
  uint32_t element;
};

// The unpacks alternate between the sources: for four elements, result 3 of unpacklo is element 1
// of the second. A shuffle fills its lower half from the first source and its upper half from the
// second, with log2(count) control bits for each result. Sixteen elements take 4 bits each, hence
// the 64-bit control.
ElementChoice ChooseElement(uint32_t opcode, const Packing& packing, uint32_t i, uint64_t control) {
  const uint32_t half = packing.count / 2;
  if (opcode == BRIG_OPCODE_UNPACKLO) return {i % 2 == 1, i / 2};
  if (opcode == BRIG_OPCODE_UNPACKHI) return {i % 2 == 1, i / 2 + half};
  const uint32_t bits = Log2(packing.count);
  return {i >= half, static_cast<uint32_t>(control >> i * bits) & (packing.count - 1)};
}

// A dword that is put together from immediates and registers.
struct DwordParts {
  uint32_t constant = 0;
  AnyOperand value;

  // Parts must not overlap, since they are joined by OR. The first one is taken as it is.
  void Add(BrigTranslator& t, const AnyOperand& part) {
    value = value.IsNone() ? part : AnyOperand(t.GenOp(op::v_or_b32, value, part));
  }
  // A constant of 0 is dropped when there are registers, but it is the whole value when there are
  // none.
  AnyOperand Whole(BrigTranslator& t) {
    if (value.IsNone()) return constant;
    if (constant != 0) Add(t, constant);
    return value;
  }
};

void GenShuffleOrUnpack(BrigTranslator& t, InstBasic inst) {
  if (!isPackedType(inst.type())) return t.UnsupportedType(inst);
  const Packing packing(inst.type());
  const uint32_t bits = packing.bits;
  if (bits > 32) return t.UnsupportedType(inst);
  const BrigOperands x(t, inst);
  const uint64_t control = t.GetImmediate(inst, 3);
  DwordParts dwords[4];
  for (uint32_t i = 0; i < packing.count; ++i) {
    const ElementChoice choice = ChooseElement(inst.opcode(), packing, i, control);
    AnyOperand part = packing.ChunkWith(choice.fromSecond ? x.b : x.a, choice.element);
    const uint32_t from = packing.FirstBit(choice.element);
    const uint32_t to = packing.FirstBit(i);
    DwordParts& dword = dwords[i / packing.perChunk];
    if (part.IsImmed()) {
      // The 1 has 64 bits because a shift by 32, for elements of that size, would be undefined in
      // a 32-bit type.
      const uint64_t mask = (uint64_t{1} << bits) - 1;
      dword.constant |= static_cast<uint32_t>((part.immed() >> from & mask) << to);
      continue;
    }
    // This clears the bits above the element, and the shift below fills with zeros, so the OR
    // can't disturb neighbours. A whole dword needs no extraction, and 32 wouldn't fit the
    // five-bit width that the chip reads.
    if (bits < 32) part = t.GenOp(op::v_bfe_u32, part, from, bits);
    if (to != 0) part = t.GenOp(op::v_lshl_b32, part, to);
    dword.Add(t, part);
  }
  AnyOperand chunks[4];
  for (uint32_t i = 0; i < packing.chunks; ++i) chunks[i] = dwords[i].Whole(t);
  t.GenOpList(x.dst, op::merge, chunks, packing.chunks);
}

// ---- pack ----

AnyOperand ShiftLeft(BrigTranslator& t, const AnyOperand& value, const AnyOperand& bits) {
  // Folding two immediates saves an instruction. The cast drops what is shifted past bit 31.
  if (value.IsImmed() && bits.IsImmed()) return static_cast<uint32_t>(value.immed() << bits.immed());
  return t.GenOp(op::v_lshl_b32, value, bits);
}

// Replaces an element within its chunk. `firstBit` is a register or an immediate.
AnyOperand InsertElement(BrigTranslator& t, const Packing& packing, const AnyOperand& chunk,
                         const AnyOperand& value, const AnyOperand& firstBit) {
  // An element that fills its chunk replaces it, and `firstBit` plays no part.
  if (packing.perChunk == 1) return value;
  // The result has the new value where the mask is set and the old chunk elsewhere, so excess high
  // bits of the value do no harm. Element 2 of a U8X4 has the mask 0x00FF0000.
  const AnyOperand mask = t.GenBitMask32(firstBit, packing.bits);
  return t.GenOp(VTemp(4), op::v_bfi_b32, mask, ShiftLeft(t, value, firstBit), chunk);
}

// Which lanes mean which chunk. Of two, the second is the one that isn't the first.
struct ChunkChoice {
  ChunkChoice(BrigTranslator& t, const Packing& packing, const AnyOperand& index) : packing(packing) {
    if (packing.chunks == 1) return;
    // Keeps just the index bits that tell the chunk. For U16X8 the mask is 3 * 2 = 6, and the
    // compares are with 0, 2, 4 and 6. Higher bits are ignored, so an index too large wraps
    // around.
    SCInst* place = t.GenOp(op::v_and_b32, index, (packing.chunks - 1) * packing.perChunk);
    const uint32_t compares = packing.chunks == 2 ? 1 : packing.chunks;
    for (uint32_t i = 0; i < compares; ++i)
      isMeant[i] = t.GenOp(op::v_cmp_u32, place, i * packing.perChunk, SCCMP_EQ);
  }

  AnyOperand Pick(BrigTranslator& t, const AnyOperand (&chunks)[4]) const {
    // Lanes that match none of the earlier chunks keep the last one, which therefore needs no
    // compare here.
    AnyOperand picked = chunks[packing.chunks - 1];
    for (uint32_t i = 0; i + 1 < packing.chunks; ++i)
      picked = t.GenCndMask(VTemp(packing.chunkSize), isMeant[i], picked, chunks[i]);
    return picked;
  }

  void Replace(BrigTranslator& t, AnyOperand (&chunks)[4], const AnyOperand& now) const {
    if (packing.chunks == 1) {
      chunks[0] = now;
      return;
    }
    for (uint32_t i = 0; i < packing.chunks; ++i) {
      const AnyOperand dst = VTemp(packing.chunkSize);
      // Without a compare of its own, the second of two chunks uses the first one's with the
      // operands swapped: lanes that don't mean the first get the new value.
      chunks[i] = isMeant[i].IsNone() ? t.GenCndMask(dst, isMeant[0], now, chunks[i])
                                      : t.GenCndMask(dst, isMeant[i], chunks[i], now);
    }
  }

  // Only a reference, so the packing must outlive the choice.
  const Packing& packing;
  AnyOperand isMeant[4];
};

void InsertAnywhere(BrigTranslator& t, const Packing& packing, AnyOperand (&chunks)[4],
                    const AnyOperand& value, const AnyOperand& index) {
  const ChunkChoice choice(t, packing, index);
  // With one element per chunk nothing of the old chunk survives. Otherwise the chunk has to be
  // picked, changed and put back.
  if (packing.perChunk == 1) return choice.Replace(t, chunks, value);
  const AnyOperand chunk = choice.Pick(t, chunks);
  // Index 13 of a U8X16 means chunk 3, and in it element 13 & 3 = 1, whose first bit is 8.
  SCInst* element = t.GenOp(op::v_and_b32, index, packing.perChunk - 1);
  SCInst* firstBit = t.GenOp(op::v_lshl_b32, element, Log2(packing.bits));
  choice.Replace(t, chunks, InsertElement(t, packing, chunk, value, firstBit));
}

void Pack(BrigTranslator& t, InstSourceType inst) {
  if (!isPackedType(inst.type())) return t.UnsupportedType(inst);
  const Packing packing(inst.type());
  const BrigOperands x(t, inst);
  const AnyOperand value = x.b.Piece(0, packing.chunkSize);
  AnyOperand chunks[4];
  for (uint32_t i = 0; i < packing.chunks; ++i) chunks[i] = packing.ChunkWith(x.a, i * packing.perChunk);
  if (x.c.IsImmed()) {
    // Wraps an index that is too large, as the path for registers does. The count is a power of
    // two.
    const uint32_t element = static_cast<uint32_t>(x.c.immed()) & (packing.count - 1);
    AnyOperand& chunk = chunks[element / packing.perChunk];
    chunk = InsertElement(t, packing, chunk, value, packing.FirstBit(element));
  } else {
    InsertAnywhere(t, packing, chunks, value, x.c);
  }
  t.GenOpList(x.dst, op::merge, chunks, packing.chunks);
}

// ---- unpack ----

// The chunk that a register picks: the highest bits of the index halve the value until one is left.
AnyOperand PickChunk(BrigTranslator& t, const Packing& packing, const AnyOperand& value,
                     const AnyOperand& index) {
  AnyOperand chunks[4];
  for (uint32_t i = 0; i < packing.chunks; ++i) chunks[i] = packing.ChunkWith(value, i * packing.perChunk);
  // For U8X16 and index 13, bit 8 is set and moves chunks 2 and 3 down to 0 and 1. Then bit 4 is
  // set and moves the former chunk 3 to place 0. Only the lower half is written, so no chunk is
  // lost before it is read.
  for (uint32_t count = packing.chunks; count > 1; count /= 2) {
    SCInst* bit = t.GenOp(op::v_and_b32, index, count / 2 * packing.perChunk);
    SCInst* isUpper = t.GenOp(op::v_cmp_u32, bit, 0, SCCMP_NE);
    for (uint32_t i = 0; i < count / 2; ++i)
      chunks[i] = t.GenCndMask(VTemp(packing.chunkSize), isUpper, chunks[i], chunks[i + count / 2]);
  }
  return chunks[0];
}

void Unpack(BrigTranslator& t, InstSourceType inst) {
  if (!isPackedType(inst.sourceType())) return t.UnsupportedSourceType(inst);
  const Packing packing(inst.sourceType());
  // The destination type, not the packed one, decides how a narrow element is extended.
  const bool isSigned = isSignedType(inst.type());
  const BrigOperands x(t, inst);
  AnyOperand element;
  AnyOperand firstBit = 0;
  if (x.b.IsImmed()) {
    const uint32_t i = static_cast<uint32_t>(x.b.immed()) & (packing.count - 1);
    element = packing.ChunkWith(x.a, i);
    firstBit = packing.FirstBit(i);
  } else {
    element = PickChunk(t, packing, x.a, x.b);
    // The chip looks at the lowest five bits only.
    if (packing.perChunk > 1) firstBit = t.GenOp(op::v_lshl_b32, x.b, Log2(packing.bits));
  }
  // Extraction also extends the element to 32 bits. With index 13 of a U8X16, the shift gives 104,
  // whose lowest five bits are 8, the place of element 1 in its chunk.
  if (packing.perChunk > 1)
    element = t.GenOp(VTemp(4), isSigned ? op::v_bfe_i32 : op::v_bfe_u32, element, firstBit, packing.bits);
  // A destination of 64 bits needs a second extension, unless the element has 64 bits already.
  if (getBitSize(inst.type()) == 64 && packing.bits < 64)
    t.GenExtend32to64(x.dst, element, isSigned);
  else
    t.GenOp(x.dst, op::merge, element);
}

// Handlers that stand in several rows look at the instruction's opcode again to tell their cases
// apart.
constexpr BrigHandler kRows[] = {
    BrigHandler::Of<Combine>(BRIG_OPCODE_COMBINE),
    BrigHandler::Of<Expand>(BRIG_OPCODE_EXPAND),
    BrigHandler::Of<Move>(BRIG_OPCODE_MOV),
    BrigHandler::Of<GenShuffleOrUnpack>(BRIG_OPCODE_SHUFFLE),
    BrigHandler::Of<GenShuffleOrUnpack>(BRIG_OPCODE_UNPACKHI),
    BrigHandler::Of<GenShuffleOrUnpack>(BRIG_OPCODE_UNPACKLO),
    BrigHandler::Of<Pack>(BRIG_OPCODE_PACK),
    BrigHandler::Of<Unpack>(BRIG_OPCODE_UNPACK),
    BrigHandler::Of<Align<op::v_alignbit_b32>>(BRIG_OPCODE_BITALIGN),
    BrigHandler::Of<Align<op::v_alignbyte_b32>>(BRIG_OPCODE_BYTEALIGN),
    BrigHandler::Of<FloatsToBytes>(BRIG_OPCODE_PACKCVT),
    BrigHandler::Of<ByteToFloat>(BRIG_OPCODE_UNPACKCVT),
    BrigHandler::Of<Same<op::v_lerp_u8, 3>>(BRIG_OPCODE_LERP),
    BrigHandler::Of<SumOfDifferences>(BRIG_OPCODE_SAD),
    BrigHandler::Of<SumOfDifferences>(BRIG_OPCODE_SADHI),
};

}  // namespace

const BrigHandlers kPackedDataHandlers = kRows;

}  // namespace sc
