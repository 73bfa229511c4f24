// What a debugger does with "-g": the kernel's DWARF leads from device code to BRIG, and the program's from
// there to the source.
#include <set>

#include "api/client.h"
#include "llvm/DebugInfo/DWARF/DWARFContext.h"
#include "llvm/Object/ObjectFile.h"
#include "runtime.h"
#include "translate.h"

namespace {

using namespace llvm::dwarf;

const char kSource[] = R"(typedef struct { char tag; int count; } Pair; enum Level { low = 2, high };
constant int table[2] = {3, 4};
int scale(int value, int index) {
  return value * table[index & 1];
}
kernel void k(global int* out, int factor) {
  local int tile[64];
  Pair own = {1, get_local_id(0)}; enum Level level = factor > 4 ? high : low;
  tile[own.count] = scale(factor, own.count);
  barrier(CLK_LOCAL_MEM_FENCE);
  out[own.count] = tile[63 - own.count];
})";

// Holds one debug section of a built program as an ELF image and answers questions about its
// DWARF. The object file and the context both read from the copied bytes, so these have to stay
// unchanged while questions are asked.
class Dwarf {
 public:
  Dwarf(LibraryProgram& program, const char* symbol) {
    size_t size = 0;
    const void* image =
        kclExtractSymbol(program.compiler(), program.binary(), &size, KCL_SECTION_DEBUG_HSA, symbol, nullptr);
    bytes_ = llvm::MemoryBuffer::getMemBufferCopy(client::textOf(image, size));
    auto object = llvm::object::ObjectFile::createELFObjectFile(*bytes_);
    // LLVM wants an error to be taken out before its holder is destroyed, which `takeError` does
    // here. A symbol without a readable image thus ends the test with LLVM's own message.
    if (!object) throw std::runtime_error(toString(object.takeError()));
    object_ = std::move(*object);
    context = llvm::DWARFContext::create(*object_);
  }

  // The verifier writes its findings to the stream and returns true if there are none, so an empty
  // result means well-formed DWARF, and a failed comparison prints the findings.
  std::string faults() {
    std::string report;
    llvm::raw_string_ostream out(report);
    return context->verify(out) ? "" : report;
  }

  // The first unit must have a line table, as the pointer is followed unchecked.
  const llvm::DWARFDebugLine::LineTable& lines() { return *context->getLineTableForUnit(unit()); }

  // "type line", and "placed" if it has a location.
  std::string variable(llvm::StringRef name) {
    // The entries come as one flat sequence, so variables in nested scopes and parameters of other
    // functions are found as well. The first entry of that name decides; a name asked for should
    // therefore stand only once in the source.
    for (const llvm::DWARFDebugInfoEntry& entry : unit()->dies()) {
      const llvm::DWARFDie die(unit(), &entry);
      // An entry without a name gives an empty string here and is passed over.
      if (toStringRef(die.find(DW_AT_name)) != name) continue;
      return TagString(die.getAttributeValueAsReferencedDie(DW_AT_type).getTag()).substr(7).str() + " " +
             std::to_string(die.getDeclLine()) + (die.find(DW_AT_location) ? " placed" : "");
    }
    return "";
  }

  std::unique_ptr<llvm::DWARFContext> context;

 private:
  llvm::DWARFUnit* unit() { return context->getUnitAtIndex(0); }

  std::unique_ptr<llvm::MemoryBuffer> bytes_;
  std::unique_ptr<llvm::object::ObjectFile> object_;
};

TEST(DebugData, LeadsFromDeviceCodeToTheSource) {
  for (const char* options : {"-g -O0", "-g"}) {
    SCOPED_TRACE(options);
    wave::Executable program(wave::Language::OpenCl, kSource, {wave::Chip::Sabrel, options});
    std::vector<int> out(64);
    program.run("k", {{64}, {64}}, {out, 5});
    // Work-item 0 reads tile[63], which is scale(5, 63) = 5 * table[1] = 5 * 4.
    EXPECT_EQ(out[0], 20);

    Dwarf ofProgram(program.library(), "__debug_brig__");
    Dwarf ofKernel(program.library(), "__debug_isa__&__OpenCL_k_kernel");
    EXPECT_EQ(ofProgram.faults(), "");
    std::set<std::string> places;
    for (const llvm::DWARFDebugLine::Row& row : ofKernel.lines().Rows) {
      // The "line" in a row of the kernel's table is no source line but a place in BRIG. Used as
      // an address in the program's DWARF, it gives the source line, which is the second of the
      // two steps.
      const llvm::DILineInfo place = ofProgram.context->getLineInfoForAddress(
          {row.Line},
          {llvm::DILineInfoSpecifier::FileLineInfoKind::BaseNameOnly, llvm::DINameKind::ShortName});
      places.insert(place.FileName + ":" + std::to_string(place.Line));
    }
    for (const char* line : {"4", "9", "10", "11"})
      EXPECT_TRUE(places.count(std::string("program.cl:") + line)) << testing::PrintToString(places);

    EXPECT_EQ(ofProgram.variable("tile"), "array_type 7 placed");
    // The variables below are only asked for without optimisation, while `tile` must have a
    // location in both builds. The text is compared as a string because two equal literals needn't
    // share an address.
    if (options != std::string("-g -O0")) continue;
    EXPECT_EQ(ofProgram.variable("own"), "typedef 8 placed");
    EXPECT_EQ(ofProgram.variable("level"), "enumeration_type 8 placed");
    EXPECT_EQ(ofProgram.variable("out"), "pointer_type 6 placed");
    EXPECT_EQ(ofProgram.variable("value"), "base_type 3 placed");
  }
}

