#pragma once
#include <array>
#include <cstdint>
#include <iosfwd>
#include <map>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "finalizer/kivil_text/dwarf_parser.h"
#include "finalizer/kivil_text/model.h"
#include "support/bytes.h"

namespace llvm {
inline namespace kivil {

// A compile unit's debug sections, whose text is that of an assembler, as the DWARF sections that it
// describes. The address of a function is its line in the compile unit.
class KIVILDwarf {
 public:
  enum DwarfSection {
    DEBUG_INFO,
    DEBUG_ABBREV,
    DEBUG_LINE,
    DEBUG_PUBNAMES,
    DEBUG_PUBTYPES,
    DEBUG_LOC,
    DEBUG_ARANGES,
    DEBUG_RANGES,
    DEBUG_MACINFO,
    DEBUG_STR,
    DEBUG_FRAME,
    DEBUG_STATIC_FUNC,
    DEBUG_STATIC_VARS,
    DEBUG_WEAKNAMES,
    SECTION_COUNT,
  };

  // Throws a KIVILDwarfError. The debug sections have to outlive the object. The functions learn their
  // labels.
  KIVILDwarf(const std::vector<DBSection*>& debugSections, const std::vector<ILFunc*>& functions);

  const std::vector<uint8_t>& getDwarfBitstream(DwarfSection section) const {
    return sections_[section].bytes.bytes();
  }
  // The text between the section's begin and end labels.
  std::string getDwarfString(DwarfSection section) const;

  // The offset or line that a label stands for; none when there is no such label.
  std::optional<uint32_t> tokenToValue(const std::string& label) const;
  // The formula with numbers in place of its labels. Throws a KIVILDwarfError when there is no such label.
  std::string tokenToFormula(std::string_view formula) const;
  // Numbers, plus, minus and parentheses; none when there is anything else.
  static std::optional<uint32_t> evalFormula(std::string_view formula);

  void dump() const;  // for debugging: to the process's error stream

 private:
  class Assembler;

  struct Section {
    kcl::ByteWriter bytes;
    KIVILDwarfParser::Range text;
  };

  std::array<Section, SECTION_COUNT> sections_;
  std::map<std::string, uint32_t> labels_;
};

std::ostream& operator<<(std::ostream& out, const KIVILDwarf& dwarf);

}  // namespace kivil
}  // namespace llvm
