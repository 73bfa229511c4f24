// The linker: makes a whole program of a module, further modules and the built-in library.
#include <algorithm>
#include <string_view>
#include <vector>

#include "api/llvm/stage.h"
#include "api/phase_support.h"
#include "api/phases.h"
#include "frame/devices.h"
#include "frame/options.h"
#include "llvm/IR/Module.h"
#include "llvm_ext/link/linker.h"
#include "llvm_ext/opencl_passes/pipeline.h"
#include "llvm_ext/support/context.h"
#include "llvm_ext/support/modules.h"

namespace kivcl {
namespace {

// Joins a program with further modules and, unless a library is to be created, with the built-in
// library. link first fills the hook, since later steps read it, then reads the program's
// functions, merges the further modules into it, optimises, links the library and checks the use
// of local arrays. All this changes one shared module in place. A step that fails puts its reason
// into the log and returns false, which ends the link.
constexpr int kBuiltinLibrary = 16;  // the one type of library that there is

constexpr const char* kLinkFailed = "Internal Error: linking libraries failed!\n";

// What code that is compiled just in time calls without saying so.
constexpr llvm::StringRef kRuntimeSupport[] = {"__kivrt_div_i64",        "__kivrt_div_u64",
                                               "__kivrt_mod_i64",        "__kivrt_mod_u64",
                                               "__kivrt_cvt_f64_to_u64", "__kivrt_cvt_f32_to_u64"};

// Tells the library's functions which special cases they may skip.
uint32_t optionMask(const llvm::KIVLLVMContextHook& hook) {
  // The library's code sees these bits through __option_mask, so their values have to stay what
  // its functions test for.
  enum : uint32_t { kNoSignedZeros = 1, kUnsafeMath = 2, kFiniteMath = 4, kFastRelaxed = 8 };
  // Fast relaxed math includes all the others: 1 + 2 + 4 + 8 gives 15.
  if (hook.FastRelaxedMath) return kNoSignedZeros | kUnsafeMath | kFiniteMath | kFastRelaxed;
  uint32_t mask = 0;
  if (hook.NoSignedZeros) mask |= kNoSignedZeros;
  // Unsafe math implies that signed zeros don't matter, so alone it gives 3, and 7 together with
  // finite math.
  if (hook.UnsafeMath) mask |= kNoSignedZeros | kUnsafeMath;
  if (hook.FiniteMathOnly) mask |= kFiniteMath;
  return mask;
}

void createASICIDFunctions(llvm::Module& module, const kcl::Device& device) {
  using Names = std::initializer_list<std::string_view>;
  const auto isChip = [&](Names names) { return llvm::is_contained(names, device.chip); };
  const auto isFamily = [&](Names names) { return llvm::is_contained(names, device.family); };
  constexpr uint64_t kBitalignOptions = 0x1002a;
  // Each answer becomes a function that returns a constant, so branches on it in the library can
  // be folded away. A chip or family that isn't named gets false; for the bitalign query, any one
  // of the mask's bits is enough.
  const std::pair<const char*, bool> queries[] = {
      {"__kivil_have_hw_fma32", isChip({"Larrow", "Torvis"}) || isFamily({"PD", "OX", "JQ", "WZ", "FN"})},
      {"__kivil_have_fast_fma32", isChip({"Larrow", "Torvis", "Vessa", "Tuvenna"})},
      {"__kivil_have_bitalign", (device.options & kBitalignOptions) != 0},
      {"__kivil_is_larrow", isChip({"Larrow"})},
      {"__kivil_is_gm", isChip({"Torvis"}) || isFamily({"WZ"})},
      {"__kivil_is_qrn", isFamily({"PD", "OX", "FN", "JQ"})},
  };
  for (const auto& [name, answer] : queries) defineConstantFunction(module, name, answer);
}

std::string microseconds(std::chrono::nanoseconds time) {
  return std::to_string(std::chrono::duration_cast<std::chrono::microseconds>(time).count());
}

class OCLLinker : public LLVMCompilerStage {
 public:
  using LLVMCompilerStage::LLVMCompilerStage;

