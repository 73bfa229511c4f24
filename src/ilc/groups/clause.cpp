/*
 * Divides each block's groups into clauses that respect the chip's limits on words, fetches and
 * constant windows. BindGroups first ties together groups that pass on something a clause's end
 * would lose. MarkClauses then feeds groups to a Clause until Add refuses one, and starts a new
 * clause at the latest group that isn't bound to its predecessor. Clause keeps running totals and
 * changes them only when a whole group fits, so a refused group can be offered to the next clause.
 */
#include "ilc/groups/clause.h"

#include <algorithm>

#include "ilc/ir/cfg.h"
#include "ilc/ir/give_up.h"

namespace ilc {
namespace {

// Some set the gradients first.
int FetchesOf(const IRInst* inst) {
  // Gradients cost two words besides the fetch, offsets one.
  return inst->Is(Attr::ExplicitGradients) ? 3 : OffsetsInput(inst) ? 2 : 1;
}

// Compares registers and not instructions, so a value that another instruction wrote to the same
// register counts as well. Equal numbers mean the same register only if InstPreNamed agrees.
bool ReadsResult(const IRInst* value, const IRInst* fetch) {
  return value && RegTypeIsGpr(value->destType) && RegTypeIsGpr(fetch->destType) &&
         value->destNumber == fetch->destNumber && value->Is(InstPreNamed) == fetch->Is(InstPreNamed);
}

}  // namespace

int OffsetsInput(const IRInst* inst) {
  switch (FetchOpOf(inst)) {
    case IrGather4_O:
    case IrGather4_C_O:
    case IrGather4_B_O:
    case IrGather4_L_O:
    case IrGather4_C_LZ_O:
      return 2;
    default:
      return 0;
  }
}

ClauseKind KindOf(const IRInst* inst) {
  // The order of these tests decides for instructions with several attributes. Dovr's UAV loads
  // must be caught before the general test for fetches, and constants sent the way of textures
  // before Dovr's vertex fetches.
  if (inst->Is(InstNoSlot) || inst->Is(InstControl) || inst->Is(Attr::CFInst)) return ClauseKind::None;
  if (inst->Is(Attr::UavLoad) && inst->cfg->chip->facts.generation == Generation::Dovr)
    return ClauseKind::None;
  if (inst->op() == IrDSLoad || inst->op() == IrDSStore) return ClauseKind::OwnMemory;
  if (inst->Is(Attr::Texture) || inst->Is(Attr::UavLoad) || inst->Is(Attr::RbufLoad))
    return ClauseKind::Fetch;
  const bool isConstant = inst->op() == IrCbLoad || inst->op() == IrImmedConstLoad;
  if (isConstant && inst->cfg->compiler->OptFlagIsOn(sc::SCFLAG_CONSTANTS_WITH_TEXTURES))
    return ClauseKind::Fetch;
  if (isConstant || inst->Is(Attr::VertexFetch) || inst->Is(Attr::FetchMemLoad))
    return inst->cfg->chip->facts.generation == Generation::Dovr ? ClauseKind::VertexFetch
                                                                 : ClauseKind::Fetch;
  if (inst->Is(Attr::Export)) return ClauseKind::None;
  if (inst->Is(Attr::Alu)) return ClauseKind::Alu;
  return inst->Is(Attr::Gds) ? ClauseKind::Gds : ClauseKind::None;
}

ClauseKind KindOf(Group group) {
  // The first instruction that has a kind speaks for the whole group.
  for (const IRInst* inst : group)
    if (KindOf(inst) != ClauseKind::None) return KindOf(inst);
  return ClauseKind::None;
}

static bool HasOperation(Group group) {
  for (const IRInst* inst : group)
    if (SlotNeedOf(inst) != SlotNeed::None) return true;
  return false;
}

bool Clause::Add(Group group) {
  if (!HasOperation(group)) return true;
  const ClauseKind kind = KindOf(group);
  // An empty clause takes a group of whatever kind, even one marked as a beginning; otherwise a
  // fresh clause would refuse it again. A group of kind None gets a clause to itself, because
  // nothing can follow or join it.
  if (!isEmpty_ && (kind != kind_ || kind == ClauseKind::None || group.BeginsClause())) return false;
  if (!(kind == ClauseKind::Alu ? AddAlu(group) : AddFetches(group))) return false;
  kind_ = kind;
  isEmpty_ = false;
  return true;
}

bool Clause::AddFetches(Group group) {
  int words = words_;
  for (const IRInst* inst : group) {
    words += FetchesOf(inst);
    // A result isn't there until the clause has ended, so a fetch that needs one from this clause
    // must wait for the next.
    for (int i = 1; i <= inst->NumInputs() - inst->HasPWInput(); ++i)
      for (const IRInst* fetch : fetched_)
        if (fetch && ReadsResult(inst->GetParm(i), fetch)) return false;
  }
  // The limit doesn't hold for the first group, which has no other clause to go to.
  if (!isEmpty_ && words > cfg_->chip->facts.groups.fetchesPerClause) return false;
  // The index comes from the words and not from the number of fetches. With 3 words so far, a
  // fetch with gradients makes 6 and goes to entry 5; entries 3 and 4 stay null, hence the null
  // test above.
  for (const IRInst* inst : group) fetched_[std::min(words, kMostFetches) - 1] = inst;
  words_ = words;
  return true;
}

bool Clause::AddAlu(Group group) {
  if (kills_) return false;
  const SlotTable slots = SlotsOf(group);
  GroupLiterals literals;
  CollectLiterals(slots, &literals);
  // Besides its operations a group costs its literals, and one word for a slot that SlotToBlock
  // names.
  int words = literals.Words() + (SlotToBlock(slots) >= 0);
  FloatMode mode = FloatMode::Any;
  for (int slot = 0; slot < kSlots; ++slot) {
    const IRInst* inst = slots.at[slot];
    if (!inst) continue;
    ++words;
    if (FloatModeOf(inst) != FloatMode::Any) mode = FloatModeOf(inst);
  }
  // A change of mode costs a word, but only where the mode differs from the one that the clause is
  // already in.
  const bool setsMode = mode != FloatMode::Any && mode != mode_;
  if (cfg_->compiler->OptFlagIsOn(sc::SCFLAG_FILL))
    words = literals.Words() + kSlots - !cfg_->chip->facts.groups.hasTransUnit;
  words += setsMode;
  for (const IRInst* inst : group) {
    // On Marb the choice passes through the address register, when the clause ends.
    const bool isMarb = cfg_->chip->facts.generation == Generation::Marb,
               chooses = inst->op() == IrSetCFIndex;
    words += isMarb && chooses;
    // The address register is needed for the choice at the clause's end. A second choice, or
    // another move into the register, would overwrite it.
    if (isMarb && choice_ && (chooses || inst->Is(Attr::MoveToAddress))) return false;
  }
  if (words_ + words > kMostWords) return false;

  // Comes last among the tests because it changes the clause when it succeeds. Behind it nothing
  // can fail, so the totals may be updated.
  if (!AddConstants(slots)) return false;
  words_ += words;
  if (setsMode) mode_ = mode;
  for (const IRInst* inst : group) {
    if (inst->op() == IrSetCFIndex) choice_ = inst;
    kills_ |= inst->Is(Attr::Kill);
  }
  return true;
}

// ---- constants ----

SharedMemory SharedByBuffers(const CFG* cfg, const IRInst* buffer, const IRInst* other) {
  // Two reads through the same IrSetCFIndex are equal here, and so can share a window.
  if (buffer == other) return SharedMemory::Yes;
  if (buffer->op() == IrSetCFIndex || other->op() == IrSetCFIndex) return SharedMemory::No;
  return SharedByBuffers(*cfg->chip, buffer->destNumber, other->destNumber);
}

bool Clause::AddConstants(const IRInst* inst) {
  SlotTable slots;
  slots.Put(inst, SlotsOf(inst));
  return AddConstants(slots);
}

bool Clause::AddConstants(const SlotTable& slots) {
  // AddConstant may enter some lines before a later constant fails, so the whole clause is copied
  // to be able to go back.
  const Clause before = *this;
  bool fits = true;
  ForEachSource(slots, [&](int, int, const Place& place) {
    if (place.kind == Place::Kind::Constant) fits = fits && AddConstant(place);
  });
  if (!fits) *this = before;
  return fits;
}

int Clause::FindWindow(const Place& constant) const {
  for (int i = 0; i < kMostWindows; ++i) {
    const ConstWindow& window = windows_[i];
    // A window in a loop is twice as long as what names it: with first 16 it reaches to 47, but
    // the index may add 15, so only constants 16 to 31 are found in it. A free window has size 0
    // and fails on the number, before its null buffer is looked at.
    const int32_t size = window.isInLoop ? kLineSize : window.size;
    if (constant.isInLoop == window.isInLoop && constant.number >= window.first &&
        constant.number < window.first + size &&
        SharedByBuffers(cfg_, window.buffer, constant.writer->GetParm(1)) == SharedMemory::Yes)
      return i;
  }
  return -1;
}

// The lines of a buffer stand in their order, whenever they came. So the windows depend on nothing but what
// is read.
bool Clause::AddConstant(const Place& constant) {
  if (FindWindow(constant) >= 0) return true;
  // Rounds down to the line: constant 37 is in the line that begins at 32.
  const ConstLine line = {constant.writer->GetParm(1), constant.number / kLineSize * kLineSize,
                          constant.isInLoop};
  if (line.buffer == choice_ || numLines_ == kMostLines) return false;
  const auto shared = [&](int i) {
    return lines_[i].isInLoop != line.isInLoop ? SharedMemory::No
                                               : SharedByBuffers(cfg_, lines_[i].buffer, line.buffer);
  };
  // Two buffers that may or may not be the same memory can't both show this line, since their
  // windows might then overlap.
  for (int i = 0; i < numLines_; ++i)
    if (lines_[i].first == line.first && shared(i) == SharedMemory::Maybe) return false;
  // Goes to the buffer's run of lines, then past the lower ones in it; a new buffer goes to the
  // end. With lines A0, A32, B0, the line A16 lands at place 1.
  int place = 0;
  while (place < numLines_ && shared(place) != SharedMemory::Yes) ++place;
  while (place < numLines_ && shared(place) == SharedMemory::Yes && lines_[place].first < line.first) ++place;
  std::copy_backward(lines_ + place, lines_ + numLines_, lines_ + numLines_ + 1);
  lines_[place] = line;
  ++numLines_;
  return FindWindows();
}

// From the lowest line on, which takes the fewest. They never overlap, as some chips forbid it.
bool Clause::FindWindows() {
  int count = 0;
  for (int i = 0; i < numLines_; ++i) {
    if (count == cfg_->chip->facts.groups.constWindows) return false;
    ConstWindow& window = windows_[count++];
    window = {lines_[i].buffer, lines_[i].first, kLineSize, lines_[i].isInLoop};
    if (window.isInLoop) {
      // The loop's index can lead into the next line, so both are covered, and the next line isn't
      // merged.
      window.size = 2 * kLineSize;
      continue;
    }
    if (i + 1 == numLines_ || lines_[i + 1].isInLoop || lines_[i + 1].first != window.first + kLineSize)
      continue;
    if (SharedByBuffers(cfg_, lines_[i + 1].buffer, window.buffer) != SharedMemory::Yes) continue;
    window.size = 2 * kLineSize;
    // The next line is in this window already.
    ++i;
  }
  return true;
}

// ---- bound groups ----

namespace {

// Finds for each group the earliest one that left something for it.
class GroupBinder {
 public:
  GroupBinder(const RegisterFile& file, sc::Arena* arena)
      : file_(file), writers_(arena), queue_(arena), from_(arena) {}

