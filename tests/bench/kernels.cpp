// Tells how long kernels take to compile, in which pass, and with how much memory: those of the corpus, and
// kernels of several shapes that grow from 100 to 100,000 instructions. README.md has figures and notes.
//
//   build/bench-kernels [CHIP [SHAPE [INSTRUCTIONS]]]
//   build/bench-kernels CHIP FILE.hsail
//
// Or writes the report of what the corpus costs on the chips, which is checked in: a change of the compiler
// shows there.
//
//   build/bench-kernels --costs >tests/kernels/costs.txt
//
// Or shows what the shader compiler makes of the kernels in a file of HSAIL text: how many registers hold
// values at once after each step, and the IR after the one that is named.
//
//   build/bench-kernels --trace FILE CHIP [STEP]
#include <malloc.h>

#include <algorithm>
#include <chrono>
#include <climits>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <fstream>
#include <iterator>
#include <stdexcept>
#include <string>
#include <vector>

#include "bench/shapes.h"
#include "hsail_asm/parser.h"
#include "kcl_shader.h"
#include "kernels/compile.h"
#include "kernels/everyday.h"
#include "kernels/opencl_twins.h"
#include "sc/analysis/liveness.h"
#include "sc/brig/passes.h"
#include "sc/driver/pass_list.h"
#include "sc/emit/stage_info.h"
#include "sc/ir/cfg.h"
#include "sc/ir/print.h"
#include "sc/sc_test.h"
#include "wave.h"

using namespace sc;

namespace {

// Memory that the compiler holds.
size_t held = 0, mostHeld = 0;

// Counts what the heap really hands out, which may be more than was asked for. Release subtracts
// by the same measure, so the two balance.
void* Allocate(void*, uint32_t size) {
  void* memory = std::malloc(size);
  held += malloc_usable_size(memory);
  mostHeld = std::max(mostHeld, held);
  return memory;
}
int32_t Release(void*, void* memory) {
  // The size has to be read while the block is still allocated.
  held -= malloc_usable_size(memory);
  std::free(memory);
  return 0;
}

// How many registers a compile may use. The defaults are what the cost report calls all registers.
struct Limits {
  uint32_t vectors = 256;
  uint32_t scalars = 102;
};

struct Measurement {
  double milliseconds = 0;
  double coldMilliseconds = 0;  // when the system has to supply all memory first
  size_t memory = 0;            // the most at a time, in bytes
  _SC_PD_HWSHADER_CS record = {};
  uint32_t spills = 0, reloads = 0;                    // instructions, for one dword each
  std::vector<std::pair<std::string, double>> passes;  // milliseconds of each, in their order
};

// Splits the time since its construction into steps. It writes to a result that it doesn't own and
// that has to outlive it, and the total is the sum of the steps.
class Stopwatch {
 public:
  explicit Stopwatch(Measurement* result) : result_(result) {}
  void Stop(const char* pass) {
    const Clock::time_point now = Clock::now();
    const double passed = std::chrono::duration<double, std::milli>(now - start_).count();
    result_->passes.emplace_back(pass, passed);
    result_->milliseconds += passed;
    // Read again, not copied from `now`, so that the time for storing this step isn't charged to
    // the next.
    start_ = Clock::now();
  }

