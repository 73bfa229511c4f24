// The rest of a graphics pipeline, as far as vertex and pixel programs see it.
#include <algorithm>
#include <cstring>
#include <stdexcept>

#include "assembly.h"
#include "runtime_shader.h"
#include "wave_state.h"

namespace wave {

namespace {

Grid gridOf(uint32_t waves) { return {{waves * laneCount, 1, 1}, {laneCount, 1, 1}, 0}; }

void setFloat(Wave& w, unsigned reg, unsigned lane, float value) { storeAs(&w.vector[reg][lane], value); }

}  // namespace

// ---- pixels ----

namespace {

// Where each lane's pixel lies. Four lanes make a quad, and a wave has a row of them.
struct Place {
  uint32_t x, y;
};
Place placeOf(uint32_t lane, uint32_t quadsInRow) {
  const uint32_t quad = lane / 4;
  return {quad % quadsInRow * 2 + lane % 2, quad / quadsInRow * 2 + lane / 2 % 2};
}

// What the hardware delivers for a pixel, in the order of its bits in SPI_PS_INPUT_ADDR.
constexpr unsigned kPixelRegisters[] = {2, 2, 2, 3, 2, 2, 2, 1, 1, 1, 1, 1, 1, 1, 1, 1};

}  // namespace

uint64_t ShaderDriver::runPixels(const std::vector<uint32_t>& size) {
  const uint32_t width = size[0], height = size.size() > 1 ? size[1] : 1;
  const uint32_t quadsInRow = (width + 1) / 2, quads = quadsInRow * ((height + 1) / 2);
  const SC_SPI_SHADER_PGM_RSRC2_PS& resources = pixelRecord.SPI_SHADER_PGM_RSRC2_PS;
  Kernel kernel = kernelOf(resources.SCRATCH_EN, 1);
  kernel.vectorRegisters = std::max(kernel.vectorRegisters, 24u);

  Triangle triangle{0x1234500, {}};
  triangle.parameters.resize(4 * pixelRecord.SPI_PS_IN_CONTROL.NUM_INTERP);
  for (uint32_t n = 0; n < pixelRecord.inputCount; ++n) {
    const SCPixelInput& input = pixelRecord.inputs[n];
    const auto corners = corners_.find(input.usageIndex);
    if (corners == corners_.end())
      throw std::runtime_error("the shader wants input " + std::to_string(input.usageIndex));
    for (uint32_t c = 0; c < 4; ++c) {
      const float* first = corners->second + c;
      if (!(input.mask >> c & 1)) continue;
      triangle.parameters.at(4 * input.reg + c) = {first[0], first[4] - first[0], first[8] - first[0]};
    }
  }

  Machine machine;
  layOutMemory(machine);
  uint32_t started = 0, ended = 0;
  uint64_t instructions = 0;
  machine.onStart = [&](Wave& wave) {
    const uint32_t scratchOffset = fillUserData(wave, resources.SCRATCH_EN);
    wave.scalar[resources.USER_SGPR] = triangle.id;
    if (resources.SCRATCH_EN) wave.scalar[resources.USER_SGPR + 1] = scratchOffset;
    wave.triangle = &triangle;
    uint64_t lanes = 0;
    const uint32_t firstLane = laneCount * started++;
    for (uint32_t l = 0; l < laneCount; ++l) {
      const Place place = placeOf(firstLane + l, quadsInRow);
      lanes |= uint64_t{place.x < width && place.y < height} << l;
      const auto x = static_cast<float>(place.x), y = static_cast<float>(place.y);
      const auto across = [&](float in) { return (x + in) / static_cast<float>(width); };
      const auto down = [&](float in) { return (y + in) / static_cast<float>(height); };
      const float position[] = {x + 0.5f, y + 0.5f, 0.25f, 1};
      unsigned reg = 0;
      for (unsigned kind = 0; kind < std::size(kPixelRegisters); ++kind) {
        if (!(pixelRecord.SPI_PS_INPUT_ADDR >> kind & 1)) continue;
        if (kind < 7) {
          const bool isCentroid = kind == 2 || kind == 6;
          setFloat(wave, reg, l, across(isCentroid ? centroid[0] : 0.5f));
          setFloat(wave, reg + 1, l, down(isCentroid ? centroid[1] : 0.5f));
        }
        if (kind >= 8 && kind < 12) setFloat(wave, reg, l, position[kind - 8]);
        if (kind == 12) setFloat(wave, reg, l, 1);
        if (kind == 13) wave.vector[reg][l] = 0;
        if (kind == 14) wave.vector[reg][l] = 1;
        reg += kPixelRegisters[kind];
      }
    }
    wave.setPair(EXEC, lanes);
  };
  machine.onEnd = [&](Wave& wave) {
    instructions += wave.steps;
    const uint32_t firstLane = laneCount * ended++;
    if (wave.exports.empty() || !wave.exports.back().isLast)
      throw std::runtime_error("the shader ends without a last export");
    for (const Export& result : wave.exports) {
      const auto target = targets_.find(result.target);
      if (target == targets_.end() || result.channels == 0) continue;
      for (uint32_t l = 0; l < laneCount; ++l) {
        const Place place = placeOf(firstLane + l, quadsInRow);
        const uint64_t lanes = result.lanes & wave.validLanes;
        if (!(lanes >> l & 1) || place.x >= width || place.y >= height) continue;
        for (uint32_t c = 0; c < 4; ++c)
          if (result.channels >> c & 1)
            std::memcpy(target->second + 4 * (width * place.y + place.x) + c, &result.values[c][l], sizeof(float));
      }
    }
  };
  machine.run(kernel, gridOf((4 * quads + laneCount - 1) / laneCount));
  return instructions;
}

// ---- vertices ----

namespace {

using B = hx5_field;

// Loads a vertex's inputs into the registers that the shader names, and goes back. The buffers' table is in
// s[96:97] by then.
std::vector<uint32_t> fetchShader(Chip chip, const _SC_PD_HWSHADER_VS& shader, uint32_t table) {
  constexpr uint32_t kDescriptor = 96;
  Assembly code(chip);
  for (uint32_t n = 0; n < shader.inputCount; ++n) {
    const SCVertexInput& input = shader.inputs[n];
    const uint32_t place = 16 * n;  // as the table is laid out
    const uint32_t offset = chip == Chip::Brimmel ? place : place / 4;
    code("s_load_dwordx4",
         {{B::SDST, kDescriptor}, {B::SBASE, table / 2}, {B::IMM, 1}, {B::OFFSET, offset}});
    code("s_waitcnt", {{B::SIMM16, 0}});
    for (uint32_t c = 0; c < 4; ++c)
      if (input.mask >> c & 1)
        code("buffer_load_dword", {{B::VDATA, input.reg + c}, {B::VADDR, 0}, {B::SRSRC, kDescriptor / 4},
                                   {B::SOFFSET, 128}, {B::IDXEN, 1}, {B::OFFSET, 4 * c}});
    code("s_waitcnt", {{B::SIMM16, 0}});
  }
  return code.words;
}

}  // namespace

uint64_t ShaderDriver::runVertices(uint32_t count) {
  const SC_SPI_SHADER_PGM_RSRC2_VS& resources = vertexRecord.SPI_SHADER_PGM_RSRC2_VS;
  Kernel kernel = kernelOf(resources.SCRATCH_EN, 1);
  kernel.vectorRegisters = std::max(kernel.vectorRegisters, 4u);
  kernel.scalarRegisters = 102;

  // The client's code lies behind the shader's.
  const size_t fetches = kernel.code.size();
  uint32_t fetchPointer = 0, table = 0;
  const _SC_PD_USER_DATA_ELEMENT* elements = record.common.userElements;
  for (uint32_t i = 0; i < record.common.userElementCount; ++i) {
    if (elements[i].dataClass == SUB_PTR_FETCH_SHADER) fetchPointer = elements[i].firstRegister;
    if (elements[i].dataClass == PTR_VERTEX_BUFFER_TABLE) table = elements[i].firstRegister;
  }
  Assembly back(client_.chip);
  back("s_setpc_b64", {{B::SSRC0, fetchPointer}});
  for (const std::vector<uint32_t>& words : {fetchShader(client_.chip, vertexRecord, table), back.words})
    kernel.code.insert(kernel.code.end(), words.begin(), words.end());

  Machine machine;
  layOutMemory(machine);
  Words descriptors;
  for (uint32_t n = 0; n < vertexRecord.inputCount; ++n) {
    const uint32_t number = vertexRecord.inputs[n].usageIndex;
    const auto buffer = vertexBuffers_.find(number);
    if (buffer == vertexBuffers_.end())
      throw std::runtime_error("the shader wants vertex buffer " + std::to_string(number));
    const uint32_t bytes = 16 * count;
    const uint64_t address = machine.addBuffer(const_cast<float*>(buffer->second), bytes, "a vertex buffer");
    const Words words = describeBuffer(address, bytes, 16);
    descriptors.insert(descriptors.end(), words.begin(), words.end());
  }
  if (descriptors.empty()) descriptors.resize(4);
  pointers_[PTR_VERTEX_BUFFER_TABLE] = show(machine, std::move(descriptors), "vertex buffers");

  uint32_t started = 0, ended = 0;
  uint64_t instructions = 0;
  machine.onStart = [&](Wave& wave) {
    pointers_[SUB_PTR_FETCH_SHADER] = wave.group.codeAddress + sizeof(uint32_t) * fetches;
    const uint32_t scratchOffset = fillUserData(wave, resources.SCRATCH_EN);
    if (resources.SCRATCH_EN) wave.scalar[resources.USER_SGPR] = scratchOffset;
    const uint32_t first = laneCount * started++;
    uint64_t lanes = 0;
    for (uint32_t l = 0; l < laneCount; ++l) {
      lanes |= uint64_t{first + l < count} << l;
      wave.vector[0][l] = first + l;
      wave.vector[3][l] = instance;
    }
    wave.setPair(EXEC, lanes);
  };
  machine.onEnd = [&](Wave& wave) {
    instructions += wave.steps;
    const uint32_t first = laneCount * ended++;
    bool isComplete = false;
    for (const Export& result : wave.exports) {
      constexpr uint32_t kFirstPosition = 12;
      isComplete |= result.isLast && result.target < 32;
      const auto target = targets_.find(result.target < 32 ? result.target - kFirstPosition : result.target);
      if (target == targets_.end()) continue;
      for (uint32_t l = 0; l < laneCount && first + l < count; ++l)
        for (uint32_t c = 0; c < 4; ++c)
          if (result.lanes >> l & 1 && result.channels >> c & 1)
            std::memcpy(target->second + 4 * (first + l) + c, &result.values[c][l], sizeof(float));
    }
    if (!isComplete) throw std::runtime_error("the shader ends without a last position");
  };
  machine.run(kernel, gridOf((count + laneCount - 1) / laneCount));
  return instructions;
}

}  // namespace wave
