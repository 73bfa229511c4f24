// A chain is taken apart into what it adds up and what it subtracts, and its own instructions are linked
// anew: constants become one, what is the same in all channels is computed in one channel, and the rest
// becomes a tree. What is known first is added first.
#include "ilc/opt/rules/balance_chains.h"

#include <algorithm>

#include "ilc/opt/values/operations.h"
#include "ilc/opt/values/value.h"

namespace ilc {
namespace {

constexpr uint32_t kShortest = 4;  // operations

class ChainBalancer {
 public:
  explicit ChainBalancer(CFG* cfg)
      : cfg_(cfg),
        isFast_(cfg->compiler->OptFlagIsOn(sc::SCFLAG_NO_IEEE)),
        visit_(cfg->NewVisit()),
        links_(&cfg->compiler->passArena, 16),
        added_(&cfg->compiler->passArena, 16),
        subtracted_(&cfg->compiler->passArena, 16),
        queue_(&cfg->compiler->passArena, 16),
        places_(&cfg->compiler->passArena, 64) {}

  void Run() {
    for (Block* block : cfg_->blocks) {
      FindPlaces(block);
      for (IRInst *inst = block->insts.Last(), *next; inst; inst = next) {
        next = inst->Prev();
        if (inst->visit == visit_ || !MayRegroup(inst)) continue;
        Balance(inst);
        next = inst->Prev();  // instructions have moved
      }
    }
  }

 private:
  // What an operation reads, for each channel that the chain writes.
  struct Leaf {
    IRInst* def = nullptr;  // null: numbers
    SwizzleOrMaskInfo selectors = kAnySwizzle;
    bool negate = false;
    bool absolute = false;
    uint32_t numbers[4] = {};
  };
  using Leaves = sc::Vector<Leaf>;
  struct Link {
    IRInst* inst;
    SwizzleOrMaskInfo selectors;  // as the chain's last operation sees it
    bool isSubtracted;
    uint32_t depth;
  };

  static bool IsSum(Op op) { return op == IrAddInt || op == IrSubInt; }

  bool MayRegroup(const IRInst* inst) const {
    switch (inst->op()) {
      case IrAddInt:
      case IrSubInt:
      case IrMulLowInt:
      case IrMulLowUInt:
      case IrAndInt:
      case IrOrInt:
      case IrXorInt:
      case IrMaxInt:
      case IrMinInt:
      case IrMaxUInt:
      case IrMinUInt:
        break;
      case IrMaxFloat:
      case IrMinFloat:
      case IrMaxDx10:
      case IrMinDx10:
        if (inst->precise) return false;
        break;
      case IrAddFloat:
      case IrMulFloat:
      case IrMulIEEE:
        if (!isFast_ || inst->precise) return false;
        break;
      default:
        return false;
    }
    return inst->destType == RegR &&
           (!inst->cfg->ops().IsScalarOp(inst->op()) || WritesOneChannel(RemoveOneZeroes(inst->mask)));
  }

  // What input i gives for each channel, by way of `outer`.
  SwizzleOrMaskInfo Selectors(const IRInst* inst, int i, SwizzleOrMaskInfo outer) const {
    for (int c = 0; c < 4; ++c)
      if (outer[c] != kAny) outer[c] = inst->In(i).swizzle[PositionRead(inst, i, outer[c])];
    return outer;
  }

  // Whether the input continues the chain: nobody else reads it, and nothing was done to it.
  bool IsLink(const IRInst* inst, const Operand& input, SwizzleOrMaskInfo selectors) const {
    const IRInst* def = input.parm();
    if (!def || (def->op() != inst->op() && (!IsSum(def->op()) || !IsSum(inst->op()))) ||
        def->block != inst->block || !def->HasSingleUse() || def->HasPWInput() || def->destType != RegR ||
        def->shift != 0 || def->clamp || input.negate || input.absolute || def->precise ||
        def->rounding != inst->rounding || def->denormals != inst->denormals)
      return false;
    for (int c = 0; c < 4; ++c)
      if (selectors[c] != kAny && (!SrcChannelHasData(selectors[c]) || def->mask[selectors[c]] != kWritten))
        return false;
    return true;
  }

  // The older forms of minimum and maximum give their second term for a NaN: it comes out only where it is
  // the last term. So the terms stay in the program's order.
  bool KeepsOrder() const { return !isFast_ && (op_ == IrMaxFloat || op_ == IrMinFloat); }

  void Balance(IRInst* root) {
    root_ = root;
    op_ = root->op() == IrSubInt ? IrAddInt : root->op();
    channels_ = DefaultSwizzleFromMask(root->mask);
    if (FindBroadcastSwizzle(channels_) < 0) return;
    Collect();
    const bool isImproved = !KeepsOrder() && (FoldNumbers() | HasScalars());
    if (!isImproved && (links_.size() < kShortest || IsBalanced())) return;
    Rebuild();
  }

