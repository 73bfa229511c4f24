#include <array>

#include "hsail_asm/literals.h"
#include "hsail_asm/names.h"
#include "hsail_asm/parser.h"

// Mnemonics with their suffixes, such as "ld_v2_global_f32". Every opcode belongs to a format: the suffixes
// that it takes, in their order, and the instruction that they make.
namespace HSAIL_ASM {
namespace {

enum Field : uint8_t {
  kType,
  kSourceType,
  kImageType,
  kCoordType,
  kVector,
  kWidth,
  kSegment,
  kAligned,
  kEquivClass,
  kFtz,
  kRound,
  kPack,
  kCompare,
  kAtomicOperation,
  kOrder,
  kScope,
  kFence,
  kGeometry,
  kFieldCount
};

// A mnemonic as read: its opcode and what its suffixes say.
class Mnemonic {
 public:
  explicit Mnemonic(BrigOpcode opcode) : opcode(opcode) { values_.fill(kAbsent); }

  void set(Field field, int value) { values_[field] = value; }
  bool has(Field field) const { return values_[field] != kAbsent; }
  template <class T>
  T get(Field field, T absent) const {
    return has(field) ? static_cast<T>(values_[field]) : absent;
  }
  BrigTypeX type(Field field = kType) const { return get(field, BRIG_TYPE_NONE); }
  bool isVendor() const { return opcode >= 0x8000; }

  const BrigOpcode opcode;

