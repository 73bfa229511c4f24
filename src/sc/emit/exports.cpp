// What shaders hand on to the next stage.
#include <algorithm>

#include "sc/emit/assembler.h"

namespace sc {

namespace {

using F = hx5_field;
using sc_source::V;

// ---- colours and depth: two values of 16 bits each go into a register, or 32-bit values as they are ----

constexpr uint32_t kNullTarget = 9;

// Channels that are exported, with the registers of their values. Of a pair of channels the one that is there
// stands in for the other.
struct Channels {
  uint32_t mask;
  uint32_t reg[4];  // x, y, z, w

  bool HasFirstPair() const { return mask & 3; }
  bool HasSecondPair() const { return mask & 12; }
};

Channels ChannelsOf(Assembler& a, const SCInstExport* inst) {
  Channels c = {inst->channels, {}};
  for (uint32_t i = 0; i < 4; ++i)
    if (c.mask >> i & 1) c.reg[i] = a.EncodeVSrc8(inst, i);
  for (uint32_t i = 0; i < 4; ++i)
    if (!(c.mask >> i & 1)) c.reg[i] = c.reg[i ^ 1];
  if (inst->Dst()->kind == SCEXP_DEPTH && c.mask && !(c.mask & 1) &&
      a.compiler->OptFlagIsOn(SCFLAG_DEPTH_EXPORT_WITHOUT_X)) {
    c.mask |= 1;
    c.reg[0] = 0;
  }
  return c;
}

SCOpcode PackOperation(SPI_SHADER_EX_FORMAT format) {
  switch (format) {
    case SPI_SHADER_FP16_ABGR:
      return op::v_cvt_pkrtz_f16_f32;
    case SPI_SHADER_UNORM16_ABGR:
      return op::v_cvt_pknorm_u16_f32;
    case SPI_SHADER_SNORM16_ABGR:
      return op::v_cvt_pknorm_i16_f32;
    case SPI_SHADER_UINT16_ABGR:
      return op::v_cvt_pk_u16_u32;
    case SPI_SHADER_SINT16_ABGR:
      return op::v_cvt_pk_i16_i32;
    default:
      return op::none;
  }
}

// Writes the words of one export, and fills up to the number that all formats take.
class ExportWriter {
 public:
  ExportWriter(Assembler& a, Emitter& out, const SCInstExport* inst)
      : a_(a),
        out_(out),
        end_(out.Position() + static_cast<uint32_t>(a.target.GetExportCodeSize())),
        target_(a.EncodeDstExp(inst)),
        last_(Assembler::FollowedByEndPgm(inst)) {}

  void Pack(SCOpcode pack, uint32_t vdst, uint32_t low, uint32_t high) {
    const uint32_t opcode = out_.GetHwOpcode(pack);
    if (out_.CanMapVOp3OpcodeToVOp2(opcode))
      out_.EmitVOp2(out_.MapVOp3OpcodeToVop2(opcode), vdst, V(low), high);
    else
      out_.EmitVOp3(opcode, vdst, V(low), V(high));
  }

  void Export(uint32_t channels, bool packed, uint32_t v0, uint32_t v1 = 0, uint32_t v2 = 0,
              uint32_t v3 = 0) {
    FillTo(end_ - kExportWords);
    out_.EmitEXP({{F::EN, channels},
                  {F::TARGET, target_},
                  {F::COMPR, packed},
                  {F::VM, last_},
                  {F::VSRC0, v0},
                  {F::VSRC1, v1},
                  {F::VSRC2, v2},
                  {F::VSRC3, v3}});
  }

  // The shader's last export has to happen, even when it has nothing to say.
  void ExportNothing() {
    if (!last_) return FillTo(end_);
    target_ = kNullTarget;
    Export(0, false, 0);
  }

 private:
  static constexpr uint32_t kExportWords = 2;

  // With instructions that do nothing and aren't counted.
  void FillTo(uint32_t end) {
    a_.Assert(out_.Position() <= end, "an export takes more words than others");
    while (out_.Position() < end) {
      out_.words.push_back(0);
      out_.ChangeToScalarNOP(out_.Position() - 1);
    }
  }

