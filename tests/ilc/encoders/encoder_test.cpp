/*
 * Checks the encoder against words that are written out by hand, with no decoder in between.
 * Fields are set in empty words to show where each generation keeps them, and in full ones to show
 * that their neighbours survive. Further tests compare opcode numbers per generation, and the
 * helpers that fill several fields at once. The encoders are shared constants, so the tests keep
 * their state in the words alone.
 */
#include "ilc/encoders/encoder.h"

#include <gtest/gtest.h>

namespace ilc::words {
namespace {

const Encoder kDovr(Generation::Dovr), kSelk(Generation::Selk), kMarb(Generation::Marb),
    kQuen(Generation::Quen);

// The word is taken and returned by value, so each call starts from zeros unless a word is passed.
// Its type must be named by the caller, as the default argument can't supply it.
template <class Word, class Field>
Word With(const Encoder& encode, Field field, int32_t value, Word word = {}) {
  encode.Set(word, field, value);
  return word;
}

TEST(Encoder, PutsFieldsWhereTheGenerationHasThem) {
  // Dovr has ten bits for the opcode, from bit 8; Selk has eleven, from bit 7.
  EXPECT_EQ(With<AluWord>(kDovr, AluInst, 0x3FF).word[1], 0x3FFu << 8);
  EXPECT_EQ(With<AluWord>(kSelk, AluInst, 0x7FF).word[1], 0x7FFu << 7);
  EXPECT_EQ(With<CFWord>(kDovr, CFInst, 26).word[1], 26u << 23);
  EXPECT_EQ(With<CFWord>(kMarb, CFInst, 26).word[1], 26u << 22);
  EXPECT_EQ(With<CFWord>(kSelk, CountHigh, 1).word[1], 1u << 19);
  EXPECT_EQ(With<CFWord>(kMarb, Count, 33).word[1], 33u << 10);
  EXPECT_EQ(With<CFWord>(kDovr, AKcacheBank1, 5).word[0], 5u << 26);
  EXPECT_EQ(With<CFWord>(kMarb, AKcacheCfIndex0 + 3, 3).word[0], 3u << 10);
  EXPECT_EQ(With<FetchWord>(kQuen, VFetchCoalescedRead, 1).word[0], 1u << 31);
  EXPECT_EQ(With<FetchWord>(kMarb, GdsOpUavId, 15).word[1], 15u << 26);
}

TEST(Encoder, LeavesOtherFieldsAlone) {
  AluWord word{{0xFFFFFFFF, 0xFFFFFFFF}};
  kMarb.Set(word, AluBankSwizzle, 2);
  // The field was 7 and becomes 2, so just its bits 0 and 2 are cleared, and 4 + 1 is 5.
  EXPECT_EQ(word.word[1], ~(5u << 18));
  EXPECT_EQ(kMarb.Get(word, AluBankSwizzle), 2);
  // The opcode's top is the encoding.
  kMarb.Set(word, AluInst, 0);
  kMarb.Set(word, AluEncoding, 5);
  // The encoding is the top three of the eleven opcode bits, so 5 reads back as 5 << 8, or 1280.
  EXPECT_EQ(kMarb.Get(word, AluInst), 5 << 8);
}

TEST(Encoder, KnowsEachGenerationsOperations) {
  EXPECT_EQ(kSelk.StreamOut(3, 2), 34);
  EXPECT_EQ(kMarb.StreamOut(3, 3), 79);
  EXPECT_EQ(kMarb.RingExport(2), 89);
  EXPECT_EQ(kSelk.RingExport(2), 38);
  EXPECT_EQ(kMarb.WithPreviousResult(IrMulAddIEEE), 213);
  EXPECT_EQ(kSelk.WithPreviousResult(IrMulAddIEEE), 0);

  // The same opcode is tried with different flags: on Selk, 102 becomes 100 with 0x30 but 101 with
  // 0x10. The rows whose result equals the opcode check that it is left alone.
  const struct {
    const Encoder& encode;
    uint32_t flags;
    int opcode, expected;
  } kIeee[] = {{kSelk, 0x30, 102, 100}, {kSelk, 0x10, 102, 101}, {kSelk, 0x02, 21, 17},
               {kSelk, 0x01, 21, 21},   {kSelk, 0x100, 2, 2},    {kMarb, 0x02, 24, 20},
               {kMarb, 0x01, 24, 24},   {kMarb, 0x04, 175, 208}};
  for (const auto& c : kIeee)
    EXPECT_EQ(c.encode.ReplaceIeeeOpcode(c.flags, c.opcode), c.expected) << c.opcode;
}

TEST(Encoder, ReadsPreviousResults) {
  // The slot goes into the channel of both sources and of the destination: slot 1 adds bits 10 and
  // 23 to the first word and bit 29 to the second. Slot 4 uses the next select, 0xFF, with channel
  // 0. The second words differ by generation because the opcode 0x1A is shifted by 8 or by 7.
  const struct {
    int slot;
    uint32_t word0, dovr, selk;
  } kCases[] = {{0, 0x001FC0FE, 0x00001A00, 0x00000D00},
                {1, 0x009FC4FE, 0x20001A00, 0x20000D00},
                {3, 0x019FCCFE, 0x60001A00, 0x60000D00},
                {4, 0x001FE0FF, 0x00001A00, 0x00000D00}};
  for (const auto& c : kCases) {
    EXPECT_EQ(kDovr.ReadsPrevious(c.slot).word[0], c.word0);
    EXPECT_EQ(kDovr.ReadsPrevious(c.slot).word[1], c.dovr);
    EXPECT_EQ(kQuen.ReadsPrevious(c.slot).word[1], c.selk);
  }
}

TEST(Encoder, SpreadsLdsFields) {
  AluWord word;
  kMarb.SetLdsOp(word, IrLDSReadAdd);
  EXPECT_EQ(word.word[1], 32u << 21);
  // The word still holds 32, so the old operation must be cleared for 19 to come out.
  kMarb.SetLdsOp(word, IrLDSWriteShort);
  EXPECT_EQ(word.word[1], 19u << 21);
  kMarb.SetLdsOp(word, IrLDSAdd);
  kMarb.SetLdsWriteOffset(word, 0x3F);
  // The six bits of the offset are spread out, two in this word and four in the other.
  EXPECT_EQ(word.word[0], 1u << 12 | 1u << 25);
  EXPECT_EQ(word.word[1], 1u << 12 | 1u << 27 | 1u << 28 | 1u << 31);
  kMarb.SetLdsWriteOffset(word, 0);
  EXPECT_EQ(word.word[0] | word.word[1], 0u);
}

}  // namespace
}  // namespace ilc::words
