/*
 * Checks division, remainder and square root on the chips against the host's results. KernelFor
 * writes a kernel that applies a list of instructions to one row of numbers per work-item, and
 * ExpectResults builds those rows, computes the expected ones and runs the kernel on each chip.
 * The integer and float tests differ in the instructions, operands and host function they pass in.
 * Results must match exactly, except for single divisions that flush denormals and round to
 * nearest.
 */
#include <gtest/gtest.h>

#include <cfenv>
#include <cinttypes>

#include "kernels/compile.h"
#include "sc/lower/arithmetic.h"

using namespace sc;

// The chips neither divide nor find exact roots. The code that does it for them gives what the host gives.

namespace {

constexpr TargetChip kChips[] = {SCCHIP_VESSA, SCCHIP_SABREL, SCCHIP_BRIMMEL};

template <class T>
std::string Reg(int number) {
  return (sizeof(T) == 8 ? "$d" : "$s") + std::to_string(number);
}

// Each work-item has a row of numbers: two operands, which it finds in registers 1 and 2, and what each
// instruction leaves in register 0.
template <class T>
std::string KernelFor(const std::vector<std::string>& instructions) {
  // Column i lies i * sizeof(T) bytes into the row that $d8 points to. With T = uint32_t and 10
  // instructions a row has 12 columns, so work-item 3 starts at byte 3 * 48 = 144 and the result
  // of instruction 0 goes to offset 8.
  const std::string access = "_global_u" + std::to_string(8 * sizeof(T)) + " ";
  const auto column = [](size_t i) { return ", [$d8+" + std::to_string(i * sizeof(T)) + "];\n"; };
  std::string text = R"(version 0:95:$full:$large;
kernel &k(kernarg_u64 %rows) {
  workitemabsid_u32 $s8, 0;
  mul_u32 $s8, $s8, )" +
                     std::to_string((2 + instructions.size()) * sizeof(T)) + R"(;
  cvt_u64_u32 $d9, $s8;
  ld_kernarg_u64 $d8, [%rows];
  add_u64 $d8, $d8, $d9;
)";
  for (int i : {0, 1}) text += "ld" + access + Reg<T>(i + 1) + column(static_cast<size_t>(i));
  // Each result is stored before the next instruction overwrites register 0.
  for (size_t i = 0; i < instructions.size(); ++i)
    text += instructions[i] + ";\nst" + access + Reg<T>(0) + column(2 + i);
  return text + "};\n";
}

// result(i, a, b) is what instruction i gives.
template <class T, class Result>
void ExpectResults(const std::vector<std::string>& instructions, const std::vector<std::pair<T, T>>& operands,
                   Result result, double tolerance = 0) {
  std::vector<T> before, after;
  for (const auto& [a, b] : operands) {
    before.insert(before.end(), {a, b});
    after.insert(after.end(), {a, b});
    for (size_t i = 0; i < instructions.size(); ++i) after.push_back(result(i, a, b));
    // The result columns start as zeros. The operands stand in both buffers, so the kernel must
    // also leave them unchanged.
    before.resize(after.size());
  }
  KernelLaunch launch = {{static_cast<uint32_t>(operands.size()), 1, 1}};
  launch.Buffer(before, after, tolerance);
  for (TargetChip chip : kChips) {
    SCOPED_TRACE(testing::Message() << instructions[0] << " and more, on chip " << chip);
    const CompiledKernel compiled = CompileKernel(KernelFor<T>(instructions), chip);
    ASSERT_EQ(compiled.code, E_SC_OK);
    EXPECT_EQ(RunKernel(compiled.object, chip, launch), "");
  }
}

// ---- integers ----

template <class T>
void CheckIntegers(const std::string& type) {
  std::vector<T> constants;
  // The casts turn -1 and -8 into the largest values of the unsigned types. Division by 0 is
  // tested too, with whatever Divide and Remainder return as the expected result.
  for (int constant : {0, 1, 3, 7, 8, 14, 641, -1, -8}) constants.push_back(static_cast<T>(constant));
  std::vector<std::pair<T, T>> operands = Pairs<T>();
  // For u32 this is 4294967218 / 16976155. Since 253 * 16976155 = 4294967215, the quotient is 253
  // with remainder 3, and an estimate that is slightly low would give 252.
  operands.emplace_back(static_cast<T>(0xffffffb2), 16976155);  // the reciprocal falls just short of 253
  for (const auto& [name, compute] : {std::pair{"div_", &Divide<T>}, std::pair{"rem_", &Remainder<T>}}) {
    const std::string begin = name + type + " " + Reg<T>(0) + ", " + Reg<T>(1) + ", ";
    std::vector<std::string> instructions;
    // These divisors are written into the instruction, where the compiler can see them. The one
    // after the loop comes from register 2 and is known only at run time.
    for (const T constant : constants) instructions.push_back(begin + std::to_string(constant));
    instructions.push_back(begin + Reg<T>(2));
    // C++17 lambdas can't capture a structured binding by reference, so compute is copied under
    // its own name.
    ExpectResults(instructions, operands, [&, compute = compute](size_t i, T n, T d) {
      return compute(n, i < constants.size() ? constants[i] : d);
    });
  }
}

TEST(Division, OfIntegersIsTheHosts) {
  CheckIntegers<uint32_t>("u32");
  CheckIntegers<int32_t>("s32");
  CheckIntegers<uint64_t>("u64");
  CheckIntegers<int64_t>("s64");
}

// ---- floats ----

