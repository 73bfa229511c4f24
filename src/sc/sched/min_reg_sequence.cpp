// The block's values are drawn up in lineages: chains in which each instruction may write into the register
// that the one before it wrote. Colours tell which lineages can follow each other in one register. Then the
// instructions are taken by ranks that keep lineages together, and none begins one while its register is
// held.
#include "sc/sched/min_reg_sequence.h"

#include <algorithm>

#include "sc/core/interference.h"

namespace sc {

namespace {

enum RegisterClass : int { kVectors, kScalars, kNoRegister };

RegisterClass ClassOf(const InstDAGNode* node) {
  const SCOperand* dst = node->dest;
  if (!dst) return kNoRegister;
  return dst->IsVector() ? kVectors : dst->IsScalar() ? kScalars : kNoRegister;
}

// Whether `next` can write its result where `node` has its own.
bool MayReuseResult(const InstDAGNode* node, const InstDAGNode* next) {
  const SCOperand* from = node->dest;
  const SCOperand* to = next->dest;
  if (!from || !to || IsMemoryToken(from->kind) || IsMemoryToken(to->kind)) return false;
  if (from->kind == to->kind) return true;
  return from->IsScalar() && to->IsScalar() && (from->kind == SCREG_BOOL || to->kind == SCREG_BOOL);
}

constexpr int kNone = -1;

struct Lineage {
  Vector<InstDAGNode*>* nodes;  // the last one may belong to another lineage
  int color;                    // kNone: it needs no register, or found none
  int nextEnding;               // the next lineage that ends at the same node
  const InstDAGNode* metBy;     // see Braid
};

struct SequenceNode {
  int height;  // edges to the end
  int depth;   // edges of data from the start
  int priority;
  int lineage;         // that owns it
  int endingLineages;  // the first of those that end here and belong to others
  uint32_t rank;
  bool visited;
  bool raised;
};

class Sequencer {
 public:
  Sequencer(BlockDAGInfo& dag, InstOrder* schedule)
      : dag_(dag),
        schedule_(schedule),
        arena_(schedule->arena()),
        nodes_(arena_->NewArray<SequenceNode>(dag.instCount)),
        lineages(arena_),
        raised_(arena_),
        candidates_(arena_),
        reaches_(arena_->NewArray<BitSet*>(dag.instCount)),
        byRank_(arena_, dag.instCount),
        ready_(arena_),
        held_{Vector<uint8_t>(arena_), Vector<uint8_t>(arena_)} {}

  bool Run() {
    ComputeLineages();
    if (!FindReachable()) return false;
    ColorLineages();
    BraidNodes();
    ScheduleLineages();
    return true;
  }

 private:
  SequenceNode& Of(const InstDAGNode* node) { return nodes_[node->order]; }
  // Ranks follow no others.
  static bool Binds(const DAGEdgeInfo* edge) { return edge->CarriesValue() || edge->JoinsLineages(); }

  bool IsLeaf(const InstDAGNode* node) const {
    for (const DAGEdgeInfo* edge : node->succEdges)
      if (Binds(edge)) return false;
    return true;
  }

  // ---- lineages ----

  void ComputeHeights() {
    for (uint32_t i = dag_.instCount; i-- > 0;) {
      nodes_[i].height = i < dag_.BodyEnd() ? 2 : 1;
      for (const DAGEdgeInfo* edge : dag_.nodes[i]->succEdges)
        if (edge->IsMeasured()) nodes_[i].height = std::max(nodes_[i].height, 1 + Of(edge->to).height);
    }
  }

  // True when `a` is higher than `b`, or as high and earlier.
  bool IsHigher(const InstDAGNode* a, const InstDAGNode* b) {
    return Of(a).height != Of(b).height ? Of(a).height > Of(b).height : a->order < b->order;
  }

  void ComputeLineages() {
    ComputeHeights();
    InstOrder order(arena_, dag_.instCount);
    for (uint32_t i = 0; i < dag_.instCount; ++i) {
      nodes_[i].lineage = nodes_[i].endingLineages = kNone;
      order.push_back(dag_.nodes[i]);
    }
    std::sort(order.begin(), order.end(), [this](auto* a, auto* b) { return IsHigher(a, b); });
    for (InstDAGNode* node : order)
      if (Of(node).lineage == kNone) StartLineage(node);
  }

