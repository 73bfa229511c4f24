#include <gtest/gtest.h>

#include "hsail_asm/parser.h"
#include "sc/brig/hsail.h"

using namespace sc;

namespace {

// An empty kernel, into which a test emits code by itself.
struct Emission : testing::Test {
  Emission() {
    t.symbols.EnterFunction(t.kernel);
    t.curBlock = t.kernel->body;
  }
  SCOperand* Reg(const char* name) { return t.kernel->Reg(name); }
  template <class T>
  T Run(const char* result) {
    IRGroup group(program.cfg(), program.memory, 1);
    group.Set(Reg("$s1"), 0xfffffff0u);
    group.Set(Reg("$d1"), 0x00000001'fffffff0u);
    group.Set(Reg("$c1"), uint64_t{1});
    group.Run();
    return group.Get<T>(Reg(result));
  }

  HsailProgram program{"kernel &k() {};"};
  BrigTranslator& t = program.translator();
};

TEST_F(Emission, WideSumsCarry) {
  t.GenOpWithCarry(Reg("$d0"), op::v_add_i32, op::v_addc_u32, Reg("$d1"), uint64_t{0x10});
  EXPECT_EQ(Run<uint64_t>("$d0"), 0x00000002'00000000u);
}

TEST_F(Emission, NarrowPartsOfWideSumsHaveZerosAbove) {
  t.GenOpWithCarry(Reg("$d0"), op::v_sub_i32, op::v_subb_u32, Reg("$d1"), Reg("$s1"));
  EXPECT_EQ(Run<uint64_t>("$d0"), 0x00000001'00000000u);
}

TEST_F(Emission, ChoicesOfWideValues) {
  t.GenCndMask(Reg("$d0"), Reg("$c1"), uint64_t{5}, Reg("$d1"));
  EXPECT_EQ(Run<uint64_t>("$d0"), 0x00000001'fffffff0u);
}

TEST_F(Emission, MovesOfAllSizes) {
  t.GenOp(Reg("$q0"), op::merge, Reg("$d1"), uint64_t{7});
  t.GenMov(Reg("$q1"), Reg("$q0"));
  t.GenMovTruncate(Reg("$s0"), AnyOperand(Reg("$q1")).Piece(8, 8));
  t.GenMovTruncate(Reg("$d0"), Reg("$s0"));
  EXPECT_EQ(Run<uint64_t>("$d0"), 7u);
}

TEST_F(Emission, DenormalsFollowTheInstruction) {
  const struct {
    SCOpcode opcode;
    DenormModeEnum keep;
    DenormModeEnum flush;
  } kCases[] = {
      {op::v_add_f32, DENORM_KEEP_KEEP, DENORM_FLUSH_FLUSH},
      {op::v_cvt_f64_f32, DENORM_ANY_KEEP, DENORM_ANY_FLUSH},
      {op::v_cvt_f32_f64, DENORM_KEEP_ANY, DENORM_FLUSH_ANY},
  };
  const auto modeOf = [&](SCOpcode opcode, FloatMode mode) {
    t.floatMode = mode;
    return t.MakeInst(opcode)->AsSCInstVectorAlu()->denormMode;
  };
  for (const auto& test : kCases) {
    EXPECT_EQ(modeOf(test.opcode, FloatMode::Keep), test.keep) << test.opcode;
    EXPECT_EQ(modeOf(test.opcode, FloatMode::Flush), test.flush) << test.opcode;
    EXPECT_EQ(modeOf(test.opcode, FloatMode::None), DENORM_ANY_ANY) << test.opcode;
    const BrigDenormScope scope(t, DENORM_FLUSH_KEEP);
    EXPECT_EQ(modeOf(test.opcode, FloatMode::Flush), DENORM_FLUSH_KEEP) << test.opcode;
  }
}

TEST(BrigTranslator, TranslatesOneKernelAndWhatItCalls) {
  HsailProgram program(R"(
    function &undefined()();
    function &unused()() { private_u8 %p[100]; group_u8 %g[100]; { call &undefined () (); } };
    function &inner()() { private_u32 %p; @a: @b: ret; };
    function &outer()() { group_u8 %g[3]; { call &inner () (); } };
    kernel &k() { private_u32 %p; { call &outer () (); } };
    kernel &other() { group_u32 %g; { call &unused () (); } };)");
  std::vector<bool> isMain;
  for (const FuncRegion* function : program.cfg().functions) isMain.push_back(function->isMain);
  EXPECT_EQ(isMain, (std::vector<bool>{false, false, true}));
  EXPECT_EQ(program.cfg().functions.First()->header->Next()->insts.TraverseAllToCount(), 3u);
  EXPECT_EQ(program.compiler().kernel->privateSize, 8u);
  EXPECT_EQ(program.compiler().kernel->groupSize, 3u);
}

ErrorCode TranslateAt(const std::string& text, bool atKernel) {
  HSAIL_ASM::BrigContainer brig;
  EXPECT_TRUE(HSAIL_ASM::assemble("version 0:95:$full:$large;" + text, brig));
  HSAIL_ASM::Directive place = *brig.directives().begin();
  while (atKernel && !HSAIL_ASM::DirectiveKernel(place)) place = brig.directives().at(place.brigEnd());
  TestCompiler compiler;
  try {
    TranslateKernel(brig, place.brigOffset(), compiler.get());
  } catch (const CompileError& error) {
    return error.code;
  }
  return SCERR_NONE;
}

// The client here knows the place of no variable.
TEST(BrigTranslator, NeedsTheKernelAndTheVariablesThatItUses) {
  EXPECT_EQ(TranslateAt("global_u32 &g; kernel &k() {};", true), SCERR_NONE);
  EXPECT_EQ(TranslateAt("global_u32 &g; kernel &k() {};", false), SCERR_NO_SUCH_DIRECTIVE);
  EXPECT_EQ(TranslateAt("global_u32 &g; kernel &k() { st_global_u32 1, [&g]; };", true),
            SCERR_NO_SUCH_DIRECTIVE);
}

TEST(BrigTranslator, KeepsControlsOfTheKernel) {
  HsailProgram program(R"(kernel &k() {
    requiredworkgroupsize WAVESIZE, 2, 1;
    enablebreakexceptions 1;
    enablebreakexceptions 4;
  };)");
  const ControlDirectivesManager& controls = program.translator().kernel->controls;
  uint32_t size = 0;
  EXPECT_TRUE(controls.IsMaxFlatWorkgroupSize(&size));
  EXPECT_EQ(size, 128u);
  EXPECT_EQ(controls.record().enable_break_exceptions, 5);
}

}  // namespace
