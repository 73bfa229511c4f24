#pragma once
#include <iosfwd>

#include "hsail_asm/container.h"

// Texts of BRIG's numbers, and what its types, opcodes and operands imply. Pure functions over
// brig_enums.def and small tables.
namespace HSAIL_ASM {

// ---- texts ----
// HSAIL's word for a number: "" when HSAIL writes it as nothing, nullptr when the number has no meaning.
const char* atomicOperation2str(unsigned value);
const char* compareOperation2str(unsigned value);
const char* controlDirective2str(unsigned value);
const char* imageFormat2str(unsigned value);
const char* imageGeometry2str(unsigned value);
const char* imageOrder2str(unsigned value);
const char* linkage2str(unsigned value);
const char* machineModel2str(unsigned value);
const char* memoryFence2str(unsigned value);
const char* memoryOrder2str(unsigned value);
const char* memoryScope2str(unsigned value);
const char* opcode2str(unsigned value);
const char* pack2str(unsigned value);
const char* profile2str(unsigned value);
const char* round2str(unsigned value);
const char* samplerBoundaryMode2str(unsigned value);
const char* samplerFilter2str(unsigned value);
const char* segment2str(unsigned value);
const char* typeX2str(unsigned value);
const char* width2str(unsigned value);

// The enumerator's own name, "??" for a number that is none.
#define BRIG_ENUM(name, type) const char* anyEnum2str(Brig::name value);
#define BRIG_VALUE(name, number, text)
#define BRIG_ENUM_END(name)
#include "hsail_asm/brig_enums.def"

// ---- items ----
int size_of_directive(unsigned kind);  // fixed size in bytes, -1 for no kind
int size_of_inst(unsigned kind);
int size_of_operand(unsigned kind);
bool isToplevelOnly(const Directive& directive);
bool isBodyOnly(const Directive& directive);
// The field `code`: the offset of the instruction before which the directive stands. 0 for a kind without it.
uint32_t getCode(const Directive& directive);

// ---- memory semantics that an instruction has when its text names none ----
BrigMemoryOrder getDefOrder(BrigOpcode opcode);
BrigMemoryFence getDefFence(BrigOpcode opcode);
BrigMemoryScope getDefScope(BrigOpcode opcode);

// ---- types ----
unsigned brigtype_get_length(unsigned type);  // bits of a value; 0 for handles and unknown types
uint64_t align(uint64_t value, uint64_t alignment);
bool isUnsignedType(unsigned type);
bool isSignedType(unsigned type);
bool isFloatType(unsigned type);
bool isBitType(unsigned type);
bool isIntType(unsigned type);  // signed, unsigned and bit types
bool isIntPackedType(unsigned type);
bool isFloatPackedType(unsigned type);
bool isPackedType(unsigned type);
bool isOpaqueType(unsigned type);     // the handles of images and samplers
unsigned getTypeSize(unsigned type);  // bits; handles have 64, b1 has 1
unsigned getBitSize(unsigned type);   // bits in memory: as getTypeSize, but 8 for b1
BrigTypeX convType2BitType(unsigned type);
BrigTypeX convPackedType2U(unsigned type);
BrigTypeX packedType2elementType(unsigned type);
BrigTypeX packedType2baseType(unsigned type);
BrigTypeX expandSubwordType(unsigned type);
unsigned getPackedTypeDim(unsigned type);
unsigned getSegAddrSize(unsigned segment, bool isLargeModel);
BrigTypeX getRegisterType(SRef registerName);
size_t zeroPaddedCopy(void* to, const void* from, size_t fromSize, size_t toSize);

// ---- packing ----
bool isSatPacking(unsigned pack);
bool isUnrPacking(unsigned pack);
bool isBinPacking(unsigned pack);
char getPackingControl(unsigned source, unsigned pack);
unsigned getPackedDstDim(unsigned type, unsigned pack);

// ---- opcodes ----
constexpr unsigned kCoreOpcodeCount = BRIG_OPCODE_WORKITEMID + 1;
constexpr unsigned kOpcodeCount = kCoreOpcodeCount + (BRIG_OPCODE_QRNMIN - BRIG_OPCODE_QRNMADU) + 1;

// An opcode's place in a table without gaps, the vendor's behind the core's. kOpcodeCount for other numbers.
constexpr unsigned opcodeIndex(unsigned opcode) {
  if (opcode < kCoreOpcodeCount) return opcode;
  const bool isVendors = opcode >= BRIG_OPCODE_QRNMADU && opcode <= BRIG_OPCODE_QRNMIN;
  return isVendors ? opcode - BRIG_OPCODE_QRNMADU + kCoreOpcodeCount : kOpcodeCount;
}

// ---- instructions and operands ----
BrigTypeX getType(const Inst& inst);
BrigTypeX getSrcType(const Inst& inst);
BrigTypeX getImageType(const Inst& inst);
BrigSegment getSegment(const Inst& inst);
BrigPack getPacking(const Inst& inst);
bool isImageInst(unsigned opcode);
BrigWidth getDefWidth(const Inst& inst);
BrigRound getDefRounding(unsigned opcode, unsigned type);
BrigRound getDefRoundingForCvt(unsigned sourceType, unsigned type);
BrigTypeX getOperandType(const Operand& operand);
BrigTypeX getOperandType(const Operand& operand, bool isLargeModel);
// The type that operand `i` of the instruction must have; `machineType` is b32 or b64.
BrigTypeX getOperandType(const Inst& inst, unsigned i, BrigTypeX machineType);
BrigTypeX getImmOperandType(const Inst& inst, unsigned i, BrigTypeX machineType);
DirectiveVariable getInputArg(const DirectiveExecutable& executable, unsigned i);

}  // namespace HSAIL_ASM
