// Chains of graphics stages, each of which is a run of its own: what one leaves in a ring, in group memory or
// outside the chip, the next one finds there.
#pragma once
#include "runtime_shader.h"

namespace wave {

class TessellationPipeline;

// A vertex program, a geometry program behind it, and the copy shader of that.
class GeometryPipeline {
 public:
  GeometryPipeline(const std::string& vertexProgram, const std::string& geometryProgram,
                   const ShaderClient& client);

  // The geometry program is behind a domain program.
  GeometryPipeline(TessellationPipeline& patches, const std::string& geometryProgram,
                   const ShaderClient& client);

  // Draws so many vertices, of which each primitive has the same number.
  void run(uint32_t vertices, uint32_t perPrimitive);
  // Those that the patches made when they ran.
  void run(uint32_t perPrimitive);

  Shader& vertexShader() { return *vertex_; }
  Shader& geometryShader() { return geometry_; }

  // What came out for each stream: strips of vertices, in the primitives' order.
  std::vector<std::vector<RasterVertex>> strips[4];
  // What the copy shader writes to buffers, by their numbers.
  void bindStreamBuffer(uint32_t number, void* data, size_t size) { streamBuffers_[number] = {data, size}; }

 private:
  struct NewVertex {
    uint32_t place;  // in the ring, in dwords
    RasterVertex* result;
  };

  void runVertices(uint32_t count);
  void runPrimitives(uint32_t count, uint32_t perPrimitive);
  void copyVertices(uint32_t stream, const std::vector<NewVertex>& vertices);

  const _SC_PD_HWSHADER_VS& recordBefore();

  const bool isOnChip_;
  std::optional<Shader> vertex_;
  TessellationPipeline* patches_ = nullptr;
  Shader geometry_;
  std::vector<uint32_t> vertexRing_, rings_[4];
  std::vector<uint8_t> groupMemory_;
  std::map<uint32_t, std::pair<void*, size_t>> streamBuffers_;
};

// A vertex program, a hull program that makes patches of its vertices, and a domain program for the points
// into which the tessellator would divide them.
class TessellationPipeline {
 public:
  TessellationPipeline(const std::string& vertexProgram, const std::string& hullProgram,
                       const std::string& domainProgram, const ShaderClient& client,
                       bool isForGeometry = false);

  struct Point {
    uint32_t patch;
    float u, v;
  };
  // So many patches, all in one group. The points are those of the domain.
  void run(uint32_t patches, const std::vector<Point>& points);

  Shader& vertexShader() { return vertex_; }
  Shader& hullShader() { return hull_; }
  Shader& domainShader() { return domain_; }

  std::vector<float> factors;         // for the tessellator, those of each patch behind the other
  uint32_t control = 0;               // what the group says of itself in front of them
  std::vector<RasterVertex> results;  // of the points
  std::vector<uint32_t> ring;         // or what they leave for a geometry program
  uint32_t pointCount = 0;
  float threshold = 1e9f;  // of factors, from which on patches lie outside the chip
  // The numbers of the patches' primitives as a hull program would store them, from this byte of group memory
  // on.
  uint32_t numbersBegin = 0;
  std::vector<uint32_t> numbers;

 private:
  void describePatches(uint32_t patches);
  void runPoints(const std::vector<Point>& points, bool areOutside);

  const uint32_t stageFlags_;
  const bool isForGeometry_;
  Shader vertex_, hull_, domain_;
  std::array<uint32_t, 12> sizes_ = {};  // in the constant buffer for hull and domain programs
  std::vector<uint8_t> groupMemory_, outside_;
  std::vector<uint32_t> factorBuffer_;
};

}  // namespace wave
