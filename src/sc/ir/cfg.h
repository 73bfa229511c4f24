#pragma once
#include "sc/core/hash.h"
#include "sc/core/list.h"
#include "sc/core/tree_links.h"
#include "sc/core/vector.h"
#include "sc/ir/inst.h"

namespace sc {

class CFRegion;
class FuncRegion;
class IfThenElse;
class IfWithBreak;
class JumpTableRegion;
class SCCFG;
class WhileLoop;

// The control-flow graph: blocks, their edges, and the regions that they form.

// See SCInstPhaseData.
struct SCBlockPhaseData {};
struct CFRegionPhaseData {};

// ---- blocks ----

// Instructions that run one after the other: phis first, at most one control-flow instruction last.
//
// Successor 0 of a conditional block is where the then part starts or the block falls through to, successor 1
// the else part or the branch's target. Sequencing edges carry no control flow: along them a wave runs blocks
// one after the other, although each lane takes only one of the paths. The sources of a phi follow the
// predecessors.
class SCBlock : public DListNode {
 public:
  SCBlock(SCCFG* cfg, Arena* arena, uint32_t id)
      : cfg(cfg), id(id), succs(arena), preds(arena), seqSuccs(arena), seqPreds(arena) {}

  // Neighbours in the layout, the order in which code is written.
  SCBlock* Next() const { return static_cast<SCBlock*>(NextNode()); }
  SCBlock* Prev() const { return static_cast<SCBlock*>(PrevNode()); }

  // Takes the block out of the layout, with what it still holds. Its edges have to be gone.
  void RemoveAndDelete();

  // ---- edges; AddEdge and the functions near it change both ends ----

  uint32_t NumSuccs() const { return succs.size(); }
  uint32_t NumPreds() const { return preds.size(); }
  // Null where there is none.
  SCBlock* GetSuccessor(int i) const { return succs[i]; }
  SCBlock* GetPredecessor(int i) const { return preds[i]; }
  // The blocks that the sources of phis come from, in their order: predecessors or, of a function's entry,
  // those that call it.
  const Vector<SCBlock*>& PhiPreds() const;
  // The edge's place, or -1.
  int WhichSuccessor(const SCBlock* block) const { return succs.Find(const_cast<SCBlock*>(block)); }
  int WhichPredecessor(const SCBlock* block) const { return preds.Find(const_cast<SCBlock*>(block)); }
  int WhichSequencingSuccessor(const SCBlock* block) const {
    return seqSuccs.Find(const_cast<SCBlock*>(block));
  }
  // These change one end of an edge only. Where there is none they do nothing.
  void RemoveSuccessor(int i) { succs.RemoveAt(i); }
  void RemovePredecessor(int i) { preds.RemoveAt(i); }
  void ReplaceSuccessor(SCBlock* old, SCBlock* now);
  void ReplacePredecessor(SCBlock* old, SCBlock* now);

  // ---- instructions ----

  void Insert(SCInst* inst);  // at the start
  void Append(SCInst* inst);
  void InsertBefore(SCInst* position, SCInst* inst);
  void InsertAfter(SCInst* position, SCInst* inst);
  // At the end when the block has no control-flow instruction.
  void InsertBeforeCF(SCInst* inst);
  void InsertAfterPhis(SCInst* inst);
  // The instruction still knows its block.
  void Remove(SCInst* inst);

  bool HasInstructions() const { return !insts.IsEmpty(); }
  bool HasOneInst() const { return insts.HasOneNode(); }
  SCInst* GetFirstAfterPhis() const;
  SCInst* GetCFInst() const;
  bool IsFork() const;

  // ---- its part in the region that it lies in, the innermost one ----

  bool IsFuncEntry() const;
  bool IsFuncExit() const;
  bool IsMainEntry() const;
  bool IsMainExit() const;
  bool IsLoopHeader() const;
  bool IsLoopFooter() const;      // goes back to the header
  bool IsPostLoopFooter() const;  // where the loop ends up
  bool IsIfHeader() const;
  bool IsIfFooter() const;
  bool IsElseStart() const;
  SCBlock* GetElseStart() const;  // of an if header
  bool IsBreak() const;
  bool IsContinue() const;
  uint32_t LoopDepth() const;
  FuncRegion* GetOwningFunc() const;
  // Where a new block belongs that follows this one: in the same region, or in the next one out when this
  // block ends its region.
  CFRegion* GetRegionBehind() const;

  // ---- dominators ----

