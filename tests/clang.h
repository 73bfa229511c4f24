// Makes SPIR of OpenCL C with clang, which the build needs anyway.
#pragma once
#include <unistd.h>

#include <cstdio>
#include <filesystem>
#include <fstream>
#include <stdexcept>
#include <string>

// What clang writes for a source. Throws when it fails; its messages go to the standard error.
inline std::string runClang(const std::string& source, const std::string& options) {
  std::string path = std::filesystem::temp_directory_path() / "kcl-source-XXXXXX";
  close(mkstemp(path.data()));
  std::ofstream(path) << source;
  FILE* const output =
      popen(("clang-14 -x cl -cl-std=CL1.2 " + options + " -o - - <'" + path + "'").c_str(), "r");
  std::string written;
  char block[1 << 14];
  while (const size_t size = output ? fread(block, 1, sizeof block, output) : 0) written.append(block, size);
  const bool succeeded = output && pclose(output) == 0;
  std::filesystem::remove(path);
  if (!succeeded) throw std::runtime_error("clang failed");
  return written;
}

// By default, all optimising is left to the reader.
inline std::string spirOf(const std::string& source,
                          const std::string& options = "-Xclang -disable-llvm-passes",
                          unsigned pointerBits = 64) {
  return runClang(source,
                  (pointerBits == 64 ? "-target spir64" : "-target spir") + (" -emit-llvm -c " + options));
}
