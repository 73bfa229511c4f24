#pragma once
#include <array>
#include <cstdint>
#include <functional>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "hsail_asm/container.h"
#include "kcl.h"
#include "sc/client.h"

namespace kiv::option {
class Options;
}

// The shader compiler as the finalizer uses it: the records that it reads and fills, and the operations on
// them. A compile object serves one kernel after the other; what it gives out is always the last one's.
//
//   kivcl::scCompilePD sc(compiler, binary);
//   if (!sc.Finalize(program, kernel.brigOffset(), -1, false)) return fail(sc.BuildLog());
//   store(sc.getBinary());
namespace kivcl {

// ---- memory from the compiler record's callbacks ----

struct ClientRelease {
  kclFreeCallback free = nullptr;
  void operator()(uint8_t* memory) const { free(memory); }
};
using ClientMemory = std::unique_ptr<uint8_t[], ClientRelease>;
// Zeros; std::bad_alloc when there is no memory.
ClientMemory allocateClientMemory(const kclCompiler* compiler, size_t size);

// ---- the device ----

struct devStateBase {
  devStateBase(uint32_t familyNumber, uint32_t chipNumber);

  uint32_t family;
  uint32_t chip;
  uint32_t wavefrontSize;  // 0 when unknown
  uint32_t shaderEngines;
};

struct devStatePD : devStateBase {
  devStatePD(uint32_t familyNumber, uint32_t chipNumber, const kiv::option::Options* options);

  uint32_t vectorRegisterLimit = 256;
  uint32_t scalarRegisterLimit = 102;
};

// Two early chips must leave some scalar registers alone, unless an option says otherwise.
bool needChipWorkaround(const kiv::option::Options* options, uint32_t family, uint32_t chip);

// ---- the shader compiler's records ----

// They keep their places while the object lives, because the shader compiler holds on to them.
class scStateBase {
 public:
  // `outputSize` is that of the output record of the chip's generation.
  scStateBase(kclCompiler* compilerRecord, kclBinary* binaryRecord, const devStateBase& device,
              uint32_t outputSize);
  virtual ~scStateBase() = default;
  scStateBase(const scStateBase&) = delete;
  scStateBase& operator=(const scStateBase&) = delete;

  // For both roads into the shader compiler.
  void setOption(int option, bool on);

  _SC_HWSHADER* output() const { return reinterpret_cast<_SC_HWSHADER*>(outputRecord_.get()); }
  const SCExportTable& exports() const { return *static_cast<const SCExportTable*>(compiler->sc.exports); }
  // What a compile option asks for; the device's limit, and a warning in the log, when that is less.
  uint32_t registerLimit(const char* option, uint32_t limit, const char* warning) const;

  kclCompiler* const compiler;
  kclBinary* const binary;
  _SC_SRCSHADER srcShader{};
  _SC_SRCBRIG srcBrig{};
  _SC_SC2CLIENT_INTERFACE client{};
  _SC_CLIENT2SC_CAPS caps{};

 private:
  void setupClientInterface(const devStateBase& device);
  void setupSCCaps(const devStateBase& device);

  ClientMemory outputRecord_;
};

// ---- compile objects ----

// A stream of KIVIL tokens, from the compiler record's allocator.
struct _il_binary_rec {
  void* tokens = nullptr;
  size_t size = 0;
};

class scCompileImpl;

// A shader compiler, and the client that its callbacks get. It serves one compile object at a time. Between
// them it rests in the compiler record, with the memory and the tables that it keeps for the next compile.
class ShaderCompilerHandle {
 public:
  // The record's resting one if that was made for the same chip, else a new one.
  static std::unique_ptr<ShaderCompilerHandle> take(scStateBase& state);
  // Lets it rest in its record, in place of any other.
  static void rest(std::unique_ptr<ShaderCompilerHandle> handle);
  ~ShaderCompilerHandle();

