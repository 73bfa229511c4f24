#pragma once
#include "ilc/opt/flow/block_copier.h"

namespace ilc {

// Writes iterations of a loop out, one behind the other, before the loop or at the end of its body. The loop
// has no breaks and continues of its own.
class Iterations {
 public:
  // Where the iterations go.
  enum Place { BeforeLoop, InBody };

  static bool CanWrite(const LoopRegion* loop);

  Iterations(LoopRegion* loop, BlockCopier* copier, Place place);
  void Write(int32_t count);

 private:
  struct Carried {
    IRInst* phi;
    IRInst* last;  // its value at the end of the body
    IRInst* now;   // at the place that was reached
  };
  void WriteOne();

  LoopRegion* const loop_;
  BlockCopier& copier_;
  Block* first_;  // of the body
  Block* last_;
  Block* from_;  // the next iteration goes on the edge between these
  Block* to_;
  sc::Vector<Carried> carried_;
};

// The value that a phi has when its block is entered by an edge, 1 for the first.
IRInst* ValueOnEdge(IRInst* phi, int edge);

// The header's input from the footer, and the other one.
int BackEdgeOf(const LoopRegion* loop);
int EntryEdgeOf(const LoopRegion* loop);

// How often a loop runs that counts; -1: that isn't known, or it runs until a break.
int32_t CountOf(const LoopRegion* loop);

// A loop that never runs goes away.
void RemoveLoop(LoopRegion* loop);

}  // namespace ilc
