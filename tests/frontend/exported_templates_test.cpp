// `export`: its rules, and what becomes of the sources that define exported templates. That their instances
// compute right is shown by programs on the device.
#include <gtest/gtest.h>

#include <cstdlib>

#include "frontend/driver/settings.h"
#include "frontend/fixture.h"
#include "frontend/mutants.h"
#include "frontend/scratch_directory.h"

namespace fe::test {
namespace {

Compiled compileExporting(const std::string& source, const SecondarySources& secondary = {}) {
  return compile(
      source, {"--c++"}, {}, [] { settings.export_template_allowed = true; }, secondary);
}

TEST(ExportedTemplates, AreDeclaredByTheRules) {
  const std::pair<std::string, std::string> cases[] = {
      {"export template <class T> T f(T x) { return x; }\nint g() { return f(1); }\n", ""},
      {"export int f(int);\n", "1: error 1070"},
      {"template <class T> T f(T x) { return x; }\nexport template int f(int);\n", "2: error 1071"},
      {"template <class T> T f(T x) { return x; }\nexport template <> int f(int x) { return x; }\n",
       "2: error 1072"},
      {"namespace {\nexport template <class T> T f(T x) { return x; }\n}\n", "2: error 1073"},
      {"template <class T> T f(T x) { return x; }\nexport template <class T> T f(T x);\n", "2: error 1074"},
      {"template <class T> T f(T x);\nexport template <class T> T f(T x) { return x; }\n", ""},
      {"template <class T> struct A {};\nexport template <class T> struct A;\n", "2: error 1074"},
      {"struct A {\n export template <class T> T f(T x);\n};\n", ""},
  };
  for (const auto& [source, messages] : cases)
    EXPECT_EQ(compileExporting(source).messages(), messages) << source;
  EXPECT_EQ(compile(cases[0].first, {"--c++"}).messages(), "1: error 1076");
}

// Each source begins with the declaration of the template.
TEST(ExportedTemplates, AreReportedWhereTheyFail) {
  const std::string shared = "export template <class T> T f(T x);\n";
  const std::string user = shared +
                           "int g() { return f(1); }\ntemplate <class T> T h(T x) { return f(x); }\nfloat "
                           "i() { return h(1.f); }\n";
  const std::pair<std::string, std::string> cases[] = {
      {"template <class T> T f(T x) { return x; }\n", ""},
      {"template <class T> T f(T x) { return x.y; }\n", "2: error 156"},
      {"template <class T> T f(T x) { return x; }\ntemplate <> int f(int x) { return 2; }\n",
       "1: error 1064"},
      {"template <class T> T f(T x) { return x; }\ntemplate <> float f(float x) { return 2; }\n",
       "3: error 1087"},
      {"int f(int x) { return nothing; }\n", ""},  // its own compile reports that
      {"#error stop\n", "2: error 35"},
  };
  for (const auto& [source, messages] : cases)
    EXPECT_EQ(compileExporting(user, {{"b.cl", shared + source, {}}}).messages(), messages) << source;
  EXPECT_EQ(compileExporting(user, {{"b.cl", cases[0].first, {}}}).messages(),
            "1: error 1064");  // without `export`
  const std::string log = compileExporting(user, {{"b.cl", shared + cases[1].first, {}}}).log;
  EXPECT_NE(log.find("instantiation of \"T f<T>(T) [with T=int]\" at line 2 of \"test.cl\""), log.npos)
      << log;
  EXPECT_NE(log.find("compilation of secondary translation unit \"b.cl\""), log.npos) << log;
}

TEST(ExportedTemplates, AreMadeWhereTheyAreUsedOrAskedFor) {
  struct {
    std::string shared, user, definitions, body;
  } const cases[] = {
      {"export template <class T> T f(T x);\n", "template int f(int);\n",
       "template <class T> T f(T x) { return x + 7; }\n", "(x + 7)"},
      {"export template <class T> struct C { int f(); };\n", "template struct C<int>;\n",
       "template <class T> int C<T>::f() { return 7; }\n", "return 7"},
      {"export template <class T> struct C {}; template <class T> struct C<T*> { T f(T* x); };\n",
       "int g(int* p) { C<int*> c; return c.f(p); }\n",
       "template <class T> T C<T*>::f(T* x) { return *x; }\n", "return (* x)"},
  };
  for (const auto& [shared, user, definitions, body] : cases) {
    const Compiled result = compileExporting(shared + user, {{"b.cl", shared + definitions, {}}});
    EXPECT_EQ(result.log, "");
    EXPECT_NE(result.il.find(body), std::string::npos) << result.il;
  }
}

TEST(ExportedTemplates, AreSoughtOnlyIfTheyAreMissing) {
  const SecondarySources faulty = {{"b.cl", "#error stop\n", {}}};
  EXPECT_EQ(compileExporting("export template <class T> T f(T x) { return x; }\n", faulty).messages(), "");
  EXPECT_EQ(compileExporting("template <class T> T f(T x);\nint g() { return f(1); }\n", faulty).messages(),
            "");
  EXPECT_EQ(compileExporting("export template <class T> T f(T x);\n", faulty).status, exit_terminated);
}

TEST(ExportedTemplates, ComeFromSourcesWithOwnDirectories) {
  const ScratchDirectory directory;
  directory.write("own/beside.h", "#define RESULT x\n");
  directory.write("include/elsewhere.h", "#define KIND T\n");
  const std::string shared = "export template <class T> T f(T x);\n";
  const std::string definition =
      "#include \"beside.h\"\n#include <elsewhere.h>\ntemplate <class T> KIND f(T x) { return RESULT; }\n";
  const Compiled result = compileExporting(
      shared + "int g() { return f(1); }\n",
      {{directory.path("own/b.cl"), shared + definition, {"-I" + directory.path("include")}}});
  EXPECT_EQ(result.log, "");
}

// Each type contains the one before twice.
TEST(ExportedTemplates, CompareDoublingTypesOnce) {
  std::string shared = "template <class A, class B> struct P {}; typedef P<int, int> T0;\n";
  for (int i = 1; i < 60; ++i) {
    const std::string previous = 'T' + std::to_string(i - 1);
    shared += "typedef P<" + previous + ", " + previous + "> T" + std::to_string(i) + ";\n";
  }
  shared += "export template <class T> int f(T x);\n";
  const Compiled result = compileExporting(
      shared + "struct S { T59 pair; }; int g(S s) { return f(s); }\n",
      {{"b.cl", shared + "template <class T> int f(T x) { T59* y = &x.pair; return y != 0; }\n", {}}});
  EXPECT_EQ(result.log, "");
}

TEST(ExportedTemplates, SurviveDamage) {
  const std::string shared = R"(
    struct Vec { float x, y; Vec scaled(float by) const { Vec v = {x * by, y * by}; return v; } };
    namespace tools {
    export template <class T> T total(global const T* data, int count);
    export template <class T> class Sum {
     public:
      Sum();
      void add(T value);
      template <class Function> T result(Function f) const;
     private:
      T sum;
    };
    })";
  const std::string user = shared + R"(
    Vec operator+(Vec a, Vec b) { Vec sum = {a.x + b.x, a.y + b.y}; return sum; }
    struct Half { Vec operator()(Vec v) const { return v.scaled(0.5f); } };
    kernel void run(global Vec* data, int count) {
      tools::Sum<Vec> sum;
      sum.add(tools::total(data, count));
      data[0] = sum.result(Half());
    })";
  const std::string definitions = shared + R"(
    constant float factors[] = {1, 2};
    static float factor(int i) { return factors[i % 2]; }
    static Vec none() { Vec v = {0, 0}; return v; }
    namespace tools {
    template <class T> T total(global const T* data, int count) {
      Sum<T> sum;
      for (int i = 0; i < count; ++i) sum.add(data[i].scaled(factor(i)));
      return sum.result(none);
    }
    template <class T> Sum<T>::Sum() : sum(none()) {}
    template <class T> void Sum<T>::add(T value) { sum = sum + value; }
    template <class T> template <class Function> T Sum<T>::result(Function f) const { return f(sum); }
    template <class T> T same(T x) { return x; }
    })";
  const size_t stride = std::getenv("KCL_ALL_MUTANTS") ? 1 : 7;
  for (const std::string& mutant : mutantsOf(user, stride))
    compileExporting(mutant, {{"b.cl", definitions, {}}});
  for (const std::string& mutant : mutantsOf(definitions, stride))
    compileExporting(user, {{"b.cl", mutant, {}}});
}

}  // namespace
}  // namespace fe::test