  // By walking up the tree; BlockDominators is faster for many questions.
  bool DominatesSlow(const SCBlock* block) const;
  bool DominateOwningFuncExit() const;

  // ---- marks, see SCCFG::NewVisit ----

  bool IsVisited() const;
  void Visit();
  // Marks the block; false when it was marked before.
  bool VisitOnce() { return !IsVisited() && (Visit(), true); }

  template <class T>
  T* Data() const {
    return static_cast<T*>(phaseData);
  }

  void Dump() const;

  SCCFG* const cfg;
  const uint32_t id;  // no other block of the graph ever has it
  DList<SCInst> insts;
  Vector<SCBlock*> succs;
  Vector<SCBlock*> preds;
  Vector<SCBlock*> seqSuccs;
  Vector<SCBlock*> seqPreds;

  CFRegion* region = nullptr;
  FuncRegion* calledFunc = nullptr;  // the block ends in a call of it
  int32_t location = -1;             // in the source program
  bool nonResidential = false;       // code motion puts nothing here
  bool wholeQuad = false;

  TreeLinks<SCBlock> dom;
  TreeLinks<SCBlock> postDom;

  SCBlockPhaseData* phaseData = nullptr;

 private:
  uint32_t visit_ = 0;
};

// ---- regions ----

// A region is a part of a function that is entered in one block only. Regions nest, and every block knows the
// innermost one that holds it. They exist only when the structure analysis succeeded (SCCFG::structured),
// apart from function regions.
class CFRegion : public DListNode {
 public:
  bool IsFuncRegion() const { return kind_ == Kind::Func; }
  bool IsWhileLoop() const { return kind_ == Kind::Loop; }
  bool IsIfThenElse() const { return kind_ == Kind::IfElse; }
  bool IsIfWithBreak() const { return kind_ == Kind::IfBreak; }
  bool IsJumpTableRegion() const { return kind_ == Kind::JumpTable; }
  bool IsIf() const { return IsIfThenElse() || IsIfWithBreak(); }
  // All exit edges lead through `exit`.
  bool SingleExit() const { return !IsIfWithBreak(); }

  // This region as what it is, or null.
  FuncRegion* AsFuncRegion();
  WhileLoop* AsWhileLoop();
  IfWithBreak* AsIfWithBreak();
  JumpTableRegion* AsJumpTableRegion();

  // True for the region itself, too.
  bool EnclosedIn(const CFRegion* region) const;
  // Of the nearest loop around, 0 outside loops.
  uint32_t LoopDepth() const;
  // That loop, which may be this region, or null.
  WhileLoop* GetLoopAround();
  // Where an if's paths meet again: the exit of an if-then-else, the footer of an if with a break.
  SCBlock* IfEnd() const { return IsIfWithBreak() ? footer : exit; }

  template <class T>
  T* Data() const {
    return static_cast<T*>(phaseData);
  }

  SCBlock* header;
  // Where the region ends: a function's exit, the block after a loop, the block in which an if-then-else or a
  // jump table comes together. An if with a break has none.
  SCBlock* exit;
  // Of a loop, the block that goes back to the header. Of an if with a break, where the lanes go on that stay
  // in the loop.
  SCBlock* footer = nullptr;
  CFRegion* parent = nullptr;  // null for functions
  CFRegionPhaseData* phaseData = nullptr;

 protected:
  enum class Kind : uint8_t { Func, Loop, IfElse, IfBreak, JumpTable };
  CFRegion(Kind kind, SCBlock* header, SCBlock* exit) : header(header), exit(exit), kind_(kind) {}

 private:
  Kind kind_;
};

// One function: the main program, or a subroutine.
class FuncRegion : public CFRegion {
 public:
  FuncRegion(Arena* arena, SCBlock* entry, SCBlock* exit)
      : CFRegion(Kind::Func, entry, exit), callSites(arena) {}

  FuncRegion* Next() const { return static_cast<FuncRegion*>(NextNode()); }
  FuncRegion* Prev() const { return static_cast<FuncRegion*>(PrevNode()); }

  Vector<SCBlock*> callSites;  // the blocks that call it; phis at the entry follow their order
  SubrDescriptor* subr = nullptr;
  int32_t number = -1;
  bool isMain = false;
};

class WhileLoop : public CFRegion {
 public:
  WhileLoop(SCBlock* header, SCBlock* exit, SCBlock* loopFooter, uint32_t depth)
      : CFRegion(Kind::Loop, header, exit), depth(depth) {
    footer = loopFooter;
  }

