// The code generator's stage: an optimised module in, a BRIG image or HSAIL text out.
#include <algorithm>

#include "api/compiler.h"
#include "api/driver.h"
#include "api/llvm/stage.h"
#include "api/phase_support.h"
#include "api/phases.h"
#include "finalizer/hsail_stage.h"
#include "frame/bif/bif.h"
#include "frame/devices.h"
#include "frame/options.h"
#include "frame/records.h"
#include "llvm_ext/target/codegen.h"

namespace kivcl {
namespace {

// Turns a module into code for an HSAIL device. CodegenPhase drives it: codegen runs first, and
// keepText only if that succeeded, because it reads the output string that codegen leaves behind.
// Whether this string holds text or an image is settled by writesText for the stage's whole life.
// The caller gets a pointer into the stage, not a copy, so the result is gone after CodegenFini.
class CLCodeGen : public LLVMCompilerStage {
 public:
  using LLVMCompilerStage::LLVMCompilerStage;

  bool codegen(llvm::Module* input) {
    const Stopwatch stopwatch;
    module = input;
    const bool isDone = llvmCodeGen();
    reportTime("    LLVM CodeGen time: " + stopwatch.elapsed() + "us\n");
    // The test is for output, not for success: llvmCodeGen stores the bytes before it judges them,
    // so what a failed run produced is dumped too.
    if (!output.empty()) dump(Dump::GeneratedCode, ".il", output);
    return isDone;
  }

  // Stores the program's text in a binary that keeps it. That of initial values is up to five times their
  // size, so with very large ones there is none.
  kclError keepText() {
    // 100 << 20 is 104857600 bytes. The limit counts only for an image, whose text has yet to be
    // made; text that is already there is stored at any size.
    constexpr size_t kLargestImageWithText = 100 << 20;
    if (!kcl::checkFlag(kcl::kclutGetCaps(binary), KCL_CAP_KEEP_CG) ||
        (!writesText && output.size() > kLargestImageWithText))
      return kcl::forgetHsailText(*compiler, *binary);
    const std::string text = writesText ? output : HSAIL::disassembleImage(output);
    if (text.empty()) return KCL_ERROR_CODEGEN;
    if (!writesText) HSAIL::dumpHSAIL(*this, text);
    const kcl::oclBIFSymbolStruct& symbol = kcl::bifSymbol(kcl::BIF_SYMBOL_HSAIL_TEXT);
    return compiler->cl.insertSymbol(compiler, binary, text.data(), text.size(), symbol.gpuSection,
                                     symbol.name("main").c_str());
  }

  // Set once at construction, since the settings, keepText and the kind of pointer that
  // CodegenPhase returns must all agree on it.
  const bool writesText = kcl::brigLoweringDisabled();

 private:
  std::vector<std::string> llvmWords() const override {
    std::vector<std::string> words = LLVMCompilerStage::llvmWords();
    for (std::string& word : llvm::HSAIL::schedulerOverrides()) words.push_back(std::move(word));
    return words;
  }

  bool llvmCodeGen() {
    const kcl::Device& device = kcl::getDevice(binary->target);
    // A disabled device fails without a line in the log, unlike the wrong target below.
    if (!device.isEnabled) return false;
    if (!kcl::isHsail(binary->target)) {
      log +=
          ": ERROR: invalid target '" + std::string(kcl::kArchitectures[binary->target.arch].name) + "'.\n";
      return false;
    }
    llvm::HSAIL::Product product = llvm::HSAIL::generateCode(*module, settingsFor(device));
    output = std::move(product.bytes);
    log += product.failure;
    return product.failure.empty();
  }

  llvm::HSAIL::Settings settingsFor(const kcl::Device& device) const {
    // "O" of 4 gives level 3 and 5 gives 2. A larger value such as 9 is cut to the last index, 5,
    // and so gives 2 as well.
    constexpr unsigned kLevels[] = {0, 1, 2, 3, 3, 2};  // by option "O"; the last is for size
    llvm::HSAIL::Settings settings = llvm::HSAIL::settingsFromOptions();
    settings.is64Bit = pointerBits() == 64;
    settings.optLevel = kLevels[std::min<size_t>(options->integer("O"), std::size(kLevels) - 1)];
    settings.asText = writesText;
    settings.deviceName = device.codeGenerator;
    settings.lessPreciseMad = options->boolean("cl-mad-enable") || options->boolean("mad-enable");
    settings.preciseQuotients = options->boolean("cl-fp32-correctly-rounded-divide-sqrt");
    settings.unsafeMath = options->boolean("cl-unsafe-math-optimizations");
    settings.noInfinities = options->boolean("cl-finite-math-only");
    settings.noNaNs = options->boolean("cl-fast-relaxed-math");
    return settings;
  }
};

}  // namespace
}  // namespace kivcl

namespace kcl {

kclLoaderData* CodegenInit(kclCompiler* compiler, kclBinary* binary, kclLogCallback log, kclError* error) {
  return makeStage<kivcl::CLCodeGen>(compiler, binary, log, error);
}

kclError CodegenFini(kclLoaderData* data) { return destroyStage(data); }

// Gives the text, or the string that holds the image. Both belong to the stage.
void* CodegenPhase(kclLoaderData* data, kclLlvmModule* module, kclLlvmContext* context, kclError* error) {
  if (!data || !module) return fail(error, KCL_ERROR_ARGUMENT);
  auto& stage = stageAs<kivcl::CLCodeGen>(data);
  kclError result =
      stage.run(context, KCL_ERROR_CODEGEN, [&] { return stage.codegen(kivcl::unwrap(module)); });
  // keepText has error codes of its own, and one of them fails the phase even though code was
  // generated.
  if (result == KCL_SUCCESS) result = guarded([&] { return stage.keepText(); });
  if (result != KCL_SUCCESS) return fail(error, result);
  if (error) *error = KCL_SUCCESS;
  // With text this points to the characters, otherwise to the std::string itself, whose size an
  // image needs. A caller must know the mode before it casts.
  return stage.writesText ? static_cast<void*>(stage.output.data()) : &stage.output;
}

}  // namespace kcl
