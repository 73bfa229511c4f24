// What every stage with LLVM does: settings from the options, the guard around its work, dump files.
#include "api/llvm/stage.h"

#include <cerrno>
#include <cstdio>
#include <cstring>
#include <fstream>

#include "api/compiler.h"
#include "frame/log.h"
#include "frame/options.h"
#include "frame/os.h"
#include "frame/records.h"
#include "llvm/IR/Module.h"
#include "llvm_ext/support/context.h"
#include "llvm_ext/support/modules.h"
#include "llvm_ext/support/options.h"
#include "support/large_stack.h"

namespace kivcl {
namespace {

void copySettings(const kiv::option::Options& options, llvm::KIVLLVMContextHook& hook) {
  // The constructor has already pointed StageLog at the stage's log, so "w" takes it away again.
  // Copying the settings before that assignment would lose the option.
  if (options.boolean("w")) hook.StageLog = nullptr;
  // A limit of -1 means that none was derived, and the hook keeps its default.
  if (options.derivedWaveLimit != -1) hook.RegisterBudget = options.derivedWaveLimit;
  hook.EnableLiveness = options.boolean("liveness");
  hook.EnableSimplifyLibCalls = options.boolean("slc");
  // Multiplying by a reciprocal can round differently from a division, so the request for
  // correctly rounded division wins over "fdiv2fmul".
  hook.FDivToFMul = options.boolean("fdiv2fmul") && !options.boolean("cl-fp32-correctly-rounded-divide-sqrt");
  hook.EnableLICM = options.boolean("licm");
  hook.UnsafeMath = options.boolean("cl-unsafe-math-optimizations");
  hook.NoSignedZeros = options.boolean("cl-no-signed-zeros");
  hook.FiniteMathOnly = options.boolean("cl-finite-math-only");
  hook.FastRelaxedMath = options.boolean("cl-fast-relaxed-math");
  // Holds the value within a signed 32-bit range: 4294967295 becomes 2147483647, and 128 stays
  // 128.
  hook.MemCombineMaxVecGen = std::min<uint32_t>(options.integer("memcombine-max-vec-gen"), INT32_MAX);
}

}  // namespace

LLVMCompilerStage::LLVMCompilerStage(kclCompiler* compiler, kclBinary* binary, kclLogCallback logCallback)
    : CompilerStage(compiler, binary, logCallback) {
  hook.StageLog = &log;
  if (options) copySettings(*options, hook);
}

// The hook is a member of the stage, and the context outlives the stage. Without this the context
// would keep a pointer to freed memory. A stage that never ran has no context.
LLVMCompilerStage::~LLVMCompilerStage() {
  if (context) setKIVLLVMContextHook(*context, nullptr);
}

void LLVMCompilerStage::setContext(llvm::LLVMContext* newContext) {
  context = newContext;
  setKIVLLVMContextHook(*context, &hook);
}

// The first stored word is left out, so three words give the last two. Without options, or without
// words, the list is empty.
std::vector<std::string> LLVMCompilerStage::llvmWords() const {
  if (!options || options->llvmArguments.empty()) return {};
  return {options->llvmArguments.begin() + 1, options->llvmArguments.end()};
}

kclError LLVMCompilerStage::runWithOptions(kclError failure, const std::function<bool()>& work) {
  // Lives until the function returns, so the options hold during the work and while its errors are
  // gathered.
  const llvm::OptionScope scope(llvmWords());
  log += scope.refusal();
  if (!scope.refusal().empty()) return KCL_ERROR_OPTION;
  try {
    // Both signs count: work() may give true and still fail here, because LLVM has reported an
    // error that didn't stop it.
    const bool succeeded = work();
    const std::string errors = takeErrors(*context);
    log += errors;
    return succeeded && errors.empty() ? KCL_SUCCESS : failure;
  } catch (const llvm::FatalError& error) {
    abandonContext(*context);
    log += "Error: " + std::string(error.what()) + "\n";
    return failure;
  } catch (...) {
    // A failure that isn't LLVM's own still gives up the context, then travels on to
    // kcl::guarded() in run().
    abandonContext(*context);
    throw;
  }
}

kclError LLVMCompilerStage::run(kclLlvmContext* handle, kclError failure,
                                const std::function<bool()>& work) noexcept {
  if (!handle) return KCL_ERROR_ARGUMENT;
  const kclError result = kcl::guarded([&] {
    setContext(reinterpret_cast<llvm::LLVMContext*>(handle));
    kclError error = KCL_SUCCESS;
    // The result comes back through the captured variable, which starts as success and is
    // overwritten by runWithOptions().
    kcl::runOnLargeStack([&] { error = runWithOptions(failure, work); });
    return error;
  });
  // Outside the guarded part, so the log is handed on after a failure too.
  flushLog();
  return result;
}

kclLlvmModule* LLVMCompilerStage::runForModule(kclLlvmContext* handle, kclError failure, kclError* error,
                                               const std::function<bool()>& work) noexcept {
  const kclError result = run(handle, failure, work);
  if (error) *error = result;
  return result == KCL_SUCCESS ? wrap(module) : nullptr;
}

llvm::Module* LLVMCompilerStage::loadBitcode(std::string_view data) {
  // A runtime may store a program with the zero that ends text. Bitcode itself has whole words.
  const bool mayHaveZero = !kcl::isBitcode(data) || data.size() % 4 == 1;
  if (mayHaveZero && !data.empty() && data.back() == '\0') data.remove_suffix(1);
  return readModule(data, *context, log).release();
}

bool LLVMCompilerStage::wantsNames() const {
  // Reads the options without a test, so the stage must have some. pointerBits() below does
  // without them.
  return options->integer("dump-flags") != 0 || options->boolean("g") || !llvmWords().empty() ||
         options->boolean("prt-opt-liveness");
}

unsigned LLVMCompilerStage::pointerBits() const {
  const uint32_t arch = binary->target.arch;
  const bool isWide = arch == KCL_ARCH_HSAIL_64 || arch == KCL_ARCH_KIVIL_64 || arch == KCL_ARCH_X86_64;
  return isWide || (arch == KCL_ARCH_HSAIL && options && options->boolean("m64")) ? 64 : 32;
}

void LLVMCompilerStage::reportTime(std::string_view lines) const {
  if (options->boolean("time")) kcl::runOnCallersThread([&] { kcl::appendLogToCL(compiler, lines); });
}

bool LLVMCompilerStage::wantsDump(Dump kind) const {
  // The option is a set of bits: the value 5 asks for Source (1) and OptimizedModule (4). A
  // perBuildMarker other than 0 turns off every kind.
  return (options->integer("dump-flags") & static_cast<uint32_t>(kind)) && options->perBuildMarker == 0;
}

void LLVMCompilerStage::dump(Dump kind, std::string_view suffix, std::string_view bytes) const {
  if (wantsDump(kind)) std::ofstream(options->dumpFileRoot + std::string(suffix), std::ios::binary) << bytes;
}

void LLVMCompilerStage::dump(Dump kind, std::string_view suffix, const llvm::Module& dumped) const {
  if (!wantsDump(kind)) return;
  const std::string path = options->dumpFileRoot + std::string(suffix);
  if (std::ofstream file{path, std::ios::binary})
    file << toBitcode(dumped);
  else
    std::printf("Error opening output file '%s': %s\n", path.c_str(), std::strerror(errno));
}

Stopwatch::Stopwatch() : start_(kiv::Os::timeNanos()) {}

// The division drops the rest, so 1999 nanoseconds give "1".
std::string Stopwatch::elapsed() const { return std::to_string((kiv::Os::timeNanos() - start_) / 1000); }

}  // namespace kivcl
