#include "ilc/opt/memory/share_accesses.h"

#include <cstring>

#include "ilc/ir/dominators.h"
#include "ilc/ir/fields.h"
#include "sc/core/hash.h"

namespace ilc {
namespace {

// What an access has besides its inputs, as bytes.
struct Details {
  explicit Details(const IRInst* inst) {
    if (inst->Has<FetchPayload>()) Add(inst->Data<FetchPayload>());
    if (inst->Has<UavPayload>()) Add(inst->Data<UavPayload>());
  }
  template <class Payload>
  void Add(Payload payload) {
    VisitFields(payload, *this);
  }
  template <class T>
  void operator()(const char*, const T& field) {
    static_assert(std::is_trivially_copyable_v<T>);
    assert(size + sizeof field <= sizeof bytes);
    std::memcpy(bytes + size, &field, sizeof field);
    size += sizeof field;
  }
  friend bool operator==(const Details& a, const Details& b) {
    return a.size == b.size && std::memcmp(a.bytes, b.bytes, a.size) == 0;
  }

  uint8_t bytes[256];
  size_t size = 0;
};

struct Access {
  IRInst* inst;
  const LoopRegion* loop;  // the innermost one around it
  uint32_t epoch;          // fences before it
};
struct ByInputs {
  static constexpr bool kOrderIsStable = true;
  static uint32_t Hash(const Access& access) {
    uint32_t hash = static_cast<uint32_t>(access.inst->op());
    for (int i = 1; i <= access.inst->NumInputs(); ++i)
      if (const IRInst* def = access.inst->GetParm(i))
        hash = sc::HashInt32(hash + static_cast<uint32_t>(def->id));
    return hash;
  }
  static bool Equal(const Access& a, const Access& b) {
    const IRInst &x = *a.inst, &y = *b.inst;
    if (x.op() != y.op() || x.mask != y.mask || x.clamp != y.clamp || x.shift != y.shift ||
        x.NumInputs() != y.NumInputs() || x.HasPWInput() != y.HasPWInput() || x.rounding != y.rounding ||
        x.denormals != y.denormals || x.precise != y.precise)
      return false;
    for (int i = 1; i <= x.NumInputs(); ++i) {
      const Operand &p = x.In(i), &q = y.In(i);
      if (p.parm() != q.parm() || p.swizzle != q.swizzle || p.negate != q.negate || p.absolute != q.absolute)
        return false;
    }
    return Details(&x) == Details(&y);
  }
};

class AccessSharer {
 public:
  explicit AccessSharer(CFG* cfg) : cfg_(cfg), dominators_(cfg), accesses_(&cfg->compiler->passArena) {}

  void Run(bool onlyFetches) {
    const LoopRegion* loop = nullptr;
    for (Block* block : cfg_->blocks) {
      if (block->IsLoopHeader()) loop = block->loop;
      for (IRInst* inst : block->insts) {
        epoch_ += inst->Is(Attr::Fence);
        if (IsFetch(inst) || (!onlyFetches && (IsUavAccess(inst) || IsSumOrProduct(inst))))
          Visit({inst, loop, epoch_});
      }
      if (block->Is(BlockKind::PostLoopFooter)) loop = block->loop->outer;
    }
  }

 private:
  static bool IsFetch(const IRInst* inst) {
    return inst->destType == RegR && inst->Has<FetchPayload>() && !inst->Data<FetchPayload>().uavResource &&
           !inst->Data<FetchPayload>().params.unshared && !inst->Is(InstRoot);
  }
  // Whether the instruction accesses a UAV, where other waves may write, too. Only fences and new iterations
  // have to show what they wrote.
  static bool IsUavAccess(const IRInst* inst) {
    return (inst->op() == IrUavLoad || inst->op() == IrUavStore) && !inst->Data<UavPayload>().glcRequest;
  }

  // Values of other operations are shared only where they are known already.
  static bool IsSumOrProduct(const IRInst* inst) {
    return (inst->op() == IrAddFloat || inst->op() == IrMulFloat) && inst->destType == RegR &&
           !inst->HasPWInput();
  }

  void Visit(const Access& access) {
    IRInst* const inst = access.inst;
    const Access* known = accesses_.Find(access);
    if (!known || !known->inst->IsAlive() ||
        (IsUavAccess(inst) && (known->loop != access.loop || known->epoch != access.epoch))) {
      accesses_.Insert(access);
      return;
    }
    IRInst* const first = known->inst;
    const bool isThere = inst->op() != IrUavStore && dominators_.Dominates(first, inst);
    if (!isThere && !MoveBeforeIf(first, inst)) {
      accesses_.Insert(access);
      return;
    }
    inst->ReplaceUses(first);
    inst->Kill();
  }

  static bool KillsPixels(const Block* block) {
    for (const IRInst* inst : block->insts)
      if (inst->Is(Attr::Kill)) return true;
    return false;
  }

  // Whether both stand at the beginning of an if's paths, and can stand before it as well.
  bool MoveBeforeIf(IRInst* first, const IRInst* second) {
    Block *const path = first->block, *const other = second->block;
    if (path->predecessors.size() != 1 || other->predecessors.size() != 1 || path == other ||
        path->predecessors[0] != other->predecessors[0] || !path->predecessors[0]->IsIfHeader())
      return false;
    Block* const header = path->predecessors[0];
    for (int i = 1; i <= first->NumInputs(); ++i)
      if (const IRInst* def = first->GetParm(i))
        if (!dominators_.Dominates(def->block, header)) return false;
    // Nobody else may look at the memory as it was before a store.
    const IRInst* state = first->op() == IrUavStore ? first->GetParm(first->NumInputs()) : nullptr;
    if (state && (state->NumUses() != 2 || KillsPixels(path) || KillsPixels(other))) return false;
    first->Remove();
    header->AppendBeforeControl(first);
    return true;
  }

  CFG* const cfg_;
  Dominators dominators_;
  sc::InternalHashTable<Access, ByInputs> accesses_;
  uint32_t epoch_ = 0;
};

}  // namespace

void ShareAccesses(CFG* cfg) {
  FindDominators(cfg);
  AccessSharer(cfg).Run(false);
}

void ShareFetches(CFG* cfg) {
  FindDominators(cfg);
  AccessSharer(cfg).Run(true);
}

}  // namespace ilc
