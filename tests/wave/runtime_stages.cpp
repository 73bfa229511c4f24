#include "runtime_stages.h"

#include <algorithm>
#include <cstring>
#include <stdexcept>

#include "wave_state.h"

namespace wave {

namespace {

// Places in the internal table.
constexpr uint32_t kRingOfVertices = 8, kRingForGeometry = 12, kRingsOfStreams = 16, kCopiedRing = 32;
// Lanes whose words lie next to each other in the rings before and behind a geometry program.
constexpr uint32_t kVertexLanes = 64, kPrimitiveLanes = 16;
constexpr uint32_t kWave = 0x4711;

ShaderClient inStage(ShaderClient client, SCHwStage stage) {
  const auto adjust = client.adjust;
  client.adjust = [adjust, stage](SCClientCompileState& state) {
    if (adjust) adjust(state);
    state.hwShaderStage = stage;
  };
  return client;
}

uint32_t flagsOf(const ShaderClient& client) {
  SCClientCompileState state = {};
  if (client.adjust) client.adjust(state);
  return state.stageFlags;
}

// The ring takes what a stage leaves for the geometry program. Gives the bytes of a wave.
uint32_t bindRing(Shader& shader, uint32_t lanes, std::vector<uint32_t>& ring) {
  const uint32_t laneWords = shader.vertexRecord.exportVertexSize, waveWords = laneWords * laneCount;
  ring.assign(size_t{(lanes + laneCount - 1) / laneCount} * waveWords, 0xDEADBEEF);
  shader.bindInternal(kRingOfVertices, {ring.data(), 4 * ring.size(), kVertexLanes, 4 * laneWords});
  return 4 * waveWords;
}

void copyMemory(const std::vector<uint8_t>& from, std::vector<uint8_t>& to) {
  std::copy_n(from.begin(), std::min(from.size(), to.size()), to.begin());
}

// Whether the stage before leaves all that the record names.
void checkElements(const SCUsedElements& used, const _SC_PD_HWSHADER_VS& before) {
  for (uint32_t i = 0; i < used.count; ++i) {
    const uint8_t element = used.entries[i].element;
    const SCShaderOutput* end = before.outputs + before.outputCount;
    if (std::none_of(before.outputs, end, [&](const auto& output) { return output.parameter == element; }))
      throw std::runtime_error("nobody writes output " + std::to_string(element));
  }
}

}  // namespace

GeometryPipeline::GeometryPipeline(const std::string& vertexProgram, const std::string& geometryProgram,
                                   const ShaderClient& client)
    : isOnChip_(flagsOf(client) & SCCLIENT_ONCHIP_GS && client.chip != Chip::Vessa),
      vertex_(std::in_place, vertexProgram, inStage(client, SCHW_EXPORT)),
      geometry_(geometryProgram, client) {
  checkElements(geometry_.geometryRecord.inputs, recordBefore());
}

GeometryPipeline::GeometryPipeline(TessellationPipeline& patches, const std::string& geometryProgram,
                                   const ShaderClient& client)
    : isOnChip_(false), patches_(&patches), geometry_(geometryProgram, client) {
  checkElements(geometry_.geometryRecord.inputs, recordBefore());
}

const _SC_PD_HWSHADER_VS& GeometryPipeline::recordBefore() {
  return (patches_ ? patches_->domainShader() : *vertex_).vertexRecord;
}

void GeometryPipeline::run(uint32_t vertices, uint32_t perPrimitive) {
  groupMemory_.assign(32768, 0);
  runVertices(vertices);
  runPrimitives(vertices / perPrimitive, perPrimitive);
}

void GeometryPipeline::run(uint32_t perPrimitive) {
  groupMemory_.assign(32768, 0);
  vertexRing_ = patches_->ring;
  runPrimitives(patches_->pointCount / perPrimitive, perPrimitive);
}

// ---- vertices into the first ring ----

void GeometryPipeline::runVertices(uint32_t count) {
  const _SC_PD_HWSHADER_VS& record = vertex_->vertexRecord;
  if (isOnChip_ && count > laneCount) throw std::runtime_error("group memory holds the vertices of one wave");
  const uint32_t waveBytes = bindRing(*vertex_, count, vertexRing_);
  const auto start = [&](Wave& wave, uint32_t first, uint32_t* scalars) {
    for (uint32_t l = 0; l < laneCount; ++l) wave.vector[0][l] = first + l;
    scalars[0] = isOnChip_ ? 0 : first / laneCount * waveBytes;
    return 1u;
  };
  const auto end = [&](Wave& wave, uint32_t) { copyMemory(wave.group.shared, groupMemory_); };
  const SC_SPI_SHADER_PGM_RSRC2_VS& resources = record.SPI_SHADER_PGM_RSRC2_VS;
  vertex_->runStage({&record.common, resources.USER_SGPR, resources.SCRATCH_EN != 0, count, laneCount,
                     static_cast<uint32_t>(groupMemory_.size()), start, end});
}

// ---- primitives into the second one ----

void GeometryPipeline::runPrimitives(uint32_t count, uint32_t perPrimitive) {
  for (auto& stream : strips) stream.clear();
  const _SC_PD_HWSHADER_GS& record = geometry_.geometryRecord;
  const uint32_t instances = record.VGT_GS_INSTANCE_CNT.ENABLE ? record.VGT_GS_INSTANCE_CNT.CNT : 1;
  count *= instances;  // of lanes
  const uint32_t vertexWords = recordBefore().exportVertexSize;
  const uint32_t most = record.maxOutputVertexCount, waves = (count + laneCount - 1) / laneCount;
  constexpr uint32_t kRingsBegin = 16384;          // in group memory
  uint32_t sizes[4], firstWords[4], allWords = 0;  // of a primitive
  for (uint32_t s = 0; s < 4; ++s) {
    sizes[s] = record.streamVertexSize[s];
    firstWords[s] = allWords;
    allWords += sizes[s] * most;
    rings_[s].assign(std::max<size_t>(size_t{waves} * laneCount * sizes[s] * most, 4), 0xDEADBEEF);
    geometry_.bindInternal(kRingsOfStreams + 4 * s, {rings_[s].data(), 4 * rings_[s].size(), kPrimitiveLanes,
                                                     4 * std::max(sizes[s] * most, 1u)});
  }
  geometry_.bindInternal(kRingForGeometry, {vertexRing_.data(), 4 * vertexRing_.size()});
  geometry_.setPointer(IMM_LDS_ESGS_SIZE, kRingsBegin);

  // Where a vertex lies in the first ring.
  const auto placeOf = [&](uint32_t vertex) {
    if (isOnChip_) return vertex * vertexWords;
    return vertex / laneCount * laneCount * vertexWords + vertex % laneCount;
  };
  const auto start = [&](Wave& wave, uint32_t first, uint32_t* scalars) {
    constexpr uint32_t kRegisters[] = {0, 1, 3, 4, 5, 6};
    for (uint32_t l = 0; l < laneCount; ++l) {
      const uint32_t primitive = std::min(first + l, count - 1) / instances;
      for (uint32_t v = 0; v < std::min<uint32_t>(perPrimitive, std::size(kRegisters)); ++v)
        wave.vector[kRegisters[v]][l] = placeOf(primitive * perPrimitive + v);
      wave.vector[2][l] = primitive;
      wave.vector[7][l] = (first + l) % instances;
    }
    copyMemory(groupMemory_, wave.group.shared);
    scalars[0] = 0;  // for all streams, as each wave has a run of its own
    scalars[1] = wave.geometryWave = kWave;
    return 2u;
  };
  std::vector<std::vector<NewVertex>> made(4);
  const auto end = [&](Wave& wave, uint32_t first) {
    if (wave.messages.empty() || !wave.messages.back().isLast)
      throw std::runtime_error("the shader ends without telling so");
    copyMemory(wave.group.shared, groupMemory_);
    for (uint32_t l = 0; l < laneCount && first + l < count; ++l) {
      uint32_t emitted[4] = {};
      std::vector<std::vector<RasterVertex>> own[4];
      bool isOpen[4] = {};
      for (const VertexMessage& message : wave.messages) {
        if (!(message.lanes >> l & 1) || message.isLast) continue;
        const uint32_t s = message.stream;
        if (message.emits) {
          if (!isOpen[s]) own[s].emplace_back();
          isOpen[s] = true;
          own[s].back().emplace_back();
          ++emitted[s];
        }
        if (message.cuts) isOpen[s] = false;
      }
      for (uint32_t s = 0; s < 4; ++s) {
        if (emitted[s] > most) throw std::runtime_error("a primitive makes too many vertices");
        uint32_t vertex = 0;
        for (auto& strip : own[s]) strips[s].push_back(std::move(strip));
        const size_t count = own[s].size();
        for (size_t n = strips[s].size() - count; n < strips[s].size(); ++n)
          for (RasterVertex& result : strips[s][n]) {
            const uint32_t stride = sizes[s] * most;
            const uint32_t place = isOnChip_ ? l * allWords + firstWords[s] + vertex * sizes[s]
                                             : l / kPrimitiveLanes * kPrimitiveLanes * stride +
                                                   vertex * kPrimitiveLanes + l % kPrimitiveLanes;
            made[s].push_back({place, &result});
            ++vertex;
          }
      }
    }
  };
  if (waves > 1) throw std::runtime_error("there are more primitives than a wave has lanes");
  const SC_SPI_SHADER_PGM_RSRC2_GS& resources = record.SPI_SHADER_PGM_RSRC2_GS;
  geometry_.runStage({&record.common, resources.USER_SGPR, resources.SCRATCH_EN != 0, count, laneCount,
                      static_cast<uint32_t>(groupMemory_.size()), start, end});
  for (uint32_t s = 0; s < 4; ++s) copyVertices(s, made[s]);
}

// ---- and on to the rasterizer ----

void GeometryPipeline::copyVertices(uint32_t stream, const std::vector<NewVertex>& vertices) {
  if (vertices.empty()) return;
  const _SC_PD_HWSHADER_VS& record = geometry_.geometryRecord.copyShader;
  const SC_SPI_SHADER_PGM_RSRC2_VS& resources = record.SPI_SHADER_PGM_RSRC2_VS;
  const auto count = static_cast<uint32_t>(vertices.size());
  geometry_.bindInternal(kCopiedRing, {rings_[stream].data(), 4 * rings_[stream].size()});
  std::vector<uint32_t> written;
  const auto start = [&](Wave& wave, uint32_t first, uint32_t* scalars) {
    for (uint32_t l = 0; l < laneCount; ++l)
      wave.vector[0][l] = vertices[std::min<size_t>(first + l, vertices.size() - 1)].place;
    copyMemory(groupMemory_, wave.group.shared);
    uint32_t next = 0;
    if (!resources.SO_EN) return next;
    scalars[next++] = stream << 24 | std::min(count - first, laneCount) << 16;
    if (geometry_.state.stageFlags & SCCLIENT_STREAM_IO) {
      scalars[next++] = first;
      const uint32_t buffers =
          resources.SO_BASE0_EN + resources.SO_BASE1_EN + resources.SO_BASE2_EN + resources.SO_BASE3_EN;
      for (uint32_t n = 0; n < buffers; ++n) scalars[next++] = 0;
    }
    return next;
  };
  const VertexLayout layout(record);
  const auto end = [&](Wave& wave, uint32_t first) {
    for (uint32_t l = 0; l < laneCount && first + l < count; ++l)
      *vertices[first + l].result = layout.read(exportsOf(wave, l));
  };
  geometry_.setStreamBuffers(streamBuffers_);
  const uint64_t instructions = geometry_.instructions;
  geometry_.runStage({&record.common, resources.USER_SGPR, false, count, laneCount,
                      static_cast<uint32_t>(groupMemory_.size()), start, end});
  geometry_.instructions = instructions;  // the program's own
}

// ---- tessellation ----

namespace {

constexpr uint32_t kPatchSizes = 13;  // the constant buffer that tells them
constexpr uint32_t kFactors = 36, kPatchesOutside = 40;

ShaderClient withPatchSizes(ShaderClient client) {
  const auto adjust = client.adjust;
  client.adjust = [adjust](SCClientCompileState& state) {
    state.lsHsConstBufferId = kPatchSizes;
    if (adjust) adjust(state);
  };
  return client;
}

}  // namespace

TessellationPipeline::TessellationPipeline(const std::string& vertexProgram, const std::string& hullProgram,
                                           const std::string& domainProgram, const ShaderClient& client,
                                           bool isForGeometry)
    : stageFlags_(flagsOf(client)),
      isForGeometry_(isForGeometry),
      vertex_(vertexProgram, inStage(client, SCHW_LOCAL)),
      hull_(hullProgram, withPatchSizes(client)),
      domain_(domainProgram,
              isForGeometry ? inStage(withPatchSizes(client), SCHW_EXPORT) : withPatchSizes(client)) {
  checkElements(hull_.hullRecord.inputs, vertex_.vertexRecord);
}

// As the driver knows them from the hull program's record.
void TessellationPipeline::describePatches(uint32_t patches) {
  const _SC_PD_HWSHADER_HS& hull = hull_.hullRecord;
  const uint32_t inputPoints = hull.tessellation0[0], outputPoints = hull.tessellation0[1],
                 constantBytes = 16 * hull.tessellation0[2], pointBytes = hull.tessellation0[3];
  const uint32_t outputs = vertex_.vertexRecord.lsStride * inputPoints * patches,
                 constants = outputs + pointBytes * outputPoints * patches;
  sizes_ = {vertex_.vertexRecord.lsStride, pointBytes, patches, outputs, constantBytes, constants,
            pointBytes * outputPoints};
  std::memcpy(&sizes_[7], &threshold, sizeof threshold);
  sizes_[9] = numbersBegin;
  sizes_[10] = sizeof(uint32_t);
  hull_.bind(IMM_CONST_BUFFER, kPatchSizes, sizes_.data(), sizeof sizes_);
  domain_.bind(IMM_CONST_BUFFER, kPatchSizes, sizes_.data(), sizeof sizes_);
}

void TessellationPipeline::run(uint32_t patches, const std::vector<Point>& points) {
  constexpr uint32_t kMemory = 32768;
  groupMemory_.assign(kMemory, 0);
  outside_.assign(kMemory, 0);
  describePatches(patches);
  const _SC_PD_HWSHADER_HS& hull = hull_.hullRecord;
  const bool mayBeOutside = stageFlags_ & SCCLIENT_OFFCHIP_HS;
  const uint32_t vertices = hull.tessellation0[0] * patches;

  const _SC_PD_HWSHADER_VS& vertex = vertex_.vertexRecord;
  vertex_.runStage({&vertex.common, vertex.SPI_SHADER_PGM_RSRC2_VS.USER_SGPR,
                    vertex.SPI_SHADER_PGM_RSRC2_VS.SCRATCH_EN != 0, vertices, vertices, kMemory,
                    [&](Wave& wave, uint32_t first, uint32_t*) {
                      for (uint32_t l = 0; l < laneCount; ++l)
                        wave.vector[0][l] = wave.vector[1][l] = first + l;
                      return 0u;
                    },
                    [&](Wave& wave, uint32_t) { copyMemory(wave.group.shared, groupMemory_); }});

  const uint32_t perPatch = hull.tessellation0[4], factorWords = hull.tessFactorBytes / 4;
  factorBuffer_.assign(1 + size_t{factorWords} * patches, 0);
  hull_.bindInternal(kFactors, {factorBuffer_.data(), 4 * factorBuffer_.size()});
  for (Shader* shader : {&hull_, &domain_})
    shader->bindInternal(kPatchesOutside, {outside_.data(), outside_.size()});
  hull_.runStage({&hull.common, hull.SPI_SHADER_PGM_RSRC2_HS.USER_SGPR,
                  hull.SPI_SHADER_PGM_RSRC2_HS.SCRATCH_EN != 0, patches * perPatch, patches * perPatch,
                  kMemory,
                  [&](Wave& wave, uint32_t first, uint32_t* scalars) {
                    for (uint32_t l = 0; l < laneCount; ++l) {
                      wave.vector[0][l] = 100 + (first + l) / perPatch;
                      wave.vector[1][l] = (first + l) % perPatch << 8 | (first + l) / perPatch;
                    }
                    if (first == 0) copyMemory(groupMemory_, wave.group.shared);
                    std::fill_n(scalars, 2, 0);
                    return mayBeOutside ? 2u : 1u;
                  },
                  [&](Wave& wave, uint32_t) { copyMemory(wave.group.shared, groupMemory_); }});
  if (mayBeOutside) control = factorBuffer_[0];
  factors.resize(size_t{factorWords} * patches);
  std::memcpy(factors.data(), factorBuffer_.data() + mayBeOutside, 4 * factors.size());
  // What lies outside is no longer in the group.
  const bool isOutside = control >> 31;
  if (isOutside) std::fill(groupMemory_.begin(), groupMemory_.end(), 0xCD);
  if (!numbers.empty()) std::memcpy(&groupMemory_.at(numbersBegin), numbers.data(), 4 * numbers.size());

  runPoints(points, isOutside);
}

void TessellationPipeline::runPoints(const std::vector<Point>& points, bool areOutside) {
  const bool mayBeOutside = stageFlags_ & SCCLIENT_OFFCHIP_HS, mayBeEither = stageFlags_ & 1 << 1;
  const uint32_t whereTheyAre = !mayBeEither || !areOutside ? 0 : isForGeometry_ ? 1 : 1u << 23;
  const _SC_PD_HWSHADER_VS& domain = domain_.vertexRecord;
  pointCount = static_cast<uint32_t>(points.size());
  const uint32_t waveBytes = isForGeometry_ ? bindRing(domain_, pointCount, ring) : 0;
  const auto start = [&](Wave& wave, uint32_t first, uint32_t* scalars) {
    for (uint32_t l = 0; l < laneCount; ++l) {
      const Point& point = points[std::min(first + l, pointCount - 1)];
      storeAs(&wave.vector[0][l], point.u);
      storeAs(&wave.vector[1][l], point.v);
      wave.vector[2][l] = point.patch;
      wave.vector[3][l] = 100 + point.patch;
    }
    copyMemory(groupMemory_, wave.group.shared);
    uint32_t next = 0;
    if (mayBeOutside) {
      // The other is the offset of the patches.
      scalars[next++] = isForGeometry_ ? 0 : whereTheyAre;
      scalars[next++] = isForGeometry_ ? whereTheyAre : 0;
    }
    if (isForGeometry_) scalars[next++] = first / laneCount * waveBytes;
    return next;
  };
  results.assign(points.size(), {});
  const VertexLayout layout(domain);
  const auto end = [&](Wave& wave, uint32_t first) {
    for (uint32_t l = 0; !isForGeometry_ && l < laneCount && first + l < pointCount; ++l)
      results[first + l] = layout.read(exportsOf(wave, l));
  };
  domain_.runStage({&domain.common, domain.SPI_SHADER_PGM_RSRC2_VS.USER_SGPR,
                    domain.SPI_SHADER_PGM_RSRC2_VS.SCRATCH_EN != 0, pointCount, laneCount,
                    static_cast<uint32_t>(groupMemory_.size()), start, end});
}

}  // namespace wave
