#pragma once
#include "ilc/ir/cfg.h"
#include "ilc/opt/values/value.h"

namespace ilc {

// Finds out how often a loop goes on, by running its exit test with all that it depends on. A formula would
// be quicker, but counters wrap around, step over their limit, and round when they are floats.
class ExitTests {
 public:
  explicit ExitTests(CFG* cfg) : nodes_(&cfg->compiler->passArena, kMostNodes) {}

  // How many times the test doesn't lead to `wayOut` before it does. -1: more often than `most`, or that
  // depends on what isn't known.
  int32_t CountRounds(const LoopRegion* loop, const IfRegion& test, const Block* wayOut, int32_t most);

 private:
  static constexpr uint32_t kMostNodes = 24;
  struct Node {
    Value value;
    uint32_t bits;          // in the iteration that is being run
    int next;               // of a header's phi: what it is in the next one
    Expression expression;  // of others, if it has terms
    int in[3];
  };

  int NodeOf(const Value& value);
  int AddPhi(IRInst* phi, int channel);
  int AddOperation(IRInst* inst, int channel);
  int Add(const Node& node);
  bool RunNodes();

  const LoopRegion* loop_ = nullptr;
  sc::Vector<Node> nodes_;             // inputs first, but for those of phis
  int64_t evaluationsLeft_ = 1 << 22;  // in the whole program
};

}  // namespace ilc
