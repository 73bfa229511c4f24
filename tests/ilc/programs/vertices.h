#pragma once

namespace ilc {

// A vertex program for those behind it: the position is v0, and o1 has sums of it from both ends.
inline constexpr char kVertices[] = R"(il_vs_2_0
dcl_input_generic v0
dcl_output_position o0
dcl_output_generic o1
mov o0, v0
add o1, v0.wzyx, v0
end
)";

}  // namespace ilc
