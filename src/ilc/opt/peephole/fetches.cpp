// Fetches put their channels in order themselves.
#include <iterator>

#include "ilc/opt/peephole/tree.h"

namespace ilc {
namespace {

// The fetch takes the place of a move that was all that read it.
bool FetchInOrder(Tree& t) {
  IRInst* fetch = t.OwnDef(t.root, 1);
  if (!fetch || !fetch->Is(Attr::TexSample) || fetch->Data<FetchPayload>().fetchStatus ||
      fetch->HasPWInput() || fetch->block != t.root->block || !t.IsBare() || !t.IsPlain(t.root, 1) ||
      t.root->destType != RegR || RemoveOneZeroes(t.root->mask) != t.root->mask)
    return false;
  SwizzleOrMaskInfo& order = fetch->Data<FetchPayload>().swizzle;
  const SwizzleOrMaskInfo texel = order, read = t.root->In(1).swizzle;
  for (int c = 0; c < 4; ++c)
    if (t.root->mask[c] == kWritten) order[c] = texel[read[c]];
  fetch->mask = t.root->mask;
  fetch->Remove();
  t.root->block->InsertBefore(t.root, fetch);
  fetch->SetPWInput(t.root->GetPWInput());
  t.root->ReplaceUses(fetch);
  t.root->Kill();
  return true;
}

constexpr TreeRule kRules[] = {{IrMovFloat, sc::SCFLAG_ORDER_OF_FETCHES, FetchInOrder}};

}  // namespace

TreeRules FetchRules() { return {std::begin(kRules), std::end(kRules)}; }

}  // namespace ilc
