// Tells how fast HSAIL text is parsed, validated and printed, and how the time grows with the text.
//
//   build/bench-hsail [MEGABYTES]
#include <cstdio>
#include <cstdlib>
#include <ctime>
#include <sstream>
#include <string>
#include <vector>

#include "hsail_asm/disasm.h"
#include "hsail_asm/parser.h"
#include "hsail_asm/validator.h"

using namespace HSAIL_ASM;

namespace {

// Appends whole kernels until the text has at least `bytes` characters, so it ends up to one
// kernel beyond. The running number keeps the kernels' names distinct within the one program.
std::string makeProgram(size_t bytes) {
  std::string text = "version 0:95:$full:$large;\n";
  for (int number = 0; text.size() < bytes; ++number) {
    text +=
        "kernel &k" + std::to_string(number) + "(kernarg_u64 %in, kernarg_u64 %out, kernarg_f32 %scale) {\n";
    text += R"(  workitemabsid_u32 $s0, 0;
  cvt_u64_u32 $d0, $s0;
  shl_u64 $d0, $d0, 2;
  ld_kernarg_u64 $d1, [%in];
  ld_kernarg_u64 $d2, [%out];
  ld_kernarg_f32 $s3, [%scale];
  add_u64 $d1, $d1, $d0;
  add_u64 $d2, $d2, $d0;
  mov_b32 $s2, 0;
@loop:
  ld_global_f32 $s1, [$d1 + 16];
  fma_f32 $s1, $s1, $s3, 0.5f;
  cmp_lt_b1_f32 $c0, $s1, 0F40490fdb;
  cmov_b32 $s1, $c0, $s1, $s3;
  st_global_f32 $s1, [$d2];
  add_u32 $s2, $s2, 1;
  cmp_lt_b1_u32 $c1, $s2, 100;
  cbr $c1, @loop;
  ret;
};
)";
  }
  return text;
}

// In seconds of processor time.
struct Times {
  double parse, validate, print;
};

// Sends one text through the three stages in turn: the container that the parser fills is what the
// validator checks and the disassembler prints. A stage that fails ends the program, as its time
// would mean nothing.
Times measure(const std::string& text) {
  const auto now = [] { return std::clock(); };  // processor time, which other programs don't add to
  const auto seconds = [](auto from, auto to) { return double(to - from) / CLOCKS_PER_SEC; };
  BrigContainer container;
  std::string error;
  const auto start = now();
  if (!assemble(text, container, &error)) {
    std::fputs(error.c_str(), stderr);
    std::exit(1);
  }
  const auto parsed = now();
  Validator validator(container);
  if (!validator.validate()) {
    std::fputs(validator.getErrorMsg(text).c_str(), stderr);
    std::exit(1);
  }
  const auto validated = now();
  // Printing goes to memory, so that no terminal or disk takes part in the time.
  std::ostringstream out;
  if (Disassembler(container).run(out) != 0) std::exit(1);
  // The last reading of the clock is taken here, once the text has been printed.
  return {seconds(start, parsed), seconds(parsed, validated), seconds(validated, now())};
}

}  // namespace

int main(int argc, char** argv) {
  const double megabytes = argc > 1 ? std::atof(argv[1]) : 8;
  std::printf("%10s %14s %14s %14s\n", "MB", "parse MB/s", "validate MB/s", "print MB/s");
  std::vector<Times> times;
  for (double size : {megabytes, 2 * megabytes}) {
    const std::string text = makeProgram(static_cast<size_t>(size * 1e6));
    // Speeds are worked out from the real length of the text, which is a little more than the size
    // asked for.
    const double mb = text.size() / 1e6;
    const Times& taken = times.emplace_back(measure(text));
    std::printf("%10.1f %14.1f %14.1f %14.1f\n", mb, mb / taken.parse, mb / taken.validate, mb / taken.print);
  }
  // A ratio near 2 means that the time grows in step with the text; 4 would mean that it grows
  // with the square.
  std::printf("Twice the text takes %.2f times as long to parse, %.2f to validate, %.2f to print.\n",
              times[1].parse / times[0].parse, times[1].validate / times[0].validate,
              times[1].print / times[0].print);
}
