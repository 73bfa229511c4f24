#pragma once
#include "sc/analysis/dominators.h"
#include "sc/brig/passes.h"
#include "sc/ir/cfg.h"

namespace sc {

// A loop while the analysis runs. Each function has one more, its root, which holds the blocks outside loops.
struct LoopInfo {
  LoopInfo(Arena* arena, SCBlock* header) : header(header), blocks(arena) {}

  bool IsRoot() const { return !parent; }
  void InsertChildLoop(LoopInfo* child);

  SCBlock* header;
  SCBlock* end = nullptr;   // whose edge leads back to the header; of a root, the function's exit
  SCBlock* exit = nullptr;  // through which all lanes leave
  Vector<SCBlock*> blocks;  // without those of the loops inside
  LoopInfo* parent = nullptr;
  LoopInfo* firstChild = nullptr;
  LoopInfo* lastChild = nullptr;
  LoopInfo* next = nullptr;
  uint32_t depth = 0;
  int32_t unrollFactor = 0;   // that the program asks for, if any
  int32_t selector = -1;      // the register that tells how lanes left, when there are several exit edges
  LoopInfo* outer = nullptr;  // a loop around this one, to find the outermost one soon
};

// The sides of the if in question from which a block can be reached.
enum BlockPathColor : uint8_t { PATH_NONE = 0, PATH_0 = 1, PATH_1 = 2, PATH_BOTH = 3 };

// What the analysis notes about a block.
struct StructAnalData : SCBlockPhaseData {
  uint32_t postOrder = 0;
  const SCBlock* next = nullptr;  // as EarlierFlow has it
  LoopInfo* loop = nullptr;       // the innermost one
  // Or a call that comes to one. Of a function's entry: whether the function has any.
  bool hasBarrier = false;
  // The last loop, by its header, in which a barrier was found to lead here.
  const SCBlock* behindBarrierIn = nullptr;
  uint32_t region = 0;  // in whose order the number below counts
  uint32_t number = 0;
  uint32_t coloredFor = 0;  // for which if the color counts
  BlockPathColor color = PATH_NONE;
  uint32_t part = 0;          // when both sides lead here, see LineUp
  uint32_t startsPartOf = 0;  // an if that is cut here
  uint32_t meeting = 0;       // the number of the block in which all paths from here come together
  uint32_t ifs = 0;           // how many lie around it, within the if that may be cut
};

// A structurizer. It brings a graph into a shape that has regions: loops with one entry edge and one exit
// edge, and ifs whose sides have nothing in common. Lanes that leave a loop by several edges note which one
// they took. Where both sides of an if lead to the same blocks, all its lanes meet before these, and note
// where they are going; only a few instructions are copied instead.
//
// Lanes that wait cost scalar registers in each if and loop around. Where ifs nest too deep for that, what
// lies deepest is taken out of those around it. Loops that do are left without regions, too.
class StructureAnalyzer {
 public:
  // Lane masks that may be kept at a time. A chip has 51 pairs of scalar registers.
  static constexpr uint32_t kMostMasks = 50;
  static constexpr uint32_t kMasksOfLoop = 2;

  explicit StructureAnalyzer(SCCFG* cfg);

  // When the answer is false, the graph has no regions and is otherwise what it was.
  bool Run(EarlierFlow* earlier);

 private:
  struct Section {
    SCBlock* entry;
    SCBlock* end;
    uint32_t depth;  // how many ifs lie around it, in its loop
  };

  // A block's edges before the analysis, and where its fork leads.
  struct Original {
    explicit Original(Arena* arena) : succs(arena), preds(arena) {}
    Vector<SCBlock*> succs;
    Vector<SCBlock*> preds;
    SCBlock* target = nullptr;
  };

  // ---- structure_analysis.cpp ----
  bool Analyze();
  bool AnalyzeAgain();
  void Remember();
  void Restore();
  void Describe(EarlierFlow* earlier) const;
  bool BranchesOnlyByForks() const;
  bool HasInfiniteLoop() const;

  static StructAnalData* DataOf(const SCBlock* block) { return block->Data<StructAnalData>(); }
  static LoopInfo* LoopOf(const SCBlock* block) { return DataOf(block)->loop; }
  // Which successor leaves the loop, or -1.
  static int GetBreakSuccessor(const SCBlock* block);
  // The loop's exit for a loop's header, else the block itself.
  static SCBlock* SkipLoop(SCBlock* block);

