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

// Of triangle t it makes t % 4 + 1 lines, each from one of its corners. The last one would be too many.
inline constexpr char kLines[] = R"(il_gs_2_0
dcl_input_primitive_triangle
dcl_output_topology_line_strip
dcl_max_output_vertex_count(7)
dcl_output_position o0
dcl_output_generic o2
dcl_output_viewport_array_index o3
dcl_literal l0, 0, 1, 3, 0x3F800000
iand r1.x, vPrimIndex.x, l0.z
mov r0.x, l0.x
whileloop
  ilt r0.y, r1.x, r0.x
  break_logicalnz r0.y
  umod r0.z, r0.x, l0.z
  mov o0, v[r0.z][0]
  mov o2, v[2][1]
  mov o3.x, r0.x
  emit
  add o0, v[r0.z][0], l0.wwww
  itof r2, r0.x
  mov o2.w, r2.x
  emitcut
  iadd r0.x, r0.x, l0.y
endloop
end
)";

// A vertex program for patches, which don't need o1.z.
inline constexpr char kPoints[] = R"(il_vs_2_0
dcl_input_generic v0
dcl_output_position o0
dcl_output_generic o1.xyw
mov o0, v0
add o1.xyw, v0.wzyx, v0
end
)";

// Of three points it makes four, and of these the factors.
inline constexpr char kHull[] = R"(il_hs_2_0
dcl_num_icp3
dcl_num_ocp4
dcl_ts_domain_quad
dcl_ts_partition_integer
dcl_ts_output_primitive_line
dcl_literal l0, 3, 1, 0, 0
hs_cp_phase
dcl_output_generic o0
umod r0.x, vOutputControlPointID.x, l0.x
add o0, vicp[r0.x][0], vicp[2][1].xyxw
endphase
hs_fork_phase 6
dcl_output_edge_tessfactor o0.x
dcl_output_edge_tessfactor o1.x
dcl_output_edge_tessfactor o2.x
dcl_output_edge_tessfactor o3.x
dcl_output_inside_tessfactor o4.x
dcl_output_inside_tessfactor o5.x
itof r0.x, vInstanceID.x
umod r0.y, vInstanceID.x, l0.x
add r0.x, r0.x, vocp[r0.y+1][0].x
mov o[vInstanceID.x].x, r0.x
endphase
end
)";

inline constexpr char kDomain[] = R"(il_ds_2_0
dcl_output_position o0
dcl_output_generic o1
mul r0, vicp[0][0], vDomain.xxxx
mad o0, vicp[3][0], vDomain.yyyy, r0
add o1, vpc4.xxxx, vicp[1][0]
end
)";

}  // namespace ilc
