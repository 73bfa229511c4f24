// Edges between nodes, and the merging of nodes.
#include "sc/core/interference.h"

#include <algorithm>

namespace sc {

// Keeps a graph of nodes that exclude each other, and merges nodes without renumbering the rest.
// An edge is stored as a bit in `pairs_`, which answers Interfere and turns down duplicates, and
// in the lists of both nodes, for walks. CoalesceAlways combines the edges of two nodes and then
// makes the smaller number the parent of the larger, so old lists stay usable through Find. Long
// lists get counts of neighbours' colours on first demand, which MergeEdges and SetColor keep up
// to date.
InterferenceGraph::InterferenceGraph(Arena* arena, uint32_t nodes)
    : arena_(arena),
      count_(nodes),
      nodes_(arena->NewArray<InterferenceNode*>(nodes)),
      parents_(arena->NewArray<int32_t>(nodes)),
      pairs_(arena) {
  for (uint32_t i = 0; i < nodes; ++i) {
    nodes_[i] = arena->New<InterferenceNode>(arena);
    parents_[i] = static_cast<int32_t>(i);
  }
}

// Leaves the neighbours' colour counts alone, so it belongs before the first GetAllNeighborColors.
// MergeNodes recolours through SetColor, which adjusts them.
void InterferenceGraph::SetNodeAttr(int32_t node, int32_t colorClass, int32_t size, int32_t color) {
  nodes_[node]->colorClass = colorClass;
  nodes_[node]->size = size;
  nodes_[node]->color = color;
}

// ---- edges ----

namespace {

// Counted from 1. There is room for half a million nodes.
struct PairPlace {
  PairPlace(int32_t a, int32_t b) {
    const auto high = static_cast<uint64_t>(std::max(a, b));
    // Nodes 40 and 3 give 40 * 39 / 2 + 3 = 783: word 24 + 1, bit 15. A node paired with itself
    // would share the bit of the next node and node 0, so callers rule that out.
    const uint64_t index = high * (high - 1) / 2 + static_cast<uint64_t>(std::min(a, b));
    word = static_cast<uint32_t>(index / 32) + 1;
    bit = 1u << index % 32;
  }
  uint32_t word;
  uint32_t bit;
};

}  // namespace

// The word of that place, or the free one where it belongs.
InterferenceGraph::PairSet::Word& InterferenceGraph::PairSet::Find(uint32_t place) const {
  constexpr uint32_t kGoldenRatio = 0x9e3779b9;  // of 2^32: spreads places that follow each other
  // The product wraps at 32 bits and its top bits choose the slot: of 64, place 1 starts at 39 and
  // place 2 at 15. The probe ends because Add keeps at least half of the slots free.
  auto i = static_cast<uint32_t>(uint64_t{place * kGoldenRatio} * capacity_ >> 32);
  while (words_[i].place != 0 && words_[i].place != place) i = (i + 1) & (capacity_ - 1);
  return words_[i];
}

bool InterferenceGraph::PairSet::Has(int32_t a, int32_t b) const {
  const PairPlace pair(a, b);
  return Find(pair.word).bits & pair.bit;
}

bool InterferenceGraph::PairSet::Add(int32_t a, int32_t b) {
  const PairPlace pair(a, b);
  Word& word = Find(pair.word);
  if (word.bits & pair.bit) return false;
  word.bits |= pair.bit;
  if (word.place == 0) {
    word.place = pair.word;
    // Growing comes last, since `word` refers into the array that it replaces. The 33rd word takes
    // the table from 64 slots to 128.
    if (2 * ++used_ > capacity_) Grow();
  }
  return true;
}

void InterferenceGraph::PairSet::Grow() {
  const Word* old = words_;
  const uint32_t count = capacity_;
  capacity_ *= 2;
  words_ = arena_->NewArray<Word>(capacity_);
  for (uint32_t i = 0; i < count; ++i)
    if (old[i].place != 0) Find(old[i].place) = old[i];
}

// Takes the numbers as given. A merge records new pairs under the survivor alone, so ask about
// survivors.
bool InterferenceGraph::Interfere(int32_t a, int32_t b) const { return a != b && pairs_.Has(a, b); }

void InterferenceGraph::AddEdge(int32_t a, int32_t b) {
  if (a == b || !pairs_.Add(a, b)) return;
  nodes_[a]->edges.push_back(b);
  nodes_[b]->edges.push_back(a);
}

// Each neighbour once, by the node that stands for it now. The list is shortened on the way: a long value is
// needed beside many others, of which most get merged.
template <class Visit>
void InterferenceGraph::VisitNeighbors(int32_t node, Visit&& visit) {
  Vector<int32_t>& edges = nodes_[node]->edges;
  uint32_t count = 0;
  // A new number makes all earlier marks stale without a reset. So `visit` must not start another
  // walk, nor append to this list, which is compacted in place.
  ++walks_;
  for (uint32_t i = 0; i < edges.size(); ++i) {
    const int32_t neighbor = Find(edges[i]);
    if (neighbor == node || nodes_[neighbor]->lastWalk == walks_) continue;
    nodes_[neighbor]->lastWalk = walks_;
    edges[count++] = neighbor;
    visit(neighbor);
  }
  edges.Truncate(count);
}

// ---- colours of neighbours ----

namespace {

void Count(InterferenceNode* range, int32_t color, int32_t change) {
  if (range->neighborColors && color >= 0) (*range->neighborColors)[color] += change;
}

}  // namespace

// The neighbours still name the other node. Find leads from there to the survivor.
void InterferenceGraph::MergeEdges(int32_t survivor, int32_t other) {
  const int32_t survivorColor = nodes_[survivor]->color;
  const int32_t otherColor = nodes_[other]->color;
  VisitNeighbors(other, [&](int32_t neighbor) {
    // The other node is about to vanish, and its colour with it. The survivor's colour is added
    // below only for a new pair; otherwise the neighbour has counted it already.
    Count(nodes_[neighbor], otherColor, -1);
    if (neighbor == survivor || !pairs_.Add(survivor, neighbor)) return;
    nodes_[survivor]->edges.push_back(neighbor);
    Count(nodes_[neighbor], survivorColor, 1);
    Count(nodes_[survivor], nodes_[neighbor]->color, 1);
  });
  nodes_[other]->edges.clear();
}

void InterferenceGraph::SetColor(int32_t node, int32_t color) {
  const int32_t before = nodes_[node]->color;
  nodes_[node]->color = color;
  if (color == before || !hasCounts_) return;
  VisitNeighbors(node, [&](int32_t neighbor) {
    Count(nodes_[neighbor], before, -1);
    Count(nodes_[neighbor], color, 1);
  });
}

void InterferenceGraph::CountNeighborColors(int32_t node) {
  InterferenceNode* range = nodes_[node];
  range->neighborColors = arena_->New<Vector<int32_t>>(arena_);
  hasCounts_ = true;
  VisitNeighbors(node, [&](int32_t neighbor) { Count(range, nodes_[neighbor]->color, 1); });
}

void InterferenceGraph::GetAllNeighborColors(int32_t node, const Vector<int32_t>& excluded, BitSet* colors) {
  constexpr uint32_t kMany = 256;
  InterferenceNode* range = nodes_[node];
  // Repeated entries do no harm here, as they set the same bit again. Once counts exist they are
  // used, even if merges shorten the list below 256.
  if (range->edges.size() < kMany && !range->neighborColors) {
    for (int32_t edge : range->edges) {
      const int32_t neighbor = Find(edge);
      if (nodes_[neighbor]->color >= 0 && !excluded.Contains(neighbor))
        colors->Add(static_cast<uint32_t>(nodes_[neighbor]->color));
    }
    return;
  }
  if (!range->neighborColors) CountNeighborColors(node);
  const auto countExcluded = [&](int32_t change) {
    for (int32_t other : excluded)
      if (Interfere(node, other)) Count(range, nodes_[other]->color, change);
  };
  // Takes the excluded neighbours out for the moment. If two neighbours have colour 7 and one is
  // excluded, the count falls from 2 to 1 and 7 is still reported. The call after the loop
  // restores the counts for later queries.
  countExcluded(-1);
  for (uint32_t color = 0; color < range->neighborColors->size(); ++color)
    if ((*range->neighborColors)[color] > 0) colors->Add(color);
  countExcluded(1);
}

// ---- merging ----

int32_t InterferenceGraph::Find(int32_t node) {
  int32_t root = node;
  while (parents_[root] != root) root = parents_[root];
  // Points the whole path straight at the root: with 9 -> 5 -> 2, Find(9) returns 2 and leaves 9
  // -> 2.
  while (parents_[node] != root) {
    const int32_t next = parents_[node];
    parents_[node] = root;
    node = next;
  }
  return root;
}

int32_t InterferenceGraph::CoalesceAlways(int32_t a, int32_t b) {
  if (a == kHole || b == kHole || a == b) return std::max(a, b);
  // Parents have smaller numbers than their children, so chains can't close into a loop. Both
  // nodes must still stand for themselves.
  const int32_t survivor = std::min(a, b);
  const int32_t other = std::max(a, b);
  // Must precede the change of parent: while the other node is its own parent, the walk drops
  // entries that lead back to it.
  MergeEdges(survivor, other);
  nodes_[survivor]->aggregate = nullptr;
  nodes_[survivor]->position = 0;
  parents_[other] = survivor;
  return survivor;
}

// Leaves the survivors in `a`. No place may be a hole in both arrays. With several places, a[0] or
// some node of `b` must have an aggregate, since that object is reused.
void InterferenceGraph::MergeNodes(NodeArray& a, const NodeArray& b, int32_t color) {
  const auto aggregateOf = [this](int32_t node) { return node == kHole ? nullptr : nodes_[node]->aggregate; };
  InterferenceNode::Aggregate* aggregate = aggregateOf(a[0]);
  for (uint32_t i = 0; i < b.size() && !aggregate; ++i) aggregate = aggregateOf(b[i]);
  // Read before the loop, because CoalesceAlways clears the survivor's aggregate. `a` comes last,
  // so its alignment wins unless it is 0.
  uint32_t alignment = 0;
  for (int32_t first : {b[0], a[0]})
    if (aggregateOf(first) && aggregateOf(first)->alignment) alignment = aggregateOf(first)->alignment;
  if (a.size() > 1) {
    aggregate->alignment = alignment;
    aggregate->members.clear();
  }
  for (uint32_t i = 0; i < a.size(); ++i) {
    a[i] = CoalesceAlways(b[i], a[i]);
    if (color >= 0) SetColor(a[i], color + static_cast<int32_t>(i));
    if (a.size() == 1) continue;
    InterferenceNode& node = *nodes_[a[i]];
    aggregate->members.push_back(a[i]);
    node.aggregate = aggregate;
    node.position = i;
  }
}

void InterferenceGraph::PinNodes(int32_t first, uint32_t count) {
  for (uint32_t i = 0; i < count; ++i) nodes_[first + static_cast<int32_t>(i)]->pinned = true;
}

// ---- values of several registers ----

void InterferenceGraph::JoinNodes(int32_t first, uint32_t count, uint32_t alignment) {
  if (count < 2) return;
  auto* aggregate = arena_->New<InterferenceNode::Aggregate>(arena_, alignment);
  for (uint32_t i = 0; i < count; ++i) {
    const int32_t node = first + static_cast<int32_t>(i);
    aggregate->members.push_back(node);
    nodes_[node]->aggregate = aggregate;
    nodes_[node]->position = i;
  }
}

uint32_t InterferenceGraph::AggregateToNodeArray(int32_t node, NodeArray* array) {
  const InterferenceNode& range = *nodes_[Find(node)];
  array->clear();
  if (range.aggregate)
    array->Assign(range.aggregate->members);
  else
    array->push_back(Find(node));
  return range.position;
}

// Needs survivors, as it doesn't call Find, and at least one place. With an aggregate {4, 5, 6, 7}
// and the array {5, 6}, it adds 7 behind and 4 in front, and returns 1.
uint32_t InterferenceGraph::ExpandNodeArrayToFullAggregates(NodeArray* array) {
  const int32_t last = array->back();
  if (last != kHole && nodes_[last]->aggregate) {
    const Vector<int32_t>& members = nodes_[last]->aggregate->members;
    for (uint32_t i = nodes_[last]->position + 1; i < members.size(); ++i) array->push_back(members[i]);
  }
  const int32_t first = (*array)[0];
  const uint32_t inFront = first == kHole ? 0 : nodes_[first]->position;
  for (uint32_t i = 0; i < inFront; ++i) array->InsertAt(i, nodes_[first]->aggregate->members[i]);
  return inFront;
}

// A nonzero `shiftB` makes it ignore `shiftA`. With shiftB = 2, a = {3, 4, 5, 6} and b = {7}, b
// becomes {-1, -1, 7, -1}.
void InterferenceGraph::PadNodes(NodeArray* a, uint32_t shiftA, NodeArray* b, uint32_t shiftB) {
  for (uint32_t i = 0; i < shiftB; ++i) b->InsertAt(0, kHole);
  for (uint32_t i = 0; i < shiftA && !shiftB; ++i) a->InsertAt(0, kHole);
  while (a->size() < b->size()) a->push_back(kHole);
  while (b->size() < a->size()) b->push_back(kHole);
}

}  // namespace sc
