#include "finalizer/kivil_text/parser.h"
#include "kcl_kivil_text.h"
#include "support/text.h"

// A compile unit: its components, and how they refer to each other.
namespace llvm {
inline namespace kivil {
namespace {

using kcl::endsWith;
using kcl::startsWith;

template <class Record>
const Record* recordOf(const MDBlock& block, const std::string& name,
                       const Record* (MDType::*asKind)() const) {
  const auto found = block.recordsByName.find(name);
  return found == block.recordsByName.end() ? nullptr : (found->second->*asKind)();
}

}  // namespace

// ---- components ----

void MDBlock::process() {
  for (const std::unique_ptr<MDType>& record : records) recordsByName[record->name] = record.get();
}

void ILFunc::process() {
  uint32_t line = getBaseLineNum();
  for (const std::string& statement : statements) {
    if (startsWith(statement, ";.")) tmpLineTable[statement.substr(0, statement.find(':'))] = line;
    ++line;
  }
}

bool ILFunc::isKernel() const { return startsWith(name, "__OpenCL") && endsWith(name, "_kernel"); }

int64_t ILFunc::getTmpLineNumber(const std::string& label) const {
  const auto found = tmpLineTable.find(label);
  return found == tmpLineTable.end() ? -1 : int64_t{found->second};
}

void Data::process() {
  if (values.size() < 2) return;
  offset = getAsUnsignedInteger(values[0]).value_or(offset);
  second = getAsUnsignedInteger(values[1]).value_or(second);
  values.erase(values.begin(), values.begin() + 2);
}

void DataSection::process() {
  for (Data& data : dataLines) data.process();
}

// ---- the unit ----

CompUnit::CompUnit(std::string_view text) {
  if (!KIVILMDParser(text, *this).parse()) syntaxError_ = "syntax error";
  process();
}

CompUnit::~CompUnit() = default;

void CompUnit::addComponents(std::vector<std::unique_ptr<Component>> run) {
  for (std::unique_ptr<Component>& component : run) {
    if (ILFunc* function = component->getIL()) functions.push_back(function);
    if (DBSection* section = component->getDebug()) debugSections.push_back(section);
    if (DataSection* section = component->getData()) dataSections.push_back(section);
    if (MDBlock* block = component->getMetadata()) mdBlocks.push_back(block);
    if (DummyMacro* dummy = component->getDummyMacro())
      dummyMacro = dummy;
    else if (Macro* macro = component->getMacro())
      macros.push_back(macro);
    components.push_back(std::move(component));
  }
}

// The main function has the first lines, behind those of a dummy macro, and the others follow in text order.
void CompUnit::process() {
  uint32_t line = 0;
  if (mainFunc) {
    mainFunc->setLineNum(dummyMacro ? 6 : 0);
    line = mainFunc->getLineNum();
  }
  for (ILFunc* function : functions) {
    function->setLineNum(line);
    line = function->getLineNum();
    if (function->isKernel()) kernels.push_back(function);
    funcsById[function->funcId] = function;
  }
  for (const std::unique_ptr<Component>& component : components) component->process();
  linkFunctions();
}

// A function's metadata names it and the functions that it calls by their ids.
void CompUnit::linkFunctions() {
  std::map<uint32_t, const MDBlock*> blocksById;
  for (const MDBlock* block : mdBlocks)
    if (const auto* id = recordOf(*block, ";uniqueid", &MDType::getMDInt))
      blocksById.emplace(id->value, block);
  for (const auto& [id, function] : funcsById) {
    const auto block = blocksById.find(id);
    if (block == blocksById.end()) continue;
    function->mdBlock = block->second;
    const auto* calls = recordOf(*block->second, ";function", &MDType::getMDIntList);
    if (calls && !calls->values.empty())  // the first number is the count
      function->callees.insert(calls->values.begin() + 1, calls->values.end());
  }
}

const ILFunc* CompUnit::function(uint32_t id) const {
  const auto found = funcsById.find(id);
  return found == funcsById.end() ? nullptr : found->second;
}

std::set<uint32_t> CompUnit::getAllDepFuncs(const ILFunc& function) const {
  std::set<uint32_t> ids{function.funcId};
  std::vector<const ILFunc*> pending{&function};
  while (!pending.empty()) {
    const ILFunc* caller = pending.back();
    pending.pop_back();
    for (const uint32_t id : caller->callees) {
      const ILFunc* callee = this->function(id);
      if (callee && ids.insert(id).second) pending.push_back(callee);
    }
  }
  return ids;
}

// ---- metadata ----

KIVILMetadata CompUnit::getKernelMDStruct(unsigned kernel) const {
  KIVILMetadata metadata;
  metadata.kernelName = getKernelName(kernel);
  for (const uint32_t id : getAllDepFuncs(*kernels[kernel]))
    if (const MDBlock* block = function(id)->mdBlock) block->updateMetadata(metadata);
  return metadata;
}

KIVILMetadata CompUnit::getMDStruct() const {
  KIVILMetadata metadata;
  if (!mdBlocks.empty()) mdBlocks.front()->updateMetadata(metadata);
  return metadata;
}

}  // namespace kivil
}  // namespace llvm
