#include "sc/sched/min_reg_sequence.h"

#include <algorithm>

#include "sc/regalloc/interference.h"

// The block's values are drawn up in lineages: chains in which each instruction may write into the register
// that the one before it wrote. Colours tell which lineages can follow each other in one register. Then the
// instructions are taken by ranks that keep lineages together, and none begins one while its register is
// held.

namespace {

enum RegisterClass : int { kVectors, kScalars, kNoRegister };

RegisterClass ClassOf(const DAGNode* node) {
  const SCOperand* dst = node->inst->Dst();
  if (!dst) return kNoRegister;
  return dst->IsVector() ? kVectors : dst->IsScalar() ? kScalars : kNoRegister;
}

// Whether `next` can write its result where `node` has its own.
bool CanTakeOver(const DAGNode* node, const DAGNode* next) {
  const SCOperand* from = node->inst->Dst();
  const SCOperand* to = next->inst->Dst();
  if (!from || !to || IsMemoryToken(from->kind) || IsMemoryToken(to->kind)) return false;
  if (from->kind == to->kind) return true;
  return from->IsScalar() && to->IsScalar() && (from->kind == SCREG_BOOL || to->kind == SCREG_BOOL);
}

constexpr int kNone = -1;

struct Lineage {
  Vector<DAGNode*>* nodes;  // the last one may belong to another lineage
  int color;                // kNone: it needs no register, or found none
  int nextEnding;           // the next lineage that ends at the same node
  const DAGNode* metBy;     // see Braid
};

struct SequenceNode {
  int height;  // edges to the end
  int depth;   // edges of data from the start
  int priority;
  int lineage;      // that owns it
  int firstEnding;  // of the lineages that end here and belong to others
  uint32_t rank;
  bool visited;
  bool raised;
};

class Sequencer {
 public:
  Sequencer(SCBlockDAG& dag, SCSchedule* schedule)
      : dag_(dag),
        schedule_(schedule),
        arena_(schedule->arena()),
        nodes_(arena_->NewArray<SequenceNode>(dag.size())),
        lineages_(arena_),
        raised_(arena_),
        candidates_(arena_),
        reaches_(arena_->NewArray<BitSet*>(dag.size())),
        byRank_(arena_, dag.size()),
        ready_(arena_),
        held_{Vector<uint8_t>(arena_), Vector<uint8_t>(arena_)} {}

  bool Run() {
    FormLineages();
    if (!FindReachable()) return false;
    ColorLineages();
    for (uint32_t i = 0; i < dag_.size(); ++i) Braid(&dag_[i]);
    RankNodes();
    PlaceNodes();
    return true;
  }

 private:
  SequenceNode& Of(const DAGNode* node) { return nodes_[node->order]; }
  static bool CarriesValue(const DAGEdge* edge) {
    return edge->type == DAG_EDGE_DATA || edge->type == DAG_EDGE_OUTPUT;
  }

  // ---- lineages ----

  void FormLineages() {
    Vector<DAGNode*> order(arena_, dag_.size());
    for (uint32_t i = dag_.size(); i-- > 0;) {
      nodes_[i].height = i < dag_.BodyEnd() ? 2 : 1;
      nodes_[i].lineage = nodes_[i].firstEnding = kNone;
      for (const DAGEdge* edge = dag_[i].succs; edge; edge = edge->nextSucc)
        if (edge->type != DAG_EDGE_EXEC)
          nodes_[i].height = std::max(nodes_[i].height, 1 + Of(edge->to).height);
      order.push_back(&dag_[i]);
    }
    std::sort(order.begin(), order.end(), [this](const DAGNode* a, const DAGNode* b) {
      return Of(a).height != Of(b).height ? Of(a).height > Of(b).height : a->order < b->order;
    });
    for (DAGNode* node : order)
      if (Of(node).lineage == kNone) FormLineage(node);
  }

