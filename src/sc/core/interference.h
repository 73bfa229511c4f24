#pragma once
#include "sc/core/bitset.h"
#include "sc/core/vector.h"

namespace sc {

// A node of the graph: something that needs a register, or several in a row.
struct InterferenceNode {
  explicit InterferenceNode(Arena* arena) : edges(arena), preferences(arena) {}

  // Nodes that together are one value: member k takes the aggregate's first register + k.
  struct Aggregate {
    Aggregate(Arena* arena, uint32_t alignment) : members(arena), alignment(alignment) {}
    Vector<int32_t> members;
    uint32_t alignment;  // the first register is a multiple of it; 0: any
  };

  int32_t colorClass = 0;
  int32_t color = -1;           // the first register, -1: none yet
  int32_t size = 1;             // registers
  bool pinned = false;          // keeps its colour
  Vector<int32_t> edges;        // neighbours as they were when the edge was made: see InterferenceGraph::Find
  Vector<int32_t> preferences;  // nodes whose colour it should get
  Aggregate* aggregate = nullptr;
  uint32_t position = 0;  // in the aggregate

  // By colour: how many neighbours have it. Null unless they are many.
  Vector<int32_t>* neighborColors = nullptr;
  uint32_t lastWalk = 0;  // see InterferenceGraph::VisitNeighbors
};

// Tells which nodes can't share a register. Nodes may be merged; the one that survives stands for both. The
// scheduler uses it for a block's values, the register allocator for a function's ranges.
//
//   InterferenceGraph graph(arena, count);
//   graph.SetNodeAttr(0, kVector, 2, -1);
//   graph.AddEdge(0, 1);
//   graph.ColorGraph({1024, 1024});
//   int reg = graph.GetRegColor(0);
class InterferenceGraph {
 public:
  static constexpr int32_t kHole = -1;
  // Dwords side by side; kHole where there is no node.
  using NodeArray = Vector<int32_t>;

  InterferenceGraph(Arena* arena, uint32_t nodes);

  uint32_t size() const { return count_; }
  Arena* arena() const { return arena_; }
  InterferenceNode& operator[](int32_t node) { return *nodes_[node]; }
  const InterferenceNode& operator[](int32_t node) const { return *nodes_[node]; }

  void SetNodeAttr(int32_t node, int32_t colorClass, int32_t size, int32_t color);
  int32_t GetRegColor(int32_t node) const { return nodes_[node]->color; }

  bool Interfere(int32_t a, int32_t b) const;
  void AddEdge(int32_t a, int32_t b);

  // Colours what has no colour yet, each class below its limit. What finds no room stays without.
  struct Limits {
    uint32_t perClass[2];
  };
  void ColorGraph(const Limits& limits);

  // ---- merging ----

  // The node that stands for this one.
  int32_t Find(int32_t node);
  // Merges two nodes, whether they interfere or not, and returns the survivor. With a hole it's the other
  // one.
  int32_t CoalesceAlways(int32_t a, int32_t b);
  // Merges arrays of equal length, place by place, into one aggregate. Its registers begin at `color`; with
  // -1 everyone keeps the colour that they have.
  void MergeNodes(NodeArray& a, const NodeArray& b, int32_t color);

  void PinNodes(int32_t first, uint32_t count);
  void JoinNodes(int32_t first, uint32_t count, uint32_t alignment);

  // The aggregate around a node, or the node alone. Returns the node's position in it.
  uint32_t AggregateToNodeArray(int32_t node, NodeArray* array);
  // Adds what is missing of the aggregates at both ends. Returns how many nodes came in front.
  uint32_t ExpandNodeArrayToFullAggregates(NodeArray* array);
  // Moves `b` by `shiftB` places, or else `a` by `shiftA`, and makes both equally long with holes.
  static void PadNodes(NodeArray* a, uint32_t shiftA, NodeArray* b, uint32_t shiftB);

  // Adds the colours of a node's neighbours, but for those in `excluded`, where each node stands once.
  void GetAllNeighborColors(int32_t node, const Vector<int32_t>& excluded, BitSet* colors);

 private:
  // A bit for each pair of nodes. The pairs of a node with those before it lie in a row. Most nodes of a
  // large graph never meet, so only words with a set bit take up memory: they stand in a hash table.
  class PairSet {
   public:
    explicit PairSet(Arena* arena) : arena_(arena), words_(arena->NewArray<Word>(kSmallest)) {}

    bool Has(int32_t a, int32_t b) const;
    bool Add(int32_t a, int32_t b);  // false when the pair was there

   private:
    struct Word {
      uint32_t place;  // 0: free
      uint32_t bits;
    };
    static constexpr uint32_t kSmallest = 64;

    Word& Find(uint32_t place) const;
    void Grow();

    Arena* arena_;
    Word* words_;
    uint32_t capacity_ = kSmallest;  // a power of two
    uint32_t used_ = 0;
  };

  template <class Visit>
  void VisitNeighbors(int32_t node, Visit&& visit);
  void MergeEdges(int32_t survivor, int32_t other);
  void SetColor(int32_t node, int32_t color);
  void CountNeighborColors(int32_t node);

  Arena* arena_;
  uint32_t count_;
  InterferenceNode** nodes_;
  int32_t* parents_;  // a node that stands for itself is its own parent
  PairSet pairs_;     // that interfere
  uint32_t walks_ = 0;
  bool hasCounts_ = false;  // of neighbours' colours, for some node
};

}  // namespace sc
