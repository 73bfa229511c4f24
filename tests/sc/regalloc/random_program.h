/*
 * Builds the text of a random program in SSA form while it is constructed; Text() then joins the
 * blocks. A list of live values drives everything: a step replaces one of them by a new result of
 * the same kind, and ifs and loops join the lists of their paths with phis. Block bodies grow
 * through Line() on the current block, while heads are written once the numbers of the successors
 * are known. At the end the values are folded into one word, so that a wrong one is likely to
 * show.
 */
#pragma once
#include <random>
#include <string>
#include <vector>

// Writes programs that compute nonsense from their inputs, with ifs and loops, values of several dwords and
// as many live ones as wanted. Each work-item leaves a word at v0:8.
//
//   SCCFG* cfg = ParseIR(*compiler.get(), RandomProgram({3, 100}).Text());
class RandomProgram {
 public:
  struct Options {
    uint32_t seed = 1;
    uint32_t steps = 40;  // about the number of operations
    uint32_t vectors = 8;
    uint32_t scalars = 4;
    uint32_t pairs = 2;  // vector values of two dwords
    bool branches = true;
  };

  // The order of the draws shapes the program, so a new draw anywhere changes what a seed gives
  // from there on. At least one value is needed if there are steps, as they pick from the list.
  explicit RandomProgram(const Options& options) : options_(options), random_(options.seed) {
    current_ = NewBlock();
    Line("v0:8 = init_opnd");
    Line("v2 = sys_input");
    // The factors are 3, 10, 17 and so on, which gives each vector value and each work-item other
    // numbers.
    for (uint32_t i = 0; i < options.vectors; ++i)
      values_.push_back(Emit(Vector, "v_mul_lo_u32 v2, #" + std::to_string(7 * i + 3)));
    for (uint32_t i = 0; i < options.scalars; ++i)
      values_.push_back(Emit(Scalar, "s_mov_b32 #" + std::to_string(1000 * i + 17)));
    for (uint32_t i = 0; i < options.pairs; ++i) values_.push_back(Emit(Pair, "merge v2, v2"));
    Steps(options.steps, 0);
    Finish();
  }

  // Blocks appear in the order of their creation, which is also that of their numbers.
  std::string Text() const {
    std::string text;
    for (const Block& block : blocks_) text += block.head + "\n" + block.body;
    return text;
  }

 private:
  enum Kind { Vector, Scalar, Pair };
  struct Value {
    Kind kind;
    std::string name;
  };
  struct Block {
    std::string head;
    std::string body;
  };

  // ---- text ----

  uint32_t NewBlock() {
    blocks_.push_back({});
    return static_cast<uint32_t>(blocks_.size() - 1);
  }
  static std::string B(uint32_t block) { return "B" + std::to_string(block); }
  void Line(const std::string& text) { blocks_[current_].body += "  " + text + "\n"; }
  // Ends the current block.
  void LeadTo(const std::string& successors) {
    // The head includes the predecessors given to Begin(): block 6 begun with "B3, B5" and leading
    // to B7 gets "B6 (B3, B5) -> B7".
    blocks_[current_].head = B(current_) + before_ + " -> " + successors;
  }
  void Begin(uint32_t block, const std::string& preds = "") {
    current_ = block;
    before_ = preds.empty() ? "" : " (" + preds + ")";
  }

  static std::string NameOf(Kind kind, uint32_t number) {
    const std::string digits = std::to_string(number);
    // Number 12 gives st12, vt12 or, for a pair, vt12:8 with its size in bytes.
    return kind == Scalar ? "st" + digits : "vt" + digits + (kind == Pair ? ":8" : "");
  }
  Value Emit(Kind kind, const std::string& operation) {
    // Numbers are never used twice, so each name has one definition. Masks take theirs from the
    // same counter.
    const Value value{kind, NameOf(kind, next_++)};
    Line(value.name + " = " + operation);
    return value;
  }

  // ---- operations ----

