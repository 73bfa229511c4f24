#pragma once
#include <array>

#include "sc/client.h"

namespace sc {

// The client's records of the token streams that are compiled, by stage: what a compiler reads there, and
// what it reports.
class ClientShaders {
 public:
  ClientShaders() = default;
  // One shader, whatever its stage.
  ClientShaders(const _SC_SRCSHADER* source, _SC_HWSHADER* output) {
    in_.fill(source);
    out_.fill(output);
  }
  // A vertex and a geometry shader that run as one.
  ClientShaders(const _SC_SRCSHADER* vertex, const _SC_SRCSHADER* geometry, _SC_HWSHADER* output) {
    in_[SC_STAGE_VERTEX] = in_[SC_STAGE_PIXEL] = vertex;
    in_[SC_STAGE_GEOMETRY] = geometry;
    out_[SC_STAGE_VERTEX] = output;
  }

  // Null for the domain stage, which has no records of its own.
  const _SC_SRCSHADER* GetInShader(SCShaderStage stage) const {
    return stage < kStages ? in_[stage] : nullptr;
  }
  _SC_HWSHADER* GetOutShader(SCShaderStage stage) const { return stage < kStages ? out_[stage] : nullptr; }

  // Constants that the client knows already. Stages behind the compute stage have -1 of them.
  int NumDrawTimeFloatConstants(SCShaderStage stage) const;
  int NumDrawTimeIntConstants(SCShaderStage stage) const;
  int NumDrawTimeBoolConstants(SCShaderStage stage) const;
  // Null where there is none.
  const SCSourceFloatConstant* GetDrawTimeFloatConstant(SCShaderStage stage, uint32_t index) const;
  const SCSourceIntConstant* GetDrawTimeIntConstant(SCShaderStage stage, uint32_t index) const;
  const uint32_t* GetDrawTimeBoolConstant(SCShaderStage stage, uint32_t index) const;

 private:
  static constexpr uint32_t kStages = SC_STAGE_HULL + 1;

  std::array<const _SC_SRCSHADER*, kStages> in_ = {};
  std::array<_SC_HWSHADER*, kStages> out_ = {};
};

// A new entry among the constants that the client has to set, for one component of a register. Null when the
// record has no room for more of its kind.
enum class ConstantKind { Float, Int, Bool };
SCInternalConstant* AppendConstant(ConstantKind kind, uint32_t number, uint32_t component,
                                   _SC_HWSHADER* record);

}  // namespace sc
