/*
 * Gives programs fewer registers than they have live values and checks what the allocator does
 * about it. TightProgram sets the limits, parses, allocates and can run the code in an
 * interpreter. Several tests compute results before allocation and again afterwards, which has to
 * happen in this order because the passes change the graph in place. The others look at the code
 * itself: whether a value was stored, loaded again, computed again or joined by a phi. Crowd()
 * makes the pressure that drives the tested value out.
 */
#include <gtest/gtest.h>

#include "sc/brig/passes.h"
#include "sc/emit/stage_info.h"
#include "sc/interp.h"
#include "sc/ir/builder.h"
#include "sc/ir/parse.h"
#include "sc/ir/print.h"
#include "sc/ir/verify.h"
#include "sc/lower/expander.h"
#include "sc/lower/random_flow.h"
#include "sc/lower/wavecf.h"
#include "sc/regalloc/check.h"
#include "sc/regalloc/random_program.h"
#include "sc/regalloc/regalloc.h"
#include "sc/sc_test.h"

using namespace sc;

namespace {

// Stands in for a compute shader's description; the output step has nothing to do here.
struct Info : SCShaderInfo {
  explicit Info(CompilerBase* compiler) : SCShaderInfo(compiler, SC_STAGE_COMPUTE) {}
  void OutputShader(_SC_HWSHADER*) override {}
};

// A program for few registers. Scratch memory is set up as kernels do it.
struct TightProgram {
  TightProgram(const std::string& text, uint32_t vectors, uint32_t scalars, TargetChip chip = SCCHIP_SABREL,
               const uint32_t* options = nullptr)
      : c(chip, options) {
    // The limits have to be set before Allocate(), which works with what is in the compiler's
    // state by then.
    c.state.vectorRegisters = vectors;
    c.state.scalarRegisters = scalars;
    c->output = &record.head;
    c->shaderInfo = c->irArena.New<Info>(c.get());
    cfg = ParseIR(*c.get(), text);
  }

  // The registers stay as the spiller chose them.
  void WalkOnly(bool on) {
    if (on) c->ResetOptFlag(SCFLAG_ALLOC_RECOLOR);
  }

  void SetUpScratch() {
    SCBuilder b(c.get());
    // Both inputs go to the top of the entry block, ahead of the code that may need them for
    // spilling.
    b.AfterPhis(cfg->GetMainEntry());
    const auto input = [&](int32_t reg, uint16_t size) {
      SCInst* found = b.run(op::init_opnd);
      // The base takes s0 to s3, the offset s4. Tests that use fixed scalars themselves begin at
      // s6 or above.
      found->SetDstRegWithSize(0, SCREG_S_FIX, reg, size);
      // The copy frees the allocator to keep the value elsewhere than in the fixed register.
      SCInst* copy = b.merge(SCREG_STEMP, {found});
      cfg->AddToRootSet(copy);
      return copy;
    };
    cfg->scratchBase = input(0, 16);
    cfg->scratchOffset = input(4, 4);
  }

  void Allocate() {
    SetUpScratch();
    AllocatedRegisters allocator(cfg);
    allocator.AllocateRegisters();
    EXPECT_EQ("", CheckAllocation(*cfg) + VerifyCFG(*cfg)) << ToText(*cfg);
    // Spill code doesn't tell the order of its accesses by memory tokens, which the interpreter would check.
    for (SCBlock* block : cfg->blocks)
      for (SCInst* inst : block->insts)
        if (inst->Is(op::buffer_store_dword, op::buffer_load_dword))
          inst->SetSrcImmed(inst->NumSrcs() - 1, 0);
    // The interpreter doesn't know merges with two results.
    SCInst* setup = allocator.scratchSetup;
    // Without a setup there is nothing to replace for the interpreter.
    if (!setup) return;
    SCBuilder b(c.get());
    b.Before(setup);
    // Each result becomes an input of its own, which takes what its register holds at the start.
    // The builder stands before the old instruction, so that one is removed last.
    for (uint32_t i : {0u, 1u}) b.into(setup->GetDstOperand(i), op::init_opnd);
    setup->block->Remove(setup);
  }

