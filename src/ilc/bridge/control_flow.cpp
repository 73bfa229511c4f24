// Tests, loops that count, jump tables. What follows from the blocks themselves stands in graph.cpp.
#include "ilc/bridge/handlers.h"

namespace ilc {

using namespace sc;

namespace {

struct Comparison {
  SCOpcode opcode;
  SCCmpCond cond;
};
// By RelOp.
constexpr Comparison kComparisons[] = {
    {op::v_cmp_f32, SCCMP_EQ}, {op::v_cmp_f32, SCCMP_NE}, {op::v_cmp_f32, SCCMP_GT},
    {op::v_cmp_f32, SCCMP_GE}, {op::v_cmp_f32, SCCMP_LT}, {op::v_cmp_f32, SCCMP_LE},
    {op::v_cmp_i32, SCCMP_EQ}, {op::v_cmp_i32, SCCMP_NE}, {op::v_cmp_i32, SCCMP_EQ},
    {op::v_cmp_i32, SCCMP_NE}, {op::v_cmp_i32, SCCMP_GT}, {op::v_cmp_i32, SCCMP_GE},
    {op::v_cmp_i32, SCCMP_LT}, {op::v_cmp_i32, SCCMP_LE}, {op::v_cmp_u32, SCCMP_GT},
    {op::v_cmp_u32, SCCMP_GE}, {op::v_cmp_u32, SCCMP_LT}, {op::v_cmp_u32, SCCMP_LE},
};
static_assert(std::size(kComparisons) == RelNone);

SCInst* Branch(IRTranslator& t, SCOpcode opcode, const SCSource& condition, SCBuilder& b) {
  SCInst* branch = b.run(opcode, condition);
  t.graph->AddToRootSet(branch);
  return branch;
}

// Ends the block of an if. Where all lanes take one path, later steps find out.
void Test(IRTranslator& t, const IRInst* inst) {
  const RelOp relation = inst->Data<ComparePayload>().relation;
  if (relation < 0 || relation >= RelNone) t.Unsupported(inst);
  const Comparison comparison = kComparisons[relation];
  const int position = t.FirstPosition(inst, 1);
  const bool withZero = inst->OperationInputs() == 1;
  const bool isForTruths = withZero && comparison.opcode == op::v_cmp_i32 &&
                           (comparison.cond == SCCMP_EQ || comparison.cond == SCCMP_NE);
  if (isForTruths)
    if (SCOperand* mask = t.values.ReadMask(inst, 1, position)) {
      Branch(t, comparison.cond == SCCMP_NE ? op::if_th_bit1 : op::if_th_bit0, mask, t.b);
      return;
    }
  const SCSource a = t.ReadFor(comparison.opcode, 0, inst, 1, position);
  const SCSource with =
      withZero ? SCSource(0) : t.ReadFor(comparison.opcode, 1, inst, 2, t.FirstPosition(inst, 2));
  SCInst* holds = t.b.cmp(comparison.opcode, comparison.cond, a, with);
  Branch(t, op::if_th_bit1, holds, t.b);
}

// The count is known, and a later step unrolls the loop, or finds the best way to count.
void CountUp(IRTranslator& t, const IRInst* inst, SCBlock* header, int before, SCBlock* test) {
  uint32_t times = 0;
  t.IsKnown(inst, 1, t.FirstPosition(inst, 1), &times);
  SCInst* done = MakeSCInst(t.compiler, op::phi);
  done->SetDstReg(0, SCREG_VTEMP, t.compiler->NewTemp(SCREG_VTEMP));
  header->Insert(done);
  SCBuilder b(t.compiler);
  SCInst* next = b.BeforeCF(header->region->footer).vop(op::v_add_i32, done, 1);
  done->SetSrcImmed(static_cast<uint32_t>(before), 0u);
  done->SetSrcOperand(static_cast<uint32_t>(1 - before), next->Dst());
  b.AtEnd(test);
  SCInst* isDone = b.cmp(op::v_cmp_i32, SCCMP_GE, done, times);
  Branch(t, op::if_th_bit1, isDone, b);
}

// Runs the body as often as the input says. The count is the same for all lanes, so a scalar register holds
// what is left of it.
void CountedLoop(IRTranslator& t, const IRInst* inst) {
  SCBlock* header = t.b.block();
  SCBlock* footer = header->region->footer;
  const int before = header->GetPredecessor(0) == footer ? 1 : 0;
  if (SCBlock* test = t.blocks.CountTestOf(inst->block)) return CountUp(t, inst, header, before, test);

  SCBuilder outside(t.compiler);
  outside.BeforeCF(header->GetPredecessor(before));
  uint32_t known;
  SCInst* count =
      t.IsKnown(inst, 1, t.FirstPosition(inst, 1), &known)
          ? outside.sop(op::s_mov_b32, known)
          : outside.sop(op::v_readfirstlane_b32, t.values.Read(inst, 1, t.FirstPosition(inst, 1)));

  SCInst* left = MakeSCInst(t.compiler, op::phi);
  left->SetDstReg(0, SCREG_STEMP, t.compiler->NewTemp(SCREG_STEMP));
  header->Insert(left);
  SCBuilder end(t.compiler);
  SCInst* next = end.BeforeCF(footer).sop(op::s_sub_i32, left, 1);
  left->SetSrcOperand(static_cast<uint32_t>(before), count->Dst());
  left->SetSrcOperand(static_cast<uint32_t>(1 - before), next->Dst());

  SCInst* test = t.b.run(op::if_wv_i32, left, 0);
  test->cond = SCCMP_GT;
  t.graph->AddToRootSet(test);
}

void JumpTable(IRTranslator& t, const IRInst* inst) {
  SCInst* jump = t.b.run(op::tabjmp, t.Uniform(t.Read(inst, 1, t.FirstPosition(inst, 1))));
  jump->SetDstRegWithSize(0, SCREG_UNKNOWN, 0, 4);
  t.graph->AddToRootSet(jump);
}

void Nothing(IRTranslator&, const IRInst*) {}

// Within one block of the graph, it is another name for a value.
void Merge(IRTranslator& t, const IRInst* phi) {
  const Block* block = phi->block;
  if (block->predecessors.size() != 1 || t.blocks.Of(block) != t.blocks.Of(block->predecessors.begin()[0]))
    return;
  for (int c = 0; c < 4; ++c)
    if (phi->mask[c] == kWritten) t.values.SetSame(phi, c, 1, c);
}

constexpr Handler kRows[] = {
    {IrCmp2, Test},          {IrCmp1D, Test},          {IrCmp1S, Test}, {IrLoopStart, CountedLoop},
    {IrWhileStart, Nothing}, {IrJumpTable, JumpTable}, {IrPhi, Merge},  {IrCalleeDef, Nothing},
    {IrEntry, Nothing},      {IrExit, Nothing},
};

}  // namespace

const Handlers kControlFlowHandlers = kRows;

}  // namespace ilc
