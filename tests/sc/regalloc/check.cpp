/*
 * Follows the values of an allocated program from register to register and reports the reads that
 * don't find theirs. Each dword of a value gets a number, and a State tells which numbers each
 * place holds. Walk joins the states of the blocks before, then takes the block's instructions one
 * by one. Run repeats this over all blocks until the states at their ends stay the same, and only
 * then walks once more to write the report. Scalars, vectors and single lanes are followed apart,
 * because the wave and its lanes can take different ways.
 */
#include "sc/regalloc/check.h"

#include <algorithm>
#include <map>
#include <set>
#include <unordered_map>
#include <vector>

#include "sc/analysis/dominators.h"
#include "sc/core/compiler.h"
#include "sc/ir/inst_classes.h"
#include "sc/ir/print.h"
#include "sc/ir/subr_descriptor.h"

using namespace sc;

namespace {

// ---- places ----

// A register, or one lane of a vector register that scalar values were put into.
using Place = uint32_t;
// The three kinds of places share one number line and must not overlap, since BelongsToWave tells
// them apart by range alone. Scalar s3 is 3, v3 is 1003, and lane 5 of v3 is 100000 + 3 * 64 + 5 =
// 100197.
constexpr Place kFirstVector = 1000;
constexpr Place kFirstLane = 100000;
constexpr uint32_t kLanes = 64;

// Null gives false, and the loops over destinations below count on that before they touch the
// operand.
bool IsFixed(const SCOperand* operand) {
  return operand && (operand->kind == SCREG_S_FIX || operand->kind == SCREG_V_FIX);
}
Place PlaceOf(const SCOperand* operand, uint32_t dword) {
  return (operand->kind == SCREG_V_FIX ? kFirstVector : 0) + static_cast<uint32_t>(operand->num) + dword;
}
Place LaneOf(const SCOperand* operand, uint64_t lane) {
  return kFirstLane + static_cast<uint32_t>(operand->num) * kLanes + static_cast<uint32_t>(lane);
}
// Those follow the wave from block to block, vector registers the lanes.
bool BelongsToWave(Place place) { return place < kFirstVector || place >= kFirstLane; }

// ---- values ----

// One dword of a value, as a number: see Checker::Name.
using Dword = uint32_t;
// Stands for a value that nobody cares about. Holds finds it in each place, so it can't cause a
// fault.
constexpr Dword kAnything = 0;

// What each place holds. After a copy a place holds two values.
class State {
 public:
  bool known = false;  // some path leads here

  bool Holds(Place place, Dword value) const {
    if (value == kAnything) return true;
    const auto found = places_.find(place);
    return found != places_.end() && found->second.count(value);
  }
  std::set<Dword> At(Place place) const {
    const auto found = places_.find(place);
    return found == places_.end() ? std::set<Dword>() : found->second;
  }
  // The value begins anew: nobody has it any more.
  void Forget(Dword value) {
    for (auto& [place, values] : places_) values.erase(value);
    defined_.erase(value);
  }
  void Add(Place place, Dword value) {
    places_[place].insert(value);
    defined_.insert(value);
  }
  // Replaces what the place held, where Add puts a value beside it.
  void Set(Place place, std::set<Dword> values) {
    defined_.insert(values.begin(), values.end());
    places_[place] = std::move(values);
  }
  template <class Which>
  void ForgetAll(Which&& which) {
    const auto erase = [&](std::set<Dword>& values) {
      for (auto it = values.begin(); it != values.end();) it = which(*it) ? values.erase(it) : std::next(it);
    };
    for (auto& [place, values] : places_) erase(values);
    erase(defined_);
  }
  void Clear(Place place) { places_.erase(place); }
  // The lanes of one register are neighbours, so one range covers them: for dword 1 of a pair at
  // v3 that's 100256 up to, but not including, 100320.
  void ClearLanes(const SCOperand* vector, uint32_t dword) {
    const Place first = LaneOf(vector, 0) + dword * kLanes;
    places_.erase(places_.lower_bound(first), places_.lower_bound(first + kLanes));
  }

