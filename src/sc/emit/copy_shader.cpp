#include <algorithm>
#include <vector>

#include "sc/emit/emitter.h"
#include "sc/emit/shader_info.h"

// A geometry shader leaves its vertices in a ring, in memory or in the data share. The copy shader is a
// vertex shader that fetches them from there, hands them to the rasterizer and streams them out.

namespace {

using F = hx5_field;
using Dcl = _SC_PD_SHADERDCL;

// ---- registers of the copy shader ----

constexpr uint32_t kInternalTable =
    0;  // two registers, or one with the place of the vertices in the data share
constexpr uint32_t kStreamTable = 2;  // two; afterwards the lanes that stream out
constexpr uint32_t kStreamInfo = 4;   // afterwards a scalar offset into the ring
constexpr uint32_t kStreamVertex = 5;
constexpr uint32_t kStreamOffsets = 6;  // one for each buffer
constexpr uint32_t kStreamId = 10;
constexpr uint32_t kStreamCount = 11;
constexpr uint32_t kRing = 12;               // four
constexpr uint32_t kStreamDescriptors = 16;  // four for each buffer
constexpr uint32_t kRingOffset = 0;          // vector registers from here on
constexpr uint32_t kSpare = 1;               // mostly 0
constexpr uint32_t kData = 2;

constexpr uint32_t kM0 = SCTargetInfo::kM0SGPRId, kLiteral = SCTargetInfo::kLiteral;
constexpr uint32_t V(uint32_t reg) { return 256 + reg; }
constexpr uint32_t Constant(uint32_t value) { return 128 + value; }
constexpr uint32_t kMinusOne = 193;

// ---- targets of exports ----

constexpr uint32_t kPosition = 12, kParameter = 32;

// ---- what an output is for ----

bool IsMisc(const Dcl& dcl) {
  return dcl.usage == SCUSAGE_POINTSIZE || dcl.usage == SCUSAGE_RENDERTARGET_ARRAY_INDEX ||
         dcl.usage == SCUSAGE_VIEWPORT_ARRAY_INDEX;
}
bool IsDistance(const Dcl& dcl) {
  return dcl.usage == SCUSAGE_CLIPDISTANCE || dcl.usage == SCUSAGE_CULLDISTANCE;
}
bool IsPositionType(const Dcl& dcl) {
  return dcl.usage == SCUSAGE_POSITION || IsMisc(dcl) || IsDistance(dcl);
}

uint32_t FirstComponent(uint32_t mask) { return mask ? static_cast<uint32_t>(__builtin_ctz(mask)) : 0; }
uint32_t ComponentCount(uint32_t mask) { return static_cast<uint32_t>(__builtin_popcount(mask)); }
bool IsContiguous(uint32_t mask) {
  const uint32_t run = mask >> FirstComponent(mask);
  return (run & (run + 1)) == 0;
}

// Outputs that share a place in the ring, and what of it they take.
struct OutputVector {
  uint32_t slot;
  uint32_t mask;
  const Dcl* first;
  const Dcl* last;
  uint32_t reg;  // of x
};

class SCCopyVSGen {
 public:
  SCCopyVSGen(SCShaderInfoGS* info)
      : info_(*info),
        client_(*info->compiler->clientState),
        target_(*info->compiler->target),
        emitter_(info->compiler, &info->compiler->passArena),
        onChip_(client_.stageFlags & kStageOnchipGs),
        streamsOut_(client_.stageFlags & kStageStreamIO) {}

  void Generate();

  const Vector<uint32_t>& words() const { return emitter_.words; }
  uint32_t vgprCount() const { return vgprCount_; }
  uint32_t sgprCount() const { return sgprCount_; }
  bool onChip() const { return onChip_; }
  bool streamsOut() const { return streamsOut_; }
  bool multiStream() const { return client_.rasterizerMultiStream == 2; }
  uint32_t StreamBuffers() const {
    return info_.streamOutBuffers[0] | info_.streamOutBuffers[1] | info_.streamOutBuffers[2] |
           info_.streamOutBuffers[3];
  }