  uint32_t Below(uint32_t limit) { return random_() % limit; }
  // One dword of any value; of a scalar one when `scalar` is set.
  std::string Read(bool scalar) {
    // Draws until the kind fits. With `scalar` set this ends because Step() asks for scalars just
    // when it has picked one.
    while (true) {
      const Value& value = values_[Below(static_cast<uint32_t>(values_.size()))];
      if (scalar && value.kind != Scalar) continue;
      // A pair is read by its first or its second dword, at byte 0 or 4.
      return value.kind == Pair ? value.name + (Below(2) ? "[0:4]" : "[4:4]") : value.name;
    }
  }

  void Step() {
    // The operands are read before the assignment, so the new value may depend on the one it
    // replaces. Kind and position stay the same, which lets phis match values by index.
    Value& value = values_[Below(static_cast<uint32_t>(values_.size()))];
    static const char* const kVector[] = {"v_add_i32", "v_xor_b32", "v_sub_i32", "v_add_i32", "v_max_u32"};
    static const char* const kScalar[] = {"s_add_i32", "s_xor_b32", "s_sub_i32", "s_add_i32", "s_max_u32"};
    const uint32_t choice = Below(5);
    if (value.kind == Scalar)
      value = Emit(Scalar, std::string(kScalar[choice]) + " " + Read(true) + ", " + Read(true));
    else if (value.kind == Pair)
      value = Emit(Pair, "merge " + Read(false) + ", " + Read(false));
    else if (Below(8) == 0)
      value = Emit(Vector, "v_mov_b32 " + Read(false));
    else
      value = Emit(Vector, std::string(kVector[choice]) + " " + Read(false) + ", " + Read(false));
  }

  void Steps(uint32_t count, uint32_t depth) {
    while (count > 0) {
      // Between 2 and count + 1 steps, cut to what is left: a count of 5 gives 2 to 5.
      const uint32_t inner = std::min(count, 2 + Below(count));
      // An if and a loop each have a chance of 1 in 12. From depth 5 on, or without branches, the
      // 12 leads to a plain step.
      const uint32_t choice = options_.branches && depth < 5 ? Below(12) : 12;
      if (choice == 0)
        If(inner, depth + 1);
      else if (choice == 1)
        Loop(inner, depth + 1);
      else
        Step();
      // An if or a loop pays for all steps inside it, so the total stays near the wanted number.
      count -= choice < 2 ? inner : 1;
    }
  }

  // ---- control flow ----

  void Test(const std::string& left, const std::string& right) {
    const std::string mask = "b" + std::to_string(next_++);
    Line(mask + " = v_cmp_u32.lt " + left + ", " + right);
    Line("if_th_bit1 " + mask);
  }

  void If(uint32_t steps, uint32_t depth) {
    const uint32_t header = NewBlock();
    LeadTo(B(header));
    Begin(header);
    Test(Read(false), Read(false));
    const uint32_t then = NewBlock();
    // Kept as text because the other side's number isn't known until the first side is complete.
    const std::string headerText = B(header) + " -> " + B(then) + ", ";

    const std::vector<Value> before = values_;
    Begin(then);
    Steps(steps / 2, depth);
    // Nested ifs and loops may have moved on to another block. That last one leads to the join,
    // and its predecessors must be saved before Begin() replaces them.
    const uint32_t thenEnd = current_;
    const std::string thenBefore = before_;
    const std::vector<Value> thenValues = values_;

    // The second side starts from the values before the if, as it can't see those of the first.
    values_ = before;
    const uint32_t other = NewBlock();
    Begin(other);
    Steps(steps - steps / 2, depth);
    const uint32_t join = NewBlock();
    LeadTo(B(join));
    const uint32_t otherEnd = current_;
    blocks_[thenEnd].head = B(thenEnd) + thenBefore + " -> " + B(join);
    blocks_[header].head = headerText + B(other) + "  if exit " + B(join);

    Begin(join, B(thenEnd) + ", " + B(otherEnd));
    // Equal names mean that neither side replaced the value, so no phi is needed. The operands
    // follow the order of the join's predecessors, the first side first.
    for (size_t i = 0; i < values_.size(); ++i)
      if (values_[i].name != thenValues[i].name)
        values_[i] = Emit(values_[i].kind, "phi " + thenValues[i].name + ", " + values_[i].name);
  }

