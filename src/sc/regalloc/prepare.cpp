// Brings the program into the shape that the allocator needs: records, copies around what has its place, and
// rules for results.
#include <algorithm>

#include "sc/ir/inst_classes.h"
#include "sc/ir/shader_info.h"
#include "sc/regalloc/allocation.h"
#include "sc/regalloc/constraints.h"
#include "sc/target/target_info.h"

namespace sc {

// ---- records and functions ----

namespace {

bool IsFixedReg(const SCOperand* operand) {
  return operand && (operand->kind == SCREG_S_FIX || operand->kind == SCREG_V_FIX);
}

uint32_t EndOf(const SCOperand* operand) {
  return static_cast<uint32_t>(operand->num) + operand->DwordSize();
}

// The scratch set-up, where spills or a debugger may need it.
struct ScratchInit {
  explicit ScratchInit(const SCCFG* cfg) {
    if (!cfg->compiler->OptFlagIsOn(SCFLAG_SPILL) && !cfg->compiler->EnableDebugSupport()) return;
    base = cfg->scratchBase;
    offset = cfg->scratchOffset;
    baseInput = base ? base->GetSrcDef(0) : nullptr;
  }
  bool Has(const SCInst* inst) const { return inst && (inst == base || inst == offset); }

  SCInst* base = nullptr;
  SCInst* offset = nullptr;
  SCInst* baseInput = nullptr;
};

void NoteScratchUse(const SCInst* inst, const ScratchInit& scratch, AllocatedRegisters* result) {
  if (inst == scratch.base) return;
  for (uint32_t i = 0; i < inst->NumSrcs(); ++i) {
    if (!inst->GetSrcOperand(i)->IsScalar()) continue;
    const SCInst* def = inst->GetSrcDef(i);
    if (scratch.Has(def))
      result->programUsesScratch = true;
    else if (def && def == scratch.baseInput)
      result->scratchInputShared = true;
  }
}

// Lane masks are pairs of scalar registers from here on. This comes first, since a phi may read what is
// defined behind it.
void MakeMasksScalar(SCCFG* cfg) {
  for (SCBlock* block : cfg->blocks)
    for (SCInst* inst : block->insts)
      for (uint32_t i = 0; i < inst->NumDsts(); ++i) {
        const SCOperand* dst = inst->GetDstOperand(i);
        if (dst && dst->kind == SCREG_BOOL)
          inst->SetDstRegWithSize(i, SCREG_STEMP, GetNewTempId(cfg->compiler, SCREGS_SCALAR), dst->size);
      }
}

// A move into M0 that can be made again wherever M0 is needed.
bool IsRepeatableM0Move(const SCInst* inst) {
  if (!inst->Is(op::s_mov_b32)) return false;
  const SCOperand* source = inst->GetSrcOperand(0);
  if (source->IsImmed() || source->kind == SCREG_STEMP) return true;
  return source->kind == SCREG_S_FIX && source->Def() && source->Def()->Is(op::sys_input, op::init_opnd);
}

// What the instruction reaches by an index: its result, the registers behind source 1, or source 0.
struct RelativeAccess {
  bool dsts;
  bool furtherSrcs;
  bool firstSrc;
};
RelativeAccess GetRelativeAccess(const SCInst* inst) {
  const bool writes = inst->Is(op::s_movreld_b32, op::s_movreld_b64, op::v_movreld_b32, op::v_movrelsd_b32);
  const bool reads = inst->Is(op::s_movrels_b32, op::s_movrels_b64, op::v_movrelsd_b32, op::v_movrels_b32);
  return {writes || inst->Is(op::s_cbranch_fork), writes, reads};
}

// A trap's handler that doesn't say which registers it uses changes all that it uses.
void CompleteTrapDescriptor(SubrDescriptor* subr) {
  if (subr->usedScalars.Count() == 0) subr->usedScalars.AddAll(subr->clobberedScalars);
  if (subr->usedVectors.Count() == 0) subr->usedVectors.AddAll(subr->clobberedVectors);
}

}  // namespace

void RegisterAllocator::InitAllocator() {
  MakeMasksScalar(cfg);
  for (SCBlock* block : cfg->blocks) block->phaseData = arena->New<BlockRegAllocData>(arena);
  for (FuncRegion* func = cfg->functions.Last(); func; func = func->Prev()) InitFunction(func);

  Vector<SCInst*> m0Definitions(arena);
  const ScratchInit scratch(cfg);
  for (SCBlock* block : cfg->blocks) {
    SetWqmRegion(block);
    for (SCInst* inst : block->insts) {
      if (compiler->OptFlagIsOn(SCFLAG_SPILL)) NoteScratchUse(inst, scratch, result);
      NoteRegisters(inst);
      NoteBoundary(inst);
      for (const SCOperand* dst : inst->Dsts())
        if (dst && dst->kind == SCREG_MTEMP && !IsRepeatableM0Move(inst)) m0Definitions.push_back(inst);
      if (inst->Is(op::undefined)) inst->Set(SCINST_ALLOC_COPY);
      MakeRecord(compiler, inst);
    }
  }
  for (SCInst* inst : m0Definitions) SplitM0Definition(inst);
}

void RegisterAllocator::InitFunction(FuncRegion* func) {
  if (func->isMain && !func->subr) {
    func->subr = cfg->AppendNewSubrDescriptor();
    func->subr->kind = SCSUBR_FUNCTION;
  }
  auto* made = arena->New<RegContext>(arena, func);
  BuildRegionPostOrder(true, func->header, func->exit, &made->blocks[SCREGS_SCALAR]);
  BuildRegionPostOrder(false, func->header, func->exit, &made->blocks[SCREGS_VECTOR]);
  for (SCBlock* block : made->blocks[SCREGS_SCALAR]) RegData(block)->context = made;
  functions.push_back(made);
}

// Physical registers that the code uses already.
void RegisterAllocator::NoteRegisters(const SCInst* inst) {
  RegContext* function = RegData(inst->block)->context;
  for (const SCOperand* dst : inst->Dsts()) {
    if (!IsFixedReg(dst)) continue;
    const RegGroup of = GroupOf(dst->kind);
    if (function) function->fixedCount[of] = std::max(function->fixedCount[of], EndOf(dst));
    if (of == SCREGS_VECTOR) available.vectorBase = std::max(available.vectorBase, EndOf(dst));
    if (!inst->block->IsMainEntry()) fixedWritesOutsideEntry = true;
  }

  // Fixed registers that are only read have numbers among the ranges, too.
  for (const SCInst::src_desc& src : inst->Srcs())
    if (function && IsFixedReg(src.operand)) {
      uint32_t& count = function->fixedCount[GroupOf(src.operand->kind)];
      count = std::max(count, EndOf(src.operand));
    }

  const auto relative = [&](const SCOperand* operand, uint32_t from, uint32_t dwords) {
    if (operand && IsPreAssignedReg(compiler, operand))
      relativeRegs[GroupOf(operand->kind)].AddRun(static_cast<uint32_t>(operand->num) + from, dwords);
  };
  const RelativeAccess access = GetRelativeAccess(inst);
  if (access.dsts)
    for (const SCOperand* dst : inst->Dsts())
      if (dst) relative(dst, 0, dst->DwordSize());
  for (uint32_t i = 0; i < inst->NumSrcs(); ++i)
    if ((i >= 2 && access.furtherSrcs) || (i == 0 && access.firstSrc))
      relative(inst->GetSrcOperand(i), inst->GetSrcSubLoc(i) / 4, inst->GetSrcDwordSize(i));
}

// Calls, traps, what a function gets, and who writes the valid mask.
void RegisterAllocator::NoteBoundary(SCInst* inst) {
  RegContext* function = RegData(inst->block)->context;
  SubrDescriptor* callee = GetSubrDescriptor(inst);
  if (function && inst->Is(op::call)) {
    function->calls.push_back(inst->block);
  } else if (function && callee) {
    function->traps.push_back(inst);
    CompleteTrapDescriptor(callee);
  } else if (inst->Is(op::init_args)) {
    uint32_t vectors = 0;
    for (const SCOperand* dst : inst->Dsts()) {
      if (dst && dst->kind == SCREG_MTEMP) m0Arguments = true;
      if (dst && dst->IsVector()) ++vectors;
    }
    available.vectorBase = std::max(available.vectorBase, vectors);
  }
  if (!compiler->shaderInfo || !compiler->shaderInfo->IsPixelShader()) return;
  for (const SCOperand* dst : inst->Dsts())
    if (dst && dst->kind == SCMEM_VALIDMASK) {
      validMaskWriters.push_back(inst);
      break;
    }
}

// Keeps the value in a scalar register, so that M0 can be loaded with it again, in other lanes, too.
void RegisterAllocator::SplitM0Definition(SCInst* inst) {
  for (uint32_t i = 0; i < inst->NumDsts(); ++i) {
    SCOperand* m0 = inst->GetDstOperand(i);
    if (!m0 || m0->kind != SCREG_MTEMP) continue;
    SCInst* move = MakeSCInst(compiler, op::s_mov_b32);
    move->SetDstOperand(0, m0);
    inst->SetDstRegWithSize(i, SCREG_STEMP, GetNewTempId(compiler, SCREGS_SCALAR), m0->size);
    move->SetSrcOperand(0, inst->GetDstOperand(i));
    inst->block->InsertAfter(inst, move);
    MakeRecord(compiler, move);
  }
  AllocateDstInfo(compiler, inst);
}

// ---- the shape that colouring needs ----

void RegisterAllocator::Preprocess() {
  for (SCBlock* block : cfg->blocks.Reversed()) {
    for (SCInst* inst : block->insts) {
      if (m0Arguments) CarryM0Input(inst);
      InstRegAllocData* record = RegData(inst);
      if (cfg->IsInRootSet(inst)) record->keep = true;
      PrepareBoundary(inst);
      if (inst->NumDsts() == 0 || record->noRange) continue;
      if (inst->IsPhi()) TransformPhi(compiler, inst);
      ReleaseFixedDestinations(inst);
      ConstrainRegisters(inst);
      if (moveHints) PreferSourceOfMove(inst);
      if (inst->Is(op::merge)) RegData(block)->merges.push_back(inst);
    }
    InsertBranchPhi(compiler, block);
  }
  CopyScratchInit();
}

// Keeps what M0 was loaded from alive until M0 is read, as the reader's last source.
void RegisterAllocator::CarryM0Input(SCInst* inst) {
  for (uint32_t i = 0; i < inst->NumSrcs(); ++i) {
    if (inst->GetSrcOperand(i)->kind != SCREG_MTEMP) continue;
    const SCInst* move = inst->GetSrcDef(i);
    inst->CopySrcOperand(inst->Is(op::call) ? i : inst->NumSrcs(), 0, move);
    AllocateLastUse(compiler, inst);
    return;
  }
}

void RegisterAllocator::PrepareBoundary(SCInst* inst) {
  InstRegAllocData* record = RegData(inst);
  if (inst->Is(op::ret)) {
    if (SCInst* address = inst->GetSrcDef(0)) address->Set(SCINST_ALLOC_COPY);
  } else if (inst->Is(op::break_, op::continue_)) {
    // A break takes lanes out of the mask where the mask lies, so that nothing else may lie there.
    if (SCInst* mask = inst->GetSrcDef(1); mask && RegData(mask)) {
      RegData(mask)->fixed = true;
      if (!mask->IsPhi()) mask->Set(SCINST_ALLOC_COPY);
    }
  } else if (inst->Is(op::init_args, op::init_ret_addr)) {
    for (uint32_t i = 0; i < inst->NumDsts(); ++i)
      if (const SCOperand* dst = inst->GetDstOperand(i); dst && GroupOf(dst->kind) != SCREGS_NONE)
        CopyDestination(compiler, inst, i);
    record->fixed = true;
  } else if (inst->Is(op::ret_values)) {
    for (uint32_t i = 0; i < inst->NumSrcs(); ++i) {
      const SCOperand* source = inst->GetSrcOperand(i);
      if (!source->IsImmed() && GroupOf(source->kind) == SCREGS_NONE) continue;
      const SCRegType kind = source->IsImmed() ? SCREG_STEMP : TempKindOf(source->kind);
      inst->SetSrcOperand(i, CopySource(compiler, inst, i, kind, true)->Dst());
    }
    // The return reads them, too, so that nothing is put there in the meantime.
    if (SCInst* ret = inst->block->GetCFInst(); ret && ret->Is(op::ret)) {
      for (const SCInst::src_desc& value : inst->Srcs()) ret->SetSrcOperand(ret->NumSrcs(), value.operand);
      AllocateLastUse(compiler, ret);
    }
    AllocateLastUse(compiler, inst);
    record->fixed = true;
  } else if (inst->Is(op::call)) {
    record->fixed = true;
  } else if (inst->Is(op::div_step_u32)) {
    // The results can't be spilled, so copies last in their place.
    for (uint32_t i : {0u, 1u}) CopyDestination(compiler, inst, i);
    record->fixed = true;
    for (uint32_t i : {0u, 1u})
      if (inst->GetSrcOperand(i)->IsScalar()) ConstrainDstSrcDifferent(compiler, inst, i);
  }
}

// Results that an earlier pass put into physical registers may go anywhere, unless they are reached by an
// index. What the hardware delivers is copied out of its register.
void RegisterAllocator::ReleaseFixedDestinations(SCInst* inst) {
  for (uint32_t i = 0; i < inst->NumDsts(); ++i) {
    SCOperand* dst = inst->GetDstOperand(i);
    if (!dst || !IsPreAssignedReg(compiler, dst)) continue;
    const RegGroup of = GroupOf(dst->kind);
    const auto size = static_cast<uint16_t>(4 * dst->DwordSize());
    if (inst->NumSrcs() == 0) {
      const int32_t reg = dst->num;
      SCInst* copy = CopyDestination(compiler, inst, i);
      inst->SetDstRegWithSize(i, FixedKind(of), reg, size);
      copy->SetDstRegWithSize(0, TempKind(of), GetNewTempId(compiler, of), size);
      RegData(copy)->dsts[0].global = false;
    } else if (relativeRegs[of].Has(static_cast<uint32_t>(dst->num))) {
      RegData(inst)->fixed = true;
    } else {
      inst->SetDstRegWithSize(i, TempKind(of), GetNewTempId(compiler, of), size);
      RegData(inst)->dsts[i].global = false;
    }
  }
}

// ---- what instructions demand of their registers ----

namespace {

// Operations that write their result in several steps, while they still read.
bool WritesBeforeReading(const SCInst* inst, const TargetInfo& target) {
  return target.TwoPassQSAD() && inst->Is(op::v_mqsad_pk_u16_u8, op::v_mqsad_u32_u8, op::v_qsad_pk_u16_u8);
}

bool WritesCarry(const SCInst* inst) {
  return inst->IsVector() && inst->IsAlu() && inst->NumDsts() > 1 && inst->GetDstOperand(1) &&
         inst->GetDstOperand(1)->IsScalar();
}

// Results that memory may leave partly unwritten have to begin as zeros.
bool MayLeaveResultUnwritten(const SCInst* inst) {
  const auto* image = inst->As<SCInstImage>();
  const auto* buffer = inst->As<SCInstMemBuf>();
  return (image && (image->tfe || image->lwe)) || (buffer && buffer->tfe);
}

// The source whose register the result has to overwrite, or -1.
int GetOverwrittenSource(const SCInst* inst) {
  if (inst->Is(op::v_interp_p2_f32)) return 3;
  if (inst->Is(op::v_mac_f16)) return 2;
  if (inst->IsAtomic() && inst->NumDsts() > 1 && !inst->AccessDataShare() && !inst->IsFlatMemoryOp())
    return 1;
  // A result that fills part of its register leaves the rest to the value behind the operation's own sources.
  const uint32_t kept = inst->NumFunctionalInputs();
  return WritesPartOfRegister(inst) && kept < inst->NumSrcs() ? static_cast<int>(kept) : -1;
}

// The source whose register would make the code shorter, or -1.
int GetPreferredSource(const SCInst* inst, const CompilerBase* compiler) {
  const auto isScalar = [&](uint32_t i) { return inst->GetSrcOperand(i)->IsScalar(); };
  const auto isEncoded = [&](uint32_t i) { return OperandIsEncodedImmed(inst->GetSrcOperand(i), compiler); };
  if (inst->Is(op::v_mad_f32) ||
      (inst->Is(op::v_mad_legacy_f32) && compiler->target->OpcodeIsSupported(op::v_mac_legacy_f32)))
    return inst->GetSrcOperand(2)->IsVector() ? 2 : -1;
  if (inst->Is(op::s_mul_i32, op::s_add_i32)) return isScalar(0) && isEncoded(1) ? 0 : -1;
  if (inst->Is(op::s_cmpsel_i32, op::s_cmpsel_u32)) return isScalar(3) && isEncoded(2) ? 3 : -1;
  return -1;
}

// A copy that disappears when both sides share their registers.
bool IsPlainMove(const SCInst* inst) {
  const SCOperand* source = inst->GetSrcOperand(0);
  if (!source || !inst->Dst()) return false;
  const bool same = inst->Dst()->kind == source->kind;
  if (inst->Is(op::s_mov_b32, op::s_mov_b64, op::v_mov_b32, op::v_mov_b64)) return same;
  if (!inst->Is(op::merge) || inst->NumSrcs() != 1) return false;
  return IsFixedReg(source) || (inst->NumDsts() == 1 && same && inst->Dst()->size == inst->GetSrcSize(0) &&
                                inst->GetSrcSubLoc(0) == 0);
}

}  // namespace

void RegisterAllocator::ConstrainRegisters(SCInst* inst) {
  if (inst->Is(op::v_interp_p1_f32) && (compiler->clientState->stageFlags & SCCLIENT_HALF_LDS)) {
    ConstrainDstSrcDifferent(compiler, inst, 1);
  } else if (inst->Is(op::v_readlane_b32)) {
    KeepForOtherLanes(inst);
  } else if (MayLeaveResultUnwritten(inst)) {
    ZeroDstRegister(compiler, inst);
  } else if (WritesBeforeReading(inst, *compiler->target)) {
    ConstrainDstSrcDifferent(compiler, inst, 0);
    ConstrainDstSrcDifferent(compiler, inst, 1);
  } else if (WritesCarry(inst)) {
    for (uint32_t i = 0, count = inst->NumSrcs(); i < count; ++i)
      if (inst->GetSrcOperand(i)->IsScalar()) ConstrainDstSrcDifferent(compiler, inst, i);
  }

  const int overwritten = GetOverwrittenSource(inst);
  if (overwritten >= 0 && RegData(inst)->dsts[0].rule == SCRULE_FREE)
    ConstrainDstSrcSame(compiler, inst, static_cast<uint32_t>(overwritten));
  // Colours are packed over what the export reads, as the one before may still read other registers.
  for (uint32_t i = 1; inst->Is(op::exp) && i < inst->NumDsts(); ++i) RegData(inst)->dsts[i].Prefer(i - 1);
  const int preferred = GetPreferredSource(inst, compiler);
  if (preferred >= 0) RegData(inst)->dsts[0].Prefer(static_cast<uint32_t>(preferred));
}

void RegisterAllocator::PreferSourceOfMove(SCInst* inst) {
  if (IsPlainMove(inst) && TempKindOf(inst->Dst()->kind) == TempKindOf(inst->GetSrcOperand(0)->kind) &&
      RegData(inst)->dsts[0].rule == SCRULE_FREE)
    RegData(inst)->dsts[0].Prefer(0);
}

// A loop that serves some lanes in each iteration reads lanes that have left it already. So what it reads
// stays in one register, for all lanes, until the loop has ended.
void RegisterAllocator::KeepForOtherLanes(SCInst* read) {
  CFRegion* loop = read->block->region;
  while (loop && !loop->IsWhileLoop()) loop = loop->parent;
  const SCInst* def = read->GetSrcDef(0);
  if (!loop || !read->GetSrcOperand(0)->IsVector() || !def) return;
  if (def->block->region->EnclosedIn(loop) && def->block != loop->exit) return;

  const SCBlock* header = loop->header;
  SCBlock* before = header->GetPredecessor(header->GetPredecessor(0) == loop->footer ? 1 : 0);
  SCInst* own = CopySource(compiler, read, 0, SCREG_VTEMP, true);
  read->block->Remove(own);
  before->InsertBeforeCF(own);
  RegData(own)->fixed = true;
  read->SetSrcOperand(0, own->Dst());

  SCInst* behind = CopySource(compiler, read, 0, SCREG_VTEMP, true);
  MoveToStart(behind, loop->exit);
  KeepAlive(behind);
}

// ---- scratch memory ----

// Spill code finds scratch memory by a copy of its base and offset. The copy gets registers when everyone
// else has theirs.
void RegisterAllocator::CopyScratchInit() {
  const ScratchInit scratch(cfg);
  if (!scratch.base || !scratch.offset) return;
  SCBlock* block = scratch.base->block;
  SCInst* last = block->insts.Last();
  while (last && !scratch.Has(last)) last = last->Prev();
  if (!last) return;

  SCInst* copy = MakeSCInst(compiler, op::merge);
  for (SCInst* init : {scratch.base, scratch.offset}) {
    const uint32_t i = copy->NumDsts();
    copy->SetSrcOperand(i, init->Dst());
    copy->SetDstRegWithSize(i, SCREG_STEMP, GetNewTempId(compiler, SCREGS_SCALAR), init->Dst()->size);
    RegData(init)->keep = true;
  }
  block->InsertAfter(last, copy);
  MakeRecord(compiler, copy)->noRange = true;
  RegData(block)->merges.push_back(copy);
  result->scratchSetup = copy;

  for (SCInst* inst = copy->Prev(); inst; inst = inst->Prev()) RegData(inst)->beforeScratchSetup = true;
}

}  // namespace sc