  // Keeps what both hold, in those places that `concerns` names. Where a value isn't defined yet, it may be
  // anywhere: the wave came past its definition, and no lane will read it.
  template <class Concerns>
  void Meet(const State& other, Concerns&& concerns) {
    // Places that only the other state knows get an empty entry, so that the loop below visits
    // them too. A value from there may survive if it isn't defined here.
    for (const auto& [place, values] : other.places_)
      if (concerns(place)) places_.try_emplace(place);
    for (auto& [place, values] : places_) {
      if (!concerns(place)) continue;
      std::set<Dword> both;
      const std::set<Dword> there = other.At(place);
      // If v1 holds 7 and 9 here but only 7 there, 7 stays. 9 stays only if the other path hasn't
      // defined it; otherwise that path has the value somewhere else, or has lost it.
      for (Dword value : values)
        if (there.count(value) || !other.defined_.count(value)) both.insert(value);
      for (Dword value : there)
        if (!defined_.count(value)) both.insert(value);
      values = std::move(both);
    }
    // Comes after the loop, which has to tell what each side alone had defined.
    defined_.insert(other.defined_.begin(), other.defined_.end());
  }
  template <class Concerns>
  void Take(const State& other, Concerns&& concerns) {
    for (const auto& [place, values] : other.places_)
      if (concerns(place)) places_[place] = values;
    // Taken whole, even though only some places are: a later Meet must know that a value was
    // defined on this path, also when its place wasn't taken over.
    defined_ = other.defined_;
  }

  bool operator==(const State& other) const {
    return known == other.known && places_ == other.places_ && defined_ == other.defined_;
  }

 private:
  std::map<Place, std::set<Dword>> places_;
  std::set<Dword> defined_;
};

// ---- the walk ----

class Checker {
 public:
  explicit Checker(SCCFG& cfg) : cfg_(cfg), dominators_(Dominators(cfg), false), out_(cfg.NumBlockIds()) {}

  std::string Run() {
    // The last source of a fork is the register range where lanes wait. It has to be known before
    // the first walk, because Enter fills it and Define leaves it alone.
    for (const SCBlock* block : cfg_.blocks)
      if (const SCInst* last = block->insts.Last(); last && last->Is(op::s_cbranch_fork))
        forkStack_ = last->GetSrcOperand(last->NumSrcs() - 1);
    constexpr uint32_t kMostIterations = 50;
    uint32_t round = 0;
    // All ends are unknown at first. A block sees the newest states of its predecessors, also
    // those from the same round; those that are still unknown, such as the end of a loop on the
    // first visit, are passed over.
    for (bool changed = true; changed;) {
      // Only wrong programs keep changing their minds.
      if (++round > kMostIterations) return "what lies where doesn't settle\n";
      changed = false;
      for (const SCBlock* block : cfg_.blocks) {
        State state = Walk(block, false);
        if (state == out_[block->id]) continue;
        out_[block->id] = std::move(state);
        changed = true;
      }
    }
    // Reports wait until here because early rounds believe too much: before the end of a loop is
    // known, its header holds all that came from in front of the loop.
    for (const SCBlock* block : cfg_.blocks) Walk(block, true);
    return report_;
  }

 private:
  // Lets the analysis run within the initializer list, before BlockDominators is built on its
  // results.
  static SCCFG* Dominators(SCCFG& cfg) {
    FindDominators(&cfg);
    return &cfg;
  }

  // A block that no known path reaches isn't stepped through, so it reports nothing.
  State Walk(const SCBlock* block, bool report) {
    State state = Enter(block);
    if (state.known)
      for (const SCInst* inst : block->insts) Step(*inst, &state, report);
    return state;
  }

  // The dwords of an operand get numbers in a row: if the first operand seen is a pair it gets 1
  // and 2, and the next begins at 3. Instructions and phis that mean the same operand thus agree
  // on the number.
  Dword Name(const SCOperand* operand, uint32_t dword) {
    const auto [entry, isNew] = names_.try_emplace(operand, nextName_);
    if (isNew) {
      const uint32_t dwords = std::max(operand->DwordSize(), 1u);
      nextName_ += dwords;
      const SCInst* def = operand->Def();
      // Grows along with nextName_, so each number has an entry. Null, for values without a
      // definition or from control flow, makes Restart pass over them.
      definers_.resize(nextName_, def && !def->IsCF() ? def->block : nullptr);
    }
    return entry->second + dword;
  }
  // What a source reads. Merges are no code: their values lie where their sources lie.
  Dword Source(const SCInst& inst, uint32_t src, uint32_t dword) {
    const SCInst* reader = &inst;
    while (true) {
      // Finds the piece of a merge that has this dword. Dword 1 of `merge vt1, vt3` skips the
      // single dword of vt1 and becomes dword 0 of vt3.
      while (src < reader->NumSrcs() && dword >= reader->GetSrcDwordSize(src))
        dword -= reader->GetSrcDwordSize(src++);
      const SCOperand* operand = reader->GetSrcOperand(src);
      if (!operand || !operand->Def() || operand->Def()->Is(op::undefined)) return kAnything;
      dword += reader->GetSrcSubLoc(src) / 4;
      // A merge with a register of its own answers to its own name, which Merge gives it. Others
      // are looked through, down to the value that they are made of.
      if (!operand->Def()->Is(op::merge) || IsFixed(operand)) return Name(operand, dword);
      reader = operand->Def();
      src = 0;
    }
  }

