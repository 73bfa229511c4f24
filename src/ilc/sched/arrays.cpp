// The arrays lie behind the program's other registers, and nothing else does. What a constant index names
// outside its array isn't there: such loads give anything, and such stores do nothing.
#include "ilc/sched/arrays.h"

#include "ilc/groups/place.h"
#include "ilc/ir/undefined.h"
#include "sc/core/bitset.h"

namespace ilc {
namespace {

// Gives arrays consecutive places among the array registers and turns their loads and stores into
// moves. The places are decided before the first access changes, since starts_ tells which
// accesses to convert.
class ArrayPlacer {
 public:
  explicit ArrayPlacer(CFG* cfg)
      : cfg_(cfg),
        starts_(&cfg->compiler->passArena),
        isInLoop_(&cfg->compiler->passArena, cfg->scratchSizes.size()) {}

  void Run(int32_t registers, bool all) {
    starts_.Assign(cfg_->scratchSizes.size(), kInMemory);
    FindArraysInLoops();
    // Arrays in loops go first because they can't stay in memory: Place reports a failure when one
    // doesn't fit. The others take what is left.
    Place(registers, true);
    if (all) Place(registers, false);
    if (cfg_->arrayRegisters == 0) return;
    for (Block* block : cfg_->blocks)
      for (IRInst* inst : block->insts)
        if ((inst->op() == IrScratchLoad || inst->op() == IrScratchStore) && StartOf(inst) != kInMemory)
          Convert(inst);
    // Convert checks constant indices against the sizes, so they are cleared last. Size 0 also
    // makes a later Place pass over the array.
    for (uint32_t i = 0; i < starts_.size(); ++i)
      if (starts_[i] != kInMemory) cfg_->scratchSizes[i] = 0;
  }

 private:
  static constexpr int32_t kInMemory = -1;

  // The index of a loop that the chip counts reaches nothing else.
  void FindArraysInLoops() {
    for (const Block* block : cfg_->blocks)
      for (const IRInst* inst : block->insts) {
        int32_t element = 0;
        if ((inst->op() == IrScratchLoad || inst->op() == IrScratchStore) &&
            FindLoopIndex(inst->In(2), &element))
          isInLoop_.Add(static_cast<uint32_t>(inst->Data<MemoryPayload>().buffer));
      }
  }

  void Place(int32_t registers, bool inLoops) {
    constexpr int32_t kInputs = 2,
                      kLeft = 3;  // what the chip supplies, and what the program can't do without
    for (uint32_t i = 0; i < starts_.size(); ++i) {
      const int32_t size = cfg_->scratchSizes[i];
      if (size <= 0 || isInLoop_.Has(i) != inLoops) continue;
      // With 128 registers and no array placed yet, a size of 122 fits (2 + 122 < 125) and 123
      // doesn't. Sizes 10 and 20 start at 0 and 10. When an array outside loops is too large,
      // smaller ones behind it may still fit.
      if (kInputs + cfg_->arrayRegisters + size < registers - kLeft) {
        starts_[i] = cfg_->arrayRegisters;
        cfg_->arrayRegisters += size;
      } else if (inLoops) {
        cfg_->compiler->Fail(
            sc::SCERR_UNSUPPORTED_INSTRUCTION,
            "an array that a loop goes through by the client's count is too large for registers");
      }
    }
  }

  int32_t StartOf(const IRInst* access) const {
    return starts_.begin()[access->Data<MemoryPayload>().buffer];
  }

