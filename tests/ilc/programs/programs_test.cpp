// The programs in this folder, compiled and run as a graphics driver does it: they have to compute what the
// host does, on each chip and for every way in which drivers hand over buffers.
#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <cstring>
#include <fstream>
#include <iterator>
#include <map>
#include <numeric>

#include "../groups/pack.h"
#include "../il2ir/run.h"
#include "../listing.h"
#include "../regalloc/compile.h"
#include "../steps.h"
#include "ilc/compiler.h"
#include "source_path.h"
#include "wave/runtime_older_shader.h"
#include "wave/runtime_shader.h"

namespace ilc {
namespace {

using Words = std::vector<uint32_t>;

// One launch: what lies in the buffers before it and behind it.
struct Launch {
  std::vector<uint32_t> items;
  std::map<uint32_t, Words> constants;
  // expected also lists buffers that are only read, so a stray write into them is found. It names
  // no buffer that uavs lacks, and gives each the same length.
  std::map<uint32_t, Words> uavs, expected;
};

uint32_t BitsOf(float number) {
  uint32_t bits;
  std::memcpy(&bits, &number, sizeof bits);
  return bits;
}
// The low word goes first: 1.0 adds 0, then 0x3FF00000.
void Append(Words& words, double number) {
  uint64_t bits;
  std::memcpy(&bits, &number, sizeof bits);
  words.push_back(static_cast<uint32_t>(bits));
  words.push_back(static_cast<uint32_t>(bits >> 32));
}

// Starts from the same state in each call, so results are repeatable and a short noise is the
// beginning of a longer one.
Words Noise(uint32_t count) {
  Words words(count);
  uint32_t state = 1;
  for (uint32_t& word : words) word = state = state * 1664525 + 1013904223;
  return words;
}

// ---- the programs ----

Launch MatrixProduct() {
  constexpr uint32_t kSize = 48;
  Launch launch{{kSize, kSize}, {{0, {kSize, 0, 0, 0}}}, {}, {}};
  Words a, b, c;
  // One random word serves both matrices: its top four bits make 0 to 15 for a, the next four make
  // -8 to 7 for b. A product is at most 120 in size and a sum of 48 at most 5760. Floats hold
  // these exactly, so neither the order of the additions nor fusing them can change a result.
  for (const uint32_t word : Noise(kSize * kSize)) {
    a.push_back(BitsOf(static_cast<float>(word >> 28)));
    b.push_back(BitsOf(static_cast<float>(word >> 24 & 15) - 8));
  }
  for (uint32_t row = 0; row < kSize; ++row)
    for (uint32_t column = 0; column < kSize; ++column) {
      float sum = 0;
      for (uint32_t k = 0; k < kSize; ++k) {
        float x, y;
        std::memcpy(&x, &a[row * kSize + k], sizeof x);
        std::memcpy(&y, &b[k * kSize + column], sizeof y);
        sum += x * y;
      }
      c.push_back(BitsOf(sum));
    }
  launch.uavs = {{0, a}, {1, b}, {2, Words(kSize * kSize)}};
  launch.expected = {{0, a}, {1, b}, {2, c}};
  return launch;
}

Launch Hashes() {
  constexpr uint32_t kStrings = 128;
  // For 1 to 31 bits only: with 0, the right shift would be by 32, which is undefined.
  const auto rotate = [](uint32_t word, int bits) { return word << bits | word >> (32 - bits); };
  Words starts = {0}, hashes;
  // String i lies from starts[i] up to starts[i + 1], so there is one start more than there are
  // strings. Their lengths go 0, 7, 3, 10, 6 and so on, below 11 words. Strings 0 and 11 are empty
  // ones, which skip the loop below and only get the last mixing.
  for (uint32_t i = 0; i < kStrings; ++i) starts.push_back(starts.back() + i * 7 % 11);
  const Words text = Noise(starts.back());
  for (uint32_t i = 0; i < kStrings; ++i) {
    uint32_t hash = 0x9747B28C;
    for (uint32_t at = starts[i]; at < starts[i + 1]; ++at) {
      hash ^= rotate(text[at] * 0xCC9E2D51, 15) * 0x1B873593;
      hash = rotate(hash, 13) * 5 + 0xE6546B64;
    }
    hash ^= 4 * (starts[i + 1] - starts[i]);
    hash = (hash ^ hash >> 16) * 0x85EBCA6B;
    hash = (hash ^ hash >> 13) * 0xC2B2AE35;
    hashes.push_back(hash ^ hash >> 16);
  }
  return {
      {kStrings}, {}, {{0, starts}, {1, text}, {2, Words(kStrings)}}, {{0, starts}, {1, text}, {2, hashes}}};
}

Launch InsertionSort() {
  constexpr uint32_t kItems = 64, kNumbers = 16;
  Words numbers = Noise(kItems * kNumbers);
  const Words before = numbers;
  // Sorted as signed numbers, so words with the top bit set come first.
  for (auto at = numbers.begin(); at != numbers.end(); at += kNumbers)
    std::sort(at, at + kNumbers,
              [](uint32_t a, uint32_t b) { return static_cast<int>(a) < static_cast<int>(b); });
  return {{kItems}, {}, {{0, before}}, {{0, numbers}}};
}

Launch Histogram() {
  constexpr uint32_t kWords = 1024;
  const Words text = Noise(kWords);
  // Counts start at 3 rather than 0, so a program that clears or overwrites them instead of adding
  // gives wrong totals.
  Words counts(256, 3);
  const Words before = counts;
  for (const uint32_t word : text)
    for (int shift = 0; shift < 32; shift += 8) ++counts[word >> shift & 255];
  return {{kWords}, {}, {{0, text}, {1, before}}, {{0, text}, {1, counts}}};
}

Launch Machine() {
  // An instruction is four words: the operation, the register that it changes or tests, a second
  // register, and a number or the index of the instruction to jump to. Register 0 starts as the
  // item's number. Stop is 0, so the zeros that fill up the constants are Stops too.
  enum : uint32_t { Stop, Set, Subtract, AddNumber, Add, Multiply, JumpIfNot0, Xor };
  // The item's number steps of x = x * 3 + 7, or 50 for the first one, and then another number is mixed in.
  const Words program = {
      JumpIfNot0, 0, 0, 2, Set,        0, 0, 50, Set, 2, 0, 3,      Multiply, 1, 2, 0, AddNumber, 1, 0, 7,
      Subtract,   0, 0, 1, JumpIfNot0, 0, 0, 3,  Set, 3, 0, 0x5A5A, Xor,      1, 3, 0, Stop,      0, 0, 0,
  };
  Words constants = program, results;
  constants.resize(64);
  for (uint32_t item = 0; item < 64; ++item) {
    uint32_t x = 0;
    // A program that takes too many steps is stopped.
    uint32_t steps = item ? 2 : 3;
    bool ends = false;
    // Steps are counted one by one, since the limit can fall inside a round of four. Before its
    // 50th round, item 0 has used 3 + 49 * 4 = 199 steps and is stopped after the multiplication.
    // Items from 50 on have used 198 by then and are stopped after the addition.
    for (uint32_t left = item ? item : 50; steps < 200;) {
      x *= 3;
      if (++steps == 200) break;
      x += 7;
      if (++steps == 200) break;
      --left;
      if (++steps == 200) break;
      ++steps;
      if (left == 0) {
        // The Set and the Xor behind the loop have to fit as well. For item 49 they just do: 2 +
        // 49 * 4 + 2 = 200.
        ends = steps + 2 <= 200;
        break;
      }
    }
    // A stopped item leaves x as it stood. Item 1 ends with 7 ^ 0x5A5A = 0x5A5D.
    results.push_back(ends ? x ^ 0x5A5A : x);
  }
  return {{64}, {{0, constants}}, {{0, Words(64)}}, {{0, results}}};
}

Launch Mandelbrot() {
  constexpr uint32_t kColumns = 32, kRows = 24;
  constexpr double kLeft = -2.25, kTop = -1.5, kStep = 0.125;
  Words constants, counts;
  for (const double number : {kLeft, kTop, kStep, 0.0}) Append(constants, number);
  for (uint32_t row = 0; row < kRows; ++row)
    for (uint32_t column = 0; column < kColumns; ++column) {
      const double re = kLeft + column * kStep, im = kTop + row * kStep;
      uint32_t steps = 0;
      // A point that stays within radius 2 counts to 50, as 0, 0 does in row 12 and column 18. The
      // first corner, at -2.25, -1.5, is outside after one step and counts 1.
      for (double x = 0, y = 0; steps < 50 && x * x + y * y <= 4; ++steps) {
        const double next = x * x - y * y + re;
        // This needs the old x, so the new one waits in next. x * y is rounded before it goes in
        // and doubling is exact, so fusing gives the same as a separate multiplication and
        // addition.
        y = std::fma(x * y, 2, im);
        x = next;
      }
      counts.push_back(steps);
    }
  return {{kColumns, kRows}, {{0, constants}}, {{0, Words(kColumns * kRows)}}, {{0, counts}}};
}

Launch PrefixSum() {
  const Words numbers = Noise(384);
  Words sums = numbers;
  // Sums start anew every 128 numbers, so the 384 make three separate runs.
  for (auto group = sums.begin(); group != sums.end(); group += 128)
    std::partial_sum(group, group + 128, group);
  return {{384}, {}, {{0, numbers}}, {{0, sums}}};
}

struct Program {
  // Names both the .kivil file and the test, so it may hold only letters, digits and underscores.
  const char* name;
  Launch (*launch)();
};
constexpr Program kPrograms[] = {
    {"matrix_product", MatrixProduct}, {"hashes", Hashes},   {"insertion_sort", InsertionSort},
    {"histogram", Histogram},          {"machine", Machine}, {"mandelbrot", Mandelbrot},
    {"prefix_sum", PrefixSum},
};

std::string ReadProgram(const std::string& name) {
  std::ifstream in(sourcePath("tests/ilc/programs/") + name + ".kivil");
  // A file that can't be opened gives an empty text, with no error here.
  return {std::istreambuf_iterator<char>(in), {}};
}

// ---- their runs ----

class KivilFiles : public testing::TestWithParam<Program> {
 protected:
  KivilFiles() : text_(ReadProgram(GetParam().name)) {}

