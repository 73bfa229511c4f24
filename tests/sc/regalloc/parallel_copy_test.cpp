/*
 * Checks that copies which are meant to happen at the same time still give the right values when
 * they are written one after the other. A small simulator holds a number for each register and
 * executes the generated moves and exclusive-ors. The random test records what each target should
 * receive from an untouched simulator, runs the block on a second one and compares. The other test
 * counts the moves for a plain swap with a free register at hand.
 */
#include "sc/regalloc/parallel_copy.h"

#include <gtest/gtest.h>

#include <map>
#include <random>

#include "sc/ir/parse.h"
#include "sc/ir/print.h"
#include "sc/sc_test.h"

using namespace sc;

namespace {

using Place = std::pair<SCRegType, int32_t>;

// Runs moves and exclusive-ors on registers that begin with numbers of their own.
class Registers {
 public:
  // A register gets its number at the first access and keeps it until written: scalar 3 begins
  // with 3, vector 3 with 1003. No two of the registers used here start alike.
  uint32_t& operator[](Place place) {
    return values_.try_emplace(place, place.second + (place.first == SCREG_V_FIX ? 1000 : 0)).first->second;
  }
  void Run(const SCBlock& block) {
    for (const SCInst* inst : block.insts) {
      // With one source the exclusive-or from 0 is the source itself, so moves and s_xor_b32 or
      // v_xor_b32 need no distinction.
      uint32_t value = 0;
      for (uint32_t i = 0; i < inst->NumSrcs(); ++i) {
        const SCOperand* source = inst->GetSrcOperand(i);
        const int32_t reg = source->num + inst->GetSrcSubLoc(i) / 4;
        value ^= source->IsImmed() ? static_cast<uint32_t>(source->Immed()) : (*this)[{source->kind, reg}];
      }
      const Place target{inst->Dst()->kind, inst->Dst()->num};
      // Instructions without code can't change a register; the value has to be there already.
      if (inst->Has(SCINST_NO_CODE))
        EXPECT_EQ((*this)[target], value) << ToText(*inst);
      else
        (*this)[target] = value;
    }
  }

 private:
  std::map<Place, uint32_t> values_;
};

constexpr uint32_t kUsed = 12;

// A register that holds a value, and who loaded it.
SCOperand* Load(SCCFG* cfg, SCRegType kind, int32_t reg, bool constant) {
  SCInst* load = MakeSCInst(cfg->compiler, constant ? GetMovOpc(kind, 1) : op::init_opnd);
  // The constant equals what Registers has in this register at the start, so the copy may read the
  // register or repeat the constant.
  if (constant) load->SetSrcImmed(0, reg + (kind == SCREG_V_FIX ? 1000 : 0));
  load->SetDstRegWithSize(0, kind, reg, 4);
  return load->Dst();
}

// Each register gets the value of any other one, of its own sort or, for vector registers, of a scalar one.
TEST(ParallelCopy, MovesAllAtOnce) {
  std::mt19937 random(1);
  uint32_t exchanges = 0;
  for (uint32_t round = 0; round < 500; ++round) {
    TestCompiler c;
    SCCFG* cfg = ParseIR(*c.get(), "B0 -> B1\nB1\n  s_endpgm #0\n");
    AllocatedRegisters result(cfg);
    AllocationState alloc(&result);
    const bool spare = round % 3 == 0;
    // In two of three rounds every register is taken and cycles must be resolved without a
    // temporary one. Otherwise those from 12 on are free.
    for (BitSet& assigned : result.assigned) assigned.AddRun(0, spare ? kUsed : assigned.size());

    ParallelCopy moves(alloc);
    Registers expected, registers;
    std::map<Place, uint32_t> wanted;
    for (SCRegType kind : {SCREG_S_FIX, SCREG_V_FIX}) {
      std::vector<int32_t> sources(kUsed);
      for (uint32_t i = 0; i < kUsed; ++i) sources[i] = static_cast<int32_t>(i);
      std::shuffle(sources.begin(), sources.end(), random);
      for (uint32_t i = 0; i < kUsed; ++i) {
        // Some targets are left out, and some sources below are read twice, so chains and fans
        // occur besides cycles.
        if (random() % 8 == 0) continue;
        if (random() % 8 == 0) sources[i] = static_cast<int32_t>(random() % kUsed);
        const SCRegType from = random() % 8 ? kind : SCREG_S_FIX;
        const auto target = static_cast<int32_t>(i);
        // Nothing is ever run on `expected`, so it gives the values from before all moves.
        wanted[{kind, target}] = expected[{from, sources[i]}];
        moves.Add(kind, target, {Load(cfg, from, sources[i], round % 5 == 0 && random() % 4 == 0), 0});
      }
    }
    SCBlock* block = cfg->GetMainEntry();
    moves.ImplementParallelCopies(block, nullptr);
    registers.Run(*block);
    for (const auto& [place, value] : wanted)
      ASSERT_EQ(registers[place], value) << place.second << "\n" << ToText(*cfg);
    for (const SCInst* inst : block->insts) exchanges += inst->Is(op::s_xor_b32, op::v_xor_b32);
    EXPECT_TRUE(moves.IsEmpty());
  }
  // Without an exchange in any round, the cycles without a free register would have gone untested.
  EXPECT_GT(exchanges, 0u);
}

TEST(ParallelCopy, TwoRegistersChangePlacesInThreeMoves) {
  TestCompiler c;
  SCCFG* cfg = ParseIR(*c.get(), "B0 -> B1\nB1\n  s_endpgm #0\n");
  AllocatedRegisters result(cfg);
  AllocationState alloc(&result);
  // Registers 0 to 3 are taken, which makes 4 the first free one. The swap goes through it, and it
  // must be marked as assigned afterwards.
  result.assigned[SCREGS_VECTOR].AddRun(0, 4);
  ParallelCopy moves(alloc);
  moves.Add(SCREG_V_FIX, 1, {Load(cfg, SCREG_V_FIX, 2, false), 0});
  moves.Add(SCREG_V_FIX, 2, {Load(cfg, SCREG_V_FIX, 1, false), 0});
  moves.ImplementParallelCopies(cfg->GetMainEntry(), nullptr);
  uint32_t count = 0;
  for (const SCInst* inst : cfg->GetMainEntry()->insts) count += inst->Is(op::v_mov_b32);
  EXPECT_EQ(count, 3u) << ToText(*cfg);
  EXPECT_TRUE(result.assigned[SCREGS_VECTOR].Has(4));
}

}  // namespace
