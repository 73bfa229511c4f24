/*
 * Checks the lookups around names, types and instructions: texts for enumerators, sizes and
 * families of types, and defaults that an instruction leaves unsaid. Tables of values and expected
 * results cover most of them, while the types are checked by taking their printed text apart and
 * comparing it with what the property functions say. The later tests build small instructions in a
 * container and ask for the type of each operand. Values outside the enumerations are mixed in,
 * since the lookups must answer for those too.
 */
#include "hsail_asm/names.h"

#include <gtest/gtest.h>

#include <cstdlib>

using namespace HSAIL_ASM;

// Keeps a null pointer apart from an empty text, and lets both be compared as strings; a
// std::string can't be made from null.
static std::string shown(const char* text) { return text ? text : "(null)"; }

// A valid value that has no text gives "", as the flat segment does, while an invalid one gives
// null. BRIG_ROUND_NONE gives null as well, so null alone doesn't prove that a value is invalid.
// Width 32 prints 2 to the power of 31.
TEST(Names, TextsTellNothingFromInvalid) {
  const struct {
    const char* (*text)(unsigned);
    unsigned value;
    const char* expected;
  } cases[] = {
      {opcode2str, 76, "atomicnoret"},
      {opcode2str, 0x800D, "qrn_atomicNoRet"},
      {opcode2str, 136, "(null)"},
      {opcode2str, 0x801D, "(null)"},
      {segment2str, BRIG_SEGMENT_FLAT, ""},
      {segment2str, 9, "region"},
      {segment2str, 10, "(null)"},
      {round2str, BRIG_ROUND_NONE, "(null)"},
      {controlDirective2str, 0, "(null)"},
      {controlDirective2str, 10, "requirenopartialworkgroups"},
      {typeX2str, BRIG_TYPE_NONE, ""},
      {typeX2str, 35, "(null)"},
      {typeX2str, 107, "f64x2"},
      {width2str, 0, ""},
      {width2str, 32, "width(2147483648)"},
      {width2str, 35, "(null)"},
      {compareOperation2str, 27, "sgtu"},
      {compareOperation2str, 0xFFFFFFFF, "(null)"},
  };
  for (const auto& c : cases) EXPECT_EQ(shown(c.text(c.value)), c.expected) << c.value;
}

TEST(Names, EnumeratorsHaveNames) {
  EXPECT_STREQ(anyEnum2str(BRIG_OPCODE_QRNATOMICNORET), "BRIG_OPCODE_QRNATOMICNORET");
  EXPECT_STREQ(anyEnum2str(BrigOpcode(136)), "??");
  EXPECT_STREQ(anyEnum2str(BRIG_ROUND_NONE), "BRIG_ROUND_NONE");
  EXPECT_STREQ(anyEnum2str(BrigAluModifierMask(15)), "BRIG_ALU_ROUND");
  EXPECT_STREQ(anyEnum2str(BrigAluModifierMask(31)), "??");
  EXPECT_STREQ(anyEnum2str(BrigInstKinds(0)), "??");
}

// A size of -1 marks a kind that doesn't exist. A variable may stand both at top level and in a
// body, so neither of the "only" questions holds for it.
TEST(Names, ItemKindsHaveSizesAndPlaces) {
  EXPECT_EQ(size_of_inst(0), -1);
  EXPECT_EQ(size_of_inst(BRIG_INST_BASIC), 28);
  EXPECT_EQ(size_of_operand(BRIG_OPERAND_IMMED), 10);
  EXPECT_EQ(size_of_operand(13), -1);
  EXPECT_EQ(size_of_directive(BRIG_DIRECTIVE_BLOCK_END), 4);
  EXPECT_EQ(size_of_directive(24), -1);

  BrigContainer brig;
  const Directive version = brig.append<DirectiveVersion>();
  const Directive loc = brig.append<DirectiveLoc>();
  const Directive variable = brig.append<DirectiveVariable>();
  EXPECT_TRUE(isToplevelOnly(version) && !isBodyOnly(version));
  EXPECT_TRUE(!isToplevelOnly(loc) && isBodyOnly(loc));
  EXPECT_FALSE(isToplevelOnly(variable) || isBodyOnly(variable));
  // A kind 32 above a valid one: a lookup that shifted a 32-bit mask by it could wrap round and
  // take it for a version directive.
  variable.set<uint16_t>(2, 32 + BRIG_DIRECTIVE_VERSION);
  EXPECT_FALSE(isToplevelOnly(variable) || isBodyOnly(variable));
}

