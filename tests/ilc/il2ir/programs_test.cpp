// Whole programs in KIVIL, which have to compute what the host does.
#include <gtest/gtest.h>

#include <cmath>

#include "../bridge/device.h"
#include "run.h"

namespace ilc {
namespace {

using Memory = std::vector<uint32_t>;

struct Program {
  const char* name;
  const char* text;
  // What lies in the memory behind a run of two groups of 128 work-items.
  void (*compute)(Memory& memory);
};

constexpr uint32_t kItems = 256;

// Each constant buffer has 16 elements.
uint32_t Constant(uint32_t buffer, uint32_t element, uint32_t channel) {
  return buffer * 1000 + element * 10 + channel;
}
// What a program has in its text, and the client in buffer 0.
constexpr uint32_t kImmediate[] = {1, 2, 3, 4, 50, 60, 70, 80, 900, 1000, 1100, 1200};
// The memory behind UAV 1, which no program changes.
uint32_t Fixed(uint32_t word) { return word * 0x01010101; }

// Each work-item has an element of its own, in r0.x its address, and in r0.y its number.
constexpr const char* kHead = R"(il_cs_2_0
dcl_num_thread_per_group 128, 1, 1
dcl_raw_uav_id(0)
dcl_literal l0, 0, 1, 2, 3
dcl_literal l1, 4, 5, 7, 15
mov r0.y, vAbsTid0.x
ishl r0.x, vAbsTid0.x, l0.z
uav_raw_load_id(0) r1.x, r0.x
)";

template <class Compute>
void ForEachItem(Memory& memory, Compute&& compute) {
  for (uint32_t i = 0; i < kItems; ++i) memory[i] = compute(i, memory[i]);
}

constexpr Program kPrograms[] = {
    {"Hash", R"(dcl_literal l2, 0x811C9DC5, 0x01000193, 255, 8
mov r2.x, l2.x
mov r3.x, l0.x
whileloop
  ige r4.x, r3.x, l1.x
  break_logicalnz r4.x
  iand r4.x, r1.x, l2.z
  ixor r2.x, r2.x, r4.x
  imul r2.x, r2.x, l2.y
  ushr r1.x, r1.x, l2.w
  iadd r3.x, r3.x, l0.y
endloop
uav_raw_store_id(0) mem.x, r0.x, r2.x
end
)",
     [](Memory& memory) {
       ForEachItem(memory, [](uint32_t, uint32_t value) {
         uint32_t hash = 0x811C9DC5;
         for (int i = 0; i < 4; ++i) hash = (hash ^ (value >> 8 * i & 255)) * 0x01000193;
         return hash;
       });
     }},

