// Constants on their way between the client's records and a compiler of token streams.
#include "sc/core/client_shaders.h"

#include <algorithm>
#include <cstring>
#include <iterator>

namespace sc {

// ---- from the client ----

namespace {

// `kind` is one of a source's three lists for each stage.
template <class Constants>
int Count(const _SC_SRCSHADER* source, Constants _SC_SRCSHADER::*kind, SCShaderStage stage) {
  if (stage > SC_STAGE_COMPUTE) return -1;
  return source && (source->*kind).lists[stage] ? static_cast<int>((source->*kind).counts[stage]) : 0;
}

template <class Constants>
auto Find(const _SC_SRCSHADER* source, Constants _SC_SRCSHADER::*kind, SCShaderStage stage, uint32_t index) {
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

// ---- to the client ----

namespace {

struct ConstantKind {
  int list;             // which of a record's three
  uint32_t sourceType;  // of its literals
};
constexpr ConstantKind kFloat = {0, 1}, kInt = {1, 0}, kBool = {2, 2};

// A new entry at the end of a list, null when it is full.
template <class Entry>
Entry* Append(Entry* list, uint32_t* count, uint32_t capacity) {
  return list && *count < capacity ? &(list[(*count)++] = {}) : nullptr;
}

bool AddLiteral(ConstantKind kind, uint32_t index, uint32_t value, uint32_t component, _SC_HWSHADER* record) {
  SCInternalConstant* entry =
      Append(record->internalConstants[kind.list], &record->internalConstantCounts[kind.list],
             record->internalConstantCapacities[kind.list]);
  if (!entry) return false;
  entry->number = index;
  entry->component = component;
  entry->sourceType = kind.sourceType;
  entry->value = value;
  return true;
}

bool Define(ConstantKind kind, uint32_t index, uint32_t value, uint32_t component, _SC_HWSHADER* record) {
  constexpr uint32_t SCDefinedConstant::*kComponents[] = {&SCDefinedConstant::x, &SCDefinedConstant::y,
                                                          &SCDefinedConstant::z, &SCDefinedConstant::w};
  SCDefinedConstant* const list = record->definedConstants[kind.list];
  if (!list || component >= std::size(kComponents)) return false;
  uint32_t& count = record->definedConstantCounts[kind.list];
  SCDefinedConstant* entry =
      std::find_if(list, list + count, [&](const SCDefinedConstant& known) { return known.number == index; });
  if (entry == list + count) entry = Append(list, &count, record->definedConstantCapacities[kind.list]);
  if (!entry) return false;
  entry->number = index;
  entry->*kComponents[component] = value;
  return true;
}

}  // namespace

bool ExtFloatConstComponentToDriver(uint32_t index, float value, uint32_t component, _SC_HWSHADER* record,
                                    bool literal) {
  uint32_t bits;
  std::memcpy(&bits, &value, sizeof bits);
  return (literal ? AddLiteral : Define)(kFloat, index, bits, component, record);
}

bool ExtIntConstComponentToDriver(uint32_t index, int32_t value, uint32_t component, _SC_HWSHADER* record,
                                  bool literal) {
  return (literal ? AddLiteral : Define)(kInt, index, static_cast<uint32_t>(value), component, record);
}

bool ExtBoolConstComponentToDriver(uint32_t index, bool value, uint32_t component, _SC_HWSHADER* record,
                                   bool literal) {
  return (literal ? AddLiteral : Define)(kBool, index, value, component, record);
}

bool ExtRenderstateConstComponentToDriver(uint32_t index, uint32_t type, uint32_t value, uint32_t component,
                                          _SC_HWSHADER* record) {
  return AddLiteral({kFloat.list, type}, index, value, component, record);
}

}  // namespace sc
