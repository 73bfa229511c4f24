// Copies that the allocator and others left behind are followed through their registers, as long as nobody
// else comes to the code and the same lanes run: whoever reads a copy may as well read the original, and
// moves that change nothing or that nobody reads go away.
#include "sc/core/compiler.h"
#include "sc/ir/builder.h"
#include "sc/ir/inst_classes.h"
#include "sc/ir/shader_info.h"
#include "sc/lower/latepasses.h"
#include "sc/lower/wave_code.h"
#include "sc/target/target_info.h"

namespace sc {

namespace {

// ---- registers ----

constexpr uint32_t kVectors = 256, kScalars = 104, kM0 = kVectors + kScalars, kRegisters = kM0 + 1;
constexpr uint32_t kNone = kRegisters;

// The register in which an operand has a byte. kNone stands for all that aren't followed.
uint32_t RegnumFromOperand(const SCOperand* operand, uint32_t byte = 0) {
  const SCRegType kind = operand ? operand->kind : SCREG_UNKNOWN;
  if (kind == SCREG_M_FIX || kind == SCREG_MTEMP) return kM0;
  const uint32_t reg = operand ? static_cast<uint32_t>(operand->num) + byte / 4 : 0;
  if (kind == SCREG_V_FIX && reg < kVectors) return reg;
  return kind == SCREG_S_FIX && reg < kScalars ? kVectors + reg : kNone;
}

// What a move copies: a constant, or a register as it was when the clock stood at `sourceTime`.
struct CopiedValue {
  SCOperand* source = nullptr;  // null: unknown
  uint16_t sourceSubLoc = 0;
  uint32_t sourceTime = 0;
};

struct RegTrackElement {
  explicit RegTrackElement(uint32_t run = 0, uint32_t defTime = 0) : run(run), defTime(defTime) {}

  uint32_t run;               // that it speaks of; see Clear
  uint32_t defTime;           // when it was written
  SCInst* defMove = nullptr;  // that wrote it, if a move did
  bool read = false;          // since then
  CopiedValue value;
};

// ---- instructions ----

}  // namespace

bool MakesCode(const SCInst* inst) {
  if (inst->Has(SCINST_NO_CODE)) return false;
  switch (inst->Class()) {
    case SCInstClass::InternalOp0:
    case SCInstClass::InternalOp1:
    case SCInstClass::OperandTable:
      return false;
    case SCInstClass::InternalOpn:
      return inst->Is(op::div_step_u32, op::lane_active, op::lane_id);
    default:
      return true;
  }
}

namespace {

bool IsModified(const SCInstVectorAlu* alu) {
  bool readsParts = false;
  for (uint32_t i = 0; i < alu->NumFunctionalInputs(); ++i)
    readsParts |= alu->GetSrcExtend(i) != SCEXTEND_NONE;
  return readsParts || alu->dstWidth < 4 || alu->absMask || alu->negateMask || alu->clamp ||
         alu->outputModifier != SCOMOD_NONE;
}

// Moves a register's bits as they are.
bool IsMove32(const SCInst* inst) {
  if (inst->Is(op::v_mov_b32)) return !inst->Has(SCINST_WHOLE_QUAD) && !IsModified(inst->AsSCInstVectorAlu());
  return inst->Is(op::s_mov_b32);
}

}  // namespace

bool HidesRegisters(const SCInst* inst) {
  return inst->IsKill() || inst->Is(op::call, op::hcall, op::s_trap, op::read_array, op::write_array) ||
         inst->Is(op::s_movreld_b32, op::s_movreld_b64, op::s_movrels_b32, op::s_movrels_b64,
                  op::v_movreld_b32, op::v_movrels_b32, op::v_movrelsd_b32, op::s_set_gpr_idx_on);
}

bool ReadsItsResult(const SCInst* inst) {
  const SCInstVectorAlu* alu = inst->AsSCInstVectorAlu();
  if (alu && alu->dstWidth < 4) return true;
  const auto* image = inst->As<SCInstImage>();
  const auto* buffer = inst->As<SCInstMemBuf>();
  if ((image && (image->tfe || image->lwe || image->d16)) || (buffer && buffer->tfe)) return true;
  if (inst->IsAtomic() && inst->NumDsts() > 1) return true;
  return inst->Is(op::v_writelane_b32, op::v_read_other_b32, op::v_interp_p2_f32, op::v_interp_p2_f16,
                  op::v_mac_f16, op::v_mac_f32, op::v_mac_legacy_f32, op::s_cmov_b32, op::s_cmov_b64);
}

namespace {

// Reads lanes that may not run: a copy doesn't have their values.
bool ReadsOtherLanes(const SCInst* inst) {
  return inst->Is(op::v_readlane_b32, op::v_read_other_b32, op::v_receivelane_b32, op::ds_swizzle_b32);
}

// Most machine instructions read all sources before they write their result.
bool MayOverwriteSource(const SCInst* inst, const SCOperand* source) {
  return inst->IsAlu() && !inst->IsInternal() && !inst->IsInterp() && inst->Dst()->DwordSize() == 1 &&
         (source->IsVector() || inst->NumDsts() == 1);
}

class RegisterTracking {
 public:
  explicit RegisterTracking(SCCFG* cfg) : cfg_(cfg), labels_(*CountLabels(cfg)) {}

