// Instructions that only some of the active lanes may run, or more than those.

#include "sc/lower/valid_mask.h"

#include "sc/core/compiler.h"
#include "sc/ir/shader_info.h"
#include "sc/lower/wave_code.h"

namespace sc {
namespace {

// ---- single instructions for some lanes ----

// Runs an instruction with those of the active lanes that a mask names.
void RestrictTo(const SCSource& mask, SCInst* inst, SCOperand* execInput) {
  SCBuilder b(inst->block->cfg->compiler);
  SCInst* save = b.Before(inst).mask(op::s_and_saveexec_b64, mask, execInput);
  SetActiveLanes(save);
  CreateExecRestore(b.After(inst), save);
}

// A store that would leave its buffer says in its last source which lanes stay inside.
bool HasBoundsMask(const SCInst* inst) {
  return inst->IsStore() && inst->As<SCInstMemBuf>() &&
         inst->GetSrcOperand(inst->NumSrcs() - 1)->kind == SCREG_BOOL;
}

void RestrictStore(SCInst* store, SCOperand* execInput) {
  const uint32_t last = store->NumSrcs() - 1;
  RestrictTo(SCSource(store, last), store, execInput);
  store->RemoveSrcOperand(last);
}

// Vertices are emitted, and primitives cut, for some lanes.
void RestrictMessage(SCInst* inst, SCOperand* execInput) {
  constexpr uint32_t kGeometry = 2, kCut = 4, kMask = 2;
  const auto* message = inst->Is(op::s_sendmsg) ? inst->As<SCInstScalarOppMisc>() : nullptr;
  if (!message || (message->message != kGeometry && message->message != kCut) || inst->NumSrcs() <= kMask)
    return;
  const bool forAll = inst->SrcIsImmed(kMask) && ~inst->GetSrcImmed(kMask) == 0;
  if (!forAll) RestrictTo(SCSource(inst, kMask), inst, execInput);
  inst->RemoveSrcOperand(kMask);
}

// ---- blocks for whole quads ----

void CreateExecWQM(SCBuilder& b, SCOperand* execInput) { SetActiveLanes(b.run(op::s_wqm_b64, execInput)); }

// Of a function only the lanes that entered it: nobody knows what the others need, which wait elsewhere.
void RunWholeQuads(SCBlock* block, SCOperand* execInput, SCOperand* entered) {
  if (!block->GetFirstAfterPhis()) return;
  SCBuilder b(block->cfg->compiler);
  SCInst* save = CreateExecSave(b.AfterPhis(block), execInput);
  CreateExecWQM(b, execInput);
  if (entered) SetActiveLanes(b.run(op::s_and_b64, execInput, entered));
  CreateExecRestore(b.BeforeCF(block), save);
}

// ---- pixels ----

bool IsValidMask(const SCOperand* operand) { return operand && operand->kind == SCMEM_VALIDMASK; }

// Which source is the mask of valid pixels, or -1.
int FindValidMask(const SCInst* inst) {
  for (uint32_t i = 0; i < inst->NumSrcs(); ++i)
    if (IsValidMask(inst->GetSrcOperand(i))) return static_cast<int>(i);
  return -1;
}

// The mask of living pixels behind an instruction of the block, or at its start.
SCOperand* FindValidMaskAt(const SCBlock* block, const SCInst* last) {
  for (;;) {
    for (; last; last = last->Prev())
      for (SCOperand* dst : last->Dsts())
        if (IsValidMask(dst)) return dst;
    block = block->dom.parent;
    if (!block) return nullptr;
    last = block->insts.Last();
  }
}

// All pixels that are left come by together.
bool AllComeBy(const SCBlock* block) {
  return block->GetRegionBehind()->LoopDepth() == 0 && block->DominatesSlow(block->cfg->GetMainExit());
}

// Whether the lanes of a mask are active in the block, or have no pixel any more. Looks only a few operations
// back.
bool IsConfinedTo(const SCBlock* block, const SCOperand* mask, int depth = 4) {
  if (mask->kind == SCREG_EXEC) return true;
  const SCInst* def = depth > 0 && mask->IsScalar() && mask->size == 8 ? mask->Def() : nullptr;
  if (!def) return false;
  if (def->IsVector() && def->IsCmp()) return def->block == block || AllComeBy(block);
  const auto isConfined = [&](uint32_t i) { return IsConfinedTo(block, def->GetSrcOperand(i), depth - 1); };
  return (def->Is(op::s_and_b64) && (isConfined(0) || isConfined(1))) ||
         (def->Is(op::s_or_b64) && isConfined(0) && isConfined(1));
}

class PixelMasks {
 public:
  PixelMasks(SCCFG* cfg, const SCShaderInfo& info)
      : cfg_(cfg),
        b_(cfg->compiler),
        execInput_(GetActiveExec(cfg->GetMainEntry()->region->AsFuncRegion())),
        runsWholeQuads_(info.runsWholeQuads) {}

