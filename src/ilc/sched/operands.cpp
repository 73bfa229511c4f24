// Most of it is a move into a register of what can't be read from where it is.
#include "ilc/sched/operands.h"

#include "ilc/chip/constant_file.h"
#include "ilc/groups/clause.h"
#include "ilc/ir/give_up.h"
#include "ilc/sched/arrays.h"

namespace ilc {
namespace {

constexpr SwizzleOrMaskInfo kPairs[2] = {{{kWritten, kWritten, kMasked, kMasked}},
                                         {{kMasked, kMasked, kWritten, kWritten}}};

bool IsValue(const IRInst* def) {
  return def && (def->IsLoadConst() || def->destType == Regkc || def->destType == Regkc_al ||
                 def->destType == RegWAVE_ID || def->destType == RegSIMD_ID || RegTypeIsGpr(def->destType) ||
                 def->Is(Attr::Lds));
}
bool IsRegister(const IRInst* def) { return RegTypeIsGpr(def->destType) && !def->IsLoadConst(); }

class Legaliser {
 public:
  explicit Legaliser(CFG* cfg) : cfg_(cfg) {}

  void Run() {
    PlaceInputs();
    for (Block* block : cfg_->blocks)
      for (IRInst* inst : block->insts) Legalise(inst);
    for (Block* block : cfg_->blocks)
      for (IRInst* inst : block->insts)
        if (inst->op() == IrSetCFIndex)
          inst->KillIfNotUsed();
        else if (inst->Is(Attr::LoopIndex))
          KeepIndex(inst);
  }

 private:
  void Legalise(IRInst* inst) {
    if (inst->op() == IrPhi) return;
    if (inst->op() == IrCbLoad) ReadConstant(inst);
    if (inst->op() == IrCalleeDef && IsRegister(inst)) {
      inst->SetOpCode(IrMovFloat);
      inst->Mark(InstCoalescingCopy);
    }
    if (inst->HasPWInput()) KeepRegister(inst);
    switch (SlotNeedOf(inst)) {
      case SlotNeed::None:
        return;
      case SlotNeed::Alone:
        if (!inst->Is(InstControl)) LegaliseAccess(inst);
        return;
      case SlotNeed::Trans:
        Split(inst, ScalarMask);
        break;
      case SlotNeed::Pairs:
      case SlotNeed::All:
        if (inst->info->opClass == OpClass::Double && inst->op() != IrFREXP64) Split(inst, kPairs);
        if (inst->op() == IrFlt64To32) TakeFromLowChannel(inst);
        if (cfg_->ops().Flavor(inst->op()) == FlavorDoubleRoot) TakeFromLowPair(inst);
        break;
      default:
        break;
    }
    if (inst->Is(Attr::Lds)) {
      DropModifiers(inst);
      if (inst->Is(Attr::LdsRead)) GoThroughQueue(inst);
      if (inst->Is(Attr::LdsReturn)) TakeWhatWasThere(inst);
    } else if (NumFields(inst) == 3) {
      for (int i = 1; i <= inst->OperationInputs(); ++i)
        if (inst->In(i).absolute) TakeAbsolute(inst, i);
    }
    MakeItFit(inst);
  }

  // ---- what the chip supplies ----

  void PlaceInputs() {
    constexpr struct {
      RegType type;
      int32_t number;
    } kInputs[] = {{RegI_TID, 0}, {RegT_BID, 1}, {RegI_TIDF, 0}};
    for (IRInst* inst : cfg_->entry->insts) {
      if (inst->op() != IrLoadTemp) continue;
      for (const auto& input : kInputs) {
        if (inst->destType != input.type) continue;
        inst->destNumber = input.number;
        inst->Mark(InstPreNamed);
      }
    }
  }

  // ---- constants ----

