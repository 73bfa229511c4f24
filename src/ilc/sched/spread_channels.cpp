// What phis join must stay in one channel, or each way to them takes a move more. These are webs: a phi,
// those that it feeds or reads, and the operations whose results they read, as far as these can write another
// channel.
#include "ilc/sched/spread_channels.h"

#include <algorithm>

#include "ilc/groups/slots.h"
#include "ilc/sched/channels.h"

namespace ilc {
namespace {

// Finds which channels of each phi are read, gathers webs from the phis that need just one, and
// gives each web the channel that costs least. The order matters: ChannelOf relies on the needs,
// and the fixed writes can be counted only when it is known which instructions belong to a web
// that may move.
class ChannelSpreader {
 public:
  explicit ChannelSpreader(CFG* cfg)
      : cfg_(cfg),
        arena_(&cfg->compiler->passArena),
        needed_(arena_, static_cast<uint32_t>(cfg->numInsts)),
        webOf_(arena_, static_cast<uint32_t>(cfg->numInsts)),
        webs_(arena_),
        written_(arena_, 4 * cfg->numBlocks),
        work_(arena_, 64) {}

  void Run() {
    FindNeeds();
    for (Block* block : cfg_->blocks)
      for (IRInst* phi = block->insts.First(); phi && phi->op() == IrPhi; phi = phi->Next())
        if (!webOf_[IdOf(phi)] && ChannelOf(phi) >= 0) FindWeb(phi);
    if (webs_.empty()) return;
    cfg_->ComputeLoopDepths();
    CountFixedWrites();
    for (const sc::Vector<IRInst*>* web : webs_)
      if (web) Place(*web);
  }

 private:
  static uint32_t IdOf(const IRInst* inst) { return static_cast<uint32_t>(inst->id); }

  // ---- what is read of phis ----

  void FindNeeds() {
    for (Block* block : cfg_->blocks)
      for (IRInst* inst : block->insts) {
        // A phi reads nothing by itself. Its inputs count only in the positions that are needed of
        // it, which the second loop passes on.
        if (inst->op() == IrPhi) continue;
        for (int i = 1; i <= inst->NumInputs(); ++i) Need(inst->GetParm(i), ChannelsRead(inst->In(i), 15));
      }
    while (!work_.empty()) {
      // If y of this phi is needed and an input's swizzle has z in that position, the input's phi
      // needs z. Needs only grow and a phi returns only with a new channel, so it is queued four
      // times at most, even in loops.
      const IRInst* phi = work_.pop_back();
      for (int i = 1; i <= phi->NumInputs(); ++i)
        Need(phi->GetParm(i), ChannelsRead(phi->In(i), needed_[IdOf(phi)]));
    }
  }
  void Need(IRInst* def, uint8_t channels) {
    if (!def || def->op() != IrPhi || (channels & ~needed_[IdOf(def)]) == 0) return;
    needed_[IdOf(def)] |= channels;
    work_.push_back(def);
  }
  static uint8_t ChannelsRead(const Operand& input, uint8_t positions) {
    uint8_t channels = 0;
    for (int p = 0; p < 4; ++p)
      if (positions >> p & 1 && SrcChannelHasData(input.swizzle[p])) channels |= ChannelBit(input.swizzle[p]);
    return channels;
  }

  // The one that it has, if its web may choose another one; else -1.
  int ChannelOf(const IRInst* inst) const {
    if (inst->op() != IrPhi) return CanMoveWrite(inst) ? WrittenChannel(inst->mask) : -1;
    const uint8_t needed = needed_.begin()[IdOf(inst)];
    // Clearing the lowest bit leaves nothing if there is just one: 4 gives 0 and so channel 2,
    // while 6 leaves 4 and is refused.
    const bool isOne = needed && !(needed & (needed - 1));
    const bool mayMove = inst->destType == RegR && !inst->Is(InstPreNamed) && !inst->block->IsSubrEntry();
    return isOne && mayMove ? __builtin_ctz(needed) : -1;
  }

  // ---- webs ----

  void FindWeb(IRInst* phi) {
    constexpr uint32_t kLargest = 256;
    auto* web = arena_->New<sc::Vector<IRInst*>>(arena_);
    const auto join = [&](IRInst* inst) {
      if (!inst || webOf_[IdOf(inst)] || ChannelOf(inst) < 0) return;
      // This is the number that the web gets below, whether it may move or not, so the members of
      // a bound web aren't gathered again.
      webOf_[IdOf(inst)] = webs_.size() + 1;
      web->push_back(inst);
    };
    bool isBound = false;
    join(phi);
    // The web is its own queue. The loop goes on after a reader has bound it, or the members not
    // yet reached would later form a web of their own and move away from the rest.
    for (uint32_t i = 0; i < web->size(); ++i) {
      IRInst* inst = (*web)[i];
      for (int k = 1; inst->op() == IrPhi && k <= inst->NumInputs(); ++k) join(inst->GetParm(k));
      for (const Operand* use = inst->readers().first(); use; use = use->NextReader()) {
        if (use->reader()->op() == IrPhi)
          join(use->reader());
        else
          isBound |= use->reader()->op() == IrCalleeDef ||
                     TakesAsItStands(use->reader(), use->reader()->IndexOf(*use));
      }
    }
    if (!isBound && web->size() <= kLargest) return webs_.push_back(web);
    webs_.push_back(nullptr);
  }

