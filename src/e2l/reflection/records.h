// The records of kcl_reflection.h: read from a stream, and as text.
#pragma once

#include <string_view>

#include "e2l/reflection/table.h"

namespace diz2llvm {

static_assert(sizeof(cl_type_info) == 88 && sizeof(cl_type_member) == 24 && sizeof(cl_kernel_info) == 24);

llvm::raw_ostream& operator<<(llvm::raw_ostream& out, const cl_type_member* member);
llvm::raw_ostream& operator<<(llvm::raw_ostream& out, const cl_type_info* type);
llvm::raw_ostream& operator<<(llvm::raw_ostream& out, const cl_kernel_info* kernel);
// To standard error.
void dumpCltype(const cl_type_info* types, uint64_t count);
void dumpClkernel(const cl_kernel_info* kernels, uint64_t count);

// The work of openclImportReflectedTypes. On a damaged stream LLVM's reader may also report a fatal error.
bool importReflectedTypes(std::string_view stream, cl_type_info** types, uint64_t* typeCount,
                          uint64_t* blockSize, cl_kernel_info** kernels, uint64_t* kernelCount);

}  // namespace diz2llvm
