// The front ends for SPIR and RenderScript, and the conversion between a module's two forms.
#include "api/llvm/spir_stage.h"

#include "api/llvm/context.h"
#include "api/llvm/stage.h"
#include "api/phase_support.h"
#include "api/phases.h"
#include "frame/devices.h"
#include "frame/options.h"
#include "frame/records.h"
#include "llvm/IR/Module.h"
#include "llvm_ext/spir/loader.h"
#include "llvm_ext/support/modules.h"

namespace kivcl {
namespace {

// Serves the front end through toModule() and the change of form through convert(). Both start
// with loadSPIR(), which leaves its result in the stage's module.
class SPIR final : public LLVMCompilerStage {
 public:
  using LLVMCompilerStage::LLVMCompilerStage;

  // Reads and verifies the module, as it is.
  bool loadSPIR(std::string_view data) {
    module = loadBitcode(data);
    if (!module) log += "loadBitcode failed\n";
    return module != nullptr;
  }

  // Gives false when the module can't be read or loadSpir() refuses it; run() turns that into the
  // caller's error code.
  bool toModule(std::string_view data) {
    const KivSpir::Target target{kcl::kArchitectures[binary->target.arch].triple, pointerBits()};
    if (!loadSPIR(data)) return false;
    // Only the end of the triple counts: a module whose triple ends in "-kivopencl" skips
    // loadSpir(), and every other one must pass through it.
    const bool isFromOurFrontEnd = llvm::StringRef(module->getTargetTriple()).endswith("-kivopencl");
    if (!isFromOurFrontEnd && !KivSpir::loadSpir(*module, target, log)) return false;
    // A stage may have no options, so the pointer is tested before the option is read.
    if (kcl::isHsail(binary->target) && options && options->boolean("cl-fp32-correctly-rounded-divide-sqrt"))
      KivSpir::roundCorrectly(*module);
    return true;
  }

  // Into `output`.
  bool convert(std::string_view data, std::string (*write)(const llvm::Module&)) {
    if (loadSPIR(data))
      output = write(*module);
    else
      log += "loadSPIR failed\n";
    // Success depends on the loading alone. After a failure the log has two lines, one from
    // loadSPIR() and one from here.
    return module != nullptr;
  }
};

}  // namespace
}  // namespace kivcl

namespace kcl {

kclLoaderData* SPIRInit(kclCompiler* compiler, kclBinary* binary, kclLogCallback log, kclError* error) {
  return makeStage<kivcl::SPIR>(compiler, binary, log, error);
}

kclError SPIRFini(kclLoaderData* data) { return destroyStage(data); }

kclLlvmModule* SPIRToModule(kclLoaderData* data, const char* spir, size_t size, kclLlvmContext* context,
                            kclError* error) {
  if (!data || !spir) return fail(error, KCL_ERROR_ARGUMENT);
  auto& stage = stageAs<kivcl::SPIR>(data);
  return stage.runForModule(context, KCL_ERROR_FRONTEND, error, [&] { return stage.toModule({spir, size}); });
}

// RenderScript programs have pointers of 32 bits.
kclLlvmModule* RSLLVMIRToModule(kclLoaderData* data, const char* bitcode, size_t size,
                                kclLlvmContext* context, kclError* error) {
  if (!data || !bitcode) return fail(error, KCL_ERROR_ARGUMENT);
  // The base class is enough here, since loading and running are its own methods.
  auto& stage = stageAs<kivcl::LLVMCompilerStage>(data);
  const uint32_t arch = stage.binary->target.arch;
  if (!isBitcode({bitcode, size}) || (arch != KCL_ARCH_KIVIL && arch != KCL_ARCH_HSAIL))
    return fail(error, KCL_ERROR_BINARY);
  return stage.runForModule(context, KCL_ERROR_BINARY, error, [&] {
    stage.module = stage.loadBitcode({bitcode, size});
    // The target is the 32-bit KCL_ARCH_KIVIL triple even when the binary's architecture is
    // KCL_ARCH_HSAIL.
    return stage.module &&
           KivSpir::loadRenderScript(*stage.module, {kArchitectures[KCL_ARCH_KIVIL].triple, 32}, stage.log);
  });
}

// The form changes and the section stays. For example, KCL_TYPE_SPIR_TEXT is written by toBitcode
// and goes back into KCL_SECTION_SPIR, while KCL_TYPE_LLVMIR_BINARY is written by toText and goes
// back into KCL_SECTION_LLVMIR.
kclError convertModule(kclCompiler& compiler, kclBinary& binary, kclType from, std::string_view data) {
  const bool isText = from == KCL_TYPE_SPIR_TEXT || from == KCL_TYPE_LLVMIR_TEXT;
  const bool isSpir = from == KCL_TYPE_SPIR_TEXT || from == KCL_TYPE_SPIR_BINARY;
  const kclSection section = isSpir ? KCL_SECTION_SPIR : KCL_SECTION_LLVMIR;
  // Declared before the stage so that it is destroyed after it: the stage's destructor still takes
  // its hook out of this context.
  CompileContext context;
  kivcl::SPIR stage(&compiler, &binary, nullptr);
  const kclError error = stage.run(context.get(), KCL_ERROR_SPIR_TARGET, [&] {
    return stage.convert(data, isText ? llvm::toBitcode : llvm::toText);
  });
  if (error != KCL_SUCCESS) return error;
  // The old section goes only after the conversion has succeeded, because `data` is its content.
  // The new form is in the stage's own string by then, and a failed conversion leaves the binary
  // as it was.
  compiler.cl.removeSection(&compiler, &binary, section);
  return compiler.cl.insertSection(&compiler, &binary, stage.output.data(), stage.output.size(), section);
}

}  // namespace kcl
