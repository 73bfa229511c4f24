// The types of kernels' parameters, from the source to a runtime's records.
#include <llvm/Support/raw_ostream.h>

#include "e2l/reflection/records.h"
#include "translate.h"

using namespace diz2llvm;

namespace {

// A failed translation is reported here with its log, but the test goes on with whatever type
// information there is.
std::string reflect(const std::string& source) {
  const Translation t(source, {"--type_reflection"});
  EXPECT_EQ(t.status, 0) << t.log;
  return t.typeInfo;
}

const char* const kSource = R"(
  struct node { int values[4]; enum { no = -1 } e; };
  kernel void k(global const float* a, struct node n, uchar16 v, global const float* b) {}
  kernel void none(void) {})";

TEST(Reflection, ReachesTheRuntimeAsRecords) {
  cl_type_info* types;
  cl_kernel_info* kernels;
  uint64_t typeCount, kernelCount;
  const std::string stream = reflect(kSource);
  // False means success here, as in the other import function below.
  ASSERT_FALSE(openclImportReflectedTypes(stream.data(), stream.size(), &types, &typeCount, nullptr, &kernels,
                                          &kernelCount));
  std::string text;
  llvm::raw_string_ostream out(text);
  for (uint64_t i = 0; i < kernelCount; ++i) out << static_cast<const cl_kernel_info*>(kernels + i);
  for (uint64_t i = 0; i < typeCount; ++i) out << static_cast<const cl_type_info*>(types + i);
  // The results are given back by freeing `types` alone, after the text has been made from them.
  std::free(types);
  // In `node` the four ints take bytes 0 to 15, so `e` lies at 16 and the size is 20 with an
  // alignment of 4. The enumerator -1 shows up as 4294967295, its 32 bits read as unsigned. `none`
  // is listed with an empty parameter list.
  for (const char* part :
       {"  Name=k\n    Params=float$G$c*, node, uchar16, float$G$c*, \n  Name=none\n    Params=\n  "
        "Name=float$G$c*\n",
        "  Name=float$G$c\n  4, 4, 4\n  Basetype=float\n  LangAttrs=$G$c\n", "  Name=uchar16\n  73, 16, 16\n",
        "  Name=node\n  0, 20, 4\n  Members=values, int[], 0; e, __unnamedtype_0, 16; \n",
        "  Name=int[]\n  1, 16, 4\n  Basetype=int NumEle=4\n", "  Members=no, 4294967295; \n"})
    EXPECT_NE(text.find(part), text.npos) << part << "\nin\n" << text;
}

TEST(Reflection, IsWrittenAgainAsItWasRead) {
  // The second stream comes from an empty program, so a table without kernels has to survive the
  // round trip too.
  for (const std::string& stream : {reflect(kSource), reflect("")}) {
    OclType table;
    ASSERT_FALSE(table.importFromBinary(stream));
    std::string again;
    // Here true is success, the reverse of the import above.
    EXPECT_TRUE(table.exportToBinary(again));
    EXPECT_EQ(again, stream);
  }
}

TEST(Reflection, RejectsStreamsThatAreCutOff) {
  const std::string stream = reflect(kSource);
  EXPECT_TRUE(OclType().importFromBinary("TYPO"));
  // Each length from one to eight bytes short has to be refused, so a cut within the last field
  // counts as well as one at its border.
  for (size_t cut = 1; cut <= 8; ++cut)
    EXPECT_TRUE(OclType().importFromBinary(stream.substr(0, stream.size() - cut))) << cut;
}

// Flips one bit at a time, imports the stream and counts the refusals. The same XOR afterwards
// restores the byte, so that each try differs from the good stream in a single bit.
size_t refusalsOfChangedBits(std::string stream) {
  size_t refused = 0;
  for (size_t bit = 0; bit < 8 * stream.size(); ++bit) {
    stream[bit / 8] ^= 1 << bit % 8;
    // Starts as null, so the free below is harmless when a refused import has set nothing.
    cl_type_info* types = nullptr;
    refused +=
        openclImportReflectedTypes(stream.data(), stream.size(), &types, nullptr, nullptr, nullptr, nullptr);
    std::free(types);
    stream[bit / 8] ^= 1 << bit % 8;
  }
  return refused;
}

// Whatever a damaged stream says, the process goes on. LLVM's fatal errors skip its destructors, so this runs
// where no leak checker looks.
TEST(Reflection, SurvivesEachChangedBit) {
  const std::string stream = reflect(kSource);
  // The exit code is the comparison itself: true would be 1 and fail the test. Code 0 thus asks
  // for more refusals than the stream has bytes; of the 800 flips in a stream of 100 bytes, at
  // least 101 must be refused. `_Exit` also leaves without running destructors or exit handlers.
  EXPECT_EXIT(std::_Exit(refusalsOfChangedBits(stream) <= stream.size()), testing::ExitedWithCode(0), "");
}

TEST(Reflection, RefusesMoreTypesThanTheFormatNames) {
  std::string source;
  // Each struct has its own name and is the parameter of its own kernel, so none of the 256 can
  // share an entry or go unused.
  for (int i = 0; i < 256; ++i) {
    const std::string n = std::to_string(i);
    source += "struct s" + n + " { int i; }; kernel void k" + n + "(struct s" + n + " s) {}\n";
  }
  EXPECT_EQ(Translation(source, {"--type_reflection"}).status, 2);
}

}  // namespace
