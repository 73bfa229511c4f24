/*
 * Checks how the translator turns operands of HSAIL instructions into operands of its own, and how
 * it sizes types and lays out segments. ReadOperand translates a single operand in a minimal
 * kernel, without translating the instruction around it. The remaining tests ask the symbols, the
 * type functions and the segment allocator directly.
 */
#include <gtest/gtest.h>

#include <cstdlib>

#include "sc/brig/hsail.h"

using namespace sc;

namespace {

using namespace HSAIL_ASM;

// Operand `i` of an instruction.
struct ReadOperand {
  // Does by hand what translation does before an operand: the function is entered for its
  // registers, and a current block is set because wide immediates emit instructions into it.
  ReadOperand(const std::string& instruction, uint32_t i) : program("kernel &k() {" + instruction + "};") {
    BrigTranslator& t = program.translator();
    t.symbols.EnterFunction(t.kernel);
    t.curBlock = t.kernel->body;
    value = t.GenBrigOperand(*t.program.insts().begin(), i);
  }
  // Kept beside the value, since tests still follow the operand to its defining instruction.
  HsailProgram program;
  AnyOperand value;
};

TEST(BrigOperands, ImmediatesTakeTheSizeOfTheirType) {
  // A b1 becomes a mask of 64 lanes, so 1 sets all bits. A 16-bit float still takes 4 bytes. In
  // packed constants the first number is the highest element, which puts -1 into the top byte.
  const struct {
    const char* instruction;
    uint32_t size;
    uint64_t bits;
  } kCases[] = {
      {"mov_b1 $c0, 0;", 8, 0},
      {"mov_b1 $c0, 1;", 8, ~uint64_t{0}},
      {"mov_b32 $s0, -2;", 4, 0xfffffffe},
      {"mov_b64 $d0, -2;", 8, ~uint64_t{1}},
      {"mov_b32 $s0, WAVESIZE;", 4, 64},
      {"mov_b64 $d0, WAVESIZE;", 8, 64},
      {"neg_f16 $s0, 0H3c00;", 4, 0x3c00},
      {"neg_f32 $s0, 1.5f;", 4, 0x3fc00000},
      {"neg_f64 $d0, 1.5;", 8, 0x3ff8000000000000},
      {"abs_p_s8x4 $s0, _s8x4(-1, 2, 3, 4);", 4, 0xff020304},
  };
  for (const auto& test : kCases) {
    SCOPED_TRACE(test.instruction);
    const ReadOperand read(test.instruction, 1);
    EXPECT_TRUE(read.value.IsImmed(test.bits)) << std::hex << read.value.immed();
    EXPECT_EQ(read.value.size(), test.size);
  }
}

TEST(BrigOperands, WideImmediatesLieInRegisters) {
  ReadOperand read("mov_b128 $q0, _u64x2(1, 2);", 1);
  ASSERT_TRUE(read.value.IsReg());
  // The merge takes its lower half first, which is the second number of the constant.
  const SCInst* merge = read.value.operand()->Def();
  EXPECT_TRUE(merge->GetSrcOperand(0)->IsImmed(2));
  EXPECT_TRUE(merge->GetSrcOperand(1)->IsImmed(1));
}

TEST(BrigOperands, EachFunctionHasItsRegisters) {
  HsailProgram program("function &f()() {}; kernel &k() { { call &f () (); } };");
  BrigTranslator& t = program.translator();
  HSAFunction* f = t.symbols.functions()[1];
  // Asking twice for a name gives the same register, not a new one.
  EXPECT_EQ(t.kernel->Reg("$s1"), t.kernel->Reg("$s1"));
  EXPECT_NE(t.kernel->Reg("$s1"), f->Reg("$s1"));
  EXPECT_EQ(t.kernel->Reg("$c1")->kind, SCREG_BOOL);
  EXPECT_EQ(t.kernel->Reg("$q1")->size, 16);
}

TEST(BrigOperands, SizesOfTypesInMemory) {
  const struct {
    BrigTypeX type;
    uint32_t size;
    uint32_t alignment;
  } kCases[] = {
      {BRIG_TYPE_U8, 1, 1},      {BRIG_TYPE_F16, 2, 2},    {BRIG_TYPE_S64, 8, 8},
      {BRIG_TYPE_B128, 16, 16},  {BRIG_TYPE_U8X4, 4, 4},   {BRIG_TYPE_F16X4, 8, 8},
      {BRIG_TYPE_F64X2, 16, 16}, {BRIG_TYPE_SAMP, 32, 16}, {BRIG_TYPE_ROIMG, 48, 16},
      {BRIG_TYPE_RWIMG, 48, 16},
  };
  for (const auto& test : kCases) {
    EXPECT_EQ(BrigTranslator::GetTypeSize(test.type), test.size) << test.type;
    EXPECT_EQ(BrigTranslator::GetTypeNaturalAlignment(test.type), test.alignment) << test.type;
  }
  // The size is looked up in the environment at each call, so it changes at once from 32 to 8. The
  // variable is removed again for the tests that follow in this process.
  setenv("NON_UNIFORM_IMG_SAMP", "", 1);
  EXPECT_EQ(BrigTranslator::GetTypeSize(BRIG_TYPE_SAMP), 8u);
  unsetenv("NON_UNIFORM_IMG_SAMP");
}

TEST(BrigSegmentAllocator, PlacesVariablesInOrder) {
  TestCompiler compiler;
  BrigSegmentAllocator segment(compiler, SCERR_SCRATCH_LIMIT);
  EXPECT_EQ(segment.AllocateSegmentVariable(13, 1), 0u);
  // The first variable ends at 13, which is rounded up to 16 for the alignment of 8.
  EXPECT_EQ(segment.AllocateSegmentVariable(4, 8), 16u);
  EXPECT_EQ(segment.next(), 20u);
  // Neither size fits: the first overflows even 64 bits when added, the second takes the end
  // beyond 32 bits.
  EXPECT_THROW(segment.AllocateSegmentVariable(~uint64_t{0}, 4), CompileError);
  EXPECT_THROW(segment.AllocateSegmentVariable(0xffffffff, 4), CompileError);
}

}  // namespace
