// The table of reflected types as an LLVM bitstream: "TYPE", then one block for each of its lists.
#include <llvm/Bitstream/BitstreamReader.h>
#include <llvm/Bitstream/BitstreamWriter.h>
#include <llvm/Support/MemoryBuffer.h>
#include <llvm/Support/raw_ostream.h>

#include "e2l/reflection/table.h"

namespace diz2llvm {
namespace {

using Operand = llvm::BitCodeAbbrevOp;
using Record = llvm::SmallVector<uint64_t, 16>;

// Four letters of 8 bits fill one 32-bit word, so the first block begins on a word boundary and
// the reader can jump straight to bit 32.
constexpr std::string_view kMagic = "TYPE";
constexpr unsigned kAbbreviationWidth = 4;
constexpr unsigned kParameterBits = 8;

// LLVM keeps block numbers below 8 for itself. The writer emits the blocks in this order, and the
// reader relies on it, for it checks identifiers against the lists read so far.
enum Block : unsigned {
  kInfo = 8,
  kAttrNames,
  kMemberNames,
  kTypeNames,
  kKernelNames,
  kAttrLists,
  kMembers,
  kTypes,
  kKernelParams
};
// The codes of types' records.
enum TypeGroup : unsigned { kVoid, kBasic, kWithBase, kWithMembers };
constexpr size_t kBasicOperands = 6;

constexpr NameTable OclType::*kNameTables[] = {&OclType::attrNames, &OclType::memberNames,
                                               &OclType::typeNames, &OclType::kernelNames};

TypeGroup groupOf(const RefType& type) {
  return type.hasMembers()               ? kWithMembers
         : type.hasBase()                ? kWithBase
         : type.category == CL_TYPE_VOID ? kVoid
                                         : kBasic;
}

// ---- writing ----

class Writer {
 public:
  Writer(const OclType& table, llvm::SmallVectorImpl<char>& bytes) : table_(table), stream_(bytes) {}

  void write() {
    for (const char letter : kMagic) stream_.Emit(letter, 8);
    stream_.EnterSubblock(kInfo, kAbbreviationWidth);
    // The number of types goes first because members, and the bases of types, may refer to types
    // whose records come later.
    stream_.EmitRecord(0, Record{table_.types.size()});
    stream_.ExitBlock();
    for (unsigned block = kAttrNames; block <= kKernelNames; ++block)
      exportNames(block, table_.*kNameTables[block - kAttrNames]);
    exportList(kAttrLists, table_.attrLists.size(), {array(), idOf(table_.attrNames.size())},
               [&](uint32_t id, Record& record) { llvm::append_range(record, table_.attrLists[id - 1]); });
    exportList(kMembers, table_.members.size(),
               {idOf(table_.memberNames.size()), idOf(table_.types.size()), number()},
               [&](uint32_t id, Record& record) {
                 const RefMember& member = table_.members[id - 1];
                 record.append({member.name, member.type, static_cast<uint32_t>(member.value)});
               });
    exportTypes();
    exportList(kKernelParams, table_.kernelNames.size(), {array(), Operand(Operand::Fixed, kParameterBits)},
               [&](uint32_t id, Record& record) {
                 if (const auto kernel = table_.kernelParams.find(id); kernel != table_.kernelParams.end())
                   llvm::append_range(record, kernel->second);
               });
  }

 private:
  // Just wide enough for 0 to count: a count of 5 takes 3 bits, one of 8 takes 4. With a count of
  // 0 the field has no bits and reads back as 0.
  static Operand idOf(size_t count) { return Operand(Operand::Fixed, count ? llvm::Log2_64(count) + 1 : 0); }
  static Operand number() { return Operand(Operand::VBR, 8); }
  static Operand array() { return Operand(Operand::Array); }

  unsigned abbreviate(unsigned code, llvm::ArrayRef<Operand> operands) {
    auto abbreviation = std::make_shared<llvm::BitCodeAbbrev>();
    abbreviation->Add(Operand(code));
    for (const Operand& operand : operands) abbreviation->Add(operand);
    return stream_.EmitAbbrev(std::move(abbreviation));
  }

  // A block whose records begin with their identifiers.
  void exportList(unsigned block, size_t count, std::vector<Operand> operands,
                  llvm::function_ref<void(uint32_t, Record&)> fill) {
    if (count == 0) return;
    stream_.EnterSubblock(block, kAbbreviationWidth);
    operands.insert(operands.begin(), idOf(count));
    const unsigned abbreviation = abbreviate(0, operands);
    for (uint32_t id = 1; id <= count; ++id) {
      Record record = {id};
      fill(id, record);
      stream_.EmitRecord(0, record, abbreviation);
    }
    stream_.ExitBlock();
  }

