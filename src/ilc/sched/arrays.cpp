// The arrays lie behind the program's other registers, and nothing else does. What a constant index names outside its
// array isn't there: such loads give anything, and such stores do nothing.
#include "ilc/sched/arrays.h"

#include "ilc/groups/place.h"
#include "ilc/ir/undefined.h"

namespace ilc {
namespace {

class ArrayPlacer {
 public:
  explicit ArrayPlacer(CFG* cfg) : cfg_(cfg), starts_(&cfg->compiler->passArena) {}

  void Run(int32_t registers) {
    constexpr int32_t kInputs = 2, kLeft = 3;  // what the chip supplies, and what the program can't do without
    for (int32_t& size : cfg_->scratchSizes) {
      const bool fits = size > 0 && kInputs + cfg_->arrayRegisters + size < registers - kLeft;
      starts_.push_back(fits ? cfg_->arrayRegisters : kInMemory);
      if (fits) cfg_->arrayRegisters += size;
    }
    if (cfg_->arrayRegisters == 0) return;
    for (Block* block : cfg_->blocks)
      for (IRInst* inst : block->insts)
        if ((inst->op() == IrScratchLoad || inst->op() == IrScratchStore) && StartOf(inst) != kInMemory) Convert(inst);
    for (uint32_t i = 0; i < starts_.size(); ++i)
      if (starts_[i] != kInMemory) cfg_->scratchSizes[i] = 0;
  }

 private:
  static constexpr int32_t kInMemory = -1;

  int32_t StartOf(const IRInst* access) const {
    return starts_.begin()[access->Data<MemoryPayload>().buffer];
  }

  void Convert(IRInst* access) {
    const bool isLoad = access->op() == IrScratchLoad;
    const MemoryPayload how = access->Data<MemoryPayload>();
    const int32_t size = cfg_->scratchSizes[static_cast<uint32_t>(how.buffer)];
    int32_t element = how.offset;
    IRInst* address = nullptr;
    Konst index;
    if (!SrcIsDuplicatedConst(access, 2, ScalarMask[0], &index))
      address = LoadAddress(access);
    else if (const int64_t known = int64_t{element} + static_cast<int32_t>(index.value); known < 0 || known >= size)
      return Drop(access);
    else
      element = static_cast<int32_t>(known);

    const int32_t number = StartOf(access) + element;
    if (isLoad) {
      IRInst* projection = NewIRInst(IrProjection, cfg_);
      projection->SetDest(RegTBI, projection->id);
      projection->destOffset = number;
      projection->SetParm(1, access->GetParm(1));
      if (address) projection->AddResource(address);
      access->block->InsertBefore(access, projection);
      access->SetOpCode(IrMovFloat);
      access->SetParm(1, projection);
      for (int c = 0; c < 4; ++c) access->In(1).swizzle[c] = access->mask[c] == kWritten ? how.swizzle[c] : kAny;
    } else {
      access->SetOpCode(IrMovFloat);
      access->destOffset = number;
      if (address) access->AddResource(address);
    }
  }

  void Drop(IRInst* access) {
    if (access->op() == IrScratchStore) {
      access->ReplaceUses(access->GetParm(access->NumInputs()));  // the array stays as it was
    } else {
      access->ReplaceUses(NewUndefined(cfg_));
    }
    access->Kill();
  }

  CFG* const cfg_;
  sc::Vector<int32_t> starts_;  // by array: its first register
};

}  // namespace

IRInst* LoadAddress(IRInst* access) {
  CFG* cfg = access->cfg;
  IRInst* address = NewIRInst(cfg->chip->facts.groups.loadsAddressInTrans ? IrMovaFloorGprInt : IrMovaFloorInt, cfg);
  address->SetDest(RegA, 0);
  address->mask = ScalarMask[0];
  address->CopyOperand(1, access->In(2));
  address->In(1).swizzle = ScalarSwizzle[access->In(2).swizzle[0] & 3];
  access->block->InsertBefore(access, address);
  return address;
}

void PutArraysInRegisters(CFG* cfg) { PutArraysInRegisters(cfg, cfg->chip->Registers(cfg).temps); }
void PutArraysInRegisters(CFG* cfg, int32_t registers) { ArrayPlacer(cfg).Run(registers); }

}  // namespace ilc