  void FormLineage(DAGNode* head) {
    constexpr int kMostAhead = 8;
    const auto lineage = static_cast<int>(lineages_.size());
    auto* chain = arena_->New<Vector<DAGNode*>>(arena_);
    lineages_.push_back({chain, kNone, kNone, nullptr});
    for (DAGNode* node = head; node;) {
      Of(node).lineage = lineage;
      chain->push_back(node);
      FindCandidates(node);
      if (candidates_.empty()) break;
      DAGNode* next = candidates_[0];
      if (ClassOf(node) != kNoRegister)
        for (DAGNode* other : candidates_) ReadBefore(other, next);
      const bool isFar = candidates_.size() > 1 && Of(next).height + kMostAhead < Of(node).height;
      if (Of(next).lineage == kNone && !isFar && CanTakeOver(head, next)) {
        node = next;
        continue;
      }
      chain->push_back(next);
      lineages_.back().nextEnding = Of(next).firstEnding;
      Of(next).firstEnding = lineage;
      break;
    }
    RaiseHeights();
  }

  // Whoever reads the node's value; the one to read it last comes first.
  void FindCandidates(const DAGNode* node) {
    candidates_.clear();
    for (const DAGEdge* edge = node->succs; edge; edge = edge->nextSucc) {
      if (!CarriesValue(edge)) continue;
      candidates_.push_back(edge->to);
      DAGNode*& first = candidates_[0];
      const int difference = Of(edge->to).height - Of(first).height;
      if (difference < 0 || (difference == 0 && edge->to->order > first->order))
        std::swap(first, candidates_.back());
    }
  }

  void ReadBefore(DAGNode* node, DAGNode* last) {
    if (node == last || !dag_.IsInBody(node) || !dag_.IsInBody(last)) return;
    dag_.AddEdge(node, last, DAG_EDGE_LINEAGE);
    raised_.push_back(last);
  }

