// Every operation that the evaluator knows and a chip has is assembled and run on corner values, in all modes
// that matter to it. The evaluator has to give the same bits.
#include <gtest/gtest.h>

#include <random>

#include "sc/ir/print.h"
#include "sc/opt/eval/evaluator.h"

namespace {

using Sources = AluEvaluator::Sources;
using Values = std::vector<uint64_t>;

// ---- values ----

struct Format {
  // For 4 bytes this gives sign 0x80000000, smallestNormal 0x00800000, infinity 0x7f800000 and one
  // 0x3f800000. A width other than 2 or 4 gets the fraction of a double.
  explicit Format(uint32_t bytes)
      : fractionBits(bytes == 2   ? 10
                     : bytes == 4 ? 23
                                  : 52),
        sign(uint64_t{1} << (8 * bytes - 1)),
        smallestNormal(uint64_t{1} << fractionBits),
        infinity(sign - smallestNormal),
        one(sign / 2 - smallestNormal) {}

  // Without the sign, the patterns above infinity are the NaNs, such as 0x7f800001.
  bool IsNan(uint64_t x) const { return (x & (sign - 1)) > infinity; }
  // Denormals count as ordinary; zeros, infinities and NaNs don't.
  bool IsOrdinary(uint64_t x) const { return (x & (sign - 1)) != 0 && (x & (sign - 1)) < infinity; }

  // Each is computed from ones declared before it, and members are initialised in the order of
  // declaration, so this order has to stay.
  uint64_t fractionBits, sign, smallestNormal, infinity, one;
};

Values FloatCorners(uint32_t bytes) {
  const Format f(bytes);
  const uint64_t twice = f.smallestNormal;  // added, it doubles a value
  // These run upwards by magnitude: zero, the ends of the denormals, half of the last place of 1
  // (2^-24 for singles), the neighbourhoods of 0.5 and 1, then 1.5 and 2.5, which are ties when
  // rounded to integers, large powers of two, the largest finite value, infinity, a signaling NaN
  // and a quiet one.
  Values corners = {0,
                    1,
                    twice - 1,
                    twice,
                    twice + 1,
                    f.one - twice * (f.fractionBits + 1),
                    f.one - twice - 1,
                    f.one - twice,
                    f.one - 1,
                    f.one,
                    f.one + 1,
                    f.one + twice / 2,
                    f.one + twice * 5 / 4,
                    f.one + twice * f.fractionBits - 1,
                    f.one + twice * (bytes == 2 ? 15 : 31),
                    f.infinity - 1,
                    f.infinity,
                    f.infinity + 1,
                    f.infinity + twice / 2};
  // The index starts at the size before the loop and falls, so the values appended here are never
  // read again. 19 corners become 38.
  for (size_t i = corners.size(); i-- > 0;) corners.push_back(corners[i] | f.sign);
  return corners;
}

Values IntegerCorners(uint32_t bytes) {
  // Sources narrower than four bytes get the same patterns, so a 16-bit operation also meets set
  // bits above its own half.
  Values corners = {0,          1,          4,          15,         16,        31,
                    32,         63,         64,         0x80,       0x7fff,    0x8000,
                    0xffff,     0x40004,    0x800000,   0x1000001,  0x40001c,  0x0c0d0b00,
                    0x08090a07, 0x7fffffff, 0x80000000, 0xffffff81, 0xffffffff};
  if (bytes == 8)
    corners.insert(corners.end(), {uint64_t{1} << 32, INT64_MAX, uint64_t{1} << 63, UINT64_MAX});
  return corners;
}

// ---- operations ----

// What an operation's row doesn't tell about its sources.
struct Shape {
  explicit Shape(SCOpcode opcode) : opcode(opcode), info(SCOpcodeInfoTable::Get(opcode)) {}

  // This matches a prefix, so v_rcp covers v_rcp_clamp_f32 as well as v_rcp_f32. substr stops at
  // the end of a shorter mnemonic.
  bool IsNamed(std::string_view start) const {
    return std::string_view(info.mnemonic).substr(0, start.size()) == start;
  }
  bool IsScalar() const { return info.flags & SCOP_SCALAR; }
  bool IsCompare() const { return info.flags & SCOP_CMP; }
  bool IsFloat() const { return info.inputType == SCTYPE_FLOAT; }
  bool HasScalarCarry() const { return opcode == op::s_addc_u32 || opcode == op::s_subb_u32; }
  bool WritesMask() const { return IsCompare() || (info.flags & SCOP_WRITES_VCC); }
  // The executor takes these from the host; lookup_test.cpp is about them.
  bool IsApproximate() const {
    return IsNamed("v_rcp") || IsNamed("v_rsq") || IsNamed("v_sqrt") || IsNamed("v_exp") ||
           IsNamed("v_log") || IsNamed("v_sin") || IsNamed("v_cos");
  }