  bool link(llvm::Module* program, const std::vector<llvm::Module*>& further);

 private:
  bool refuse(const std::string& reason) {
    log += reason;
    return false;
  }
  void giveLayout(llvm::Module& each) const;
  bool linkLLVMModules(const std::vector<llvm::Module*>& further);
  void prelinkOpt();
  bool linkLibrary(llvm::LibraryTimes& times);
  bool checkLocalArrays();

  // The hook keeps a pointer to this set, so it is a member and not a local of link.
  const std::set<std::string> runtimeSupport_{std::begin(kRuntimeSupport), std::end(kRuntimeSupport)};
};

void OCLLinker::giveLayout(llvm::Module& each) const {
  // A layout that the module brings along is kept, even if its pointers differ from the target's.
  if (each.getDataLayoutStr().empty()) each.setDataLayout(llvm::openclDataLayout(pointerBits()));
}

bool OCLLinker::linkLLVMModules(const std::vector<llvm::Module*>& further) {
  if (!further.empty()) {
    // The program and all further modules are handed over together and before the loop, which uses
    // the further ones up.
    std::vector<llvm::Module*> programs = {module};
    programs.insert(programs.end(), further.begin(), further.end());
    llvm::separateWhatHeadersDefine(programs);
  }
  bool linked = true;
  // A refused module doesn't end the loop, so each bad one gets its own message before the verdict
  // below.
  for (size_t i = 0; i < further.size(); ++i) {
    dump(Dump::OriginalModules, "_original" + std::to_string(i) + ".bc", *further[i]);
    // Must come before the comparison of pointer sizes: LLVM takes an empty layout to have 64-bit
    // pointers, which would refuse a module without one in a 32-bit program.
    giveLayout(*further[i]);
    if (further[i]->getDataLayout().getPointerSizeInBits() != module->getDataLayout().getPointerSizeInBits())
      linked =
          refuse("Error: A program with 32-bit pointers can't be linked with one with 64-bit pointers.\n");
    else if (!linkModules(*module, std::unique_ptr<llvm::Module>(further[i])))
      linked = refuse(takeErrors(*context) + kLinkFailed);
  }
  if (!linked) return refuse("Internal Error: failed to link modules correctlty.\n");
  if (!further.empty()) matchCallsAndCallees(*module);
  return true;
}

void OCLLinker::prelinkOpt() {
  hook.IsPreLink = true;
  optimizeBeforeLink(*module, options->text("fuse-native"));
  if (options->boolean("cl-mad-enable") || options->boolean("mad-enable")) allowMultiplyAdds(*module);
}

bool OCLLinker::linkLibrary(llvm::LibraryTimes& times) {
  if (options->libraryType != kBuiltinLibrary)
    return refuse(std::string(kcl::isX86(binary->target)
                                  ? "Error: For an x86 target, programs are compiled to LLVM IR alone."
                                  : "Error: The target takes only KIVIL.") +
                  " Others are those of \"hsail\" and \"hsail-64\".\n"
                  "Internal Error: finding libraries failed!\n");
  // Gives the conditional below a type that None converts to; the plain array has none in common
  // with it.
  const llvm::ArrayRef<llvm::StringRef> support = kRuntimeSupport;
  switch (linkBuiltinLibrary(*module, hook.PreservedSymbols ? support : llvm::None, times)) {
    case llvm::LibraryResult::Unreadable:
      return refuse("Internal Error: cannot load library!\n");
    case llvm::LibraryResult::LinkFailed:
      // The line closes every failed link, and is also this step's own verdict.
      return refuse(takeErrors(*context) + kLinkFailed + kLinkFailed);
    case llvm::LibraryResult::Linked:
      break;
  }
  // Defined only if the module mentions it, and only after the library is in, since its functions
  // may be what brings the mention.
  if (module->getFunction("__option_mask"))
    defineConstantFunction(*module, "__option_mask", optionMask(hook));
  if (kcl::isKivil(binary->target)) createASICIDFunctions(*module, kcl::getDevice(binary->target));
  return true;
}

bool OCLLinker::checkLocalArrays() {
  std::string message;
  return KIVCheckLocalArrayUsage(*module, &message) || refuse("Error: " + message + "\n");
}

bool OCLLinker::link(llvm::Module* program, const std::vector<llvm::Module*>& further) {
  const Stopwatch whole;
  // Has to be set before isWhole is worked out and before linkLibrary, which both read it.
  hook.PreservedSymbols = options->boolean("use-jit") ? &runtimeSupport_ : nullptr;
  hook.IsGPU = !kcl::isX86(binary->target);
  hook.WholeProgram = true;
  module = program;
  // Functions that no kernel reaches may stay unread only if nobody else can want them. Further
  // modules might call them, a library offers them to later links, and a dump of the original
  // should show them.
  const bool isWhole = hook.IsGPU && further.empty() && !options->boolean("create-library") &&
                       !hook.PreservedSymbols && !wantsDump(Dump::OriginalModules);
  if (!(isWhole ? readReachedFunctions(*module) : readAllFunctions(*module))) return refuse(kLinkFailed);
  giveLayout(*module);
  if (!linkLLVMModules(further)) return false;
  // A library stops here, neither optimised nor joined with the built-in one; that is left to the
  // link that uses it.
  if (options->boolean("create-library")) return checkLocalArrays();
  dump(Dump::OriginalModules, "_original.bc", *module);

  const Stopwatch prelink;
  if (options->integer("O") != 0) prelinkOpt();
  const std::string prelinkTime = prelink.elapsed();

  const Stopwatch library;
  llvm::LibraryTimes times;
  if (!linkLibrary(times)) return false;
  // The total also counts reading and merging the modules, which have no line of their own, so the
  // parts add up to less.
  reportTime("    LLVM time (link+opt): " + whole.elapsed() + " us\n" +           //
             "      prelinkopt: " + prelinkTime + " us\n" +                       //
             "      link: " + library.elapsed() + " us\n" +                       //
             "        Load lib: " + microseconds(times.loading) + " us\n" +       //
             "        Resolve sym: " + microseconds(times.resolving) + " us\n" +  //
             "        Linking " + microseconds(times.linking) + " us\n");
  // Dumped before the check, so a program that is refused for its local arrays can still be looked
  // at.
  dump(Dump::LinkedModule, "_linked.bc", *module);
  return checkLocalArrays();
}

}  // namespace
}  // namespace kivcl

namespace kcl {

kclLoaderData* LinkInit(kclCompiler* compiler, kclBinary* binary, kclLogCallback log, kclError* error) {
  return makeStage<kivcl::OCLLinker>(compiler, binary, log, error);
}

kclLlvmModule* OCLLinkPhase(kclLoaderData* data, kclLlvmModule* module, uint32_t count,
                            kclLlvmModule** libraries, kclLlvmContext* context, kclError* error) {
  if (!data || !module || (count != 0 && !libraries)) return fail(error, KCL_ERROR_ARGUMENT);
  auto& linker = stageAs<kivcl::OCLLinker>(data);
  return linker.runForModule(context, KCL_ERROR_LINK, error, [&] {
    std::vector<llvm::Module*> further;
    // Empty entries are skipped, so the numbers in the dumps' names count only real modules: of
    // {A, null, B}, B is number 1.
    for (uint32_t i = 0; i < count; ++i)
      if (libraries[i]) further.push_back(kivcl::unwrap(libraries[i]));
    return linker.link(kivcl::unwrap(module), further);
  });
}

}  // namespace kcl
