// Several sources in one run.
#include <gtest/gtest.h>

#include "frontend/driver/settings.h"
#include "frontend/fixture.h"
#include "frontend/il/il_def.h"

namespace fe::test {
namespace {

void compare_only() { settings.trans_unit_test_mode = true; }

Compiled compileWith(const std::string& source, const SecondarySources& secondary,
                     const Options& options = {}) {
  return compile(source, options, {}, compare_only, secondary);
}

struct ALanguage {
  const char* name;
  Options options;
};
const ALanguage languages[] = {{"C", {}}, {"C++", {"--c++"}}};

TEST(SecondarySources, HaveNamesAndMacrosOfTheirOwn) {
  for (const ALanguage& language : languages) {
    SCOPED_TRACE(language.name);
    const std::string first =
        "#define SIZE 4\n"
        "typedef int word;\n"
        "struct pair { int a, b; };\n"
        "word of_first(word x) { return x + SIZE + max(x, 1); }\n";
    const std::string second =
        "#ifdef SIZE\n#error\n#endif\n"
        "typedef float word;\n"
        "struct couple { word c; };\n"
        "int of_second(struct couple p) { int pair[WIDTH]; return sizeof pair + max((int)p.c, 1); }\n";
    const std::string third = "float word(void);\nfloat of_third(void) { return word() + sizeof(uint4); }\n";
    const Compiled result =
        compileWith(first, {{"second.cl", second, {"-DWIDTH=7"}}, {"third.cl", third, {}}}, language.options);
    EXPECT_EQ(result.log, "");
    EXPECT_EQ(result.status, exit_compiled);
    EXPECT_NE(result.il.find("of_first"), std::string::npos);
    EXPECT_EQ(result.il.find("of_second"), std::string::npos);
  }
}

TEST(SecondarySources, AreReadOnlyBehindOnesWithoutErrors) {
  for (const ALanguage& language : languages) {
    SCOPED_TRACE(language.name);
    const SecondarySources faulty = {{"second.cl", "\n\nint f() { return sizeof of_first; }\n", {}},
                                     {"third.cl", "int g() { return nothing; }\n", {}}};
    const Compiled result = compileWith("int of_first(void);\n", faulty, language.options);
    EXPECT_EQ(result.messages(), "3: error 20");
    EXPECT_NE(result.log.find("\"second.cl\", line 3"), std::string::npos) << result.log;
    EXPECT_EQ(compileWith("int f() { return nothing; }\n", faulty, language.options).messages(),
              "1: error 20");
    EXPECT_EQ(compileWith("int x(void);\n", {{"second.cl", "#error stop\n", {}}}, language.options).status,
              exit_terminated);
  }
}

TEST(SecondarySources, AreTraced) {
  EXPECT_EQ(
      compileWith("int f(void);\n", {{"second.cl", "int f(void);\n", {}}}, {"--db_ocl=-trans_unit"}).log,
      "Processing translation unit test.cl\n"
      "Processing translation unit second.cl\n"
      "Done processing translation unit second.cl\n"
      "Done processing translation unit test.cl\n");
}

}  // namespace
}  // namespace fe::test
