// Accesses to memories, the numbers of work-items, and programs with faults.
#include <gtest/gtest.h>

#include <set>

#include "ilc/il2ir/translations.h"
#include "run.h"

namespace ilc {
namespace {

using il2ir::Translation;
using kivil::Opcode;

Opcode OpcodeOf(const std::string& name) {
  for (int i = 0; i < kivil::kOpcodeCount; ++i)
    if (const char* other = kivil::info(static_cast<Opcode>(i)).name; other && name == other)
      return static_cast<Opcode>(i);
  return kivil::il_none;
}

// ---- atomics ----

// One in any memory, by the part of its names that is the same.
struct Atomic {
  const char* name;
  uint32_t (*compute)(uint32_t old, uint32_t a, uint32_t b);
  uint64_t (*compute64)(uint64_t old, uint64_t a, uint64_t b);
};
#define FUNCTION(T, ...)                                     \
  [](T old, T a, T b) -> T {                                 \
    using S [[maybe_unused]] = std::make_signed_t<T>;        \
    return (void)old, (void)a, (void)b, static_cast<T>(__VA_ARGS__); \
  }
#define ATOMIC(name, ...) \
  { name, FUNCTION(uint32_t, __VA_ARGS__), FUNCTION(uint64_t, __VA_ARGS__) }
constexpr Atomic kAtomics[] = {
    ATOMIC("add", old + a),
    ATOMIC("sub", old - a),
    ATOMIC("rsub", a - old),
    ATOMIC("min", std::min<S>(old, a)),
    ATOMIC("max", std::max<S>(old, a)),
    ATOMIC("umin", std::min(old, a)),
    ATOMIC("umax", std::max(old, a)),
    ATOMIC("and", old& a),
    ATOMIC("or", old | a),
    ATOMIC("xor", old ^ a),
    ATOMIC("inc", old >= a ? 0 : old + 1),
    ATOMIC("uinc", old >= a ? 0 : old + 1),
    ATOMIC("dec", old == 0 || old > a ? a : old - 1),
    ATOMIC("udec", old == 0 || old > a ? a : old - 1),
    ATOMIC("mskor", (old & ~a) | b),
    ATOMIC("xchg", a),
    ATOMIC("cmp", old == a ? b : old),
    ATOMIC("cmp_store", old == a ? b : old),
    ATOMIC("cmp_xchg", old == a ? b : old),
    ATOMIC("wrap_rtn_b32", old >= a ? old - a : old + b),
};

// Each work-item has a place of its own in the memory, and the old value and two operands of 64 bits.
std::string AtomicProgram(const std::string& name, bool isWide) {
  const std::string memory = name.substr(0, 3);
  const bool isUav = memory == "uav", isCompare = name.find("cmp") != std::string::npos;
  const std::string_view operands = kivil::info(OpcodeOf(name)).operands;
  const bool returns = operands[0] == 'D', hasTwo = operands.size() == (returns ? 4u : 3u);
  std::string text = R"(il_cs_2_0
dcl_num_thread_per_group 64, 1, 1
dcl_raw_uav_id(0)
dcl_raw_uav_id(1)
dcl_lds_id(1) 512
dcl_gds_id(1) 512
dcl_literal l0, 3, 5, 16, 4
ishl r0, vTidInGrp0.x, l0.xyyy
iadd r0.z, r0.y, l0.z
iadd r20.x, r0.x, l0.w
uav_raw_load_id(0) r1, r0.y
uav_raw_load_id(0) r2, r0.z
mov r9, r1
)";
  const std::string store = isUav ? "uav_raw_store_id(1) mem.x, " : memory + "_store_id(1) ",
                    load = isUav ? "uav_raw_load_id(1) " : memory + "_load_id(1) ";
  text += store + "r0.x, r1.x\n" + store + "r20.x, r1.y\n";
  text += name + "_id(1)" + (isUav && isWide ? "_b64" : "") + (returns ? " r9.xy, r0.x" : " r0.x");
  // UAVs take what is stored before what is compared.
  text += isUav && isCompare ? ", r2.xy, r1.zw" : std::string(", r1.zw") + (hasTwo ? ", r2.xy" : "");
  text += "\n" + load + "r10.x, r0.x\n" + load + "r11.x, r20.x\n";
  return text + R"(mov r9.z, r10.x
mov r9.w, r11.x
uav_raw_store_id(0) mem, r0.y, r9
end
)";
}