  // ---- between blocks ----

  State Enter(const SCBlock* block) {
    State state;
    // Inputs count as present from the first instruction on, wherever in the block they are named.
    // That way Step notices when something overwrites one of them before its turn.
    if (block->IsFuncEntry()) {
      state.known = true;
      for (const SCInst* inst : block->insts)
        if (IsInput(*inst)) Define(*inst, &state);
      for (uint32_t k = 0; forkStack_ && k < forkStack_->DwordSize(); ++k)
        state.Add(PlaceOf(forkStack_, k), Name(forkStack_, k));
      return state;
    }
    for (const SCBlock* pred : block->preds) {
      const State& before = Leave(pred, block);
      if (!before.known) continue;
      // The first known predecessor is taken as it is. Meeting the empty state instead would be
      // wrong, as that stands for no path at all.
      if (!state.known)
        state = before;
      else
        state.Meet(before, [](Place) { return true; });
      for (Place place : WrittenMeanwhile(pred, block)) state.Clear(place);
    }
    // On these edges only the wave goes along, so scalars and lanes must agree with them, while
    // vector registers keep what the ordinary predecessors left. When there was no ordinary one,
    // Take starts the state, and meeting the same state again changes nothing.
    for (const SCBlock* pred : block->seqPreds) {
      const State& before = Leave(pred, block);
      if (!before.known) continue;
      if (!state.known) state.Take(before, BelongsToWave);
      state.known = true;
      state.Meet(before, BelongsToWave);
    }
    // Has to go before the phis. By the usual definition a block dominates itself, so afterwards
    // this would forget what the phis have just added.
    Restart(block, &state);
    DefinePhis(block, &state);
    return state;
  }

  // The registers with which a branch reaches a block that lies far away; null for others. They are written
  // only when it jumps.
  static const SCOperand* FarRegister(const SCInst* branch) {
    // A call may also write a scalar pair, its return address, but does so each time. It is left
    // to Define.
    if (!branch || !branch->IsCF() || branch->Is(op::call)) return nullptr;
    const SCOperand* dst = branch->Dst();
    return dst && dst->kind == SCREG_S_FIX && dst->size == 8 ? dst : nullptr;
  }
  // The state at the end of a block, as it's found at the start of the next. Valid until the next call.
  const State& Leave(const SCBlock* from, const SCBlock* to) {
    const SCInst* branch = from->GetCFInst();
    const SCOperand* reg = FarRegister(branch);
    bool jumps = false;
    // Only the edge to the block that the branch names loses these registers. On the way to the
    // block that follows, they still hold what they held.
    for (uint32_t i = 0; reg && i < branch->NumSrcs(); ++i) jumps |= branch->GetSrcOperand(i)->Label() == to;
    if (!jumps) return out_[from->id];
    // The cleared state is a copy, because out_ must stay right for the other edges of the block.
    jumped_ = out_[from->id];
    for (uint32_t k = 0; k < reg->DwordSize(); ++k) jumped_.Clear(PlaceOf(reg, k));
    return jumped_;
  }

  // Values that are defined from here on begin anew.
  void Restart(const SCBlock* block, State* state) const {
    // In a loop, a value has the same number in each iteration. Its old copies must go before the
    // new definition, or a stale register would pass for the current one.
    state->ForgetAll(
        [&](Dword value) { return definers_[value] && dominators_.Dominates(block, definers_[value]); });
  }