  void TransformForRegisterTracking() {
    for (SCBlock* block : cfg_->blocks) {
      if (!GoesOnFromPrevious(block)) Clear();
      for (SCInst* inst : block->insts) {
        if (!MakesCode(inst)) continue;
        ++clock_;
        if (IsMove32(inst) && RegnumFromOperand(inst->Dst()) != kNone && !cfg_->IsInRootSet(inst))
          ProcessMove32(inst);
        else
          Process(inst);
      }
    }
  }

 private:
  // ---- what registers hold ----

  RegTrackElement& At(uint32_t reg) {
    RegTrackElement& element = elements_[reg];
    if (element.run != RunOf(reg)) element = RegTrackElement(RunOf(reg));
    return element;
  }
  uint32_t RunOf(uint32_t reg) const { return reg < kVectors ? vectorRun_ : run_; }
  void Clear() { ++run_, ++vectorRun_; }

  // Calls visit(register) for those of an operand.
  template <class Visit>
  static void VisitRegisters(const SCOperand* operand, uint32_t subLoc, uint32_t dwords, Visit&& visit) {
    for (uint32_t k = 0; k < dwords; ++k)
      if (const uint32_t reg = RegnumFromOperand(operand, subLoc + 4 * k); reg != kNone) visit(reg);
  }

  void MarkRead(const SCInst* inst, uint32_t i) {
    VisitRegisters(inst->GetSrcOperand(i), inst->GetSrcSubLoc(i), inst->GetSrcDwordSize(i),
                   [&](uint32_t reg) { At(reg).read = true; });
  }

  // Nobody else comes here, and no branch leads elsewhere from the block before.
  bool GoesOnFromPrevious(const SCBlock* block) const {
    const SCBlock* previous = block->Prev();
    if (!previous || previous->GetCFInst() || labels_[block->id] != 0 || block->IsFuncEntry()) return false;
    return !(cfg_->compiler->shaderInfo->IsPixelShader() && block->IsMainExit());  // where killed lanes go
  }

  // The value that a register copies, as long as that can still be had.
  CopiedValue FindCopied(uint32_t reg) {
    const CopiedValue value = reg != kNone ? At(reg).value : CopiedValue();
    if (!value.source || value.source->IsImmed()) return value;
    const uint32_t original = RegnumFromOperand(value.source, value.sourceSubLoc);
    return At(original).defTime == value.sourceTime ? value : CopiedValue();
  }

  // ---- moves ----

