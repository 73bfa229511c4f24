// Runs line programs.
#include "sc/emit/debug_line.h"

namespace sc {

namespace llvm_sc {

namespace {

using FileNameEntry = DWARFDebugLine::FileNameEntry;
using State = DWARFDebugLine::State;

// An empty name ends a list, and nothing follows it.
FileNameEntry ReadFile(kcl::ByteReader& in) {
  FileNameEntry file = {ReadCString(in)};
  if (file.name.empty()) return file;
  // The numbers follow the name in just this order, so the list decides which field gets which
  // number.
  for (uint32_t* number : {&file.directory, &file.time, &file.length})
    *number = static_cast<uint32_t>(ReadULEB128(in));
  return file;
}

// False when there is no opcode, only zeros.
bool RunExtended(kcl::ByteReader& in, State& state) {
  // The whole instruction is taken out of the program by its length before it is looked at. So an
  // unknown opcode, or one with operands left unread, still leaves the program at the next
  // instruction.
  const std::string_view bytes = in.readBytes(ReadULEB128(in));
  kcl::ByteReader operands(bytes.data(), bytes.size());
  switch (operands.read<uint8_t>()) {
    case 0:
      return false;
    case DW_LNE_end_sequence:
      state.row.endSequence = true;
      state.AppendRowToMatrix();
      state.Reset();
      break;
    case DW_LNE_set_address:
      // What is left behind the opcode tells the size of the address: a length of 5 leaves 4
      // bytes, a length of 9 leaves 8.
      state.row.address = operands.remaining() < 8 ? operands.read<uint32_t>() : operands.read<uint64_t>();
      break;
    case DW_LNE_define_file:
      state.table.prologue.fileNames.push_back(ReadFile(operands));
      break;
    default:
      break;
  }
  return true;
}

// Operands are read straight from the program, so each case must consume exactly its own, or the
// next opcode is read from the wrong place. Only the copy adds a row; the others change the one in
// the making.
void RunStandard(uint8_t opcode, kcl::ByteReader& in, State& state) {
  const DWARFDebugLine::Prologue& prologue = state.table.prologue;
  DWARFDebugLine::Row& row = state.row;
  switch (opcode) {
    case DW_LNS_copy:
      return state.AppendRowToMatrix();
    case DW_LNS_advance_pc:
      row.address += ReadULEB128(in) * prologue.minInstLength;
      return;
    case DW_LNS_advance_line:
      row.line += static_cast<uint32_t>(ReadSLEB128(in));
      return;
    case DW_LNS_set_file:
      row.file = static_cast<uint16_t>(ReadULEB128(in));
      return;
    case DW_LNS_set_column:
      row.column = static_cast<uint16_t>(ReadULEB128(in));
      return;
    case DW_LNS_negate_stmt:
      row.isStmt = !row.isStmt;
      return;
    case DW_LNS_set_basic_block:
      row.basicBlock = true;
      return;
    case DW_LNS_const_add_pc:
      // Goes as far as special opcode 255 would, but without a row or a new line. With an opcode
      // base of 10 and a line range of 14 that is 245 / 14 = 17 steps.
      row.address += prologue.ConstAddSteps() * prologue.minInstLength;
      return;
    case DW_LNS_fixed_advance_pc:
      // The operand is a plain two-byte number of bytes, not of steps, so it isn't multiplied.
      row.address += in.read<uint16_t>();
      return;
    case DW_LNS_set_prologue_end:
      row.prologueEnd = true;
      return;
    case DW_LNS_set_epilogue_begin:
      row.epilogueBegin = true;
      return;
    case DW_LNS_set_isa:
      row.isa = static_cast<uint32_t>(ReadULEB128(in));
      return;
    default:
      // Opcodes that the header declares but this code doesn't know are skipped by their operand
      // count. The counts begin with opcode 1, hence the index: opcode 13 looks at element 12.
      for (uint8_t i = 0; i < prologue.standardOpcodeLengths[opcode - 1u]; ++i) ReadULEB128(in);
  }
}

void RunSpecial(uint8_t opcode, State& state) {
  const DWARFDebugLine::Prologue& prologue = state.table.prologue;
  // One number holds both steps. With opcode base 10, line base -5, line range 14 and 4 bytes a
  // step, opcode 75 gives 65: 65 / 14 = 4 steps, or 16 bytes, and -5 + 65 % 14 = 4 lines.
  const int adjusted = opcode - prologue.opcodeBase;
  state.row.address += static_cast<uint64_t>(adjusted / prologue.lineRange * prologue.minInstLength);
  state.row.line += static_cast<uint32_t>(prologue.lineBase + adjusted % prologue.lineRange);
  state.AppendRowToMatrix();
}

}  // namespace

void State::AppendRowToMatrix() {
  // The row is copied with its flags before they are cleared; address, line and file carry over to
  // the next one.
  table.AppendRow(row);
  row.PostAppend();
}

bool DWARFDebugLine::Prologue::GetFile(uint32_t index, std::string& name, std::string& directory) const {
  if (index == 0 || index > fileNames.size()) return false;
  const FileNameEntry& file = fileNames[index - 1];
  // An entry with directory 0, or one past the list, still counts as found and gets an empty
  // directory.
  const bool hasDirectory = file.directory != 0 && file.directory <= includeDirectories.size();
  name = file.name;
  directory = hasDirectory ? includeDirectories[file.directory - 1] : "";
  return true;
}

bool DWARFDebugLine::ParsePrologue(kcl::ByteReader& in, Prologue& prologue) {
  prologue = {};
  prologue.unitLength = in.read<uint32_t>();
  prologue.version = in.read<uint16_t>();
  if (prologue.version != 2) return false;
  prologue.headerLength = in.read<uint32_t>();
  // Taking the header out by its length puts the reader at the start of the program, even when the
  // header is longer than the fields read here.
  const std::string_view bytes = in.readBytes(prologue.headerLength);
  kcl::ByteReader header(bytes.data(), bytes.size());
  prologue.minInstLength = header.read<uint8_t>();
  prologue.defaultIsStmt = header.read<uint8_t>();
  prologue.lineBase = header.read<int8_t>();
  prologue.lineRange = header.read<uint8_t>();
  prologue.opcodeBase = header.read<uint8_t>();
  for (uint8_t i = 1; i < prologue.opcodeBase; ++i)
    prologue.standardOpcodeLengths.push_back(header.read<uint8_t>());
  // The line range is a divisor in RunSpecial and ConstAddSteps, so a zero must not get past this
  // point.
  if (!header.ok() || prologue.lineRange == 0) return false;
  for (std::string name; !(name = ReadCString(header)).empty();) prologue.includeDirectories.push_back(name);
  for (FileNameEntry file; !(file = ReadFile(header)).name.empty();) prologue.fileNames.push_back(file);
  return true;
}

void DWARFDebugLine::ParseStatementTable(kcl::ByteReader& in, State& state) {
  while (in.remaining() > 0) {
    const auto opcode = in.read<uint8_t>();
    // The header's opcode base draws the line, not the enum: with a base of 10, opcode 10 is a
    // special one and not DW_LNS_set_prologue_end.
    if (opcode == DW_LNS_extended_op) {
      if (!RunExtended(in, state)) return;
    } else if (opcode < state.table.prologue.opcodeBase) {
      RunStandard(opcode, in, state);
    } else {
      RunSpecial(opcode, state);
    }
  }
}

bool DWARFDebugLine::Parse(kcl::ByteReader in, LineTable& table) {
  if (!ParsePrologue(in, table.prologue)) return false;
  // The state can only be made once the header is read, because its first row takes the default of
  // isStmt from there.
  State state(table);
  ParseStatementTable(in, state);
  return in.ok();
}

}  // namespace llvm_sc

}  // namespace sc
