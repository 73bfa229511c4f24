#pragma once
#include "sc/client.h"
#include "sc/core/arena.h"
#include "sc/core/error.h"
#include "sc/core/options.h"

class SCCFG;
class SCInstScheduler;
class SCPatterns;
class SCRegAllocator;
class SCShaderInfo;
class SCTargetInfo;
struct KernelInfo;
namespace HSAIL_ASM {
class BrigContainer;
}
namespace llvm_sc {
class DwarfWriterSC;
}

// Chips as the compiler numbers them. Older ones have lower numbers and another road.
enum SCTargetChip : int32_t {
  SCCHIP_NONE = 0,
  SCCHIP_VESSA = 17,
  SCCHIP_SABREL = 18,
  SCCHIP_BRIMMEL = 19,
  SCCHIP_QUOR = 20
};

// Kinds of temporary registers, each with numbers of its own.
enum SCRegType : int32_t;

// What belongs to one compile. It begins empty and is dropped as a whole, together with the arenas that its
// pointers lead into.
struct SCCompileState {
  const SCClientCompileState* clientState = nullptr;
  _SC_HWSHADER* output = nullptr;

  SCCFG* cfg = nullptr;
  SCTargetInfo* target = nullptr;
  KernelInfo* kernel = nullptr;  // what its translation found out
  SCShaderInfo* shaderInfo = nullptr;
  llvm_sc::DwarfWriterSC* debugWriter = nullptr;  // null: no debug information is wanted
  SCInstScheduler* scheduler = nullptr;
  SCRegAllocator* regAllocator = nullptr;

  uint32_t maxGroupSize = 0;  // work-items that a group of the kernel may have; 0: unknown

  int32_t nextInstId = 0;
  int32_t nextTemp[4] = {};  // by kind: see NewTemp
};

// The shader compiler behind one client handle. Passes reach everything that they share through it. Compiles
// follow one another on it; two compilers may work at the same time.
class CompilerBase : public SCCompileState {
 public:
  CompilerBase(const _SC_SC2CLIENT_INTERFACE& client, SCTargetChip chip);
  ~CompilerBase();
  CompilerBase(const CompilerBase&) = delete;
  CompilerBase& operator=(const CompilerBase&) = delete;

  // Compiles one kernel of a program that has been checked. Returns SCERR_NONE and the filled record, or what
  // went wrong. Nothing is thrown.
  SCErrorCode CompileBRIG(const _SC_SRCBRIG& source, HSAIL_ASM::BrigContainer& program, _SC_HWSHADER* record);

  // Ends the compile.
  [[noreturn]] void Error(SCErrorCode code, int32_t value = -1);

  bool OptFlagIsOn(int flag) const { return options.IsOn(flag); }
  // The client wants debug information, or code that a debugger can stop.
  bool GenerateDebugInfo() const { return clientState->stageFlags & kStageWantsDebugInfo; }
  bool EnableDebugSupport() const { return clientState->stageFlags & kStageWantsDebugSupport; }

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

  // Gives back what is kept between compiles.
  void TrimSpace() { ReleasePatterns(); }
  void ReleasePatterns();

  const _SC_SC2CLIENT_INTERFACE client;
  const SCTargetChip targetChip;
  SCOptions options;

  Arena irArena;    // instructions, operands, blocks, regions: whatever outlives a pass
  Arena passArena;  // a pass's own objects; emptied after each pass
  Arena tempArena;  // for a pass to empty whenever it likes

  // The peephole patterns, built when first needed and kept for later compiles. `patterns` stays null until
  // the set is whole.
  Arena patternArena;
  SCPatterns* patterns = nullptr;

 private:
  void Compile(HSAIL_ASM::BrigContainer& program, uint32_t kernelDirective);
  void DropCompile();
};

// Built in: compiler.cpp
