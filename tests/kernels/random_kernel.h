#pragma once
#include <initializer_list>
#include <random>
#include <string>
#include <vector>

// Writes kernels at random: arithmetic of all sorts on a few registers, values that all work-items share,
// memory of all segments, ifs, loops with breaks and continues, jumps into the middle of other statements,
// calls with and without arguments, and work-items that exchange values in group memory. Every kernel ends,
// and none does what HSAIL leaves open.
//
//   kernel &random(kernarg_u64 %data)    128 bytes of each work-item's own, in groups of kGroupSize
class RandomKernel {
 public:
  static constexpr uint32_t kGroupSize = 96;  // one and a half waves
  static constexpr uint32_t kItemBytes = 128;

  // Vessa has no flat addresses.
  explicit RandomKernel(uint32_t seed, bool flatAddresses, uint32_t statements = 12)
      : random_(seed), flatAddresses_(flatAddresses) {
    const bool jumps = Below(4) == 0;
    for (uint32_t i = 0; i < statements; ++i) {
      if (Below(6) == 0)
        Exchange();
      else
        Statement(0, jumps);
    }
    Land(0);
  }

  std::string Text() const;

 private:
  uint32_t Below(uint32_t limit) { return random_() % limit; }
  bool OneIn(uint32_t count) { return Below(count) == 0; }
  std::string Pick(std::initializer_list<const char*> names) { return names.begin()[Below(names.size())]; }
  void Line(const std::string& text) { body_ += "  " + text + ";\n"; }
  void Label(const std::string& name) { body_ += name + ":\n"; }
  std::string NewLabel() { return "@l" + std::to_string(nextLabel_++); }

  // Registers that hold values: $s0 to $s7, $d0 to $d3, $c0 to $c2. The others have tasks.
  std::string S() { return "$s" + std::to_string(Below(8)); }
  std::string D() { return "$d" + std::to_string(Below(4)); }
  std::string C() { return "$c" + std::to_string(Below(3)); }
  std::string SOrNumber();

  void Statement(uint32_t depth, bool jumps);
  void Block(uint32_t depth, bool jumps);
  void If(uint32_t depth, bool jumps);
  void Loop(uint32_t depth, bool jumps);
  void LeaveLoop();
  void Call();
  void Exchange();
  void Land(uint32_t keep);

  void Operation();
  void Uniform();
  void Arithmetic32();
  void Arithmetic64();
  void Float();
  void Convert();
  void Memory();

  std::mt19937 random_;
  const bool flatAddresses_;
  std::string body_;
  uint32_t nextLabel_ = 0;
  std::vector<std::string> breaks_;     // of the loops around, the innermost last
  std::vector<std::string> continues_;  // the same
  std::vector<std::string> jumps_;      // labels that are still to be placed
};
