#include <string>

#include "api/bif/bif.h"
#include "api/compiler.h"
#include "api/log.h"
#include "api/phases.h"
#include "api/stage.h"

// The HSAIL back end: HSAIL text to BRIG, BRIG to device code, device code to text.
namespace kcl {
namespace {

// The services of the finalizer, which isn't part of the library yet: each of them fails.
bool assembleText(kivcl::CompilerStage&, std::string_view) { return false; }
bool storeBrig(kivcl::CompilerStage&, const std::string&) { return false; }
bool finalizeKernels(kivcl::CompilerStage&) { return false; }
bool disassembleCode(kivcl::CompilerStage&, const void*, size_t, std::string&) { return false; }

}  // namespace

kclError HSAILAssemble(kivcl::CompilerStage& stage, std::string_view text) {
  return guarded([&] {
    bool assembled = assembleText(stage, text);
    if (!assembled) appendLogToCL(stage.compiler, "Error assembling HSAIL text.");
    stage.flushLog();
    return assembled ? KCL_SUCCESS : KCL_ERROR_CODEGEN;
  });
}

bool insertBRIG(kivcl::CompilerStage& stage, const std::string& image) { return storeBrig(stage, image); }

kclError HSAILAsmPhase(kivcl::CompilerStage& stage) {
  return guarded([&] {
    bool finalized = finalizeKernels(stage);
    stage.flushLog();
    return finalized ? KCL_SUCCESS : KCL_ERROR_CODEGEN;
  });
}

kclError HSAILDisassemble(kivcl::CompilerStage& stage, const char* kernel, const void* code, size_t size) {
  return guarded([&] {
    std::string text;
    if (!disassembleCode(stage, code, size, text)) return KCL_ERROR_UNSUPPORTED;
    kclError error = KCL_SUCCESS;
    if (!text.empty()) {
      const oclBIFSymbolStruct& symbol = bifSymbol(BIF_SYMBOL_ISA_TEXT);
      error = stage.compiler->cl.insertSymbol(stage.compiler, stage.binary, text.data(), text.size(),
                                              symbol.gpuSection, symbol.name(kernel).c_str());
    }
    if (stage.logCallback) stage.logCallback(text.c_str(), text.size());
    return error;
  });
}

}  // namespace kcl