  uint32_t Count(SCOpcode opcode) const {
    uint32_t count = 0;
    for (const SCBlock* block : cfg->blocks)
      for (const SCInst* inst : block->insts) count += inst->Is(opcode);
    return count;
  }

  // Of source 1 of the first such instruction.
  const SCInst* DefinitionReadBy(SCOpcode opcode) const {
    // Callers put the interesting value second, as in v_xor_b32 #77, vt1, and choose an opcode the
    // crowd doesn't use.
    for (const SCBlock* block : cfg->blocks)
      for (const SCInst* inst : block->insts)
        if (inst->Is(opcode)) return inst->GetSrcDef(1);
    // Throwing rather than returning null lets callers use the result without a check.
    throw std::runtime_error("no such instruction in\n" + ToText(*cfg));
  }

  // The work-items' results.
  std::vector<uint32_t> Compute(void (IRGroup::*run)() = &IRGroup::Run) const {
    constexpr uint32_t kWorkitems = 4;
    IRMemory memory;
    IRGroup group(*cfg, memory, kWorkitems);
    std::vector<uint64_t> out;
    for (uint32_t i = 0; i < kWorkitems; ++i) {
      // Room for a word of each work-item, 16 bytes, though a work-item writes just the first. All
      // four are compared, so a store that goes astray can be noticed.
      out.push_back(memory.Allocate(4 * kWorkitems));
      // v0 and v1 hold the address, low half first, and v2 the index, as the programs expect.
      group.vgprs[i] = {static_cast<uint32_t>(out[i]), static_cast<uint32_t>(out[i] >> 32), i};
      group.privateMemory[i].resize(1 << 16);
    }
    (group.*run)();
    std::vector<uint32_t> results;
    for (uint64_t address : out)
      for (uint32_t result : memory.Get<uint32_t>(address, kWorkitems)) results.push_back(result);
    return results;
  }