  // Vector registers that the wave writes for all lanes between two blocks, while the lanes wait that go from
  // one straight to the other.
  std::set<Place> WrittenMeanwhile(const SCBlock* from, const SCBlock* to) const {
    std::set<Place> written;
    if (from->seqSuccs.empty()) return written;
    // Starting with the target as seen ends the search there. Blocks inside a loop are also
    // visited just once.
    std::set<const SCBlock*> seen{to};
    std::vector<const SCBlock*> open(from->seqSuccs.begin(), from->seqSuccs.end());
    while (!open.empty()) {
      const SCBlock* block = open.back();
      open.pop_back();
      if (!seen.insert(block).second) continue;
      for (const SCInst* inst : block->insts)
        if (inst->Is(op::v_writelane_b32) && IsFixed(inst->Dst())) written.insert(PlaceOf(inst->Dst(), 0));
      // Follows both kinds of edges, since the wave may pass through either before it reaches the
      // target.
      open.insert(open.end(), block->succs.begin(), block->succs.end());
      open.insert(open.end(), block->seqSuccs.begin(), block->seqSuccs.end());
    }
    return written;
  }

  // A phi is no code. Its value is there when its register held the right input on every edge.
  void DefinePhis(const SCBlock* block, State* state) {
    std::vector<std::pair<Place, Dword>> found;
    for (const SCInst* phi = block->insts.First(); phi && phi->IsPhi(); phi = phi->Next()) {
      const SCOperand* dst = phi->Dst();
      if (!IsFixed(dst)) continue;
      // HasInputs looks at the ends of the predecessors and not at `state`. So it does no harm
      // that the phis' old values are forgotten while the others are still being looked at.
      for (uint32_t k = 0; k < dst->DwordSize(); ++k)
        if (HasInputs(*phi, k, PlaceOf(dst, k))) found.emplace_back(PlaceOf(dst, k), Name(dst, k));
      for (uint32_t lane = 0; dst->IsVector() && lane < kLanes; ++lane)
        if (HasInputs(*phi, 0, LaneOf(dst, lane))) found.emplace_back(LaneOf(dst, lane), Name(dst, 0));
      for (uint32_t k = 0; k < dst->DwordSize(); ++k) state->Forget(Name(dst, k));
    }
    for (const auto& [place, value] : found) state->Add(place, value);
  }
  bool HasInputs(const SCInst& phi, uint32_t dword, Place place) {
    for (uint32_t i = 0; i < phi.NumSrcs(); ++i) {
      // Source i belongs to predecessor i.
      const SCBlock* pred = phi.block->preds[i];
      // Passed over for now: in the first round a loop's phi rests on the way in alone. Once the
      // other end is known, a later round takes the value back if it isn't there.
      if (!out_[pred->id].known) continue;
      const SCOperand* reg = FarRegister(pred->GetCFInst());
      // A place that the branch itself may write can't carry a phi's value out of that block.
      for (uint32_t k = 0; reg && k < reg->DwordSize(); ++k)
        if (PlaceOf(reg, k) == place) return false;
      if (!out_[pred->id].Holds(place, Source(phi, i, dword))) return false;
    }
    return true;
  }

  // ---- instructions ----

  // What they define is there when the function begins.
  static bool IsInput(const SCInst& inst) {
    return inst.Is(op::sys_input, op::init_args, op::init_ret_addr, op::init_opnd);
  }
  // A copy of whole dwords.
  static bool IsCopy(const SCInst& inst) {
    // Only a move that leaves all bits as they are hands on the old values. With negation, an
    // absolute value or less than a dword written, the result is a new value and goes to Define.
    // So does a constant, which has no register.
    const SCInstVectorAlu* alu = inst.AsSCInstVectorAlu();
    return inst.Is(op::s_mov_b32, op::s_mov_b64, op::v_mov_b32, op::v_mov_b64) &&
           IsFixed(inst.GetSrcOperand(0)) &&
           !(alu && (alu->negateMask || alu->absMask || alu->dstWidth < 4)) && inst.GetSrcSize(0) % 4 == 0;
  }