  // ---- places ----

  uint32_t& Written(const Block* block, int channel) {
    return written_[4 * block->id + static_cast<uint32_t>(channel)];
  }
  static double WeightOf(const Block* block) {
    // Each loop counts eightfold, so depth 2 gives 64. The limit keeps the shift within 64 bits.
    return static_cast<double>(uint64_t{1} << std::min(3 * block->loopDepth, 60));
  }
  bool IsInWeb(const IRInst* inst) const {
    const uint32_t web = webOf_.Get(IdOf(inst));
    return web && webs_.begin()[web - 1];
  }

  void CountFixedWrites() {
    for (const Block* block : cfg_->blocks)
      for (const IRInst* inst : block->insts)
        for (int c = 0; c < 4; ++c)
          if (inst->Is(Attr::Alu) && inst->mask[c] != kMasked && !IsInWeb(inst) &&
              !InstHasAlternativeForm(inst))
            ++Written(block, c);
  }

  void AddCostsOfSlots(const IRInst* inst, double (&costs)[4]) {
    const double weight = WeightOf(inst->block);
    // Two results already in x, in a block of loop depth 1, add 16 to the cost of x.
    for (int c = 0; c < 4; ++c) costs[c] += weight * Written(inst->block, c);
    // In w it would take the slots of all channels.
    if (SlotNeedOf(inst) == SlotNeed::Trans && !cfg_->chip->facts.groups.hasTransUnit) costs[3] += weight;
  }

  // What can't move is copied on its way to the phi, unless it stands right.
  void AddCostsOfCopies(const IRInst* phi, double (&costs)[4]) const {
    for (int i = 1; i <= phi->NumInputs(); ++i) {
      const IRInst* def = phi->GetParm(i);
      if (!def || def->IsLoadConst() || IsInWeb(def)) continue;
      const int channel = phi->In(i).swizzle[ChannelOf(phi)];
      // Input i comes over the edge from predecessor i - 1, so a copy costs what that block
      // weighs, which may be less than the phi's own block in a loop.
      const double weight = WeightOf(phi->block->predecessors[i - 1]);
      for (int c = 0; c < 4; ++c) costs[c] += c == channel ? 0 : weight;
    }
  }

  void Place(const sc::Vector<IRInst*>& web) {
    double costs[4] = {};
    for (const IRInst* inst : web) {
      if (inst->op() == IrPhi) AddCostsOfCopies(inst, costs);
      if (inst->Is(Attr::Alu)) AddCostsOfSlots(inst, costs);
    }
    const int own = ChannelOf(web.begin()[0]);
    int best = own;
    // On a tie the web keeps its channel. With costs of 8, 0, 0, 0 and x as its own, it goes to y,
    // the first of the cheaper ones.
    for (int c = 0; c < 4; ++c)
      if (costs[c] < costs[best]) best = c;
    for (IRInst* inst : web) {
      // Webs placed later see these results as taken slots.
      if (inst->Is(Attr::Alu)) ++Written(inst->block, best);
      Move(inst, best);
    }
  }

  void Move(IRInst* inst, int channel) {
    const int before = ChannelOf(inst);
    if (before == channel) return;
    if (inst->op() == IrPhi) {
      for (int i = 1; i <= inst->NumInputs(); ++i) {
        // Members may move in any order. If an operation and its phi both go from x to y, the
        // operation may first turn the phi's selector into y, which then goes to position y; or
        // the phi moves its selector x there first, and the operation changes it afterwards.
        const uint8_t selector = inst->In(i).swizzle[before];
        inst->In(i).swizzle = kAnySwizzle;
        inst->In(i).swizzle[channel] = selector;
      }
      // ChannelOf finds a phi's channel in its needs, so they must follow the move.
      needed_[IdOf(inst)] = ChannelBit(channel);
    } else {
      MoveWrite(inst, channel);
    }
    for (Operand* use = inst->readers().first(); use; use = use->NextReader())
      for (int p = 0; p < 4; ++p)
        if (use->swizzle[p] == before) use->swizzle[p] = static_cast<uint8_t>(channel);
  }

  CFG* const cfg_;
  sc::Arena* const arena_;
  sc::Vector<uint8_t> needed_;                   // channels, by a phi's id
  sc::Vector<uint32_t> webOf_;                   // by instruction id, counted from 1
  sc::Vector<const sc::Vector<IRInst*>*> webs_;  // null: it stays where it is
  sc::Vector<uint32_t> written_;                 // by block and channel: results that stand there
  sc::Vector<const IRInst*> work_;
};

}  // namespace

void SpreadChannels(CFG* cfg) { ChannelSpreader(cfg).Run(); }

}  // namespace ilc