  // The compiler keeps a pointer to its head, so the record is declared first and outlives it.
  _SC_PD_HWSHADER record = {};
  TestCompiler c;
  SCCFG* cfg;
};

TEST(Spill, ProgramsComputeTheSameInFewRegisters) {
  // Thirty seeds from 1 to 88. Seed 7 gives 27 steps, 8 vectors, 7 scalars and 2 pairs for 20
  // vector and 20 scalar registers.
  for (uint32_t seed = 1; seed <= 90 && !HasFailure(); seed += 3) {
    SCOPED_TRACE(seed);
    const std::string text = RandomProgram({seed, 20 + seed, 1 + seed % 40, seed % 23, seed % 5}).Text();
    TightProgram program(text, 8 + seed % 4 * 4, 16 + seed % 3 * 4);
    program.WalkOnly(seed % 5 == 0);
    // Has to come before the allocation, as there is no second copy of the program.
    const std::vector<uint32_t> expected = program.Compute();
    program.Allocate();
    EXPECT_EQ(expected, program.Compute()) << text << ToText(*program.cfg);
  }
}

// The wave comes to blocks on other paths than its lanes.
TEST(Spill, WavesComputeTheSameInFewRegisters) {
  for (uint32_t seed = 0; seed < 16 && !HasFailure(); ++seed) {
    SCOPED_TRACE(seed);
    // Odd seeds get at least 44 scalar registers, even ones at least 20. Seed 5, for one, has 24
    // vector and 52 scalar registers.
    TightProgram program(RandomFlow(seed, seed % 2 == 0).Text(), 8 + seed % 3 * 8,
                         (seed % 2 ? 44 : 20) + seed % 3 * 4);
    program.WalkOnly(seed % 5 == 0);
    BuildSSA(program.cfg);
    // Computed lane by lane, while the control flow still has its simple form. After
    // GenerateWaveCF the program is run as a wave and must agree.
    const std::vector<uint32_t> expected = program.Compute();
    program.c->passArena.ReleaseInternal();
    GenerateWaveCF(program.cfg);
    program.c->passArena.ReleaseInternal();
    program.Allocate();
    EXPECT_EQ(expected, program.Compute(&IRGroup::RunAsWave)) << ToText(*program.cfg);
  }
}

// So many values of a kind that everything else has to leave the registers. `make` defines one.
std::string Crowd(const std::string& kind, const std::string& make, uint32_t count) {
  // All definitions come before the first read, so all `count` values are live together.
  std::string made, read;
  for (uint32_t i = 100; i < 100 + count; ++i) {
    // Copies are called vt1100 and up, apart from the crowd's own vt100 and up and the low numbers
    // of the tests.
    const std::string number = std::to_string(i), copy = "vt1" + number;
    made += "  " + kind + number + " = " + make + ", #" + number + "\n";
    read += "  " + copy + " = v_not_b32 " + kind + number + "\n  flat_store_dword v0:8, " + copy + "\n";
  }
  return made + read;
}

TEST(Spill, OnlyConstantsAreComputedAgain) {
  const struct {
    const char* definition;
    SCOpcode opcode;
    bool isStored;
  } cases[] = {
      {"st2 = s_mov_b32 #1234", op::s_mov_b32, false},
      {"st3 = s_mov_b32 #1234\n  st2 = s_mov_b32 st3", op::s_mov_b32, false},
      {"st3 = s_mov_b32 #1234\n  st2 = s_mul_i32 st3, #5", op::s_mul_i32, false},
      {"st2 = s_not_b32 #1234", op::s_not_b32, true},  // writes the condition code
      {"st2 = s_getreg_b32 #1", op::s_getreg_b32, true},
      {"st2 = v_readfirstlane_b32 v0", op::v_readfirstlane_b32, true},
  };
  // Beside the address there is room for exactly so many.
  const std::string crowd = Crowd("st", "s_load_dword st1:8", 14);
  for (const auto& test : cases) {
    // st2 is defined before the crowd and read behind it. The address in st1 is read once more at
    // the very end, so its registers don't become free for st2.
    TightProgram program(
        std::string("B0 -> B1\n  v0:8 = init_opnd\n  s6:8 = init_opnd\n  st1:8 = s_mov_b64 s6:8\n  ") +
            test.definition + "\n" + crowd +
            "  vt1 = v_not_b32 st2\n  flat_store_dword v0:8, vt1\n"
            "  vt2:8 = merge st1:8\n  flat_store_dword vt2:8, vt1\nB1\n",
        64, 22);
    program.c->ResetOptFlag(SCFLAG_ALLOC_REMATERIALIZE);
    program.Allocate();
    // v_writelane_b32 puts a scalar into a lane of a vector register, which is how one is stored
    // here. A constant must do without.
    EXPECT_EQ(program.Count(op::v_writelane_b32) != 0, test.isStored) << ToText(*program.cfg);
    // A value that was stored mustn't be computed a second time as well.
    EXPECT_TRUE(!test.isStored || program.Count(test.opcode) == 1) << ToText(*program.cfg);
  }
}

TEST(Spill, VectorsAreComputedAgainWhereThatDisturbsNothing) {
  const struct {
    const char* definition;
    bool isAgain;
  } cases[] = {
      {"vt1 = v_mul_lo_u32 #3, #5", true},
      {"vt2 = v_not_b32 #7\n  vt1 = v_xor_b32 #9, vt2", true},
      {"vt2 = v_not_b32 #7\n  vt1 = v_mov_b32 vt2", true},
      {"vt2 = v_not_b32 #7\n  vt3 = v_bfrev_b32 vt2\n  vt1 = v_not_b32 vt3", false},    // too deep
      {"vt2 = v_not_b32 #7\n  vt3 = v_not_b32 #9\n  vt1 = v_xor_b32 vt2, vt3", false},  // no room for both
      {"vt1 = v_add_i32 #3, #5", false},                                                // writes VCC
      {"vt1 = v_cvt_f32_u32 #0x7fffffff", false},  // follows the rounding mode
  };
  // Eight vector registers face ten crowd values besides v0:8, v2 and vt1, so vt1 can't stay.
  for (const auto& test : cases) {
    TightProgram program("B0 -> B1\n  v0:8 = init_opnd\n  v2 = sys_input\n  " + std::string(test.definition) +
                             "\n" + Crowd("vt", "v_add_i32 v2", 10) +
                             "  vt4 = v_or_b32 #64, vt1\n  flat_store_dword v0:8, vt4\nB1\n",
                         8, 32);
    const std::vector<uint32_t> expected = program.Compute();
    program.Allocate();
    // vt1 is the second source of v_or_b32. Its definition is either the load from scratch memory
    // or the repeated computation.
    EXPECT_EQ(program.DefinitionReadBy(op::v_or_b32)->Is(op::buffer_load_dword), !test.isAgain)
        << ToText(*program.cfg);
    // Code that computes a value again must also compute the right one, which the look at the
    // opcode doesn't tell.
    EXPECT_EQ(expected, program.Compute()) << ToText(*program.cfg);
  }
}

// The offset of a scalar's slot is a sum, which writes the condition code.
TEST(Spill, ScalarsInScratchMemoryKeepTheConditionCode) {
  uint32_t options[4] = {};
  // Without this option scalars would go to lanes of vector registers, and no offset would have to
  // be added up.
  SCSetSCOption(options, SCOption_HALVEK_SPILL_SCALARS_TO_SCRATCH, 1);
  // scc is written before the crowd and read by the branch behind it, so all spill code of this
  // block lies in between.
  TightProgram program(R"(B0 -> B1, B2
      v0:8 = init_opnd
      s6:8 = init_opnd
      st1:8 = s_mov_b64 s6:8
      st2 = s_load_dword st1:8, #0
      scc = s_cmp_u32.lt st2, #5
  )" + Crowd("st", "s_load_dword st1:8", 20) +
                           "  s_cbranch_scc0 B2, scc\nB1 -> B2\nB2\n",
                       64, 22, SCCHIP_BRIMMEL, options);
  program.Allocate();
  // Makes sure that scalars were stored in memory at all.
  EXPECT_NE(program.Count(op::s_buffer_store_dword), 0u);
  for (const SCInst* inst : program.cfg->GetMainEntry()->insts) {
    if (!inst->Is(op::s_add_u32)) continue;
    // The s_cselect_b32 before the sum turns the condition code into a number, and the s_cmp_u32
    // behind it makes the code from that number again. Both must stand right next to the sum.
    EXPECT_TRUE(inst->Prev()->Is(op::s_cselect_b32) && inst->Next()->Is(op::s_cmp_u32) &&
                inst->Next()->GetSrcDef(0) == inst->Prev())
        << ToText(*program.cfg);
  }
}

