#pragma once
#include "sc/core/vector.h"
#include "sc/ir/cfg.h"

namespace ilc {

// The memories whose accesses keep an order.
enum Memory : uint8_t {
  MemoryScratch = 1 << 0,
  MemoryLds = 1 << 1,
  MemoryGds = 1 << 2,
  MemoryGlobal = 1 << 3,
  MemoryPixels = 1 << 4,  // no memory: which pixels weren't killed yet
  MemoryRing = 1 << 5,    // vertices on their way to another stage
  MemoryShared = MemoryLds | MemoryGds | MemoryGlobal
};
constexpr int kMemories = 6;

// Notes which instructions access which memory. When the program is complete, gives them the tokens that keep
// their order: a token in SSA form for each memory, from the start of each function to its end.
class MemoryOrder {
 public:
  explicit MemoryOrder(sc::SCCFG* graph);

  void Reads(sc::SCInst* inst, uint8_t memories) { Note(inst, memories, 0); }
  // An access that writes reads, too.
  void Writes(sc::SCInst* inst, uint8_t memories) { Note(inst, memories, memories); }
  // What stands in M0 for an access to the data share; else that is the reach of the group's memory.
  void SetM0(const sc::SCInst* inst, sc::SCOperand* m0) { accesses_[inst->id].m0 = m0; }
  // Calls follow from what is called.
  void Finish();

 private:
  struct Access {
    uint8_t reads;
    uint8_t writes;
    sc::SCOperand* m0;
  };
  struct Undo {
    int memory;
    sc::SCOperand* before;
  };

  void Note(sc::SCInst* inst, uint8_t reads, uint8_t writes);
  void FindCallsAccesses();
  void PlacePhis(int memory);
  void Rename(sc::FuncRegion* func);
  void RenameBlock(sc::SCBlock* block);
  void AddTokens(sc::SCInst* inst, Access access);
  sc::SCOperand* M0(sc::FuncRegion* func);
  uint8_t& Used(const sc::SCBlock* entry) { return used_[entry->id]; }

  sc::SCCFG* const graph_;
  sc::Arena* const arena_;
  sc::Vector<Access> accesses_;    // by instruction id
  sc::Vector<uint8_t> used_;       // by the id of a function's first block
  sc::Vector<sc::SCOperand*> m0_;  // likewise
  sc::SCOperand* current_[kMemories] = {};
  sc::Vector<Undo> undo_;
};

}  // namespace ilc
