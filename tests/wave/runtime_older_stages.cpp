#include "runtime_older_stages.h"

#include <algorithm>

#include "support/bytes.h"

namespace wave {
namespace {

using Item = vliw::Machine::Item;

constexpr uint32_t kRing = 159;

constexpr uint32_t kForGeometry = 1, kForHull = 3;

OlderShaderClient exporting(OlderShaderClient client, uint32_t mode) {
  client.vertexExportMode = mode;
  client.streamOutputs.clear();
  return client;
}

OlderShaderClient forGeometry(OlderShaderClient client) {
  client.domainExportMode = kForGeometry;
  return client;
}

// What all items have left, with so many words for each.
std::vector<uint32_t> join(const std::vector<std::vector<uint32_t>>& items, size_t words) {
  constexpr uint32_t kLeftover = 0xDEADBEEF;
  std::vector<uint32_t> joined(items.size() * words, kLeftover);
  for (size_t i = 0; i < items.size(); ++i) {
    if (items[i].size() > words) throw std::runtime_error("an item leaves more than its record says");
    std::copy(items[i].begin(), items[i].end(), joined.begin() + static_cast<std::ptrdiff_t>(i * words));
  }
  return joined;
}

}  // namespace

OlderGeometryPipeline::OlderGeometryPipeline(const std::string& vertexProgram,
                                             const std::string& geometryProgram,
                                             const OlderShaderClient& client)
    : vertex_(std::in_place, vertexProgram, exporting(client, kForGeometry)),
      geometry_(geometryProgram, client),
      drawnStream_(client.drawnStream) {}

OlderGeometryPipeline::OlderGeometryPipeline(OlderTessellationPipeline& patches,
                                             const std::string& geometryProgram,
                                             const OlderShaderClient& client)
    : patches_(&patches), geometry_(geometryProgram, client), drawnStream_(client.drawnStream) {}

void OlderGeometryPipeline::run(uint32_t vertices, uint32_t perPrimitive) {
  vertex_->setVertexInputs(vertices);
  vertex_->machine_.runItems(vertex_->program(), vertices);
  runPrimitives(*vertex_, perPrimitive);
}

void OlderGeometryPipeline::run(uint32_t perPrimitive) {
  runPrimitives(patches_->domainShader(), perPrimitive);
}

void OlderGeometryPipeline::runPrimitives(const OlderShader& before, uint32_t perPrimitive) {
  constexpr struct { uint32_t gpr, channel; } kPlaces[] = {{0, 0}, {0, 1}, {0, 3}, {1, 0}, {1, 1}, {1, 2}};
  const uint32_t vertexWords =
      before.records.vertex.info.MemExportSize / static_cast<uint32_t>(sizeof(uint32_t));
  ring_ = join(before.machine_.left[0], vertexWords);
  vliw::Machine& machine = geometry_.machine_;
  // The first chips run it once.
  const uint32_t told = geometry_.isMarbOrLater() ? geometry_.records.geometry.VGT_GS_INSTANCE_CNT : 0;
  const uint32_t instances = told & 1 ? told >> 2 & 0x7F : 1;
  const uint32_t count = static_cast<uint32_t>(before.machine_.left[0].size()) / perPrimitive * instances;
  machine.inputs[0].assign(count, {});
  machine.inputs[1].assign(count, {});
  for (uint32_t i = 0; i < count; ++i) {
    for (uint32_t v = 0; v < perPrimitive; ++v)
      machine.inputs[kPlaces[v].gpr][i][kPlaces[v].channel] =
          (i / instances * perPrimitive + v) * vertexWords;
    machine.inputs[0][i][2] = i / instances;
    machine.inputs[1][i][3] = i % instances;
  }
  machine.fetchBuffers[kRing] = {reinterpret_cast<uint8_t*>(ring_.data()), 4 * ring_.size()};
  machine.runItems(geometry_.program(), count);

  const SCDovrGeometryInfo& info = geometry_.records.geometry.info;
  std::vector<uint32_t> made;  // the vertices of all streams
  std::vector<NewVertex> vertices;
  std::vector<uint32_t> total(count);
  strips.clear();
  for (uint32_t stream = 0; stream < vliw::Machine::kStreams; ++stream) {
    const uint32_t words = geometry_.isMarbOrLater() ? geometry_.records.geometry.streamVertexSizes[stream]
                           : stream == 0             ? info.MemExportVertexSize
                                                     : 0;
    const auto first = static_cast<uint32_t>(made.size());
    const std::vector<uint32_t> own = join(machine.left[stream], words * info.MaxOutputVertexCount);
    made.insert(made.end(), own.begin(), own.end());
    for (uint32_t i = 0; i < count; ++i) {
      uint32_t place = first + i * words * info.MaxOutputVertexCount;
      bool isOpen = false;
      for (const char message : machine.messages[stream][i]) {
        if (message != 'v') {
          isOpen = false;
          continue;
        }
        if (++total[i] > info.MaxOutputVertexCount)
          throw std::runtime_error("a primitive makes too many vertices");
        const bool isDrawn = static_cast<int32_t>(stream) == drawnStream_;
        if (isDrawn && !isOpen) strips.emplace_back();
        if (isDrawn) strips.back().emplace_back();
        vertices.push_back({place, stream, isDrawn ? static_cast<int>(strips.size()) - 1 : -1,
                            isDrawn ? strips.back().size() - 1 : 0});
        place += words;
        isOpen = true;
      }
    }
  }
  ring_ = std::move(made);
  copyVertices(vertices);
}

void OlderGeometryPipeline::copyVertices(const std::vector<NewVertex>& vertices) {
  const SCDovrGeometryInfo& info = geometry_.records.geometry.info;
  const uint32_t resources = geometry_.isMarbOrLater() ? geometry_.records.geometry.copySQ_PGM_RESOURCES
                                                       : geometry_.records.dovrGeometry.copySQ_PGM_RESOURCES;
  vliw::Program program;
  const auto* words = geometry_.copyShader();
  program.code.assign(words, words + info.copyCodeLen / sizeof(uint32_t));
  program.registers = resources & 0xFF;
  program.stackEntries = resources >> 8 & 0xFF;
  vliw::Machine machine(geometry_.machine_.chip.chip);
  constexpr uint32_t kStreamPlace = 30;
  for (const NewVertex& vertex : vertices)
    machine.inputs[0].push_back({vertex.place | vertex.stream << kStreamPlace, 0, 0, 0});
  machine.fetchBuffers[kRing] = {reinterpret_cast<uint8_t*>(ring_.data()), 4 * ring_.size()};
  machine.runItems(program, static_cast<uint32_t>(vertices.size()));
  const VertexLayout layout(info, geometry_.isMarbOrLater()
                                      ? geometry_.records.geometry.copyPA_CL_VS_OUT_CNTL
                                      : geometry_.records.dovrGeometry.copyPA_CL_VS_OUT_CNTL);
  const std::vector<VertexExports> exports = exportsOf(machine, static_cast<uint32_t>(vertices.size()));
  for (size_t i = 0; i < vertices.size(); ++i)
    if (const NewVertex& vertex = vertices[i]; vertex.strip >= 0)
      strips[static_cast<size_t>(vertex.strip)][vertex.number] = layout.read(exports[i]);
  streamed = std::move(machine.streamed);
}

// ---- tessellation ----

OlderTessellationPipeline::OlderTessellationPipeline(const std::string& vertexProgram,
                                                     const std::string& hullProgram,
                                                     const std::string& domainProgram,
                                                     const OlderShaderClient& client, bool isForGeometry)
    : vertex_(vertexProgram, exporting(client, kForHull)),
      hull_(hullProgram, client),
      domain_(domainProgram, isForGeometry ? forGeometry(client) : client),
      mayLieOutside_(client.hsMode != 0) {}

void OlderTessellationPipeline::run(uint32_t patches,
                                    const std::vector<TessellationPipeline::Point>& points) {
  constexpr uint32_t kMemory = 32768, kElement = 16, kFactorsBegin = 96;
  const _SC_MARB_HWSHADER_VS& hull = hull_.records.vertex;
  const auto vertexBytes = static_cast<uint32_t>(vertex_.records.vertex.u32LsStride),
             pointBytes = static_cast<uint32_t>(hull.u32HsCPStride),
             inputPoints = static_cast<uint32_t>(hull.u32HsNumInputCP),
             patchBytes = pointBytes * static_cast<uint32_t>(hull.u32HsNumOutputCP),
             lanes = static_cast<uint32_t>(hull.u32HsNumThread);
  const uint32_t outputs = vertexBytes * inputPoints * patches, constants = outputs + patchBytes * patches;
  sizes_ = {vertexBytes,
            pointBytes,
            patches,
            outputs,
            kElement * static_cast<uint32_t>(hull.u32HsNumPatchConst),
            constants,
            patchBytes,
            kcl::loadAs<uint32_t>(&threshold)};
  std::copy(primitiveIds.begin(), primitiveIds.end(), &sizes_[8]);
  std::copy(indices.begin(), indices.end(), &sizes_[12]);
  for (OlderShader* shader : {&vertex_, &hull_, &domain_})
    shader->machine_.bindConstants(kPatchSizeBuffer, sizes_.data(), sizeof sizes_);

  vertex_.setVertexInputs(inputPoints * patches, firstVertex);
  vertex_.machine_.groupMemory.assign(kMemory, 0);
  vertex_.machine_.runItems(vertex_.program(), inputPoints * patches);

  std::vector<Item>& numbers = hull_.machine_.inputs[0];
  numbers.clear();
  for (uint32_t i = 0; i < patches * lanes; ++i)
    numbers.push_back({kFirstPrimitive + i / lanes, i / lanes, i % lanes, kFactorsBegin});
  hull_.machine_.groupMemory = vertex_.machine_.groupMemory;
  const uint32_t perPatch = static_cast<uint32_t>(hull.u32HsTessFactorStride) / 4;
  const uint32_t header = mayLieOutside_;  // a word that tells where the patches are
  hull_.machine_.factors.assign(kFactorsBegin / 4 + header + patches * perPatch, 0);
  constexpr uint32_t kOutsideBegins = 40;  // in words
  outside_.assign(kOutsideBegins + kMemory / 4, 0);
  for (OlderShader* shader : {&hull_, &domain_}) {
    if (mayLieOutside_) shader->machine_.bindUav(0, outside_.data(), 4 * outside_.size());
    shader->machine_.inputs[1].assign(std::max<size_t>(patches * lanes, points.size()),
                                      {kOutsideBegins, 0, 0, 0});
  }
  hull_.machine_.runItems(hull_.program(), patches * lanes);
  factors.clear();
  for (uint32_t i = 0; i < patches * perPatch; ++i) {
    const uint32_t place = hull.HsTessFactorBufferTFMajor ? i % perPatch * patches + i / perPatch : i;
    factors.push_back(kcl::loadAs<float>(&hull_.machine_.factors[kFactorsBegin / 4 + header + place]));
  }
  constexpr uint32_t kIsOutside = 1u << 31;
  liesOutside = mayLieOutside_ && hull_.machine_.factors[kFactorsBegin / 4] & kIsOutside;
  if (mayLieOutside_ && (hull_.machine_.factors[kFactorsBegin / 4] & ~kIsOutside) != kOutsideBegins)
    throw std::runtime_error("the tessellator isn't told where patches lie");

  std::vector<Item>& places = domain_.machine_.inputs[0];
  places.clear();
  for (const TessellationPipeline::Point& point : points)
    places.push_back({kcl::loadAs<uint32_t>(&point.u), kcl::loadAs<uint32_t>(&point.v),
                      point.patch | (liesOutside ? kIsOutside : 0), kFirstPrimitive + point.patch});
  domain_.machine_.groupMemory = hull_.machine_.groupMemory;
  if (liesOutside) domain_.machine_.groupMemory.assign(kMemory, 0);  // another part of the chip runs it
  domain_.machine_.runItems(domain_.program(), static_cast<uint32_t>(points.size()));
  results.clear();
  left = domain_.machine_.left[0];
  for (const VertexExports& exports : exportsOf(domain_.machine_, static_cast<uint32_t>(points.size())))
    results.push_back(domain_.layout().read(exports));
}

}  // namespace wave