    {"NestedLoopsWithBreaksAndContinues", R"(mov r2, l0.xxxx
whileloop
  ige r3.x, r2.x, l1.w
  break_logicalnz r3.x
  iadd r2.x, r2.x, l0.y
  iand r3.x, r2.x, l0.y
  continue_logicalz r3.x
  mov r2.z, l0.x
  whileloop
    iadd r2.z, r2.z, l0.y
    if_logicalnz r1.x
      ieq r3.x, r2.z, l1.y
      break_logicalnz r3.x
    else
      ieq r3.x, r2.z, l0.w
      if_logicalnz r3.x
        break
      endif
      iadd r2.y, r2.y, l1.z
      continue
    endif
    iadd r2.y, r2.y, r2.x
  endloop
  ilt r3.x, l1.w, r2.y
  if_logicalnz r3.x
    iand r3.x, r0.y, l0.y
    if_logicalnz r3.x
      break
    endif
  endif
endloop
uav_raw_store_id(0) mem.x, r0.x, r2.y
end
)",
     [](Memory& memory) {
       ForEachItem(memory, [](uint32_t item, uint32_t value) {
         uint32_t sum = 0;
         for (uint32_t i = 0; i < 15;) {
           if (++i % 2 == 0) continue;
           for (uint32_t k = 0;;) {
             ++k;
             if (value) {
               if (k == 5) break;
             } else {
               if (k == 3) break;
               sum += 7;
               continue;
             }
             sum += i;
           }
           if (sum > 15 && item % 2) break;
         }
         return sum;
       });
     }},

    // A case falls through, the default stands in the middle, and a case is left from within an if.
    {"Switch", R"(iand r2.x, r0.y, l1.z
mov r3.x, l0.x
switch r2.x
  case 0
    iadd r3.x, r3.x, l0.y
  case 1
    iadd r3.x, r3.x, l0.z
    break
  default
    iadd r3.x, r3.x, l1.x
  case 4
    iadd r3.x, r3.x, l1.w
    if_logicalnz r1.x
      iadd r3.x, r3.x, l1.y
      if_logicalz r0.y
        break
      else
        iadd r3.x, r3.x, l0.y
        break
      endif
    endif
    imul r3.x, r3.x, l0.w
    break
  case 5
    if_logicalz r1.x
      break
    endif
    imul r3.x, r1.x, l1.z
endswitch
iadd r3.x, r3.x, l1.z
uav_raw_store_id(0) mem.x, r0.x, r3.x
end
)",
     [](Memory& memory) {
       ForEachItem(memory, [](uint32_t item, uint32_t value) {
         uint32_t result = 0;
         switch (item & 7) {
           case 0:
             result += 1;
             [[fallthrough]];
           case 1:
             result += 2;
             break;
           default:
             result += 4;
             [[fallthrough]];
           case 4:
             result += 15;
             if (value) {
               result += item ? 6 : 5;
               break;
             }
             result *= 3;
             break;
           case 5:
             if (!value) break;
             result = value * 7;
         }
         return result + 7;
       });
     }},

    // Returns leave ifs, loops and a switch, in a function that calls another one in a loop.
    {"CallsWithEarlyReturns", R"(mov r2, l0.xxxx
whileloop
  ige r3.x, r2.x, l1.y
  break_logicalnz r3.x
  call 1
  iadd r2.x, r2.x, l0.y
endloop
if_logicalz r1.x
  mov r2.y, l1.w
  uav_raw_store_id(0) mem.x, r0.x, r2.y
  ret_dyn
endif
call 2
uav_raw_store_id(0) mem.x, r0.x, r2.y
endmain
func 1
  iand r4.x, r2.x, l0.y
  if_logicalnz r4.x
    if_logicalnz r1.x
      ret_dyn
    endif
    iadd r2.y, r2.y, l1.z
  endif
  call 2
  iadd r2.y, r2.y, l0.y
ret
func 2
  mov r5.x, l0.x
  whileloop
    whileloop
      iadd r5.x, r5.x, l0.y
      ilt r4.x, r0.y, r5.x
      ret_logicalnz r4.x
      ige r4.x, r5.x, l1.x
      break_logicalnz r4.x
      iadd r2.y, r2.y, r5.x
    endloop
    switch r2.x
      case 2
        iadd r2.y, r2.y, l1.w
        if_logicalnz r1.x
          ret_dyn
        endif
        break
      case 3
        if_logicalz r1.x
          break
        endif
        iadd r2.y, r2.y, l1.w
    endswitch
    ige r4.x, r5.x, l1.z
    break_logicalnz r4.x
    iadd r5.x, r5.x, l0.z
  endloop
  imul r2.y, r2.y, l0.w
ret
end
)",
     [](Memory& memory) {
       ForEachItem(memory, [](uint32_t item, uint32_t value) {
         uint32_t i = 0, result = 0;
         const auto second = [&] {
           for (uint32_t k = 0;; k += 2) {
             for (;;) {
               if (item < ++k) return;
               if (k >= 4) break;
               result += k;
             }
             if (i == 2) {
               result += 15;
               if (value) return;
             }
             if (i == 3 && value) result += 15;
             if (k >= 7) break;
           }
           result *= 3;
         };
         const auto first = [&] {
           if (i & 1) {
             if (value) return;
             result += 7;
           }
           second();
           result += 1;
         };
         for (; i < 5; ++i) first();
         if (!value) return 15u;
         second();
         return result;
       });
     }},

    {"IndexedTemporaries", R"(dcl_indexed_temp_array x0[8]
dcl_indexed_temp_array x3[2]
mov r2.x, l0.x
whileloop
  ige r3.x, r2.x, l1.z
  break_logicalnz r3.x
  imul r3.x, r2.x, r2.x
  mov x0[r2.x].xy, r3.xxxx
  mov x0[r2.x+1].zw, r2.x
  iadd r2.x, r2.x, l0.y
endloop
mov x3[1], r1.xxxx
iand r4.y, r0.y, l0.w
mov r5, x0[r4.y+2]
iadd r5.x, r5.x, r5.z
iadd r5.x, r5.x, x3[1].y
uav_raw_store_id(0) mem.x, r0.x, r5.x
end
)",
     [](Memory& memory) {
       ForEachItem(memory, [](uint32_t item, uint32_t value) {
         const uint32_t k = (item & 3) + 2;
         return k * k + k - 1 + value;
       });
     }},

    // 1 / 0 is infinity here, so that all of the doubles' operations go with numbers of their own.
    {"Doubles", R"(dcl_literal l2, 0, 0x3FF80000, 0, 0x40590000
utod r2.xy, r1.x
dadd r2.xy, r2.xy, l2.xy
dmul r3.xy, r2.xy, r2.xy
dmad r3.xy, r3.xy_neg(y), l2.xy, l2.zw
ddiv r3.xy, r3.xy, r2.xy
dlt r4.x, r3.xy, l0.xx
if_logicalnz r4.x
  dsub r3.xy, l0.xx, r3.xy
endif
dtou r5.x, r3.xy
uav_raw_store_id(0) mem.x, r0.x, r5.x
end
)",
     [](Memory& memory) {
       ForEachItem(memory, [](uint32_t, uint32_t value) {
         const double x = value + 1.5;
         return static_cast<uint32_t>(std::fabs(std::fma(-(x * x), 1.5, 100.0) / x));
       });
     }},

    // Columns of 16 numbers, of which the first 8 rows are squared, twice.
    {"GroupMemoryAndBarriers", R"(dcl_lds_id(3) 16
dcl_lds_id(1) 512
dcl_literal l2, 127, 6, 8, 64
mov r2.x, vTidInGrp0.x
ishl r2.y, r2.x, l0.z
lds_store_id(1) r2.y, r1.x
mov r2.z, l0.x
whileloop
  ige r3.x, r2.z, l0.z
  break_logicalnz r3.x
  fence_threads_lds
  iand r4.x, r2.x, l1.w
  ishl r4.x, r4.x, l0.z
  ushr r4.y, r2.x, l1.x
  ishl r4.y, r4.y, l2.y
  mov r5, l0.xxxx
  whileloop
    lds_load_id(1) r6.x, r4.x
    lds_load_id(1) r6.y, r4.y
    imad r5.x, r6.x, r6.y, r5.x
    iadd r4.x, r4.x, l2.w
    iadd r4.y, r4.y, l1.x
    iadd r5.y, r5.y, l0.y
    ige r3.x, r5.y, l2.z
    break_logicalnz r3.x
  endloop
  fence_threads_lds
  lds_store_id(1) r2.y, r5.x
  iadd r2.z, r2.z, l0.y
endloop
lds_load_id(1) r5.x, r2.y
uav_raw_store_id(0) mem.x, r0.x, r5.x
end
)",
     [](Memory& memory) {
       for (uint32_t first = 0; first < kItems; first += 128) {
         for (int round = 0; round < 2; ++round) {
           const Memory before = memory;
           for (uint32_t i = 0; i < 128; ++i) {
             uint32_t& sum = memory[first + i] = 0;
             for (uint32_t k = 0; k < 8; ++k)
               sum += before[first + i / 16 * 16 + k] * before[first + k * 16 + i % 16];
           }
         }
       }
     }},

    // Elements of a fixed number, of one that the program finds, and of a buffer that each group chooses.
    {"Constants", R"(dcl_cb cb2[16]
dcl_cb cb5[16]
def c9, 1.0, 2.0, 3.0, 4.0
iand r2.x, r0.y, l0.w
mov r3.x, cb2[3].y
iadd r3.x, r3.x, cb5[r2.x+4].z
imul r2.z, vThreadGrpId0.x, l0.w
iadd r3.x, r3.x, cb[r2.z+2][7].x
iadd r3.x, r3.x, c5.w
ftoi r4.x, c9.z
iadd r3.x, r3.x, r4.x
uav_raw_store_id(0) mem.x, r0.x, r3.x
end
)",
     [](Memory& memory) {
       ForEachItem(memory, [](uint32_t item, uint32_t) {
         return Constant(2, 3, 1) + Constant(5, item % 4 + 4, 2) + Constant(item < 128 ? 2 : 5, 7, 0) +
                Constant(kConstantRegisters, 5, 3) + 3;
       });
     }},

    {"ImmediateConstants", R"(dcl_immed_cbcount = 12
  1 2 3 4
  50 60 70 80
  900 1000 1100 1200
iand r2.x, r0.y, l0.y
mov r3.x, icb[r2.x+1].w
iadd r3.x, r3.x, icb[1].x
uav_raw_store_id(0) mem.x, r0.x, r3.x
end
)",
     [](Memory& memory) {
       ForEachItem(memory,
                   [](uint32_t item, uint32_t) { return kImmediate[item & 1 ? 11 : 7] + kImmediate[4]; });
     }},

    {"StructuredUav", R"(dcl_struct_uav_id(1) 24
dcl_literal l2, 8, 20, 0, 0
iand r2.x, r0.y, l1.w
mov r2.y, l2.x
uav_struct_load_id(1) r3, r2.xy
iadd r3.x, r3.x, r3.w
mov r2.y, l2.y
uav_struct_load_id(1) r3.y, r2
iadd r3.x, r3.x, r3.y
uav_raw_store_id(0) mem.x, r0.x, r3.x
end
)",
     [](Memory& memory) {
       ForEachItem(memory, [](uint32_t item, uint32_t) {
         const uint32_t first = item % 16 * 6;
         return Fixed(first + 2) + Fixed(first + 5) + Fixed(first + 5 + 1);
       });
     }},

    // Inline, and as a function.
    {"Macros", R"(mcall(1)(r2.x___), (r1.x, r0.y)
mcall(2)(r3.x___), (r2.x, l1.w)
mcall(1)(r2.x___), (r3.x, r2.x)
uav_raw_store_id(0) mem.x, r0.x, r2.x
end
)",
     [](Memory& memory) {
       ForEachItem(memory, [](uint32_t item, uint32_t value) {
         const uint32_t first = value * 3 + item, second = first > 15 ? first - 15 : 15 - first;
         return second * 3 + first;
       });
     }},
};

