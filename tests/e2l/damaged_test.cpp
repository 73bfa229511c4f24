// Whatever the front end accepts of damaged C++ becomes a valid module.
#include <cstdlib>
#include <fstream>
#include <iterator>

#include "frontend/mutants.h"
#include "source_path.h"
#include "translate.h"

namespace {

// Gives the number of those that were accepted.
size_t expectValidModules(const std::string& program, const std::vector<std::string>& words) {
  // The path is joined behind "tests/", so callers name their programs from that directory on.
  std::ifstream file(sourcePath("tests/") + program);
  const std::string source{std::istreambuf_iterator<char>(file), {}};
  // The variable's value is never read: being set at all, even to "0", gives the stride 1.
  const size_t stride = std::getenv("KCL_ALL_MUTANTS") ? 1 : 61;
  size_t accepted = 0;
  for (const std::string& mutant : fe::test::mutantsOf(source, stride)) {
    std::string module, log;
    const int status = diz2llvm::openclFrontEnd({words, "damaged", mutant}, module, log);
    // This holds for accepted mutants too: a status of 0 doesn't excuse an internal error in the
    // log.
    EXPECT_EQ(log.find("internal error"), log.npos) << log << mutant;
    // A refusal has to say why, so a status other than 0 without the word "error" in the log fails
    // just like an accepted mutant with an empty module.
    EXPECT_TRUE(status == 0 ? !module.empty() : log.find("error") != log.npos) << log << mutant;
    accepted += status == 0;
  }
  return accepted;
}

TEST(Damaged, KernelsAreValidOrRefused) {
  size_t accepted = 0;
  for (const std::string name : {"bases", "cleanup", "conditions", "constructors", "member_pointers",
                                 "object_spaces", "placement", "references", "temporaries"})
    accepted += expectValidModules("cplusplus/programs/" + name + ".cl",
                                   {"--opencl=1.2", "--march=gpu-64", "--support_all_extensions", "--c++"});
  // Without this the test would also pass if each mutant were refused. The sum is taken over all
  // nine programs, so one of them alone may give none.
  EXPECT_GT(accepted, 10u);
}

TEST(Damaged, HostProgramsAreValidOrRefused) {
  size_t accepted = 0;
  for (const char* name : {"e2l/programs/dynamic_casts.cl", "e2l/programs/virtual_bases.cl",
                           "frontend/programs/exceptions.cc", "frontend/programs/objects.cc",
                           "frontend/programs/static_objects.cc", "frontend/programs/temporaries.cc"})
    accepted += expectValidModules(name, {"--opencl=0", "--march=x86-64", "--c++", "--rtti", "--exceptions"});
  EXPECT_GT(accepted, 10u);
}

}  // namespace
