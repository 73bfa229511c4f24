/*
 * Supplies the graphs that the control flow tests share, and the means to build and inspect them.
 * A test takes a text from kShapes or brings its own, and Graph parses it and records both trees
 * of dominators. The test then changes the graph through its blocks and instructions and asks
 * Faults() whether it is still sound. Since a Graph is changed in place, a test that tries many
 * changes builds a new one for each.
 */
#pragma once
#include <stdexcept>

#include "sc/analysis/dominators.h"
#include "sc/ir/parse.h"
#include "sc/ir/verify.h"
#include "sc/sc_test.h"

using namespace sc;

// Control flow of every sort, for tests of what has to work on all of it.
struct Shape {
  const char* name;
  // True where the text describes its loops and ifs as regions. The others branch with bare forks
  // or have an unreachable block, and tests that insert regions skip them.
  bool structured;
  const char* text;
};

// The sources of a phi follow the order of the block's predecessors. In "B1 (B0, B9)" with "vt2 =
// phi vt1, vt6", vt1 comes from B0 and vt6 from the back edge of B9, so reordering one list means
// reordering the other.
inline constexpr Shape kShapes[] = {
    {"line", true, R"(
      B0 -> B1
        vt1 = v_mov_b32 #1
      B1 -> B2
        vt2 = v_mov_b32 vt1
        vt3 = v_mov_b32 vt2
      B2
    )"},
    {"nested ifs", true, R"(
      B0 -> B1
        b1 = v_cmp_u32.eq vt1, #0
      B1 -> B2, B5  if exit B7
        vt2 = v_mov_b32 #2
        if_th_bit1 b1
      B2 -> B3, B4  if exit B4
        vt3 = v_mov_b32 vt2
        if_th_bit0 b1
      B3 -> B4
      B4 -> B7
        vt4 = phi vt2, vt3
        vt5 = v_mov_b32 vt4
      B5 -> B7
        vt6 = v_mov_b32 vt2
        vt7 = v_mov_b32 vt6
      B7 -> B8
        vt8 = phi vt5, vt7
        vt9 = v_mov_b32 vt8
      B8
    )"},
    {"loop with two exits", true, R"(
      B0 -> B1
        vt1 = v_mov_b32 #0
        b1 = v_cmp_u32.eq vt1, #0
      B1 (B0, B9) -> B2  loop footer B9 exit B10
        vt2 = phi vt1, vt6
        vt3 = v_mov_b32 vt2
      B2 -> B3, B4  break_if stay B4
        vt4 = v_mov_b32 vt3
        if_th_bit1 b1
      B3 -> B10
        vt5 = v_mov_b32 vt4
      B4 -> B5
        vt6 = v_mov_b32 vt4
      B5 -> B6, B8  break_if stay B8
        if_th_bit1 b1
      B6 -> B10
      B8 -> B9
      B9 -> B1
        vt7 = v_mov_b32 vt6
      B10 -> B11
        vt8 = phi vt5, vt4
        vt9 = v_mov_b32 vt8
      B11
    )"},
    {"loop with a way out of its header", true, R"(
      B0 -> B1
        vt1 = v_mov_b32 #1
        b1 = v_cmp_u32.eq vt1, #0
      B1 (B0, B4) -> B2, B5  loop footer B4 exit B5
        vt2 = phi vt1, vt4
        vt3 = v_mov_b32 vt2
      B2 -> B3, B6  break_if stay B6
        vt4 = v_mov_b32 vt3
        if_th_bit1 b1
      B3 -> B5
      B6 -> B4
      B4 -> B1
      B5 (B1, B3) -> B7
        vt5 = phi vt3, vt4
        vt6 = v_mov_b32 vt5
      B7
        vt7 = v_mov_b32 vt3
        s_endpgm #0
    )"},
    {"loop in a loop", true, R"(
      B0 -> B1
      B1 (B0, B8) -> B2  loop footer B8 exit B9
      B2 (B1, B13) -> B3  loop footer B13 exit B6
      B3 -> B4, B5  break_if stay B5
        if_th_bit1 b1
      B4 -> B6
      B5 -> B13
      B13 -> B2
      B6 -> B12
      B12 -> B7, B11  break_if stay B11
        if_th_bit1 b1
      B7 -> B9
      B11 -> B8
      B8 -> B1
      B9 -> B10
      B10
    )"},
    {"loop with two entries", false, R"(
      B0 -> B1, B2
        vt1 = v_mov_b32 #0
        b1 = v_cmp_u32.eq vt1, #0
        s_cbranch_fork b1, B2
      B1 (B0, B3) -> B2
        vt2 = phi vt1, vt5
        vt3 = v_mov_b32 vt2
      B2 (B0, B1) -> B3
        vt4 = phi vt1, vt3
        vt5 = v_mov_b32 vt4
      B3 -> B1, B4
        s_cbranch_fork b1, B4
      B4
    )"},
    {"unreachable block", false, R"(
      B0 -> B1, B3
        b1 = v_cmp_u32.eq vt1, #0
        s_cbranch_fork b1, B3
      B1 -> B3
        vt2 = v_mov_b32 #2
      B2 -> B3
        vt3 = v_mov_b32 #3
      B3 (B0, B1, B2) -> B4
        vt4 = phi vt1, vt2, vt3
      B4
    )"},
    {"branches that share a target", false, R"(
      B0 -> B1, B4
        s_cbranch_fork b1, B4
      B1 -> B2, B4
        s_cbranch_fork b1, B4
      B2 -> B3, B5
        s_cbranch_fork b1, B5
      B3 -> B3, B4
        s_cbranch_fork b1, B4
      B4 -> B5
      B5
    )"},
};

