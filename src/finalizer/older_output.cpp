#include "finalizer/older_output.h"

#include <algorithm>
#include <cstddef>
#include <iterator>

namespace kivcl {

void setConstantTables(_SC_HWSHADER& head, OlderConstants& constants) {
  std::fill_n(head.internalConstantCapacities, 3, kMostConstants);
  std::fill_n(head.definedConstantCapacities, 3, kMostConstants);
  std::copy(std::begin(constants.internal), std::end(constants.internal), head.internalConstants);
  std::copy(std::begin(constants.defined), std::end(constants.defined), head.definedConstants);
}

void describeShader(_SC_HWSHADER& head, SCShaderStage stage, uint32_t instructionSet) {
  head.shaderStage = stage;
  head.instructionSet = instructionSet;
  head.statistics.vectorRegisters = 128 - head.statistics.clauseRegisters;
}

void resetVertexInputs(OlderOutput& output) {
  constexpr size_t kInputs = 2548, kInputSize = 8;
  auto* input = reinterpret_cast<uint8_t*>(&output) + kInputs;
  for (uint8_t i = 0; i < 32; ++i, input += kInputSize) {
    input[0] = 0;
    input[1] = i;
    input[2] = input[3] = 0xFF;
  }
}

}  // namespace kivcl
