#pragma once
#include <list>
#include <map>
#include <string>
#include <vector>

#include "llvm/BinaryFormat/Dwarf.h"

// Encodes units of DWARF 3 as an ELF object. Code addresses are offsets into BRIG's code section, and the
// address of a variable is the offset of its directive, so nothing is ever relocated.
namespace llvm::HSAIL {

// From the first byte of code up to the one behind.
using CodeRange = std::pair<uint32_t, uint32_t>;

struct DwarfEntry {
  struct Attribute {
    dwarf::Attribute name;
    dwarf::Form form;
    std::string bytes;
    const DwarfEntry* target = nullptr;  // of a reference, which has no bytes yet
  };

  explicit DwarfEntry(dwarf::Tag tag) : tag(tag) {}

  DwarfEntry& addChild(dwarf::Tag childTag) { return children.emplace_back(childTag); }
  // An empty text, an empty expression and a null target add nothing.
  void addText(dwarf::Attribute name, StringRef text);
  void addNumber(dwarf::Attribute name, uint64_t value);
  void addSigned(dwarf::Attribute name, int64_t value);
  void addFlag(dwarf::Attribute name) { attributes.push_back({name, dwarf::DW_FORM_flag, "\1"}); }
  void addExpression(dwarf::Attribute name, StringRef operations);
  void addReference(dwarf::Attribute name, const DwarfEntry* target);

  dwarf::Tag tag;
  std::vector<Attribute> attributes;
  std::list<DwarfEntry> children;  // they never move
};

// One operation of an expression, with a number as its operand.
std::string dwarfOperation(dwarf::LocationAtom operation, uint64_t operand);

class DwarfUnit {
 public:
  // The number by which entries and lines name it.
  unsigned addFile(const std::string& path);

  // Lines come in the order of their code, function by function.
  void addLine(uint32_t offset, unsigned file, unsigned line, unsigned column);
  void endLines(uint32_t offset);

  // The table of lines as it stands in its section.
  std::string lineTable() const;

  DwarfEntry root{dwarf::DW_TAG_compile_unit};
  std::vector<CodeRange> code;  // of each function

 private:
  friend class DwarfObject;
  explicit DwarfUnit(unsigned addressSize) : addressSize_(addressSize) {}

  struct Row {
    uint32_t offset = 0;
    unsigned file = 1, line = 1, column = 0;
  };

  unsigned addressSize_;
  std::map<std::string, unsigned> fileNumbers_;
  std::string fileTable_;
  std::string lineProgram_;
  Row last_;
  bool isInSequence_ = false;
};

class DwarfObject {
 public:
  explicit DwarfObject(bool is64Bit) : addressSize_(is64Bit ? 8 : 4) {}

  DwarfUnit& addUnit();
  // The operation that pushes an address.
  std::string addressOf(uint32_t directive) const;
  void addCode(DwarfEntry& entry, const std::vector<CodeRange>& ranges);

  std::vector<uint8_t> write(uint32_t codeSize);

 private:
  unsigned addressSize_;
  std::list<DwarfUnit> units_;
  std::string ranges_;
};

}  // namespace llvm::HSAIL
