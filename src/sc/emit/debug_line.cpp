#include "sc/emit/debug_info.h"
#include "sc/emit/dwarf.h"

// A line table is a program for a small machine that has a line and an address. Its special opcodes advance
// both and add a row.

namespace llvm_sc {

namespace {

enum : uint8_t {
  DW_LNS_copy = 1,  // adds a row
  DW_LNS_advance_pc = 2,
  DW_LNS_advance_line = 3,
  DW_LNS_const_add_pc = 8,
};

constexpr int64_t kLineBase = -5;  // the smallest step of a special opcode
constexpr uint64_t kLineRange = 14;
constexpr uint64_t kOpcodeBase = 13;  // the first special opcode
constexpr uint64_t kConstAddPc = (255 - kOpcodeBase) / kLineRange;

constexpr size_t kHeaderLengthAt = 6;
constexpr size_t kHeaderLengthEnd = kHeaderLengthAt + 4;

}  // namespace

// Readers know the standard opcodes: nobody needs the lengths that the header has for them.
DWARFDebugLine::DWARFDebugLine() {
  section_.write(uint32_t{0});  // the length of what follows
  section_.write(uint16_t{2});  // the version
  section_.write(uint32_t{0});  // the length of the rest of the header
  const uint8_t facts[] = {1 /* byte is the unit of addresses */, 1 /* rows begin statements */,
                           static_cast<uint8_t>(kLineBase), kLineRange, kOpcodeBase};
  section_.writeBytes(facts, sizeof facts);
  const uint8_t standardOpcodeLengths[kOpcodeBase - 1] = {};
  section_.writeBytes(standardOpcodeLengths, sizeof standardOpcodeLengths);
  constexpr char folders[] = "<no directory>\0";
  section_.writeBytes(folders, sizeof folders);
  constexpr char files[] = "<shader>\0\1\0\0";  // in the first folder, of no time and size
  section_.writeBytes(files, sizeof files);
  headerSize_ = section_.size();
}

void DWARFDebugLine::Encode(int64_t lineDelta, uint64_t addressDelta) {
  bool rowIsDue = lineDelta == 0 && addressDelta == 0;
  if (lineDelta < kLineBase || lineDelta >= kLineBase + static_cast<int64_t>(kLineRange)) {
    section_.write(DW_LNS_advance_line);
    WriteSLEB128(section_, lineDelta);
    lineDelta = 0;
    rowIsDue = true;
  }
  if (rowIsDue && addressDelta == 0) return section_.write(DW_LNS_copy);

  const uint64_t special = kOpcodeBase + static_cast<uint64_t>(lineDelta - kLineBase);
  const uint64_t farthest = (255 - special) / kLineRange;
  if (addressDelta <= farthest) {
    section_.write(static_cast<uint8_t>(special + kLineRange * addressDelta));
  } else if (addressDelta >= kConstAddPc && addressDelta - kConstAddPc <= farthest) {
    section_.write(DW_LNS_const_add_pc);
    section_.write(static_cast<uint8_t>(special + kLineRange * (addressDelta - kConstAddPc)));
  } else {
    AdvanceAddress(addressDelta);
    section_.write(rowIsDue ? uint8_t{DW_LNS_copy} : static_cast<uint8_t>(special));
  }
}

void DWARFDebugLine::EncodeEndSequence(uint64_t addressDelta) {
  if (addressDelta == kConstAddPc)
    section_.write(DW_LNS_const_add_pc);
  else
    AdvanceAddress(addressDelta);
  constexpr uint8_t endSequence[] = {0, 1, 1};
  section_.writeBytes(endSequence, sizeof endSequence);
  section_.patch(0, static_cast<uint32_t>(section_.size() - 4));
  section_.patch(kHeaderLengthAt, static_cast<uint32_t>(headerSize_ - kHeaderLengthEnd));
}

void DWARFDebugLine::AdvanceAddress(uint64_t delta) {
  section_.write(DW_LNS_advance_pc);
  WriteULEB128(section_, delta);
}

}  // namespace llvm_sc
