#include "../groups/start.h"
#include "run.h"

namespace ilc {
namespace {

// Results in r2.
const struct {
  const char* name;
  const char* body;
} kPrograms[] = {
    {"results that keep channels", R"(mov r3, r1
iadd r3.x, r3.y, l0.y
mov r4, r3
imul r4.yz, r3.xw, r1.xz
mov r3.w, r4.x
ixor r2, r3, r4
iadd r2.y, r2.x, r1.z
)"},
    {"constants in many windows", R"(iadd r3, cb0[1], cb0[2]
ixor r3, r3, cb1[20].wzyx
ixor r3, r3, cb1[500]
ixor r3, r3, cb0[3]
iadd r2, r3, cb0[5].xxyy
)"},
    {"a constant by its number", "iand r4.x, r1.x, l0.y\niadd r2, r1, cb1[r4.x + 7]\n"},
    {"group memory", R"(ishl r3.x, vTidInGrp0.x, l0.z
lds_store_id(1) r3.x, r1.y
lds_add_id(1) r3.x, r1.z
lds_read_add_id(1) r4.x, r3.x, r1.w
lds_read_xchg_id(1) r4.y, r3.x, r1.x
lds_load_id(1) r4.z, r3.x
iadd r2, r4.xyzz, r1
lds_read_add_id(1) r5.x, r3.x, r1.w
)"},
    {"doubles", R"(f2d r3.xy, l1.x
f2d r3.zw, l1.y
dmul r4.xy, r3.xy, r3.zw
dadd r4.zw, r3.zw, r4.xy
d2f r2.x, r4.xy
d2f r2.y, r4.zw
mov r2.zw, r1
)"},
};

TEST(GroupPrograms, FindWhatTheyRead) {
  for (const auto& program : kPrograms)
    for (const sc::TargetChip chip : {sc::SCCHIP_LARROW, sc::SCCHIP_ZINDAR})
      for (const bool inGroups : {false, true}) {
        SCOPED_TRACE(program.name + std::string(" on ") + sc::FactsOf(chip).name +
                     (inGroups ? " in groups" : ""));
        GroupProgram(kStart + std::string(program.body) + "uav_raw_store_id(0) mem0, r0.x, r2\nend\n", chip,
                     inGroups)
            .ExpectSame([](Interp& interp) {
              std::vector<uint32_t> numbers(256), constants(2400);
              for (uint32_t i = 0; i < 256; ++i) numbers[i] = i * 0x01234567;
              for (uint32_t i = 0; i < 2400; ++i) constants[i] = 0x3F800000 + i * 0x1000;
              interp.uavs[0] = Bytes(numbers);
              interp.constants[0] = interp.constants[1] = Bytes(constants);
            });
      }
}

}  // namespace
}  // namespace ilc
