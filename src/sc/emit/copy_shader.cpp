// The copy shader of a geometry shader, which only the IL compiler compiles.
#include <algorithm>
#include <optional>
#include <utility>
#include <vector>

#include "sc/emit/emitter.h"
#include "sc/emit/stage_info.h"
#include "sc/ir/access_limits.h"

namespace sc {

// A geometry shader leaves its vertices in a ring, in memory or in the data share. The copy shader is a
// vertex shader that fetches them from there, hands them to the rasterizer and streams them out.

namespace {

using F = hx5_field;
using Dcl = _SC_PD_SHADERDCL;
using namespace sc_source;

// ---- registers of the copy shader ----

// Two registers, or one with the place of the vertices in the data share.
constexpr uint32_t kInternalTable = 0;
// Holds the table's address until the descriptors are loaded; the prelude then overwrites it with
// the mask of lanes.
constexpr uint32_t kStreamTable = 2;  // two; afterwards the lanes that stream out
// Arrives as a packed word with the vertex count and the stream. Both must be taken out before
// MoveRingBase writes here.
constexpr uint32_t kStreamInfo = 4;   // afterwards a scalar offset into the ring
constexpr uint32_t kStreamVertex = 5;
// Filled without gaps: if buffers 1 and 3 are in use, their offsets are in 6 and 7.
constexpr uint32_t kStreamOffsets = 6;  // one for each buffer
constexpr uint32_t kStreamId = 10;
constexpr uint32_t kStreamCount = 11;
// Descriptors start at multiples of four because the instructions name them by their number
// divided by four.
constexpr uint32_t kRing = 12;               // four
constexpr uint32_t kStreamDescriptors = 16;  // four for each buffer
constexpr uint32_t kRingOffset = 0;          // vector registers from here on
// Stands in for components that an export lacks, so it must be 0 then. In between it holds the
// stream's number or the vertex index for stores.
constexpr uint32_t kSpare = 1;               // mostly 0
constexpr uint32_t kData = 2;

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

// An empty mask gives 0, as the builtin is undefined for it. Mask 12 gives 2.
uint32_t FirstComponent(uint32_t mask) { return mask ? static_cast<uint32_t>(__builtin_ctz(mask)) : 0; }
uint32_t ComponentCount(uint32_t mask) { return static_cast<uint32_t>(__builtin_popcount(mask)); }

// Outputs that share a place in the ring, and what of it they take.
struct OutputVector {
  uint32_t slot;
  // Also has components that are only streamed out, so it may exceed what the declarations say.
  uint32_t mask;
  // The declarations from first up to, but not including, last. They point into the sorted vector
  // of GeneratePerStream, which must not change while groups are in use.
  const Dcl* first;
  const Dcl* last;
  uint32_t reg;  // of x
};

// Writes the code of a copy shader straight into an emitter, without a graph. Generate emits a
// prelude, then for each stream a part that other streams jump over, and the end. Within a stream,
// the sorted outputs are taken in groups; each is loaded from the ring, exported if the stream is
// rasterized, and stored to the client's buffers. Groups use the same registers in turn, hence the
// waits between them. On the way the geometry shader's record is rewritten to describe the
// exports, so Generate is to be called once.
class CopyVSGen {
 public:
  explicit CopyVSGen(SCShaderInfoGS* info)
      : info_(*info),
        target_(*info->compiler->target),
        emitter_(info->compiler, &info->compiler->passArena) {}

  void Generate();

  const Vector<uint32_t>& words() const { return emitter_.words; }
  uint32_t vgprCount() const { return vgprCount_; }
  uint32_t sgprCount() const { return sgprCount_; }

 private:
  void GeneratePrelude();
  void GenerateStreamPrelude();
  void GeneratePerStream(std::vector<Dcl> dcls, uint32_t stream, bool rasterize);
  void GenerateMissingExports(const std::vector<Dcl>& dcls);
  void GenerateGroup(const std::vector<OutputVector>& group, bool rasterize);
  void FinishUp();

