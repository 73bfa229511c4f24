#pragma once
#include <array>
#include <optional>
#include <string>

#include "sc/brig/program_outline.h"
#include "sc/core/compiler.h"

namespace HSAIL_ASM {
class BrigContainer;
}

// A client's handle: turns the client's records into what the compiler takes, and its errors into return
// codes.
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

  // ---- what a compiler of token streams asks and tells the client ----

  // The records of the latest compile. The domain stage has none of its own, and BRIG is no such source.
  const _SC_SRCSHADER* GetInShader(SCShaderStage stage) const {
    return stage < kStages ? inShaders_[stage] : nullptr;
  }
  _SC_HWSHADER* GetOutShader(SCShaderStage stage) const {
    return stage < kStages ? outShaders_[stage] : nullptr;
  }

  // Constants that the client knows already. Stages behind the compute stage have -1 of them.
  int NumDrawTimeFloatConstants(SCShaderStage stage) const;
  int NumDrawTimeIntConstants(SCShaderStage stage) const;
  int NumDrawTimeBoolConstants(SCShaderStage stage) const;
  // Null where there is none.
  const SCSourceFloatConstant* GetDrawTimeFloatConstant(SCShaderStage stage, uint32_t index) const;
  const SCSourceIntConstant* GetDrawTimeIntConstant(SCShaderStage stage, uint32_t index) const;
  const uint32_t* GetDrawTimeBoolConstant(SCShaderStage stage, uint32_t index) const;

  // Note in a record what one component of a constant register has to hold: among the literals that the
  // compiler made, or among the constants that the shader defines. False when the list has no room.
  static bool ExtFloatConstComponentToDriver(uint32_t index, float value, uint32_t component,
                                             _SC_HWSHADER* record, bool literal);
  static bool ExtIntConstComponentToDriver(uint32_t index, int32_t value, uint32_t component,
                                           _SC_HWSHADER* record, bool literal);
  static bool ExtBoolConstComponentToDriver(uint32_t index, bool value, uint32_t component,
                                            _SC_HWSHADER* record, bool literal);
  // The same for a float that the client takes from its render state.
  static bool ExtRenderstateConstComponentToDriver(uint32_t index, uint32_t type, uint32_t value,
                                                   uint32_t component, _SC_HWSHADER* record);

 private:
  static constexpr uint32_t kStages = SC_STAGE_HULL + 1;

  bool IsValid(const HSAIL_ASM::BrigContainer& program, uint32_t serial);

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
  std::array<const _SC_SRCSHADER*, kStages> inShaders_ = {};
  std::array<_SC_HWSHADER*, kStages> outShaders_ = {};
};

namespace sc {

_E_SC_RETURNCODE ConvertErrorCode(int32_t error);

}  // namespace sc
