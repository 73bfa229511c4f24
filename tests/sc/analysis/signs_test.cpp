#include "sc/analysis/signs.h"

#include <gtest/gtest.h>

#include <random>

#include "growth.h"
#include "sc/analysis/ranges.h"
#include "sc/emit/program.h"
#include "sc/ir/print.h"
#include "sc/opt/alu_eval.h"

namespace {

struct Number {
  SCOperand* operand;
  uint32_t word;
  bool overflowed;  // on the way
};

// What a sum or product would be if it didn't wrap around.
int64_t ExactResult(const SCInst* inst, const AluEvaluator::Sources& sources, uint32_t word) {
  const int64_t a = static_cast<int32_t>(sources[0]), b = static_cast<int32_t>(sources[1]);
  const int64_t narrowProduct = (a & 0xffffff) * (b & 0xffffff);
  if (inst->Is(op::v_add_i32, op::s_add_i32, op::s_add_u32)) return a + b;
  if (inst->Is(op::v_mul_lo_u32, op::v_mul_lo_i32, op::s_mul_i32)) return a * b;
  if (inst->Is(op::v_lshl_b32, op::s_lshl_b32)) return a * (int64_t{1} << (b & 31));
  if (inst->Is(op::v_mul_u32_u24)) return narrowProduct;
  if (inst->Is(op::v_mad_u32_u24)) return narrowProduct + static_cast<int32_t>(sources[2]);
  return static_cast<int32_t>(word);
}

// Random arithmetic on a lane's number, bytes and words. Only what overflows on its way to an index may be
// negative unnoticed. Behind a shift to the right it doesn't matter that bits got lost before.
TEST(Signs, HoldForNumbersThatDontOverflow) {
  std::mt19937 random(1);
  const auto below = [&](size_t count) { return static_cast<uint32_t>(random() % count); };
  TestCompiler compiler;
  std::vector<SCOpcode> opcodes;  // others may always give a negative number
  for (int number = 0; number < op::kCount; ++number) {
    const SCOpcodeInfo& info = SCOpcodeInfoTable::Get(static_cast<SCOpcode>(number));
    if (!(info.flags & SCOP_ALU) || info.inputs < 1 || info.inputs > 3 || info.outputWidth != 4) continue;
    const auto opcode = static_cast<SCOpcode>(number);
    const ValueRange bit = {0, 1}, range = RangeOfResult(MakeSCInst(compiler.get(), opcode), {bit, bit, bit});
    if (range.most - range.least < UINT32_MAX) opcodes.push_back(opcode);
  }
  int known = 0;
  for (int round = 0; round < 2000; ++round) {
    Program program(SCCHIP_BRIMMEL, R"(
        B0
          vt1 = lane_id
          vt2 = buffer_load_ubyte vt1, s4:16, #0
          vt3 = buffer_load_sbyte vt1, s4:16, #0
          vt4 = buffer_load_dword vt1, s4:16, #0
          s_endpgm #0)");
    SCBlock* block = program.compiler->cfg->blocks.First();
    std::vector<Number> numbers;
    for (uint32_t word : {below(64), below(256), below(256) - 128, below(UINT32_MAX)}) {
      const SCInst* leaf = numbers.empty() ? block->insts.First() : numbers.back().operand->Def()->Next();
      numbers.push_back({leaf->Dst(), word, false});
    }
    AluEvaluator math(program.compiler.get());
    for (int i = 0; i < 40; ++i) {
      SCInst* inst = MakeSCInst(program.compiler.get(), opcodes[below(opcodes.size())]);
      const SCOpcodeInfo& info = inst->Info();
      inst->SetDstReg(0, info.flags & SCOP_SCALAR ? SCREG_STEMP : SCREG_VTEMP, 100 + i);
      AluEvaluator::Sources sources = {};
      bool overflowed = false;
      for (uint32_t k = 0; k < info.inputs; ++k) {
        const Number& number = numbers[below(numbers.size())];
        if (info.inputWidths[k] != 4 || random() % 2) {
          sources[k] = info.inputWidths[k] == 8 ? -uint64_t{below(2)} : below(size_t{2} << below(32));
          inst->SetSrcImmed(k, sources[k]);
        } else {
          inst->SetSrcOperand(k, number.operand);
          sources[k] = number.word;
          overflowed |= number.overflowed;
        }
      }
      if (!math.EvalInst(inst, sources)) continue;
      const auto word = static_cast<uint32_t>(math.aluOut.result);
      if (inst->Is(op::v_lshr_b32, op::s_lshr_b32, op::v_ashr_i32, op::s_ashr_i32, op::v_bfe_u32,
                   op::v_bfe_i32, op::v_mul_hi_i32))
        overflowed &= word == sources[0];
      overflowed |= ExactResult(inst, sources, word) != static_cast<int32_t>(word);
      block->InsertBeforeCF(inst);
      numbers.push_back({inst->Dst(), word, overflowed});
    }
    Signs signs(program.compiler->cfg);
    for (const Number& number : numbers) {
      if (signs.MayBeNegative(number.operand->Def())) continue;
      ++known;
      ASSERT_TRUE(number.overflowed || static_cast<int32_t>(number.word) >= 0)
          << ToText(*number.operand->Def()) << " gives " << number.word << " in\n"
          << ToText(*program.compiler->cfg);
    }
  }
  EXPECT_GE(known, 1000);
}

// As where a loop has thousands of breaks.
TEST(Signs, TakeTimeByTheLengthOfPhis) {
  const auto secondsFor = [](int count) {
    Program program(SCCHIP_BRIMMEL, "B0\n  vt1 = lane_id\n  s_endpgm #0");
    SCBlock* block = program.compiler->cfg->blocks.First();
    SCOperand* lane = block->insts.First()->Dst();
    SCInst* phi = MakeSCInst(program.compiler.get(), op::phi);
    phi->SetDstReg(0, SCREG_VTEMP, 2);
    for (int i = 0; i < count; ++i) {
      SCInst* value = MakeSCInst(program.compiler.get(), op::v_ashr_i32);
      value->SetDstReg(0, SCREG_VTEMP, 3 + i);
      value->SetSrcOperand(0, lane);
      value->SetSrcImmed(1, 1);
      block->InsertBeforeCF(value);
      phi->SetSrcOperand(static_cast<uint32_t>(i), value->Dst());
    }
    block->InsertBeforeCF(phi);
    const double start = processorSeconds();
    EXPECT_TRUE(Signs(program.compiler->cfg).MayBeNegative(phi));
    return processorSeconds() - start;
  };
  EXPECT_TRUE(growsByLength(secondsFor, 2000));
}

}  // namespace
