#pragma once
#include <random>
#include <string>

// Writes the body of a kernel (see KernelAround) at random from what the passes over loops and memory work
// on: loops with constant bounds and their test at the start, in the middle or at the end; loops that lanes
// leave apart; products of counters; private and group memory at constant, overlapping and computed places.
class RandomVariables {
 public:
  // Vessa has no flat addresses.
  RandomVariables(uint32_t seed, bool flatAddresses);

  std::string Text() const;

 private:
  uint32_t Below(uint32_t limit) { return random_() % limit; }
  bool OneIn(uint32_t count) { return Below(count) == 0; }
  void Line(const std::string& text) { body_ += "  " + text + ";\n"; }
  void Label(const std::string& name) { body_ += name + ":\n"; }
  std::string NewLabel() { return "@l" + std::to_string(nextLabel_++); }
  // $s1 to $s4 hold values, $s10 and those behind it the counters of the loops around.
  std::string Value() { return "$s" + std::to_string(1 + Below(4)); }
  std::string Counter(uint32_t loop) const { return "$s" + std::to_string(10 + loop); }
  std::string Operand();

  void Block();
  void Statement();
  void If();
  void Loop();
  void Access();
  void Call();

  std::mt19937 random_;
  const bool flatAddresses_;
  const bool plainAccesses_;  // only dwords at constant places
  const bool largeMemory_;
  std::string body_;
  uint32_t nextLabel_ = 0;
  uint32_t depth_ = 0;
  uint32_t loops_ = 0;
};