// Tests pick shapes by their exact name, so renaming an entry of the table means changing them
// too.
inline const Shape& FindShape(const std::string& name) {
  for (const Shape& shape : kShapes)
    if (shape.name == name) return shape;
  // An unknown name ends the test with that name as the message, and no caller has to check for a
  // missing shape.
  throw std::logic_error(name);
}

// One of these graphs, with the trees of dominators recorded.
struct Graph {
  // The dominators are computed only here. Code that changes the graph afterwards has to keep them
  // right, and Faults() compares them again.
  explicit Graph(const char* text) : cfg(ParseIR(*c.get(), text)) {
    FindDominators(cfg);
    FindPostDominators(cfg);
  }

  // Searches by id, since ids needn't follow the order of the blocks: one shape has B13 between B5
  // and B6. The result is null for an unknown id, which most callers use unchecked.
  SCBlock* operator[](uint32_t id) const {
    for (SCBlock* block : cfg->blocks)
      if (block->id == id) return block;
    return nullptr;
  }
  // Places count from 0, so place 2 is two steps behind the first instruction. The block has to
  // exist, and callers keep the place below the number of its instructions.
  SCInst* Inst(uint32_t block, int place) const {
    SCInst* inst = (*this)[block]->insts.First();
    while (place-- > 0) inst = inst->Next();
    return inst;
  }
  // What is wrong with it.
  std::string Faults() const { return VerifyCFG(*cfg) + VerifyValues(*cfg) + VerifyDominators(*cfg, false); }
  // Not part of Faults(), so a test that cares about the post-dominators has to ask for this as
  // well.
  std::string PostDominatorFaults() const { return VerifyDominators(*cfg, true); }

  // Has to stay declared before cfg: members are initialized in this order, and the initializer of
  // cfg parses into this compiler.
  TestCompiler c;
  SCCFG* cfg;
};

// Joins the ids in the order of the vector: blocks 3 and 7 give "3 7", and an empty vector gives
// an empty string.
inline std::string Names(const Vector<SCBlock*>& blocks) {
  std::string names;
  for (const SCBlock* block : blocks) names += (names.empty() ? "" : " ") + std::to_string(block->id);
  return names;
}
