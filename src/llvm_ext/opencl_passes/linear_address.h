#pragma once
#include <cstdint>
#include <map>
#include <tuple>

// An address as a base, multiples of variables and a constant. Two addresses with the same variable part lie
// a known distance apart.
namespace llvm {
class DataLayout;
class Value;

struct LinearAddress {
  enum class Extension { None, Signed, Unsigned };
  using Variable = std::pair<const Value*, Extension>;

  // Its order serves lookups only.
  struct VariablePart {
    const Value* base = nullptr;
    std::map<Variable, uint64_t> factors;

    bool operator<(const VariablePart& other) const {
      return std::tie(base, factors) < std::tie(other.base, other.factors);
    }
  };

  LinearAddress(const Value& pointer, const DataLayout& layout);

  VariablePart variables;
  uint64_t offset = 0;  // wraps, as addresses do
};

}  // namespace llvm
