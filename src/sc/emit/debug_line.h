#pragma once
#include <string>
#include <vector>

#include "sc/emit/dwarf.h"

namespace sc {

namespace llvm_sc {

// .debug_line: from which lines the code was made. The section is a program for a small machine that has a
// line and an address; running it gives the table's rows.
class DWARFDebugLine {
 public:
  struct FileNameEntry {
    std::string name;
    uint32_t directory = 0;  // from 1 on
    uint32_t time = 0;
    uint32_t length = 0;
  };

  // The section's header.
  struct Prologue {
    void Append(kcl::ByteWriter& out) const;
    // Files count from 1 on. False when there is no such one.
    bool GetFile(uint32_t index, std::string& name, std::string& directory) const;
    // The one that advances line and address so far and adds a row; 0 when there is none.
    uint8_t SpecialOpcode(int64_t lineDelta, uint64_t addressSteps) const;
    // How far DW_LNS_const_add_pc leads.
    uint64_t ConstAddSteps() const { return (255u - opcodeBase) / lineRange; }

    uint32_t unitLength = 0;  // of what follows this field
    uint16_t version = 0;
    uint32_t headerLength = 0;  // of what follows this field
    uint8_t minInstLength = 0;  // the bytes of one step of the address
    uint8_t defaultIsStmt = 0;
    int8_t lineBase = 0;  // the smallest step of a special opcode
    uint8_t lineRange = 0;
    uint8_t opcodeBase = 0;  // the first special opcode
    std::vector<uint8_t> standardOpcodeLengths;
    std::vector<std::string> includeDirectories;
    std::vector<FileNameEntry> fileNames;
  };

  struct Row {
    explicit Row(bool defaultIsStmt) : isStmt(defaultIsStmt) {}
    // Forgets what holds for one row only.
    void PostAppend() { basicBlock = prologueEnd = epilogueBegin = false; }

    uint64_t address = 0;
    uint32_t line = 1;
    uint16_t column = 0;
    uint16_t file = 1;
    bool isStmt;
    bool basicBlock = false;
    bool endSequence = false;
    bool prologueEnd = false;
    bool epilogueBegin = false;
    uint32_t isa = 0;
  };

  struct LineTable {
    void AppendRow(const Row& row) { rows.push_back(row); }

    Prologue prologue;
    std::vector<Row> rows;
  };

  // The machine, which fills a table.
  struct State {
    explicit State(LineTable& table) : table(table), row(table.prologue.defaultIsStmt) {}
    void AppendRowToMatrix();
    void Reset() { row = Row(table.prologue.defaultIsStmt); }

    LineTable& table;
    Row row;
  };

  // ---- writing: debug_line.cpp ----

  static constexpr int64_t kEndSequence = INT64_MAX;

  DWARFDebugLine() = default;
  DWARFDebugLine(const DWARFDebugLine&) = delete;

  // Comes before all else.
  void SetupDefaultPrologue();
  // Adds a row, so far behind the one before it; the first counts from line 1 and address 0. kEndSequence in
  // place of the lines tells where the code ends.
  void Encode(int64_t lineDelta, uint64_t addressDelta);
  // Runs what was encoded since the last call.
  void AddLine();
  // Completes the section.
  void DumpLineTableToBuffer();

  const std::vector<uint8_t>& GetData() const { return section_.bytes(); }
  // The rows that were run, and where the machine stands behind them.
  const LineTable& table() const { return table_; }
  const Row& row() const { return state_.row; }

  // The program for rows that are all known.
  static void AppendLineTableData(const Prologue& prologue, const std::vector<Row>& rows, uint8_t addressSize,
                                  kcl::ByteWriter& out);

  // ---- reading: debug_line_reader.cpp ----

  // False when the header is of another version or damaged.
  static bool ParsePrologue(kcl::ByteReader& in, Prologue& prologue);
  // Runs opcodes until the data ends, or only zeros follow.
  static void ParseStatementTable(kcl::ByteReader& in, State& state);
  // A whole section: its header and its program.
  static bool Parse(kcl::ByteReader in, LineTable& table);

 private:
  kcl::ByteWriter section_;
  size_t headerSize_ = 0;
  size_t executed_ = 0;  // bytes of the section
  LineTable table_;
  State state_{table_};
};

}  // namespace llvm_sc

}  // namespace sc