  SCBlock* NewBlock(LoopInfo* loop, const SCBlock* like);
  SCBlock* NewBlockOnEdge(SCBlock* from, SCBlock* to, LoopInfo* loop);
  static void RetargetLabel(SCBlock* block, const SCBlock* old, SCBlock* now);
  static void MoveEdge(SCBlock* from, SCBlock* old, SCBlock* now);
  // Puts a block in front of another one, to which those of `preds` lead from now on.
  SCBlock* Gather(const Vector<SCBlock*>& preds, SCBlock* to, LoopInfo* loop);
  static void InsertBlock(LoopInfo* loop, SCBlock* block);
  SCOperand* Select(int32_t selector, SCBlock* block, uint32_t number, int32_t location);
  void Branch(SCBlock* block, SCOperand* selected, SCCmpCond cond, uint32_t number, SCBlock* target,
              int32_t location);

  void LayOut();
  bool BuildRegionTree();
  static uint32_t CountMasks(const CFRegion* region);
  bool EdgesLeadForward() const;
  void ReplaceIFs();
  void AddDummyLoopEdges();
  void LeaveUnstructured();

  // ---- structure_loops.cpp ----
  void FindBarriers();
  bool BuildLoopTree(const BlockDominators& dominators);
  static LoopInfo* LoopAncestor(const SCBlock* block);
  LoopInfo* MakeLoop(SCBlock* header, const Vector<SCBlock*>& ends);
  void MoveEndsBehindBarriers(SCBlock* header, Vector<SCBlock*>* ends, Vector<SCBlock*>* behind);
  void NormalizeHeader(LoopInfo* loop);
  bool NormalizeExits(LoopInfo* loop);
  void GatherExits(LoopInfo* loop, SCBlock* primary, const Vector<SCBlock*>& branches);
  void NormalizeEnd(LoopInfo* loop);
  bool NormalizeLoops();
  void BuildWhileLoopRegion(LoopInfo* loop);

  // ---- structure_ifs.cpp ----
  struct Sides {
    uint32_t join;  // its number
    bool hasBreak;
  };
  bool BuildPostOrderInRegion(const Section& section, Vector<SCBlock*>* order) const;
  bool BuildReversePostOrderInRegion(const Section& section);
  int PlaceInRegion(const SCBlock* block) const;
  bool NormalizeIFs(LoopInfo* root);
  bool NormalizeIFInRegion(const Section& section);
  void CreateIfWithBreakRegion(SCBlock* block);
  int RestructureIf(SCBlock* block, uint32_t depth);
  bool ColorSides(SCBlock* block, Sides* sides, Vector<SCBlock*>* shared);
  SCBlock* GetLastOfSide(SCBlock* join, uint32_t side);
  bool NormalizeIfEnd(SCBlock** join, SCBlock** last0, SCBlock** last1);
  void SetBlockPathColor(SCBlock* block, BlockPathColor color);
  void AddBlockPathColor(SCBlock* block, BlockPathColor color);
  BlockPathColor GetBlockPathColor(const SCBlock* block) const;
  // From which part of an if a block leads on: 0 and 1 are its sides, the others are explained at LineUp.
  uint32_t GetPart(const SCBlock* pred) const;
  void LineUp(LoopInfo* loop, const Vector<SCBlock*>& shared, SCBlock* join);
  void FindMeetings(uint32_t first, uint32_t join);
  bool MarkCuts(uint32_t first, uint32_t join);
  SCBlock* FindStart(SCBlock* block) const;
  bool CutDeepIfs(const SCBlock* block, uint32_t join, Vector<SCBlock*>* shared);
  static bool AreWorthCopying(const Vector<SCBlock*>& shared);
  void CloneAndRecolorPath(SCBlock* block);

  SCCFG* cfg_;
  CompilerBase* compiler_;
  Arena* arena_;
  Vector<LoopInfo*> loops_;     // of the function in question, inner ones first, its root last
  Vector<LoopInfo*> roots_;     // by function
  FuncRegion* func_ = nullptr;  // the one in question

  Original** originals_ = nullptr;  // by the ids of the blocks; null while nothing has changed
  uint32_t firstNewBlock_ = 0;
  int32_t firstNewInst_ = 0;

  bool isTooDeep_ = false;  // which was all that the analysis failed for
  uint32_t mostIfs_ = 0;    // in each other, before they are cut; 0 when they aren't

  Vector<Section> sections_;  // whose ifs are still to be looked at
  Vector<SCBlock*> order_;    // of the section in question
  uint32_t region_ = 0;
  uint32_t currentIf_ = 0;
};

}  // namespace sc
