// A value that several instructions read counts as a part of a register for each.
#include "ilc/sched/few_values.h"

#include <algorithm>
#include <queue>
#include <vector>

#include "ilc/sched/graph.h"

namespace ilc {
namespace {

// ---- by need ----

class BlockSorter {
 public:
  explicit BlockSorter(CFG* cfg) : graph_(cfg, &cfg->compiler->passArena) {}

  // The graph says what must stay in order, and the estimates choose among the rest. Nodes are put
  // back at the block's end, so what is no node, such as a phi, stands ahead of them.
  void Run(Block* block) {
    graph_.Build(block);
    needs_.assign(graph_.nodes().size(), {});
    // A pass of its own: a value's share is divided by its number of readers, which must be
    // complete by then.
    for (const SchedNode* node : graph_.nodes()) FindInputs(node);
    for (const SchedNode* node : graph_.nodes()) EstimateNeed(node);

    // From the block's end up: the one that needs least is the last.
    for (SchedNode* node : graph_.nodes())
      if (Of(node).readers == 0) Add(node);
    std::vector<IRInst*> order;
    while (!ready_.empty()) {
      const SchedNode* node = ready_.top().node;
      ready_.pop();
      order.push_back(node->inst);
      // An input can be placed once the last of its readers is. This uses up the count of readers,
      // which the shares no longer need.
      for (SchedNode* input : Of(node).inputs)
        if (--Of(input).readers == 0) Add(input);
    }
    for (auto inst = order.rbegin(); inst != order.rend(); ++inst) {
      (*inst)->Remove();
      block->AppendBeforeControl(*inst);
    }
    // Partial writes of one register may have changed places, so their links and readers must be
    // named anew.
    graph_.NameWriters();
  }

 private:
  struct Need {
    std::vector<SchedNode*> inputs;  // what it waits for
    int readers = 0;                 // and who waits for it
    float registers = 0;             // while it is computed
    float share = 0;                 // of its own register, for each reader
    float Key() const { return registers - share; }
  };
  Need& Of(const SchedNode* node) { return needs_[node->id]; }

  // Several edges can join the same two nodes. They count as one reader, or the shares would come
  // out too small. Values from outside the block have id -1 and no entry in needs_.
  void FindInputs(const SchedNode* node) {
    std::vector<SchedNode*>& inputs = Of(node).inputs;
    for (const DepEdge* edge = node->preds; edge; edge = edge->nextPred)
      if (edge->src->id >= 0) inputs.push_back(edge->src);
    std::sort(inputs.begin(), inputs.end(),
              [](const SchedNode* a, const SchedNode* b) { return a->id < b->id; });
    inputs.erase(std::unique(inputs.begin(), inputs.end()), inputs.end());
    for (const SchedNode* input : inputs) ++Of(input).readers;
  }

  // Goes from the input computed last to the one computed first: each either needs its own
  // registers or holds its share while the rest is computed. With inputs of 2 and 1 registers,
  // each with share 1, the keys are 1 and 0; the steps give max(1, 0 + 1) = 1, then max(2, 1 + 1)
  // = 2. The other way round it would be 3.
  void EstimateNeed(const SchedNode* node) {
    Need& need = Of(node);
    std::stable_sort(need.inputs.begin(), need.inputs.end(),
                     [this](const SchedNode* a, const SchedNode* b) { return Of(a).Key() < Of(b).Key(); });
    for (const SchedNode* input : need.inputs)
      need.registers = std::max(Of(input).registers, need.registers + Of(input).share);
    if (RegTypeIsGpr(node->inst->destType) && need.readers > 0)
      need.share = 1.0f / static_cast<float>(need.readers);
  }

  // Among equals the latest comes first.
  struct Ready {
    float key;
    int arrival;
    SchedNode* node;
    // The queue hands out its greatest element, so the smaller key must compare as the greater.
    // Taking the latest arrival among equals keeps inputs near the reader that has just been
    // placed.
    friend bool operator<(const Ready& a, const Ready& b) {
      return a.key != b.key ? a.key > b.key : a.arrival < b.arrival;
    }
  };
  void Add(SchedNode* node) { ready_.push({Of(node).Key(), arrivals_++, node}); }