  void exportNames(unsigned block, const NameTable& names) {
    exportList(block, names.size(), {array(), Operand(Operand::Fixed, 8)}, [&](uint32_t id, Record& record) {
      // bytes() gives unsigned values; a plain char above 127 could turn negative and not fit the
      // 8 bits.
      llvm::append_range(record, llvm::StringRef(names[id]).bytes());
    });
  }

  void exportTypes() {
    if (table_.types.empty()) return;
    stream_.EnterSubblock(kTypes, kAbbreviationWidth);
    // Abbreviations are numbered in the order of their definition, so a group's number is
    // FIRST_APPLICATION_ABBREV plus its code, from 4 for kVoid to 7 for kWithMembers. The
    // EmitRecord call below counts on that.
    for (const TypeGroup group : {kVoid, kBasic, kWithBase, kWithMembers}) {
      std::vector<Operand> operands = {idOf(table_.typeNames.size()), number(), number(), number(), number(),
                                       idOf(table_.attrLists.size())};
      if (group == kWithBase) operands.push_back(idOf(table_.types.size()));
      if (group == kWithMembers) operands.insert(operands.end(), {idOf(table_.members.size()), number()});
      abbreviate(group, operands);
    }
    for (const RefType& type : table_.types) {
      // Types carry no identifier: their place in the block gives it. The order of the operands
      // must agree with the indices in importType.
      Record record = {type.name,      static_cast<uint32_t>(type.category),
                       type.bitSize,   type.bitAlign,
                       type.langAttrs, type.attrList};
      if (type.hasBase()) record.push_back(type.baseType);
      if (type.hasMembers()) record.append({type.firstMember, type.memberCount});
      stream_.EmitRecord(groupOf(type), record, llvm::bitc::FIRST_APPLICATION_ABBREV + groupOf(type));
    }
    stream_.ExitBlock();
  }

  const OclType& table_;
  llvm::BitstreamWriter stream_;
};

// ---- reading: each step gives false for a stream that it rejects ----

class Reader {
 public:
  Reader(OclType& table, std::string_view bytes)
      : table_(table), size_(bytes.size()), cursor_(llvm::StringRef(bytes)) {}

  bool read() {
    if (llvm::errorToBool(cursor_.JumpToBit(8 * kMagic.size()))) return false;
    while (!cursor_.AtEndOfStream()) {
      const auto entry =
          llvm::expectedToOptional(cursor_.advance(llvm::BitstreamCursor::AF_DontAutoprocessAbbrevs));
      if (!entry || entry->Kind != llvm::BitstreamEntry::SubBlock || !readBlock(entry->ID)) return false;
    }
    return true;
  }

 private:
  bool readBlock(unsigned block) {
    if (block < kInfo || block > kKernelParams || llvm::errorToBool(cursor_.EnterSubBlock(block)))
      return false;
    for (;;) {
      // advance() takes in the block's abbreviation definitions by itself, so what shows up here
      // is a record, the end of the block, a nested block or an error. Of the last three only the
      // end counts as success.
      const auto entry = llvm::expectedToOptional(cursor_.advance());
      if (!entry || entry->Kind != llvm::BitstreamEntry::Record)
        return entry && entry->Kind == llvm::BitstreamEntry::EndBlock;
      // The info record must be unabbreviated and the records of the other lists abbreviated; in
      // the types' block both pass.
      if (block != kTypes && (entry->ID == llvm::bitc::UNABBREV_RECORD) != (block == kInfo)) return false;
      Record record;
      const auto code = llvm::expectedToOptional(cursor_.readRecord(entry->ID, record));
      if (!code || !(block == kTypes ? importType(*code, record)
                                     : *code == 0 && !record.empty() && import(block, record)))
        return false;
    }
  }