// The columns are independent: BARRIER and WAITFBAR have a fence and a scope but order 0, INITFBAR
// and RELEASEFBAR have 0 throughout, and of these rows SYNC alone has all three set.
TEST(Names, DefaultMemorySemantics) {
  const struct {
    BrigOpcode opcode;
    unsigned order, fence, scope;
  } cases[] = {{BRIG_OPCODE_NOP, 1, 0, 3},         {BRIG_OPCODE_ATOMIC, 1, 0, 3},
               {BRIG_OPCODE_BARRIER, 0, 3, 3},     {BRIG_OPCODE_INITFBAR, 0, 0, 0},
               {BRIG_OPCODE_RELEASEFBAR, 0, 0, 0}, {BRIG_OPCODE_WAITFBAR, 0, 3, 3},
               {BRIG_OPCODE_LDF, 1, 0, 3},         {BRIG_OPCODE_SYNC, 1, 3, 3}};
  for (const auto& c : cases) {
    EXPECT_EQ(getDefOrder(c.opcode), c.order) << opcode2str(c.opcode);
    EXPECT_EQ(getDefFence(c.opcode), c.fence) << opcode2str(c.opcode);
    EXPECT_EQ(getDefScope(c.opcode), c.scope) << opcode2str(c.opcode);
  }
}

// A type's own text tells its family, element size and element count.
TEST(Types, PropertiesAgreeWithTheText) {
  // The range runs on past the known types, so numbers without a text are checked too: "(null)"
  // has no digit in second place and must give 0 or false.
  for (unsigned type = 0; type < 300; ++type) {
    const std::string text = shown(typeX2str(type));
    SCOPED_TRACE(text + " " + std::to_string(type));
    // A digit right after the first letter marks a numeric type. "f64x2" splits into family f,
    // element 64 and count 2, so its length is 128; "roimg" and "samp" have no such digit and
    // count as 0.
    const bool isNumber = text.size() > 1 && text[1] >= '0' && text[1] <= '9';
    const char family = isNumber ? text[0] : ' ';
    const size_t cross = isNumber ? text.find('x') : std::string::npos;
    const bool isPacked = cross != std::string::npos;
    const unsigned element = isNumber ? unsigned(std::atoi(text.c_str() + 1)) : 0;
    const unsigned count = isPacked ? unsigned(std::atoi(text.c_str() + cross + 1)) : 0;

    // This length is 0 for the image and sampler types, although getTypeSize gives 64 for
    // BRIG_TYPE_ROIMG.
    EXPECT_EQ(brigtype_get_length(type), isPacked ? element * count : element);
    EXPECT_EQ(isUnsignedType(type), family == 'u' && !isPacked);
    EXPECT_EQ(isSignedType(type), family == 's' && !isPacked);
    EXPECT_EQ(isFloatType(type), family == 'f' && !isPacked);
    EXPECT_EQ(isBitType(type), family == 'b');
    EXPECT_EQ(isIntPackedType(type), isPacked && family != 'f');
    EXPECT_EQ(isFloatPackedType(type), isPacked && family == 'f');
    EXPECT_EQ(getPackedTypeDim(type), count);
    EXPECT_EQ(getBitSize(convType2BitType(type)), getBitSize(type));
    if (!isPacked) {
      EXPECT_EQ(convPackedType2U(type), BRIG_TYPE_NONE);
      EXPECT_EQ(packedType2elementType(type), BRIG_TYPE_NONE);
      continue;
    }
    EXPECT_EQ(typeX2str(convPackedType2U(type)), "u" + text.substr(1));
    EXPECT_EQ(typeX2str(packedType2elementType(type)), text.substr(0, cross));
    // Integer elements below 32 bits have a 32-bit base type, floats keep their own width: u8x4
    // gives 32, f16x2 gives 16 and u64x2 gives 64.
    EXPECT_EQ(getTypeSize(packedType2baseType(type)),
              std::max(element, element < 32 && family != 'f' ? 32u : 0));
  }
}