  DependenceGraph graph_;
  std::vector<Need> needs_;  // by node
  std::priority_queue<Ready> ready_;
  int arrivals_ = 0;
};

// ---- by trees ----

class TreeSorter {
 public:
  explicit TreeSorter(CFG* cfg) : labels_(static_cast<size_t>(cfg->numInsts)) {}

  // Roots are instructions that belong to no other's tree. Sorting moves only what stands before
  // the root, so the loop can go on from there.
  void Run(Block* block) {
    for (IRInst* inst : block->insts)
      if (inst->NumInputs() > 0 && inst->op() != IrPhi && !IsInTree(inst, block)) Sort(inst);
  }

 private:
  // Memory would change if an access moved.
  static bool IsInTree(const IRInst* inst, const Block* block) {
    // The test for a single use must come before the reader is looked up.
    return inst->block == block && inst->HasSingleUse() && inst->op() != IrPhi && !inst->Is(InstExport) &&
           !inst->Is(InstRoot) && RegTypeIsGpr(inst->destType) && !inst->IsLoadConst() &&
           ReadsOnlyValues(inst) && inst->readers().first()->reader()->block == block;
  }
  // Reading anything else, such as an address register, ties an instruction to its place, since a
  // move could carry it past a change.
  static bool ReadsOnlyValues(const IRInst* inst) {
    for (int i = 1; i <= inst->NumInputs(); ++i)
      if (inst->GetParm(i) && !RegTypeIsGpr(inst->GetParm(i)->destType) &&
          !RegTypeIsConst(inst->GetParm(i)->destType))
        return false;
    return true;
  }

  int& Label(const IRInst* inst) { return labels_[inst->id]; }
  // What computing it takes beyond the register that its result keeps.
  int KeyOf(const IRInst* inst) { return Label(inst) - RegTypeIsGpr(inst->destType); }

  // An instruction's inputs, those that need most last.
  std::vector<IRInst*> InputsOf(const IRInst* inst) {
    std::vector<IRInst*> inputs;
    for (int i = 1; i <= inst->NumInputs(); ++i) {
      IRInst* def = inst->GetParm(i);
      if (def && std::find(inputs.begin(), inputs.end(), def) == inputs.end()) inputs.push_back(def);
    }
    std::stable_sort(inputs.begin(), inputs.end(),
                     [this](const IRInst* a, const IRInst* b) { return KeyOf(a) < KeyOf(b); });
    return inputs;
  }

  struct Visit {
    IRInst* inst;
    std::vector<IRInst*> left;  // inputs
  };
  // Calls visit(inst) for the root's tree, inputs before their readers.
  template <class Each>
  void Walk(IRInst* root, Each&& each) {
    // An explicit stack, so deep trees don't recurse. Inputs are taken from the back, which puts
    // the one that needs most first.
    std::vector<Visit> open = {{root, InputsOf(root)}};
    while (!open.empty()) {
      if (open.back().left.empty()) {
        each(open.back().inst);
        open.pop_back();
        continue;
      }
      IRInst* input = open.back().left.back();
      open.back().left.pop_back();
      if (IsInTree(input, root->block)) open.push_back({input, InputsOf(input)});
    }
  }

  void Sort(IRInst* root) {
    // Two walks are needed: the first sets labels from the inputs up, and only then can the second
    // visit inputs in their final order. Two register inputs with label 0 give max(0, 0 + 1) = 1,
    // then max(0, 1 + 1) = 2.
    Walk(root, [this](IRInst* inst) {
      int need = 0;
      for (const IRInst* input : InputsOf(inst))
        need = std::max(Label(input), need + RegTypeIsGpr(input->destType));
      Label(inst) = need;
    });
    Walk(root, [root](IRInst* inst) {
      if (inst == root) return;
      inst->Remove();
      root->block->InsertBefore(root, inst);
    });
  }

  std::vector<int> labels_;  // by instruction: registers that it takes; 0 outside of trees
};

}  // namespace

void MinRegSchedule(CFG* cfg) {
  BlockSorter sorter(cfg);
  for (Block* block : cfg->blocks) sorter.Run(block);
}

void SethiUllmanSort(CFG* cfg) {
  TreeSorter sorter(cfg);
  for (Block* block : cfg->blocks) sorter.Run(block);
}

}  // namespace ilc
