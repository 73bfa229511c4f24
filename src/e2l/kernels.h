// The globals that tell later stages which functions are kernels, and what their parameters and attributes
// are. They are found by name alone, so names, types and sections are a format.
#pragma once

#include <string>

#include "e2l/module.h"
#include "frontend/opencl/kernel_meta.h"

namespace diz2llvm {

class KernelAnnotations {
 public:
  explicit KernelAnnotations(E2lModule& unit) : unit_(unit) {}

  // `name` is the kernel's name in the source.
  void addKernel(std::string_view name, const a_routine* routine, llvm::Function* function);
  // Behind the last kernel.
  void emitAnnotationInfo();

 private:
  using Constants = std::vector<llvm::Constant*>;

  void emitParameterMeta(const a_routine* routine, const llvm::Function& function, const OclKernel& kernel);
  void addKernelAnnotationInfo(llvm::Function* function, const OclKernel& kernel);
  llvm::GlobalVariable* emitVariableList(const an_auto_array_block& arrays, const char* name);
  void emitMetaDataAnnotation(const Constants& elements, const llvm::Twine& name,
                              llvm::GlobalValue::LinkageTypes linkage);
  llvm::Constant* untyped(llvm::Constant* pointer) const;
  llvm::Constant* text(std::string_view text, const char* name = ".str") const;

  E2lModule& unit_;
  Constants records_;
  Constants coarseRecords_;
};

// A parameter's type as OpenCL spells it, without qualifiers.
std::string getArgTypeName(const a_type* type);

// The qualifiers of what a pointer points to; none for other types.
inline a_type_qualifier_set pointeeQualifiers(const a_type* type) {
  return is_pointer_type(type) ? get_original_type_qualifiers(type_pointed_to(type)) : TQ_NONE;
}

inline bool isRestrictPointer(const a_type* type) {
  return is_pointer_type(type) && (f_get_type_qualifiers(type) & TQ_RESTRICT);
}

}  // namespace diz2llvm
