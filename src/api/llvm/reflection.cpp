// The types of kernels' parameters, for runtimes.
#include "e2l/reflection/records.h"
#include "llvm/IR/LLVMContext.h"
#include "llvm_ext/support/context.h"

bool openclImportReflectedTypes(const char* stream, uint64_t size, cl_type_info** types, uint64_t* typeCount,
                                uint64_t* blockSize, cl_kernel_info** kernels, uint64_t* kernelCount) try {
  if (!stream) return true;
  llvm::createContext();  // from here on LLVM's fatal errors are exceptions
  return diz2llvm::importReflectedTypes({stream, size}, types, typeCount, blockSize, kernels, kernelCount);
} catch (const std::exception&) {
  return true;
}
