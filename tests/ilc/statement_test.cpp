// Token streams as statements.
#include "ilc/kivil/statement.h"

#include <gtest/gtest.h>

using namespace ilc::kivil;

namespace {

// Bits 23 and 24 are one field that says how an index is formed, so kByAddress and kByRegister
// exclude each other.
constexpr uint32_t kModified = 1 << 22, kByAddress = 1 << 23, kByRegister = 2 << 23, kTwoIndices = 1 << 25,
                   kOffset = 1 << 26;

// The number fills the low 16 bits, and a larger one would spill into the file.
constexpr uint32_t reg(RegisterFile file, uint32_t number) {
  return static_cast<uint32_t>(file) << 16 | number;
}
constexpr uint32_t temp(uint32_t number) { return reg(RegisterFile::Temp, number); }

// Expects one statement that uses up all tokens. A fault counts as position 0 and fails with its
// message, but the statement is returned even then, so callers check its sizes before they index.
Statement read(const std::vector<uint32_t>& tokens) {
  TokenReader reader(tokens.data(), tokens.size());
  Statement statement;
  const auto next = reader.read(0, statement);
  EXPECT_EQ(next.value_or(0), tokens.size()) << reader.fault();
  return statement;
}

}  // namespace

TEST(Statement, HoldsOperandsAsValues) {
  // In 0x145, bit 8 saturates and each pair of bits below is a channel's write: 1, 1, 0, 1 for
  // xy_w. In 0x32B0 each channel has four bits, lowest first: 0, B, 2, 3. B is 8 | 3, a negated w.
  const std::vector<uint32_t> tokens = {il_mad,
                                        temp(1) | kModified,
                                        0x145,  // _sat r1.xy_w
                                        temp(2) | kModified,
                                        0x100000 | 0x32B0,  // _abs r2.xwzw, the second negated
                                        reg(RegisterFile::TempArray, 3) | kByRegister | kOffset,
                                        temp(4) | kModified,
                                        0,
                                        7,  // x3[r4.x+7]
                                        reg(RegisterFile::ConstBuffer, 2) | kTwoIndices | kByAddress,
                                        2 << 17,                             // cb[a0.z+2]
                                        reg(RegisterFile::ConstBuffer, 9)};  // [9]
  const Statement mad = read(tokens);
  ASSERT_EQ(mad.destinations.size(), 1u);
  ASSERT_EQ(mad.sources.size(), 3u);
  const Destination& result = mad.destinations[0];
  EXPECT_TRUE(result.saturate);
  EXPECT_EQ(result.write[3], Destination::Value);
  EXPECT_EQ(result.write[2], Destination::Skip);
  EXPECT_EQ(mad.sources[0].select[1], Source::W);
  // A mask with one bit for each channel: 2 is the second alone.
  EXPECT_EQ(mad.sources[0].negate, 2);
  EXPECT_TRUE(mad.sources[0].absolute);
  const Index& index = mad.sources[1].index;
  EXPECT_EQ(index.number, 3);
  EXPECT_EQ(index.offset, 7u);
  EXPECT_EQ(index.baseRegister->number(), 4);
  EXPECT_EQ(mad.sources[2].index.component, 2);
  EXPECT_EQ(mad.sources[2].second.number, 9);
}