  void Convert(IRInst* access) {
    const bool isLoad = access->op() == IrScratchLoad;
    const MemoryPayload how = access->Data<MemoryPayload>();
    const int32_t size = cfg_->scratchSizes.Get(how.buffer);
    int32_t element = how.offset;
    IRInst* address = nullptr;
    Konst index;
    // A constant index is added in 64 bits, so the sum can't wrap back into the array. With size 8
    // and offset 6, index 1 gives element 7, while index 3 gives 9 and the access is dropped.
    if (!SrcIsDuplicatedConst(access, 2, ScalarMask[0], &index))
      address = LoadAddress(access, &element);
    else if (const int64_t known = int64_t{element} + static_cast<int32_t>(index.value);
             known < 0 || known >= size)
      return Drop(access);
    else
      element = static_cast<int32_t>(known);

    const int32_t number = StartOf(access) + element;
    if (isLoad) {
      // A load becomes a move from a projection that names the register. The address, if there is
      // one, hangs on the projection as a resource.
      IRInst* projection = NewIRInst(IrProjection, cfg_);
      projection->SetDest(RegTBI, projection->id);
      projection->destOffset = number;
      projection->SetParm(1, access->GetParm(1));
      if (address) projection->AddResource(address);
      access->block->InsertBefore(access, projection);
      access->SetOpCode(IrMovFloat);
      access->SetParm(1, projection);
      for (int c = 0; c < 4; ++c)
        access->In(1).swizzle[c] = access->mask[c] == kWritten ? how.swizzle[c] : kAny;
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
  sc::BitSet isInLoop_;         // by array
};

}  // namespace

// Follows one channel back through moves and additions of constants until it meets a loop index.
// For loop + 3 + 2, element grows by 5. On null, element is unchanged, which LoadAddress relies on
// when it goes on to load the address itself.
IRInst* FindLoopIndex(const Operand& address, int32_t* element) {
  constexpr int kMostSums = 16;
  const Operand* value = &address;
  int channel = value->swizzle[0];
  int32_t sum = 0;
  for (int i = 0; i < kMostSums && value->parm() && SrcChannelHasData(channel); ++i) {
    IRInst* def = value->parm();
    if (value->negate || value->absolute) return nullptr;
    if (def->Is(Attr::LoopIndex)) {
      *element += sum;
      return def;
    }
    if (def->IsLoadConst() || !RegTypeIsGpr(def->destType)) return nullptr;
    int source = 1;
    // This instruction didn't write the channel, so it comes from the input for kept channels.
    // Source 0 means there is none.
    if (def->mask[channel] != kWritten) {
      source = def->HasPWInput() ? def->NumInputs() : 0;
    } else if (def->op() == IrAddInt) {
      Konst number;
      const bool isSecond = SrcIsDuplicatedConst(def, 2, ScalarMask[channel], &number);
      if (!isSecond && !SrcIsDuplicatedConst(def, 1, ScalarMask[channel], &number)) return nullptr;
      source = isSecond ? 1 : 2;
      sum += static_cast<int32_t>(number.value);
    } else if (def->op() != IrMovFloat || def->clamp || def->shift != 0) {
      return nullptr;
    }
    if (source == 0) return nullptr;
    value = &def->In(source);
    // Kept channels stay where they are, so the swizzle of that input isn't applied.
    if (!(def->HasPWInput() && source == def->NumInputs())) channel = value->swizzle[channel];
  }
  return nullptr;
}

IRInst* LoadAddress(IRInst* access, int32_t* element) {
  if (IRInst* index = FindLoopIndex(access->In(2), element)) return index;
  CFG* cfg = access->cfg;
  // Where registers have an index of their own, constants don't know it.
  const bool isOwn = cfg->chip->common.indexInTrans && access->op() != IrCbLoad;
  IRInst* address = NewIRInst(isOwn ? IrMovaFloorGprInt : IrMovaFloorInt, cfg);
  address->SetDest(RegA, 0);
  address->mask = ScalarMask[0];
  address->CopyOperand(1, access->In(2));
  // The address is written to x, so x must read the channel that the access used as its index.
  address->In(1).swizzle = ScalarSwizzle[access->In(2).swizzle[0] & 3];
  access->block->InsertBefore(access, address);
  return address;
}

// Arrays in loops move in any case, the others only when the flag is on.
void PutArraysInRegisters(CFG* cfg) {
  ArrayPlacer(cfg).Run(cfg->chip->Registers(cfg).temps,
                       cfg->compiler->OptFlagIsOn(sc::SCFLAG_TRANSFORM_SCRATCH));
}
// This can follow the other one: arrays that have moved have size 0, and arrayRegisters counts on
// from where it stood.
void PutArraysInRegisters(CFG* cfg, int32_t registers) { ArrayPlacer(cfg).Run(registers, true); }

}  // namespace ilc
