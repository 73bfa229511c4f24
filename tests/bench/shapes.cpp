#include "bench/shapes.h"

#include <algorithm>

#include "kernels/random_kernel.h"

namespace {

using std::to_string;

// Pieces of text, each with a number of its own, until they have enough instructions.
template <class Piece>
std::string Repeat(uint32_t instructions, Piece piece) {
  std::string text;
  for (uint32_t i = 0, written = 0; written < instructions; ++i) {
    const std::string next = piece(i);
    written += std::count(next.begin(), next.end(), ';');
    text += next;
  }
  return text;
}

// The body finds values in the first `values` registers, which are stored after it, and an address in $d0.
std::string Kernel(const std::string& body, uint32_t values = 8, const std::string& functions = "") {
  std::string loads, stores;
  for (uint32_t i = 0; i < values; ++i) {
    const std::string operands = "_global_u32 $s" + to_string(i) + ", [$d0+" + to_string(4 * i) + "];\n";
    loads += "ld" + operands;
    stores += "st" + operands;
  }
  return "version 0:95:$full:$large;\n" + functions + R"(
    kernel &shape(kernarg_u64 %data) {
      private_u32 %own[64];
      workitemabsid_u32 $s0, 0;
      shl_u32 $s0, $s0, 12;
      cvt_u64_u32 $d1, $s0;
      ld_kernarg_u64 $d0, [%data];
      add_u64 $d0, $d0, $d1;
  )" + loads +
         body + stores + "};\n";
}

std::string S(uint32_t i, uint32_t values = 8) { return "$s" + to_string(i % values); }

std::string Mix(uint32_t i, uint32_t values = 8) {
  return "mad_u32 " + S(i, values) + ", " + S(i, values) + ", " + S(i + 3, values) + ", " + to_string(i) +
         ";\nxor_b32 " + S(i + 1, values) + ", " + S(i + 1, values) + ", " + S(i, values) + ";\n";
}

std::string BranchTo(const std::string& label, uint32_t i) {
  return "cmp_lt_b1_u32 $c0, " + S(i) + ", " + S(i + 5) + ";\ncbr $c0, " + label + ";\n";
}

// One block of arithmetic: an unrolled hash.
std::string Straight(uint32_t instructions) {
  return Kernel(Repeat(instructions, [](uint32_t i) { return Mix(i); }));
}

// The same with many values that are all live all the time.
std::string Wide(uint32_t instructions) {
  const uint32_t values = std::min(120u, instructions / 4);
  return Kernel(Repeat(instructions - 2 * values, [&](uint32_t i) { return Mix(i, values); }), values);
}

// One block of loads and stores that may overlap.
std::string Memory(uint32_t instructions) {
  return Kernel(Repeat(instructions, [](uint32_t i) {
    const std::string place = ", [$d0+" + to_string(4 * (i % 1000)) + "];\n";
    return "ld_global_u32 $s8" + place + "add_u32 " + S(i) + ", " + S(i) + ", $s8;\nst_global_u32 " +
           S(i + 1) + place + "and_b32 $s9, $s8, 252;\n" + (i % 2 ? "ld" : "st") + "_private_u32 " +
           S(i + 2) + ", [%own][$s9];\n";
  }));
}

std::string Ifs(uint32_t instructions) {
  return Kernel(Repeat(instructions, [](uint32_t i) {
    const std::string otherwise = "@else" + to_string(i), end = "@end" + to_string(i);
    return BranchTo(otherwise, i) + Mix(i) + "brn " + end + ";\n" + otherwise + ":\n" + Mix(i + 2) + end +
           ":\n";
  }));
}

std::string Loops(uint32_t instructions) {
  return Kernel(Repeat(instructions, [](uint32_t i) {
    const std::string again = "@again" + to_string(i), out = "@out" + to_string(i);
    return again + ":\n" + Mix(i) + BranchTo(out, i + 1) + Mix(i + 2) + BranchTo(again, i) + out + ":\n";
  }));
}

// Checks that all leave to one place.
std::string Exits(uint32_t instructions) {
  return Kernel(Repeat(instructions, [](uint32_t i) { return Mix(i) + Mix(i + 2) + BranchTo("@end", i); }) +
                "@end:\n");
}

// A function for every few calls.
std::string Calls(uint32_t instructions) {
  uint32_t count = 0;
  const std::string functions = Repeat(instructions / 4, [&](uint32_t i) {
    ++count;
    return "function &f" + to_string(i) + "(arg_u32 %out)(arg_u32 %in) {\nld_arg_u32 $s0, [%in];\n" +
           Mix(i, 1) + "st_arg_u32 $s0, [%out];\n};\n";
  });
  const std::string calls = Repeat(instructions - instructions / 4, [&](uint32_t i) {
    return "{\narg_u32 %a;\narg_u32 %r;\nst_arg_u32 " + S(i) + ", [%a];\ncall &f" + to_string(i % count) +
           " (%r) (%a);\nld_arg_u32 " + S(i + 1) + ", [%r];\n}\n" + Mix(i);
  });
  return Kernel(calls, 8, functions);
}

// All sorts of statements, of about nine instructions each.
std::string Random(uint32_t instructions) { return RandomKernel(1, false, instructions / 9).Text(); }

// With this seed they are shorter, and jump into each other: the graph has no regions.
std::string Jumps(uint32_t instructions) { return RandomKernel(2, false, instructions / 5).Text(); }

}  // namespace

const std::vector<KernelShape> kKernelShapes = {
    {"straight", Straight}, {"wide", Wide},   {"memory", Memory}, {"ifs", Ifs},     {"loops", Loops},
    {"exits", Exits},       {"calls", Calls}, {"random", Random}, {"jumps", Jumps},
};