  PixelLanes Run() {
    for (const SCBlock* block : cfg_->blocks)
      for (const SCInst* inst : block->insts) {
        lanes_.mayBeKilled |= inst->IsKill();
        if (!runsWholeQuads_ || !RunsForPixelsOnly(inst) || FindValidMask(inst) < 0) continue;
        lanes_.missStores = true;
        lanes_.missAtomics |= inst->IsAtomic();
      }
    const bool restricts = lanes_.mayBeKilled || runsWholeQuads_;
    if (SCInst* input = FindInput()) ReplaceInput(input, restricts);
    for (SCBlock* block : cfg_->blocks) restricts ? HandleValidPixelMode(block) : Forget(block);
    if (lanes_.covered) LeaveOutHelperLanes();
    return lanes_;
  }

 private:
  SCInst* FindInput() const {
    for (SCInst* inst : cfg_->GetMainEntry()->insts)
      if (inst->Is(op::init_opnd) && IsValidMask(inst->Dst())) return inst;
    return nullptr;
  }

  // At first all active lanes have pixels.
  void ReplaceInput(SCInst* input, bool restricts) {
    const bool hasHelperLanes = runsWholeQuads_ && LoopsNeedHelperLanes(input);
    b_.After(execInput_->Def());
    if (hasHelperLanes) lanes_.covered = CreateExecSave(b_, execInput_)->Dst();
    if (restricts && !hasHelperLanes) b_.into(input->Dst(), op::s_mov_b64, execInput_);
    if (runsWholeQuads_) CreateExecWQM(b_, execInput_);
    if (hasHelperLanes) b_.into(input->Dst(), op::s_mov_b64, execInput_);
    input->RemoveAndDelete();
  }

  // Loops end when they have only killed pixels left. Pixels may still need what the helper lanes of their
  // quads compute, so helper lanes must not count as killed. Functions don't know the second mask that this
  // takes.
  bool LoopsNeedHelperLanes(const SCInst* input) const {
    bool wait = false;
    for (const SCBlock* block : cfg_->blocks) {
      if (!block->GetOwningFunc()->isMain)
        for (const SCInst* inst : block->insts)
          if (RunsForPixelsOnly(inst) && FindValidMask(inst) >= 0) return false;
      if (!block->IsLoopFooter()) continue;
      const SCOperand* left = FindPixelsLeft(lanes_, block, block->insts.Last());
      wait |= left && left != input->Dst();
    }
    return wait;
  }

  void LeaveOutHelperLanes() {
    SCOperand* pixels = nullptr;
    for (SCInst* inst : cfg_->GetMainExit()->insts) {
      const int source = inst->IsExport() ? FindValidMask(inst) : -1;
      if (source < 0) continue;
      if (!pixels) {
        const SCSource left(inst, static_cast<uint32_t>(source));
        SCInst* both = b_.Before(inst).run(op::s_and_b64, left, lanes_.covered);
        both->SetDstRegWithSize(0, SCMEM_VALIDMASK, 0, 8);
        pixels = both->Dst();
      }
      inst->SetSrcOperand(static_cast<uint32_t>(source), pixels);
    }
  }

  // All lanes that run have pixels.
  static void Forget(SCBlock* block) {
    for (SCInst* inst : block->insts) {
      const int mask = FindValidMask(inst);
      if (mask < 0) continue;
      inst->IsPhi() ? inst->RemoveAndDelete() : inst->RemoveSrcOperand(static_cast<uint32_t>(mask));
    }
  }

