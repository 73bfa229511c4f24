// Runs arithmetic clauses, group by group: all slots read before one writes.
#include <algorithm>
#include <cfenv>
#include <cmath>
#include <cstring>

#include "sc/dump/older/format.h"
#include "vliw/lanes.h"

namespace vliw {
namespace {

// The semantics of one chip generation, in a table for operations with two sources and one for
// those with three. Only the float operations depend on the generation.
struct Operations {
  Table2 two;
  Table3 three;
  explicit Operations(sc::ChipGeneration generation) {
    addFloatOperations(two, three, generation);
    addIntegerOperations(two, three);
  }
};

// Looks an operation up in tables that are built at the first call and then shared by all waves.
// SCGEN_DOVR has its own set, and every other generation uses the one made for SCGEN_SELK. An
// operation without an entry gives null, which runGroup turns into a refusal.
const Operation* findOperation(const AluInst& inst, sc::ChipGeneration generation) {
  static const Operations first(sc::SCGEN_DOVR), later(sc::SCGEN_SELK);
  const Operations& all = generation == sc::SCGEN_DOVR ? first : later;
  const auto find = [](const auto& table, auto op) {
    const auto found = table.find(op);
    return found == table.end() ? nullptr : &found->second;
  };
  return inst.isOp2 ? find(all.two, static_cast<Op2>(inst.number))
                    : find(all.three, static_cast<Op3>(inst.number));
}

// Ends the run with Trouble that names the operation; a number without facts has no name to give.
[[noreturn]] void refuse(const AluInst& inst) {
  const AluOpFacts* facts = inst.Facts();
  throw Trouble{std::string("no semantics for ") + (facts ? facts->name : "an unknown operation")};
}

float toFloat(uint32_t bits) { return kcl::loadAs<float>(&bits); }
uint32_t toBits(float value) { return kcl::loadAs<uint32_t>(&value); }

// Functions and conversions round in ways of their own, whatever the mode says.
bool heedsRounding(const AluInst& inst) {
  // Operations with three sources all follow the mode; of those with two, just these.
  return !inst.isOp2 || inst.Is(Op2::ADD) || inst.Is(Op2::MUL) || inst.Is(Op2::MUL_e);
}

// Behind the operation: a shift of the exponent, and a NaN becomes 0 when the result is clamped.
void modify(const AluInst& inst, Lanes* result) {
  // Indexed by the output modifier: 1 doubles, 2 multiplies by 4, 3 halves.
  constexpr float kFactors[] = {1, 2, 4, 0.5f};
  for (uint32_t& bits : *result) {
    float value = toFloat(bits) * kFactors[inst.outputModifier];
    // The comparison is false for a NaN, which therefore takes the branch to 0 and never reaches
    // std::min.
    if (inst.clamp) value = value > 0 ? std::min(value, 1.0f) : 0;
    bits = toBits(value);
  }
}

}  // namespace

namespace {

// Some operations also take the result that another slot of their group has: that so many slots behind.
int feederOf(const AluInst& inst) {
  if (!inst.isOp2) return 0;
  switch (static_cast<Op2>(inst.number)) {
    case Op2::BCNT_ACCUM_PREV_INT:
    case Op2::MBCNT_32LO_ACCUM_PREV_INT:
    case Op2::SAD_ACCUM_PREV_UINT:
      return 1;
    case Op2::MUL_PREV:
    case Op2::MUL_e_PREV:
    case Op2::ADD_PREV:
    case Op2::MULADD_PREV:
    case Op2::MULADD_e_PREV:
      return 2;
    default:
      return 0;
  }
}

// Computes one lane of an operation that feederOf knows; fed is the other slot's result for the
// same lane. The default branch is meant for the two MULADD forms, so an operation added to
// feederOf needs a case here unless it is a multiply-add too.
uint32_t combine(const AluInst& inst, uint32_t a, uint32_t b, uint32_t fed, int lane) {
  const float x = toFloat(a), y = toFloat(b), z = toFloat(fed);
  switch (static_cast<Op2>(inst.number)) {
    case Op2::BCNT_ACCUM_PREV_INT:
      return fed + static_cast<uint32_t>(__builtin_popcount(a));
    case Op2::MBCNT_32LO_ACCUM_PREV_INT:
      // Counts the bits of a below the lane's own: lane 5 uses the mask 0x1f. From lane 32 on all
      // 32 bits lie below, and a shift by 32 or more would be undefined.
      return fed + static_cast<uint32_t>(__builtin_popcount(lane < 32 ? a & ((1u << lane) - 1) : a));
    case Op2::SAD_ACCUM_PREV_UINT:
      return fed + byteDifferences(a, b);
    case Op2::ADD_PREV:
      return toBits(x + z);
    case Op2::MUL_PREV:
    case Op2::MUL_e_PREV:
      // The fed result stands in for the first source, so x plays no part.
      return toBits(y * z);
    default:
      return toBits(x * y + z);
  }
}

}  // namespace

// Completes slot i from its sources in sources_ and from the result of the slot that feeds it. An
// ADD_PREV in unit 0 takes what unit 2 has in results_. Only slots behind i are searched, so their
// results must be final before this call.
void Wave::runFedOp(const AluGroup& group, size_t i) {
  const auto& [inst, unit] = group.slots[i];
  const Lanes* fed = nullptr;
  for (size_t k = i + 1; k < group.slots.size(); ++k)
    if (group.slots[k].unit == unit + feederOf(inst)) fed = &results_[k];
  if (!fed) throw Trouble{"an operation lacks the result that another slot should have"};
  for (int lane = 0; lane < kLanes; ++lane)
    results_[i][lane] = combine(inst, sources_[i][0][lane], sources_[i][1][lane], (*fed)[lane], lane);
}

// ---- taking clauses apart ----

CodeWord Code::wordAt(uint64_t index) const {
  // An index counts pairs of words, so index 3 covers words 6 and 7, and both must lie in the
  // program.
  if (!kcl::fits(index * 2, 2, words_.size())) throw Trouble{"the program runs past its end"};
  return {words_[index * 2], words_[index * 2 + 1]};
}

// A fetch instruction takes three words but fills two pairs; the fourth word is dropped.
FetchWord Code::fetchAt(uint64_t index) const {
  const CodeWord first = wordAt(index);
  return {first.word0, first.word1, wordAt(index + 1).word0};
}

// Decodes a clause at its first use and keeps it under a key made of address and count: address 3
// with count 5 gives 0x305. The groups are built aside and moved in at the end, so a clause that
// throws leaves an empty entry, which the next call decodes again.
const AluClause& Code::aluClauseAt(uint32_t address, uint32_t count) {
  AluClause& clause = clauses_[uint64_t{address} << 8 | count];
  if (!clause.empty()) return clause;
  AluClause groups;
  // Each pass takes one group: its instructions up to the one marked last, then its literals. The
  // position is 64 bits wide, so address plus count can't wrap.
  for (uint64_t at = address, end = at + count; at < end;) {
    Group group(chip_);
    bool isLast = false;
    while (!isLast) {
      if (at == end) throw Trouble{"the clause ends within a group"};
      const AluInst inst = DecodeAlu(wordAt(at++), chip_.generation);
      if (const auto fault = group.Add(inst)) throw Trouble{fault.text};
      isLast = inst.last;
    }
    AluGroup& taken = groups.emplace_back();
    taken.slots = group.slots();
    if (const auto fault = group.CheckSpreadOps()) throw Trouble{fault.text};
    uint32_t literals = 0;
    for (const Group::Slot& slot : taken.slots) {
      if (const auto fault = group.ReserveReads(slot)) throw Trouble{fault.text};
      // Literals come in pairs of words, so the highest channel used decides how many pairs
      // follow: channel 1 needs one pair, channel 2 needs two. All slots of the group share them.
      for (int i = 0; i < slot.inst.NumSources(); ++i)
        if (slot.inst.sources[i].select == kLiteral)
          literals = std::max(literals, slot.inst.sources[i].channel / 2 + 1u);
    }
    // Checked before any literal is read, so that words of whatever follows the clause aren't
    // taken for literals.
    if (literals > end - at) throw Trouble{"literals lie behind the end of the clause"};
    for (uint32_t i = 0; i < literals; ++i) {
      const CodeWord word = wordAt(at++);
      // Word order equals channel order, so readSource can index the literals by channel.
      taken.literals[2 * i] = word.word0;
      taken.literals[2 * i + 1] = word.word1;
    }
  }
  return clause = std::move(groups);
}

// ---- groups ----

void Wave::runAluClause(const CfAlu& inst) {
  // The clause instruction brings windows 0 and 1 itself. Windows 2 and 3, the index modes and the
  // rounding may have been set before, hold for this clause only and are reset at its end.
  for (int i = 0; i < 2; ++i) windows_[i] = inst.windows[i];
  // Previous results and index registers don't outlive a clause. Clearing the bits is enough,
  // since each read checks its bit first.
  hasPrevious_ = hasIndex_ = 0;
  // The count field holds one less than the number of instruction pairs.
  for (const AluGroup& group : code_.aluClauseAt(inst.addr, inst.count + 1u)) runGroup(group);
  if (!queue_.empty()) throw Trouble{"results of the data share are left in the queue"};
  for (int i = 2; i < 4; ++i) windows_[i] = {};
  indexModes_ = {};
  rounding_ = wave::Rounding::NearestEven;
}

// The active lanes in which a slot takes effect: select 2 keeps those whose predicate is off, 3
// those whose predicate is on, and any other value keeps all.
uint64_t Wave::lanesOf(const AluInst& inst) const {
  return inst.predicateSelect == 2   ? active & ~predicate_
         : inst.predicateSelect == 3 ? active & predicate_
                                     : active;
}

// Runs one group in stages: read all sources, run the slots, run those that take another slot's
// result, then write. Since nothing is written to registers before the last stage, two slots can
// swap two registers. sources_ and results_ carry the values between the stages, indexed by slot
// and not by unit.
void Wave::runGroup(const AluGroup& group) {
  ++machine_.instructions;
  ++machine_.groups;
  const size_t count = group.slots.size();
  GroupSources& sources = sources_;
  GroupResults& results = results_;
  poppedValues_ = 0;
  for (size_t i = 0; i < count; ++i) {
    const AluInst& inst = group.slots[i].inst;
    for (int k = 0; k < inst.NumSources(); ++k) readSource(inst, k, group, &sources[i][k]);
  }
  // However many slots pop, the queue loses one entry per group, and only after all reads, so
  // every slot sees the same entry.
  if (poppedValues_) queue_.pop_front();

  // The mode is the number of the source itself, not a value read from it. It is set before any
  // slot runs, so it holds for the whole group.
  for (const auto& slot : group.slots)
    if (slot.inst.Is(Op2::SET_MODE)) rounding_ = static_cast<wave::Rounding>(slot.inst.sources[0].select & 3);

  // Bit i of spread means that slot i already has its result from here, so the loop below only
  // applies its modifiers.
  const uint32_t spread = runSpreadOps(group, sources, &results);
  // setPredicate may turn lanes off halfway through the group. Slots without a predicate select
  // still write to all lanes that were on at the start.
  const uint64_t before = active;
  uint64_t killed = 0;
  for (size_t i = 0; i < count; ++i) {
    const auto& [inst, unit] = group.slots[i];
    const AluOpFacts* facts = inst.Facts();
    // These get their results later, from runFedOp or interpolate, when what they depend on is
    // there.
    if (feederOf(inst) || inst.Is(Op2::INTERP_XY) || inst.Is(Op2::INTERP_ZW)) {
      continue;
    } else if (inst.Is(Op2::INTERP_LOAD_P0)) {
      results[i] = sources[i][0];
    } else if (spread >> i & 1) {
      const bool isFloat =
          inst.Is(Op2::DOT4) || inst.Is(Op2::DOT4_e) || inst.Is(Op2::MAX4) || inst.Is(Op2::CUBE);
      // modify reads each value as a 32-bit float, which would garble a result of any other kind.
      if ((inst.isOp2 && inst.outputModifier) || inst.clamp) {
        if (!isFloat) throw Trouble{"no semantics for modified doubles"};
        modify(inst, &results[i]);
      }
    } else if (facts && facts->effect == AluEffect::Predicate) {
      setPredicate(inst, sources[i].data(), &results[i]);
    } else if (facts && facts->effect == AluEffect::Kill) {
      // Killed lanes are gathered and marked in hidden after the slots have run; active stays as
      // it is.
      killed |= findKilled(inst, sources[i].data(), &results[i]) & lanesOf(inst);
    } else if (inst.Is(Op3::LDS_IDX_OP)) {
      runLdsOp(inst, sources[i].data(), lanesOf(inst));
    } else if (inst.Is(Op2::MOVA_INT) || inst.Is(Op2::MOVA_GPR_INT) || inst.Is(Op2::MOVA) ||
               inst.Is(Op2::MOVA_FLOOR)) {
      loadIndex(inst, unit, sources[i][0]);
    } else if (inst.Is(Op2::SET_CF_IDX0_TW) || inst.Is(Op2::SET_CF_IDX1_TW)) {
      if (!(hasIndex_ & 1)) throw Trouble{"the index register isn't set"};
      // One index serves the whole wave, taken from the lowest active lane: with active 0b1100
      // that is lane 2. Without an active lane the old index stays, as counting the trailing zeros
      // of 0 is undefined.
      if (active) cfIndex_[inst.Is(Op2::SET_CF_IDX1_TW)] = index_[0][__builtin_ctzll(active)];
    } else if (inst.Is(Op2::MBCNT_32HI_INT)) {
      // The upper half of the lane mask: lane 40 counts the low 8 bits of the source, and lanes
      // below 32 get 0.
      for (int lane = 0; lane < kLanes; ++lane)
        results[i][lane] =
            lane < 32
                ? 0
                : static_cast<uint32_t>(__builtin_popcount(sources[i][0][lane] & ((1u << (lane - 32)) - 1)));
    } else if (inst.Is(Op2::FLT32_TO_FLT16)) {
      for (int lane = 0; lane < kLanes; ++lane) {
        float value;
        std::memcpy(&value, &sources[i][0][lane], sizeof value);
        // This conversion is given the rounding mode directly and doesn't touch the host's.
        results[i][lane] = wave::toHalf(value, rounding_, true).bits;
      }
    } else if (inst.Is(Op2::GROUP_BARRIER)) {
      waits_ = true;
    } else if (!inst.Is(Op2::NOP) && !inst.Is(Op2::SET_MODE)) {
      const Operation* operation = findOperation(inst, machine_.chip.generation);
      if (!operation) refuse(inst);
      // rounding_ is the index, so the order here has to match the values of wave::Rounding.
      constexpr int kWays[] = {FE_TONEAREST, FE_UPWARD, FE_DOWNWARD, FE_TOWARDZERO};
      if (heedsRounding(inst)) std::fesetround(kWays[static_cast<int>(rounding_)]);
      operation->run(sources[i].data(), &results[i]);
      // Back to nearest before modify and the host's other arithmetic, which must not depend on
      // the wave's mode.
      std::fesetround(FE_TONEAREST);
      const bool isMove = inst.Is(Op2::MOV);
      // The output modifier is ignored on operations with three sources and on those that update
      // the execute mask; clamp counts on both.
      if ((inst.outputModifier && inst.isOp2 && !inst.updateExecMask) || inst.clamp) {
        if (!operation->givesFloat && !isMove) throw Trouble{"an integer result can't be modified"};
        modify(inst, &results[i]);
      }
    }
  }

  // Goes from the last slot to the first because feeders lie behind the slots they feed. If unit 0
  // takes from unit 1 and that from unit 2, unit 1 is finished first.
  for (size_t i = count; i-- > 0;)
    if (feederOf(group.slots[i].inst)) runFedOp(group, i);
  hidden |= killed;
  interpolate(group);

  // From here the previous results are this group's. A unit without a slot loses its bit, so the
  // next group can't read a stale value from it.
  hasPrevious_ = 0;
  for (size_t i = 0; i < count; ++i) {
    const auto& [inst, unit] = group.slots[i];
    // A predicate doesn't change who writes in its own group.
    const uint64_t lanes = inst.predicateSelect ? lanesOf(inst) & before : before;
    // A slot that writes no register still leaves its result for the next group to read as a
    // previous one.
    if (inst.writeMask) write(inst, results[i], lanes);
    previous_[unit] = results[i];
    hasPrevious_ |= 1u << unit;
  }
}

// The stored bits count as signed, so 0xffffffff steps one register back. A component that this
// clause hasn't loaded is refused.
int Wave::indexAt(int component, int lane) const {
  if (!(hasIndex_ >> component & 1)) throw Trouble{"the index register isn't set"};
  return static_cast<int>(index_[component][lane]);
}

// Turns a register number and its way of indexing into the register meant for this lane, and
// refuses any that the program doesn't have. Indexes can differ between lanes, so callers ask once
// per lane.
int Wave::registerOf(int number, Relative relative, int lane) const {
  int index = number;
  if (relative == Relative::Loop) {
    index += loopIndex();
  } else if (relative >= Relative::ArX && relative <= Relative::ArW) {
    // Chips with indexInTrans have one index register for this, whatever component is named.
    index += indexAt(machine_.chip.indexInTrans ? kRegisterIndex : static_cast<int>(relative) - 1, lane);
  }
  const int count = static_cast<int>(program_.registers);
  // Clause registers count down from 128: with 4 of them, 124 to 127 are valid even if the program
  // has fewer registers than that.
  const bool isClauseRegister = index < 128 && index >= 128 - static_cast<int>(program_.clauseRegisters);
  if (index < 0 || (index >= count && !isClauseRegister))
    throw Trouble{Format("register %d is beyond the %d that the program has", index, count)};
  return index;
}

// Gives a reference, so one function serves reads and writes. Global numbers lead to registers of
// the machine that waves share, all others to the wave's own by way of registerOf.
uint32_t& Wave::placeOf(int number, Relative relative, int channel, int lane) {
  if (relative != Relative::Global && relative != Relative::GlobalArX)
    return at(registerOf(number, relative, lane), channel)[lane];
  constexpr int kShared = 128;
  if (machine_.chip.generation != sc::SCGEN_SELK) throw Trouble{"registers can't be shared among waves"};
  if (relative == Relative::GlobalArX) number += indexAt(0, lane);
  if (number < 0 || number >= kShared) throw Trouble{Format("there is no shared register %d", number)};
  return machine_.sharedRegisters[static_cast<uint32_t>(number)][channel][lane];
}

void Wave::write(const AluInst& inst, const Lanes& result, uint64_t lanes) {
  const bool isRelative = inst.dstRelative != Relative::None;
  // A relative write can't be dropped by its number alone, as the index decides where it lands.
  if (!isRelative && static_cast<int>(inst.dstGpr) == program_.discarded) return;
  for (int lane = 0; lane < kLanes; ++lane)
    if (lanes >> lane & 1) placeOf(inst.dstGpr, inst.dstRelative, inst.dstChannel, lane) = result[lane];
}

// Loads an index register, or on SCGEN_QUEN with destination 2 or 3 one of the two indexes in
// cfIndex_. Sources of the group were read before, so they still used the old index.
void Wave::loadIndex(const AluInst& inst, int unit, const Lanes& value) {
  const sc::ChipGeneration generation = machine_.chip.generation;
  if (generation == sc::SCGEN_QUEN && inst.dstGpr != 0) {
    if (inst.dstGpr != 2 && inst.dstGpr != 3) throw Trouble{"no semantics for this index register"};
    if (active) cfIndex_[inst.dstGpr - 2] = value[__builtin_ctzll(active)];
    return;
  }
  // Only this operation loads the component that registerOf uses on chips with indexInTrans. For
  // the others, SCGEN_DOVR picks the component by unit, so a slot in unit 1 loads y.
  const bool isForRegisters = inst.Is(Op2::MOVA_GPR_INT);
  // The later chips have only x.
  const int component = isForRegisters ? kRegisterIndex : generation == sc::SCGEN_DOVR ? unit : 0;
  for (int lane = 0; lane < kLanes; ++lane) {
    // MOVA rounds to the nearest whole number with halves going up: 2.5 gives 3 and -2.5 gives -2.
    // MOVA_FLOOR gives 2 and -3.
    const float number = toFloat(value[lane]) + (inst.Is(Op2::MOVA) ? 0.5f : 0.0f);
    index_[component][lane] = isForRegisters || inst.Is(Op2::MOVA_INT)
                                  ? value[lane]
                                  : static_cast<uint32_t>(static_cast<int>(std::floor(number)));
  }
  hasIndex_ |= 1u << component;
}

// ---- predicates ----

namespace {

enum class Test { Equal, Greater, GreaterEqual, NotEqual, Less, LessEqual };

template <class T>
bool holds(Test test, T a, T b) {
  switch (test) {
    case Test::Equal:
      return a == b;
    case Test::Greater:
      return a > b;
    case Test::GreaterEqual:
      return a >= b;
    case Test::NotEqual:
      // Not written as a != b, which is true for a NaN: this way every test fails when a NaN takes
      // part.
      return a < b || a > b;
    case Test::Less:
      return a < b;
    default:
      return a <= b;
  }
}

enum class Kind { Float, Int, Uint };

// How a predicate or kill operation compares. Push forms also keep a counter per lane, see count.
struct PredicateOp {
  Test test;
  Kind kind;
  bool isPush;
};

const std::map<Op2, PredicateOp> kPredicateOps = {
    {Op2::PREDE, {Test::Equal, Kind::Float, false}},
    {Op2::PREDGT, {Test::Greater, Kind::Float, false}},
    {Op2::PREDGE, {Test::GreaterEqual, Kind::Float, false}},
    {Op2::PREDNE, {Test::NotEqual, Kind::Float, false}},
    {Op2::PREDE_INT, {Test::Equal, Kind::Int, false}},
    {Op2::PREDGT_INT, {Test::Greater, Kind::Int, false}},
    {Op2::PREDGE_INT, {Test::GreaterEqual, Kind::Int, false}},
    {Op2::PREDNE_INT, {Test::NotEqual, Kind::Int, false}},
    {Op2::PREDGT_UINT, {Test::Greater, Kind::Uint, false}},
    {Op2::PREDGE_UINT, {Test::GreaterEqual, Kind::Uint, false}},
    {Op2::PREDE_PUSH, {Test::Equal, Kind::Float, true}},
    {Op2::PREDGT_PUSH, {Test::Greater, Kind::Float, true}},
    {Op2::PREDGE_PUSH, {Test::GreaterEqual, Kind::Float, true}},
    {Op2::PREDNE_PUSH, {Test::NotEqual, Kind::Float, true}},
    {Op2::PREDE_PUSH_INT, {Test::Equal, Kind::Int, true}},
    {Op2::PREDGT_PUSH_INT, {Test::Greater, Kind::Int, true}},
    {Op2::PREDGE_PUSH_INT, {Test::GreaterEqual, Kind::Int, true}},
    {Op2::PREDNE_PUSH_INT, {Test::NotEqual, Kind::Int, true}},
    {Op2::PREDLT_PUSH_INT, {Test::Less, Kind::Int, true}},
    {Op2::PREDLE_PUSH_INT, {Test::LessEqual, Kind::Int, true}},
};

// The kind decides how the same bits are read: 0xffffffff is greater than 1 as Uint but less as
// Int.
bool holds(const PredicateOp& op, uint32_t a, uint32_t b) {
  if (op.kind == Kind::Float) return holds(op.test, toFloat(a), toFloat(b));
  if (op.kind == Kind::Uint) return holds(op.test, a, b);
  return holds(op.test, static_cast<int32_t>(a), static_cast<int32_t>(b));
}

// What a lane's counter becomes: 0 is an active lane, more tells how many conditions keep it off.
float count(const AluInst& inst, uint32_t a, uint32_t b) {
  const float counter = toFloat(a);
  const auto op = kPredicateOps.find(static_cast<Op2>(inst.number));
  // Plain predicates compare their two sources and know no counter.
  if (op != kPredicateOps.end() && !op->second.isPush) return holds(op->second, a, b) ? 0.0f : 1.0f;
  // In push forms a is the counter and b is compared with 0. An active lane whose test holds stays
  // at 0; any other goes one deeper, so 0 becomes 1 and 2 becomes 3.
  if (op != kPredicateOps.end()) return counter == 0 && holds(op->second, b, 0) ? 0.0f : counter + 1;
  // Else: swaps 0 and 1. A lane at 2 or more is kept off by an outer condition as well and stays
  // off.
  if (inst.Is(Op2::PRED_INV)) return counter == 0 ? 1.0f : counter == 1 ? 0.0f : counter;
  // Leaves b levels at once but never goes below 0: 3 less 1 is 2, and 1 less 2 is 0.
  if (inst.Is(Op2::PRED_POP)) return std::max(counter - toFloat(b), 0.0f);
  if (inst.Is(Op2::PRED_RESTORE)) return counter;
  refuse(inst);
}

}  // namespace

// Returns a bit for each lane whose test holds, inactive ones included, so the caller has to mask
// them. The result is 1.0 or 0.0 as a float, even for integer tests.
uint64_t Wave::findKilled(const AluInst& inst, const Lanes* sources, Lanes* result) const {
  static const std::map<Op2, PredicateOp> kTests = {
      {Op2::KILLE, {Test::Equal, Kind::Float, false}},
      {Op2::KILLGT, {Test::Greater, Kind::Float, false}},
      {Op2::KILLGE, {Test::GreaterEqual, Kind::Float, false}},
      {Op2::KILLNE, {Test::NotEqual, Kind::Float, false}},
      {Op2::KILLGT_UINT, {Test::Greater, Kind::Uint, false}},
      {Op2::KILLGE_UINT, {Test::GreaterEqual, Kind::Uint, false}},
      {Op2::KILLE_INT, {Test::Equal, Kind::Int, false}},
      {Op2::KILLGT_INT, {Test::Greater, Kind::Int, false}},
      {Op2::KILLGE_INT, {Test::GreaterEqual, Kind::Int, false}},
      {Op2::KILLNE_INT, {Test::NotEqual, Kind::Int, false}},
  };
  const PredicateOp& test = kTests.at(static_cast<Op2>(inst.number));
  uint64_t killed = 0;
  for (int lane = 0; lane < kLanes; ++lane) {
    const bool holding = holds(test, sources[0][lane], sources[1][lane]);
    killed |= uint64_t{holding} << lane;
    (*result)[lane] = toBits(holding ? 1 : 0);
  }
  return killed;
}

// Runs a predicate operation: a lane holds when its counter comes out as 0. Depending on the
// instruction's flags, that goes into the predicate, the execute mask, both or neither.
void Wave::setPredicate(const AluInst& inst, const Lanes* sources, Lanes* result) {
  uint64_t holding = 0;
  for (int lane = 0; lane < kLanes; ++lane) {
    const float counter = count(inst, sources[0][lane], inst.NumSources() > 1 ? sources[1][lane] : 0);
    (*result)[lane] = toBits(counter);
    holding |= uint64_t{counter == 0} << lane;
  }
  // Taken before the predicate and the active mask change, since it depends on both.
  const uint64_t lanes = lanesOf(inst);
  // Lanes that the instruction doesn't cover keep their old predicate bit.
  if (inst.updatePredicate) predicate_ = (predicate_ & ~lanes) | (holding & lanes);
  if (!inst.updateExecMask) return;
  // The lanes that drop out must be noted before active shrinks, because leaveLoop needs them for
  // a break or continue.
  const uint64_t lost = active & ~holding;
  active &= holding;
  constexpr int kBreak = 1, kContinue = 2;
  if (inst.executeMaskOp == kBreak || inst.executeMaskOp == kContinue)
    leaveLoop(lost, inst.executeMaskOp == kBreak);
}

// ---- sources ----

void Wave::readSource(const AluInst& inst, int index, const AluGroup& group, Lanes* lanes) {
  const AluSource& source = inst.sources[index];
  const int select = source.select;
  const auto fill = [lanes](uint32_t value) { lanes->fill(value); };
  // The branches go up through ranges of select. Each window spans 32 numbers, and windows 0 and 1
  // lie next to each other, so one upper bound serves both.
  if (select < kWindow0) {
    readRegister(source, lanes);
  } else if (select < kWindow1 + 32) {
    readWindow(source, select >= kWindow1, select % 32, lanes);
  } else if (select >= kWindow2 && select < kWindow3 + 32) {
    readWindow(source, select >= kWindow3 ? 3 : 2, select % 32, lanes);
  } else if (IsLdsQueue(select)) {
    if (queue_.empty()) throw Trouble{"the queue of the data share is empty"};
    *lanes = queue_.front()[select == kQueueB || select == kQueueBPop];
    // Adds 1 only for the selects that pop; runGroup removes the entry after all slots have read.
    poppedValues_ += select >= kQueueAPop;
  } else if (IsConstantFile(select)) {
    // Lanes that are off read 0 and aren't looked up, as their index may be unset or lead to a
    // constant without a value.
    fill(0);
    for (int lane = 0; lane < kLanes; ++lane) {
      if (!(active >> lane & 1)) continue;
      uint32_t number = select - kConstantFile;
      if (source.relative == Relative::Loop)
        number += static_cast<uint32_t>(loopIndex());
      else if (source.relative != Relative::None)
        number += static_cast<uint32_t>(indexAt(static_cast<int>(source.relative) - 1, lane));
      const auto constant = machine_.constants.find(number);
      if (constant == machine_.constants.end()) throw Trouble{Format("constant %u has no value", number)};
      (*lanes)[lane] = constant->second[source.channel];
    }
  } else if (IsParameter(select)) {
    fill(toBits(parameterOf(source)[0][source.channel]));
  } else if (select == kLiteral) {
    fill(group.literals[source.channel]);
  } else if (select == kPreviousVector || select == kPreviousScalar) {
    // A previous vector result is found by channel, the scalar one in the trans unit.
    const int unit = select == kPreviousVector ? source.channel : kTransUnit;
    if (!(hasPrevious_ >> unit & 1)) throw Trouble{"the previous group has no such result"};
    *lanes = previous_[unit];
  } else {
    switch (select) {
      case kZero:
        fill(0);
        break;
      case kOne:
        fill(toBits(1));
        break;
      case kOneInt:
        fill(1);
        break;
      case kMinusOneInt:
        fill(~0u);
        break;
      case kHalf:
        fill(toBits(0.5f));
        break;
      case kWaveId:
        fill(number_);
        break;
      case kSimdId:
      case kShaderEngineId:
        fill(0);
        break;
      // The mask as it was at the start of the group, because sources are read before any
      // predicate runs.
      case kMaskHigh:
        fill(static_cast<uint32_t>(active >> 32));
        break;
      case kMaskLow:
        fill(static_cast<uint32_t>(active));
        break;
      default:
        throw Trouble{Format("no semantics for source %d", select)};
    }
  }
  for (uint32_t& value : *lanes) {
    // The absolute value comes first, so a source with both flags gives the negative of its
    // magnitude. Both work on the sign bit alone, whatever the value means.
    if (source.absolute) value &= 0x7fffffff;
    if (source.negate) value ^= 0x80000000;
  }
}

void Wave::readRegister(const AluSource& source, Lanes* lanes) {
  // A fixed register is checked once and copied whole, lanes that are off included.
  if (source.relative == Relative::None) {
    *lanes = at(registerOf(source.select, Relative::None, 0), source.channel);
    return;
  }
  for (int lane = 0; lane < kLanes; ++lane) {
    // The index of a lane that is off may point anywhere, so it isn't followed.
    const bool isOn = active >> lane & 1;
    (*lanes)[lane] = isOn ? placeOf(source.select, source.relative, source.channel, lane) : 0;
  }
}

// Reads a constant through one of the four windows, each of which shows one or two lines of 16
// constants from a buffer. A window that is off has size 0, so every index is refused.
void Wave::readWindow(const AluSource& source, int window, uint32_t index, Lanes* lanes) {
  const ConstantWindow& it = windows_[window];
  const uint32_t size = it.mode == ConstantWindow::Off ? 0 : it.mode == ConstantWindow::OneLine ? 16 : 32;
  if (index >= size) throw Trouble{Format("constant %u isn't in window %d", index, window)};
  uint32_t buffer = it.buffer, first = it.line * 16u;
  // Mode 0 means no index; 1 and 2 add the first or second of cfIndex_ to the buffer's number.
  if (const int mode = indexModes_[window]) buffer += cfIndex_[mode - 1];
  if (it.mode == ConstantWindow::TwoLinesAtLoopIndex) {
    const auto loop = static_cast<uint32_t>(loopIndex());
    // The window moves by whole lines and the rest goes to the index: at loop index 35 the window
    // starts 32 constants later, and a loop-relative source adds 3 more.
    first += loop / 16 * 16;
    if (source.relative == Relative::Loop) index += loop % 16;
  }
  readConstant(buffer, first + index, source.channel, lanes);
}

void Wave::readConstant(uint32_t buffer, uint32_t index, int channel, Lanes* lanes) {
  // Constant buffers share the table of fetch buffers, from number 128 on.
  const auto found = machine_.fetchBuffers.find(128 + buffer);
  if (found == machine_.fetchBuffers.end()) throw Trouble{Format("there is no constant buffer %u", buffer)};
  // A constant has four channels of 4 bytes: constant 3, channel 2 lies at byte 56. The 64-bit
  // product can't wrap, so a huge index ends up behind the buffer and not back inside it.
  const uint64_t offset = uint64_t{index} * 16 + channel * 4u;
  // What lies behind the end reads as 0: windows are whole lines.
  lanes->fill(kcl::fits(offset, 4, found->second.size) ? kcl::loadAs<uint32_t>(found->second.bytes + offset)
                                                       : 0);
}

}  // namespace vliw
