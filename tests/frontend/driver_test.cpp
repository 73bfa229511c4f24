// The command line, and runs that overlap.
#include <gtest/gtest.h>

#include <thread>

#include "frontend/diag/diagnostics.h"
#include "frontend/driver/settings.h"
#include "frontend/fixture.h"
#include "frontend/scratch_directory.h"

namespace fe::test {
namespace {

TEST(Driver, RefusesWrongWordsInTheLog) {
  const std::pair<Options, std::string> cases[] = {
      {{"other.cl"}, "invalid option: other.cl"},
      {{"-"}, "invalid option: -"},
      {{"-I"}, "invalid option: -I"},
      {{"--include_directory="}, "invalid option: --include_directory="},
      {{"--opencl=1.20"}, "invalid option: --opencl=1.20"},
      {{"--import_dir=x"}, "invalid directory for #import files: x"},
      {{"--diz_base_dir=x"}, "invalid DIZ_BASE directory: x"},
      {{"--set_flag=x"}, "unrecognized flag name x"},
      {{"--gnu_version=30199"}, "invalid GNU version number: 30199"},
      {{"--microsoft_version=0"}, "invalid Microsoft version number: 0"},
      {{"-e0"}, "invalid error limit: 0"},
      {{"--error_limit=12a"}, "invalid number: 12a"},
      {{"--time_limit=1s"}, "invalid number: 1s"},
      {{"--msvc_target_version=x"}, "invalid number: x"},
      {{"--diag_error=2361"}, "invalid error number in diagnostic control option: 2361"},
      {{"--pack_alignment=3"}, "invalid packing alignment value"},
      {{"-D1A"}, "invalid macro definition: 1A"},
      {{"-DA=1", "-DA=2"}, "invalid macro definition: A=2"},
      {{"-DF(a)=#b"}, "invalid macro definition: F(a)=#b"},
      {{"--strict", "-DA+1"}, "invalid macro definition: A+1"},
      {{"-U__FILE__"}, "invalid macro undefinition: __FILE__"},
      {{"--no_wrap_diagnostics", "--pch_m", "--pch_"},
       "more than one command line option matches the abbreviation \"--pch_\":\n            --pch_messages\n"
       "            --pch_verbose\n            --pch_dir"},
      {{"--no_wrap_diagnostics", "--diag_"},
       "more than one command line option matches the abbreviation \"--diag_\":\n            "
       "--diag_suppress\n"
       "            --diag_remark\n            --diag_warning\n            --diag_error\n            "
       "--diag_once"},
  };
  for (const auto& [options, text] : cases) {
    const Compiled result = compileWithOnly("", options);
    EXPECT_EQ(result.status, exit_terminated);
    EXPECT_EQ(result.log, "Command-line error: " + text +
                              "\n\n1 catastrophic error detected in the compilation of \"test.cl\".\n"
                              "Compilation terminated.\n");
  }
}

TEST(Driver, CompilesSeveralSources) {
  std::string log, handed_over;
  a_compilation compilation{
      {"--display_error_number", "--no_wrap_diagnostics"}, "first.cl", "kernel void a() {}", {}};
  compilation.further_sources = {{"second.cl", "kernel void b() { c; }"},
                                 {"third.cl", "int d() { e; return 1; }"}};
  compilation.back_end = [&] { handed_over += settings.primary_source_file_name; };
  EXPECT_EQ(dizcpfe(compilation, log), exit_errors);
  EXPECT_EQ(handed_over, "first.cl");
  EXPECT_NE(log.find("\"second.cl\", line 1: error #20"), std::string::npos) << log;
  EXPECT_NE(log.find("\"third.cl\", line 1: error #20"), std::string::npos) << log;

  log.clear();
  compilation.options.push_back("--timing");
  dizcpfe(compilation, log);
  const size_t total = log.find("Total compilation time");
  EXPECT_NE(total, log.npos);
  EXPECT_GT(total, log.rfind("Front end time")) << log;

  log.clear();
  const ScratchDirectory files;
  compilation.options.push_back("--list=" + files.path("listing"));
  EXPECT_EQ(dizcpfe(compilation, log), exit_terminated);
  EXPECT_NE(log.find("output files may not be specified when compiling several input files"),
            std::string::npos);
}

TEST(Driver, StandardInputHasNoName) {
  std::string log;
  EXPECT_EQ(dizcpfe({{}, "-", "int f() { return u; }", {}}, log), exit_errors);
  EXPECT_NE(log.find("1 error detected in this compilation.\n"), log.npos) << log;
}

TEST(Driver, TellsOfItselfAndItsMemory) {
  const std::string configuration = compileWithOnly("", {"--dump_configuration"}).log;
  for (const char* item :
       {"/* Configuration data for DIZ C/C++ Front End */\n", "#define DEFAULT_GNU_VERSION 40400\n",
        "#define DEFAULT_EXCEPTIONS_ENABLED 0\n", "#define TARG_SIZEOF_POINTER 4\n",
        "#define PREDEFINED_MACRO_FILE_NAME \"predefined_macros.txt\"\n"})
    EXPECT_NE(configuration.find(item), std::string::npos) << item;
  const std::string table = compileWithOnly("struct S { int a, b; } s;", {"--set_flag=space_used"}).log;
  EXPECT_NE(table.find("Table   Number     Each    Total\n"), std::string::npos) << table;
  EXPECT_NE(table.find("field        2"), std::string::npos) << table;
}

TEST(Driver, TracesWhatOptionsName) {
  const std::string source = "void f(int); void f(float); void g() { f(2 + 3); }";
  const std::string log = compileWithOnly(source, {"--c++", "--db_ocl=-overload,-folding"}).log;
  EXPECT_NE(log.find("try_overloaded_function_match: considering f\n"), std::string::npos) << log;
  EXPECT_NE(log.find("2, 3 +, result = 5\n"), std::string::npos) << log;
  EXPECT_EQ(compileWithOnly(source, {"--c++", "--db_ocl=-overload,#overload"}).log, "");
  const std::string call = "template <class T> void g(T) {} void f() { g(1); }";
  EXPECT_EQ(compileWithOnly(call, {"--c++", "--db_ocl=-instantiations"}).log,
            "instantiating: g based on g\n");
}

TEST(Driver, ReadsGroupsAndAbbreviations) {
  bool inspected = false;
  const Compiled result =
      compileWithOnly("", {"-gq", "--op=1.0", "--march", "x86-64", "--msse2", "--version"}, [&] {
        inspected = true;
        EXPECT_TRUE(settings.kiv_opencl_enable_debuginfo && settings.kiv_enable_vecsubscript &&
                    settings.kiv_opencl_enable_llvmmeta);
        EXPECT_EQ(settings.kiv_opencl_language_version, opencl_1_0);
      });
  EXPECT_TRUE(inspected);
  EXPECT_EQ(result.status, exit_compiled);
  EXPECT_EQ(result.log.rfind("Warning: invalid option: -gq\n", 0), 0u);
  EXPECT_EQ(compileWithOnly("", {"--embedded_c"}).log.rfind("Warning: invalid option: --embedded_c\n", 0),
            0u);
}

TEST(Driver, SizeTypeFollowsTheTarget) {
  const std::string source =
      "typedef int t[sizeof(__SIZE_TYPE__) == sizeof(void*) && sizeof(__PTRDIFF_TYPE__) == N ? 1 : -1];";
  EXPECT_EQ(compile(source, {"-DN=4"}).log, "");
  EXPECT_EQ(compile(source, {"-DN=8", "--march=gpu-64"}).log, "");
}

TEST(Driver, OptionsReachTheTypes) {
  const std::string source =
      "enum e { E }; struct s { char c; enum e e; long l; }; typedef int t[sizeof(struct s) == N ? 1 : -1];";
  EXPECT_EQ(compile(source, {"-DN=16"}).log, "");
  EXPECT_EQ(compile(source, {"-DN=13", "--pack_alignment=1"}).log, "");
  EXPECT_EQ(compile(source, {"-DN=10", "--pack_alignment=1", "--short_enums"}).log, "");
}

TEST(Driver, TheBackEndSeesOnlyGoodProgramsAndMayFailThem) {
  const auto refuse = [] { pos_diagnostic(ec_cannot_translate, {1, 1}); };
  EXPECT_EQ(compile("#a", {}, refuse).messages(), "1: error 11");
  EXPECT_EQ(compile("\n", {"-n"}, refuse).status, exit_compiled);
  EXPECT_EQ(compile("\n", {}, refuse).status, exit_errors);
  EXPECT_EQ(compile("\n", {}, [] { throw std::bad_alloc(); }).messages(), "0: error 4");
  EXPECT_THROW(compile("\n", {}, [] { throw std::logic_error("its own"); }), std::logic_error);
}

TEST(Driver, Traces) {
  EXPECT_EQ(compile("", {"--db_ocl=keyword_init+=2,-a,#a"}).log,
            "==> keyword_init (debug level changed from 0 to 2)\n<== keyword_init (debug level changed from "
            "2 to 0)\n");
  EXPECT_EQ(compile("", {"--db_ocl=fe_wrapup*2"}).status, exit_terminated);
  EXPECT_EQ(
      compile("", {"--db_ocl=f-=2,proc_debug_option=1!,-a"}).log,
      "debug request for: f\naction=3,  level=2\ndebug request for: proc_debug_option\naction=1,  level=1\n"
      "debug request for: a\naction=4,  level=0\n");
  const std::string entry = "==> keyword_init\n";
  EXPECT_EQ(compile("", {"--db_ocl=5"}).log.find(entry), std::string::npos);
  EXPECT_NE(compile("", {"--db_ocl=5", "--db_ocl_predef"}).log.find(entry), std::string::npos);
}

TEST(Driver, RunsSideBySideGiveWhatEachGivesAlone) {
  const std::string kernel =
      "#define N __COUNTER__\nstruct s { char c; size_t n; };\n"
      "kernel void k(global float4* p) { size_t i = get_global_id(0); p[i] = sin(p[i]) * sizeof(struct s) + "
      "N; }\n";
  const std::pair<std::string, Options> programs[] = {
      {kernel, {}},
      {kernel, {"--march=gpu-64", "--opencl=2.0"}},
      {"#pragma pack(1)\n#pragma diag_suppress 1108\n" + kernel, {"--opencl=1.0"}},
      {"#warning a\n" + kernel, {"--werror"}},
      {"#warning b\n" + kernel, {}},
      {"void f(void) { if (1) { int a[] = {1, (u\n", {}},
      {"#define F(x) x\nvoid f(int i) { while (i) { struct { int a[F(1 +\n#error fatal\n", {}},
      {kernel, {"-E"}},
      {kernel, {"--gcc", "--strict"}},
  };
  constexpr size_t kCount = std::size(programs), kThreads = 8, kRounds = 3;
  const auto outcomeOf = [&](size_t index) {
    const Compiled result = compile(programs[index].first, programs[index].second);
    return std::to_string(result.status) + result.log + result.il;
  };
  std::string alone[kCount], statuses;
  for (size_t i = 0; i < kCount; ++i) statuses += (alone[i] = outcomeOf(i))[0];
  EXPECT_EQ(statuses, "000202404");

  std::vector<std::thread> threads;
  for (size_t first = 0; first < kThreads; ++first) {
    threads.emplace_back([&, first] {
      for (size_t i = first; i < first + kRounds * kCount; ++i)
        EXPECT_EQ(outcomeOf(i % kCount), alone[i % kCount]);
    });
  }
  for (std::thread& thread : threads) thread.join();
}

}  // namespace
}  // namespace fe::test
