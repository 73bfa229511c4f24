/*
 * Runs a loop's exit test on plain numbers until it takes the way out. NodeOf first turns the two
 * sides of the test into a small graph of constants, header phis and operations. CountRounds then
 * evaluates the graph once for each round and moves the phis on in between. Whatever can't be
 * followed gives -1, which is passed up to the caller.
 */
#include "ilc/opt/loops/exit_test.h"

#include "ilc/opt/loops/iterations.h"
#include "ilc/opt/values/numbering.h"
#include "ilc/opt/values/operations.h"
#include "ilc/opt/values/trace.h"

namespace ilc {

int ExitTests::Add(const Node& node) {
  if (nodes_.size() == kMostNodes) return -1;
  nodes_.push_back(node);
  return static_cast<int>(nodes_.size()) - 1;
}

// Recurses no deeper than there are nodes.
int ExitTests::NodeOf(const Value& value) {
  if (value.kind == Value::Unseen) return -1;
  for (uint32_t i = 0; i < nodes_.size(); ++i)
    if (nodes_[i].value == value) return static_cast<int>(i);
  if (value.IsConstant()) return Add({value, value.bits, -1, {}, {}});
  if (value.leader->op() == IrPhi) return AddPhi(value.leader, value.channel);
  return AddOperation(value.leader, value.channel);
}

// Only phis of this loop that start from a constant can be run. The node is added before the back
// edge is followed: for i = phi(0, i + 1), the search comes back to i and finds it, instead of
// recursing without end.
int ExitTests::AddPhi(IRInst* phi, int channel) {
  if (phi->block != loop_->header) return -1;
  const Value first = TraceValue(phi->In(EntryEdgeOf(loop_)), channel);
  if (!first.IsConstant()) return -1;
  const int node = Add({Value::Of(phi, channel), first.bits, -1, {}, {}});
  if (node < 0) return -1;
  const int next = NodeOf(TraceValue(phi->In(BackEdgeOf(loop_)), channel));
  nodes_[node].next = next;
  return next < 0 ? -1 : node;
}

// Inputs are added before the operation itself, so RunNodes can compute the nodes in a single pass
// from first to last.
int ExitTests::AddOperation(IRInst* inst, int channel) {
  if (!Numbering::IsOrdinary(inst) || inst->mask[channel] != kWritten) return -1;
  Node node = {Value::Of(inst, channel), 0, -1, OperationOf(inst), {}};
  for (int i = 1; i <= node.expression.count; ++i) {
    const Operand& input = inst->In(i);
    node.in[i - 1] = NodeOf(TraceValue(input, PositionRead(inst, i, channel)));
    if (node.in[i - 1] < 0) return -1;
    node.expression.in[i - 1] = {{}, input.negate, input.absolute};
  }
  return Add(node);
}

bool ExitTests::RunNodes() {
  for (Node& node : nodes_) {
    Expression& e = node.expression;
    for (int i = 0; i < e.count; ++i) e.in[i].value = Value::OfBits(nodes_[node.in[i]].bits);
    if (e.count != 0 && !Evaluate(e, &node.bits)) return false;
  }
  return true;
}

// If i starts at 0, grows by 1 and the way out is taken at i == 5, rounds 0 to 4 go on and the
// result is 5. A `most` of 5 still allows that, while 4 gives -1.
int32_t ExitTests::CountRounds(const LoopRegion* loop, const IfRegion& test, const Block* wayOut,
                               int32_t most) {
  loop_ = loop;
  nodes_.clear();
  const int inputs = test.condition->OperationInputs();
  const int first = NodeOf(TraceValue(test.condition->In(1)));
  const int second = inputs > 1 ? NodeOf(TraceValue(test.condition->In(2))) : NodeOf(Value::OfBits(0));
  if (first < 0 || second < 0) return -1;
  // The budget is shared by all calls on this object. With 24 nodes and 4096 rounds a loop takes
  // 98304 of it, so about 42 such loops fit.
  for (int32_t round = 0; round <= most && evaluationsLeft_ > 0; ++round) {
    evaluationsLeft_ -= nodes_.size();
    if (!RunNodes()) return -1;
    const Block* way =
        DecidedPath(test, Value::OfBits(nodes_[first].bits), Value::OfBits(nodes_[second].bits));
    if (!way) return -1;
    if (way == wayOut) return round;
    // All phis change at once.
    uint32_t next[kMostNodes];
    // With a = phi(0, b) and b = phi(1, a), the pair 0, 1 must become 1, 0. Written in place, both
    // would be 1. Nodes without a next one keep their bits.
    for (uint32_t i = 0; i < nodes_.size(); ++i)
      next[i] = nodes_[nodes_[i].next < 0 ? i : static_cast<uint32_t>(nodes_[i].next)].bits;
    for (uint32_t i = 0; i < nodes_.size(); ++i) nodes_[i].bits = next[i];
  }
  return -1;
}

}  // namespace ilc