  std::vector<Dcl> SortOutputDCL(std::vector<Dcl> dcls, bool rasterize);
  // Moves `next` behind the group. As long as `next` isn't `end`, the group has at least one
  // vector.
  std::vector<OutputVector> TakeGroup(const Dcl*& next, const Dcl* end, uint32_t base) const;
  uint32_t StreamedMask(uint32_t slot) const;
  void ExportGroup(const std::vector<OutputVector>& group);
  void ExportOutput(const Dcl& dcl, uint32_t mask, uint32_t reg);
  void GeneratePositionExport(const Dcl& dcl, uint32_t reg);
  void GenerateMiscExport(const std::vector<OutputVector>& group);
  void GenerateStreamIdExport();
  void GenerateRingLoads(const std::vector<OutputVector>& group, uint32_t base);
  void MoveRingBase(uint32_t offset, std::optional<uint32_t> base);
  void GenerateStreamStores(const OutputVector& vector);

  // With all counters at 0 it waits for everything that was begun: loads, stores and exports.
  void AppendWait() { emitter_.EmitSOpP(Hw(op::s_waitcnt), 0); }
  void AppendClearVGpr(uint32_t reg) { emitter_.EmitVOp1(Hw(op::v_mov_b32), reg, Constant(0)); }
  void AppendScalarLoad4(uint32_t sdst, uint32_t sbase, uint32_t dwordOffset) {
    // The opcode for four words lies two behind that for one. The base counts in pairs and the
    // offset in bytes: 32 becomes 128.
    emitter_.EmitSMEMO(Hw(op::s_load_dword) + 2, sdst, sbase / 2, 4 * dwordOffset);
  }
  void AppendRingLoadFromLds(uint32_t vdst, uint32_t vaddr, uint32_t offset) {
    emitter_.EmitDS(Hw(op::ds_read_b32), false, vdst, vaddr, offset, 0);
  }
  void AppendRingLoad(uint32_t vdst, uint32_t soffset, uint32_t offset);
  void AppendStore(uint32_t components, uint32_t vdata, uint32_t buffer, uint32_t offset);
  void AppendExport(uint32_t target, uint32_t mask, uint32_t x, uint32_t y, uint32_t z, uint32_t w);
  void AppendExport(uint32_t target, uint32_t mask, uint32_t reg) {
    AppendExport(target, mask, reg, reg + 1, reg + 2, reg + 3);
  }
  void MoveLiteral(uint32_t sdst, uint32_t value) {
    // The literal must be with the emitter before the instruction that refers to it.
    emitter_.SetLiteral(value);
    emitter_.EmitSOp1(Hw(op::s_mov_b32), sdst, kLiteral);
  }

  uint32_t Hw(SCOpcode opcode) const { return emitter_.GetHwOpcode(opcode); }
  uint32_t Compare(SCOpcode opcode, SCCmpCond cond) const {
    return static_cast<uint32_t>(target_.ComparisonOpcode(opcode, cond));
  }
  // In the data share the first register takes the address, so the data starts one later: at 3 for
  // base 2.
  uint32_t DataBase(uint32_t base) const { return base + info_.GetOnchipGs(); }

  SCShaderInfoGS& info_;
  const TargetInfo& target_;
  Emitter emitter_;

  // Starts with the two registers that are used in any case. GenerateGroup raises it to the end of
  // the largest group.
  uint32_t vgprCount_ = kData;
  // Also the next free place for a stream-out descriptor; each takes four more.
  uint32_t sgprCount_ = kStreamDescriptors;
  // Indexed by the client's number of the buffer. Entries of buffers that aren't used stay 0 and
  // mustn't be read.
  uint32_t bufferDescriptor_[4] = {};  // first registers
  uint32_t bufferOffset_[4] = {};

