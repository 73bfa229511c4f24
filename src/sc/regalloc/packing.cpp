// Values of one or two bytes move into the free bytes of others, block by block.
#include "sc/regalloc/packing.h"

#include <algorithm>

#include "sc/ir/builder.h"
#include "sc/ir/lanes.h"
#include "sc/target/target_info.h"

namespace sc {

namespace {

// ---- what is known about values and instructions ----

// Hangs on a value's operand.
struct OpndRegPackingData : SCOpndPhaseData {
  SCOperand* continuation = nullptr;  // has taken over the register, with this value in it
  uint32_t lastUse = 0;
  uint32_t execWrites = 0;  // in the block, before the definition
  uint8_t bytes = 0;        // of the register that are in use
  uint8_t place = 0;        // of the value in its register, in bytes
  uint8_t width = 4;
  bool isLocal = true;  // read in its own block alone, by the lanes that wrote it

  bool IsSmall() const { return isLocal && (bytes == 1 || bytes == 3); }
};

struct InstRegPackingData : SCInstPhaseData {
  uint32_t position = 0;  // in the block
  bool packable = false;  // can read and write parts of registers
};

OpndRegPackingData* ValueOf(const SCOperand* operand) {
  return operand && !operand->IsConstant() ? operand->Data<OpndRegPackingData>() : nullptr;
}

// Whether there is an encoding of the operation that chooses parts of registers, if it reads no others.
bool HasPartsEncoding(const SCInstVectorAlu* alu, const TargetInfo& target) {
  const bool isShort = alu->Class() == SCInstClass::VectorOp1 || alu->Class() == SCInstClass::VectorOp2;
  return isShort && target.HasHwOpcode(alu->Opcode()) && !alu->ModifiersForceVop3() &&
         !alu->NonVccBoolsForceVop3() && !alu->NonVRegsForceVop3(target) && alu->dstWidth == 4 &&
         alu->outputModifier == SCOMOD_NONE && alu->NumSrcs() == alu->NumFunctionalInputs() &&
         !alu->Is(op::v_readfirstlane_b32, op::v_movreld_b32, op::v_movrels_b32, op::v_movrelsd_b32);
}

bool ReadsSmallVregsOnly(const SCInst* inst) {
  return std::all_of(inst->Srcs().begin(), inst->Srcs().end(), [](const SCInst::src_desc& src) {
    return src.operand && src.operand->IsVector() && src.size <= 4;
  });
}

// ---- operations that choose bytes by themselves ----

// Each byte of the selector says where a byte of the result comes from: 0 to 3 source 1, 4 to 7 source 0,
// 8 to 11 a sign, above a constant. Null when it isn't known.
const SCOperand* GetSelector(const SCInst* perm) {
  const SCOperand* selector = perm->GetSrcOperand(2);
  const SCInst* move = selector ? selector->Def() : nullptr;
  if (move && move->Is(op::s_mov_b32)) selector = move->GetSrcOperand(0);
  return selector && selector->IsImmed() ? selector : nullptr;
}

uint8_t BytesPermuted(const SCInst* perm, uint32_t i) {
  const SCOperand* selector = GetSelector(perm);
  if (!selector) return 15;
  uint8_t bytes = 0;
  for (uint32_t k = 0; k < 4; ++k) {
    const auto from = static_cast<uint32_t>(selector->Immed() >> 8 * k & 0xff);
    if (from >= 8 && from < 12) return 15;
    if (from / 4 == 1 - i) bytes = static_cast<uint8_t>(bytes | 1u << from % 4);
  }
  return bytes;
}

// The bytes of a value's register that an instruction reads.
uint8_t BytesRead(const SCInst* inst, uint32_t i) {
  uint32_t width = std::min<uint32_t>(inst->GetSrcSize(i), 4);
  if (inst->Is(op::v_perm_b32) && i < 2 && width == 4) return BytesPermuted(inst, i);
  uint32_t needed = i < inst->NumFunctionalInputs() ? inst->GetInputWidth(i) : 0;  // 0: unknown
  if (inst->Is(op::v_cmp_class_f16, op::v_cmpx_class_f16) && i == 1) needed = 2;   // ten bits
  if (needed != 0) width = std::min(width, needed);
  return static_cast<uint8_t>(((1u << width) - 1) << inst->GetSrcSubLoc(i) % 4 & 15);
}

// ---- the pass ----

class RegPacking {
 public:
  explicit RegPacking(SCCFG* cfg)
      : cfg_(cfg),
        compiler_(cfg->compiler),
        arena_(&compiler_->passArena),
        target_(*compiler_->target),
        lowerOnlyList_(arena_),
        anywhereList_(arena_) {}

