#include "ilc/asm/return_buffers.h"

namespace ilc {
namespace {

constexpr int kPlaceChannel = 1;  // of an atomic's data: the word of the buffer

class ReturnBufferReader {
 public:
  explicit ReturnBufferReader(CFG* cfg) : cfg_(cfg) {}

  void Run() {
    for (Block* block : cfg_->blocks)
      for (IRInst* inst : block->insts)
        if (inst->Is(Attr::UavStore) && inst->Data<UavPayload>().returnsOld) Read(inst);
    MergeInputs();
  }

 private:
  void Read(IRInst* atomic) {
    if (cfg_->shaderType != ShaderType::Compute)
      cfg_->compiler->Fail(sc::SCERR_UNSUPPORTED_INSTRUCTION, "only work-items get what an atomic operation found");
    IRInst* place = PlaceFor(atomic);
    NamePlace(atomic, place);
    for (Operand *use = atomic->readers().first(), *next; use; use = next) {
      next = use->NextReader();
      IRInst* found = use->reader();
      if (found->op() != IrProjection || !RegTypeIsGpr(found->destType)) continue;
      found->SetOpCode(IrRbufLoad);
      found->Data<UavPayload>().uav = atomic->Data<UavPayload>().uav;
      found->SetParm(2, place);
      found->In(2).swizzle = {{0, kAny, kAny, kAny}};
    }
  }

  // UAVs may share a buffer.
  IRInst* PlaceFor(IRInst* atomic) {
    constexpr int32_t kWordsOfItem = 16;
    if (!item_) item_ = GenerateInitializationCode(cfg_->registers.FindOrCreate(RegA_TIDF, 0), cfg_);
    IRInst* first = Insert(atomic, IrMulLowInt, ScalarMask[0]);
    first->SetParm(1, item_);
    first->In(1).swizzle = ScalarSwizzle[0];
    SetConstArg(first, 2, kWordsOfItem);
    IRInst* place = Insert(atomic, IrAddInt, ScalarMask[0]);
    place->SetParm(1, first);
    place->In(1).swizzle = ScalarSwizzle[0];
    SetConstArg(place, 2, int32_t{atomic->Data<UavPayload>().uav});
    return place;
  }

  void NamePlace(IRInst* atomic, IRInst* place) {
    IRInst* data = Insert(atomic, IrMovFloat, SubMasks(kWriteAll, ScalarMask[kPlaceChannel]));
    data->CopyOperand(1, atomic->In(1));
    IRInst* both = Insert(atomic, IrMovFloat, ScalarMask[kPlaceChannel]);
    both->SetParm(1, place);
    both->In(1).swizzle = ScalarSwizzle[0];
    both->SetPWInput(data);
    atomic->SetParm(1, both);
    atomic->In(1).swizzle = kXYZW;
    atomic->In(1).negate = atomic->In(1).absolute = false;
  }

  // The chip supplies each number once.
  void MergeInputs() {
    IRInst* known[kRegTypeCount] = {};
    for (IRInst* inst : cfg_->entry->insts) {
      if (inst->op() != IrLoadTemp) continue;
      IRInst*& first = known[inst->destType];
      if (!first) {
        first = inst;
        continue;
      }
      inst->ReplaceUses(first);
      inst->Kill();
    }
  }

  IRInst* Insert(IRInst* before, Op op, SwizzleOrMaskInfo mask) {
    IRInst* inst = NewIRInst(op, cfg_);
    inst->SetDest(RegR, inst->id);
    inst->mask = mask;
    before->block->InsertBefore(before, inst);
    return inst;
  }

  CFG* const cfg_;
  IRInst* item_ = nullptr;
};

}  // namespace

void ReadReturnBuffers(CFG* cfg) { ReturnBufferReader(cfg).Run(); }

}  // namespace ilc