  // Operations name constants by themselves, if it is known which, or by an index. Others are fetched.
  void ReadConstant(IRInst* load) {
    constexpr int32_t kMostBuffers = 16, kReach = 4096;  // constants of each
    IRInst* buffer = load->GetParm(1);
    const bool isFile = IsConstantFile(buffer), isChosen = buffer->op() == IrSetCFIndex;
    if (isChosen && cfg_->chip->facts.generation < Generation::Marb)
      cfg_->compiler->Fail(sc::SCERR_UNSUPPORTED_INSTRUCTION, "the chip can't choose among constant buffers");
    if (!isFile && !isChosen && buffer->destNumber >= kMostBuffers) return;
    int32_t number = load->Data<MemoryPayload>().offset;
    IRInst* index = nullptr;
    Konst element;
    if (SrcIsDuplicatedConst(load, 2, ScalarMask[0], &element))
      number += static_cast<int32_t>(element.value);
    else if (isFile)
      Legalise(index = LoadAddress(load, &number));
    else if (cfg_->chip->facts.generation < Generation::Marb ||
             !(index = FindLoopIndex(load->In(2), &number)))
      return;
    if (!isFile && (number < 0 || number >= kReach)) {
      if (index) cfg_->compiler->Fail(sc::SCERR_BAD_PROGRAM, "there is no such constant");
      load->Data<MemoryPayload>().offset = 0;
      return SetConstArg(load, 2, number);  // a fetch from beyond the buffer brings zeros
    }
    if (isFile && number >= kConstantRegisters) cfg_->compiler->Error(sc::SCERR_FLOAT_CONSTANTS);
    if ((isFile || index) && number < 0)
      cfg_->compiler->Fail(sc::SCERR_BAD_PROGRAM, "there is no such constant register");
    IRInst* projection = NewIRInst(IrProjection, cfg_);
    projection->SetDest(!index ? Regkc : isFile ? RegTBI : Regkc_al, projection->id);
    projection->destOffset = number;
    load->block->InsertBefore(load, projection);
    // The chip remembers the last choice only.
    if (isChosen) load->block->InsertBefore(projection, buffer = Clone(buffer));
    projection->SetParm(1, buffer);
    if (index) projection->AddResource(index);
    load->SetOpCode(IrMovFloat);
    load->SetParm(1, projection);
    load->In(1).swizzle = DefaultSwizzleFromMask(load->mask);
    if (index || isChosen || load->HasPWInput()) return;
    load->ReplaceUses(projection);
    load->Kill();
  }

  // Sums for addresses fall away, as accesses name their elements. All others would have to read the index.
  void KeepIndex(IRInst* index) {
    DropSumsWith(index);
    index->SetDest(RegLOOP, 0);
  }
  void DropSumsWith(IRInst* index) {
    for (Operand* use = index->readers().first(); use;) {
      IRInst* sum = use->reader();
      use = use->NextReader();
      if (sum->Is(Attr::LoopIndex) || sum->op() == IrProjection || IsArrayStore(sum)) continue;
      if (sum->op() == IrAddInt || sum->Is(Attr::Move)) DropSumsWith(sum);
      if (!sum->readers().empty() || !IsRegister(sum))
        cfg_->compiler->Fail(sc::SCERR_UNSUPPORTED_INSTRUCTION,
                             "the chip can't reach this by the index of a loop that the client counts");
      while (use && use->reader() == sum) use = use->NextReader();
      sum->Kill();
    }
  }

  // ---- memory ----

  void LegaliseAccess(IRInst* inst) {
    // Only fetches and exports to the next stage can choose channels.
    const bool isExport =
        inst->op() == IrExportFloat && inst->destType != RegMEM &&
        (cfg_->shaderType == ShaderType::Pixel || cfg_->chip->client->gsStreamIoEnable == 0);
    const bool isStore = KindOf(inst) == ClauseKind::None && !isExport;
    const bool isScratch = inst->op() == IrScratchLoad || inst->op() == IrScratchStore;
    for (int i = 1; i <= inst->OperationInputs(); ++i) {
      const Operand& input = inst->In(i);
      if (!IsValue(input.parm())) continue;
      Konst element;
      if (isScratch && i == 2 && SrcIsDuplicatedConst(inst, i, ScalarMask[0], &element) &&
          element.value <= kFarthestElement)
        continue;
      const bool isStraight =
          IsStraightSwizzle(input.swizzle) || (i == 2 && input.swizzle[0] == 0 && !WritesTexel(inst));
      if (!IsRegister(input.parm()) || input.parm()->Is(Attr::Undefined) || input.negate || input.absolute ||
          (isStore && !isStraight))
        MoveSource(inst, i);
    }
  }
  // Whether the store is to an image, whose address has several channels.
  bool WritesTexel(const IRInst* inst) const {
    return inst->Is(Attr::UavStore) && cfg_->chip->facts.generation >= Generation::Marb &&
           cfg_->uavs.Get(inst->Data<UavPayload>().uav).kind == uav_info::Typed;
  }
  static constexpr uint32_t kFarthestElement = 8191;  // that a scratch access names itself

