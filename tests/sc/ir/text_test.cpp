#include <gtest/gtest.h>

#include "sc/ir/inst_classes.h"
#include "sc/ir/parse.h"
#include "sc/ir/print.h"
#include "sc/sc_test.h"

namespace {

// The text of each line without its indentation, so that tests may indent as they like.
std::string Plain(std::string_view text) {
  std::string plain;
  for (size_t start = 0; start < text.size();) {
    const size_t end = std::min(text.find('\n', start), text.size());
    const size_t first = std::min(text.find_first_not_of(' ', start), end);
    if (first < end) plain.append(text.substr(first, end - first)).append("\n");
    start = end + 1;
  }
  return plain;
}

void ExpectSameText(const char* text) {
  TestCompiler c;
  EXPECT_EQ(Plain(ToText(*ParseIR(*c.get(), text))), Plain(text));
}

TEST(ScIrText, GraphsAreReadBackAsTheyWerePrinted) {
  ExpectSameText(R"(
    main:
    B0 -> B1
      vt1 = init_opnd
      st4:16 = init_opnd
      b1 = v_cmp_u32.eq vt1, #0
      vcc = s_mov_b64 b1
    B1 (B0) -> B2, B3  if exit B4
      if_th_bit1 b1
    B2 (B1) -> B4
      vt2 = v_add_i32 vt1, #1
      vt3 = buffer_load_dword vt2, st4:16, #0, uav0 {offset 16, glc, scope system, order acquire}
    B3 (B1) -> B4
      vt4 = v_mul_f32 -|vt1|, #0.5 {clamp, omod mul2}
    B4 (B2, B3)
      vt5 = phi vt3, vt4
      vt6:8 = merge vt5, vt1
      vt7 = v_mov_b32 vt6[4:4]
      vt8 = v_add_f32 sext(vt7[2:2]), #1e+10 {no_merge}
      buffer_store_dword vt2, vt8, st4:16, #-1, uav0 {no offen}
      s_endpgm #0
  )");
}

}  // namespace
