/*
 * Looks after registers that exist once or are set up ahead of time: M0 and the scalar inputs for
 * scratch memory. The M0 tests let two constants compete for the register, then walk the allocated
 * code to see what each read finds. The scratch tests build a program with or without an access
 * through these inputs and check whether the allocator keeps or drops them.
 */
#include <gtest/gtest.h>

#include "sc/emit/stage_info.h"
#include "sc/ir/parse.h"
#include "sc/ir/print.h"
#include "sc/regalloc/check.h"
#include "sc/regalloc/regalloc.h"
#include "sc/sc_test.h"

using namespace sc;

namespace {

uint32_t Count(const SCCFG& cfg, SCOpcode opcode) {
  uint32_t count = 0;
  for (const SCBlock* block : cfg.blocks)
    for (const SCInst* inst : block->insts) count += inst->Is(opcode);
  return count;
}

// The immediates that M0 holds whenever a ds_read_b32 runs, in the order of the code.
std::vector<uint64_t> M0AtReads(const SCCFG& cfg) {
  std::vector<uint64_t> found;
  // All ones stands for a register not loaded yet, so a read that comes too early shows up in the
  // list.
  uint64_t m0 = ~uint64_t{0};
  for (const SCBlock* block : cfg.blocks)
    for (const SCInst* inst : block->insts) {
      if (inst->Is(op::ds_read_b32)) found.push_back(m0);
      // Follows the order of the blocks, not their edges, which is enough for straight code.
      // Writes of M0 are expected to be moves of an immediate.
      if (inst->Dst() && inst->Dst()->kind == SCREG_M_FIX) m0 = inst->GetSrcImmed(0);
    }
  return found;
}

TEST(M0, IsLoadedAgainWhereAnotherValueWas) {
  TestCompiler c;
  SCCFG* cfg = ParseIR(*c.get(), R"(
    B0 -> B1
      v0:8 = init_opnd
      mt1 = s_mov_b32 #10
      mt2 = s_mov_b32 #20
      vt1 = ds_read_b32 v0, mt1
      vt2 = ds_read_b32 v0, mt2
      vt3 = ds_read_b32 vt1, mt2
      vt4 = ds_read_b32 vt2, mt1
      vt5:8 = merge vt3, vt4
    B1 -> B2
      vt6 = ds_read_b32 v0, mt1
      vt7 = v_add_i32 vt6, vt5:8[4:4]
      vt8 = v_add_i32 vt7, vt5:8[0:4]
      flat_store_dword v0:8, vt8
    B2
  )");
  AllocatedRegisters(cfg).AllocateRegisters();
  EXPECT_EQ("", CheckAllocation(*cfg));
  // M0 changes from 10 to 20 and back; the read in the next block still finds the 10 of the last
  // one.
  EXPECT_EQ(M0AtReads(*cfg), (std::vector<uint64_t>{10, 20, 20, 10, 10})) << ToText(*cfg);
  EXPECT_EQ(Count(*cfg, op::s_mov_b32), 6u) << ToText(*cfg);
}

TEST(M0, OneValueStays) {
  TestCompiler c;
  SCCFG* cfg = ParseIR(*c.get(), R"(
    B0 -> B1
      v0:8 = init_opnd
      mt1 = s_mov_b32 #10
      vt1 = ds_read_b32 v0, mt1
    B1 -> B2
      vt2 = ds_read_b32 vt1, mt1
      flat_store_dword v0:8, vt2
    B2
  )");
  AllocatedRegisters(cfg).AllocateRegisters();
  // Both blocks read the same constant, so the one load in the first has to serve the second too.
  EXPECT_EQ(Count(*cfg, op::s_mov_b32), 1u) << ToText(*cfg);
}

// ---- scratch memory ----

struct ScratchProgram {
  explicit ScratchProgram(const char* use)
      : cfg(ParseIR(*c.get(), std::string(R"(
          B0 -> B1
            v0:8 = init_opnd
            s0:16 = sys_input
            s4 = sys_input
            vt1 = v_mov_b32 #1
          )") + use + R"(
            flat_store_dword v0:8, vt1
          B1
        )")) {
    // Relies on the order of the text: the second instruction is s0:16, the third s4.
    SCInst* inst = cfg->GetMainEntry()->insts.First()->Next();
    cfg->scratchBase = inst;
    cfg->scratchOffset = inst->Next();
    // As roots, the two inputs are kept even if nothing reads them, which leaves their removal to
    // the allocator.
    for (SCInst* init : {cfg->scratchBase, cfg->scratchOffset}) cfg->AddToRootSet(init);
    allocator = c->irArena.New<AllocatedRegisters>(cfg);
    allocator->AllocateRegisters();
  }

  // Must be declared before cfg, whose initializer already uses it to parse.
  TestCompiler c;
  SCCFG* cfg;
  AllocatedRegisters* allocator;
};

TEST(ScratchSetup, GoesWhenNobodyNeedsIt) {
  const ScratchProgram program("");
  EXPECT_FALSE(program.allocator->UseScratch());
  EXPECT_EQ(Count(*program.cfg, op::sys_input), 0u) << ToText(*program.cfg);
  // The pointer has to be cleared with the instruction, or later passes would find a removed one.
  EXPECT_EQ(program.cfg->scratchBase, nullptr);
  EXPECT_EQ(CountRegisters(*program.cfg).scalars, 0u) << ToText(*program.cfg);
}

TEST(ScratchSetup, StaysForThePrivateSegment) {
  const ScratchProgram program("vt2 = buffer_load_dword vt1, s0:16, s4");
  EXPECT_EQ("", CheckAllocation(*program.cfg)) << ToText(*program.cfg);
  EXPECT_TRUE(program.allocator->UseScratch());
  EXPECT_EQ(Count(*program.cfg, op::sys_input), 2u) << ToText(*program.cfg);
  // Asked directly, it takes away both inputs although the load had made the allocator keep them.
  program.allocator->RemoveUnusedScratchInit(false, true);
  EXPECT_EQ(Count(*program.cfg, op::sys_input), 0u) << ToText(*program.cfg);
}

}  // namespace
