#pragma once
#include <random>
#include <string>
#include <vector>

// Writes programs in which the lanes of a wave take different paths: ifs and loops in each other, breaks,
// continues, branches that all lanes take together, and lane masks that are read long after they were made.
// Variables have several definitions, so BuildSSA has to run. Each work-item leaves a word at v0:8.
class RandomFlow {
 public:
  // With or without regions.
  RandomFlow(uint32_t seed, bool structured) : random_(seed) {
    Begin(NewId());
    Line("v0:8 = init_opnd");
    Line("v2 = sys_input");
    for (uint32_t i = 0; i < kValues; ++i)
      Line(Value(i) + " = v_mul_lo_u32 v2, #" + std::to_string(2654435761u * (i + 1) >> 8));
    for (uint32_t i = 0; i < kMasks; ++i) Line(Mask(i) + " = v_cmp_u32.lt " + AnyValue() + ", " + AnyValue());
    if (structured)
      Statements(12, 0);
    else
      Jumps(3 + Below(8));
    Finish();
  }

  std::string Text() const {
    std::string text;
    for (const Block& block : blocks_) {
      text += "B" + std::to_string(block.id);
      for (size_t i = 0; i < block.succs.size(); ++i)
        text += (i ? ", B" : " -> B") + std::to_string(block.succs[i]);
      text += "  " + block.note + "\n" + block.body;
    }
    return text;
  }

 private:
  static constexpr uint32_t kValues = 5, kMasks = 3;

  struct Block {
    uint32_t id;
    std::vector<uint32_t> succs;
    std::string note;
    std::string body;
  };
  struct Loop {
    uint32_t exit;
    uint32_t footer;
    std::string round;  // the number of the iteration
    size_t ifs;         // open ones around it
  };

  // ---- text ----

  uint32_t Below(uint32_t limit) { return random_() % limit; }
  uint32_t NewId() { return nextId_++; }
  void Begin(uint32_t id) { blocks_.push_back({id, {}, "", ""}); }
  void Line(const std::string& text) { blocks_.back().body += "  " + text + "\n"; }
  static std::string Name(uint32_t id) { return "B" + std::to_string(id); }
  static std::string Value(uint32_t i) { return "vt" + std::to_string(i + 1); }
  static std::string Mask(uint32_t i) { return "b" + std::to_string(i + 1); }
  std::string AnyValue() { return Value(Below(kValues)); }
  std::string AnyMask() { return Mask(Below(kMasks)); }

  // ---- without control flow ----

  void Compare(const std::string& mask) {
    static const char* const kConds[] = {"lt", "ge", "eq", "gt"};
    Line("vt90 = v_and_b32 " + AnyValue() + ", #7");
    Line(mask + " = v_cmp_u32." + kConds[Below(4)] + " vt90, #" + std::to_string(Below(8)));
  }

  void Step() {
    static const char* const kOps[] = {"v_add_i32", "v_xor_b32", "v_mul_lo_u32", "v_sub_i32"};
    static const char* const kMaskOps[] = {"s_and_b64", "s_or_b64", "s_xor_b64", "s_andn2_b64"};
    switch (Below(8)) {
      case 0:
      case 1:
        return Compare(AnyMask());
      case 2:
        return Line(AnyMask() + " = " + kMaskOps[Below(4)] + " " + AnyMask() + ", " + AnyMask());
      case 3:
        return Line(AnyMask() + " = s_not_b64 " + AnyMask());
      case 4:
      case 5:
        return Line(AnyValue() + " = v_cndmask_b32 " + AnyMask() + ", " + AnyValue() + ", " + AnyValue());
      default:
        return Line(AnyValue() + " = " + kOps[Below(4)] + " " + AnyValue() + ", " + AnyValue());
    }
  }

  // ---- regions ----

  void Statements(uint32_t count, uint32_t depth) {
    for (uint32_t i = 0; i < count; ++i) {
      const uint32_t choice = depth < 5 ? Below(9) : 9;
      if (choice < 3)
        If(depth + 1);
      else if (choice == 3)
        While(depth + 1);
      else
        Step();
    }
  }

  void Branch() {
    if (!loops_.empty() && Below(4) == 0)  // the same for all lanes that are here
      return Line("if_wv_u32.eq " + loops_.back().round + ", #" + std::to_string(Below(4)));
    std::string mask = AnyMask();
    if (Below(3)) Compare(mask = "b9");
    Line((Below(2) ? "if_th_bit1 " : "if_th_bit0 ") + mask);
  }

  // The last block goes on to the join, unless the lanes leave the loop or its iteration.
  bool EndPart(uint32_t join, bool mayLeave) {
    const bool leaves = mayLeave && !loops_.empty() && Below(3) == 0;
    if (!leaves) {
      blocks_.back().succs = {join};
      return true;
    }
    const Loop& loop = loops_.back();
    blocks_.back().succs = {Below(4) ? loop.exit : loop.footer};
    for (size_t i = loop.ifs; i < leaving_.size(); ++i) leaving_[i] = true;
    return false;
  }

