#pragma once
#include <array>
#include <string>

#include "sc/core/compiler.h"

// A client's handle: turns the client's records into what the compiler takes, and its errors into return
// codes.
class CompilerExternal {
 public:
  // Takes memory for the compiler from the client.
  explicit CompilerExternal(const _SC_SC2CLIENT_INTERFACE& client);
  ~CompilerExternal();
  CompilerExternal(const CompilerExternal&) = delete;
  CompilerExternal& operator=(const CompilerExternal&) = delete;

  // False when there was no memory. The handle is of no use then.
  bool CompilerConstructionSucceeded() const { return compiler_ != nullptr; }

  _E_SC_RETURNCODE CompileBRIG(const _SC_SRCBRIG* source, _SC_HWSHADER* output);
  void TrimSpace();

  const _SC_SC2CLIENT_INTERFACE& client() const { return client_; }

 private:
  bool IsValid(const HSAIL_ASM::BrigContainer& program);

  _SC_SC2CLIENT_INTERFACE client_;
  // The sections of the latest good program. Its other kernels don't have to wait for a validation of the
  // whole.
  std::array<std::string, 4> validated_;
  CompilerBase* compiler_ = nullptr;
};

// The chip of an instruction set, SCCHIP_NONE when the compiler knows none.
SCTargetChip TargetChipOf(uint32_t instructionSet);
const char* TargetChipName(SCTargetChip chip);
_E_SC_RETURNCODE ConvertErrorCode(int32_t error);

// Built in: external.cpp
