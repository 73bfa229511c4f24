// Lists arithmetic clauses, a line for each slot of their groups, and finds what breaks the hardware's rules.
// Literals lie behind the group that reads them.
#include <array>
#include <deque>

#include "sc/dump/older/listing.h"
#include "support/text.h"

namespace sc::older {
namespace {

constexpr int kUnknown = -1;
// Counted in words of 64 bits, literals included.
constexpr uint32_t kMostClauseWords = 128;
constexpr size_t kMostQueued = 7;  // results of the group's data share

// Walks one clause group by group. Run reads a group and its literals, lists the slots while
// checking them, then updates what later groups depend on: the queue of the data share, the
// previous results and the loaded indexes. The state belongs to a single clause, so each clause
// needs a new object. It keeps references to the listing and to the clause's word, which have to
// outlive it.
class ClauseList {
 public:
  ClauseList(Listing& list, const CfAlu& cf, bool hasExtension)
      : list_(list), text_(list.text), cf_(cf), hasExtension_(hasExtension), group_(list.chip) {}

  bool Run();

 private:
  // How a group's operation on the data share gets its results.
  enum class LdsMode { None, Parameter, Queue, Direct };

  // The offset counts bytes and the rest counts words of 64 bits. ReadGroup and ReadLiterals move
  // both past what they read.
  bool ReadGroup(uint64_t* offset, uint32_t* left);
  void ReadLiterals(uint64_t* offset, uint32_t* left);
  void ListGroup(uint32_t left);
  void ListSlot(const Group::Slot& slot, bool isFirst);
  void CheckSlot(const Group::Slot& slot);
  void NoteIndexLoads(const Group::Slot& slot);
  bool PopQueue();
  bool CheckEnd();

  void PrintName(const AluInst& inst);
  void PrintLdsOp(const AluInst& inst);
  void PrintSetMode(const AluInst& inst);
  void PrintDst(const Group::Slot& slot);
  void PrintMovaDst(const AluInst& inst);
  void PrintSource(const AluSource& source, SourceType type);
  void PrintValue(const AluSource& source, SourceType type);
  void PrintGprSource(const AluSource& source);
  void PrintWindowSource(const AluSource& source, int window, int index);
  void PrintConstantSource(const AluSource& source);
  void PrintQueueSource(const AluSource& source);
  void PrintLiteral(int channel, SourceType type);
  void PrintParams(const AluInst& inst);
  void PrintChannel(int channel) { text_.Print(".%c", "xyzw"[channel]); }
  void SetLdsMode(LdsMode mode);

  bool IsQuen() const { return list_.chip.generation == SCGEN_QUEN; }
  // True if the chip reaches registers by an index that has to be loaded.
  bool NeedsGprIndex() const { return list_.chip.indexInTrans; }

  Listing& list_;
  LineWriter& text_;
  const CfAlu& cf_;
  const bool hasExtension_;

  Group group_;
  std::array<uint32_t, 4> literals_{};
  // Holds for one group; ListGroup resets it.
  LdsMode ldsMode_ = LdsMode::None;
  // Set while sources are printed, but acted on after the whole group, so that all its slots see
  // the same front of the queue.
  bool popsQueue_ = false;

  // One entry for each operation on the data share, even if it returns nothing. The group is the
  // number under which the operation was listed.
  struct Queued {
    bool hasA;
    bool hasB;
    uint32_t group;
  };
  std::deque<Queued> queue_;

  // The groups whose results are the previous vector and scalar, for this group and for the next.
  std::array<int, 5> previous_{kUnknown, kUnknown, kUnknown, kUnknown, kUnknown};
  // Filled while a group is listed and made current afterwards, because the slots of a group read
  // the results of the group before. A channel that a group doesn't set keeps its older number.
  std::array<int, 5> nextPrevious_ = previous_;
  // By component of the address register, x to w. Once set, a flag stays for the rest of the
  // clause.
  std::array<bool, 4> hasIndex_{};
  bool hasGprIndex_ = false;