  void Step(const SCInst& inst, State* state, bool report) {
    if (inst.IsPhi()) return;
    if (inst.Is(op::merge)) return Merge(inst, state);
    // Enter has already put these in their places, and defining them again would hide that they
    // were overwritten.
    if (IsInput(inst)) {
      if (report) CheckInput(inst, *state);
      return;
    }
    // Before anything is written, because an instruction may put its result into a register that
    // it reads.
    if (report) CheckSources(inst, *state);
    // Goes on to Define below, which sets the results. They must come after the clobbered
    // registers are emptied, as they may lie in these.
    if (inst.Is(op::call)) Call(inst, state, report);
    if (inst.Is(op::v_writelane_b32)) return WriteLane(inst, state);
    if (IsCopy(inst)) return Copy(inst, state);
    if (!inst.Has(SCINST_NO_CODE)) Define(inst, state);
  }

  void Define(const SCInst& inst, State* state) {
    for (const SCOperand* dst : inst.Dsts())
      for (uint32_t k = 0;
           IsFixed(dst) && !IsForkStack(inst, dst) && dst != FarRegister(&inst) && k < dst->DwordSize();
           ++k) {
        // Copies of the value from an earlier pass are out of date, so they go before the new one
        // is set.
        state->Forget(Name(dst, k));
        state->Set(PlaceOf(dst, k), {Name(dst, k)});
        // A write to the register as a whole also ends what single lanes kept there.
        if (dst->IsVector()) state->ClearLanes(dst, k);
      }
  }

  // Lanes wait in these registers. Nobody else may write there.
  bool IsForkStack(const SCInst& inst, const SCOperand* dst) const {
    return inst.Is(op::s_cbranch_fork) && dst->num == forkStack_->num && dst->size == forkStack_->size;
  }

  void Copy(const SCInst& inst, State* state) {
    const SCOperand* dst = inst.Dst();
    if (!IsFixed(dst)) return;
    for (uint32_t k = 0; k < dst->DwordSize(); ++k) state->Forget(Name(dst, k));
    // All sources are read before the first write, since the ranges may overlap. If a pair moves
    // up by one register, its first write lands on the source of its second.
    std::vector<std::set<Dword>> values;
    for (uint32_t k = 0; k < dst->DwordSize(); ++k) {
      const Place from = PlaceOf(inst.GetSrcOperand(0), k + inst.GetSrcSubLoc(0) / 4);
      // What emits no code has to find its value in place.
      values.push_back(state->At(inst.Has(SCINST_NO_CODE) ? PlaceOf(dst, k) : from));
      // Afterwards the place holds the source's values and the new name, so readers of either are
      // content. A move without code between two different registers doesn't get the new name, and
      // its readers will be reported.
      if (!inst.Has(SCINST_NO_CODE) || from == PlaceOf(dst, k)) values.back().insert(Name(dst, k));
    }
    for (uint32_t k = 0; k < dst->DwordSize(); ++k) {
      state->Set(PlaceOf(dst, k), values[k]);
      if (dst->IsVector() && !inst.Has(SCINST_NO_CODE)) state->ClearLanes(dst, k);
    }
  }

  // Moves nothing: a dword gets its new name only if the matching piece already lies in its
  // register. If not, the fault shows up at the instruction that reads it.
  void Merge(const SCInst& merge, State* state) {
    std::vector<std::pair<Place, Dword>> found;
    uint32_t index = 0;
    // The index runs on over all destinations, so with two pairs the second one starts at dword 2
    // of the sources.
    for (const SCOperand* dst : merge.Dsts())
      for (uint32_t k = 0; dst && k < dst->DwordSize(); ++k, ++index)
        if (IsFixed(dst) && state->Holds(PlaceOf(dst, k), Source(merge, 0, index)))
          found.emplace_back(PlaceOf(dst, k), Name(dst, k));
    for (const SCOperand* dst : merge.Dsts())
      for (uint32_t k = 0; IsFixed(dst) && k < dst->DwordSize(); ++k) state->Forget(Name(dst, k));
    for (const auto& [place, value] : found) state->Add(place, value);
  }

  void WriteLane(const SCInst& inst, State* state) {
    const SCOperand* dst = inst.Dst();
    if (!IsFixed(dst) || !inst.SrcIsImmed(1)) return;
    // The register no longer holds a value for all lanes, but what its other lanes keep stays
    // valid.
    state->Forget(Name(dst, 0));
    state->Clear(PlaceOf(dst, 0));
    state->Set(LaneOf(dst, inst.GetSrcImmed(1)), {Name(dst, 0)});
  }

