#pragma once
#include "ilc/ir/cfg.h"

namespace ilc {

// Copies stretches of a program in SSA form: blocks that follow each other, with whole regions.
//
//   copier.Begin();
//   copier.Replace(phi, value);                  // what copies read in place of a phi
//   copier.Copy(first, last, position);          // behind `position`
//   cfg->SplitEdge(from, to, copier.CopyOf(first), copier.CopyOf(last));
//
// Edges among the blocks are copied, those into the first and out of the last are left to the caller. There
// may be no others, so a loop's own breaks and continues can't be copied without it.
class BlockCopier {
 public:
  explicit BlockCopier(CFG* cfg);

  static bool CanCopy(const Block* first, const Block* last);

  void Begin();
  void Replace(IRInst* value, IRInst* by);
  void Copy(Block* first, Block* last, Block* position);

  // What stands for a value or block in the copy: it may be the same one.
  IRInst* CopyOf(IRInst* value) const;
  Block* CopyOf(Block* block) const;

 private:
  Block* NewCopy(Block* block);
  void CopyInstructions(Block* block, Block* copy);
  void CopyRegion(const Block* block, Block* copy);
  void ReadCopies(Block* copy);

  CFG* const cfg_;
  sc::Vector<IRInst*> insts_;  // by the originals' ids
  sc::Vector<Block*> blocks_;
  sc::Vector<uint32_t> copied_;  // the ids that have a copy
  sc::Vector<uint32_t> copiedBlocks_;
  sc::Vector<Block*> originals_;  // of the stretch that is being copied
};

}  // namespace ilc
