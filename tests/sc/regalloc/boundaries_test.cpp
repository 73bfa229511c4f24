/*
 * Takes small programs with functions through register allocation and looks at what crosses the
 * calls. CallingProgram parses the text and links the calls to their functions, after which the
 * same graph can be run by Compute, allocated in place, checked and run again. The first test
 * wants equal results before and after allocation, and fixed places for arguments and results. The
 * second wants allocation to end in an error.
 */
#include <gtest/gtest.h>

#include "sc/interp.h"
#include "sc/ir/parse.h"
#include "sc/ir/print.h"
#include "sc/ir/subr_descriptor.h"
#include "sc/regalloc/check.h"
#include "sc/regalloc/regalloc.h"
#include "sc/sc_test.h"

using namespace sc;

namespace {

// A program with calls, which the text can't name.
struct CallingProgram {
  explicit CallingProgram(const char* text) : cfg(ParseIR(*c.get(), text)) {
    // The `_` in a call's text stands for sources 0 and 1, the label and the descriptor. They are
    // filled in here, since the checker takes the callee from source 1.
    for (FuncRegion& func : Functions()) {
      func.subr = cfg->AppendNewSubrDescriptor();
      for (SCBlock* caller : func.callSites) {
        caller->GetCFInst()->SetSrcLabel(0, func.header);
        caller->GetCFInst()->SetSrcSubrDescriptor(1, func.subr);
      }
    }
  }

  // Memory is fresh in each run, so the run after allocation can't find what the run before it
  // left behind.
  uint32_t Compute() {
    IRMemory memory;
    const uint64_t out = memory.Allocate(4);
    IRGroup group(*cfg, memory, 1);
    // v0:8 gets the address of the result, low half first, and v2 gets 5.
    group.vgprs[0] = {static_cast<uint32_t>(out), static_cast<uint32_t>(out >> 32), 5};
    group.Run();
    return memory.Get<uint32_t>(out);
  }

  TestCompiler c;
  SCCFG* cfg;

 private:
  struct Range {
    struct Iterator {
      FuncRegion* func;
      FuncRegion& operator*() const { return *func; }
      void operator++() { func = func->Next(); }
      bool operator!=(const Iterator& other) const { return func != other.func; }
    };
    FuncRegion* first;
    Iterator begin() const { return {first}; }
    Iterator end() const { return {nullptr}; }
  };
  Range Functions() const { return {cfg->functions.First()->Next()}; }
};

TEST(FunctionBoundaries, ValuesSurviveCalls) {
  CallingProgram program(R"(
    main:
    B0 -> B1  calls outer
      v0:8 = init_opnd
      v2 = sys_input
      vt1 = v_add_i32 v2, #1
      vt2 = v_add_i32 v2, #2
      st3 = s_mov_b32 #3
      st4:8, vt5, vt6:8 = call _, _, vt2, st3, vt1
    B1 -> B2  calls inner
      vt7 = v_add_i32 vt5, vt1
      vt8 = v_add_i32 vt7, vt6:8[4:4]
      st9:8, vt10 = call _, _, vt8
    B2 -> B3
      vt11 = v_xor_b32 vt10, vt2
      vt12 = v_add_i32 vt11, st3
      flat_store_dword v0:8, vt12
    B3
    outer:
    B4 -> B5  calls inner
      vt20, st21, vt22 = init_args
      st23:8 = init_ret_addr
      vt24 = v_mul_lo_u32 vt20, st21
      st25:8, vt26 = call _, _, vt24
    B5
      vt27 = v_sub_i32 vt26, vt22
      vt28:8 = merge vt22, vt27
      ret_values vt27, vt28:8
      ret st23:8
    inner:
    B6
      vt30 = init_args
      st31:8 = init_ret_addr
      vt32 = v_xor_b32 vt30, #77
      vt33 = v_mul_lo_u32 vt32, vt30
      ret_values vt33
      ret st31:8
  )");
  // Has to be computed before allocation, which changes the same graph. With 5 as input, outer
  // gets 7, 3 and 6 and returns 1842 and the pair 6, 1842; inner then gets 3690.
  const uint32_t expected = program.Compute();
  EXPECT_NE(expected, 0u);
  AllocatedRegisters(program.cfg).AllocateRegisters();
  EXPECT_EQ("", CheckAllocation(*program.cfg)) << ToText(*program.cfg);
  EXPECT_EQ(program.Compute(), expected) << ToText(*program.cfg);

  // Each value stands at a multiple of its size, and results may take the arguments' places.
  const SubrDescriptor& outer = *program.cfg->functions.First()->Next()->subr;
  EXPECT_EQ(outer.arguments[0].first, 0);
  // Scalars and vectors are counted apart: the second argument is scalar, so the third still comes
  // right after the first, in v1.
  EXPECT_EQ(outer.arguments[2].first, 1);
  EXPECT_EQ(outer.returnAddress.first, 2);
  // A pair can't begin at v1, next to the first result in v0, so it moves on to v2.
  EXPECT_EQ(outer.results[1].first, 2);
  EXPECT_TRUE(outer.clobberedVectors.Has(0));
}

TEST(FunctionBoundaries, ArgumentsThatDontFitEndTheCompile) {
  CallingProgram program(R"(
    main:
    B0 -> B1  calls func1
      vt1:1000 = undefined
      st2:8 = call _, _, vt1:1000
    B1
    func1:
    B2
      vt3:1000 = init_args
      st4:8 = init_ret_addr
      ret st4:8
  )");
  try {
    AllocatedRegisters(program.cfg).AllocateRegisters();
    FAIL() << ToText(*program.cfg);
  } catch (const CompileError& error) {
    EXPECT_EQ(error.code, SCERR_OUT_OF_REGISTERS);
  }
}

}  // namespace
