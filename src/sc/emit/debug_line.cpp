// Writes line programs.
#include "sc/emit/debug_line.h"

#include <utility>

namespace sc {

namespace llvm_sc {

namespace {

using Prologue = DWARFDebugLine::Prologue;
using Row = DWARFDebugLine::Row;

void Write(kcl::ByteWriter& out, DwarfLineOpcode opcode, uint64_t operand) {
  out.write(opcode);
  WriteULEB128(out, operand);
}

void AdvanceLine(kcl::ByteWriter& out, int64_t delta) {
  out.write(DW_LNS_advance_line);
  WriteSLEB128(out, delta);
}

// The length counts the opcode itself: an address of 4 bytes gives 5. The caller has to write
// exactly operandSize bytes next, or readers lose their place.
void WriteExtended(kcl::ByteWriter& out, DwarfExtendedLineOpcode opcode, uint32_t operandSize = 0) {
  Write(out, DW_LNS_extended_op, 1 + operandSize);
  out.write(opcode);
}

}  // namespace

// ---- the header ----

void Prologue::Append(kcl::ByteWriter& out) const {
  // Both lengths are still unknown when the header is written. DumpLineTableToBuffer patches them
  // at offsets 0 and 6, so the order and widths of these three fields must stay.
  out.write(unitLength);
  out.write(version);
  out.write(headerLength);
  for (uint8_t fact : {minInstLength, defaultIsStmt, static_cast<uint8_t>(lineBase), lineRange, opcodeBase})
    out.write(fact);
  for (uint8_t length : standardOpcodeLengths) out.write(length);
  for (const std::string& directory : includeDirectories) WriteCString(out, directory);
  // An empty name ends the list, so no directory may have one; the same goes for the files below.
  out.write(uint8_t{0});
  for (const FileNameEntry& file : fileNames) {
    WriteCString(out, file.name);
    for (uint32_t number : {file.directory, file.time, file.length}) WriteULEB128(out, number);
  }
  out.write(uint8_t{0});
}

// Packs both steps into one byte, or returns 0 if they don't fit; real special opcodes start at
// opcodeBase. With the default prologue, line +1 and address +4 give 6 + 14 * 4 + 13 = 75, while
// line +1 and address +20 give 299 and so 0.
uint8_t Prologue::SpecialOpcode(int64_t lineDelta, uint64_t addressSteps) const {
  // The bound on the steps also keeps the product below from overflowing.
  if (lineDelta < lineBase || lineDelta >= lineBase + lineRange || addressSteps > 255) return 0;
  const uint64_t opcode = static_cast<uint64_t>(lineDelta - lineBase) + lineRange * addressSteps + opcodeBase;
  return opcode <= 255 ? static_cast<uint8_t>(opcode) : 0;
}

void DWARFDebugLine::SetupDefaultPrologue() {
  Prologue& prologue = table_.prologue;
  prologue.version = 2;
  prologue.minInstLength = 1;
  prologue.defaultIsStmt = 1;
  prologue.lineBase = -5;
  prologue.lineRange = 14;
  prologue.opcodeBase = 13;
  // Readers know the standard opcodes: nobody needs their lengths.
  prologue.standardOpcodeLengths.assign(prologue.opcodeBase - 1u, 0);
  prologue.includeDirectories = {"<no directory>"};
  prologue.fileNames = {{"<shader>", 1}};
  prologue.Append(section_);
  executed_ = headerSize_ = section_.size();
  state_.Reset();
}

void DWARFDebugLine::DumpLineTableToBuffer() {
  constexpr size_t kHeaderLengthAt = 6;
  Prologue& prologue = table_.prologue;
  // Neither length counts itself or what stands before it: a header of 56 bytes gets 46.
  prologue.unitLength = static_cast<uint32_t>(section_.size() - sizeof prologue.unitLength);
  prologue.headerLength = static_cast<uint32_t>(headerSize_ - kHeaderLengthAt - sizeof prologue.headerLength);
  section_.patch(0, prologue.unitLength);
  section_.patch(kHeaderLengthAt, prologue.headerLength);
}

// ---- row by row ----

void DWARFDebugLine::Encode(int64_t lineDelta, uint64_t addressDelta) {
  const Prologue& prologue = table_.prologue;
  // In DWARF, const_add_pc adds the address step of opcode 255, with the default prologue (255 -
  // 13) / 14 = 17.
  const uint64_t constAdd = prologue.ConstAddSteps();
  if (lineDelta == kEndSequence) {
    if (addressDelta == constAdd)
      section_.write(DW_LNS_const_add_pc);
    else
      Write(section_, DW_LNS_advance_pc, addressDelta);
    return WriteExtended(section_, DW_LNE_end_sequence);
  }

  const bool lineIsFar = !prologue.SpecialOpcode(lineDelta, 0);
  // A line step outside -5 to 8 gets an opcode of its own, and the rest goes on as if the line
  // stood still.
  if (lineIsFar) AdvanceLine(section_, std::exchange(lineDelta, 0));
  if (lineDelta == 0 && addressDelta == 0) return section_.write(DW_LNS_copy);
  if (const uint8_t special = prologue.SpecialOpcode(lineDelta, addressDelta)) return section_.write(special);
  // Line +1 and address +20 end here: 20 - 17 leaves 3, and 6 + 42 + 13 = 61 fits, which makes two
  // bytes in all.
  if (const uint8_t special = prologue.SpecialOpcode(lineDelta, addressDelta - constAdd)) {
    section_.write(DW_LNS_const_add_pc);
    return section_.write(special);
  }
  Write(section_, DW_LNS_advance_pc, addressDelta);
  section_.write(lineIsFar ? uint8_t{DW_LNS_copy} : prologue.SpecialOpcode(lineDelta, 0));
}

void DWARFDebugLine::AddLine() {
  // Reads only what was added since the last call, so Encode must have left whole opcodes behind.
  kcl::ByteReader opcodes(section_.bytes().data() + executed_, section_.size() - executed_);
  ParseStatementTable(opcodes, state_);
  executed_ = section_.size();
}

// ---- all rows at once ----

namespace {

// Advances line and address and adds the row, with a special opcode where one helps.
void AppendStep(const Prologue& prologue, int64_t lineDelta, uint64_t steps, kcl::ByteWriter& out) {
  if (lineDelta >= prologue.lineBase + prologue.lineRange) AdvanceLine(out, std::exchange(lineDelta, 0));
  if (const uint8_t both = prologue.SpecialOpcode(lineDelta, steps)) return out.write(both);
  // The steps can't be 0 here, or one opcode would have done for both.
  if (const uint8_t line = prologue.SpecialOpcode(lineDelta, 0); line && lineDelta != 0) {
    Write(out, DW_LNS_advance_pc, steps);
    return out.write(line);
  }
  // Reached when the line goes far back, or stands still while the address steps are too many for
  // one opcode. Line -10 and address +3 give advance_line and then 5 + 42 + 13 = 60.
  if (lineDelta != 0) AdvanceLine(out, lineDelta);
  if (const uint8_t address = prologue.SpecialOpcode(0, steps); address && steps != 0)
    return out.write(address);
  if (steps != 0) Write(out, DW_LNS_advance_pc, steps);
  out.write(DW_LNS_copy);
}

}  // namespace

void DWARFDebugLine::AppendLineTableData(const Prologue& prologue, const std::vector<Row>& rows,
                                         uint8_t addressSize, kcl::ByteWriter& out) {
  if (rows.empty()) return WriteExtended(out, DW_LNE_end_sequence);
  const Row start(prologue.defaultIsStmt);
  const Row* previous = &start;
  for (const Row& row : rows) {
    const bool begins = previous == &start;
    if (begins) {
      WriteExtended(out, DW_LNE_set_address, addressSize);
      out.writeBytes(&row.address, addressSize);
    }
    // For the first row set_address has done the work. Within a sequence addresses must not fall,
    // as the unsigned difference would wrap.
    const uint64_t steps = begins ? 0 : (row.address - previous->address) / prologue.minInstLength;
    const int64_t lineDelta = int64_t{row.line} - previous->line;
    if (row.file != previous->file) Write(out, DW_LNS_set_file, row.file);
    if (row.column != previous->column) Write(out, DW_LNS_set_column, row.column);
    if (row.endSequence) {
      // end_sequence adds a row itself, so line and address are moved by opcodes that add none.
      if (lineDelta != 0) AdvanceLine(out, lineDelta);
      if (steps != 0) Write(out, DW_LNS_advance_pc, steps);
      WriteExtended(out, DW_LNE_end_sequence);
    } else if (begins || lineDelta != 0 || steps != 0) {
      AppendStep(prologue, lineDelta, steps, out);
    }
    // Readers reset their registers after end_sequence, so the next row is compared with the
    // defaults and gets its own set_address.
    previous = row.endSequence ? &start : &row;
  }
}

}  // namespace llvm_sc

}  // namespace sc
