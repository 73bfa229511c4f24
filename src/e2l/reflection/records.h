// Reflected types as plain records for a runtime. They lie in one block with all that they point to.
#pragma once

#include "e2l/reflection/table.h"

namespace diz2llvm {

struct cl_type_member {
  const char* name;
  const char* type_name;  // null for an enumerator
  int64_t value;
};

struct cl_type_info {
  const char* name;
  cl_type_category category;
  alignas(8) uint32_t lang_attrs;
  uint64_t num_attrs;
  const char** attrs;
  uint64_t size;  // in bytes, as the alignment
  uint64_t alignment;
  uint64_t num_ele;  // of an array
  const char* basetype;
  cl_type_member* members;
  uint64_t num_members;
};

struct cl_kernel_info {
  const char* name;
  uint64_t num_params;
  const char** params;  // the names of their types
};
static_assert(sizeof(cl_type_info) == 88 && sizeof(cl_type_member) == 24 && sizeof(cl_kernel_info) == 24);

// Reads the bitstream that the front end wrote. `types` is the start of the block, which the caller frees
// with `free`. Any of the results may be null. True on failure, which sets none of them.
bool openclImportReflectedTypes(const std::string& stream, cl_type_info** types, uint64_t* typeCount,
                                uint64_t* blockSize, cl_kernel_info** kernels, uint64_t* kernelCount);

llvm::raw_ostream& operator<<(llvm::raw_ostream& out, const cl_type_member* member);
llvm::raw_ostream& operator<<(llvm::raw_ostream& out, const cl_type_info* type);
llvm::raw_ostream& operator<<(llvm::raw_ostream& out, const cl_kernel_info* kernel);
// To standard error.
void dumpCltype(const cl_type_info* types, uint64_t count);
void dumpClkernel(const cl_kernel_info* kernels, uint64_t count);

}  // namespace diz2llvm
