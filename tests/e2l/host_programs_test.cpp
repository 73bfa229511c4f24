// What C++ has only without OpenCL: the programs compute what the host's compiler makes of the same text.
#include <fstream>
#include <iterator>
#include <vector>

#include "llvm_ext/opt/program.h"
#include "source_path.h"
#include "runtime_library.h"
#include "translate.h"

#define SIZE std::size_t
#pragma GCC diagnostic ignored "-Wdeprecated-copy"
namespace dynamic_casts {
#define run dynamic_casts_run
#include "programs/dynamic_casts.cl"
#undef run
}  // namespace dynamic_casts
namespace virtual_bases {
#define run virtual_bases_run
#include "programs/virtual_bases.cl"
#undef run
}  // namespace virtual_bases
namespace virtual_functions {
#define run virtual_functions_run
#include "programs/virtual_functions.cl"
#undef run
}  // namespace virtual_functions

namespace {

TEST(HostPrograms, ComputeWhatTheHostDoes) {
  const std::pair<const char*, void (*)(int*)> programs[] = {
      {"dynamic_casts", dynamic_casts::dynamic_casts_run},
      {"virtual_bases", virtual_bases::virtual_bases_run},
      {"virtual_functions", virtual_functions::virtual_functions_run},
  };
  for (const auto& [name, onHost] : programs) {
    std::ifstream file(sourcePath("tests/e2l/programs/") + name + ".cl");
    const std::string source{std::istreambuf_iterator<char>(file), {}};
    std::vector<int> expected(256), out(256);
    onHost(expected.data());
    std::string text, log;
    const std::vector<std::string> options{"--c++", "--opencl=0", "--march=x86-64", "-DSIZE=unsigned long"};
    ASSERT_EQ(diz2llvm::openclFrontEnd({options, "t.cl", source}, text, log, nullptr), 0) << log;
    Program program(text);
    program.provide("__pure_virtual_called", reinterpret_cast<void*>(runtime_library::fail));
    program.provide("__dynamic_cast", reinterpret_cast<void*>(runtime_library::dynamicCast));
    program.provide("__dynamic_cast_ref", reinterpret_cast<void*>(runtime_library::dynamicCast));
    program.function<void(int*)>("run")(out.data());
    EXPECT_EQ(out, expected) << name;
  }
}

// Their number and order; a host would do it when the test itself ends.
TEST(HostPrograms, HaveStaticObjectsDestroyed) {
  std::string text, log;
  ASSERT_EQ(diz2llvm::openclFrontEnd({{"--c++", "--opencl=0", "--march=x86-64"}, "t.cl", R"(
    static int ended;
    struct A { int n; A(int i) : n(i) {} ~A() { ended = ended * 10 + n; } };
    struct B { ~B() { ended = ended * 10 + 9; } };
    A first(1); static A second(2); B third;
    static int use() { static A local(3); return local.n; }
    extern "C" int run() { return use() + use(); }
    extern "C" int end() { return ended; })"}, text, log, nullptr), 0) << log;
  Program program(text);
  runtime_library::neededDestructions = nullptr;
  program.provide("__record_needed_destruction",
                  reinterpret_cast<void*>(runtime_library::recordNeededDestruction));
  EXPECT_EQ(program.function<int()>("run")(), 6);
  runtime_library::destroyStaticObjects();
  EXPECT_EQ(program.function<int()>("end")(), 3921);
}

}  // namespace
