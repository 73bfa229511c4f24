/*
 * Draws an HSAIL program from a seed: functions first, then a kernel that may call them, all
 * written into one text by the constructor. Each body loads its registers from memory, goes
 * through random statements and folds what is left into $s0 and the buffer. The choices come from
 * one generator, so a draw that is added, dropped or moved changes what follows it for a given
 * seed. Launch runs the finished text in HsailProgram and takes the memory afterwards as the
 * expected contents.
 */
#pragma once
#include <algorithm>
#include <random>
#include <string>
#include <vector>

#include "kernels/corpus.h"
#include "sc/brig/hsail.h"

using namespace sc;

// Writes kernels at random that need many registers at once: values of one, two and four dwords, arguments
// that are the same for all work-items, and conditions. They live through ifs, loops, jumps and calls of
// functions that are as crowded, and all count for the result.
class CrowdedKernel {
 public:
  struct Options {
    uint32_t seed = 1;
    // Registers from $s48 on belong to the uniforms, hence the limit. At least 4 are needed, for
    // Four to find room.
    uint32_t values = 24;    // of 32 bits, in each function; at most 48
    // 40 of them end at $s87, below the loop counters that start at $s90.
    uint32_t uniforms = 16;  // at most 40
    uint32_t functions = 2;
    uint32_t statements = 16;  // in each function, on the outermost level
    bool jumps = false;        // into other statements
    bool twoTests = false;     // at the end of each loop
  };

  // The loop leaves function_ at options.functions, which is how InKernel knows that the kernel is
  // being written.
  explicit CrowdedKernel(const Options& options) : options_(options), random_(options.seed) {
    for (function_ = 0; function_ < options.functions; ++function_) Function();
    Kernel();
  }

  const std::string& Text() const { return text_; }

  // What the program computes as it is translated.
  KernelLaunch Launch() const {
    // A generator of its own leaves random_ untouched, so each call gives the same launch.
    std::mt19937 random(options_.seed);
    std::vector<uint32_t> before(kItems * kItemBytes / 4);
    for (uint32_t& word : before) word = random() >> random() % 8;
    KernelLaunch launch{{kItems, 1, 1}, {kItems, 1, 1}};
    launch.Buffer(before);
    for (uint32_t i = 0; i < options_.uniforms; ++i) launch.Value(static_cast<uint32_t>(random()));

    HsailProgram program(text_);
    program.BuildGraph(false);
    std::vector<uint64_t> addresses(launch.arguments.size());
    addresses[0] = program.memory.Put(before);
    program.RunGrid({launch.size, launch.group}, launch.ArgumentSegment(addresses));
    const auto after = program.memory.Get<uint32_t>(addresses[0], before.size());
    // Until here the buffer expected its own start contents, which made it count as a buffer. Now
    // the contents after the run take their place.
    launch.arguments[0] = KernelLaunch().Buffer(before, after).arguments[0];
    return launch;
  }

 private:
  static constexpr uint32_t kItems = 12;
  // Each work-item has its own part: up to 48 values from 0, pairs from 256 to 287 and groups of
  // four from 320 to 447.
  static constexpr uint32_t kItemBytes = 512;
  static constexpr uint32_t kPairs = 4, kConditions = 6, kArguments = 2, kDeepest = 3;
  // $s0 and up hold the values. $d8 is the work-item's memory.
  static constexpr uint32_t kFirstUniform = 48, kFirstCounter = 90;

  uint32_t Below(uint32_t limit) { return random_() % limit; }
  bool OneIn(uint32_t count) { return Below(count) == 0; }
  static std::string N(uint32_t number) { return std::to_string(number); }
  void Line(const std::string& text) { text_ += "  " + text + ";\n"; }
  void Label(const std::string& name) { text_ += name + ":\n"; }
  std::string NewLabel() { return "@l" + N(nextLabel_++); }
  bool InKernel() const { return function_ == options_.functions; }

