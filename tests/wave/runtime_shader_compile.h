// What a graphics driver does between a program's text in KIVIL and its device code. Whatever is refused is
// thrown.
#pragma once
#include <array>
#include <deque>
#include <map>
#include <string>
#include <vector>

#include "kcl_shader_compiler.h"

namespace wave {

using ConstantRegisters = std::vector<std::array<uint32_t, 4>>;

class ShaderCompile {
 public:
  explicit ShaderCompile(const std::string& text);
  ShaderCompile(const ShaderCompile&) = delete;
  ShaderCompile& operator=(const ShaderCompile&) = delete;

  // The compile makes one shader of the program and another one, which goes on with its results.
  void goOnWith(const std::string& text, const void* state = nullptr);  // null: that of the first

  const uint32_t* constantBufferAliases = nullptr;  // as the source's record has them
  uint32_t unboundResources = 0;                    // of the first 32, as bits

  // `state` is the compile state of the chip's generation. What the record refers to lives as long as this.
  void run(uint32_t instructionSet, const void* state, const std::vector<SCOption>& options,
           _SC_HWSHADER* record);

  // Of constant registers that an index may find, those that the program defines and the driver has to set.
  bool definesRegisters() const { return !defined_.empty(); }
  void setDefined(ConstantRegisters* registers) const;

  // The program without its macros.
  std::string expandedText() const;
  // How large the elements of its buffers are, in bytes, by kind and number. An application tells its driver.
  using Strides = std::map<std::pair<int, uint32_t>, uint32_t>;
  Strides strides() const;
  std::string disassembly(const _SC_HWSHADER& record, const void* code,
                          const void* copyShader = nullptr) const;

 private:
  SCExportTable library_ = {};
  std::vector<uint32_t> tokens_, secondTokens_;
  const void* secondState_ = nullptr;
  std::vector<SCDefinedConstant> defined_;
  std::deque<std::vector<uint8_t>> results_;  // what the compiler leaves to the driver
  std::string log_;
};

}  // namespace wave