  void ProcessMove32(SCInst* move) {
    const uint32_t to = RegnumFromOperand(move->Dst());
    uint32_t from = RegnumFromOperand(move->GetSrcOperand(0), move->GetSrcSubLoc(0));
    if (const CopiedValue copied = FindCopied(from); copied.source) {
      move->SetSrcOperandSublocSize(0, copied.source, copied.sourceSubLoc, 4);
      from = RegnumFromOperand(copied.source, copied.sourceSubLoc);
    }
    CopiedValue value;
    if (from != kNone)
      value = {move->GetSrcOperand(0), move->GetSrcSubLoc(0), At(from).defTime};
    else if (move->SrcIsImmed(0))
      value = {move->GetSrcOperand(0), 0, 0};
    if (to == from || (value.source && IsSame(value, FindCopied(to)))) return move->RemoveAndDelete();

    if (from != kNone) At(from).read = true;
    SetRegDef(to, move, value);
    if (to >= kVectors && to != kM0 && to % 2 == 1 && value.source && value.source->IsImmed())
      JoinWithPrevious(to);
  }

  // Two constants in a pair of scalar registers take one move, if another pair has them, too, or if they are
  // one constant.
  void JoinWithPrevious(uint32_t high) {
    const uint32_t low = high - 1;
    SCInst *first = At(low).defMove, *second = At(high).defMove;
    if (!first || At(low).read || first->block != second->block || !HasConstant(low)) return;
    const uint64_t bits = uint64_t{ConstantIn(high)} << 32 | ConstantIn(low);
    SCBuilder b(cfg_->compiler);
    b.Before(second);
    SCInst* both = nullptr;
    if (cfg_->compiler->target->CanEncodeImmediate64(bits)) {
      both = b.run(op::s_mov_b64, bits);
    } else if (const uint32_t pair = FindPairOf(low); pair != kNone) {
      At(pair).read = At(pair + 1).read = true;
      both = b.run(op::s_mov_b64, cfg_->compiler->irArena.New<SCOperand>(
                                      SCREG_S_FIX, static_cast<int32_t>(pair - kVectors), uint16_t{8}));
    } else {
      return;
    }
    both->SetDstRegWithSize(0, SCREG_S_FIX, static_cast<int32_t>(low - kVectors), 8);
    for (SCInst* move : {first, second}) move->RemoveAndDelete();
    At(low).defMove = At(high).defMove = nullptr;
  }

  bool HasConstant(uint32_t reg) {
    const SCOperand* source = At(reg).value.source;
    return source && source->IsImmed();
  }
  uint32_t ConstantIn(uint32_t reg) { return static_cast<uint32_t>(At(reg).value.source->Immed()); }

  // Another pair that holds the same constants.
  uint32_t FindPairOf(uint32_t low) {
    for (uint32_t pair = kVectors; pair < kM0; pair += 2)
      if (pair != low && HasConstant(pair) && HasConstant(pair + 1) && ConstantIn(pair) == ConstantIn(low) &&
          ConstantIn(pair + 1) == ConstantIn(low + 1))
        return pair;
    return kNone;
  }

  void SetRegDef(uint32_t reg, SCInst* move, const CopiedValue& value) {
    Overwrite(reg);
    At(reg).defMove = move;
    At(reg).value = value;
  }

  static bool IsSame(const CopiedValue& a, const CopiedValue& b) {
    if (!b.source) return false;
    if (a.source->IsImmed() || b.source->IsImmed())
      return a.source->IsImmed() && b.source->IsImmed() &&
             static_cast<uint32_t>(a.source->Immed()) == static_cast<uint32_t>(b.source->Immed());
    return RegnumFromOperand(a.source, a.sourceSubLoc) == RegnumFromOperand(b.source, b.sourceSubLoc);
  }

  // Nobody has read what a move put there.
  void DeleteUnusedReg(uint32_t reg) {
    if (SCInst* move = At(reg).defMove; move && !At(reg).read) move->RemoveAndDelete();
  }

  void Overwrite(uint32_t reg) {
    DeleteUnusedReg(reg);
    elements_[reg] = RegTrackElement(RunOf(reg), clock_);
  }

  // ---- other instructions ----

