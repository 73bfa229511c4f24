#include "sc/analysis/ranges.h"

#include <gtest/gtest.h>

#include <random>

#include "sc/emit/program.h"
#include "sc/opt/alu_eval.h"

namespace {

std::mt19937_64 random_(1);

// Numbers of all sizes, and those around where words wrap around.
int64_t AnyNumber() {
  const auto bits = static_cast<int64_t>(random_() >> (32 + random_() % 32));
  const int64_t kEnds[] = {0, INT32_MIN, INT32_MAX, UINT32_MAX, 1 << 23, 1 << 24};
  return random_() % 4 == 0 ? kEnds[random_() % 6] + static_cast<int64_t>(random_() % 5) - 2
                            : (random_() % 2 ? bits : -bits);
}

ValueRange AnyRange() {
  for (;;) {
    const int64_t a = AnyNumber(), b = random_() % 4 == 0 ? a : AnyNumber();
    const ValueRange range = {std::min(a, b), std::max(a, b)};
    if (range.LiesIn(0, UINT32_MAX) || (range.LiesIn(INT32_MIN, INT32_MAX) && range.most >= 0)) return range;
  }
}

uint32_t AnyWordIn(const ValueRange& range) {
  const int64_t offset = static_cast<int64_t>(random_()) & INT64_MAX, count = range.most - range.least + 1;
  const int64_t kWords[] = {range.least, range.most, range.least + offset % count};
  return static_cast<uint32_t>(kWords[random_() % 3]);
}

bool Has(const ValueRange& range, uint32_t word) {
  const int64_t kNumbers[] = {word, static_cast<int32_t>(word)};
  return std::any_of(std::begin(kNumbers), std::end(kNumbers),
                     [&](int64_t number) { return range.least <= number && number <= range.most; });
}

bool IsKnown(const ValueRange& range) { return range.most - range.least < UINT32_MAX; }

TEST(Ranges, HoldWhateverIsComputed) {
  Program program(SCCHIP_BRIMMEL, "B0\n s_endpgm #0\n");
  AluEvaluator math(program.compiler.get());
  int known = 0;
  for (int number = 0; number < op::kCount; ++number) {
    const auto opcode = static_cast<SCOpcode>(number);
    const SCOpcodeInfo& info = SCOpcodeInfoTable::Get(opcode);
    if (!(info.flags & SCOP_ALU) || info.inputs < 1 || info.inputs > 3 || info.outputWidth != 4) continue;
    SCInst* inst = MakeSCInst(program.compiler.get(), opcode);
    inst->SetDstReg(0, info.flags & SCOP_SCALAR ? SCREG_STEMP : SCREG_VTEMP, 1);
    for (uint32_t i = 0; i < info.inputs; ++i) inst->SetSrcImmed(i, 0);
    bool tells = false;
    for (int round = 0; round < 20000; ++round) {
      std::array<ValueRange, 3> ranges;
      AluEvaluator::Sources sources = {};
      for (uint32_t i = 0; i < info.inputs; ++i) {
        ranges[i] = AnyRange();
        sources[i] = AnyWordIn(ranges[i]);
        if (info.inputWidths[i] == 8) sources[i] = sources[i] % 2 ? UINT64_MAX : 0;
      }
      const ValueRange range = RangeOfResult(inst, ranges);
      if (!IsKnown(range)) continue;
      if (!math.EvalInst(inst, sources)) break;
      tells = true;
      const auto word = static_cast<uint32_t>(math.aluOut.result);
      ASSERT_TRUE(Has(range, word) && Has(range.Signed(), word) && Has(range.Unsigned(), word))
          << info.mnemonic << " of " << sources[0] << ", " << sources[1] << ", " << sources[2] << " gives "
          << word << ", which isn't in " << range.least << " to " << range.most;
    }
    known += tells;
  }
  EXPECT_GE(known, 40);
}

}  // namespace
