#pragma once
#include "ilc/ir/inst.h"
#include "sc/core/list.h"
#include "sc/core/tree_links.h"
#include "sc/core/vector.h"

namespace ilc {

// The program's control flow stays visible in the blocks: each construct begins with a header and ends with a
// footer, and both know the record of what lies between.
enum class BlockKind : uint8_t {
  Simple,
  Entry,
  Exit,
  Any,
  LoopHeader,
  LoopFooter,      // the end of the body, where continues go
  PostLoopFooter,  // behind the loop, where breaks go
  IfHeader,
  IfFooter,
  JumpTableHeader,
  JumpTableFooter,
  Break,
  Continue,
  SyncBarrier,
  Call,
  SubrEntry,
  SubrExit,
  InlineFuncEnd,
  Mirror
};
const char* TypeName(BlockKind kind);

// if (condition) then else: both paths exist once the program is read, and meet in the footer.
struct IfRegion {
  Block* header = nullptr;
  Block* thenBlock = nullptr;
  Block* elseBlock = nullptr;
  Block* footer = nullptr;
  IfRegion* outer = nullptr;    // the innermost if around this one
  IRInst* condition = nullptr;  // in the header, last
  bool isStatic = false;        // all lanes take the same path
  bool noCall = true;
  bool isSwitchPart = false;
  Block* switchBlock = nullptr;  // of a switch's case: the case before, or where the switch began
};

// A loop runs `start`'s count of iterations, or until a break. A literal behind `start` holds count, first
// index and step in x, y and z.
struct LoopRegion {
  Block* header = nullptr;
  Block* footer = nullptr;
  Block* postFooter = nullptr;
  LoopRegion* outer = nullptr;
  IRInst* start = nullptr;  // IrLoopStart or IrWhileStart, in the header, last
  bool isWhile = false;     // the count isn't known
  bool isRep = false;       // a fixed count, no index
  bool indexUsed = false;   // registers are reached by its index
  int32_t numBreaks = 0;
  int32_t numContinues = 0;
  int32_t unrollFactor = 0;  // that the program asks for; -1: by the number of iterations
  int32_t ifDepth = 0;       // open ifs inside, while the program is read
};

struct JumpTable {
  JumpTable(sc::Arena* arena) : offsets(arena) {}
  Block* header = nullptr;
  Block* footer = nullptr;
  IRInst* inst = nullptr;
  sc::Vector<int32_t> offsets;  // the selecting value of each successor of the header, which are calls
};

struct Subroutine {
  Subroutine(sc::Arena* arena) : callers(arena) {}
  Block* entry = nullptr;
  Block* exit = nullptr;
  sc::Vector<Block*> callers;  // blocks of kind Call
  int32_t function = 0;        // the program's number
  int32_t index = 0;           // its place in CFG::subroutines
};

// A basic block. The k-th input of its phis comes from the k-th predecessor, counted from 1.
struct Block : sc::DListNode {
  Block(CFG* cfg, BlockKind kind, uint32_t id, sc::Arena* arena)
      : cfg(cfg), kind(kind), id(id), successors(arena), predecessors(arena) {}

  CFG* cfg;
  BlockKind kind;
  bool removed = false;
  mutable bool numbered = false;  // the instructions' `order` is right
  uint32_t id;                    // dense within a compile
  uint32_t visit = 0;
  mutable uint32_t lastAsked = 0;  // whose place WhichPredecessor has told

  sc::DList<IRInst> insts;  // phis first

  sc::Vector<Block*> successors;  // change them by the functions of cfg.h
  sc::Vector<Block*> predecessors;

  // What the kind has; see the accessors.
  union {
    IfRegion* ifRegion = nullptr;
    LoopRegion* loop;  // of Break and Continue, too: the loop that they leave or repeat
    JumpTable* table;
    Subroutine* subroutine;  // of Call: the callee
    IRInst* barrier;
    int32_t function;  // of InlineFuncEnd
  };
  bool switchesDenormals = false;  // see sched/denormals.h
  int32_t ifDepth = 0;             // of Break and Continue: ifs between them and the loop

  int32_t loopDepth = 0;
  uint32_t frequency = 0;    // a class: 4, 2 more for each loop around it, 1 less for each if, up to 24
  Block* routine = nullptr;  // the entry of the subroutine or program that it belongs to

  sc::TreeLinks<Block> dom;  // dominators.h fills it

  Block* Next() const { return static_cast<Block*>(NextNode()); }
  Block* Prev() const { return static_cast<Block*>(PrevNode()); }

  bool Is(BlockKind which) const { return kind == which; }
  bool IsIfHeader() const { return kind == BlockKind::IfHeader; }
  bool IsIfFooter() const { return kind == BlockKind::IfFooter; }
  bool IsLoopHeader() const { return kind == BlockKind::LoopHeader; }
  bool IsSubrEntry() const { return kind == BlockKind::SubrEntry; }
  bool IsCall() const { return kind == BlockKind::Call; }
  bool HasIf() const { return IsIfHeader() || IsIfFooter(); }
  bool HasLoop() const;

  // -1: it is none. They mostly ask one after the other, so that this takes no time for them.
  int WhichPredecessor(const Block* block) const;
  int WhichSuccessor(const Block* block) const { return successors.Find(const_cast<Block*>(block)); }

  // Instructions.
  void Append(IRInst* inst);
  void Insert(IRInst* inst);  // first
  void InsertBefore(IRInst* position, IRInst* inst);
  void InsertAfter(IRInst* position, IRInst* inst);
  void InsertAfterPhis(IRInst* inst);
  // Before the instruction that ends the block, if one does.
  void AppendBeforeControl(IRInst* inst);
  IRInst* FirstAfterPhis() const;
  // Whether the first stands before the second, both in this block. Constant time, unless instructions were
  // inserted since the last question.
  bool Precedes(const IRInst* first, const IRInst* second) const;
};

}  // namespace ilc