  void Process(SCInst* inst) {
    if (HidesRegisters(inst)) return Clear();
    for (uint32_t i = 0; i < inst->NumSrcs(); ++i) {
      ReadOriginal(inst, i);
      MarkRead(inst, i);
    }
    if (WritesExec(inst)) ++vectorRun_;
    // A branch that leads far away writes the registers for the distance only when it jumps.
    const bool keepsSome = ReadsItsResult(inst) || inst->IsCF();
    for (const SCOperand* dst : inst->Dsts())
      VisitRegisters(dst, 0, dst ? dst->DwordSize() : 0, [&](uint32_t reg) {
        if (keepsSome) At(reg).read = true;
        Overwrite(reg);
      });
    AttemptToReplaceMadWithMac(inst);
    if (inst->IsEndPgm() && cfg_->compiler->shaderInfo->IsComputeShader() &&
        !cfg_->compiler->EnableDebugSupport())
      for (uint32_t reg = 0; reg < kRegisters; ++reg) DeleteUnusedReg(reg);
  }

  void ReadOriginal(SCInst* inst, uint32_t i) {
    const SCOperand* source = inst->GetSrcOperand(i);
    if (i >= inst->NumFunctionalInputs() || inst->GetSrcDwordSize(i) != 1 || inst->IsCF()) return;
    if (ReadsItsResult(inst) || ReadsOtherLanes(inst) || ReadsFurtherScalars(inst, i)) return;
    const CopiedValue copied = FindCopied(RegnumFromOperand(source, inst->GetSrcSubLoc(i)));
    if (!copied.source || copied.source->kind != source->kind) return;
    const uint32_t original = RegnumFromOperand(copied.source, copied.sourceSubLoc);
    if (Writes(inst, original) && !MayOverwriteSource(inst, source)) return;
    const auto subLoc = static_cast<uint16_t>(copied.sourceSubLoc + inst->GetSrcSubLoc(i) % 4);
    inst->SetSrcOperandSublocSize(i, copied.source, subLoc, inst->GetSrcSize(i));
  }

  // A vector instruction has room for one scalar register, though several sources may read it.
  static bool ReadsFurtherScalars(const SCInst* inst, uint32_t i) {
    if (!inst->IsVector() || !inst->GetSrcOperand(i)->IsScalar()) return false;
    for (uint32_t k = 0; k < inst->NumFunctionalInputs(); ++k)
      if (k != i && inst->GetSrcOperand(k) && inst->GetSrcOperand(k)->IsScalar()) return true;
    return false;
  }

  static bool Writes(const SCInst* inst, uint32_t reg) {
    bool writes = false;
    for (const SCOperand* dst : inst->Dsts())
      VisitRegisters(dst, 0, dst ? dst->DwordSize() : 0, [&](uint32_t written) { writes |= written == reg; });
    return writes;
  }

  // The short form adds to what its result's register holds.
  void AttemptToReplaceMadWithMac(SCInst* inst) {
    static constexpr SCOpcode kPairs[][2] = {{op::v_mad_f32, op::v_mac_f32},
                                             {op::v_mad_legacy_f32, op::v_mac_legacy_f32},
                                             {op::v_mad_f16, op::v_mac_f16}};
    for (const auto& [mad, mac] : kPairs) {
      if (!inst->Is(mad) || !cfg_->compiler->target->OpcodeIsSupported(mac)) continue;
      const SCInstVectorAlu* alu = inst->AsSCInstVectorAlu();
      if (IsModified(alu) || !inst->Dst()->IsVector()) return;
      if (RegnumFromOperand(inst->GetSrcOperand(2), inst->GetSrcSubLoc(2)) != RegnumFromOperand(inst->Dst()))
        return;
      if (!inst->GetSrcOperand(1)->IsVector()) {
        if (!inst->GetSrcOperand(0)->IsVector()) return;
        const SCInst::src_desc factor = inst->Srcs()[0];
        inst->CopySrcOperand(0, 1, inst);
        inst->SetSrcOperandSublocSize(1, factor.operand, factor.subLoc, factor.size);
      }
      return inst->SetOpcode(mac);
    }
  }

  SCCFG* const cfg_;
  const Vector<uint32_t>& labels_;
  RegTrackElement elements_[kRegisters + 1];  // with one for kNone
  uint32_t run_ = 1;
  uint32_t vectorRun_ = 1;  // begins anew with other lanes, too
  uint32_t clock_ = 0;
};

}  // namespace

void TransformForRegisterTracking(SCCFG* cfg) {
  cfg->compiler->passArena.New<RegisterTracking>(cfg)->TransformForRegisterTracking();
}

}  // namespace sc
