/*
 * Rewrites reads and writes of shared registers in one walk over the blocks. A read becomes an
 * element that names the register, and a move out of it. A write with an address gets that address
 * as a resource. Any other write looks for the operation that computed its value from the
 * register's old one, which then reads the element and writes the register itself. Reads must be
 * rewritten before the writes behind them, as a write knows its read by the new form.
 */
#include "ilc/sched/shared_registers.h"

#include "ilc/groups/place.h"
#include "ilc/groups/slots.h"
#include "ilc/sched/arrays.h"

namespace ilc {
namespace {

bool IsState(const IRInst* def) { return def && def->destType == RegSR; }

// The move out of a shared register that an input reads, if it reads all as it is.
IRInst* ReadBy(const Operand& input) {
  IRInst* move = input.parm();
  const bool isRead = move && move->op() == IrMovFloat && move->destType == RegR && move->GetParm(1) &&
                      IsArrayElement(move->GetParm(1)) && IsSharedElement(move->GetParm(1));
  // Join puts the element in this move's place and keeps the operation's own swizzle, which is
  // right only if the move changes no channel.
  return isRead && IsStraightSwizzle(move->In(1).swizzle) ? move : nullptr;
}

class SharedRegisterFitter {
 public:
  explicit SharedRegisterFitter(CFG* cfg) : cfg_(cfg) {}

  void Run() {
    for (Block* block : cfg_->blocks)
      for (IRInst* inst : block->insts)
        if (inst->op() == IrProjection && inst->destType == RegR && IsState(inst->GetParm(1)))
          ReadElement(inst);
        else if (inst->op() == IrMovFloat && IsState(inst))
          Write(inst);
  }

 private:
  void ReadElement(IRInst* read) {
    IRInst* state = read->GetParm(1);
    IRInst* element = NewIRInst(IrProjection, cfg_);
    element->SetDest(RegTBI, element->id);
    element->destOffset = state->destNumber;
    element->SetParm(1, state);
    read->block->InsertBefore(read, element);
    read->SetOpCode(IrMovFloat);
    read->SetParm(1, element);
    read->In(1).swizzle = DefaultSwizzleFromMask(read->mask);
  }

  void Write(IRInst* write) {
    write->SetPWInput(nullptr);  // other channels stay by themselves
    if (write->NumInputs() > 1) {
      int32_t first = 0;
      // LoadAddress gets the write while it still has all its inputs; then only the value stays,
      // as input 1.
      IRInst* address = LoadAddress(write, &first);
      write->TruncateInputs(1);
      write->AddResource(address);
      return;
    }
    if (IRInst* operation = FindChange(write)) Join(operation, write);
  }

  // The operation on the register's old value whose result is written.
  static IRInst* FindChange(const IRInst* write) {
    const Operand& result = write->In(1);
    IRInst* operation = result.parm();
    // The operation can go down to the write, as both share a block and nothing else reads the
    // result. A modifier, clamp or shift would be lost, since Join drops the write.
    if (!operation || operation->block != write->block || !operation->HasSingleUse() ||
        !operation->Is(Attr::Alu) || operation->Is(Attr::Lds) || operation->Is(Attr::Move) ||
        operation->HasPWInput() || result.negate || result.absolute || write->clamp || write->shift != 0)
      return nullptr;
    const SlotNeed need = SlotNeedOf(operation);
    if (need != SlotNeed::Channels && (need != SlotNeed::Trans || WrittenChannel(write->mask) < 0))
      return nullptr;
    // The operation takes over the write's mask, so each channel must come from the same one: a
    // write of y that reads the result's x is refused.
    for (int c = 0; c < 4; ++c)
      if (write->mask[c] != kMasked && (result.swizzle[c] != c || operation->mask[c] != kWritten))
        return nullptr;
    for (int i = 1; i <= operation->OperationInputs(); ++i)
      if (const IRInst* read = ReadBy(operation->In(i)); read && IsLatest(read, write)) return operation;
    return nullptr;
  }

  static bool IsLatest(const IRInst* read, const IRInst* write) {
    if (read->GetParm(1)->destOffset != write->destNumber) return false;
    // A nearer write of the same register, or the start of the block, ends the walk before it
    // meets the read; then the value read may be out of date.
    const IRInst* inst = write->Prev();
    while (inst && inst != read && !(IsState(inst) && inst->destNumber == write->destNumber))
      inst = inst->Prev();
    return inst == read;
  }

  static void Join(IRInst* operation, IRInst* write) {
    Block* block = write->block;
    operation->Remove();
    block->InsertBefore(write, operation);
    for (int i = 1; i <= operation->OperationInputs(); ++i) {
      IRInst* read = ReadBy(operation->In(i));
      if (!read || read->GetParm(1)->destOffset != write->destNumber) continue;
      operation->SetParm(i, read->GetParm(1));
      // A move that feeds two inputs is still used after the first is replaced, and can go only
      // with the second.
      read->KillIfNotUsed();
    }
    operation->mask = write->mask;
    operation->SetDest(RegSR, write->destNumber);
    operation->Mark(InstRoot);
    write->ReplaceUses(operation);
    write->Kill();
  }

  CFG* const cfg_;
};

}  // namespace

void FitSharedRegisters(CFG* cfg) {
  if (cfg->compute.sharedRegisters != 0) SharedRegisterFitter(cfg).Run();
}

}  // namespace ilc
