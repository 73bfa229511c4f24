/*
 * Builds single instructions and operands by hand and compares the text each validator returns
 * with the expected complaint; an empty text means the operand is accepted. The items live in a
 * container that the fixture owns, so no source text is parsed. The tests go from destination and
 * source operands to the sizes a machine model demands, and end with registers repeated in a
 * vector.
 */
#include "hsail_asm/operand_checks.h"

#include <gtest/gtest.h>

#include "hsail_asm/names.h"

using namespace HSAIL_ASM;

namespace {
class OperandChecks : public testing::Test {
 protected:
  // The second type reaches only the two kinds that have one: InstSourceType keeps it as its
  // source type, InstImage as its coord type. For InstBasic it is dropped.
  template <class T>
  T inst(BrigTypeX type, BrigTypeX sourceType = BRIG_TYPE_NONE) {
    const T inst = brig.append<T>();
    inst.type(type);
    if constexpr (std::is_same_v<T, InstSourceType>) inst.sourceType(sourceType);
    if constexpr (std::is_same_v<T, InstImage>) inst.coordType(sourceType);
    return inst;
  }
  OperandReg reg(SRef name) {
    const auto operand = brig.append<OperandReg>();
    operand.reg(name);
    operand.type(getRegisterType(name));
    return operand;
  }
  template <class T>
  T typed(BrigTypeX type) {
    const T operand = brig.append<T>();
    operand.type(type);
    return operand;
  }

  // The items that the helpers return refer into this container. GoogleTest makes a new fixture
  // for each test, so nothing appended in one is seen in another.
  BrigContainer brig;
};

constexpr Widening kNone, kIntegers{true, false}, kFloats{false, true};
}  // namespace

TEST_F(OperandChecks, DestinationsAreRegistersOfASize) {
  const std::string wrongSize = "Operand 0 size does not match operation size";
  const struct {
    BrigTypeX type;
    const char* reg;
    Widening allowed;
    bool holds;
  } cases[] = {
      {BRIG_TYPE_U16, "$s0", kNone, true},      {BRIG_TYPE_U32, "$d0", kNone, false},
      {BRIG_TYPE_U32, "$d0", kIntegers, true},  {BRIG_TYPE_U32, "$d0", kFloats, false},
      {BRIG_TYPE_U32, "$q0", kIntegers, false}, {BRIG_TYPE_F32, "$d0", kFloats, true},
      {BRIG_TYPE_B32, "$d0", kIntegers, false}, {BRIG_TYPE_B1, "$s0", kIntegers, true},
      {BRIG_TYPE_U64, "$s0", kIntegers, false}, {BRIG_TYPE_U8, "$d0", kNone, false},
  };
  // Widening goes from 32 to 64 bits: with kIntegers, U32 may use $d0 but not $q0, and U64 doesn't
  // fit the narrower $s0. B32 counts as no integer here, so it gets no widening. U16 passes in $s0
  // even with kNone.
  for (const auto& c : cases) {
    const auto add = inst<InstBasic>(c.type);
    add.operand(0, reg(c.reg));
    EXPECT_EQ(validateDstOperand(add, 0, c.allowed), c.holds ? "" : wrongSize) << typeX2str(c.type) << c.reg;
  }
  const auto add = inst<InstBasic>(BRIG_TYPE_U32);
  EXPECT_EQ(validateDstOperand(add, 2, kNone), "Operand 2 is missing");
  add.operand(0, typed<OperandImmed>(BRIG_TYPE_B32));
  EXPECT_EQ(validateDstOperand(add, 0, kNone), "Operand 0 must be a register or a vector");
  add.operand(0, brig.append<OperandLabelRef>());
  EXPECT_EQ(validateDstOperand(add, 0, kNone), "");
}

