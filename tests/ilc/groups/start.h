#pragma once

namespace ilc {

// How test programs begin that compute something of r1, which differs between work-items. What they leave in r2
// is stored at r0.x.
constexpr char kStart[] = R"(il_cs_2_0
dcl_num_thread_per_group 64, 1, 1
dcl_raw_uav_id(0)
dcl_cb cb0[64]
dcl_cb cb1[600]
dcl_lds_id(1) 1024
dcl_literal l0, 0, 1, 2, 4
dcl_literal l1, 2.5, 3.5, 4.5, 6.5
ishl r0.x, vAbsTid0.x, l0.w
uav_raw_load_id(0) r1, r0.x
)";

}  // namespace ilc
