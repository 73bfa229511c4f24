// How long linking, optimising and code generation take: as a kernel grows, in several threads, and pass by
// pass.
#include <algorithm>
#include <chrono>
#include <cstdio>
#include <regex>
#include <string>
#include <thread>
#include <vector>

#include "kernels/library.h"

namespace {

// Each takes %v# to %v+, from block b# to block b+, in about ten instructions.
constexpr struct {
  const char *name, *unit;
} kShapes[] = {
    {"straight", R"(
      %i# = add nsw i32 %n, #
      %p# = getelementptr i32, i32 addrspace(1)* %p, i32 %i#
      %x# = load i32, i32 addrspace(1)* %p#
      %y# = mul i32 %x#, %v#
      %z# = lshr i32 %y#, 7
      %v+ = xor i32 %z#, %y#
      %q# = getelementptr i32, i32 addrspace(1)* %q, i32 %i#
      store i32 %v+, i32 addrspace(1)* %q#
      br label %b+)"},
    {"ifs", R"(
      %p# = getelementptr i32, i32 addrspace(1)* %p, i32 #
      %x# = load i32, i32 addrspace(1)* %p#
      %c# = icmp ult i32 %x#, %v#
      br i1 %c#, label %then#, label %join#
    then#:
      %y# = mul i32 %x#, %v#
      store i32 %y#, i32 addrspace(1)* %p#
      br label %join#
    join#:
      %v+ = phi i32 [%y#, %then#], [%v#, %b#]
      br label %b+)"},
    {"loops", R"(
      br label %loop#
    loop#:
      %i# = phi i32 [0, %b#], [%j#, %loop#]
      %s# = phi i32 [%v#, %b#], [%v+, %loop#]
      %p# = getelementptr i32, i32 addrspace(1)* %p, i32 %i#
      %x# = load i32, i32 addrspace(1)* %p#
      %v+ = mul i32 %s#, %x#
      %j# = add nsw i32 %i#, 1
      %c# = icmp slt i32 %j#, %x#
      br i1 %c#, label %loop#, label %b+)"},
};

std::string kernelOf(const std::string& unit, size_t instructions) {
  const auto numbered = [](const std::string& text, size_t number) {
    const std::string own = std::regex_replace(text, std::regex("#"), std::to_string(number));
    return std::regex_replace(own, std::regex("\\+"), std::to_string(number + 1));
  };
  std::string text =
      "define void @__OpenCL_k_kernel(i32 addrspace(1)* %p, i32 addrspace(1)* %q, i32 %n, i32 %v0) {\n";
  const size_t units = instructions / 10;
  for (size_t i = 0; i < units; ++i) text += numbered("b#:" + unit + "\n", i);
  return text + numbered("b#: store i32 %v#, i32 addrspace(1)* %q\nret void\n}", units);
}

// The module stays with the optimiser: a code generator that does nothing takes it.
double millisecondsOf(const std::string& ir) {
  LibraryProgram program("Sabrel");
  program.Insert(KCL_SECTION_LLVMIR, ir.data(), ir.size());
  program.compiler()->cg.codegen = [](kclLoaderData*, kclLlvmModule*, kclLlvmContext*, kclError*) -> void* {
    return nullptr;
  };
  const auto start = std::chrono::steady_clock::now();
  kclCompile(program.compiler(), program.binary(), "", KCL_TYPE_LLVMIR_TEXT, KCL_TYPE_CG, nullptr);
  return std::chrono::duration<double, std::milli>(std::chrono::steady_clock::now() - start).count();
}

// Of the code generator alone, as the library's log tells it.
double millisecondsToBrig(const std::string& ir) {
  LibraryProgram program("Sabrel");
  program.Insert(KCL_SECTION_LLVMIR, ir.data(), ir.size());
  program.Compile(KCL_TYPE_LLVMIR_TEXT, "-time", KCL_TYPE_CG);
  const std::string log = kclGetCompilerLog(program.compiler()), label = "LLVM CodeGen time: ";
  return std::stod(log.substr(log.find(label) + label.size())) / 1000;
}

void measureShapes(const char* title, double (*measure)(const std::string& ir)) {
  std::printf("%-10s %10s %10s %10s\n", title, "ms: 100", "1,000", "10,000");
  for (const auto& [name, unit] : kShapes) {
    std::printf("%-10s", name);
    for (const size_t instructions : {100, 1000, 10000}) {
      const std::string ir = kernelOf(unit, instructions);
      std::printf(" %10.1f", std::min(measure(ir), measure(ir)));
    }
    std::printf("\n");
  }
}

void measureThreads(const std::string& ir, size_t count) {
  std::vector<std::thread> threads;
  std::vector<double> times(count);
  for (double& time : times) threads.emplace_back([&] { time = millisecondsOf(ir); });
  for (std::thread& thread : threads) thread.join();
  std::printf("%zu threads: the last is done after %.1f ms\n", count,
              *std::max_element(times.begin(), times.end()));
}

}  // namespace

int main(int argc, char** argv) {
  measureShapes("optimising", millisecondsOf);
  measureShapes("to BRIG", millisecondsToBrig);
  for (const size_t count : {1, 8}) measureThreads(kernelOf(kShapes[0].unit, 10000), count);
  std::fflush(stdout);

  setenv("KIV_DEBUG_ZRV_ENABLE_TIMING", "1", 1);
  for (const auto& [name, unit] : kShapes)
    if (argc > 1 && std::string(argv[1]) == name) millisecondsOf(kernelOf(unit, 10000));
}
