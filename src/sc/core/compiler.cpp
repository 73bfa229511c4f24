// One compile from its start to its end, whether that is the client's record or an error.
#include "sc/core/compiler.h"

#include <cstdarg>
#include <exception>
#include <new>

#include "sc/brig/passes.h"
#include "sc/core/pass_list.h"
#include "sc/emit/shader_info.h"
#include "sc/ir/inst.h"
#include "sc/target/target_info.h"

namespace {

void PrintTo(const _SC_SC2CLIENT_INTERFACE& client, const char* format, ...) {
  va_list arguments;
  va_start(arguments, format);
  if (client.outputDebugString) client.outputDebugString(client.client, "", format, arguments);
  va_end(arguments);
}

}  // namespace

CompilerBase::CompilerBase(const _SC_SC2CLIENT_INTERFACE& client, TargetChip chip)
    : client(client), targetChip(chip), irArena(this), passArena(this), tempArena(this), patternArena(this) {
  options.InitTargetOptFlags(chip);
}

CompilerBase::~CompilerBase() { ReleaseSpace(true); }

SCErrorCode CompilerBase::CompileBRIG(const _SC_SRCBRIG& source, HSAIL_ASM::BrigContainer& program,
                                      _SC_HWSHADER* record) {
  SCErrorCode result = SCERR_NONE;
  try {
    clientState = source.state;
    output = record;
    output->shaderStage = SC_STAGE_COMPUTE;
    output->instructionSet = client.instructionSet;
    options.SetOptFlagsWithDriver(source.u32SCOptions, SCOPTMODE_BRIG);
    Compile(program, source.kernelDirective);
  } catch (const SCCompileError& error) {
    result = error.code;
  } catch (const std::bad_alloc&) {
    result = SCERR_OUT_OF_MEMORY;
  } catch (const std::exception&) {
    result = SCERR_INTERNAL;
  }
  ReleaseSpace(false);
  return result;
}

void CompilerBase::Compile(HSAIL_ASM::BrigContainer& program, uint32_t kernelDirective) {
  if (targetChip < SCCHIP_VESSA || targetChip > SCCHIP_BRIMMEL) Error(SCERR_UNKNOWN_CHIP);
  target = irArena.New<SCTargetInfo>(this);
  SCPassState state{program, kernelDirective};
  TranslateBrig(*this, state);
  passArena.ReleaseInternal();
  SCCreateShaderInfo(*this, state);
  GenerateCodeUsingNewIR(state);
}

void CompilerBase::GenerateCodeUsingNewIR(SCPassState& state) {
  RunPasses(*this, state);
  if (!state.written) Error(SCERR_UNKNOWN);
}

SCErrorCode CompilerBase::CompileShader(_SC_HWSHADER*, const void*, const uint32_t*, CompilerExternal*) {
  return SCERR_NONE;
}

SCErrorCode CompilerBase::MergeShaderPair(_SC_HWSHADER*, const void*, const void*, const uint32_t*,
                                          const uint32_t*, CompilerExternal*) {
  return SCERR_NONE;
}

void CompilerBase::ReleaseSpace(bool all) {
  static_cast<SCCompileState&>(*this) = SCCompileState();
  if (all || !patterns) ReleasePatterns();  // a set that an error left half built goes, too
  for (Arena* arena : {&tempArena, &passArena, &irArena}) arena->ReleaseInternal();
}

void CompilerBase::Error(SCErrorCode code, int32_t value) { throw SCCompileError{code, value}; }

void CompilerBase::Fail(SCErrorCode code, const char* reason) {
  PrintTo(client, "Error: %s\n", reason);
  Error(code);
}

int32_t CompilerBase::NewTemp(SCRegType kind) {
  assert(IsTempReg(kind));
  return nextTemp[kind - SCREG_VTEMP]++;
}

void* CompilerBase::Malloc(uint32_t bytes) {
  void* memory = client.allocSysMem(client.client, bytes);
  if (!memory) Error(SCERR_OUT_OF_MEMORY);
  return memory;
}

void CompilerBase::Free(void* memory) { client.freeSysMem(client.client, memory); }

void* CompilerBase::VessaCodeBuffer(uint32_t bytes, void** address) {
  void* memory = client.allocShaderMem ? client.allocShaderMem(client.client, bytes, address) : nullptr;
  if (!memory) Error(SCERR_OUT_OF_MEMORY);
  return memory;
}

void* CompilerBase::VessaClientBuffer(uint32_t bytes) {
  if (!client.allocRetainedSysMem) return nullptr;
  void* address = nullptr;
  void* memory = client.allocRetainedSysMem(client.client, bytes, &address);
  if (!memory) Error(SCERR_OUT_OF_MEMORY);
  return memory;
}

void CompilerBase::ReleasePatterns() {
  patterns = nullptr;
  patternArena.ReleaseInternal();
}