  // ---- group memory ----

  void GoThroughQueue(IRInst* access) {
    IRInst* taken = NewIRInst(IrMovFloat, cfg_);
    taken->SetDest(RegR, taken->id);
    taken->mask = access->mask;
    access->ReplaceUses(taken);
    taken->SetParm(1, access);
    for (int c = 0; c < 4; ++c) taken->In(1).swizzle[c] = taken->mask[c] == kWritten ? 0 : kAny;
    if (IRInst* before = access->GetPWInput()) {
      access->SetPWInput(nullptr);
      taken->SetPWInput(before);
    }
    access->mask = ScalarMask[0];
    access->SetDest(RegLDS_Q, access->id);
    access->block->InsertAfter(access, taken);
  }

  // What an atomic found in the memory must leave the queue, even if nobody wants it.
  void TakeWhatWasThere(IRInst* atomic) {
    IRInst* taken = nullptr;
    for (const Operand* use = atomic->readers().first(); use && !taken; use = use->NextReader())
      if (use->reader()->op() == IrProjection && IsRegister(use->reader())) taken = use->reader();
    if (taken) {
      taken->SetOpCode(IrMovFloat);
      taken->Remove();
    } else {
      taken = NewIRInst(IrMovFloat, cfg_);
      taken->SetDest(RegR, taken->id);
      taken->SetParm(1, atomic);
      taken->mask = ScalarMask[0];
      taken->Mark(InstRoot);
    }
    for (int c = 0; c < 4; ++c) taken->In(1).swizzle[c] = taken->mask[c] == kWritten ? 0 : kAny;
    atomic->block->InsertAfter(atomic, taken);
  }

  void DropModifiers(IRInst* inst) {
    for (int i = 1; i <= inst->OperationInputs(); ++i)
      if (inst->In(i).negate || inst->In(i).absolute) MoveSource(inst, i);
  }

  // ---- operations ----

  // One instruction for each part of the channels that it writes; the last one keeps what the others wrote.
  template <int N>
  void Split(IRInst* inst, const SwizzleOrMaskInfo (&parts)[N]) {
    for (const SwizzleOrMaskInfo& part : parts) {
      const SwizzleOrMaskInfo own = AndMasks(inst->mask, part), rest = SubMasks(inst->mask, part);
      if (own == kWriteNone || rest == kWriteNone) continue;
      IRInst* first = Clone(inst);
      first->SetDest(RegR, first->id);
      first->mask = own;
      inst->block->InsertBefore(inst, first);
      inst->mask = rest;
      inst->SetPWInput(first);
      Legalise(first);
    }
  }

  // A float that was a double stands in the pair's first channel.
  void TakeFromLowChannel(IRInst* inst) {
    const int channel = FindFirstWrittenChannel(inst->mask) & ~1;
    if (inst->mask[channel + 1] != kWritten) return;
    IRInst* number = Clone(inst);
    number->mask = ScalarMask[channel];
    SwizzleOrMaskInfo swizzle = kAnySwizzle;
    for (int c = 0; c < 4; ++c)
      if (inst->mask[c] == kWritten) swizzle[c] = static_cast<uint8_t>(channel);
    TakeFrom(inst, number, swizzle);
  }

  // Roots and reciprocals of doubles are found in x and y.
  void TakeFromLowPair(IRInst* inst) {
    if (inst->mask[2] != kWritten && inst->mask[3] != kWritten) return;
    IRInst* number = Clone(inst);
    number->mask = {{inst->mask[2], inst->mask[3], kMasked, kMasked}};
    number->In(1).swizzle = {{inst->In(1).swizzle[2], inst->In(1).swizzle[3], kAny, kAny}};
    TakeFrom(inst, number, {{kAny, kAny, 0, 1}});
  }

  // Has a clone of the instruction compute in other channels, from which the instruction then moves the
  // result.
  void TakeFrom(IRInst* inst, IRInst* clone, SwizzleOrMaskInfo swizzle) {
    clone->SetDest(RegR, clone->id);
    clone->SetPWInput(nullptr);
    inst->block->InsertBefore(inst, clone);
    Legalise(clone);
    inst->SetOpCode(IrMovFloat);
    inst->clamp = false;
    inst->shift = 0;
    inst->SetParm(1, clone);
    inst->In(1).negate = inst->In(1).absolute = false;
    inst->In(1).swizzle = swizzle;
  }

