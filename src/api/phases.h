#pragma once
#include "kcl.h"

// The phases that this library has itself, as the entries of the phase tables. A phase's initialisation
// makes a stage (stage.h), its work entries run it, its finalisation destroys it.
namespace kcl {

// ---- Loading ----

// Fills the seven tables of a new compiler record: each with the library's own phase, then with the phase
// library that the options name. A library that can't be loaded leaves the own phase in place.
kclError loadPhases(kclCompiler& compiler, const kclCompilerOptions* options);
void unloadPhases(kclCompiler& compiler);

// Gives every empty slot of the front end, linker, optimiser, code generator and back end the library's own
// entry.
void fillEmptySlots(kclCompiler& compiler);

// An error, which the log tells, for a phase of another copy of this library: its LLVM isn't ours, and would
// wait for our modules' locks or destroy them.
kclError checkLlvmOf(kclCompiler& compiler, const kclLoaderHeader& phase);

// ---- Driver and binary services (KCL_PHASE_CL) ----

kclLoaderData* if_kclCompilerInit(kclCompiler*, kclBinary*, kclLogCallback, kclError*);
kclError if_kclCompilerFini(kclLoaderData*);
kclError if_kclCompile(kclCompiler*, kclBinary*, const char* options, kclType from, kclType to,
                       kclLogCallback);
kclError if_kclLink(kclCompiler*, kclBinary*, uint32_t count, kclBinary** binaries, kclType,
                    const char* options, kclLogCallback);
const char* if_kclGetCompilerLog(kclCompiler*);
const void* if_kclRetrieveType(kclCompiler*, kclBinary*, const char* name, size_t* size, kclType, kclError*);
kclError if_kclSetType(kclCompiler*, kclBinary*, const char* name, kclType, const void* data, size_t size);
kclError if_kclConvertType(kclCompiler*, kclBinary*, const char* name, kclType);
kclError if_kclDisassemble(kclCompiler*, kclBinary*, const char* kernel, kclLogCallback);
const void* if_kclGetDeviceBinary(kclCompiler*, kclBinary*, const char* kernel, size_t* size, kclError*);
kclError if_kclInsertSection(kclCompiler*, kclBinary*, const void* data, size_t size, kclSection);
const void* if_kclExtractSection(kclCompiler*, kclBinary*, size_t* size, kclSection, kclError*);
kclError if_kclRemoveSection(kclCompiler*, kclBinary*, kclSection);
kclError if_kclInsertSymbol(kclCompiler*, kclBinary*, const void* data, size_t size, kclSection,
                            const char* symbol);
const void* if_kclExtractSymbol(kclCompiler*, kclBinary*, size_t* size, kclSection, const char* symbol,
                                kclError*);
kclError if_kclRemoveSymbol(kclCompiler*, kclBinary*, kclSection, const char* symbol);
kclError if_kclQueryInfo(kclCompiler*, kclBinary*, kclQuery, const char* kernel, void* data, size_t* size);
kclError if_kclDbgAddArgument(kclCompiler*, kclBinary*, const char* kernel, const char* argument,
                              bool byValue);
kclError if_kclDbgRemoveArgument(kclCompiler*, kclBinary*, const char* kernel, const char* argument);

// ---- Front end (KCL_PHASE_FE): OpenCL, SPIR, HSAIL text, KIVIL text ----

kclLoaderData* OCLInit(kclCompiler*, kclBinary*, kclLogCallback, kclError*);
kclError OCLFini(kclLoaderData*);
kclLlvmModule* OCLFEToLLVMIR(kclLoaderData*, const char* source, size_t size, kclLlvmContext*, kclError*);
kclLlvmModule* OCLFEToSPIR(kclLoaderData*, const char* source, size_t size, kclLlvmContext*, kclError*);
kclLlvmModule* OCLFEToModule(kclLoaderData*, const char* data, size_t size, kclLlvmContext*, kclError*);
kclLlvmModule* RSLLVMIRToModule(kclLoaderData*, const char* data, size_t size, kclLlvmContext*, kclError*);
kclError OCLFEToISA(kclLoaderData*, const char* source, size_t size);

kclLoaderData* SPIRInit(kclCompiler*, kclBinary*, kclLogCallback, kclError*);
kclError SPIRFini(kclLoaderData*);
kclLlvmModule* SPIRToModule(kclLoaderData*, const char* data, size_t size, kclLlvmContext*, kclError*);

kclLoaderData* HSAILFEInit(kclCompiler*, kclBinary*, kclLogCallback, kclError*);
kclError HSAILFEFini(kclLoaderData*);
kclError HSAILFEToISA(kclLoaderData*, const char* text, size_t size);

kclLoaderData* KIVILInit(kclCompiler*, kclBinary*, kclLogCallback, kclError*);
kclError KIVILFini(kclLoaderData*);
kclError KIVILFEToISA(kclLoaderData*, const char* text, size_t size);

// ---- Linker (KCL_PHASE_LINK) ----

kclLoaderData* LinkInit(kclCompiler*, kclBinary*, kclLogCallback, kclError*);
kclError LinkFini(kclLoaderData*);
kclLlvmModule* OCLLinkPhase(kclLoaderData*, kclLlvmModule*, uint32_t count, kclLlvmModule** libraries,
                            kclLlvmContext*, kclError*);
kclLlvmModule* OCLLinkToLLVMIR(kclLoaderData*, kclLlvmModule*, kclLlvmContext*, kclError*);
kclLlvmModule* OCLLinkToSPIR(kclLoaderData*, kclLlvmModule*, kclLlvmContext*, kclError*);

// ---- Optimiser (KCL_PHASE_OPT) ----

kclLoaderData* OptInit(kclCompiler*, kclBinary*, kclLogCallback, kclError*);
kclError OptFini(kclLoaderData*);
kclLlvmModule* OptOptimize(kclLoaderData*, kclLlvmModule*, kclLlvmContext*, kclError*);

// ---- Code generator (KCL_PHASE_CG) ----

kclLoaderData* CodegenInit(kclCompiler*, kclBinary*, kclLogCallback, kclError*);
kclError CodegenFini(kclLoaderData*);
// Gives HSAIL text when `brigLoweringDisabled`, else a std::string with a BRIG image; both are the stage's.
void* CodegenPhase(kclLoaderData*, kclLlvmModule*, kclLlvmContext*, kclError*);
bool brigLoweringDisabled();

// ---- Back end (KCL_PHASE_BE) ----

kclLoaderData* BEInit(kclCompiler*, kclBinary*, kclLogCallback, kclError*);
kclError BEFini(kclLoaderData*);
// Finalises every kernel of the BRIG that the binary holds.
kclError BEAsmPhase(kclLoaderData*, const char* text, size_t size);
// Assembles HSAIL text into the binary's BRIG sections.
kclError BEAssemble(kclLoaderData*, const char* text, size_t size);
kclError BEDisassemble(kclLoaderData*, const char* kernel, const void* data, size_t size);

// ---- The HSAIL back end ----
// Its work entries take any stage that has a binary.

kclError HSAILAsmPhase(kclLoaderData*, const char* text, size_t size);
kclError HSAILAssemble(kclLoaderData*, const char* text, size_t size);
// Stores the text of a kernel's device code in the binary and hands it to the log callback.
kclError HSAILDisassemble(kclLoaderData*, const char* kernel, const void* code, size_t size);

// ---- The tables as the library fills them ----

constexpr kclLoaderHeader ownHeader(size_t size, kclPhaseInit init, kclPhaseFini fini) {
  return {size, 1, {}, nullptr, nullptr, init, fini};
}

inline constexpr kclFeLoader ownFrontEnd = {ownHeader(sizeof(kclFeLoader), OCLInit, OCLFini), OCLFEToLLVMIR,
                                            OCLFEToModule, OCLFEToISA};
inline constexpr kclLinkLoader ownLinker = {ownHeader(sizeof(kclLinkLoader), LinkInit, LinkFini),
                                            OCLLinkPhase, OCLLinkToLLVMIR, OCLLinkToSPIR};
inline constexpr kclOptLoader ownOptimizer = {ownHeader(sizeof(kclOptLoader), OptInit, OptFini), OptOptimize};
inline constexpr kclCgLoader ownCodeGenerator = {ownHeader(sizeof(kclCgLoader), CodegenInit, CodegenFini),
                                                 CodegenPhase};
inline constexpr kclBeLoader ownBackEnd = {ownHeader(sizeof(kclBeLoader), BEInit, BEFini), BEAsmPhase,
                                           BEAssemble, BEDisassemble};

// Who makes the loader data for a work entry. A phase library may leave entries to the library, and those
// can't work with its data.
template <class Loader, class Entry>
const kclLoaderHeader& headerFor(const Loader& table, const Loader& own, Entry Loader::*entry) {
  return !table.header.builtIn && table.*entry == own.*entry ? own.header : table.header;
}

}  // namespace kcl
