/*
 * Generates the text of random compute programs for the scheduler's tests. Write() declares the
 * resources, fills the registers, appends a random number of operations and finally adds all
 * registers up into the one result that is stored. The helpers append to the same text and draw
 * from the same generator state, so a seed settles the program and any added or removed draw
 * changes all that follows. An object is meant for one program, as Write() starts the text anew
 * but goes on with the state.
 */
#pragma once
#include <string>

namespace ilc {

// Writes programs of one long block, each with its own mixture: few registers or many, and more or less of
// group memory, UAVs, constants and sums of products.
class RandomBlock {
 public:
  // The + 1 keeps seed 0 from giving the state 0, which the generator would never leave. There are
  // 5 to 54 registers.
  RandomBlock(uint32_t seed, bool hasGroupMemory)
      : random_(seed * 0x9E3779B1 + 1), hasGroupMemory_(hasGroupMemory), registers_(5 + Random(50)) {}

  std::string Write() {
    text_ = R"(il_cs_2_0
dcl_num_thread_per_group 64, 1, 1
dcl_raw_uav_id(0)
dcl_cb cb0[600]
dcl_cb cb1[600]
dcl_literal l0, 0, 1, 2, 4
dcl_literal l1, 252, 16, 8, 15
)";
    if (hasGroupMemory_) text_ += "dcl_lds_id(1) 1024\n";
    // Shifts by 4 and by 2 give each thread sixteen bytes of the UAV and four of group memory. No
    // other operation writes r0 or r1, so threads never touch each other's data and their order
    // doesn't matter.
    text_ += "ishl r0.x, vAbsTid0.x, l0.w\nishl r1.x, vTidInGrp0.x, l0.z\nuav_raw_load_id(0) r2, r0.x\n";
    if (hasGroupMemory_) text_ += "lds_store_id(1) r1.x, r2.y\n";
    // Gives r3 and up a value, since Register() may pick any from r2 to r(registers_ + 1).
    for (uint32_t i = 3; i < 2 + registers_; ++i)
      text_ += "ixor " + Name(i) + ", " + Name(i - 1) + ", l1.yzwx\n";
    const uint32_t length = 10 + Random(Random(2) ? 60 : 600);
    // Upper bounds within twenty kinds. With 5, 7 and 8, kinds 0 to 4 are group memory, 5 and 6
    // UAVs, 7 sums, and the other twelve integers. The last bound is at most 13, so integers keep
    // seven kinds or more.
    const uint32_t group = hasGroupMemory_ ? Random(8) : 0, memory = group + Random(4),
                   sums = memory + Random(4);
    constants_ = Random(8);
    for (uint32_t i = 0; i < length; ++i) {
      const uint32_t kind = Random(20);
      kind < group ? GroupMemory() : kind < memory ? Uav() : kind < sums ? Floats() : Integers();
    }
    // Makes the result depend on all registers, so a wrong value in one of them can be seen.
    for (uint32_t i = 3; i < 2 + registers_; ++i) text_ += "iadd r2, r2, " + Name(i) + "\n";
    return text_ + "uav_raw_store_id(0) mem, r0.x, r2\nend\n";
  }

  uint32_t Random(uint32_t count) {
    // A xorshift step; count must not be 0.
    random_ ^= random_ << 13, random_ ^= random_ >> 17, random_ ^= random_ << 5;
    return random_ % count;
  }

 private:
  static std::string Name(uint32_t number) { return "r" + std::to_string(number); }
  std::string Register() { return Name(2 + Random(registers_)); }
  std::string Channel() { return std::string(".") + "xyzw"[Random(4)]; }
  std::string Destination() {
    constexpr const char* kMasks[] = {"", ".x", ".y", ".xy", ".z", ".yw", ".w", ".xyz"};
    return Register() + kMasks[Random(8)];
  }
  std::string Source() {
    std::string source = Random(8) == 0 ? "l0" : Register();
    if (Random(10) < constants_)
      source = "cb" + std::to_string(Random(2)) + "[" + std::to_string(Random(600)) + "]";
    source += '.';
    for (int i = 0; i < 4; ++i) source += "xyzw"[Random(4)];
    return source;
  }

  void Integers() {
    constexpr const char* kOperations[] = {"iadd", "imul", "ixor", "iand", "ior",
                                           "imax", "umin", "ushr", "ishl", "isub"};
    const std::string operation = kOperations[Random(10)];
    text_ += operation + " " + Destination() + ", " + Source() + ", " + Source() + "\n";
  }
  void Floats() {
    // r80 to r82 lie above the highest random register, r55. The operands are masked with 15, so
    // the sums are whole numbers of at most 900, which floats hold exactly in whatever order they
    // are added.
    constexpr const char* kOperations[] = {"dp4 r82, r80, r81\n", "dp3 r82, r80, r81.wzyx\n",
                                           "dp2 r82, r80, r81\n", "mad r82, r80, r81, r80.wzyx\n"};
    for (const char* number : {"r80", "r81"})
      text_ += std::string("iand ") + number + ", " + Source() + ", l1.wwww\nitof " + number + ", " + number +
               "\n";
    text_ += kOperations[Random(4)] + ("ftoi " + Destination()) + ", r82\n";
  }
  void GroupMemory() {
    const uint32_t kind = Random(5);
    if (kind < 3)
      text_ += "lds_load_id(1) " + Register() + Channel() + ", r1.x\n";
    else if (kind == 3)
      text_ += "lds_store_id(1) r1.x, " + Register() + Channel() + "\n";
    else
      text_ += "lds_read_add_id(1) " + Register() + Channel() + ", r1.x, " + Register() + Channel() + "\n";
  }
  void Uav() {
    if (Random(3))
      text_ += "uav_raw_load_id(0) " + Destination() + ", r0.x\n";
    else
      text_ += "uav_raw_store_id(0) mem.xy, r0.x, " + Register() + "\n";
  }

  // Stands before registers_, because members are initialized in this order and registers_ already
  // draws a number.
  uint32_t random_;
  const bool hasGroupMemory_;
  const uint32_t registers_;
  uint32_t constants_ = 0;  // of ten sources
  std::string text_;
};

}  // namespace ilc