  void If(uint32_t depth) {
    const uint32_t header = NewId(), then = NewId(), other = NewId(), join = NewId();
    blocks_.back().succs = {header};
    Begin(header);
    Branch();
    blocks_.back().succs = {then, other};
    const size_t place = blocks_.size() - 1;
    leaving_.push_back(false);
    Begin(then);
    Statements(Below(4), depth);
    const bool goesOn = EndPart(join, true);
    Begin(other);
    Statements(Below(2) ? 0 : Below(4), depth);
    EndPart(join, goesOn);
    Begin(join);
    blocks_[place].note = (leaving_.back() ? "break_if stay " : "if exit ") + Name(join);
    leaving_.pop_back();
  }

  // The lanes run as long as the number of the iteration isn't above a limit: their own or the same for all.
  void TestRound(const std::string& round, bool leaveFirst) {
    if (Below(2)) {
      Line("vt91 = v_and_b32 " + Value(0) + ", #3");
      Line("b9 = v_cmp_u32.gt " + round + ", vt91");
      Line(leaveFirst ? "if_th_bit1 b9" : "if_th_bit0 b9");
    } else {
      Line((leaveFirst ? "if_wv_u32.gt " : "if_wv_u32.le ") + round + ", #2");
    }
  }

  void While(uint32_t depth) {
    const uint32_t header = NewId(), body = NewId(), footer = NewId(), unused = NewId(), exit = NewId();
    const std::string round = "vt" + std::to_string(100 + header);
    const std::string limit = "vt" + std::to_string(1000 + header);
    Line(round + " = v_mov_b32 #0");
    Line(limit + " = v_and_b32 " + Value(0) + ", #3");
    blocks_.back().succs = {header};
    loops_.push_back({exit, footer, round, leaving_.size()});

    // A header may have an exit edge, which is taken only where it has a test.
    const bool headerLeads = Below(3) == 0, headerTests = headerLeads && Below(2);
    Begin(header);
    if (headerTests) TestRound(round, false);
    blocks_.back().succs = {body};
    if (headerLeads) blocks_.back().succs.push_back(unused);
    blocks_.back().note = "loop footer " + Name(footer) + " exit " + Name(exit);
    Begin(body);
    if (!headerTests) {
      const uint32_t out = NewId(), stay = NewId();
      if (Below(2)) {
        TestRound(round, true);
      } else {  // a loop that only counts
        Line("b9 = v_cmp_u32.gt " + round + ", " + limit);
        const uint32_t test = NewId();
        blocks_.back().succs = {test};
        Begin(test);
        Line("if_th_bit1 b9");
      }
      blocks_.back().succs = {out, stay};
      blocks_.back().note = "break_if stay " + Name(stay);
      Begin(out);
      blocks_.back().succs = {exit};
      Begin(stay);
    }
    Line(round + " = v_add_i32 " + round + ", #1");
    Statements(1 + Below(5), depth);
    blocks_.back().succs = {footer};
    Begin(footer);
    blocks_.back().succs = {header};
    if (headerLeads) {
      Begin(unused);
      blocks_.back().succs = {exit};
    }
    Begin(exit);
    loops_.pop_back();
  }

  // ---- any jumps ----

  // Every block but the last ends in a branch to any other one. Back edges are taken a few times only.
  void Jumps(uint32_t count) {
    std::vector<uint32_t> ids;
    for (uint32_t i = 0; i < count; ++i) ids.push_back(NewId());
    Line("vt99 = v_mov_b32 #0");
    blocks_.back().succs = {ids[0]};
    for (uint32_t i = 0; i + 1 < count; ++i) {
      Begin(ids[i]);
      for (uint32_t steps = Below(4); steps > 0; --steps) Step();
      Line("vt99 = v_add_i32 vt99, #1");
      Compare("b9");
      Line("b8 = v_cmp_u32.lt vt99, #12");
      Line("b9 = s_and_b64 b9, b8");
      // Copies for phis need a block on each edge.
      const uint32_t fork = NewId(), on = NewId(), away = NewId();
      blocks_.back().succs = {fork};
      Begin(fork);
      Line("s_cbranch_fork b9, " + Name(away));
      blocks_.back().succs = {on, away};
      Begin(on);
      blocks_.back().succs = {ids[i + 1]};
      Begin(away);
      blocks_.back().succs = {ids[Below(count)]};
    }
    Begin(ids.back());
  }

  // Everything counts for the result.
  void Finish() {
    const uint32_t last = NewId();
    blocks_.back().succs = {last};
    Begin(last);
    Line("vt90 = v_mov_b32 #1");
    for (uint32_t i = 0; i < kValues + kMasks; ++i) {
      Line("vt90 = v_mul_lo_u32 vt90, #31");
      if (i >= kValues) Line("vt91 = v_cndmask_b32 " + Mask(i - kValues) + ", #3, #5");
      Line("vt90 = v_add_i32 vt90, " + (i < kValues ? Value(i) : "vt91"));
    }
    Line("vt91 = v_lshl_b32 v2, #2");
    Line("vt91 = v_add_i32 v0, vt91");
    Line("vt92:8 = merge vt91, v0:8[4:4]");
    Line("flat_store_dword vt92:8, vt90");
  }

  std::mt19937 random_;
  std::vector<Block> blocks_;  // in the layout
  uint32_t nextId_ = 0;
  std::vector<Loop> loops_;
  std::vector<bool> leaving_;  // for each open if, whether lanes leave the loop in it
};