  uint32_t NumBreaks() const;
  bool HasBreak() const { return NumBreaks() > 0; }
  bool HasContinue() const { return footer->NumPreds() > 1; }

  static constexpr int32_t kUnrollAnyhow = -1;
  static constexpr int32_t kUnrollFully = 0;

  uint32_t depth;                        // 1 for an outermost loop
  int32_t unrollFactor = kUnrollAnyhow;  // that the program asks for; 1 forbids unrolling
  bool simpleExit = false;               // wave control flow found that it has one exit edge
};

class IfThenElse : public CFRegion {
 public:
  IfThenElse(SCBlock* header, SCBlock* join) : CFRegion(Kind::IfElse, header, join) {}
};

// An if whose then part leaves the nearest loop around it.
class IfWithBreak : public CFRegion {
 public:
  IfWithBreak(SCBlock* header, SCBlock* stay) : CFRegion(Kind::IfBreak, header, nullptr) { footer = stay; }
};

class JumpTableRegion : public CFRegion {
 public:
  JumpTableRegion(Arena* arena, SCBlock* header, SCBlock* join)
      : CFRegion(Kind::JumpTable, header, join), targetOffsets(arena) {}

  int32_t GetTargetOffset(uint32_t target) const { return targetOffsets[target]; }

  Vector<int32_t> targetOffsets;  // in the code, by target
};

inline FuncRegion* CFRegion::AsFuncRegion() {
  return IsFuncRegion() ? static_cast<FuncRegion*>(this) : nullptr;
}
inline WhileLoop* CFRegion::AsWhileLoop() { return IsWhileLoop() ? static_cast<WhileLoop*>(this) : nullptr; }
inline IfWithBreak* CFRegion::AsIfWithBreak() {
  return IsIfWithBreak() ? static_cast<IfWithBreak*>(this) : nullptr;
}
inline JumpTableRegion* CFRegion::AsJumpTableRegion() {
  return IsJumpTableRegion() ? static_cast<JumpTableRegion*>(this) : nullptr;
}

// ---- the graph ----

// The program that is being compiled. All its parts lie in CompilerBase::irArena.
class SCCFG {
 public:
  explicit SCCFG(CompilerBase* compiler);

  // Blocks know their place in the layout; edges and region are still to be set.
  SCBlock* CreateBlockAtEnd();
  SCBlock* CreateBlockBefore(SCBlock* block);
  SCBlock* CreateBlockAfter(SCBlock* block);
  uint32_t NumBlockIds() const { return nextBlockId_; }

  SCBlock* GetMainEntry() const;
  SCBlock* GetMainExit() const;

  // Instructions that stay although nobody reads their results: stores, branches and the like.
  bool IsInRootSet(const SCInst* inst) const { return roots_.Find(inst) != nullptr; }
  void AddToRootSet(SCInst* inst) {
    if (!IsInRootSet(inst)) roots_.Insert(inst);
  }
  void RemoveFromRootSet(SCInst* inst) { roots_.Remove(inst); }
  // Puts others in their places, which have the same numbers.
  template <class Replacement>
  void ReplaceRoots(Replacement&& replacement) {
    roots_.ReplaceAll(replacement);
  }

  SubrDescriptor* AppendNewSubrDescriptor();

  // Starts a walk on which no block counts as visited. One walk at a time.
  void NewVisit() { ++visit; }

  // The block that begins at an instruction, split off when it has to be; without an instruction, the block
  // that follows `block` alone. Edges and branch go to the new block. What follows the instruction is moved:
  // to split a block many times, begin at its end.
  SCBlock* SplitBlockBefore(SCBlock* block, SCInst* inst);

  void Dump() const;

  // Walks the roots in the order of their hashes.
  struct ById {
    static constexpr bool kOrderIsStable = true;
    static uint32_t Hash(const SCInst* inst) { return HashInt32(inst->id); }
    static bool Equal(const SCInst* a, const SCInst* b) { return a == b; }
  };
  using RootIterator = InternalHashTableIterator<SCInst*, ById>;
  RootIterator Roots() const { return RootIterator(roots_); }

  CompilerBase* const compiler;
  DList<SCBlock> blocks;          // in layout order
  DList<FuncRegion> functions;    // the main program first
  Vector<SubrDescriptor*> subrs;  // by their ids
  uint32_t visit = 1;
  bool structured = false;  // the regions of the blocks are right
  // Whoever sets one of these keeps it in the root set and takes the former one out.
  SCInst* scratchBase = nullptr;
  SCInst* scratchOffset = nullptr;
  SCInst* flatScratchInit = nullptr;

