/*
 * Puts together the text of an HSAIL kernel from instructions drawn at random. The constructor
 * writes statement after statement into body_, and Text sets that between a fixed beginning, which
 * fills the registers, and a fixed end, which stores them. Statement writes ifs, loops, calls and
 * jumps and leaves the rest to Operation. Label names wait on three stacks: breaks_ and continues_
 * for the loops around, jumps_ for branches whose target is still to come. Values live in the
 * registers that S, D and C draw; $s8 to $s10, $d4 and $d5 are scratch within one statement.
 */
#include "kernels/random_kernel.h"

#include <algorithm>

// The work-item's slot of %shared and all of %own are written before body_, so no load there finds
// undefined values. $s32 to $s39 come from the bytes of the group's first work-item, 12288 being
// 96 * 128, and the barrier behind these loads keeps that work-item from storing there too early.
// The end folds what only conditions and memory hold into stored registers: with $c0 and $c2 set,
// 1 | 0 | 4 = 5 goes into $s0.
std::string RandomKernel::Text() const {
  return R"(version 0:95:$full:$large;

group_u32 &calls;

function &count()() {
  atomicnoret_add_group_u32 [&calls], 1;
};

function &mix(arg_u32 %out)(arg_u32 %a, arg_u32 %b) {
  ld_arg_u32 $s0, [%a];
  ld_arg_u32 $s1, [%b];
  cmp_lt_b1_u32 $c0, $s0, $s1;
  cbr $c0, @less;
  sub_u32 $s0, $s0, $s1;
@less:
  mad_u32 $s0, $s0, 31, $s1;
  st_arg_u32 $s0, [%out];
};

kernel &random(kernarg_u64 %data) {
  group_u32 %shared[96];
  private_u32 %own[8];
  workitemid_u32 $s30, 0;
  shl_u32 $s31, $s30, 2;
  workitemabsid_u32 $s0, 0;
  mul_u32 $s1, $s0, 128;
  cvt_u64_u32 $d0, $s1;
  ld_kernarg_u64 $d9, [%data];
  add_u64 $d8, $d9, $d0;
  workgroupid_u32 $s1, 0;
  mul_u32 $s1, $s1, 12288;
  cvt_u64_u32 $d0, $s1;
  add_u64 $d9, $d9, $d0;
  ld_v4_width(all)_global_u32 ($s32, $s33, $s34, $s35), [$d9+64];
  ld_v4_width(all)_global_u32 ($s36, $s37, $s38, $s39), [$d9+96];
  barrier;
  ld_v4_global_u32 ($s0, $s1, $s2, $s3), [$d8];
  ld_v4_global_u32 ($s4, $s5, $s6, $s7), [$d8+16];
  ld_v2_global_u64 ($d0, $d1), [$d8+32];
  ld_v2_global_u64 ($d2, $d3), [$d8+48];
  and_b32 $s20, $s0, 3;
  and_b32 $s21, $s1, 3;
  and_b32 $s22, $s2, 3;
  cmp_lt_b1_s32 $c0, $s0, $s1;
  cmp_lt_b1_u32 $c1, $s2, $s3;
  cmp_lt_b1_u64 $c2, $d0, $d1;
  st_group_u32 $s0, [%shared][$s31];
  st_private_u32 $s0, [%own];
  st_private_u32 $s1, [%own][4];
  st_private_u32 $s2, [%own][8];
  st_private_u32 $s3, [%own][12];
  st_private_u32 $s4, [%own][16];
  st_private_u32 $s5, [%own][20];
  st_private_u32 $s6, [%own][24];
  st_private_u32 $s7, [%own][28];

)" + body_ +
         R"(
  cmov_b32 $s8, $c0, 1, 0;
  cmov_b32 $s9, $c1, 2, 0;
  cmov_b32 $s10, $c2, 4, 0;
  or_b32 $s8, $s8, $s9;
  or_b32 $s8, $s8, $s10;
  xor_b32 $s0, $s0, $s8;
  ld_group_u32 $s9, [%shared][$s31];
  ld_private_u32 $s10, [%own][12];
  xor_b32 $s1, $s1, $s9;
  xor_b32 $s2, $s2, $s10;
  st_v4_global_u32 ($s0, $s1, $s2, $s3), [$d8];
  st_v4_global_u32 ($s4, $s5, $s6, $s7), [$d8+16];
  st_v2_global_u64 ($d0, $d1), [$d8+32];
  st_v2_global_u64 ($d2, $d3), [$d8+48];
};
)";
}

