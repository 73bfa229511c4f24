// The LLVM types of the IL's types.
#pragma once

#include <llvm/ADT/DenseMap.h>
#include <llvm/IR/DataLayout.h>
#include <llvm/IR/DerivedTypes.h>

#include <vector>

#include "e2l/il.h"
#include "frontend/types/passing.h"

namespace diz2llvm {

// Aggregates are passed and returned through memory.
inline bool getParamTypeABI(const a_type* type) { return !astTypeIsAggregate(type); }
inline bool getReturnTypeABI(const a_type* type) {
  return settings.kiv_opencl_disable_sret_lowering || !astTypeIsAggregate(type);
}

// Each type gets the size that the front end gave it, and each field its offset: gaps are arrays of bytes.
class E2lType {
 public:
  E2lType(llvm::LLVMContext& context, const llvm::DataLayout& layout) : context_(context), layout_(layout) {}

  llvm::Type* translate(const a_type* type);
  llvm::FunctionType* transFuncType(const a_type* type) {
    return llvm::cast<llvm::FunctionType>(translate(type));
  }

  // The element that holds a field of a translated struct. Bit-fields have none: they lie in its gaps.
  // Nor have the fields of a struct without size.
  unsigned elementOf(const a_field* field) const { return fieldElements_.lookup(canonical_entry(field)); }

  llvm::IntegerType* getSizeType() const { return layout_.getIntPtrType(context_); }
  llvm::Type* getBytesType(uint64_t count) const;

 private:
  llvm::Type* transTypeRecursive(const a_type* type);
  llvm::Type* transNewType(const a_type* type);
  llvm::Type* transFloatType(const a_type* type) const;
  llvm::Type* transRoutineType(const a_type* type);
  llvm::Type* declareStructUnionType(const a_type* type);
  void transStructUnionType(const a_type* type);
  llvm::Type* transMemberType(const a_field* field);

  llvm::LLVMContext& context_;
  const llvm::DataLayout& layout_;
  llvm::DenseMap<const a_type*, llvm::Type*> cache_;
  llvm::DenseMap<const a_field*, unsigned> fieldElements_;
  // Structs that have no body yet. One that is only pointed to may hold the one that is being laid out.
  std::vector<const a_type*> declared_;
};

}  // namespace diz2llvm
