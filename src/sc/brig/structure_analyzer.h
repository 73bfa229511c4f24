#pragma once
#include "sc/analysis/dominators.h"
#include "sc/core/bitset.h"
#include "sc/ir/cfg.h"

namespace sc {

// A loop while the analysis runs. Each function has one more, its root, which holds the blocks outside loops.
struct LoopInfo {
  LoopInfo(Arena* arena, SCBlock* header) : header(header), blocks(arena) {}

  bool IsRoot() const { return !parent; }
  void InsertChildLoop(LoopInfo* child);
  // Itself included.
  bool HasBarrier() const;

  SCBlock* header;
  SCBlock* end = nullptr;   // whose edge leads back to the header; of a root, the function's exit
  SCBlock* exit = nullptr;  // through which all lanes leave
  Vector<SCBlock*> blocks;  // without those of the loops inside
  LoopInfo* parent = nullptr;
  LoopInfo* firstChild = nullptr;
  LoopInfo* lastChild = nullptr;
  LoopInfo* next = nullptr;
  uint32_t depth = 0;
  int32_t unrollFactor = 0;  // that the program asks for, if any
  int32_t selector = -1;     // the register that tells how lanes left, when there are several exit edges
  bool hasBarrier = false;
  LoopInfo* outer = nullptr;  // a loop around this one, to find the outermost one soon
};

// The sides of the if in question from which a block can be reached.
enum BlockPathColor : uint8_t { PATH_NONE = 0, PATH_0 = 1, PATH_1 = 2, PATH_BOTH = 3 };

// What the analysis notes about a block.
struct StructAnalData : SCBlockPhaseData {
  uint32_t postOrder = 0;
  LoopInfo* loop = nullptr;  // the innermost one
  uint32_t region = 0;       // in whose order the number below counts
  uint32_t number = 0;
  uint32_t coloredFor = 0;  // for which if the color counts
  BlockPathColor color = PATH_NONE;
  SCBlock* duplicate = nullptr;
};

// Brings a graph into a shape that has regions: loops with one entry edge and one exit edge, and ifs whose
// sides have nothing in common. Lanes that leave a loop by several edges note which one they took; blocks
// that both sides of an if reach are copied.
//
// Lanes that wait cost scalar registers in each if and loop around. So deep nests are left without regions,
// too.
class StructureAnalyzer {
 public:
  // Lane masks that may be kept at a time.
  static constexpr uint32_t kMostMasks = 32;

  explicit StructureAnalyzer(SCCFG* cfg);

  // When the answer is false, the graph has no regions and is otherwise what it was.
  bool Run();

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
  void Remember();
  void Restore();
  bool BranchesOnlyByForks() const;
  bool HasInfiniteLoop() const;
  void NoteBarriers();
  bool StartsWithBarrier(const SCBlock* block) const;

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
  void InsertBlock(LoopInfo* loop, SCBlock* block) const;

  void LayOut();
  bool BuildRegionTree();
  static uint32_t CountMasks(const CFRegion* region);
  bool EdgesLeadForward() const;
  void ReplaceIFs();
  void AddDummyLoopEdges();
  void LeaveUnstructured();

  // ---- structure_loops.cpp ----
  bool BuildLoopTree(const BlockDominators& dominators);
  static LoopInfo* LoopAncestor(const SCBlock* block);
  LoopInfo* MakeLoop(SCBlock* header, const Vector<SCBlock*>& ends);
  void NormalizeHeader(LoopInfo* loop);
  bool NormalizeExits(LoopInfo* loop);
  SCInst* SelectExit(const LoopInfo* loop, SCBlock* block, uint32_t number);
  void GatherExits(LoopInfo* loop, SCBlock* primary, const Vector<SCBlock*>& branches);
  void NormalizeEnd(LoopInfo* loop);
  static void PutBackEdgeLast(LoopInfo* loop);
  bool NormalizeLoops();
  void BuildWhileLoopRegion(LoopInfo* loop);

  // ---- structure_ifs.cpp ----
  struct Sides {
    uint32_t join;  // its number
    bool hasBreak;
    bool sharesBarrier;
  };
  bool BuildPostOrderInRegion(const Section& section, Vector<SCBlock*>* order) const;
  bool BuildReversePostOrderInRegion(const Section& section);
  int PlaceInRegion(const SCBlock* block) const;
  bool NormalizeIFs(LoopInfo* root);
  bool NormalizeIFInRegion(const Section& section);
  void CreateIfWithBreakRegion(SCBlock* block);
  int RestructureIf(SCBlock* block, uint32_t depth);
  bool ColorSides(SCBlock* block, Sides* sides, Vector<SCBlock*>* shared);
  SCBlock* GetLastOfSide(SCBlock* join, BlockPathColor side);
  bool NormalizeIfEnd(SCBlock** join, SCBlock** last0, SCBlock** last1);
  void SetBlockPathColor(SCBlock* block, BlockPathColor color);
  void AddBlockPathColor(SCBlock* block, BlockPathColor color);
  BlockPathColor GetBlockPathColor(const SCBlock* block) const;
  BlockPathColor GetEffectivePredPathColor(const SCBlock* pred) const;
  void CloneAndRecolorPath(SCBlock* block);
  bool GoesTooFar(const Section& whole);
  SCBlock* CloneBlock(const SCBlock* block, LoopInfo* loop);
  SCBlock* CloneSingle(SCBlock* block);
  SCBlock* CloneLoop(LoopInfo* original);
  void CloneEdges(const Vector<SCBlock*>& blocks);

  SCCFG* cfg_;
  CompilerBase* compiler_;
  Arena* arena_;
  Vector<LoopInfo*> loops_;     // of the function in question, inner ones first, its root last
  Vector<LoopInfo*> roots_;     // by function
  BitSet haveBarriers_;         // functions, by the ids of their entries
  FuncRegion* func_ = nullptr;  // the one in question

  Original** originals_ = nullptr;  // by the ids of the blocks; null while nothing has changed
  uint32_t firstNewBlock_ = 0;
  int32_t firstNewInst_ = 0;

  Vector<Section> sections_;  // whose ifs are still to be looked at
  Vector<SCBlock*> order_;    // of the section in question
  uint32_t region_ = 0;
  uint32_t currentIf_ = 0;
  int64_t copies_ = 0;  // instructions that may still be copied
};

}  // namespace sc
