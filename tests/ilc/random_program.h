/*
 * Builds the text of a compute program from a seed, piece by piece in text_. Write sets up r2 to
 * r7, the array x0 and the group's memory, adds random statements, mixes the six registers into r2
 * and stores it, so that a wrong value in one of them can show in the UAV; the functions follow
 * behind endmain. Every choice draws from random_, so one more draw changes all that comes after
 * it. function_ and loops_ tell Statement where it is, and thereby which calls and jumps it may
 * write.
 */
#pragma once
#include <cstdint>
#include <iterator>
#include <string>
#include <utility>

namespace ilc {

// Writes programs that end: each loop counts in a register of its own. r2 to r7 hold numbers, the highest
// ones what an instruction needs just now. Floats are whole numbers, and so small that all that is computed
// with them is exact; with `hasOddFloats` there are also -0, infinities, NaNs and very large ones, whose bits
// must come out right.
class RandomProgram {
 public:
  // The seed must not be 0: the shifts and xors in Random turn 0 into 0 again, and every choice
  // would be the first one.
  explicit RandomProgram(uint32_t seed, bool hasGroupMemory = true, bool hasOddFloats = false)
      : random_(seed), hasGroupMemory_(hasGroupMemory), hasOddFloats_(hasOddFloats) {}

  // Call it once for each object: it leaves function_ at 4, and the main program of a second text
  // would be written as if it were a function.
  std::string Write() {
    text_ = "il_cs_2_0\n";
    if (hasGroupMemory_) text_ += "dcl_lds_id(1) 1024\n";
    text_ += R"(dcl_num_thread_per_group 64, 1, 1
dcl_raw_uav_id(0)
dcl_indexed_temp_array x0[8]
def i0, 3, 0, 1, 0
dcl_literal l0, 0, 1, 2, 3
dcl_literal l1, 4, 5, 7, 31
dcl_literal l2, 0.0, 1.0, 2.0, -4.0
dcl_literal l3, 0, 4, 8, 12
dcl_literal l4, 0x80000000, 0x7F800000, 0x7FC00000, 0xF1800000
ishl r0.x, vAbsTid0.x, l1.x
ishl r0.y, vTidInGrp0.x, l1.x
uav_raw_load_id(0) r2, r0.x
ixor r3, r2, vAbsTid0.xxxx
iand r4, r2, l1.zzzz
mov r5, l0
mov r6, r3.wzyx
mov r7, l1
mov x0[0], r2
mov x0[1], r3
mov x0[2], r4
mov x0[3], r5
mov x0[4], r6
mov x0[5], r7
mov x0[6], r2
mov x0[7], r3
)";
    // Work-item 5 has r0.y = 5 << 4 = 80 and stores its r2 at the bytes 80, 84, 88 and 92. With 64
    // items of 16 bytes this fills the 1024 bytes declared, so no later load finds memory that
    // nobody wrote.
    for (const char* channel : {"x", "y", "z", "w"})
      if (hasGroupMemory_)
        text_ +=
            std::string("iadd r21.x, r0.y, l3.") + channel + "\nlds_store_id(1) r21.x, r2." + channel + "\n";
    // The number is how deep blocks may nest: each if, loop or switch passes on one less, and at 0
    // none is opened.
    Statements(4);
    text_ += R"(iadd r2, r2, r3
ixor r2, r2, r4
iadd r2, r2, r5
ixor r2, r2, r6
iadd r2, r2, r7
uav_raw_store_id(0) mem, r0.x, r2
endmain
)";
    // function_ must be set before the statements are written, as calls, returns and the registers
    // of loop counters depend on it. All three functions are written, called or not.
    for (function_ = 1; function_ <= kFunctions; ++function_) {
      text_ += "func " + std::to_string(function_) + "\n";
      Statements(2);
      text_ += "ret\n";
    }
    return text_ + "end\n";
  }

 private:
  static constexpr int kFunctions = 3;

  // Gives 0 to count - 1, so count must not be 0. The state keeps its 32 bits; only the result is
  // cut down.
  uint32_t Random(uint32_t count) {
    random_ ^= random_ << 13, random_ ^= random_ >> 17, random_ ^= random_ << 5;
    return random_ % count;
  }
  std::string Register() { return "r" + std::to_string(2 + Random(6)); }
  std::string Channel() { return std::string(".") + "xyzw"[Random(4)]; }
  std::string Swizzle() {
    std::string swizzle;
    for (int i = 0; i < 4; ++i) swizzle += "xyzw"[Random(4)];
    return swizzle;
  }
  // One source in eight is a literal, and either kind gets a swizzle of its own.
  std::string Source() { return (Random(8) == 0 ? Random(2) ? "l0" : "l1" : Register()) + "." + Swizzle(); }
  // A mask leaves the other channels as they were, so later reads mix old and new values. Only r2
  // to r7 come out, which keeps the addresses in r0, the scratch registers from r20 and the loop
  // counters out of reach.
  std::string Destination() {
    constexpr const char* kMasks[] = {"", ".x", ".y", ".xy", ".z", ".yw", ".w", ".xyz"};
    return Register() + kMasks[Random(8)];
  }

  // Into r20.x: some lanes, or all.
  void Condition() {
    // A compare and the lowest bit of a channel serve alike, since Logical only asks whether r20.x
    // is zero. The instruction stands before the jump that reads it, so call this first.
    constexpr const char* kCompares[] = {"ilt", "ige", "ieq", "ine", "ult", "uge"};
    if (Random(4) == 0)
      text_ += "iand r20.x, " + Register() + Channel() + ", l0.y\n";
    else
      text_ += std::string(kCompares[Random(6)]) + " r20.x, " + Register() + Channel() + ", " + Register() +
               Channel() + "\n";
  }
  std::string Logical() { return Random(2) ? "_logicalnz r20.x\n" : "_logicalz r20.x\n"; }

  void Statements(int depth) {
    for (uint32_t count = 1 + Random(4); count > 0; --count) Statement(depth);
  }

  void Statement(int depth) {
    // cmov_logical must stay the first, for number 0 is what asks for a third source. Names that
    // stand twice are drawn twice as often.
    constexpr const char* kOperations[] = {"cmov_logical", "iadd", "iadd", "imul", "ixor", "iand", "iand",
                                           "ior",          "imax", "umin", "ushr", "ishr", "ishl", "ilt"};
    // Of 22 kinds, 16 to 21 work at any depth; below these, depth 0 turns each into a plain
    // operation, which ends the recursion. A jump drawn in the main program outside loops writes
    // nothing.
    const uint32_t kind = Random(22);
    if (kind >= 19) {
      Memory();
    } else if (kind >= 16) {
      Floats();
    } else if (kind < 6 || depth == 0) {
      const uint32_t number = Random(std::size(kOperations));
      text_ += kOperations[number] + (" " + Destination()) + ", " + Source() + ", " + Source() +
               (number == 0 ? ", " + Source() : "") + "\n";
    } else if (kind < 9) {
      Condition();
      text_ += "if" + Logical();
      Statements(depth - 1);
      if (Random(2)) {
        text_ += "else\n";
        Statements(depth - 1);
      }
      text_ += "endif\n";
    } else if (kind < 11) {
      Loop(depth);
    } else if (kind == 11) {
      Switch(depth);
    } else if (kind == 12) {
      // l1.z is 7, so the index stays within the eight elements of x0 whatever the register holds.
      text_ += "iand r21.x, " + Register() + Channel() + ", l1.z\n";
      text_ += Random(2) ? "mov x0[r21.x], " + Source() + "\n" : "mov " + Destination() + ", x0[r21.x]\n";
    } else if (kind == 13 && function_ < kFunctions) {
      // A function calls only those with higher numbers: main 1 to 3, function 1 either 2 or 3,
      // function 2 just 3. So there is no recursion, and the last one must not get here, where it
      // would ask for Random(0).
      const uint32_t callee =
          static_cast<uint32_t>(function_) + 1 + Random(static_cast<uint32_t>(kFunctions - function_));
      text_ += "call " + std::to_string(callee) + "\n";
    } else if (loops_ > 0) {
      Condition();
      text_ += (Random(2) ? "break" : "continue") + Logical();
    } else if (function_ > 0) {
      Condition();
      text_ += "ret" + Logical();
    }
  }

  // Each work-item has 16 bytes of its own in the UAV and in the group's memory.
  void Memory() {
    if (Random(3) == 0) {
      constexpr const char* kMasks[] = {"", ".x", ".y", ".yz", ".w", ".xyz"};
      const std::string mask = kMasks[Random(6)];
      text_ += Random(2) ? "uav_raw_load_id(0) " + Register() + mask + ", r0.x\n"
                         : "uav_raw_store_id(0) mem" + mask + ", r0.x, " + Register() + "\n";
      return;
    }
    // The draw stands before the flag, so that it is made in either case and the later choices
    // stay the same without group memory.
    const bool isShared = Random(2) && hasGroupMemory_;
    // Work-item 3 with channel z gets 48 + 8 = 56, which is still within its own bytes 48 to 63.
    text_ += std::string("iadd r21.x, r0.") + (isShared ? "y" : "x") + ", l3" + Channel() + "\n";
    const std::string name = isShared ? "lds_" : "uav_raw_", id = isShared ? "_id(1) " : "_id(0) ";
    text_ += Random(2) ? name + "load" + id + Register() + ".x, r21.x\n"
                       : name + "store" + id + (isShared ? "" : "mem.x, ") + "r21.x, " + Register() +
                             Channel() + "\n";
  }

  std::string Float(const char* name) {
    constexpr const char* kModifiers[] = {"", "", "", "", "_neg(xyzw)", "_neg(yw)", "_abs", "_neg(xyzw)_abs"};
    const std::string swizzle = Swizzle();
    return (Random(5) == 0 ? "l2." : name + std::string(".")) + swizzle + kModifiers[Random(8)];
  }

  void Floats() {
    constexpr struct {
      const char* name;
      int sources;
    } kOperations[] = {{"add", 2},    {"sub", 2}, {"mul", 2},      {"mad", 3},     {"min", 2}, {"max", 2},
                       {"dp2", 2},    {"dp3", 2}, {"dp4", 2},      {"lt", 2},      {"ge", 2},  {"eq", 2},
                       {"dp2add", 3}, {"ne", 2},  {"mul_ieee", 2}, {"mad_ieee", 3}};
    // The and with 31 leaves 0 to 31, so the largest result is that of dp4, 4 * 31 * 31 = 3844, or
    // 7688 with _x2. A float holds such whole numbers exactly, in whatever order they are added.
    for (const char* number : {"r22", "r23"})
      text_ += std::string("iand ") + number + ", " + Source() + ", l1.wwww\nitof " + number + ", " + number +
               "\n";
    const bool isOdd = hasOddFloats_ && Random(2);
    if (isOdd) {
      // Replaces channels of one operand with those of l4, only in the lanes where r20.x isn't
      // zero, so odd and plain numbers meet in one instruction.
      Condition();
      const std::string number = Random(2) ? "r22" : "r23", mask = Random(2) ? "" : Channel();
      text_ += "cmov_logical " + number + mask + ", r20.x, l4." + Swizzle() + ", " + number + "\n";
    }
    const auto& operation = kOperations[Random(std::size(kOperations))];
    constexpr const char* kResults[] = {"", "", "", "_x2", "_sat"};
    // Compares are known by their second letter: lt, ge, eq and ne. A new operation with t, e or q
    // there would be taken for one, and lose its _x2 or _sat and its way back to integers.
    const bool isTruth = operation.name[1] == 't' || operation.name[1] == 'e' || operation.name[1] == 'q';
    text_ += std::string(operation.name) + (isTruth ? "" : kResults[Random(5)]) + " r24, ";
    for (int i = 0; i < operation.sources; ++i) text_ += (i ? ", " : "") + Float(i ? "r23" : "r22");
    // All NaNs are alike, and it doesn't matter which of two zeros is the smaller one.
    if (isOdd && !isTruth) {
      // Only min and max pass, since mul has an l and mad a d as third letter. Adding 0.0 turns -0
      // into +0, so both answers end with the same bits.
      if (operation.name[0] == 'm' && operation.name[2] != 'l' && operation.name[2] != 'd')
        text_ += "\nadd r24, r24, l2.xxxx";
      // A NaN doesn't equal itself, so its mask is 0 and it becomes 0; other numbers keep their
      // bits.
      text_ += "\neq r25, r24, r24\niand r24, r24, r25";
    }
    // Masks and odd results are moved as bits, while whole numbers go back to integers for the
    // other statements.
    text_ += std::string(isTruth || isOdd ? "\nmov " : "\nftoi ") + Destination() + ", r24\n";
  }

  void Loop(int depth) {
    // In main at depth 4 this is r34, and in function 1 at depth 2 it is r40. Inner loops have a
    // smaller depth and callees another function_, so no loop touches the counter of one around
    // it.
    const std::string counter = "r" + std::to_string(30 + 8 * function_ + depth) + ".x";
    if (Random(3) == 0)
      text_ += "loop i0\n";
    else
      text_ += "mov " + counter + ", l0.x\nwhileloop\nige r20.x, " + counter +
               ", l1.x\nbreak_logicalnz r20.x\niadd " + counter + ", " + counter + ", l0.y\n";
    ++loops_;
    Statements(depth - 1);
    --loops_;
    text_ += "endloop\n";
  }

  void Switch(int depth) {
    // The value is 0 to 3 but there are only three labels, so 3 goes to the default, if one was
    // written in place of case 1, or past them all.
    text_ += "iand r21.x, " + Register() + Channel() + ", l0.w\nswitch r21.x\n";
    // Hides the loops around the switch, so that no break or continue is written for them from
    // inside; a loop within the switch counts from 0 again.
    const int loops = std::exchange(loops_, 0);
    for (uint32_t value = 0; value < 3; ++value) {
      text_ += value == 1 && Random(2) ? "default\n" : "case " + std::to_string(value) + "\n";
      Statements(depth - 1);
      // One part in four has no break and runs on into the next.
      if (Random(4)) text_ += "break\n";
    }
    loops_ = loops;
    text_ += "endswitch\n";
  }

  uint32_t random_;
  const bool hasGroupMemory_;
  const bool hasOddFloats_;
  std::string text_;
  // 0 in the main program, else the number of the function being written.
  int function_ = 0;
  // How many loops are open here, counted from the innermost switch.
  int loops_ = 0;
};

}  // namespace ilc
