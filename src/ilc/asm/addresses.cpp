#include "ilc/asm/addresses.h"

#include <algorithm>
#include <initializer_list>
#include <vector>

#include "ilc/asm/assembler.h"

namespace ilc {
namespace {

constexpr int kAddress = 2;  // the input of a load or store

class AddressFitter {
 public:
  explicit AddressFitter(CFG* cfg) : cfg_(cfg) {}

  void Run() {
    for (Block* block : cfg_->blocks) {
      known_.clear();
      for (IRInst* inst : block->insts)
        if (inst->Is(Attr::UavLoad) || inst->Is(Attr::UavStore))
          Convert(inst);
        else if (inst->Has<LdsPayload>() && inst->Data<LdsPayload>().offset != 0)
          AddOffset(inst);
        else if (inst->Is(Attr::Gds) || inst->op() == IrSad4)
          NameResult(inst);
        else if (inst->Is(Attr::Timer))
          inst->Mark(InstControl);  // nothing moves past it
        else if (inst->op() == IrSetCFIndex)
          inst->mask = ScalarMask[0];  // one slot does it
    }
  }

 private:
  void Convert(IRInst* access) {
    if (access->Data<UavPayload>().elementWidth != 0) return ReachElement(access);
    const auto number = static_cast<uint32_t>(access->Data<UavPayload>().uav);
    const uav_info& uav = cfg_->uavs.Get(number);
    if (uav.kind == uav_info::Typed) return;
    IRInst* const bytes = access->GetParm(kAddress);
    const Scalar element = ToElements(access);
    access->SetParm(kAddress, element.def);
    access->In(kAddress).swizzle = {{static_cast<uint8_t>(element.channel), kAny, kAny, kAny}};
    KillUnused(bytes);
    access->In(kAddress).negate = access->In(kAddress).absolute = false;
  }

  // Bytes and shorts of the arena are the texels of UAVs of their own.
  void ReachElement(IRInst* access) {
    constexpr int16_t kArena = 8, kShorts = 9, kBytes = 10;
    UavPayload& how = access->Data<UavPayload>();
    if (how.uav != kArena || how.signExtend)
      cfg_->compiler->Fail(sc::SCERR_UNSUPPORTED_INSTRUCTION,
                           "the chip reaches bytes and shorts only in the arena");
    const bool isShort = how.elementWidth == ElementShort;
    how.uav = isShort ? kShorts : kBytes;
    uav_info& uav = cfg_->uavs[how.uav];
    uav.kind = uav_info::Typed;
    uav.textureType = TextureBuffer;
    if (access->op() == IrUavStore) {
      // What doesn't fit would become the largest number.
      IRInst* data = InsertScalar(access, IrAndInt);
      data->CopyOperand(1, access->In(1));
      data->In(1).swizzle = ScalarSwizzle[access->In(1).swizzle[0] & 3];
      SetConstArg(data, 2, isShort ? 0xFFFF : 0xFF);
      access->SetParm(1, data);
      access->In(1).swizzle = {{0, kAny, kAny, kAny}};
      access->In(1).negate = access->In(1).absolute = false;
    }
    if (!isShort) return;
    IRInst* element = InsertScalar(access, IrLshrInt);
    element->CopyOperand(1, access->In(kAddress));
    SetConstArg(element, 2, 1);
    access->SetParm(kAddress, element);
    access->In(kAddress).swizzle = {{0, kAny, kAny, kAny}};
    access->In(kAddress).negate = access->In(kAddress).absolute = false;
  }

  void AddOffset(IRInst* access) {
    IRInst* sum = InsertScalar(access, IrAddInt);
    sum->CopyOperand(1, access->In(1));
    sum->In(1).swizzle = ScalarSwizzle[access->In(1).swizzle[0] & 3];
    SetConstArg(sum, 2, access->Data<LdsPayload>().offset);
    access->SetParm(1, sum);
    access->In(1).swizzle = ScalarSwizzle[0];
    access->In(1).negate = access->In(1).absolute = false;
    access->Data<LdsPayload>().offset = 0;
  }