  // Of the stream at hand.
  uint32_t stream_ = 0;
  uint32_t nextParameter_ = 0;
  uint32_t distanceVectors_ = 0;  // clip and cull distances that were exported
  bool miscExported_ = false;
  // Positions in the code, -1 for none. One for each stream, since a wave runs the part of one
  // stream and needs a last export there.
  int32_t lastPosition_[4] = {-1, -1, -1, -1};
};

// ---- exports ----

// Components that the mask lacks are those of a register that holds 0.
void CopyVSGen::AppendExport(uint32_t target, uint32_t mask, uint32_t x, uint32_t y, uint32_t z, uint32_t w) {
  const auto pick = [&](uint32_t i, uint32_t reg) { return mask >> i & 1 ? reg : kSpare; };
  // Taken before the export is emitted, as MarkExportDone wants the place of its first word.
  const uint32_t position = emitter_.Position();
  emitter_.EmitEXP({{F::EN, 15},
                    {F::TARGET, target},
                    {F::VSRC0, pick(0, x)},
                    {F::VSRC1, pick(1, y)},
                    {F::VSRC2, pick(2, z)},
                    {F::VSRC3, pick(3, w)}});
  // A later position export replaces an earlier one, so the last remains. For parameters the count
  // follows the highest target: 34 gives 3.
  if (target < kParameter)
    lastPosition_[stream_] = static_cast<int32_t>(position);
  else
    info_.parameterExports = std::max(info_.parameterExports, target - kParameter + 1);
}

void CopyVSGen::GenerateStreamIdExport() {
  // The spare register takes the id and the empty mask below puts it into all four components.
  // GenerateMissingExports or GenerateGroup clears it again before the other exports.
  emitter_.EmitVOp1(Hw(op::v_mov_b32), kSpare, kStreamId);
  AppendExport(kParameter, 0, 0);
  Dcl id = {};
  id.usage = SCUSAGE_STREAMID;
  // Runs before other parameters are numbered, so this is number 0, which matches the fixed target
  // above.
  id.parameter = nextParameter_++;
  id.mask = 15;
  info_.SetOutputDcl(id);
}

// The rasterizer wants a position and a parameter in any case.
void CopyVSGen::GenerateMissingExports(const std::vector<Dcl>& dcls) {
  const auto isPosition = [](const Dcl& dcl) { return dcl.usage == SCUSAGE_POSITION; };
  const bool hasPosition = std::any_of(dcls.begin(), dcls.end(), isPosition);
  // Outputs other than the position all become parameters, distances and indices too, so one of
  // them is enough. The id of the stream counts as well. With no outputs at all, both exports are
  // missing.
  const bool hasParameter = nextParameter_ > 0 || !std::all_of(dcls.begin(), dcls.end(), isPosition);
  if (hasPosition && hasParameter) return;
  // The exports below have an empty mask and read nothing but this register.
  AppendClearVGpr(kSpare);
  if (!hasPosition) AppendExport(kPosition, 0, 0);
  if (!hasParameter) AppendExport(kParameter, 0, 0);
}

// Distances follow the position and the vector of point size and indices.
void CopyVSGen::GeneratePositionExport(const Dcl& dcl, uint32_t reg) {
  // The first vector of distances goes to 13, or to 14 behind the misc vector, the second one
  // further. SortOutputDCL must have set writesMiscVector by now.
  const uint32_t place = IsDistance(dcl) ? 1u + info_.writesMiscVector + (distanceVectors_ != 0) : 0;
  AppendExport(kPosition + place, 15, reg);
}

// x is the point size, z the render target's index, w the viewport's.
void CopyVSGen::GenerateMiscExport(const std::vector<OutputVector>& group) {
  uint32_t pointSize = kSpare, target = kSpare, viewport = kSpare;
  for (const OutputVector& vector : group) {
    for (const Dcl* dcl = vector.first; dcl != vector.last; ++dcl) {
      // The load put each component at its own place in the vector, so a value with mask 4 is in
      // the third register.
      const uint32_t reg = vector.reg + FirstComponent(dcl->mask);
      if (dcl->usage == SCUSAGE_POINTSIZE) pointSize = reg;
      if (dcl->usage == SCUSAGE_RENDERTARGET_ARRAY_INDEX) target = reg;
      if (dcl->usage == SCUSAGE_VIEWPORT_ARRAY_INDEX) viewport = reg;
    }
  }
  // Mask 13 leaves out y. A value that the group doesn't have comes from the spare register, as 0.
  AppendExport(kPosition + 1, 13, pointSize, kSpare, target, viewport);
}

void CopyVSGen::ExportOutput(const Dcl& dcl, uint32_t mask, uint32_t reg) {
  if (dcl.usage == SCUSAGE_POSITION) return GeneratePositionExport(dcl, reg);
  if (IsDistance(dcl)) {
    GeneratePositionExport(dcl, reg);
    // Counted after the position export, which uses the old count to find its place. The distances
    // then go on to become a parameter as well, so that a later stage can read them.
    ++distanceVectors_;
  }
  AppendExport(kParameter + nextParameter_, mask, reg);
  Dcl output = dcl;
  // The declaration gets the number of the export in place of its slot in the ring.
  output.parameter = nextParameter_++;
  output.mask = mask;
  output.d16 = !IsDistance(dcl) && dcl.d16;
  output.pair = !IsDistance(dcl) && dcl.pair;
  info_.SetOutputDcl(output);
}

// Outputs of one kind go together when they share a place.
void CopyVSGen::ExportGroup(const std::vector<OutputVector>& group) {
  for (const OutputVector& vector : group) {
    uint32_t mask = 0;
    for (const Dcl* dcl = vector.first; dcl != vector.last; ++dcl) {
      mask |= dcl->mask;
      if (IsDistance(*dcl)) {
        // Clip and cull distances are gathered in separate masks of eight bits. The second vector
        // takes the upper four: mask 3 becomes 0x30.
        uint32_t& distances = dcl->usage == SCUSAGE_CLIPDISTANCE ? info_.clipDistances : info_.cullDistances;
        distances |= dcl->mask << (distanceVectors_ ? 4 : 0);
      }
      // At the end of the vector `next` isn't read. Otherwise neighbours of the same kind go on
      // gathering: masks 3 and 12 become one export with mask 15, described by the last
      // declaration.
      const Dcl* next = dcl + 1;
      if (next != vector.last && IsPositionType(*next) == IsPositionType(*dcl)) continue;
      ExportOutput(*dcl, mask, vector.reg);
      mask = 0;
    }
  }
}

// ---- loads and stores ----

void CopyVSGen::AppendRingLoad(uint32_t vdst, uint32_t soffset, uint32_t offset) {
  const bool slc = (info_.GetDrvReadSlcOverride() >> 4 & 3) != 2;
  emitter_.EmitMUBUF(Hw(op::buffer_load_dword), {{F::VDATA, vdst},
                                                 {F::VADDR, kRingOffset},
                                                 {F::SOFFSET, soffset},
                                                 {F::SRSRC, kRing / 4},
                                                 {F::OFFSET, offset},
                                                 {F::OFFEN, 1},
                                                 {F::GLC, 1},
                                                 {F::SLC, slc}});
}

// Puts an offset into the scalar register, which holds `base` if it was set before.
void CopyVSGen::MoveRingBase(uint32_t offset, std::optional<uint32_t> base) {
  // Takes the shortest way. The 16-bit constant is sign-extended, so it reaches up to 32767. From
  // 30000, 40000 is reached by adding 10000; from 40000, 100000 needs a literal. An offset below
  // the base wraps to a huge difference and ends with the literal too.
  if (offset <= INT16_MAX)
    emitter_.EmitSOpK(emitter_.MapSOp1OpcodeToSopK(Hw(op::s_mov_b32)), kStreamInfo,
                      static_cast<int32_t>(offset));
  else if (base && offset - *base <= INT16_MAX)
    emitter_.EmitSOpK(emitter_.MapSOp2OpcodeToSopK(Hw(op::s_add_i32)), kStreamInfo,
                      static_cast<int32_t>(offset - *base));
  else
    MoveLiteral(kStreamInfo, offset);
}

void CopyVSGen::GenerateRingLoads(const std::vector<OutputVector>& group, uint32_t base) {
  // Adds the wave's place in the data share to the vertex's offset. The result stands in front of
  // the loaded data, which DataBase leaves room for.
  if (info_.GetOnchipGs()) emitter_.EmitVOp2(Hw(op::v_add_i32), base, kInternalTable, kRingOffset);
  // Empty until the scalar register is first set; until then the loads use the constant 0 and the
  // register's content doesn't matter.
  std::optional<uint32_t> ringBase;
  for (const OutputVector& vector : group) {
    for (uint32_t k = 0; k < 4; ++k) {
      if (!(vector.mask >> k & 1)) continue;
      // Components are numbered through the whole ring, four for each slot: z of slot 2 is 10.
      const uint32_t vdst = vector.reg + k, component = 4 * vector.slot + k;
      if (info_.GetOnchipGs()) {
        AppendRingLoadFromLds(vdst, base, 4 * component);
        continue;
      }
      // Each component has a place for every vertex of a wave. Offsets grow, so the instruction's own offset
      // mostly reaches from the last scalar one.
      const uint32_t offset = component * 64 * info_.maxOutputVertices;
      // With 4 for maxOutputVertices, component 10 lies at 2560. If that is out of reach, it
      // becomes the new base and the instruction's own offset is 0. The exchange hands over the
      // old base while the new one is stored. An offset below the base wraps around and gets a new
      // base as well.
      if (offset - ringBase.value_or(0) >= kBufferOffsets)
        MoveRingBase(offset, std::exchange(ringBase, offset));
      AppendRingLoad(vdst, ringBase ? kStreamInfo : Constant(0), offset - ringBase.value_or(0));
    }
  }
  // Exports and stores read the loaded registers next.
  AppendWait();
}

void CopyVSGen::AppendStore(uint32_t components, uint32_t vdata, uint32_t buffer, uint32_t offset) {
  static constexpr SCOpcode kStores[] = {op::tbuffer_store_format_x, op::tbuffer_store_format_xy,
                                         op::tbuffer_store_format_xyz, op::tbuffer_store_format_xyzw};
  // Expects one to four components; 0 would reach in front of the table.
  const SCOpcode store = kStores[components - 1];
  // The spare register is the vertex index here, so GenerateGroup must have put it there.
  emitter_.EmitMTBUF(Hw(store), {{F::VDATA, vdata},
                                 {F::VADDR, kSpare},
                                 {F::SOFFSET, bufferOffset_[buffer]},
                                 {F::SRSRC, bufferDescriptor_[buffer] / 4},
                                 {F::OFFSET, offset},
                                 {F::IDXEN, 1},
                                 {F::GLC, 1},
                                 {F::SLC, 1},
                                 {F::DFMT, Emitter::MapBufDataFormat(0, store)},
                                 {F::NFMT, Emitter::MapBufNumFormat(0)}});
}

// Neighbours in a buffer are stored together.
void CopyVSGen::GenerateStreamStores(const OutputVector& vector) {
  SCShaderInfoVS::StreamWrite write;
  // Asks for write after write until there is none. Mask 6 stores two components, starting with
  // the register of y. Offsets come in words and are stored as bytes.
  for (uint32_t i = 0; info_.NextStreamWrite(vector.slot, stream_, i, &write);)
    AppendStore(ComponentCount(write.mask), vector.reg + FirstComponent(write.mask), write.buffer,
                4 * write.offset);
}

// ---- the shader ----

void CopyVSGen::GeneratePrelude() {
  // Instructions for the data share check addresses against M0. The ring in memory needs its
  // descriptor instead, from byte 128 of the internal table.
  if (info_.GetOnchipGs())
    MoveLiteral(kM0, static_cast<uint32_t>(target_.GetTotalLdsSize()));
  else
    AppendScalarLoad4(kRing, kInternalTable, 32);
  // Turns the vertex's offset from words into bytes, for both kinds of ring.
  emitter_.EmitVOp2(Hw(op::v_lshlrev_b32), kRingOffset, Constant(2), kRingOffset);
  // Without stream-out there are two user registers instead of four, so the packed word follows
  // them in register 2, the first of kStreamTable, and not in kStreamInfo.
  if (info_.GSStreamIOEnabled())
    GenerateStreamPrelude();
  else if (info_.severalStreams)
    emitter_.EmitSOp2(Hw(op::s_lshr_b32), kStreamId, kStreamTable, Constant(24));
  // The descriptors must have arrived before the first load or store uses them.
  AppendWait();
}

void CopyVSGen::GenerateStreamPrelude() {
  uint32_t offset = kStreamOffsets;
  for (uint32_t b = 0; b < 4; ++b) {
    if (!(info_.GetStreamOutBuffers() >> b & 1)) continue;
    // With buffers 1 and 3 in use, the descriptors go to 16 and 20 and are read from words 4 and
    // 12 of the table.
    AppendScalarLoad4(sgprCount_, kStreamTable, 4 * b);
    bufferDescriptor_[b] = sgprCount_;
    bufferOffset_[b] = offset++;
    sgprCount_ += 4;
  }
  // The offsets arrive in words; the stores want bytes.
  for (uint32_t reg = kStreamOffsets; reg < offset; ++reg)
    emitter_.EmitSOp2(Hw(op::s_lshl_b32), reg, reg, Constant(2));

  // Of the packed word, bits 16 to 22 say how many vertices are streamed out.
  constexpr uint32_t kCountBits = 0x70010;
  emitter_.EmitSOp2(Hw(op::s_lshr_b32), kStreamId, kStreamInfo, Constant(24));
  // The low bits of the literal name the first bit, 16, and those from bit 16 up the width, 7.
  emitter_.SetLiteral(kCountBits);
  emitter_.EmitSOp2(Hw(op::s_bfe_u32), kStreamCount, kStreamInfo, kLiteral);
  // Counts the set bits of a full mask below each lane, which gives the lane's number: in lane 40
  // the low half adds 32 and the high half 8.
  emitter_.EmitVOp3(Hw(op::v_mbcnt_lo_u32_b32), kSpare, kMinusOne, Constant(0));
  emitter_.EmitVOp3(Hw(op::v_mbcnt_hi_u32_b32), kSpare, kMinusOne, V(kSpare));
  // Lanes below the count stream out: a count of 3 gives the mask 7. From here on the table's
  // address is gone.
  emitter_.EmitVOp3(emitter_.MapVOpCOpcodeToVop3(Compare(op::v_cmp_u32, SCCMP_LT)), kStreamTable, V(kSpare),
                    kStreamCount);
}

// What the rasterizer needs for a position comes first. Within each kind the ring's order is kept.
std::vector<Dcl> CopyVSGen::SortOutputDCL(std::vector<Dcl> dcls, bool rasterize) {
  const auto bySlot = [](const Dcl& a, const Dcl& b) { return a.parameter < b.parameter; };
  // Nothing is exported from such a stream, so the order of the ring is enough and the flags for
  // the rasterizer stay untouched.
  if (!rasterize) {
    std::stable_sort(dcls.begin(), dcls.end(), bySlot);
    return dcls;
  }
  for (const Dcl& dcl : dcls) {
    // The flags are gathered over all rasterized streams. They must be set before the first
    // export, whose target may depend on them.
    info_.writesMiscVector |= IsMisc(dcl);
    info_.writesPointSize |= dcl.usage == SCUSAGE_POINTSIZE;
    info_.writesRenderTargetIndex |= dcl.usage == SCUSAGE_RENDERTARGET_ARRAY_INDEX;
    info_.writesViewportIndex |= dcl.usage == SCUSAGE_VIEWPORT_ARRAY_INDEX;
  }
  std::stable_partition(dcls.begin(), dcls.end(), IsPositionType);
  const auto isSpecial = [](const Dcl& dcl) { return IsMisc(dcl) || IsDistance(dcl); };
  // Sorts each run of neighbours by itself, so that misc and distance values don't mix with the
  // rest. Declarations of one slot within a run come to stand side by side, as TakeGroup needs
  // them to share a load.
  for (auto first = dcls.begin(); first != dcls.end();) {
    const bool special = isSpecial(*first);
    const auto last = std::find_if(first, dcls.end(), [&](const Dcl& d) { return isSpecial(d) != special; });
    std::stable_sort(first, last, bySlot);
    first = last;
  }
  return dcls;
}

// The client's buffers may get more of a place than an output of one kind has there.
uint32_t CopyVSGen::StreamedMask(uint32_t slot) const {
  uint32_t mask = 0;
  SCShaderInfoVS::StreamWrite write;
  // Gives 0 for a stream that has no buffers.
  for (uint32_t i = 0; info_.streamOutBuffers[stream_] && info_.NextStreamWrite(slot, stream_, i, &write);)
    mask |= write.mask;
  return mask;
}

// Four vectors at a time, but everything that belongs to the position at once.
std::vector<OutputVector> CopyVSGen::TakeGroup(const Dcl*& next, const Dcl* end, uint32_t base) const {
  std::vector<OutputVector> group;
  for (; next != end; ++next) {
    // Comes before the limit is checked: a declaration that shares the last vector's slot costs no
    // registers and still joins a full group.
    if (!group.empty() && group.back().slot == next->parameter) {
      group.back().mask |= next->mask;
      group.back().last = next + 1;
      continue;
    }
    // GenerateMiscExport sees one group and runs once for a stream, so point size and indices must
    // not be split by the limit.
    if (group.size() >= 4 && !IsPositionType(*next)) break;
    // Each vector gets four registers, whatever its mask: 2, 6 and 10, or 3, 7 and 11 with the
    // data share.
    const uint32_t reg = DataBase(base) + 4 * static_cast<uint32_t>(group.size());
    const uint32_t mask = next->mask | StreamedMask(next->parameter);
    group.push_back({next->parameter, mask, next, next + 1, reg});
  }
  return group;
}

void CopyVSGen::GenerateGroup(const std::vector<OutputVector>& group, bool rasterize) {
  GenerateRingLoads(group, kData);
  vgprCount_ = std::max(vgprCount_, group.back().reg + 4);
  if (rasterize) {
    // The register may still hold the stream's id or the vertex index of the group before.
    AppendClearVGpr(kSpare);
    const bool hasMisc = std::any_of(group.front().first, group.back().last, IsMisc);
    if (hasMisc && !std::exchange(miscExported_, true)) GenerateMiscExport(group);
    ExportGroup(group);
  }
  if (info_.streamOutBuffers[stream_]) {
    // Exports may not have read their registers yet, and both the spare register and EXEC change
    // now.
    AppendWait();
    // EXEC is narrowed to the lanes that stream out, and its old value is kept in the mask's
    // place.
    emitter_.EmitSOp1(Hw(op::s_and_saveexec_b64), kStreamTable, kStreamTable);
    emitter_.EmitVOp1(Hw(op::v_mov_b32), kSpare, kStreamVertex);
    for (const OutputVector& vector : group) GenerateStreamStores(vector);
    // Swaps the two back. With EXEC 15 and mask 3, the first instruction leaves EXEC 3 and 15 in
    // the register; this one gives EXEC 15 and 3 again, ready for the next group.
    emitter_.EmitSOp1(Hw(op::s_or_saveexec_b64), kStreamTable, kStreamTable);
  }
  // The next group loads into the same registers, so exports and stores must be done with them.
  AppendWait();
}

void CopyVSGen::GeneratePerStream(std::vector<Dcl> dcls, uint32_t stream, bool rasterize) {
  stream_ = stream;
  // A wave runs the code of one stream, so each stream numbers its parameters and distances from
  // 0.
  nextParameter_ = distanceVectors_ = 0;
  miscExported_ = false;
  if (rasterize && dcls.empty()) return GenerateMissingExports(dcls);

  uint32_t skip = 0;
  // Waves of other streams jump over this part. The distance isn't known yet, so the branch's
  // place is kept and patched at the end.
  if (info_.severalStreams) {
    emitter_.EmitSOpK(emitter_.MapSOpCOpcodeToSopK(Compare(op::s_cmp_u32, SCCMP_EQ)), kStreamId,
                      static_cast<int32_t>(stream));
    skip = emitter_.Position();
    emitter_.EmitSOpP(Hw(op::s_cbranch_scc0));
  }
  dcls = SortOutputDCL(std::move(dcls), rasterize);
  // Must come before GenerateMissingExports, which then finds that there is a parameter already.
  if (info_.GetRasterizerMultiStreamEnable()) GenerateStreamIdExport();
  if (rasterize) GenerateMissingExports(dcls);
  for (const Dcl *next = dcls.data(), *end = next + dcls.size(); next != end;)
    GenerateGroup(TakeGroup(next, end, kData), rasterize);
  if (info_.severalStreams) emitter_.PatchShortBranchTo(skip, emitter_.Position());
}

void CopyVSGen::FinishUp() {
  // Marks one export in the part of each stream that exported a position.
  for (int32_t position : lastPosition_)
    if (position >= 0) emitter_.MarkExportDone(static_cast<uint32_t>(position));
  emitter_.EmitSOpP(Hw(op::s_endpgm));
}

void CopyVSGen::Generate() {
  // Gathers for each stream which buffers it writes, one bit for each. Without stream-out the
  // masks gain nothing here.
  for (uint32_t i = 0; info_.GSStreamIOEnabled() && i < info_.GetNumStreamDcls(); ++i)
    info_.streamOutBuffers[info_.GetStreamId(i) & 3] |= 1u << (info_.GetStreamSlot(i) & 3);
  GeneratePrelude();

  // The copy shader declares what it exports.
  const std::vector<Dcl> dcls(info_.outputDcls.begin(), info_.outputDcls.end());
  // Emptied after the copy was made: SetOutputDcl enters the exports under their new numbers.
  info_.outputDcls.clear();
  // The number of a stream, or a mask of streams when several are rasterized: then 5 means streams
  // 0 and 2.
  const int32_t rasterized = info_.rasterizerStream;
  const bool rasterizesSeveral = info_.GetRasterizerMultiStreamEnable();
  if (!info_.severalStreams) GeneratePerStream(dcls, 0, rasterized == 0);
  for (uint32_t j = 0; info_.severalStreams && j < 4; ++j) {
    if (!(info_.activeStreams >> j & 1)) continue;
    const auto& stream = info_.streams[j];
    const bool rasterize = rasterizesSeveral ? rasterized >> j & 1 : rasterized == static_cast<int32_t>(j);
    std::vector<Dcl> own(std::begin(stream.dcls), std::end(stream.dcls));
    // A stream that alone is rasterized takes the declarations of the whole shader instead of its
    // own.
    if (rasterize && !rasterizesSeveral) own = dcls;
    // The stream's array has a fixed size, of which the first dclCount entries count.
    own.resize(std::min<size_t>(own.size(), stream.dclCount));
    GeneratePerStream(std::move(own), j, rasterize);
  }
  FinishUp();
}

}  // namespace

// ---- its record ----

void SCShaderInfoGS::GenerateCopyVS(_SC_PD_HWSHADER_VS* copy) {
  CopyVSGen generator(this);
  // Must run before the record is filled in: it sets the declarations and counts of exports that
  // describe this shader.
  generator.Generate();

  const Vector<uint32_t>& words = generator.words();
  const uint32_t bytes = 4 * words.size();
  void* address = nullptr;
  // Unlike the main shader, this one has no header in front, so the length is that of the words
  // alone.
  void* code = compiler->VessaCodeBuffer(bytes, &address);
  std::copy(words.begin(), words.end(), static_cast<uint32_t*>(code));
  _SC_PD_HWSHADER& common = copy->common;
  common.head.recordSize = sizeof(*copy);
  common.objectHeader = code;
  common.codeLenInByte = bytes;
  common.NumVgprs = generator.vgprCount();
  common.NumSgprs = generator.sgprCount();
  common.ScratchSize = 0;

  // Cleared here because the functions below set single fields of it.
  copy->SPI_SHADER_PGM_RSRC2_VS = {};
  OutputCopyUserData(*copy);
  OutputExports(*copy);
  SetPositionExportFormat(*copy);
  copy->exportVertexSize = 4 * GetNumOutputVertexElements();
  OutputCopyStreams(*copy);
}

void SCShaderInfoGS::OutputCopyUserData(_SC_PD_HWSHADER_VS& copy) const {
  using Element = _SC_PD_USER_DATA_ELEMENT;
  auto* elements = static_cast<Element*>(client().copyShaderUserElements);
  // The array belongs to the client, who must provide it; the record just points to it.
  if (!elements) compiler->Error(SCERR_INTERNAL);
  uint32_t count = 0;
  elements[count++] = GetOnchipGs() ? Element{IMM_LDS_ESGS_SIZE, 0, kInternalTable, 1}
                                    : Element{PTR_INTERNAL_GLOBAL_TABLE, 0, kInternalTable, 2};
  if (GSStreamIOEnabled()) elements[count++] = {PTR_SO_BUFFER_TABLE, 0, kStreamTable, 2};
  copy.common.userElements = elements;
  copy.common.userElementCount = count;
  copy.common.extUserElements = nullptr;
  copy.common.extUserElementCount = 0;
  // The data share needs one register, but two are counted, so that the stream table stays in
  // register 2 either way.
  copy.SPI_SHADER_PGM_RSRC2_VS.USER_SGPR = GSStreamIOEnabled() ? 4 : 2;
}

void SCShaderInfoGS::OutputCopyStreams(_SC_PD_HWSHADER_VS& copy) const {
  SC_VGT_STRMOUT_CONFIG& config = copy.VGT_STRMOUT_CONFIG;
  config = {};
  // With several streams the hardware has to tell which one a vertex belongs to, written or not.
  copy.SPI_SHADER_PGM_RSRC2_VS.SO_EN = severalStreams;
  // A shader with a single stream has it as number 0, hence the mask 1.
  if (GSStreamIOEnabled()) OutputStreamOut(copy, GetStreamOutBuffers(), severalStreams ? activeStreams : 1);
  if (GetRasterizerMultiStreamEnable()) {
    config.USE_RAST_STREAM_MASK = 1;
    // rasterizerStream is a mask in this mode, with one bit for each of the four streams.
    config.RAST_STREAM_MASK = static_cast<uint32_t>(rasterizerStream) & 15;
  } else {
    config.RAST_STREAM = GetRasterizedStream() & 7;
  }
}

}  // namespace sc
