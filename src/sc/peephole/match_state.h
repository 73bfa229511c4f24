#pragma once
#include "sc/analysis/signs.h"
#include "sc/ir/cfg.h"
#include "sc/peephole/pattern.h"
#include "sc/target/target_info.h"

namespace sc {

// One source of an instruction.
struct SourceRead {
  SCOperand* operand() const { return inst->GetSrcOperand(src); }
  uint16_t subLoc() const { return inst->GetSrcSubLoc(src); }
  uint16_t size() const { return inst->GetSrcSize(src); }
  SCImmed immed() const { return BytesOfImmed(operand()->Immed(), subLoc(), size()); }
  // The same bytes of the same register, or an equal constant.
  bool SameValue(const SourceRead& other) const {
    if (operand()->IsImmed()) return other.operand()->IsImmed() && immed() == other.immed();
    return operand() == other.operand() && subLoc() == other.subLoc() && size() == other.size();
  }

  SCInst* inst;
  uint32_t src;
};

// Where a pattern was found. Rules ask for its parts by their letters.
struct MatchState {
  MatchState(CompilerBase* compiler, Signs* signs) : compiler(compiler), signs(signs) {}

  // A constant: its low dword, all of it, as a single float, and as the amount of a shift or an extract.
  uint32_t operator[](char letter) const { return static_cast<uint32_t>(Wide(letter)); }
  uint64_t Wide(char letter) const { return Read(letter).immed(); }
  float Float(char letter) const;
  uint32_t Amount(char letter) const { return (*this)[letter] % 32; }

  // Where a value is read; of several places the one nearest to the root.
  const SourceRead& Read(char letter) const { return reads[pattern->SlotOf(letter)]; }
  SCOperand* Operand(char letter) const { return Read(letter).operand(); }
  // The instruction that was found for a result.
  SCInst* Def(char letter) const { return insts[PeepholePattern::Defining(pattern->srcInsts, letter)]; }
  SCInstVectorAlu* Alu(char letter) const { return Def(letter)->AsSCInstVectorAlu(); }
  SCInst* Root() const { return insts[pattern->Root()]; }
  // The new instructions, in their order; for Rule::then.
  SCInst* Made(uint32_t i = 0) const { return made[i]; }
  SCInstVectorAlu* MadeAlu(uint32_t i = 0) const { return made[i]->AsSCInstVectorAlu(); }

  const TargetInfo& Target() const { return *compiler->target; }
  bool MayBeNegative(char letter) const { return signs->MayBeNegative(Read(letter).inst, Read(letter).src); }

  CompilerBase* compiler;
  Signs* signs;
  const PeepholePattern* pattern = nullptr;
  int benefit = 0;        // less the cost of what has to stay
  uint32_t altIndex = 0;  // in the lists of operations
  std::array<SCInst*, PeepholePattern::kMostInsts> insts{};
  std::array<SCInst*, PeepholePattern::kMostInsts> made{};
  std::array<SourceRead, PeepholePattern::kMostLetters> reads{};
};

// Looks for a pattern at an instruction. Of the ways in which it fits, takes the first that gains more than
// `least`.
bool MatchPattern(const PeepholePattern& pattern, SCInst* root, int least, MatchState* state);

// Puts the new instructions of a match into the program. They take over the results of old ones, which are
// still there.
void BuildTargets(MatchState* state);

// The bytes that a constant has as source i.
inline uint16_t ConstantSize(const SCInst* inst, uint32_t i) {
  return inst->IsAlu() && inst->GetInputWidth(i) == 8 ? 8 : 4;
}

}  // namespace sc