 private:
  static constexpr int kAbsent = -1;
  std::array<int, kFieldCount> values_;
};

// ---- the instruction of a format ----

template <class T>
T addInst(Brigantine& builder, const Mnemonic& mnemonic) {
  return builder.addInst<T>(mnemonic.opcode, mnemonic.type());
}

Inst addBasic(Brigantine& builder, const Mnemonic& mnemonic) { return addInst<InstBasic>(builder, mnemonic); }

Inst addUntyped(Brigantine& builder, const Mnemonic& mnemonic) {
  return builder.addInst<InstBasic>(mnemonic.opcode, mnemonic.isVendor() ? BRIG_TYPE_B32 : BRIG_TYPE_NONE);
}

Inst addArithmetic(Brigantine& builder, const Mnemonic& mnemonic) {
  if (!mnemonic.has(kFtz) && !mnemonic.has(kRound) && !mnemonic.has(kPack))
    return addBasic(builder, mnemonic);
  const auto inst = addInst<InstMod>(builder, mnemonic);
  AluModifier modifier;
  modifier.ftz(mnemonic.has(kFtz));
  modifier.round(mnemonic.get(kRound, getDefRounding(mnemonic.opcode, mnemonic.type())));
  inst.modifier(modifier);
  inst.pack(mnemonic.get(kPack, BRIG_PACK_NONE));
  return inst;
}

Inst addSourceType(Brigantine& builder, const Mnemonic& mnemonic) {
  const auto inst = addInst<InstSourceType>(builder, mnemonic);
  inst.sourceType(mnemonic.type(kSourceType));
  return inst;
}

Inst addSeg(Brigantine& builder, const Mnemonic& mnemonic) {
  const auto inst = addInst<InstSeg>(builder, mnemonic);
  inst.sourceType(mnemonic.type(kSourceType));
  inst.segment(mnemonic.get(kSegment, BRIG_SEGMENT_FLAT));
  return inst;
}

Inst addAddr(Brigantine& builder, const Mnemonic& mnemonic) {
  const auto inst = addInst<InstAddr>(builder, mnemonic);
  inst.segment(mnemonic.get(kSegment, mnemonic.isVendor() ? BRIG_SEGMENT_EXTSPACE0 : BRIG_SEGMENT_FLAT));
  return inst;
}

Inst addCmp(Brigantine& builder, const Mnemonic& mnemonic) {
  const auto inst = addInst<InstCmp>(builder, mnemonic);
  AluModifier modifier;
  modifier.ftz(mnemonic.has(kFtz));
  inst.modifier(modifier);
  inst.compare(mnemonic.get(kCompare, BRIG_COMPARE_EQ));
  inst.pack(mnemonic.get(kPack, BRIG_PACK_NONE));
  inst.sourceType(mnemonic.type(kSourceType));
  return inst;
}

Inst addCvt(Brigantine& builder, const Mnemonic& mnemonic) {
  const auto inst = addInst<InstCvt>(builder, mnemonic);
  AluModifier modifier;
  modifier.ftz(mnemonic.has(kFtz));
  modifier.round(mnemonic.get(kRound, getDefRoundingForCvt(mnemonic.type(kSourceType), mnemonic.type())));
  inst.modifier(modifier);
  inst.sourceType(mnemonic.type(kSourceType));
  return inst;
}

Inst addMem(Brigantine& builder, const Mnemonic& mnemonic) {
  const auto inst = addInst<InstMem>(builder, mnemonic);
  MemoryModifier modifier;
  modifier.aligned(mnemonic.has(kAligned));
  inst.modifier(modifier);
  inst.segment(mnemonic.get(kSegment, BRIG_SEGMENT_FLAT));
  inst.equivClass(mnemonic.get(kEquivClass, uint8_t(0)));
  inst.width(mnemonic.get(kWidth, getDefWidth(inst)));
  return inst;
}

Inst addAtomic(Brigantine& builder, const Mnemonic& mnemonic) {
  const auto inst = addInst<InstAtomic>(builder, mnemonic);
  inst.atomicOperation(mnemonic.get(kAtomicOperation, BRIG_ATOMIC_ADD));
  inst.segment(mnemonic.get(kSegment, BRIG_SEGMENT_FLAT));
  inst.memoryOrder(mnemonic.get(kOrder, getDefOrder(mnemonic.opcode)));
  inst.memoryScope(mnemonic.get(kScope, getDefScope(mnemonic.opcode)));
  return inst;
}

template <class T>
T addImageAccess(Brigantine& builder, const Mnemonic& mnemonic) {
  const auto inst = addInst<T>(builder, mnemonic);
  inst.geometry(mnemonic.get(kGeometry, BRIG_GEOMETRY_1D));
  inst.imageType(mnemonic.type(kImageType));
  inst.coordType(mnemonic.type(kCoordType));
  return inst;
}

Inst addImage(Brigantine& builder, const Mnemonic& mnemonic) {
  return addImageAccess<InstImage>(builder, mnemonic);
}

Inst addAtomicImage(Brigantine& builder, const Mnemonic& mnemonic) {
  const auto inst = addImageAccess<InstAtomicImage>(builder, mnemonic);
  inst.atomicOperation(mnemonic.get(kAtomicOperation, BRIG_ATOMIC_ADD));
  return inst;
}

// The builder gives a branch without a width its default once it knows the target.
Inst addBr(Brigantine& builder, const Mnemonic& mnemonic) {
  const auto inst = addInst<InstBr>(builder, mnemonic);
  inst.width(mnemonic.get(kWidth, BRIG_WIDTH_NONE));
  return inst;
}

Inst addBar(Brigantine& builder, const Mnemonic& mnemonic) {
  const auto inst = addInst<InstBar>(builder, mnemonic);
  inst.width(mnemonic.get(kWidth, getDefWidth(inst)));
  inst.memoryOrder(mnemonic.get(kOrder, getDefOrder(mnemonic.opcode)));
  inst.memoryScope(mnemonic.get(kScope, getDefScope(mnemonic.opcode)));
  inst.memoryFence(mnemonic.get(kFence, getDefFence(mnemonic.opcode)));
  return inst;
}

Inst addLane(Brigantine& builder, const Mnemonic& mnemonic) {
  const auto inst = addInst<InstLane>(builder, mnemonic);
  inst.sourceType(mnemonic.type(kSourceType));
  inst.width(mnemonic.get(kWidth, getDefWidth(inst)));
  return inst;
}

// ---- formats ----

// One suffix of a format. An optional one that doesn't stand there is passed over.
struct Suffix {
  ETokens kind;
  Field field;
  bool required;
  const char* noun;
};
constexpr Suffix required(ETokens kind, Field field, const char* noun = nullptr) {
  return {kind, field, true, noun};
}
constexpr Suffix optional(ETokens kind, Field field) { return {kind, field, false, nullptr}; }

constexpr Suffix kTypeSuffix = required(EModDataType, kType);
constexpr Suffix kSourceSuffix = required(EModDataType, kSourceType);
constexpr Suffix kWidthSuffix = optional(EModWidth, kWidth);
constexpr Suffix kSegmentSuffix = optional(EModSegment, kSegment);
constexpr Suffix kFtzSuffix = optional(EModFtz, kFtz);
constexpr Suffix kRoundSuffix = optional(EModRounding, kRound);
constexpr Suffix kPackSuffix = optional(EModPacking, kPack);
constexpr Suffix kOrderSuffix = optional(EModMemoryOrder, kOrder);
constexpr Suffix kScopeSuffix = optional(EModMemoryScope, kScope);
constexpr Suffix kImageSuffix = required(EModDataType, kImageType);
constexpr Suffix kCoordSuffix = required(EModDataType, kCoordType);
constexpr Suffix kAtomicSuffix = required(EModAtomicOp, kAtomicOperation);
constexpr Suffix kGeometrySuffix = required(EModGeometry, kGeometry);
constexpr Suffix kEnd = required(EModNone, kFieldCount);

constexpr unsigned kMaxSuffixes = 7;
struct Format {
  Inst (*add)(Brigantine&, const Mnemonic&);
  Suffix suffixes[kMaxSuffixes];  // up to kEnd
};

constexpr Format kUntyped = {addUntyped, {kEnd}};
constexpr Format kBasic = {addBasic, {kTypeSuffix, kEnd}};
constexpr Format kArithmetic = {addArithmetic, {kFtzSuffix, kRoundSuffix, kPackSuffix, kTypeSuffix, kEnd}};
constexpr Format kSource = {addSourceType,
                            {optional(EModVectorSize, kVector), kTypeSuffix, kSourceSuffix, kEnd}};
constexpr Format kSeg = {addSeg, {kSegmentSuffix, kTypeSuffix, optional(EModDataType, kSourceType), kEnd}};
constexpr Format kAddr = {addAddr, {kSegmentSuffix, kTypeSuffix, kEnd}};
constexpr Format kCmp = {addCmp,
                         {required(EModCompare, kCompare), kFtzSuffix, kPackSuffix,
                          required(EModDataType, kType, "destination type"),
                          required(EModDataType, kSourceType, "source type"), kEnd}};
constexpr Format kCvt = {addCvt,
                         {kFtzSuffix, kRoundSuffix, required(EModDataType, kType, "destination type"),
                          required(EModDataType, kSourceType, "source type"), kEnd}};
constexpr Format kMem = {
    addMem,
    {optional(EModVectorSize, kVector), kWidthSuffix, kSegmentSuffix, optional(EModAligned, kAligned),
     optional(EModEquiv, kEquivClass), kTypeSuffix, kEnd}};
constexpr Format kAtomic = {addAtomic,
                            {kAtomicSuffix, kSegmentSuffix, kOrderSuffix, kScopeSuffix, kTypeSuffix, kEnd}};
constexpr Format kImage = {
    addImage,
    {required(EModVectorSize, kVector), kGeometrySuffix, kTypeSuffix, kImageSuffix, kCoordSuffix, kEnd}};
constexpr Format kAtomicImage = {
    addAtomicImage, {kAtomicSuffix, kGeometrySuffix, kTypeSuffix, kImageSuffix, kCoordSuffix, kEnd}};
constexpr Format kBr = {addBr, {kWidthSuffix, kEnd}};
constexpr Format kBar = {
    addBar, {kWidthSuffix, kOrderSuffix, kScopeSuffix, optional(EModFenceSegments, kFence), kEnd}};
constexpr Format kLane = {addLane, {kWidthSuffix, kTypeSuffix, optional(EModDataType, kSourceType), kEnd}};

// ---- the format of an opcode ----

constexpr unsigned kCoreOpcodes = BRIG_OPCODE_WORKITEMID + 1;
constexpr unsigned kVendorOpcodes = BRIG_OPCODE_QRNMIN - BRIG_OPCODE_QRNMADU + 1;
constexpr unsigned kOpcodes = kCoreOpcodes + kVendorOpcodes;

// Counts the opcodes through, the vendor's after the core's; kOpcodes for a number that is none.
constexpr unsigned indexOf(unsigned opcode) {
  if (opcode < kCoreOpcodes) return opcode;
  if (opcode < BRIG_OPCODE_QRNMADU || opcode > BRIG_OPCODE_QRNMIN) return kOpcodes;
  return kCoreOpcodes + opcode - BRIG_OPCODE_QRNMADU;
}

struct OpcodeFormats {
  const Format* of[kOpcodes + 1] = {};