  std::string S() { return "$s" + N(Below(options_.values)); }
  std::string D() { return "$d" + N(Below(kPairs)); }
  std::string C() { return "$c" + N(Below(kConditions)); }
  std::string Any() {
    // Functions don't load the uniforms, so only the kernel may use them.
    if (InKernel() && options_.uniforms && OneIn(2))
      return "$s" + N(kFirstUniform + Below(options_.uniforms));
    return OneIn(8) ? N(static_cast<uint32_t>(random_())) : S();
  }
  // Four values side by side.
  std::string Four() {
    const uint32_t first = Below(options_.values - 3);
    return "($s" + N(first) + ", $s" + N(first + 1) + ", $s" + N(first + 2) + ", $s" + N(first + 3) + ")";
  }
  // The operands are drawn in their order, whatever the compiler of this test prefers.
  void Op(const std::string& name, std::initializer_list<std::string> operands) {
    std::string text = name;
    for (const std::string& operand : operands) text += (text == name ? " " : ", ") + operand;
    Line(text);
  }

  // ---- functions ----

  void Function() {
    text_ += "function &f" + N(function_) + "(arg_u32 %out)(arg_u64 %at, arg_u32 %in0, arg_u32 %in1) {\n";
    Line("ld_arg_u64 $d8, [%at]");
    for (uint32_t i = 0; i < kArguments; ++i) Line("ld_arg_u32 $s" + N(i) + ", [%in" + N(i) + "]");
    Body(kArguments);
    Line("st_arg_u32 $s0, [%out]");
    text_ += "};\n";
  }

  void Kernel() {
    text_ += "kernel &crowded(kernarg_u64 %data";
    for (uint32_t i = 0; i < options_.uniforms; ++i) text_ += ", kernarg_u32 %u" + N(i);
    text_ += ") {\n";
    Line("workitemabsid_u32 $s0, 0");
    Line("mul_u32 $s0, $s0, " + N(kItemBytes));
    Line("cvt_u64_u32 $d0, $s0");
    Line("ld_kernarg_u64 $d8, [%data]");
    Line("add_u64 $d8, $d8, $d0");
    for (uint32_t i = 0; i < options_.uniforms; ++i)
      Line("ld_kernarg_u32 $s" + N(kFirstUniform + i) + ", [%u" + N(i) + "]");
    Body(0);
    // Coming after the body, this keeps the uniforms in use to the end.
    for (uint32_t i = 0; i < options_.uniforms; ++i)
      Op("mad_u32", {"$s0", "$s0", "3", "$s" + N(kFirstUniform + i)});
    Line("st_global_u32 $s0, [$d8]");
    text_ += "};\n";
  }

  // Leaves the sum of everything in $s0.
  void Body(uint32_t arguments) {
    for (uint32_t i = arguments; i < options_.values; ++i)
      Line("ld_global_u32 $s" + N(i) + ", [$d8+" + N(4 * i) + "]");
    for (uint32_t i = 0; i < kPairs; ++i) Line("ld_global_u64 $d" + N(i) + ", [$d8+" + N(256 + 8 * i) + "]");
    for (uint32_t i = 0; i < kConditions; ++i) Op("cmp_lt_b1_u32", {"$c" + N(i), S(), S()});
    // A jump can land within a loop, past the line that sets its counter, so the counter needs a
    // value on that way too.
    for (uint32_t i = 0; i < kDeepest; ++i) Line("mov_b32 $s" + N(kFirstCounter + i) + ", 2");

    for (uint32_t i = 0; i < options_.statements; ++i) Statement(0);
    // Each cbr needs its label, so those still waiting go here, before the sum.
    Land(0);

    // The factor makes places count, so two values that got swapped usually change the result.
    for (uint32_t i = 1; i < options_.values; ++i) Line("mad_u32 $s0, $s0, 31, $s" + N(i));
    for (uint32_t i = 0; i < kPairs; ++i) Line("st_global_u64 $d" + N(i) + ", [$d8+" + N(256 + 8 * i) + "]");
    for (uint32_t i = 0; i < kConditions; ++i) {
      // Condition i flips bit i of the result. $s1 is free for this, as it is already in the sum.
      Line("cmov_b32 $s1, $c" + N(i) + ", " + N(1u << i) + ", 0");
      Line("xor_b32 $s0, $s0, $s1");
    }
  }

  // ---- the way through a function ----

  void Statement(uint32_t depth) {
    // The label is placed by a later Land, so such a jump only leads forward and can't make an
    // endless loop.
    if (options_.jumps && OneIn(10)) {
      jumps_.push_back(NewLabel());
      return Op("cbr", {C(), jumps_.back()});
    }
    if (!jumps_.empty() && OneIn(4)) return Land(Below(static_cast<uint32_t>(jumps_.size())));
    // A choice that isn't possible at this place falls through to Operation.
    const uint32_t choice = Below(12);
    if (choice < 2 && depth < kDeepest) return If(depth + 1);
    if (choice == 2 && depth < kDeepest) return Loop(depth);
    if (choice == 3 && function_ > 0 && (depth < 2 || InKernel())) return Call();
    // The last two entries are the innermost loop's: drawing 0 picks its end, 1 its next round.
    if (choice == 4 && !ways_.empty()) return Op("cbr", {C(), ways_[ways_.size() - 1 - Below(2)]});
    Operation();
  }