  // record[0] is the identifier, or in kInfo the count of types; readBlock has made sure that it
  // is there. Some cases store before they check, so after a false result the table holds
  // unchecked entries and must be dropped.
  bool import(unsigned block, llvm::ArrayRef<uint64_t> record) {
    const llvm::ArrayRef<uint64_t> rest = record.drop_front();
    const auto areIds = [&](size_t count) {
      return llvm::all_of(rest, [count](uint64_t id) { return id >= 1 && id <= count; });
    };
    switch (block) {
      case kInfo:  // a type takes more than a byte
        // Checked before the resize, so that a short stream can't ask for a huge table. A second
        // count is refused once there are types.
        if (!rest.empty() || record[0] > size_ || !table_.types.empty()) return false;
        table_.types.resize(record[0]);
        return true;
      case kAttrLists:
        if (!rest.empty()) table_.attrLists.emplace_back(rest.begin(), rest.end());
        return areIds(table_.attrNames.size());
      case kMembers:
        if (rest.size() != 3 || record[0] != table_.members.size() + 1) return false;
        table_.members.push_back({uint32_t(rest[0]), uint32_t(rest[1]), int64_t(rest[2])});
        // Zero passes for both, as the mark of no name or no type. The comparison uses the 64-bit
        // operands, so the narrowing above can't hide one that is too large.
        return rest[0] <= table_.memberNames.size() && rest[1] <= table_.types.size();
      case kKernelParams:
        llvm::append_range(table_.kernelParams[record[0]], rest);
        return record[0] >= 1 && record[0] <= table_.kernelNames.size() && areIds(table_.types.size());
      default: {
        NameTable& names = table_.*kNameTables[block - kAttrNames];
        // add() returns the old identifier for a name that it knows, so a repeated name is
        // refused: if the third equals the first, 1 is compared with 3.
        return !rest.empty() && record[0] == names.size() + 1 &&
               names.add(std::string(rest.begin(), rest.end())) == record[0];
      }
    }
  }

  bool importType(unsigned group, llvm::ArrayRef<uint64_t> record) {
    if (group > kWithMembers || typesRead_ == table_.types.size()) return false;
    RefType& type = table_.types[typesRead_++];
    // The length must be 6, or 7 with a base, or 8 with members. Otherwise the type keeps its
    // default values, but its place is used up, so the identifiers of later types don't shift.
    if (record.size() != kBasicOperands + (group == kWithBase) + 2 * (group == kWithMembers)) return true;
    if (record[0] > table_.typeNames.size() || record[5] > table_.attrLists.size()) return false;
    type = {uint32_t(record[0]), cl_type_category(record[1]), record[2],
            record[3],           uint32_t(record[4]),         uint32_t(record[5])};
    // A base may lie further on, as the table already has its full size. One out of range is
    // passed over, and the type keeps its default base.
    if (group == kWithBase && record[6] <= table_.types.size()) type.baseType = record[6];
    if (group == kWithMembers && record[6] >= 1 && record[6] <= table_.members.size()) {
      type.firstMember = record[6];
      type.memberCount = record[7];
      // Written as a subtraction, so that a huge count can't overflow a sum. With 10 members and
      // the first at 8, at most 10 - 7 = 3 fit.
      return type.memberCount <= table_.members.size() - (type.firstMember - 1);
    }
    return true;
  }

  OclType& table_;
  const size_t size_;
  llvm::BitstreamCursor cursor_;
  size_t typesRead_ = 0;
};

}  // namespace

bool OclType::exportToBinary(std::string& output) const {
  // Parameters are stored in 8 bits, so identifier 255 still passes, while 256 fails the export
  // before anything is added to the output.
  for (const auto& [kernel, parameters] : kernelParams)
    if (llvm::any_of(parameters, [](uint32_t id) { return id >> kParameterBits != 0; })) return false;
  llvm::SmallVector<char, 0> bytes;
  Writer(*this, bytes).write();
  output.append(bytes.begin(), bytes.end());
  return true;
}

// True means failure here, unlike in exportToBinary. A bitstream consists of 32-bit words, hence
// the multiple of 4; an empty text fails on the letters.
bool OclType::importFromBinary(std::string_view bytes) {
  return bytes.size() % 4 != 0 || bytes.substr(0, kMagic.size()) != kMagic || !Reader(*this, bytes).read();
}

// Returns true on a problem. The file is read, written again and compared byte for byte with the
// expected stream, so a table that doesn't survive the round trip shows up too.
bool importFromBinary(const std::string& path, const std::string& expected, bool print) {
  const auto fail = [](const std::string& problem) { return llvm::errs() << problem << "\n", true; };
  const auto file = llvm::MemoryBuffer::getFileOrSTDIN(path);
  if (!file) return fail("problem in opening file " + path);
  OclType table;
  if (table.importFromBinary((*file)->getBuffer())) return fail("problem in the content of file " + path);
  if (print) table.print(llvm::errs(), 0);
  std::string again;
  return (!table.exportToBinary(again) || again != expected) && fail("problem with comparing the contents");
}

}  // namespace diz2llvm