 private:
  void GeneratePrelude();
  void GenerateStreamPrelude();
  void GeneratePerStream(std::vector<Dcl> dcls, uint32_t stream, bool rasterize);
  void FinishUp();

  std::vector<Dcl> SortOutputDCL(std::vector<Dcl> dcls, bool rasterize);
  std::vector<OutputVector> TakeGroup(const Dcl*& next, const Dcl* end, uint32_t base) const;
  void ExportGroup(const std::vector<OutputVector>& group);
  void ExportOutput(const Dcl& dcl, uint32_t mask, uint32_t reg);
  void GenerateMiscExport(const std::vector<OutputVector>& group);
  void GenerateStreamIdExport();
  void GenerateRingLoads(const std::vector<OutputVector>& group, uint32_t base);
  void GenerateStreamStores(const OutputVector& vector);

  void AppendWait() { emitter_.SCEmitSOpP(Hw(op::s_waitcnt), 0); }
  void AppendClearVGpr(uint32_t reg) { emitter_.SCEmitVOp1(Hw(op::v_mov_b32), reg, Constant(0)); }
  void AppendScalarLoad4(uint32_t sdst, uint32_t sbase, uint32_t dwordOffset) {
    emitter_.SCEmitSMEMO(Hw(op::s_load_dword) + 2, sdst, sbase / 2, 4 * dwordOffset);
  }
  void AppendExport(uint32_t target, uint32_t mask, uint32_t x, uint32_t y, uint32_t z, uint32_t w);
  void AppendExport(uint32_t target, uint32_t mask, uint32_t reg) {
    AppendExport(target, mask, reg, reg + 1, reg + 2, reg + 3);
  }
  void MoveLiteral(uint32_t sdst, uint32_t value) {
    emitter_.SetLiteral(value);
    emitter_.SCEmitSOp1(Hw(op::s_mov_b32), sdst, kLiteral);
  }

  uint32_t Hw(SCOpcode opcode) const { return emitter_.GetHwOpcode(opcode); }
  uint32_t DataBase(uint32_t base) const { return base + onChip_; }

  SCShaderInfoGS& info_;
  const SCClientCompileState& client_;
  const SCTargetInfo& target_;
  SCEmitter emitter_;
  const bool onChip_;
  const bool streamsOut_;

  uint32_t vgprCount_ = 0;
  uint32_t sgprCount_ = kStreamDescriptors;
  uint32_t bufferDescriptor_[4] = {};  // first registers
  uint32_t bufferOffset_[4] = {};

