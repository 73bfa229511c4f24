#pragma once
#include "sc/ir/cfg.h"

// Which blocks lie on every way to a block (dominators), or on every way from it to the exit
// (post-dominators). Each function has a tree of its own.
//
//   SCDominator(cfg).CalcDom();                   // fills SCBlock::dom
//   SCDomInquirer inquirer(cfg, false);
//   if (inquirer.DominatesFast(a, b)) ...
namespace sc {

class SCDominator {
 public:
  explicit SCDominator(SCCFG* cfg) : SCDominator(cfg, false) {}

  // Computes the tree anew and records it in the blocks. A block that no entry leads to has no place in it.
  void CalcDom();

  // After CalcDom: the blocks of all functions, each behind its successors.
  const Vector<SCBlock*>& GetCFGPostOrder() const { return postOrder_; }
  uint32_t GetDfoBlkCt() const { return postOrder_.size(); }

 protected:
  SCDominator(SCCFG* cfg, bool post);

 private:
  SCCFG* cfg_;
  bool post_;
  Vector<SCBlock*> postOrder_;
};

// The same against the edges, from the functions' exits, into SCBlock::postDom.
class SCPostDominator : public SCDominator {
 public:
  explicit SCPostDominator(SCCFG* cfg) : SCDominator(cfg, true) {}
};

// Answers questions about the recorded tree, in constant time or, FindLCA, in the logarithm of its depth.
// Lies in the pass arena.
class SCDomInquirer {
 public:
  // Numbers the tree that the blocks hold now; `post` takes the one of post-dominators.
  SCDomInquirer(SCCFG* cfg, bool post);
  // Numbers it again after it changed.
  void DFSDomTree();

  // True for a block and itself. False between functions and for blocks outside the tree.
  bool DominatesFast(const SCBlock* a, const SCBlock* b) const;
  uint32_t DomDepth(const SCBlock* block) const;  // 0 for a root
  // The nearest block that dominates both; null when none does. Without `a` it is b, so that a fold over many
  // blocks can begin with null.
  SCBlock* FindLCA(SCBlock* a, SCBlock* b) const;

 private:
  struct Place {
    uint32_t first;  // number in a walk of the tree that visits parents first; 0: not in the tree
    uint32_t last;   // highest number below it
    uint32_t depth;
    SCBlock* jump;  // a block above it, the farther the deeper it lies; a root's is itself
  };

  void Enter(SCBlock* block, uint32_t number);

  SCCFG* cfg_;
  bool post_;
  Vector<Place> places_;  // by block id
};

}  // namespace sc