// B1 is one bit as a type but takes 8 bits when stored, which is why there are two size functions.
TEST(Types, SizesThatNoTextTells) {
  EXPECT_EQ(getTypeSize(BRIG_TYPE_B1), 1u);
  EXPECT_EQ(getBitSize(BRIG_TYPE_B1), 8u);
  EXPECT_EQ(getTypeSize(BRIG_TYPE_ROIMG), 64u);
  EXPECT_EQ(convType2BitType(BRIG_TYPE_SAMP), BRIG_TYPE_B64);
  EXPECT_EQ(convType2BitType(BRIG_TYPE_F16X8), BRIG_TYPE_B128);
  EXPECT_EQ(expandSubwordType(BRIG_TYPE_S16), BRIG_TYPE_S32);
  // Only the small integer is widened; a half float stays as it is.
  EXPECT_EQ(expandSubwordType(BRIG_TYPE_F16), BRIG_TYPE_F16);
  EXPECT_EQ(getSegAddrSize(BRIG_SEGMENT_KERNARG, true), 64u);
  // Group addresses have 32 bits even when the flag asks for the large model.
  EXPECT_EQ(getSegAddrSize(BRIG_SEGMENT_GROUP, true), 32u);
  EXPECT_EQ(getSegAddrSize(BRIG_SEGMENT_GLOBAL, false), 32u);
  EXPECT_EQ(getRegisterType("$c0"), BRIG_TYPE_B1);
  EXPECT_EQ(getRegisterType("$s12"), BRIG_TYPE_B32);
  EXPECT_EQ(getRegisterType("$q1"), BRIG_TYPE_B128);
  // A name without a letter after the $ falls through to B64.
  EXPECT_EQ(getRegisterType("$"), BRIG_TYPE_B64);
  EXPECT_EQ(align(13, 4), 16u);
  EXPECT_EQ(align(16, 4), 16u);

  // The array starts full of 9s, so that zeros written as padding can be told from bytes left
  // alone.
  char to[4] = {9, 9, 9, 9};
  EXPECT_EQ(zeroPaddedCopy(to, "ab", 2, 4), 2u);
  EXPECT_EQ(std::string(to, 4), std::string("ab\0\0", 4));
  // With room for 3, the text is cut and the result is the number of bytes copied, not the length
  // of the source. No closing zero is added.
  EXPECT_EQ(zeroPaddedCopy(to, "uvwxyz", 6, 3), 3u);
  EXPECT_EQ(std::string(to, 3), "uvw");
}

// A control has one letter for each source. Asking for a second letter of P, or for any letter of
// the invalid 13, gives a blank. With SS both sources are single elements, so one element is
// produced; one p, as in SP, is enough for all 4 of U8X4.
TEST(Types, PackingControls) {
  EXPECT_TRUE(isBinPacking(BRIG_PACK_NONE));
  EXPECT_TRUE(isUnrPacking(BRIG_PACK_SSAT) && isSatPacking(BRIG_PACK_SSAT));
  EXPECT_EQ(getPackingControl(0, BRIG_PACK_SPSAT), 's');
  EXPECT_EQ(getPackingControl(1, BRIG_PACK_SPSAT), 'p');
  EXPECT_EQ(getPackingControl(1, BRIG_PACK_P), ' ');
  EXPECT_EQ(getPackingControl(0, 13), ' ');
  EXPECT_EQ(getPackedDstDim(BRIG_TYPE_U8X4, BRIG_PACK_SP), 4u);
  EXPECT_EQ(getPackedDstDim(BRIG_TYPE_U8X4, BRIG_PACK_SS), 1u);
}