  void Collect() {
    links_.clear();
    added_.clear();
    subtracted_.clear();
    links_.push_back({root_, channels_, false, 1});
    for (uint32_t i = 0; i < links_.size(); ++i) {
      const Link link = links_[i];
      link.inst->visit = visit_;
      for (const int k : {2, 1}) {
        const Operand& input = link.inst->In(k);
        const SwizzleOrMaskInfo selectors = Selectors(link.inst, k, link.selectors);
        const bool isSubtracted = link.isSubtracted != (k == 2 && link.inst->op() == IrSubInt);
        if (IsLink(link.inst, input, selectors) && !(k == 2 && KeepsOrder()))
          links_.push_back({input.parm(), selectors, isSubtracted, link.depth + 1});
        else
          (isSubtracted ? subtracted_ : added_)
              .push_back({input.parm(), selectors, input.negate, input.absolute, {}});
      }
    }
    for (Leaves* leaves : {&added_, &subtracted_}) {
      std::reverse(leaves->begin(), leaves->end());
      if (KeepsOrder()) break;
      std::stable_sort(leaves->begin(), leaves->end(),
                       [this](const Leaf& a, const Leaf& b) { return OrderOf(a) < OrderOf(b); });
    }
  }

  // The place in the block where the leaf is computed, 0 if it is there from the start.
  uint32_t OrderOf(const Leaf& leaf) const {
    return leaf.def && leaf.def->block == root_->block ? leaf.def->order : 0;
  }

  // A tree has as few levels as it can.
  bool IsBalanced() const {
    uint32_t fewest = 0;
    while (1u << fewest < links_.size() + 1) ++fewest;
    return links_.begin()[links_.size() - 1].depth <= fewest;
  }

  // ---- what makes it cheaper ----

  bool IsNumber(const Leaf& leaf) const {
    for (int c = 0; c < 4; ++c)
      if (channels_[c] != kAny && (!leaf.def || !SrcChannelHasData(leaf.selectors[c]) ||
                                   !leaf.def->KonstIsDefined(leaf.selectors[c])))
        return false;
    return true;
  }

  // Adds a constant to those that were found before it.
  bool Accumulate(const Leaf& leaf, bool isSubtracted, Leaf* sum) const {
    Leaf next = *sum;
    for (int c = 0; c < 4; ++c) {
      if (channels_[c] == kAny) continue;
      const uint32_t bits = leaf.def->Data<LiteralPayload>().value[leaf.selectors[c]].value;
      Term term = {Value::OfBits(bits), leaf.negate, leaf.absolute};
      if (isSubtracted) term = Term::OfBits(0 - term.Bits());
      const Expression e = {op_,
                            2,
                            0,
                            false,
                            root_->rounding,
                            root_->denormals,
                            false,
                            {Term::OfBits(sum->numbers[c]), term, {}}};
      if (sum->selectors == kAnySwizzle)
        next.numbers[c] = term.Bits();
      else if (!Evaluate(e, &next.numbers[c]))
        return false;
    }
    next.selectors = channels_;
    *sum = next;
    return true;
  }

  // True where that saves an operation.
  bool FoldNumbers() {
    Leaf sum;
    int count = 0;
    const auto take = [&](Leaves& leaves, bool isSubtracted) {
      uint32_t kept = 0;
      for (const Leaf& leaf : leaves) {
        if (IsNumber(leaf) && Accumulate(leaf, isSubtracted, &sum))
          ++count;
        else
          leaves[kept++] = leaf;
      }
      leaves.Truncate(kept);
    };
    take(added_, false);
    take(subtracted_, true);
    if (count == 0) return false;
    const bool isNothing =
        op_ == IrAddInt && std::all_of(sum.numbers, sum.numbers + 4, [](uint32_t n) { return n == 0; });
    if (!isNothing || added_.empty()) added_.push_back(sum);
    return count > 1;
  }

  bool IsScalar(const Leaf& leaf) const {
    const int first = FindBroadcastSwizzle(channels_);
    for (int c = 0; c < 4; ++c)
      if (channels_[c] != kAny &&
          (leaf.def ? leaf.selectors[c] != leaf.selectors[first] : leaf.numbers[c] != leaf.numbers[first]))
        return false;
    return true;
  }

  // Terms that are the same in all of several channels: one channel is enough to combine them.
  uint32_t CountScalars(const Leaves& leaves) const {
    if (UsesOneChannel(channels_) || KeepsOrder()) return 0;
    return static_cast<uint32_t>(
        std::count_if(leaves.begin(), leaves.end(), [this](const Leaf& leaf) { return IsScalar(leaf); }));
  }
  bool HasScalars() const {
    for (const Leaves* leaves : {&added_, &subtracted_})
      if (CountScalars(*leaves) > 1 && CountScalars(*leaves) < leaves->size()) return true;
    return false;
  }

  // ---- the new tree ----

