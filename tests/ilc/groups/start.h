#pragma once

namespace ilc {

// How test programs begin that compute something of r1, which differs between work-items. What they leave in
// r2 is stored at r0.x.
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

// Results that keep channels of what was there before.
constexpr char kKeptChannels[] = R"(mov r3, r1
iadd r3.x, r3.y, l0.y
mov r4, r3
imul r4.yz, r3.xw, r1.xz
mov r3.w, r4.x
ixor r2, r3, r4
iadd r2.y, r2.x, r1.z
)";

// Group memory, with what it returns.
constexpr char kGroupMemory[] = R"(ishl r3.x, vTidInGrp0.x, l0.z
lds_store_id(1) r3.x, r1.y
lds_add_id(1) r3.x, r1.z
lds_read_add_id(1) r4.x, r3.x, r1.w
lds_read_xchg_id(1) r4.y, r3.x, r1.x
lds_load_id(1) r4.z, r3.x
iadd r2, r4.xyzz, r1
lds_read_add_id(1) r5.x, r3.x, r1.w
)";

}  // namespace ilc
