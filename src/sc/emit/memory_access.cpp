// Everything that reaches memory: buffers, images, flat addresses, scalar memory and the data share.
#include <algorithm>

#include "sc/emit/assembler.h"

namespace sc {

namespace {

using F = hx5_field;
using namespace sc_source;

bool ReturnsData(const SCInst* inst) { return inst->Dst() && inst->Dst()->IsVector(); }

// Buffers and images put it where the data was.
bool ReturnsDataInPlace(Assembler& a, const SCInst* inst) {
  if (!ReturnsData(inst)) return false;
  const int32_t data = inst->GetSrcOperand(1)->num + inst->GetSrcSubLoc(1) / 4;
  a.Assert(inst->Dst()->num == data, "an atomic's result has to take the place of its data");
  return true;
}

// Stored data begins at the start of a register.
uint32_t EncodeData(Assembler& a, const SCInst* inst, uint32_t i) {
  a.Assert(inst->GetSrcSubLoc(i) % 4 == 0, "a part of a register can't be stored");
  return a.EncodeVSrc8(inst, i);
}

// ---- caches that the client wants to be bypassed ----

// Two bits of the client's masks for each kind of memory.
enum GlcOverride : uint32_t { kScratch = 0, kUav = 2, kBuffer = 4, kImage = 6 };

uint32_t OverrideOf(uint32_t mask, GlcOverride memory) { return mask >> memory & 3; }

// The last memory token that the instruction reads tells what it accesses; without one, its descriptor does.
bool ForcedGLCRead(const Assembler& a, const SCInst* inst) {
  const uint32_t mask = a.shaderInfo->GetDrvReadGlcOverride();
  for (uint32_t i = inst->NumSrcs(); i-- > 0;) {
    const SCOperand* operand = inst->GetSrcOperand(i);
    const SCRegType kind = operand ? operand->kind : SCREG_UNKNOWN;
    if (kind == SCMEM_UAV || kind == SCMEM_FUNCARG) return OverrideOf(mask, kUav) == 1;
    if (kind == SCMEM_SCRATCH) return OverrideOf(mask, kScratch) == 1;
  }
  if (inst->ResourceBuffer()) return OverrideOf(mask, kBuffer) != 0;
  return inst->ResourceImage() && OverrideOf(mask, kImage) != 0;
}

bool ForcedGLCWrite(const Assembler& a, const SCInst* inst) {
  const uint32_t mask = a.shaderInfo->GetDrvWriteGlcOverride();
  const SCRegType kind = inst->Dst() ? inst->Dst()->kind : SCREG_UNKNOWN;
  if (kind == SCMEM_SCRATCH) return OverrideOf(mask, kScratch) == 1;
  return kind == SCMEM_UAV && OverrideOf(mask, kUav) == 1;
}

// ---- descriptors that were picked by an index ----

// Vector instructions are skipped from here to the end of the check when the descriptor is of another kind:
// the last word's highest bit is set in those of images and clear in those of buffers.
bool IndexedResourceCheckStart(Assembler& a, const SCInst* inst) {
  if (!inst->Has(SCINST_INDEXED_RESOURCE) || a.compiler->OptFlagIsOn(SCFLAG_NO_INDEXED_RESOURCE_CHECK))
    return false;
  const auto last = static_cast<uint32_t>(inst->GetSrcOperand(1)->num + 3);
  const auto invert = [&] { a.emitter.EmitSOp1(a.HwOpcode(op::s_not_b32), last, last); };
  if (inst->ResourceImage()) invert();
  a.emitter.EmitSOpC(a.HwOpcode(op::s_setvskip), last, Constant(31));
  if (inst->ResourceImage()) invert();
  return true;
}

void IndexedResourceCheckEnd(Assembler& a, bool started) {
  if (started) a.emitter.EmitSOpC(a.HwOpcode(op::s_setvskip), Constant(0), Constant(0));
}

// ---- buffers and images ----

void EmitBuffer(Assembler& a, const SCInstMemBuf* inst, uint32_t vdata, bool glc) {
  const auto descriptor = static_cast<uint32_t>(inst->ResourceIndex());
  const bool hasAddress = inst->offen || inst->idxen || inst->addr64;
  const bool isLoad = inst->IsLoad(), isTyped = inst->IsTbuf();
  const FieldValues fields = {
      {F::VADDR, hasAddress ? a.EncodeVSrc8(inst, 0) : 0},
      {F::VDATA, vdata},
      {F::SRSRC, a.EncodeSSrc5(inst, descriptor)},
      {F::SOFFSET, a.EncodeSSrc8(inst, descriptor + 1)},
      {F::OFFSET, inst->offset},
      {F::OFFEN, inst->offen},
      {F::IDXEN, inst->idxen},
      {F::ADDR64, inst->addr64},
      {F::GLC, glc},
      {F::SLC, inst->slc},
      {F::TFE, isLoad && inst->tfe},
      {F::LDS, inst->GetLDS()},
      {F::DFMT, isTyped ? Emitter::MapBufDataFormat(inst->dfmt, inst->Opcode()) : 0},
      {F::NFMT, isTyped ? Emitter::MapBufNumFormat(inst->nfmt) : 0},
  };
  if (isTyped)
    a.emitter.EmitMTBUF(a.HwOpcode(inst), fields);
  else
    a.emitter.EmitMUBUF(a.HwOpcode(inst), fields);
}

bool IsArray(uint32_t dimension) { return dimension == 13 || (dimension >= 8 && dimension <= 10); }

struct ImageFlags {
  bool glc, slc, unorm, tfe, lwe, d16;
};

void EmitImage(Assembler& a, const SCInstImage* inst, uint32_t vdata, const ImageFlags& flags) {
  const auto descriptor = static_cast<uint32_t>(inst->ResourceIndex());
  const int sampler = inst->SamplerIndex();
  a.emitter.EmitMIMG(a.HwOpcode(inst),
                     {{F::VADDR, a.EncodeVSrc8(inst, 0)},
                      {F::VDATA, vdata},
                      {F::SRSRC, a.EncodeSSrc5(inst, descriptor)},
                      {F::SSAMP, sampler >= 0 ? a.EncodeSSrc5(inst, static_cast<uint32_t>(sampler)) : 0},
                      {F::DMASK, inst->dmask},
                      {F::DA, IsArray(inst->dimension)},
                      {F::R128, inst->GetSrcSize(descriptor) <= 16},
                      {F::UNORM, flags.unorm},
                      {F::GLC, flags.glc},
                      {F::SLC, flags.slc},
                      {F::TFE, flags.tfe},
                      {F::LWE, flags.lwe},
                      {F::D16, flags.d16}});
}

// The chip may read four registers of the address, whatever the image's kind.
void CountAddressRegisters(Assembler& a, const SCInst* inst) {
  const auto end = static_cast<uint32_t>(inst->GetSrcOperand(0)->num + 4);
  const auto limit = static_cast<uint32_t>(a.target.GetVectorRegisterLimit());
  a.vgprCount = std::max(a.vgprCount, std::min(end, limit));
}

}  // namespace

// ---- buffers ----

void Assembler::AssembleUbufLoad(SCInstMemBuf* inst) {
  const bool checked = IndexedResourceCheckStart(*this, inst);
  const uint32_t vdata = inst->GetLDS() ? 0 : EncodeVDst8(inst, 0);
  EmitBuffer(*this, inst, vdata, inst->glc || ForcedGLCRead(*this, inst));
  IndexedResourceCheckEnd(*this, checked);
}

void Assembler::AssembleTbufLoad(SCInstMemBuf* inst) { AssembleUbufLoad(inst); }

void Assembler::AssembleUbufStore(SCInstMemBuf* inst) {
  EmitBuffer(*this, inst, EncodeData(*this, inst, 1), inst->glc || ForcedGLCWrite(*this, inst));
}

void Assembler::AssembleTbufStore(SCInstMemBuf* inst) {
  EmitBuffer(*this, inst, EncodeData(*this, inst, 1), inst->glc || ForcedGLCRead(*this, inst));
}

void Assembler::AssembleUbufAtomic(SCInstMemBuf* inst) {
  EmitBuffer(*this, inst, EncodeData(*this, inst, 1), ReturnsDataInPlace(*this, inst));
}

void Assembler::AssembleMemBufOther(SCInstMemBuf* inst) { emitter.EmitMUBUF(HwOpcode(inst), {}); }

// ---- images ----

void Assembler::AssembleImageLoad(SCInstImage* inst) {
  Assert(inst->dmask != 0, "All channels disabled for ImageLoad");
  const bool checked = IndexedResourceCheckStart(*this, inst);
  const bool glc = inst->glc || ForcedGLCRead(*this, inst);
  EmitImage(*this, inst, EncodeVDst8(inst, 0), {glc, inst->slc, inst->unorm, inst->tfe, false, inst->d16});
  IndexedResourceCheckEnd(*this, checked);
  CountAddressRegisters(*this, inst);
}

void Assembler::AssembleImageSample(SCInstImage* inst) {
  Assert(inst->dmask != 0, "All channels disabled for ImageSample");
  EmitImage(*this, inst, EncodeVDst8(inst, 0),
            {inst->glc, inst->slc, inst->unorm, inst->tfe, inst->lwe, inst->d16});
  CountAddressRegisters(*this, inst);
}

void Assembler::AssembleImageGather4(SCInstImage* inst) {
  Assert(__builtin_popcount(inst->dmask) == 1, "ImageGather4 requires exactly one source channel");
  AssembleImageSample(inst);
}

void Assembler::AssembleImageStore(SCInstImage* inst) {
  Assert(inst->dmask != 0, "All channels disabled for ImageStore");
  const bool glc = inst->glc || ForcedGLCRead(*this, inst);
  EmitImage(*this, inst, EncodeData(*this, inst, 1), {glc, inst->slc, true, false, false, inst->d16});
  CountAddressRegisters(*this, inst);
}

void Assembler::AssembleImageAtomic(SCInstImage* inst) {
  Assert(inst->dmask != 0, "All channels disabled for ImageAtomic");
  EmitImage(*this, inst, EncodeData(*this, inst, 1),
            {ReturnsDataInPlace(*this, inst), inst->slc, true, false, false, false});
  CountAddressRegisters(*this, inst);
}

void Assembler::AssembleImageMisc(SCInstImage* inst) {
  Assert(inst->dmask != 0, "All channels disabled for ImageMisc");
  EmitImage(*this, inst, EncodeVDst8(inst, 0), {false, false, inst->unorm, false, false, false});
}

// ---- flat addresses ----

void Assembler::AssembleFlatAddrLoad(SCInstFlatAddress* inst) {
  emitter.EmitFLAT(HwOpcode(inst), {{F::VADDR, EncodeVSrc8(inst, 0)},
                                    {F::VDST, EncodeVDst8(inst, 0)},
                                    {F::GLC, inst->glc || ForcedGLCRead(*this, inst)},
                                    {F::SLC, inst->slc},
                                    {F::TFE, inst->tfe}});
}

void Assembler::AssembleFlatAddrStore(SCInstFlatAddress* inst) {
  emitter.EmitFLAT(HwOpcode(inst), {{F::VADDR, EncodeVSrc8(inst, 0)},
                                    {F::VDATA, EncodeData(*this, inst, 1)},
                                    {F::GLC, inst->glc || ForcedGLCWrite(*this, inst)},
                                    {F::SLC, inst->slc},
                                    {F::TFE, inst->tfe}});
}

void Assembler::AssembleFlatAtomic(SCInstFlatAddress* inst) {
  const bool returns = ReturnsData(inst);
  emitter.EmitFLAT(HwOpcode(inst), {{F::VADDR, EncodeVSrc8(inst, 0)},
                                    {F::VDATA, EncodeData(*this, inst, 1)},
                                    {F::VDST, returns ? EncodeVDst8(inst, 0) : 0},
                                    {F::GLC, returns},
                                    {F::SLC, inst->slc},
                                    {F::TFE, inst->tfe}});
}

// ---- scalar memory ----

namespace {

// The operation's number for one dword, and those for 2, 4, 8 and 16 follow.
uint32_t OpcodeForSize(Assembler& a, const SCInst* inst, uint32_t dwords, uint32_t largest,
                       const char* complaint) {
  uint32_t steps = 0;
  while (1u << steps < dwords) ++steps;
  if (1u << steps != dwords || dwords > largest) a.BadInstruction(complaint, inst);
  return a.HwOpcode(inst) + steps;
}

// `index`: the kind of register that may hold the offset.
void EmitScalarMemory(Assembler& a, const SCInst* inst, uint32_t opcode, uint32_t sdata, SCRegType index) {
  const uint32_t sbase = a.EncodeSSrc6(inst, 0);
  const SCOperand* offset = inst->GetSrcOperand(1);
  if (offset && offset->kind == index)
    return a.emitter.EmitSMEMX(opcode, sdata, sbase, a.EncodeSSrc8(inst, 1));
  if (!inst->SrcIsImmed(1))
    a.BadOperand(inst->IsStore() ? "BUFWR do not support \"%s\"" : "MEMRD/BUFRD do not support \"%s\"",
                 offset);
  const auto bytes = static_cast<uint32_t>(inst->GetSrcImmed(1));
  if (a.target.ScalarMemOffsetInRange(bytes)) return a.emitter.EmitSMEMO(opcode, sdata, sbase, bytes);
  a.Assert(a.target.ScalarMemOffsetCanBeLiteral() && bytes % 4 == 0, "the offset doesn't fit");
  a.emitter.SetLiteral(bytes / 4);
  a.emitter.EmitSMEMX(opcode, sdata, sbase, kLiteral);
}

}  // namespace

void Assembler::AssembleScalarMemLoad(SCInst* inst) {
  Assert(inst->Is(op::s_load_dword, op::s_buffer_load_dword), "Unexpected opcode");
  const uint32_t sdst = EncodeSDst7(inst, 0);
  const uint32_t opcode = OpcodeForSize(*this, inst, inst->Dst()->DwordSize(), 16,
                                        inst->Is(op::s_load_dword) ? "S_MEMRD size is not 1, 2, 4, 8, or 16"
                                                                   : "S_BUFRD size is not 1, 2, 4, 8, or 16");
  EmitScalarMemory(*this, inst, opcode, sdst, SCREG_S_FIX);
}

void Assembler::AssembleScalarMemStore(SCInst* inst) {
  Assert(inst->Is(op::s_buffer_store_dword), "Unexpected opcode");
  const uint32_t opcode =
      OpcodeForSize(*this, inst, inst->GetSrcDwordSize(2), 4, "S_BUFWR size is not 1, 2, or 4");
  EmitScalarMemory(*this, inst, opcode, EncodeSSrc7(inst, 2), SCREG_M_FIX);
}

void Assembler::AssembleScalarMemOther(SCInst* inst) { emitter.EmitSMEMO(HwOpcode(inst), 0, 0, 0); }

// ---- data share ----

namespace {

// The machine's tables tell which registers an operation names.
void EmitDataShare(Assembler& a, const SCInstDataShare* inst) {
  const uint32_t opcode = a.HwOpcode(inst);
  const hx5_opf_set names = a.emitter.isa().get_opcode(hx5_enc::DS, opcode)->opf;
  const bool twoData = names.has(hx5_opf::DS2D), oneData = names.has(hx5_opf::DS1D);
  const uint32_t vdst = names.has(hx5_opf::DSRTN) ? a.EncodeVDst8(inst, 0) : 0;
  const uint32_t addr = names.has(hx5_opf::DS1A) || names.has(hx5_opf::DS2A) ? a.EncodeVSrc8(inst, 0) : 0;
  const uint32_t data0 = oneData || twoData ? EncodeData(a, inst, 1) : 0;
  const uint32_t data1 = twoData ? EncodeData(a, inst, 2) : 0;
  if (inst->DoubleReference())
    a.emitter.EmitDS2(opcode, inst->gds, vdst, addr, inst->offset0, inst->offset1, data0, data1);
  else
    a.emitter.EmitDSA(opcode, inst->gds, vdst, addr, inst->offset0, data0, data1);
}

}  // namespace

void Assembler::AssembleDataShareLoad(SCInstDataShare* inst) { EmitDataShare(*this, inst); }
void Assembler::AssembleDataShareStore(SCInstDataShare* inst) { EmitDataShare(*this, inst); }
void Assembler::AssembleDataShareAtomic(SCInstDataShare* inst) { EmitDataShare(*this, inst); }
void Assembler::AssembleDataShareSrc2(SCInstDataShare* inst) { EmitDataShare(*this, inst); }

// Source 0 is how many waves take part.
void Assembler::AssembleDataShareGlobalWaveSync(SCInstDataShare* inst) {
  const bool counts = inst->Is(op::ds_gws_barrier, op::ds_gws_init, op::ds_gws_sema_br);
  emitter.EmitDS2(HwOpcode(inst), inst->gds, 0, 0, inst->waveSyncOffset, 0, counts ? EncodeVSrc8(inst, 0) : 0,
                  0);
}

}  // namespace sc
