// Gives images, samplers and events the front end's types, in all that holds or passes them. SPIR has a type
// of image for each way of access, so several types become one and renaming wouldn't do.
#include "llvm/ADT/StringExtras.h"
#include "llvm/IR/TypeFinder.h"
#include "llvm/Transforms/Utils/ValueMapper.h"
#include "llvm_ext/spir/steps.h"
#include "support/left_on_failure.h"

namespace KivSpir {
namespace {

// A context tells equally named structs apart by a number behind the name.
StringRef plainNameOf(const StructType& type) {
  const auto [name, number] = type.getName().rsplit('.');
  return all_of(number, isDigit) ? name : type.getName();
}

class TypeMapper final : public ValueMapTypeRemapper {
 public:
  explicit TypeMapper(const Module& module) {
    TypeFinder structs;
    structs.run(module, /*onlyNamed=*/false);
    for (bool grew = true; grew;) {
      grew = false;
      for (StructType* type : structs)
        if (!opaqueStemOf(type).empty() ||
            any_of(type->elements(), [&](Type* member) { return changes(member); }))
          grew |= changedStructs_.insert(type).second;
    }
  }

  bool hasWork() const { return !changedStructs_.empty(); }

  Type* remapType(Type* type) override {
    if (!changes(type)) return type;
    if (Type* known = mapped_.lookup(type)) return known;
    Type* replacement = rebuild(type);
    return mapped_[type] = replacement;
  }

  AttributeList remapAttributes(LLVMContext& context, AttributeList attributes) {
    for (unsigned index : attributes.indexes())
      for (Attribute::AttrKind kind : {Attribute::ByVal, Attribute::StructRet})
        if (Type* type = attributes.getAttributeAtIndex(index, kind).getValueAsType())
          attributes = attributes.replaceAttributeTypeAtIndex(context, index, kind, remapType(type));
    return attributes;
  }

 private:
  bool changes(Type* type) const {
    if (auto* structure = dyn_cast<StructType>(type); structure && !structure->isLiteral())
      return changedStructs_.count(structure);
    return any_of(type->subtypes(), [&](Type* part) { return changes(part); });
  }

  SmallVector<Type*, 8> remapParts(Type* type) {
    SmallVector<Type*, 8> parts;
    for (Type* part : type->subtypes()) parts.push_back(remapType(part));
    return parts;
  }

  Type* rebuildStruct(StructType& type) {
    LLVMContext& context = type.getContext();
    if (type.isLiteral()) return StructType::get(context, remapParts(&type), type.isPacked());
    // The drafts of SPIR pass these two by value.
    if (plainNameOf(type) == "spir.sampler_t") return Type::getInt32Ty(context);
    if (plainNameOf(type) == "spir.event_t") return opaquePointer(context, "event");
    if (const StringRef stem = opaqueStemOf(&type); !stem.empty())
      return opaquePointer(context, stem)->getPointerElementType();

    const std::string name = type.getName().str();
    type.setName("");
    StructType* replacement = StructType::create(context, name);
    mapped_[&type] = replacement;  // it may point to itself
    replacement->setBody(remapParts(&type), type.isPacked());
    return replacement;
  }

  Type* rebuild(Type* type) {
    if (auto* structure = dyn_cast<StructType>(type)) return rebuildStruct(*structure);
    const SmallVector<Type*, 8> parts = remapParts(type);
    if (type->isPointerTy()) return parts[0]->getPointerTo(type->getPointerAddressSpace());
    if (type->isArrayTy()) return ArrayType::get(parts[0], type->getArrayNumElements());
    if (auto* vector = dyn_cast<VectorType>(type))
      return VectorType::get(parts[0], vector->getElementCount());
    return FunctionType::get(parts[0], makeArrayRef(parts).drop_front(), type->isFunctionVarArg());
  }

  SmallPtrSet<StructType*, 8> changedStructs_;
  DenseMap<Type*, Type*> mapped_;
};

Function* retype(Function& old, TypeMapper& types, ValueToValueMapTy& values) {
  Function* function = moveToType(old, cast<FunctionType>(types.remapType(old.getFunctionType())));
  function->setAttributes(types.remapAttributes(old.getContext(), old.getAttributes()));
  for (auto [oldArgument, argument] : zip(old.args(), function->args())) values[&oldArgument] = &argument;
  return function;
}

GlobalVariable* retype(GlobalVariable& old, TypeMapper& types, ValueToValueMapTy&) {
  auto* variable = new GlobalVariable(*old.getParent(), types.remapType(old.getValueType()), old.isConstant(),
                                      old.getLinkage(), nullptr, "", &old, old.getThreadLocalMode(),
                                      old.getAddressSpace());
  variable->takeName(&old);
  variable->copyAttributesFrom(&old);
  variable->copyMetadata(&old, 0);
  return variable;
}

}  // namespace

StringRef opaqueStemOf(const Type* type) {
  const auto* structure = dyn_cast<StructType>(type->isPointerTy() ? type->getPointerElementType() : type);
  if (!structure || !structure->hasName()) return "";
  StringRef name = plainNameOf(*structure);
  if (!(name.consume_front("opencl.") || name.consume_front("spir.")) || !name.consume_back("_t")) return "";
  for (const char* access : {"_ro", "_wo", "_rw"}) name.consume_back(access);
  return name;
}

PointerType* opaquePointer(LLVMContext& context, StringRef stem) {
  const std::string name = ("struct._" + stem + "_t").str();
  StructType* type = StructType::getTypeByName(context, name);
  if (!type) type = StructType::create(context, name);
  return type->getPointerTo(stem == "sampler" ? kConstant : stem.startswith("image") ? kGlobal : kPrivate);
}

void replaceTypesInModule(Module& module) {
  TypeMapper types(module);
  if (!types.hasWork()) return;
  const kcl::LeftOnFailure<ValueToValueMapTy> ownedValues;
  ValueToValueMapTy& values = *ownedValues;
  SmallVector<GlobalValue*, 16> replaced;
  const auto retypeAll = [&](auto&& globals) {
    for (auto& old : globals) {
      if (types.remapType(old.getType()) == old.getType()) continue;
      GlobalValue* replacement = retype(old, types, values);
      values[&old] = replacement;
      replaced.push_back(&old);
    }
  };
  retypeAll(module.functions());
  retypeAll(module.globals());

  ValueMapper mapper(values, RF_IgnoreMissingLocals | RF_ReuseAndMutateDistinctMDs, &types);
  for (GlobalVariable& variable : module.globals())
    if (variable.hasInitializer())
      cast<GlobalVariable>(mapper.mapValue(variable))
          ->setInitializer(mapper.mapConstant(*variable.getInitializer()));
  for (Function& function : module)
    for (BasicBlock& block : function)
      for (Instruction& instruction : block) mapper.remapInstruction(instruction);

  // Only dead constants and aliases are left to use them.
  for (GlobalValue* old : replaced) {
    Constant* replacement = mapper.mapConstant(*old);
    values.erase(old);
    old->replaceAllUsesWith(ConstantExpr::getBitCast(replacement, old->getType()));
    old->eraseFromParent();
  }
}

}  // namespace KivSpir
