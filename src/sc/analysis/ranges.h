#pragma once
#include <array>
#include <cstdint>
#include <optional>

namespace sc {

class SCInst;

// The numbers that a word may be, from the least to the most of them: with a sign where it may be less than 0
// and more, else without one.
struct ValueRange {
  static constexpr ValueRange Of(uint32_t word) { return {word, word}; }
  bool LiesIn(int64_t from, int64_t to) const { return least >= from && most <= to; }
  // The same word as numbers of one kind.
  ValueRange Unsigned() const { return least >= 0 ? *this : ValueRange{}; }
  ValueRange Signed() const;

  int64_t least = 0;
  int64_t most = UINT32_MAX;
};

// The range of an instruction's first result, a word, from those of its first sources.
ValueRange RangeOfResult(const SCInst* inst, const std::array<ValueRange, 3>& sources);

// Finds out how large a source may be, from the few operations before it.
class RangeSearch {
 public:
  virtual ~RangeSearch() = default;
  ValueRange RangeOf(const SCInst* reader, uint32_t src);
  // Of an instruction's first result.
  ValueRange RangeOfValue(const SCInst* def, const SCInst* reader = nullptr);

 private:
  // For those who know more of an instruction than its operation tells. `reader` asked.
  virtual std::optional<ValueRange> RangeOfSpecial(const SCInst*, const SCInst* /*reader*/) { return {}; }

  uint32_t depth_ = 0;
};

// The dword that a source reads is known to be its low bits, widened by zeros or by their sign.
bool IsZeroExtended(const SCInst* reader, uint32_t src, uint32_t bits);
bool IsSignExtended(const SCInst* reader, uint32_t src, uint32_t bits);

}  // namespace sc