  // Runs three times. Values may change places on the back edge.
  void Loop(uint32_t steps, uint32_t depth) {
    const uint32_t before = current_;
    const Value start = Emit(Vector, "v_mov_b32 #0");
    const uint32_t header = NewBlock();
    LeadTo(B(header));

    const std::vector<Value> first = values_;
    const std::string counter = NameOf(Vector, next_++);
    // All values get new names for their phis now, since the body must read them before it is
    // known which of them it changes. The phis are written at the end.
    for (Value& value : values_) value.name = NameOf(value.kind, next_++);
    const std::vector<Value> merged = values_;

    const uint32_t test = NewBlock();
    Begin(test);
    // The counter is 0, 1, 2 when the body runs; at 3 the comparison 2 < 3 holds and leads to the
    // first successor, which leaves.
    Test("#2", counter);
    const uint32_t leave = NewBlock();
    const uint32_t stay = NewBlock();
    blocks_[test].head = B(test) + " -> " + B(leave) + ", " + B(stay) + "  break_if stay " + B(stay);

    Begin(stay);
    Steps(steps, depth);
    const Value next = Emit(Vector, "v_add_i32 " + counter + ", #1");
    // The counter isn't in the list, so an exchange can't disturb the number of iterations.
    if (Below(2)) Exchange();
    const uint32_t footer = NewBlock();
    const uint32_t exit = NewBlock();
    LeadTo(B(footer));
    // The footer stays empty and does nothing but lead back to the header.
    Begin(footer);
    LeadTo(B(header));

    std::string& phis = blocks_[header].body;
    phis += "  " + counter + " = phi " + start.name + ", " + next.name + "\n";
    // The first operand comes from before the loop, the second from the footer, just as the
    // header's predecessors are listed. After an exchange two phis can each need the other's
    // result, which calls for a parallel copy.
    for (size_t i = 0; i < values_.size(); ++i)
      phis += "  " + merged[i].name + " = phi " + first[i].name + ", " + values_[i].name + "\n";
    blocks_[header].head = B(header) + " (" + B(before) + ", " + B(footer) + ") -> " + B(test) +
                           "  loop footer " + B(footer) + " exit " + B(exit);
    blocks_[leave].head = B(leave) + " -> " + B(exit);
    // The exit is reached from the test, not from the body, so the phis of the header are what is
    // live there.
    values_ = merged;
    Begin(exit);
  }
  void Exchange() {
    // Works on neighbours 0 and 1, 2 and 3 and so on; where the kinds differ, both stay.
    for (size_t i = 0; i + 1 < values_.size(); i += 2)
      if (values_[i].kind == values_[i + 1].kind) std::swap(values_[i], values_[i + 1]);
  }

  // Everything counts for the result.
  void Finish() {
    const uint32_t last = NewBlock();
    LeadTo(B(last));
    Begin(last);
    Value sum = Emit(Vector, "v_mov_b32 #1");
    for (const Value& value : values_) {
      const std::string rest = value.kind == Pair ? value.name + "[4:4]" : value.name;
      // Multiplying by 31 before each addition makes the position of a value count, so two values
      // in each other's place change the sum.
      sum = Emit(Vector, "v_mul_lo_u32 " + sum.name + ", #31");
      sum = Emit(Vector, "v_add_i32 " + sum.name + ", " + rest);
    }
    Line("flat_store_dword v0:8, " + sum.name);
    // The last block has no successors, so LeadTo() doesn't fit.
    blocks_[current_].head = B(current_) + before_;
  }

  const Options options_;
  std::mt19937 random_;
  std::vector<Block> blocks_;
  std::vector<Value> values_;  // each is live until the end
  std::string before_;         // the current block's predecessors, where their order matters
  uint32_t current_ = 0;
  uint32_t next_ = 1;
};
