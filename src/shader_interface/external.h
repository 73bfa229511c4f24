#pragma once
#include <array>
#include <optional>
#include <string>

#include "sc/brig/program_outline.h"
#include "sc/core/compiler.h"

namespace HSAIL_ASM {
class BrigContainer;
}
namespace ilc {
class Compiler;
}

// Memory from the client. Null when there is none, which a client may also say by an exception.
void* Allocate(const _SC_SC2CLIENT_INTERFACE& client, uint32_t size);

// A client's handle: turns the client's records into what the compilers take, and their errors into return
// codes. Nothing is thrown.
struct CompilerExternal {
  // Takes memory for the compiler from the client.
  explicit CompilerExternal(const _SC_SC2CLIENT_INTERFACE& client);
  ~CompilerExternal();
  CompilerExternal(const CompilerExternal&) = delete;
  CompilerExternal& operator=(const CompilerExternal&) = delete;

  // False when there was no memory. The handle is of no use then.
  bool CompilerConstructionSucceeded() const { return compiler_ != nullptr; }

  _E_SC_RETURNCODE CompileBRIG(const _SC_SRCBRIG* source, _SC_HWSHADER* output);
  _E_SC_RETURNCODE CompileShader(const _SC_SRCSHADER* source, _SC_HWSHADER* output);
  _E_SC_RETURNCODE MergeShaderPair(const _SC_SRCSHADER* first, const _SC_SRCSHADER* second,
                                   _SC_HWSHADER* output);
  void TrimSpace();

  const _SC_SC2CLIENT_INTERFACE& client() const { return client_; }

 private:
  bool IsValid(const HSAIL_ASM::BrigContainer& program, uint32_t serial);
  // Takes memory from the client. Null when there is none.
  template <class Compiler>
  Compiler* NewCompiler() const;
  void Delete(sc::CompilerBase* compiler) const;
  ilc::Compiler* ShaderCompiler();

  _SC_SC2CLIENT_INTERFACE client_;
  // The latest good program, known by its serial number or else by its sections. Its other kernels don't have
  // to wait for a validation of the whole.
  struct ValidProgram {
    uint32_t serial = 0;
    std::array<std::string, 4> sections;
    sc::ProgramOutline outline;
  };
  std::optional<ValidProgram> valid_;
  sc::CompilerBase* compiler_ = nullptr;
  ilc::Compiler* shaders_ = nullptr;  // made for the first token stream
};