  template <class... Opcodes>
  constexpr void set(const Format& format, Opcodes... opcodes) {
    ((of[indexOf(opcodes)] = &format), ...);
  }
  constexpr bool complete() const {
    for (unsigned i = 0; i < kOpcodes; ++i)
      if (!of[i]) return false;
    return !of[kOpcodes];
  }
};

constexpr OpcodeFormats makeOpcodeFormats() {
  OpcodeFormats formats;
  formats.set(kUntyped, BRIG_OPCODE_NOP, BRIG_OPCODE_CODEBLOCKEND, BRIG_OPCODE_RET, BRIG_OPCODE_QRNMADU,
              BRIG_OPCODE_QRNMADS, BRIG_OPCODE_QRNREGIONALLOC, BRIG_OPCODE_QRNMQSAD4);
  formats.set(kArithmetic, BRIG_OPCODE_ABS, BRIG_OPCODE_ADD, BRIG_OPCODE_CEIL, BRIG_OPCODE_COPYSIGN,
              BRIG_OPCODE_DIV, BRIG_OPCODE_FLOOR, BRIG_OPCODE_FMA, BRIG_OPCODE_FRACT, BRIG_OPCODE_MAX,
              BRIG_OPCODE_MIN, BRIG_OPCODE_MUL, BRIG_OPCODE_MULHI, BRIG_OPCODE_NEG, BRIG_OPCODE_RINT,
              BRIG_OPCODE_SQRT, BRIG_OPCODE_SUB, BRIG_OPCODE_TRUNC);
  formats.set(
      kBasic, BRIG_OPCODE_BORROW, BRIG_OPCODE_CARRY, BRIG_OPCODE_MAD, BRIG_OPCODE_REM, BRIG_OPCODE_MAD24,
      BRIG_OPCODE_MAD24HI, BRIG_OPCODE_MUL24, BRIG_OPCODE_MUL24HI, BRIG_OPCODE_SHL, BRIG_OPCODE_SHR,
      BRIG_OPCODE_AND, BRIG_OPCODE_NOT, BRIG_OPCODE_OR, BRIG_OPCODE_XOR, BRIG_OPCODE_BITEXTRACT,
      BRIG_OPCODE_BITINSERT, BRIG_OPCODE_BITMASK, BRIG_OPCODE_BITREV, BRIG_OPCODE_BITSELECT, BRIG_OPCODE_LDC,
      BRIG_OPCODE_MOV, BRIG_OPCODE_SHUFFLE, BRIG_OPCODE_UNPACKHI, BRIG_OPCODE_UNPACKLO, BRIG_OPCODE_CMOV,
      BRIG_OPCODE_NCOS, BRIG_OPCODE_NEXP2, BRIG_OPCODE_NFMA, BRIG_OPCODE_NLOG2, BRIG_OPCODE_NRCP,
      BRIG_OPCODE_NRSQRT, BRIG_OPCODE_NSIN, BRIG_OPCODE_NSQRT, BRIG_OPCODE_BITALIGN, BRIG_OPCODE_BYTEALIGN,
      BRIG_OPCODE_LERP, BRIG_OPCODE_LDF, BRIG_OPCODE_SYSCALL, BRIG_OPCODE_CLEARDETECTEXCEPT,
      BRIG_OPCODE_CLOCK, BRIG_OPCODE_CUID, BRIG_OPCODE_CURRENTWORKGROUPSIZE, BRIG_OPCODE_DEBUGTRAP,
      BRIG_OPCODE_DIM, BRIG_OPCODE_DISPATCHID, BRIG_OPCODE_GETDETECTEXCEPT, BRIG_OPCODE_GRIDGROUPS,
      BRIG_OPCODE_GRIDSIZE, BRIG_OPCODE_LANEID, BRIG_OPCODE_MAXCUID, BRIG_OPCODE_MAXWAVEID, BRIG_OPCODE_QID,
      BRIG_OPCODE_SETDETECTEXCEPT, BRIG_OPCODE_WAVEID, BRIG_OPCODE_WORKGROUPID, BRIG_OPCODE_WORKGROUPSIZE,
      BRIG_OPCODE_WORKITEMABSID, BRIG_OPCODE_WORKITEMFLATABSID, BRIG_OPCODE_WORKITEMFLATID,
      BRIG_OPCODE_WORKITEMID, BRIG_OPCODE_QRNMAX3, BRIG_OPCODE_QRNMIN3, BRIG_OPCODE_QRNMED3,
      BRIG_OPCODE_QRNFLDEXP, BRIG_OPCODE_QRNFREXP_EXP, BRIG_OPCODE_QRNFREXP_MANT, BRIG_OPCODE_QRNTRIG_PREOP,
      BRIG_OPCODE_QRNBFM, BRIG_OPCODE_QRNSLEEP, BRIG_OPCODE_QRNPRIORITY, BRIG_OPCODE_QRNMSAD,
      BRIG_OPCODE_QRNQSAD, BRIG_OPCODE_QRNMQSAD, BRIG_OPCODE_QRNSADW, BRIG_OPCODE_QRNSADD,
      BRIG_OPCODE_QRNB4XCHG, BRIG_OPCODE_QRNB32XCHG, BRIG_OPCODE_QRNMAX, BRIG_OPCODE_QRNMIN);
  formats.set(kSource, BRIG_OPCODE_POPCOUNT, BRIG_OPCODE_FIRSTBIT, BRIG_OPCODE_LASTBIT, BRIG_OPCODE_COMBINE,
              BRIG_OPCODE_EXPAND, BRIG_OPCODE_PACK, BRIG_OPCODE_UNPACK, BRIG_OPCODE_CLASS,
              BRIG_OPCODE_PACKCVT, BRIG_OPCODE_UNPACKCVT, BRIG_OPCODE_SAD, BRIG_OPCODE_SADHI,
              BRIG_OPCODE_QUERYIMAGEARRAY, BRIG_OPCODE_QUERYIMAGEDEPTH, BRIG_OPCODE_QUERYIMAGEFORMAT,
              BRIG_OPCODE_QUERYIMAGEHEIGHT, BRIG_OPCODE_QUERYIMAGEORDER, BRIG_OPCODE_QUERYIMAGEWIDTH,
              BRIG_OPCODE_QUERYSAMPLERBOUNDARY, BRIG_OPCODE_QUERYSAMPLERCOORD,
              BRIG_OPCODE_QUERYSAMPLERFILTER);
  formats.set(kSeg, BRIG_OPCODE_SEGMENTP, BRIG_OPCODE_FTOS, BRIG_OPCODE_STOF, BRIG_OPCODE_ALLOCA,
              BRIG_OPCODE_DISPATCHPTR, BRIG_OPCODE_NULLPTR, BRIG_OPCODE_QPTR);
  formats.set(kAddr, BRIG_OPCODE_LDA, BRIG_OPCODE_QRNCONSUME, BRIG_OPCODE_QRNAPPEND);
  formats.set(kCmp, BRIG_OPCODE_CMP);
  formats.set(kCvt, BRIG_OPCODE_CVT);
  formats.set(kMem, BRIG_OPCODE_LD, BRIG_OPCODE_ST, BRIG_OPCODE_QRNLD, BRIG_OPCODE_QRNST);
  formats.set(kAtomic, BRIG_OPCODE_ATOMIC, BRIG_OPCODE_ATOMICNORET, BRIG_OPCODE_QRNATOMIC,
              BRIG_OPCODE_QRNATOMICNORET);
  formats.set(kImage, BRIG_OPCODE_RDIMAGE, BRIG_OPCODE_LDIMAGE, BRIG_OPCODE_STIMAGE);
  formats.set(kAtomicImage, BRIG_OPCODE_ATOMICIMAGE, BRIG_OPCODE_ATOMICIMAGENORET);
  formats.set(kBr, BRIG_OPCODE_CBR, BRIG_OPCODE_BRN, BRIG_OPCODE_CALL);
  formats.set(kBar, BRIG_OPCODE_BARRIER, BRIG_OPCODE_ARRIVEFBAR, BRIG_OPCODE_INITFBAR, BRIG_OPCODE_JOINFBAR,
              BRIG_OPCODE_LEAVEFBAR, BRIG_OPCODE_RELEASEFBAR, BRIG_OPCODE_WAITFBAR, BRIG_OPCODE_SYNC);
  formats.set(kLane, BRIG_OPCODE_COUNTLANE, BRIG_OPCODE_COUNTUPLANE, BRIG_OPCODE_MASKLANE,
              BRIG_OPCODE_SENDLANE, BRIG_OPCODE_RECEIVELANE);
  return formats;
}

constexpr OpcodeFormats kOpcodeFormats = makeOpcodeFormats();
static_assert(kOpcodeFormats.complete());

// ---- reading suffixes ----

// "_width(n)": n is a power of two, "all" or "WAVESIZE".
BrigWidth readWidth(Scanner& scanner) {
  scanner.scan();
  scanner.expect(EOpenParen);
  if (scanner.accept(EWordAll)) return BRIG_WIDTH_ALL;
  if (scanner.accept(EWordWavesize)) return BRIG_WIDTH_WAVESIZE;
  const SourceInfo where = scanner.tokenLoc();
  const auto width = readIntValue<uint64_t, StaticCastConvert>(scanner);
  if (width == 0 || width > 0x80000000) scanner.syntaxError("Invalid width", where);
  const BrigWidth code = toBrigWidth(static_cast<uint32_t>(width));
  if (code == BRIG_WIDTH_NONE) scanner.syntaxError("Width must be a power of two", where);
  return code;
}

// "_equiv(n)"
int readEquivClass(Scanner& scanner) {
  scanner.scan();
  scanner.expect(EOpenParen);
  const SourceInfo where = scanner.tokenLoc();
  const auto number = readIntValue<uint64_t, StaticCastConvert>(scanner);
  if (number > 255) scanner.syntaxError("equivalence class should be in the 0..255 range", where);
  return static_cast<int>(number);
}

// What the current suffix says. The closing parenthesis of one with an argument stays current, since the next
// suffix begins right behind it.
int readSuffixValue(Scanner& scanner) {
  switch (scanner.tokenKind()) {
    case EModWidth: {
      const BrigWidth width = readWidth(scanner);
      scanner.require(ECloseParen);
      return width;
    }
    case EModEquiv: {
      const int number = readEquivClass(scanner);
      scanner.require(ECloseParen);
      return number;
    }
    case EModFtz:
      return 1;
    default:
      return scanner.tokenValue();
  }
}

void readSuffixes(Scanner& scanner, const Format& format, Mnemonic& mnemonic) {
  for (const Suffix* suffix = format.suffixes;; ++suffix) {
    if (scanner.tokenKind() != suffix->kind) {
      if (suffix->required) scanner.throwTokenExpected(suffix->kind, suffix->noun);
      continue;
    }
    if (suffix->kind == EModNone) return;
    mnemonic.set(suffix->field, readSuffixValue(scanner));
    scanner.scanModifier();
    if (suffix->field == kVector && suffix->required && mnemonic.get(kVector, 1) != 4)
      scanner.syntaxError("only v4 vector allowed");
  }
}

}  // namespace

Inst parseMnemo(Scanner& scanner, Brigantine& builder, unsigned* vectorSize) {
  if (scanner.tokenKind() != EMnemonic && scanner.tokenKind() != EMnemonicVx) return {};
  Mnemonic mnemonic(static_cast<BrigOpcode>(scanner.tokenValue()));
  const Format* format = kOpcodeFormats.of[indexOf(mnemonic.opcode)];
  if (!format) scanner.syntaxError("unknown instruction");
  scanner.scanModifier();
  // A nop may have a suffix, which means nothing.
  if (mnemonic.opcode != BRIG_OPCODE_NOP) readSuffixes(scanner, *format, mnemonic);
  if (mnemonic.opcode == BRIG_OPCODE_CODEBLOCKEND)
    scanner.syntaxError("Instruction codeblockend is not allowed in HSAIL code");
  if (vectorSize) *vectorSize = mnemonic.get(kVector, 1u);
  return format->add(builder, mnemonic);
}

Inst parseMnemo(std::string_view text, Brigantine& builder) {
  Scanner scanner(text, true);
  return parseMnemo(scanner, builder);
}

}  // namespace HSAIL_ASM