  void Walk(const Block* block) {
    writers_.Assign(4 * static_cast<uint32_t>(file_.clauseTemps), 0);
    queue_.clear();
    from_.clear();
    taken_ = before_ = 0;
    for (Group group = FirstGroup(block); group; group = group.Next()) {
      // A group's own index means that it needs nothing earlier.
      from_.push_back(from_.size());
      if (KindOf(group) == ClauseKind::Alu) FindSources(group);
      // Set after FindSources, which therefore still sees the group before this one. Groups
      // without an operation don't count, as they leave no previous result.
      if (HasOperation(group)) before_ = from_.size() - 1;
    }
    if (from_.empty()) return;
    // Going backwards, `first` is the earliest group that this one or a later one needs, and the
    // size after the pop is this group's index. If group 4 needs group 2, then 4 and 3 are bound
    // and 2 is not, which keeps 2 to 4 together. A block's first group is never bound, as nothing
    // is less than 0.
    uint32_t first = from_.size();
    for (Group group(block->insts.Last()); group; group = group.Previous()) {
      first = std::min(first, from_.pop_back());
      group.first()->Mark(InstBoundToPrevious, first < from_.size());
    }
  }

 private:
  // The clause's registers are numbered from file_.temps on; other numbers must not come here.
  uint32_t& Writer(int32_t number, int channel) {
    return writers_[4 * static_cast<uint32_t>(number - file_.temps) + static_cast<uint32_t>(channel)];
  }

