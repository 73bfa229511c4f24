#include <new>

#include "api/compiler.h"
#include "api/phases.h"
#include "api/stage.h"

// The phases as the tables offer them. Those that need LLVM aren't part of the library yet: their stages can
// be made, and their work ends with the phase's own error.
namespace kcl {
namespace {

kclLoaderData* makeStage(kclCompiler* compiler, kclBinary* binary, kclLogCallback log, kclError* error) {
  auto* stage = new (std::nothrow) kivcl::CompilerStage(compiler, binary, log);
  *error = stage ? KCL_SUCCESS : KCL_ERROR_MEMORY;
  return stage ? stage->asLoaderData() : nullptr;
}

kclError destroyStage(kclLoaderData* data) {
  if (!data) return KCL_ERROR_ARGUMENT;
  delete kivcl::CompilerStage::from(data);
  return KCL_SUCCESS;
}

std::nullptr_t fail(kclError* error, kclError code) {
  *error = code;
  return nullptr;
}

// The optimiser and the back end serve HSAIL targets only; for the others a phase library can be loaded.
bool isHsail(const kclBinary& binary) {
  return binary.target.arch == KCL_ARCH_HSAIL || binary.target.arch == KCL_ARCH_HSAIL_64;
}
bool isKivil(const kclBinary& binary) {
  return binary.target.arch == KCL_ARCH_KIVIL || binary.target.arch == KCL_ARCH_KIVIL_64;
}
bool isHsail(kclLoaderData* data) { return isHsail(*kivcl::CompilerStage::from(data)->binary); }

kclLoaderData* makeHsailStage(kclCompiler* compiler, kclBinary* binary, kclLogCallback log, kclError* error) {
  if (!binary) return fail(error, KCL_ERROR_ARGUMENT);
  return isHsail(*binary) ? makeStage(compiler, binary, log, error) : fail(error, KCL_ERROR_SYSTEM);
}

kclError destroyHsailStage(kclLoaderData* data) {
  if (!data) return KCL_ERROR_UNKNOWN;
  return isHsail(data) ? destroyStage(data) : KCL_ERROR_SYSTEM;
}

}  // namespace

// ---- Front end ----

kclLoaderData* OCLInit(kclCompiler* compiler, kclBinary* binary, kclLogCallback log, kclError* error) {
  return makeStage(compiler, binary, log, error);
}
kclError OCLFini(kclLoaderData* data) { return destroyStage(data); }
kclLlvmModule* OCLFEToLLVMIR(kclLoaderData*, const char*, size_t, kclLlvmContext*, kclError* error) {
  return fail(error, KCL_ERROR_FRONTEND);
}
// Whether LLVM IR or SPIR comes out is a matter of the options.
kclLlvmModule* OCLFEToSPIR(kclLoaderData* data, const char* source, size_t size, kclLlvmContext* context,
                           kclError* error) {
  return OCLFEToLLVMIR(data, source, size, context, error);
}
kclLlvmModule* OCLFEToModule(kclLoaderData*, const char*, size_t, kclLlvmContext*, kclError* error) {
  return fail(error, KCL_ERROR_FRONTEND);
}
kclLlvmModule* RSLLVMIRToModule(kclLoaderData*, const char*, size_t, kclLlvmContext*, kclError* error) {
  return fail(error, KCL_ERROR_FRONTEND);
}
kclError OCLFEToISA(kclLoaderData*, const char*, size_t) { return KCL_ERROR_UNSUPPORTED; }

kclLoaderData* SPIRInit(kclCompiler* compiler, kclBinary* binary, kclLogCallback log, kclError* error) {
  return makeStage(compiler, binary, log, error);
}
kclError SPIRFini(kclLoaderData* data) { return destroyStage(data); }
kclLlvmModule* SPIRToModule(kclLoaderData*, const char*, size_t, kclLlvmContext*, kclError* error) {
  return fail(error, KCL_ERROR_FRONTEND);
}

kclLoaderData* HSAILFEInit(kclCompiler* compiler, kclBinary* binary, kclLogCallback log, kclError* error) {
  return makeStage(compiler, binary, log, error);
}
kclError HSAILFEFini(kclLoaderData* data) { return destroyStage(data); }
kclError HSAILFEToISA(kclLoaderData* data, const char* text, size_t size) {
  kclError error = BEAssemble(data, text, size);
  return error == KCL_SUCCESS ? BEAsmPhase(data, text, size) : error;
}

kclLoaderData* KIVILInit(kclCompiler*, kclBinary*, kclLogCallback, kclError* error) {
  return fail(error, KCL_ERROR_SYSTEM);
}
kclError KIVILFini(kclLoaderData*) { return KCL_ERROR_SYSTEM; }
kclError KIVILFEToISA(kclLoaderData*, const char*, size_t) { return KCL_ERROR_SYSTEM; }

// ---- Linker ----

kclLoaderData* LinkInit(kclCompiler* compiler, kclBinary* binary, kclLogCallback log, kclError* error) {
  return makeStage(compiler, binary, log, error);
}
kclError LinkFini(kclLoaderData* data) { return destroyStage(data); }
kclLlvmModule* OCLLinkPhase(kclLoaderData*, kclLlvmModule*, uint32_t, kclLlvmModule**, kclLlvmContext*,
                            kclError* error) {
  return fail(error, KCL_ERROR_LINK);
}
kclLlvmModule* OCLLinkToLLVMIR(kclLoaderData*, kclLlvmModule*, kclLlvmContext*, kclError* error) {
  return fail(error, KCL_ERROR_UNSUPPORTED);
}
kclLlvmModule* OCLLinkToSPIR(kclLoaderData*, kclLlvmModule*, kclLlvmContext*, kclError* error) {
  return fail(error, KCL_ERROR_UNSUPPORTED);
}

// ---- Optimiser ----

kclLoaderData* OptInit(kclCompiler* compiler, kclBinary* binary, kclLogCallback log, kclError* error) {
  return makeHsailStage(compiler, binary, log, error);
}
kclError OptFini(kclLoaderData* data) { return destroyHsailStage(data); }
kclLlvmModule* OptOptimize(kclLoaderData*, kclLlvmModule*, kclLlvmContext*, kclError* error) {
  return fail(error, KCL_ERROR_OPTIMIZE);
}

// ---- Code generator ----

kclLoaderData* CodegenInit(kclCompiler* compiler, kclBinary* binary, kclLogCallback log, kclError* error) {
  return makeStage(compiler, binary, log, error);
}
kclError CodegenFini(kclLoaderData* data) { return destroyStage(data); }
void* CodegenPhase(kclLoaderData*, kclLlvmModule*, kclLlvmContext*, kclError* error) {
  return fail(error, KCL_ERROR_CODEGEN);
}

// ---- Back end ----

kclLoaderData* BEInit(kclCompiler* compiler, kclBinary* binary, kclLogCallback log, kclError* error) {
  return makeHsailStage(compiler, binary, log, error);
}
kclError BEFini(kclLoaderData* data) { return destroyHsailStage(data); }

kclError BEAsmPhase(kclLoaderData* data, const char* text, size_t) {
  if (!data) return KCL_ERROR_UNKNOWN;
  kivcl::CompilerStage& stage = *kivcl::CompilerStage::from(data);
  if (isKivil(*stage.binary)) return KCL_ERROR_CODEGEN;
  if (!isHsail(*stage.binary)) return KCL_ERROR_SYSTEM;
  return text ? HSAILAsmPhase(stage) : KCL_ERROR_BINARY;
}

kclError BEAssemble(kclLoaderData* data, const char* text, size_t size) {
  if (!data) return KCL_ERROR_UNKNOWN;
  if (!isHsail(data)) return KCL_ERROR_SYSTEM;
  return HSAILAssemble(*kivcl::CompilerStage::from(data), {text, size});
}

kclError BEDisassemble(kclLoaderData* data, const char* kernel, const void* code, size_t size) {
  if (!data) return KCL_ERROR_UNKNOWN;
  if (!isHsail(data)) return KCL_ERROR_SYSTEM;
  if (!kernel || !code || size == 0) return KCL_ERROR_ARGUMENT;
  return HSAILDisassemble(*kivcl::CompilerStage::from(data), kernel, code, size);
}

}  // namespace kcl
