#pragma once
#include <gtest/gtest.h>

#include <cstring>
#include <string>
#include <vector>

#include "kcl.h"

// A compiler and a binary as a runtime has them.
class Program {
 public:
  explicit Program(const char* chip = "Sabrel", const kclCompilerOptions* options = nullptr)
      : compiler(kclCompilerInit(options, nullptr)) {
    kclError error = KCL_SUCCESS;
    const kclTargetInfo target = kclGetTargetInfo("hsail-64", chip, &error);
    binary = kclBinaryInit(sizeof(kclBinary), &target, nullptr, &error);
    if (error != KCL_SUCCESS) throw std::runtime_error("no such target");
  }
  ~Program() {
    kclBinaryFini(binary);
    kclCompilerFini(compiler);
  }
  Program(const Program&) = delete;
  Program& operator=(const Program&) = delete;

  kclError compileText(const std::string& text, const char* options = "") {
    kclInsertSection(compiler, binary, text.data(), text.size(), KCL_SECTION_SOURCE);
    return compile(KCL_TYPE_HSAIL_TEXT, options);
  }
  kclError compile(kclType from, const char* options = "") {
    return kclCompile(compiler, binary, options, from, KCL_TYPE_ISA, nullptr);
  }
  std::string log() const { return kclGetCompilerLog(compiler); }

  std::string symbol(kclSection section, const std::string& name) const {
    size_t size = 0;
    kclError error = KCL_SUCCESS;
    const void* data = kclExtractSymbol(compiler, binary, &size, section, name.c_str(), &error);
    return data ? std::string(static_cast<const char*>(data), size) : "(none)";
  }
  void setSymbol(kclSection section, const char* name, const std::string& data) {
    EXPECT_EQ(kclInsertSymbol(compiler, binary, data.data(), data.size(), section, name), KCL_SUCCESS);
  }
  std::string code(const std::string& kernel) const {
    return symbol(KCL_SECTION_ISA, "__ISA_" + kernel + "_binary");
  }
  bool hasCode(const std::string& kernel) const { return code(kernel) != "(none)"; }

  kclCompiler* compiler;
  kclBinary* binary;
};

struct BrigSection {
  kclSection section;
  const char* name;
};
constexpr BrigSection kBrigSections[] = {{KCL_SECTION_BRIG_STRTAB, "__BRIG__strtab"},
                                         {KCL_SECTION_BRIG_DIRECTIVES, "__BRIG__directives"},
                                         {KCL_SECTION_BRIG_CODE, "__BRIG__code"},
                                         {KCL_SECTION_BRIG_OPERANDS, "__BRIG__operands"}};

// The kernel's header and machine code within its image.
inline std::string machineCode(const std::string& image) {
  uint64_t offset = 0;
  uint32_t size = 0;
  std::memcpy(&offset, image.data() + 2464, sizeof offset);
  std::memcpy(&size, image.data() + 2476, sizeof size);
  return image.substr(offset, size);
}

// Kernels that store a number.
inline std::string storingKernel(const std::string& name, int number) {
  return "kernel &" + name + "(kernarg_u64 %out) {\n  ld_kernarg_u64 $d0, [%out];\n  st_global_u32 " +
         std::to_string(number) + ", [$d0];\n  ret;\n};\n";
}
constexpr const char* kVersion = "version 0:95:$full:$large;\n";