// A rounding mode is given only where a result may be inexact. MAX picks one of its inputs and
// needs none, nor does F32 to F64. S32 to F32 does, because 32 bits don't fit into the 24 of the
// fraction. Float to integer goes toward zero, and bit types aren't converted by value.
TEST(Types, DefaultRounding) {
  EXPECT_EQ(getDefRounding(BRIG_OPCODE_ADD, BRIG_TYPE_F16X2), BRIG_ROUND_FLOAT_NEAR_EVEN);
  EXPECT_EQ(getDefRounding(BRIG_OPCODE_ADD, BRIG_TYPE_U32), BRIG_ROUND_NONE);
  EXPECT_EQ(getDefRounding(BRIG_OPCODE_MAX, BRIG_TYPE_F32), BRIG_ROUND_NONE);
  const struct {
    BrigTypeX from, to;
    BrigRound round;
  } conversions[] = {{BRIG_TYPE_F64, BRIG_TYPE_F32, BRIG_ROUND_FLOAT_NEAR_EVEN},
                     {BRIG_TYPE_F32, BRIG_TYPE_F64, BRIG_ROUND_NONE},
                     {BRIG_TYPE_S32, BRIG_TYPE_F32, BRIG_ROUND_FLOAT_NEAR_EVEN},
                     {BRIG_TYPE_B32, BRIG_TYPE_F32, BRIG_ROUND_NONE},
                     {BRIG_TYPE_F32, BRIG_TYPE_U8, BRIG_ROUND_INTEGER_ZERO},
                     {BRIG_TYPE_F32, BRIG_TYPE_B32, BRIG_ROUND_NONE},
                     {BRIG_TYPE_U8, BRIG_TYPE_U32, BRIG_ROUND_NONE}};
  for (const auto& c : conversions)
    EXPECT_EQ(getDefRoundingForCvt(c.from, c.to), c.round) << typeX2str(c.from) << " to " << typeX2str(c.to);
}

template <class T>
static T makeInst(BrigContainer& brig, BrigOpcode opcode, BrigTypeX type) {
  const T inst = brig.append<T>();
  inst.opcode(opcode);
  inst.type(type);
  return inst;
}