class Memories : public testing::TestWithParam<sc::TargetChip> {};
INSTANTIATE_TEST_SUITE_P(Il2Ir, Memories, testing::Values(sc::SCCHIP_VESSA, sc::SCCHIP_LARROW));

TEST_P(Memories, HaveAtomics) {
  const std::vector<uint64_t> values = {0, 1, 2, 100, 0xFFFFFFFF, 0x80000000, 0x100000000, 0x8000000000000001, ~uint64_t{0}};
  std::vector<uint64_t> memory(64 * 4);
  uint32_t random = 99;
  for (uint64_t& value : memory) value = values[(random = random * 1103515245 + 12345) / 65536 % values.size()];

  std::set<std::string> tried;
  for (const Atomic& atomic : kAtomics) {
    for (const std::string prefix : {"lds_", "gds_", "uav_", "lds_read_", "gds_read_", "uav_read_"}) {
      for (const bool isWide : {false, true}) {
        const bool isUav = prefix[0] == 'u';
        const std::string name = prefix + atomic.name + (isWide && !isUav ? "64" : "");
        if (OpcodeOf(name) == kivil::il_none) continue;
        tried.insert(name);
        SCOPED_TRACE(name);
        KivilProgram program(AtomicProgram(name, isWide), GetParam());
        if (il2ir::TranslationOf(OpcodeOf(name), program.graph->chip->facts.generation).kind == Translation::None) {
          EXPECT_EQ(program.error, sc::SCERR_UNSUPPORTED_INSTRUCTION);
          continue;
        }
        std::vector<uint64_t> results;
        try {
          results = Numbers<uint64_t>(program
                                          .Run(1,
                                               [&](Interp& run) {
                                                 run.uavs[0] = Bytes(memory);
                                                 run.uavs[1] = run.gds = std::vector<uint8_t>(512);
                                               })
                                          .uavs[0]);
        } catch (const std::exception& failure) {
          ADD_FAILURE() << failure.what();
          continue;
        }
        const bool returns = prefix.size() > 4 || name.find("_rtn") != std::string::npos;
        for (size_t i = 0; i < memory.size(); i += 4) {
          const uint64_t old = memory[i], a = memory[i + 1], b = memory[i + 2];
          const uint64_t low = atomic.compute(static_cast<uint32_t>(old), static_cast<uint32_t>(a), static_cast<uint32_t>(b));
          const uint64_t expected = isWide ? atomic.compute64(old, a, b) : (old >> 32 << 32 | low);
          ASSERT_EQ(results[i + 1], expected) << "from " << old << ", " << a << ", " << b;
          if (!returns) continue;
          const uint64_t mask = isWide ? ~uint64_t{0} : 0xFFFFFFFF;
          ASSERT_EQ(results[i] & mask, old & mask) << "was there before";
        }
      }
    }
  }

  // All there are, but for the conditional exchange, which the interpreter lacks.
  for (int number = 0; number < kivil::kOpcodeCount; ++number) {
    const auto opcode = static_cast<Opcode>(number);
    const auto kind = il2ir::TranslationOf(opcode, Generation::PD).kind;
    if (kind != Translation::Lds && kind != Translation::Gds && kind != Translation::Uav) continue;
    const std::string name = kivil::info(opcode).name;
    const bool isAtomic = name.find("load") == std::string::npos && name.find("_store") == std::string::npos;
    EXPECT_TRUE(!isAtomic || tried.count(name) || name.find("condxchg") != std::string::npos) << name;
  }
}

}  // namespace
}  // namespace ilc
