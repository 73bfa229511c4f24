/*
 * Runs one HSAIL instruction on combinations of input values and compares each result with a
 * function computed on the host. The case's text decides which inputs exist: register 0 is the
 * result, 1 to 3 are a, b and c, 5 and 6 are i and j. Checker compiles the text once, then nests
 * ForEach calls that set a register and the matching field of inputs_, and Try runs and compares.
 */
#include "sc/brig/operation_cases.h"

#include <gtest/gtest.h>

using namespace sc;

namespace {

// The bits of a register that the instruction names, 0 when it doesn't name it.
uint32_t WidthOf(const std::string& text, int number) {
  // The first kind that matches wins, so a case should use a number for one kind of register only.
  // The search is plain text: $s1 is also found in $s12.
  for (const auto& [letter, width] : {std::pair("$c", 1u), {"$s", 32u}, {"$d", 64u}, {"$q", 128u}})
    if (text.find(letter + std::to_string(number)) != std::string::npos) return width;
  return 0;
}

std::string NameOf(uint32_t width, int number) {
  const char* letter = width == 1 ? "$c" : width == 32 ? "$s" : width == 64 ? "$d" : "$q";
  return letter + std::to_string(number);
}

Bits128 Cut(Bits128 value, uint32_t width) {
  // The full width is handled apart, since shifting by 128 bits would be undefined.
  return width == 128 ? value : value & ((Bits128{1} << width) - 1);
}

void SetRegister(HsailOps& ops, uint32_t width, int number, Bits128 value) {
  const std::string name = NameOf(width, number);
  if (width == 128) ops.Set(name.c_str(), value);
  // $c registers are set and read as 64 bits, like $d; GetResult then keeps the lowest bit.
  if (width == 64 || width == 1) ops.Set(name.c_str(), static_cast<uint64_t>(value));
  if (width == 32) ops.Set(name.c_str(), static_cast<uint32_t>(value));
}

Bits128 GetResult(HsailOps& ops, uint32_t width) {
  const std::string name = NameOf(width, 0);
  if (width == 128) return ops.Get<Bits128>(name.c_str());
  if (width == 32) return ops.Get<uint32_t>(name.c_str());
  return Cut(ops.Get<uint64_t>(name.c_str()), width);
}

std::string Hex(Bits128 value) {
  // printf has no 128-bit format, so two halves are written: 16 + 1 + 16 digits and signs, and the
  // final zero.
  char text[40];
  std::snprintf(text, sizeof(text), "%016llx'%016llx", static_cast<unsigned long long>(value >> 64),
                static_cast<unsigned long long>(value));
  return text;
}

class Checker {
 public:
  explicit Checker(const OperationCase& test) : test_(test), ops_(test.text) {}

  // Tries the full product of the values, so the runs grow with the power of the inputs named.
  void TryAll(const std::vector<Bits128>& values, const std::vector<uint32_t>& smallValues) {
    ForEach(1, values, &inputs_.a, [&] {
      ForEach(2, values, &inputs_.b, [&] {
        ForEach(3, values, &inputs_.c, [&] {
          ForEach(5, smallValues, &inputs_.i, [&] { ForEach(6, smallValues, &inputs_.j, [&] { Try(); }); });
        });
      });
    });
  }

 private:
  template <class T, class Visit>
  void ForEach(int number, const std::vector<T>& values, T* input, Visit&& visit) {
    const uint32_t width = WidthOf(test_.text, number);
    // An input that the text doesn't name is visited once and keeps its initial value.
    if (width == 0) return visit();
    for (const T& value : values) {
      *input = static_cast<T>(Cut(value, width));
      // Takes the value already cut, so the host function sees exactly what the register holds.
      SetRegister(ops_, width, number, *input);
      visit();
    }
  }

  void Try() {
    // Stops after the first mismatch in the running test, which would otherwise repeat for many
    // combinations.
    if (testing::Test::HasFailure()) return;
    ops_.Run();
    const uint32_t width = WidthOf(test_.text, 0);
    // The expected value is cut too, so host functions may compute with more bits than the result
    // has.
    EXPECT_EQ(Hex(GetResult(ops_, width)), Hex(Cut(test_.expected(inputs_), width)))
        << test_.text << "\na " << Hex(inputs_.a) << "\nb " << Hex(inputs_.b) << "\nc " << Hex(inputs_.c)
        << "\ni " << inputs_.i << " j " << inputs_.j << "\n"
        << ops_.Text();
  }

  const OperationCase& test_;
  HsailOps ops_;
  OperationInputs inputs_;
};

}  // namespace

void CheckOperation(const OperationCase& test, const std::vector<Bits128>& values,
                    const std::vector<uint32_t>& smallValues) {
  Checker(test).TryAll(values, smallValues);
}
