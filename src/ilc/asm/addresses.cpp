#include "ilc/asm/addresses.h"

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
        else if (inst->Is(Attr::Gds))
          NameGdsResult(inst);
        else if (inst->op() == IrSetCFIndex)
          inst->mask = ScalarMask[0];  // one slot does it
    }
  }

 private:
  void Convert(IRInst* access) {
    if (access->Data<UavPayload>().elementWidth != 0) return ReachElement(access);
    const auto number = static_cast<uint32_t>(access->Data<UavPayload>().uav);
    const uav_info& uav = std::as_const(cfg_->uavs)[number];
    if (uav.kind == uav_info::Typed) return;
    access->SetParm(kAddress, ToElements(access));
    access->In(kAddress).swizzle = {{0, kAny, kAny, kAny}};
    access->In(kAddress).negate = access->In(kAddress).absolute = false;
  }

  // Bytes and shorts of the arena are the texels of UAVs of their own.
  void ReachElement(IRInst* access) {
    constexpr int16_t kArena = 8, kShorts = 9, kBytes = 10;
    constexpr uint8_t kShort = 7;
    constexpr int32_t kBuffer = 7;
    UavPayload& how = access->Data<UavPayload>();
    if (how.uav != kArena || how.signExtend)
      cfg_->compiler->Fail(sc::SCERR_UNSUPPORTED_INSTRUCTION,
                           "the chip reaches bytes and shorts only in the arena");
    const bool isShort = how.elementWidth == kShort;
    how.uav = isShort ? kShorts : kBytes;
    uav_info& uav = cfg_->uavs[static_cast<uint32_t>(how.uav)];
    uav.kind = uav_info::Typed;
    uav.textureType = kBuffer;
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

  // The global data share gives its result to a register's x. Who reads the memory behind a change gets its
  // new state from there. All accesses stay in their order.
  void NameGdsResult(IRInst* access) {
    access->Mark(InstRoot);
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
    access->block->InsertAfter(access, copy);
  }

  // Words, or the larger elements of a cached load. Neighbouring accesses share their addresses.
  IRInst* ToElements(IRInst* access) {
    const uint8_t words = access->Data<UavPayload>().elementWords;
    const int32_t shift = words == 4 ? 4 : words == 2 ? 3 : 2;
    const Operand& address = access->In(kAddress);
    const int channel = address.swizzle[0] & 3;
    const bool isPlain = !address.negate && !address.absolute;
    for (const Known& known : known_)
      if (isPlain && known.bytes == address.parm() && known.channel == channel && known.shift == shift)
        return known.element;
    IRInst* element = InsertScalar(access, IrLshrInt);
    element->CopyOperand(1, address);
    element->In(1).swizzle = ScalarSwizzle[channel];
    SetConstArg(element, 2, shift);
    if (isPlain) known_.push_back({address.parm(), channel, shift, element});
    return element;
  }

  struct Known {
    const IRInst* bytes;
    int channel;
    int32_t shift;
    IRInst* element;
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
