#include <gtest/gtest.h>

#include <map>

#include "../graph.h"

namespace ilc {
namespace {

// Every read is in the list of what it reads, and nothing else is.
void ExpectReadersRight(CFG* cfg) {
  std::map<const IRInst*, int> reads;
  for (Block* block : cfg->blocks)
    for (IRInst* inst : block->insts)
      for (int i = 1; i <= inst->NumInputs(); ++i)
        if (inst->GetParm(i)) ++reads[inst->GetParm(i)];
  for (Block* block : cfg->blocks) {
    for (IRInst* inst : block->insts) {
      EXPECT_EQ(inst->NumUses(), reads[inst]) << inst->info->name << ' ' << inst->id;
      int listed = 0;
      for (Operand* use = inst->readers().first(); use; use = use->NextReader()) {
        EXPECT_EQ(use->parm(), inst);
        EXPECT_EQ(&use->reader()->In(use->reader()->IndexOf(*use)), use);
        ++listed;
      }
      EXPECT_EQ(listed, inst->NumUses());
    }
  }
}

TEST(IRInst, ReadersFollowEveryEditOfTheInputs) {
  TestGraph graph;
  Block* block = graph->entry;
  const auto make = [&](Op op) {
    IRInst* inst = NewIRInst(op, graph.get());
    block->Append(inst);
    return inst;
  };
  IRInst* a = make(IrLoadTemp);
  IRInst* b = make(IrLoadTemp);
  IRInst* memory = make(IrMemInit);
  IRInst* sum = make(IrAddFloat);
  sum->SetParm(1, a);
  sum->SetParm(2, a);
  sum->SetPWInput(b);
  EXPECT_EQ(a->NumUses(), 2);
  EXPECT_EQ(sum->OperationInputs(), 2);

  // A resource stands before the partial write.
  EXPECT_EQ(sum->AddResource(memory), 3);
  EXPECT_EQ(sum->GetPWInput(), b);
  ExpectReadersRight(graph.get());

  // So do the inputs of a wider operation.
  sum->SetOpCode(IrMulAddFloat);
  EXPECT_EQ(sum->NumInputs(), 5);
  EXPECT_EQ(sum->GetParm(3), nullptr);
  EXPECT_EQ(sum->GetParm(4), memory);
  EXPECT_EQ(sum->GetPWInput(), b);
  sum->SetOpCode(IrMovFloat);
  EXPECT_EQ(sum->NumInputs(), 3);
  ExpectReadersRight(graph.get());

  IRInst* copy = Clone(sum);
  block->Append(copy);
  EXPECT_EQ(copy->GetPWInput(), b);
  a->ReplaceUses(b);
  EXPECT_EQ(a->NumUses(), 0);
  ExpectReadersRight(graph.get());

  sum->Kill();
  ExpectReadersRight(graph.get());
}

TEST(IRInst, LiteralsOfEqualValuesAreShared) {
  TestGraph graph;
  IRInst* first = NewIRInst(IrMulAddFloat, graph.get());
  SetConstArg(first, 1, {Konst::OfFloat(1), Konst::OfFloat(0), Konst::OfFloat(0.5f), Konst::OfFloat(1)});
  SetConstArg(first, 2, 0.5f);
  first->In(2).negate = true;
  EXPECT_EQ(first->GetParm(1), first->GetParm(2));
  EXPECT_EQ(first->In(1).swizzle, (SwizzleOrMaskInfo{{0, 1, 2, 0}}));

  ChannelNumberReps values;
  ASSERT_TRUE(SrcIsConstGetValue(first, 2, kWriteAll, &values));
  EXPECT_EQ(values.value[3].AsFloat(), -0.5f);
  Konst value;
  EXPECT_FALSE(SrcIsDuplicatedConst(first, 1, kWriteAll, &value));
  EXPECT_TRUE(SrcIsDuplicatedConst(first, 1, ScalarMask[3], &value));
  EXPECT_EQ(value, Konst::OfFloat(1));
}

TEST(CFG, EdgesKeepThePhisInputsInTheirPlaces) {
  TestGraph graph;
  Block* left = graph->NewBlock();
  Block* right = graph->NewBlock();
  graph->InsertAfter(graph->entry, left);
  graph->InsertAfter(left, right);
  graph->MakeEdge(graph->entry, left);
  graph->MakeEdge(graph->entry, right);
  graph->MakeEdge(left, graph->exit);
  graph->MakeEdge(right, graph->exit);
  IRInst* a = NewIRInst(IrLoadTemp, graph.get());
  IRInst* b = NewIRInst(IrLoadTemp, graph.get());
  IRInst* phi = NewIRInst(IrPhi, graph.get());
  phi->AddInput(a);
  phi->AddInput(b);
  graph->exit->Append(phi);

  Block* middle = graph->NewBlock();
  graph->InsertAfter(left, middle);
  graph->SplitEdge(left, graph->exit, middle);
  EXPECT_EQ(graph->exit->WhichPredecessor(middle), 0);
  EXPECT_EQ(phi->GetParm(1), a);
  graph->RemoveEdge(middle, graph->exit);
  EXPECT_EQ(phi->NumInputs(), 1);
  EXPECT_EQ(phi->GetParm(1), b);
  graph->MakeEdge(middle, graph->exit);
  EXPECT_EQ(phi->NumInputs(), 2);
  const auto& order = graph->ReversePostOrder();
  EXPECT_EQ(order[0], graph->entry);
  EXPECT_EQ(order.begin()[order.size() - 1], graph->exit);
}

}  // namespace
}  // namespace ilc