  kclCompiler* const compiler;
  scCompileImpl* user = nullptr;
  CompilerExternal* instance = nullptr;  // null when the shader compiler refuses to serve
  uint32_t programs = 0;                 // that got a serial number

 private:
  explicit ShaderCompilerHandle(scStateBase& state);

  const _SC_SC2CLIENT_INTERFACE client_;
  const SCExportTable exports_;
};

class scCompileImpl {
 public:
  using OptLevel = int;  // -1: none

  virtual ~scCompileImpl();
  scCompileImpl(const scCompileImpl&) = delete;
  scCompileImpl& operator=(const scCompileImpl&) = delete;

  // The older road. Nothing in this library takes it.
  virtual bool Compile(const _il_binary_rec& tokens);
  std::string Stream2Text(const _il_binary_rec& tokens);
  // The stream belongs to the caller, who gives it back with the compiler record's release function.
  bool Text2Stream(const std::string& text, _il_binary_rec& tokens);
  // Replaces the stream by one without macros, if it defines any.
  bool ILMacroExpand(_il_binary_rec& tokens);

  // The latest program as text, or one that `setBinary` loaded.
  std::string Disassemble();

  // The output record and what it refers to as one image, which holds no addresses.
  virtual std::vector<uint8_t> getBinary() const = 0;
  // False when the image is damaged. The object then holds no program.
  virtual bool setBinary(const void* image, size_t size) = 0;
  // The option bits of the compile, stored with its code.
  std::array<uint32_t, 4> getMetadata() const;
  // What the shader compiler said of the latest failure.
  const std::string& BuildLog() const { return buildLog_; }

  // ---- for the functions that the shader compiler calls ----

  const scStateBase* state() const { return state_.get(); }
  // Memory that the output refers to. It stays until `releaseOutput`. Null when there is none left.
  void* allocateOutput(uint32_t size);
  void appendDebugPrint(const std::string& text) { debugPrint_ += text; }
  // Notes that there was no memory for some of the text.
  void loseDebugPrint() { isDebugPrintLost_ = true; }

 protected:
  scCompileImpl(std::unique_ptr<scStateBase> state, std::string targetChip);

  // What the shader compiler prints meanwhile. Throws std::bad_alloc rather than give a text with holes.
  std::string collectDebugPrint(const std::function<void(const SCExportTable&)>& print);

  // The code of the output record, for the disassembly.
  virtual const void* code() const = 0;
  void releaseOutput() { outputMemory_.clear(); }
  // Output with that content; null when there is none. Throws std::bad_alloc.
  void* copyOutput(std::string_view content);

  const std::unique_ptr<scStateBase> state_;
  std::unique_ptr<ShaderCompilerHandle> handle_;
  std::string buildLog_;

 private:
  const std::string targetChip_;
  std::vector<ClientMemory> outputMemory_;
  std::string debugPrint_;
  bool isDebugPrintLost_ = false;
};

// For the chips that this library compiles for.
class scCompilePD : public scCompileImpl {
 public:
  scCompilePD(kclCompiler* compiler, kclBinary* binary);

  // Promises that all kernels from now on are those of one program, which is then validated only once.
  void keepToOneProgram() { state_->srcBrig.programSerial = ++handle_->programs; }
  // Compiles one kernel of the program, which is named by the offset of its directive. On failure `BuildLog`
  // says why.
  bool Finalize(const HSAIL_ASM::BrigContainer& program, uint32_t kernelDirective, OptLevel level,
                bool debug);

  bool Compile(const _il_binary_rec& tokens) override;
  std::vector<uint8_t> getBinary() const override;
  bool setBinary(const void* image, size_t size) override;
  // What stands in front of the latest kernel's machine code.
  const kiv_kernel_code_t& kernelCode() const { return *static_cast<const kiv_kernel_code_t*>(code()); }
  // The debug image of the latest kernel; empty when it was compiled without.
  std::vector<uint8_t> getDebugBinary() const;

 private:
  const void* code() const override;
};

}  // namespace kivcl