  // The global data share gives its result to a register's x, and so do sums over all slots. Who reads the
  // memory behind a change gets its new state from there. All accesses stay in their order.
  void NameResult(IRInst* access) {
    if (access->Is(Attr::Gds)) access->Mark(InstRoot);
    const bool isChange = !RegTypeIsGpr(access->destType);
    if (isChange && !access->Is(Attr::GdsReturn)) return;
    const SwizzleOrMaskInfo mask = isChange ? ScalarMask[0] : access->mask;
    if (!isChange && mask == ScalarMask[0]) return;
    const RegType type = access->destType;
    const int32_t number = access->destNumber;
    IRInst* copy = NewIRInst(isChange ? IrProjection : IrMovFloat, cfg_);
    copy->SetDest(isChange ? type : RegR, isChange ? number : copy->id);
    copy->mask = mask;
    for (Operand *use = access->readers().first(), *next; use; use = next) {
      next = use->NextReader();
      IRInst* reader = use->reader();
      if (isChange && reader->op() == IrProjection && RegTypeIsGpr(reader->destType))
        reader->SetOpCode(IrMovFloat);
      else
        reader->SetParm(reader->IndexOf(*use), copy);
    }
    access->SetDest(RegR, access->id);
    access->mask = ScalarMask[0];
    copy->SetParm(1, access);
    copy->In(1).swizzle = ScalarSwizzle[0];
    if (IRInst* kept = isChange ? nullptr : access->GetPWInput()) {
      access->SetPWInput(nullptr);
      copy->SetPWInput(kept);
    }
    access->block->InsertAfter(access, copy);
  }

  // A channel of a result.
  struct Scalar {
    IRInst* def = nullptr;
    int channel = 0;
  };

  // Words, or the larger elements of a cached load. Neighbouring accesses share their addresses.
  Scalar ToElements(IRInst* access) {
    const uint8_t words = access->Data<UavPayload>().elementWords;
    const uav_info& uav = cfg_->uavs.Get(access->Data<UavPayload>().uav);
    const int32_t shift = (words == 4 ? 2 : words == 2 ? 1 : 0) + (uav.countsWords ? 0 : 2);
    const Operand& address = access->In(kAddress);
    const int channel = address.swizzle[0] & 3;
    const bool isPlain = !address.negate && !address.absolute;
    if (shift == 0 && isPlain && !address.parm()->IsLoadConst()) return {address.parm(), channel};
    for (const Known& known : known_)
      if (isPlain && known.bytes == address.parm() && known.channel == channel && known.shift == shift)
        return known.element;
    Scalar element = isPlain ? Divide(access, {address.parm(), channel}, shift) : Scalar();
    if (!element.def) {
      element.def = InsertScalar(access, IrLshrInt);
      element.def->CopyOperand(1, address);
      element.def->In(1).swizzle = ScalarSwizzle[channel];
      SetConstArg(element.def, 2, shift);
    }
    if (isPlain) known_.push_back({address.parm(), channel, shift, element});
    return element;
  }

  static Scalar Compute(IRInst* before, Op op, Scalar value, int32_t number) {
    IRInst* inst = InsertScalar(before, op);
    inst->SetParm(1, value.def);
    inst->In(1).swizzle = ScalarSwizzle[value.channel];
    SetConstArg(inst, 2, number);
    return {inst, 0};
  }

  // Who computed it, with a constant as its second term, or who only handed it on.
  struct Term {
    const IRInst* inst = nullptr;
    Scalar value;
    uint32_t number = 0;
  };
  static Term TermOf(Scalar value) {
    const IRInst* inst = value.def;
    const SwizzleOrMaskInfo own = ScalarMask[value.channel];
    if (inst->mask[value.channel] != kWritten || inst->clamp || inst->shift != 0) return {};
    const bool commutes = inst->op() == IrAddInt || inst->op() == IrAndInt || inst->op() == IrMulLowInt;
    Konst number = Konst::OfInt(0);
    int other = 1;
    if (inst->op() != IrMovFloat &&
        (inst->OperationInputs() != 2 || !SrcIsDuplicatedConst(inst, 2, own, &number))) {
      if (!commutes || !SrcIsDuplicatedConst(inst, 1, own, &number)) return {};
      other = 2;
    }
    const Scalar read = ReadBy(inst, other, value.channel);
    return read.def ? Term{inst, read, number.value} : Term();
  }
  // Null: it is no register as it stands.
  static Scalar ReadBy(const IRInst* inst, int i, int position) {
    const Operand& input = inst->In(i);
    const int channel = input.swizzle[position];
    const bool isRegister = input.parm() && !input.parm()->IsLoadConst() && SrcChannelHasData(channel) &&
                            RegTypeIsGpr(input.parm()->destType);
    return isRegister && !input.negate && !input.absolute ? Scalar{input.parm(), channel} : Scalar();
  }

