// The records of kcl_reflection.h as text.
#pragma once

#include "e2l/reflection/table.h"

namespace diz2llvm {

static_assert(sizeof(cl_type_info) == 88 && sizeof(cl_type_member) == 24 && sizeof(cl_kernel_info) == 24);

llvm::raw_ostream& operator<<(llvm::raw_ostream& out, const cl_type_member* member);
llvm::raw_ostream& operator<<(llvm::raw_ostream& out, const cl_type_info* type);
llvm::raw_ostream& operator<<(llvm::raw_ostream& out, const cl_kernel_info* kernel);
// To standard error.
void dumpCltype(const cl_type_info* types, uint64_t count);
void dumpClkernel(const cl_kernel_info* kernels, uint64_t count);

}  // namespace diz2llvm
