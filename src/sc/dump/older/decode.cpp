// Where each generation has its fields. Dovr and Selk share one layout, Marb and Quen the other.
#include "sc/dump/older/decode.h"

// Each field is as wide as the bits that go into it, which the compiler can't see.
#pragma GCC diagnostic ignored "-Wconversion"

namespace sc::older {
namespace {

// Both ends count, so 28 to 29 gives two bits: the mask is all ones shifted right by 31 - 1 = 30,
// which leaves 3. Shifting ones to the right also works for the range 0 to 31, where 1 << 32 would
// be undefined. `last` must not be below `first`.
constexpr uint32_t Bits(uint32_t word, int first, int last) {
  return word >> first & (0xffffffffu >> (31 - (last - first)));
}
constexpr bool Bit(uint32_t word, int bit) { return word >> bit & 1; }

// Rests on the order of the enumerators: Marb and what follows it share a layout.
bool HasMarbLayout(ChipGeneration generation) { return generation >= SCGEN_MARB; }

// The relative field holds the index mode plus one; there are seven modes.
Relative ToRelative(bool isRelative, uint32_t indexMode) {
  // Mode 4 becomes 5, which is Relative::Loop. Mode 7 would become 8, which Relative lacks, so it
  // gives None, as does a clear bit whatever the mode says.
  return isRelative && indexMode < 7 ? static_cast<Relative>(indexMode + 1) : Relative::None;
}

Relative ToLoopRelative(bool isRelative) { return isRelative ? Relative::Loop : Relative::None; }

// The mode must be below 4, so callers pass exactly two bits. The fourth entry makes 3 read as
// None instead of running off the table.
Relative ToShareRelative(uint32_t mode) {
  constexpr Relative kModes[] = {Relative::None, Relative::Loop, Relative::Global, Relative::None};
  return kModes[mode];
}

// Three bits can also give 6, which has no name in Select. It is kept as it stands, so code that
// prints selects must expect it.
Select ToSelect(uint32_t word, int first) { return static_cast<Select>(Bits(word, first, first + 2)); }

// Four selects, one behind the other.
void SetSelects(Select (&selects)[4], uint32_t word, int first) {
  // From bit 9, for example, the selects start at bits 9, 12, 15 and 18, and the last one ends at
  // bit 20.
  for (int i = 0; i < 4; ++i) selects[i] = ToSelect(word, first + 3 * i);
}

}  // namespace

CfEncoding EncodingOf(const CodeWord& word) {
  // Values 2 and 3 are both ALU because the opcode of such a word, 8 to 15, lies in bits 26 to 29:
  // bit 29 is set in all of them, while bit 28 belongs to the number. The place doesn't depend on
  // the generation, so a word can be sorted before its layout matters.
  constexpr CfEncoding kEncodings[] = {CfEncoding::Plain, CfEncoding::Export, CfEncoding::Alu,
                                       CfEncoding::Alu};
  return kEncodings[Bits(word.word1, 28, 29)];
}

CfInst DecodeCf(const CodeWord& word, ChipGeneration generation) {
  const uint32_t word1 = word.word1;
  const bool isMarb = HasMarbLayout(generation);
  // From Marb on the opcode has one more bit at its lower end, which is why validPixelMode lies
  // elsewhere, too.
  const OpNumber op = CfOpOf(Bits(word1, isMarb ? 22 : 23, 29), generation);
  CfInst inst{};
  inst.op = static_cast<CfOp>(op.number);
  inst.hasUnknownOp = op.isBeyond;
  inst.barrier = Bit(word1, 31);
  inst.wholeQuadMode = generation != SCGEN_QUEN && Bit(word1, 30);
  inst.validPixelMode = Bit(word1, isMarb ? 20 : 22);
  // On Quen an instruction ends the program instead of a bit. This reads inst.op, so the opcode
  // must be stored before.
  inst.endOfProgram = generation == SCGEN_QUEN ? inst.op == CfOp::END_GM : Bit(word1, 21);
  // Selk puts a fourth bit of the count at bit 19, away from the other three. With 5 in bits 10 to
  // 12 and bit 19 set the count is 5 + 8 = 13, which means 14 instructions.
  if (isMarb)
    inst.count = Bits(word1, 10, 15);
  else
    inst.count = Bits(word1, 10, 12) + (generation == SCGEN_SELK && Bit(word1, 19) ? 8 : 0);
  // From Marb on only 24 bits are address; a jump table has its select right above them.
  inst.addr = isMarb ? Bits(word.word0, 0, 23) : word.word0;
  inst.popCount = Bits(word1, 0, 2);
  inst.constant = Bits(word1, 3, 7);
  inst.cond = static_cast<Condition>(Bits(word1, 8, 9));
  // On Marb and Quen these are the same bits as the count. Both fields are filled, and the opcode
  // tells which one has a meaning.
  inst.callCount = isMarb ? Bits(word1, 10, 15) : Bits(word1, 13, 18);
  return inst;
}

// The windows lie in the same bits for every ALU word, so they are read before the opcode is
// looked at. Bit 25 of the second word changes its meaning: it goes to usesWaterfall on Dovr and
// to altConst on the others.
CfAlu DecodeCfAlu(const CodeWord& word, ChipGeneration generation) {
  const auto [word0, word1] = word;
  CfAlu inst{};
  inst.op = static_cast<AluCfOp>(Bits(word1, 26, 29));
  inst.windows[0].buffer = Bits(word0, 22, 25);
  inst.windows[0].mode = static_cast<ConstantWindow::Mode>(Bits(word0, 30, 31));
  inst.windows[0].line = Bits(word1, 2, 9);
  inst.windows[1].buffer = Bits(word0, 26, 29);
  inst.windows[1].mode = static_cast<ConstantWindow::Mode>(Bits(word1, 0, 1));
  inst.windows[1].line = Bits(word1, 10, 17);
  // An extension has index modes where other words have the address, so it must leave before the
  // address is read. Its address, count and flags stay 0.
  if (HasMarbLayout(generation) && inst.op == AluCfOp::ALU_EXT) {
    // Two bits for each window, from bits 4 and 5 for the first to bits 10 and 11 for the fourth.
    for (int i = 0; i < 4; ++i) inst.indexModes[i] = Bits(word0, 4 + 2 * i, 5 + 2 * i);
    return inst;
  }
  inst.addr = Bits(word0, 0, 21);
  inst.count = Bits(word1, 18, 24);
  (generation == SCGEN_DOVR ? inst.usesWaterfall : inst.altConst) = Bit(word1, 25);
  inst.wholeQuadMode = Bit(word1, 30);
  inst.barrier = Bit(word1, 31);
  return inst;
}

// DecodeCfExport asks this while it still fills the instruction, so it may depend on nothing but
// `op`.
bool CfExport::IsRat() const {
  return op == ExportOp::MEM_RAT || op == ExportOp::MEM_RAT_CACHELESS ||
         op == ExportOp::MEM_RAT_COMBINED_CACHELESS || op == ExportOp::MEM_RAT_COMBINED_GM;
}

bool CfExport::IsPlain() const {
  return op == ExportOp::EXP || op == ExportOp::EXP_DONE || op == ExportOp::EXP_DONE_END_IS_NEXT_GM;
}

CfExport DecodeCfExport(const CodeWord& word, ChipGeneration generation) {
  const auto [word0, word1] = word;
  const bool isMarb = HasMarbLayout(generation);
  const OpNumber op = ExportOpOf(Bits(word1, isMarb ? 22 : 23, 29), generation);
  CfExport inst{};
  // Must come before IsRat and IsPlain are asked, since both choose the layout of the remaining
  // bits by it.
  inst.op = static_cast<ExportOp>(op.number);
  inst.hasUnknownOp = op.isBeyond;
  inst.barrier = Bit(word1, 31);
  (isMarb ? inst.mark : inst.wholeQuadMode) = Bit(word1, 30);
  inst.validPixelMode = Bit(word1, isMarb ? 20 : 22);
  // Always false on Quen, where a plain control-flow word has to end the program.
  inst.endOfProgram = generation != SCGEN_QUEN && Bit(word1, 21);

  // The UAV's number, operation and index mode take the bits of the array base, so only one side
  // is filled and the other stays 0.
  if (isMarb && inst.IsRat()) {
    inst.ratId = Bits(word0, 0, 3);
    inst.ratOp = static_cast<RatOp>(Bits(word0, 4, 9));
    inst.ratIndexMode = Bits(word0, 11, 12);
  } else {
    inst.arrayBase = Bits(word0, 0, 12);
  }
  inst.type = Bits(word0, 13, 14);
  inst.gpr = Bits(word0, 15, 21);
  inst.isGprRelative = Bit(word0, 22);
  inst.indexGpr = Bits(word0, 23, 29);
  inst.elemSize = Bits(word0, 30, 31);
  // One bit lower from Marb on, because bit 20 is validPixelMode there.
  inst.burstCount = isMarb ? Bits(word1, 16, 19) : Bits(word1, 17, 20);

  // The low 12 bits are either four selects or an array size. A plain export masks channels
  // through its selects, so its component mask is full; a memory write has a real mask and gets
  // the selects X, Y, Z, W in order.
  if (inst.IsPlain()) {
    SetSelects(inst.selects, word1, 0);
    inst.compMask = 15;
  } else {
    for (int i = 0; i < 4; ++i) inst.selects[i] = static_cast<Select>(i);
    inst.arraySize = Bits(word1, 0, 11);
    inst.compMask = Bits(word1, 12, 15);
  }
  return inst;
}

// The bits are those of the Marb layout whatever the generation says, so the caller must check it
// first. The generation only decides whether bit 30 counts.
CfJumpTable DecodeCfJumpTable(const CodeWord& word, ChipGeneration generation) {
  const auto [word0, word1] = word;
  CfJumpTable inst{};
  inst.barrier = Bit(word1, 31);
  inst.wholeQuadMode = generation != SCGEN_QUEN && Bit(word1, 30);
  inst.validPixelMode = Bit(word1, 20);
  inst.addr = Bits(word0, 0, 23);
  inst.constant = Bits(word1, 3, 7);
  inst.cond = static_cast<Condition>(Bits(word1, 8, 9));
  // Three bits allow 6 and 7 as well, for which ListJumpTable has no name.
  inst.select = Bits(word0, 24, 26);
  return inst;
}

CfWaveSync DecodeCfWaveSync(const CodeWord& word) {
  const auto [word0, word1] = word;
  CfWaveSync inst{};
  inst.value = Bits(word0, 0, 9);
  inst.resource = Bits(word0, 16, 20);
  inst.isSigned = Bit(word0, 25);
  inst.valueIndexMode = Bits(word0, 26, 27);
  inst.resourceIndexMode = Bits(word0, 28, 29);
  // Two bits, and Op has a name for each of the four values.
  inst.op = static_cast<CfWaveSync::Op>(Bits(word0, 30, 31));
  inst.barrier = Bit(word1, 31);
  inst.cond = static_cast<Condition>(Bits(word1, 8, 9));
  return inst;
}

// ---- arithmetic ----

bool AluSource::operator==(const AluSource& other) const {
  // Modifiers count too: a register and its negation are different sources.
  return select == other.select && relative == other.relative && channel == other.channel &&
         negate == other.negate && absolute == other.absolute;
}

const AluOpFacts* AluInst::Facts() const {
  // Op2 and Op3 number their operations separately, so the number means nothing without isOp2. The
  // result can be null.
  return isOp2 ? FactsOf(static_cast<Op2>(number)) : FactsOf(static_cast<Op3>(number));
}

int AluInst::NumSources() const {
  if (!isOp2) return 3;
  const AluOpFacts* facts = Facts();
  // An Op2 without facts counts as having no sources, so callers then look at none of them.
  return facts && facts->sources > 0 ? facts->sources : 0;
}

namespace {

// Both layouts count selects alike but for the third and fourth window and the parameters.
uint16_t ToSourceSelect(uint32_t select, ChipGeneration generation) {
  // Marb and Quen use these numbers for other things than the older chips, where 256 starts the
  // constant file. Moving them by 512 keeps them apart: 290 becomes 802, the third entry of
  // kWindow3, and 448 becomes 960, kParams.
  const bool isMoved = (select >= 256 && select <= 319) || (select >= 448 && select <= 481);
  return HasMarbLayout(generation) && isMoved ? select + 512 : select;
}

void DecodeOp2(const CodeWord& word, ChipGeneration generation, AluInst* inst) {
  const uint32_t word1 = word.word1;
  const bool isDovr = generation == SCGEN_DOVR;
  // Dovr has fogMerge at bit 5, which pushes the output modifier and the start of the opcode up by
  // one. Bits 15 to 17 are 0 here, or DecodeAlu would have taken the word for an Op3.
  const OpNumber op = Op2Of(Bits(word1, isDovr ? 8 : 7, 17), generation);
  inst->isOp2 = true;
  inst->number = op.number;
  inst->hasUnknownOp = op.isBeyond;
  inst->sources[0].absolute = Bit(word1, 0);
  inst->sources[1].absolute = Bit(word1, 1);
  inst->updateExecMask = Bit(word1, 2);
  inst->updatePredicate = Bit(word1, 3);
  inst->writeMask = Bit(word1, 4);
  inst->fogMerge = isDovr && Bit(word1, 5);
  inst->outputModifier = isDovr ? Bits(word1, 6, 7) : Bits(word1, 5, 6);
  // The same two bits as the output modifier; both fields hold them.
  if (generation == SCGEN_QUEN) inst->executeMaskOp = Bits(word1, 5, 6);
}

void DecodeLdsOp(const CodeWord& word, AluInst* inst) {
  const auto [word0, word1] = word;
  // The operation lies where other instructions have the low bits of the destination register.
  inst->ldsOp = static_cast<DsOp>(Bits(word1, 21, 26));
  // The six bits of the offset are scattered over places that this instruction has no other use
  // for: the negate bits of the three sources, the top bit of the destination register, its
  // relative bit and the clamp bit. Bit 12 of the second word and bit 25 of the first, for
  // example, give 2 + 32 = 34.
  inst->ldsOffset = Bit(word1, 27) | Bit(word1, 12) << 1 | Bit(word1, 28) << 2 | Bit(word1, 31) << 3 |
                    Bit(word0, 12) << 4 | Bit(word0, 25) << 5;
  // DecodeAlu has already read the borrowed bits in their usual sense. Without this reset, parts
  // of the offset and the operation would show up as negations, a destination or a clamp.
  for (AluSource& source : inst->sources) source.negate = false;
  inst->dstGpr = 0;
  inst->dstRelative = Relative::None;
  inst->clamp = false;
  inst->writeMask = false;
}

}  // namespace

AluInst DecodeAlu(const CodeWord& word, ChipGeneration generation) {
  const auto [word0, word1] = word;
  // One index mode serves all sources and the destination; each has just a bit that says whether
  // it applies.
  const uint32_t indexMode = Bits(word0, 26, 28);
  // A source takes 13 bits: nine for the select, one for relative, two for the channel and one for
  // negate. Hence the second starts at bit 13. Absolute isn't among them; only DecodeOp2 sets it.
  const auto toSource = [&](uint32_t bits, int first) {
    AluSource source{};
    source.select = ToSourceSelect(Bits(bits, first, first + 8), generation);
    source.relative = ToRelative(Bit(bits, first + 9), indexMode);
    source.channel = Bits(bits, first + 10, first + 11);
    source.negate = Bit(bits, first + 12);
    return source;
  };

  AluInst inst{};
  inst.sources[0] = toSource(word0, 0);
  inst.sources[1] = toSource(word0, 13);
  inst.predicateSelect = Bits(word0, 29, 30);
  inst.last = Bit(word0, 31);
  inst.bankSwizzle = Bits(word1, 18, 20);
  inst.dstGpr = Bits(word1, 21, 27);
  inst.dstRelative = ToRelative(Bit(word1, 28), indexMode);
  inst.dstChannel = Bits(word1, 29, 30);
  inst.clamp = Bit(word1, 31);
  // The opcode of an Op3 reaches from bit 13 to 17 and is at least 4, so its upper three bits are
  // 0 only in an Op2.
  if (Bits(word1, 15, 17) == 0) {
    DecodeOp2(word, generation, &inst);
    return inst;
  }
  inst.number = Op3Of(Bits(word1, 13, 17), generation).number;
  // The third source fills the bits in which an Op2 has its modifiers and write mask. An Op3
  // therefore has no mask of its own and writes its result.
  inst.sources[2] = toSource(word1, 0);
  inst.writeMask = true;
  // Must be last, as it takes back fields set above, the write mask included.
  if (inst.Is(Op3::LDS_IDX_OP)) DecodeLdsOp(word, &inst);
  return inst;
}

// ---- fetches, memory and data shares ----

namespace {

// Where most fetches have the register that they fill.
FetchRegister ToFetchDst(uint32_t word1) {
  FetchRegister dst{};
  dst.gpr = Bits(word1, 0, 6);
  dst.relative = ToLoopRelative(Bit(word1, 7));
  SetSelects(dst.selects, word1, 9);
  return dst;
}

// Leaves the selects at 0, which is X; callers that have selects set them afterwards.
FetchRegister ToFetchSrc(uint32_t word0) {
  FetchRegister src{};
  src.gpr = Bits(word0, 16, 22);
  src.relative = ToLoopRelative(Bit(word0, 23));
  return src;
}

FetchRegister ToIndexSrc(uint32_t word0) {
  FetchRegister src = ToFetchSrc(word0);
  // Two bits instead of three, so only X to W are possible.
  src.selects[0] = static_cast<Select>(Bits(word0, 24, 25));
  return src;
}

FetchRegister ToShareSrc(uint32_t word0, int selects) {
  FetchRegister src{};
  src.gpr = Bits(word0, 11, 17);
  src.relative = ToShareRelative(Bits(word0, 18, 19));
  // The count must fit the word: four selects reach bit 31, while two stop at bit 25 and leave the
  // bits above for the offset of a local read.
  for (int i = 0; i < selects; ++i) src.selects[i] = ToSelect(word0, 20 + 3 * i);
  return src;
}

FetchRegister ToShareDst(uint32_t word1) {
  FetchRegister dst{};
  dst.gpr = Bits(word1, 0, 6);
  dst.relative = ToShareRelative(Bits(word1, 7, 8));
  return dst;
}

FetchFormat ToFormat(const FetchWord& word) {
  FetchFormat format{};
  format.dataFormat = Bits(word.word1, 22, 27);
  format.numFormat = Bits(word.word1, 28, 29);
  format.isSigned = Bit(word.word1, 30);
  format.noZero = Bit(word.word1, 31);
  format.endianSwap = Bits(word.word2, 16, 17);
  return format;
}

MemOp ToMemOp(uint32_t word0, ChipGeneration generation) {
  const OpNumber op = MemOpOf(Bits(word0, 8, 10), generation);
  // An unknown operation is dropped here, since these instructions have no flag for it. DecodeGds
  // keeps the number and sets its flag.
  return op.isBeyond ? MemOp::None : static_cast<MemOp>(op.number);
}

}  // namespace

TexInst DecodeTex(const FetchWord& word, ChipGeneration generation) {
  const auto [word0, word1, word2] = word;
  TexInst inst{};
  inst.op = static_cast<TexOp>(TexOpOf(Bits(word0, 0, 4), generation).number);
  inst.resource = Bits(word0, 8, 15);
  inst.sampler = Bits(word2, 15, 19);
  inst.lodBias = Bits(word1, 21, 27);
  // Five bits each from bit 0, so they end at bit 14, right below the sampler.
  for (int i = 0; i < 3; ++i) inst.offsets[i] = Bits(word2, 5 * i, 5 * i + 4);
  for (int i = 0; i < 4; ++i) inst.isNormalized[i] = Bit(word1, 28 + i);
  inst.wholeQuad = Bit(word0, 7);
  // Bit 5 has a different meaning in the two layouts, so each side fills its own fields.
  if (HasMarbLayout(generation)) {
    inst.modifier = Bits(word0, 5, 6);
    inst.resourceIndexMode = Bits(word0, 25, 26);
    inst.samplerIndexMode = Bits(word0, 27, 28);
  } else {
    inst.bcFracMode = Bit(word0, 5);
    inst.altConst = generation == SCGEN_SELK && Bit(word0, 24);
  }
  inst.dst = ToFetchDst(word1);
  inst.src = ToFetchSrc(word0);
  // ToFetchSrc returns a fresh register, so the selects have to follow it.
  SetSelects(inst.src.selects, word2, 20);
  return inst;
}

VtxInst DecodeVtx(const FetchWord& word, ChipGeneration generation) {
  const auto [word0, word1, word2] = word;
  const bool isMarb = HasMarbLayout(generation);
  const bool isQuen = generation == SCGEN_QUEN;
  const uint32_t op = Bits(word0, 0, 4);
  VtxInst inst{};
  // On Marb and Quen 3 to 13 are dropped; the older chips keep the number as it stands.
  inst.op = isMarb && op > 2 && op < 14 ? VtxOp::None : static_cast<VtxOp>(op);
  inst.buffer = Bits(word0, 8, 15);
  inst.offset = Bits(word2, 0, 15);
  inst.wholeQuad = Bit(word0, 7);
  inst.fetchType = Bits(word0, 5, 6);
  inst.megaFetch = isQuen || Bit(word2, 19);
  // Quen uses bit 31, the top of this field, for coalescedRead, so the count must not be read
  // there.
  inst.megaFetchCount = isQuen ? 0 : Bits(word0, 26, 31);
  inst.usesConstFields = Bit(word1, 21);
  inst.format = ToFormat(word);
  inst.constBufNoStride = Bit(word2, 18);
  inst.altConst = generation != SCGEN_DOVR && Bit(word2, 20);
  inst.bufferIndexMode = isMarb ? Bits(word2, 21, 22) : 0;
  inst.coalescedRead = isQuen && Bit(word0, 31);
  inst.dst = ToFetchDst(word1);
  // Overlaps the destination's register and relative bit; both readings are kept.
  inst.semantic = Bits(word1, 0, 7);
  inst.src = ToIndexSrc(word0);
  return inst;
}

// Works on a word that isn't decoded yet, because all fetches have their opcode in the low five
// bits.
bool IsMemInst(const FetchWord& word) { return Bits(word.word0, 0, 4) == static_cast<uint32_t>(VtxOp::MEM); }

MemRead DecodeMemRead(const FetchWord& word, ChipGeneration generation) {
  const auto [word0, word1, word2] = word;
  MemRead inst{};
  inst.op = ToMemOp(word0, generation);
  inst.arrayBase = Bits(word2, 0, 12);
  inst.arraySize = Bits(word2, 20, 31);
  inst.elemSize = Bits(word0, 5, 6);
  inst.wholeQuad = Bit(word0, 7);
  inst.format = ToFormat(word);
  inst.burstCount = Bits(word0, 26, 29);
  inst.indexed = Bit(word0, 12);
  inst.uncached = Bit(word0, 11);
  inst.coalescedRead = generation == SCGEN_QUEN && Bit(word0, 31);
  inst.dst = ToFetchDst(word1);
  inst.src = ToIndexSrc(word0);
  return inst;
}

LocalWrite DecodeLocalWrite(const FetchWord& word) {
  LocalWrite inst{};
  inst.op = ToMemOp(word.word0, SCGEN_SELK);
  inst.isSimdRelative = Bit(word.word1, 31);
  inst.index = Bits(word.word1, 0, 7);
  inst.stride = Bits(word.word1, 16, 22);
  inst.src = ToShareSrc(word.word0, 4);
  return inst;
}

LocalRead DecodeLocalRead(const FetchWord& word) {
  const uint32_t word1 = word.word1;
  LocalRead inst{};
  inst.op = ToMemOp(word.word0, SCGEN_SELK);
  inst.offset = Bits(word.word0, 26, 31);
  inst.muxControl = Bits(word1, 20, 22);
  inst.waterfall = Bit(word1, 17);
  inst.broadcast = Bit(word1, 16);
  inst.dstMask = Bits(word1, 9, 12);
  inst.dst = ToShareDst(word1);
  inst.src = ToShareSrc(word.word0, 2);
  return inst;
}

GdsInst DecodeGds(const FetchWord& word) {
  const auto [word0, word1, word2] = word;
  // Marb stands for Quen here, too.
  const OpNumber op = MemOpOf(Bits(word0, 8, 10), SCGEN_MARB);
  const uint32_t dsOp = Bits(word1, 9, 14);
  GdsInst inst{};
  inst.op = static_cast<MemOp>(op.number);
  inst.hasUnknownOp = op.isBeyond;
  inst.dsOp = HasDsOp(dsOp) ? static_cast<DsOp>(dsOp) : DsOp::None;
  inst.offset = Bits(word1, 16, 22);
  inst.uav = Bits(word1, 26, 29);
  inst.allocConsume = Bit(word1, 30);
  inst.dst = ToShareDst(word1);
  // After ToShareDst, which would reset the selects.
  SetSelects(inst.dst.selects, word2, 0);
  inst.src = ToShareSrc(word0, 3);
  return inst;
}

}  // namespace sc::older
