#pragma once
#include "sc/core/compiler.h"

// A client's handle: the border between its records and callbacks and the compiler.
class CompilerExternal {
 public:
  // Takes memory for the compiler from the client. Without it, every compile returns E_SC_OUT_OF_MEMORY.
  explicit CompilerExternal(const _SC_SC2CLIENT_INTERFACE& client);
  ~CompilerExternal();
  CompilerExternal(const CompilerExternal&) = delete;
  CompilerExternal& operator=(const CompilerExternal&) = delete;

  bool CompilerConstructionSucceeded() const { return compiler_ != nullptr; }

  _E_SC_RETURNCODE CompileBRIG(const _SC_SRCBRIG* source, _SC_HWSHADER* output);
  void TrimSpace();

  const _SC_SC2CLIENT_INTERFACE& client() const { return client_; }
  // The records of the compile in progress; null outside one.
  const _SC_SRCBRIG* source() const { return source_; }

  // Memory that the client keeps after the compile: for machine code, whose address lands in `address`, and
  // for other results. Without memory the compile ends. VessaClientBuffer gives null when the client has no
  // such function.
  void* VessaCodeBuffer(uint32_t bytes, void** address);
  void* VessaClientBuffer(uint32_t bytes);

 private:
  _SC_SC2CLIENT_INTERFACE client_;
  CompilerBase* compiler_ = nullptr;
  const _SC_SRCBRIG* source_ = nullptr;
};

// The chip of an instruction set, SCCHIP_NONE when the compiler knows none.
SCTargetChip TargetChipOf(uint32_t instructionSet);
_E_SC_RETURNCODE ConvertErrorCode(int32_t error);

// Built in: external.cpp