constexpr const char* kMacros = R"(mdef(1)_out(1)_in(2)
dcl_literal l0, 3, 0, 0, 0
imad out0, in0, l0.xxxx, in1
mend
mdef(2)_out(1)_in(2)_outline
ult r0.x, in1, in0
if_logicalnz r0.x
  isub out0, in0, in1
else
  isub out0, in1, in0
endif
mend
)";

class KivilPrograms : public testing::TestWithParam<Program> {};
INSTANTIATE_TEST_SUITE_P(Programs, KivilPrograms, testing::ValuesIn(kPrograms),
                         [](const auto& info) { return info.param.name; });

TEST_P(KivilPrograms, Compute) {
  Memory memory(kItems);
  for (uint32_t i = 0; i < kItems; ++i) memory[i] = i % 3 == 0 ? 0 : i * 0x9E3779B1 >> 12;
  Memory expected = memory;
  GetParam().compute(expected);
  const std::string text = std::string(kMacros) + kHead + GetParam().text;
  Memory fixed(1024), constants(64);
  for (uint32_t i = 0; i < fixed.size(); ++i) fixed[i] = Fixed(i);
  const auto setUp = [&](auto& run) {
    run.constants[0] = Bytes(Memory(std::begin(kImmediate), std::end(kImmediate)));
    run.uavs[0] = Bytes(memory);
    run.uavs[1] = Bytes(fixed);
    for (const uint32_t buffer : {2, 5, kConstantRegisters}) {
      for (uint32_t i = 0; i < constants.size(); ++i) constants[i] = Constant(buffer, i / 4, i % 4);
      run.constants[static_cast<int>(buffer)] = Bytes(constants);
    }
  };
  for (const sc::TargetChip chip :
       {sc::SCCHIP_LARROW, sc::SCCHIP_VESSA, sc::SCCHIP_SABREL, sc::SCCHIP_BRIMMEL}) {
    for (const bool keepsCalls : {false, true}) {
      kivil::ProgramReader::Options options;
      options.keepCalls = keepsCalls;
      SCOPED_TRACE(keepsCalls ? "with calls" : "without calls");
      KivilProgram program(text, chip, options);
      EXPECT_EQ(Numbers<uint32_t>(program.Run(2, setUp).uavs[0]), expected);
      if (chip < sc::SCCHIP_VESSA) continue;
      DeviceProgram device(program.graph, {});
      setUp(device);
      device.Run({2, 1, 1});
      EXPECT_EQ(Numbers<uint32_t>(device.uavs[0]), expected) << "on the device";
    }
  }
}

}  // namespace
}  // namespace ilc
