// What the compiler does for its passes: memory, and the way out of a failed compile.
#include "sc/core/compiler.h"

#include <cstdarg>

namespace sc {
namespace {

// Bytes kept for the next compile: enough for kernels of about ten thousand instructions.
constexpr size_t kReserve = size_t{16} << 20;

// The client's function gets the format and the va_list as they are, and the formatting is left to
// it.
void PrintTo(const _SC_SC2CLIENT_INTERFACE& client, const char* format, ...) {
  va_list arguments;
  va_start(arguments, format);
  if (client.outputDebugString) client.outputDebugString(client.client, "", format, arguments);
  va_end(arguments);
}

}  // namespace

CompilerBase::CompilerBase(const _SC_SC2CLIENT_INTERFACE& client, TargetChip chip)
    : client(client), targetChip(chip), irArena(this), instArena(this), passArena(this), tempArena(this) {
  options.InitTargetOptFlags(chip);
}

CompilerBase::~CompilerBase() { ReleaseSpace(true); }

// The state goes first, because its pointers lead into the arenas. The arenas come before Trim,
// which can only give back chunks that have returned to the pool. The options are no part of
// CompileState and stay.
void CompilerBase::ReleaseSpace(bool all) {
  static_cast<CompileState&>(*this) = CompileState();
  for (Arena* arena : {&tempArena, &passArena, &instArena, &irArena}) arena->ReleaseInternal();
  chunks.Trim(all ? 0 : kReserve);
}

void CompilerBase::Error(ErrorCode code, int32_t value) { throw CompileError{code, value}; }

void CompilerBase::Fail(ErrorCode code, const char* reason) {
  // Has to be printed first, as Error throws and doesn't come back.
  PrintTo(client, "Error: %s\n", reason);
  Error(code);
}

void* CompilerBase::Malloc(uint32_t bytes) {
  void* memory = client.allocSysMem(client.client, bytes);
  if (!memory) Error(SCERR_OUT_OF_MEMORY);
  return memory;
}

void CompilerBase::Free(void* memory) { client.freeSysMem(client.client, memory); }

void* CompilerBase::VessaCodeBuffer(uint32_t bytes, void** address) {
  // A client without allocShaderMem is treated like one that has run out of memory, so the caller
  // never sees null.
  void* memory = client.allocShaderMem ? client.allocShaderMem(client.client, bytes, address) : nullptr;
  if (!memory) Error(SCERR_OUT_OF_MEMORY);
  return memory;
}

void* CompilerBase::VessaClientBuffer(uint32_t bytes) {
  // Here a missing function isn't an error, so callers have to expect null; null from a function
  // that exists ends the compile.
  if (!client.allocRetainedSysMem) return nullptr;
  void* address = nullptr;
  void* memory = client.allocRetainedSysMem(client.client, bytes, &address);
  if (!memory) Error(SCERR_OUT_OF_MEMORY);
  return memory;
}

void CompilerBase::SwitchOffStructuredPasses() {
  for (int flag : {SCFLAG_STRENGTH_REDUCTION, SCFLAG_BLOCK_VALUES, SCFLAG_VALUE_NUMBERING, SCFLAG_CODE_MOTION,
                   SCFLAG_INDUCTION, SCFLAG_LOOP_EXTRA_EDGE, SCFLAG_REMOVE_BRANCHES, SCFLAG_REFINE_MEMORY,
                   SCFLAG_FLATTEN_IFS, SCFLAG_TRANSFORM_SCRATCH})
    ResetOptFlag(flag);
}

}  // namespace sc