  bool PackRegisters() {
    for (SCBlock* block : cfg_->blocks) {
      ImmediatesCSE(block);
      InitRegPacking(block);
    }
    for (SCBlock* block : cfg_->blocks) DetectGlobalRegs(block);
    for (SCBlock* block : cfg_->blocks) PackSomeRegisters(block);
    for (SCBlock* block : cfg_->blocks)
      for (SCInst* inst : block->insts) {
        inst->phaseData = nullptr;
        for (SCOperand* dst : inst->Dsts())
          if (dst) dst->phaseData = nullptr;
      }
    return changed_;
  }

 private:
  // ---- immediates ----

  // An instruction that reads a constant can't write a part of a register. Where several near each other read
  // the same one, a register has it.
  void ImmediatesCSE(SCBlock* block) {
    struct Reader {
      SCInst* inst;
      uint32_t immed;
      uint32_t position;
    };
    constexpr uint32_t kNear = 16;
    Vector<Reader> readers(arena_);
    uint32_t position = 0;
    for (SCInst* inst : block->insts) {
      const SCInstVectorAlu* alu = inst->AsSCInstVectorAlu();
      if (alu && alu->SrcIsImmed(0) && alu->Dst() && alu->Dst()->size < 4 && HasPartsEncoding(alu, target_))
        readers.push_back({inst, static_cast<uint32_t>(alu->GetSrcImmed(0)), position});
      ++position;
    }
    VectorSort(readers.begin(), readers.size(), [](const Reader& a, const Reader& b) {
      return std::make_pair(a.immed, a.position) < std::make_pair(b.immed, b.position) ? -1 : 1;
    });
    const Reader* leader = nullptr;
    SCInst* move = nullptr;
    for (const Reader& reader : readers) {
      if (!leader || reader.immed != leader->immed || reader.position - leader->position >= kNear) {
        leader = &reader;
        move = nullptr;
        continue;
      }
      if (!move) {
        move = SCBuilder(compiler_).Before(leader->inst).vop(op::v_mov_b32, reader.immed);
        ReadAs(leader->inst, 0, move->Dst(), 0, leader->inst->GetSrcSize(0));
      }
      ReadAs(reader.inst, 0, move->Dst(), 0, reader.inst->GetSrcSize(0));
      changed_ = true;
    }
  }

  static void ReadAs(SCInst* inst, uint32_t i, SCOperand* operand, uint32_t subLoc, uint32_t size) {
    inst->SetSrcOperandSublocSize(i, operand, static_cast<uint16_t>(subLoc), static_cast<uint16_t>(size));
  }

  // ---- which values are small ----

  void InitRegPacking(SCBlock* block) {
    uint32_t position = 0, execWrites = 0;
    for (SCInst* inst : block->insts) {
      inst->phaseData = nullptr;
      const SCInstVectorAlu* alu = inst->AsSCInstVectorAlu();
      const bool isCandidate = alu && !alu->IsInterp() && !alu->Has(SCINST_WHOLE_QUAD) && alu->Dst() &&
                               alu->Dst()->kind == SCREG_VTEMP && alu->Dst()->size <= 4;
      if (isCandidate) {
        auto* record = arena_->New<InstRegPackingData>();
        record->position = position;
        record->packable = HasPartsEncoding(alu, target_) && ReadsSmallVregsOnly(alu);
        inst->phaseData = record;
        auto* value = arena_->New<OpndRegPackingData>();
        value->execWrites = execWrites;
        value->isLocal = alu->dstWidth == 4;
        alu->Dst()->phaseData = value;
      }
      execWrites += WritesExec(inst);
      ++position;
    }
  }

  void DetectGlobalRegs(SCBlock* block) {
    uint32_t position = 0, execWrites = 0;
    for (SCInst* inst : block->insts) {
      for (uint32_t i = 0; i < inst->NumSrcs(); ++i) {
        OpndRegPackingData* value = ValueOf(inst->GetSrcOperand(i));
        if (!value) continue;
        if (inst->GetSrcDef(i)->block != block || value->execWrites != execWrites || inst->IsInternal())
          value->isLocal = false;
        value->lastUse = position;
        value->bytes |= BytesRead(inst, i);
      }
      execWrites += WritesExec(inst);
      ++position;
    }
  }