TEST_F(OperandChecks, SourcesMatchTheTypeThatIsAskedFor) {
  const auto immed64 = typed<OperandImmed>(BRIG_TYPE_B64);
  const auto wavesize = typed<OperandWavesize>(BRIG_TYPE_B32);
  // Result and source differ in size, 32 against 64 bits, so the same 64-bit immediate passes or
  // fails depending only on the SourceSize asked for.
  const auto cvt = inst<InstSourceType>(BRIG_TYPE_F32, BRIG_TYPE_U64);
  const auto check = [&](const Inst& inst, const Operand& operand, SourceSize expected) {
    inst.operand(1, operand);
    return validateSrcOperand(inst, 1, kIntegers, expected);
  };
  constexpr auto operation = SourceSize::kOperation, source = SourceSize::kSourceType;
  EXPECT_EQ(check(cvt, immed64, source), "");
  EXPECT_EQ(check(cvt, immed64, operation), "Operand 1 size does not match operation size");
  EXPECT_EQ(check(cvt, reg("$s1"), source), "Operand 1 size does not match source type size");
  EXPECT_EQ(check(cvt, wavesize, operation),
            "Operand 1 cannot be wavesize: incompatible with operation type");
  EXPECT_EQ(check(cvt, typed<OperandAddress>(BRIG_TYPE_B64), operation), "");
  EXPECT_EQ(check(cvt, Operand(), source), "Operand 1 is missing");

  const auto handle = inst<InstSourceType>(BRIG_TYPE_U32, BRIG_TYPE_ROIMG);
  EXPECT_EQ(check(handle, immed64, source),
            "Operand 1 cannot be immediate or wavesize; incompatible with source type");
  const auto image = inst<InstImage>(BRIG_TYPE_U32, BRIG_TYPE_F32);
  EXPECT_EQ(check(image, reg("$d1"), source), "Operand 1 size does not match coord type size");
}

TEST_F(OperandChecks, SizesFollowTheMachineModel) {
  const auto branch = inst<InstSourceType>(BRIG_TYPE_U64, BRIG_TYPE_U32);
  branch.operand(0, brig.append<OperandLabelRef>());
  branch.operand(1, reg("$s1"));
  EXPECT_EQ(validateOperandTypeSize(branch, 0, BRIG_TYPE_B64), "");
  EXPECT_EQ(validateOperandTypeSize(branch, 1, BRIG_TYPE_B64), "Operand 1 size must match machine model");
  EXPECT_EQ(validateOperandTypeSize(branch, 2, BRIG_TYPE_B64), "Operand 2  is missing");
  // With false only the instruction type, U64, is held against the model; with true the source
  // type U32 is compared too and fails against 64 bits.
  EXPECT_EQ(validateInstTypeSize(branch, BRIG_TYPE_B64, false), "");
  EXPECT_EQ(validateInstTypeSize(branch, BRIG_TYPE_B32, false),
            "Instruction type size must match machine model");
  EXPECT_EQ(validateInstTypeSize(branch, BRIG_TYPE_B64, true), "Source type size must match machine model");
  EXPECT_EQ(validateAtomicTypeSize(branch, BRIG_TYPE_B64), "");
  EXPECT_EQ(validateAtomicTypeSize(branch, BRIG_TYPE_B32),
            "Instruction type size 64 is not allowed with small machine model");
}

TEST_F(OperandChecks, DestinationVectorsNameEachRegisterOnce) {
  EXPECT_TRUE(validateDstVector(OperandRegVector()));
  const auto vector = brig.append<OperandRegVector>();
  brig.operands().growItem(vector.brigOffset(), 20);
  vector.regCount(3);
  // The first pass names $s1, $s2, $s3 and is accepted; the second repeats $s1 in the last place
  // and isn't.
  for (const SRef last : {"$s3", "$s1"}) {
    const SRef names[] = {"$s1", "$s2", last};
    for (unsigned i = 0; i < 3; ++i) vector.regs().ref(i, brig.strings().addString(names[i]));
    EXPECT_EQ(validateDstVector(vector), last == "$s3");
  }
}
