#pragma once
#include <unordered_map>
#include <vector>

#include "ilc/il2ir/emitter.h"

namespace ilc::il2ir {

// Builds the blocks of a program from its control flow, as the program goes on.
//
// Breaks of loops are edges, and so are continues from within several ifs. Others leave from within ifs: a
// return, a break out of a switch, a continue. What follows the if then stands on its other path, as far as
// there is one path that nobody left:
//
//   if (a) return;  b;  c;                  if (a) {} else { b; c; }
//   if (a) { if (b) return; c; }  d;        if (a) { if (b) left = 2; else c; }  if (left == 0) d;
//
// Otherwise `left` tells who has gone, and a test guards what follows. A return leaves the loops around it
// one by one.
class Flow {
 public:
  explicit Flow(Emitter& emit) : emit_(emit) {}

  void Begin();
  void BeginBehind();  // a program that is complete already
  void EndProgram();

  // The comparison still has to be appended: it ends the block.
  void OpenIf(IRInst* comparison);
  void Else();
  void CloseIf();
  IfRegion* InnermostIf() const;
  bool IsInLoop() const { return !frames_.empty() && frames_.back().loop >= 0; }

  // `start` is the loop's control instruction. `index` counts from a first value in steps.
  // Null: nobody gets there.
  LoopRegion* OpenLoop(IRInst* start);
  LoopRegion* OpenCountedLoop(IRInst* start, const Value& first, const Value& step);
  void CloseLoop();
  VRegInfo* LoopIndex();  // of the innermost counted loop; null when there is none
  // Whether the chip keeps it to itself. Then only elements of arrays and constants are reached by it.
  bool HidesLoopIndex() { return CountedLoop() && CountedLoop()->body; }
  void Break();
  void Continue();

  // Many cases come in the order of their values, which are told before; otherwise there are none.
  void OpenSwitch(const Value& selector, const std::vector<uint32_t>& values = {});
  void OpenCase(int32_t value);
  void EndCase();
  void OpenDefault();  // behind all cases
  void CloseSwitch();
  void BreakSwitch();

  // Returns from function `number` of those that stand in each other's place, out of so many loops.
  void Return(uint32_t number, uint32_t loops);
  void EndFunction(uint32_t number);

  void Call(uint32_t label);
  bool IsInFunction() const { return subroutine_; }
  void BeginSubroutine(uint32_t label);
  void EndSubroutine();

  // All work-items of a group wait here for each other.
  void Barrier(IRInst* fence);

 private:
  enum class Kind : uint8_t {
    If,
    Rest,  // an if on one of whose paths the rest of what surrounds it stands
    Loop,
    Switch
  };
  // Who may have left on the way to a place: bit 0 a break out of a switch, bit 1 + n a return from function
  // n.
  using Leavers = uint64_t;

  // How a path of an if ends.
  struct PathEnd {
    Block* block = nullptr;  // null: by a jump
    Block* last = nullptr;   // of the path's blocks
    bool isLive = false;     // somebody may get here who hasn't left
    Leavers leavers = 0;
  };
  struct Frame {
    Kind kind;
    bool isCase = false;
    bool hasElse = false;
    bool restIsFirst = false;  // the rest stands on the first path
    bool continues = false;    // the other path ends the iteration
    int32_t loop = -1;         // the frame of the innermost loop, which may be this one
    int32_t ifs = 0;           // between it and what stands in this frame
    int32_t function = -1;     // whose rest it is; -1: a switch's
    uint32_t outerLoops = 0;   // that a return from within this loop still has to leave
    IfRegion* region = nullptr;
    LoopRegion* loopRegion = nullptr;
    PathEnd other;            // the path that is complete
    Leavers leavers = 0;      // on the path that is being written
    VRegInfo* reg = nullptr;  // a switch's selector, a loop's index
    bool isInTree = false;    // of the innermost switch
    Value step;               // of the index
    Block* body = nullptr;    // where a loop begins that the chip counts
    Block* switchBlock = nullptr;
  };

  // The tests of a switch with many cases. Its leaves are chains of a few cases each.
  struct Tree {
    struct Node {
      size_t end;       // of its cases
      bool isOnSecond;  // of its two paths
    };
    std::vector<int32_t> values;
    VRegInfo* isMissed;  // by the lanes that come out of it and took no case
    size_t leaf = 0, leafEnd = 0, next = 0;
    std::vector<Node> nodes = {};  // in which the leaf stands
  };

  void OpenTest(RelOp relation, int32_t value);
  void FindLeaf(Tree& tree);
  void CloseLeaf(const Tree& tree);

  bool Skips();
  bool SkipsEnd();
  void Place(Block* block);
  void Enter(Block* from, Block* next);
  Frame& Push(Kind kind);
  PathEnd EndPath();
  void Join(const PathEnd& first, const PathEnd& second, Block* last, IfRegion* region);
  void CloseRest(int32_t function = -1);
  void Guard(Leavers leavers);
  void Leave(int32_t reason, Leavers leaver);
  void SetLeft(const Value& value);
  void LeaveLoop(Leavers leavers, uint32_t loops);
  void Jump(BlockKind kind);
  void GoOn();
  Frame& OpenRegion(IRInst* start);
  Frame* CountedLoop();  // the innermost; null when there is none
  Subroutine* SubroutineOf(uint32_t label);

  Emitter& emit_;
  Block* last_ = nullptr;  // the next block comes behind this one
  Block* gone_ = nullptr;  // where a path ends which all have left; then nothing more is written
  std::vector<Frame> frames_;
  std::vector<Tree> trees_;
  uint32_t skipped_ = 0;  // constructs in code that nobody reaches
  VRegInfo* left_ = nullptr;
  std::unordered_map<uint32_t, Subroutine*> subroutines_;
  Subroutine* subroutine_ = nullptr;
};

}  // namespace ilc::il2ir