  // ---- registers that have room ----

  void PackSomeRegisters(SCBlock* block) {
    for (SCInst* inst = block->insts.First(); inst; inst = inst->Next()) {
      inst = RedirectInputs(inst);
      const auto* record = inst->Data<InstRegPackingData>();
      if (!record || !ValueOf(inst->Dst())->IsSmall()) continue;
      for (Vector<SCOperand*>* homes : {&lowerOnlyList_, &anywhereList_})
        PruneCandidateLists(homes, record->position);
      if (!record->packable)
        AddHome(&lowerOnlyList_, inst->Dst());
      else if (!SelectHome(&lowerOnlyList_, inst) && !SelectHome(&anywhereList_, inst))
        AddHome(&anywhereList_, inst->Dst());
    }
    lastExtract_ = nullptr;
    lowerOnlyList_.clear();
    anywhereList_.clear();
  }

  static void AddHome(Vector<SCOperand*>* homes, SCOperand* value) {
    constexpr uint32_t kMostHomes = 64;
    if (homes->size() < kMostHomes) homes->push_back(value);
  }

  static void PruneCandidateLists(Vector<SCOperand*>* homes, uint32_t position) {
    SCOperand** end = std::remove_if(homes->begin(), homes->end(), [position](const SCOperand* home) {
      return ValueOf(home)->lastUse < position;
    });
    homes->Truncate(static_cast<uint32_t>(end - homes->begin()));
  }

  bool SelectHome(Vector<SCOperand*>* homes, SCInst* inst) {
    const uint32_t bytes = ValueOf(inst->Dst())->bytes;
    const uint32_t width = bytes == 1 ? 1 : 2;
    for (uint32_t i = 0; i < homes->size(); ++i) {
      SCOperand* home = (*homes)[i];
      for (uint32_t place = 0; place < 4; place += width) {
        if (ValueOf(home)->bytes & bytes << place) continue;
        homes->RemoveAt(i);
        PackInto(inst, home, place, width);
        return true;
      }
    }
    return false;
  }

  void PackInto(SCInst* inst, SCOperand* home, uint32_t place, uint32_t width) {
    SCOperand* result = inst->Dst();
    SCInstVectorAlu* alu = inst->AsSCInstVectorAlu();
    alu->dstOffset = static_cast<uint8_t>(place);
    alu->dstWidth = static_cast<uint8_t>(width);
    inst->SetDstRegWithSize(0, result->kind, result->num, 4);
    ReadAs(inst, inst->NumSrcs(), home, 0, 4);
    for (SCInst* def : {inst, home->Def()}) def->Set(SCINST_LEGALIZER_MOVE, false);  // they share readers now

    OpndRegPackingData* value = ValueOf(result);
    value->place = alu->dstOffset;
    value->width = alu->dstWidth;
    value->bytes = static_cast<uint8_t>(value->bytes << place | ValueOf(home)->bytes);
    ValueOf(home)->continuation = result;
    if (value->bytes != 15) AddHome(&anywhereList_, result);
    changed_ = true;
  }

  // ---- readers ----

  // Returns the instruction, or what takes its place.
  SCInst* RedirectInputs(SCInst* inst) {
    bool becomesMac = false;
    for (uint32_t i = 0; i < inst->NumSrcs(); ++i) {
      const OpndRegPackingData* value = ValueOf(inst->GetSrcOperand(i));
      if (!value || (!value->continuation && value->place == 0)) continue;
      SCOperand* now = inst->GetSrcOperand(i);
      while (ValueOf(now)->continuation) now = ValueOf(now)->continuation;
      const uint32_t from = inst->GetSrcSubLoc(i) + value->place;
      const uint32_t size = inst->GetSrcSize(i);
      const uint32_t width = std::min<uint32_t>(size, value->width);
      const auto* record = inst->Data<InstRegPackingData>();
      if (value->place == 0) {
        ReadAs(inst, i, now, from, size);
      } else if (record && record->packable) {
        ReadAs(inst, i, now, from, width);
      } else if (inst->Is(op::v_perm_b32) && i < 2 && size == 4) {
        ReadAs(inst, i, now, 0, 4);
        MoveSelection(inst, i, value->place);
      } else if (i < 2 && from == 2 && width == 2 && CanBecomeMac(inst)) {
        ReadAs(inst, i, now, from, width);
        becomesMac = true;
      } else {
        ReplaceOpndWithExtract(inst, i, now, from, width);
      }
    }
    return becomesMac ? MakeMac(inst) : inst;
  }

