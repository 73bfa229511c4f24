// Gives the builtins that a module declares their names in the library: "__", the builtin, and the codes of
// one or two parameters' types.
#include "llvm_ext/link/library.h"
#include "llvm_ext/spir/conversions.h"
#include "support/builtin_names.h"

namespace KivSpir {
namespace {

// These take scalars beside a vector; the library has them for vectors only.
constexpr StringLiteral kMixedBuiltins[] = {"fmax",  "fmin", "max",        "min",  "step",
                                            "clamp", "mix",  "smoothstep", "ldexp"};
constexpr StringLiteral kImageReads[] = {"read_imagef", "read_imagei", "read_imageui", "read_imageh"};

// LLVM's types don't tell. A pointer into an address space is printed as two items, of which the second
// counts.
SmallVector<bool, 5> unsignedParameters(StringRef demangled) {
  SmallVector<StringRef, 8> items;
  demangled.split('(').second.split(items, ',');
  SmallVector<bool, 5> flags;
  for (StringRef item : items) {
    constexpr const char* kWords[] = {"unsigned", "uchar", "ushort", "uint", "ulong"};
    if (!item.contains('*') || !item.contains("AS"))
      flags.push_back(any_of(kWords, [&](const char* word) { return item.contains(word); }));
  }
  return flags;
}

std::optional<std::string> mapStructTypeNameForBuiltin(const StructType& type) {
  StringRef name = type.hasName() ? type.getName() : "";
  if (!name.consume_front("struct._") || !name.consume_back("_t")) return std::nullopt;
  if (name.consume_back("_array")) return name.str() + "a";
  return name.consume_back("_buffer") ? name.str() + "b" : name.str();
}

// None for a type that no builtin is named by.
std::optional<std::string> mapType(Type* type, bool isUnsigned) {
  if (type->isIntegerTy()) return (isUnsigned ? "u" : "i") + std::to_string(type->getIntegerBitWidth());
  if (type->isFloatingPointTy()) return "f" + std::to_string(type->getScalarSizeInBits());
  std::string prefix;
  if (auto* vector = dyn_cast<FixedVectorType>(type)) {
    prefix = std::to_string(vector->getNumElements());
  } else if (type->isPointerTy() && type->getPointerAddressSpace() <= kLocal) {
    if (auto* pointee = dyn_cast<StructType>(type->getPointerElementType()))
      return mapStructTypeNameForBuiltin(*pointee);
    prefix = "pgcl"[type->getPointerAddressSpace()];
  } else {
    return std::nullopt;
  }
  const std::optional<std::string> code = mapType(type->getContainedType(0), isUnsigned);
  return code ? std::optional(prefix + *code) : std::nullopt;
}

std::optional<std::string> libraryName(StringRef builtin, StringRef suffix, ArrayRef<Type*> types,
                                       ArrayRef<bool> isUnsigned) {
  std::string name = "__" + builtin.str();
  for (; !suffix.empty(); suffix = suffix.drop_front()) {
    if (!suffix.consume_front("$")) {
      name += suffix.front();
      continue;
    }
    const unsigned index = suffix.front() - '1';
    if (index >= std::min(types.size(), isUnsigned.size())) return std::nullopt;
    const std::optional<std::string> code = mapType(types[index], isUnsigned[index]);
    if (!code) return std::nullopt;
    name += *code;
  }
  return name;
}

void widenScalars(MutableArrayRef<Type*> types) {
  const auto vector = find_if(types, [](Type* type) { return isa<FixedVectorType>(type); });
  if (vector == types.end()) return;
  for (Type*& type : types)
    if (type->isIntegerTy() || type->isFloatingPointTy())
      type = VectorType::get(type, cast<VectorType>(*vector));
}

// Several declarations may arrive at one name.
void redirect(Function& old, StringRef name, ArrayRef<Type*> parameters) {
  auto* type = FunctionType::get(old.getReturnType(), parameters, old.isVarArg());
  AttributeList attributes = old.getAttributes();
  for (const Argument& argument : old.args())
    if (argument.getType() != parameters[argument.getArgNo()])
      attributes = attributes.removeParamAttributes(old.getContext(), argument.getArgNo());
  FunctionCallee callee = old.getParent()->getOrInsertFunction(name, type, attributes);
  if (type == old.getFunctionType())
    old.replaceAllUsesWith(callee.getCallee());
  else
    redirectCalls(old, callee);
}

// SPIR has the highest int compiled in for FP_ILOGBNAN; the library gives the front end's, the lowest.
void recodeExponentOfNan(Function& ilogb) {
  replaceCalls(ilogb, [](IRBuilder<>& builder, CallInst& call) -> Value* {
    Value* x = call.getArgOperand(0);
    if (!x->getType()->isFPOrFPVectorTy() ||
        call.getType() != x->getType()->getWithNewType(builder.getInt32Ty()))
      return nullptr;
    Value* exponent = builder.Insert(call.clone());
    return builder.CreateSelect(builder.CreateFCmpUNO(x, x), ConstantInt::get(call.getType(), INT32_MAX),
                                exponent);
  });
}

// A program's own overloads keep their mangled names, which tell them apart in a link.
void rename(Function& function) {
  const DemangledName name(function.getName());
  if (name.text.empty()) return;
  std::vector<Type*> types = function.getFunctionType()->params();
  const SmallVector<bool, 5> isUnsigned = unsignedParameters(name.text);
  std::string builtin = name.base;
  StringRef suffix = "_$1";

  const std::optional<Conversion> conversion = Conversion::parse(name.base);
  if (conversion) {
    builtin = conversion->name();
  } else if (is_contained(kImageReads, builtin)) {
    if (types.size() == 3) suffix = "_$1_$3";
    if (types.size() == 3 && types[1]->isIntegerTy())
      types[1] = opaquePointer(function.getContext(), "sampler");
  } else if (const char* listed = kcl::builtinSuffix(builtin, types.size())) {
    suffix = listed;
    if (is_contained(kMixedBuiltins, builtin)) widenScalars(types);
  } else {
    const unsigned pointerBits = function.getParent()->getDataLayout().getPointerSizeInBits();
    if (builtin == "printf" || kiv::findLibraryModule(builtin, pointerBits))
      redirect(function, builtin, types);
    return;
  }

  if (getenv("KIV_OCL_DUMP_BUILTIN")) errs() << "[map] " << name.text << '\n';
  const std::optional<std::string> variant = libraryName(builtin, suffix, types, isUnsigned);
  if (!variant) return;
  if (conversion) replaceTrivialConversion(function, *conversion, isUnsigned[0]);
  if (builtin == "ilogb") recodeExponentOfNan(function);
  redirect(function, *variant, types);
}

}  // namespace

void demangleNames(Module& module) {
  for (Function& function : module)
    if (function.isDeclaration() && !function.use_empty()) rename(function);
}

}  // namespace KivSpir