std::string RandomKernel::SOrNumber() {
  return OneIn(4) ? std::to_string(OneIn(2) ? Below(70) : static_cast<uint32_t>(random_())) : S();
}

// ---- the way through the program ----

void RandomKernel::Statement(uint32_t depth, bool jumps) {
  // The label is written further on, so such jumps only go forward, and the test at the end of a
  // loop stays the only branch back.
  if (jumps && OneIn(5)) {
    jumps_.push_back(NewLabel());
    return Line("cbr " + C() + ", " + jumps_.back());
  }
  if (jumps && !jumps_.empty() && OneIn(4)) return Land(Below(static_cast<uint32_t>(jumps_.size())));
  // At depth 3 nothing nests any more, which ends the recursion and keeps the loop counters to
  // $s20, $s21 and $s22, the ones that Text sets.
  const uint32_t choice = depth < 3 ? Below(10) : 9;
  if (choice < 2) return If(depth + 1, jumps);
  if (choice < 4) return Loop(depth, jumps);
  if (choice == 4) return Call();
  if (!breaks_.empty() && OneIn(6)) return LeaveLoop();
  Operation();
}

void RandomKernel::Block(uint32_t depth, bool jumps) {
  for (uint32_t i = Below(5); i > 0; --i) Statement(depth, jumps);
}

void RandomKernel::If(uint32_t depth, bool jumps) {
  const std::string otherwise = NewLabel(), end = NewLabel();
  Line("cbr " + C() + ", " + otherwise);
  Block(depth, jumps);
  const bool hasElse = OneIn(2);
  if (hasElse) Line("brn " + end);
  Label(otherwise);
  if (!hasElse) return;
  Block(depth, jumps);
  Label(end);
}

// Lanes that jump into the loop find a number of rounds left, too.
void RandomKernel::Loop(uint32_t depth, bool jumps) {
  // Counters lie outside what S draws, so no operation in the body changes them and the count
  // comes to an end. A loop inside has a greater depth and so another register.
  const std::string counter = "$s" + std::to_string(20 + depth);
  const std::string again = NewLabel();
  breaks_.push_back(NewLabel());
  continues_.push_back(NewLabel());
  // Either 1 to 4 rounds for all lanes, or 0 to 3 by a register's value, where lanes leave apart.
  // The test is at the end, so 0 still gives one round.
  if (OneIn(3))
    Line("mov_b32 " + counter + ", " + std::to_string(1 + Below(4)));
  else
    Line("and_b32 " + counter + ", " + S() + ", 3");
  Label(again);
  Block(depth + 1, jumps);
  Operation();
  // A continue has to land before the count; behind it, a lane could go round without end.
  Label(continues_.back());
  Line("sub_s32 " + counter + ", " + counter + ", 1");
  // Signed, because a lane that jumps in with 0 left counts to -1 and must leave; unsigned, that
  // would be 4294967295 rounds more.
  Line("cmp_gt_b1_s32 $c7, " + counter + ", 0");
  Line("cbr $c7, " + again);
  Label(breaks_.back());
  breaks_.pop_back();
  continues_.pop_back();
}

void RandomKernel::LeaveLoop() {
  const std::vector<std::string>& labels = OneIn(2) ? breaks_ : continues_;
  // Three times in four the innermost loop, otherwise any of those around. There has to be one,
  // since Below cannot take 0.
  const size_t loop = OneIn(4) ? Below(static_cast<uint32_t>(labels.size())) : labels.size() - 1;
  Line("cbr " + C() + ", " + labels[loop]);
}

// Places the labels from the `keep`th on.
void RandomKernel::Land(uint32_t keep) {
  // The newest label goes first. The constructor ends with Land(0), or a branch could name a label
  // that the text lacks.
  for (; jumps_.size() > keep; jumps_.pop_back()) Label(jumps_.back());
}

void RandomKernel::Call() {
  if (OneIn(3)) {
    body_ += "  { call &count () (); }\n";
    return;
  }
  body_ += "  {\n    arg_u32 %a;\n    arg_u32 %b;\n    arg_u32 %out;\n";
  Line("  st_arg_u32 " + S() + ", [%a]");
  Line("  st_arg_u32 " + S() + ", [%b]");
  Line("  call &mix (%out) (%a, %b)");
  if (!OneIn(4)) Line("  ld_arg_u32 " + S() + ", [%out]");
  body_ += "  }\n";
}

