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
  SCCFG* cfg = nullptr;
  SCTargetInfo* target = nullptr;
  SCShaderInfo* shaderInfo = nullptr;
  llvm_sc::DwarfWriterSC* debugWriter = nullptr;  // null: no debug information is wanted
  SCInstScheduler* scheduler = nullptr;
  SCRegAllocator* regAllocator = nullptr;
  _SC_HWSHADER* output = nullptr;

  int32_t nextInstId = 0;
  int32_t nextTemp[4] = {};  // by kind: see NewTemp
};

// The shader compiler behind one client handle. Passes reach everything that they share through it. Compiles
// follow one another on it; two compilers may work at the same time.
class CompilerBase : public SCCompileState {
 public:
  // Copies the client's functions; `external` leads to its records.
  CompilerBase(const _SC_SC2CLIENT_INTERFACE& client, SCTargetChip chip, CompilerExternal* external);
  ~CompilerBase();
  CompilerBase(const CompilerBase&) = delete;
  CompilerBase& operator=(const CompilerBase&) = delete;

  // Compiles the kernel whose directive stands at an offset. Fills `output` and returns SCERR_NONE, or
  // returns what went wrong. Nothing is thrown.
  SCErrorCode CompileBRIG(_SC_HWSHADER* output, HSAIL_ASM::BrigContainer& program, uint32_t kernelDirective,
                          const uint32_t* clientOptions);

  // Ends the compile.
  [[noreturn]] void Error(SCErrorCode code, int32_t value = -1);

  bool OptFlagIsOn(int flag) const { return options.IsOn(flag); }
  // The client wants debug information, or code that a debugger can stop.
  bool GenerateDebugInfo() const;
  bool EnableDebugSupport() const;
  const SCClientCompileState& clientState() const;

  // The number for a new SCREG_VTEMP, SCREG_STEMP, SCREG_BOOL or SCREG_MTEMP.
  int32_t NewTemp(SCRegType kind);

  // The client's memory. Malloc ends the compile when there is none left.
  void* Malloc(uint32_t bytes);
  void Free(void* memory);

  // Gives back what is kept between compiles.
  void TrimSpace() { ReleasePatterns(); }
  void ReleasePatterns();

  const _SC_SC2CLIENT_INTERFACE client;
  CompilerExternal* const external;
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
