#pragma once
#include <cstdint>
#include <string_view>

#include "sc/peephole/match_state.h"

// A rewrite, written as the graph that it looks for and the graph that takes its place:
//
//   rule(197, "ShrAndLshlToAnd",
//        "v_lshr_b32|v_ashr_i32 a, #k -> x;  v_and_b32 x, #m -> y;  v_lshl_b32 y, #k -> d",
//        "v_and_b32 a, #n -> d")
//       .let('n', [](auto& s) { return s['m'] << s.Amount('k'); })
//
// The last instruction of the first graph is the root. Operations that commute match either way round, and
// inner ones also as their scalar twins. A new instruction takes over the result whose letter it names.
//
//   a               any value; where a letter comes again, the same one
//   a:v  a:s        in vector registers, in scalar registers
//   a:r  a:u        in any register, in no vector register
//   #k              a constant: any that is found, or one that `let` computes
//   #31  #-1  #1.0  this constant, as wide as the operation reads
//   -a  |a|  -|a|   with these modifiers
//   ~a              with any modifiers, which go along with it
//   a[4:4]  a[*]    four bytes from byte 4 on, any part
//   -> m:b          a new lane mask; other new results are of the kind that their operation writes
//   one|other       either operation. The lists of a rule run side by side, shorter ones over and over;
//                   those with a name stand in opcode_lists.cpp.
//   [EQ, clamp]     attributes, see pattern_reader.cpp. Those not named are as in a new instruction.
//   , ...           further sources and results. A new instruction gets them, and all attributes, from the
//                   first one of its class that was found.
//
// Denormal and IEEE modes are no part of the graph: a new instruction takes them from the first one found
// that has such modes, and a rule that they matter to asks for them.
namespace sc {

struct Rule {
  using Test = bool (*)(const MatchState&);
  using Fix = void (*)(const MatchState&);
  struct Let {
    char name = 0;
    uint32_t (*narrow)(const MatchState&) = nullptr;
    uint64_t (*wide)(const MatchState&) = nullptr;
  };
  static constexpr int kComputedBenefit = INT32_MIN;

 private:
  // Stands before its users: clang 14 would not instantiate it for them in a constant expression.
  template <class T>
  constexpr Rule With(T Rule::*field, T value) const {
    Rule changed = *this;
    changed.*field = value;
    return changed;
  }

 public:
  // What else has to hold.
  constexpr Rule when(Test condition) const { return With(&Rule::test, condition); }
  // A constant of the new graph.
  constexpr Rule let(char name, uint32_t (*value)(const MatchState&)) const { return With({name, value}); }
  constexpr Rule let(char name, uint64_t (*value)(const MatchState&)) const {
    return With({name, nullptr, value});
  }
  // Finishes the new instructions.
  constexpr Rule then(Fix finish) const { return With(&Rule::fix, finish); }
  // The gain, where it isn't the difference of the two graphs' costs.
  constexpr Rule worth(int gain) const { return With(&Rule::benefit, gain); }
  // Lets other rules have their turn first.
  constexpr Rule fromIteration(uint32_t iteration) const { return With(&Rule::level, iteration); }
  // The results may differ in a way that IEEE arithmetic doesn't allow.
  constexpr Rule unlessIeee() const { return With(&Rule::exact, false); }

  // Of two rules that gain the same, the one with the lower position is applied. They are ten apart, so that
  // there is room for others.
  int position;
  const char* name;
  std::string_view from;
  std::string_view to;
  std::string_view rootOpcodes;
  uint64_t rootBits;  // the OpcodeNameBit of each of them; lets most rules be passed over unread

  int benefit = kComputedBenefit;
  uint32_t level = 0;
  bool exact = true;
  Test test = nullptr;
  Fix fix = nullptr;
  Let lets[2] = {};

 private:
  constexpr Rule With(Let constant) const {
    Rule changed = *this;
    changed.lets[lets[0].name ? 1 : 0] = constant;
    return changed;
  }
};

constexpr bool IsOpcodeListName(std::string_view word) { return word[0] >= 'A' && word[0] <= 'Z'; }

constexpr uint64_t OpcodeNameBit(std::string_view mnemonic) {
  uint32_t hash = 0;
  for (const char c : mnemonic) hash = 31 * hash + static_cast<uint8_t>(c);
  return uint64_t{1} << hash % 64;
}

// Takes the text up to a separator, and the separator, off the front.
constexpr std::string_view TakeUpTo(std::string_view& text, char separator) {
  const std::string_view front = text.substr(0, text.find(separator));
  text.remove_prefix(front.size() < text.size() ? front.size() + 1 : text.size());
  return front;
}

constexpr Rule rule(int position, const char* name, std::string_view from, std::string_view to) {
  std::string_view root = from.substr(from.rfind(';') + 1);
  root.remove_prefix(root.find_first_not_of(' '));
  const std::string_view opcodes = TakeUpTo(root, ' ');
  uint64_t bits = IsOpcodeListName(opcodes) ? ~uint64_t{0} : 0;
  for (std::string_view rest = opcodes; !rest.empty();) bits |= OpcodeNameBit(TakeUpTo(rest, '|'));
  return {position, name, from, to, opcodes, bits};
}

// The rules of one file.
struct RuleFamily {
  template <size_t count>
  constexpr RuleFamily(const Rule (&rules)[count]) : first(rules), last(rules + count) {}
  const Rule* begin() const { return first; }
  const Rule* end() const { return last; }

  const Rule* first;
  const Rule* last;
};

}  // namespace sc