  // The same without its lowest bits, if these are known to be 0. Null: nothing is gained.
  static Scalar Divide(IRInst* access, Scalar value, int32_t shift) {
    const Term term = value.def->IsLoadConst() ? Term() : TermOf(value);
    if (!term.inst) return {};
    if (MostOf(value) < kUnknown) return ComputeAnew(access, value, shift);
    // A shift to the left may have dropped bits.
    const bool isShifted = term.inst->op() == IrLshlInt && (term.number & 31) == static_cast<uint32_t>(shift);
    return isShifted ? Compute(access, IrAndInt, term.value, static_cast<int32_t>(~0u >> shift)) : Scalar();
  }
  static Scalar ComputeAnew(IRInst* access, Scalar value, int32_t shift, int depth = 4) {
    const Term term = TermOf(value);
    if (!term.inst || depth == 0) return {};
    const uint32_t number = term.number;
    const auto count = static_cast<int32_t>(number & 31);
    switch (term.inst->op()) {
      case IrMovFloat:
        return ComputeAnew(access, term.value, shift, depth - 1);
      case IrLshlInt:
        if (count < shift) return {};
        return count == shift ? term.value : Compute(access, IrLshlInt, term.value, count - shift);
      case IrAddInt: {
        const bool isMultiple = (number & ((1u << shift) - 1)) == 0;
        const Scalar rest = isMultiple ? ComputeAnew(access, term.value, shift, depth - 1) : Scalar();
        return rest.def ? Compute(access, IrAddInt, rest, static_cast<int32_t>(number >> shift)) : Scalar();
      }
      default:
        return {};
    }
  }

  // The largest number that it may be. Nothing that computes it wraps around, unless that is unknown.
  static constexpr uint64_t kUnknown = ~0u;
  static uint64_t MostOf(Scalar value, int depth = 8) {
    constexpr uint64_t kGroups = 1 << 20, kItems = 1 << 10;  // a grid is smaller than memory
    if (value.def->op() == IrLoadTemp && value.def->destType == RegT_BID) return kGroups - 1;
    if (value.def->op() == IrLoadTemp && value.def->destType == RegI_TID) return kItems - 1;
    if (depth == 0) return kUnknown;
    if (value.def->op() == IrAddInt && value.def->mask[value.channel] == kWritten) {
      uint64_t sum = 0;
      for (int i = 1; i <= 2; ++i) {
        Konst number;
        const Scalar read = ReadBy(value.def, i, value.channel);
        sum += SrcIsDuplicatedConst(value.def, i, ScalarMask[value.channel], &number) ? number.value
               : read.def ? MostOf(read, depth - 1)
                          : kUnknown;
      }
      return std::min(sum, kUnknown);
    }
    const Term term = TermOf(value);
    if (!term.inst) return kUnknown;
    const uint32_t count = term.number & 31;
    switch (term.inst->op()) {
      case IrMovFloat:
        return MostOf(term.value, depth - 1);
      case IrAndInt:
        return term.number;
      case IrLshrInt:
        return MostOf(term.value, depth - 1) >> count;
      case IrLshlInt:
        return std::min(MostOf(term.value, depth - 1) << count, kUnknown);
      case IrMulLowInt:
        return std::min(MostOf(term.value, depth - 1) * term.number, kUnknown);
      default:
        return kUnknown;
    }
  }

  // Of what computed an address, as far as nobody else wants it.
  static void KillUnused(IRInst* inst) {
    while (inst && !inst->IsLoadConst() && inst->readers().empty() && !inst->Is(InstRoot) &&
           inst->destType == RegR && Is(inst, {IrLshlInt, IrAddInt, IrMovFloat})) {
      IRInst* next = nullptr;
      for (int i = 1; i <= inst->NumInputs(); ++i)
        if (inst->GetParm(i) && !inst->GetParm(i)->IsLoadConst()) next = inst->GetParm(i);
      inst->Kill();
      inst = next;
    }
  }
  static bool Is(const IRInst* inst, std::initializer_list<Op> ops) {
    return std::find(ops.begin(), ops.end(), inst->op()) != ops.end();
  }

  struct Known {
    const IRInst* bytes;
    int channel;
    int32_t shift;
    Scalar element;
  };
  CFG* const cfg_;
  std::vector<Known> known_;  // in the block
};

}  // namespace

IRInst* InsertScalar(IRInst* before, Op op) {
  IRInst* inst = NewIRInst(op, before->cfg);
  inst->SetDest(RegR, inst->id);
  inst->mask = ScalarMask[0];
  before->block->InsertBefore(before, inst);
  return inst;
}

void FitAddresses(CFG* cfg) { AddressFitter(cfg).Run(); }

}  // namespace ilc