  // Two literals or constants of four channels each may be too many.
  void MakeItFit(IRInst* inst) {
    const OpenGroup group{};
    for (int i = inst->OperationInputs(); !group.Check(inst) || !Clause(cfg_).AddConstants(inst); --i) {
      if (i == 0) GiveUp(sc::SCERR_INTERNAL, "an operation fits into no group");
      if (!IsRegister(inst->GetParm(i))) MoveSource(inst, i);
    }
  }

  // ---- moves ----

  // Reads what it read from a register, in the positions that it looks at.
  void MoveSource(IRInst* inst, int i) {
    // Only an operation on doubles knows in which half their signs stand.
    const Operand& input = inst->In(i);
    const bool keepsSign = inst->info->opClass == OpClass::Double && (input.negate || input.absolute);
    const bool negate = keepsSign && input.negate, absolute = keepsSign && input.absolute;
    if (keepsSign) inst->In(i).negate = inst->In(i).absolute = false;
    IRInst* move = FindMove(inst->block, inst->In(i));
    if (!move) {
      move = NewIRInst(IrMovFloat, cfg_);
      move->SetDest(RegR, move->id);
      move->CopyOperand(1, inst->In(i));
      move->mask = MaskFromDefaultSwizzle(inst->In(i).swizzle);
      inst->block->InsertBefore(inst, move);
      moves_[numMoves_++ % kMostMoves] = move;
    }
    inst->SetParm(i, move);
    inst->In(i).swizzle = DefaultSwizzleFromMask(move->mask);
    inst->In(i).negate = negate;
    inst->In(i).absolute = absolute;
  }

  // Three sources leave no room for absolute values.
  void TakeAbsolute(IRInst* inst, int i) {
    const Operand& input = inst->In(i);
    if (inst->info->opClass != OpClass::Double) return MoveSource(inst, i);
    IRInst* number = NewIRInst(IrMov64, cfg_);
    number->SetDest(RegR, number->id);
    number->CopyOperand(1, input);
    // The operation reads both halves, also when it writes one.
    number->mask = kPairs[inst->mask[2] == kWritten || inst->mask[3] == kWritten];
    inst->block->InsertBefore(inst, number);
    Legalise(number);
    inst->SetParm(i, number);
    inst->In(i).swizzle = DefaultSwizzleFromMask(number->mask);
    inst->In(i).negate = inst->In(i).absolute = false;
  }

  // One of the last moves of the block may do: they serve all that read the same.
  IRInst* FindMove(const Block* block, const Operand& source) const {
    const IRInst* def = source.parm();
    if (!def->IsLoadConst() && !RegTypeIsGpr(def->destType)) return nullptr;  // it may change
    for (IRInst* move : moves_)
      if (move && move->block == block && move->In(1).parm() == def &&
          move->In(1).swizzle == source.swizzle && move->In(1).negate == source.negate &&
          move->In(1).absolute == source.absolute)
        return move;
    return nullptr;
  }

  // The channels that a result keeps lie in a register, or nowhere.
  void KeepRegister(IRInst* inst) {
    IRInst* before = inst->GetPWInput();
    if (before->Is(Attr::Undefined)) return inst->SetPWInput(nullptr);
    if (!IsValue(before) || IsRegister(before)) return;
    IRInst* move = NewIRInst(IrMovFloat, cfg_);
    move->SetDest(RegR, move->id);
    move->SetParm(1, before);
    move->mask = kWriteNone;
    for (int c = 0; c < 4; ++c)
      if (inst->mask[c] == kMasked && (!before->IsLoadConst() || before->KonstIsDefined(c)))
        move->mask[c] = kWritten;
    move->In(1).swizzle = DefaultSwizzleFromMask(move->mask);
    // Nothing stands between an access to group memory and who takes its result.
    IRInst* source = inst->GetParm(1);
    const bool isTaker = inst->Is(Attr::Move) && source->Is(Attr::Lds);
    inst->block->InsertBefore(isTaker ? source : inst, move);
    inst->SetPWInput(move);
  }

  CFG* const cfg_;
  static constexpr uint32_t kMostMoves = 32;
  IRInst* moves_[kMostMoves] = {};  // the latest of MoveSource
  uint32_t numMoves_ = 0;
};

}  // namespace

void LegaliseOperands(CFG* cfg) { Legaliser(cfg).Run(); }

}  // namespace ilc
