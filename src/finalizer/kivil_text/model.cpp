#include "finalizer/kivil_text/model.h"

#include "finalizer/kivil_text/parser.h"
#include "support/text.h"

namespace llvm {
inline namespace kivil {
namespace {

using kcl::endsWith;
using kcl::startsWith;

template <class Record>
const Record* recordOf(const MDBlock& block, std::string_view name) {
  const MDType* record = block.record(name);
  return record ? record->as<Record>() : nullptr;
}

}  // namespace

// ---- components ----

const MDType* MDBlock::record(std::string_view recordName) const {
  for (auto record = records.rbegin(); record != records.rend(); ++record)
    if ((*record)->name == recordName) return record->get();
  return nullptr;
}

bool ILFunc::isKernel() const { return startsWith(name, "__OpenCL") && endsWith(name, "_kernel"); }

int64_t ILFunc::getTmpLineNumber(std::string_view label) const {
  for (size_t i = statements.size(); i-- > 0;) {
    const std::string_view statement = statements[i];
    if (startsWith(statement, ";.") && statement.substr(0, statement.find(':')) == label)
      return baseLineNum + static_cast<int64_t>(i);
  }
  return -1;
}

// ---- the unit ----

CompUnit::CompUnit(std::string_view text) {
  if (!KIVILMDParser(text, *this).parse()) syntaxError_ = "syntax error";
  sortComponents();
  numberLines();
  linkFunctions();
}

CompUnit::~CompUnit() = default;

void CompUnit::sortComponents() {
  for (const std::unique_ptr<Component>& component : components) {
    if (auto* function = component->as<ILFunc>()) {
      functions.push_back(function);
      if (function->isKernel()) kernels.push_back(function);
      funcsById[function->funcId] = function;
    } else if (auto* dummy = component->as<DummyMacro>()) {
      dummyMacro = dummy;
    } else if (auto* macro = component->as<Macro>()) {
      macros.push_back(macro);
    } else if (auto* debugSection = component->as<DBSection>()) {
      debugSections.push_back(debugSection);
    } else if (auto* dataSection = component->as<DataSection>()) {
      dataSections.push_back(dataSection);
    } else if (auto* block = component->as<MDBlock>()) {
      mdBlocks.push_back(block);
    }
  }
}

// The main function comes first, behind the lines of a dummy macro, and the others follow in text order.
void CompUnit::numberLines() {
  uint32_t line = 0;
  if (mainFunc) {
    mainFunc->baseLineNum = dummyMacro ? 6 : 0;
    line = mainFunc->getLineNum();
  }
  for (ILFunc* function : functions) {
    function->baseLineNum = line;
    line = function->getLineNum();
  }
}

// A function's metadata names it and the functions that it calls by their ids.
void CompUnit::linkFunctions() {
  std::map<uint32_t, const MDBlock*> blocksById;
  for (const MDBlock* block : mdBlocks)
    if (const auto* id = recordOf<MDInt>(*block, ";uniqueid")) blocksById.emplace(id->value, block);
  for (const auto& [id, function] : funcsById) {
    const auto block = blocksById.find(id);
    if (block == blocksById.end()) continue;
    function->mdBlock = block->second;
    const auto* calls = recordOf<MDIntList>(*block->second, ";function");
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
