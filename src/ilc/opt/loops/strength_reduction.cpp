/*
 * Turns products of a loop counter and a fixed number, and sums that serve as addresses, into an
 * extra phi that an addition steps in each iteration. A first walk numbers the blocks and marks
 * the addresses, and must finish before the second, whose tests for what lies in a loop compare
 * those numbers. The second walk traces the inputs of each candidate to a counter and makes the
 * candidate a move from the new phi or its update. A table keeps what was built, so equal
 * operations on one counter share a phi.
 */
#include "ilc/opt/loops/strength_reduction.h"

#include "ilc/opt/loops/iterations.h"
#include "ilc/opt/values/compute.h"
#include "ilc/opt/values/operations.h"
#include "ilc/opt/values/trace.h"

namespace ilc {
namespace {

class StrengthReducer {
 public:
  explicit StrengthReducer(CFG* cfg)
      : cfg_(cfg),
        order_(&cfg->compiler->passArena, cfg->numBlocks),
        isAddress_(&cfg->compiler->passArena, static_cast<uint32_t>(cfg->numInsts)),
        reduced_(&cfg->compiler->passArena) {}

  void Run() {
    uint32_t order = 0;
    for (const Block* block : cfg_->blocks) {
      order_[block->id] = ++order;
      for (const IRInst* inst : block->insts) MarkAddress(inst);
    }
    // Results build on each other in this order: once i * 12 is a move from a new phi, a later
    // address sum base + i * 12 traces to that phi, which is a counter like any other.
    for (Block* block : cfg_->blocks)
      for (IRInst* inst : block->insts) Reduce(inst);
  }

 private:
  // x, x + step, x + 2 * step ... in one channel of a header's phi.
  struct Counter {
    IRInst* phi = nullptr;
    int channel = 0;
    Value update = {};  // what it is in the next iteration
    Value step = {};
  };
  // What was made of an operation.
  struct Reduced {
    Op op;
    Value counter;
    Value number;
    IRInst* phi;
    IRInst* update;
  };
  struct ByOperation {
    static constexpr bool kOrderIsStable = true;
    static uint32_t HashOf(const Value& value) {
      return value.leader ? 4 * static_cast<uint32_t>(value.leader->id) + value.channel : value.bits;
    }
    static uint32_t Hash(const Reduced& r) {
      return sc::HashInt32(HashOf(r.counter) ^ sc::HashInt32(HashOf(r.number) + static_cast<uint32_t>(r.op)));
    }
    // The phi and the update stay out of the comparison, so a key that has null for both finds the
    // finished entry.
    static bool Equal(const Reduced& a, const Reduced& b) {
      return a.op == b.op && a.counter == b.counter && a.number == b.number;
    }
  };

  void MarkAddress(const IRInst* access) {
    const int input = access->op() == IrUavStore || access->op() == IrUavLoad       ? 2
                      : access->Has<FetchPayload>() && !access->Is(Attr::TexSample) ? 1
                                                                                    : 0;
    if (IRInst* address = access->GetParm(input)) isAddress_[address->id] = true;
  }

  // Relies on a loop's blocks standing in one run from the header on; the postFooter counts as
  // outside.
  bool IsInside(const Block* block, const LoopRegion* loop) const {
    return order_[loop->header->id] <= order_[block->id] && order_[block->id] < order_[loop->postFooter->id];
  }
  // Has one value while the loop runs.
  bool IsFixed(const Value& value, const LoopRegion* loop) const {
    return value.IsConstant() || (value.kind == Value::Channel &&
                                  (value.leader->IsLoadConst() || !IsInside(value.leader->block, loop)));
  }

  // Whether input i is read as it stands.
  static bool IsPlain(const IRInst* inst, int i) { return !inst->In(i).negate && !inst->In(i).absolute; }

