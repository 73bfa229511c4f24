/*
 * Answers questions about BRIG enumerations, types, items and instructions, mostly from constant
 * tables and from the order of the enumerators. The texts come from brig_enums.def, which is
 * included twice: once to build a table for each enumeration and once to define the functions that
 * search them. The type functions rest on a split of a type's number into an element and a pack
 * size. For an operand of an instruction, the opcode selects a row of rules, and the rule says
 * whether the type is fixed or comes from the instruction's fields, its segment or the machine
 * model. No function keeps state, so they can be called in any order.
 */
#include "hsail_asm/names.h"

#include <cstring>

namespace HSAIL_ASM {

// ---- texts ----

namespace {
// Holds two spellings of a value: `name` is the enumerator's identifier, `text` the string that
// the .def entry supplies.
struct EnumRow {
  unsigned number;
  const char* name;
  const char* text;
};

// Each enumeration of the .def becomes an array named after it, so BrigOpcode gives kBrigOpcode.
// Entries must stand there by rising number, because findRow searches by halves.
#define BRIG_ENUM(name, type) constexpr EnumRow k##name[] = {
#define BRIG_VALUE(name, number, text) {number, #name, text},
#define BRIG_ENUM_END(name) \
  }                         \
  ;
#include "hsail_asm/brig_enums.def"

template <size_t Count>
const EnumRow* findRow(const EnumRow (&rows)[Count], unsigned value) {
  // A shortcut for tables in which row i has number i. With rows numbered 0, 1 and 4, the value 1
  // is found here, while 4 lies past the last index and 2 meets the row of 4, so both go on to the
  // search.
  if (value < Count && rows[value].number == value) return &rows[value];  // numbers without gaps from 0 on
  const EnumRow* row = std::lower_bound(std::begin(rows), std::end(rows), value,
                                        [](const EnumRow& r, unsigned number) { return r.number < number; });
  // lower_bound gives the first row that isn't below the value, which for a number in a gap is the
  // row after it; hence the second comparison.
  return row != std::end(rows) && row->number == value ? row : nullptr;
}

// Null for a number that the table doesn't have, so callers must test the result before they print
// it.
template <size_t Count>
const char* textOf(const EnumRow (&rows)[Count], unsigned value) {
  const EnumRow* row = findRow(rows, value);
  return row ? row->text : nullptr;
}

// Unlike textOf, gives a printable string for unknown numbers too.
template <size_t Count>
const char* nameOf(const EnumRow (&rows)[Count], unsigned value) {
  const EnumRow* row = findRow(rows, value);
  return row ? row->name : "??";
}
}  // namespace

// These take a plain number rather than the enumeration, so a field with a value outside it can be
// passed and yields null.
const char* atomicOperation2str(unsigned value) { return textOf(kBrigAtomicOperation, value); }
const char* compareOperation2str(unsigned value) { return textOf(kBrigCompareOperation, value); }
const char* controlDirective2str(unsigned value) { return textOf(kBrigControlDirective, value); }
const char* imageFormat2str(unsigned value) { return textOf(kBrigImageFormat, value); }
const char* imageGeometry2str(unsigned value) { return textOf(kBrigImageGeometry, value); }
const char* imageOrder2str(unsigned value) { return textOf(kBrigImageOrder, value); }
const char* linkage2str(unsigned value) { return textOf(kBrigLinkage, value); }
const char* machineModel2str(unsigned value) { return textOf(kBrigMachineModel, value); }
const char* memoryFence2str(unsigned value) { return textOf(kBrigMemoryFence, value); }
const char* memoryOrder2str(unsigned value) { return textOf(kBrigMemoryOrder, value); }
const char* memoryScope2str(unsigned value) { return textOf(kBrigMemoryScope, value); }
const char* opcode2str(unsigned value) { return textOf(kBrigOpcode, value); }
const char* pack2str(unsigned value) { return textOf(kBrigPack, value); }
const char* profile2str(unsigned value) { return textOf(kBrigProfile, value); }
const char* round2str(unsigned value) { return textOf(kBrigRound, value); }
const char* samplerBoundaryMode2str(unsigned value) { return textOf(kBrigSamplerBoundaryMode, value); }
const char* samplerFilter2str(unsigned value) { return textOf(kBrigSamplerFilter, value); }
const char* segment2str(unsigned value) { return textOf(kBrigSegment, value); }
const char* typeX2str(unsigned value) { return textOf(kBrigTypeX, value); }
const char* width2str(unsigned value) { return textOf(kBrigWidth, value); }