  // Takes the bytes of source i from a later place. The selector is known, or the value wouldn't have moved.
  void MoveSelection(SCInst* perm, uint32_t i, uint32_t places) {
    const auto selector = static_cast<uint32_t>(GetSelector(perm)->Immed());
    uint32_t moved = selector;
    for (uint32_t shift = 0; shift < 32; shift += 8)
      if ((selector >> shift & 0xff) / 4 == 1 - i) moved += places << shift;
    if (target_.CanEncodeImmediate32(moved))
      perm->SetSrcImmed(2, moved);
    else
      perm->SetSrcOperand(2, SCBuilder(compiler_).Before(perm).sop(op::s_mov_b32, moved)->Dst());
  }

  // The sum that overwrites its third source has a short form, which can read parts of registers.
  bool CanBecomeMac(const SCInst* inst) const {
    if (!inst->Is(op::v_mad_f16) || !target_.OpcodeIsSupported(op::v_mac_f16)) return false;
    const SCInstVectorAlu* mad = inst->AsSCInstVectorAlu();
    return ReadsSmallVregsOnly(mad) && mad->NumSrcs() == 3 && !mad->GetSrcAbsVal(2) &&
           !mad->GetSrcNegate(2) && mad->outputModifier == SCOMOD_NONE && mad->dstWidth == 4;
  }

  SCInst* MakeMac(SCInst* mad) {
    SCInst* mac = SCBuilder(compiler_).Before(mad).run(op::v_mac_f16);
    for (const SCInst::src_desc& src : mad->Srcs())
      ReadAs(mac, mac->NumSrcs(), src.operand, src.subLoc, src.size);
    *mac->AsSCInstVectorAlu() = *mad->AsSCInstVectorAlu();
    mac->SetDstOperand(0, mad->Dst());
    mac->phaseData = mad->phaseData;
    mad->RemoveAndDelete();
    return mac;
  }

  // Lets source i read a part of a register from a register of its own.
  void ReplaceOpndWithExtract(SCInst* inst, uint32_t i, SCOperand* reg, uint32_t from, uint32_t width) {
    SCInstVectorAlu* alu = inst->AsSCInstVectorAlu();
    const bool isSigned = alu && alu->GetSrcExtend(i) == SCEXTEND_SIGN;
    const bool isTop = from + width == 4;
    const SCOpcode opcode = isTop      ? isSigned ? op::v_ashrrev_i32 : op::v_lshrrev_b32
                            : isSigned ? op::v_bfe_i32
                                       : op::v_bfe_u32;
    const uint32_t value = isTop ? 1 : 0;
    if (!lastExtract_ || !lastExtract_->Is(opcode) || lastExtract_->GetSrcOperand(value) != reg ||
        !lastExtract_->GetSrcOperand(1 - value)->IsImmed(8 * from) ||
        (!isTop && !lastExtract_->GetSrcOperand(2)->IsImmed(8 * width))) {
      SCBuilder b(compiler_);
      b.Before(inst);
      const SCSource whole = SCSource(reg).Bytes(0, 4);
      lastExtract_ = isTop ? b.vop(opcode, 8 * from, whole) : b.vop(opcode, whole, 8 * from, 8 * width);
    }
    ReadAs(inst, i, lastExtract_->Dst(), 0, 4);
    if (alu) alu->SetSrcExtend(i, SCEXTEND_NONE);
  }

  SCCFG* const cfg_;
  CompilerBase* const compiler_;
  Arena* const arena_;
  const TargetInfo& target_;

  // Values of the current block beside which there is room: first those that stay where they are.
  Vector<SCOperand*> lowerOnlyList_;
  Vector<SCOperand*> anywhereList_;
  SCInst* lastExtract_ = nullptr;
  bool changed_ = false;
};

}  // namespace

bool PackRegisters(SCCFG* cfg) {
  return cfg->compiler->target->HasSubDWordAddressing() && RegPacking(cfg).PackRegisters();
}

}  // namespace sc