  void Block(uint32_t depth) {
    for (uint32_t i = Below(7); i > 0; --i) Statement(depth);
  }

  void If(uint32_t depth) {
    const std::string otherwise = NewLabel(), end = NewLabel();
    Op("cbr", {C(), otherwise});
    Block(depth);
    Line("brn " + end);
    Label(otherwise);
    if (OneIn(2)) Block(depth);
    Label(end);
  }

  void Loop(uint32_t depth) {
    const std::string counter = "$s" + N(kFirstCounter + depth);
    const std::string again = NewLabel(), next = NewLabel(), end = NewLabel();
    // The counter starts at 0 to 3 and is tested after the body, so 0 and 1 both give one pass.
    // From 0 it goes to -1, hence the signed comparison.
    Op("and_b32", {counter, S(), "3"});
    Label(again);
    ways_.insert(ways_.end(), {next, end});
    Block(depth + 1);
    ways_.resize(ways_.size() - 2);
    Label(next);
    Op("sub_s32", {counter, counter, "1"});
    Op("cmp_gt_b1_s32", {"$c7", counter, "0"});
    // Both tests must hold to go on, so the second can only end the loop sooner.
    if (options_.twoTests) {
      Op("cmp_lt_b1_u32", {"$c6", S(), S()});
      Line("and_b1 $c7, $c7, $c6");
    }
    Op("cbr", {"$c7", again});
    Label(end);
  }

  // Places the labels from the `keep`th on.
  void Land(uint32_t keep) {
    // All these labels land on the same spot. With three waiting and `keep` 1, two are placed.
    for (; jumps_.size() > keep; jumps_.pop_back()) Label(jumps_.back());
  }

  void Call() {
    text_ += "  {\n  arg_u32 %out; arg_u64 %at; arg_u32 %in0; arg_u32 %in1;\n";
    Line("st_arg_u64 $d8, [%at]");
    for (uint32_t i = 0; i < kArguments; ++i) Op("st_arg_u32", {S(), "[%in" + N(i) + "]"});
    // Only functions already written can be drawn, so there is no recursion.
    Line("call &f" + N(Below(function_)) + " (%out) (%at, %in0, %in1)");
    Op("ld_arg_u32", {S(), "[%out]"});
    text_ += "  }\n";
  }

  void Operation() {
    switch (Below(12)) {
      case 0:
        return Op("ld_v4_global_u32", {Four(), "[$d8+" + N(320 + 16 * Below(8)) + "]"});
      case 1:
        return Op("st_v4_global_u32", {Four(), "[$d8+" + N(320 + 16 * Below(8)) + "]"});
      case 2:
        return Op(OneIn(2) ? "add_u64" : "mul_u64", {D(), D(), D()});
      case 3:
        // $d4 lies outside the pairs that D draws, so it is free as a scratch register.
        Op("combine_v2_b64_b32", {"$d4", "(" + S() + ", $s0)"});
        return Op("xor_b64", {D(), D(), "$d4"});
      case 4:
        return Op("cmp_lt_b1_u32", {C(), S(), Any()});
      case 5:
        return Op("cmov_b32", {S(), C(), Any(), S()});
      case 6: {  // two values change places
        const std::string first = S(), second = S();
        Op("mov_b32", {"$s95", first});
        Op("mov_b32", {first, second});
        return Op("mov_b32", {second, "$s95"});
      }
      case 7:
        return Op("mov_b32", {S(), Any()});
      default:
        return Op("mad_u32", {S(), S(), Any(), S()});
    }
  }

  const Options options_;
  std::mt19937 random_;
  std::string text_ = "version 0:95:$full:$large;\n";
  uint32_t function_ = 0;  // that is being written; the kernel is the last
  uint32_t nextLabel_ = 0;
  std::vector<std::string> ways_;   // where continues and breaks lead, those of the innermost loop last
  std::vector<std::string> jumps_;  // labels that are still to be placed
};
