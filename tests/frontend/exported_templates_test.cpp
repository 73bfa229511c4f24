// `export`: its rules, and what becomes of the sources that define exported templates.
#include <gtest/gtest.h>

#include "frontend/driver/settings.h"
#include "frontend/fixture.h"

namespace fe::test {
namespace {

Compiled compileExporting(const std::string& source, const SecondarySources& secondary = {}) {
  return compile(source, {"--c++"}, {}, [] { settings.export_template_allowed = true; }, secondary);
}

struct ACase {
  const char* source;
  const char* messages;
};

TEST(ExportedTemplates, AreDeclaredByTheRules) {
  const ACase cases[] = {
      {"export template <class T> T f(T x) { return x; }\nint g() { return f(1); }\n", ""},
      {"export int f(int);\n", "1: error 1070"},
      {"template <class T> T f(T x) { return x; }\nexport template int f(int);\n", "2: error 1071"},
      {"template <class T> T f(T x) { return x; }\nexport template <> int f(int x) { return x; }\n",
       "2: error 1072"},
      {"namespace {\nexport template <class T> T f(T x) { return x; }\n}\n", "2: error 1073"},
      {"template <class T> T f(T x) { return x; }\nexport template <class T> T f(T x);\n", "2: error 1074"},
      {"template <class T> T f(T x);\nexport template <class T> T f(T x) { return x; }\n", ""},
      {"template <class T> struct A {};\nexport template <class T> struct A;\n", "2: error 1074"},
  };
  for (const auto& [source, messages] : cases) EXPECT_EQ(compileExporting(source).messages(), messages) << source;
  EXPECT_EQ(compile(cases[0].source, {"--c++"}).messages(), "1: error 1076");
}

}  // namespace
}  // namespace fe::test