  int predicateSets_ = 0;
  bool lastGroupSetsPredicate_ = false;
  bool hasEarlyBarrier_ = false;
};

// The address counts words of 64 bits and the count is stored less one: address 4 and count 2 mean
// byte offset 32 and three words.
bool ClauseList::Run() {
  uint64_t offset = uint64_t{cf_.addr} * 8;
  uint32_t left = cf_.count + 1u;
  // The range is checked once for the whole clause. ReadGroup and ReadLiterals never read more
  // than the words left, so they need no check of their own.
  if (!list_.IsClauseInside(offset, left, 8)) return false;
  ++list_.statistics.aluClauses;
  while (left > 0) {
    if (!ReadGroup(&offset, &left)) return false;
    ReadLiterals(&offset, &left);
    if (const Fault fault = group_.CheckSpreadOps()) list_.Report(fault.text);
    // After ReadLiterals, nothing left means that this is the last group, which some rules depend
    // on.
    ListGroup(left);
    if (!PopQueue()) return false;
    ++list_.instNumber;
    // Tested only after the listing, so a group with an error still appears before the clause is
    // given up.
    if (list_.hasError) return false;
  }
  return CheckEnd();
}

bool ClauseList::ReadGroup(uint64_t* offset, uint32_t* left) {
  // Has to be worked out before the loop counts down the words.
  const bool isFirstGroup = *left == cf_.count + 1u;
  group_ = Group(list_.chip);
  for (;;) {
    const AluInst inst = DecodeAlu(list_.program.CodeAt(*offset), list_.chip.generation);
    *offset += 8;
    --*left;
    if (inst.hasUnknownOp) list_.Report("ERROR: ConvertAluRawBitsToAluStruct - invalid alu op2\n");
    if (const Fault fault = group_.Add(inst)) list_.Report(fault.text);
    // Looks at the very first slot of the clause. A reference to a previous result there ends the
    // clause before its first group is listed.
    if (isFirstGroup && group_.slots().size() == 1) {
      for (int i = 0; i < inst.NumSources(); ++i) {
        const uint16_t select = inst.sources[i].select;
        if (select != kPreviousVector && select != kPreviousScalar) continue;
        text_.PrintOnOwnLine("Error: First ALU instruction in clause can't reference PV or PS.");
        return false;
      }
    }
    if (inst.last || list_.hasError) return true;
    // The slots read so far still form a group and get listed, hence true.
    if (*left == 0) {
      list_.Report("Error: The clause ends within a group.");
      return true;
    }
  }
}

// Literals come in pairs, one word of 64 bits each. A group that uses only x or y has two values
// behind it, and one that uses z or w has four, even if x and y are unused. The offset must pass
// them, or they would be decoded as the next group.
void ClauseList::ReadLiterals(uint64_t* offset, uint32_t* left) {
  uint32_t count = 0;
  for (const auto& slot : group_.slots()) {
    for (int i = 0; i < slot.inst.NumSources(); ++i) {
      const AluSource& source = slot.inst.sources[i];
      if (source.select == kLiteral) count = std::max(count, source.channel >= 2 ? 4u : 2u);
    }
  }
  literals_ = {};
  // Cuts the count to what the clause still holds. The values that are missing stay zero from the
  // reset above.
  if (count / 2 > *left) {
    list_.Report("Error: The literals lie behind the end of the clause.");
    count = *left * 2;
  }
  for (uint32_t i = 0; i < count; ++i) literals_[i] = list_.program.WordAt(*offset + 4 * i);
  *offset += 4 * count;
  *left -= count / 2;
  // This is the number of words used so far. In a clause of 130 words with one left it is 129,
  // which is over the limit.
  if (cf_.count + 1u - *left > kMostClauseWords) {
    text_.PrintOnOwnLine("Error: Max clause size exceeded.  Clauses are limited to 128 64-bit slots.");
    list_.ReportHere("       Storage for literals also count against this.");
  }
}

void ClauseList::ListGroup(uint32_t left) {
  ldsMode_ = LdsMode::None;
  popsQueue_ = false;
  lastGroupSetsPredicate_ = false;
  const std::vector<Group::Slot>& slots = group_.slots();
  for (size_t i = 0; i < slots.size(); ++i) {
    const AluInst& inst = slots[i].inst;
    const AluOpFacts* facts = inst.Facts();
    const AluEffect effect = facts ? facts->effect : AluEffect::Plain;
    text_.Print(list_.indent);
    // What counts is the exec mask flag of the group's last slot, whichever slot holds the
    // predicate operation.
    if (effect == AluEffect::Predicate && slots.back().inst.updateExecMask) {
      ++predicateSets_;
      lastGroupSetsPredicate_ = true;
    }
    // Entry i counts the groups with more than i slots: a group of three raises entries 0, 1 and
    // 2.
    if (i < std::size(list_.groupsBySlots)) ++list_.groupsBySlots[i];
    ListSlot(slots[i], i == 0);
    // The checks below are for operations that must stand in the last group, so they don't apply
    // to it.
    if (left == 0) continue;
    hasEarlyBarrier_ |= inst.Is(Op2::GROUP_BARRIER);
    if (effect == AluEffect::Kill && list_.code.stage == SC_STAGE_PIXEL)
      list_.Report("Error: Kill needs to be the last inst in an alu clause.");
  }
  // Must wait until all slots are printed, as their sources still name the results of the group
  // before.
  previous_ = nextPrevious_;
}

// Operations that queue nothing leave the queue as soon as they are its first.
bool ClauseList::PopQueue() {
  // A group removes one entry, however many of its sources pop.
  if (popsQueue_) {
    if (queue_.empty()) {
      list_.ReportHere("Error: over-popping lds queue");
      return false;
    }
    queue_.pop_front();
  }
  while (!queue_.empty() && !queue_.front().hasA && !queue_.front().hasB) queue_.pop_front();
  return true;
}

// Rules that can be judged only when the whole clause has been seen. Entries without results don't
// count as leftovers once they reach the front, since PopQueue has dropped them.
bool ClauseList::CheckEnd() {
  if (!queue_.empty()) {
    list_.ReportHere("Error: LDS queue is not popped to empty when alu clause ends.");
    return false;
  }
  if (hasEarlyBarrier_)
    list_.ReportHere("Error: group_barrier need to be placed in the last vliw of a clause.");
  // This kind of clause may hold one predicate operation that updates the mask, and it has to be
  // in the last group.
  if (cf_.op == AluCfOp::ALU_PUSH_BEFORE) {
    if (predicateSets_ > 1) list_.Report("Error: More than 1 predset in alu_push_before");
    if (predicateSets_ > 0 && !lastGroupSetsPredicate_)
      list_.Report("Error: predset is not the last inst in alu_push_before");
  }
  return !list_.hasError;
}

// ---- a slot ----

void ClauseList::ListSlot(const Group::Slot& slot, bool isFirst) {
  const AluInst& inst = slot.inst;
  // Takes the read ports, so it has to run once for each slot and in slot order.
  CheckSlot(slot);
  // Only the first slot shows the group's number. The others are padded by nine characters, the
  // width of the number and its two spaces.
  text_.Print(isFirst ? Format("%7u  ", list_.instNumber) : std::string(9, ' '));
  // A slot that got no unit is shown under the channel it wanted.
  text_.Print("%c: ", slot.unit == kTransUnit ? 't' : "xyzw"[inst.dstChannel]);
  PrintName(inst);
  NoteIndexLoads(slot);
  // These two operations use their fields in their own way, so the common printing of destination
  // and sources doesn't fit them.
  if (inst.Is(Op3::LDS_IDX_OP)) {
    PrintLdsOp(inst);
  } else if (inst.Is(Op2::SET_MODE)) {
    PrintSetMode(inst);
  } else {
    const AluOpFacts* facts = inst.Facts();
    if (inst.isOp2 && !facts)
      text_.Print("*Unknown number of sources for unknown OP2, opcode = %d*", inst.number);
    else if (inst.isOp2 && facts->sources < 0)
      text_.Print("*Unknown number of sources for op2 %s*", facts->name);
    PrintDst(slot);
    for (int i = 0; i < inst.NumSources(); ++i) {
      text_.Print(", ");
      PrintSource(inst.sources[i], facts ? facts->type : SourceType::Float);
    }
    PrintParams(inst);
  }
  text_.EndLine();
}

// Checks the swizzles that interpolation demands, then the read ports, then whether the unit suits
// the operation.
void ClauseList::CheckSlot(const Group::Slot& slot) {
  const AluInst& inst = slot.inst;
  const uint32_t swizzle = inst.bankSwizzle;
  // Compares opcode numbers, so the operations between the two ends must be numbered between them.
  const auto isOneOf = [&inst](Op2 first, Op2 last) {
    return inst.isOp2 && inst.number >= static_cast<int>(first) && inst.number <= static_cast<int>(last);
  };
  if (isOneOf(Op2::INTERP_XY, Op2::INTERP_Z) && swizzle != 5) {
    list_.ReportHere(
        Format("Error: Marxx interp op used wrong bank-swizzle, expected: VEC_210, actual: %u", swizzle));
  }
  if (isOneOf(Op2::INTERP_LOAD_P0, Op2::INTERP_LOAD_P20) && swizzle > 1) {
    list_.ReportHere(Format(
        "Error: Marxx interp op used wrong bank-swizzle, expected: VEC_012 or VEC_021, actual: %u", swizzle));
  }
  // ReadGroup has already reported the missing unit, and such a slot must not take ports from the
  // others.
  if (slot.unit == kNoUnit) return;
  if (const Fault fault = group_.ReserveReads(slot)) {
    if (fault.isWarning)
      text_.PrintOnOwnLine(fault.text);
    else
      list_.Report(fault.text);
  }

  const AluOpFacts* facts = inst.Facts();
  // Group::Add moves an operation to t when its channel is taken, without asking whether t can run
  // it. That is found out here.
  if (slot.unit == kTransUnit && facts && facts->unit == AluUnit::Vector) {
    list_.Report("Error: Scalar op is assigned to trans unit but is not using a trans opcode.");
    text_.EndLine("       Review the scalar assignment rules in Shader Instructions.doc.");
  }
  // NeedsTransUnit says no for this operation on MARB, so Group::Add may place it on a vector unit
  // without a fault.
  if (inst.Is(Op2::F_TO_I) && slot.unit != kTransUnit && list_.chip.generation == SCGEN_MARB)
    list_.Report("Error: FLT_TO_INT must be assigned to trans unit on Larrow to get truncate rounding mode.");
}

// The unit tells which component is loaded: a MOVA on y sets the flag for y. Unit t is kept out
// because there are only four components. MOVA_GPR_INT sets its single flag from whichever slot it
// is in.
void ClauseList::NoteIndexLoads(const Group::Slot& slot) {
  const AluInst& inst = slot.inst;
  const bool loadsIndex = inst.Is(Op2::MOVA) || inst.Is(Op2::MOVA_FLOOR) || inst.Is(Op2::MOVA_INT);
  if (loadsIndex && slot.unit >= 0 && slot.unit < kTransUnit) hasIndex_[slot.unit] = true;
  hasGprIndex_ |= inst.Is(Op2::MOVA_GPR_INT);
}

void ClauseList::PrintName(const AluInst& inst) {
  constexpr const char* kModifiers[] = {"", "*2", "*4", "/2"};
  const AluOpFacts* facts = inst.Facts();
  std::string name =
      facts ? facts->name : Format("*INVALID %s, opcode = %d*", inst.isOp2 ? "OP2" : "OP3", inst.number);
  if (inst.Is(Op2::MOVA_GPR_INT)) name = "MOVA_R_INT";
  // Operations that update the mask or the predicate show no output modifier; PrintParams prints
  // their flags instead.
  if (inst.isOp2 && !inst.updateExecMask && !inst.updatePredicate) name += kModifiers[inst.outputModifier];
  if (!inst.Is(Op3::LDS_IDX_OP)) text_.Print("%-10s ", name.c_str());
}

void ClauseList::PrintLdsOp(const AluInst& inst) {
  if (inst.dstChannel != 0) list_.Report("Error: lds operation must be at x slot");
  const char* name = NameOf(inst.ldsOp);
  const DsOpFacts* facts = FactsOf(inst.ldsOp);
  text_.Print("LDS_%-7s ", name ? name : "UNDEF");
  if (inst.ldsOffset) text_.Print("(offset: %d) ", inst.ldsOffset);
  // Returns before the entry is added, so the queue never holds more than seven.
  if (queue_.size() == kMostQueued) return list_.ReportHere("Error: LDS queue overflow");
  const int queued = facts ? facts->queued : 0;
  // One result goes to A, two go to A and B. An operation without results, or an unknown one, is
  // queued as well, and PopQueue drops it when it comes to the front.
  queue_.push_back({queued > 0, queued > 1, list_.instNumber});
  if (!facts || facts->sources == 0) {
    list_.Report("Error: unknown lds-op specified.");
  } else {
    text_.Print(queued == 0 ? "____" : queued == 1 ? "QA" : "QAB");
    for (int i = 0; i < facts->sources; ++i) {
      text_.Print(", ");
      PrintSource(inst.sources[i], SourceType::Integer);
    }
  }
  PrintParams(inst);
}

// The selects of the two sources are mode bits here, the first for single and the second for
// double precision. The low two bits are the rounding, 4 and 8 the denormals. A first select of 7
// gives SINGLE_RND_ZERO and SINGLE_DENORM_IN.
void ClauseList::PrintSetMode(const AluInst& inst) {
  constexpr const char* kRoundings[] = {"RND_NE", "RND_PI", "RND_NI", "RND_ZERO"};
  constexpr const char* kPrecisions[] = {"SINGLE", "DOUBLE"};
  for (int i = 0; i < 2; ++i) text_.Print("%s_%s ", kPrecisions[i], kRoundings[inst.sources[i].select & 3]);
  for (int i = 0; i < 2; ++i) {
    if (inst.sources[i].select & 4) text_.Print("%s_DENORM_IN ", kPrecisions[i]);
    if (inst.sources[i].select & 8) text_.Print("%s_DENORM_OUT ", kPrecisions[i]);
  }
}

// Prints the destination and notes which group the next one will see as its previous results.
// Clause temporaries count down from register 127. With 10 registers and 4 temporaries, 3 is R3,
// 126 is T1, and 60 belongs to neither and prints as blanks.
void ClauseList::PrintDst(const Group::Slot& slot) {
  const AluInst& inst = slot.inst;
  const uint32_t gpr = inst.dstGpr;
  const bool isRelative = inst.dstRelative != Relative::None;
  text_.Print(" ");
  if (!inst.writeMask) {
    PrintMovaDst(inst);
  } else if (isRelative) {
    list_.PrintRegister(gpr, inst.dstRelative);
    PrintChannel(inst.dstChannel);
    // An address by the loop index needs no MOVA_GPR_INT, so it is exempt.
    if (NeedsGprIndex() && !hasGprIndex_ && inst.dstRelative != Relative::Loop) {
      return list_.Report(
          "Error: A MOVA_GPR_INT instruction needs to be executed before base relative addressing can be "
          "used.");
    }
  } else if (gpr < list_.code.gprCount) {
    text_.Print("R%u", gpr);
    PrintChannel(inst.dstChannel);
  } else if (gpr + list_.code.tempGprCount < 128) {
    text_.Print("____");
  } else {
    text_.Print("T%u", 127 - gpr);
    PrintChannel(inst.dstChannel);
  }

  if (slot.unit < 0) return;
  // For a relative destination the number is left unknown, and a later PV or PS is printed without
  // one.
  const int group = isRelative ? kUnknown : static_cast<int>(list_.instNumber);
  // These operations span the vector slots but have one result, which is read as PV.x, so each of
  // their slots marks x.
  const bool isSum = inst.Is(Op2::DOT4) || inst.Is(Op2::DOT4_e) || inst.Is(Op2::MAX4);
  if (isSum && slot.unit != kTransUnit)
    nextPrevious_[0] = static_cast<int>(list_.instNumber);
  else
    nextPrevious_[slot.unit == kTransUnit ? kTransUnit : inst.dstChannel] = group;
}

// Called for every operation that writes no register, not only for moves to the address register.
// On QUEN the register number of MOVA_INT selects the target, so 2 means CF_IDX0; the others print
// blanks.
void ClauseList::PrintMovaDst(const AluInst& inst) {
  constexpr const char* kTargets[] = {"A0.x", "CF_PC", "CF_IDX0", "CF_IDX1", "B0", "B1", "B2", "B3"};
  if (inst.Is(Op2::SET_CF_IDX0_TW) || inst.Is(Op2::SET_CF_IDX1_TW)) return;
  if (!inst.Is(Op2::MOVA_INT) || !IsQuen())
    text_.Print("____");
  else if (inst.dstGpr < std::size(kTargets))
    text_.Print(kTargets[inst.dstGpr]);
  else
    list_.Report("Error: unknown dst for mova_int");
}

void ClauseList::PrintParams(const AluInst& inst) {
  // The default swizzle 0 prints nothing. The digits in the names are the cycles of the three
  // sources, as in ReadCycle.
  constexpr const char* kVector[] = {"", "VEC_021 ", "VEC_120 ", "VEC_102 ", "VEC_201 ", "VEC_210 "};
  constexpr const char* kTrans[] = {"", "SCL_122 ", "SCL_212 ", "SCL_221 "};
  constexpr const char* kPredicates[] = {"", "", "(!p) ", "(p)  "};
  constexpr const char* kMaskOps[] = {"", "BREAK ", "CONTINUE ", ""};
  text_.Print("      ");
  if (inst.clamp) text_.Print("CLAMP ");
  if (HasTransUnit(list_.chip) && NeedsTransUnit(inst, list_.chip))
    text_.Print(inst.bankSwizzle < std::size(kTrans) ? kTrans[inst.bankSwizzle] : "SCL_UNKNOWN ");
  else
    text_.Print(inst.bankSwizzle < std::size(kVector) ? kVector[inst.bankSwizzle] : "VEC_UNKNOWN ");
  text_.Print(kPredicates[inst.predicateSelect]);
  if (inst.fogMerge) text_.Print("FOGMERGE ");
  if (inst.updateExecMask) {
    text_.Print("UPDATE_EXEC_MASK ");
    if (IsQuen()) text_.Print(kMaskOps[inst.executeMaskOp]);
  }
  if (inst.updatePredicate) text_.Print("UPDATE_PRED ");
}

// ---- sources ----

void ClauseList::PrintSource(const AluSource& source, SourceType type) {
  // The sign stands outside the bars, so a source with both flags reads as minus the absolute
  // value.
  text_.Print(source.negate ? "-" : " ");
  if (source.absolute) text_.Print("|");
  PrintValue(source, type);
  if (source.absolute) text_.Print("|");
}

// Sorts the select by range. The tests depend on their order: registers lie below window 0, and
// windows 0 and 1 follow each other with 32 constants each. The first select of each window must
// be a multiple of 32, or select % 32 would not be the index.
void ClauseList::PrintValue(const AluSource& source, SourceType type) {
  const int select = source.select;
  if (select < kWindow0) return PrintGprSource(source);
  if (select < kWindow1 + 32) return PrintWindowSource(source, select >= kWindow1, select % 32);
  if (select >= kWindow2 && select < kWindow3 + 32)
    return PrintWindowSource(source, select >= kWindow3 ? 3 : 2, select % 32);
  if (IsConstantFile(select)) return PrintConstantSource(source);
  if (IsLdsQueue(select)) return PrintQueueSource(source);
  if (IsParameter(select)) {
    text_.Print("Param%d", select - kParams);
    PrintChannel(source.channel);
    return SetLdsMode(LdsMode::Parameter);
  }
  if (IsLdsDirect(select)) {
    text_.Print(select == kLdsDirectA ? "LdsA" : "LdsB");
    return SetLdsMode(LdsMode::Direct);
  }
  constexpr struct {
    int select;
    const char* name;
  } kNames[] = {{kTimerHigh, "Timer_hi"},
                {kTimerLow, "Timer_lo"},
                {kMaskHigh, "MASK_HI"},
                {kMaskLow, "MASK_LO"},
                {kWaveId, "WAVE_ID"},
                {kSimdId, "SIMD_CU_ID"},
                {kShaderEngineId, "SE_ID"},
                {kParamBase, "Param_base_addr"},
                {kNewPrimMask, "New_prim_mask"},
                {kPrimMaskHigh, "Prim_mask_hi"},
                {kPrimMaskLow, "Prim_mask_lo"},
                {kZero, "0.0f"},
                {kOne, "1.0f"},
                {kOneInt, "1"},
                {kMinusOneInt, "-1"},
                {kHalf, "0.5"}};
  for (const auto& it : kNames)
    if (it.select == select) return text_.Print(it.name);
  if (select == kLiteral) {
    if (source.relative != Relative::None)
      list_.Report("Error: Src Relative addressing is illegal for literals.");
    return PrintLiteral(source.channel, type);
  }
  if (select != kPreviousVector && select != kPreviousScalar) return text_.Print("Unknown Alu Src");
  const bool isVector = select == kPreviousVector;
  // The previous vector has a group for each channel, the previous scalar a single one.
  const int group = previous_[isVector ? source.channel : kTransUnit];
  text_.Print(isVector ? "PV" : "PS");
  if (group != kUnknown) text_.Print("%d", group);
  if (isVector) PrintChannel(source.channel);
}

void ClauseList::PrintGprSource(const AluSource& source) {
  const uint32_t gpr = source.select;
  if (source.relative != Relative::None) {
    list_.PrintRegister(gpr, source.relative);
    // Covers the four components of the address register, as None is ruled out above and the loop
    // index needs no load.
    if (NeedsGprIndex() && source.relative <= Relative::ArW && !hasGprIndex_) {
      list_.Report(
          "Error: A MOVA_GPR_INT instruction needs to be executed before base relative addressing can be "
          "used.");
    }
  } else if (gpr + list_.code.tempGprCount >= 128) {
    // Temporaries are numbered down from 127, as for destinations: with two of them, 127 is T0 and
    // 126 is T1.
    text_.Print("T%u", 127 - gpr);
  } else {
    text_.Print("R%u", gpr);
  }
  PrintChannel(source.channel);
}

void ClauseList::PrintWindowSource(const AluSource& source, int window, int index) {
  // Windows 2 and 3 are set up by an ALU_EXT word, so without one there is nothing for the source
  // to refer to.
  if (window >= 2 && !hasExtension_)
    list_.Report(Format("ERROR: kc%d is used but didn't see CF_ALU_EXTENDED\n", window));
  if (list_.IsMarbOrLater() && source.relative == Relative::Loop)
    text_.Print("KC%d[AL%%16 + %d]", window, index);
  else
    text_.Print("KC%d[%d]", window, index);
  PrintChannel(source.channel);
}

void ClauseList::PrintConstantSource(const AluSource& source) {
  text_.Print("C%d", source.select - kConstantFile);
  list_.PrintIndex(source.relative);
  if (source.relative != Relative::None && list_.chip.generation == SCGEN_DOVR && !cf_.usesWaterfall) {
    list_.Report(
        "Error: Use of relative addressing without setting the USES_WATERFALL on ALU CF instruction.");
  }
  const bool isByAddress = (source.relative >= Relative::ArX && source.relative <= Relative::ArW) ||
                           source.relative == Relative::GlobalArX;
  if (isByAddress) {
    // ArX to ArW must be numbered from 1 in a row to index the flags: ArZ is 3 and needs component
    // 2. The global form depends on x.
    const int component = source.relative == Relative::GlobalArX ? 0 : static_cast<int>(source.relative) - 1;
    if (!hasIndex_[component]) {
      list_.Report(
          "Error: A  MOVA instruction needs to be executed before base relative addressing can be used.");
    }
  }
  PrintChannel(source.channel);
}

void ClauseList::PrintQueueSource(const AluSource& source) {
  const bool isA = source.select == kQueueA || source.select == kQueueAPop;
  // Relies on the popping selects being numbered after the plain ones.
  const bool pops = source.select >= kQueueAPop;
  const char name = isA ? 'A' : 'B';
  // The front may be read only if there is one. A pop from an empty queue still sets popsQueue_,
  // and PopQueue then ends the clause.
  if (queue_.empty()) {
    list_.ReportHere(Format("Error: oQ%c is used but lds-queue is empty", name));
  } else {
    if (!(isA ? queue_.front().hasA : queue_.front().hasB))
      list_.ReportHere(Format("Error: oQ%c is used but not written", name));
    // Shows the number of the group that queued the result, which lets a reader find the operation
    // it came from.
    text_.Print("Q%c[%u]%s", name, queue_.front().group, pops ? ".pop" : "");
  }
  popsQueue_ |= pops;
  SetLdsMode(LdsMode::Queue);
}

// All sources of a group that come from the data share must use one mode. The new mode replaces
// the old even after an error.
void ClauseList::SetLdsMode(LdsMode mode) {
  if (ldsMode_ != LdsMode::None && ldsMode_ != mode)
    list_.Report("ERROR: lds-src must be in the same mode: param, queue, or direct\n");
  ldsMode_ = mode;
}

// The same bits are shown as the operation takes them: a signed number, plain hex, or hex with the
// float value. The float form also names the channel.
void ClauseList::PrintLiteral(int channel, SourceType type) {
  const uint32_t bits = literals_[channel];
  if (type == SourceType::Integer) return text_.Print("%d", static_cast<int32_t>(bits));
  if (type == SourceType::Bits) return text_.Print("0x%08X", bits);
  float value;
  std::memcpy(&value, &bits, sizeof value);
  text_.Print("(0x%08X, %sf)", bits, kcl::ShFloatToString(value).c_str());
  PrintChannel(channel);
}

// ---- the word that starts a clause ----

void PrintWindow(Listing& list, int number, const ConstantWindow& window, int indexMode) {
  if (window.mode == ConstantWindow::Off) return;
  // Index mode 0 means a fixed buffer. Higher modes are the index register plus one, so mode 2
  // with buffer 3 prints CB[cfidx1+3].
  const std::string buffer =
      indexMode > 0 ? Format("CB[cfidx%d+%d]", indexMode - 1, window.buffer) : Format("CB%d", window.buffer);
  const int first = window.line * 16;
  if (window.mode == ConstantWindow::TwoLinesAtLoopIndex) {
    list.text.Print("KCACHE%d(%s:aL+%d to aL+%d) ", number, buffer.c_str(), first, first + 31);
  } else {
    list.text.Print("KCACHE%d(%s:%d-%d) ", number, buffer.c_str(), first,
                    first + (window.mode == ConstantWindow::OneLine ? 15 : 31));
  }
  // With an index the buffer is known only when the shader runs, so it can't be counted. The shift
  // needs a buffer number below 32.
  if (indexMode == 0) list.statistics.constBufUsage |= 1u << window.buffer;
}

}  // namespace

// Lists the word that starts a clause and then the clause itself. An ALU_EXT word has no clause;
// it adds windows 2 and 3 to the one that is passed it as its extension.
bool ListAluClause(Listing& list, const CfAlu& cf, const CfAlu* extension) {
  constexpr const char* kNames[] = {"ALU",      "ALU_PUSH_BEFORE", "ALU_POP_AFTER", "ALU_POP2_AFTER",
                                    "ALU_EXT ", "ALU_CONTINUE",    "ALU_BREAK",     "ALU_ELSE_AFTER"};
  const bool isExtension = cf.op == AluCfOp::ALU_EXT;
  LineWriter& text = list.text;
  list.StartCfLine();
  // The names must follow the numbering of AluCfOp from ALU on.
  text.Print(kNames[static_cast<int>(cf.op) - static_cast<int>(AluCfOp::ALU)]);
  if (!isExtension) {
    text.Print(": ADDR(%u) CNT(%d) ", cf.addr, cf.count + 1);
    if (cf.usesWaterfall) text.Print("USES_WATERFALL ");
    if (!cf.barrier) text.Print("NO_BARRIER ");
    if (cf.wholeQuadMode) text.Print("WHOLE_QUAD ");
  }
  // The index modes of all four windows are in the extension word, so windows 0 and 1 of a plain
  // clause look there too. Without an extension their buffers are fixed.
  const CfAlu* indexes = isExtension ? &cf : extension;
  for (int i = 0; i < 2; ++i) {
    const int number = isExtension ? i + 2 : i;
    PrintWindow(list, number, cf.windows[i], indexes ? indexes->indexModes[number] : 0);
  }
  text.EndLine();
  return isExtension || ClauseList(list, cf, extension != nullptr).Run();
}

}  // namespace sc::older
