#include <string>

#include "api/bif/bif.h"
#include "api/compiler.h"
#include "api/log.h"
#include "api/options.h"
#include "api/phases.h"
#include "api/stage.h"
#include "finalizer/hsail_stage.h"

// The HSAIL back end's entries: HSAIL text to BRIG, BRIG to device code, device code to text.
namespace kcl {

kclError HSAILAssemble(kivcl::CompilerStage& stage, std::string_view text) {
  return guarded([&] {
    bool assembled = kivcl::HSAIL::assemble(stage, text);
    if (!assembled) appendLogToCL(stage.compiler, "Error assembling HSAIL text.");
    stage.flushLog();
    return assembled ? KCL_SUCCESS : KCL_ERROR_CODEGEN;
  });
}

bool insertBRIG(kivcl::CompilerStage& stage, const std::string& image) {
  return kivcl::HSAIL::insertBRIG(stage, image);
}

kclError HSAILAsmPhase(kivcl::CompilerStage& stage) {
  return guarded([&] {
    bool finalized = kivcl::HSAIL::finalize(stage);
    stage.flushLog();
    return finalized ? KCL_SUCCESS : KCL_ERROR_CODEGEN;
  });
}

kclError HSAILDisassemble(kivcl::CompilerStage& stage, const char* kernel, const void* code, size_t size) {
  return guarded([&] {
    std::string text;
    if (!kivcl::HSAIL::disassemble(stage, code, size, text)) return KCL_ERROR_ISA;
    kclError error = KCL_SUCCESS;
    if (!text.empty()) {
      const oclBIFSymbolStruct& symbol = bifSymbol(BIF_SYMBOL_ISA_TEXT);
      error = stage.compiler->cl.insertSymbol(stage.compiler, stage.binary, text.data(), text.size(),
                                              symbol.gpuSection, symbol.name(kernel).c_str());
    }
    if (stage.options) kivcl::HSAIL::dumpISA(stage, stage.options->dumpFileRoot + "_" + kernel, text);
    if (stage.logCallback) stage.logCallback(text.c_str(), text.size());
    return error;
  });
}

}  // namespace kcl
