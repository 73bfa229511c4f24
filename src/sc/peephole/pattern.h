#pragma once
#include <array>
#include <string_view>

#include "sc/ir/inst_classes.h"

// A rule as the engine uses it: its two graphs, read from their text.
namespace sc {

struct Rule;

struct PatternOperand {
  enum Role : uint8_t {
    Value,     // found by the match
    Result,    // of the instruction `index` of the graph that is looked for
    Fresh,     // result of the new instruction `index`
    Fixed,     // the constant `value`
    Computed,  // by the rule's `let` number `index`
  };
  enum Kinds : uint8_t { Any, Constant, InVectors, InScalars, InRegisters, NotInVectors };
  enum Part : uint8_t { Whole, Piece, AnyPiece };

  Role role = Value;
  Kinds kinds = Any;
  Part part = Whole;
  uint8_t slot = 0;  // of its letter
  uint8_t index = 0;
  uint8_t from = 0;  // bytes of a piece
  uint8_t size = 0;
  bool negate = false;
  bool absolute = false;
  bool carriesModifiers = false;
  uint64_t value = 0;
};

// What a word in brackets says about an instruction.
struct PatternAttribute {
  std::string_view word;
  uint32_t frees;  // SCMATCH_ bits
  // `compare` is the first instruction found whose condition was free.
  void (*set)(SCInst& inst, const SCInst* compare);
};

struct PatternInst {
  static constexpr uint32_t kMostSources = 4;
  static constexpr int kNone = -1;

  explicit PatternInst(Arena* arena) : opcodes(arena), attributes(arena) {}

  SCOpcode Opcode(uint32_t alternative) const { return opcodes[alternative % opcodes.size()]; }

  Vector<SCOpcode> opcodes;
  Vector<const PatternAttribute*> attributes;
  std::array<PatternOperand, kMostSources> srcs;
  uint32_t numSrcs = 0;
  bool hasRest = false;  // further sources and results
  char result = 0;

  // Of an instruction that is looked for.
  SCInst* prototype = nullptr;
  MatchFlags matchFlags;
  uint32_t maxUses = 0;  // of its result; with more it stays
  bool readByTarget = false;
  bool takenOver = false;

  // Of a new one. The numbers are those of instructions that are looked for.
  int takesOver = kNone;
  int model = kNone;  // gives the rest
  int place = 0;      // it goes before this one
  bool makesMask = false;
};

struct PeepholePattern {
  static constexpr uint32_t kMostInsts = 11;
  static constexpr uint32_t kMostLetters = 24;

  PeepholePattern(const Rule& rule, Arena* arena) : rule(rule), srcInsts(arena), tgtInsts(arena) {}

  uint32_t Root() const { return srcInsts.size() - 1; }
  uint32_t SlotOf(char letter) const {
    const size_t slot = std::string_view(letters.data(), numLetters).find(letter);
    assert(slot < numLetters);
    return static_cast<uint32_t>(slot);
  }
  // Which of the instructions has that result, or PatternInst::kNone.
  static int Defining(const Vector<PatternInst*>& insts, char letter) {
    for (uint32_t i = 0; i < insts.size(); ++i)
      if (insts[i]->result == letter) return static_cast<int>(i);
    return PatternInst::kNone;
  }

  const Rule& rule;
  Vector<PatternInst*> srcInsts;  // the root last
  Vector<PatternInst*> tgtInsts;
  std::array<char, kMostLetters> letters{};
  uint32_t numLetters = 0;
  int compare = PatternInst::kNone;  // the first instruction whose condition is free
  int benefit = 0;
};

// The pattern lies in the compiler's long-lived memory. Rows are the compiler's own, so one that can't be
// read fails an assertion.
const PeepholePattern* ReadPattern(const Rule& rule, CompilerBase* compiler);

// For "one|other" and for the name of a list.
void ListOpcodes(std::string_view list, Vector<SCOpcode>* opcodes);
bool ListHasOpcode(std::string_view list, SCOpcode opcode);

}  // namespace sc
