// Pictures that all stages make together, on any chip. They are joined by what their records tell.
#pragma once
#include "any_chip.h"
#include "wave/runtime_older_stages.h"
#include "wave/runtime_stages.h"

namespace ilc {

// Runs the stages that make vertices, then the pixel program once for each triangle of the strips
// they leave. The public Draw turns the chip into a client and a set of runtime types, and the
// private template of the same name does the work for either family. MakeStrips picks the pipeline
// by which texts are empty: a hull goes first, then a geometry program, and otherwise the vertex
// program stands alone. The result keeps the vertices beside the pixels, so a test can look at
// either.
struct Picture {
  using Floats = std::vector<float>;

  std::string vertex, hull, domain, geometry, pixels;  // hull and domain may be empty, and so may geometry
  // Must not be 0 when there is a hull, since the count of vertices is divided by it.
  uint32_t pointsOfPatch = 0;
  std::vector<SCOption> options = {};
  Floats constants = {};    // of buffer 0, in all stages
  uint32_t stageFlags = 0;  // they tell in which memory patches and vertices lie, where the chip has a choice

  struct Drawn {
    std::vector<Floats> targets;  // the pixels of each triangle
    std::vector<wave::RasterVertex> vertices;
  };
  static constexpr uint32_t kWidth = 4, kHeight = 2;
  // The vertices have so many inputs, each with four floats for each.
  Drawn Draw(const AnyChip& chip, const std::vector<Floats>& inputs) const {
    if (chip.newer) {
      wave::ShaderClient client{*chip.newer};
      // The flags are added to those the state has already. The lambda keeps a pointer to this
      // picture, which outlives the call.
      client.adjust = [this](SCClientCompileState& state) { state.stageFlags |= stageFlags; };
      return Draw<wave::Shader, wave::GeometryPipeline, wave::TessellationPipeline>(client, inputs);
    }
    wave::OlderShaderClient client{*chip.older};
    // The & binds before the &&, so this is true where the flag is set and the chip is Zindar.
    client.hsMode = stageFlags & SCCLIENT_OFFCHIP_HS && chip.older == sc::SCCHIP_ZINDAR;
    return Draw<wave::OlderShader, wave::OlderGeometryPipeline, wave::OlderTessellationPipeline>(client,
                                                                                                 inputs);
  }

 private:
  using Strips = std::vector<std::vector<wave::RasterVertex>>;
  static const Strips& DrawnOf(const Strips& strips) { return strips; }
  // The newer pipeline has four lists of strips, and the first one is drawn.
  static const Strips& DrawnOf(const Strips (&strips)[4]) { return strips[0]; }

  template <class Shader>
  void BindConstants(Shader& shader) const {
    if (!constants.empty())
      shader.bind(IMM_CONST_BUFFER, 0, const_cast<float*>(constants.data()),
                  constants.size() * sizeof(float));
  }

  template <class Shader, class Geometry, class Tessellation, class Client>
  Strips MakeStrips(const Client& client, const std::vector<Floats>& inputs) const {
    // Four floats make a vertex, so there must be at least one input, and the first one sets the
    // count.
    const auto vertices = static_cast<uint32_t>(inputs[0].size() / 4);
    const auto bind = [&](auto& shader) {
      for (uint32_t n = 0; n < inputs.size(); ++n) shader.bindVertices(n, inputs[n].data());
      BindConstants(shader);
    };
    if (!hull.empty()) {
      Tessellation pipeline(vertex, hull, domain, client, !geometry.empty());
      bind(pipeline.vertexShader());
      BindConstants(pipeline.hullShader());
      BindConstants(pipeline.domainShader());
      // Three points of patch 0, as patch, u and v. Without a geometry program their results make
      // one strip, and so one triangle.
      pipeline.run(vertices / pointsOfPatch, {{0, 0, 0}, {0, 1, 0.5f}, {0, 0.25f, 1}});
      if (geometry.empty()) return {pipeline.results};
      Geometry last(pipeline, geometry, client);
      BindConstants(last.geometryShader());
      last.run(3);
      return DrawnOf(last.strips);
    }
    if (!geometry.empty()) {
      Geometry pipeline(vertex, geometry, client);
      bind(pipeline.vertexShader());
      BindConstants(pipeline.geometryShader());
      pipeline.run(vertices, 3);
      return DrawnOf(pipeline.strips);
    }
    Shader shader(vertex, client);
    bind(shader);
    return {shader.makeVertices(vertices)};
  }

  template <class Shader, class Geometry, class Tessellation, class Client>
  Drawn Draw(Client client, const std::vector<Floats>& inputs) const {
    constexpr float kBefore = -9;
    client.options = options;
    Shader shader(pixels, client);
    BindConstants(shader);
    Drawn drawn;
    for (const auto& strip : MakeStrips<Shader, Geometry, Tessellation>(client, inputs)) {
      drawn.vertices.insert(drawn.vertices.end(), strip.begin(), strip.end());
      // A strip of five vertices gives three triangles, and one with fewer than three gives none.
      // The corners keep the order of the strip in every triangle.
      for (size_t i = 2; i < strip.size(); ++i) {
        // A target of its own, 32 floats, lets triangles overlap without hiding each other. Pixels
        // that aren't written keep kBefore.
        drawn.targets.emplace_back(4 * kWidth * kHeight, kBefore);
        shader.bindTriangle({strip[i - 2], strip[i - 1], strip[i]});
        shader.bindTarget(0, drawn.targets.back().data());
        shader.run({kWidth, kHeight});
      }
    }
    return drawn;
  }
};

}  // namespace ilc
