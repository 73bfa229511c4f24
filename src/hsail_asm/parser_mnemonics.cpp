/*
 * Turns a mnemonic and its suffixes into an instruction in the builder. parseMnemo gets the parser
 * for the opcode from getOpcodeParser, and that parser works through a Mnemonic object. The shared
 * state is the scanner's current token, which is the first suffix not yet taken, so suffixes have
 * to be asked for in the order of the text. When none is left, finish() adds the instruction, and
 * its other fields are filled from the values taken before. Callers that need the vector size use
 * the functions with a third parameter directly.
 */
#include <optional>

#include "hsail_asm/literals.h"
#include "hsail_asm/names.h"
#include "hsail_asm/parser.h"

// Mnemonics with their suffixes, such as "ld_v2_global_f32". Every format of instructions has a parser, which
// takes the suffixes in their fixed order and then adds the instruction that they make.
namespace HSAIL_ASM {
namespace {

// ---- suffixes ----

// Takes the suffixes of the mnemonic that is the current token, one by one.
class Mnemonic {
 public:
  // The opcode has to be read in the initializer list, because scanModifier() in the body replaces
  // the token that holds it. From then on the current token is the next suffix, or EModNone if
  // there is none.
  explicit Mnemonic(Scanner& scanner)
      : opcode(static_cast<BrigOpcode>(scanner.tokenValue())), scanner_(scanner) {
    scanner_.scanModifier();
  }

  template <class T>
  T required(ETokens kind, const char* noun = nullptr) {
    scanner_.require(kind, noun);
    // Read before scanModifier() moves on to the next suffix.
    const auto value = static_cast<T>(scanner_.tokenValue());
    scanner_.scanModifier();
    return value;
  }
  template <class T>
  std::optional<T> optional(ETokens kind) {
    // A suffix of another kind stays in place for the next request. One in the wrong order
    // therefore fails later, at a required suffix or in finish().
    if (scanner_.tokenKind() != kind) return std::nullopt;
    return required<T>(kind);
  }
  template <class T>
  T optional(ETokens kind, T absent) {
    return optional<T>(kind).value_or(absent);
  }
  // Asks whether the suffix is there, not for its value, so one whose value is 0 counts too.
  bool flag(ETokens kind) { return optional<int>(kind).has_value(); }
  BrigTypeX type(const char* noun = nullptr) { return required<BrigTypeX>(EModDataType, noun); }

  // Adds the instruction; no suffix may be left.
  template <class T>
  T finish(Brigantine& builder, BrigTypeX type) const {
    // A repeated or misplaced suffix is still current here, so it fails before the instruction is
    // added.
    scanner_.require(EModNone);
    return builder.addInst<T>(opcode, type);
  }

  // Relies on these opcodes having the highest numbers, as does the extension check in parseInst.
  bool isVendors() const { return opcode >= BRIG_OPCODE_QRNMADU; }

  const BrigOpcode opcode;

