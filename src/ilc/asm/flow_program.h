#pragma once
#include "ilc/asm/code.h"
#include "ilc/groups/clause.h"

namespace ilc {

// The clauses and control-flow words of a program while they are made, in their order. It also finds out how
// deep the stack of execution masks gets.
class FlowProgram {
 public:
  explicit FlowProgram(const CFG* cfg);

  const words::Encoder encode;
  Code code;

  int size() const { return static_cast<int>(code.flow.size()); }
  words::CFWord& operator[](int i) { return code.flow[i]; }

  // Each gives the new word's place.
  int Append(const words::CFWord& word);
  int AppendInst(int32_t inst);  // with the barrier that all have
  // An export. If it goes on where the last one ended, in memory and in registers, that one does it, too.
  struct Burst {
    int32_t most = 1;      // elements
    int32_t step = 1;      // from one's address to the next
    int32_t sizeStep = 0;  // the same for what the word says of the memory's size
    bool hasSize = false;  // it says how many elements there are
    bool beginsEven = false;
  };
  int AppendExport(const words::CFWord& word, const Burst& burst);
  int WaitForStores() { return AppendInst(words::CfWaitAck); }

  // ALU words with their literals. Gives the place of the word that starts them. `isOpen`: a later clause can
  // go on from here, as nothing that it does reaches beyond it but results in registers.
  int AppendAluClause(const Clause& clause, std::vector<words::AluWord> words, bool isOpen = false);
  // Has the last word do more, if it is a clause that leaves the execution mask alone.
  void AllowFolding(bool on = true) { foldable_ = on ? size() - 1 : -1; }
  bool FoldElse();
  int AppendFetchClause(int32_t inst, const std::vector<words::FetchWord>& words);

  // Puts an empty word beside each one, when nothing more comes.
  void SpaceOut();

  // What comes next stands in another clause: a later jump leads there, or it wants one to itself.
  void EndClause() { open_.place = -1; }
  // The word's address is that of the next one to come.
  void PointHere(int index);
  bool IsTarget() const { return !arrivals_.empty(); }

  struct Stack {
    int depth = 0;  // in units
    int pushes = 0;
    int most = 0;
    int reserve = 0;  // beyond that
  };
  const Stack& stack() const { return stack_; }
  void BeginRoutine(int units) { stack_.depth = stack_.pushes = units; }
  void Enter(int units);
  void Leave(int units) { stack_.depth -= units; }
  // The execution mask. The last clause pops it, if it can, or else a word of its own.
  void Push();
  void Pop();
  void EndPush();  // when other words have popped it

 private:
  const CFG* const cfg_;
  Stack stack_;
  bool FoldPop();

  // The latest ALU clause that is open.
  struct OpenClause {
    int place = -1;
    ConstWindow windows[Clause::kMostWindows];
  };
  bool Extend(const Clause& clause, std::vector<words::AluWord>* words);
  words::CFWord ExtensionWord() const;  // for its further windows
  void SetWindows(int place, const ConstWindow (&windows)[Clause::kMostWindows]);

  OpenClause open_;
  std::vector<int> arrivals_;  // words that lead to the next one
  int foldable_ = -1;
};

// The first selector of a clause's constant window.
constexpr int kWindowSelects[Clause::kMostWindows] = {128, 160, 256, 288};

}  // namespace ilc
