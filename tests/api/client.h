#pragma once
#include <gtest/gtest.h>

#include <memory>
#include <string>

#include "kcl.h"
#include "source_path.h"

// Records as a runtime handles them: through the C interface alone.
namespace client {

inline const std::string kLibrary = buildPath("libkcl.so");
inline const std::string kPhaseLibrary = buildPath("tests/api/libphase_library.so");

struct Release {
  void operator()(kclCompiler* compiler) const { EXPECT_EQ(kclCompilerFini(compiler), KCL_SUCCESS); }
  void operator()(kclBinary* binary) const { EXPECT_EQ(kclBinaryFini(binary), KCL_SUCCESS); }
};
using Compiler = std::unique_ptr<kclCompiler, Release>;
using Binary = std::unique_ptr<kclBinary, Release>;

inline std::string textOf(const void* data, size_t size) {
  return data ? std::string(static_cast<const char*>(data), size) : "(none)";
}

inline Binary create(const char* arch, const char* chip, const kclBinaryOptions* options = nullptr) {
  const kclTargetInfo target = kclGetTargetInfo(arch, chip, nullptr);
  return Binary(kclBinaryInit(sizeof(kclBinary), &target, options, nullptr));
}

// Empty when the binary can't be written.
inline std::string imageOf(const Binary& binary) {
  void* data = nullptr;
  size_t size = 0;
  if (kclWriteToMem(binary.get(), &data, &size) != KCL_SUCCESS) return {};
  const std::unique_ptr<void, kclFreeCallback> memory(data, binary->binaryOptions.free);
  return textOf(data, size);
}

inline Binary readImage(const std::string& image, kclError* error = nullptr) {
  return Binary(kclReadFromMem(image.data(), image.size(), error));
}

inline std::string symbolOf(const Compiler& compiler, const Binary& binary, kclSection section,
                            const char* name) {
  size_t size = 0;
  const void* data = kclExtractSymbol(compiler.get(), binary.get(), &size, section, name, nullptr);
  return textOf(data, size);
}

}  // namespace client
