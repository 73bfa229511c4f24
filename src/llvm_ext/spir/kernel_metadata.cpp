// Reads what SPIR says of its kernels. SPIR 1.2 lists it in "opencl.kernels", each node led by its name;
// today's clang hangs the nodes on the function, under those names.
#include "llvm/ADT/StringExtras.h"
#include "llvm_ext/opencl_passes/symbols.h"
#include "llvm_ext/spir/steps.h"

namespace KivSpir {
namespace {

using Operands = ArrayRef<MDOperand>;

std::string mapLLVMTypeToOpenCLType(Type* type, bool isSigned) {
  if (auto* vector = dyn_cast<FixedVectorType>(type))
    return mapLLVMTypeToOpenCLType(vector->getElementType(), isSigned) +
           std::to_string(vector->getNumElements());
  if (!type->isIntegerTy())
    return type->isHalfTy()     ? "half"
           : type->isFloatTy()  ? "float"
           : type->isDoubleTy() ? "double"
                                : "invalid_type";
  const unsigned bits = type->getIntegerBitWidth();
  return std::string(isSigned ? "" : "u") + (bits == 8    ? "char"
                                             : bits == 16 ? "short"
                                             : bits == 32 ? "int"
                                             : bits == 64 ? "long"
                                                          : "invalid_type");
}

uint32_t mapSpirAccessAndTypeQualifier(StringRef access, StringRef qualifiers) {
  uint32_t flags = 0;
  if (access == "read_only" || access == "read_write") flags |= KernelArgument::kReadOnly;
  if (access == "write_only" || access == "read_write") flags |= KernelArgument::kWriteOnly;
  SmallVector<StringRef, 3> words;
  SplitString(qualifiers, words);
  if (is_contained(words, "const")) flags |= KernelArgument::kConst;
  if (is_contained(words, "restrict")) flags |= KernelArgument::kRestrict;
  if (is_contained(words, "volatile")) flags |= KernelArgument::kVolatile;
  return flags;
}

class KernelReader {
 public:
  KernelReader(Function& function, const MDNode* entry) : function_(function), entry_(entry) {}

  Kernel read() const {
    Kernel kernel;
    kernel.name = bareKernelName(function_);
    nameArguments();
    for (const Argument& argument : function_.args()) kernel.arguments.push_back(describe(argument));
    kernel.requiredGroupSize = sizes("reqd_work_group_size");
    kernel.groupSizeHint = sizes("work_group_size_hint");
    kernel.requiredRegionSize = sizes("reqd_work_region_size");
    kernel.vectorTypeHint = vectorTypeHint();
    return kernel;
  }

 private:
  Refusal wrongShape(StringRef name) const {
    return {("the metadata " + name + " of the kernel " + bareKernelName(function_) + " has the wrong shape")
                .str()};
  }

  std::optional<Operands> find(StringRef name) const {
    if (const MDNode* node = function_.getMetadata(name)) return Operands(node->op_begin(), node->op_end());
    if (!entry_) return std::nullopt;
    for (const MDOperand& operand : reverse(entry_->operands())) {
      const auto* node = dyn_cast_or_null<MDNode>(operand);
      const auto* title =
          node && node->getNumOperands() > 0 ? dyn_cast_or_null<MDString>(node->getOperand(0)) : nullptr;
      if (title && title->getString() == name) return Operands(node->op_begin() + 1, node->op_end());
    }
    return std::nullopt;
  }

  std::optional<Operands> find(StringRef name, size_t count) const {
    const std::optional<Operands> operands = find(name);
    if (operands && operands->size() != count) throw wrongShape(name);
    return operands;
  }

  int32_t integer(StringRef name, const MDOperand& operand) const {
    const auto* value = mdconst::dyn_extract_or_null<ConstantInt>(operand);
    if (!value) throw wrongShape(name);
    return value->getValue().sextOrTrunc(32).getSExtValue();
  }

  std::optional<std::string> text(StringRef name, const Argument& argument) const {
    const std::optional<Operands> operands = find(name, function_.arg_size());
    if (!operands) return std::nullopt;
    const auto* value = dyn_cast_or_null<MDString>((*operands)[argument.getArgNo()]);
    if (!value) throw wrongShape(name);
    return value->getString().str();
  }

  // Today's clang tells the names nowhere else.
  void nameArguments() const {
    for (Argument& argument : function_.args())
      if (!argument.hasName()) argument.setName(text("kernel_arg_name", argument).value_or(""));
  }

  KernelArgument describe(const Argument& argument) const {
    KernelArgument description;
    const StringRef stem = opaqueStemOf(argument.getType());
    description.typeName = text("kernel_arg_type", argument).value_or("");
    if (!stem.empty()) description.typeName = (stem + "_t").str();
    description.baseTypeName = text("kernel_arg_base_type", argument).value_or(description.typeName);
    description.access = text("kernel_arg_access_qual", argument).value_or("none");
    description.flags = mapSpirAccessAndTypeQualifier(description.access,
                                                      text("kernel_arg_type_qual", argument).value_or(""));
    return description;
  }

  Kernel::Sizes sizes(StringRef name) const {
    Kernel::Sizes values{};
    if (const std::optional<Operands> operands = find(name, values.size()))
      for (size_t i = 0; i < values.size(); ++i) values[i] = integer(name, (*operands)[i]);
    return values;
  }

  // A value of the type, and whether that is signed.
  std::optional<std::string> vectorTypeHint() const {
    constexpr StringLiteral kName = "vec_type_hint";
    const std::optional<Operands> operands = find(kName, 2);
    if (!operands) return std::nullopt;
    const auto* value = mdconst::dyn_extract_or_null<Constant>(operands->front());
    if (!value) throw wrongShape(kName);
    return mapLLVMTypeToOpenCLType(value->getType(), integer(kName, operands->back()) != 0);
  }

  Function& function_;
  const MDNode* entry_;  // in "opencl.kernels"; may be null
};

// Of two entries for one kernel, the first counts.
DenseMap<const Function*, const MDNode*> takeEntries(Module& module) {
  DenseMap<const Function*, const MDNode*> entries;
  NamedMDNode* list = module.getNamedMetadata("opencl.kernels");
  if (!list) return entries;
  for (const MDNode* entry : list->operands())
    if (entry->getNumOperands() > 0)
      entries.try_emplace(mdconst::dyn_extract_or_null<Function>(entry->getOperand(0)), entry);
  module.eraseNamedMetadata(list);
  return entries;
}

}  // namespace

std::vector<Kernel> takeKernels(Module& module) {
  const auto entries = takeEntries(module);
  std::vector<Kernel> kernels;
  for (Function& function : module) {
    if (function.getCallingConv() != CallingConv::SPIR_KERNEL || function.isDeclaration()) continue;
    kernels.push_back(KernelReader(function, entries.lookup(&function)).read());
    DISubprogram* debugInformation = function.getSubprogram();
    function.clearMetadata();
    function.setSubprogram(debugInformation);
  }
  return kernels;
}

}  // namespace KivSpir
