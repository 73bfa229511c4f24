// The functions that clients call, and their table.
#include <new>

#include "sc/client.h"
#include "sc/core/chip.h"
#include "sc/dump/dump.h"
#include "shader_interface/external.h"
#include "shader_interface/kivil.h"
#include "support/float_environment.h"

using namespace sc;

namespace {

// ---- handles ----

_E_SC_RETURNCODE SCDestroy(CompilerExternal* handle) {
  if (!handle) return E_SC_NOT_INITIALIZED;
  // This has to be a copy: the handle holds the client's functions, and freeSysMem is called after
  // the destructor has ended the handle's members.
  const _SC_SC2CLIENT_INTERFACE client = handle->client();
  handle->~CompilerExternal();
  client.freeSysMem(client.client, handle);
  return E_SC_OK;
}

CompilerExternal* Create(const _SC_SC2CLIENT_INTERFACE* client, const _SC_CLIENT2SC_CAPS* caps, int) {
  // SCCreate doesn't test the instruction set, so the table offers this function in its place.
  // Null caps are left for SCCreate to refuse, and the last argument is ignored.
  if (!client || !FactsOfInstructionSet(client->instructionSet).inExportTable) return nullptr;
  return SCCreate(client, caps);
}

_E_SC_RETURNCODE SCTrimMemory(CompilerExternal* handle) {
  if (!handle) return E_SC_NOT_INITIALIZED;
  // The handle stays, but the program it remembers as valid is dropped, so the next CompileBRIG
  // validates again.
  handle->TrimSpace();
  return E_SC_OK;
}

// ---- compiles ----

_E_SC_RETURNCODE SCCompileBRIG(CompilerExternal* handle, const _SC_SRCBRIG* source, _SC_HWSHADER* output) {
  // Declared ahead of the call and alive until the function returns, so the whole compile runs
  // within it. The token stream compiles and the dumps below follow the same pattern.
  const kcl::DefaultFloatEnvironment floats;
  return handle ? handle->CompileBRIG(source, output) : E_SC_NOT_INITIALIZED;
}

_E_SC_RETURNCODE SCCompileShader(CompilerExternal* handle, const _SC_SRCSHADER* source,
                                 _SC_HWSHADER* output) {
  const kcl::DefaultFloatEnvironment floats;
  return handle ? handle->CompileShader(source, output) : E_SC_NOT_INITIALIZED;
}

_E_SC_RETURNCODE SCMergeShaderPair(CompilerExternal* handle, const _SC_SRCSHADER* first,
                                   const _SC_SRCSHADER* second, _SC_HWSHADER* output) {
  const kcl::DefaultFloatEnvironment floats;
  return handle ? handle->MergeShaderPair(first, second, output) : E_SC_NOT_INITIALIZED;
}

_E_SC_RETURNCODE SCCompileShaderPair(void* pair) { return pair ? E_SC_OK : E_SC_NOT_INITIALIZED; }

// ---- dumps ----

void SCDumpSrcShaderData(void* client, const _SC_SRCSHADER* source, SCPrintCallback print) {
  const kcl::DefaultFloatEnvironment floats;
  DumpSrcShaderData(client, source, print);
}

void SCDumpHwShader(void* client, const _SC_HWSHADER* shader, const void* code, const void* copyShaderCode,
                    SCPrintCallback print) {
  const kcl::DefaultFloatEnvironment floats;
  DumpHwShader(client, shader, code, copyShaderCode, print);
}

void SCDumpHwShaderData(void* client, const _SC_HWSHADER* shader, SCPrintCallback print) {
  const kcl::DefaultFloatEnvironment floats;
  DumpHwShaderData(client, shader, print);
}

void SCDumpHwFetchShader(void* client, const void* code, uint32_t size, uint32_t instructionSet,
                         const SCPrintCallback* print) {
  const kcl::DefaultFloatEnvironment floats;
  DumpHwFetchShader(client, code, size, instructionSet, print);
}

void SCDumpHwShaderRaw() {}

// The order must be that of SCExportTable's members, because the values are assigned by position.
// The build doesn't catch each mix-up: SCDestroy and SCTrimMemory have the same type, so
// exchanging them would go unnoticed.
constexpr SCExportTable kExports = {Create,
                                    SCDestroy,
                                    SCCompileShader,
                                    SCCompileBRIG,
                                    SCMergeShaderPair,
                                    SCDumpILShader,
                                    SCCompileShaderPair,
                                    SCGetInstructionSet,
                                    SCGetSCOption,
                                    SCSetSCOption,
                                    SCDumpSrcShaderData,
                                    SCDumpHwShader,
                                    SCDumpHwShaderData,
                                    SCDumpHwFetchShader,
                                    SCDumpHwShaderRaw,
                                    ILMacroExpand,
                                    SCGetErrorMessage,
                                    SCTrimMemory};

}  // namespace

extern "C" {

_E_SC_RETURNCODE SCCheckCompatibility(uint32_t version, uint32_t tableSize) {
  // The version's upper 16 bits may be 0 or 1: 0x00010005 passes and 0x00020000 doesn't. The size
  // must match exactly, because SCGetExportFunctions writes a whole table into the caller's
  // memory.
  return version >> 16 <= 1 && tableSize == sizeof(SCExportTable) ? E_SC_OK : E_SC_BAD_PROGRAM;
}

_E_SC_RETURNCODE SCGetExportFunctions(SCExportTable* table) {
  if (!table) return E_SC_NOT_INITIALIZED;
  *table = kExports;
  return E_SC_OK;
}

CompilerExternal* SCCreate(const _SC_SC2CLIENT_INTERFACE* client, const _SC_CLIENT2SC_CAPS* caps) {
  if (!client || !caps) return nullptr;
  // The callback brigDirectiveAllocOffset may be missing and isn't tested here, because the
  // constructor of CompilerExternal puts a substitute in its place.
  if (!client->allocSysMem || !client->freeSysMem || !client->queryRegistry || !client->openFile ||
      !client->closeFile || !client->writeFile || !client->readFile)
    return nullptr;
  void* memory = Allocate(*client, sizeof(CompilerExternal));
  if (!memory) return nullptr;
  // The memory comes from the client's allocator, so a handle has to end through SCDestroy, which
  // runs the destructor and then calls freeSysMem. A plain delete would give the memory to the
  // wrong heap.
  auto* handle = new (memory) CompilerExternal(*client);
  if (handle->CompilerConstructionSucceeded()) return handle;
  // The constructor returns no code, so a failure inside it is noticed only now, when the handle
  // already exists and has to be destroyed. Delete skips null pointers, so a compiler that was
  // never made does no harm.
  SCDestroy(handle);
  return nullptr;
}

}  // extern "C"
