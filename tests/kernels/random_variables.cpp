// Kernels at random for the passes over loops and memory.
#include "kernels/random_variables.h"

#include "kernels/compile.h"

using std::to_string;

namespace {
// Access masks computed offsets with 4 * kWords - 1, so this must stay a power of two, and swap
// needs at least two words.
constexpr uint32_t kWords = 4;  // of each work-item, in private and in group memory
}

RandomVariables::RandomVariables(uint32_t seed, bool flatAddresses)
    : random_(seed), flatAddresses_(flatAddresses), plainAccesses_(OneIn(2)), largeMemory_(OneIn(3)) {
  Line("mul_u32 $s9, $s0, " + to_string(4 * kWords));
  for (uint32_t i = 0; i < kWords; ++i) {
    const std::string value = "$s" + to_string(1 + i), offset = to_string(4 * i);
    // Registers and both memories begin with the same defined values, so no later load reads what
    // nobody wrote.
    Line("mad_u32 " + value + ", $s0, " + to_string(Below(1 << 30)) + ", " + to_string(Below(100)));
    Line("st_private_u32 " + value + ", [&own][" + offset + "]");
    Line("st_group_u32 " + value + ", [&shared][$s9+" + offset + "]");
  }
  for (uint32_t i = 0; i < 3; ++i) Block();
  // Folds $s2 to $s4 into $s1, so that this one register depends on all four.
  for (uint32_t i = 2; i <= 4; ++i) Line("mad_u32 $s1, $s1, 31, $s" + to_string(i));
}

std::string RandomVariables::Text() const {
  return KernelAround(body_, "align 8 private_u32 &own[" + to_string(largeMemory_ ? 300 : kWords) + "];\n" +
                                 "align 8 group_u32 &shared[" + to_string(64 * kWords) + "];\n" + R"(
function &swap(arg_u32 %old)(arg_u32 %new) {
  ld_private_u32 $s0, [&own][4];
  ld_arg_u32 $s1, [%new];
  st_private_u32 $s1, [&own][4];
  st_arg_u32 $s0, [%old];
};)");
}

std::string RandomVariables::Operand() {
  // loops_ is tested first because Below(0) would divide by zero.
  if (loops_ && OneIn(2)) return Counter(Below(loops_));
  return OneIn(3) ? to_string(Below(9)) : OneIn(2) ? "$s0" : Value();
}

void RandomVariables::Block() {
  ++depth_;
  for (uint32_t count = Below(5); count > 0; --count) Statement();
  --depth_;
}

void RandomVariables::Statement() {
  // Blocks at depth 4 draw from 0 to 8 and so never nest further.
  switch (Below(depth_ < 4 ? 12 : 9)) {
    case 0:
      Line("mul_u32 $s5, " + Operand() + ", " + Operand());
      return Line("add_u32 $s1, $s1, $s5");
    case 1:
      return Line("xor_b32 " + Value() + ", " + Value() + ", " + Operand());
    case 2:
      return Line("mov_b32 " + Value() + ", " + Operand());
    case 3:
      return OneIn(4) ? Call() : Access();
    case 9:
      return If();
    case 10:
    case 11:
      return Loop();
    default:
      return Access();
  }
}

void RandomVariables::If() {
  const std::string other = NewLabel(), end = NewLabel();
  Line("and_b32 $s5, " + Operand() + ", 1");
  Line("cmp_eq_b1_u32 $c0, $s5, 0");
  Line("cbr $c0, " + other);
  Block();
  Line("brn " + end);
  Label(other);
  Block();
  Label(end);
}

void RandomVariables::Loop() {
  const std::string counter = Counter(loops_), again = NewLabel(), end = NewLabel();
  // Only an outermost loop may take 32 to 71 rounds, so that long counts are not multiplied with
  // each other.
  const uint32_t rounds = loops_ == 0 && OneIn(8) ? 32 + Below(40) : Below(4);
  const uint32_t start = Below(3), step = 1 + Below(2);
  Line(OneIn(5) ? "and_b32 " + counter + ", $s0, 3" : "mov_b32 " + counter + ", " + to_string(start));
  // From here on Operand can draw this counter, and a loop inside takes the next register.
  ++loops_;
  Label(again);
  const bool countsFirst = OneIn(2);
  const std::string count = "add_u32 " + counter + ", " + counter + ", " + to_string(step);
  if (countsFirst) Line(count);
  if (!OneIn(3)) Block();
  // With start 1, step 2 and 2 rounds the bound is 5: a counter seen here as 1, 3 and 5 leaves the
  // third time, or the second if it counts first. A counter taken from $s0 may go 2, 4, 6 instead,
  // so the test is for at least the bound, not for equality.
  Line("cmp_ge_b1_u32 $c0, " + counter + ", " + to_string(start + rounds * step));
  Line("cbr $c0, " + end);
  if (OneIn(2)) Block();
  if (!countsFirst) Line(count);
  Line("brn " + again);
  Label(end);
  --loops_;
  if (OneIn(3)) Line("add_u32 $s2, $s2, " + counter);
}

void RandomVariables::Access() {
  const bool stores = OneIn(2), isGroup = OneIn(3);
  const uint32_t size = plainAccesses_ || OneIn(2) ? 4 : 1 << Below(4);
  const std::string type = (size < 4 && !stores && OneIn(2) ? "s" : "u") + to_string(8 * size);
  std::string address = to_string(Below(4 * kWords / size) * size);
  if (isGroup) address = "$s9+" + address;
  if (!plainAccesses_ && OneIn(6)) {
    Line("mul_u32 $s5, " + Operand() + ", " + to_string(size));
    // The product is a multiple of size, and the mask keeps it one below 16: operand 7 and size 4
    // give 28, then 12. $s9 is added after that, or the mask would cut it off.
    Line("and_b32 $s5, $s5, " + to_string(4 * kWords - 1));
    if (isGroup) Line("add_u32 $s5, $s5, $s9");
    address = "$s5";
  }
  std::string segment = isGroup ? "group_" : "private_";
  address = (isGroup ? "[&shared][" : "[&own][") + address + "]";
  if (!plainAccesses_ && flatAddresses_ && OneIn(16)) {
    Line("lda_" + segment + "u32 $s5, " + address);
    Line("stof_" + segment + "u64_u32 $d3, $s5");
    segment = "";
    address = "[$d3]";
  }

  const std::string value = Value();
  if (size == 8 && stores) Line("cvt_u64_u32 $d2, " + value);
  Line((stores ? "st_" : "ld_") + segment + type + " " +
       (size == 8 ? "$d2"
        : stores  ? value
                  : "$s6") +
       ", " + address);
  if (size == 8 && !stores) Line("cvt_u32_u64 $s6, $d2");
  // Mixes the loaded value in rather than replacing the register, so what it held before still
  // counts.
  if (!stores) Line("mad_u32 " + value + ", " + value + ", 3, $s6");
}

void RandomVariables::Call() {
  // Trades one register with word 1 of &own, so the call both reads and changes memory that the
  // code around it uses.
  const std::string value = Value();
  body_ += "  { arg_u32 %a; arg_u32 %r; st_arg_u32 " + value + ", [%a]; call &swap (%r) (%a); ld_arg_u32 " +
           value + ", [%r]; }\n";
}