  // Of the stream at hand.
  uint32_t stream_ = 0;
  uint32_t nextParameter_ = 0;
  uint32_t distanceVectors_ = 0;  // clip and cull distances that were exported
  int32_t lastPosition_[4] = {-1, -1, -1, -1};
};

// ---- exports ----

// Components that the mask lacks are those of a register that holds 0.
void SCCopyVSGen::AppendExport(uint32_t target, uint32_t mask, uint32_t x, uint32_t y, uint32_t z,
                               uint32_t w) {
  const auto pick = [&](uint32_t i, uint32_t reg) { return mask >> i & 1 ? reg : kSpare; };
  const uint32_t position = emitter_.Position();
  emitter_.SCEmitEXP({{F::EN, 15},
                      {F::TARGET, target},
                      {F::VSRC0, pick(0, x)},
                      {F::VSRC1, pick(1, y)},
                      {F::VSRC2, pick(2, z)},
                      {F::VSRC3, pick(3, w)}});
  if (target < kParameter)
    lastPosition_[stream_] = static_cast<int32_t>(position);
  else
    info_.parameterExports = std::max(info_.parameterExports, target - kParameter + 1);
}

void SCCopyVSGen::GenerateStreamIdExport() {
  emitter_.SCEmitVOp1(Hw(op::v_mov_b32), kSpare, kStreamId);
  AppendExport(kParameter, 0, 0);
}

// x is the point size, z the render target's index, w the viewport's.
void SCCopyVSGen::GenerateMiscExport(const std::vector<OutputVector>& group) {
  uint32_t pointSize = kSpare, target = kSpare, viewport = kSpare;
  for (const OutputVector& vector : group) {
    for (const Dcl* dcl = vector.first; dcl != vector.last; ++dcl) {
      const uint32_t reg = vector.reg + FirstComponent(dcl->mask);
      if (dcl->usage == SCUSAGE_POINTSIZE) pointSize = reg;
      if (dcl->usage == SCUSAGE_RENDERTARGET_ARRAY_INDEX) target = reg;
      if (dcl->usage == SCUSAGE_VIEWPORT_ARRAY_INDEX) viewport = reg;
    }
  }
  AppendExport(kPosition + 1, 13, pointSize, kSpare, target, viewport);
}

void SCCopyVSGen::ExportOutput(const Dcl& dcl, uint32_t mask, uint32_t reg) {
  if (dcl.usage == SCUSAGE_POSITION) return AppendExport(kPosition, 15, reg);
  if (IsDistance(dcl)) {
    const uint32_t place = 1u + info_.writesMiscVector + (distanceVectors_ != 0);
    AppendExport(kPosition + place, 15, reg);
    uint32_t& distances = dcl.usage == SCUSAGE_CLIPDISTANCE ? info_.clipDistances : info_.cullDistances;
    distances |= mask << (distanceVectors_ ? 4 : 0);
    ++distanceVectors_;
  }
  AppendExport(kParameter + nextParameter_, mask, reg);
  Dcl output = dcl;
  output.parameter = nextParameter_++;
  output.mask = mask;
  output.d16 = !IsDistance(dcl) && dcl.d16;
  output.pair = !IsDistance(dcl) && dcl.pair;
  info_.SetOutputDcl(output);
}

// Outputs of one kind go together when they share a place.
void SCCopyVSGen::ExportGroup(const std::vector<OutputVector>& group) {
  for (const OutputVector& vector : group) {
    uint32_t mask = 0;
    for (const Dcl* dcl = vector.first; dcl != vector.last; ++dcl) {
      mask |= dcl->mask;
      const Dcl* next = dcl + 1;
      if (next != vector.last && IsPositionType(*next) == IsPositionType(*dcl)) continue;
      ExportOutput(*dcl, mask, vector.reg);
      mask = 0;
    }
  }
}

// ---- loads and stores ----

void SCCopyVSGen::GenerateRingLoads(const std::vector<OutputVector>& group, uint32_t base) {
  if (onChip_) emitter_.SCEmitVOp2(Hw(op::v_add_i32), base, kInternalTable, kRingOffset);
  const bool slc = (client_.readSlcOverride >> 4 & 3) != 2;
  uint32_t scalar = Constant(0), scalarValue = 0;
  for (const OutputVector& vector : group) {
    for (uint32_t k = 0; k < 4; ++k) {
      if (!(vector.mask >> k & 1)) continue;
      const uint32_t vdst = vector.reg + k, component = 4 * vector.slot + k;
      if (onChip_) {
        emitter_.SCEmitDS(Hw(op::ds_read_b32),
                          {{F::VDST, vdst}, {F::VADDR, base}, {F::OFFSET, 4 * component}});
        continue;
      }
      // Each component has a place for every vertex of a wave. Offsets grow, so the instruction's own offset
      // mostly reaches from the last scalar one.
      const uint32_t offset = component * 64 * info_.maxOutputVertices;
      if (offset - scalarValue > 4095) {
        if (offset <= INT16_MAX) {
          emitter_.SCEmitSOpK(emitter_.MapSOpOpcodeToSopK(op::s_mov_b32), kStreamInfo,
                              static_cast<int32_t>(offset));
        } else if (offset - scalarValue <= INT16_MAX && scalar == kStreamInfo) {
          emitter_.SCEmitSOpK(emitter_.MapSOpOpcodeToSopK(op::s_add_i32), kStreamInfo,
                              static_cast<int32_t>(offset - scalarValue));
        } else {
          MoveLiteral(kStreamInfo, offset);
        }
        scalar = kStreamInfo;
        scalarValue = offset;
      }
      emitter_.SCEmitMUBUF(Hw(op::buffer_load_dword), {{F::VDATA, vdst},
                                                       {F::VADDR, kRingOffset},
                                                       {F::SOFFSET, scalar},
                                                       {F::SRSRC, kRing / 4},
                                                       {F::OFFSET, offset - scalarValue},
                                                       {F::OFFEN, 1},
                                                       {F::GLC, 1},
                                                       {F::SLC, slc}});
    }
  }
  AppendWait();
}

// Neighbours in a buffer are stored together.
void SCCopyVSGen::GenerateStreamStores(const OutputVector& vector) {
  static constexpr SCOpcode kStores[] = {op::tbuffer_store_format_x, op::tbuffer_store_format_xy,
                                         op::tbuffer_store_format_xyz, op::tbuffer_store_format_xyzw};
  const uint32_t count = std::min<uint32_t>(client_.streamDclCount, std::size(client_.streamDcls));
  for (uint32_t i = 0; i < count;) {
    const SCStreamDcl& first = client_.streamDcls[i++];
    uint32_t mask = first.writeMask & 15;
    if (first.semanticIndex != vector.slot || first.stream != stream_ || mask == 0) continue;
    for (uint32_t end = first.offset + ComponentCount(mask); i < count; ++i) {
      const SCStreamDcl& next = client_.streamDcls[i];
      const bool follows = next.semanticIndex == first.semanticIndex && next.slot == first.slot &&
                           next.stream == first.stream && next.offset == end && !(next.writeMask & mask) &&
                           next.writeMask > mask && IsContiguous(mask | next.writeMask);
      if (!follows) break;
      mask |= next.writeMask;
      end += ComponentCount(next.writeMask);
    }
    const SCOpcode store = kStores[ComponentCount(mask) - 1];
    emitter_.SCEmitMTBUF(Hw(store), {{F::VDATA, vector.reg + FirstComponent(mask)},
                                     {F::VADDR, kSpare},
                                     {F::SOFFSET, bufferOffset_[first.slot & 3]},
                                     {F::SRSRC, bufferDescriptor_[first.slot & 3] / 4},
                                     {F::OFFSET, 4 * first.offset},
                                     {F::IDXEN, 1},
                                     {F::GLC, 1},
                                     {F::SLC, 1},
                                     {F::DFMT, SCEmitter::MapBufDataFormat(0, store)},
                                     {F::NFMT, SCEmitter::MapBufNumFormat(0)}});
  }
}

// ---- the shader ----

void SCCopyVSGen::GeneratePrelude() {
  if (onChip_)
    MoveLiteral(kM0, static_cast<uint32_t>(target_.facts.totalLdsSize));
  else
    AppendScalarLoad4(kRing, kInternalTable, 32);
  emitter_.SCEmitVOp2(Hw(op::v_lshlrev_b32), kRingOffset, Constant(2), kRingOffset);
  if (streamsOut_)
    GenerateStreamPrelude();
  else if (info_.severalStreams)
    emitter_.SCEmitSOp2(Hw(op::s_lshr_b32), kStreamId, kStreamTable, Constant(24));
  AppendWait();
}

void SCCopyVSGen::GenerateStreamPrelude() {
  uint32_t offset = kStreamOffsets;
  for (uint32_t b = 0; b < 4; ++b) {
    if (!(StreamBuffers() >> b & 1)) continue;
    AppendScalarLoad4(sgprCount_, kStreamTable, 4 * b);
    bufferDescriptor_[b] = sgprCount_;
    bufferOffset_[b] = offset++;
    sgprCount_ += 4;
  }
  for (uint32_t reg = kStreamOffsets; reg < offset; ++reg)
    emitter_.SCEmitSOp2(Hw(op::s_lshl_b32), reg, reg, Constant(2));

  // Of the packed word, bits 16 to 22 say how many vertices are streamed out.
  constexpr uint32_t kCountBits = 0x70010;
  emitter_.SCEmitSOp2(Hw(op::s_lshr_b32), kStreamId, kStreamInfo, Constant(24));
  emitter_.SetLiteral(kCountBits);
  emitter_.SCEmitSOp2(Hw(op::s_bfe_u32), kStreamCount, kStreamInfo, kLiteral);
  emitter_.SCEmitVOp3(Hw(op::v_mbcnt_lo_u32_b32), kSpare, kMinusOne, Constant(0));
  emitter_.SCEmitVOp3(Hw(op::v_mbcnt_hi_u32_b32), kSpare, kMinusOne, V(kSpare));
  emitter_.SCEmitVOp3(static_cast<uint32_t>(target_.ComparisonOpcode(op::v_cmp_u32, SCCMP_LT)), kStreamTable,
                      V(kSpare), kStreamCount);
}

// What the rasterizer needs for a position comes first. Within each kind the ring's order is kept.
std::vector<Dcl> SCCopyVSGen::SortOutputDCL(std::vector<Dcl> dcls, bool rasterize) {
  const auto bySlot = [](const Dcl& a, const Dcl& b) { return a.parameter < b.parameter; };
  if (!rasterize) {
    std::stable_sort(dcls.begin(), dcls.end(), bySlot);
    return dcls;
  }
  for (const Dcl& dcl : dcls) {
    info_.writesMiscVector |= IsMisc(dcl);
    info_.writesRenderTargetIndex |= dcl.usage == SCUSAGE_RENDERTARGET_ARRAY_INDEX;
    info_.writesViewportIndex |= dcl.usage == SCUSAGE_VIEWPORT_ARRAY_INDEX;
  }
  std::stable_partition(dcls.begin(), dcls.end(), IsPositionType);
  const auto isSpecial = [](const Dcl& dcl) { return IsMisc(dcl) || IsDistance(dcl); };
  for (auto first = dcls.begin(); first != dcls.end();) {
    const bool special = isSpecial(*first);
    const auto last = std::find_if(first, dcls.end(), [&](const Dcl& d) { return isSpecial(d) != special; });
    std::stable_sort(first, last, bySlot);
    first = last;
  }
  return dcls;
}

// Four vectors at a time, but everything that belongs to the position at once.
std::vector<OutputVector> SCCopyVSGen::TakeGroup(const Dcl*& next, const Dcl* end, uint32_t base) const {
  std::vector<OutputVector> group;
  for (; next != end; ++next) {
    if (!group.empty() && group.back().slot == next->parameter) {
      group.back().mask |= next->mask;
      group.back().last = next + 1;
      continue;
    }
    if (group.size() >= 4 && !IsPositionType(*next)) break;
    const uint32_t reg = DataBase(base) + 4 * static_cast<uint32_t>(group.size());
    group.push_back({next->parameter, next->mask, next, next + 1, reg});
  }
  return group;
}

void SCCopyVSGen::GeneratePerStream(std::vector<Dcl> dcls, uint32_t stream, bool rasterize) {
  stream_ = stream;
  nextParameter_ = distanceVectors_ = 0;
  if (rasterize && dcls.empty()) {
    AppendClearVGpr(kSpare);
    AppendExport(kPosition, 0, 0);
    return AppendExport(kParameter, 0, 0);
  }

  uint32_t skip = 0;
  if (info_.severalStreams) {
    emitter_.SCEmitSOpC(static_cast<uint32_t>(target_.ComparisonOpcode(op::s_cmp_u32, SCCMP_EQ)), kStreamId,
                        Constant(stream));
    skip = emitter_.Position();
    emitter_.SCEmitSOpP(Hw(op::s_cbranch_scc0));
  }

  dcls = SortOutputDCL(std::move(dcls), rasterize);
  if (multiStream()) {
    GenerateStreamIdExport();
    Dcl id = {};
    id.usage = SCUSAGE_STREAMID;
    id.parameter = nextParameter_++;
    id.mask = 15;
    id.valid = true;
    info_.SetOutputDcl(id);
  }
  const auto has = [&](auto&& wanted) { return std::any_of(dcls.begin(), dcls.end(), wanted); };
  const bool hasPosition = has([](const Dcl& dcl) { return dcl.usage == SCUSAGE_POSITION; });
  const bool hasParameter =
      nextParameter_ > 0 || has([](const Dcl& d) { return d.usage != SCUSAGE_POSITION; });
  if (rasterize && !(hasPosition && hasParameter)) {
    AppendClearVGpr(kSpare);
    if (!hasPosition) AppendExport(kPosition, 0, 0);
    if (!hasParameter) AppendExport(kParameter, 0, 0);
  }

  bool miscExported = false;
  const Dcl* next = dcls.data();
  const Dcl* end = next + dcls.size();
  while (next != end) {
    const std::vector<OutputVector> group = TakeGroup(next, end, kData);
    GenerateRingLoads(group, kData);
    vgprCount_ = std::max(vgprCount_, DataBase(kData) + 4 * static_cast<uint32_t>(group.size()));
    if (rasterize) {
      AppendClearVGpr(kSpare);
      const bool hasMisc = std::any_of(group.begin(), group.end(), [](const OutputVector& vector) {
        return std::any_of(vector.first, vector.last, IsMisc);
      });
      if (hasMisc && !miscExported) GenerateMiscExport(group);
      miscExported |= hasMisc;
      ExportGroup(group);
    }
    if (info_.streamOutBuffers[stream]) {
      AppendWait();
      emitter_.SCEmitSOp1(Hw(op::s_and_saveexec_b64), kStreamTable, kStreamTable);
      emitter_.SCEmitVOp1(Hw(op::v_mov_b32), kSpare, kStreamVertex);
      for (const OutputVector& vector : group) GenerateStreamStores(vector);
      emitter_.SCEmitSOp1(Hw(op::s_or_saveexec_b64), kStreamTable, kStreamTable);
    }
    AppendWait();
  }
  if (info_.severalStreams) emitter_.PatchShortBranchTo(skip, emitter_.Position());
}

void SCCopyVSGen::FinishUp() {
  for (int32_t position : lastPosition_)
    if (position >= 0) emitter_.MarkExportDone(static_cast<uint32_t>(position));
  emitter_.SCEmitSOpP(Hw(op::s_endpgm));
}

void SCCopyVSGen::Generate() {
  const uint32_t count = std::min<uint32_t>(client_.streamDclCount, std::size(client_.streamDcls));
  for (uint32_t i = 0; streamsOut_ && i < count; ++i)
    info_.streamOutBuffers[client_.streamDcls[i].stream & 3] |= 1u << (client_.streamDcls[i].slot & 3);
  GeneratePrelude();

  // The copy shader declares what it exports.
  const std::vector<Dcl> dcls(info_.outputDcls.begin(), info_.outputDcls.end());
  info_.outputDcls.clear();
  const int32_t rasterized = info_.rasterizerStream;
  if (!info_.severalStreams) {
    GeneratePerStream(dcls, 0, rasterized == 0);
  } else {
    for (uint32_t j = 0; j < 4; ++j) {
      if (!(info_.activeStreams >> j & 1)) continue;
      const auto& stream = info_.streams[j];
      const bool rasterize = multiStream() ? rasterized >> j & 1 : rasterized == static_cast<int32_t>(j);
      std::vector<Dcl> own(stream.dcls,
                           stream.dcls + std::min<size_t>(stream.dclCount, std::size(stream.dcls)));
      GeneratePerStream(rasterize && !multiStream() ? dcls : own, j, rasterize);
    }
  }
  FinishUp();
}

}  // namespace

