// What C++ has only without OpenCL: the programs compute what the host's compiler makes of the same text.
#include <cstdarg>
#include <cstdio>
#include <cstdlib>
#include <memory>
#include <stdexcept>
#include <tuple>
#include <typeinfo>
#include <utility>
#include <vector>

#include "exception_library.h"
#include "frontend/scratch_directory.h"
#include "llvm_ext/opt/program.h"
#include "source_path.h"
#include "translate.h"

// The host's copy of the programs gets the size type by this macro, the translated one by a -D
// option below. Both must have the same width.
#define SIZE std::size_t
#pragma GCC diagnostic ignored "-Wdeprecated-copy"
namespace dynamic_casts {
// The included text calls its function `run`, and the test needs a different name for each. A
// namespace alone would not keep functions with C linkage apart.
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

// These print, and here that is caught.
static std::string printed;
// Both the host's copy and the translated program print through this function, so that differences
// in formatting can't arise. C linkage keeps its name simple, and translated code gets it by
// address.
extern "C" int print_to_test(const char* format, ...) {
  // One call keeps at most 255 characters, while the returned length is that of the whole text, as
  // with printf.
  char text[256];
  va_list arguments;
  va_start(arguments, format);
  const int length = std::vsnprintf(text, sizeof text, format, arguments);
  va_end(arguments);
  printed += text;
  return length;
}
// Only what is included from here to the #undef is redirected. The standard headers stand above,
// so that their own declarations of printf stay as they are.
#define printf print_to_test
#pragma GCC diagnostic ignored "-Wall"
#pragma GCC diagnostic ignored "-Wextra"
#pragma GCC diagnostic ignored "-Warray-bounds"  // GCC looks for virtual functions where there are none
#pragma GCC diagnostic ignored "-Wcast-function-type"
#pragma GCC diagnostic ignored "-Wpmf-conversions"
namespace bit_fields {
#define main bit_fields_main
#include "frontend/programs/bit_fields.cc"
#undef main
}  // namespace bit_fields
namespace exceptions {
#define main exceptions_main
#include "frontend/programs/exceptions.cc"
#undef main
}  // namespace exceptions
namespace member_functions {
// The sanitizer looks for the whole object before the call has adjusted the address.
#define main __attribute__((no_sanitize("vptr"))) member_functions_main
#include "frontend/programs/member_functions.cc"
#undef main
}  // namespace member_functions
namespace variable_arguments {
#define main variable_arguments_main
#include "frontend/programs/variable_arguments.cc"
#undef main
}  // namespace variable_arguments
#undef printf

namespace {

// Translates the source and provides everything in the runtime library by name, whether the
// program uses it or not. Functions such as printf are left to the caller. If the front end
// refuses, the log becomes the exception's text, and the test shows it.
std::unique_ptr<Program> programFrom(const std::string& source,
                                     const std::vector<std::string>& options = {}) {
  std::string text, log;
  std::vector<std::string> all{"--c++", "--opencl=0", "--rtti", "--march=x86-64"};
  // The caller's options come behind the common ones.
  all.insert(all.end(), options.begin(), options.end());
  if (diz2llvm::openclFrontEnd({all, "t.cl", source}, text, log, nullptr) != 0) throw std::runtime_error(log);
  auto program = std::make_unique<Program>(text);
  for (const runtime_library::Symbol& symbol : runtime_library::symbols())
    program->provide(symbol.name, symbol.address);
  return program;
}

TEST(HostPrograms, PrintWhatTheHostDoes) {
  const std::tuple<const char*, int (*)(), const char*> programs[] = {
      {"bit_fields", bit_fields::bit_fields_main, "--no_g++"},
      {"exceptions", exceptions::exceptions_main, "--no_g++"},
      {"member_functions", member_functions::member_functions_main, "--gnu_version=40500"},
      {"variable_arguments", variable_arguments::variable_arguments_main, "--no_g++"},
  };
  for (const auto& [name, onHost, dialect] : programs) {
    // Anything an earlier program left behind would count as this one's output.
    printed.clear();
    onHost();
    // Takes the host's text and empties the buffer in one step, ready for the translated run.
    const std::string expected = std::exchange(printed, "");
    // The second round runs LLVM passes over the module first. They rely on what the module states
    // about memory and types, so a wrong statement may change the output only there.
    for (const bool optimized : {false, true}) {
      const std::unique_ptr<Program> program =
          programFrom(readText(sourcePath("tests/frontend/programs/") + name + ".cc"),
                      {"-Dmain=run", "--c++11", dialect});
      if (optimized) program->run("sroa early-cse-memssa instcombine simplifycfg licm gvn dse");
      program->provide("printf", reinterpret_cast<void*>(print_to_test));
      // -Dmain=run has renamed the function in the text. It has C++ linkage there, and `run__Fv`
      // is its mangled name for an empty parameter list.
      program->function<int()>("run__Fv")();
      EXPECT_EQ(std::exchange(printed, ""), expected) << name << ' ' << optimized;
    }
  }
}

// As the host's compiler for C has it.
TEST(HostPrograms, MayBeWrittenInGnuC) {
  // This text is C and can't be included in a C++ test as the others are. So the host's `cc`
  // builds a program of its own, and its output goes through a file.
  const std::string source = sourcePath("tests/frontend/programs/gnu_words.c");
  const fe::test::ScratchDirectory directory;
  const std::string program = directory.path("program"), output = directory.path("output");
  ASSERT_EQ(std::system(("cc -w -std=gnu11 -o " + program + ' ' + source).c_str()), 0);
  ASSERT_EQ(std::system((program + " > " + output).c_str()), 0);
  std::string text, log;
  const std::vector<std::string> options{"--opencl=0", "--march=x86-64", "--no_warnings"};
  // `programFrom` won't do here, since it always asks for C++.
  ASSERT_EQ(diz2llvm::openclFrontEnd({options, "t.c", readText(source)}, text, log, nullptr), 0) << log;
  Program compiled(text);
  compiled.provide("printf", reinterpret_cast<void*>(print_to_test));
  printed.clear();
  // As C demands, the argument behind the last is null. The first is null, too, so the program
  // can't use its own name.
  char* arguments[] = {nullptr, nullptr};
  compiled.function<int(int, char**)>("main")(1, arguments);
  EXPECT_EQ(std::exchange(printed, ""), directory.read("output"));
}

TEST(HostPrograms, ComputeWhatTheHostDoes) {
  const std::pair<const char*, void (*)(int*)> programs[] = {
      {"dynamic_casts", dynamic_casts::dynamic_casts_run},
      {"virtual_bases", virtual_bases::virtual_bases_run},
      {"virtual_functions", virtual_functions::virtual_functions_run},
  };
  for (const auto& [name, onHost] : programs) {
    // Both arrays start as zeros and are compared in full, so a translated program that writes one
    // element too many fails as well. No program may write more than 256.
    std::vector<int> expected(256), out(256);
    onHost(expected.data());
    // The `Program` is a temporary that lives to the end of the statement, so the call has to
    // stand in the same one.
    programFrom(readText(sourcePath("tests/e2l/programs/") + name + ".cl"), {"-DSIZE=unsigned long"})
        ->function<void(int*)>("run")(out.data());
    EXPECT_EQ(out, expected) << name;
  }
}

TEST(HostPrograms, GoThroughArgumentsByGnuBuiltins) {
  // `list` yields the digits 1 to 7, which make 1234567. The copy was taken before that and still
  // stands at the first argument, so it adds 1 * 10000000.
  EXPECT_EQ(programFrom(R"(
    typedef __builtin_va_list va_list;
    int sum(int n, va_list list) { int s = 0; while (n--) s = s * 10 + __builtin_va_arg(list, int); return s; }
    int digits(int n, ...) {
      va_list list, copy;
      __builtin_va_start(list, n);
      __builtin_va_copy(copy, list);
      const int s = sum(n, list) + sum(1, copy) * 10000000;
      __builtin_va_end(copy);
      __builtin_va_end(list);
      return s;
    }
    extern "C" int run() { return digits(7, 1, 2, 3, 4, 5, 6, 7); })")
                ->function<int()>("run")(),
            11234567);
}

// Also those that only copy bits, and those that hide a base's.
TEST(HostPrograms, CallGeneratedAssignmentsByName) {
  // Counting's own operator adds 1 to `n` at each assignment, which shows how often it was called.
  // `d` gets n = 2 and `e` then 3, both with d = 60; `g` gets n = 3 and d = 2, and b.a[1] is 8.
  // That makes 300000 + 20000 + 8000 + 600 + 3.
  EXPECT_EQ(programFrom(R"(
    struct Plain { int a[3]; };
    struct Counting { int n; Counting& operator=(const Counting& o) { n = o.n + 1; return *this; } };
    struct Derived : Counting { int d; };
    struct Named : Counting { int d; void set(const Named& o) { operator=(o); } };
    template <class T> struct Over : T { Over& operator=(const Over& o) { T::operator=(o); return *this; } };
    extern "C" int run() {
      Over<Plain> a, b; a.a[1] = 8; b = a;
      Over<Derived> c, d; c.n = 1; c.d = 60; d = c;
      Derived e; e.operator=(d);
      Named f, g; f.n = f.d = 2; g.set(f);
      return g.n * 100000 + g.d * 10000 + b.a[1] * 1000 + e.d * 10 + e.n;
    })")
                ->function<int()>("run")(),
            328603);
}

// Declared before they are used, defined behind that.
TEST(HostPrograms, CallTheirOwnMembersOfInstances) {
  // The declarations for `char` must keep `run` from using the general bodies, which would give 1
  // and 2 there. The digits, from the right, are 1 and 2 from the template and 3 and 4 from the
  // specialisations.
  EXPECT_EQ(programFrom(R"(
    template <class T> struct A { int inside() { return 1; } int outside(); };
    template <class T> int A<T>::outside() { return 2; }
    template <> int A<char>::inside();
    template <> int A<char>::outside();
    extern "C" int run() {
      A<int> a; A<char> b;
      return a.inside() + a.outside() * 10 + b.inside() * 100 + b.outside() * 1000;
    }
    template <> int A<char>::inside() { return 3; }
    template <> int A<char>::outside() { return 4; })")
                ->function<int()>("run")(),
            4321);
}

// Who catches it may still see what lives around the `try`.
TEST(HostPrograms, MoveThrownObjectsThatNobodyNeeds) {
  // A move adds 1 and a copy 100. `own` and `inner` end with the throw and are moved, giving 2 and
  // 21. `outer` lives on outside the `try` and must be copied, giving 110. The sum is 2 + 110000 +
  // 21000000.
  EXPECT_EQ(programFrom(R"(
    struct T { int n; T(int i) : n(i) {} T(const T& o) : n(o.n + 100) {} T(T&& o) : n(o.n + 1) {} };
    void leave() { T own(1); throw own; }
    extern "C" int run() {
      int sum = 0;
      T outer(10);
      try { leave(); } catch (T& t) { sum += t.n; }
      try { throw outer; } catch (T& t) { sum += t.n * 1000; }
      try { T inner(20); throw inner; } catch (T& t) { sum += t.n * 1000000; }
      return sum;
    })",
                        {"--c++11", "--exceptions"})
                ->function<int()>("run")(),
            21110002);
}

// Their number and order; a host would do it when the test itself ends.
TEST(HostPrograms, HaveStaticObjectsDestroyed) {
  const std::unique_ptr<Program> program = programFrom(R"(
    static int ended;
    struct A { int n; A(int i) : n(i) {} ~A() { ended = ended * 10 + n; } };
    struct B { ~B() { ended = ended * 10 + 9; } };
    A first(1); static A second(2); B third;
    static int use() { static A local(3); return local.n; }
    extern "C" int run() { return use() + use(); }
    extern "C" int end() { return ended; })");
  // The list belongs to the whole process. Entries of a program from an earlier test would
  // otherwise be run along with these.
  runtime_library::neededDestructions = nullptr;
  // The local object is made at the first call only, and both calls return its 3.
  EXPECT_EQ(program->function<int()>("run")(), 6);
  runtime_library::destroyStaticObjects();
  // Destruction goes against the order of construction. `local` was made last, in `run`, so 3
  // comes first, then 9 for `third`, 2 for `second` and 1 for `first`.
  EXPECT_EQ(program->function<int()>("end")(), 3921);
}

}  // namespace
