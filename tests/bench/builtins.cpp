// How long the built-in library takes to link into a kernel that calls sin, pow and exp.
#include <algorithm>
#include <chrono>
#include <climits>
#include <cstring>

#include "builtins/math_kernel.h"

int main() {
  constexpr char kLinkLine[] = " link: ";
  long link = LONG_MAX;
  auto whole = std::chrono::steady_clock::duration::max();
  for (int run = 0; run < 50; ++run) {
    LibraryProgram program("Sabrel");
    const auto start = std::chrono::steady_clock::now();
    compileMathKernel(program, "-time");
    whole = std::min(whole, std::chrono::steady_clock::now() - start);
    link = std::min(link, std::atol(std::strstr(kclGetCompilerLog(program.compiler()), kLinkLine) +
                                    std::strlen(kLinkLine)));
  }
  std::printf("link: %.2f ms of %.2f ms from SPIR to device code\n", link / 1000.0,
              std::chrono::duration<double, std::milli>(whole).count());
}
