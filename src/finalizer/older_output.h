#pragma once
#include <cstdint>

#include "sc/client.h"

// The output records of the chips before the PD family. What each stage has begins behind these fields.
namespace kivcl {

struct OlderOutput {
  _SC_HWSHADER head;
  const void* code;
  uint32_t reserved[4];
  uint32_t CodeLen;
  uint32_t MaxScratchRegsNeeded;
};
SC_OFFSET(OlderOutput, code, 2464);
SC_OFFSET(OlderOutput, CodeLen, 2488);

// Shader types as clients number them.
enum ShaderType : uint32_t { kPixelShader = 0, kVertexShader = 1, kComputeShader = 4 };

constexpr SCShaderStage stageOf(uint32_t shaderType) {
  return shaderType == kPixelShader     ? SC_STAGE_PIXEL
         : shaderType == kComputeShader ? SC_STAGE_COMPUTE
                                        : SC_STAGE_VERTEX;
}

// The size of a stage's whole record, which the first family has in forms of its own.
constexpr uint32_t outputSizeOf(SCShaderStage stage, bool isFirstFamily) {
  switch (stage) {
    case SC_STAGE_PIXEL:
      return isFirstFamily ? 3624 : 3632;
    case SC_STAGE_COMPUTE:
      return isFirstFamily ? 2768 : 2784;
    default:
      return isFirstFamily ? 14136 : 3928;
  }
}

// Room for the constants that the compiler makes and for those that the shader defines: floats, integers and
// booleans.
constexpr uint32_t kMostConstants = 256;
struct OlderConstants {
  SCInternalConstant internal[3][kMostConstants];
  SCDefinedConstant defined[3][kMostConstants];
};
static_assert(sizeof(OlderConstants) == 49152);

void setConstantTables(_SC_HWSHADER& head, OlderConstants& constants);

// What a record of any chip says of its shader besides the code.
void describeShader(_SC_HWSHADER& head, SCShaderStage stage, uint32_t instructionSet);
// No input of a vertex shader has a register yet.
void resetVertexInputs(OlderOutput& output);

}  // namespace kivcl
