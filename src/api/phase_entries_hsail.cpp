/*
 * Runs the HSAIL assembler, finaliser and disassembler on the stage behind the loader data and
 * turns their results into kclError codes. The work runs inside guarded, after the argument
 * checks. Assembly comes before finalising, which takes the program from the binary; disassembly
 * works on the code it is given.
 */
#include <string>

#include "api/compiler.h"
#include "api/phases.h"
#include "finalizer/hsail_stage.h"
#include "frame/bif/bif.h"
#include "frame/log.h"
#include "frame/options.h"
#include "frame/stage.h"

// The HSAIL back end's entries: HSAIL text to BRIG, BRIG to device code, device code to text.
namespace kcl {

kclError HSAILAssemble(kclLoaderData* data, const char* text, size_t size) {
  if (!data) return KCL_ERROR_CODEGEN;
  if (!text) return KCL_ERROR_BINARY;
  kivcl::CompilerStage& stage = *kivcl::CompilerStage::from(data);
  return guarded([&] {
    bool assembled = kivcl::HSAIL::assemble(stage, {text, size});
    if (!assembled) appendLogToCL(stage.compiler, "Error assembling HSAIL text.");
    stage.flushLog();
    return assembled ? KCL_SUCCESS : KCL_ERROR_CODEGEN;
  });
}

// The text is the program's, which the binary holds as BRIG by now.
kclError HSAILAsmPhase(kclLoaderData* data, const char* text, size_t) {
  // The text is tested first here: with both null this gives KCL_ERROR_BINARY, where HSAILAssemble
  // gives KCL_ERROR_CODEGEN.
  if (!text) return KCL_ERROR_BINARY;
  if (!data) return KCL_ERROR_CODEGEN;
  kivcl::CompilerStage& stage = *kivcl::CompilerStage::from(data);
  return guarded([&] {
    bool finalized = kivcl::HSAIL::finalize(stage);
    stage.flushLog();
    return finalized ? KCL_SUCCESS : KCL_ERROR_CODEGEN;
  });
}

kclError HSAILDisassemble(kclLoaderData* data, const char* kernel, const void* code, size_t size) {
  if (!data || !kernel || !code || size == 0) return KCL_ERROR_ARGUMENT;
  kivcl::CompilerStage& stage = *kivcl::CompilerStage::from(data);
  return guarded([&] {
    std::string text;
    if (!kivcl::HSAIL::disassemble(stage, code, size, text)) return KCL_ERROR_ISA;
    kclError error = KCL_SUCCESS;
    // Empty text isn't stored and still counts as success. A failed insertion doesn't stop the
    // dump or the callback; its error is returned at the end.
    if (!text.empty()) {
      const oclBIFSymbolStruct& symbol = bifSymbol(BIF_SYMBOL_ISA_TEXT);
      error = stage.compiler->cl.insertSymbol(stage.compiler, stage.binary, text.data(), text.size(),
                                              symbol.gpuSection, symbol.name(kernel).c_str());
    }
    // A root of "out" and a kernel "add" give the name "out_add".
    if (stage.options) kivcl::HSAIL::dumpISA(stage, stage.options->dumpFileRoot + "_" + kernel, text);
    callLog(stage.logCallback, text.c_str(), text.size());
    return error;
  });
}

}  // namespace kcl