  void FindSources(Group group) {
    const SlotTable slots = SlotsOf(group);
    const uint32_t own = from_.size() - 1;
    uint32_t& from = from_.back();
    bool takes = false;
    ForEachSource(slots, [&](int, int, const Place& place) {
      if (place.kind == Place::Kind::LdsQueue) takes = true;
      if (place.kind != Place::Kind::Register || !place.writer->Is(InstPreNamed)) return;
      if (file_.IsPreviousOnly(place.number)) from = std::min(from, before_);
      if (file_.IsClauseTemp(place.number)) from = std::min(from, Writer(place.number, place.channel));
    });
    // The queue gives back results in the order they went in, one entry for each group that takes.
    // If groups 2 and 3 fill it and 5 and 6 take, 5 needs 2 and 6 needs 3.
    if (takes && taken_ < queue_.size()) from = std::min(from, queue_[taken_++]);
    for (const IRInst* inst : slots.at)
      if (inst && AddressOf(inst)) from = std::min(from, address_);
    // If no order of reads is found for the group on its own, it stays with the last one that had
    // an operation.
    if (!FindReadOrders(slots, {}, nullptr)) from = std::min(from, before_);
    // Writes are noted after the reads, so a group that reads a register and writes it too is
    // bound to the earlier writer and not to itself.
    for (const IRInst* inst : group) {
      if (inst->Is(Attr::MoveToAddress)) address_ = own;
      if (FillsQueue(inst)) queue_.push_back(own);
      for (int c = 0; c < 4; ++c)
        if (inst->Is(InstPreNamed) && file_.IsClauseTemp(inst->destNumber) && inst->mask[c] != kMasked)
          Writer(inst->destNumber, c) = own;
    }
  }