 private:
  using Clock = std::chrono::steady_clock;
  Measurement* result_;
  Clock::time_point start_ = Clock::now();
};

// Among the instructions from `firstId` on, which the register allocator has made.
void CountSpillCode(const SCCFG& cfg, int32_t firstId, Measurement* result) {
  for (const SCBlock* block : cfg.blocks)
    for (const SCInst* inst : block->insts) {
      // Numbers are given out in rising order, so anything below `firstId` was there before the
      // pass and may be the kernel's own memory access.
      if (inst->id < firstId) continue;
      // Spilled values go either to memory, by a buffer store, or into a lane of a vector
      // register, by v_writelane. The reloads below are the matching opposites.
      result->spills += inst->Is(op::buffer_store_dword, op::v_writelane_b32);
      result->reloads += inst->Is(op::buffer_load_dword, op::v_readlane_b32);
    }
}

// The same steps as in CompileBRIG. Behind each, `watch(name, compiler, firstId)` gets the graph, in which
// the step has made the instructions from `firstId` on.
template <class Watch>
void RunSteps(HSAIL_ASM::BrigContainer& program, uint32_t kernel, TargetChip chip, const Limits& limits,
              _SC_PD_HWSHADER_CS* record, Watch watch) {
  TestClient client;
  _SC_SC2CLIENT_INTERFACE interface = client.interface();
  // Routes the compiler's memory through the counters above, from which Compile takes the peak.
  interface.allocSysMem = Allocate;
  interface.freeSysMem = Release;
  SCClientCompileState clientState = {};
  clientState.wavefrontSize = 64;
  clientState.shaderEngines = 2;
  clientState.vectorRegisters = limits.vectors;
  clientState.scalarRegisters = limits.scalars;
  clientState.userDataScalarRegisters = 16;

  CompilerBase compiler(interface, chip);
  constexpr uint32_t kNoOptions[4] = {};
  compiler.options.SetOptFlagsWithDriver(kNoOptions, SCOPTMODE_BRIG);
  compiler.clientState = &clientState;
  // The results land in the caller's record, which is why they can still be read when the
  // compiler, a local object, is gone.
  compiler.output = &record->common.head;
  PassState state{&program, kernel};
  compiler.target = compiler.irArena.New<TargetInfo>(&compiler);
  TranslateBrig(compiler, state);
  compiler.passArena.ReleaseInternal();
  CreateShaderInfo(compiler, state);
  watch("translation", compiler, 0);
  for (const Pass& pass : GetPasses()) {
    // Has to be read before the pass runs: it is the number that the first new instruction will
    // get.
    const int32_t firstId = compiler.nextInstId;
    RunPass(pass, compiler, state);
    watch(pass.name, compiler, firstId);
  }
}

std::vector<HSAIL_ASM::DirectiveKernel> KernelsOf(HSAIL_ASM::BrigContainer& program) {
  std::vector<HSAIL_ASM::DirectiveKernel> kernels;
  // The conversion gives an empty handle for directives of another kind, and these are passed
  // over. Kernels keep the order of the program.
  for (const HSAIL_ASM::Directive directive : program.directives())
    if (const HSAIL_ASM::DirectiveKernel kernel = directive) kernels.push_back(kernel);
  return kernels;
}

Measurement Compile(HSAIL_ASM::BrigContainer& program, TargetChip chip, const Limits& limits) {
  // The counters are global, so each compile starts them afresh; otherwise the peak of an earlier
  // run would show.
  held = mostHeld = 0;
  Measurement result;
  Stopwatch watch(&result);
  // Measures the last kernel of the program, which therefore needs at least one. Earlier kernels
  // in the same file aren't compiled here.
  RunSteps(program, KernelsOf(program).back().brigOffset(), chip, limits, &result.record,
           [&](const char* step, const CompilerBase& compiler, int32_t firstId) {
             // The name has to match the one in the pass list. If the pass were renamed there,
             // both counts would stay 0 without any message.
             if (!std::strcmp(step, "register allocation")) CountSpillCode(*compiler.cfg, firstId, &result);
             watch.Stop(step);
           });
  result.memory = mostHeld;
  return result;
}

void Assemble(const std::string& text, HSAIL_ASM::BrigContainer* program) {
  std::string errors;
  if (!HSAIL_ASM::assemble(text, *program, &errors)) throw std::runtime_error(errors);
}

// The shortest of several runs, since others disturb. Those after the first find its memory in the heap.
Measurement Measure(const std::string& text, TargetChip chip, int runs, const Limits& limits = {}) {
  HSAIL_ASM::BrigContainer program;
  Assemble(text, &program);
  // Gives free heap memory back to the system, so that the first run has to fetch it again and
  // yields the cold time.
  malloc_trim(0);
  Measurement best = Compile(program, chip, limits);
  const double first = best.milliseconds;
  while (--runs > 0)
    if (Measurement next = Compile(program, chip, limits); next.milliseconds < best.milliseconds) best = next;
  // Set last, because a faster run replaces the whole measurement, this field included. With a
  // single run both times are equal.
  best.coldMilliseconds = first;
  return best;
}

// The length includes the header of the object, which is no code.
uint32_t CodeBytes(const Measurement& measurement) {
  const _SC_PD_HWSHADER& shader = measurement.record.common;
  return shader.codeLenInByte - shader.objectHeaderByteSize;
}

void Print(const std::string& name, const Measurement& measurement) {
  std::printf("%-16s %10.2f %10.2f %10.2f %10u  ", name.c_str(), measurement.milliseconds,
              measurement.coldMilliseconds, static_cast<double>(measurement.memory) / 1e6,
              CodeBytes(measurement));
  // A sorted copy, so the measurement keeps its passes in the order in which they ran.
  auto passes = measurement.passes;
  std::stable_sort(passes.begin(), passes.end(),
                   [](const auto& a, const auto& b) { return a.second > b.second; });
  // Relies on there being at least three steps.
  for (size_t i = 0; i < 3; ++i)
    std::printf("  %s %.0f%%", passes[i].first.c_str(), 100 * passes[i].second / measurement.milliseconds);
  std::printf("\n");
  std::fflush(stdout);
}

// By all waves of the kernel's launch.
uint64_t Executed(const CorpusKernel& kernel, TargetChip chip, const Limits& limits) {
  uint64_t executed = 0;
  // The kernel is compiled a second time, by the helper that yields an object to run, with the
  // same limits as the measured compile, so that the count belongs to the same row.
  const CompiledKernel compiled = CompileKernel(kernel.Text(), chip, {{}, limits.vectors, limits.scalars});
  const std::string faults = RunKernel(compiled.object, chip, kernel.launch(), &executed);
  // Faults come back as text, and an empty one means that the run went well. A fault ends the
  // whole report, so no count of a faulty run gets into it.
  if (!faults.empty()) throw std::runtime_error(kernel.name + (": " + faults));
  return executed;
}

// `limitsOf(kernel)` tells the registers that a kernel may use.
template <class LimitsOf>
void PrintCostTable(const char* title, LimitsOf limitsOf) {
  // The order has to follow the chips' numbers from SCCHIP_VESSA on, since the loop below uses one
  // index for both: 1 is Sabrel in this list and SCCHIP_VESSA + 1 as the target.
  constexpr const char* kChips[] = {"Vessa", "Sabrel", "Brimmel"};
  std::printf("%s\n\n%-16s %-8s", title, "kernel", "chip");
  for (const char* column : {"vgprs", "sgprs", "scratch", "spills", "reloads", "insts", "bytes", "executed"})
    std::printf(" %8s", column);
  std::printf("\n");
  for (const CorpusKernel& kernel : kCorpus)
    for (int chip = 0; chip < 3; ++chip) {
      const auto target = static_cast<TargetChip>(SCCHIP_VESSA + chip);
      // One run is enough, because the table shows no times.
      const Measurement costs = Measure(kernel.Text(), target, 1, limitsOf(kernel));
      const _SC_PD_HWSHADER& shader = costs.record.common;
      std::printf("%-16s %-8s %8u %8u %8u %8u %8u %8u %8u %8lu\n", kernel.name, kChips[chip], shader.NumVgprs,
                  shader.NumSgprs, 4 * shader.ScratchSize, costs.spills, costs.reloads,
                  shader.head.statistics.instructions, CodeBytes(costs),
                  Executed(kernel, target, limitsOf(kernel)));
    }
}

void PrintTwins() {
  std::printf("From OpenCL C, beside HSAIL that was written by hand\n\n%-16s %-8s %-8s", "kernel", "chip",
              "from");
  for (const char* column : {"vgprs", "scratch", "executed"}) std::printf(" %8s", column);
  std::printf("\n");
  // Rows are nested by chip and then by language, so the two versions of a kernel stand directly
  // below each other for the same chip.
  for (const CorpusKernel& kernel : KernelsWithTwins())
    for (const wave::Chip chip : {wave::Chip::Vessa, wave::Chip::Sabrel, wave::Chip::Brimmel})
      for (const wave::Language language : {wave::Language::Hsail, wave::Language::OpenCl}) {
        const RunCosts costs = CostsOf(kernel, language, chip);
        std::printf("%-16s %-8s %-8s %8u %8u %8lu\n", kernel.name, nameOf(chip),
                    language == wave::Language::Hsail ? "HSAIL" : "OpenCL", costs.vectorRegisters,
                    costs.scratchBytes, costs.executed);
      }
}

void PrintEverydayKernels() {
  std::printf("\nFor each unit of work, beside what a careful hand needs\n\n%-16s %-16s %8s %8s %8s\n",
              "kernel", "unit", "hand", "Vessa", "Sabrel");
  // One executable per chip holds the everyday kernels, so they are compiled once and then run one
  // after the other.
  wave::Executable vessa = compileEverydayKernels(wave::Chip::Vessa);
  wave::Executable sabrel = compileEverydayKernels(wave::Chip::Sabrel);
  for (const EverydayKernel& kernel : kEverydayKernels)
    std::printf("%-16s %-16s %8.0f %8.1f %8.1f\n", kernel.name, kernel.unit, kernel.hand,
                costOf(kernel, vessa), costOf(kernel, sabrel));
}

void PrintCosts() {
  PrintTwins();
  PrintEverydayKernels();
  PrintCostTable("\nWith all registers", [](const CorpusKernel&) { return Limits{}; });
  PrintCostTable("\nWith few vector registers (fewVectors in corpus.h)", [](const CorpusKernel& kernel) {
    // The other kind of register keeps its default, so the table shows the effect of one shortage
    // at a time.
    return Limits{kernel.fewVectors, Limits{}.scalars};
  });
  PrintCostTable("\nWith few scalar registers (fewScalars in corpus.h)", [](const CorpusKernel& kernel) {
    return Limits{Limits{}.vectors, kernel.fewScalars};
  });
}

// ---- one kernel, step by step ----

void PrintPressure(const char* step, SCCFG* cfg) {
  Arena arena(cfg->compiler);
  Vector<Pressure> blocks(&arena);
  ComputeBlockPressureForCFG(cfg, &blocks, true);
  // The maxima are taken separately, so the two figures may come from different blocks.
  uint32_t vectors = 0, scalars = 0;
  for (const Pressure& block : blocks) {
    vectors = std::max(vectors, block.vectors);
    scalars = std::max(scalars, block.scalars);
  }
  uint32_t instructions = 0;
  for (const SCBlock* block : cfg->blocks)
    for ([[maybe_unused]] const SCInst* inst : block->insts) ++instructions;
  std::printf("%-24s %8u %8u %8u\n", step, vectors, scalars, instructions);
}

std::string TextOf(const std::string& file) {
  std::ifstream in(file);
  if (!in) throw std::runtime_error("can't read " + file);
  return {std::istreambuf_iterator<char>(in), {}};
}

// Goes through every kernel in the file, printing one row of pressure after each step and then the
// IR after the step named `shown`.
void Trace(const char* file, TargetChip chip, const std::string& shown) {
  HSAIL_ASM::BrigContainer program;
  Assemble(TextOf(file), &program);
  for (const HSAIL_ASM::DirectiveKernel kernel : KernelsOf(program)) {
    std::printf("%-24s %8s %8s %8s\n", std::string(kernel.name()).c_str(), "vgprs", "sgprs", "insts");
    _SC_PD_HWSHADER_CS record = {};
    std::string text;
    // The IR is turned into text inside the callback, because later passes change the graph and
    // the compiler is gone when RunSteps returns.
    RunSteps(program, kernel.brigOffset(), chip, {}, &record,
             [&](const char* step, const CompilerBase& compiler, int32_t) {
               PrintPressure(step, compiler.cfg);
               if (step == shown) text = ToText(*compiler.cfg);
             });
    // An empty name asks for the table alone, so having no text is an error only if a step was
    // named.
    if (text.empty() && !shown.empty()) throw std::runtime_error("there is no step " + shown);
    std::printf("\n%s", text.c_str());
  }
}

void PrintGrowth(const KernelShape& shape, TargetChip chip, uint32_t longest) {
  // Lengths grow tenfold from 100: a `longest` of 50,000 gives 100, 1,000 and 10,000, and one
  // below 100 gives no row. The longest kernels get one run fewer, to save time.
  for (uint32_t length = 100; length <= longest; length *= 10)
    Print(shape.name + (" " + std::to_string(length)),
          Measure(shape.text(length), chip, length <= 10000 ? 3 : 2));
}

}  // namespace

