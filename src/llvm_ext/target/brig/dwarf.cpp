// The bytes of DWARF's entries, abbreviations, ranges and lines, and of the tables that lead to them.
#include "llvm_ext/target/brig/dwarf.h"

#include "llvm/ADT/DenseMap.h"
#include "llvm/Support/LEB128.h"
#include "support/elf_image.h"

namespace llvm::HSAIL {

using namespace dwarf;

namespace {

// Turns trees of entries, line programs and code ranges into debugger sections and wraps them in
// an ELF object. Callers fill the units first; DwarfObject's write then encodes each tree, patches
// its references once all offsets of that unit are known, and derives the name, address and frame
// tables from the same units. The units share one table of abbreviations and one pool of range
// lists. Because write itself adds attributes to the roots, it has to run once, after everything
// else.
constexpr uint16_t kVersion = 3;
constexpr uint16_t kMachine32 = 128, kMachine64 = 129;
constexpr unsigned kOffsetSize = 4;
constexpr char kEnd = 0;  // of a text or a list

// Copies the first bytes of the value as they lie in memory, which on a little-endian host are its
// low ones: 0x1234 in two bytes gives 34 12. The size can be 8 at most.
std::string fixed(uint64_t value, unsigned size) {
  return std::string(reinterpret_cast<const char*>(&value), size);
}

std::string unsignedNumber(uint64_t value) {
  // Each byte carries 7 bits, so 64 bits need 10 bytes at most. 300 becomes AC 02.
  uint8_t bytes[10];
  return std::string(bytes, bytes + encodeULEB128(value, bytes));
}

std::string signedNumber(int64_t value) {
  uint8_t bytes[10];
  return std::string(bytes, bytes + encodeSLEB128(value, bytes));
}

// Cuts the text at its first zero, since a reader would stop there and take the rest for the next
// attribute.
std::string terminated(StringRef text) { return text.substr(0, text.find(kEnd)).str() + kEnd; }
// The length doesn't count its own four bytes.
std::string withLength(const std::string& bytes) { return fixed(bytes.size(), kOffsetSize) + bytes; }

}  // namespace

// ---- entries ----

void DwarfEntry::addText(dwarf::Attribute name, StringRef text) {
  if (!text.empty()) attributes.push_back({name, DW_FORM_string, terminated(text)});
}

void DwarfEntry::addNumber(dwarf::Attribute name, uint64_t value) {
  // The form follows the value: 200 is the single byte C8, while 300 takes the variable form. One
  // attribute may thus lead to two abbreviations.
  const bool isByte = isUInt<8>(value);
  attributes.push_back(
      {name, isByte ? DW_FORM_data1 : DW_FORM_udata, isByte ? fixed(value, 1) : unsignedNumber(value)});
}

void DwarfEntry::addSigned(dwarf::Attribute name, int64_t value) {
  attributes.push_back({name, DW_FORM_sdata, signedNumber(value)});
}

void DwarfEntry::addExpression(dwarf::Attribute name, StringRef operations) {
  if (!operations.empty())
    attributes.push_back({name, DW_FORM_block, unsignedNumber(operations.size()) + operations.str()});
}

void DwarfEntry::addReference(dwarf::Attribute name, const DwarfEntry* target) {
  // The four zero bytes keep the room, so that filling in the offset later moves nothing. The
  // target has to stay at its address and be part of the same unit's tree, as the offset counts
  // from that unit's start.
  if (target) attributes.push_back({name, DW_FORM_ref4, fixed(0, kOffsetSize), target});
}

// Fits only operations whose operand is an unsigned LEB128 number. DW_OP_addr takes an address of
// fixed size instead, which addressOf makes.
std::string dwarfOperation(LocationAtom operation, uint64_t operand) {
  return char(operation) + unsignedNumber(operand);
}

namespace {

// Entries of one shape share an abbreviation.
class Abbreviations {
 public:
  unsigned numberOf(const DwarfEntry& entry) {
    // The tag, whether there are children, and the names and forms in their order make the key.
    // The same attributes in another order are another shape.
    std::string shape =
        unsignedNumber(entry.tag) + char(entry.children.empty() ? DW_CHILDREN_no : DW_CHILDREN_yes);
    for (const DwarfEntry::Attribute& attribute : entry.attributes)
      shape += unsignedNumber(attribute.name) + unsignedNumber(attribute.form);
    // Numbers start at 1, because a zero in place of a number ends a list of siblings.
    const auto [known, isNew] = numbers_.try_emplace(shape, numbers_.size() + 1);
    // Two zeros, for a name and a form, close the list of attributes.
    if (isNew) table_ += unsignedNumber(known->second) + shape + kEnd + kEnd;
    return known->second;
  }
  std::string table() const { return table_ + kEnd; }

