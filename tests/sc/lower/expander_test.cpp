#include "sc/lower/expander.h"

#include <gtest/gtest.h>

#include "sc/interp.h"
#include "sc/ir/print.h"
#include "sc/ir/shapes.h"
#include "sc/lower/arithmetic.h"

using namespace sc;

// Each operation is expanded and run; the host says what it should give.

namespace {

// One operation after its expansion, to be run for many values.
class Expanded {
 public:
  // The text's last instruction; its register sources are 1 and 2, the latter perhaps through a select.
  Expanded(bool (*expand)(SCCFG*), const std::string& text, TargetChip chip = SCCHIP_SABREL)
      : c_(chip), cfg_(ParseIR(*c_.get(), "B0 -> B1\n " + text + "\nB1")) {
    FindDominators(cfg_);
    const SCInst* inst = cfg_->GetMainEntry()->insts.Last();
    for (uint32_t i = 0; i < inst->NumSrcs(); ++i) {
      const SCInst* select = inst->GetSrcDef(i);
      sources_.push_back(select && select->Is(op::v_cndmask_b32)
                             ? select->GetSrcOperand(select->SrcIsImmed(1) ? 2 : 1)
                             : inst->GetSrcOperand(i));
    }
    result_ = inst->Dst();
    EXPECT_TRUE(expand(cfg_)) << text;
    EXPECT_EQ(VerifyCFG(*cfg_) + VerifyValues(*cfg_) + VerifyDominators(*cfg_, false), "") << ToText(*cfg_);
  }

  // The results for pairs of operands, one pair in each lane. An immediate stays what it is.
  template <class Result, class T>
  std::vector<Result> Run(const std::vector<std::pair<T, T>>& operands) {
    std::vector<Result> results;
    for (size_t done = 0; done < operands.size(); done += 64) {
      const auto lanes = static_cast<uint32_t>(std::min<size_t>(64, operands.size() - done));
      IRMemory memory;
      IRGroup group(*cfg_, memory, lanes);
      for (uint32_t lane = 0; lane < lanes; ++lane) {
        if (!sources_[0]->IsImmed()) group.Set(sources_[0], operands[done + lane].first, lane);
        if (sources_.size() > 1 && !sources_[1]->IsImmed())
          group.Set(sources_[1], operands[done + lane].second, lane);
      }
      group.Run();
      for (uint32_t lane = 0; lane < lanes; ++lane) results.push_back(group.Get<Result>(result_, lane));
    }
    return results;
  }