  const RegisterFile file_;
  sc::Vector<uint32_t> writers_;  // of the clause's registers, by channel: the last group
  sc::Vector<uint32_t> queue_;    // groups that put something into the queue
  uint32_t taken_ = 0;            // of these
  uint32_t before_ = 0;           // the last group with an operation
  uint32_t address_ = 0;          // the last one that loaded the address register
  sc::Vector<uint32_t> from_;     // by group: the earliest that it needs
};

}  // namespace

void BindGroups(CFG* cfg, const RegisterFile& file) {
  GroupBinder binder(file, &cfg->compiler->passArena);
  for (const Block* block : cfg->blocks) binder.Walk(block);
}

// Ends within the block, because BindGroups leaves its first group unbound.
IRInst* PlaceBefore(Group group) {
  while (group.IsBound()) group = group.Previous();
  return group.first();
}

IRInst* PlaceBehind(Group group) {
  for (Group next = group.Next(); next && next.IsBound(); next = next.Next()) group = next;
  return group.last();
}

// ---- marks ----

// Whether Selk's waves, with group memory by work-items and so many on a SIMD, fetch one thing at a time.
static bool FetchesByClause(const CFG* cfg) {
  if (cfg->compute.ldsBytesPerThread == 0 || cfg->chip->common.sharingLanes == 0) return false;
  constexpr int32_t kMany = 16;
  const int32_t temps = cfg->chip->Registers(cfg).temps;
  // Counts up to the highest register in use below `temps`, so registers must have been allocated
  // by now.
  int32_t registers = 0;
  for (const Block* block : cfg->blocks)
    for (const IRInst* inst : block->insts)
      if (inst->writesRegister && RegTypeIsGpr(inst->destType) && inst->destNumber < temps)
        registers = std::max(registers, inst->destNumber + 1);
  return WavesOf(cfg) * GroupsPerSimd(cfg, registers) >= kMany;
}

void MarkClauses(CFG* cfg) {
  const bool fetchesByClause = FetchesByClause(cfg);
  for (const Block* block : cfg->blocks) {
    Clause clause(cfg);
    Group start;  // the latest group with which a clause can begin
    for (Group group = FirstGroup(block); group; group = group.Next()) {
      if (!group.IsBound()) start = group;
      // Add refuses a marked group unless the clause is empty, so each further group of fetches
      // starts a clause of its own.
      if (fetchesByClause && clause.kind() == ClauseKind::Fetch && KindOf(group) == ClauseKind::Fetch)
        group.SetBeginsClause(true);
      if (clause.Add(group)) continue;
      const ClauseKind before = clause.kind();
      clause = Clause(cfg);
      // A mark is needed only between two clauses of the same kind, which would otherwise run
      // together; a change of kind separates them anyway.
      if (before == KindOf(start) && before != ClauseKind::None) start.SetBeginsClause(true);
      // Bound groups move as a whole. If 6 and 7 are bound to 5 and 7 doesn't fit, the new clause
      // begins at 5 and takes 5, 6 and 7 again, though the old one had accepted the first two.
      for (Group again = start;; again = again.Next()) {
        // This clause began empty, so a refusal means that the bound groups can't share one, and
        // no other split is possible.
        if (!clause.Add(again)) GiveUp(sc::SCERR_INTERNAL, "what must stand in one clause is too long");
        if (again.first() == group.first()) break;
      }
    }
  }
}

}  // namespace ilc