 private:
  std::map<std::string, unsigned> numbers_;
  std::string table_;
};

// Encodes one unit. Positions in bytes_ lack the length that is put in front at the end, whereas
// offsets_ include it. The header without the length has 2 + 4 + 1 = 7 bytes, so the root lies at
// offset 11.
class UnitWriter {
 public:
  UnitWriter(Abbreviations& abbreviations, unsigned addressSize)
      : abbreviations_(abbreviations),
        bytes_(fixed(kVersion, 2) + fixed(0, kOffsetSize) + char(addressSize)) {}

  std::string write(const DwarfEntry& root) {
    add(root);
    // A reference may point to an entry further on, so the offsets are filled in only after the
    // whole tree is laid out. The replacement has the same size and leaves all positions valid.
    for (const auto& [at, target] : references_)
      bytes_.replace(at, kOffsetSize, fixed(offsets_.lookup(target), kOffsetSize));
    return withLength(bytes_);
  }

  // Once the unit is written.
  uint32_t offsetOf(const DwarfEntry& entry) const { return offsets_.lookup(&entry); }

 private:
  void add(const DwarfEntry& entry) {
    offsets_[&entry] = kOffsetSize + bytes_.size();  // they count from the unit's length on
    bytes_ += unsignedNumber(abbreviations_.numberOf(entry));
    for (const DwarfEntry::Attribute& attribute : entry.attributes) {
      // Noted before the attribute's bytes are appended, so that the position is that of their
      // first byte.
      if (attribute.target) references_.emplace_back(bytes_.size(), attribute.target);
      bytes_ += attribute.bytes;
    }
    for (const DwarfEntry& child : entry.children) add(child);
    // Closes the list of children. It must match the abbreviation, which announces children under
    // the same condition.
    if (!entry.children.empty()) bytes_ += kEnd;
  }

  Abbreviations& abbreviations_;
  std::string bytes_;
  DenseMap<const DwarfEntry*, uint32_t> offsets_;
  std::vector<std::pair<size_t, const DwarfEntry*>> references_;
};

// ---- what leads to a unit: names and addresses ----

const DwarfEntry::Attribute* find(const DwarfEntry& entry, dwarf::Attribute name) {
  // Gives the first attribute of that name, or null. The pointer lasts until the entry's
  // attributes change.
  const auto found = find_if(entry.attributes, [name](const auto& each) { return each.name == name; });
  return found == entry.attributes.end() ? nullptr : &*found;
}

// Where a unit lies in the section of entries.
struct UnitPlace {
  std::string header(uint16_t version) const { return fixed(version, 2) + fixed(offset, kOffsetSize); }