// Only where all work-items come.
void RandomKernel::Exchange() {
  // All pending jumps land here first, as lanes that jumped past a barrier would be missing at it.
  Land(0);
  Line("barrier");
  Line("st_group_u32 " + S() + ", [%shared][$s31]");
  Line("barrier");
  // Turns the order of the slots round: work-item 0 has $s31 = 0 and reads at 380, the slot of 95,
  // which reads at 0. The barrier before lets the partner store first, and the one behind keeps
  // the partner's later stores from overtaking this load. It needs full groups.
  Line("sub_u32 $s8, " + std::to_string(4 * (kGroupSize - 1)) + ", $s31");
  Line("ld_group_u32 " + S() + ", [%shared][$s8]");
  Line("barrier");
}

// ---- operations ----

void RandomKernel::Operation() {
  switch (Below(10)) {
    case 0:
      return Arithmetic64();
    case 1:
      return Float();
    case 2:
      return Convert();
    case 3:
    case 4:
      return Memory();
    case 5:
      return Line("cmp_" + Pick({"eq", "ne", "lt", "le", "gt", "ge"}) + "_b1_" + Pick({"u32 ", "s32 "}) +
                  C() + ", " + S() + ", " + SOrNumber());
    case 6:
      return Line(Pick({"and", "or", "xor"}) + "_b1 " + C() + ", " + C() + ", " + C());
    case 7:
      return Uniform();
    default:
      return Arithmetic32();
  }
}

// Values that all lanes share reach their readers as constants or in scalar registers.
// $s32 to $s39 hold words of the group's first work-item, which it may have overwritten since.
void RandomKernel::Uniform() {
  if (OneIn(3)) return Line("add_u32 " + S() + ", " + S() + ", $s" + std::to_string(32 + Below(8)));
  if (OneIn(2))
    return Line("mov_b32 " + S() + ", " + Pick({"0", "7", "-3", "0x3f800000", "0xc0800000", "0x12345678"}));
  Line(Pick({"workgroupid_u32 ", "workgroupsize_u32 ", "currentworkgroupsize_u32 ", "gridgroups_u32 "}) +
       S() + ", " + Pick({"0", "0", "1"}));
}

void RandomKernel::Arithmetic32() {
  const std::string to = S() + ", ";
  switch (Below(8)) {
    case 0:
      // Makes the divisor positive: 0 becomes 1 and -1 becomes 0x7fffffff, so there is neither a
      // division by zero nor the overflow of the least number divided by -1.
      Line("or_b32 $s8, " + S() + ", 1");
      Line("and_b32 $s8, $s8, 0x7fffffff");
      return Line(Pick({"div_u32 ", "rem_u32 ", "div_s32 ", "rem_s32 "}) + to + S() + ", $s8");
    case 1:
      return Line("cmov_b32 " + to + C() + ", " + S() + ", " + SOrNumber());
    case 2:
      return Line(Pick({"mad_u32 ", "mad24_u32 ", "bitalign_b32 ", "bitselect_b32 ", "sad_u32_u32 "}) + to +
                  S() + ", " + SOrNumber() + ", " + S());
    case 3:
      return Line(Pick({"not_b32 ", "neg_s32 ", "bitrev_b32 ", "popcount_u32_b32 ", "firstbit_u32_u32 ",
                        "lastbit_u32_u32 ", "mov_b32 "}) +
                  to + S());
    case 4:
      return Line(Pick({"shl_u32 ", "shr_u32 ", "shr_s32 "}) + to + S() + ", " + SOrNumber());
    case 5:
      // Offset and width add up to 15 + 16 = 31 at most, so the field stays within the word, and
      // the width is never 0.
      return Line(Pick({"bitextract_u32 ", "bitextract_s32 "}) + to + S() + ", " + std::to_string(Below(16)) +
                  ", " + std::to_string(1 + Below(16)));
    default:
      return Line(Pick({"add_u32 ", "sub_u32 ", "mul_u32 ", "mulhi_u32 ", "mulhi_s32 ", "and_b32 ", "or_b32 ",
                        "xor_b32 ", "min_s32 ", "max_u32 ", "mul24_s32 "}) +
                  to + SOrNumber() + ", " + S());
  }
}

void RandomKernel::Arithmetic64() {
  const std::string to = D() + ", ";
  switch (Below(6)) {
    case 0:
      Line("or_b64 $d4, " + D() + ", 1");
      Line("and_b64 $d4, $d4, 0x7fffffffffffffff");
      return Line(Pick({"div_u64 ", "rem_u64 ", "div_s64 ", "rem_s64 "}) + to + D() + ", $d4");
    case 1:
      return Line("cmov_b64 " + to + C() + ", " + D() + ", " + D());
    case 2:
      return Line(Pick({"shl_u64 ", "shr_u64 ", "shr_s64 "}) + to + D() + ", " + SOrNumber());
    case 3:
      return Line("cmp_" + Pick({"eq", "lt", "ge"}) + "_b1_" + Pick({"u64 ", "s64 "}) + C() + ", " + D() +
                  ", " + D());
    default:
      return Line(Pick({"add_u64 ", "sub_u64 ", "mul_u64 ", "mulhi_u64 ", "and_b64 ", "or_b64 ", "xor_b64 ",
                        "min_s64 ", "max_u64 "}) +
                  to + D() + ", " + D());
  }
}

