// Writes instruction words by hand, for the executor's own tests.
#pragma once
#include <cstring>
#include <initializer_list>

#include "vliw/vliw.h"

namespace vliw {

// Builds small programs as raw words, so that the tests can run them without a compiler. Sources
// and slots pack their fields into pairs of words, `group` joins slots and literals, and the
// control-flow methods of Assembly append one instruction each to `cf_`, keeping any clause aside
// in `clauses_`. Only `finish` lays the clauses out behind the control flow and enters their
// addresses, so it comes last. Fields are joined by OR without range checks, so a value too large
// for its field spills into the next.
struct Source {
  uint32_t select;
  uint32_t channel = 0;
  bool negate = false;
  bool isRelative = false;

  uint32_t bits() const {
    // The fields fill 13 bits, which is why a second source fits at bit 13 of the same word. r(1,
    // 2) gives 1 | 2 << 10 = 2049.
    return select | uint32_t{isRelative} << 9 | channel << 10 | uint32_t{negate} << 12;
  }
};
inline Source r(uint32_t gpr, uint32_t channel = 0) { return {gpr, channel}; }
inline Source literal(uint32_t channel = 0) { return {253, channel}; }

struct Slot {
  uint32_t word0, word1;
};

using Words = std::vector<uint32_t>;

// A program of the layout that Marb and Quen have, or with opcodes of 11 bits that Selk has.
class Assembly {
 public:
  explicit Assembly(sc::TargetChip chip) : isQuen_(chip >= sc::SCCHIP_ZINDAR) {}

  static Slot op2(uint32_t opcode, uint32_t gpr, uint32_t channel, Source a, Source b = {0}) {
    return {a.bits() | b.bits() << 13, opcode << 7 | 1 << 4 | gpr << 21 | channel << 29};
  }
  static Slot op3(uint32_t opcode, uint32_t gpr, uint32_t channel, Source a, Source b, Source c) {
    return {a.bits() | b.bits() << 13, c.bits() | opcode << 13 | gpr << 21 | channel << 29};
  }
  // Writes no register, but the mask of active lanes and the predicate.
  static Slot predicate(uint32_t opcode, Source a, Source b) {
    return {a.bits() | b.bits() << 13, opcode << 7 | 1 << 3 | 1 << 2};
  }
  static Words group(std::initializer_list<Slot> slots, std::initializer_list<uint32_t> literals = {}) {
    Words words;
    for (const Slot& slot : slots) words.insert(words.end(), {slot.word0, slot.word1});
    // Bit 31 of the first word marks the last slot. It has to be set before the literals are
    // appended, while that word is still second from the end, and there must be at least one slot.
    words[words.size() - 2] |= 1u << 31;
    words.insert(words.end(), literals);
    // Clauses are counted in pairs of words, so an odd number of literals is padded.
    if (literals.size() % 2) words.push_back(0);
    return words;
  }

  // Control-flow words; each gives its number. `kind` is that of ALU clauses, 8 for plain ones.
  uint32_t alu(const std::vector<Words>& groups, uint32_t kind = 8, uint32_t window0 = 0,
               uint32_t line0 = 0) {
    Words clause;
    for (const Words& words : groups) clause.insert(clause.end(), words.begin(), words.end());
    // The size before `add` is the index of the first word of the instruction about to be
    // appended; `finish` puts the clause's address there.
    clauses_.push_back({cf_.size(), clause});
    // The field holds the number of pairs less one: two slots and one padded literal are 6 words,
    // thus 2.
    const uint32_t count = static_cast<uint32_t>(clause.size()) / 2 - 1;
    return add(window0, kind << 26 | count << 18 | line0 << 2);
  }
  uint32_t fetch(const Words& words, uint32_t opcode = 2) {
    clauses_.push_back({cf_.size(), words});
    // Here the unit is a fetch of four words, again less one, so `words` must be a multiple of
    // four long.
    return add(0, opcode << 22 | (static_cast<uint32_t>(words.size()) / 4 - 1) << 10);
  }
  uint32_t plain(uint32_t opcode, uint32_t address = 0, uint32_t rest = 0) {
    return add(address, opcode << 22 | rest);
  }
  // Stores x of a register at the word that x of the other one counts.
  uint32_t store(uint32_t uav, uint32_t data, uint32_t address, uint32_t ratOp = 2, bool mark = false,
                 bool isCached = true) {
    return add(uav | ratOp << 4 | 1 << 13 | data << 15 | address << 23,
               (isCached ? 86 : 87) << 22 | 15 << 12 | uint32_t{mark} << 30);
  }
  static Words fetchWord(uint32_t buffer, uint32_t dst, uint32_t src,
                         uint32_t selects = 0 | 7 << 3 | 7 << 6 | 7 << 9) {
    return {buffer << 8 | 2 << 5 | src << 16, dst | selects << 9 | 1 << 21, 1 << 19, 0};
  }
  // For jumps forward: the instruction is added with address 0, and its target is put in once
  // `next` gives it. An address already set would be mixed with the new one.
  void setAddress(uint32_t word, uint32_t address) { cf_[2 * word] |= address; }
  uint32_t next() const { return static_cast<uint32_t>(cf_.size()) / 2; }

  Program finish() {
    if (isQuen_)
      plain(32);
    else
      plain(0, 0, 1 << 21);
    Program program;
    program.code = cf_;
    for (const auto& [word, clause] : clauses_) {
      // Each clause starts at a multiple of four words, but its address counts pairs: after 6
      // words of control flow the first clause starts at word 8 and has address 4.
      program.code.resize((program.code.size() + 3) / 4 * 4);
      program.code[word] |= static_cast<uint32_t>(program.code.size()) / 2;
      program.code.insert(program.code.end(), clause.begin(), clause.end());
    }
    program.registers = 8;
    program.stackEntries = 3;
    return program;
  }

 private:
  uint32_t add(uint32_t word0, uint32_t word1) {
    cf_.insert(cf_.end(), {word0, word1 | 1u << 31});
    return static_cast<uint32_t>(cf_.size()) / 2 - 1;
  }

  struct Clause {
    size_t word;
    Words words;
  };
  const bool isQuen_;
  Words cf_;
  std::vector<Clause> clauses_;
};

// Gives a float the form that `group` takes for its literals; memcpy copies the bits without
// breaking the aliasing rules.
inline uint32_t bitsOf(float value) {
  uint32_t bits;
  std::memcpy(&bits, &value, sizeof bits);
  return bits;
}

}  // namespace vliw