  // Takes x as well as x + step. An addition is accepted only if it is the very update of the phi
  // behind one of its inputs: where x steps by 4, x + 8 is no counter. A null phi in the result
  // means that none was found.
  Counter CounterOf(const Value& value) const {
    if (value.kind != Value::Channel) return {};
    if (value.leader->op() == IrAddInt)
      for (int i : {1, 2}) {
        const Value counter = TraceValue(value.leader->In(i), value.channel);
        if (counter.kind != Value::Channel || counter.leader->op() != IrPhi) continue;
        const Counter found = CounterOf(counter);
        if (found.phi && found.update == value) return found;
      }
    IRInst* phi = value.leader;
    if (phi->op() != IrPhi || !phi->block->IsLoopHeader() || phi->destType != RegR) return {};
    const LoopRegion* loop = phi->block->loop;
    if (phi->NumInputs() != 2 || !phi->GetParm(1) || !phi->GetParm(2)) return {};
    const Value update = TraceValue(phi->In(BackEdgeOf(loop)), value.channel);
    if (update.kind != Value::Channel || update.leader->op() != IrAddInt || !IsPlain(update.leader, 1) ||
        !IsPlain(update.leader, 2))
      return {};
    // The phi may stand on either side of the addition: with i = 2, the step is input 1. A step
    // that changed inside the loop couldn't be multiplied once before it.
    for (int i : {1, 2}) {
      const Value step = TraceValue(update.leader->In(3 - i), update.channel);
      if (TraceValue(update.leader->In(i), update.channel) == value && IsFixed(step, loop))
        return {phi, value.channel, update, step};
    }
    return {};
  }

  // In the low 32 bits (x + step) * n equals x * n + step * n even when it wraps, signed or not,
  // so products need no check of their range.
  void Reduce(IRInst* inst) {
    const bool isProduct = inst->op() == IrMulLowInt || inst->op() == IrMulLowUInt;
    const bool isSum = inst->op() == IrAddInt && isAddress_.Get(inst->id);
    const int channel = WrittenChannel(inst->mask);
    if ((!isProduct && !isSum) || channel < 0 || inst->destType != RegR || !IsPlain(inst, 1) ||
        !IsPlain(inst, 2))
      return;
    for (int i : {1, 2}) {
      const Value value = TraceValue(inst->In(i), PositionRead(inst, i, channel));
      const Value number = TraceValue(inst->In(3 - i), PositionRead(inst, 3 - i, channel));
      const Counter counter = CounterOf(value);
      // The counter's own update must stay an addition, since CounterOf recognises the counter by
      // it.
      if (!counter.phi || counter.update.leader == inst) continue;
      const LoopRegion* loop = counter.phi->block->loop;
      if (!IsInside(inst->block, loop) || !IsFixed(number, loop)) continue;
      const Reduced reduced = FindOrCreate(inst->op(), counter, number);
      inst->SetOpCode(IrMovFloat);
      inst->SetParm(1, value == counter.update ? reduced.update : reduced.phi);
      inst->In(1).swizzle = ScalarSwizzle[0];
      return;
    }
  }

  Reduced FindOrCreate(Op op, const Counter& counter, const Value& number) {
    // The key names the phi even if the operation read x + step, so both uses find one entry.
    Reduced reduced = {op, Value::Of(counter.phi, counter.channel), number, nullptr, nullptr};
    if (const Reduced* known = reduced_.Find(reduced)) return *known;
    Block* header = counter.phi->block;
    const int entry = EntryEdgeOf(header->loop);
    Block* before = header->predecessors[entry - 1];
    const auto place = [before](IRInst* inst) { before->AppendBeforeControl(inst); };

    // For x = 2, 5, 8 and a number of 4, a product starts at 2 * 4 = 8 and steps by 3 * 4 = 12: 8,
    // 20, 32. A sum starts at 2 + 4 = 6 and keeps the step of 3.
    IRInst* first = NewOperation(cfg_, op, TraceValue(counter.phi->In(entry), counter.channel), number);
    place(first);
    Value step = counter.step;
    if (op != IrAddInt) {
      IRInst* product = NewOperation(cfg_, op, step, number);
      place(product);
      step = Value::Of(product, 0);
    }
    IRInst* phi = reduced.phi = NewIRInst(IrPhi, cfg_);
    phi->SetDest(RegR, phi->id);
    phi->AddInput();
    phi->AddInput();
    header->Insert(phi);
    IRInst* update = reduced.update = NewOperation(cfg_, IrAddInt, Value::Of(phi, 0), step);
    // Right behind the old update, so that whatever comes late enough to read x + step can read
    // the new update too.
    IRInst* known = counter.update.leader;
    known->block->InsertAfter(known, update);
    phi->SetParm(entry, first);
    phi->SetParm(BackEdgeOf(header->loop), update);
    reduced_.Insert(reduced);
    return reduced;
  }

  CFG* const cfg_;
  sc::Vector<uint32_t> order_;  // of blocks, by their ids
  sc::Vector<bool> isAddress_;  // by instruction id
  sc::InternalHashTable<Reduced, ByOperation> reduced_;
};

}  // namespace

void ReduceStrength(CFG* cfg) { StrengthReducer(cfg).Run(); }

}  // namespace ilc