  // v_mac also reads the register that it overwrites, and the scalar operations with carry read
  // scc; both count as a third source here.
  uint32_t NumSources() const { return IsNamed("v_mac") || HasScalarCarry() ? 3 : info.inputs; }
  bool IsMask(uint32_t i) const {
    // The condition comes first in the IR's text, so the two values to choose from are sources 1
    // and 2.
    if (opcode == op::v_cndmask_b32) return i == 0;
    return i == 3 || (i == 2 && (HasScalarCarry() || info.instClass == SCInstClass::VectorOp2CarryIn));
  }
  // The exceptions take an integer second: the exponent of v_ldexp, the class bits of v_cmp_class
  // and the segment of v_trig.
  bool IsFloatSource(uint32_t i) const {
    return IsFloat() && !IsMask(i) &&
           !(i == 1 && (IsNamed("v_ldexp") || IsNamed("v_cmp_class") || IsNamed("v_trig")));
  }
  // The third source of the sad operations named here is taken as 8 bytes whatever the row has. A
  // width of 0 in the row counts as 4.
  uint32_t Bytes(uint32_t i) const {
    if (i == 2 && (IsNamed("v_qsad") || IsNamed("v_mqsad"))) return 8;
    return info.inputWidths[i] ? info.inputWidths[i] : 4;
  }

