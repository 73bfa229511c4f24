/*
 * Provides entries of the front end, linker, optimiser and back end that need little more than a
 * stage, and picks the optimiser and back end by target. An initialiser reads the binary's target,
 * takes the matching table and lets its init make the stage. Later calls get the target back from
 * the stage's binary and choose the table anew, so the target must not change its kind between
 * initialisation and finalisation.
 */
#include "api/llvm/optimizer_stage.h"
#include "api/phase_support.h"
#include "api/phases.h"
#include "frame/devices.h"
#include "frame/records.h"
#include "frame/stage.h"

// The phases as the tables offer them. The work on modules is done by the stages in llvm/.
namespace kcl {
namespace {

// Entries of the architectures that the library doesn't serve.
kclLoaderData* refuseStage(kclCompiler*, kclBinary*, kclLogCallback, kclError* error) {
  return fail(error, KCL_ERROR_SYSTEM);
}
// The parameter pack is deduced from the pointer type being initialised, so one template fills
// finalisers (empty pack), assemblers (text and size) and disassemblers (kernel, code and size).
template <class... Arguments>
kclError refuse(kclLoaderData*, Arguments...) {
  return KCL_ERROR_SYSTEM;
}

// Needs non-null data whose stage has a binary. The callers test the data first, and OptInit and
// BEInit turn down a null binary before a stage exists.
const kclTargetInfo& targetOf(kclLoaderData* data) {
  return kivcl::CompilerStage::from(data)->binary->target;
}

// The optimiser and the back end have entries for each kind of architecture. The library serves HSAIL
// targets; for the others a phase library can be loaded.
template <class Entries>
const Entries& byArchitecture(const kclTargetInfo& target, const Entries& hsail, const Entries& kivil,
                              const Entries& x86) {
  // x86 is the remainder: a target that is neither HSAIL nor KIVIL gets that table.
  return isHsail(target) ? hsail : isKivil(target) ? kivil : x86;
}

}  // namespace

// ---- Front end ----

kclError OCLFini(kclLoaderData* data) { return destroyStage(data); }
kclLlvmModule* OCLFEToModule(kclLoaderData* data, const char* ir, size_t size, kclLlvmContext* context,
                             kclError* error) {
  if (!data || !ir) return fail(error, KCL_ERROR_ARGUMENT);
  auto& stage = stageAs<kivcl::LLVMCompilerStage>(data);
  return stage.runForModule(context, KCL_ERROR_FRONTEND, error, [&] {
    stage.module = stage.loadBitcode({ir, size});
    return stage.module != nullptr;
  });
}
kclError OCLFEToISA(kclLoaderData*, const char*, size_t) { return KCL_ERROR_UNSUPPORTED; }

kclLoaderData* HSAILFEInit(kclCompiler* compiler, kclBinary* binary, kclLogCallback log, kclError* error) {
  return makeStage<kivcl::CompilerStage>(compiler, binary, log, error);
}
kclError HSAILFEFini(kclLoaderData* data) { return destroyStage(data); }
kclError HSAILFEToISA(kclLoaderData* data, const char* text, size_t size) {
  // Assembly must come first, since finalising works on the BRIG that it leaves in the binary.
  // This step is the HSAIL one whatever the target, but BEAsmPhase goes by target: with a KIVIL
  // target, text that assembles still ends in KCL_ERROR_CODEGEN from KIVILAsmPhase. Null data
  // stops at the first step.
  kclError error = HSAILAssemble(data, text, size);
  return error == KCL_SUCCESS ? BEAsmPhase(data, text, size) : error;
}

kclLoaderData* KIVILInit(kclCompiler*, kclBinary*, kclLogCallback, kclError* error) {
  return fail(error, KCL_ERROR_SYSTEM);
}
kclError KIVILFini(kclLoaderData*) { return KCL_ERROR_SYSTEM; }
kclError KIVILFEToISA(kclLoaderData*, const char*, size_t) { return KCL_ERROR_SYSTEM; }

// ---- Linker ----

kclError LinkFini(kclLoaderData* data) { return destroyStage(data); }
kclLlvmModule* OCLLinkToLLVMIR(kclLoaderData*, kclLlvmModule*, kclLlvmContext*, kclError* error) {
  return fail(error, KCL_ERROR_UNSUPPORTED);
}
kclLlvmModule* OCLLinkToSPIR(kclLoaderData*, kclLlvmModule*, kclLlvmContext*, kclError* error) {
  return fail(error, KCL_ERROR_UNSUPPORTED);
}

// ---- Optimiser ----

namespace {

kclLlvmModule* GPUOptPhase(kclLoaderData* data, kclLlvmModule* module, kclLlvmContext* context,
                           kclError* error) {
  if (!module) return fail(error, KCL_ERROR_ARGUMENT);
  auto& optimizer = stageAs<kivcl::GPUOptimizer>(data);
  return optimizer.runForModule(context, KCL_ERROR_OPTIMIZE, error, [&] {
    optimizer.optimize(*kivcl::unwrap(module));
    return true;
  });
}
kclLlvmModule* X86OptPhase(kclLoaderData*, kclLlvmModule*, kclLlvmContext*, kclError* error) {
  return fail(error, KCL_ERROR_SYSTEM);
}

constexpr kclPhaseInit HSAILOptInit = makeStage<kivcl::GPUOptimizer>, KIVILOptInit = refuseStage,
                       X86OptInit = refuseStage;
constexpr kclPhaseFini HSAILOptFini = destroyStage, KIVILOptFini = refuse, X86OptFini = refuse;

const kclOptLoader& optimizerOf(const kclTargetInfo& target) {
  // The headers record the size of the whole table, not of the header alone. The tables are
  // static, so the returned reference outlives the call.
  constexpr size_t size = sizeof(kclOptLoader);
  static constexpr kclOptLoader hsail = {ownHeader(size, HSAILOptInit, HSAILOptFini), GPUOptPhase};
  static constexpr kclOptLoader kivil = {ownHeader(size, KIVILOptInit, KIVILOptFini), GPUOptPhase};
  static constexpr kclOptLoader x86 = {ownHeader(size, X86OptInit, X86OptFini), X86OptPhase};
  return byArchitecture(target, hsail, kivil, x86);
}

}  // namespace

kclLoaderData* OptInit(kclCompiler* compiler, kclBinary* binary, kclLogCallback log, kclError* error) {
  if (!binary) return fail(error, KCL_ERROR_ARGUMENT);
  // For a KIVIL or x86 target the chosen init is refuseStage, so the caller gets null and
  // KCL_ERROR_SYSTEM.
  return optimizerOf(binary->target).header.init(compiler, binary, log, error);
}
kclError OptFini(kclLoaderData* data) {
  // The table is chosen while the stage is alive, because the target is read through it. The HSAIL
  // finaliser then deletes the stage, and the data is invalid from there on.
  return data ? optimizerOf(targetOf(data)).header.fini(data) : KCL_ERROR_UNKNOWN;
}
kclLlvmModule* OptOptimize(kclLoaderData* data, kclLlvmModule* module, kclLlvmContext* context,
                           kclError* error) {
  if (!data) return fail(error, KCL_ERROR_ARGUMENT);
  return optimizerOf(targetOf(data)).optimize(data, module, context, error);
}

// ---- Back end ----

namespace {

// Reports KCL_ERROR_CODEGEN, whereas KIVILAssemble and KIVILDisassemble give KCL_ERROR_SYSTEM.
kclError KIVILAsmPhase(kclLoaderData*, const char*, size_t) { return KCL_ERROR_CODEGEN; }

constexpr kclPhaseInit HSAILAsmInit = makeStage<kivcl::CompilerStage>, X86AsmInit = refuseStage;
constexpr kclPhaseFini HSAILAsmFini = destroyStage, X86AsmFini = refuse;
constexpr decltype(kclBeLoader::assemble) KIVILAssemble = refuse, X86Assemble = refuse, X86AsmPhase = refuse;
constexpr decltype(kclBeLoader::disassemble) KIVILDisassemble = refuse, X86Disassemble = refuse;

const kclBeLoader& backEndOf(const kclTargetInfo& target) {
  // The entries go in by position: asmPhase, assemble, disassemble. The first two have the same
  // type, so swapping them would compile and run the wrong step.
  constexpr size_t size = sizeof(kclBeLoader);
  static constexpr kclBeLoader hsail = {ownHeader(size, HSAILAsmInit, HSAILAsmFini), HSAILAsmPhase,
                                        HSAILAssemble, HSAILDisassemble};
  static constexpr kclBeLoader kivil = {ownHeader(size, KIVILInit, KIVILFini), KIVILAsmPhase, KIVILAssemble,
                                        KIVILDisassemble};
  static constexpr kclBeLoader x86 = {ownHeader(size, X86AsmInit, X86AsmFini), X86AsmPhase, X86Assemble,
                                      X86Disassemble};
  return byArchitecture(target, hsail, kivil, x86);
}

}  // namespace

kclLoaderData* BEInit(kclCompiler* compiler, kclBinary* binary, kclLogCallback log, kclError* error) {
  if (!binary) return fail(error, KCL_ERROR_ARGUMENT);
  return backEndOf(binary->target).header.init(compiler, binary, log, error);
}
kclError BEFini(kclLoaderData* data) {
  return data ? backEndOf(targetOf(data)).header.fini(data) : KCL_ERROR_UNKNOWN;
}
kclError BEAsmPhase(kclLoaderData* data, const char* text, size_t size) {
  return data ? backEndOf(targetOf(data)).asmPhase(data, text, size) : KCL_ERROR_UNKNOWN;
}
kclError BEAssemble(kclLoaderData* data, const char* text, size_t size) {
  return data ? backEndOf(targetOf(data)).assemble(data, text, size) : KCL_ERROR_UNKNOWN;
}
kclError BEDisassemble(kclLoaderData* data, const char* kernel, const void* code, size_t size) {
  // Just the data is tested here; kernel, code and size are left to the chosen entry, and
  // HSAILDisassemble turns down null or zero ones with KCL_ERROR_ARGUMENT.
  return data ? backEndOf(targetOf(data)).disassemble(data, kernel, code, size) : KCL_ERROR_UNKNOWN;
}

}  // namespace kcl