// Numbers are made small first, so that no result is infinite or a NaN, whose bits nobody promises.
void RandomKernel::Float() {
  const bool wide = OneIn(3);
  const std::string type = wide ? "f64" : "f32", reg = wide ? "$d" : "$s";
  const std::string a = reg + (wide ? "4" : "8"), b = reg + (wide ? "5" : "9");
  // With a up to 2^31 in size and b up to 2^32, even the product in fma stays near 2^63, far
  // inside the range of an f32.
  Line("cvt_" + type + "_s32 " + a + ", " + S());
  Line("cvt_" + type + "_u32 " + b + ", " + S());
  switch (Below(4)) {
    case 0:
      Line("fma_" + type + " " + a + ", " + a + ", " + b + ", " + b);
      break;
    case 1:
      Line("cmp_" + Pick({"lt", "eq", "geu", "neu"}) + "_b1_" + type + " " + C() + ", " + a + ", " + b);
      break;
    case 2:
      Line(Pick({"abs_", "neg_"}) + type + " " + a + ", " + a);
      break;
    default:
      Line(Pick({"add_", "sub_", "mul_", "min_", "max_"}) + type + " " + a + ", " + a + ", " + b);
  }
  if (wide)
    Line("mov_b64 " + D() + ", " + a);
  else
    Line("mov_b32 " + S() + ", " + a);
}

void RandomKernel::Convert() {
  switch (Below(5)) {
    case 0:
      return Line(Pick({"cvt_u64_u32 ", "cvt_s64_s32 "}) + D() + ", " + S());
    case 1:
      return Line("cvt_u32_u64 " + S() + ", " + D());
    case 2:
      return Line("combine_v2_b64_b32 " + D() + ", (" + S() + ", " + S() + ")");
    case 3:
      return Line("cvt_zeroi_sat_s32_f16 " + S() + ", " + S());
    default:
      return Line(Pick({"cvt_s32_s8 ", "cvt_u32_u16 ", "cvt_u32_u8 ", "cvt_s32_s16 "}) + S() + ", " + S());
  }
}

void RandomKernel::Memory() {
  const bool store = OneIn(2);
  const std::string verb = store ? "st_" : "ld_";
  switch (Below(6)) {
    case 0:  // private memory by a variable index
      // Keeps the offset within the 32 bytes of %own: 13 becomes 5 and then 20.
      Line("and_b32 $s8, " + S() + ", 7");
      Line("shl_u32 $s8, $s8, 2");
      return Line(verb + "private_u32 " + S() + ", [%own][$s8]");
    case 1:
      // Outside of Exchange a work-item touches just its own slot of %shared, so no result depends
      // on which lane comes first.
      return Line(verb + "group_u32 " + S() + ", [%shared][$s31]");
    case 2:
      return Line("atomic_" + Pick({"add", "sub", "max", "min"}) + "_group_u32 " + S() +
                  ", [%shared][$s31], " + S());
    case 3: {
      // Offsets start at 64, as Text stores the registers over the first 64 bytes at the end. The
      // last access ends at 128, where the next work-item's bytes begin.
      const std::string at = ", [$d8+" + std::to_string(64 + 8 * Below(8)) + "]";
      return Line(verb + "global_u64 " + D() + at);
    }
    case 4: {
      const std::string at = ", [$d8+" + std::to_string(64 + 16 * Below(4)) + "]";
      if (store) Line("mov_b32 $s8, 1");
      return Line(verb.substr(0, 3) + "v4_global_u32 (" +
                  (store ? S() + ", $s8, $s8, $s8" : "$s8, $s9, " + S() + ", $s10") + ")" + at);
    }
    default: {
      const uint32_t offset = 64 + 4 * Below(16);
      const std::string segment = flatAddresses_ && OneIn(4) ? "" : "global_";
      return Line(verb + segment + Pick({"u8 ", "s8 ", "u16 ", "s16 ", "u32 "}) + S() + ", [$d8+" +
                  std::to_string(offset) + "]");
    }
  }
}
