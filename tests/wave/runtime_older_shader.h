// The same as Shader for the chips before the PD family, whose code runs in the executor of groups.
#pragma once
#include <map>
#include <optional>
#include <string_view>

#include "runtime_images.h"
#include "runtime_raster.h"
#include "runtime_shader_compile.h"
#include "vliw/vliw.h"

namespace wave {

// By its name, whatever its letters' case.
std::optional<sc::TargetChip> findOlderChip(std::string_view name);

constexpr uint32_t kPatchSizeBuffer = 13;  // for hull and domain programs, as TessellationPipeline fills it
constexpr uint32_t kSineTexture = 100, kSineSampler = 15;
constexpr uint32_t kFirstPrimitive = 100;  // what the chip counts from

struct OlderShaderClient {
  sc::TargetChip chip = sc::SCCHIP_LARROW;
  uint32_t registers = 256;
  uint32_t stackEntries = 512;
  std::vector<SCOption> options = {};
  uint32_t vertexExportMode = 0;  // as the compile state has it
  uint32_t domainExportMode = 0;
  uint32_t pixelIdMode = 0;
  bool mergesFog = false;
  uint32_t ieeeOverride = 0;
  uint32_t hsMode = 0;       // 1: patches may lie outside the chip
  int32_t indexBuffer = -1;  // a resource that vertex programs look into themselves
  std::vector<SCStreamDcl> streamOutputs = {};
  std::array<float, 2> positionBias = {};
  int32_t drawnStream = 0;  // -1: none
  uint32_t sineTableSize = 0;
  const uint32_t* constantBufferAliases = nullptr;
  uint32_t unboundResources = 0;  // of the first 32, as bits
  // A program that goes on with the results, and what the client says of the two.
  std::string second = {};
  uint32_t mergeFlags = 0, foreignReads = 0;
  struct Starts {
    uint32_t textures = 0, samplers = 0, constantBuffers = 0;
  } firstStarts = {}, secondStarts = {};
};

class OlderShader {
 public:
  explicit OlderShader(const std::string& text, const OlderShaderClient& client = {});

  // Gives the program a buffer: IMM_UAV, IMM_RESOURCE or IMM_CONST_BUFFER, with the program's number. It has
  // to live as long as the program runs.
  void bind(SCUserDataClass kind, uint32_t number, void* data, size_t size, uint32_t stride = 0);

  void bindImage(SCUserDataClass kind, uint32_t number, const ImageShape& shape, void* texels);
  void bindSampler(uint32_t number, const Sampler& sampler) {
    machine_.bindSampler(number, objectOf(sampler));
  }

  // Constant registers, from the first one on.
  void setConstants(const ConstantRegisters& values);
  // What waves share, and keep from one program to the next.
  auto& sharedRegisters() { return machine_.sharedRegisters; }
  void setBool(uint32_t number, bool value) { machine_.conditions[number] = value; }
  // An integer constant, as loops use it.
  void setTurns(uint32_t number, uint32_t count, int32_t firstIndex = 0, int32_t step = 1);

  // As ShaderDriver has them, for pixels and vertices.
  void bindInput(uint32_t index, const float* corners) { corners_[index] = corners; }
  void bindTriangle(const RasterTriangle& triangle) { triangle_ = triangle; }
  void bindTarget(uint32_t target, float* pixels) { targets_[target] = pixels; }
  // Null: the client's code doesn't load them.
  void bindVertices(uint32_t buffer, const float* values) { vertexBuffers_[buffer] = values; }
  void bindExport(uint32_t place, float* values) { targets_[place] = values; }
  std::vector<RasterVertex> makeVertices(uint32_t count);
  // What vertices left in a buffer, in words.
  const std::vector<std::vector<uint32_t>>& streamed(uint32_t buffer) { return machine_.streamed[buffer]; }
  std::array<float, 2> centroid = {0.5f, 0.5f};
  uint32_t instance = 0;
  uint32_t primitiveType = 2;  // 0 points, 1 lines, 2 triangles

  // As ShaderDriver::run. Counts groups, fetches and control-flow words.
  uint64_t run(const std::vector<uint32_t>& items);
  uint64_t groups() const { return machine_.groups; }  // of operations, in all runs

  union Records {
    _SC_DOVR_HWSHADER_VS dovrVertex = {};  // of Selk, too; the largest one
    _SC_MARB_HWSHADER_VS vertex;
    _SC_DOVR_HWSHADER_PS dovrPixel;
    _SC_MARB_HWSHADER_PS pixel;
    _SC_DOVR_HWSHADER_GS dovrGeometry;
    _SC_MARB_HWSHADER_GS geometry;
    _SC_DOVR_HWSHADER_CS dovrCompute;
    _SC_MARB_HWSHADER_CS compute;
  } records;

  std::string disassembly() const;

 private:
  friend class OlderGeometryPipeline;
  friend class OlderTessellationPipeline;

  void setLoopConstants();
  void bindUav(uint32_t number, void* data, size_t size, uint32_t element);
  uint32_t strideOf(SCUserDataClass kind, uint32_t number) const;
  bool isMarbOrLater() const { return machine_.chip.generation >= sc::SCGEN_MARB; }
  vliw::Program program() const;
  const uint32_t* copyShader() const;  // of a geometry program
  std::array<uint32_t, 3> groupSize() const;
  uint32_t resources() const;
  void bindReturnBuffers(const SCMarbUavs& uavs);
  void prepareBarrier();
  void runCompute(const std::vector<uint32_t>& items);
  void runPixels(const std::vector<uint32_t>& size);
  std::array<Vec4, 3> cornersOf(const _SC_DovrPSSHADERDCL_IN& input) const;
  void setPixelInputs(uint32_t width, uint32_t height);
  void setGeneratedInputs(uint32_t width, uint32_t height);
  void setVertexInputs(uint32_t count, uint32_t first = 0);
  void runVertices(uint32_t count);
  VertexLayout layout() const;

  ShaderCompile compile_;
  SCDovrCompileState state_ = {};
  std::vector<SCInternalConstant> constants_, named_;
  std::array<float, 2> positionBias_;
  ConstantRegisters registers_;
  _SC_DOVR_HWSHADER& record_ = records.vertex.common;
  ShaderCompile::Strides strides_;
  vliw::Machine machine_;
  std::map<uint32_t, std::vector<uint8_t>> returned_;
  std::map<uint32_t, const float*> corners_, vertexBuffers_;
  std::map<uint32_t, float*> targets_;
  std::optional<RasterTriangle> triangle_;
};

// What so many vertices have exported in the last run.
std::vector<VertexExports> exportsOf(const vliw::Machine& machine, uint32_t count);

}  // namespace wave