  void HandleValidPixelMode(SCBlock* block) {
    SCOperand* applied = nullptr;  // the mask with which the code runs; null: none
    SCInst* save = nullptr;
    const auto end = [&](SCBuilder& b) {
      if (applied) CreateExecRestore(b, save);
      applied = nullptr;
    };
    for (SCInst* inst = block->GetFirstAfterPhis(); inst; inst = inst->Next()) {
      const int source = RunsForPixelsOnly(inst) ? FindValidMask(inst) : -1;
      if (source < 0) {
        if (applied && (ReadsExec(inst) || inst->IsCF())) end(b_.Before(inst));
        if (!inst->IsKill()) continue;
        ConfineKill(inst);
        const bool isLast = !inst->Next() && block->GetSuccessor(0) == cfg_->GetMainExit();
        if (!isLast) StopKilledPixels(inst, inst->Dst(), execInput_);
        continue;
      }
      SCOperand* mask = inst->GetSrcOperand(static_cast<uint32_t>(source));
      inst->RemoveSrcOperand(static_cast<uint32_t>(source));
      if (mask == applied) continue;
      end(b_.Before(inst));
      save = CreateExecSave(b_.Before(inst), execInput_);
      SetActiveLanes(b_.run(op::s_and_b64, execInput_, mask));
      if (lanes_.covered) SetActiveLanes(b_.run(op::s_and_b64, execInput_, lanes_.covered));
      applied = mask;
    }
    end(b_.AtEnd(block));
  }

  static bool RunsForPixelsOnly(const SCInst* inst) {
    return (inst->IsVector() && (inst->IsStore() || inst->IsAtomic())) || inst->Has(SCINST_BALLOT) ||
           inst->Is(op::v_mbcnt_hi_u32_b32, op::v_mbcnt_lo_u32_b32);
  }

  // `killnz` kills the lanes that its mask names, `killz` the active ones that it doesn't name. Becomes the
  // former, with a mask that names only active lanes.
  void ConfineKill(SCInst* kill) {
    const bool keepsNamed = kill->Is(op::killz);
    const bool isNone = kill->SrcIsImmed(0) && kill->GetSrcImmed(0) == 0;
    const bool isAll = kill->SrcIsImmed(0) && ~kill->GetSrcImmed(0) == 0;
    kill->SetOpcode(op::killnz);
    if (keepsNamed ? isNone : isAll)
      kill->SetSrcOperand(0, execInput_);
    else if (keepsNamed)
      kill->SetSrcOperand(0, b_.Before(kill).mask(op::s_andn2_b64, execInput_, SCSource(kill, 0))->Dst());
    else if (!isNone && !IsConfinedTo(kill->block, kill->GetSrcOperand(0)))
      kill->SetSrcOperand(0, b_.Before(kill).mask(op::s_and_b64, execInput_, SCSource(kill, 0))->Dst());
  }

  SCCFG* cfg_;
  SCBuilder b_;
  SCOperand* execInput_;
  const bool runsWholeQuads_;
  PixelLanes lanes_;
};

}  // namespace

SCOperand* FindPixelsLeft(const PixelLanes& lanes, const SCBlock* block, const SCInst* last) {
  // Functions hand on a mask even if nothing is killed.
  SCOperand* pixels = lanes.mayBeKilled ? FindValidMaskAt(block, last) : nullptr;
  return pixels && pixels->Def()->Is(op::s_mov_b64) ? nullptr : pixels;
}

SCOperand* FindCoveredPixelsLeft(const PixelLanes& lanes, SCBlock* block) {
  SCOperand* pixels = FindValidMaskAt(block, block->insts.Last());
  if (!pixels || !lanes.covered) return pixels;
  return SCBuilder(block->cfg->compiler).AtEnd(block).mask(op::s_and_b64, pixels, lanes.covered)->Dst();
}

void StopKilledPixels(SCInst* after, SCOperand* pixels, SCOperand* execInput) {
  CompilerBase* compiler = after->block->cfg->compiler;
  if (AllComeBy(after->block) && !compiler->shaderInfo->runsWholeQuads)
    SetActiveLanes(SCBuilder(compiler).After(after).run(op::s_and_b64, execInput, pixels));
}

PixelLanes RestrictLanes(SCCFG* cfg) {
  const SCShaderInfo* info = cfg->compiler->shaderInfo;
  const PixelLanes lanes = info && info->IsPixelShader() ? PixelMasks(cfg, *info).Run() : PixelLanes{};
  const bool isGeometry = info && info->IsGeomShader();

  SCOperand *execInput = nullptr, *entered = nullptr;
  for (SCBlock* block : cfg->blocks) {
    if (block->IsFuncEntry()) {
      execInput = GetActiveExec(block->region->AsFuncRegion());
      entered = nullptr;
    }
    if (block->wholeQuad) {
      if (!entered && !block->GetOwningFunc()->isMain)
        entered = CreateExecSave(SCBuilder(cfg->compiler).After(execInput->Def()), execInput)->Dst();
      RunWholeQuads(block, execInput, entered);
    }
    for (SCInst* inst : block->insts) {
      if (isGeometry) RestrictMessage(inst, execInput);
      if (HasBoundsMask(inst)) RestrictStore(inst, execInput);
    }
  }
  return lanes;
}

}  // namespace sc
