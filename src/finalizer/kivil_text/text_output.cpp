/*
 * Writes compile units and their components as text and builds the bytes of their data sections.
 * The print functions each write one kind of component, and the stream operators choose among
 * them. The members of CompUnit run them through textOf() on a stream of its own, each with its
 * own choice of parts: the code, one kernel with the functions it depends on, or metadata.
 * getDataSections() makes no text; it checks the total size and then lets fill() place the values.
 */
#include <iostream>
#include <locale>
#include <optional>
#include <sstream>
#include <stdexcept>

#include "finalizer/kivil_text/scanner.h"
#include "kcl_kivil_text.h"
#include "support/text.h"

// A compile unit as text again, whole or one kernel's part of it, and its data as bytes.
namespace llvm {
inline namespace kivil {
namespace {

using kcl::startsWith;

// What a text may make the process allocate for its data.
constexpr uint64_t kMostDataBytes = 256u << 20;

// Stands in the main function where the kernel is called.
constexpr std::string_view kCallMarker = ";$$$$$$$$$$";

template <class Print>
std::string textOf(Print print) {
  std::ostringstream out;
  out.imbue(std::locale::classic());  // the host's may group digits
  print(out);
  return out.str();
}

// ---- components ----

void printStatements(std::ostream& out, const StmtBlock& block, bool withLineNumbers = false) {
  // Numbers go on from the block's own base, so each function can be printed alone and keep its
  // numbers.
  uint32_t line = block.getBaseLineNum();
  for (const std::string& statement : block.statements) {
    out << statement;
    if (withLineNumbers) out << " ; " << line++;
    out << '\n';
  }
}

// With a kernel, the function calls it where the markers are.
void printMain(std::ostream& out, const MainFunc& function, bool withLineNumbers,
               const ILFunc* kernel = nullptr) {
  uint32_t line = 0;
  for (const std::string& statement : function.statements) {
    // The marker has to begin the statement; one with blanks in front is printed as it stands.
    // With a kernel whose id is 1024, the line becomes "call 1024 ".
    if (kernel && startsWith(statement, kCallMarker))
      out << "call " << kernel->funcId << ' ';
    else
      out << statement;
    if (withLineNumbers) out << " ; " << line++ << ' ';
    out << '\n';
  }
}

void print(std::ostream& out, const MDBlock& block) {
  out << ";ARGSTART:" << block.name << '\n';
  for (const std::unique_ptr<MDType>& record : block.records) out << *record;
  out << ";ARGEND:" << block.name << '\n';
}

void print(std::ostream& out, const DBSection& section) {
  out << ";DEBUGSTART\n";
  printStatements(out, section);
  out << ";DEBUGEND\n";
}

void print(std::ostream& out, const Macro& macro) {
  out << macro.openKeyword << macro.name << '\n';
  printStatements(out, macro);
  out << macro.closeKeyword << '\n';
}

void print(std::ostream& out, const Data& data) {
  out << ";#" << data.name << ':' << data.offset << ':' << data.second;
  for (const std::string& value : data.values) out << ':' << value;
  out << '\n';
}

void print(std::ostream& out, const DataSection& section) {
  // "Software" is the name that the parser gives a section without one, so it is left out again.
  // Name "2" and size 64 give ";#DATASTART:2:64", while an unnamed section gives ";#DATASTART:64".
  const std::string name = section.name == "Software" ? "" : ':' + section.name;
  out << ";#DATASTART" << name << ':' << section.size << '\n';
  for (const Data& data : section.dataLines) print(out, data);
  out << ";#DATAEND" << name << '\n';
}

// ---- data ----

// Values outside the section are dropped. One that isn't a number repeats the last one, in whichever section
// that stood.
void fill(std::vector<uint8_t>& bytes, const Data& data, uint8_t& last) {
  // 64 bits wide, so that counting on from a high offset doesn't wrap round to the start of the
  // section.
  uint64_t at = data.offset;
  for (const std::string& text : data.values) {
    // Keeps the low 8 bits: "257" gives 1. A value that is dropped below still counts as the last
    // one. In a section of 4 bytes, "7", "x" and "9" from offset 2 put 7 at 2 and 3, drop the 9
    // and leave 9 in last.
    if (const std::optional<uint32_t> value = getAsUnsignedInteger(text)) last = static_cast<uint8_t>(*value);
    if (at < bytes.size()) bytes[at] = last;
    ++at;
  }
}

}  // namespace

std::ostream& operator<<(std::ostream& out, Component& component) {
  // The order matters: debug sections and macros are statement blocks, too, so getStmt() is asked
  // last. Asked sooner, it could print them without their opening and closing lines. A component
  // of no known kind prints nothing.
  if (const MDBlock* block = component.getMetadata())
    print(out, *block);
  else if (const DBSection* debugSection = component.getDebug())
    print(out, *debugSection);
  else if (const Macro* macro = component.getMacro())
    print(out, *macro);
  else if (const DataSection* dataSection = component.getData())
    print(out, *dataSection);
  else if (const MainFunc* mainFunction = component.getMain())
    printMain(out, *mainFunction, false);
  else if (const StmtBlock* statements = component.getStmt())
    printStatements(out, *statements);
  return out;
}

std::ostream& operator<<(std::ostream& out, const CompUnit& unit) {
  if (unit.dummyMacro) out << *unit.dummyMacro;
  uint32_t line = 0;
  if (unit.mainFunc) {
    printMain(out, *unit.mainFunc, unit.lineNumberDisplay);
    line = unit.mainFunc->getLineNum() + 1;
  }
  // Functions are printed here directly, since the operator for components has no line numbers.
  // Debug sections are left out.
  for (const std::unique_ptr<Component>& component : unit.components) {
    if (const ILFunc* function = component->getIL()) {
      printStatements(out, *function, unit.lineNumberDisplay);
      line = function->getLineNum();
    } else if (!component->getDebug()) {
      out << *component;
    }
  }
  out << "end ";
  // The number comes from the last function, or from the main function when there is no other.
  if (unit.lineNumberDisplay) out << ';' << line;
  return out << '\n';
}

void Component::dump() {
  const MDBlock* block = getMetadata();
  if (!block) {
    std::cerr << *this;
    return;
  }
  std::cerr << "MD Block: " << name << '\n';
  for (const std::unique_ptr<MDType>& record : block->records) record->dump();
}

void CompUnit::dump() const {
  if (mainFunc) mainFunc->dump();
  for (const std::unique_ptr<Component>& component : components) component->dump();
}

std::string CompUnit::getILStr() const {
  return textOf([this](std::ostream& out) {
    if (dummyMacro) out << *dummyMacro;
    if (mainFunc) out << *mainFunc;
    for (const std::unique_ptr<Component>& component : components)
      if (component->getIL() || (component->getMacro() && !component->getDummyMacro())) out << *component;
    out << "end\n";
  });
}

std::string CompUnit::getKernelStr(unsigned kernel) const {
  return textOf([this, kernel](std::ostream& out) {
    if (dummyMacro && !macros.empty()) out << *dummyMacro;
    // The kernel is an index into kernels and isn't checked, so it has to be below their number.
    if (mainFunc) printMain(out, *mainFunc, lineNumberDisplay, kernels[kernel]);
    uint32_t line = 0;
    for (const uint32_t id : getAllDepFuncs(*kernels[kernel])) {
      printStatements(out, *function(id), lineNumberDisplay);
      line = function(id)->getLineNum();
    }
    // These are the macros of the whole unit, whether the kernel uses them or not.
    for (const Macro* macro : macros) print(out, *macro);
    out << "end";
    if (lineNumberDisplay) out << " ; " << line;
    out << '\n';
  });
}

std::string CompUnit::getKernelMD(unsigned kernel) const {
  return textOf([this, kernel](std::ostream& out) {
    for (const uint32_t id : getAllDepFuncs(*kernels[kernel]))
      if (const MDBlock* block = function(id)->mdBlock) print(out, *block);
  });
}

std::string CompUnit::getMD() const {
  if (mdBlocks.empty()) return {};
  // Gives the first block alone, even when the unit has more.
  return textOf([this](std::ostream& out) { out << *mdBlocks.front(); });
}

std::vector<KIVILDataSection> CompUnit::getDataSections() const {
  // Summed in 64 bits, as the sizes come from the text and could overflow 32. The check stands
  // before the first allocation; exactly 256 MiB still passes.
  uint64_t size = 0;
  for (const DataSection* section : dataSections) size += section->size;
  if (size > kMostDataBytes) throw std::length_error("the data sections are too large");

  std::vector<KIVILDataSection> images;
  uint8_t last = 0;
  for (const DataSection* section : dataSections) {
    KIVILDataSection& image = images.emplace_back();
    // A name that isn't a number, such as "Software", gives section 0.
    image.sectionId = getAsUnsignedInteger(section->name).value_or(0);
    // Bytes that no data line reaches stay 0.
    image.bytes.resize(section->size);
    for (const Data& data : section->dataLines) fill(image.bytes, data, last);
  }
  return images;
}

}  // namespace kivil
}  // namespace llvm
