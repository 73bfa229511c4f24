// Every operation that the interpreter knows and the chip has gives the interpreter's numbers.
#include <gtest/gtest.h>

#include <cmath>

#include "device.h"

namespace ilc {
namespace {

constexpr uint32_t kItems = 64;
constexpr uint32_t kInputs = 3;

uint32_t Bits(float number) { return NumberRep::OfFloat(number).bits; }

// Three inputs of four channels for each work-item, then room for its result.
std::vector<uint32_t> Inputs(const std::vector<uint32_t>& values) {
  std::vector<uint32_t> memory(kItems * 4 * (kInputs + 1));
  uint32_t random = 12345;
  for (uint32_t& word : memory) {
    random = random * 1103515245 + 12345;
    word = values[(random >> 16) % values.size()];
  }
  return memory;
}
std::vector<uint32_t> Floats() {
  std::vector<uint32_t> values;
  for (float number :
       {0.0f, 1.0f, 0.5f, 2.0f, 3.75f, 1e-3f, 7.25f, 1e6f, 123.456f, 0.99f, 255.5f, 2.5f, 1.5f}) {
    values.push_back(Bits(number));
    values.push_back(Bits(-number));
  }
  return values;
}
std::vector<uint32_t> Integers() {
  return {0,   1,     2,          3,          5,          7,          8,          31,         33,        255,
          256, 65535, 0x12345678, 0x7FFFFFFF, 0x80000000, 0x80000001, 0xFFFFFFFF, 0xFFFFFFF0, 0xDEADBEEF};
}
std::vector<uint32_t> Halves(const std::vector<double>& numbers) {
  std::vector<uint32_t> values;
  for (double number : numbers) {
    uint32_t words[2];
    std::memcpy(words, &number, sizeof words);
    values.insert(values.end(), words, words + 2);
  }
  return values;
}
// Pairs of channels hold doubles.
std::vector<uint32_t> Doubles() {
  const std::vector<uint32_t> values = Halves(
      {0.0, 1.0, -1.0, 0.5, 2.0, -3.75, 1e-3, 7.25, -1e6, 123.456, 0.99, 255.5, -2.5, 1.5, 1e100, 4e9});
  std::vector<uint32_t> memory(kItems * 4 * (kInputs + 1));
  uint32_t random = 4711;
  for (size_t i = 0; i < memory.size(); i += 2) {
    random = random * 1103515245 + 12345;
    const size_t from = (random >> 16) % (values.size() / 2) * 2;
    memory[i] = values[from];
    memory[i + 1] = values[from + 1];
  }
  return memory;
}

std::string ProgramFor(const std::string& name, int inputs, const std::string& mask) {
  std::string text = R"(compute {groupSize (64, 1, 1)}
uav 0 {kind 1}
B0 ENTRY -> B1
  R[9] = IrLshlInt A_TID[0].xxxx, 6i
  R[1] = IrUavLoad UAV[0], R[9] {uav 0}
  R[2] = IrUavLoad UAV[0], R[9] {uav 0, offset 16}
  R[3] = IrUavLoad UAV[0], R[9] {uav 0, offset 32}
  R[4] = IrMovFloat 0i
  R[4])" + mask + " = " +
                     name;
  for (int i = 1; i <= inputs; ++i) text += (i > 1 ? ", R[" : " R[") + std::to_string(i) + "]";
  return text + "\n  UAV[0] = IrUavStore R[4], R[9] {uav 0, offset 48}\nB1 EXIT\n";
}

double AsDouble(const uint32_t* words) {
  double number;
  std::memcpy(&number, words, sizeof number);
  return number;
}

bool IsNear(double a, double b, double error) {
  if (std::isnan(a) || std::isnan(b)) return std::isnan(a) && std::isnan(b);
  return a == b || std::fabs(a - b) <= error * std::max({1e-2, std::fabs(a), std::fabs(b)});
}

// What a chip lacks although its table has it.
bool HasCode(Op op, TargetChip chip) {
  const std::string_view name = OpTables(Generation::PD, {}).Info(op).name;
  const bool isHalf = name.find("16") != std::string_view::npos && name.find("32") == std::string_view::npos;
  const bool isNew =
      name.find("DoubleRound") != std::string_view::npos || op == IrMadU64U32 || op == IrMadI64I32;
  // Brimmel's root of 0 stops at another large number than that of the chips before.
  if (chip == SCCHIP_BRIMMEL) return op != IrRcpClamped64 && op != IrRsqClamped64;
  return !isHalf && !(isNew && chip == SCCHIP_VESSA);
}

class Operations : public testing::TestWithParam<TargetChip> {
 protected:
  // Returns how many words differ by more than the error.
  void Compare(Op op, const std::vector<uint32_t>& memory, const std::string& mask, bool isWide,
               double error) {
    const OpcodeInfo& info = ops_.Info(op);
    const std::string text = ProgramFor(info.name, info.shape.operationInputs, mask);
    SCOPED_TRACE(info.name);
    std::vector<uint32_t> expected, got;
    try {
      expected = Numbers<uint32_t>(RunInInterpreter(text, {{{0, Bytes(memory)}}, {}}, {}).uavs[0]);
      got = Numbers<uint32_t>(RunOnDevice(text, GetParam(), {}, {{{0, Bytes(memory)}}, {}}, {}).uavs[0]);
    } catch (const CompileError& failure) {
      ADD_FAILURE() << "error " << failure.code;
      return;
    } catch (const std::exception& failure) {
      ADD_FAILURE() << failure.what();
      return;
    }
    int complaints = 0;
    for (uint32_t i = 0; i < expected.size() && complaints < 3; ++i) {
      if (got[i] == expected[i]) continue;
      // The newer chips clamp what is no number, too.
      if (op == IrRecipSqrtClamp && std::isnan(NumberRep{expected[i]}.AsFloat())) continue;
      if (isWide ? IsNear(AsDouble(&got[i & ~1u]), AsDouble(&expected[i & ~1u]), error)
                 : error > 0 && IsNear(NumberRep{got[i]}.AsFloat(), NumberRep{expected[i]}.AsFloat(), error))
        continue;
      const uint32_t* in = &memory[i & ~15u];
      const uint32_t c = i & 3;
      ADD_FAILURE() << std::hex << "channel " << c << " of " << in[c] << ", " << in[4 + c] << ", "
                    << in[8 + c] << " (w, x, y: " << in[3] << ", " << in[4] << ", " << in[9] << ") gives "
                    << got[i] << ", not " << expected[i];
      ++complaints;
    }
  }

