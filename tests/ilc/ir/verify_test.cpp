#include "ilc/ir/verify.h"

#include <gtest/gtest.h>

#include "../graph.h"
#include "ilc/ir/parse.h"
#include "ilc/ssa/build_ssa.h"

namespace ilc {
namespace {

constexpr const char* kLoops = R"(compute
B0 ENTRY -> B1
  R[1] = IrMovFloat 0i
B1 LOOP_HEADER (B0, B10) -> B2, B11 {footer B10, exit B12}
  IrLoopStart 12i
B2 IF_HEADER -> B3, B4 {then B3, else B4, footer B9}
  IrCmp1D R[1].xxxx {relation int_eq}
B3 -> B9
B4 LOOP_HEADER (B2, B6) -> B5, B7 {footer B6, exit B8}
  IrLoopStart 3i
B5 -> B6
  R[1] = IrAddInt R[1], 1i
B6 LOOP_FOOTER -> B4
B7 -> B8
B8 POST_LOOP_FOOTER -> B9
B9 IF_FOOTER -> B10
B10 LOOP_FOOTER -> B1
B11 -> B12
B12 POST_LOOP_FOOTER -> B13
B13 EXIT
)";

std::unique_ptr<TestGraph> Read(const char* text) {
  auto graph = std::make_unique<TestGraph>();
  EXPECT_EQ(ParseIR(text, graph->get()), "");
  return graph;
}

Block* FirstOf(TestGraph& graph, BlockKind kind) {
  for (Block* block : graph->blocks)
    if (block->Is(kind)) return block;
  return nullptr;
}

TEST(Verify, NamesWhatIsWrong) {
  const struct {
    void (*damage)(TestGraph& graph);
    const char* fault;
  } kCases[] = {
      {[](TestGraph&) {}, ""},
      {[](TestGraph& graph) { graph->exit->predecessors.clear(); }, "unknown to"},
      {[](TestGraph& graph) {
         Block* footer = FirstOf(graph, BlockKind::IfFooter);
         Block* end = footer->Next();
         footer->sc::DListNode::Remove();
         graph->InsertAfter(end, footer);
       },
       "ends a loop that isn't the innermost"},
      {[](TestGraph& graph) {
         Block* header = FirstOf(graph, BlockKind::LoopHeader);
         header->Append(NewIRInst(IrMovFloat, graph.get()));
       },
       "goes on behind"},
      {[](TestGraph& graph) { FirstOf(graph, BlockKind::LoopHeader)->insts.First()->AddInput(); },
       "has other predecessors than"},
      {[](TestGraph& graph) {
         // The loop's body adds 1 to what holds there: now it reads its own result.
         for (Block* block : graph->blocks)
           for (IRInst* inst : block->insts)
             if (inst->op() == IrAddInt) inst->SetParm(1, inst);
       },
       "reads too soon in"},
      {[](TestGraph& graph) {
         for (Block* block : graph->blocks)
           for (IRInst* inst : block->insts)
             if (inst->op() == IrAddInt) return inst->Kill();
       },
       "reads what is gone in"},
  };
  for (const auto& c : kCases) {
    const auto graph = Read(kLoops);
    EXPECT_EQ(Verify(graph->get()), "");
    BuildSSA(graph->get());
    c.damage(*graph);
    const std::string faults = Verify(graph->get());
    EXPECT_NE(faults.find(c.fault), std::string::npos) << c.fault << "\n" << faults;
    EXPECT_EQ(faults.empty(), !*c.fault) << faults;
  }
}

TEST(Frequencies, LoopsRaiseThemAndIfsLowerThem) {
  const auto graph = Read(kLoops);
  graph->get()->ComputeFrequencies();
  std::string depths, frequencies;
  for (const Block* block : graph->get()->blocks) {
    depths += std::to_string(block->loopDepth);
    frequencies += std::to_string(block->frequency);
  }
  EXPECT_EQ(depths, "01112221111000");
  EXPECT_EQ(frequencies, "46657775566444");
}

}  // namespace
}  // namespace ilc
