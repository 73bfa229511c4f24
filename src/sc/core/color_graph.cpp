// Colours a graph that has no colours yet.
#include <algorithm>

#include "sc/core/interference.h"

namespace sc {
namespace {

// Colours the nodes of one class. Those with few neighbours are taken out of the graph first and get their
// colour last: whatever the others have, one is left for them. When all have too many, the one with the
// fewest has to try.
class ClassColoring {
 public:
  ClassColoring(InterferenceGraph& graph, int32_t colorClass, uint32_t limit)
      : graph_(graph),
        class_(colorClass),
        degrees_(graph.arena(), graph.size()),
        removed_(graph.arena(), graph.size()),
        ready_(graph.arena()),
        stack_(graph.arena()),
        taken_(graph.arena(), limit) {}

  void Run() {
    const uint32_t count = CountDegrees();
    while (stack_.size() < count) {
      if (ready_.empty()) RaiseTarget();
      while (!ready_.empty()) Remove(ready_.pop_back());
    }
    while (!stack_.empty()) Color(graph_[stack_.pop_back()]);
  }

 private:
  bool IsOpen(int32_t node) { return graph_[node].color < 0 && graph_.Find(node) == node; }

  // Returns how many nodes want a colour.
  uint32_t CountDegrees() {
    uint32_t count = 0;
    for (int32_t i = 0; i < static_cast<int32_t>(graph_.size()); ++i) {
      const InterferenceNode& node = graph_[i];
      if (node.colorClass != class_) continue;
      if (node.color >= 0) target_ = std::max(target_, static_cast<uint32_t>(node.color + node.size));
    }
    for (int32_t i = 0; i < static_cast<int32_t>(graph_.size()); ++i) {
      degrees_.push_back(0);
      if (graph_[i].colorClass != class_ || !IsOpen(i)) continue;
      ++count;
      for (int32_t edge : graph_[i].edges) degrees_.back() += graph_[graph_.Find(edge)].colorClass == class_;
      if (degrees_.back() == 0)
        Push(i);
      else if (degrees_.back() < target_)
        ready_.push_back(i);
    }
    return count;
  }

  void Push(int32_t node) {
    removed_.Add(static_cast<uint32_t>(node));
    degrees_[node] = 0;
    stack_.push_back(node);
  }

  void Remove(int32_t node) {
    Push(node);
    for (int32_t edge : graph_[node].edges) {
      uint32_t& degree = degrees_[edge];
      if (degree > 0 && --degree + 1 == target_) ready_.push_back(edge);
    }
  }

  // Aims for as many colours as the next node may need.
  void RaiseTarget() {
    uint32_t fewest = UINT32_MAX;
    for (int32_t i = 0; i < static_cast<int32_t>(graph_.size()); ++i)
      if (IsWaiting(i)) fewest = std::min(fewest, degrees_[i]);
    target_ = fewest + 1;
    for (int32_t i = 0; i < static_cast<int32_t>(graph_.size()); ++i)
      if (IsWaiting(i) && degrees_[i] == fewest) ready_.push_back(i);
  }
  bool IsWaiting(int32_t node) {
    return graph_[node].colorClass == class_ && !removed_.Has(static_cast<uint32_t>(node)) && IsOpen(node);
  }

  void Color(InterferenceNode& node) {
    taken_.Clear();
    for (int32_t edge : node.edges) {
      const InterferenceNode& neighbor = graph_[edge];
      if (neighbor.colorClass == class_ && neighbor.color >= 0)
        taken_.AddRun(static_cast<uint32_t>(neighbor.color), static_cast<uint32_t>(neighbor.size));
    }
    const auto size = static_cast<uint32_t>(node.size);
    for (int32_t partner : node.preferences) {
      const int32_t color = graph_[partner].color;
      if (color < 0 || FirstClearRunAfter(taken_, static_cast<uint32_t>(color), size, 0) != color) continue;
      node.color = color;
      return;
    }
    node.color = FirstClearRun(taken_, size, 0);
  }

  InterferenceGraph& graph_;
  const int32_t class_;
  uint32_t target_ = 1;       // colours that should do
  Vector<uint32_t> degrees_;  // neighbours that are still in the graph
  BitSet removed_;
  Vector<int32_t> ready_;  // nodes with fewer neighbours than that
  Vector<int32_t> stack_;  // nodes that were taken out
  BitSet taken_;
};

}  // namespace

void InterferenceGraph::ColorGraph(const Limits& limits) {
  for (int32_t colorClass : {0, 1}) ClassColoring(*this, colorClass, limits.perClass[colorClass]).Run();
  for (uint32_t i = 0; i < count_; ++i) nodes_[i]->color = nodes_[parents_[i]]->color;
}

}  // namespace sc