TEST(DebugData, KnowsTheLineOfEachPartOfACondition) {
  const Translation t("int f(int a, int b) {\n  if (a > 1 &&\n      b > 2)\n    return 3;\n  return 4;\n}",
                      {"--debuginfo"});
  for (const char* part : {"icmp sgt i32 %tmp, 1", "icmp sgt i32 %tmp1, 2"}) {
    // The instruction's line ends in a reference such as "!dbg !12". What follows the five
    // characters of "!dbg " is looked up again at the start of a line, as "!12 = ", where the
    // location is defined.
    const std::string line = t.lineWith(part);
    const std::string place = t.lineWith("\n" + line.substr(line.find("!dbg ") + 5) + " = ");
    EXPECT_NE(place.find(part[17] == ',' ? "line: 2" : "line: 3"), std::string::npos) << part << '\n'
                                                                                      << t.text;
  }
}

// A debugger steps over all code from its start to its end, and never back to the kernel's head.
TEST(DebugData, StepsThroughALoopWithBreaks) {
  const char source[] = R"(kernel void k(global int* out,
                                                int n) {
  int sum = 0;
  for (int i = 0; i < n; i++) {
    if (out[i] == 3)
      continue;
    if (out[i] > 9)
      break;
    sum += i;
  }
  out[0] = sum;
})";
  wave::Executable program(wave::Language::OpenCl, source, {wave::Chip::Sabrel, "-g -O0"});
  Dwarf ofProgram(program.library(), "__debug_brig__");
  Dwarf ofKernel(program.library(), "__debug_isa__&__OpenCL_k_kernel");
  std::vector<uint32_t> lines;
  for (const llvm::DWARFDebugLine::Row& row : ofKernel.lines().Rows)
    lines.push_back(ofProgram.context->getLineInfoForAddress({row.Line}).Line);
  const auto body = std::find(lines.begin(), lines.end(), 3u);
  EXPECT_TRUE(std::all_of(body, lines.end(), [](uint32_t line) { return line >= 3; }))
      << testing::PrintToString(lines);
}

// `Base<Derived>` points to a class that is itself derived from it, so the descriptions of the two
// refer to each other. The size -1 + 3 must appear as its value, in the name Box<int,2>.
const char kClasses[] = R"(namespace N {
class Own { int n; friend struct Peer; public: Own(int i) : n(i) {} int get() const { return n; } };
}
struct Peer { int i; };
template <class T, int size> struct Box { T values[size]; Box* next; };
template <class T> struct Base { T* derived; };
struct Derived : Base<Derived> { int i; };
kernel void k(global int* out) {
  N::Own own(3);
  Box<int, -1 + 3> box;
  Base<Derived> base;
  base.derived = 0;
  box.values[1] = own.get();
  *out = box.values[1] + (base.derived == 0);
})";

TEST(DebugData, TellsClassesAndNamespaces) {
  const Translation t(kClasses, {"--c++", "--debuginfo", "--no_inlining"});
  // Follows the reference behind "scope: " up to the next comma and returns the text from that
  // entry's definition on, 200 characters at most. An entry without a scope gives back its own
  // line, which then shows in a failure.
  const auto scopeOf = [&](const std::string& entity) {
    const std::string line = t.lineWith(entity);
    const size_t place = line.find("scope: ");
    if (place == line.npos) return line;
    const std::string scope = line.substr(place + 7, line.find(',', place) - place - 7);
    return t.text.substr(t.text.find("\n" + scope + " = ") + 1, 200);
  };
  for (const char* part :
       {"%class.Own = type", "language: DW_LANG_C_plus_plus", "DW_TAG_class_type, name: \"Own\"",
        "DW_TAG_friend", "DW_TAG_structure_type, name: \"Box<int,2>\"", "name: \"Base<Derived>\"",
        "!DITemplateValueParameter(name: \"2\""})
    EXPECT_TRUE(t.has(part)) << part << "\nin\n" << t.log << t.text;
  EXPECT_NE(scopeOf("DISubprogram(name: \"get\"").find("name: \"Own\""), std::string::npos);
  EXPECT_NE(scopeOf("DW_TAG_class_type, name: \"Own\"").find("DINamespace(name: \"N\""), std::string::npos);

  wave::Executable program(wave::Language::OpenCl, kClasses, {wave::Chip::Sabrel, "-x clc++ -g -O0"});
  std::vector<int> out(1);
  program.run("k", {{1}, {1}}, {out});
  // own.get() is 3, and the comparison of the null pointer adds 1.
  EXPECT_EQ(out[0], 4);
  Dwarf dwarf(program.library(), "__debug_brig__");
  EXPECT_EQ(dwarf.faults(), "");
  EXPECT_EQ(dwarf.variable("own"), "class_type 9 placed");
}

}  // namespace