  void Rebuild() {
    next_ = links_.size();
    for (Leaves* leaves : {&added_, &subtracted_}) {
      const uint32_t scalars = CountScalars(*leaves);
      if (scalars < 2 || scalars == leaves->size()) continue;
      std::stable_partition(leaves->begin(), leaves->end(),
                            [this](const Leaf& leaf) { return IsScalar(leaf); });
      Reduce(leaves, scalars, 1, ScalarMask[0]);
    }
    const SwizzleOrMaskInfo mask = RemoveOneZeroes(root_->mask);
    if (subtracted_.empty()) {
      Reduce(&added_, added_.size(), 2, mask);
      Write(root_, added_.size() == 1 ? IrMovFloat : op_, &added_[0],
            added_.size() == 1 ? nullptr : &added_[1]);
    } else {
      Reduce(&added_, added_.size(), 1, mask);
      Reduce(&subtracted_, subtracted_.size(), 1, mask);
      Write(root_, IrSubInt, &added_[0], &subtracted_[0]);
    }
    while (next_ > 1) links_[--next_].inst->Kill();
  }

  // Numbers the instructions behind the phis and loads that a block begins with.
  void FindPlaces(Block* block) {
    places_.clear();
    places_.push_back(nullptr);
    for (IRInst* inst : block->insts) {
      const bool isHead = places_.size() == 1 && (inst->op() == IrPhi || inst->NumInputs() == 0);
      inst->order = isHead ? 0 : places_.size();
      if (!isHead) places_.push_back(inst);
    }
    block->numbered = false;
  }

  // An operation comes right behind what it reads, so that few terms of a long chain wait at a time.
  void Place(IRInst* link, const Leaf& a, const Leaf& b) {
    const uint32_t order = std::max(OrderOf(a), OrderOf(b));
    link->Remove();
    if (order == 0 || order == root_->order) {
      root_->block->InsertBefore(root_, link);
      link->order = root_->order;
    } else {
      root_->block->InsertAfter(places_[order], link);
      link->order = order;
      places_[order] = link;
    }
  }

  // Makes `wanted` terms of the first `count`, in their order. In each round, all are combined with the next
  // one.
  void Reduce(Leaves* leaves, uint32_t count, uint32_t wanted, SwizzleOrMaskInfo mask) {
    queue_.clear();
    for (uint32_t i = 0; i < count; ++i) queue_.push_back((*leaves)[i]);
    uint32_t first = 0, roundEnd = count;
    for (; queue_.size() - first > wanted; first += 2) {
      if (first + 1 == roundEnd) {
        const Leaf last = queue_[first++];
        queue_.push_back(last);
      }
      if (first == roundEnd) roundEnd = queue_.size();
      IRInst* link = links_[--next_].inst;
      Place(link, queue_[first], queue_[first + 1]);
      link->mask = mask;
      Write(link, op_, &queue_[first], &queue_[first + 1]);
      Leaf result;
      result.def = link;
      for (uint8_t c = 0; c < 4; ++c)
        if (channels_[c] != kAny) result.selectors[c] = mask == ScalarMask[0] ? 0 : c;
      queue_.push_back(result);
    }
    std::rotate(queue_.begin() + first, queue_.begin() + roundEnd, queue_.end());
    const uint32_t left = queue_.size() - first;
    std::copy(queue_.begin() + first, queue_.end(), leaves->begin());
    std::copy(leaves->begin() + count, leaves->end(), leaves->begin() + left);
    leaves->Truncate(leaves->size() - count + left);
  }

  void Write(IRInst* inst, Op op, const Leaf* a, const Leaf* b) const {
    if (inst->op() != op) inst->SetOpCode(op);
    int i = 0;
    for (const Leaf* leaf : {a, b})
      if (leaf) Read(inst, ++i, *leaf);
  }

  void Read(IRInst* inst, int i, const Leaf& leaf) const {
    const int first = FindBroadcastSwizzle(channels_);
    const bool isScalar = cfg_->ops().IsScalarOp(inst->op());
    Operand& input = inst->In(i);
    input.swizzle = kAnySwizzle;
    input.negate = leaf.negate;
    input.absolute = leaf.absolute;
    Konst numbers[4];
    for (int c = 0; c < 4; ++c) {
      if (!isScalar && inst->mask[c] != kWritten) continue;
      const int from = isScalar || channels_[c] == kAny ? first : c;
      input.swizzle[c] = leaf.def ? leaf.selectors[from] : static_cast<uint8_t>(c);
      numbers[c] = {Konst::Integer, leaf.numbers[from]};
    }
    leaf.def ? inst->SetParm(i, leaf.def) : SetConstArg(inst, i, numbers);
  }

  CFG* const cfg_;
  const bool isFast_;
  const uint32_t visit_;
  IRInst* root_ = nullptr;  // the chain's last operation
  Op op_ = IrNone;
  SwizzleOrMaskInfo channels_ = {};  // that it writes, as a swizzle
  sc::Vector<Link> links_;           // its operations; those from next_ on stand in the new tree
  uint32_t next_ = 0;
  Leaves added_;
  Leaves subtracted_;
  Leaves queue_;
  sc::Vector<IRInst*> places_;  // by `order`: the last instruction of the block that stands there
};

}  // namespace

void BalanceChains(CFG* cfg) { ChainBalancer(cfg).Run(); }

}  // namespace ilc