// What was loaded again before a loop serves all its iterations.
TEST(Spill, LoopsWithRoomLoadNothing) {
  // vt1 has to make room for the crowd and is wanted by vt2 before the loop, then in each
  // iteration. With twelve registers the loop itself has room to keep it.
  TightProgram program("B0 -> B1\n  v0:8 = init_opnd\n  v2 = sys_input\n  vt1 = v_not_b32 v2\n" +
                           Crowd("vt", "v_add_i32 v2", 10) + R"(
      vt2 = v_not_b32 vt1
    B1 (B0, B2) -> B2, B3
      vt3 = phi vt2, vt4
      s_cbranch_vccz B3
    B2 -> B1
      vt4 = v_add_i32 vt3, vt1
      flat_store_dword v0:8, vt4
      s_branch B1
    B3
  )",
                       12, 32);
  program.Allocate();
  // If nothing had been loaded again, the check of the loop below would hold without meaning.
  EXPECT_NE(program.Count(op::buffer_load_dword), 0u);
  for (const SCBlock* block : program.cfg->blocks)
    for (const SCInst* inst : block->insts)
      EXPECT_FALSE(inst->Is(op::buffer_load_dword) && !block->IsMainEntry()) << ToText(*program.cfg);
}

// vt1 has to leave its register on one path to the block that reads it with 77.
TEST(Spill, PhisJoinReloads) {
  const std::string start = "  v0:8 = init_opnd\n  v2 = sys_input\n  vt1 = v_not_b32 v2\n";
  const std::string crowd = Crowd("vt", "v_add_i32 v2", 10), back = "  flat_store_dword v0:8, vt1\n";
  const std::string read = "  vt2 = v_xor_b32 #77, vt1\n  flat_store_dword v0:8, vt2\n";
  const std::string keep = "  flat_store_dword v0:8, v2\n";
  // The crowd stands in B1, while B2 leads to the join with vt1 undisturbed.
  const auto join = [&](const std::string& way) {
    return "B0 -> B1, B2\n" + start + "  s_cbranch_vccz B2\nB1 -> B3\n" + way + "  s_branch B3\nB2 -> B3\n" +
           "B3 (B1, B2)\n" + read + keep;
  };
  // Here the crowd is in the body, so vt1 reaches the header from the entry and from the back
  // edge.
  const auto loop = [&](const std::string& way) {
    return "B0 -> B1\n" + start + "B1 (B0, B2) -> B2, B3\n" + read + "  s_cbranch_vccz B3\nB2 -> B1\n" + way +
           "  s_branch B1\nB3\n" + keep;
  };
  const struct {
    std::string text;
    // With `back`, vt1 is read behind the crowd and so is in a register again at the end of that
    // path; a phi joins it with the value from the other. Without it, one path has nothing in a
    // register, and the load comes at the read.
    SCOpcode holder;
  } cases[] = {{join(crowd + back), op::phi},
               {join(crowd), op::buffer_load_dword},
               {loop(crowd + back), op::phi},
               {loop(crowd), op::buffer_load_dword}};
  for (const auto& test : cases) {
    TightProgram program(test.text, 12, 32);
    program.Allocate();
    EXPECT_TRUE(program.DefinitionReadBy(op::v_xor_b32)->Is(test.holder)) << ToText(*program.cfg);
  }
}