  TestGraph graph_{GetParam()};
  const OpTables& ops_ = graph_->ops();
};
INSTANTIATE_TEST_SUITE_P(Bridge, Operations, testing::Values(SCCHIP_VESSA, SCCHIP_SABREL, SCCHIP_BRIMMEL));

TEST_P(Operations, OnSingleChannels) {
  const std::vector<uint32_t> floats = Inputs(Floats()), integers = Inputs(Integers());
  for (int number = 0; number < kOpCount; ++number) {
    const Op op = static_cast<Op>(number);
    if (!ops_.IsOpcodeSupported(op) || !FindChannelOp(op) || !HasCode(op, GetParam())) continue;
    const bool readsFloats = !ops_.GetINSTFlag(op, InstInt) || ops_.GetINSTFlag(op, InstFloatToInt);
    Compare(op, readsFloats ? floats : integers, "", false, readsFloats ? 1e-5 : 0);
  }
}

TEST_P(Operations, OnPairsOfChannels) {
  const std::vector<uint32_t> doubles = Doubles(), integers = Inputs(Integers());
  for (int number = 0; number < kOpCount; ++number) {
    const Op op = static_cast<Op>(number);
    if (!ops_.IsOpcodeSupported(op) || !FindWideOp(op) || !HasCode(op, GetParam())) continue;
    const bool readsFloats = ops_.Info(op).opClass == OpClass::Double;
    Compare(op, readsFloats ? doubles : integers, "", readsFloats, 1e-7);
  }
}

}  // namespace
}  // namespace ilc
