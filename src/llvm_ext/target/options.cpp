// The target's options, which "-Wb," words set. They belong to the process, so a compile works with a copy.
#include <atomic>
#include <cstdio>
#include <cstdlib>

#include "llvm/Support/CommandLine.h"
#include "llvm_ext/target/codegen.h"

namespace llvm::HSAIL {
namespace {

bool isSetToOne(const char* variable) {
  const char* value = std::getenv(variable);
  return value && StringRef(value) == "1";
}

template <class T>
struct Option : cl::opt<T> {
  Option(const char* name, const T& initial, const char* description)
      : cl::opt<T>(StringRef(name), cl::init(initial), cl::desc(description), cl::Hidden) {}
};

const Settings defaults;

Option<bool> EnableExperimental("enable-experimental", isSetToOne("HSA_ENABLE_EXPERIMENTAL_FEATURES"),
                                "Enable experimental features");
cl::opt<OptimizeForTargetArch> HsailOptimizeFor(
    "hsail-optimize-for", cl::init(defaults.optimizeFor), cl::Hidden,
    cl::desc("Tune backend optimizations for specific target architecture"),
    cl::values(clEnumValN(OptimizeForTargetArch::GENERIC, "GENERIC", "No target specific flavor"),
               clEnumValN(OptimizeForTargetArch::PD, "PD", "Oxbow family")));
Option<bool> EnableQRNMinMax("hsail-enable-qrnminmax", defaults.qrnMinMax,
                             "Enable QRN min/max ops in tablegen");

Option<bool> DisableBranchAnalysis("disable-branch-analysis", false, "Disable branch analysis");
Option<bool> DisableReversion("disable-branch-cond-reversion", false, "Disable branch condition reversion");
Option<int> PressureLimit32("hsail-reg32-pressure-limit", defaults.pressureLimit32,
                            "Register pressure limit for 32 bit HSAIL registers");
Option<int> PressureLimit64("hsail-reg64-pressure-limit", defaults.pressureLimit64,
                            "Register pressure limit for 64 bit HSAIL registers");

Option<bool> DisableCFGOpts("disable-hsail-cfg-opts", false, "Disable hsail control flow optimizations");
Option<bool> DisableLoopConditions("disable-loop-cond-simpl", false, "Disable loop condition simplification");
Option<bool> DisableExitUnification("disable-loop-exit-unify", false, "Disable loop exit unification");
Option<unsigned> MaxExits("hsail-max-loop-exits-to-unify", defaults.maxLoopExitsToUnify,
                          "Maximum number of exits to unify");

Option<bool> EnableUniformOps("hsail-enable-uniform-ops", defaults.uniformOperations,
                              "Enable width modifier for uniform operation");
Option<bool> EnableUniformNonConst("hsail-enable-uniform-nonconst", defaults.uniformNonConstant,
                                   "Enable width modifier for uniform loads with non-constant address base");
Option<bool> EnableDSE("hsail-enable-dse", defaults.deadStoreElimination,
                       "Enable dead store elimination in HSAIL machine code");
Option<bool> EnableVectorAccesses("hsail-enable-vec-ld-st", defaults.vectorAccesses,
                                  "Enable vector load store in HSAIL machine code");
Option<bool> EnableMoveKernargs("hsail-enable-move-kernargs", defaults.moveKernargs,
                                "Move ld_kernargs with one use under condition directly into this condition");
Option<bool> ResizeLocalPointers("hsail-resize-local-pointers", defaults.resizeLocalPointers,
                                 "HSAIL: enable 32-bit local memory pointers in 64-bit code");

Option<bool> DisableValidator("disable-validator", false, "Disable validation of the BRIG container");
Option<bool> PrintBeforeBrig("print-before-brig", false, "Print LLVM IR just before emitting BRIG");

// Callers may name these, but they change no instruction.
Option<bool> ConvertAmpPointers("mamp_ptr_ftos", false, "Convert AMP incoming pointers to segment address");
Option<bool> EnableAlignmentInfo("hsail-enable-ld-st-alignment-info", true, "Note the alignment of accesses");
Option<unsigned> UniformOpsDepth("hsail-uniform-ops-depth", 20, "Uniform operation analysis depth treshold");

}  // namespace

// Each override is told once for the process.
std::vector<std::string> schedulerOverrides() {
  static std::atomic_flag hasToldWindow = ATOMIC_FLAG_INIT, hasToldPath = ATOMIC_FLAG_INIT;
  std::vector<std::string> words;
  if (const char* window = std::getenv("KIV_DEBUG_SCHEDULER_MAX_REORDER")) {
    words.push_back("-max-sched-reorder=" + std::to_string(int(std::strtol(window, nullptr, 10))));
    if (!hasToldWindow.test_and_set())
      std::printf("Overriding scheduler max reorder window with %s\n", window);
  }
  if (const char* path = std::getenv("KIV_DEBUG_SCHEDULER_CRIT_PATH")) {
    const int isDisabled = path[0] != '1';
    words.push_back("-disable-sched-critical-path=" + std::to_string(isDisabled));
    if (!hasToldPath.test_and_set())
      std::printf("Overriding -disable-sched-critical-path with %d\n", isDisabled);
  }
  return words;
}

Settings settingsFromOptions() {
  Settings settings;
  settings.experimental = EnableExperimental;
  settings.spirMetadata = isSetToOne("HSA_ENABLE_SPIR_PARSER");
  settings.optimizeFor = HsailOptimizeFor;
  settings.qrnMinMax = EnableQRNMinMax;
  settings.branchAnalysis = !DisableBranchAnalysis;
  settings.branchReversal = !DisableReversion;
  settings.pressureLimit32 = PressureLimit32;
  settings.pressureLimit64 = PressureLimit64;
  settings.loopShaping = !DisableCFGOpts;
  settings.loopConditionSimplification = !DisableLoopConditions;
  settings.loopExitUnification = !DisableExitUnification;
  settings.maxLoopExitsToUnify = MaxExits;
  settings.uniformOperations = EnableUniformOps;
  settings.uniformNonConstant = EnableUniformNonConst;
  settings.deadStoreElimination = EnableDSE;
  settings.vectorAccesses = EnableVectorAccesses;
  settings.moveKernargs = EnableMoveKernargs;
  settings.resizeLocalPointers = ResizeLocalPointers;
  settings.validate = !DisableValidator;
  settings.printBeforeBrig = PrintBeforeBrig;
  return settings;
}

}  // namespace llvm::HSAIL
