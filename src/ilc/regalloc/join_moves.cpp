// All registers are decided: what a group writes, a move in it would read too early.
#include "ilc/regalloc/join_moves.h"

#include "ilc/groups/clause.h"
#include "ilc/regalloc/ranges.h"

namespace ilc {
namespace {

bool Writes(const IRInst* inst, const Place& place) {
  return IsInRegister(inst) && inst->destNumber == place.number && inst->mask[place.channel] != kMasked;
}

// The move that is all of the next group, if nothing binds it to its place.
IRInst* MoveBehind(Group group) {
  const Group next = group.Next();
  if (!next || next.first() != next.last() || next.IsBound() || next.BeginsClause()) return nullptr;
  IRInst* move = next.first();
  const bool isMove =
      move->IsAlive() && move->Is(Attr::Move) && IsInRegister(move) && SlotNeedOf(move) == SlotNeed::Channels;
  // A bound group behind the move holds it where it is, too.
  const Group behind = next.Next();
  return isMove && !(behind && behind.IsBound()) ? move : nullptr;
}

// All of a group reads before it writes, so the move would get the old value. If the group writes
// channel x of register 5, a move that reads x there must wait, but one that reads y may join.
bool NeedsResult(const IRInst* move, Group group) {
  for (int c = 0; c < 4; ++c) {
    if (move->mask[c] != kWritten) continue;
    const Place place = PlaceOf(move, 1, c);
    if (place.kind == Place::Kind::Inline || place.kind == Place::Kind::Literal) continue;
    // Inline values and literals can't change. A source of some other kind can't be compared with
    // the group's results, so it counts as needed.
    if (place.kind != Place::Kind::Register) return true;
    for (const IRInst* inst : group)
      if (Writes(inst, place)) return true;
  }
  return false;
}

}  // namespace

void JoinMoves(CFG* cfg) {
  for (const Block* block : cfg->blocks) {
    OpenGroup open;
    for (Group group = FirstGroup(block); group; group = group.Next()) {
      if (KindOf(group) != ClauseKind::Alu) {
        open.BeginClause();
        continue;
      }
      // What the group already has goes in first, with the slots it holds, so that Check sees only
      // the room that is left.
      for (IRInst* inst : group) open.Apply(inst, {SlotsOf(inst), true});
      while (IRInst* move = MoveBehind(group)) {
        const Placement placement = open.Check(move);
        if (!placement || NeedsResult(move, group)) break;
        open.Apply(move, placement);
        // Ties the move to the group. The next turn then looks at the move behind it, and
        // NeedsResult also minds what this one writes.
        group.last()->Mark(InstGrouped);
      }
      open.Close();
      open.MayBeginClause();
    }
  }
}

}  // namespace ilc
