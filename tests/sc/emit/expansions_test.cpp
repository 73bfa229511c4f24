#include <gtest/gtest.h>

#include "sc/emit/device_code.h"
#include "wave/wave_state.h"

using namespace sc;

// Runs operations that become several instructions.

namespace {

// What one wave finds in its registers, and what it leaves there.
struct Registers {
  uint32_t v[256][wave::laneCount] = {};
  uint32_t s[128] = {};
  uint64_t exec = ~uint64_t{0};

  uint64_t Pair(uint32_t first) const { return s[first] | uint64_t{s[first + 1]} << 32; }
};

class Expansions : public testing::TestWithParam<TargetChip> {
 protected:
  // Changes the registers as the chip does.
  void Run(const std::string& instructions) {
    DeviceCode code(GetParam(), instructions + "\ns_endpgm");
    wave::Kernel kernel;
    kernel.chip = static_cast<wave::Chip>(GetParam() - SCCHIP_VESSA);
    for (uint32_t word : code.Assemble()) kernel.code.push_back(word);
    wave::Machine machine;
    machine.maxSteps = 10000;
    machine.onStart = [&](wave::Wave& w) {
      std::memcpy(w.vector, r.v, sizeof r.v);
      std::memcpy(w.scalar, r.s, sizeof(uint32_t) * 104);
      w.setPair(wave::EXEC, r.exec);
    };
    machine.onEnd = [&](wave::Wave& w) {
      std::memcpy(r.v, w.vector, sizeof r.v);
      std::memcpy(r.s, w.scalar, sizeof r.s);
      EXPECT_EQ(w.exec(), r.exec);
    };
    machine.run(kernel, {});
  }

  Registers r;
};

std::string NameOf(const testing::TestParamInfo<TargetChip>& info) {
  constexpr const char* kNames[] = {"Vessa", "Sabrel", "Brimmel"};
  return kNames[info.param - SCCHIP_VESSA];
}
const auto kChips = testing::Values(SCCHIP_VESSA, SCCHIP_SABREL, SCCHIP_BRIMMEL);
INSTANTIATE_TEST_SUITE_P(Chips, Expansions, kChips, NameOf);

TEST_P(Expansions, WideSumsCarry) {
  r.s[4] = 0xffffffff, r.s[5] = 1, r.s[6] = 1, r.s[7] = 2;
  Run("s4:8 = s_add_u64 s4:8, s6:8\n s8:8 = s_add_u64 s4:8, #0x1ffffffff:8");
  EXPECT_EQ(r.Pair(4), 0x400000000u);
  EXPECT_EQ(r.Pair(8), 0x5ffffffffu);
}

TEST_P(Expansions, DivisionSteps) {
  for (uint32_t rest : {99u, 100u, 101u, 0xffffffffu}) {
    r.s[4] = 7, r.s[5] = rest, r.s[6] = 100;
    Run("s10, s11, s12, s13 = div_step_u32 s4, s5, s6");
    EXPECT_EQ(r.s[10], rest >= 100 ? 8u : 7u);
    EXPECT_EQ(r.s[11], rest >= 100 ? rest - 100 : rest);
  }
}

TEST_P(Expansions, ScalarChoices) {
  for (int32_t x : {-1, 0, 1}) {
    r.s[4] = static_cast<uint32_t>(x), r.s[5] = 5;
    Run("s6 = s_cmpsel_i32.lt s4, #0, s5, #77\n s5 = s_cmpsel_u32.ge s4, #1, #-300, s5");
    EXPECT_EQ(r.s[6], x < 0 ? 5u : 77u);
    EXPECT_EQ(r.s[5], x != 0 ? static_cast<uint32_t>(-300) : 5u);
  }
}

TEST_P(Expansions, LanesKnowThemselvesAndOthers) {
  r.exec = 0x8000f0f0f0f00001;
  for (uint32_t lane = 0; lane < 64; ++lane) r.v[2][lane] = lane ^ 5;
  Run("v3 = lane_id\n s8:8, v4:8 = lane_active v2");
  for (uint32_t lane = 0; lane < 64; ++lane) {
    if (!(r.exec >> lane & 1)) continue;
    EXPECT_EQ(r.v[3][lane], lane);
    EXPECT_EQ(r.Pair(8) >> lane & 1, r.exec >> (lane ^ 5) & 1) << lane;
  }
}

TEST_P(Expansions, WideMoves) {
  const uint64_t values[] = {
      0, 5, 0x500000000, 0x123456789, 0xffffffffffffffff, 0x3ff0000000000000, 0x8000000000000000};
  for (uint64_t value : values) {
    Run("v4:8 = v_mov_b64 #" + std::to_string(static_cast<int64_t>(value)) + ":8\n v6:8 = v_mov_b64 v4:8");
    EXPECT_EQ(r.v[6][9] | uint64_t{r.v[7][9]} << 32, value);
  }
}

TEST_P(Expansions, ResultsCanFillPartsOfRegisters) {
  if (GetParam() != SCCHIP_BRIMMEL) GTEST_SKIP() << "the chip can't do that";
  for (uint32_t lane = 0; lane < 64; ++lane)
    r.v[2][lane] = 0x01010000 * lane, r.v[3][lane] = 5, r.v[4][lane] = 0xaabbccdd;
  Run("v5 = v_add_i32 v2[3:1], v3, v4 {dst_width 1, dst_offset 2}\n v4 = v_sub_i32 v3, v2[2:2], v4 "
      "{dst_width 2}");
  for (uint32_t lane = 0; lane < 64; ++lane) {
    EXPECT_EQ(r.v[5][lane], 0xaa00ccdd | (lane + 5) << 16);
    EXPECT_EQ(r.v[4][lane], 0xaabb0000 | ((5 - 0x101 * lane) & 0xffff));
  }
}

// Arrays that are short enough for a constant, and longer ones. Lanes that aren't active keep their values.
class Arrays : public Expansions {
 protected:
  static constexpr uint32_t kFirst = 20;

