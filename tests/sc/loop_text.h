#pragma once
#include <string>

// The IR of a loop that lanes leave by its break. It counts in vt1, and makes the next count, vt2, before the
// break. `test` makes b1 for the lanes that leave.
inline std::string LoopWithBreak(const std::string& test, const std::string& behind) {
  return R"(
      B0 -> B1
        v2 = sys_input
      B1 (B0, B5) -> B2  loop footer B5 exit B6
        vt1 = phi #0, vt2
      B2 (B1) -> B3, B4  break_if stay B4
        vt2 = v_add_i32 vt1, #1
        )" +
         test + R"(
        if_th_bit1 b1
      B3 (B2) -> B6
      B4 (B2) -> B5
      B5 (B4) -> B1
      B6 (B3)
        )" +
         behind;
}
