/*
 * Moves a shift by a constant from a sum onto its terms, where several such sums have one term in
 * common. Note collects each (base + term) << count and chains those with equal base and count
 * through a hash table. Rewrite then takes one chain at a time, emits the shifted base ahead of
 * its first member and turns every member into a sum of that and its own scaled term. It gains
 * because a product with a constant can take the shift into its factor. Dominators must be found
 * beforehand, as the shared value has to be computed before each of its readers.
 */
#include "ilc/opt/rules/share_bases.h"

#include "ilc/ir/dominators.h"
#include "ilc/opt/values/compute.h"
#include "ilc/opt/values/operations.h"
#include "ilc/opt/values/trace.h"
#include "sc/core/hash.h"

namespace ilc {
namespace {

class BaseSharer {
 public:
  explicit BaseSharer(CFG* cfg)
      : cfg_(cfg),
        dominators_(cfg),
        shifts_(&cfg->compiler->passArena, 16),
        groups_(&cfg->compiler->passArena) {}

  // A chain is complete only when all blocks have been seen, so nothing is rewritten before that.
  // Rewriting also puts new instructions into the blocks, which this first loop mustn't walk over.
  void Run() {
    for (Block* block : cfg_->blocks)
      for (IRInst* inst : block->insts) Note(inst);
    for (uint32_t i = 0; i < shifts_.size(); ++i)
      if (shifts_[i].isFirst) Rewrite(i);
  }

 private:
  // (base + term) << count, in one channel.
  struct Shift {
    IRInst* inst;
    Value base;
    Value term;
    uint32_t count;
    // Counted from 1 like Group::last, so the member itself is at shifts_[next - 1].
    uint32_t next;  // with the same base and count; 0: there is none
    bool isFirst;
  };
  // The last of those with one base, by its place from 1 on.
  struct Group {
    Value base;
    uint32_t count;
    uint32_t last;
  };
  struct ByBase {
    static constexpr bool kOrderIsStable = true;
    static uint32_t Hash(const Group& group) {
      return sc::HashInt32(4 * static_cast<uint32_t>(group.base.leader->id) + group.base.channel +
                           (group.count << 24));
    }
    // `last` isn't compared or hashed, which is what lets Note change it inside the table.
    static bool Equal(const Group& a, const Group& b) { return a.base == b.base && a.count == b.count; }
  };

  // An operand with a sign or an absolute value gives an empty Value, so that no caller takes it
  // for the plain number.
  static Value Read(const IRInst* inst, int i, int channel) {
    const Operand& input = inst->In(i);
    return input.negate || input.absolute ? Value{} : TraceValue(input, PositionRead(inst, i, channel));
  }

  void Note(IRInst* inst) {
    const int channel = WrittenChannel(inst->mask);
    if (inst->op() != IrLshlInt || inst->destType != RegR || channel < 0) return;
    const Value sum = Read(inst, 1, channel), count = Read(inst, 2, channel);
    // If others read the sum too, it would have to stay, and the rewrite would only add work.
    if (!count.IsConstant() || sum.kind != Value::Channel || sum.leader->op() != IrAddInt ||
        !sum.leader->HasSingleUse())
      return;
    const Value terms[] = {Read(sum.leader, 1, sum.channel), Read(sum.leader, 2, sum.channel)};
    for (const int i : {0, 1}) {
      // The base has to be a computed value, while the other term may also be a constant.
      if (terms[i].kind != Value::Channel || terms[1 - i].kind == Value::Unseen) continue;
      // The term that is a product is the better one to take the factor.
      if (i == 0 && IsProduct(terms[0]) && !IsProduct(terms[1])) continue;
      // A shift reads only the low five bits of its count, so 34 and 2 land in the same group.
      shifts_.push_back({inst, terms[i], terms[1 - i], count.bits & 31, 0, true});
      const Group group = {terms[i], count.bits & 31, shifts_.size()};
      if (Group* known = const_cast<Group*>(groups_.Find(group))) {
        shifts_[known->last - 1].next = group.last;
        shifts_.back().isFirst = false;
        known->last = group.last;
      } else {
        groups_.Insert(group);
      }
      return;
    }
  }