  void Call(const SCInst& call, State* state, bool report) {
    const SubrDescriptor* callee = call.GetSrcOperand(1)->Subr();
    // The arguments start at source 2, after the label and the descriptor.
    for (uint32_t i = 0; i < callee->arguments.size(); ++i) {
      const SCOperand* argument = call.GetSrcOperand(i + 2);
      const SCRegisterRange place = callee->arguments[i];
      if (report && IsFixed(argument) && (argument->kind != place.kind || argument->num != place.first))
        Say(call, "not where the function looks for it:", argument, 0);
    }
    // What the callee may overwrite is gone. A value that was left in such a register across the
    // call is missed by its next reader.
    for (uint32_t reg = 0; reg < callee->clobberedScalars.size(); ++reg)
      if (callee->clobberedScalars.Has(reg)) state->Clear(reg);
    for (uint32_t reg = 0; reg < callee->clobberedVectors.size(); ++reg) {
      if (!callee->clobberedVectors.Has(reg)) continue;
      state->Clear(kFirstVector + reg);
      for (uint32_t lane = 0; lane < kLanes; ++lane) state->Clear(kFirstLane + reg * kLanes + lane);
    }
  }

  // ---- faults ----

  void CheckInput(const SCInst& inst, const State& state) {
    for (const SCOperand* dst : inst.Dsts())
      for (uint32_t k = 0; IsFixed(dst) && k < dst->DwordSize(); ++k)
        if (!state.Holds(PlaceOf(dst, k), Name(dst, k))) Say(inst, "overwritten before it's read:", dst, k);
  }

  void CheckSources(const SCInst& inst, const State& state) {
    for (uint32_t i = 0; i < inst.NumSrcs(); ++i) {
      const SCOperand* source = inst.GetSrcOperand(i);
      const bool needsRegister = source->IsVector() || source->IsScalar();
      if (!needsRegister || !source->Def() || source->Def()->Is(op::sc_opnd_table, op::undefined)) continue;
      if (!IsFixed(source)) {
        Say(inst, "has no register:", source, 0);
      } else if (inst.Is(op::v_readlane_b32) && inst.Has(SCINST_WHOLE_QUAD) && i == 0) {
        // Takes a scalar back out of a lane. The register as a whole needn't hold the value;
        // WriteLane has even cleared it.
        if (!state.Holds(LaneOf(source, inst.GetSrcImmed(1)), Name(source, 0)))
          Say(inst, "not in its lane:", source, 0);
      } else {
        // Looks only at the dwords that are read: [4:4] of a pair is dword 1 alone.
        for (uint32_t k = inst.GetSrcSubLoc(i) / 4, end = k + inst.GetSrcDwordSize(i); k < end; ++k)
          if (!state.Holds(PlaceOf(source, k), Name(source, k))) Say(inst, "not in its register:", source, k);
      }
    }
  }

  void Say(const SCInst& inst, const char* fault, const SCOperand* operand, uint32_t dword) {
    report_ += "B" + std::to_string(inst.block->id) + ": " + ToText(inst) + ": " + fault + " " +
               ToText(*operand) + ", dword " + std::to_string(dword) + "\n";
  }

  const SCCFG& cfg_;
  const BlockDominators dominators_;
  const SCOperand* forkStack_ = nullptr;
  // By block id, the state at the end of the block as the latest round left it.
  std::vector<State> out_;
  State jumped_;
  std::unordered_map<const SCOperand*, Dword> names_;
  // Begins behind kAnything, just as definers_ begins with one entry for it.
  Dword nextName_ = kAnything + 1;
  std::vector<const SCBlock*> definers_ = {nullptr};  // by value, the block of its definition
  std::string report_;
};

}  // namespace

// The graph can't be const, because FindDominators has to run on it first.
std::string CheckAllocation(SCCFG& cfg) { return Checker(cfg).Run(); }

RegisterUse CountRegisters(const SCCFG& cfg) {
  RegisterUse use;
  for (const SCBlock* block : cfg.blocks)
    for (const SCInst* inst : block->insts)
      for (const SCOperand* dst : inst->Dsts()) {
        if (!IsFixed(dst)) continue;
        uint32_t& count = dst->IsVector() ? use.vectors : use.scalars;
        // Registers below count too, even if nothing writes them: a pair at v2 alone makes 4.
        count = std::max(count, static_cast<uint32_t>(dst->num) + dst->DwordSize());
      }
  return use;
}
