// What only differs from system to system: settings that no option changes.
#include <gtest/gtest.h>

#include "frontend/driver/settings.h"
#include "frontend/fixture.h"
#include "frontend/il/entity_lists.h"
#include "frontend/scratch_directory.h"

namespace fe::test {
namespace {

const Options hostCplusplus = {"--c++", "--opencl=0", "--march=x86-64"};

struct Difference {
  const char* what;
  Options options;
  std::string source;
  void (*change)();
  // Parts of the output. Null where nothing is missing.
  const char* onlyWithout;
  const char* onlyWith;
};

// The messages, the IL and the functions' linker names.
std::string outputOf(const Difference& difference, void (*change)()) {
  std::string names;
  const auto addNames = [&] {
    for (const a_routine* routine : each(il_header.primary_scope->routines))
      if (routine->source_corresp.name) names += std::string(routine->source_corresp.name) + '\n';
  };
  const Compiled result = compile(difference.source, difference.options, addNames, change);
  return result.messages() + '\n' + result.il + names;
}

void PrintTo(const Difference& difference, std::ostream* out) { *out << difference.what; }

class SystemSettings : public testing::TestWithParam<Difference> {};

TEST_P(SystemSettings, ChangeWhatAProgramMeans) {
  const Difference& difference = GetParam();
  const std::string ordinary = outputOf(difference, nullptr);
  const std::string changed = outputOf(difference, difference.change);
  const auto expectIn = [](const char* text, const std::string& with, const std::string& without) {
    if (!text) return;
    EXPECT_NE(with.find(text), std::string::npos) << with;
    EXPECT_EQ(without.find(text), std::string::npos) << without;
  };
  expectIn(difference.onlyWithout, ordinary, changed);
  expectIn(difference.onlyWith, changed, ordinary);
}

const Difference differences[] = {
    {"__STDC__",
     {},
     "constant int a = __STDC__;",
     [] { settings.stdc_zero_in_nonstrict_mode = true; },
     "a = 1",
     "a = 0"},
    {"friends",
     {"--c++"},
     "template <class T> struct S {\n friend int f(T);\n friend int g(int);\n};\nS<int> s; S<char> t;",
     [] { settings.warning_on_non_template_friend = false; },
     "2: warning 1304",
     nullptr},
    {"addresses of bit fields",
     {"--opencl=0", "--march=x86-64"},
     "struct S { unsigned a : 16, b : 8; };\nint f(struct S *s) { return *&s->b; }",
     [] { settings.addr_of_bit_field_allowed = true; },
     "2: error 141",
     "2: warning 141"},
    {"thread-local variables",
     {"--opencl=0", "--march=x86-64"},
     "static __thread int a = 5;\nint f() { return a; }",
     [] { settings.thread_local_storage_specifier_enabled = true; },
     "1: error",
     "a = 5"},
    {"sizes of pointers",
     {"--microsoft", "--opencl=0", "--march=x86-64"},
     "int f(int * __ptr32 p) { return *p; }",
     [] { settings.microsoft_64bit_pointer_extensions_enabled = false; },
     nullptr,
     "1: error"},
    {"visibility",
     {},
     "int f() __attribute__((visibility(\"hidden\")));",
     [] { settings.gnu_visibility_attribute_enabled = false; },
     nullptr,
     "1: warning 1100"},
    {"conditions",
     {},
     "void f(int a, int *p) { if (a) *p = 1; while (a < 3) ++a; }",
     [] { settings.lowering_normalizes_boolean_controlling_expressions = true; },
     "if a\n",
     "if (a != 0)\n"},
    {"calls through member pointers", hostCplusplus,
     "struct S { int f(); };\nint g(S *s, int (S::*p)()) { return (s->*p)(); }",
     [] { settings.pointer_to_member_call_optimization_allowed = true; }, "?", nullptr},
    {"type information", hostCplusplus, "struct S { virtual void f(); };\nvoid S::f() {}",
     [] { settings.generate_rtti_typeinfo = false; }, "__T_", nullptr},
    {"whole linker names", hostCplusplus,
     "struct a_type_with_a_rather_long_name {};\n"
     "void f(a_type_with_a_rather_long_name, int, a_type_with_a_rather_long_name *) {}",
     [] { settings.compress_mangled_names = false; }, "__CPR",
     "f__F30a_type_with_a_rather_long_nameiP30a_type_with_a_rather_long_name"},
    {"unfinished linker names", hostCplusplus,
     "struct a_type_with_a_rather_long_name {};\n"
     "void f(a_type_with_a_rather_long_name, a_type_with_a_rather_long_name *) {}",
     [] { settings.final_name_mangling_needed = false; }, "__CPR",
     "f__F30a_type_with_a_rather_long_nameP30a_type_with_a_rather_long_name"},
    {"cut linker names", hostCplusplus, "void a_function_with_a_long_name(int) {}",
     [] { settings.max_mangled_name_length = 20; }, "a_function_with_a_long_name__Fi", "a_function__"},
};

INSTANTIATE_TEST_SUITE_P(All, SystemSettings, testing::ValuesIn(differences));

TEST(PredefinedMacroFile, HasTheMacrosOfAnInstallation) {
  const ScratchDirectory installation;
  const auto messagesWith = [&](const std::string& file, const Options& options = {}) {
    installation.write("lib/predefined_macros.txt", file);
    Options all = options;
    all.push_back("--diz_base_dir=" + installation.path());
    const auto useFile = [] { settings.use_predefined_macro_file = true; };
    const Compiled result = compile("constant int a = HERE;", all, {}, useFile);
    return result.log + result.il;
  };
  const std::string cFile = "# macros\n\n \tgcc,!cpp no HERE  7 + 1\nmicrosoft yes HERE 9";
  EXPECT_NE(messagesWith(cFile).find("a = 8"), std::string::npos) << messagesWith(cFile);
  EXPECT_NE(messagesWith(cFile, {"--c++"}).find("identifier \"HERE\" is undefined"), std::string::npos);

  const std::pair<std::string, std::string> faults[] = {
      {"gcc", "invalid predefined macro entry at line 1: missing cannot-redefine flag"},
      {"\ngcc, no A 1", "invalid predefined macro entry at line 2: missing mode after ','"},
      {"all yes", "invalid predefined macro entry at line 1: missing macro name"},
      {"all maybe A 1", "invalid predefined macro entry at line 1: invalid cannot-redefine value"},
      {"fortran no A 1", "invalid macro mode name \"fortran\""},
      {"all no __linux__ 2", "incompatible redefinition of predefined macro \"__linux__\""},
  };
  for (const auto& [file, message] : faults)
    EXPECT_NE(messagesWith(file).find(message), std::string::npos) << messagesWith(file);
}

}  // namespace
}  // namespace fe::test
