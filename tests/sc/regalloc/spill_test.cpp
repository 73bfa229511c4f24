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
  for (uint32_t seed = 1; seed <= 90 && !HasFailure(); seed += 3) {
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
  for (uint32_t seed = 0; seed < 16 && !HasFailure(); ++seed) {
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

// A descriptor is loaded again where it's read, when it would keep too many registers in between.
TEST(Spill, WideLoadsAreRepeated) {
  std::string text = "B0 -> B1\n  v0:8 = init_opnd\n  s8:8 = init_opnd\n  st1:8 = s_mov_b64 s8:8\n";
  text += "  st2:32 = s_load_dword st1:8, #0\n";
  std::string uses;
  for (int i = 10; i < 26; ++i) {
    const std::string value = "st" + std::to_string(i);
    text += "  " + value + " = s_load_dword st1:8, #" + std::to_string(4 * i) + "\n";
    uses += "  flat_store_dword v0:8, vt" + std::to_string(i) + "\n";
    uses.insert(0, "  vt" + std::to_string(i) + " = v_mov_b32 " + value + "\n");
  }
  text += "B1 -> B2\n" + uses + "B2\n  vt1 = v_mov_b32 st2:32[28:4]\n  flat_store_dword v0:8, vt1\n";
  TightProgram program(text, 64, 28);
  program.Allocate();
  uint32_t moved = 0, lanes = 0;
  for (const SCBlock* block : program.cfg->blocks)
    for (const SCInst* inst : block->insts) {
      moved += inst->Is(op::s_load_dword) && inst->Dst()->size == 32 && !block->IsMainEntry();
      lanes += inst->Is(op::v_writelane_b32);
    }
  EXPECT_EQ(moved, 1u) << ToText(*program.cfg);
  EXPECT_EQ(lanes, 0u) << ToText(*program.cfg);
}

}  // namespace
