// A kernel that needs three modules of the built-in library, compiled to device code in one call.
#pragma once
#include "clang.h"
#include "kernels/library.h"

inline void compileMathKernel(LibraryProgram& program, const char* options) {
  static const std::string spir =
      spirOf("kernel void k(global float* p) { *p = sin(p[1]) + pow(p[2], exp(p[3])); }");
  program.Insert(KCL_SECTION_SPIR, spir.data(), spir.size());
  program.Compile(KCL_TYPE_SPIR_BINARY, options);
}