  size_t offset, size;
};

// The tables of names and of addresses have a version of their own, which in DWARF 3 is still 2.
constexpr uint16_t kIndexVersion = 2;

bool isType(const DwarfEntry& entry) {
  // Every other tag right below the root counts as a type, so a new kind of entry there would be
  // listed among the types unless it is excluded here.
  return entry.tag != DW_TAG_subprogram && entry.tag != DW_TAG_variable;
}
// Only the presence of the attribute counts, not its value. A mere declaration would lead the
// debugger to a type without its contents.
bool isPublicType(const DwarfEntry& entry) { return isType(entry) && !find(entry, DW_AT_declaration); }
bool isPublicName(const DwarfEntry& entry) { return !isType(entry) && find(entry, DW_AT_external); }

std::string nameTable(const UnitPlace& place, const DwarfEntry& root, const UnitWriter& unit,
                      bool (*isListed)(const DwarfEntry&)) {
  // The unit must be written already, for the offsets of its entries come from the writer. Only
  // direct children of the root are listed, and the bytes of a name already end in zero.
  std::string table = place.header(kIndexVersion) + fixed(place.size, kOffsetSize);
  for (const DwarfEntry& entry : root.children)
    if (const DwarfEntry::Attribute* name = find(entry, DW_AT_name); name && isListed(entry))
      table += fixed(unit.offsetOf(entry), kOffsetSize) + name->bytes;
  // An offset of zero ends the list; no entry can have it, as the header comes first.
  return withLength(table + fixed(0, kOffsetSize));
}

std::string addressTable(const UnitPlace& place, const std::vector<CodeRange>& code, unsigned addressSize) {
  constexpr char kNoSegments = 0;
  // The header takes 4 + 2 + 4 + 1 + 1 = 12 bytes with its length. Four more make 16, a multiple
  // of a pair of addresses of either size.
  const std::string padding(4, 0);  // the ranges are aligned to their size
  std::string table = place.header(kIndexVersion) + char(addressSize) + kNoSegments + padding;
  for (const auto& [begin, end] : code) table += fixed(begin, addressSize) + fixed(end - begin, addressSize);
  return withLength(table + std::string(2 * addressSize, 0));
}

// ---- frames ----

// A call leaves nothing in memory that a debugger could follow, so the frames have no rules.
std::string frameTable(const std::vector<CodeRange>& code, unsigned addressSize) {
  // The result is one common entry followed by one entry for each range.
  if (code.empty()) return "";
  constexpr char kNoAugmentation = 0, kFactor = 1, kReturnRegister = 0;
  std::string common =
      fixed(DW_CIE_ID, kOffsetSize) + char(kVersion) + kNoAugmentation + kFactor + kFactor + kReturnRegister;
  // Pads so that the entry with its length ends on a multiple of the address size: 4 + 9 = 13
  // bytes grow to 16, which leaves 12 behind the length.
  common.resize(alignTo(kOffsetSize + common.size(), addressSize) - kOffsetSize, DW_CFA_nop);
  std::string table = withLength(common);
  for (const auto& [begin, end] : code)
    table += withLength(fixed(0, kOffsetSize) + fixed(begin, addressSize) + fixed(end - begin, addressSize));
  return table;
}

// ---- lines ----

std::string extendedOperation(LineNumberExtendedOps operation, const std::string& operand = "") {
  // The length counts the operation's own byte too: setting an 8-byte address gives 00 09 02 and
  // then the address.
  return char(DW_LNS_extended_op) + unsignedNumber(1 + operand.size()) + char(operation) + operand;
}

}  // namespace

unsigned DwarfUnit::addFile(const std::string& path) {
  // Equal paths share a number. Numbers start at 1, as DWARF counts files.
  const auto [known, isNew] = fileNumbers_.try_emplace(path, fileNumbers_.size() + 1);
  constexpr unsigned kUnknownFacts = 3;  // its folder, time and size
  // An empty name would read as the end of the table, so an unknown path gets a text.
  if (isNew) fileTable_ += terminated(path.empty() ? "<unknown>" : path) + std::string(kUnknownFacts, 0);
  return known->second;
}

void DwarfUnit::addLine(uint32_t offset, unsigned file, unsigned line, unsigned column) {
  // A repeated position needs no row, since the earlier one holds until the next. The first row of
  // a sequence is written even if it equals the initial state.
  if (isInSequence_ && file == last_.file && line == last_.line && column == last_.column) return;
  lineProgram_ += std::exchange(isInSequence_, true)
                      ? char(DW_LNS_advance_pc) + unsignedNumber(offset - last_.offset)
                      : extendedOperation(DW_LNE_set_address, fixed(offset, addressSize_));
  if (file != last_.file) lineProgram_ += char(DW_LNS_set_file) + unsignedNumber(file);
  if (line != last_.line)
    lineProgram_ += char(DW_LNS_advance_line) + signedNumber(int64_t{line} - last_.line);
  if (column != last_.column) lineProgram_ += char(DW_LNS_set_column) + unsignedNumber(column);
  // Only this adds a row to the table; the operations before it just set the state.
  lineProgram_ += char(DW_LNS_copy);
  last_ = {offset, file, line, column};
}

void DwarfUnit::endLines(uint32_t offset) {
  // Without an open sequence there is nothing to end. The offset is the one behind the function's
  // last byte, so that the last row covers the code up to it.
  if (!std::exchange(isInSequence_, false)) return;
  lineProgram_ += char(DW_LNS_advance_pc) + unsignedNumber(offset - last_.offset) +
                  extendedOperation(DW_LNE_end_sequence);
  last_ = {};
}

std::string DwarfUnit::lineTable() const {
  // With a step of 1, advances count bytes. Opcodes below kOpcodeBase are the standard ones, so
  // the operand counts must number kOpcodeBase - 1, which is 12.
  constexpr char kStep = 1, kIsStatement = 1, kLineBase = 0, kLineRange = 1, kOpcodeBase = 13;
  const std::string facts = {kStep, kIsStatement, kLineBase, kLineRange, kOpcodeBase};
  const std::string operandCounts = {0, 1, 1, 1, 1, 0, 0, 0, 1, 0, 0, 1};  // of the standard opcodes
  // The inner length leads a reader to the line program. The zero behind the counts is an empty
  // list of folders, and the one behind the files ends theirs.
  return withLength(fixed(kVersion, 2) + withLength(facts + operandCounts + kEnd + fileTable_ + kEnd) +
                    lineProgram_);
}

// ---- the object ----

DwarfUnit& DwarfObject::addUnit() {
  // The reference stays valid when further units are added, because a list doesn't move its
  // elements.
  DwarfUnit& unit = units_.emplace_back(DwarfUnit(addressSize_));
  unit.root.attributes.push_back(
      {DW_AT_low_pc, DW_FORM_addr, fixed(0, addressSize_)});  // what ranges count from
  return unit;
}

std::string DwarfObject::addressOf(uint32_t directive) const {
  return char(DW_OP_addr) + fixed(directive, addressSize_);
}

void DwarfObject::addCode(DwarfEntry& entry, const std::vector<CodeRange>& ranges) {
  if (ranges.empty()) return;
  // A unit's root already has a low address of 0, so it gets a list even for a single range.
  if (ranges.size() == 1 && entry.tag != DW_TAG_compile_unit) {
    entry.attributes.push_back({DW_AT_low_pc, DW_FORM_addr, fixed(ranges.front().first, addressSize_)});
    entry.attributes.push_back({DW_AT_high_pc, DW_FORM_addr, fixed(ranges.front().second, addressSize_)});
    return;
  }
  // The offset is taken before the list is appended, and so points to its first pair.
  entry.attributes.push_back({DW_AT_ranges, DW_FORM_data4, fixed(ranges_.size(), kOffsetSize)});
  for (const auto& [begin, end] : ranges) ranges_ += fixed(begin, addressSize_) + fixed(end, addressSize_);
  // A pair of zeros ends the list.
  ranges_.append(2 * addressSize_, kEnd);
}

std::vector<uint8_t> DwarfObject::write(uint32_t codeSize) {
  Abbreviations abbreviations;
  std::string entries, lines, names, types, addresses;
  std::vector<CodeRange> code;
  for (DwarfUnit& unit : units_) {
    // These attributes must be there before the tree is encoded below. The offset of the lines is
    // likewise read before they are appended.
    addCode(unit.root, unit.code);
    code.insert(code.end(), unit.code.begin(), unit.code.end());
    unit.root.attributes.push_back({DW_AT_stmt_list, DW_FORM_data4, fixed(lines.size(), kOffsetSize)});
    lines += unit.lineTable();

    UnitWriter writer(abbreviations, addressSize_);
    const std::string bytes = writer.write(unit.root);
    // The size of what is written so far is where this unit starts, so this has to come before its
    // bytes are added.
    const UnitPlace place = {entries.size(), bytes.size()};
    entries += bytes;
    names += nameTable(place, unit.root, writer, isPublicName);
    types += nameTable(place, unit.root, writer, isPublicType);
    addresses += addressTable(place, unit.code, addressSize_);
  }
  const std::string frames = frameTable(code, addressSize_);
  const std::string shapes = abbreviations.table();

  const bool is64Bit = addressSize_ == 8;
  kcl::ElfImage image({is64Bit ? kcl::ElfClass::k64 : kcl::ElfClass::k32, kcl::ElfByteOrder::kLittle});
  image.type = kcl::elf::kTypeRelocatable;
  image.machine = is64Bit ? kMachine64 : kMachine32;
  // The section holds no bytes here, only the size of the code that addresses refer to.
  image.section(image.addSection({".brigcode", kcl::elf::kNoBits})).sizeInMemory = codeSize;
  image.addSection({".brigdirectives", kcl::elf::kNoBits});
  const std::pair<const char*, StringRef> sections[] = {
      {".debug_abbrev", shapes},     {".debug_info", entries},   {".debug_line", lines},
      {".debug_frame", frames},      {".debug_pubnames", names}, {".debug_pubtypes", types},
      {".debug_aranges", addresses}, {".debug_ranges", ranges_}};
  for (const auto& [name, bytes] : sections)
    image.append(image.addSection({name}), bytes.data(), bytes.size(), 1);
  image.setNameTable(image.addSection({".shstrtab", kcl::elf::kStringTable, kcl::elf::kStrings}));
  // If the image can't be written, the result is empty.
  return image.write().value_or(std::vector<uint8_t>());
}

}  // namespace llvm::HSAIL
