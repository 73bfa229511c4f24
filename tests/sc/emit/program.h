/*
 * Turns IR text into machine code: construction parses the text into the compiler's control flow
 * graph, Assemble runs the assembler once and keeps the words, and Listing and Kernel both start
 * from them. Whoever wants to change info or the compiler has to do so before the first of these
 * three calls, since later ones reuse the words.
 */
#pragma once
#include <string>
#include <vector>

#include "sc/emit/device_code.h"
#include "wave/wave_state.h"

using namespace sc;

// A whole program, written as the IR's text has it, from its registers to its machine code:
//
//   Program(SCCHIP_SABREL, "B0\n v1 = buffer_load_dword v0, s4:16, #0\n ...").Listing()
struct Program {
  explicit Program(TargetChip chip, const std::string& text, const uint32_t* clientOptions = nullptr)
      : compiler(chip, clientOptions) {
    compiler->output = &record.head;
    compiler->shaderInfo = info = compiler->irArena.New<Info>(compiler.get());
    compiler->cfg = ParseIR(compiler.compiler, text);
  }

  const std::vector<uint32_t>& Assemble() {
    if (!code.empty()) return code;
    Assembler(compiler).GenerateAssembly();
    const auto* words = static_cast<const uint32_t*>(info->objectHeader);
    // codeLength counts bytes, so 12 stands for three words.
    return code = std::vector<uint32_t>(words, words + info->codeLength / 4);
  }

  std::string Listing() {
    Assemble();
    return ListingOf(compiler->targetChip, code.data(), static_cast<uint32_t>(code.size()));
  }

  wave::Kernel Kernel() {
    wave::Kernel kernel;
    kernel.chip = static_cast<wave::Chip>(compiler->targetChip - SCCHIP_VESSA);
    kernel.code = Assemble();
    return kernel;
  }

  struct Info : SCShaderInfo {
    explicit Info(CompilerBase* compiler) : SCShaderInfo(compiler, SC_STAGE_COMPUTE) {}
    void OutputShader(_SC_HWSHADER*) override {}
    uint32_t GetMaxThreadGroupSize() const override { return groupSize; }
    uint32_t groupSize = 256;
  };

  // Declared before the compiler, which keeps a pointer to its head, and so destroyed after it.
  _SC_PD_HWSHADER record = {};
  TestCompiler compiler;
  Info* info;
  std::vector<uint32_t> code;
};
