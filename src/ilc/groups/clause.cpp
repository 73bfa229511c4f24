#include "ilc/groups/clause.h"

#include <algorithm>

#include "ilc/ir/cfg.h"

namespace ilc {
namespace {

// Some set the gradients first.
int FetchesOf(const IRInst* inst) { return inst->Is(Attr::ExplicitGradients) ? 3 : 1; }

bool ReadsResult(const IRInst* value, const IRInst* fetch) {
  return value && RegTypeIsGpr(value->destType) && RegTypeIsGpr(fetch->destType) &&
         value->destNumber == fetch->destNumber && value->Is(InstPreNamed) == fetch->Is(InstPreNamed);
}

}  // namespace

ClauseKind KindOf(const IRInst* inst) {
  if (inst->Is(InstNoSlot) || inst->Is(InstControl)) return ClauseKind::None;
  if (inst->Is(Attr::Texture) || inst->Is(Attr::UavLoad) || inst->Is(Attr::RbufLoad))
    return ClauseKind::Fetch;
  if (inst->Is(Attr::VertexFetch) || inst->op() == IrCbLoad || inst->op() == IrImmedConstLoad)
    return inst->cfg->chip->facts.generation == Generation::Dovr ? ClauseKind::VertexFetch
                                                                 : ClauseKind::Fetch;
  if (inst->Is(Attr::Export)) return ClauseKind::None;
  if (inst->Is(Attr::Alu)) return ClauseKind::Alu;
  return inst->Is(Attr::Gds) ? ClauseKind::Gds : ClauseKind::None;
}

ClauseKind KindOf(Group group) {
  for (const IRInst* inst : group)
    if (KindOf(inst) != ClauseKind::None) return KindOf(inst);
  return ClauseKind::None;
}

IRInst* PlaceBefore(Group group) {
  for (const IRInst* inst : group)
    for (int i = 1; i <= inst->OperationInputs(); ++i)
      if (IRInst* def = inst->GetParm(i); def && def->Is(Attr::Lds) && def->block == inst->block)
        return Group(def).first();
  return group.first();
}

static bool HasOperation(Group group) {
  for (const IRInst* inst : group)
    if (SlotNeedOf(inst) != SlotNeed::None) return true;
  return false;
}

bool Clause::Add(Group group) {
  if (!HasOperation(group)) return true;
  const ClauseKind kind = KindOf(group);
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
    for (int i = 1; i <= inst->NumInputs(); ++i)
      for (const IRInst* fetch : fetched_)
        if (fetch && ReadsResult(inst->GetParm(i), fetch)) return false;
  }
  if (!isEmpty_ && words > cfg_->chip->facts.groups.fetchesPerClause) return false;
  for (const IRInst* inst : group) fetched_[std::min(words, kMostFetches) - 1] = inst;
  words_ = words;
  return true;
}

bool Clause::AddAlu(Group group) {
  const SlotTable slots = SlotsOf(group);
  GroupLiterals literals;
  CollectLiterals(slots, &literals);
  int words = literals.Words();
  FloatMode mode = FloatMode::Any;
  for (int slot = 0; slot < kSlots; ++slot) {
    const IRInst* inst = slots.at[slot];
    if (!inst) continue;
    ++words;
    if (FloatModeOf(inst) != FloatMode::Any) mode = FloatModeOf(inst);
    // What moved to t leaves a word behind that hands its result on, if its own slot is free.
    if (slot == SlotT && inst->Is(InstTransSlot) && !slots.at[FindFirstWrittenChannel(inst->mask)]) ++words;
  }
  const bool setsMode = mode != FloatMode::Any && mode != mode_;
  words += setsMode;
  if (words_ + words > kMostWords) return false;

  const Clause before = *this;
  bool fits = true;
  ForEachSource(slots, [&](int, int, const Place& place) {
    if (place.kind == Place::Kind::Constant) fits = fits && AddConstant(place);
  });
  if (!fits) {
    for (int i = 0; i < kMostWindows; ++i) windows_[i] = before.windows_[i];
    return false;
  }
  words_ += words;
  if (setsMode) mode_ = mode;
  for (const IRInst* inst : group)
    if (inst->op() == IrSetCFIndex) choice_ = inst;
  return true;
}

// ---- constants ----

int Clause::FindWindow(const Place& constant) const {
  for (int i = 0; i < kMostWindows; ++i)
    if (windows_[i].Holds(constant)) return i;
  return -1;
}

// A window may grow by the sixteen constants beside it, unless another one sees them: some chips forbid it.
bool Clause::AddConstant(const Place& constant) {
  constexpr int kLine = 16;
  if (FindWindow(constant) >= 0) return true;
  const IRInst* buffer = constant.writer->GetParm(1);
  if (buffer == choice_) return false;
  const int line = constant.number / kLine * kLine;
  const int count = cfg_->chip->facts.groups.constWindows;
  for (int i = 0; i < count; ++i) {
    ConstWindow& window = windows_[i];
    if (window.size != kLine || window.buffer != buffer) continue;
    if (line != window.first + kLine && line != window.first - kLine) continue;
    window.first = std::min(window.first, line);
    window.size = 2 * kLine;
    return true;
  }
  for (int i = 0; i < count; ++i) {
    if (windows_[i].size != 0) continue;
    windows_[i] = {buffer, line, kLine};
    return true;
  }
  return false;
}

// ---- marks ----

namespace {

class ClauseMarker {
 public:
  explicit ClauseMarker(CFG* cfg) : cfg_(cfg) {}

  void Walk(Block* block) {
    Clause clause(cfg_);
    Group unit;  // from here on the clause can't be cut: something waits in the queue
    int waiting = 0;
    for (Group group = FirstGroup(block); group; group = group.Next()) {
      if (waiting == 0) unit = group;
      if (!clause.Add(group)) {
        const ClauseKind before = clause.kind();
        clause = Clause(cfg_);
        if (before == KindOf(unit) && before != ClauseKind::None) unit.SetBeginsClause(true);
        for (Group again = unit;; again = again.Next()) {
          if (!clause.Add(again))
            cfg_->compiler->Fail(sc::SCERR_INTERNAL, "what must stand in one clause is too long");
          if (again.first() == group.first()) break;
        }
      }
      for (const IRInst* inst : group) waiting += Returns(inst) - Takes(inst);
    }
  }

 private:
  static bool Returns(const IRInst* inst) { return inst->Is(Attr::LdsRead) || inst->Is(Attr::LdsReturn); }
  static bool Takes(const IRInst* inst) {
    const IRInst* source = inst->Is(Attr::Move) ? inst->GetParm(1) : nullptr;
    return source && Returns(source);
  }

  CFG* const cfg_;
};

}  // namespace

void MarkClauses(CFG* cfg) {
  ClauseMarker marker(cfg);
  for (Block* block : cfg->blocks) marker.Walk(block);
}

}  // namespace ilc