TEST(OperandTypes, FollowFromTheInstruction) {
  BrigContainer brig;
  // Asks for all the slots, even those the instruction has no use for, so the expected text always
  // has five entries.
  const auto types = [](const Inst& inst, BrigTypeX machineType) {
    std::string all;
    for (unsigned i = 0; i < Inst::kOperands; ++i)
      all += shown(typeX2str(getOperandType(inst, i, machineType))) + " ";
    return all;
  };

  // Operand 1 is the address, so its type comes from the segment and the machine, not from F32.
  // The group segment keeps it at u32 on a 64-bit machine.
  const auto load = makeInst<InstMem>(brig, BRIG_OPCODE_LD, BRIG_TYPE_F32);
  load.segment(BRIG_SEGMENT_GLOBAL);
  EXPECT_EQ(types(load, BRIG_TYPE_B64), "f32 u64 f32 f32 f32 ");
  EXPECT_EQ(types(load, BRIG_TYPE_B32), "f32 u32 f32 f32 f32 ");
  load.segment(BRIG_SEGMENT_GROUP);
  EXPECT_EQ(types(load, BRIG_TYPE_B64), "f32 u32 f32 f32 f32 ");

  // Image and coordinate types come from fields of the instruction, the sampler is fixed, and the
  // slot after them falls back to the instruction's own type.
  const auto image = makeInst<InstImage>(brig, BRIG_OPCODE_RDIMAGE, BRIG_TYPE_U32);
  image.imageType(BRIG_TYPE_ROIMG);
  image.coordType(BRIG_TYPE_F32);
  EXPECT_EQ(types(image, BRIG_TYPE_B64), "u32 roimg samp f32 u32 ");

  // The condition in slot 1 is a single b1 for a plain type. For a packed type each element needs
  // its own, so F16X4 asks for the unsigned type of the same shape, u16x4.
  const auto move = makeInst<InstBasic>(brig, BRIG_OPCODE_CMOV, BRIG_TYPE_F32);
  EXPECT_EQ(types(move, BRIG_TYPE_B64), "f32 b1 f32 f32 f32 ");
  move.type(BRIG_TYPE_F16X4);
  EXPECT_EQ(types(move, BRIG_TYPE_B64), "f16x4 u16x4 f16x4 f16x4 f16x4 ");
  move.opcode(BRIG_OPCODE_SHUFFLE);
  EXPECT_EQ(types(move, BRIG_TYPE_B64), "f16x4 f16x4 f16x4 b64 f16x4 ");
  // With an opcode that isn't known, every slot takes the instruction's type. The one after it
  // goes the other way: b32 is fixed by the opcode, although the type is still F16X4.
  move.opcode(BrigOpcode(0x7FFF));
  EXPECT_EQ(types(move, BRIG_TYPE_B64), "f16x4 f16x4 f16x4 f16x4 f16x4 ");
  move.opcode(BRIG_OPCODE_QRNB32XCHG);
  EXPECT_EQ(types(move, BRIG_TYPE_B64), "b32 b32 b32 b32 b32 ");

  // Here the sources follow sourceType and only slot 0 follows the type.
  const auto lerp = makeInst<InstSourceType>(brig, BRIG_OPCODE_LERP, BRIG_TYPE_U8X4);
  lerp.sourceType(BRIG_TYPE_U32);
  EXPECT_EQ(types(lerp, BRIG_TYPE_B64), "u8x4 u32 u32 u32 u32 ");
}

// A label holds no type, so its width is known only when the caller names the machine model: true
// gives B64, false B32, and without the argument the answer is NONE.
TEST(OperandTypes, OfOperandsThemselves) {
  BrigContainer brig;
  const auto address = brig.append<OperandAddress>();
  address.type(BRIG_TYPE_B64);
  const auto label = brig.append<OperandLabelRef>();
  EXPECT_EQ(getOperandType(address), BRIG_TYPE_B64);
  EXPECT_EQ(getOperandType(label), BRIG_TYPE_NONE);
  EXPECT_EQ(getOperandType(label, true), BRIG_TYPE_B64);
  EXPECT_EQ(getOperandType(label, false), BRIG_TYPE_B32);
  EXPECT_EQ(getOperandType(Operand()), BRIG_TYPE_NONE);

  // The default width depends on what operand 0 is: a label gives ALL, a register gives 1, so the
  // operand has to be set before asking.
  const auto branch = makeInst<InstBr>(brig, BRIG_OPCODE_BRN, BRIG_TYPE_NONE);
  branch.operand(0, label);
  EXPECT_EQ(getDefWidth(branch), BRIG_WIDTH_ALL);
  branch.operand(0, brig.append<OperandReg>());
  EXPECT_EQ(getDefWidth(branch), BRIG_WIDTH_1);
}

// Arguments aren't listed anywhere: the function names the first, and the others are the variables
// right behind it. The label ends the row, so index 2 finds nothing, and neither does a huge
// index.
TEST(OperandTypes, InputArgumentsFollowEachOther) {
  BrigContainer brig;
  const auto function = brig.append<DirectiveFunction>();
  // Asked before firstInArg is set, so there is no first argument to start from.
  EXPECT_FALSE(getInputArg(function, 0));
  const auto first = brig.append<DirectiveVariable>();
  const auto second = brig.append<DirectiveVariable>();
  brig.append<DirectiveLabel>();
  function.firstInArg(first);
  EXPECT_EQ(getInputArg(function, 0), first);
  EXPECT_EQ(getInputArg(function, 1), second);
  EXPECT_FALSE(getInputArg(function, 2));
  EXPECT_FALSE(getInputArg(function, 0xFFFFFFFF));
}
