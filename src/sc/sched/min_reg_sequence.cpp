#include "sc/sched/min_reg_sequence.h"

#include <algorithm>

#include "sc/core/interference.h"

namespace sc {

// The block's values are drawn up in lineages: chains in which each instruction may write into the register
// that the one before it wrote. Colours tell which lineages can follow each other in one register. Then the
// instructions are taken by ranks that keep lineages together, and none begins one while its register is
// held.

namespace {

enum RegisterClass : int { kVectors, kScalars, kNoRegister };

RegisterClass ClassOf(const SCInstDAGNode* node) {
  const SCOperand* dst = node->dest;
  if (!dst) return kNoRegister;
  return dst->IsVector() ? kVectors : dst->IsScalar() ? kScalars : kNoRegister;
}

// Whether `next` can write its result where `node` has its own.
bool dest_operand_reusable_by(const SCInstDAGNode* node, const SCInstDAGNode* next) {
  const SCOperand* from = node->dest;
  const SCOperand* to = next->dest;
  if (!from || !to || IsMemoryToken(from->kind) || IsMemoryToken(to->kind)) return false;
  if (from->kind == to->kind) return true;
  return from->IsScalar() && to->IsScalar() && (from->kind == SCREG_BOOL || to->kind == SCREG_BOOL);
}

constexpr int kNone = -1;

struct Lineage {
  Vector<SCInstDAGNode*>* nodes;  // the last one may belong to another lineage
  int color;                      // kNone: it needs no register, or found none
  int nextEnding;                 // the next lineage that ends at the same node
  const SCInstDAGNode* metBy;     // see Braid
};

struct SequenceNode {
  int height;  // edges to the end
  int depth;   // edges of data from the start
  int mris_priority;
  int lineage;          // that owns it
  int ending_lineages;  // the first of those that end here and belong to others
  uint32_t rank;
  bool visited;
  bool raised;
};

class Sequencer {
 public:
  Sequencer(SCBlockDAGInfo& dag, SCSchedule* schedule)
      : dag_(dag),
        schedule_(schedule),
        arena_(schedule->arena()),
        nodes_(arena_->NewArray<SequenceNode>(dag.inst_count)),
        lineages(arena_),
        raised_(arena_),
        candidates_(arena_),
        reaches_(arena_->NewArray<BitSet*>(dag.inst_count)),
        byRank_(arena_, dag.inst_count),
        ready_(arena_),
        held_{Vector<uint8_t>(arena_), Vector<uint8_t>(arena_)} {}

  bool Run() {
    mris_compute_instruction_lineages();
    if (!FindReachable()) return false;
    mris_color_instruction_lineages();
    dfs_and_braid_nodes();
    mris_schedule_colored_lineages();
    return true;
  }

 private:
  SequenceNode& Of(const SCInstDAGNode* node) { return nodes_[node->order]; }
  // Ranks follow no others.
  static bool Binds(const DAGEdgeInfo* edge) { return edge->CarriesValue() || edge->JoinsLineages(); }

  bool IsLeaf(const SCInstDAGNode* node) const {
    for (const DAGEdgeInfo* edge : node->succ_edges)
      if (Binds(edge)) return false;
    return true;
  }

  // ---- lineages ----

  void dag_compute_node_height() {
    for (uint32_t i = dag_.inst_count; i-- > 0;) {
      nodes_[i].height = i < dag_.BodyEnd() ? 2 : 1;
      for (const DAGEdgeInfo* edge : dag_.nodes[i]->succ_edges)
        if (edge->IsMeasured()) nodes_[i].height = std::max(nodes_[i].height, 1 + Of(edge->to).height);
    }
  }

  // True when `a` is higher than `b`, or as high and earlier.
  bool compare_by_height_plus(const SCInstDAGNode* a, const SCInstDAGNode* b) {
    return Of(a).height != Of(b).height ? Of(a).height > Of(b).height : a->order < b->order;
  }

