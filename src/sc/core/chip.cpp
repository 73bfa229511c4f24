// The chips: a row for each, and the devices that have them.
#include "sc/core/chip.h"

#include <iterator>

#include "sc/client.h"

namespace sc {
namespace {

// ---- chips ----

constexpr ChipFacts Chip(int number, const char* name, ChipGeneration generation = SCGEN_NONE,
                         uint32_t instructionSet = 0) {
  // The empty braces set every field to 0, false or null; what a row doesn't name relies on that.
  ChipFacts chip{};
  chip.chip = static_cast<TargetChip>(number);
  chip.name = name;
  chip.generation = generation;
  chip.instructionSet = instructionSet;
  return chip;
}

// Takes the row by value and returns the changed copy, as the helpers below do, so that calls can
// be nested within the table: InTable(WithPairs(Chip(...))).
constexpr ChipFacts IndexedInTrans(ChipFacts chip, bool alsoInX) {
  chip.indexInTrans = true;
  chip.indexAlsoInX = alsoInX;
  return chip;
}

constexpr ChipFacts Sharing(ChipFacts chip, int16_t lanes) {
  chip.sharingLanes = lanes;
  return chip;
}

constexpr ChipFacts WithPairs(ChipFacts chip) {
  chip.readsConstantPairs = true;
  return chip;
}

constexpr ChipFacts InTable(ChipFacts chip) {
  chip.inExportTable = true;
  return chip;
}

// From here on, each chip is the one before it, save for what changed.
constexpr ChipFacts Vessa() {
  ChipFacts chip = Chip(SCCHIP_VESSA, "Vessa", SCGEN_PD, E_SC_INSTRUCTION_SET_VESSA);
  chip.assembly = "PD";
  chip.takesBrig = true;
  chip.inExportTable = true;
  chip.totalLdsSize = 32768;
  chip.waveHwIdSeIdSize = 1;
  chip.log2LdsSizeUnit = 8;
  chip.exportCodeSize = 4;
  chip.wideBuffers = true;
  chip.fractionsRound = true;
  chip.memWriteNeedsExpWait = true;
  chip.scalarValuVmemInterlock = true;
  chip.fractBug301460 = true;
  // 4 * 255 + 3 is 1023, the last byte of the dword with index 255.
  chip.largestScalarMemOffset = 4 * 255 + 3;
  return chip;
}

constexpr ChipFacts Sabrel() {
  // A whole copy comes first, so whatever isn't assigned below stays as Vessa has it, such as
  // takesBrig and exportCodeSize. A change in Vessa() therefore reaches Sabrel, Brimmel and Quor,
  // up to the first of them that assigns the field again.
  ChipFacts chip = Vessa();
  chip.chip = SCCHIP_SABREL;
  chip.name = "Sabrel";
  chip.instructionSet = E_SC_INSTRUCTION_SET_SABREL;
  chip.column = 1;
  chip.onchipGeometry = true;
  chip.typedMemory = true;
  chip.fractionsRound = false;
  chip.assembly = "OX";
  chip.totalLdsSize = 65536;
  chip.waveHwIdSeIdSize = 2;
  // Goes with totalLdsSize: 65536 >> 9 is 128 units, as many as Vessa's 32768 >> 8.
  chip.log2LdsSizeUnit = 9;
  chip.bufferLoadToLDS = true;
  chip.memWriteNeedsExpWait = false;
  chip.twoPassQSAD = true;
  chip.fractBug301460 = false;
  chip.scalarMemOffsetCanBeLiteral = true;
  chip.hazardForHwRegToHwRegWrite = 1;
  chip.hazardForStore3x4xToVgpr = 1;
  return chip;
}

constexpr ChipFacts Brimmel() {
  ChipFacts chip = Sabrel();
  chip.chip = SCCHIP_BRIMMEL;
  chip.name = "Brimmel";
  chip.instructionSet = E_SC_INSTRUCTION_SET_BRIMMEL;
  chip.column = 2;
  chip.newCompares = true;
  chip.wideBuffers = false;
  chip.recordsAreBytes = true;
  // Sabrel() turned this off, so it has to be set again although Vessa has it, too.
  chip.fractionsRound = true;
  chip.assembly = "FN";
  chip.exportCodeSize = 6;
  chip.scalarValuVmemInterlock = false;
  chip.subDWordAddressing = true;
  chip.saluM0toGdsOrSendDataDependency = true;
  chip.scalarMemOffsetCanBeLiteral = false;
  chip.largestScalarMemOffset = 0xfffff;
  chip.f16DenormModes = true;
  chip.inlineInverseTwoPi = true;
  chip.hazardForValuVgprToDPP = 2;
  chip.hazardForValuExecToDPP = 5;
  chip.hazardForHwRegToHwRegWrite = 2;
  chip.hazardForValuSgprToVmem = 5;
  return chip;
}

constexpr ChipFacts Quor() {
  ChipFacts chip = Brimmel();
  chip.chip = SCCHIP_QUOR;
  chip.name = "Quor";
  chip.instructionSet = E_SC_INSTRUCTION_SET_QUOR;
  chip.column = 3;
  chip.assembly = "QUOR";
  chip.takesBrig = false;
  // Brimmel's true would be inherited otherwise. SCGetInstructionSet still leads to this chip
  // through its row in kDevices.
  chip.inExportTable = false;
  chip.imageD16 = true;
  return chip;
}

// By number.
constexpr ChipFacts kChips[] = {
    Chip(SCCHIP_NONE, "None"),
    Chip(1, "Vardik"),
    Chip(2, "Hobrin"),
    Chip(3, "Lunsk"),
    Chip(4, "Perrow"),
    IndexedInTrans(Chip(SCCHIP_OMBA, "Omba", SCGEN_DOVR, 1), false),
    IndexedInTrans(Chip(SCCHIP_QUINDLE, "Quindle", SCGEN_DOVR, 2), true),
    IndexedInTrans(Chip(SCCHIP_MORVITH, "Morvith", SCGEN_DOVR, 5), true),
    Chip(SCCHIP_DRALL, "Drall", SCGEN_DOVR, E_SC_INSTRUCTION_SET_DRALL),
    Sharing(Chip(SCCHIP_TARSK, "Tarsk", SCGEN_SELK, E_SC_INSTRUCTION_SET_TARSK), 1024),
    WithPairs(Sharing(Chip(SCCHIP_TESSUP, "Tessup", SCGEN_SELK, 6), 768)),
    InTable(WithPairs(Chip(SCCHIP_LARROW, "Larrow", SCGEN_MARB, E_SC_INSTRUCTION_SET_LARROW))),
    Chip(12, "Pallow"),
    Chip(13, "Kestrin"),
    InTable(WithPairs(Chip(SCCHIP_MOVELL, "Movell", SCGEN_MARB, 8))),
    InTable(WithPairs(Chip(SCCHIP_ZINDAR, "Zindar", SCGEN_QUEN, E_SC_INSTRUCTION_SET_ZINDAR))),
    InTable(WithPairs(Chip(SCCHIP_VELMONT, "Velmont", SCGEN_QUEN, 10))),
    Vessa(),
    Sabrel(),
    Brimmel(),
    Quor(),
    Chip(21, "GenIL"),
    Chip(22, "GenDxAsm"),
};

// FactsOf uses a chip's number as an index, so row i has to hold chip i. Two rows swapped, or one
// left out in the middle, stop the build at the assertion below.
constexpr bool EachHasItsNumber() {
  for (size_t i = 0; i < std::size(kChips); ++i)
    if (kChips[i].chip != static_cast<TargetChip>(i)) return false;
  return true;
}
static_assert(EachHasItsNumber());

// ---- devices ----

// The chip of a family's revisions. The first row that fits holds.
constexpr uint32_t kAll = UINT32_MAX;
// The narrower ranges have to stand before the family's catch-all row, which would hide them.
// Family 135 with revision 40 finds Quor first; revision 255 is past that row's 254 and falls to
// Brimmel.
constexpr struct {
  uint32_t family;
  uint32_t firstRevision;
  uint32_t lastRevision;
  TargetChip chip;
} kDevices[] = {
    {70, 0, kAll, SCCHIP_OMBA},    {71, 41, 60, SCCHIP_DRALL},     {71, 0, kAll, SCCHIP_QUINDLE},
    {72, 41, 60, SCCHIP_DRALL},    {72, 0, kAll, SCCHIP_QUINDLE},  {75, 0, kAll, SCCHIP_MORVITH},
    {81, 1, 20, SCCHIP_TARSK},     {81, 0, kAll, SCCHIP_TESSUP},   {82, 1, 20, SCCHIP_TARSK},
    {82, 0, kAll, SCCHIP_TESSUP},  {85, 0, kAll, SCCHIP_TESSUP},   {90, 0, kAll, SCCHIP_LARROW},
    {91, 0, kAll, SCCHIP_LARROW},  {95, 0, kAll, SCCHIP_LARROW},   {100, 20, 79, SCCHIP_LARROW},
    {100, 0, kAll, SCCHIP_ZINDAR}, {105, 0, kAll, SCCHIP_VELMONT}, {110, 0, kAll, SCCHIP_VESSA},
    {120, 0, kAll, SCCHIP_SABREL}, {125, 0, kAll, SCCHIP_SABREL},  {130, 0, kAll, SCCHIP_BRIMMEL},
    {135, 33, 254, SCCHIP_QUOR},   {135, 0, kAll, SCCHIP_BRIMMEL},
};

}  // namespace

const ChipFacts& FactsOf(TargetChip chip) {
  // The cast turns a negative number into a huge one, so one comparison covers both ends of the
  // table.
  return kChips[static_cast<size_t>(chip) < std::size(kChips) ? chip : SCCHIP_NONE];
}

// Goes through the rows by number and takes the first match. 0 ends at row 0 at once, although
// other rows without an instruction set have 0 as well.
const ChipFacts& FactsOfInstructionSet(uint32_t instructionSet) {
  for (const ChipFacts& chip : kChips)
    if (chip.instructionSet == instructionSet) return chip;
  return kChips[SCCHIP_NONE];
}

}  // namespace sc

// Both ends of a revision range count. Family 81 with revision 20 is Tarsk, while revision 0 or 21
// falls through to Tessup and gives 6. A family without a row gives E_SC_INSTRUCTION_SET_UNKNOWN.
extern "C" uint32_t SCGetInstructionSet(uint32_t family, uint32_t revision) {
  for (const auto& device : sc::kDevices)
    if (device.family == family && revision >= device.firstRevision && revision <= device.lastRevision)
      return sc::FactsOf(device.chip).instructionSet;
  return E_SC_INSTRUCTION_SET_UNKNOWN;
}