struct Mode {
  const char* suffix;
  bool flushes;
  int rounding;
};
constexpr Mode kModes[] = {
    {"", false, FE_TONEAREST},        {"_up", false, FE_UPWARD},          {"_down", false, FE_DOWNWARD},
    {"_zero", false, FE_TOWARDZERO},  {"_ftz", true, FE_TONEAREST},       {"_ftz_up", true, FE_UPWARD},
    {"_ftz_down", true, FE_DOWNWARD}, {"_ftz_zero", true, FE_TOWARDZERO},
};

template <class T>
T Compute(const Mode& mode, bool isRoot, T a, T b) {
  // Without volatile the host compiler could fold the operation or move it across the calls to
  // fesetround, and it would be rounded in the wrong mode.
  const volatile T x = mode.flushes ? Flush(a) : a, y = mode.flushes ? Flush(b) : b;
  std::fesetround(mode.rounding);
  const volatile T result = isRoot ? std::sqrt(x) : x / y;
  // The rounding mode belongs to the whole thread, so it is put back before other code computes
  // with floats.
  std::fesetround(FE_TONEAREST);
  return mode.flushes ? Flush<T>(result) : result;
}

// With quotients that are denormal or exact, and squares.
template <class T>
std::vector<std::pair<T, T>> HardPairs() {
  std::vector<std::pair<T, T>> pairs = FloatPairs<T>();
  std::mt19937_64 random(2);
  for (int i = 0; i < 200; ++i) {
    // A shift by at least 12 clears the sign and exponent of a double, and of a float as well, so
    // what is left is a positive denormal or 0.
    const T denormal = FromBits<T>(static_cast<BitsOf<T>>(random()) >> (12 + random() % 16));
    // With a at most 4000, a * a is at most 16000000, below 2^24, so a float holds it exactly and
    // its root is exactly a.
    const auto a = static_cast<T>(1 + random() % 4000), b = static_cast<T>(1 + random() % 4000);
    pairs.insert(pairs.end(),
                 {{denormal, a}, {a, denormal}, {denormal * a, denormal}, {a * a, a}, {a * b, b}});
  }
  // Just between two denormal values.
  for (const T d : {T{0x1.f0002p+20}, static_cast<T>(0x1.c40383cp+27), static_cast<T>(0x1.63819f6p+28)})
    for (const T times : {T{1.5}, T{2.5}, T{3.5}})
      pairs.emplace_back(d * times * std::numeric_limits<T>::denorm_min(), d);
  return pairs;
}

template <class T>
void CheckFloats(bool isRoot) {
  for (const Mode& mode : kModes) {
    // This one combination isn't exact and has its own test with a tolerance below.
    const bool isFast = !isRoot && sizeof(T) == 4 && mode.flushes && mode.rounding == FE_TONEAREST;
    if (isFast) continue;
    const std::string instruction = (isRoot ? "sqrt" : "div") + std::string(mode.suffix) + "_f" +
                                    std::to_string(8 * sizeof(T)) + " " + Reg<T>(0) + ", " + Reg<T>(1) +
                                    (isRoot ? "" : ", " + Reg<T>(2));
    ExpectResults({instruction}, HardPairs<T>(),
                  [&](size_t, T a, T b) { return Compute(mode, isRoot, a, b); });
  }
}

TEST(Division, OfFloatsIsExact) {
  CheckFloats<float>(false);
  CheckFloats<double>(false);
}

TEST(Roots, AreExact) {
  CheckFloats<float>(true);
  CheckFloats<double>(true);
}

// The compiler knows which of these need scaling.
TEST(Roots, OfConstantsAreExact) {
  // The bits are written out as hexadecimal literals, so that -0, infinity and denormals reach the
  // compiler unchanged. The seventh power spreads the constants over the range of a double and
  // keeps their sign: 2^-149 becomes 2^-1043, which is denormal there too.
  const std::vector<float> constants = {0.0f, -0.0f, 0x1p-149f, 0x1.8p-97f, 0x1p-96f, 2.0f, -2.0f, INFINITY};
  std::vector<std::string> singles, doubles;
  for (const float x : constants) {
    char bits[20];
    std::snprintf(bits, sizeof(bits), "0f%08x", ToBits(x));
    singles.push_back("sqrt_f32 $s0, " + std::string(bits));
    std::snprintf(bits, sizeof(bits), "0d%016" PRIx64, ToBits(std::pow(double{x}, 7)));
    doubles.push_back("sqrt_f64 $d0, " + std::string(bits));
  }
  // The operands are a single pair of zeros, which gives one work-item. The instructions don't
  // read them.
  ExpectResults<float>(singles, {{}}, [&](size_t i, float, float) { return std::sqrt(constants[i]); });
  ExpectResults<double>(
      doubles, {{}}, [&](size_t i, double, double) { return std::sqrt(std::pow(double{constants[i]}, 7)); });
}

// Programs that give up their denormals get a reciprocal and a product.
TEST(Division, OfFlushedSinglesIsNearlyExact) {
  std::vector<std::pair<float, float>> pairs;
  // For a divisor above 2^126 the reciprocal is below 2^-126, the smallest normal float, and would
  // be flushed to 0. The comparison also drops divisors that are infinite or NaN.
  for (const auto& [a, b] : HardPairs<float>())
    // A little below the smallest quotient there is only 0.
    if (std::fabs(b) < 0x1p126f && std::fabs(a / b) != std::numeric_limits<float>::min())
      pairs.emplace_back(a, b);
  ExpectResults(
      {"div_ftz_f32 $s0, $s1, $s2"}, pairs,
      [](size_t, float a, float b) { return Flush(Flush(a) / Flush(b)); }, 0x1p-22);
}

}  // namespace
