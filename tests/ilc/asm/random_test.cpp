#include <cstdlib>

#include "run.h"

namespace ilc {
namespace {

// Writes programs without control flow, whose operations find many ways to share a group.
class StraightProgram {
 public:
  explicit StraightProgram(uint32_t seed) : random_(seed * 0x9E3779B1 + 1) {}

  std::string Write() {
    std::string text = R"(il_cs_2_0
dcl_num_thread_per_group 64, 1, 1
dcl_raw_uav_id(0)
dcl_cb cb0[64]
dcl_literal l0, 0, 1, 2, 4
dcl_literal l1, 2.0, 3.0, 4.0, 0.5
dcl_literal l2, 7, 31, 5, 255
ishl r0.x, vAbsTid0.x, l0.w
uav_raw_load_id(0) r2, r0.x
iadd r3, r2, l0
ixor r4, r2, l2
mov r5, r3.wzyx
mov r6, r4.yyxx
mov r7, l2
)";
    for (uint32_t count = 5 + Random(40); count > 0; --count) text += Random(8) ? Integers() : Floats();
    return text + R"(iadd r2, r2, r3
ixor r2, r2, r4
iadd r2, r2, r5
ixor r2, r2, r6
iadd r2, r2, r7
uav_raw_store_id(0) mem0, r0.x, r2
end
)";
  }

 private:
  uint32_t Random(uint32_t count) {
    random_ ^= random_ << 13, random_ ^= random_ >> 17, random_ ^= random_ << 5;
    return random_ % count;
  }
  std::string Register() { return "r" + std::to_string(2 + Random(6)); }
  std::string Source() {
    const uint32_t kind = Random(12);
    std::string source = kind == 0   ? "cb0[" + std::to_string(Random(60)) + "]"
                         : kind == 1 ? Random(2) ? "l0" : "l2"
                                     : Register();
    source += '.';
    for (int i = 0; i < 4; ++i) source += "xyzw"[Random(4)];
    return source;
  }
  std::string Integers() {
    constexpr const char* kOperations[] = {"iadd", "imul", "ixor", "iand", "ior",
                                           "imax", "umin", "ushr", "ishl", "isub"};
    constexpr const char* kMasks[] = {"", ".x", ".y", ".xy", ".z", ".yw", ".w", ".xyz"};
    const char* operation = kOperations[Random(10)];
    const std::string result = Register() + kMasks[Random(8)], first = Source();
    return operation + (" " + result) + ", " + first + ", " + Source() + "\n";
  }
  // On small whole numbers, which are exact.
  std::string Floats() {
    constexpr const char* kOperations[] = {
        "mad r22, r20, r21.yzwx, l1", "dp4 r22, r20, r21",           "mul r22, r20, l1.wwww",
        "dp3 r22, r20, r21",          "add r22, r20_neg(xyzw), r21", "mad r22, r20, l1.yyyy, r21_neg(y)"};
    std::string text;
    for (const char* number : {"r20", "r21"})
      text += std::string("iand ") + number + ", " + Source() + ", l2.wwww\nitof " + number + ", " + number +
              "\n";
    return text + kOperations[Random(6)] + "\nftoi " + Register() + ", r22\n";
  }

  uint32_t random_;
};

TEST(GroupPrograms, FillTheirGroups) {
  const char* const wanted = std::getenv("KCL_RANDOM_PROGRAMS");
  const uint32_t count = wanted ? static_cast<uint32_t>(std::atoi(wanted)) : 100;
  for (uint32_t seed = 1; seed <= count && !HasFailure(); ++seed) {
    const std::string text = StraightProgram(seed).Write();
    SCOPED_TRACE("seed " + std::to_string(seed) + "\n" + text);
    GroupProgram(text, seed % 2 ? sc::SCCHIP_LARROW : sc::SCCHIP_ZINDAR, true).ExpectSame([](Interp& interp) {
      std::vector<uint32_t> numbers(256), constants(256);
      for (uint32_t i = 0; i < 256; ++i) numbers[i] = i * 0x01234567, constants[i] = i * 0x10001;
      interp.uavs[0] = Bytes(numbers);
      interp.constants[0] = Bytes(constants);
    });
  }
}

}  // namespace
}  // namespace ilc
