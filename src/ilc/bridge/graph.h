#pragma once
#include "ilc/ir/cfg.h"
#include "sc/ir/cfg.h"

namespace ilc {

// The shader compiler's blocks for those of a program.
//
// There every block has to be reached, and to reach the end of its region. So what the program can't reach is
// left out, apart from the ends of regions. To these leads an edge that is never taken: the break or continue
// behind which they lie leaves by a test that always holds.
class BlockMap {
 public:
  // Fills the graph with blocks, edges and regions, and finds its dominators.
  BlockMap(CFG* il, sc::SCCFG* graph);

  // Where the instructions of a block go; null for a block that is left out.
  sc::SCBlock* Of(const Block* block) const { return blocks_[block->id]; }
  // By which of a block's edges the other graph's predecessor comes, counted from 0; -1: the program has no
  // such edge.
  int WhichPredecessor(const Block* block, const sc::SCBlock* pred) const;
  // The blocks that the program can reach. A definition's block comes before those that it dominates.
  const sc::Vector<Block*>& order() const { return order_; }

  // Where a loop that counts its iterations leaves, when that isn't its header.
  sc::SCBlock* CountTestOf(const Block* header) const { return countTests_[header->id]; }

  // Writes the tests that always hold, when all blocks have their instructions.
  void AppendTests();

 private:
  void FindReached();
  void LayOut();
  void MarkLeavingIfs();
  void CreateBlocks();
  void CreateRegions();
  void CreateEdges();
  bool CountsOnly(const Block* header) const;
  void CreateCountTest(const Block* header);
  void CreateIfEdge(const Block* header, Block* to, bool isElse);
  void LeadToEnds();
  void ReachEnd(sc::SCBlock* end);
  void LeaveByTest(sc::SCBlock* jump, sc::SCBlock* end);
  void AddHeaderExits();
  void SplitCriticalEdges();
  sc::SCBlock* NewBlockOnEdge(sc::SCBlock* from, sc::SCBlock* to, bool afterFrom);
  sc::CFRegion* NewRegion(const Block* header, sc::CFRegion* around);

  CFG* const il_;
  sc::SCCFG* const graph_;
  sc::Arena* const arena_;
  sc::Vector<bool> reached_;   // by block id
  sc::Vector<bool> kept_;      // reached, or a region's end
  sc::Vector<bool> leaves_;    // an if's header: lanes inside leave the loop or its iteration
  sc::Vector<Block*> layout_;  // the program, then its subroutines
  sc::Vector<Block*> order_;
  sc::Vector<sc::SCBlock*> blocks_;      // by block id
  sc::Vector<const Block*> origins_;     // by the other graph's ids
  sc::Vector<sc::SCBlock*> tests_;       // they always go on to their first successor
  sc::Vector<sc::SCBlock*> countTests_;  // by the id of a loop's header
};

}  // namespace ilc
