// What the chip has an instruction for costs no more than other operations on as many operands.
#include <algorithm>

#include "kernels.h"

namespace {

// Each row becomes two kernels, which compare() runs on the same input before it compares their
// instruction counts. Both expressions see a, b and c as variables of the row's type.
struct Pair {
  const char* type;    // of a, b and c
  const char* result;  // its cost is the most that
  const char* other;   // this one's may be
};

// The right side sets the bound, often a plain sum of the same operands. Where it is clamp(a, -5,
// 255), it cannot pass for a conversion to uchar, because -5 lies outside that type's 0 to 255.
const Pair kPairs[] = {
    {"uint", "kiv_msad(a, b, c)", "a + b + c"},
    {"uint", "kiv_sadw(a, b, c)", "a + b + c"},
    {"uint", "kiv_sadd(a, b, c)", "a + b + c"},
    {"uint", "kiv_bfe(a, b, c)", "a + b + c"},
    {"int", "kiv_bfe(a, (uint)b, (uint)c)", "a + b + c"},
    {"uint", "kiv_bfm(a, b)", "a + b"},
    {"int", "kiv_median3(a, b, c)", "a + b + c"},
    {"float", "kiv_median3(a, b, c)", "a + b + c"},
    {"ulong", "kiv_qsad(a, (uint)b, c)", "a + b + c"},
    {"ulong", "kiv_mqsad(a, (uint)b, c)", "a + b + c"},
    {"uint", "abs_diff(a, b)", "a + b"},
    {"uint", "a < b ? b - a : a - b", "a + b"},
    {"uchar", "abs(a - b) + c", "a + b + c"},
    {"int", "clamp(a, 0, 255)", "clamp(a, -5, 255)"},
    {"short", "add_sat(a, b)", "clamp(a + b, -5, 255)"},
    {"int", "convert_uchar_sat(a)", "clamp(a, -5, 255)"},
    {"float", "convert_int_sat(a)", "a + 1"},
    {"float", "convert_uint_sat(a)", "a + 1"},
    {"float", "convert_int_sat_rte(a)", "(a + 1) * 3"},
    {"double", "convert_int_sat(a)", "a + 1"},
    {"float", "convert_short_sat(a)", "clamp(convert_int_sat(a), -32768, 32767)"},
    {"float", "1 / a", "a + 1"},
    {"float", "-1 / a", "a + 1"},
    {"float", "0.5f / a", "a + 1"},
    {"float", "isfinite(a) ? a : 0", "a + 1 > 0.3f ? a : 0"},
    {"float", "isnormal(a) ? a : 0", "a + 1 > 0.3f ? a : 0"},
    {"uchar4", "a.y + a.z + a.w", "a.x + a.y + a.z"},
    {"ushort4", "a.y + a.z + a.w", "a.x + a.y + a.z"},
    {"uchar4", "~a & b", "as_uint(a) - as_uint(b)"},
    {"short4", "a ^ b ^ c", "as_uint2(a) ^ as_uint2(b) ^ as_uint2(c)"},
    {"short", "a * b + c", "mad24((int)a, (int)b, (int)c)"},
    {"float", "b > 0 ? fabs(a) : c", "b > 0 ? a + 1 : c"},
    {"int", "a % 4 == 0 && b != 1 || c == 3", "(a % 4 == 0) & (b != 1) | (c == 3)"},
    {"float", "b > 0 && c < 1 ? a : 0", "(b > 0) & (c < 1) ? a : 0"},
};

// Without relaxed math, a > b ? a : b is no plain maximum: a NaN on either side makes the
// comparison false and yields b, and so do zeros of opposite sign. The option lets the compiler
// disregard both cases.
const Pair kRelaxedPairs[] = {
    {"float", "a > b ? a : b", "a + b"},
    {"double", "a > b ? a : b", "a + b"},
    {"float", "fmin(a, b)", "a + b"},
    {"double", "fmax(a, b)", "a + b"},
    {"float", "pow(a, 2.4f)", "native_exp2(native_log2(a) * 3)"},
};

template <size_t count>
void compare(const Pair (&pairs)[count], const std::string& options) {
  // The store has the expression's own type but starts at a slot of 8 bytes, so a uint and a uint2
  // result both stay clear of the next item's.
  std::string source =
      "#pragma OPENCL EXTENSION cl_kiv_media_ops2 : enable\n"
      "#define KERNEL(name, type, result) kernel void name(global type* in, global double* out) { \\\n"
      "  const size_t i = get_global_id(0); const type a = in[i], b = in[i + 64], c = in[i + 128]; \\\n"
      "  *(global typeof(result)*)(out + i) = result; }\n";
  for (size_t i = 0; i < count; ++i)
    for (const auto& [name, result] : {std::pair("k", pairs[i].result), std::pair("other", pairs[i].other)})
      source += "KERNEL(" + (name + std::to_string(i)) + ", " + pairs[i].type + ", (" + result + "))\n";
  // The chip is fixed when the program is built, so each chip gets its own build of all the
  // kernels.
  for (const wave::Chip chip : {wave::Chip::Vessa, wave::Chip::Sabrel}) {
    wave::Executable program(wave::Language::OpenCl, source, {chip, options});
    const auto costOf = [&](const std::string& kernel) {
      // 64 items times three operands make 192 elements, sized for the widest type, ulong or
      // double. Narrower types read only the front. As 64 elements of any listed type fill whole
      // words, a, b and c are equal within an item.
      std::vector<uint64_t> in(192, 0x1234567), out(64);
      program.run(kernel, itemsInRow(64), {in, out});
      return program.instructions;
    };
    // EXPECT rather than ASSERT lets the remaining pairs be measured after one fails.
    for (size_t i = 0; i < count; ++i)
      EXPECT_LE(costOf("k" + std::to_string(i)), costOf("other" + std::to_string(i)))
          << pairs[i].result << " of " << pairs[i].type << " on " << nameOf(chip);
  }
}

TEST(Instructions, ServeWhatTheyAreMadeFor) { compare(kPairs, ""); }

TEST(Instructions, ServeMoreUnderRelaxedMath) { compare(kRelaxedPairs, "-cl-fast-relaxed-math"); }

}  // namespace