  Assembler& a_;
  Emitter& out_;
  const uint32_t end_;
  uint32_t target_;
  const bool last_;
};

// Destinations 1 to 3 are registers to pack into.
void ExportPacked(Assembler& a, ExportWriter& out, const SCInstExport* inst, const Channels& c,
                  SCOpcode pack) {
  const auto [x, y, z, w] = c.reg;
  const auto temporary = [&](uint32_t i) { return a.EncodeVDst8(inst, i); };
  if (c.mask == 0) return out.Export(0, true, inst->NumDsts() > 1 ? temporary(1) : 0);
  if (c.mask == 15 && x == z && y == w) {
    const uint32_t both = temporary(1);
    out.Pack(pack, both, x, y);
    return out.Export(15, true, both, both);
  }
  if (!c.HasFirstPair() || !c.HasSecondPair()) {
    const uint32_t packed = temporary(1);
    if (c.HasFirstPair()) {
      out.Pack(pack, packed, x, y);
      return out.Export(3, true, packed);
    }
    out.Pack(pack, packed, z, w);
    return out.Export(12, true, 0, packed);
  }
  // The first pair may not overwrite the second.
  uint32_t i = 1;
  while (i < 3 && (temporary(i) == z || temporary(i) == w)) ++i;
  const uint32_t first = temporary(i), second = temporary(i == 1 ? 2 : 1);
  a.Assert(first != z && first != w, "no register is free to pack into");
  out.Pack(pack, first, x, y);
  out.Pack(pack, second, z, w);
  out.Export(15, true, first, second);
}

}  // namespace

void Assembler::GenerateCompressedExport(Emitter& out, const SCInstExport* inst,
                                         SPI_SHADER_EX_FORMAT format) {
  const Channels c = ChannelsOf(*this, inst);
  const auto [x, y, z, w] = c.reg;
  ExportWriter writer(*this, out, inst);
  switch (format) {
    case SPI_SHADER_ZERO:
      return writer.ExportNothing();
    case SPI_SHADER_32_R:
      return writer.Export(c.mask & 1, false, x);
    case SPI_SHADER_32_GR:
      return writer.Export(c.mask & 3, false, x, y);
    case SPI_SHADER_32_AR:
      return writer.Export((c.mask & 1) | (c.mask & 8) >> 2, false, x, w);
    case SPI_SHADER_32_ABGR:
      return writer.Export(c.mask, false, x, y, z, w);
    default:
      return ExportPacked(*this, writer, inst, c, PackOperation(format));
  }
}

// ---- one export ----

namespace {

// The client puts one of the variants in the place of the code when it knows the target's format.
void KeepVariants(Assembler& a, const SCInstExport* inst, uint32_t position) {
  SCExportPatchTable& table = static_cast<SCShaderInfoPS*>(a.shaderInfo)->exports[inst->Dst()->num % 8];
  table.position = static_cast<int32_t>(position);
  Emitter variant(a.compiler, &a.compiler->passArena);
  for (uint32_t format = 0; format < std::size(table.variants); ++format) {
    variant.words.clear();
    a.GenerateCompressedExport(variant, inst, static_cast<SPI_SHADER_EX_FORMAT>(format));
    std::copy(variant.words.begin(), variant.words.end(), table.variants[format]);
  }
}

SPI_SHADER_EX_FORMAT DepthFormat(Assembler& a) {
  a.Assert(a.shaderInfo->IsPixelShader(), "only pixels have depth");
  const auto* info = static_cast<const SCShaderInfoPS*>(a.shaderInfo);
  return static_cast<SPI_SHADER_EX_FORMAT>(
      SCShaderInfoPS::ZExportFormat(info->exportsDepth, info->exportsStencilTest || info->exportsStencilOp,
                                    info->exportsMask, info->exportsAlpha));
}

void ExportAsIs(Assembler& a, const SCInstExport* inst) {
  const auto value = [&](uint32_t i) { return inst->channels >> i & 1 ? a.EncodeVSrc8(inst, i) : 0; };
  const bool last = a.shaderInfo->IsPixelShader() && Assembler::FollowedByEndPgm(inst);
  a.emitter.EmitEXP({{F::EN, inst->channels},
                     {F::TARGET, a.EncodeDstExp(inst)},
                     {F::VM, last},
                     {F::VSRC0, value(0)},
                     {F::VSRC1, value(1)},
                     {F::VSRC2, value(2)},
                     {F::VSRC3, value(3)}});
}

}  // namespace

void Assembler::AssembleExport(SCInstExport* inst) {
  const uint32_t position = emitter.Position();
  switch (inst->Dst() ? inst->Dst()->kind : SCREG_UNKNOWN) {
    case SCEXP_PCOLOR:
      GenerateCompressedExport(emitter, inst, SPI_SHADER_FP16_ABGR);
      if (shaderInfo->IsPixelShader()) KeepVariants(*this, inst, position);
      colorTarget = inst->Dst()->num % 8;
      return;
    case SCEXP_DEPTH:
      GenerateCompressedExport(emitter, inst, DepthFormat(*this));
      colorTarget = -1;
      if (emitter.IsEXP(emitter.words[emitter.Position() - 2]))
        depthExport = static_cast<int32_t>(emitter.Position()) - 2;
      return;
    case SCEXP_POS:
      positionExport = static_cast<int32_t>(position);
      return ExportAsIs(*this, inst);
    default:
      return ExportAsIs(*this, inst);
  }
}

}  // namespace sc
