// What the compiler knows of operations, against what they mean.
#include "ilc/opt/rules/rules.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>

#include "../interp.h"
#include "../steps.h"
#include "ilc/ir/parse.h"
#include "ilc/ir/print.h"
#include "ilc/opt/rules/rule_rows.h"
#include "ilc/opt/values/doubles.h"
#include "ilc/opt/values/operations.h"

namespace ilc {
namespace {

constexpr uint32_t kNumbers[] = {
    0,          1,          2,          3,          7,          31,         32,         255,
    0x10000,    0x7FFFFFFF, 0x80000000, 0x80000001, 0xFFFFFFFF, 0xFFFFFFFE, 0x3F800000, 0xBF800000,
    0x40000000, 0xC0400000, 0x3F000000, 0xBF200000, 0x40490FDB, 0x4B800001, 0x4F000000, 0xCF000000,
    0x7F7FFFFF, 0x7F800000, 0xFF800000, 0x7FC00000, 0x00800000, 0x12345678, 0xC2F6E979};
constexpr uint32_t kCount = std::size(kNumbers);

float AsFloat(uint32_t bits) { return NumberRep{bits}.AsFloat(); }

// The host's functions of floats are good to about the last bit.
bool IsApproximate(Op op) {
  switch (op) {
    case IrRecipSqrtIEEE:
    case IrRecipSqrtClamp:
    case IrRecipSqrtFF:
    case IrExp:
    case IrLogIEEE:
    case IrLogClamp:
    case IrSin:
    case IrCos:
      return true;
    default:
      return false;
  }
}

TEST(Operations, FoldToWhatTheyCompute) {
  TestGraph graph;
  for (int number = 1; number < kOpCount; ++number) {
    const Op op = static_cast<Op>(number);
    if (!IsFunctionOfChannels(op)) continue;
    const ChannelOp compute = FindChannelOp(op);
    ASSERT_TRUE(compute) << number;
    const OpcodeInfo& info = graph->ops().Info(op);
    int folded = 0;
    for (uint32_t k = 0; k < kCount * kCount * 4; ++k) {
      const uint32_t in[3] = {kNumbers[k % kCount], kNumbers[k / kCount % kCount],
                              kNumbers[(k * 7 + k / 31) % kCount]};
      Expression e = {op, info.shape.operationInputs, 0, false, 0, 0, false, {}};
      for (int i = 0; i < 3; ++i) e.in[i].value = Value::OfBits(in[i]);
      uint32_t got;
      if (!Evaluate(e, &got)) continue;
      ++folded;
      const uint32_t expected = compute(in[0], in[1], in[2]);
      // The host loses the fraction of a large angle when it multiplies it.
      if ((op == IrSin || op == IrCos) && std::fabs(AsFloat(in[0])) > 8) continue;
      // Nor does it care which zero is the larger one.
      if ((op == IrMaxDx10 || op == IrMinDx10) && got << 1 == 0 && expected << 1 == 0) continue;
      if (IsApproximate(op) &&
          std::fabs(AsFloat(got) - AsFloat(expected)) <= 3e-7f * std::fabs(AsFloat(expected)) + 3e-7f)
        continue;
      ASSERT_EQ(got, expected) << info.name << std::hex << " " << in[0] << " " << in[1] << " " << in[2];
    }
    constexpr Op kOnlyCompared[] = {IrDivIEEE, IrSqrtIEEE, IrF2IntRpi, IrDivI32, IrModI32, IrMsad, IrClass};
    const bool isCompared = std::count(std::begin(kOnlyCompared), std::end(kOnlyCompared), op) != 0;
    EXPECT_EQ(folded > 0, !isCompared) << info.name;
  }
}

TEST(Operations, FoldDoublesToWhatTheyCompute) {
  constexpr uint64_t kDoubles[] = {0,
                                   0x8000000000000000,
                                   0x3FF0000000000000,
                                   0xBFF8000000000000,
                                   0x3FD5555555555555,
                                   0x41DFFFFFFFC00000,
                                   0x41F0000000000000,
                                   0xC1E0000000200000,
                                   0x7FEFFFFFFFFFFFFF,
                                   0x0010000000000000,
                                   0x7FF0000000000000,
                                   0x7FF8000000000000,
                                   0x0000000000000001,
                                   0x36A0000000000000,
                                   0x400921FB54442D18};
  TestGraph graph;
  int operations = 0;
  for (int number = 1; number < kOpCount; ++number) {
    const Op op = static_cast<Op>(number);
    const DoubleOperation* operation = FindDoubleOperation(op);
    if (!operation) continue;
    ++operations;
    const IRInst* inst = NewIRInst(op, graph.get());
    const WideOp compute = FindWideOp(op);
    ASSERT_TRUE(compute) << inst->info->name;
    int folded = 0;
    for (const uint64_t a : kDoubles)
      for (const uint64_t b : kDoubles) {
        const uint64_t in[3] = {IsNarrow(*operation) ? a >> 32 : a, b,
                                kDoubles[(a >> 52) % std::size(kDoubles)]};
        uint64_t got;
        if (!Evaluate(*operation, inst, in, &got)) continue;
        ++folded;
        const uint64_t expected = compute(in[0], in[1], in[2]);
        // The host doesn't care which zero is the larger one.
        if ((op == IrMaxFlt64 || op == IrMinFlt64) && got << 1 == 0 && expected << 1 == 0) continue;
        ASSERT_EQ(got, expected) << inst->info->name << std::hex << " " << in[0] << " " << in[1] << " "
                                 << in[2];
      }
    EXPECT_GT(folded, 0) << inst->info->name;
  }
  EXPECT_EQ(operations, 21);
}

// Terms are constants, or x and y with any signs.
TEST(Rules, LeaveAnOperationItsNumber) {
  for (const bool isFast : {false, true}) {
    TestGraph graph;
    SetOptions(graph, isFast);
    ASSERT_EQ(graph.compiler.get()->OptFlagIsOn(sc::SCFLAG_NO_IEEE), isFast);
    IRInst* const x = NewIRInst(IrUnpack0, graph.get());
    uint32_t random = 1;
    const auto next = [&random](uint32_t count) {
      random ^= random << 13, random ^= random >> 17, random ^= random << 5;
      return random % count;
    };
    int simplified = 0;
    for (int k = 0; k < 1'000'000; ++k) {
      const Op op = static_cast<Op>(1 + next(kOpCount - 1));
      if (!IsFunctionOfChannels(op)) continue;
      const uint32_t values[2] = {kNumbers[next(kCount)], kNumbers[next(kCount)]};
      const auto read = [&](const Term& term) {
        uint32_t bits = term.value.IsConstant() ? term.value.bits : values[term.value.channel];
        if (term.absolute) bits &= 0x7FFFFFFF;
        return term.negate ? bits ^ 0x80000000 : bits;
      };
      const auto compute = [&](const Expression& e) {
        return FindChannelOp(e.op)(read(e.in[0]), read(e.in[1]), read(e.in[2]));
      };
      Expression before = {op, graph->ops().Info(op).shape.operationInputs, 0, false, 0, 0, false, {}};
      for (int i = 0; i < before.count; ++i)
        before.in[i] = {
            next(3) == 0 ? Value::OfBits(kNumbers[next(kCount)]) : Value::Of(x, static_cast<int>(next(2))),
            next(4) == 0, next(6) == 0};
      Expression after = before;
      Simplify(&after, graph.get());
      if (after.op == before.op) continue;
      ++simplified;
      const uint32_t expected = compute(before), got = compute(after);
      const float number = AsFloat(expected);
      if (got == expected || (number != number && AsFloat(got) != AsFloat(got))) continue;
      // Without the rules for floats, zeros have no sign, and there are neither infinities nor NaNs.
      const auto isOdd = [](uint32_t bits) {
        return (bits & 0x7F800000) == 0x7F800000 || (bits & 0x7F800000) == 0;
      };
      if (isFast && (isOdd(expected) || isOdd(values[0]) || isOdd(values[1]))) continue;
      if (IsApproximate(op)) continue;
      ASSERT_EQ(got, expected) << graph->ops().Info(op).name << " -> " << graph->ops().Info(after.op).name
                               << std::hex << " " << read(before.in[0]) << " " << read(before.in[1]) << " "
                               << read(before.in[2]);
    }
    EXPECT_GT(simplified, 1000);
  }
}

// Three registers with small numbers, and constants of each sort.
std::string TermFor(Is is, int i) {
  const std::string registers[] = {"R[7]", "R[8]", "R[9]"};
  switch (is) {
    case Any:
      return registers[i];
    case SameAsFirst:
      return "R[7]";
    case SameAsSecond:
      return "R[8]";
    case MinusFirst:
      return "-R[7]";
    case Zero:
    case KnownNotAbove:
      return "0i";
    case FloatZero:
    case FloatNotAbove:
      return "-0.0";
    case FloatOne:
      return "1.0";
    case FloatMinusOne:
      return "-1.0";
    case IntOne:
      return "1i";
    case Ones:
    case KnownBelow:
      return "-1i";
    case PowerOfTwo:
      return "(4i, 8i, 16i, 32i)";
    case KnownNonZero:
    case KnownAbove:
    case KnownNotBelow:
      return "5i";
    case FloatBelow:
      return "-2.5";
    default:
      return "3.0";
  }
}

TEST(Rules, WorkAsTheirRowsSay) {
  for (const Rule& rule : kRules)
    for (int channels = 1; channels < 16; ++channels) {
      TestGraph graph;
      SetOptions(graph, rule.when == Fast);
      const OpcodeInfo& info = graph->ops().Info(rule.op);
      std::string text = "R[2].";
      for (int c = 0; c < 4; ++c) text += channels >> c & 1 ? "xyzw"[c] : '_';
      text += std::string(" = ") + info.name;
      const Is terms[] = {rule.first, rule.second, rule.third};
      for (int i = 0; i < info.shape.operationInputs; ++i) text += (i ? ", " : " ") + TermFor(terms[i], i);
      SCOPED_TRACE(text);
      ASSERT_EQ(
          ParseIR(
              "compute {groupSize (16, 1, 1)}\nuav 0 {kind 1}\nB0 ENTRY -> B1\n"
              "R[6] = IrMulUint24 I_TID[0].xxxx, 16i\nR[2] = IrUavLoad UAV[0], R[6] {uav 0}\n"
              "R[3] = IrBitExtractUint R[2], 3i, 5i\nR[7].x___ = IrInt2F R[3].xxxx\nR[7]._y__ = IrInt2F "
              "R[3].yyyy\n"
              "R[7].__z_ = IrInt2F R[3].zzzz\nR[7].___w = IrInt2F R[3].wwww\nR[8] = IrMovFloat R[7].wxyz\n"
              "R[9] = IrMovFloat R[7].yzwx\n" +
                  text + "\nUAV[0] = IrUavStore R[2], R[6] {uav 0}\nB1 EXIT\n",
              graph.get()),
          "");
      // Minimum and maximum, and whoever asks for fast floats, don't care for the sign of a zero.
      const auto run = [&] {
        std::vector<uint32_t> memory(64);
        for (uint32_t i = 0; i < memory.size(); ++i) memory[i] = i * 0x9E3779B1;
        Interp interp(graph.get());
        interp.uavs[0] = Bytes(memory);
        interp.Run({});
        std::vector<uint32_t> numbers = Numbers<uint32_t>(interp.uavs[0]);
        for (uint32_t& number : numbers)
          if (rule.when != Always && number << 1 == 0) number = 0;
        return numbers;
      };
      const std::vector<uint32_t> expected = run();
      RunOptimiser(graph.get());
      ASSERT_EQ(run(), expected);
      for (const Block* block : graph->blocks)
        for (const IRInst* inst : block->insts) ASSERT_NE(inst->op(), rule.op) << ToText(*graph.get());
    }
}

}  // namespace
}  // namespace ilc
