/*
 * Checks the instruction scheduler on IR written as text. One part makes random blocks, interprets
 * each before and after scheduling, and demands the same memory, IR that the verifiers accept and
 * an order that can be repeated. The other part schedules short programs written by hand and
 * compares the printed order, or a figure taken from it, with the expected one; a single test
 * there is of ReadPhisEarly instead. The client state has to hold its strategy before
 * ScheduleInstructionsPreRA runs.
 */
#include <gtest/gtest.h>

#include <algorithm>
#include <random>
#include <sstream>

#include "kcl_shader.h"
#include "sc/analysis/dominators.h"
#include "sc/emit/stage_info.h"
#include "sc/interp.h"
#include "sc/ir/parse.h"
#include "sc/ir/print.h"
#include "sc/ir/verify.h"
#include "sc/loop_text.h"
#include "sc/sc_test.h"
#include "sc/sched/sched.h"

using namespace sc;

namespace {

// What a client can ask for.
struct Strategy {
  const char* name;
  uint32_t number;
  bool ownGroups;
};
// Tests pick entries by index, and Scheduled takes the first by default, so the order matters. The
// last has the same number as the first and differs by its load groups.
constexpr Strategy kStrategies[] = {
    {"search", 0, false}, {"latency", 3, false}, {"few_registers", 2, false}, {"own_groups", 0, true}};

// Writes to the state that the compiler already points to, so it may follow construction but has
// to come before scheduling. Without own groups the arrays stay zero.
void Choose(const Strategy& strategy, TestCompiler* compiler) {
  compiler->state.schedulerStrategy = strategy.number;
  if (!strategy.ownGroups) return;
  std::fill_n(compiler->state.loadGroupSizes, 3, 3);
  std::fill_n(compiler->state.loadGroupRegisters, 3, 5);
}

// ---- random blocks ----

// One block of arithmetic and memory accesses, all of which count for what it leaves in the 16 words at v0:8.
std::string RandomBlock(uint32_t seed, uint32_t steps) {
  std::mt19937 random(seed);
  const auto below = [&](uint32_t limit) { return random() % limit; };
  // v0:8 is the address of the words, eight bytes in v0 and v1; Compute fills these and v2. Stores
  // read and redefine uav1 or lds1, which ties them to the other accesses of that memory.
  std::string text = "B0\n v0:8 = init_opnd\n v2 = sys_input\n uav1 = init_opnd\n lds1 = init_opnd\n";
  uint32_t next = 1;
  std::vector<std::string> vectors = {"v2", "v5"}, scalars, addresses;
  const auto line = [&](const std::string& what) { text += " " + what + "\n"; };
  const auto define = [&](const std::string& kind, const std::string& what) {
    const std::string name = kind + std::to_string(next++);
    line(name + " = " + what);
    return name;
  };
  // The list must not be empty, as the limit would then be zero. The lines before the loop see to
  // that.
  const auto pick = [&](const std::vector<std::string>& names) { return names[below(names.size())]; };
  // Holds a list at twelve names. In a full one a new name replaces one at index 2 to 11, so v2
  // and v5 stay among the vectors to the end.
  const auto keep = [&](std::vector<std::string>* names, const std::string& name) {
    if (names->size() < 12)
      names->push_back(name);
    else
      (*names)[2 + below(10)] = name;
  };

  line("v5 = v_mov_b32 #5");
  for (uint32_t i = 0; i < 3; ++i) scalars.push_back(define("st", "s_mov_b32 #" + std::to_string(i + 3)));
  // The eight addresses lie 0 to 56 bytes behind v0:8, on every other one of the 16 words. The
  // high half is taken over unchanged, which counts on no carry from the low one.
  for (uint32_t i = 0; i < 8; ++i) {
    const std::string low = define("vt", "v_add_i32 v0:8[0:4], #" + std::to_string(8 * i));
    addresses.push_back("vt" + std::to_string(next++) + ":8");
    line(addresses.back() + " = merge " + low + ", v0:8[4:4]");
  }
  const auto place = [&] { return define("vt", "v_mov_b32 #" + std::to_string(4 * below(4))); };
  while (steps-- > 0) {
    switch (below(11)) {
      case 0:
        keep(&vectors, define("vt", "flat_load_dword " + pick(addresses) + ", uav1"));
        break;
      case 1:
        line("uav1 = flat_store_dword " + pick(addresses) + ", " + pick(vectors) + ", uav1");
        break;
      case 2:
        keep(&vectors, define("vt", "ds_read_b32 " + place() + ", lds1"));
        break;
      case 3:
        line("lds1 = ds_write_b32 " + place() + ", " + pick(vectors) + ", lds1");
        break;
      case 4:
        // Writes a fixed register again, so earlier readers of v5 have to stay above this line and
        // later ones below it.
        line("v5 = v_xor_b32 " + pick(vectors) + ", " + pick(vectors));
        break;
      case 5:
        keep(&scalars, define("st", "s_add_i32 " + pick(scalars) + ", " + pick(scalars)));
        break;
      case 6: {
        const std::string pair = "vt" + std::to_string(next++) + ":8";
        line(pair + " = merge " + pick(vectors) + ", " + pick(vectors));
        keep(&vectors, pair + "[4:4]");
        break;
      }
      case 7:
        if (below(4) == 0) line("fence {sync_barrier}");
        break;
      default:
        keep(&vectors,
             define("vt", "v_add_i32 " + pick(vectors) + ", " + pick(below(3) ? vectors : scalars)));
    }
  }
  // Folds the listed values into v5 as v5 * 31 + value. The factor makes the position count, so
  // two swapped values show as well. LDS is not compared itself and shows only through what was
  // read from it.
  for (const std::string& value : vectors) {
    const std::string sum = define("vt", "v_mul_lo_u32 v5, #31");
    line("v5 = v_add_i32 " + sum + ", " + value);
  }
  line("uav1 = flat_store_dword v0:8, v5, uav1");
  return text;
}

// Interprets the block on fresh memory, so calls don't influence each other. The words start as 7
// and v2 as 11. Addresses never enter the list of vectors, so the result doesn't depend on where
// the words lie.
std::vector<uint32_t> Compute(const SCCFG& cfg) {
  IRMemory memory;
  const uint64_t out = memory.Put(std::vector<uint32_t>(16, 7));
  IRGroup group(cfg, memory, 1);
  group.vgprs[0] = {static_cast<uint32_t>(out), static_cast<uint32_t>(out >> 32), 11};
  group.Run();
  return memory.Get<uint32_t>(out, 16);
}

class ScheduledBlocks : public testing::TestWithParam<Strategy> {};

TEST_P(ScheduledBlocks, ComputeTheSame) {
  uint32_t changed = 0;
  for (uint32_t seed = 0; seed < 40; ++seed) {
    SCOPED_TRACE(seed);
    const std::string text = RandomBlock(seed, 5 + 5 * seed);
    std::string scheduled;
    // The second run has a new compiler and must give the same text, which catches an order that
    // hangs on pointers or leftovers.
    for (int run = 0; run < 2; ++run) {
      TestCompiler c;
      Choose(GetParam(), &c);
      SCCFG* cfg = ParseIR(*c.get(), text);
      const std::vector<uint32_t> expected = Compute(*cfg);
      const std::string before = ToText(*cfg);
      ScheduleInstructionsPreRA(cfg);
      const std::string after = ToText(*cfg);
      ASSERT_EQ("", VerifyCFG(*cfg) + VerifyValues(*cfg)) << after;
      // A name that no longer stands for what the source reads would be told apart.
      ASSERT_EQ(after.find('\''), after.npos) << after;
      // Moving lines keeps the length of the text, so an instruction that got lost or was added
      // shows here.
      ASSERT_EQ(before.size(), after.size());
      ASSERT_EQ(expected, Compute(*cfg)) << after;
      changed += before != after;
      if (run == 0) scheduled = after;
      ASSERT_EQ(scheduled, after);
    }
  }
  // Both runs count, so a seed adds 0 or 2, at most 80 in all, and passing takes at least 21
  // seeds. A scheduler that did nothing would pass all the checks above.
  EXPECT_GT(changed, 40u);
}
INSTANTIATE_TEST_SUITE_P(Strategies, ScheduledBlocks, testing::ValuesIn(kStrategies),
                         [](const auto& strategy) { return strategy.param.name; });

// ---- orders ----

std::string Scheduled(const std::string& text, const Strategy& strategy = kStrategies[0]) {
  // Returns the entry block as the printer writes it, one instruction per line. Expected texts
  // have to follow that form to the letter.
  TestCompiler c;
  Choose(strategy, &c);
  SCCFG* cfg = ParseIR(*c.get(), "B0\n" + text);
  ScheduleInstructionsPreRA(cfg);
  std::string result;
  for (const SCInst* inst : cfg->GetMainEntry()->insts) result += ToText(*inst) + "\n";
  return result;
}

// The second load moves up from fourth place, so the two waits overlap. vt3 needs neither load and
// goes ahead of vt2, which has to wait for the first.
TEST(Scheduler, FillsWaitsWithOtherWork) {
  EXPECT_EQ(Scheduled("vt1 = flat_load_dword vt9:8\n"
                      "vt2 = v_not_b32 vt1\n"
                      "vt3 = v_not_b32 vt8\n"
                      "vt4 = flat_load_dword vt7:8\n"
                      "vt5 = v_add_i32 vt3, vt4\n"
                      "vt6 = v_add_i32 vt2, vt5\n"),
            "vt1 = flat_load_dword vt9:8\n"
            "vt4 = flat_load_dword vt7:8\n"
            "vt3 = v_not_b32 vt8\n"
            "vt2 = v_not_b32 vt1\n"
            "vt5 = v_add_i32 vt3, vt4\n"
            "vt6 = v_add_i32 vt2, vt5\n");
}

TEST(Scheduler, KeepsAnOrderThatIsAsGoodAsOthers) {
  const std::string text =
      "vt1 = v_not_b32 vt7\nvt2 = v_not_b32 vt8\nvt3 = v_not_b32 vt2\nvt4 = v_add_i32 vt3, vt1\n";
  EXPECT_EQ(Scheduled(text), text);
}

// vt4 doesn't depend on the merges and passes them, so they end up right above vt5, which reads
// four bytes of vt3.
TEST(Scheduler, PutsMergesBeforeTheirFirstReader) {
  EXPECT_EQ(Scheduled("vt1 = v_not_b32 vt7\n"
                      "vt2:8 = merge vt1, vt1\n"
                      "vt3:16 = merge vt2:8, vt2:8\n"
                      "vt4 = v_not_b32 vt8\n"
                      "vt5 = v_not_b32 vt3[4:4]\n"
                      "vt6:8 = merge vt4, vt5\n"),
            "vt1 = v_not_b32 vt7\n"
            "vt4 = v_not_b32 vt8\n"
            "vt2:8 = merge vt1, vt1\n"
            "vt3:16 = merge vt2:8, vt2:8\n"
            "vt5 = v_not_b32 vt3[4:4]\n"
            "vt6:8 = merge vt4, vt5\n");
}

// Lanes that leave take the old number along. Those that stay make the next one, unless others read that,
// too.
TEST(Scheduler, MakesTheNextCountBehindTheBreak) {
  // Returns the id of the first block with an addition, or 0 if there is none, which matches
  // neither expected id.
  const auto blockOfNext = [](const std::string& limited) {
    TestCompiler c;
    SCCFG* cfg =
        ParseIR(*c.get(), LoopWithBreak("b1 = v_cmp_u32.gt " + limited + ", v2", "ds_write_b32 v2, vt1"));
    FindDominators(cfg);
    ReadPhisEarly(cfg);
    for (const SCBlock* block : cfg->blocks)
      for (const SCInst* inst : block->insts)
        if (inst->Is(op::v_add_i32)) return block->id;
    return 0u;
  };
  EXPECT_EQ(blockOfNext("vt1"), 5u);
  EXPECT_EQ(blockOfNext("vt2"), 2u);
}

// Most values that are live at a time, as far as the block reads them.
uint32_t CountLive(const std::string& text) {
  // Walks backwards: a definition ends a value's life, a read begins it. Definitions are handled
  // first, so an operand that an instruction both writes and reads stays live above it. It counts
  // operands and not registers, so a pair is one.
  TestCompiler c;
  const SCCFG* cfg = ParseIR(*c.get(), text);
  std::vector<const SCOperand*> live;
  size_t most = 0;
  for (const SCInst* inst = cfg->GetMainEntry()->insts.Last(); inst; inst = inst->Prev()) {
    for (const SCOperand* dst : inst->Dsts())
      live.erase(std::remove(live.begin(), live.end(), dst), live.end());
    for (const SCInst::src_desc& src : inst->Srcs())
      if (src.operand->IsVector() && std::find(live.begin(), live.end(), src.operand) == live.end())
        live.push_back(src.operand);
    most = std::max(most, live.size());
  }
  return static_cast<uint32_t>(most);
}

// As written, the twelve chains advance side by side, so vt300 to vt311 and vt1 are live before
// the first write, 13 in all. One chain after another needs just vt1 and the chain's latest value.
TEST(Scheduler, NeedsFewRegistersWhenAsked) {
  constexpr uint32_t kChains = 12;
  const auto number = [](uint32_t i) { return std::to_string(i); };
  std::string text;
  for (uint32_t step = 1; step < 4; ++step)
    for (uint32_t i = 0; i < kChains; ++i)
      text += "vt" + number(100 * step + i) + " = v_add_i32 " +
              (step == 1 ? "vt1, #" + number(i) : "vt" + number(100 * step + i - 100) + ", vt1") + "\n";
  for (uint32_t i = 0; i < kChains; ++i) text += "ds_write_b32 vt1, vt" + number(300 + i) + "\n";
  EXPECT_GE(CountLive("B0\n" + text), kChains);
  EXPECT_LE(CountLive("B0\n" + Scheduled(text, kStrategies[2])), 4u);
}

// The write of EXEC would have to be the mask's last reader, but the other one has to follow it.
TEST(Scheduler, KeepsTheOrderWhenLineagesLeadInACircle) {
  const std::string text =
      "b1 = v_cmp_u32.lt vt7, #1\n"
      "exec = s_mov_b64 b1\n"
      "vt2 = v_cndmask_b32 b1, #0, #1\n"
      "vt3 = v_not_b32 vt2\n"
      "vt4 = v_not_b32 vt3\n";
  EXPECT_EQ(Scheduled(text, kStrategies[2]), text);
}

// Three loads at once, of which five registers may wait.
TEST(Scheduler, GroupsLoadsAsTheClientSays) {
  std::string text;
  for (int i = 10; i < 17; ++i)
    text += "vt" + std::to_string(i) + " = flat_load_dword vt1:8\nvt" + std::to_string(10 + i) +
            " = v_not_b32 vt" + std::to_string(i) + "\n";
  // Turns each load into an L and each other line into a dot. Seven loads make groups of 3, 3 and
  // 1.
  std::istringstream lines(Scheduled(text, kStrategies[3]));
  std::string order;
  for (std::string line; std::getline(lines, line);) order += line.find("load") != line.npos ? 'L' : '.';
  EXPECT_EQ(order, "LLL...LLL...L.");
}

// Pixels that are killed load nothing.
TEST(Scheduler, KillsPixelsBeforeItLoads) {
  // The kill needs vt2 by way of b3, so that load stays above it. It doesn't need vt1, whose load
  // goes below.
  EXPECT_EQ(Scheduled("vt1 = flat_load_dword vt9:8\n"
                      "vt2 = flat_load_dword vt8:8\n"
                      "b3 = v_cmp_u32.lt vt2, #1\n"
                      "vmask0 = killz b3, vmask0\n"
                      "vt4 = v_not_b32 vt1\n",
                      kStrategies[1]),
            "vt2 = flat_load_dword vt8:8\n"
            "b3 = v_cmp_u32.lt vt2, #1\n"
            "vmask0 = killz b3, vmask0\n"
            "vt1 = flat_load_dword vt9:8\n"
            "vt4 = v_not_b32 vt1\n");
}

// Phis at a function's entry choose by the caller.
TEST(Scheduler, FollowsValuesIntoFunctions) {
  // vt2 has no reader but the phi in func1, which takes vt1 for the call in B0 and vt2 for the one
  // in B1.
  TestCompiler c;
  SCCFG* cfg = ParseIR(*c.get(), R"(
    main:
    B0 -> B1  calls func1
      vt1 = v_not_b32 vt9
      call
    B1 -> B2  calls func1
      vt2 = v_not_b32 vt1
      call
    B2
      vt3 = v_not_b32 vt1
    func1:
    B3
      vt4 = phi vt1, vt2
      vt5 = v_not_b32 vt4
      ret
  )");
  const std::string before = ToText(*cfg);
  ScheduleInstructionsPreRA(cfg);
  EXPECT_EQ(ToText(*cfg), before);
}

// What stands at the ends of a vertex shader is scheduled with its neighbours. Inputs and fences stay.
TEST(Scheduler, JoinsTheEndsOfVertexShaders) {
  TestCompiler c;
  _SC_PD_HWSHADER record = {};
  c->output = &record.head;
  c->shaderInfo = c->irArena.New<SCShaderInfoVS>(c.get());
  SCCFG* cfg = ParseIR(*c.get(), R"(
    B0 -> B1
      v0 = sys_input
      vt1 = v_not_b32 v0
    B1 -> B2
      vt2 = v_not_b32 vt1
    B2
      vt3 = v_not_b32 vt2
      fence
      pos0 = exp vt3, vt3, vt3, vt3
  )");
  ScheduleInstructionsPreRA(cfg);
  std::string counts;
  for (const SCBlock* block : cfg->blocks) counts += std::to_string(block->insts.TraverseAllToCount()) + " ";
  // The blocks start with 2, 1 and 3 instructions. B0 keeps its input, B1 collects the three
  // v_not_b32, and the fence and the export stay in B2.
  EXPECT_EQ(counts, "1 3 2 ") << ToText(*cfg);
  EXPECT_EQ("", VerifyCFG(*cfg) + VerifyValues(*cfg));
}

}  // namespace