  SCOpcode opcode;
  const SCOpcodeInfo& info;
};

// Source i stands in the registers from kFirstSource + 2 i on. The result overwrites the third, as v_mac
// needs it.
constexpr uint32_t kFirstSource = 20, kResult = kFirstSource + 4;

// Writes the instruction with the registers that Load fills and Read looks at, for instance "vcc =
// v_cmp_u32.eq v20, v22". The condition .eq stands there just until CompareInAllModes sets
// inst->cond.
std::string TextOf(const Shape& shape) {
  const auto name = [&](uint32_t number, uint32_t bytes) {
    return (shape.IsScalar() ? "s" : "v") + std::to_string(number) + (bytes == 8 ? ":8" : "");
  };
  const std::string mask = shape.IsScalar() ? "scc" : "vcc";
  std::string text = shape.IsCompare() ? mask : name(kResult, shape.info.outputWidth);
  if (shape.WritesMask() && !shape.IsCompare()) text += ", " + mask;
  text += std::string(" = ") + shape.info.mnemonic +
          (shape.IsCompare() && !shape.IsNamed("v_cmp_class") ? ".eq" : "");
  for (uint32_t i = 0; i < shape.NumSources(); ++i)
    text += (i ? ", " : " ") + (shape.IsMask(i) ? mask : name(kFirstSource + 2 * i, shape.Bytes(i)));
  return text;
}

// Every pair of corners for the first two sources, with others by chance; then some that are all by chance.
std::vector<Sources> CasesOf(const Shape& shape) {
  // Sources that the operation lacks keep a single 0. So the loop over the second source still
  // runs once for an operation with one source, and anyCorner has something to choose from.
  std::vector<Values> corners(AluEvaluator::kMaxSources, Values{0});
  // Masks are all zeros or all ones, so a case means the same in whatever lane it lands.
  for (uint32_t i = 0; i < shape.NumSources(); ++i)
    corners[i] = shape.IsMask(i)          ? Values{0, UINT64_MAX}
                 : shape.IsFloatSource(i) ? FloatCorners(shape.Bytes(i))
                                          : IntegerCorners(shape.Bytes(i));
  // The opcode as the seed gives an operation the same cases in each run, so a failure can be
  // repeated.
  std::mt19937_64 random(shape.opcode);
  const auto anyCorner = [&](uint32_t i) { return corners[i][random() % corners[i].size()]; };

  std::vector<Sources> cases;
  // Two single floats make 38 * 38 = 1444 pairs, and the loop below adds 128 cases.
  for (uint64_t a : corners[0])
    for (uint64_t b : corners[1]) cases.push_back({a, b, anyCorner(2), anyCorner(3)});
  for (int n = 0; n < 128; ++n) {
    Sources& sources = cases.emplace_back();
    for (uint32_t i = 0; i < shape.NumSources(); ++i) {
      // For floats these are the fraction and the two lowest bits of the exponent, 25 bits for a
      // single. The sign and the rest of the exponent stay those of the corner, so values keep
      // near the interesting ranges.
      const uint32_t bits = shape.IsFloatSource(i) ? Format(shape.Bytes(i)).fractionBits + 2
                            : shape.Bytes(i) == 8  ? 64
                                                   : 32;
      // The shift leaves the wanted number of random bits: 64 - 25 = 39 for a single float. Masks
      // stay whole.
      sources[i] = anyCorner(i) ^ (shape.IsMask(i) ? 0 : random() >> (64 - bits));
    }
  }
  return cases;
}

// ---- the chip ----

void Load(wave::Wave& w, unsigned lane, const Shape& shape, const Sources& sources) {
  for (uint32_t i = 0; i < shape.NumSources(); ++i) {
    // A lane replaces its own bit of VCC and leaves those of other lanes alone. As the source is
    // all zeros or all ones, & picks the right value for any lane. scc is set along with it, so
    // scalar operations need no path of their own.
    if (shape.IsMask(i)) {
      const uint64_t bit = uint64_t{1} << lane;
      w.setPair(wave::VCC, (w.pair(wave::VCC) & ~bit) | (sources[i] & bit));
      w.scc = sources[i];
      continue;
    }
    // Both words are written even for a narrow source. Sources stand two registers apart, so the
    // second word can't hit the next one.
    for (uint32_t word = 0; word < 2; ++word) {
      const uint32_t number = kFirstSource + 2 * i + word;
      (shape.IsScalar() ? w.scalar[number] : w.vector[number][lane]) =
          static_cast<uint32_t>(sources[i] >> 32 * word);
    }
  }
}

AluOut Read(const wave::Wave& w, unsigned lane, const Shape& shape) {
  const auto word = [&](uint32_t n) -> uint64_t {
    return shape.IsScalar() ? w.scalar[n] : w.vector[n][lane];
  };
  // The second register counts just for results of 8 bytes; otherwise it may still hold the upper
  // word that Load wrote for the third source.
  const uint64_t result = word(kResult) | (shape.info.outputWidth == 8 ? word(kResult + 1) << 32 : 0);
  // A vector operation that writes no mask reports false, because VCC then still has what Load put
  // there for a mask source.
  const bool bit = shape.IsScalar() ? w.scc : shape.WritesMask() && (w.pair(wave::VCC) >> lane & 1);
  // A comparison doesn't write kResult, so whatever stands there is replaced by 0.
  return {shape.IsCompare() ? 0 : result, bit};
}

// A case for each lane, or for each wave if the operation is scalar.
std::vector<AluOut> RunOnChip(const wave::Kernel& kernel, const Shape& shape,
                              const std::vector<Sources>& cases) {
  // The lanes of a wave share its scalar registers, so a scalar operation can try one case per
  // wave.
  const size_t perWave = shape.IsScalar() ? 1 : wave::laneCount;
  std::vector<AluOut> outs;
  // The size of outs is also the index of the wave's first case. That holds only if a wave ends
  // before the next one starts. The last wave may have fewer cases than lanes.
  const auto lanes = [&] { return std::min(perWave, cases.size() - outs.size()); };
  wave::Machine machine;
  machine.onStart = [&](wave::Wave& w) {
    for (unsigned lane = 0; lane < lanes(); ++lane) Load(w, lane, shape, cases[outs.size() + lane]);
  };
  machine.onEnd = [&](wave::Wave& w) {
    // The count is taken once, as push_back makes lanes() shrink: with three cases left, a fresh
    // call in each round would stop after two.
    for (unsigned lane = 0, count = lanes(); lane < count; ++lane) outs.push_back(Read(w, lane, shape));
  };
  // Rounded up, so that the remainder gets a wave too. The run below is given whole waves, also
  // when a wave tries a single case.
  const auto waves = static_cast<uint32_t>((cases.size() + perWave - 1) / perWave);
  machine.run(kernel, {{waves * wave::laneCount, 1, 1}});
  return outs;
}

// ---- comparison ----

// Which NaN an operation passes on, and whether it quiets it, the executor leaves to the host.
bool ArePassedNans(const Shape& shape, const Sources& sources, uint64_t a, uint64_t b) {
  if (shape.info.outputType != SCTYPE_FLOAT) return false;
  const Format result(shape.info.outputWidth);
  for (uint32_t i = 0; i < shape.NumSources(); ++i)
    if (shape.IsFloatSource(i) && Format(shape.Bytes(i)).IsNan(sources[i]))
      return result.IsNan(a) && result.IsNan(b);
  return false;
}

// The defaults are the one setting for operations without floats.
struct Setting {
  RoundMode round = SCROUND_NEAREST;
  bool keepsDenormals = true;
  bool ieee = false;
  bool clampsNans = false;
};

// Tells the executor the mode through the kernel, and the evaluator through the compiler's info
// and the instruction. The two have to agree. One instruction serves several settings, so each
// call sets every mode again.
void Compare(OneInstruction& one, const Shape& shape, const std::vector<Sources>& cases,
             const Setting& setting) {
  wave::Kernel kernel = one.Kernel();
  // Tests of classes are given the mode that keeps denormals.
  const bool keeps = setting.keepsDenormals || shape.IsNamed("v_cmp_class");
  // Times 5 copies a round mode of two bits into bits 0-1 and 2-3: 2 becomes 0b1010. The four bits
  // above are set if denormals are kept.
  kernel.floatMode = static_cast<uint8_t>((setting.round - SCROUND_NEAREST) * 5 | (keeps ? 0xf0 : 0));
  one.info->ieeeMode = kernel.ieeeMode = setting.ieee;
  one.info->dx10Clamp = kernel.dx10Clamp = setting.clampsNans;
  // Scalar instructions aren't of this class and are left as they are.
  if (SCInstVectorAlu* alu = one.inst->AsSCInstVectorAlu()) {
    alu->roundMode = setting.round;
    alu->denormMode = setting.keepsDenormals ? DENORM_KEEP_KEEP : DENORM_FLUSH_FLUSH;
  }

  const std::vector<AluOut> expected = RunOnChip(kernel, shape, cases);
  for (size_t n = 0; n < cases.size(); ++n) {
    const Sources& s = cases[n];
    // So approximate operations are compared at zeros, infinities and NaNs alone; lookup_test.cpp
    // measures them in between.
    if (shape.IsApproximate() && Format(shape.Bytes(0)).IsOrdinary(s[0])) continue;
    // value() throws if the evaluator refuses, so a refusal can't pass as agreement.
    const AluOut got = one.Evaluate(s).value();
    const bool agree =
        got.result == expected[n].result || ArePassedNans(shape, s, got.result, expected[n].result);
    // A failed ASSERT leaves this function but not its caller, so there is at most one message for
    // each setting.
    ASSERT_TRUE(agree && got.condBit == expected[n].condBit)
        << ToText(*one.inst) << (setting.ieee ? " in IEEE mode" : "") << std::hex << " of " << s[0] << ", "
        << s[1] << ", " << s[2] << ", " << s[3] << " gives " << got.result << "/" << got.condBit
        << ", the chip " << expected[n].result << "/" << expected[n].condBit;
  }
}

std::vector<Setting> SettingsOf(const Shape& shape) {
  // The inner braces are one default setting, not an empty list, which would compare nothing.
  if (!shape.IsFloat() && shape.info.outputType != SCTYPE_FLOAT) return {{}};
  std::vector<Setting> settings = {
      {SCROUND_NEAREST, true}, {SCROUND_NEAREST, false}, {SCROUND_NEAREST, true, true}};
  // Other float operations give the same bits in any round mode, as their flag has it, so they are
  // spared the extra runs.
  if (shape.info.flags & SCOP_ROUNDS)
    settings.insert(settings.end(),
                    {{SCROUND_UP, true}, {SCROUND_UP, false}, {SCROUND_DOWN, true}, {SCROUND_ZERO, true}});
  return settings;
}

// The newest chip that has the operation and can be run.
TargetChip ChipFor(SCOpcode opcode) {
  // A negative number means that the chip lacks the operation. Sabrel is returned without being
  // asked, so IsModelled checks the chosen chip again.
  return SCOpcodeInfoTable::HwOpcode(opcode, SCCHIP_BRIMMEL) >= 0 ? SCCHIP_BRIMMEL : SCCHIP_SABREL;
}

bool IsModelled(const Shape& shape) {
  // Comparisons have a test of their own, which goes through their conditions. v_readfirstlane_b32
  // takes one lane's value for the whole wave, which doesn't fit a case per lane.
  if (!(shape.info.flags & SCOP_ALU) || shape.IsCompare() || shape.opcode == op::v_readfirstlane_b32)
    return false;
  if (SCOpcodeInfoTable::HwOpcode(shape.opcode, ChipFor(shape.opcode)) < 0) return false;
  // The evaluator is asked itself. An operation that it refuses is left out without a message,
  // which is why the test counts what it compared.
  return OneInstruction(TextOf(shape)).Evaluate({}).has_value();
}

void CompareInAllModes(SCOpcode opcode, TargetChip chip, SCCmpCond cond = SCCMP_F) {
  const Shape shape(opcode);
  OneInstruction one(TextOf(shape), chip);
  // Set after parsing, so it replaces the condition from the text. Operations without a condition
  // get the default.
  one.inst->cond = cond;
  const std::vector<Sources> cases = CasesOf(shape);
  for (const Setting& setting : SettingsOf(shape)) Compare(one, shape, cases, setting);
}

TEST(EvaluatorAgainstChip, ComputesWhatTheChipDoes) {
  int compared = 0;
  for (int number = 0; number < op::kCount; ++number) {
    const auto opcode = static_cast<SCOpcode>(number);
    if (!IsModelled(Shape(opcode))) continue;
    CompareInAllModes(opcode, ChipFor(opcode));
    ++compared;
  }
  EXPECT_GE(compared, 242);  // or the evaluator has forgotten some
}

TEST(EvaluatorAgainstChip, HalvesOfOlderChipsKeepTheirDenormals) {
  // ChipFor would choose Brimmel wherever it has the operation, so the older chip is named here.
  for (SCOpcode opcode : {op::v_cvt_f16_f32, op::v_cvt_f32_f16, op::v_cvt_pkrtz_f16_f32})
    CompareInAllModes(opcode, SCCHIP_SABREL);
}

TEST(EvaluatorAgainstChip, ComparesAsTheChipDoes) {
  // Floats go on to the conditions up to SCCMP_NLG, which also tell how unordered operands
  // compare; integers stop at SCCMP_LE. The loop relies on the order of the enumeration.
  for (SCOpcode opcode :
       {op::s_cmp_i32, op::s_cmp_u32, op::v_cmp_i16, op::v_cmp_u16, op::v_cmp_i32, op::v_cmp_u32,
        op::v_cmp_i64, op::v_cmp_u64, op::v_cmp_f16, op::v_cmp_f32, op::v_cmp_f64})
    for (int cond = SCCMP_EQ; cond <= (Shape(opcode).IsFloat() ? SCCMP_NLG : SCCMP_LE); ++cond)
      if (cond != SCCMP_NE || !Shape(opcode).IsScalar())  // which is never encoded
        CompareInAllModes(opcode, SCCHIP_BRIMMEL, static_cast<SCCmpCond>(cond));
  // These have no condition; their second source says which classes to test for.
  for (SCOpcode opcode : {op::v_cmp_class_f16, op::v_cmp_class_f32, op::v_cmp_class_f64})
    CompareInAllModes(opcode, SCCHIP_BRIMMEL);
}

TEST(EvaluatorAgainstChip, AppliesModifiersAsTheChipDoes) {
  // The registers have to be those of TextOf, since Load and Read go by the position of a source:
  // the first in v20, the second in v22, the third in v24, which is the result as well. In
  // v_cndmask_b32 the mask is the first, so its values begin at v22.
  const char* const kInstructions[] = {
      "v24 = v_add_f32 -v20, |v22| {omod mul2}",
      "v24 = v_mul_f32 -|v20|, v22 {omod div2}",
      "v24 = v_subrev_f32 v20, -v22 {omod mul4, clamp}",
      "v24:8 = v_fma_f64 |v20:8|, -v22:8, -v24:8 {omod div2}",
      "v24:8 = v_add_f64 v20:8, v22:8 {clamp}",
      "v24 = v_sub_f16 |v20|, -v22 {clamp}",
      "v24 = v_cndmask_b32 vcc, -v22, |v24|",
      "v24, vcc = v_add_i32 v20, v22 {clamp}",
      "v24, vcc = v_subbrev_u32 v20, v22, vcc {clamp}",
      "v24 = v_subrev_u16 v20, v22 {clamp}",
      "v24 = v_mad_i16 v20, v22, v24 {clamp}",
      "v24 = v_sad_u16 v20, v22, v24 {clamp}",
      "v24:8 = v_qsad_pk_u16_u8 v20:8, v22, v24:8 {clamp}",
  };
  for (const char* text : kInstructions) {
    OneInstruction one(text);
    const Shape shape(one.inst->Opcode());
    // The last setting turns on clampsNans, which SettingsOf never does: it matters where a result
    // is clamped, as in many of these rows.
    for (const Setting& setting :
         {Setting{SCROUND_NEAREST, true}, {SCROUND_NEAREST, false}, {SCROUND_NEAREST, false, true, true}})
      Compare(one, shape, CasesOf(shape), setting);
  }
}

}  // namespace
