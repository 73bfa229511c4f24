#include "ilc/groups/clause.h"

#include <algorithm>

#include "ilc/ir/cfg.h"

namespace ilc {
namespace {

// The numbers of fetches that one instruction makes: some set the coordinates' offsets before.
int FetchesOf(const IRInst* inst) {
  if (!inst->Is(Attr::ExplicitGradients)) return 1;
  return 3;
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

static bool HasOperation(Group group) {
  for (const IRInst* inst : group)
    if (SlotNeedOf(inst) != SlotNeed::None) return true;
  return false;
}

bool Clause::Add(Group group) {
  if (!HasOperation(group)) return true;
  const ClauseKind kind = KindOf(group);
  if (!isEmpty_ && (kind != kind_ || kind == ClauseKind::None || group.BeginsClause())) return false;
  if (kind == ClauseKind::Alu) {
    if (!AddAlu(group)) return false;
  } else {
    int fetches = 0;
    for (const IRInst* inst : group) fetches += FetchesOf(inst);
    if (!isEmpty_ && words_ + fetches > cfg_->chip->facts.groups.fetchesPerClause) return false;
    words_ += fetches;
  }
  kind_ = kind;
  isEmpty_ = false;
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

}  // namespace ilc