  void SetUp() override {
    r.exec = 0xfffffffffffffff7;
    for (uint32_t lane = 0; lane < 64; ++lane) {
      r.v[2][lane] = lane * 3 % 72;
      r.v[3][lane] = 5000 + lane;
      for (uint32_t i = 0; i < 72; ++i) r.v[kFirst + i][lane] = 100 * i + lane;
    }
    before = r;
  }
  bool Active(uint32_t lane) const { return r.exec >> lane & 1; }

  Registers before;
};
INSTANTIATE_TEST_SUITE_P(Chips, Arrays, kChips, NameOf);

TEST_P(Arrays, AreReadByIndex) {
  for (uint32_t count : {8u, 64u, 65u}) {
    r = before;
    Run("v4, s10, s12:8, s14:8, v5, s16:8, s18 = read_array v2, v20, #" + std::to_string(count));
    for (uint32_t lane = 0; lane < 64; ++lane) {
      const uint32_t i = r.v[2][lane];
      const uint32_t expected = !Active(lane) ? 0 : i < count ? before.v[kFirst + i][lane] : 0;
      EXPECT_EQ(r.v[4][lane], expected) << "lane " << lane << " of " << count;
    }
  }
}

TEST_P(Arrays, AreWrittenByIndex) {
  for (uint32_t count : {8u, 65u}) {
    r = before;
    Run("v20, s10, s12:8, s14:8, v5, s16:8 = write_array v2, v3, #" + std::to_string(count));
    for (uint32_t i = 0; i < 72; ++i) {
      for (uint32_t lane = 0; lane < 64; ++lane) {
        const bool written = Active(lane) && r.v[2][lane] == i && i < count;
        EXPECT_EQ(r.v[kFirst + i][lane], written ? 5000 + lane : before.v[kFirst + i][lane]);
      }
    }
  }
}

TEST_P(Arrays, NobodyAsks) {
  r.exec = 0;
  Run("v4, s10, s12:8, s14:8, v5, s16:8 = read_array v2, v20, #8");
  EXPECT_EQ(std::memcmp(r.v, before.v, sizeof r.v), 0);
}

}  // namespace