void SCShaderInfoGS::GenerateCopyVS(_SC_PD_HWSHADER_VS* copy) {
  SCCopyVSGen generator(this);
  generator.Generate();

  const Vector<uint32_t>& words = generator.words();
  const uint32_t bytes = 4 * words.size();
  void* address = nullptr;
  void* code = compiler->VessaCodeBuffer(bytes, &address);
  std::copy(words.begin(), words.end(), static_cast<uint32_t*>(code));
  _SC_PD_HWSHADER& common = copy->common;
  common.head.recordSize = sizeof(*copy);
  common.objectHeader = code;
  common.codeLenInByte = bytes;
  common.NumVgprs = generator.vgprCount();
  common.NumSgprs = generator.sgprCount();
  common.ScratchSize = 0;

  auto* elements = static_cast<_SC_PD_USER_DATA_ELEMENT*>(compiler->clientState->copyShaderUserElements);
  if (!elements) compiler->Error(SCERR_INTERNAL);
  elements[0] = generator.onChip()
                    ? _SC_PD_USER_DATA_ELEMENT{IMM_LDS_ESGS_SIZE, 0, kInternalTable, 1}
                    : _SC_PD_USER_DATA_ELEMENT{PTR_INTERNAL_GLOBAL_TABLE, 0, kInternalTable, 2};
  if (generator.streamsOut()) elements[1] = {PTR_SO_BUFFER_TABLE, 0, kStreamTable, 2};
  common.userElements = elements;
  common.userElementCount = generator.streamsOut() ? 2 : 1;
  common.extUserElements = nullptr;
  common.extUserElementCount = 0;

  OutputExports(*copy);
  copy->SPI_SHADER_POS_FORMAT = GetPositionExportFormat();
  copy->exportVertexSize = 4 * GetNumOutputVertexElements();

  copy->SPI_SHADER_PGM_RSRC2_VS = {};
  copy->SPI_SHADER_PGM_RSRC2_VS.USER_SGPR = generator.streamsOut() ? 4 : 2;
  copy->SPI_SHADER_PGM_RSRC2_VS.SO_EN = generator.streamsOut() || severalStreams;
  SC_VGT_STRMOUT_CONFIG& streams = copy->VGT_STRMOUT_CONFIG;
  streams = {};
  if (generator.streamsOut()) {
    const uint32_t buffers = generator.StreamBuffers();
    copy->SPI_SHADER_PGM_RSRC2_VS.SO_BASE0_EN = buffers & 1;
    copy->SPI_SHADER_PGM_RSRC2_VS.SO_BASE1_EN = buffers >> 1 & 1;
    copy->SPI_SHADER_PGM_RSRC2_VS.SO_BASE2_EN = buffers >> 2 & 1;
    copy->SPI_SHADER_PGM_RSRC2_VS.SO_BASE3_EN = buffers >> 3 & 1;
    const uint32_t active = severalStreams ? activeStreams : 1;
    streams.STREAMOUT_0_EN = active & 1;
    streams.STREAMOUT_1_EN = active >> 1 & 1;
    streams.STREAMOUT_2_EN = active >> 2 & 1;
    streams.STREAMOUT_3_EN = active >> 3 & 1;
  }
  if (generator.multiStream()) {
    streams.USE_RAST_STREAM_MASK = 1;
    streams.RAST_STREAM_MASK = static_cast<uint32_t>(rasterizerStream) & 15;
  } else {
    streams.RAST_STREAM = GetRasterizedStream();
  }
}