 private:
  Scanner& scanner_;
};

// A suffix with an argument in parentheses, if it stands there. The argument is made of ordinary tokens; the
// next suffix begins right behind the closing parenthesis.
template <class T>
std::optional<T> tryParseArgument(Scanner& scanner, ETokens suffix, T (*readArgument)(Scanner&)) {
  // An empty result means that the suffix is missing, so callers can put in a default of their
  // own.
  if (!scanner.accept(suffix)) return std::nullopt;
  scanner.expect(EOpenParen);
  const T argument = readArgument(scanner);
  // Checked but not taken: expect() would go on to an ordinary token, whereas what follows has to
  // be read as a suffix, like "_global" in "_width(64)_global".
  scanner.require(ECloseParen);
  scanner.scanModifier();
  return argument;
}

// "_width(n)": n is a power of two, "all" or "WAVESIZE".
std::optional<BrigWidth> tryParseWidthModifier(Scanner& scanner) {
  // The type has to be written out, as it can't be deduced from a lambda. The lambda must not
  // capture anything, or it would not convert to a function pointer.
  return tryParseArgument<BrigWidth>(scanner, EModWidth, [](Scanner& argument) {
    if (argument.accept(EWordAll)) return BRIG_WIDTH_ALL;
    if (argument.accept(EWordWavesize)) return BRIG_WIDTH_WAVESIZE;
    // Read with 64 bits so that the bounds are checked before the cast: 4294967297 would otherwise
    // shrink to 1. The upper bound, 2^31, is the largest power of two that fits in 32 bits.
    const auto width = readIntValue<uint64_t, StaticCastConvert>(argument);
    if (width == 0 || width > 0x80000000) argument.syntaxError("Invalid width");
    const BrigWidth code = toBrigWidth(static_cast<uint32_t>(width));
    // A number such as 48 is within the bounds but has no code, so it ends here.
    if (code == BRIG_WIDTH_NONE) argument.syntaxError("Width must be a power of two");
    return code;
  });
}

// "_equiv(n)"
std::optional<uint8_t> tryParseEquiv(Scanner& scanner) {
  return tryParseArgument<uint8_t>(scanner, EModEquiv, [](Scanner& argument) {
    // Read wider than the result, since 256 would become 0 in 8 bits.
    const auto number = readIntValue<uint64_t, StaticCastConvert>(argument);
    if (number > 255) argument.syntaxError("equivalence class should be in the 0..255 range");
    return static_cast<uint8_t>(number);
  });
}

AluModifier aluModifier(bool ftz, BrigRound round) {
  AluModifier modifier;
  modifier.ftz(ftz);
  modifier.round(round);
  return modifier;
}

// ---- formats ----

// A nop may have a suffix, which means nothing.
Inst parseMnemoNop(Scanner& scanner, Brigantine& builder) {
  scanner.scanModifier();
  return builder.addInst<InstBasic>(BRIG_OPCODE_NOP, BRIG_TYPE_NONE);
}

Inst parseMnemoBasic(Scanner& scanner, Brigantine& builder) {
  Mnemonic mnemonic(scanner);
  // The argument is evaluated before finish() runs, so the type has been taken when finish()
  // checks that no suffix is left.
  return mnemonic.finish<InstBasic>(builder, mnemonic.type());
}

Inst parseMnemoBasicNoType(Scanner& scanner, Brigantine& builder) {
  const Mnemonic mnemonic(scanner);
  // This gives a clearer message. With a suffix the instruction is refused as well, by finish().
  if (mnemonic.opcode == BRIG_OPCODE_CODEBLOCKEND && scanner.tokenKind() == EModNone)
    scanner.syntaxError("Instruction codeblockend is not allowed in HSAIL code");
  // These mnemonics show no type, so the instruction gets a fixed one.
  return mnemonic.finish<InstBasic>(builder, mnemonic.isVendors() ? BRIG_TYPE_B32 : BRIG_TYPE_NONE);
}

// Takes ftz, rounding, packing and type in this order. "add_f32" becomes an InstBasic, while
// "add_ftz_f32" becomes an InstMod with the default rounding for its opcode and type.
Inst parseMnemoBasicOrMod(Scanner& scanner, Brigantine& builder) {
  Mnemonic mnemonic(scanner);
  const bool ftz = mnemonic.flag(EModFtz);
  // Stays optional until the format is chosen: a rounding that is written makes an InstMod even if
  // it equals the default.
  const auto round = mnemonic.optional<BrigRound>(EModRounding);
  const auto pack = mnemonic.optional<BrigPack>(EModPacking);
  const BrigTypeX type = mnemonic.type();
  if (!ftz && !round && !pack) return mnemonic.finish<InstBasic>(builder, type);
  const auto inst = mnemonic.finish<InstMod>(builder, type);
  inst.modifier(aluModifier(ftz, round.value_or(getDefRounding(mnemonic.opcode, type))));
  inst.pack(pack.value_or(BRIG_PACK_NONE));
  return inst;
}

// Has the form that getOpcodeParser returns and drops the vector size. The namespace has to be
// written out, because a plain name would find only this function and not the one with three
// parameters.
Inst parseMnemoSourceType(Scanner& scanner, Brigantine& builder) {
  return HSAIL_ASM::parseMnemoSourceType(scanner, builder, nullptr);
}

Inst parseMnemoSeg(Scanner& scanner, Brigantine& builder) {
  Mnemonic mnemonic(scanner);
  const BrigSegment segment = mnemonic.optional(EModSegment, BRIG_SEGMENT_FLAT);
  const BrigTypeX type = mnemonic.type();
  // One type is enough here. In "segmentp_global_b1_u64" the type is b1 and the source type u64;
  // with a single type the source type stays BRIG_TYPE_NONE.
  const BrigTypeX sourceType = mnemonic.optional(EModDataType, BRIG_TYPE_NONE);
  const auto inst = mnemonic.finish<InstSeg>(builder, type);
  inst.sourceType(sourceType);
  inst.segment(segment);
  return inst;
}

Inst parseMnemoAddr(Scanner& scanner, Brigantine& builder) {
  Mnemonic mnemonic(scanner);
  // The default segment depends on the opcode and is settled before the type is taken, as the
  // segment stands first in the text.
  const BrigSegment segment =
      mnemonic.optional(EModSegment, mnemonic.isVendors() ? BRIG_SEGMENT_EXTSPACE0 : BRIG_SEGMENT_FLAT);
  const auto inst = mnemonic.finish<InstAddr>(builder, mnemonic.type());
  inst.segment(segment);
  return inst;
}

Inst parseMnemoCmp(Scanner& scanner, Brigantine& builder) {
  Mnemonic mnemonic(scanner);
  const auto compare = mnemonic.required<BrigCompareOperation>(EModCompare);
  const bool ftz = mnemonic.flag(EModFtz);
  const BrigPack pack = mnemonic.optional(EModPacking, BRIG_PACK_NONE);
  // The result comes first: "cmp_eq_b1_f32" compares values of f32 and gives a b1. The nouns tell
  // in an error message which of the two types is missing.
  const BrigTypeX type = mnemonic.type("destination type");
  const BrigTypeX sourceType = mnemonic.type("source type");
  const auto inst = mnemonic.finish<InstCmp>(builder, type);
  inst.compare(compare);
  // This format has no rounding suffix, so the field says that there is none.
  inst.modifier(aluModifier(ftz, BRIG_ROUND_NONE));
  inst.pack(pack);
  inst.sourceType(sourceType);
  return inst;
}

Inst parseMnemoCvt(Scanner& scanner, Brigantine& builder) {
  Mnemonic mnemonic(scanner);
  const bool ftz = mnemonic.flag(EModFtz);
  const auto round = mnemonic.optional<BrigRound>(EModRounding);
  const BrigTypeX type = mnemonic.type("destination type");
  const BrigTypeX sourceType = mnemonic.type("source type");
  const auto inst = mnemonic.finish<InstCvt>(builder, type);
  // The default rounding depends on both types, so it can be chosen only after both are read. The
  // source type is passed first here, the reverse of their order in the text.
  inst.modifier(aluModifier(ftz, round.value_or(getDefRoundingForCvt(sourceType, type))));
  inst.sourceType(sourceType);
  return inst;
}

Inst parseMnemoMem(Scanner& scanner, Brigantine& builder) {
  return HSAIL_ASM::parseMnemoMem(scanner, builder, nullptr);
}

Inst parseMnemoAtomic(Scanner& scanner, Brigantine& builder) {
  Mnemonic mnemonic(scanner);
  // The operation has no default and must be given. Segment, memory order and scope may be left
  // out, and the defaults of the last two depend on the opcode.
  const auto operation = mnemonic.required<BrigAtomicOperation>(EModAtomicOp);
  const BrigSegment segment = mnemonic.optional(EModSegment, BRIG_SEGMENT_FLAT);
  const BrigMemoryOrder order = mnemonic.optional(EModMemoryOrder, getDefOrder(mnemonic.opcode));
  const BrigMemoryScope scope = mnemonic.optional(EModMemoryScope, getDefScope(mnemonic.opcode));
  const auto inst = mnemonic.finish<InstAtomic>(builder, mnemonic.type());
  inst.atomicOperation(operation);
  inst.segment(segment);
  inst.memoryOrder(order);
  inst.memoryScope(scope);
  return inst;
}

// The suffixes that end the mnemonic of every access to an image.
template <class T>
T finishImageAccess(Mnemonic& mnemonic, Brigantine& builder) {
  // The caller has to have taken the suffixes in front of the geometry. In "_2d_s32_roimg_f32" the
  // types are, in turn, that of the instruction, of the image and of the coordinates.
  const auto geometry = mnemonic.required<BrigImageGeometry>(EModGeometry);
  const BrigTypeX type = mnemonic.type();
  const BrigTypeX imageType = mnemonic.type();
  const BrigTypeX coordType = mnemonic.type();
  const T inst = mnemonic.finish<T>(builder, type);
  inst.geometry(geometry);
  inst.imageType(imageType);
  inst.coordType(coordType);
  return inst;
}

Inst parseMnemoImage(Scanner& scanner, Brigantine& builder) {
  Mnemonic mnemonic(scanner);
  // The size has to be written although 4 is the only one allowed, and so it is not stored.
  if (mnemonic.required<unsigned>(EModVectorSize) != 4) scanner.syntaxError("only v4 vector allowed");
  return finishImageAccess<InstImage>(mnemonic, builder);
}

Inst parseMnemoAtomicImage(Scanner& scanner, Brigantine& builder) {
  Mnemonic mnemonic(scanner);
  // Its suffix stands before the shared ones, but the value can be stored only once
  // finishImageAccess has made the instruction.
  const auto operation = mnemonic.required<BrigAtomicOperation>(EModAtomicOp);
  const auto inst = finishImageAccess<InstAtomicImage>(mnemonic, builder);
  inst.atomicOperation(operation);
  return inst;
}

// The builder gives a branch without a width its default once it knows the target.
Inst parseMnemoBr(Scanner& scanner, Brigantine& builder) {
  // Has to come before the width is looked for, because the constructor moves the scanner from the
  // opcode to the first suffix. Both work on the same scanner and so can take turns.
  const Mnemonic mnemonic(scanner);
  const auto width = tryParseWidthModifier(scanner);
  const auto inst = mnemonic.finish<InstBr>(builder, BRIG_TYPE_NONE);
  inst.width(width.value_or(BRIG_WIDTH_NONE));
  return inst;
}

// Each suffix may be missing, so a bare mnemonic is complete and gets four defaults. Those that
// are written have to keep the order width, memory order, scope, fence.
Inst parseMnemoBar(Scanner& scanner, Brigantine& builder) {
  Mnemonic mnemonic(scanner);
  const auto width = tryParseWidthModifier(scanner);
  const BrigMemoryOrder order = mnemonic.optional(EModMemoryOrder, getDefOrder(mnemonic.opcode));
  const BrigMemoryScope scope = mnemonic.optional(EModMemoryScope, getDefScope(mnemonic.opcode));
  const BrigMemoryFence fence = mnemonic.optional(EModFenceSegments, getDefFence(mnemonic.opcode));
  const auto inst = mnemonic.finish<InstBar>(builder, BRIG_TYPE_NONE);
  // The default width is asked of the instruction itself, so it has to wait until finish() has
  // made it.
  inst.width(width.value_or(getDefWidth(inst)));
  inst.memoryOrder(order);
  inst.memoryScope(scope);
  inst.memoryFence(fence);
  return inst;
}

Inst parseMnemoLane(Scanner& scanner, Brigantine& builder) {
  Mnemonic mnemonic(scanner);
  const auto width = tryParseWidthModifier(scanner);
  const BrigTypeX type = mnemonic.type();
  // A second type is optional; without it the source type is BRIG_TYPE_NONE.
  const BrigTypeX sourceType = mnemonic.optional(EModDataType, BRIG_TYPE_NONE);
  const auto inst = mnemonic.finish<InstLane>(builder, type);
  inst.sourceType(sourceType);
  inst.width(width.value_or(getDefWidth(inst)));
  return inst;
}

// ---- the format of an opcode ----

using OpcodeParser = Inst (*)(Scanner&, Brigantine&);

// Null for a number that is no opcode.
OpcodeParser getOpcodeParser(BrigOpcode opcode) {
  // The fold expression compares the opcode with every argument, so each test below is a set of
  // opcodes. No opcode is in two sets, which makes the order of the tests free.
  const auto isOneOf = [opcode](auto... opcodes) { return ((opcode == opcodes) || ...); };
  if (isOneOf(BRIG_OPCODE_NOP)) return parseMnemoNop;
  if (isOneOf(BRIG_OPCODE_CODEBLOCKEND, BRIG_OPCODE_RET, BRIG_OPCODE_QRNMADU, BRIG_OPCODE_QRNMADS,
              BRIG_OPCODE_QRNREGIONALLOC, BRIG_OPCODE_QRNMQSAD4))
    return parseMnemoBasicNoType;
  if (isOneOf(BRIG_OPCODE_ABS, BRIG_OPCODE_ADD, BRIG_OPCODE_CEIL, BRIG_OPCODE_COPYSIGN, BRIG_OPCODE_DIV,
              BRIG_OPCODE_FLOOR, BRIG_OPCODE_FMA, BRIG_OPCODE_FRACT, BRIG_OPCODE_MAX, BRIG_OPCODE_MIN,
              BRIG_OPCODE_MUL, BRIG_OPCODE_MULHI, BRIG_OPCODE_NEG, BRIG_OPCODE_RINT, BRIG_OPCODE_SQRT,
              BRIG_OPCODE_SUB, BRIG_OPCODE_TRUNC))
    return parseMnemoBasicOrMod;
  if (isOneOf(BRIG_OPCODE_POPCOUNT, BRIG_OPCODE_FIRSTBIT, BRIG_OPCODE_LASTBIT, BRIG_OPCODE_COMBINE,
              BRIG_OPCODE_EXPAND, BRIG_OPCODE_PACK, BRIG_OPCODE_UNPACK, BRIG_OPCODE_CLASS,
              BRIG_OPCODE_PACKCVT, BRIG_OPCODE_UNPACKCVT, BRIG_OPCODE_SAD, BRIG_OPCODE_SADHI,
              BRIG_OPCODE_QUERYIMAGEARRAY, BRIG_OPCODE_QUERYIMAGEDEPTH, BRIG_OPCODE_QUERYIMAGEFORMAT,
              BRIG_OPCODE_QUERYIMAGEHEIGHT, BRIG_OPCODE_QUERYIMAGEORDER, BRIG_OPCODE_QUERYIMAGEWIDTH,
              BRIG_OPCODE_QUERYSAMPLERBOUNDARY, BRIG_OPCODE_QUERYSAMPLERCOORD,
              BRIG_OPCODE_QUERYSAMPLERFILTER))
    return parseMnemoSourceType;
  if (isOneOf(BRIG_OPCODE_SEGMENTP, BRIG_OPCODE_FTOS, BRIG_OPCODE_STOF, BRIG_OPCODE_ALLOCA,
              BRIG_OPCODE_DISPATCHPTR, BRIG_OPCODE_NULLPTR, BRIG_OPCODE_QPTR))
    return parseMnemoSeg;
  if (isOneOf(BRIG_OPCODE_LDA, BRIG_OPCODE_QRNCONSUME, BRIG_OPCODE_QRNAPPEND)) return parseMnemoAddr;
  if (isOneOf(BRIG_OPCODE_CMP)) return parseMnemoCmp;
  if (isOneOf(BRIG_OPCODE_CVT)) return parseMnemoCvt;
  if (isOneOf(BRIG_OPCODE_LD, BRIG_OPCODE_ST, BRIG_OPCODE_QRNLD, BRIG_OPCODE_QRNST)) return parseMnemoMem;
  if (isOneOf(BRIG_OPCODE_ATOMIC, BRIG_OPCODE_ATOMICNORET, BRIG_OPCODE_QRNATOMIC, BRIG_OPCODE_QRNATOMICNORET))
    return parseMnemoAtomic;
  if (isOneOf(BRIG_OPCODE_RDIMAGE, BRIG_OPCODE_LDIMAGE, BRIG_OPCODE_STIMAGE)) return parseMnemoImage;
  if (isOneOf(BRIG_OPCODE_ATOMICIMAGE, BRIG_OPCODE_ATOMICIMAGENORET)) return parseMnemoAtomicImage;
  if (isOneOf(BRIG_OPCODE_CBR, BRIG_OPCODE_BRN, BRIG_OPCODE_CALL)) return parseMnemoBr;
  if (isOneOf(BRIG_OPCODE_BARRIER, BRIG_OPCODE_ARRIVEFBAR, BRIG_OPCODE_INITFBAR, BRIG_OPCODE_JOINFBAR,
              BRIG_OPCODE_LEAVEFBAR, BRIG_OPCODE_RELEASEFBAR, BRIG_OPCODE_WAITFBAR, BRIG_OPCODE_SYNC))
    return parseMnemoBar;
  if (isOneOf(BRIG_OPCODE_COUNTLANE, BRIG_OPCODE_COUNTUPLANE, BRIG_OPCODE_MASKLANE, BRIG_OPCODE_SENDLANE,
              BRIG_OPCODE_RECEIVELANE))
    return parseMnemoLane;
  // An opcode that has a name but is in no set gets the plain format with exactly one type. A new
  // opcode with other suffixes therefore needs a place in a set above.
  return opcode2str(opcode) ? parseMnemoBasic : nullptr;
}

}  // namespace

// "combine_v2_b64_b32" gives the size 2, the type b64 and the source type b32. Both types are
// needed; without a vector suffix the size is 1.
Inst parseMnemoSourceType(Scanner& scanner, Brigantine& builder, unsigned* vectorSize) {
  Mnemonic mnemonic(scanner);
  const unsigned size = mnemonic.optional(EModVectorSize, 1u);
  const BrigTypeX type = mnemonic.type();
  const BrigTypeX sourceType = mnemonic.type();
  const auto inst = mnemonic.finish<InstSourceType>(builder, type);
  inst.sourceType(sourceType);
  // The pointer may be null if the caller has no use for the size. It is written last, after the
  // suffixes have been accepted.
  if (vectorSize) *vectorSize = size;
  return inst;
}

// Takes vector size, width, segment, alignment, equivalence class and type in this order, and only
// the type is needed. "ld_v2_global_f32" gives the size 2, the global segment, the default width
// and class 0.
Inst parseMnemoMem(Scanner& scanner, Brigantine& builder, unsigned* vectorSize) {
  Mnemonic mnemonic(scanner);
  const unsigned size = mnemonic.optional(EModVectorSize, 1u);
  const auto width = tryParseWidthModifier(scanner);
  const BrigSegment segment = mnemonic.optional(EModSegment, BRIG_SEGMENT_FLAT);
  MemoryModifier modifier;
  modifier.aligned(mnemonic.flag(EModAligned));
  const auto equivClass = tryParseEquiv(scanner);
  const auto inst = mnemonic.finish<InstMem>(builder, mnemonic.type());
  // Comes after finish(), because the default depends on the new instruction.
  inst.width(width.value_or(getDefWidth(inst)));
  inst.segment(segment);
  inst.modifier(modifier);
  inst.equivClass(equivClass.value_or(0));
  // The size goes to the caller and not into the instruction, as only the caller sees the operand
  // that it has to match.
  if (vectorSize) *vectorSize = size;
  return inst;
}

Inst parseMnemo(Scanner& scanner, Brigantine& builder) {
  // A token that is no mnemonic gives an empty instruction and stays current, so the caller can
  // try something else. An opcode without a format is an error instead.
  if (scanner.tokenKind() != EMnemonic && scanner.tokenKind() != EMnemonicVx) return {};
  const OpcodeParser parse = getOpcodeParser(static_cast<BrigOpcode>(scanner.tokenValue()));
  if (!parse) scanner.syntaxError("unknown instruction");
  return parse(scanner, builder);
}

Inst parseMnemo(std::string_view text, Brigantine& builder) {
  // The scanner lasts only for this call, while the instruction stays in the builder. Operands are
  // not read here, so it comes back without them.
  Scanner scanner(text, true);
  return parseMnemo(scanner, builder);
}

}  // namespace HSAIL_ASM
