// What only programs for x86 need.
#pragma once

#include "e2l/function.h"
#include "frontend/opencl/kernel_meta.h"

namespace diz2llvm {

// The record by which a runtime sizes a kernel's work-groups and lays out its arguments. `name` is the
// kernel's name in the source.
void emitCpuKernelRecord(E2lModule& unit, std::string_view name, const a_routine* routine,
                         const OclKernel& kernel);
// The function that takes a kernel's arguments from one block of memory and calls it.
void addStubFunction(E2lModule& unit, std::string_view name, const a_routine* routine,
                     llvm::Function* kernel);

void transAsmStmt(E2lFunction& function, const an_asm_entry* entry);

// Calls the C library's printf, which knows no vectors, through a pointer that the runtime gives.
llvm::Value* transCpuPrintf(E2lFunction& function, const a_routine* printf, const an_expr_node* arguments);

// A builtin without a result gives some value all the same.
llvm::Value* transX86Builtin(E2lBuild& builder, llvm::StringRef name, llvm::ArrayRef<llvm::Value*> arguments,
                             llvm::Type* result);
// Null for a builtin that isn't plain IR. `name` is without "__builtin_ia32_".
llvm::Value* transPlainX86Builtin(E2lBuild& builder, llvm::StringRef name,
                                  llvm::ArrayRef<llvm::Value*> arguments, llvm::Type* result);
llvm::Value* transPrefetch(E2lBuild& builder, llvm::ArrayRef<llvm::Value*> arguments);

}  // namespace diz2llvm