  void StartLineage(InstDAGNode* head) {
    constexpr int kMostAhead = 8;
    const auto lineage = static_cast<int>(lineages.size());
    auto* chain = arena_->New<Vector<InstDAGNode*>>(arena_);
    lineages.push_back({chain, kNone, kNone, nullptr});
    for (InstDAGNode* node = head; node;) {
      Of(node).lineage = lineage;
      chain->push_back(node);
      PickSuccessor(node);
      if (candidates_.empty()) break;
      InstDAGNode* next = candidates_[0];
      if (ClassOf(node) != kNoRegister)
        for (InstDAGNode* other : candidates_) ReadBefore(other, next);
      const bool isFar = candidates_.size() > 1 && Of(next).height + kMostAhead < Of(node).height;
      if (Of(next).lineage == kNone && !isFar && MayReuseResult(head, next)) {
        node = next;
        continue;
      }
      chain->push_back(next);
      AddEndingLineage(next, lineage);
      break;
    }
    RaiseHeights();
  }

  void AddEndingLineage(const InstDAGNode* node, int lineage) {
    lineages[lineage].nextEnding = Of(node).endingLineages;
    Of(node).endingLineages = lineage;
  }

  // Whoever reads the node's value; the one to read it last comes first.
  void PickSuccessor(const InstDAGNode* node) {
    candidates_.clear();
    for (const DAGEdgeInfo* edge : node->succEdges) {
      if (!edge->CarriesValue()) continue;
      candidates_.push_back(edge->to);
      InstDAGNode*& first = candidates_[0];
      if (IsHigher(first, edge->to)) std::swap(first, candidates_.back());
    }
  }

  void ReadBefore(InstDAGNode* node, InstDAGNode* last) {
    if (node == last || !dag_.IsInBody(node) || !dag_.IsInBody(last)) return;
    dag_.AddEdge(node, last, DAGEdgeInfo::DAG_EDGE_LINEAGE);
    raised_.push_back(last);
  }

  // Behind new edges. In a circle, heights would rise forever; FindReachable discovers it.
  void RaiseHeights() {
    const int highest = static_cast<int>(dag_.instCount) + 2;
    Vector<InstDAGNode*> next(arena_);
    while (!raised_.empty()) {
      next.clear();
      for (const InstDAGNode* node : raised_) {
        const int height = Of(node).height + 1;
        Of(node).raised = false;
        if (height > highest) continue;
        for (const DAGEdgeInfo* edge : node->predEdges) {
          SequenceNode& from = Of(edge->from);
          if (!edge->IsMeasured() || from.height >= height) continue;
          from.height = height;
          if (!from.raised) next.push_back(edge->from);
          from.raised = true;
        }
      }
      raised_.Assign(next);
    }
  }

  // ---- colours ----

  // False when the lineages' edges lead in a circle.
  bool FindReachable() {
    Vector<InstDAGNode*> order(arena_, dag_.instCount);
    dag_.Reset();
    for (uint32_t i = 0; i < dag_.instCount; ++i)
      if (dag_.nodes[i]->IsReady()) order.push_back(dag_.nodes[i]);
    for (uint32_t i = 0; i < order.size(); ++i)
      for (const DAGEdgeInfo* edge : order[i]->succEdges)
        if (--edge->to->waitsFor == 0) order.push_back(edge->to);
    if (order.size() != dag_.instCount) return false;
    for (uint32_t i = order.size(); i-- > 0;) {
      BitSet* reaches = reaches_[order[i]->order] = arena_->New<BitSet>(arena_, dag_.instCount);
      for (const DAGEdgeInfo* edge : order[i]->succEdges) {
        reaches->Add(edge->to->order);
        reaches->AddAll(*reaches_[edge->to->order]);
      }
    }
    return true;
  }

  bool Reaches(const InstDAGNode* a, const InstDAGNode* b) const {
    const auto part = [this](const InstDAGNode* node) {
      return node->order < dag_.BodyBegin() ? 0 : node->order < dag_.BodyEnd() ? 1 : 2;
    };
    if (part(a) != part(b)) return part(a) < part(b);
    return reaches_[a->order]->Has(b->order);
  }

  RegisterClass ClassOfLineage(const Lineage& lineage) const {
    return lineage.nodes->size() < 2 ? kNoRegister : ClassOf(*lineage.nodes->begin());
  }

  // Each lives until the other has begun.
  bool Overlap(const Lineage& a, const Lineage& b) const {
    const InstDAGNode *firstOfA = *a.nodes->begin(), *firstOfB = *b.nodes->begin();
    const InstDAGNode *lastOfA = a.nodes->back(), *lastOfB = b.nodes->back();
    return firstOfB != lastOfA && firstOfA != lastOfB && Reaches(firstOfA, lastOfB) &&
           Reaches(firstOfB, lastOfA);
  }

