// Finds the definition that a name in the IR's text stands for.
#include "sc/ir/reaching_names.h"

#include <algorithm>

namespace sc {

// Numbers all instructions in layout order and gives each block the half-open range of its places:
// three instructions in the first block take 0 to 2, and the next block begins at 3. Definitions
// are thereby stored in rising order, which the binary search in FindInBlock needs. Instructions
// added later are unknown here.
SCReachingNames::SCReachingNames(const SCCFG& cfg)
    : places_(static_cast<size_t>(cfg.compiler->nextInstId)), blocks_(cfg.NumBlockIds()) {
  uint32_t place = 0;
  for (const SCBlock* block : cfg.blocks) {
    blocks_[block->id].first = place;
    for (const SCInst* inst : block->insts) {
      places_[inst->id] = place;
      for (SCOperand* dst : inst->Dsts())
        if (dst) definitions_[{dst->kind, dst->num}].push_back({dst, place});
      ++place;
    }
    blocks_[block->id].end = place;
  }
}

SCOperand* SCReachingNames::Find(const SCInst& reader, uint32_t i, const Name& name) {
  const auto all = definitions_.find(name);
  if (all == definitions_.end()) return nullptr;
  // A sole definition is the answer even if it doesn't reach the reader.
  if (all->second.size() == 1) return all->second[0].operand;

  // A phi reads source i at the end of predecessor i, not at its own place.
  const SCBlock* block = reader.IsPhi() ? reader.block->GetPredecessor(static_cast<int>(i)) : reader.block;
  if (!block) return nullptr;
  const uint32_t place = reader.IsPhi() ? blocks_[block->id].end : places_[reader.id];
  SCOperand* found = FindInBlock(name, *block, place);
  return found ? found : FindAbove(name, *block);
}

SCOperand* SCReachingNames::GetDefinition(const Name& name, uint32_t number) const {
  const auto all = definitions_.find(name);
  if (all == definitions_.end() || number == 0 || number > all->second.size()) return nullptr;
  return all->second[number - 1].operand;
}

uint32_t SCReachingNames::GetNumber(const SCOperand& operand) const {
  const auto all = definitions_.find({operand.kind, operand.num});
  if (all == definitions_.end()) return 0;
  for (uint32_t i = 0; i < all->second.size(); ++i)
    if (all->second[i].operand == &operand) return i + 1;
  return 0;
}

SCOperand* SCReachingNames::FindInBlock(const Name& name, const SCBlock& block, uint32_t before) const {
  const std::vector<Definition>& all = definitions_.at(name);
  // Finds the last definition strictly before the place, so an instruction never sees its own
  // result. With definitions at 2 and 7 and a block covering 5 to 8, a reader at 7 finds only 2,
  // which lies outside; from the block's end, 7 is found.
  const auto next = std::lower_bound(all.begin(), all.end(), before,
                                     [](const Definition& d, uint32_t place) { return d.place < place; });
  const bool isInBlock = next != all.begin() && (next - 1)->place >= blocks_[block.id].first;
  return isInBlock ? (next - 1)->operand : nullptr;
}

// Where a name stands for one value at a time, all paths back lead to the same definition.
SCOperand* SCReachingNames::FindAbove(const Name& name, const SCBlock& block) {
  const auto known = atEntry_.find({name, block.id});
  if (known != atEntry_.end()) return known->second;
  SCOperand* found = nullptr;
  std::vector<const SCBlock*> passed = {&block};
  // Entered before the search so that loops end: a block met again isn't queued twice.
  atEntry_[{name, block.id}] = nullptr;
  for (size_t i = 0; i < passed.size() && !found; ++i) {
    for (const SCBlock* pred : passed[i]->preds) {
      found = FindInBlock(name, *pred, blocks_[pred->id].end);
      if (found) break;
      // An entry from an earlier search may already hold the answer.
      const auto entry = atEntry_.insert({{name, pred->id}, nullptr});
      if (entry.second) passed.push_back(pred);
      found = entry.first->second;
      if (found) break;
    }
  }
  for (const SCBlock* each : passed) atEntry_[{name, each->id}] = found;
  return found;
}

}  // namespace sc