// The wave never turns to the lanes that skip an if without phis, so nothing can be copied for them.
TEST(Spill, IfsThatOnlyStoreGetNoPhis) {
  TightProgram program(R"(B0 -> B1
      v0:8 = init_opnd
      v2 = sys_input
      vt1 = v_not_b32 v2
      b1 = v_cmp_u32.lt v2, #2
    B1 -> B2, B3  if exit B4
      if_th_bit1 b1
    B2 -> B4
  )" + Crowd("vt", "v_add_i32 v2", 10) +
                           R"(
      flat_store_dword v0:8, vt1
    B3 -> B4
    B4 -> B5
      flat_store_dword v0:8, vt1
    B5
  )",
                       12, 32);
  // Keeps the spiller's own choice of registers, so a wrong copy isn't hidden by a later coloring.
  program.WalkOnly(true);
  const std::vector<uint32_t> expected = program.Compute();
  GenerateWaveCF(program.cfg);
  // Needs the wave's control flow from the step before, and has to be done before registers are
  // assigned.
  RemoveUnneededControlFlowExec(program.cfg, false);
  program.Allocate();
  EXPECT_EQ(expected, program.Compute(&IRGroup::RunAsWave)) << ToText(*program.cfg);
}

// Lanes get their values in turns, also from those that have left the loop with theirs.
TEST(Spill, ValuesStayForOtherLanes) {
  // With 8 registers the ten crowd values force spilling, with 64 everything fits. The rule holds
  // for both.
  for (uint32_t vectors : {8u, 64u}) {
    TightProgram program("B0 -> B1\n  v0:8 = init_opnd\n  v2 = sys_input\n  vt1 = v_not_b32 v2\n" +
                             Crowd("vt", "v_add_i32 v2", 10) + R"(
        vt2 = v_receivelane_b32 vt1, v2
        flat_store_dword v0:8, vt2
        flat_store_dword v0:8, v2
      B1
    )",
                         vectors, 32);
    // The expansion turns v_receivelane_b32 into a loop around a v_readlane_b32, which exists once
    // in the finished code.
    ExpandEarly(program.cfg);
    ExpandLate(program.cfg);
    GenerateWaveCF(program.cfg);
    program.Allocate();
    ASSERT_EQ(program.Count(op::v_readlane_b32), 1u) << ToText(*program.cfg);
    int32_t read = -1;
    std::vector<int32_t> written;
    for (const SCBlock* block : program.cfg->blocks)
      for (const SCInst* inst : block->insts) {
        if (inst->Is(op::v_readlane_b32)) read = inst->GetSrcOperand(0)->num;
        // Collects the vector registers written inside the loop; the block behind it that counts
        // as a footer is left out.
        if (block->LoopDepth() > 0 && !block->IsPostLoopFooter() && inst->Dst() && inst->Dst()->IsVector())
          written.push_back(inst->Dst()->num);
      }
    EXPECT_FALSE(written.empty());
    // A lane that has left the loop may still be read by another one. Writing the register it is
    // read from within the loop would destroy the value.
    EXPECT_EQ(std::count(written.begin(), written.end(), read), 0) << ToText(*program.cfg);
  }
}