  void mris_compute_instruction_lineages() {
    dag_compute_node_height();
    SCSchedule order(arena_, dag_.inst_count);
    for (uint32_t i = 0; i < dag_.inst_count; ++i) {
      nodes_[i].lineage = nodes_[i].ending_lineages = kNone;
      order.push_back(dag_.nodes[i]);
    }
    std::sort(order.begin(), order.end(), [this](auto* a, auto* b) { return compare_by_height_plus(a, b); });
    for (SCInstDAGNode* node : order)
      if (Of(node).lineage == kNone) start_new_lineage(node);
  }

  void start_new_lineage(SCInstDAGNode* head) {
    constexpr int kMostAhead = 8;
    const auto lineage = static_cast<int>(lineages.size());
    auto* chain = arena_->New<Vector<SCInstDAGNode*>>(arena_);
    lineages.push_back({chain, kNone, kNone, nullptr});
    for (SCInstDAGNode* node = head; node;) {
      Of(node).lineage = lineage;
      chain->push_back(node);
      mris_pick_succ_in_lineage(node);
      if (candidates_.empty()) break;
      SCInstDAGNode* next = candidates_[0];
      if (ClassOf(node) != kNoRegister)
        for (SCInstDAGNode* other : candidates_) ReadBefore(other, next);
      const bool isFar = candidates_.size() > 1 && Of(next).height + kMostAhead < Of(node).height;
      if (Of(next).lineage == kNone && !isFar && dest_operand_reusable_by(head, next)) {
        node = next;
        continue;
      }
      chain->push_back(next);
      add_ending_lineage(next, lineage);
      break;
    }
    RaiseHeights();
  }

  void add_ending_lineage(const SCInstDAGNode* node, int lineage) {
    lineages[static_cast<uint32_t>(lineage)].nextEnding = Of(node).ending_lineages;
    Of(node).ending_lineages = lineage;
  }

  // Whoever reads the node's value; the one to read it last comes first.
  void mris_pick_succ_in_lineage(const SCInstDAGNode* node) {
    candidates_.clear();
    for (const DAGEdgeInfo* edge : node->succ_edges) {
      if (!edge->CarriesValue()) continue;
      candidates_.push_back(edge->to);
      SCInstDAGNode*& first = candidates_[0];
      if (compare_by_height_plus(first, edge->to)) std::swap(first, candidates_.back());
    }
  }

  void ReadBefore(SCInstDAGNode* node, SCInstDAGNode* last) {
    if (node == last || !dag_.IsInBody(node) || !dag_.IsInBody(last)) return;
    dag_.dag_add_edge_to(node, last, DAGEdgeInfo::DAG_EDGE_LINEAGE);
    raised_.push_back(last);
  }

