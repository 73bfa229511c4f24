// Reads the tables in which a front end describes its kernels. Whatever has another shape is passed over.
#include <cstdio>

#include "llvm/ADT/StringSet.h"
#include "llvm/IR/Constants.h"
#include "llvm/IR/Module.h"
#include "llvm_ext/target/kernel_info.h"
#include "llvm_ext/target/types.h"

namespace llvm::HSAIL {
namespace {

constexpr unsigned kFirstFunctionID = 1024;
constexpr Sizes kDefaultSizes = {64, 1, 1};

// ---- the front end's variables ----

std::vector<const Constant*> rowsOf(const Module& module, const Twine& name) {
  std::vector<const Constant*> rows;
  const GlobalVariable* table = module.getNamedGlobal(name.str());
  if (table && table->hasInitializer() && isa<ConstantArray>(table->getInitializer()))
    for (const Use& row : table->getInitializer()->operands()) rows.push_back(cast<Constant>(row));
  return rows;
}

std::vector<const Constant*> tableOf(const Function& kernel, StringRef kind) {
  return rowsOf(*kernel.getParent(), "llvm." + kind + ".annotations." + kernel.getName());
}

std::optional<std::string> textAt(const Value* pointer) {
  const auto* variable = dyn_cast<GlobalVariable>(pointer->stripPointerCasts());
  if (!variable || !variable->hasInitializer()) return std::nullopt;
  if (variable->getInitializer()->isNullValue()) return "";
  const auto* text = dyn_cast<ConstantDataSequential>(variable->getInitializer());
  if (!text || !text->isString()) return std::nullopt;
  return text->getAsString().take_until([](char c) { return c == 0; }).str();
}

// The three numbers behind a tag, as in "RWG8,8,1".
std::optional<Sizes> sizesBehind(const std::string& attributes, StringRef tag) {
  const size_t at = attributes.find(tag.str());
  if (at == std::string::npos) return std::nullopt;
  Sizes sizes = kDefaultSizes;
  std::sscanf(attributes.c_str() + at + tag.size(), "%u,%u,%u", &sizes[0], &sizes[1], &sizes[2]);
  return sizes;
}

HSAILKernel* kernelAt(const Value* pointer, HSAILModuleInfo& info) {
  const auto found = info.kernels.find(dyn_cast<Function>(pointer->stripPointerCasts()));
  return found == info.kernels.end() ? nullptr : &found->second;
}

void readAttributes(const Module& module, HSAILModuleInfo& info) {
  for (const Constant* row : rowsOf(module, "llvm.global.annotations")) {
    if (!isa<ConstantStruct>(row) || row->getNumOperands() < 2) continue;
    HSAILKernel* kernel = kernelAt(row->getOperand(0), info);
    if (!kernel) continue;
    const std::string attributes = textAt(row->getOperand(1)).value_or("");
    kernel->isAnnotated = true;
    kernel->reqGroupSize = sizesBehind(attributes, "RWG");
    kernel->reqRegionSize = sizesBehind(attributes, "RWR");
  }
}

// The table has a row for each image.
void readImageAccess(const Function& function, HSAILKernel& kernel) {
  const std::vector<const Constant*> rows = tableOf(function, "image");
  auto row = rows.begin();
  for (KernelArgument& argument : kernel.arguments) {
    if (!isImage(GetOpaqueType(argument.type)) || row == rows.end()) continue;
    const auto* access = dyn_cast_or_null<ConstantInt>((*row++)->getAggregateElement(1));
    for (const ImageAccess known : {ImageAccess::ReadOnly, ImageAccess::WriteOnly})
      if (access && access->equalsInt(unsigned(known))) argument.access = known;
  }
}

// These tables list the names of the arguments that have a property.
void readQualifiers(const Function& function, HSAILKernel& kernel) {
  constexpr std::pair<const char*, bool KernelArgument::*> kTables[] = {
      {"signedOrSignedpointee", &KernelArgument::isSigned},
      {"argtypeconst", &KernelArgument::isConst},
      {"volatilepointer", &KernelArgument::isVolatile},
      {"restrictpointer", &KernelArgument::isRestrict}};
  for (const auto& [kind, property] : kTables) {
    StringSet<> names;
    for (const Constant* row : tableOf(function, kind))
      if (const auto name = textAt(row)) names.insert(*name);
    for (KernelArgument& argument : kernel.arguments) argument.*property = names.contains(argument.name);
  }
}

HSAILKernel readDeclaration(const Function& function) {
  HSAILKernel kernel;
  kernel.returnsStruct = function.hasStructRetAttr();
  for (const Argument& argument : function.args())
    if (!argument.hasStructRetAttr())
      kernel.arguments.push_back({argument.getName().str(), argument.getType(), argument.hasByValAttr()});
  readQualifiers(function, kernel);
  for (const Constant* row : tableOf(function, "argtypename")) kernel.typeNames.push_back(textAt(row));
  return kernel;
}

// ---- SPIR's metadata ----

StringRef textOf(const MDOperand& operand) {
  const auto* text = dyn_cast_or_null<MDString>(operand);
  return text ? text->getString() : "";
}

void readSpirProperty(const MDNode& property, HSAILKernel& kernel) {
  if (property.getNumOperands() == 0) return;
  const StringRef tag = textOf(property.getOperand(0));
  const auto values = makeArrayRef(property.op_begin(), property.op_end()).drop_front();
  if (tag == "reqd_work_group_size") {
    kernel.reqGroupSize = kDefaultSizes;
    for (auto [size, value] : zip(*kernel.reqGroupSize, values))
      if (const auto* number = mdconst::dyn_extract_or_null<ConstantInt>(value))
        size = number->getLimitedValue();
  } else if (tag == "kernel_arg_access_qual") {
    for (auto [argument, value] : zip(kernel.arguments, values)) {
      if (textOf(value) == "read_only") argument.access = ImageAccess::ReadOnly;
      if (textOf(value) == "write_only") argument.access = ImageAccess::WriteOnly;
    }
  }
}

// False for a module without such metadata.
bool parseMetadata(const Module& module, HSAILModuleInfo& info) {
  const NamedMDNode* list = module.getNamedMetadata("opencl.kernels");
  if (!list) return false;
  for (const MDNode* node : list->operands()) {
    const auto* function =
        node->getNumOperands() ? mdconst::dyn_extract_or_null<Constant>(node->getOperand(0)) : nullptr;
    HSAILKernel* kernel = function ? kernelAt(function, info) : nullptr;
    if (!kernel) continue;
    kernel->isAnnotated = true;
    for (const MDOperand& operand : drop_begin(node->operands()))
      if (const auto* property = dyn_cast_or_null<MDNode>(operand)) readSpirProperty(*property, *kernel);
  }
  return true;
}

}  // namespace

HSAILModuleInfo readAnnotations(const Module& module, const Settings& settings) {
  HSAILModuleInfo info;
  unsigned id = kFirstFunctionID;
  for (const Function& function : module) {
    if (isKernelFunc(function) && !function.isDeclaration()) {
      info.kernels[&function] = readDeclaration(function);
      info.kernels[&function].uniqueID = id;
    }
    ++id;
  }
  if (settings.spirMetadata && parseMetadata(module, info)) return info;
  readAttributes(module, info);
  for (auto& [function, kernel] : info.kernels) readImageAccess(*function, kernel);
  return info;
}

}  // namespace llvm::HSAIL
