// Constants on their way between the client's records and a compiler of token streams.
#include "sc/core/client_shaders.h"

namespace sc {

namespace {

// `kind` is one of a source's three lists for each stage.
template <class Constants>
int Count(const _SC_SRCSHADER* source, Constants _SC_SRCSHADER::*kind, SCShaderStage stage) {
  // Has to come before the lists are indexed: a later stage gives -1 with or without a source.
  if (stage > SC_STAGE_COMPUTE) return -1;
  // A list that is null counts as empty, whatever its count says.
  return source && (source->*kind).lists[stage] ? static_cast<int>((source->*kind).counts[stage]) : 0;
}

template <class Constants>
auto Find(const _SC_SRCSHADER* source, Constants _SC_SRCSHADER::*kind, SCShaderStage stage, uint32_t index) {
  // The index is widened to a signed 64-bit number: against an unsigned index, a count of -1 would
  // become the largest number and let nearly every index through. As it stands, -1 and 0 both give
  // null, even for index 0.
  return int64_t{index} < Count(source, kind, stage) ? (source->*kind).lists[stage] + index : nullptr;
}

}  // namespace

int ClientShaders::NumDrawTimeFloatConstants(SCShaderStage stage) const {
  return Count(GetInShader(stage), &_SC_SRCSHADER::floatConstants, stage);
}

int ClientShaders::NumDrawTimeIntConstants(SCShaderStage stage) const {
  return Count(GetInShader(stage), &_SC_SRCSHADER::intConstants, stage);
}

int ClientShaders::NumDrawTimeBoolConstants(SCShaderStage stage) const {
  return Count(GetInShader(stage), &_SC_SRCSHADER::boolConstants, stage);
}

const SCSourceFloatConstant* ClientShaders::GetDrawTimeFloatConstant(SCShaderStage stage,
                                                                     uint32_t index) const {
  return Find(GetInShader(stage), &_SC_SRCSHADER::floatConstants, stage, index);
}

const SCSourceIntConstant* ClientShaders::GetDrawTimeIntConstant(SCShaderStage stage, uint32_t index) const {
  return Find(GetInShader(stage), &_SC_SRCSHADER::intConstants, stage, index);
}

const uint32_t* ClientShaders::GetDrawTimeBoolConstant(SCShaderStage stage, uint32_t index) const {
  return Find(GetInShader(stage), &_SC_SRCSHADER::boolConstants, stage, index);
}

SCInternalConstant* AppendConstant(ConstantKind kind, uint32_t number, uint32_t component,
                                   _SC_HWSHADER* record) {
  const auto list = static_cast<size_t>(kind);
  uint32_t& count = record->internalConstantCounts[list];
  // Tested before the count moves, so a refusal leaves the record as it was. With a capacity of 4,
  // a count of 3 still gets entry 3 and the count becomes 4; the next call gets null.
  if (!record->internalConstants[list] || count >= record->internalConstantCapacities[list]) return nullptr;
  SCInternalConstant* constant = &record->internalConstants[list][count++];
  *constant = {};
  constant->number = number;
  constant->component = component;
  return constant;
}

}  // namespace sc