  // A product with a constant, that nobody else reads.
  static bool IsProduct(const Value& value) {
    // Another reader would keep the old product alive beside the scaled one.
    if (value.kind != Value::Channel || !value.leader->HasSingleUse()) return false;
    switch (value.leader->op()) {
      case IrLshlInt:
      case IrMulLowInt:
      case IrMulLowUInt:
      case IrMulInt24:
      case IrMulUint24:
        return Read(value.leader, 2, value.channel).IsConstant() &&
               Read(value.leader, 1, value.channel).kind == Value::Channel;
      default:
        return false;
    }
  }

  // Either the whole chain is rewritten or none of it: all members are checked before the first
  // instruction is emitted.
  void Rewrite(uint32_t first) {
    // Each product saves one shift, and the shifted base costs one. Terms that aren't products
    // need a shift of their own and save nothing. So one product only breaks even, and two save an
    // operation.
    constexpr int kWorthIt = 2;
    int products = 0;
    const IRInst* top = shifts_[first].inst;
    for (uint32_t i = first + 1; i != 0; i = shifts_[i - 1].next) {
      // The base is emitted in front of the first member and would not be computed on a path that
      // goes around it.
      if (!dominators_.Dominates(top, shifts_[i - 1].inst)) return;
      products += IsProduct(shifts_[i - 1].term);
    }
    if (products < kWorthIt) return;
    const uint32_t count = shifts_[first].count;
    const Value base = Emit(shifts_[first].inst, IrLshlInt, shifts_[first].base, count);
    for (uint32_t i = first + 1; i != 0; i = shifts_[i - 1].next) {
      IRInst* inst = shifts_[i - 1].inst;
      const Value term = Scaled(inst, shifts_[i - 1].term, count);
      // The shift itself becomes the sum, so its readers need no change. (x + 12 * a) << 2 turns
      // into (x << 2) + 48 * a, which is the same modulo 2^32.
      inst->SetOpCode(IrAddInt);
      int k = 0;
      for (const Value& value : {base, term}) {
        inst->SetParm(++k, value.leader);
        inst->In(k).swizzle = ScalarSwizzle[value.channel];
      }
    }
  }

  // The term times 2 to the power of `count`.
  static Value Scaled(IRInst* position, const Value& term, uint32_t count) {
    constexpr uint32_t kShort =
        1 << 23;  // what the operations on 24 bits take, whether they have signs or not
    if (IsProduct(term)) {
      const Op op = term.leader->op();
      const Value x = Read(term.leader, 1, term.channel);
      const uint32_t factor = Read(term.leader, 2, term.channel).bits;
      const bool isShort = op == IrMulInt24 || op == IrMulUint24;
      // (a << 3) << 2 is a << 5. From 32 on the count would wrap to a small one, so the term is
      // shifted a second time instead.
      if (op == IrLshlInt && (factor & 31) + count < 32) return Emit(position, op, x, (factor & 31) + count);
      // A full product wraps like the shift does, so its factor may lose high bits. A short one
      // must stay below 2^23: for a count of 2 the old factor has to be below 2097152. Negative
      // factors are large numbers here and fall through to the shift.
      if (op != IrLshlInt && (!isShort || factor < kShort >> count))
        return Emit(position, op, x, factor << count);
    }
    return Emit(position, IrLshlInt, term, count);
  }

  // Placed right before its reader, where the operands of the old sum are already computed.
  static Value Emit(IRInst* position, Op op, const Value& a, uint32_t number) {
    IRInst* inst = NewOperation(position->cfg, op, a, Value::OfBits(number));
    position->block->InsertBefore(position, inst);
    return Value::Of(inst, 0);
  }

  CFG* const cfg_;
  Dominators dominators_;
  sc::Vector<Shift> shifts_;
  sc::InternalHashTable<Group, ByBase> groups_;
};

}  // namespace

void ShareScaledBases(CFG* cfg) {
  FindDominators(cfg);
  BaseSharer(cfg).Run();
}

}  // namespace ilc
