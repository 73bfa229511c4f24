#pragma once
#include <string>
#include <vector>

#include "kcl_shader.h"
#include "kernels/corpus.h"
#include "sc/core/compiler.h"
#include "wave.h"

using namespace sc;

// A program whose kernel stores one number for each work-item. The body finds the work-item's number in $s0
// and leaves its result in $s1.
std::string KernelAround(const std::string& body, const std::string& declarations = "");

// What a client may change about a compile.
struct CompileSettings {
  std::vector<SCOption> options;
  uint32_t vectorRegisters = 256;
  uint32_t scalarRegisters = 102;
  uint32_t stageFlags = 0;  // SCCLIENT_DEBUG_INFO and the like
};

// A kernel on its way through the shader compiler, as a client sees it.
struct CompiledKernel {
  _E_SC_RETURNCODE code = E_SC_OK;
  std::vector<uint8_t> object;  // the kernel's header and its machine code
  std::vector<uint8_t> debugImage;
  _SC_PD_HWSHADER_CS record = {};
};
CompiledKernel CompileKernel(const std::string& text, TargetChip chip, const CompileSettings& settings = {});

// Runs a kernel's device code and says how its results differ from those of the host, or what went wrong.
// `executed` gets the instructions that all its waves executed.
std::string RunKernel(const std::vector<uint8_t>& object, TargetChip chip, const KernelLaunch& launch,
                      uint64_t* executed = nullptr);
