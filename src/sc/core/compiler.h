#pragma once
#include "sc/client.h"
#include "sc/core/arena.h"
#include "sc/core/error.h"
#include "sc/core/options.h"

namespace sc {

class SCCFG;
class AllocatedRegisters;
class SCShaderInfo;
class TargetInfo;
struct KernelInfo;
struct ProgramOutline;

// Kinds of temporary registers, each with numbers of its own.
enum SCRegType : int16_t;

// What belongs to one compile. It begins empty and is dropped as a whole, together with the arenas that its
// pointers lead into.
struct CompileState {
  const SCClientCompileState* clientState = nullptr;
  _SC_HWSHADER* output = nullptr;
  const ProgramOutline* outline = nullptr;  // null: the translation makes its own

  SCCFG* cfg = nullptr;
  TargetInfo* target = nullptr;
  KernelInfo* kernel = nullptr;  // what its translation found out
  SCShaderInfo* shaderInfo = nullptr;
  AllocatedRegisters* allocatedRegisters = nullptr;

  uint32_t maxGroupSize = 0;  // work-items that a group of the kernel may have; 0: unknown

  // Where the client placed the program's own variables that the kernel names.
  uint64_t firstVariable = UINT64_MAX;
  uint64_t endOfVariables = 0;

  int32_t nextInstId = 0;
  int32_t nextTemp[4] = {};  // by kind: see NewTemp
};

// The shader compiler behind one client handle. Passes reach everything that they share through it. Compiles
// follow one another on it; two compilers may work at the same time.
class CompilerBase : public CompileState {
 public:
  CompilerBase(const _SC_SC2CLIENT_INTERFACE& client, TargetChip chip);
  virtual ~CompilerBase();
  CompilerBase(const CompilerBase&) = delete;
  CompilerBase& operator=(const CompilerBase&) = delete;

  // Ends the compile.
  [[noreturn]] void Error(ErrorCode code, int32_t value = -1);
  // The same, where there is more to say than the code's text: the client gets the reason for its build log.
  [[noreturn]] void Fail(ErrorCode code, const char* reason);

  bool OptFlagIsOn(int flag) const { return options.IsOn(flag); }
  void ResetOptFlag(int flag) { options.ResetOptFlag(flag); }
  // For a graph without regions: switches off what relies on them, for this compile.
  void SwitchOffStructuredPasses();
  // The client wants debug information, or code that a debugger can stop.
  bool GenerateDebugInfo() const { return clientState->stageFlags & SCCLIENT_DEBUG_INFO; }
  bool EnableDebugSupport() const { return clientState->stageFlags & SCCLIENT_DEBUG_SUPPORT; }

  // The number for a new SCREG_VTEMP, SCREG_STEMP, SCREG_BOOL or SCREG_MTEMP.
  int32_t NewTemp(SCRegType kind);

  // The client's memory. Malloc ends the compile when there is none left.
  void* Malloc(uint32_t bytes);
  void Free(void* memory);
  // Memory that the client keeps after the compile: for machine code, whose address lands in `address`, too,
  // and for other results. Without any the compile ends; VessaClientBuffer gives null to a client that has no
  // such function.
  void* VessaCodeBuffer(uint32_t bytes, void** address);
  void* VessaClientBuffer(uint32_t bytes);

  // Gives back what a compile took or, with `all`, also what is kept between compiles.
  void ReleaseSpace(bool all);
  // Gives back what is kept between compiles.
  void TrimSpace() { ReleaseSpace(true); }

  const _SC_SC2CLIENT_INTERFACE client;
  const TargetChip targetChip;
  Options options;

  ChunkPool chunks{this};
  Arena irArena;    // blocks, regions and whatever else outlives a pass
  Arena instArena;  // instructions and their operands; see CompactInstructions
  Arena passArena;  // a pass's own objects; emptied after each pass
  Arena tempArena;  // for a pass to empty whenever it likes
};

}  // namespace sc