  // Behind new edges. In a circle, heights would rise forever; FindReachable discovers it.
  void RaiseHeights() {
    const int highest = static_cast<int>(dag_.inst_count) + 2;
    Vector<SCInstDAGNode*> next(arena_);
    while (!raised_.empty()) {
      next.clear();
      for (const SCInstDAGNode* node : raised_) {
        const int height = Of(node).height + 1;
        Of(node).raised = false;
        if (height > highest) continue;
        for (const DAGEdgeInfo* edge : node->pred_edges) {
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
    Vector<SCInstDAGNode*> order(arena_, dag_.inst_count);
    dag_.reset_all_nodes_scheduled();
    for (uint32_t i = 0; i < dag_.inst_count; ++i)
      if (dag_.nodes[i]->may_be_scheduled()) order.push_back(dag_.nodes[i]);
    for (uint32_t i = 0; i < order.size(); ++i)
      for (const DAGEdgeInfo* edge : order[i]->succ_edges)
        if (--edge->to->waits_for == 0) order.push_back(edge->to);
    if (order.size() != dag_.inst_count) return false;
    for (uint32_t i = order.size(); i-- > 0;) {
      BitSet* reaches = reaches_[order[i]->order] = arena_->New<BitSet>(arena_, dag_.inst_count);
      for (const DAGEdgeInfo* edge : order[i]->succ_edges) {
        reaches->Add(edge->to->order);
        reaches->AddAll(*reaches_[edge->to->order]);
      }
    }
    return true;
  }

  bool reaches_to(const SCInstDAGNode* a, const SCInstDAGNode* b) const {
    const auto part = [this](const SCInstDAGNode* node) {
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
    const SCInstDAGNode *firstOfA = *a.nodes->begin(), *firstOfB = *b.nodes->begin();
    const SCInstDAGNode *lastOfA = a.nodes->back(), *lastOfB = b.nodes->back();
    return firstOfB != lastOfA && firstOfA != lastOfB && reaches_to(firstOfA, lastOfB) &&
           reaches_to(firstOfB, lastOfA);
  }

  void mris_color_instruction_lineages() {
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
    const Vector<SCInstDAGNode*>& nodes = *lineages[static_cast<uint32_t>(lineage)].nodes;
    for (uint32_t i = 1; i < nodes.size(); ++i)
      for (const DAGEdgeInfo* edge : nodes[i]->pred_edges)
        if (edge->type == DAGEdgeInfo::DAG_EDGE_DATA && ClassOf(edge->from) == group)
          graph->AddEdge(lineage, Of(edge->from).lineage);
  }

  // ---- ranks ----

  void dfs_and_braid_nodes() {
    for (uint32_t i = 0; i < dag_.inst_count; ++i) Braid(dag_.nodes[i]);
    RankNodes();
  }

  // Of the edges between lineages, only those count that lead to others than the node's own.
  void Braid(SCInstDAGNode* node) {
    SequenceNode& own = Of(node);
    Vector<DAGEdgeInfo*> edges(arena_);
    for (DAGEdgeInfo* edge : node->pred_edges) {
      if (edge->JoinsLineages()) edges.push_back(edge);
      if (!edge->CarriesValue()) continue;
      own.depth = std::max(own.depth, Of(edge->from).depth + 1);
      own.mris_priority = std::max(own.mris_priority, Of(edge->from).mris_priority);
    }
    if (edges.empty()) return;
    ++own.mris_priority;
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
  bool FindLineage(const SCInstDAGNode* node, Visit visit) {
    if (visit(lineages[static_cast<uint32_t>(Of(node).lineage)])) return true;
    return FindEnding(node, visit);
  }
  template <class Visit>
  bool FindEnding(const SCInstDAGNode* node, Visit visit) {
    for (int i = Of(node).ending_lineages; i != kNone; i = lineages[static_cast<uint32_t>(i)].nextEnding)
      if (visit(lineages[static_cast<uint32_t>(i)])) return true;
    return false;
  }
  void Meet(const SCInstDAGNode* node, const SCInstDAGNode* other) {
    FindLineage(other, [&](Lineage& lineage) {
      lineage.metBy = node;
      return false;
    });
  }
  bool HasMet(const SCInstDAGNode* node, const SCInstDAGNode* other) {
    return FindLineage(other, [&](const Lineage& lineage) { return lineage.metBy == node; });
  }

  // Walks from the ends of the block up, deep ways first, so that what belongs together stays together.
  void RankNodes() {
    const auto weight = [this](const SCInstDAGNode* node) { return Of(node).depth + Of(node).mris_priority; };
    SCSchedule path(arena_);
    for (uint32_t i = 0; i < dag_.inst_count; ++i) {
      if (!IsLeaf(dag_.nodes[i])) continue;
      path.push_back(dag_.nodes[i]);
      nodes_[i].visited = true;
    }
    VectorSort(path.begin(), path.size(), [&](const SCInstDAGNode* a, const SCInstDAGNode* b) {
      return weight(a) > weight(b) ? 1 : -1;
    });
    while (!path.empty()) {
      SCInstDAGNode* best[2] = {};  // for data, else for the lineages' sake
      for (const DAGEdgeInfo* edge : path.back()->pred_edges) {
        if (Of(edge->from).visited || !Binds(edge)) continue;
        SCInstDAGNode*& found = best[edge->JoinsLineages()];
        if (!found || weight(edge->from) > weight(found)) found = edge->from;
      }
      if (SCInstDAGNode* next = best[0] ? best[0] : best[1]) {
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
  int ColorOf(const SCInstDAGNode* node) {
    const Lineage& lineage = lineages[static_cast<uint32_t>(Of(node).lineage)];
    return node == lineage.nodes->back() ? kNone : lineage.color;
  }

  bool is_first_needs_gpr(const SCInstDAGNode* node) {
    const Lineage& own = lineages[static_cast<uint32_t>(Of(node).lineage)];
    return ColorOf(node) != kNone && node == *own.nodes->begin();
  }

  // A lineage has to wait for its register, unless the one that holds it ends right here.
  bool IsBlocked(const SCInstDAGNode* node) {
    if (!is_first_needs_gpr(node)) return false;
    const int color = ColorOf(node);
    const RegisterClass group = ClassOf(node);
    return held_[group][static_cast<uint32_t>(color)] && !FindEnding(node, [&](const Lineage& ending) {
             return ending.color == color && ClassOfLineage(ending) == group;
           });
  }

  // True when other nodes no longer have to wait.
  bool Place(SCInstDAGNode* node) {
    bool found = false;
    schedule_->push_back(node);
    for (const DAGEdgeInfo* edge : node->succ_edges) {
      if (--edge->to->waits_for > 0 || !dag_.IsInBody(edge->to)) continue;
      insert_in_sorted_ready_list(edge->to);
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

  void insert_in_sorted_ready_list(const SCInstDAGNode* node) {
    const uint32_t rank = Of(node).rank;
    const uint32_t* place = std::lower_bound(ready_.begin(), ready_.end(), rank);
    ready_.InsertAt(static_cast<uint32_t>(place - ready_.begin()), rank);
  }

  void mris_schedule_colored_lineages() {
    dag_.reset_all_nodes_scheduled();
    for (uint32_t i = dag_.BodyBegin(); i < dag_.BodyEnd(); ++i)
      if (dag_.nodes[i]->may_be_scheduled()) insert_in_sorted_ready_list(dag_.nodes[i]);
    for (uint32_t i = 0; i < dag_.BodyBegin(); ++i) Place(dag_.nodes[i]);
    bool progress = false;  // since the walk began
    for (uint32_t i = 0; !ready_.empty();) {
      if (i == ready_.size()) {
        if (!progress) assign_new_color_to_lineage(byRank_[ready_[0]]);
        i = 0;
      }
      if (i == 0) progress = false;
      SCInstDAGNode* node = byRank_[ready_[i]];
      if (IsBlocked(node)) {
        ++i;
        continue;
      }
      ready_.RemoveAt(i);
      progress = true;
      if (Place(node)) i = 0;
    }
    for (uint32_t i = dag_.BodyEnd(); i < dag_.inst_count; ++i) Place(dag_.nodes[i]);
  }

  void assign_new_color_to_lineage(const SCInstDAGNode* node) {
    lineages[static_cast<uint32_t>(Of(node).lineage)].color = colorCount_[ClassOf(node)]++;
  }

  SCBlockDAGInfo& dag_;
  SCSchedule* schedule_;
  Arena* arena_;
  SequenceNode* nodes_;
  Vector<Lineage> lineages;
  Vector<SCInstDAGNode*> raised_;
  Vector<SCInstDAGNode*> candidates_;
  BitSet** reaches_;  // the nodes behind each
  Vector<SCInstDAGNode*> byRank_;
  Vector<uint32_t> ready_;   // ranks, in order
  Vector<uint8_t> held_[2];  // registers, by class and colour
  int colorCount_[2] = {};
};

}  // namespace

bool mris_minimal_register_instruction_sequence(SCBlockDAGInfo& dag, SCSchedule* schedule) {
  return Sequencer(dag, schedule).Run();
}

}  // namespace sc
