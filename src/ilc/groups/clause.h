#pragma once
#include "ilc/chip/older/target.h"
#include "ilc/groups/slots.h"

namespace ilc {

// How groups issue: those of one kind follow each other in a clause.
enum class ClauseKind : uint8_t {
  None,  // an instruction of the control flow: stores, scratch memory, fences, jumps
  Alu,
  Fetch,        // through the texture cache, UAVs and constant buffers among it
  VertexFetch,  // through a cache of their own, which only Dovr has
  OwnMemory,    // the group memory of Selk's work-items
  Gds
};
ClauseKind KindOf(const IRInst* inst);
ClauseKind KindOf(Group group);  // None for one without an operation, too

// A fetch's operation, whether or not an index chooses its resource.
inline Op FetchOpOf(const IRInst* inst) {
  const Op plain = GetOpFromExtOp(inst->op());
  return plain == IrNone ? inst->op() : plain;
}
// The input of a fetch that holds offsets in texels, 0 when there is none. It takes a word of its own.
int OffsetsInput(const IRInst* inst);

// Binds groups to the one before (Group::IsBound) where something must reach them that a clause's end would
// lose: a result that is read as the previous one, a register of the clause, the address register, what group
// memory returned.
// Groups that are bound to each other stay in one clause, and nothing comes between them.
void BindGroups(CFG* cfg, const RegisterFile& file);
// Where something can be inserted before or behind a group and those that are bound to it: before the one
// instruction, behind the other.
IRInst* PlaceBefore(Group group);
IRInst* PlaceBehind(Group group);

// A run of constants that the clause sees: up to 32 from a multiple of 16.
struct ConstWindow {
  const IRInst* buffer = nullptr;  // its first state, or what chooses it
  int32_t first = 0;
  int32_t size = 0;  // 0: the window is free
  // The loop's index is added. Constants are named by the first 16, and lie up to 15 behind.
  bool isInLoop = false;
};

// Of constant buffers as windows name them.
SharedMemory SharedByBuffers(const CFG* cfg, const IRInst* buffer, const IRInst* other);

// A clause, group after group. It counts the words that the assembler writes, and finds the windows for all
// constants: they are final when the last group is in. No two of them show the same memory.
//
//   Clause clause(cfg);
//   for (Group group = first; group && clause.Add(group); group = group.Next()) ...
class Clause {
 public:
  static constexpr int kMostWords = 128, kMostWindows = 4;

  explicit Clause(const CFG* cfg) : cfg_(cfg) {}

  // False, and nothing changes: the clause has no room for it, or the group wants another one. One without an
  // operation belongs to any.
  bool Add(Group group);
  // The same for the constants of an instruction alone, before its group is complete.
  bool AddConstants(const IRInst* inst);

  ClauseKind kind() const { return kind_; }
  int words() const { return words_; }  // or fetches
  const ConstWindow& window(int i) const { return windows_[i]; }
  int FindWindow(const Place& constant) const;  // -1: none

 private:
  bool AddAlu(Group group);
  bool AddFetches(Group group);
  bool AddConstants(const SlotTable& slots);
  bool AddConstant(const Place& constant);
  bool FindWindows();

  const CFG* cfg_;
  ClauseKind kind_ = ClauseKind::None;
  bool isEmpty_ = true;
  int words_ = 0;
  FloatMode mode_ = FloatMode::Default;
  bool kills_ = false;  // pixels, which must be the last thing that it does
  ConstWindow windows_[kMostWindows];
  // Sixteen constants are read together.
  struct ConstLine {
    const IRInst* buffer;
    int32_t first;
    bool isInLoop;
  };
  static constexpr int kLineSize = 16, kMostLines = 2 * kMostWindows;
  ConstLine lines_[kMostLines] = {};
  int numLines_ = 0;
  const IRInst* choice_ = nullptr;  // of a buffer, which holds from the next clause on
  // What its fetches bring comes when it has ended.
  static constexpr int kMostFetches = 16;
  const IRInst* fetched_[kMostFetches] = {};
};

// Marks where clauses begin, once the registers are decided: as late as they can, and never between an access
// to group memory and the move that takes its result. Marks that are there stay.
void MarkClauses(CFG* cfg);

}  // namespace ilc
