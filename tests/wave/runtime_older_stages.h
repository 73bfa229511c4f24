// GeometryPipeline for the chips before the PD family.
#pragma once
#include "runtime_older_shader.h"
#include "runtime_stages.h"

namespace wave {

class OlderTessellationPipeline;

class OlderGeometryPipeline {
 public:
  OlderGeometryPipeline(const std::string& vertexProgram, const std::string& geometryProgram,
                        const OlderShaderClient& client);

  OlderGeometryPipeline(OlderTessellationPipeline& patches, const std::string& geometryProgram,
                        const OlderShaderClient& client);

  void run(uint32_t vertices, uint32_t perPrimitive);
  void run(uint32_t perPrimitive);

  OlderShader& vertexShader() { return *vertex_; }
  OlderShader& geometryShader() { return geometry_; }

  std::vector<std::vector<RasterVertex>> strips;  // of the stream that is drawn
  std::map<uint32_t, std::vector<std::vector<uint32_t>>>
      streamed;  // into buffers, by their number and the vertex

 private:
  struct NewVertex {
    uint32_t place;  // in memory, in words
    uint32_t stream;
    int strip;  // -1: nobody draws it
    size_t number;
  };
  void runPrimitives(const OlderShader& before, uint32_t perPrimitive);
  void copyVertices(const std::vector<NewVertex>& vertices);

  std::optional<OlderShader> vertex_;
  OlderTessellationPipeline* patches_ = nullptr;
  OlderShader geometry_;
  const int32_t drawnStream_;
  std::vector<uint32_t> ring_;  // between two stages
};

// The same for patches, which stay in the memory of their group.
class OlderTessellationPipeline {
 public:
  OlderTessellationPipeline(const std::string& vertexProgram, const std::string& hullProgram,
                            const std::string& domainProgram, const OlderShaderClient& client,
                            bool isForGeometry = false);

  void run(uint32_t patches, const std::vector<TessellationPipeline::Point>& points);

  OlderShader& vertexShader() { return vertex_; }
  OlderShader& hullShader() { return hull_; }
  OlderShader& domainShader() { return domain_; }

  std::vector<float> factors;
  std::vector<RasterVertex> results;
  std::vector<std::vector<uint32_t>> left;  // of each point, for a geometry program
  // More vertices bring the patches out of the chip, if the client allows it.
  float threshold = 0;
  bool liesOutside = false;
  uint32_t firstVertex = 0;
  std::array<uint32_t, 4> primitiveIds = {}, indices = {};  // as the client's buffer has it

 private:
  OlderShader vertex_, hull_, domain_;
  const bool mayLieOutside_;
  std::array<uint32_t, 16> sizes_ = {};
  std::vector<uint32_t> outside_;
};

}  // namespace wave
