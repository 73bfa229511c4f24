#pragma once
#include <kcl.h>

#include <stdexcept>
#include <string>
#include <vector>

#include "kcl_shader.h"
#include "sc/client.h"
#include "support/bytes.h"

struct LibraryTarget {
  std::string chip;
  const char* architecture = "hsail-64";
};

// HSAIL text that was compiled through the library's interface, as a runtime does it. Throws the library's
// messages when that fails.
//
//   LibraryProgram program(text, "Sabrel");
//   std::vector<uint8_t> code = program.DeviceCode("&saxpy");
class LibraryProgram {
 public:
  LibraryProgram(const std::string& text, const std::string& chip, const char* options = "")
      : LibraryProgram(chip) {
    Insert(KCL_SECTION_SOURCE, text.data(), text.size());
    Compile(KCL_TYPE_HSAIL_TEXT, options);
  }
  // Without a program yet.
  explicit LibraryProgram(const std::string& chip) : LibraryProgram(LibraryTarget{chip}) {}
  // No HSAIL target names Brimmel. For it, the shader compiler is told that Sabrel has its instruction set,
  // so that its code, too, is made with all that the library sets.
  explicit LibraryProgram(const LibraryTarget& wanted) {
    const bool isBrimmel = wanted.chip == "Brimmel";
    const kclTargetInfo target =
        kclGetTargetInfo(wanted.architecture, isBrimmel ? "Sabrel" : wanted.chip.c_str(), &error_);
    Check("find the chip");
    compiler_ = kclCompilerInit(nullptr, &error_);
    binary_ = compiler_ ? kclBinaryInit(sizeof(kclBinary), &target, nullptr, &error_) : nullptr;
    Check("begin");
    if (isBrimmel)
      static_cast<SCExportTable*>(compiler_->sc.exports)->getInstructionSet =
          [](uint32_t, uint32_t) -> uint32_t { return E_SC_INSTRUCTION_SET_BRIMMEL; };
  }
  ~LibraryProgram() { Release(); }
  LibraryProgram(const LibraryProgram&) = delete;
  LibraryProgram& operator=(const LibraryProgram&) = delete;

  void Insert(kclSection section, const void* data, size_t size) {
    error_ = kclInsertSection(compiler_, binary_, data, size, section);
    Check("compile");
  }
  void Compile(kclType from, const char* options = "", kclType to = KCL_TYPE_ISA) {
    error_ = kclCompile(compiler_, binary_, options, from, to, nullptr);
    Check("compile");
  }

  // A kernel's code object, by its name with the "&". In the device binary it stands behind a record, which
  // tells its place and size.
  std::vector<uint8_t> DeviceCode(const std::string& kernel) {
    size_t size = 0;
    const void* image = kclGetDeviceBinary(compiler_, binary_, kernel.c_str(), &size, &error_);
    if (!image) throw std::runtime_error(kclGetCompilerLog(compiler_));
    const auto* bytes = static_cast<const uint8_t*>(image);
    if (size < sizeof(_SC_PD_HWSHADER)) throw std::runtime_error("the device binary is too short");
    const auto offset = kcl::loadAs<uint64_t>(bytes + offsetof(_SC_PD_HWSHADER, objectHeader));
    const auto length = kcl::loadAs<uint32_t>(bytes + offsetof(_SC_PD_HWSHADER, codeLenInByte));
    if (!kcl::fits(offset, length, size)) throw std::runtime_error("the device binary has no code");
    return {bytes + offset, bytes + offset + length};
  }

  kclCompiler* compiler() { return compiler_; }
  kclBinary* binary() { return binary_; }

 private:
  void Check(const char* step) {
    if (error_ == KCL_SUCCESS) return;
    std::string message = std::string("can't ") + step + ": " + kclGetErrorString(error_);
    if (compiler_) message += kclGetCompilerLog(compiler_);
    message.erase(message.find_last_not_of('\n') + 1);
    Release();
    throw std::runtime_error(message);
  }
  void Release() {
    if (binary_) kclBinaryFini(binary_);
    if (compiler_) kclCompilerFini(compiler_);
    binary_ = nullptr;
    compiler_ = nullptr;
  }

  kclError error_ = KCL_SUCCESS;
  kclCompiler* compiler_ = nullptr;
  kclBinary* binary_ = nullptr;
};