 private:
  InternalHashTable<SCInst*, ById> roots_;
  uint32_t nextBlockId_ = 0;
};

inline bool SCBlock::IsVisited() const { return visit_ == cfg->visit; }
inline void SCBlock::Visit() { visit_ = cfg->visit; }

// Calls visit(reader, source, def) for each source of each instruction that reads another one's result.
template <class Visit>
void ForEachRead(const SCCFG* cfg, Visit&& visit) {
  for (const SCBlock* block : cfg->blocks)
    for (const SCInst* inst : block->insts)
      for (uint32_t i = 0; i < inst->NumSrcs(); ++i)
        if (const SCInst* def = inst->GetSrcDef(i)) visit(inst, i, def);
}

// ---- edges ----

// Adding an edge that is there and removing one that isn't do nothing. New edges come last.
void AddEdge(SCBlock* from, SCBlock* to);
void RemoveEdge(SCBlock* from, SCBlock* to);
bool HasEdge(const SCBlock* from, const SCBlock* to);
void AddSequencingEdge(SCBlock* from, SCBlock* to);
bool HasSequencingEdge(const SCBlock* from, const SCBlock* to);
// The block's edge to `old` then leads to `now`. It keeps its place at the block, and is the last at `now`.
void MoveEdgeEnd(SCBlock* block, SCBlock* old, SCBlock* now);
// The same for an edge that comes from `old`.
void MoveEdgeStart(SCBlock* block, SCBlock* old, SCBlock* now);
// Notes that a block calls a function, at a position among its call sites or, with -1, as the last.
void AddCallEdge(SCBlock* block, FuncRegion* func, int position);

// A new block on an edge, which keeps its places. It stands right behind `from`, or right before `to`, and
// belongs to the region in which `from` goes on. The dominator trees stay right; labels still name `to`.
SCBlock* CreateBlockOnEdge(SCBlock* from, SCBlock* to, bool afterFrom);
// Makes the block's branch name one block in place of another. Edges stay as they are.
void RetargetBranch(SCBlock* block, const SCBlock* old, SCBlock* now);
// Appends the next block in the layout to this one when nothing tells them apart; false when something does.
// To fuse a chain of blocks, begin with the first.
bool FuseAdjacentBlocks(SCBlock* block);

// ---- lanes and scalar registers ----

// All lanes share a scalar register, but they may leave a loop in different iterations: behind it, what was
// written in the loop is the last iteration's value for everyone. True when lanes that come from one block to
// another still find the scalar value that was written when they were there.
bool ScalarHoldsIn(const SCBlock* written, const SCBlock* read);

// ---- orders and trees ----

// Appends the blocks that can be reached from the entry without going beyond the exit, each behind its
// successors. Returns how many.
uint32_t BuildRegionPostOrder(bool withSequencing, SCBlock* entry, SCBlock* exit, Vector<SCBlock*>* order);
// The same for all functions, the last first: so the main program's entry comes last.
uint32_t BuildPostOrder(bool withSequencing, SCCFG* cfg, Vector<SCBlock*>* order);

void AddDomRelation(SCBlock* parent, SCBlock* child);
void RemoveDomRelation(SCBlock* parent, SCBlock* child);
void AddPostDomRelation(SCBlock* parent, SCBlock* child);
void RemovePostDomRelation(SCBlock* parent, SCBlock* child);

// Where a block's dominance ends: frontiers[id] is null for a block without a frontier. The vectors lie in
// the pass arena.
void BuildDominatorFrontiers(bool withSequencing, SCCFG* cfg, Vector<Vector<SCBlock*>*>* frontiers,
                             bool includeSelf);
// The same without blocks in their own frontiers, and with those that only sequencing edges make a join.
void CalculateDominatorFrontiers(bool withSequencing, SCCFG* cfg, Vector<Vector<SCBlock*>*>* frontiers);

// Where a wave goes on behind a block: to the next one, to its branch's target, or to either. Edges tell
// where lanes go, and lanes that don't take part go along with the others. Null where there is no such path.
struct SCWaveSuccessors {
  explicit SCWaveSuccessors(const SCBlock* block);

  SCBlock* next = nullptr;
  SCBlock* target = nullptr;
};

}  // namespace sc
