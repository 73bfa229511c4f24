// The legalizer's walk, and its rules for memory, scalar instructions and control flow.

#include "sc/lower/legalizer.h"

#include "sc/lower/legalize.h"

namespace sc {

void TransformForLegality(SCCFG* cfg) { Legalizer(cfg).TransformForLegality(); }

// Walks the blocks in list order and gives each instruction its final sources before choosing a
// form for it. The records that hang on phaseData serve one block at a time, because
// LocalizeDataShareAddress ignores an address that was made in another block.
void Legalizer::TransformForLegality() {
  for (SCBlock* block : cfg_->blocks) {
    for (SCInst* inst : block->insts) {
      // This must come before LegalizeInst: it may swap a source for a newly made value, and the
      // encoding rules have to judge the source that stays.
      if (!cfg_->structured) FixScalarLiveRange(inst);
      LegalizeInst(inst);
      // LocalizeDataShareAddress measures distance with this count. An address last used more than
      // 256 instructions ago may be computed again.
      ++instCount_;
    }
    for (SCInst* inst : block->insts) inst->phaseData = nullptr;
  }
}

void Legalizer::FatalError(const char* message) { compiler_->Fail(SCERR_INTERNAL, message); }

namespace {

// Where a half is read, the code of a float constant stands for that number as a half, not for the low bits
// of the single float.
void NarrowImmediates(SCInstVectorAlu* inst) {
  // Cutting to 16 bits keeps the value that the instruction would have read. The single 1.0 is
  // 0x3F800000 and its low half is 0, so the source becomes a 16-bit 0. Left alone, it could be
  // encoded as the constant 1.0, which a half reads as 0x3C00.
  for (uint32_t i = 0; i < inst->NumSrcs(); ++i)
    if (inst->SrcIsImmed(i) && inst->GetSrcSize(i) == 4 && inst->GetInputWidth(i) == 2)
      inst->SetImmedBits(i, static_cast<uint16_t>(inst->GetSrcImmed(i)), 2);
}

}  // namespace

void Legalizer::LegalizeInst(SCInst* inst) {
  using Class = SCInstClass;
  // Null for anything but vector arithmetic, so only the vector cases below may use it. Narrowing
  // comes first, so that those rules see a constant at the width in which it is read.
  SCInstVectorAlu* alu = inst->AsSCInstVectorAlu();
  if (alu) NarrowImmediates(alu);
  switch (inst->Class()) {
    case Class::VectorOp1:
      return LegalizeVectorOp1(alu);
    case Class::VectorMove:
      return LegalizeVectorMove(alu);
    case Class::VectorOp1ReadOther:
      return LegalizeVectorOp1ReadOther(alu);
    case Class::VectorOp2:
      return LegalizeVectorOp2(alu);
    case Class::VectorOp2CarryIn:
      return LegalizeVectorOp2CarryIn(alu);
    case Class::VectorOp2Cndmask:
      return LegalizeVectorOp2Cndmask(alu);
    case Class::VectorOp2MadXk:
      return LegalizeVectorOp2MadXk(alu);
    case Class::VectorOp2Readlane:
      return LegalizeVectorOp2Readlane(alu);
    case Class::VectorOp2Writelane:
      return LegalizeVectorOp2Writelane(alu);
    case Class::VectorOp3:
    case Class::VectorOp3ReceiveLane:
      return LegalizeVectorOp3(alu);
    case Class::VectorOp3ReadsVcc:
      return LegalizeVectorOp3ReadsVcc(alu);
    case Class::VectorOp3WritesBool:
      return LegalizeVectorOp3WritesBool(alu);
    case Class::VectorOp3WithTwoOperands:
      return LegalizeVectorOp3WithTwoOperands(alu);
    case Class::VectorOpc:
      return LegalizeVectorOpc(alu);
    case Class::VectorInterp:
      return LegalizeVectorInterp(alu);

    // Stores and atomics take both address and data from vector registers. The loads and samples
    // below bring no data, so source 0 is enough for them.
    case Class::FlatAddrStore:
    case Class::FlatAtomic:
    case Class::ImageStore:
    case Class::ImageAtomic:
      RequireVreg(inst, 0);
      return RequireVreg(inst, 1);
    case Class::FlatAddrLoad:
    case Class::ImageLoad:
    case Class::ImageSample:
    case Class::ImageGather4:
    case Class::ImageMisc:
      return RequireVreg(inst, 0);
    case Class::UbufLoad:
    case Class::TbufLoad:
      return LegalizeUbufLoad(inst->As<SCInstMemBuf>());
    case Class::UbufStore:
    case Class::UbufAtomic:
    case Class::TbufStore:
      return LegalizeUbufStore(inst->As<SCInstMemBuf>());
    case Class::DataShareLoad:
    case Class::DataShareStore:
    case Class::DataShareAtomic:
    case Class::DataShareSrc2:
      return LegalizeDataShare(inst);
    case Class::DataShareGlobalWaveSync:
      if (inst->Is(op::ds_gws_barrier, op::ds_gws_init, op::ds_gws_sema_br)) RequireVreg(inst, 0);
      return;

    case Class::ScalarMemLoad:
      return LegalizeScalarMemLoad(inst);
    case Class::ScalarMemStore:
      return LegalizeScalarMemStore(inst);
    case Class::ScalarOp1:
    case Class::ScalarOp1CF:
      return LegalizeScalarOp1(inst);
    case Class::ScalarOp2:
    case Class::ScalarOpc:
      return CheckForMaxInputs(inst, false);

    case Class::Export:
      return LegalizeExport(inst->As<SCInstExport>());
    case Class::InternalCF:
      return LegalizeInternalCF(inst);
    case Class::InternalMisc:
      return LegalizeInternalMisc(inst);
    case Class::InternalOpn:
      return LegalizeInternalOpn(inst);

    // These have no sources, or only such as stand in the instruction itself.
    case Class::None:
    case Class::OperandTable:
    case Class::InternalOp0:
    case Class::InternalOp1:
    case Class::MemBufOther:
    case Class::ScalarMemOther:
    case Class::ScalarOpk:
    case Class::ScalarOpp:
    case Class::ScalarOppCBranch:
    case Class::ScalarOppMisc:
      return;
  }
}

// ---- buffers ----

void Legalizer::LegalizeUbufLoad(SCInstMemBuf* load) {
  LegalizeBufferAddress(load);
  LegalizeOffset(load, 2);
}

// The data takes source 1, which pushes the offset from index 2, where loads have it, to index 3.
void Legalizer::LegalizeUbufStore(SCInstMemBuf* store) {
  LegalizeBufferAddress(store);
  RequireVreg(store, 1);
  LegalizeOffset(store, 3);
}

void Legalizer::LegalizeBufferAddress(SCInstMemBuf* access) {
  // Without one of these modes the access takes no address from source 0, and a move into a vector
  // register would be wasted.
  if (access->idxen || access->offen || access->addr64) RequireVreg(access, 0);
}

void Legalizer::LegalizeOffset(SCInstMemBuf* access, uint32_t i) {
  // The offset field takes a scalar register or a constant that has a short code, but has no room
  // for a literal. A small offset such as 16 can stay, while 4096 goes to a scalar register.
  if (OperandNeedsLiteral(access, i)) ReplaceOpndWithSreg(access, i);
}

// ---- data share ----

namespace {

// The sources that name an address or bring data. M0 and the state of memory stand behind them.
uint32_t NumDataShareInputs(const SCInst* access) {
  // These two find their address through M0, so no source has to be moved.
  if (access->Is(op::ds_append, op::ds_consume)) return 0;
  if (access->Is(op::ds_swizzle_b32, op::ds_ordered_count)) return 1;
  uint32_t count = 0;
  for (const SCInst::src_desc& source : access->Srcs()) {
    const bool isValue =
        source.operand->IsImmed() || source.operand->IsVector() || source.operand->IsScalar();
    // Stops at the first source that is no plain value, and in no case counts past the functional
    // inputs. An address and two data values with M0 behind them give 3.
    if (!isValue || count == access->NumFunctionalInputs()) break;
    ++count;
  }
  return count;
}

}  // namespace

void Legalizer::LegalizeDataShare(SCInst* access) {
  const uint32_t inputs = NumDataShareInputs(access);
  for (uint32_t i = 0; i < inputs; ++i) RequireVreg(access, i);
  // Runs after the loop, when source 0 is already in a vector register. The access may then get a
  // newer copy of the same address, so that the old register needn't be held over a long stretch.
  // With no inputs, source 0 is no address and must be left alone.
  if (inputs > 0) LocalizeDataShareAddress(access);
}

// ---- scalar memory ----

void Legalizer::LegalizeScalarAddress(SCInst* access, const char* complaint) {
  // A constant address can be moved to a scalar register. One in a vector register can't, since
  // lanes may disagree about it, so that is an error.
  if (!access->GetSrcOperand(0)->IsScalar()) {
    Assert(!IsVReg(access, 0), complaint);
    ReplaceOpndWithSreg(access, 0);
  }
}

// Some chips take any number of whole dwords from a literal.
bool Legalizer::ScalarOffsetFits(const SCInst* access) const {
  // A register always fits. If 4096 is beyond the chip's short range, a load can still keep it as
  // a literal where the chip has them, because it is a multiple of 4; 4098 has to go to a
  // register. Stores never get the literal.
  if (!access->SrcIsImmed(1)) return true;
  const auto offset = static_cast<uint32_t>(access->GetSrcImmed(1));
  const bool mayBeLiteral = target_.ScalarMemOffsetCanBeLiteral() && access->IsLoad();
  return target_.ScalarMemOffsetInRange(offset) || (mayBeLiteral && offset % 4 == 0);
}

void Legalizer::LegalizeScalarMemLoad(SCInst* load) {
  LegalizeScalarAddress(load, "Address for SCInstScalarMemLoad must be SSrc6");
  Assert(load->SrcIsImmed(1) || load->GetSrcOperand(1)->IsScalar(),
         "Offset for SCInstScalarMemLoad must be SReg or immediate");
  if (!ScalarOffsetFits(load)) ReplaceOpndWithSreg(load, 1);

  SCOperand* result = load->Dst();
  const uint32_t dwords = result->DwordSize();
  // There is no load of three dwords, so the result grows to 16 bytes under the same register
  // number, and the first three dwords stay where readers expect them. This has to return before
  // the check below, which 3 would fail.
  if (dwords == 3) return load->SetDstRegWithSize(0, result->kind, result->num, 16);
  Assert(IsPowerOf2(dwords) && dwords <= 16, "size for SCInstScalarMemLoad is illegal");
}

void Legalizer::LegalizeScalarMemStore(SCInst* store) {
  LegalizeScalarAddress(store, "Address for SCInstScalarMemStore must be SSrc6");
  const SCRegType offset = store->GetSrcOperand(1)->kind;
  // A store can take its offset from M0 but not from a general scalar register. That is why one
  // that doesn't fit goes to an M register below, unlike a load's.
  Assert(offset == SCOPND_IMMED || offset == SCREG_MTEMP || offset == SCREG_M_FIX,
         "Offset for SCInstScalarMemStore must be MReg or immediate");
  if (!ScalarOffsetFits(store)) ReplaceOpndWithMreg(store, 1);
  if (store->SrcIsImmed(2)) ReplaceOpndWithSreg(store, 2);
  // Read after the data may have moved to a register. Stores come in 1, 2 or 4 dwords, whereas
  // loads go up to 16.
  const uint32_t dwords = store->GetSrcDwordSize(2);
  Assert(IsPowerOf2(dwords) && dwords <= 4, "size for SCInstScalarMemStore is illegal");
}

// ---- other scalar instructions ----

void Legalizer::LegalizeScalarOp1(SCInst* inst) {
  if (inst->Is(op::s_cbranch_join) && !inst->GetSrcOperand(0)->IsScalar()) ReplaceOpndWithSreg(inst, 0);
  // The field for a fork's mask holds only registers.
  if (inst->Is(op::s_cbranch_fork) && inst->SrcIsImmed(0)) ReplaceOpndWithSreg(inst, 0);
  // Comes last, so that it counts the sources as the replacements above have left them.
  CheckForMaxInputs(inst, false);
}

void Legalizer::LegalizeInternalMisc(SCInst* inst) {
  // The chip returns the time in scalar registers only, so a result wanted elsewhere is first
  // written to one.
  if (inst->Is(op::s_memtime, op::s_memrealtime) && !inst->Dst()->IsScalar()) ReplaceDstWithSreg(inst, 0);
}

// ---- exports ----

void Legalizer::LegalizeExport(SCInstExport* inst) {
  // A disabled channel may lack an operand and then gets a constant 0, so that all four sources
  // exist afterwards. Enabled ones alone are worth a move to a vector register: with channels
  // 0b0101 those are sources 0 and 2.
  for (uint32_t i = 0; i < 4; ++i) {
    const bool isWritten = inst->channels >> i & 1;
    Assert(inst->GetSrcOperand(i) || !isWritten, "NULL operand for enabled channel");
    if (!inst->GetSrcOperand(i)) inst->SetSrcImmed(i, 0u);
    if (isWritten) RequireVreg(inst, i);
  }
  // Room to convert colours to what the target wants.
  const SCRegType kind = inst->Dst()->kind;
  if (kind != SCEXP_PCOLOR && kind != SCEXP_DEPTH) return;
  // Bits 0 and 1 form one half, bits 2 and 3 the other. Channels 0b0011 touch one half and get one
  // extra destination; 0b0101 touches both and gets three. These are fresh 4-byte vector
  // temporaries at index 1 and up, behind the export target at index 0.
  const bool bothHalves = (inst->channels & 3) && (inst->channels & 12);
  for (uint32_t i = 1; i <= (bothHalves ? 3 : 1); ++i)
    inst->SetDstRegWithSize(i, SCREG_VTEMP, compiler_->NewTemp(SCREG_VTEMP), 4);
}

// ---- branches ----

// Branches become comparisons, scalar ones or vector ones, whose second value can be moved.
void Legalizer::LegalizeInternalCF(SCInst* branch) {
  const bool isWide = branch->Is(op::if_wv_f64, op::if_wv_i64, op::if_wv_u64);
  if (!isWide && !branch->Is(op::if_wv_f32, op::if_wv_i32, op::if_wv_u32)) return;
  // One side must be a register, so of two constants the second moves. Comparing 5 with 1000000
  // then leaves 5 in place; comparing 1000000 with 5 moves both, as the next check catches the
  // literal.
  if (branch->SrcIsImmed(0) && branch->SrcIsImmed(1)) ReplaceOpndWithSreg(branch, 1);
  if (OperandNeedsLiteral(branch, 0)) ReplaceOpndWithSreg(branch, 0);
}

// ---- phis and the like ----

void Legalizer::LegalizeInternalOpn(SCInst* inst) {
  // Other phis fall through to the end unchanged, since their constants and registers are sorted
  // out on the incoming edges.
  if (inst->IsPhi() && inst->Dst()->kind == SCREG_BOOL) return LegalizeBoolPhi(inst);
  if (inst->Is(op::lane_active)) return RequireVreg(inst, 0);
  if (!inst->Is(op::div_step_u32)) return;
  for (uint32_t i = 0; i < inst->NumSrcs(); ++i)
    if (OperandNeedsLiteral(inst, i)) ReplaceOpndWithSreg(inst, i);
}

// A phi reads source i on the edge from predecessor i, so code for it belongs at the end of that
// block, ahead of the branch. For other readers i makes no difference.
SCBuilder WriteBeforeUse(SCInst* reader, uint32_t i) {
  SCBuilder b = WriteBefore(reader);
  return reader->IsPhi() ? b.BeforeCF(reader->block->PhiPreds()[i]) : b;
}

SCBuilder WriteBehind(SCInst* def) {
  return WriteBefore(def).Behind(def);
}

// A phi of whole masks would take every lane's bit from one path, though lanes may arrive by
// different ones. So each lane carries its bit as a number in a vector register, and a comparison
// behind the phi rebuilds the mask in the old operand, which leaves its readers untouched.
void Legalizer::LegalizeBoolPhi(SCInst* phi) {
  SCOperand* mask = phi->Dst();
  for (uint32_t i = 0; i < phi->NumSrcs(); ++i) {
    SCInst* value = phi->SrcIsImmed(i) ? CvtImmedToVTemp(phi->GetSrcImmed(i), phi->block->PhiPreds()[i])
                                       : InsertCndZeroOneIfNeeded(phi->GetSrcOperand(i));
    phi->SetSrcOperand(i, value->Dst());
  }
  SCInst* compare = WriteBehind(phi).run(op::v_cmp_i32);
  // Sources may mark a set bit with 1 or with -1, so the test is for anything but 0.
  compare->cond = SCCMP_NE;
  compare->SetDstOperand(0, mask);
  // The compare has taken over the mask by now. The phi needs its new register before the next
  // line, or the compare would read the very mask that it writes.
  phi->SetDstRegWithSize(0, SCREG_VTEMP, compiler_->NewTemp(SCREG_VTEMP), 4);
  compare->SetSrcOperand(0, phi->Dst());
  compare->SetSrcImmed(1, 0);
}

// The lanes' bits as numbers that aren't zero where a bit is set.
SCInst* Legalizer::InsertCndZeroOneIfNeeded(SCOperand* mask) {
  SCInst* def = mask->Def();
  Assert(def && def->block && !def->IsCF(), "a lane mask that nobody makes");
  // A carry-out becomes 0 or 1, any other mask 0 or -1. An instruction can have a carry beside its
  // main result, so the operand itself is compared, not just the instruction.
  const int carry = def->GetCarryOutIndex();
  const bool isCarry = carry >= 0 && def->GetDstOperand(static_cast<uint32_t>(carry)) == mask;
  const int set = isCarry ? 1 : -1;

  // Several readers of one mask can share the conversion. It is looked for directly behind the
  // definition, where this function puts it, and is reused only if mask and both values agree.
  SCInst* next = def->IsPhi() ? def->block->GetFirstAfterPhis() : def->Next();
  if (next && next->Is(op::v_cndmask_b32) && next->GetSrcOperand(0) == mask &&
      next->GetSrcOperand(1)->IsImmed(0) && next->GetSrcOperand(2)->IsImmed(static_cast<uint32_t>(set)))
    return next;
  return WriteBehind(def).vop(op::v_cndmask_b32, mask, 0, set);
}

SCInst* Legalizer::CvtImmedToVTemp(uint64_t value, SCBlock* block) {
  SCBuilder b = SCBuilder(compiler_).BeforeCF(block);
  // If all lanes agree, one move does: 0, or all ones, which is -1 in each lane. Any other value
  // is a mask with one bit per lane: 5 gives -1 to lanes 0 and 2 and 0 to the rest.
  if (value == 0 || value == ~uint64_t{0}) return b.vop(op::v_mov_b32, static_cast<uint32_t>(value));
  SCInst* mask = b.mask(op::s_mov_b64, value);
  SCInst* lanes = b.vop(op::v_cndmask_b32, mask, 0, -1);
  // The walk may already have passed this block, so the new scalar move is legalized here.
  LegalizeInst(mask);
  return lanes;
}

}  // namespace sc