  void ColorLineages() {
    constexpr uint32_t kMostColors = 1024;
    InterferenceGraph graph(arena_, lineages.size());
    for (uint32_t i = 0; i < lineages.size(); ++i) {
      const RegisterClass group = ClassOfLineage(lineages[i]);
      if (group == kNoRegister) continue;
      const SCOperand* dst = lineages[i].nodes->begin()[0]->dest;
      graph.SetNodeAttr(static_cast<int32_t>(i), group, 1, dst->IsTemp() ? kNone : dst->num);
      for (uint32_t k = i + 1; k < lineages.size(); ++k)
        if (ClassOfLineage(lineages[k]) == group && Overlap(lineages[i], lineages[k]))
          graph.AddEdge(static_cast<int32_t>(i), static_cast<int32_t>(k));
      AddReadersOfOthers(static_cast<int>(i), group, &graph);
    }
    graph.ColorGraph({{kMostColors, kMostColors}});
    for (uint32_t i = 0; i < lineages.size(); ++i) {
      const RegisterClass group = ClassOfLineage(lineages[i]);
      if (group == kNoRegister) continue;
      lineages[i].color = graph.GetRegColor(static_cast<int32_t>(i));
      colorCount_[group] = std::max(colorCount_[group], lineages[i].color + 1);
    }
  }

  // What a lineage's instruction reads besides the value before it lies in another register.
  void AddReadersOfOthers(int lineage, RegisterClass group, InterferenceGraph* graph) {
    const Vector<InstDAGNode*>& nodes = *lineages[lineage].nodes;
    for (uint32_t i = 1; i < nodes.size(); ++i)
      for (const DAGEdgeInfo* edge : nodes[i]->predEdges)
        if (edge->type == DAGEdgeInfo::DAG_EDGE_DATA && ClassOf(edge->from) == group)
          graph->AddEdge(lineage, Of(edge->from).lineage);
  }

  // ---- ranks ----

  void BraidNodes() {
    for (uint32_t i = 0; i < dag_.instCount; ++i) Braid(dag_.nodes[i]);
    RankNodes();
  }

  // Of the edges between lineages, only those count that lead to others than the node's own.
  void Braid(InstDAGNode* node) {
    SequenceNode& own = Of(node);
    Vector<DAGEdgeInfo*> edges(arena_);
    for (DAGEdgeInfo* edge : node->predEdges) {
      if (edge->JoinsLineages()) edges.push_back(edge);
      if (!edge->CarriesValue()) continue;
      own.depth = std::max(own.depth, Of(edge->from).depth + 1);
      own.priority = std::max(own.priority, Of(edge->from).priority);
    }
    if (edges.empty()) return;
    ++own.priority;
    std::sort(edges.begin(), edges.end(), [this](const DAGEdgeInfo* a, const DAGEdgeInfo* b) {
      const int difference = Of(a->from).depth - Of(b->from).depth;
      return difference != 0 ? difference > 0 : a->from->order < b->from->order;
    });
    Meet(node, node);
    for (DAGEdgeInfo* edge : edges) {
      if (HasMet(node, edge->from))
        dag_.RemoveEdge(edge);
      else
        Meet(node, edge->from);
    }
  }

  // Calls `visit` with the lineages to which a node belongs, or that end there, until it returns true.
  template <class Visit>
  bool FindLineage(const InstDAGNode* node, Visit visit) {
    if (visit(lineages[Of(node).lineage])) return true;
    return FindEnding(node, visit);
  }
  template <class Visit>
  bool FindEnding(const InstDAGNode* node, Visit visit) {
    for (int i = Of(node).endingLineages; i != kNone; i = lineages[i].nextEnding)
      if (visit(lineages[i])) return true;
    return false;
  }
  void Meet(const InstDAGNode* node, const InstDAGNode* other) {
    FindLineage(other, [&](Lineage& lineage) {
      lineage.metBy = node;
      return false;
    });
  }
  bool HasMet(const InstDAGNode* node, const InstDAGNode* other) {
    return FindLineage(other, [&](const Lineage& lineage) { return lineage.metBy == node; });
  }