// The body of main is itself a try block, so a bad chip name, an unreadable file or a faulty
// kernel ends in one message and status 1.
int main(int argc, char** argv) try {
  if (argc > 1 && !std::strcmp(argv[1], "--costs")) return PrintCosts(), 0;
  const bool traces = argc > 2 && !std::strcmp(argv[1], "--trace");
  // With --trace the chip comes third, behind the file, and otherwise first. If it is left out,
  // Sabrel is taken in both forms.
  const char* chipName = argc > (traces ? 3 : 1) ? argv[traces ? 3 : 1] : "Sabrel";
  const auto chip = wave::findChip(chipName);
  if (!chip) throw std::runtime_error(std::string("there is no chip ") + chipName);
  // Relies on both enumerations listing the chips in the same order, with Vessa first.
  const auto target = static_cast<TargetChip>(SCCHIP_VESSA + static_cast<int>(*chip));
  if (traces) return Trace(argv[2], target, argc > 4 ? argv[4] : ""), 0;
  // Left to itself, the heap keeps freed memory in some runs and returns it in others.
  mallopt(M_TRIM_THRESHOLD, INT_MAX);
  // Keeps large blocks in the heap as well; as mappings of their own they would go back to the
  // system when freed, and later runs would pay for them again.
  mallopt(M_MMAP_MAX, 0);
  std::printf("%-16s %10s %10s %10s %10s    %s\n", "kernel", "ms", "cold ms", "MB", "code bytes",
              "slowest passes");
  // Without a second argument the whole corpus is measured, and then every shape. A second
  // argument with ".hsail" in it is a file, which is measured once and ends the program; otherwise
  // it names the one shape to run.
  if (argc <= 2)
    for (const CorpusKernel& kernel : kCorpus) Print(kernel.name, Measure(kernel.Text(), target, 10));
  else if (const std::string file = argv[2]; file.find(".hsail") != std::string::npos)
    return Print(file, Measure(TextOf(file), target, 1)), 0;
  for (const KernelShape& shape : kKernelShapes)
    if (argc <= 2 || !std::strcmp(argv[2], shape.name))
      PrintGrowth(shape, target, argc > 3 ? std::atoi(argv[3]) : 100000);
} catch (const std::exception& error) {
  std::fprintf(stderr, "%s\n", error.what());
  return 1;
}
