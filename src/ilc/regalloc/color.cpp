// Nodes with fewer neighbours than colours are taken out of the graph, as one will be left for them. When all
// others have more, the one that is cheapest to do without, for each neighbour that it troubles, is taken
// out, too: it may be lucky. Colours are given in the reverse order.
#include "ilc/regalloc/color.h"

#include <algorithm>

namespace ilc {
namespace {

class Coloring {
 public:
  Coloring(sc::InterferenceGraph& graph, int32_t colors, const sc::Vector<float>& costs,
           const sc::Vector<ColorPair>& pairs)
      : graph_(graph),
        colors_(static_cast<uint32_t>(colors)),
        costs_(costs),
        pairs_(pairs),
        neighbors_(graph.arena()),
        first_(graph.arena()),
        degree_(graph.arena()),
        isOut_(graph.arena(), graph.size()),
        stack_(graph.arena()),
        few_(graph.arena()),
        taken_(graph.arena(), colors_),
        takenBeside_(graph.arena(), colors_) {}

  void Run(sc::Vector<int32_t>* without) {
    ListNeighbors();
    sc::Vector<int32_t> many(graph_.arena());  // the cheapest last
    for (int32_t i = 0; i < Count(); ++i) {
      if (!IsOpen(i)) continue;
      (Degree(i) < colors_ ? few_ : many).push_back(i);
    }
    sc::Vector<float> price(graph_.arena());  // for each neighbour
    price.Assign(graph_.size(), 0);
    for (int32_t i : many) price[Index(i)] = costs_[Index(i)] / static_cast<float>(Degree(i));
    std::stable_sort(many.begin(), many.end(),
                     [&](int32_t a, int32_t b) { return price[Index(a)] > price[Index(b)]; });
    for (;;) {
      while (!few_.empty()) TakeOut(few_.pop_back());
      while (!many.empty() && isOut_.Has(Index(many.back()))) many.pop_back();
      if (many.empty()) break;
      TakeOut(many.pop_back());
    }

    while (!stack_.empty()) {
      const int32_t node = stack_.pop_back();
      if (!Color(node)) without->push_back(node);
    }
  }

 private:
  static uint32_t Index(int32_t node) { return static_cast<uint32_t>(node); }
  int32_t Count() const { return static_cast<int32_t>(graph_.size()); }
  uint32_t& Degree(int32_t node) { return degree_[Index(node)]; }
  bool IsOpen(int32_t node) { return graph_[node].color < 0 && graph_.Find(node) == node; }

  // Nodes were merged: each list names those that stand for them, once.
  void ListNeighbors() {
    sc::Vector<int32_t> seenBy(graph_.arena());
    seenBy.Assign(graph_.size(), -1);
    for (int32_t i = 0; i < Count(); ++i) {
      first_.push_back(neighbors_.size());
      degree_.push_back(0);
      if (graph_.Find(i) != i) continue;
      for (int32_t edge : graph_[i].edges) {
        const int32_t neighbor = graph_.Find(edge);
        if (neighbor == i || seenBy[Index(neighbor)] == i) continue;
        seenBy[Index(neighbor)] = i;
        neighbors_.push_back(neighbor);
      }
      degree_.back() = neighbors_.size() - first_.back();
    }
    first_.push_back(neighbors_.size());
  }

  template <class Visit>
  void VisitNeighbors(int32_t node, Visit&& visit) {
    for (uint32_t i = first_[Index(node)]; i < first_[Index(node) + 1]; ++i) visit(neighbors_[i]);
  }

  void TakeOut(int32_t node) {
    if (isOut_.Has(Index(node))) return;
    isOut_.Add(Index(node));
    stack_.push_back(node);
    VisitNeighbors(node, [this](int32_t neighbor) {
      if (Degree(neighbor)-- == colors_ && IsOpen(neighbor) && !isOut_.Has(Index(neighbor)))
        few_.push_back(neighbor);
    });
  }

  bool Color(int32_t node) {
    taken_.Clear();
    VisitNeighbors(node, [this](int32_t neighbor) {
      if (graph_[neighbor].color >= 0) taken_.Add(Index(graph_[neighbor].color));
    });
    graph_[node].color = WantedColor(node);
    if (graph_[node].color < 0) graph_[node].color = ColorWithRoomBeside(node);
    if (graph_[node].color < 0) graph_[node].color = sc::FirstClearRun(taken_, 1, 0);
    highest_ = std::max(highest_, graph_[node].color);
    return graph_[node].color >= 0;
  }

  // Where a neighbour in a pair, which has none yet, will find the colour behind it free. That is worth no
  // more registers, unless there are few.
  int32_t ColorWithRoomBeside(int32_t node) {
    constexpr int32_t kFew = 6;
    for (const ColorPair& pair : pairs_) {
      const int32_t second = graph_.Find(pair.second);
      if (graph_.Find(pair.first) != node || second == node || graph_[second].color >= 0) continue;
      takenBeside_.Clear();
      VisitNeighbors(second, [this](int32_t neighbor) {
        if (graph_[neighbor].color >= 0) takenBeside_.Add(Index(graph_[neighbor].color));
      });
      for (int32_t color = 0; color < std::max(highest_, kFew) && Index(color) + 1 < colors_; ++color)
        if (!taken_.Has(Index(color)) && !takenBeside_.Has(Index(color) + 1)) return color;
      return -1;
    }
    return -1;
  }

  // Beside that of a neighbour in a pair; -1: there is none that is free.
  int32_t WantedColor(int32_t node) {
    for (const ColorPair& pair : pairs_) {
      const int32_t first = graph_.Find(pair.first), second = graph_.Find(pair.second);
      if (first == second || (node != first && node != second)) continue;
      const int32_t other = graph_[node == first ? second : first].color;
      const int32_t wanted = node == first ? other - 1 : other + 1;
      if (other >= 0 && wanted >= 0 && Index(wanted) < colors_ && !taken_.Has(Index(wanted))) return wanted;
    }
    return -1;
  }

  sc::InterferenceGraph& graph_;
  const uint32_t colors_;
  const sc::Vector<float>& costs_;
  const sc::Vector<ColorPair>& pairs_;
  sc::Vector<int32_t> neighbors_;  // of all nodes, one after the other
  sc::Vector<uint32_t> first_;     // by node: its place there
  sc::Vector<uint32_t> degree_;    // neighbours that are still in the graph
  sc::BitSet isOut_;
  sc::Vector<int32_t> stack_;
  sc::Vector<int32_t> few_;  // nodes with fewer neighbours than there are colours
  sc::BitSet taken_, takenBeside_;
  int32_t highest_ = 0;  // colour that is in use
};

}  // namespace

void ColorRanges(sc::InterferenceGraph* graph, int32_t colors, const sc::Vector<float>& costs,
                 const sc::Vector<ColorPair>& pairs, sc::Vector<int32_t>* without) {
  Coloring(*graph, colors, costs, pairs).Run(without);
}

}  // namespace ilc