  // Walks from the ends of the block up, deep paths first, so that what belongs together stays together.
  void RankNodes() {
    const auto weight = [this](const InstDAGNode* node) { return Of(node).depth + Of(node).priority; };
    InstOrder path(arena_);
    for (uint32_t i = 0; i < dag_.instCount; ++i) {
      if (!IsLeaf(dag_.nodes[i])) continue;
      path.push_back(dag_.nodes[i]);
      nodes_[i].visited = true;
    }
    VectorSort(path.begin(), path.size(),
               [&](const InstDAGNode* a, const InstDAGNode* b) { return weight(a) > weight(b) ? 1 : -1; });
    while (!path.empty()) {
      InstDAGNode* best[2] = {};  // for data, else for the lineages' sake
      for (const DAGEdgeInfo* edge : path.back()->predEdges) {
        if (Of(edge->from).visited || !Binds(edge)) continue;
        InstDAGNode*& found = best[edge->JoinsLineages()];
        if (!found || weight(edge->from) > weight(found)) found = edge->from;
      }
      if (InstDAGNode* next = best[0] ? best[0] : best[1]) {
        path.push_back(next);
        Of(next).visited = true;
      } else {
        Of(path.back()).rank = byRank_.size();
        byRank_.push_back(path.pop_back());
      }
    }
  }

  // ---- the order ----

  // Of the register that a node writes for the rest of its lineage.
  int ColorOf(const InstDAGNode* node) {
    const Lineage& lineage = lineages[Of(node).lineage];
    return node == lineage.nodes->back() ? kNone : lineage.color;
  }

  bool NeedsRegisterFirst(const InstDAGNode* node) {
    const Lineage& own = lineages[Of(node).lineage];
    return ColorOf(node) != kNone && node == *own.nodes->begin();
  }

  // A lineage has to wait for its register, unless the one that holds it ends right here.
  bool IsBlocked(const InstDAGNode* node) {
    if (!NeedsRegisterFirst(node)) return false;
    const int color = ColorOf(node);
    const RegisterClass group = ClassOf(node);
    return held_[group][color] && !FindEnding(node, [&](const Lineage& ending) {
             return ending.color == color && ClassOfLineage(ending) == group;
           });
  }

  // True when other nodes no longer have to wait.
  bool Place(InstDAGNode* node) {
    bool found = false;
    schedule_->push_back(node);
    for (const DAGEdgeInfo* edge : node->succEdges) {
      if (--edge->to->waitsFor > 0 || !dag_.IsInBody(edge->to)) continue;
      InsertReady(edge->to);
      found = true;
    }
    FindEnding(node, [this](const Lineage& ending) {
      if (ending.color != kNone) held_[ClassOfLineage(ending)][ending.color] = false;
      return false;
    });
    if (const int color = ColorOf(node); color != kNone && ClassOf(node) != kNoRegister)
      held_[ClassOf(node)][color] = true;
    return found;
  }

  void InsertReady(const InstDAGNode* node) {
    const uint32_t rank = Of(node).rank;
    const uint32_t* place = std::lower_bound(ready_.begin(), ready_.end(), rank);
    ready_.InsertAt(static_cast<uint32_t>(place - ready_.begin()), rank);
  }

  void ScheduleLineages() {
    dag_.Reset();
    for (uint32_t i = dag_.BodyBegin(); i < dag_.BodyEnd(); ++i)
      if (dag_.nodes[i]->IsReady()) InsertReady(dag_.nodes[i]);
    for (uint32_t i = 0; i < dag_.BodyBegin(); ++i) Place(dag_.nodes[i]);
    bool progress = false;  // since the walk began
    for (uint32_t i = 0; !ready_.empty();) {
      if (i == ready_.size()) {
        if (!progress) AssignNewColor(byRank_[ready_[0]]);
        i = 0;
      }
      if (i == 0) progress = false;
      InstDAGNode* node = byRank_[ready_[i]];
      if (IsBlocked(node)) {
        ++i;
        continue;
      }
      ready_.RemoveAt(i);
      progress = true;
      if (Place(node)) i = 0;
    }
    for (uint32_t i = dag_.BodyEnd(); i < dag_.instCount; ++i) Place(dag_.nodes[i]);
  }

  void AssignNewColor(const InstDAGNode* node) {
    lineages[Of(node).lineage].color = colorCount_[ClassOf(node)]++;
  }

  BlockDAGInfo& dag_;
  InstOrder* schedule_;
  Arena* arena_;
  SequenceNode* nodes_;
  Vector<Lineage> lineages;
  Vector<InstDAGNode*> raised_;
  Vector<InstDAGNode*> candidates_;
  BitSet** reaches_;  // the nodes behind each
  Vector<InstDAGNode*> byRank_;
  Vector<uint32_t> ready_;   // ranks, in order
  Vector<uint8_t> held_[2];  // registers, by class and colour
  int colorCount_[2] = {};
};

}  // namespace

bool OrderForFewRegisters(BlockDAGInfo& dag, InstOrder* schedule) { return Sequencer(dag, schedule).Run(); }

}  // namespace sc
