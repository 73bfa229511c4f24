// The record that tells a CPU's runtime a kernel's attributes and, as a flat list of codes, its arguments.
#include "llvm_ext/opencl_passes/symbols.h"
#include "llvm_ext/spir/steps.h"

namespace KivSpir {
namespace {

enum TypeCode : int32_t {
  kNoCode = -1,
  kVoid = 0,  // also the code of type names, and of the ends of a struct and of the list
  kFirstScalar = 1,
  kPointer = 7,
  kFirstVector = 8,
  kSampler = 38,
  kStructStart = 40,
};

bool tracesRecords() { return getenv("KIV_OCL_DUMP_CPUMETA"); }

// Its place among the integers of 8 to 64 bits, float and double.
std::optional<int32_t> elementKindOf(const Type* type) {
  constexpr int32_t kIntegerKinds = 4;
  for (int32_t kind = 0; kind < kIntegerKinds; ++kind)
    if (type->isIntegerTy(8 << kind)) return kind;
  if (type->isFloatTy() || type->isDoubleTy()) return kIntegerKinds + type->isDoubleTy();
  return std::nullopt;
}

int32_t codeOf(const Type* type) {
  const std::optional<int32_t> kind = elementKindOf(type->getScalarType());
  if (const auto* vector = dyn_cast<FixedVectorType>(type)) {
    constexpr unsigned kLengths[] = {2, 3, 4, 8, 16};
    const unsigned* length = find(kLengths, vector->getNumElements());
    if (!kind || length == std::end(kLengths)) return kNoCode;
    return kFirstVector + *kind * std::size(kLengths) + (length - kLengths);
  }
  if (kind) return kFirstScalar + *kind;
  return type->isPointerTy() ? kPointer : type->isIntegerTy() ? kVoid : kNoCode;
}

int32_t mapSpirAddrSpaceToRuntimeValue(const Type* type) {
  constexpr int32_t kRuntimeSpaces[] = {0, 3, 2, 1};
  const unsigned space = type->isPointerTy() ? type->getPointerAddressSpace() : kPrivate;
  return space < std::size(kRuntimeSpaces) ? kRuntimeSpaces[space] : kNoCode;
}

class ArgToConstForCPU {
 public:
  explicit ArgToConstForCPU(Module& module) : module_(module), builder_(module.getContext()) {}

  void addArgument(const Argument& argument, const KernelArgument& description) {
    Constant* name = string(argument.hasName() ? argument.getName().str()
                                               : "arg" + std::to_string(argument.getArgNo() + 1));
    // A sampler is a number to the runtime, whatever its type here.
    if (description.isSampler())
      add(kSampler, 0, description.flags, name);
    else
      add(argument.getType(), mapSpirAddrSpaceToRuntimeValue(argument.getType()), description.flags, name);
    add(kVoid, 0, 0, string(description.typeName));
  }

  Constant* finish() {
    add(kVoid, 0, 0, ConstantPointerNull::get(builder_.getInt8PtrTy(kConstant)));
    return ConstantArray::get(ArrayType::get(records_[0]->getType(), records_.size()), records_);
  }

 private:
  Constant* string(StringRef text) {
    return ConstantExpr::getBitCast(getConstantStrVar(module_, text, ".str"),
                                    builder_.getInt8PtrTy(kConstant));
  }

  void add(int32_t type, int32_t space, uint32_t qualifiers, Constant* name) {
    records_.push_back(ConstantStruct::getAnon(
        {builder_.getInt32(type), builder_.getInt32(space), builder_.getInt32(qualifiers), name},
        /*Packed=*/true));
    if (tracesRecords())
      errs() << "[ArgToConstForCPU]  typeCode=" << type << " addrSpaceCode=" << space
             << " typeQualifierCode=" << qualifiers << " name=" << *name << '\n';
  }

  // An argument that points to a private struct is that struct by value. A member that does is only a
  // pointer, and may point to the struct that it is in.
  void add(Type* type, int32_t space, uint32_t qualifiers, Constant* name) {
    if (!type->isPointerTy() || type->getPointerAddressSpace() != kPrivate ||
        !type->getPointerElementType()->isStructTy())
      return addValue(type, space, qualifiers, name);
    add(kStructStart, 0, 0, name);
    addValue(type->getPointerElementType(), 0, 0, name);
    add(kVoid, 0, 0, name);
  }

  void addValue(Type* type, int32_t space, uint32_t qualifiers, Constant* name) {
    if (type->isStructTy())
      for (Type* member : type->subtypes()) addValue(member, space, 0, name);
    else if (type->isArrayTy())
      for (uint64_t i = 0; i < type->getArrayNumElements(); ++i)
        addValue(type->getArrayElementType(), space, 0, name);
    else
      add(codeOf(type), space, qualifiers, name);
  }

  Module& module_;
  IRBuilder<> builder_;  // for types and constants
  std::vector<Constant*> records_;
};

}  // namespace

void generateOpenCLGlobalsForCPU(Module& module, const Kernel& kernel) {
  Function& function = kernel.functionIn(module);
  const DataLayout& layout = module.getDataLayout();
  const auto size = [&](int64_t value) {
    return ConstantInt::getSigned(layout.getIntPtrType(module.getContext()), value);
  };
  const auto sizes = [&](const Kernel::Sizes& values) {
    return ConstantStruct::getAnon({size(values[0]), size(values[1]), size(values[2])}, /*Packed=*/true);
  };
  ArgToConstForCPU arguments(module);
  for (const Argument& argument : function.args())
    arguments.addArgument(argument, kernel.arguments[argument.getArgNo()]);

  // The record's own size comes first; the size of the local arrays behind it is left open.
  SmallVector<Constant*, 6> fields{size(0), size(0), sizes(kernel.requiredGroupSize),
                                   sizes(kernel.groupSizeHint), arguments.finish()};
  if (kernel.vectorTypeHint) fields.push_back(getConstantStrVar(module, *kernel.vectorTypeHint, ".str"));
  StructType* type = ConstantStruct::getTypeForElements(fields, /*Packed=*/true);
  const uint64_t bytes = layout.getTypeStoreSize(type);
  fields[0] = size(bytes);
  auto* record = new GlobalVariable(module, type, /*isConstant=*/false, linkageOfCompanion(function),
                                    ConstantStruct::get(type, fields),
                                    nameOfKernelPart(kernel.name, KernelPart::Metadata));
  record->setAlignment(layout.getPointerABIAlignment(kPrivate));
  if (tracesRecords()) errs() << "[CPU llvmmeta] size=" << bytes << '\n';
}

}  // namespace KivSpir
