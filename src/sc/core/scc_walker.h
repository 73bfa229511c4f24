#pragma once
#include "sc/core/compiler.h"
#include "sc/core/vector.h"

namespace sc {

// Finds the strongly connected components of a graph of blocks or of instructions, by Gabow's path-based
// search. The derived class tells which edges there are and where to begin. It gets each component as soon as
// that is whole, and so after all those that it leads to. Everything lies in the pass arena.
template <class Node>
class SccWalker {
 public:
  void Run() {
    Init();
    SearchAll();
  }

 protected:
  explicit SccWalker(CompilerBase* compiler)
      : compiler_(compiler),
        members_(&compiler->passArena),
        marks_(&compiler->passArena),
        path_(&compiler->passArena),
        open_(&compiler->passArena),
        boundaries_(&compiler->passArena) {}
  ~SccWalker() = default;

  virtual void Init() {}
  // Calls Search for each node from which a search is to begin.
  virtual void SearchAll() = 0;
  // A node's edges are numbered from 0 on. The last one is searched first.
  virtual uint32_t NumEdges(const Node* node) const = 0;
  virtual bool FollowsEdge(const Node*, uint32_t /*edge*/) const { return true; }
  virtual Node* TargetOf(const Node* node, uint32_t edge) const = 0;
  // Takes the component in `members_`. It may make new nodes, but not begin another search.
  virtual void ProcessComponent() = 0;

  // Delivers the components that a node leads to, and its own. Does nothing for a node that was visited.
  void Search(Node* root) {
    if (IsVisited(root)) return;
    Enter(root);
    while (!path_.empty()) {
      Step& step = path_.back();
      if (step.edgesLeft == 0)
        Leave(path_.pop_back().node);
      else
        Follow(step.node, --step.edgesLeft);
    }
  }

  bool IsVisited(const Node* node) const { return MarkOf(node).place != 0; }
  // Components are numbered from 1 on as they are delivered; 0 for a node that is in none yet.
  uint32_t ComponentOf(const Node* node) const { return MarkOf(node).component; }

  CompilerBase* const compiler_;
  // The node that was visited last comes first; the last one is that through which the search came in.
  Vector<Node*> members_;

 private:
  struct Mark {
    uint32_t place;  // among the open nodes, from 1 on; 0: not visited
    uint32_t component;
  };
  struct Step {
    Node* node;
    uint32_t edgesLeft;
  };

  static uint32_t IndexOf(const Node* node) { return static_cast<uint32_t>(node->id); }
  Mark MarkOf(const Node* node) const { return marks_[IndexOf(node)]; }

  void Enter(Node* node) {
    open_.push_back(node);
    marks_[IndexOf(node)].place = open_.size();
    boundaries_.push_back(open_.size());
    path_.push_back({node, NumEdges(node)});
  }

  // An edge to an open node closes a cycle: all that lies on it is one component.
  void Follow(const Node* node, uint32_t edge) {
    if (!FollowsEdge(node, edge)) return;
    Node* target = TargetOf(node, edge);
    const Mark mark = MarkOf(target);
    if (mark.place == 0) return Enter(target);
    while (mark.component == 0 && boundaries_.back() > mark.place) boundaries_.pop_back();
  }

  void Leave(const Node* node) {
    const uint32_t place = MarkOf(node).place;
    if (boundaries_.back() != place) return;
    boundaries_.pop_back();
    ++components_;
    members_.clear();
    while (open_.size() >= place) {
      members_.push_back(open_.pop_back());
      marks_[IndexOf(members_.back())].component = components_;
    }
    ProcessComponent();
  }

  Vector<Mark> marks_;           // by the nodes' numbers
  Vector<Step> path_;            // from the root to where the search stands
  Vector<Node*> open_;           // visited, but in no component yet
  Vector<uint32_t> boundaries_;  // the places at which components may begin
  uint32_t components_ = 0;
};

}  // namespace sc