  // Works on copies of the launch's buffers, which the shader is bound to and which are then
  // compared with the host's results. A failure leaves only this method, so the tests go on with
  // their next client.
  void Run(const wave::ShaderClient& client) {
    const Launch launch = GetParam().launch();
    std::map<uint32_t, Words> uavs = launch.uavs, constants = launch.constants;
    try {
      wave::Shader shader(text_, client);
      for (auto& [number, words] : uavs) shader.bind(IMM_UAV, number, words.data(), 4 * words.size());
      for (auto& [number, words] : constants)
        shader.bind(IMM_CONST_BUFFER, number, words.data(), 4 * words.size());
      shader.run(launch.items);
    } catch (const std::exception& problem) {
      FAIL() << problem.what();
    }
    for (const auto& [number, words] : launch.expected)
      for (size_t i = 0; i < words.size(); ++i)
        ASSERT_EQ(uavs[number][i], words[i]) << "word " << i << " of UAV " << number;
  }

  const std::string text_;
};
INSTANTIATE_TEST_SUITE_P(Kivil, KivilFiles, testing::ValuesIn(kPrograms),
                         [](const auto& info) { return info.param.name; });

TEST_P(KivilFiles, ComputeRightOnEachChip) {
  for (const wave::Chip chip : {wave::Chip::Vessa, wave::Chip::Sabrel, wave::Chip::Brimmel}) {
    SCOPED_TRACE(nameOf(chip));
    Run({chip});
  }
}

TEST_P(KivilFiles, ComputeRightForEveryDriver) {
  using wave::Chip;
  constexpr uint32_t kUsual = SCLAUNCH_IMMEDIATES | SCLAUNCH_TABLES;
  // Values go by position, so a row that changes a late field has to spell out those before it:
  // "few vector registers" gives 16, 0, 0 to reach the 24 that stands where others have 256.
  const struct {
    const char* what;
    wave::ShaderClient client;
  } kClients[] = {
      {"only tables", {Chip::Sabrel, SCLAUNCH_TABLES}},
      {"split tables", {Chip::Sabrel, SCLAUNCH_TABLES, 16, 16, 4}},
      {"indirect tables", {Chip::Sabrel, SCLAUNCH_TABLES | SCLAUNCH_INDIRECT_UAVS}},
      {"a table behind few registers", {Chip::Sabrel, SCLAUNCH_TABLES | SCLAUNCH_IMMEDIATES_EXT, 4}},
      {"all behind one pointer", {Chip::Sabrel, SCLAUNCH_TABLES_EXT, 4}},
      {"few vector registers", {Chip::Sabrel, kUsual, 16, 0, 0, 24}},
      {"no optimisation", {Chip::Vessa, kUsual, 16, 0, 0, 256, {SCOption_C0}}},
      {"some optimisation", {Chip::Vessa, kUsual, 16, 0, 0, 256, {SCOption_C1}}},
      {"calls stay calls", {Chip::Vessa, kUsual, 16, 0, 0, 256, {SCOption_KEEP_CALLS}}},
      {"places of the driver's own",
       {Chip::Sabrel,
        SCLAUNCH_CLIENT_PLACES,
        16,
        0,
        0,
        256,
        {},
        {{PTR_UAV_TABLE, 0, 6, 2},
         {PTR_CONST_BUFFER_TABLE, 0, 2, 2},
         {PTR_INTERNAL_GLOBAL_TABLE, 0, 10, 2}}}},
  };
  for (const auto& c : kClients) {
    SCOPED_TRACE(c.what);
    Run(c.client);
  }
}

// On the chips that issue groups, with many registers and with so few that loops spill.
TEST_P(KivilFiles, ComputeRightInGroups) {
  const Launch launch = GetParam().launch();
  const auto setUp = [&launch](Interp& interp) {
    for (const auto& [number, words] : launch.uavs) interp.uavs[static_cast<int>(number)] = Bytes(words);
    for (const auto& [number, words] : launch.constants)
      interp.constants[static_cast<int>(number)] = Bytes(words);
  };
  for (const int32_t registers : {124, 6}) {
    SCOPED_TRACE(registers);
    // Made anew for each limit, since compiling changes the graph.
    KivilProgram program(text_, sc::SCCHIP_LARROW);
    SetOptions(program.graph);
    const int32_t* size = program.graph->compute.groupSize;
    // The interpreter wants groups where a launch counts items: 64 items in groups of 16 would be
    // 4. The division rounds down, so items have to be a multiple of the group's size, or the rest
    // wouldn't run. A size of 0 is taken as 1.
    const auto count = [&](size_t dim) {
      return dim < launch.items.size() ? static_cast<int>(launch.items[dim]) / std::max(1, size[dim]) : 1;
    };
    const Interp::Dim groups = {count(0), count(1), 1};
    CompileForGroups(program, {registers, 0}, Groups::Scheduled, [](const char*, bool) {});
    // A fatal failure in a helper returns only from the helper. Without this line, a graph that
    // failed to compile would be run.
    if (HasFatalFailure()) return;
    Interp interp(program.graph.get());
    interp.isScheduled = true;
    setUp(interp);
    interp.Run(groups);
    for (const auto& [number, words] : launch.expected)
      EXPECT_TRUE(Numbers<uint32_t>(interp.uavs[static_cast<int>(number)]) == words) << "UAV " << number;
  }
}

// Their code as a driver gets it, on the executor.
TEST_P(KivilFiles, ComputeRightOnOlderChips) {
  const Launch launch = GetParam().launch();
  const wave::OlderShaderClient kClients[] = {
      {sc::SCCHIP_LARROW},
      {sc::SCCHIP_ZINDAR},
      {sc::SCCHIP_LARROW, 256, 3},
      {sc::SCCHIP_ZINDAR, 256, 3},
      {sc::SCCHIP_LARROW, 256, 512, {SCOption_KEEP_CALLS}},
      {sc::SCCHIP_ZINDAR, 256, 3, {SCOption_KEEP_CALLS}},
      {sc::SCCHIP_DRALL},
      {sc::SCCHIP_TARSK},
      {sc::SCCHIP_DRALL, 12, 3},
      {sc::SCCHIP_TARSK, 12, 3},
  };
  // matrix_product, hashes and histogram bind two or three UAVs, so chips before SCGEN_MARB skip
  // them. The search for lds covers the whole text, comments included.
  const bool hasOneMemory = launch.uavs.size() == 1 && text_.find("lds") == std::string::npos;
  for (const wave::OlderShaderClient& client : kClients) {
    if (sc::FactsOf(client.chip).generation < sc::SCGEN_MARB && !hasOneMemory) continue;
    SCOPED_TRACE(sc::FactsOf(client.chip).name);
    SCOPED_TRACE(client.stackEntries);
    std::map<uint32_t, Words> uavs = launch.uavs, constants = launch.constants;
    try {
      wave::OlderShader shader(text_, client);
      EXPECT_EQ(ErrorsIn(shader.disassembly()), "") << shader.disassembly();
      for (auto& [number, words] : uavs) shader.bind(IMM_UAV, number, words.data(), 4 * words.size());
      for (auto& [number, words] : constants)
        shader.bind(IMM_CONST_BUFFER, number, words.data(), 4 * words.size());
      shader.run(launch.items);
    } catch (const std::exception& problem) {
      // Unlike in KivilFiles::Run, this leaves the test itself, so the clients that follow aren't
      // tried.
      FAIL() << problem.what();
    }
    for (const auto& [number, words] : launch.expected)
      EXPECT_TRUE(uavs[number] == words) << "UAV " << number;
  }
}

// Compiles a program for so many registers, in as many attempts as it takes. Null: the chip can't do it.
std::unique_ptr<KivilProgram> CompileInAttempts(const std::string& text, sc::TargetChip chip,
                                                int32_t registers, int* attempts) {
  std::unique_ptr<KivilProgram> program;
  sc::Options options;
  options.InitTargetOptFlags(chip);
  RetryManager retry(options, true);
  for (*attempts = 1;; ++*attempts) {
    // Each attempt parses the text again, since a failed one may leave its graph half changed.
    program = std::make_unique<KivilProgram>(text, chip);
    // Unlike the null further down, this one is no test failure: the table just gets no row.
    if (program->error != 0) return nullptr;
    SetOptions(program->graph);
    CFG* cfg = program->graph.get();
    retry.Restrict(cfg->compiler->options);
    try {
      RunOptimiser(cfg);
      if (cfg->compiler->OptFlagIsOn(sc::SCFLAG_TRANSFORM_SCRATCH)) PutArraysInRegisters(cfg, registers);
      // Arrays take their registers out of the limit: if they use 3 of 8, scheduling and
      // allocation get 5.
      const RegisterFile file = {registers - cfg->arrayRegisters, 0};
      // The plus turns each lambda into a plain function pointer, as a braced list needs a single
      // type and each lambda has its own. The order matters: scheduling still works on SSA form,
      // and registers are allocated once it is left.
      for (const auto& step : {+[](CFG*cfg, const RegisterFile&file) { ScheduleInstructions(cfg, file); },
                               +[](CFG*cfg, const RegisterFile&) { LeaveSSA(cfg); },
                               +[](CFG*cfg, const RegisterFile&file) { AllocateRegisters(cfg, file); },
                               +[](CFG*cfg, const RegisterFile&) { MarkClauses(cfg); }}) {
        step(cfg, file);
        cfg->compiler->passArena.ReleaseInternal();
      }
      return program;
    } catch (const sc::CompileError& failure) {
      // Goes round again only if the manager decides so for this error; otherwise the test fails,
      // but the table goes on.
      if (retry.DecideOnRetry(failure.code)) continue;
      ADD_FAILURE() << "error " << failure.code;
      return nullptr;
    }
  }
}

// What the chips issue for a program, as costs.txt has it. A change that is meant to cost less refreshes the
// file with the table that the test prints.
std::string CostsInGroups(const char* name, const std::string& text, sc::TargetChip chip, int32_t registers) {
  int attempts = 0;
  const std::unique_ptr<KivilProgram> program = CompileInAttempts(text, chip, registers, &attempts);
  if (!program) return "";  // it wants what the chip hasn't
  int groups = 0, words = 0, clauses = 0, moves = 0, spills = 0, highest = 0;
  for (const Block* block : program->graph->blocks) {
    Clause clause(program->graph.get());
    for (Group group = FirstGroup(block); group; group = group.Next()) {
      for (const IRInst* inst : group) {
        moves += inst->Is(Attr::Move);
        spills += inst->op() == IrScratchLoad || inst->op() == IrScratchStore;
        // Numbers from registers - arrayRegisters on belong to arrays. They are left out here and
        // added as a whole when the row is printed, so arrays count in full however few of their
        // elements are used.
        const bool isOrdinary = inst->destNumber < registers - program->graph->arrayRegisters;
        if (IsInRegister(inst) && isOrdinary) highest = std::max(highest, inst->destNumber + 1);
      }
      groups += KindOf(group) != ClauseKind::None;
      if (clause.Add(group) && group.Next()) continue;
      ++clauses;
      words += clause.kind() == ClauseKind::Alu ? clause.words() : 0;
      clause = Clause(program->graph.get());
      clause.Add(group);
    }
  }
  // The widths match the heading in the test below and have to change with it. They add up to 91
  // characters.
  char line[160];
  std::snprintf(line, sizeof line, "%-16s%-7s%7d%8d%7d%9d%7d%11d%9d%10d\n", name, sc::FactsOf(chip).name,
                registers, groups, words, clauses, moves, highest + program->graph->arrayRegisters, spills,
                attempts);
  return line;
}

TEST(KivilPrograms, CostInGroupsWhatTheTableSays) {
  std::string table =
      "program         chip     limit  groups  words  clauses  moves  registers  scratch  attempts\n";
  for (const Program& program : kPrograms)
    for (const sc::TargetChip chip :
         {sc::SCCHIP_DRALL, sc::SCCHIP_TARSK, sc::SCCHIP_LARROW, sc::SCCHIP_ZINDAR})
      for (const int32_t registers : {124, 8})
        table += CostsInGroups(program.name, ReadProgram(program.name), chip, registers);
  std::ifstream file(sourcePath("tests/ilc/programs/costs.txt"));
  const std::string expected(std::istreambuf_iterator<char>(file), {});
  EXPECT_EQ(table, expected) << table;
}

// No executor runs Quor's code, but the library can list it.
TEST_P(KivilFiles, CompileForQuor) {
  wave::ShaderClient client;
  client.instructionSet = E_SC_INSTRUCTION_SET_QUOR;
  const std::string code = wave::Shader(text_, client).disassembly();
  // An empty listing would pass the search for errors, so the end of a program has to be there.
  EXPECT_NE(code.find("s_endpgm"), std::string::npos) << code;
  // Without its first letter, the word is found both as Error and as error.
  EXPECT_EQ(code.find("rror"), std::string::npos) << code;
}

}  // namespace
}  // namespace ilc