 private:
  TestCompiler c_;
  SCCFG* cfg_;
  std::vector<const SCOperand*> sources_;
  const SCOperand* result_;
};

// ---- integers ----

template <class T>
void Check(const std::string& text, const std::vector<std::pair<T, T>>& pairs, T (*expected)(T, T)) {
  const std::vector<T> results = Expanded(ExpandLate, text).Run<T>(pairs);
  for (size_t i = 0; i < pairs.size(); ++i)
    ASSERT_EQ(results[i], expected(pairs[i].first, pairs[i].second))
        << text << " with " << pairs[i].first << ", " << pairs[i].second;
}

// By a variable and by constants.
template <class T>
void CheckDivision(const std::string& opcode, T (*expected)(T, T), T (*byVariable)(T, T) = nullptr) {
  const std::string width = sizeof(T) == 8 ? ":8" : "";
  const std::string reg = opcode[0] == 's' ? "st" : "vt";
  const std::string begin = reg + "3" + width + " = " + opcode + " " + reg + "1" + width + ", ";
  Check(begin + reg + "2" + width, Pairs<T>(), byVariable ? byVariable : expected);
  for (const T d : Numbers<T>()) {
    std::vector<std::pair<T, T>> pairs;
    for (const T n : Numbers<T>()) pairs.emplace_back(n, d);
    Check(begin + Immediate(d), pairs, expected);
  }
}

TEST(ScExpander, DividesIntegers) {
  CheckDivision<uint32_t>("v_div_u32", Divide);
  CheckDivision<uint32_t>("s_div_u32", Divide);
  CheckDivision<int32_t>("v_div_i32", Divide);
  CheckDivision<int32_t>("s_div_i32", Divide);
  CheckDivision<uint64_t>("v_div_u64", Divide);
  CheckDivision<uint64_t>("s_div_u64", Divide);
  CheckDivision<int64_t>("v_div_i64", Divide);
  CheckDivision<int64_t>("s_div_i64", Divide);
}

TEST(ScExpander, FindsRemainders) {
  CheckDivision<uint32_t>("v_mod_u32", Remainder);
  CheckDivision<uint32_t>("s_mod_u32", Remainder);
  CheckDivision<int32_t>("v_mod_i32", Remainder);
  CheckDivision<int32_t>("s_mod_i32", Remainder, ScalarRemainder);
  CheckDivision<uint64_t>("v_mod_u64", Remainder);
  CheckDivision<int64_t>("v_mod_i64", Remainder);
}

bool Overflows(int32_t n, int32_t d) { return n == kLeast<int32_t> && d == -1; }

// What is known of such a divisor saves instructions, and changes no result.
TEST(ScExpander, DividesByGuardedDivisors) {
  using Number = int32_t;
  const std::string masks =
      "b1 = v_cmp_u32.eq vt2, #-1\n b2 = v_cmp_u32.eq vt1, #0x80000000\n b3 = s_and_b64 b2, b1\n "
      "b4 = v_cmp_u32.eq #0, vt2\n b5 = s_or_b64 b4, b3\n b6 = v_cmp_u32.ne vt2, #0\n "
      "b7 = s_and_b64 b4, b1\n b8 = s_or_b64 b7, b4\n vt3 = v_cndmask_b32 ";
  const struct {
    const char* select;
    Number (*divisor)(Number, Number);
  } cases[] = {
      {"b5, vt2, #1", [](Number n, Number d) { return d == 0 || Overflows(n, d) ? 1 : d; }},
      {"b5, vt2, #0", [](Number n, Number d) { return Overflows(n, d) ? 0 : d; }},
      {"b3, vt2, #1", [](Number n, Number d) { return Overflows(n, d) ? 1 : d; }},
      {"b4, vt2, #1", [](Number, Number d) { return d == 0 ? 1 : d; }},
      {"b6, #1, vt2", [](Number, Number d) { return d == 0 ? 1 : d; }},
      {"b6, vt2, #1", [](Number, Number d) { return d == 0 ? 0 : 1; }},
      {"b8, vt2, #1", [](Number, Number d) { return d == 0 ? 1 : d; }},
  };
  for (const std::string opcode : {"v_div_i32", "v_mod_i32", "v_div_u32", "v_mod_u32"}) {
    for (const auto& [select, divisor] : cases) {
      const std::string text = masks + select + "\n vt4 = " + opcode + " vt1, vt3";
      const std::vector<std::pair<Number, Number>> pairs = Pairs<Number>();
      const std::vector<Number> results = Expanded(ExpandLate, text).Run<Number>(pairs);
      for (size_t i = 0; i < pairs.size(); ++i) {
        const Number n = pairs[i].first, d = divisor(n, pairs[i].second);
        const auto un = static_cast<uint32_t>(n), ud = static_cast<uint32_t>(d);
        const Number expected = opcode == "v_div_i32"   ? Divide(n, d)
                                : opcode == "v_mod_i32" ? Remainder(n, d)
                                : opcode == "v_div_u32" ? static_cast<Number>(Divide(un, ud))
                                                        : static_cast<Number>(Remainder(un, ud));
        ASSERT_EQ(results[i], expected) << text << " with " << n << ", " << pairs[i].second;
      }
    }
  }
}

// All lanes have the same divisor, so each pair runs alone.
TEST(ScExpander, DividesBySharedDivisors) {
  const std::string guard =
      "b1 = v_cmp_u32.eq st2, #-1\n b2 = v_cmp_u32.eq vt1, #0x80000000\n b3 = s_and_b64 b1, b2\n "
      "b4 = v_cmp_u32.eq st2, #0\n b5 = s_or_b64 b4, b3\n vt3 = v_cndmask_b32 b5, st2, #1\n vt4 = ";
  const auto check = [&](const std::string& opcode, int32_t (*expected)(int32_t, int32_t)) {
    Expanded plain(ExpandLate, "vt4 = " + opcode + " vt1, st2"),
        guarded(ExpandLate, guard + opcode + " vt1, vt3");
    for (const auto& [n, d] : Pairs<int32_t>()) {
      const std::vector<std::pair<int32_t, int32_t>> pair = {{n, d}};
      ASSERT_EQ(plain.Run<int32_t>(pair)[0], expected(n, d)) << opcode << " of " << n << ", " << d;
      ASSERT_EQ(guarded.Run<int32_t>(pair)[0], expected(n, d == 0 || Overflows(n, d) ? 1 : d))
          << opcode << " of " << n << ", " << d << " with a guard";
    }
  };
  check("v_div_i32", Divide);
  check("v_mod_i32", Remainder);
}

TEST(ScExpander, FoldsSignedConstants) {
  for (const std::string unit : {"v", "s"})
    for (const auto& [n, d] : {std::pair{-7, 2}, {-7, 0}, {kLeast<int32_t>, -1}}) {
      const std::string begin = unit + "t3 = " + unit, operands = Immediate(n) + ", " + Immediate(d);
      Check<int32_t>(begin + "_div_i32 " + operands, {{n, d}}, Divide);
      Check<int32_t>(begin + "_mod_i32 " + operands, {{n, d}}, Remainder);
    }
}

// Next to whole quotients, a reciprocal that is a digit too small or too large would show.
TEST(ScExpander, DividesWhereEstimatesMatter) {
  std::vector<std::pair<uint32_t, uint32_t>> pairs = {{kMost<uint32_t>, 16976155}, {kMost<uint32_t>, 65537}};
  for (uint32_t quotient = 2; quotient < 1000; ++quotient)
    for (uint32_t n : {kMost<uint32_t>, kMost<uint32_t> - 1}) pairs.emplace_back(n, n / quotient);
  Check("vt3 = v_div_u32 vt1, vt2", pairs, Divide);
  Check("vt3 = v_mod_u32 vt1, vt2", pairs, Remainder);
}

TEST(ScExpander, MultipliesLongs) {
  for (const char* opcode : {"v_mul_u64", "s_mul_u64"})
    CheckDivision<uint64_t>(opcode, [](uint64_t a, uint64_t b) { return a * b; });
}

TEST(ScExpander, FindsBits) {
  const auto check = [](const std::string& opcode, int32_t (*expected)(uint64_t)) {
    std::vector<std::pair<uint64_t, uint64_t>> pairs = Pairs<uint64_t>();
    const auto found = Expanded(ExpandLate, "vt3 = " + opcode + " vt1:8").Run<int32_t>(pairs);
    for (size_t i = 0; i < pairs.size(); ++i)
      ASSERT_EQ(found[i], expected(pairs[i].first)) << opcode << " of " << pairs[i].first;
  };
  check("v_ffbh_u64", [](uint64_t x) { return x ? __builtin_clzll(x) : -1; });
  check("v_ffbl_b64", [](uint64_t x) { return x ? __builtin_ctzll(x) : -1; });
  check("v_ffbh_i64", [](uint64_t x) {
    const uint64_t differing = x >> 63 ? ~x : x;
    return differing ? __builtin_clzll(differing) : -1;
  });
}

// ---- floats ----

template <class T>
void ExpectSame(T result, T expected, const std::string& text, std::pair<T, T> operands) {
  if (std::isnan(result) && std::isnan(expected)) return;
  ASSERT_EQ(ToBits(result), ToBits(expected)) << text << " with " << operands.first << ", " << operands.second
                                              << ": " << result << ", not " << expected;
}

template <class T>
void CheckFloats(bool (*expand)(SCCFG*), const std::string& text, const std::vector<std::pair<T, T>>& pairs,
                 T (*expected)(T, T)) {
  struct Mode {
    const char* name;
    bool flushes;
  };
  for (const Mode mode : {Mode{"keep_keep", false}, Mode{"flush_flush", true}}) {
    const std::string whole = text + " {denorm " + mode.name + "}";
    const std::vector<T> results = Expanded(expand, whole).Run<T>(pairs);
    for (size_t i = 0; i < pairs.size(); ++i) {
      const auto [a, b] = pairs[i];
      const T value = mode.flushes ? Flush(expected(Flush(a), Flush(b))) : expected(a, b);
      ExpectSame(results[i], value, whole, pairs[i]);
      if (testing::Test::HasFatalFailure()) return;
    }
  }
}

template <class T>
T Quotient(T n, T d) {
  return n / d;
}
template <class T>
T Root(T x, T) {
  return std::sqrt(x);
}

TEST(ScExpander, DividesFloatsExactly) {
  CheckFloats<float>(ExpandEarly, "vt3 = v_div_ieee_f32 vt1, vt2", FloatPairs<float>(), Quotient);
  CheckFloats<double>(ExpandLate, "vt3:8 = v_div_f64 vt1:8, vt2:8", FloatPairs<double>(), Quotient);
}

TEST(ScExpander, FindsRootsExactly) {
  CheckFloats<float>(ExpandLate, "vt3 = v_sqrt_ieee_f32 vt1", FloatPairs<float>(), Root);
  CheckFloats<double>(ExpandLate, "vt3:8 = v_sqrt_ieee_f64 vt1:8", FloatPairs<double>(), Root);
}

// Modifiers and fast operations, for which some digits may be wrong.
TEST(ScExpander, ExpandsOtherFloatOperations) {
  constexpr float kInfinity = std::numeric_limits<float>::infinity();
  constexpr float kLargest = std::numeric_limits<float>::max();
  struct Case {
    const char* text;
    float a, b, expected;
  };
  const Case early[] = {
      {"v_div_ieee_f32 -vt1, |vt2|", 6, -3, -2},
      {"v_div_ieee_f32 vt1, vt2 {omod mul2}", 6, 3, 4},
      {"v_div_ieee_f32 vt1, vt2 {clamp}", 6, 3, 1},
      {"v_div_ieee_f32 vt1, -#0", 6, 0, -kInfinity},
      {"v_div_ieee_f32 vt1, #3.0", 6, 0, 2},
      {"v_div_f32 vt1, vt2", 6, 3, 2},
      {"v_div_f32 vt1, -vt2", 6, 3, -2},
      {"v_div_f32 vt1, #4.0", 6, 0, 1.5f},
      {"v_div_f32 vt1, -#1.0 {clamp}", -6, 0, 1},
      {"v_div_f32 -#1.0, vt2 {omod mul4}", 0, 8, -0.5f},
      {"v_div_f32 vt1, vt2", 6, 0, kInfinity},
      {"v_div_clamp_f32 vt1, vt2", 1, 0, kLargest},
      {"v_div_clamp_f32 vt1, #0", -1, 0, -kLargest},
      {"v_div_ff_f32 vt1, vt2", 6, 0, 0},
      {"v_div_ff_f32 #1.0, vt2", 0, 0, 0},
      {"v_div_ff_f32 vt1, vt2", 6, 3, 2},
  };
  const Case late[] = {
      {"v_sqrt_ieee_f32 |vt1|", -4, 0, 2},
      {"v_sqrt_ieee_f32 vt1[0:1] {denorm keep_keep}", 0x1p-148f, 0, 0x1p-74f},  // what is known to be a byte
      {"v_sqrt_ieee_f32 vt1 {clamp}", 4, 0, 1},
      {"v_rcp_clamp_f32 vt1", 0, 0, kLargest},
      {"v_rcp_clamp_f32 -vt1", 4, 0, -0.25f},
      {"v_rsq_clamp_f32 vt1", 0, 0, kLargest},
      {"v_rcp_legacy_f32 vt1", 0, 0, 0},
      {"v_rcp_legacy_f32 vt1 {omod mul2}", 4, 0, 0.5f},
      {"v_rsq_legacy_f32 vt1", 4, 0, 0.5f},
      {"v_log_clamp_f32 vt1", 8, 0, 3},
      {"v_log_clamp_f32 vt1", 0, 0, -kLargest},
      {"v_log_clamp_f32 vt1 {clamp}", 0, 0, 0},
      {"v_mullit_f32 vt1, vt2, #1.0", 2, 3, 6},
      {"v_mullit_f32 vt1, vt2, #0", 2, 3, -kLargest},
      {"v_mullit_f32 vt1, vt2, #1.0", 2, -kInfinity, -kLargest},
  };
  const auto check = [](const Case& c, bool (*expand)(SCCFG*)) {
    Expanded expanded(expand, std::string("vt3 = ") + c.text, SCCHIP_BRIMMEL);
    EXPECT_FLOAT_EQ((expanded.Run<float, float>({{c.a, c.b}})[0]), c.expected) << c.text;
  };
  for (const Case& c : early) check(c, ExpandEarly);
  for (const Case& c : late) check(c, ExpandLate);
}

// But for the last digit, as the chip's reciprocals are a little wrong.
TEST(ScExpander, DividesByConstantsAsByVariables) {
  constexpr uint32_t kNumbers[] = {0,          0x80000000, 1,          0x7f7fffff, 0x7f800000,
                                   0xff800000, 0x7fc00000, 0x3f800000, 0xc0800000};
  const auto isNan = [](uint32_t bits) { return bits << 1 > 0xff000000; };
  for (const std::string operation : {"v_div_f32", "v_div_clamp_f32", "v_div_ff_f32"})
    for (const uint32_t d : kNumbers) {
      std::vector<std::pair<uint32_t, uint32_t>> pairs;
      for (const uint32_t n : kNumbers) pairs.emplace_back(n, d);
      const auto run = [&](const std::string& divisor) {
        return Expanded(ExpandEarly, "vt3 = " + operation + " vt1, " + divisor).Run<uint32_t>(pairs);
      };
      const std::vector<uint32_t> got = run("#" + std::to_string(d)), expected = run("vt2");
      for (size_t i = 0; i < got.size(); ++i)
        EXPECT_TRUE(isNan(expected[i]) ? isNan(got[i]) : got[i] - expected[i] + 1 <= 2)
            << operation << std::hex << " of " << pairs[i].first << ", " << d << " gives " << got[i]
            << " and " << expected[i];
    }
}

TEST(ScExpander, KeepsWhatTheChipHas) {
  for (const char* text : {"vt3 = v_rcp_clamp_f32 vt1", "vt3:12 = buffer_load_dwordx3 vt1, st2:16, #0"}) {
    TestCompiler c(SCCHIP_SABREL);
    SCCFG* cfg = ParseIR(*c.get(), std::string("B0\n ") + text);
    const std::string before = ToText(*cfg);
    EXPECT_FALSE(ExpandLate(cfg));
    EXPECT_EQ(ToText(*cfg), before);
  }
}

// ---- memory ----

TEST(ScExpander, SplitsAccessesToThreeDwords) {
  struct Case {
    const char* address;
    const char* fields;
    uint32_t offset;
    uint64_t variable;
  };
  const Case cases[] = {
      {"vt1", "offset 100", 100, 4},
      {"vt1", "offset 4088", 4088, 4},
      {"#0", "offset 4088, no offen", 4088, 0},
      {"vt1:8", "offset 4088, no offen, addr64", 4088, 0xfffffffc},
  };
  for (const Case& c : cases) {
    TestCompiler compiler(SCCHIP_VESSA);
    const std::string address = c.address;
    SCCFG* cfg =
        ParseIR(*compiler.get(), "B0 -> B1\n vt3:12 = buffer_load_dwordx3 " + address +
                                     ", st4:16, #0, uav1 {" + c.fields + "}\n uav2 = buffer_store_dwordx3 " +
                                     address + ", vt3:12, st5:16, #0, uav1 {" + c.fields + "}\nB1");
    const SCInst* load = cfg->GetMainEntry()->insts.First();
    const SCInst* store = load->Next();
    const SCOperand* variable = load->GetSrcOperand(0);
    const SCOperand* from = load->GetSrcOperand(1);
    const SCOperand* to = store->GetSrcOperand(2);
    EXPECT_TRUE(ExpandLate(cfg));
    EXPECT_EQ(VerifyCFG(*cfg) + VerifyValues(*cfg), "") << ToText(*cfg);

    IRMemory memory;
    const uint64_t source = memory.Put(std::vector<uint32_t>{1, 2, 3, 4});
    const uint64_t target = memory.Allocate(16);
    IRGroup group(*cfg, memory, 1);
    const auto baseFor = [&](uint64_t place) {
      return std::array<uint64_t, 2>{place - c.offset - c.variable, 0};
    };
    if (!variable->IsImmed()) group.Set(variable, c.variable);
    group.Set(from, baseFor(source));
    group.Set(to, baseFor(target));
    group.Run();
    EXPECT_EQ(memory.Get<uint32_t>(target, 4), (std::vector<uint32_t>{1, 2, 3, 0})) << ToText(*cfg);
  }
}

TEST(ScExpander, LoopsOverDescriptorsOfLanes) {
  TestCompiler c;
  SCCFG* cfg = ParseIR(*c.get(), "B0 -> B1\n vt3 = buffer_load_dword vt1, vt4:16, #0\nB1");
  FindDominators(cfg);
  const SCInst* load = cfg->GetMainEntry()->insts.First();
  const SCOperand* address = load->GetSrcOperand(0);
  const SCOperand* descriptor = load->GetSrcOperand(1);
  EXPECT_TRUE(ExpandLate(cfg));
  EXPECT_EQ(VerifyCFG(*cfg) + VerifyValues(*cfg) + VerifyDominators(*cfg, false), "");
  EXPECT_TRUE(load->GetSrcOperand(1)->IsScalar());
  EXPECT_EQ(load->block->LoopDepth(), 1u);

  IRMemory memory;
  IRGroup group(*cfg, memory, 8);
  for (uint32_t lane = 0; lane < 8; ++lane) {
    group.Set(address, 4u, lane);
    group.Set(descriptor, std::array<uint64_t, 2>{memory.Put(std::vector<uint32_t>{0, lane}), 0}, lane);
  }
  group.Run();
  for (uint32_t lane = 0; lane < 8; ++lane) EXPECT_EQ(group.Get<uint32_t>(load->Dst(), lane), lane);
}

// Every instruction is expanded once, whatever the others do to their block.
TEST(ScExpander, ExpandsManyInstructionsOfOneBlock) {
  std::string text = "B0 -> B1\n";
  for (int i = 2; i < 12; ++i) {
    const std::string n = std::to_string(i);
    text += " vt" + n + "1 = v_div_u32 vt" + std::to_string(i - 1) + "2, #3\n st" + n +
            "0 = v_readfirstlane_b32 vt" + n + "1\n st" + n + "1 = s_mod_u32 st" + n + "0, st1\n vt" + n +
            "2 = v_add_i32 vt" + n + "1, st" + n + "1\n";
  }
  TestCompiler c;
  SCCFG* cfg = ParseIR(*c.get(), text + "B1");
  FindDominators(cfg);
  const SCInst* last = cfg->GetMainEntry()->insts.Last();
  const SCOperand* start = cfg->GetMainEntry()->insts.First()->GetSrcOperand(0);
  const SCOperand* divisor = cfg->GetMainEntry()->insts.First()->Next()->Next()->GetSrcOperand(1);
  EXPECT_TRUE(ExpandLate(cfg));
  EXPECT_EQ(VerifyCFG(*cfg) + VerifyValues(*cfg) + VerifyDominators(*cfg, false), "");
  EXPECT_FALSE(ExpandLate(cfg));

  IRMemory memory;
  IRGroup group(*cfg, memory, 1);
  uint32_t expected = 4000000000;
  group.Set(start, expected);
  group.Set(divisor, 1000u);
  group.Run();
  for (int i = 2; i < 12; ++i) expected = expected / 3 + expected / 3 % 1000;
  EXPECT_EQ(group.Get<uint32_t>(last->Dst()), expected);
}

}  // namespace