// A descriptor is loaded again where it's read, when it would keep too many registers in between.
TEST(Spill, WideLoadsAreRepeated) {
  // The descriptor st2:32 takes eight registers and st10 to st25 sixteen more, out of 28 that also
  // have to hold addresses.
  std::string text = "B0 -> B1\n  v0:8 = init_opnd\n  s8:8 = init_opnd\n  st1:8 = s_mov_b64 s8:8\n";
  text += "  st2:32 = s_load_dword st1:8, #0\n";
  std::string uses;
  for (int i = 10; i < 26; ++i) {
    const std::string value = "st" + std::to_string(i);
    text += "  " + value + " = s_load_dword st1:8, #" + std::to_string(4 * i) + "\n";
    uses += "  flat_store_dword v0:8, vt" + std::to_string(i) + "\n";
    // Each move is put at the front, so all sixteen come before the first store, the one for st25
    // leading. The scalars thus stay live up to the second block.
    uses.insert(0, "  vt" + std::to_string(i) + " = v_mov_b32 " + value + "\n");
  }
  text += "B1 -> B2\n" + uses + "B2\n";
  // Reads the descriptor dword by dword, at bytes 0, 4 and so on to 28, in the last block.
  for (int i = 0; i < 8; ++i) {
    const std::string value = "vt" + std::to_string(i + 1);
    text += "  " + value + " = v_mov_b32 st2:32[" + std::to_string(4 * i) + ":4]\n";
    text += "  flat_store_dword v0:8, " + value + "\n";
  }
  TightProgram program(text, 64, 28);
  program.Allocate();
  uint32_t moved = 0;
  for (const SCBlock* block : program.cfg->blocks)
    for (const SCInst* inst : block->insts)
      moved += inst->Is(op::s_load_dword) && inst->Dst()->size == 32 && !block->IsMainEntry();
  // One load outside the entry block has to serve all eight reads.
  EXPECT_EQ(moved, 1u) << ToText(*program.cfg);
  // Repeating the load should make enough room, so no scalar may have moved to a vector register's
  // lanes.
  EXPECT_EQ(program.Count(op::v_writelane_b32), 0u) << ToText(*program.cfg);
}

}  // namespace