// The second pass makes one overload for each enumeration. It returns the identifier, not the text
// that the functions above return, and needs no entries, so BRIG_VALUE expands to nothing.
#define BRIG_ENUM(name, type) \
  const char* anyEnum2str(Brig::name value) { return nameOf(k##name, value); }
#define BRIG_VALUE(name, number, text)
#define BRIG_ENUM_END(name)
#include "hsail_asm/brig_enums.def"

// ---- items ----

static int sizeOrNone(uint16_t size) { return size ? size : -1; }
// A result of -1 stands for a fixedItemSize of 0, so a caller can't take it for a real size.
int size_of_directive(unsigned kind) { return sizeOrNone(fixedItemSize(BRIG_SECTION_DIRECTIVE, kind)); }
int size_of_inst(unsigned kind) { return sizeOrNone(fixedItemSize(BRIG_SECTION_CODE, kind)); }
int size_of_operand(unsigned kind) { return sizeOrNone(fixedItemSize(BRIG_SECTION_OPERAND, kind)); }

// One bit for each kind: kinds 1 and 3 give binary 1010. A kind must be below 32 to have a bit;
// the callers build their sets as constants, so the compiler rejects a larger one.
template <class... Kinds>
static constexpr uint32_t kindSet(Kinds... kinds) {
  return ((1u << kinds) | ...);
}
static bool isOneOf(uint32_t kinds, const Directive& directive) {
  // The kind is compared with 32 before the shift, since shifting by 32 or more is undefined. A
  // null directive belongs to no set.
  return directive && directive.kind() < 32 && (kinds >> directive.kind() & 1);
}

// Not the opposite of isBodyOnly: a kind in neither list gets false from both.
bool isToplevelOnly(const Directive& directive) {
  constexpr uint32_t kinds = kindSet(
      BRIG_DIRECTIVE_EXTENSION, BRIG_DIRECTIVE_FILE, BRIG_DIRECTIVE_FUNCTION, BRIG_DIRECTIVE_IMAGE_INIT,
      BRIG_DIRECTIVE_KERNEL, BRIG_DIRECTIVE_SAMPLER_INIT, BRIG_DIRECTIVE_SIGNATURE, BRIG_DIRECTIVE_VERSION);
  return isOneOf(kinds, directive);
}

bool isBodyOnly(const Directive& directive) {
  constexpr uint32_t kinds = kindSet(BRIG_DIRECTIVE_ARG_SCOPE_END, BRIG_DIRECTIVE_ARG_SCOPE_START,
                                     BRIG_DIRECTIVE_CONTROL, BRIG_DIRECTIVE_LABEL, BRIG_DIRECTIVE_LABEL_INIT,
                                     BRIG_DIRECTIVE_LABEL_TARGETS, BRIG_DIRECTIVE_LOC);
  return isOneOf(kinds, directive);
}

uint32_t getCode(const Directive& directive) {
  constexpr uint32_t kindsWithout = kindSet(BRIG_DIRECTIVE_BLOCK_END, BRIG_DIRECTIVE_BLOCK_NUMERIC,
                                            BRIG_DIRECTIVE_BLOCK_STRING, BRIG_DIRECTIVE_SAMPLER_INIT);
  // The reference takes bytes 4 to 7, so a shorter item can't hold one. The listed kinds yield 0
  // whatever their bytes say.
  return isOneOf(kindsWithout, directive) || directive.size() < 8 ? 0 : directive.get<uint32_t>(4);
}

// ---- default memory semantics ----

static bool isFbarManagement(BrigOpcode opcode) {
  // Depends on the opcodes' numbers: one inserted between these two counts as well.
  return opcode >= BRIG_OPCODE_INITFBAR && opcode <= BRIG_OPCODE_RELEASEFBAR;
}

// Relaxed is the answer for every opcode outside the range, even one that has no memory order, so
// the caller must know whether the question makes sense.
BrigMemoryOrder getDefOrder(BrigOpcode opcode) {
  return opcode >= BRIG_OPCODE_BARRIER && opcode <= BRIG_OPCODE_WAITFBAR ? BRIG_MEMORY_ORDER_NONE
                                                                         : BRIG_MEMORY_ORDER_RELAXED;
}

BrigMemoryFence getDefFence(BrigOpcode opcode) {
  switch (opcode) {
    case BRIG_OPCODE_BARRIER:
    case BRIG_OPCODE_ARRIVEFBAR:
    case BRIG_OPCODE_WAITFBAR:
    case BRIG_OPCODE_SYNC:
      return BRIG_MEMORY_FENCE_BOTH;
    default:
      return BRIG_MEMORY_FENCE_NONE;
  }
}

BrigMemoryScope getDefScope(BrigOpcode opcode) {
  // As with the order, the answer for an opcode that isn't asked about is a real scope, not none.
  return isFbarManagement(opcode) ? BRIG_MEMORY_SCOPE_NONE : BRIG_MEMORY_SCOPE_SYSTEM;
}

// ---- types ----

// Unsigned, signed, float and bit types follow each other by size; a packed type is its element type plus one
// of BRIG_TYPE_PACK_32, _64 and _128.
static constexpr uint8_t kScalarBits[] = {0,  8, 16, 32, 64, 8,  16,  32, 64, 16, 32,
                                          64, 1, 8,  16, 32, 64, 128, 0,  0,  0};
// The pack sizes must be one, two and three times this step, and elements must be numbered below
// it. Only then do division and remainder take a type apart.
static constexpr unsigned kPackStep = BRIG_TYPE_PACK_32;

static unsigned elementOf(unsigned type) { return type % kPackStep; }

// 0 when the type isn't a packed one.
static unsigned packedBits(unsigned type) {
  const unsigned element = elementOf(type);
  // Elements end at f64, so bit and opaque types can't be packed, and neither can an element of 0.
  // Four steps and above would be a pack size beyond 128 bits.
  if (type < kPackStep || type >= 4 * kPackStep || !element || element > BRIG_TYPE_F64) return 0;
  // Quotients 1, 2 and 3 give 32, 64 and 128 bits.
  const unsigned bits = 16u << (type / kPackStep);
  // An element must be smaller than the whole: u64 makes a packed type in 128 bits but not in 64.
  return kScalarBits[element] < bits ? bits : 0;
}

// The length in bits: 1 for b1, 32 for u8x4, and 0 for opaque types as well as for numbers that
// are no type.
unsigned brigtype_get_length(unsigned type) {
  return type < std::size(kScalarBits) ? kScalarBits[type] : packedBits(type);
}

// The alignment must be a power of two, or the mask keeps the wrong bits. With 13 and 8, 20 & ~7
// gives 16; a value of 16 stays 16.
uint64_t align(uint64_t value, uint64_t alignment) { return (value + alignment - 1) & ~(alignment - 1); }

bool isUnsignedType(unsigned type) { return type >= BRIG_TYPE_U8 && type <= BRIG_TYPE_U64; }
bool isSignedType(unsigned type) { return type >= BRIG_TYPE_S8 && type <= BRIG_TYPE_S64; }
bool isFloatType(unsigned type) { return type >= BRIG_TYPE_F16 && type <= BRIG_TYPE_F64; }
bool isBitType(unsigned type) { return type >= BRIG_TYPE_B1 && type <= BRIG_TYPE_B128; }
// Bit types count as integers here, b1 included, though they are neither signed nor unsigned.
// Packed types don't; isIntPackedType covers them.
bool isIntType(unsigned type) { return isUnsignedType(type) || isSignedType(type) || isBitType(type); }
// An element is unsigned, signed or float, so one that isn't float is an integer.
bool isIntPackedType(unsigned type) { return packedBits(type) && !isFloatType(elementOf(type)); }
bool isFloatPackedType(unsigned type) { return packedBits(type) && isFloatType(elementOf(type)); }
bool isPackedType(unsigned type) { return packedBits(type) != 0; }

bool isOpaqueType(unsigned type) { return type >= BRIG_TYPE_SAMP && type <= BRIG_TYPE_RWIMG; }

// Opaque types count as 64 bits, where the table behind brigtype_get_length has 0.
unsigned getTypeSize(unsigned type) { return isOpaqueType(type) ? 64 : brigtype_get_length(type); }
// Gives b1 a whole byte, so dividing the result by 8 doesn't yield 0 for it.
unsigned getBitSize(unsigned type) { return type == BRIG_TYPE_B1 ? 8 : getTypeSize(type); }

// Goes by size alone, so packed and opaque types have an answer too: u8x4 gives b32 and a sampler
// b64.
BrigTypeX convType2BitType(unsigned type) {
  switch (getTypeSize(type)) {
    case 1:
      return BRIG_TYPE_B1;
    case 8:
      return BRIG_TYPE_B8;
    case 16:
      return BRIG_TYPE_B16;
    case 32:
      return BRIG_TYPE_B32;
    case 64:
      return BRIG_TYPE_B64;
    case 128:
      return BRIG_TYPE_B128;
    default:
      return BRIG_TYPE_NONE;
  }
}

BrigTypeX convPackedType2U(unsigned type) {
  if (!isPackedType(type)) return BRIG_TYPE_NONE;
  const unsigned element = elementOf(type);
  // Each family lists its sizes in the same order, so the distance between the first members fits
  // all of them. The pack size is untouched: s16x4 becomes u16x4, and f32x2 becomes u32x2 in the
  // same way below.
  if (isSignedType(element)) return BrigTypeX(type - (BRIG_TYPE_S8 - BRIG_TYPE_U8));
  if (isFloatType(element)) return BrigTypeX(type - (BRIG_TYPE_F16 - BRIG_TYPE_U16));
  return BrigTypeX(type);
}

BrigTypeX packedType2elementType(unsigned type) {
  return isPackedType(type) ? BrigTypeX(elementOf(type)) : BRIG_TYPE_NONE;
}

// The type of one lane once widened: u8x4 gives u8 and then u32. Other types stay BRIG_TYPE_NONE,
// which expandSubwordType passes through.
BrigTypeX packedType2baseType(unsigned type) { return expandSubwordType(packedType2elementType(type)); }

// Widens integers and bit types below 32 bits. f16 is left as it is, so f16x2 has the base type
// f16.
BrigTypeX expandSubwordType(unsigned type) {
  switch (type) {
    case BRIG_TYPE_U8:
    case BRIG_TYPE_U16:
      return BRIG_TYPE_U32;
    case BRIG_TYPE_S8:
    case BRIG_TYPE_S16:
      return BRIG_TYPE_S32;
    case BRIG_TYPE_B1:
    case BRIG_TYPE_B8:
    case BRIG_TYPE_B16:
      return BRIG_TYPE_B32;
    default:
      return BrigTypeX(type);
  }
}

unsigned getPackedTypeDim(unsigned type) {
  const unsigned bits = packedBits(type);
  // packedBits is 0 unless the element has a size, so this never divides by 0. For u8x4 it is 32 /
  // 8 = 4.
  return bits ? bits / kScalarBits[elementOf(type)] : 0;
}

unsigned getSegAddrSize(unsigned segment, bool isLargeModel) {
  // Only segments numbered from flat to kernarg get 64-bit addresses, and only in the large model;
  // the rest have 32 bits in both.
  return isLargeModel && segment >= BRIG_SEGMENT_FLAT && segment <= BRIG_SEGMENT_KERNARG ? 64 : 32;
}

BrigTypeX getRegisterType(SRef registerName) {
  // The second character decides. Names that are too short and letters not listed here give b64,
  // so this is no check of the name.
  switch (registerName.size() > 1 ? registerName[1] : 'd') {
    case 'c':
      return BRIG_TYPE_B1;
    case 's':
      return BRIG_TYPE_B32;
    case 'q':
      return BRIG_TYPE_B128;
    default:
      return BRIG_TYPE_B64;
  }
}

// Returns the bytes copied, not those written: from 3 bytes into 8 it copies 3, clears 5 and
// returns 3. A longer source is cut off. The two ranges must not overlap, as memcpy requires.
size_t zeroPaddedCopy(void* to, const void* from, size_t fromSize, size_t toSize) {
  const size_t copied = std::min(fromSize, toSize);
  // The tests keep null pointers with a size of 0 away from memcpy and memset.
  if (copied) std::memcpy(to, from, copied);
  if (toSize > copied) std::memset(static_cast<char*>(to) + copied, 0, toSize - copied);
  return copied;
}

// ---- packing ----

bool isSatPacking(unsigned pack) { return pack >= BRIG_PACK_PPSAT && pack <= BRIG_PACK_PSAT; }

bool isUnrPacking(unsigned pack) {
  return pack == BRIG_PACK_S || pack == BRIG_PACK_P || pack == BRIG_PACK_SSAT || pack == BRIG_PACK_PSAT;
}

// True for BRIG_PACK_NONE and unknown numbers too, so it doesn't show that there is a packing.
bool isBinPacking(unsigned pack) { return !isUnrPacking(pack); }

// 'p': the operand is taken element by element; 's': its lowest element serves for all; ' ': no such operand.
char getPackingControl(unsigned source, unsigned pack) {
  // The row is the packing's number, so the rows must follow the order of BrigPack, first the
  // plain forms and then the saturating ones. The column is the source, counted from 0: for "ps",
  // source 0 gives 'p' and source 1 gives 's'.
  static constexpr char kControls[][3] = {"  ", "pp", "ps", "sp", "ss", "s ", "p ",
                                          "pp", "ps", "sp", "ss", "s ", "p "};
  return source < 2 && pack < std::size(kControls) ? kControls[pack][source] : ' ';
}

unsigned getPackedDstDim(unsigned type, unsigned pack) {
  // One source taken element by element is enough to produce all lanes. For u8x4, "ps" gives 4 and
  // "ss" gives 1, as does no packing.
  const bool elementwise = getPackingControl(0, pack) == 'p' || getPackingControl(1, pack) == 'p';
  return elementwise ? getPackedTypeDim(type) : 1;
}

// ---- instructions ----

BrigTypeX getType(const Inst& inst) { return inst.type(); }

// A conversion to a format that the instruction doesn't have gives a null item, so the tests fall
// through to the one that fits. For image formats the coordinate type is returned, and
// getOperandType relies on that for its Coord rule.
BrigTypeX getSrcType(const Inst& inst) {
  if (const InstCmp i = inst) return i.sourceType();
  if (const InstCvt i = inst) return i.sourceType();
  if (const InstLane i = inst) return i.sourceType();
  if (const InstSeg i = inst) return i.sourceType();
  if (const InstSourceType i = inst) return i.sourceType();
  if (const InstImage i = inst) return i.coordType();
  if (const InstAtomicImage i = inst) return i.coordType();
  return BRIG_TYPE_NONE;
}

BrigTypeX getImageType(const Inst& inst) {
  if (const InstImage i = inst) return i.imageType();
  if (const InstAtomicImage i = inst) return i.imageType();
  return BRIG_TYPE_NONE;
}

BrigSegment getSegment(const Inst& inst) {
  if (const InstAtomic i = inst) return i.segment();
  if (const InstMem i = inst) return i.segment();
  if (const InstAddr i = inst) return i.segment();
  if (const InstSeg i = inst) return i.segment();
  return BRIG_SEGMENT_NONE;
}

BrigPack getPacking(const Inst& inst) {
  if (const InstCmp i = inst) return i.pack();
  if (const InstMod i = inst) return i.pack();
  return BRIG_PACK_NONE;
}

// A range of opcode numbers: the image opcodes must stay together, with these two at the ends.
bool isImageInst(unsigned opcode) {
  return opcode >= BRIG_OPCODE_RDIMAGE && opcode <= BRIG_OPCODE_QUERYSAMPLERFILTER;
}

BrigWidth getDefWidth(const Inst& inst) {
  switch (inst.opcode()) {
    case BRIG_OPCODE_LD:
    case BRIG_OPCODE_CBR:
    case BRIG_OPCODE_COUNTLANE:
    case BRIG_OPCODE_COUNTUPLANE:
    case BRIG_OPCODE_MASKLANE:
    case BRIG_OPCODE_SENDLANE:
    case BRIG_OPCODE_RECEIVELANE:
    case BRIG_OPCODE_QRNLD:
      return BRIG_WIDTH_1;
    case BRIG_OPCODE_BRN:
    case BRIG_OPCODE_CALL:  // its operand 0 lists the results, so an indirect call too counts as uniform
      // A register as operand 0 means the target of brn can differ between work-items, so no
      // uniform width is assumed.
      return OperandReg(inst.operand(0)) ? BRIG_WIDTH_1 : BRIG_WIDTH_ALL;
    case BRIG_OPCODE_BARRIER:
      return BRIG_WIDTH_ALL;
    case BRIG_OPCODE_ARRIVEFBAR:
    case BRIG_OPCODE_JOINFBAR:
    case BRIG_OPCODE_LEAVEFBAR:
    case BRIG_OPCODE_WAITFBAR:
      return BRIG_WIDTH_WAVESIZE;
    default:
      return BRIG_WIDTH_NONE;
  }
}

BrigRound getDefRounding(unsigned opcode, unsigned type) {
  // Integer operations get no rounding, even for the opcodes below.
  if (!isFloatType(type) && !isFloatPackedType(type)) return BRIG_ROUND_NONE;
  switch (opcode) {
    case BRIG_OPCODE_ADD:
    case BRIG_OPCODE_DIV:
    case BRIG_OPCODE_FMA:
    case BRIG_OPCODE_MUL:
    case BRIG_OPCODE_SQRT:
    case BRIG_OPCODE_SUB:
      return BRIG_ROUND_FLOAT_NEAR_EVEN;
    default:
      return BRIG_ROUND_NONE;
  }
}

BrigRound getDefRoundingForCvt(unsigned sourceType, unsigned type) {
  const auto isNumber = [](unsigned t) { return isUnsignedType(t) || isSignedType(t); };
  if (isFloatType(type)) {
    // f64 to f32 can lose digits and needs a rounding; f32 to f64 is exact and gets none. An
    // integer source gets one whatever the sizes are.
    const bool narrows = isFloatType(sourceType) && getBitSize(sourceType) > getBitSize(type);
    return narrows || isNumber(sourceType) ? BRIG_ROUND_FLOAT_NEAR_EVEN : BRIG_ROUND_NONE;
  }
  // isNumber leaves out the bit types, so a conversion from float to b1 has no rounding.
  return isFloatType(sourceType) && isNumber(type) ? BRIG_ROUND_INTEGER_ZERO : BRIG_ROUND_NONE;
}

// ---- operands ----

BrigTypeX getOperandType(const Operand& operand) {
  if (const OperandImmed o = operand) return o.type();
  if (const OperandWavesize o = operand) return o.type();
  if (const OperandReg o = operand) return o.type();
  if (const OperandRegVector o = operand) return o.type();
  if (const OperandAddress o = operand) return o.type();
  return BRIG_TYPE_NONE;
}

BrigTypeX getOperandType(const Operand& operand, bool isLargeModel) {
  // References to code have no type of their own, so the machine model sets their size. They get
  // bit types, whereas the Address rule for instructions gives u64 or u32.
  if (OperandFunctionRef(operand) || OperandLabelRef(operand))
    return isLargeModel ? BRIG_TYPE_B64 : BRIG_TYPE_B32;
  return getOperandType(operand);
}

namespace {
// Where the type of an operand comes from. Members below `Fixed` are types themselves.
enum TypeRule : uint8_t {
  // These share the numbers of their BRIG types, so getOperandType can cast a rule straight back.
  // A type added here must have a number below Fixed, or it would be taken for one of the rules
  // after it.
  U32 = BRIG_TYPE_U32,
  U64 = BRIG_TYPE_U64,
  S32 = BRIG_TYPE_S32,
  S64 = BRIG_TYPE_S64,
  B1 = BRIG_TYPE_B1,
  B32 = BRIG_TYPE_B32,
  B64 = BRIG_TYPE_B64,
  Samp = BRIG_TYPE_SAMP,
  Fixed = 32,
  Type,        // the instruction's type
  Source,      // its source type
  Image,       // its image type
  Coord,       // its coordinate type
  Address,     // an address in code
  SegAddress,  // an address in the instruction's segment
  Lanes,       // the control of a shuffle: 32 bits for data of 32 bits, else 64
  Condition,   // one truth value, or one for each element
  Unlisted,  // the source type of the instructions that are made for having one, else the instruction's type
};

// A row should name a rule for every slot: one left out becomes 0, which would be returned as type
// number 0.
struct OperandTypes {
  BrigOpcode opcode;
  TypeRule rules[Inst::kOperands];
};

// The rows may stand in any order, because they are found through RowByOpcode. If an opcode were
// listed twice, the later row would win.
constexpr OperandTypes kOperandTypes[] = {
    {BRIG_OPCODE_POPCOUNT, {Type, Source, Type, Type, Type}},
    {BRIG_OPCODE_FIRSTBIT, {Type, Source, Type, Type, Type}},
    {BRIG_OPCODE_LASTBIT, {Type, Source, Type, Type, Type}},
    {BRIG_OPCODE_COMBINE, {Type, Source, Type, Type, Type}},
    {BRIG_OPCODE_EXPAND, {Type, Source, Type, Type, Type}},
    {BRIG_OPCODE_BITEXTRACT, {Type, Type, U32, U32, Type}},
    {BRIG_OPCODE_BITINSERT, {Type, Type, Type, U32, U32}},
    {BRIG_OPCODE_BITMASK, {Type, U32, U32, Type, Type}},
    {BRIG_OPCODE_SHUFFLE, {Type, Type, Type, Lanes, Type}},
    {BRIG_OPCODE_PACK, {Type, Type, Source, U32, Type}},
    {BRIG_OPCODE_UNPACK, {Type, Source, U32, Type, Type}},
    {BRIG_OPCODE_CLASS, {Type, Source, U32, Type, Type}},
    {BRIG_OPCODE_UNPACKCVT, {Type, Source, U32, Type, Type}},
    {BRIG_OPCODE_SHL, {Type, Type, U32, Type, Type}},
    {BRIG_OPCODE_SHR, {Type, Type, U32, Type, Type}},
    {BRIG_OPCODE_QUERYSAMPLERBOUNDARY, {Type, Type, U32, Type, Type}},
    {BRIG_OPCODE_QRNTRIG_PREOP, {Type, Type, U32, Type, Type}},
    {BRIG_OPCODE_CMOV, {Type, Condition, Type, Type, Type}},
    {BRIG_OPCODE_PACKCVT, {Type, Source, Source, Source, Source}},
    {BRIG_OPCODE_SAD, {Type, Source, Source, U32, Type}},
    {BRIG_OPCODE_SADHI, {Type, Source, Source, U32, Type}},
    {BRIG_OPCODE_SEGMENTP, {Type, Source, Type, Type, Type}},
    {BRIG_OPCODE_FTOS, {Type, Source, Type, Type, Type}},
    {BRIG_OPCODE_STOF, {Type, Source, Type, Type, Type}},
    {BRIG_OPCODE_CVT, {Type, Source, Type, Type, Type}},
    {BRIG_OPCODE_COUNTLANE, {Type, Source, Type, Type, Type}},
    {BRIG_OPCODE_MASKLANE, {Type, Source, Type, Type, Type}},
    {BRIG_OPCODE_CMP, {Type, Source, Source, Type, Type}},
    {BRIG_OPCODE_LD, {Type, SegAddress, Type, Type, Type}},
    {BRIG_OPCODE_ST, {Type, SegAddress, Type, Type, Type}},
    {BRIG_OPCODE_ATOMIC, {Type, SegAddress, Type, Type, Type}},
    {BRIG_OPCODE_ATOMICNORET, {SegAddress, Type, Type, Type, Type}},
    {BRIG_OPCODE_RDIMAGE, {Type, Image, Samp, Coord, Type}},
    {BRIG_OPCODE_LDIMAGE, {Type, Image, Coord, Type, Type}},
    {BRIG_OPCODE_STIMAGE, {Type, Image, Coord, Type, Type}},
    {BRIG_OPCODE_ATOMICIMAGE, {Type, Image, Coord, Type, Type}},
    {BRIG_OPCODE_ATOMICIMAGENORET, {Image, Coord, Type, Type, Type}},
    {BRIG_OPCODE_CBR, {B1, Address, Type, Type, Type}},
    {BRIG_OPCODE_CALL, {Type, Address, Type, Type, Type}},
    {BRIG_OPCODE_BRN, {Address, Type, Type, Type, Type}},
    {BRIG_OPCODE_ARRIVEFBAR, {U32, Type, Type, Type, Type}},
    {BRIG_OPCODE_INITFBAR, {U32, Type, Type, Type, Type}},
    {BRIG_OPCODE_JOINFBAR, {U32, Type, Type, Type, Type}},
    {BRIG_OPCODE_LEAVEFBAR, {U32, Type, Type, Type, Type}},
    {BRIG_OPCODE_RELEASEFBAR, {U32, Type, Type, Type, Type}},
    {BRIG_OPCODE_WAITFBAR, {U32, Type, Type, Type, Type}},
    {BRIG_OPCODE_QRNATOMICNORET, {U32, Type, Type, Type, Type}},
    {BRIG_OPCODE_QRNREGIONALLOC, {U32, Type, Type, Type, Type}},
    {BRIG_OPCODE_SENDLANE, {Type, B32, B32, Type, Type}},
    {BRIG_OPCODE_RECEIVELANE, {Type, B32, B32, Type, Type}},
    {BRIG_OPCODE_QRNMADU, {U64, Type, Type, U64, Type}},
    {BRIG_OPCODE_QRNMADS, {S64, Type, Type, S64, Type}},
    {BRIG_OPCODE_QRNFLDEXP, {Type, Type, S32, Type, Type}},
    {BRIG_OPCODE_QRNFREXP_EXP, {S32, Type, Type, Type, Type}},
    {BRIG_OPCODE_QRNLD, {Type, U32, Type, Type, Type}},
    {BRIG_OPCODE_QRNST, {Type, U32, Type, Type, Type}},
    {BRIG_OPCODE_QRNATOMIC, {Type, U32, Type, Type, Type}},
    {BRIG_OPCODE_QRNMQSAD, {Type, Type, B32, Type, Type}},
    {BRIG_OPCODE_QRNMQSAD4, {Type, B64, Type, Type, Type}},
    {BRIG_OPCODE_QRNB4XCHG, {B32, B32, B32, B32, B32}},
    {BRIG_OPCODE_QRNB32XCHG, {B32, B32, B32, B32, B32}},
};

// Built at compile time, so a lookup is a single array access. Each entry is the row's index plus
// 1: popcount in row 0 is stored as 1, which leaves 0 free. A byte allows for 255 rows at most.
struct RowByOpcode {
  uint8_t rows[kOpcodeCount + 1] = {};  // 1 and above; 0: not listed
  constexpr RowByOpcode() {
    for (unsigned i = 0; i < std::size(kOperandTypes); ++i)
      rows[opcodeIndex(kOperandTypes[i].opcode)] = uint8_t(i + 1);
  }
};
constexpr RowByOpcode kRowByOpcode;

TypeRule ruleFor(unsigned opcode, unsigned i) {
  const unsigned row = kRowByOpcode.rows[opcodeIndex(opcode)];
  if (!row) return Unlisted;
  // The entry was stored plus 1, hence row - 1. An index past the last slot has no rule and falls
  // back to the instruction's type.
  return i < Inst::kOperands ? kOperandTypes[row - 1].rules[i] : Type;
}
}  // namespace

BrigTypeX getOperandType(const Inst& inst, unsigned i, BrigTypeX machineType) {
  // Any machine type but b64 counts as the small model.
  const bool isLargeModel = machineType == BRIG_TYPE_B64;
  const TypeRule rule = ruleFor(inst.opcode(), i);
  switch (rule) {
    case Type:
      return inst.type();
    case Source:
    case Coord:
      return getSrcType(inst);
    case Image:
      return getImageType(inst);
    case Address:
      return isLargeModel ? BRIG_TYPE_U64 : BRIG_TYPE_U32;
    case SegAddress:
      // An ld from the flat segment has a u64 address in the large model and a u32 one in the
      // small model.
      return getSegAddrSize(getSegment(inst), isLargeModel) == 64 ? BRIG_TYPE_U64 : BRIG_TYPE_U32;
    case Lanes:
      // u8x4 takes a b32 control; data of 64 and of 128 bits both take b64.
      return brigtype_get_length(inst.type()) == 32 ? BRIG_TYPE_B32 : BRIG_TYPE_B64;
    case Condition:
      // A packed cmov chooses lane by lane, so its condition has lanes of the same number and
      // size: f32x2 needs u32x2.
      return isPackedType(inst.type()) ? convPackedType2U(inst.type()) : BRIG_TYPE_B1;
    case Unlisted:
      // Operand 0 is the result, so it keeps the instruction's type even when the sources have
      // another.
      return i > 0 && InstSourceType(inst) ? getSrcType(inst) : inst.type();
    default:
      // What remains are the rules below Fixed, whose numbers are types.
      return BrigTypeX(rule);
  }
}

BrigTypeX getImmOperandType(const Inst& inst, unsigned i, BrigTypeX machineType) {
  return getOperandType(inst, i, machineType);
}

// Walks from the first input argument, taking each item's end as the start of the next, so the
// arguments must lie next to each other. The index isn't compared with the number of arguments and
// must be below it. The result is null when the walk reaches no directive or one that isn't a
// variable.
DirectiveVariable getInputArg(const DirectiveExecutable& executable, unsigned i) {
  Directive argument = executable.firstInArg();
  for (; argument && i > 0; --i) argument = argument.container()->directives().at(argument.brigEnd());
  return argument;
}

}  // namespace HSAIL_ASM