  // Behind new edges. In a circle, heights would rise forever; FindReachable discovers it.
  void RaiseHeights() {
    const int highest = static_cast<int>(dag_.size()) + 2;
    Vector<DAGNode*> next(arena_);
    while (!raised_.empty()) {
      next.clear();
      for (const DAGNode* node : raised_) {
        const int height = Of(node).height + 1;
        Of(node).raised = false;
        for (const DAGEdge* edge = node->preds; edge && height <= highest; edge = edge->nextPred) {
          SequenceNode& from = Of(edge->from);
          if (edge->type == DAG_EDGE_EXEC || from.height >= height) continue;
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
    Vector<DAGNode*> order(arena_, dag_.size());
    dag_.ForgetPlaces();
    for (uint32_t i = 0; i < dag_.size(); ++i)
      if (dag_[i].waitsFor == 0) order.push_back(&dag_[i]);
    for (uint32_t i = 0; i < order.size(); ++i)
      for (const DAGEdge* edge = order[i]->succs; edge; edge = edge->nextSucc)
        if (--edge->to->waitsFor == 0) order.push_back(edge->to);
    if (order.size() != dag_.size()) return false;
    for (uint32_t i = order.size(); i-- > 0;) {
      BitSet* reaches = reaches_[order[i]->order] = arena_->New<BitSet>(arena_, dag_.size());
      for (const DAGEdge* edge = order[i]->succs; edge; edge = edge->nextSucc) {
        reaches->Add(edge->to->order);
        reaches->AddAll(*reaches_[edge->to->order]);
      }
    }
    return true;
  }

  bool Reaches(const DAGNode* a, const DAGNode* b) const {
    const auto part = [this](const DAGNode* node) {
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
    const DAGNode *firstOfA = *a.nodes->begin(), *firstOfB = *b.nodes->begin();
    const DAGNode *lastOfA = a.nodes->back(), *lastOfB = b.nodes->back();
    return firstOfB != lastOfA && firstOfA != lastOfB && Reaches(firstOfA, lastOfB) &&
           Reaches(firstOfB, lastOfA);
  }

  void ColorLineages() {
    constexpr uint32_t kMostColors = 1024;
    SCInterference graph(arena_, lineages_.size());
    for (uint32_t i = 0; i < lineages_.size(); ++i) {
      const RegisterClass group = ClassOfLineage(lineages_[i]);
      if (group == kNoRegister) continue;
      const SCOperand* dst = lineages_[i].nodes->begin()[0]->inst->Dst();
      graph.SetNodeAttr(static_cast<int32_t>(i), group, 1, dst->IsTemp() ? kNone : dst->num);
      for (uint32_t k = i + 1; k < lineages_.size(); ++k)
        if (ClassOfLineage(lineages_[k]) == group && Overlap(lineages_[i], lineages_[k]))
          graph.AddEdge(static_cast<int32_t>(i), static_cast<int32_t>(k));
      AddReadersOfOthers(static_cast<int>(i), group, &graph);
    }
    graph.ColorGraph({{kMostColors, kMostColors}});
    for (uint32_t i = 0; i < lineages_.size(); ++i) {
      const RegisterClass group = ClassOfLineage(lineages_[i]);
      if (group == kNoRegister) continue;
      lineages_[i].color = graph.GetRegColor(static_cast<int32_t>(i));
      colorCount_[group] = std::max(colorCount_[group], lineages_[i].color + 1);
    }
  }

  // What a lineage's instruction reads besides the value before it lies in another register.
  void AddReadersOfOthers(int lineage, RegisterClass group, SCInterference* graph) {
    const Vector<DAGNode*>& nodes = *lineages_[static_cast<uint32_t>(lineage)].nodes;
    for (uint32_t i = 1; i < nodes.size(); ++i)
      for (const DAGEdge* edge = nodes[i]->preds; edge; edge = edge->nextPred)
        if (edge->type == DAG_EDGE_DATA && ClassOf(edge->from) == group)
          graph->AddEdge(lineage, Of(edge->from).lineage);
  }

  // ---- ranks ----

  // Of the edges between lineages, only those count that lead to others than the node's own.
  void Braid(DAGNode* node) {
    SequenceNode& own = Of(node);
    Vector<DAGEdge*> edges(arena_);
    for (DAGEdge* edge = node->preds; edge; edge = edge->nextPred) {
      if (edge->type == DAG_EDGE_LINEAGE) edges.push_back(edge);
      if (!CarriesValue(edge)) continue;
      own.depth = std::max(own.depth, Of(edge->from).depth + 1);
      own.priority = std::max(own.priority, Of(edge->from).priority);
    }
    if (edges.empty()) return;
    ++own.priority;
    std::sort(edges.begin(), edges.end(), [this](const DAGEdge* a, const DAGEdge* b) {
      const int difference = Of(a->from).depth - Of(b->from).depth;
      return difference != 0 ? difference > 0 : a->from->order < b->from->order;
    });
    Meet(node, node);
    for (DAGEdge* edge : edges) {
      if (HasMet(node, edge->from))
        dag_.RemoveEdge(edge);
      else
        Meet(node, edge->from);
    }
  }

  // Calls `visit` with the lineages to which a node belongs, or that end there, until it returns true.
  template <class Visit>
  bool FindLineage(const DAGNode* node, Visit visit) {
    if (visit(lineages_[static_cast<uint32_t>(Of(node).lineage)])) return true;
    return FindEnding(node, visit);
  }
  template <class Visit>
  bool FindEnding(const DAGNode* node, Visit visit) {
    for (int i = Of(node).firstEnding; i != kNone; i = lineages_[static_cast<uint32_t>(i)].nextEnding)
      if (visit(lineages_[static_cast<uint32_t>(i)])) return true;
    return false;
  }
  void Meet(const DAGNode* node, const DAGNode* other) {
    FindLineage(other, [&](Lineage& lineage) {
      lineage.metBy = node;
      return false;
    });
  }
  bool HasMet(const DAGNode* node, const DAGNode* other) {
    return FindLineage(other, [&](const Lineage& lineage) { return lineage.metBy == node; });
  }

  // Walks from the ends of the block up, deep ways first, so that what belongs together stays together.
  void RankNodes() {
    const auto weight = [this](const DAGNode* node) { return Of(node).depth + Of(node).priority; };
    SCSchedule path(arena_);
    for (uint32_t i = 0; i < dag_.size(); ++i) {
      const DAGEdge* edge = dag_[i].succs;
      while (edge && !CarriesValue(edge) && edge->type != DAG_EDGE_LINEAGE) edge = edge->nextSucc;
      if (edge) continue;
      path.push_back(&dag_[i]);
      nodes_[i].visited = true;
    }
    VectorSort(path.begin(), path.size(),
               [&](const DAGNode* a, const DAGNode* b) { return weight(a) > weight(b) ? 1 : -1; });
    while (!path.empty()) {
      DAGNode* best[2] = {};  // for data, else for the lineages' sake
      for (const DAGEdge* edge = path.back()->preds; edge; edge = edge->nextPred) {
        if (Of(edge->from).visited || (!CarriesValue(edge) && edge->type != DAG_EDGE_LINEAGE)) continue;
        DAGNode*& found = best[edge->type == DAG_EDGE_LINEAGE];
        if (!found || weight(edge->from) > weight(found)) found = edge->from;
      }
      if (DAGNode* next = best[0] ? best[0] : best[1]) {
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
  int ColorOf(const DAGNode* node) {
    const Lineage& lineage = lineages_[static_cast<uint32_t>(Of(node).lineage)];
    return node == lineage.nodes->back() ? kNone : lineage.color;
  }

  // A lineage has to wait for its register, unless the one that holds it ends right here.
  bool IsBlocked(const DAGNode* node) {
    const int color = ColorOf(node);
    const Lineage& own = lineages_[static_cast<uint32_t>(Of(node).lineage)];
    if (color == kNone || node != *own.nodes->begin()) return false;
    const RegisterClass group = ClassOf(node);
    return held_[group][static_cast<uint32_t>(color)] && !FindEnding(node, [&](const Lineage& ending) {
             return ending.color == color && ClassOfLineage(ending) == group;
           });
  }

  // True when other nodes no longer have to wait.
  bool Place(DAGNode* node) {
    bool found = false;
    schedule_->push_back(node);
    for (const DAGEdge* edge = node->succs; edge; edge = edge->nextSucc) {
      if (--edge->to->waitsFor > 0 || !dag_.IsInBody(edge->to)) continue;
      AddReady(edge->to);
      found = true;
    }
    FindEnding(node, [this](const Lineage& ending) {
      if (ending.color != kNone) held_[ClassOfLineage(ending)][static_cast<uint32_t>(ending.color)] = false;
      return false;
    });
    if (const int color = ColorOf(node); color != kNone && ClassOf(node) != kNoRegister)
      held_[ClassOf(node)][static_cast<uint32_t>(color)] = true;
    return found;
  }

  void AddReady(const DAGNode* node) {
    const uint32_t rank = Of(node).rank;
    const uint32_t* place = std::lower_bound(ready_.begin(), ready_.end(), rank);
    ready_.InsertAt(static_cast<uint32_t>(place - ready_.begin()), rank);
  }

  void PlaceNodes() {
    dag_.ForgetPlaces();
    for (uint32_t i = dag_.BodyBegin(); i < dag_.BodyEnd(); ++i)
      if (dag_[i].waitsFor == 0) AddReady(&dag_[i]);
    for (uint32_t i = 0; i < dag_.BodyBegin(); ++i) Place(&dag_[i]);
    bool progress = false;  // since the walk began
    for (uint32_t i = 0; !ready_.empty();) {
      if (i == ready_.size()) {
        if (!progress) GiveNewColor(byRank_[ready_[0]]);
        i = 0;
      }
      if (i == 0) progress = false;
      DAGNode* node = byRank_[ready_[i]];
      if (IsBlocked(node)) {
        ++i;
        continue;
      }
      ready_.RemoveAt(i);
      progress = true;
      if (Place(node)) i = 0;
    }
    for (uint32_t i = dag_.BodyEnd(); i < dag_.size(); ++i) Place(&dag_[i]);
  }

  void GiveNewColor(const DAGNode* node) {
    lineages_[static_cast<uint32_t>(Of(node).lineage)].color = colorCount_[ClassOf(node)]++;
  }

  SCBlockDAG& dag_;
  SCSchedule* schedule_;
  Arena* arena_;
  SequenceNode* nodes_;
  Vector<Lineage> lineages_;
  Vector<DAGNode*> raised_;
  Vector<DAGNode*> candidates_;
  BitSet** reaches_;  // the nodes behind each
  Vector<DAGNode*> byRank_;
  Vector<uint32_t> ready_;   // ranks, in order
  Vector<uint8_t> held_[2];  // registers, by class and colour
  int colorCount_[2] = {};
};

}  // namespace

bool SequenceForFewRegisters(SCBlockDAG& dag, SCSchedule* schedule) { return Sequencer(dag, schedule).Run(); }
