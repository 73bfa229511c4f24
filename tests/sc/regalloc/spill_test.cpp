#include <gtest/gtest.h>

#include "sc/brig/passes.h"
#include "sc/emit/shader_info.h"
#include "sc/interp.h"
#include "sc/ir/builder.h"
#include "sc/ir/parse.h"
#include "sc/ir/print.h"
#include "sc/ir/verify.h"
#include "sc/lower/random_flow.h"
#include "sc/lower/wavecf.h"
#include "sc/regalloc/check.h"
#include "sc/regalloc/random_program.h"
#include "sc/regalloc/regalloc.h"
#include "sc/sc_test.h"

namespace {

struct Info : SCShaderInfo {
  explicit Info(CompilerBase* compiler) : SCShaderInfo(compiler, SC_STAGE_COMPUTE) {}
  void OutputShader(_SC_HWSHADER*) override {}
};

// A program for few registers. Scratch memory is set up as kernels do it.
struct TightProgram {
  TightProgram(const std::string& text, uint32_t vectors, uint32_t scalars) {
    c.state.vectorRegisters = vectors;
    c.state.scalarRegisters = scalars;
    c->output = &record.head;
    c->shaderInfo = c->irArena.New<Info>(c.get());
    cfg = ParseIR(*c.get(), text);
  }

  void SetUpScratch() {
    SCBuilder b(c.get());
    b.AfterPhis(cfg->GetMainEntry());
    const auto input = [&](int32_t reg, uint16_t size) {
      SCInst* found = b.run(op::init_opnd);
      found->SetDstRegWithSize(0, SCREG_S_FIX, reg, size);
      SCInst* copy = b.merge(SCREG_STEMP, {found});
      cfg->AddToRootSet(copy);
      return copy;
    };
    cfg->scratchBase = input(0, 16);
    cfg->scratchOffset = input(4, 4);
  }

  void Allocate() {
    SetUpScratch();
    SCRegAllocator allocator(cfg);
    allocator.AllocateRegisters();
    EXPECT_EQ("", CheckAllocation(*cfg) + VerifyCFG(*cfg)) << ToText(*cfg);
    // Spill code doesn't tell the order of its accesses by memory tokens, which the interpreter would check.
    for (SCBlock* block : cfg->blocks)
      for (SCInst* inst : block->insts)
        if (inst->Is(op::buffer_store_dword, op::buffer_load_dword))
          inst->SetSrcImmed(inst->NumSrcs() - 1, 0);
    // The interpreter doesn't know merges with two results.
    SCInst* setup = allocator.scratchSetup;
    if (!setup) return;
    SCBuilder b(c.get());
    b.Before(setup);
    for (uint32_t i : {0u, 1u}) b.into(setup->GetDstOperand(i), op::init_opnd);
    setup->block->Remove(setup);
  }

  // The work-items' results.
  std::vector<uint32_t> Compute(void (IRGroup::*run)() = &IRGroup::Run) const {
    constexpr uint32_t kWorkitems = 4;
    IRMemory memory;
    IRGroup group(*cfg, memory, kWorkitems);
    std::vector<uint64_t> out;
    for (uint32_t i = 0; i < kWorkitems; ++i) {
      out.push_back(memory.Allocate(4 * kWorkitems));
      group.vgprs[i] = {static_cast<uint32_t>(out[i]), static_cast<uint32_t>(out[i] >> 32), i};
      group.privateMemory[i].resize(1 << 16);
    }
    (group.*run)();
    std::vector<uint32_t> results;
    for (uint64_t address : out)
      for (uint32_t result : memory.Get<uint32_t>(address, kWorkitems)) results.push_back(result);
    return results;
  }

  _SC_PD_HWSHADER record = {};
  TestCompiler c;
  SCCFG* cfg;
};

TEST(Spill, ProgramsComputeTheSameInFewRegisters) {
  for (uint32_t seed = 1; seed <= 120 && !HasFailure(); ++seed) {
    SCOPED_TRACE(seed);
    const std::string text = RandomProgram({seed, 20 + seed, 1 + seed % 40, seed % 6, seed % 5}).Text();
    TightProgram program(text, 8 + seed % 4 * 4, 24 + seed % 3 * 4);
    const std::vector<uint32_t> expected = program.Compute();
    program.Allocate();
    EXPECT_EQ(expected, program.Compute()) << text << ToText(*program.cfg);
  }
}

// The wave comes to blocks on other ways than its lanes.
TEST(Spill, WavesComputeTheSameInFewRegisters) {
  for (uint32_t seed = 0; seed < 60 && !HasFailure(); ++seed) {
    SCOPED_TRACE(seed);
    TightProgram program(RandomFlow(seed, seed % 2 == 0).Text(), 8 + seed % 3 * 8,
                         (seed % 2 ? 48 : 20) + seed % 3 * 4);
    SCBuildSSA(program.cfg);
    const std::vector<uint32_t> expected = program.Compute();
    program.c->passArena.ReleaseInternal();
    GenerateWaveCF(program.cfg);
    program.c->passArena.ReleaseInternal();
    program.Allocate();
    EXPECT_EQ(expected, program.Compute(&IRGroup::RunAsWave)) << ToText(*program.cfg);
  }
}

}  // namespace
