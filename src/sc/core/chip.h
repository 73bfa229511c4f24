#pragma once
#include <cstdint>

namespace sc {

// Chips as the compilers number them.
enum TargetChip : int32_t {
  SCCHIP_NONE = 0,
  SCCHIP_OMBA = 5,
  SCCHIP_QUINDLE = 6,
  SCCHIP_MORVITH = 7,
  SCCHIP_DRALL = 8,
  SCCHIP_TARSK = 9,
  SCCHIP_TESSUP = 10,
  SCCHIP_LARROW = 11,
  SCCHIP_MOVELL = 14,
  SCCHIP_ZINDAR = 15,
  SCCHIP_VELMONT = 16,
  SCCHIP_VESSA = 17,
  SCCHIP_SABREL = 18,
  SCCHIP_BRIMMEL = 19,
  SCCHIP_QUOR = 20
};

// From the first to the latest. The PD family are the chips from Vessa on.
enum ChipGeneration : uint8_t { SCGEN_NONE, SCGEN_DOVR, SCGEN_SELK, SCGEN_MARB, SCGEN_QUEN, SCGEN_PD };

// What differs between the chips, apart from their encodings. What only the PD family has is 0 or false for
// the older ones. Numbers of wait states say how many instructions have to stand between two that would
// otherwise meet; 0 is none.
struct ChipFacts {
  TargetChip chip;
  const char* name;
  uint32_t instructionSet;  // 0: it has none, and nothing is compiled for it
  ChipGeneration generation;
  const char* assembly;  // its encoding's name in the shader assembly language
  bool takesBrig;
  bool inExportTable;  // clients may create a compiler for it through the table's first entry

  // Of the chips before the PD family.
  bool indexInTrans;        // the index for registers is loaded by an operation of slot t ...
  bool indexAlsoInX;        // ... which takes slot x, too
  bool readsConstantPairs;  // constants come as xy or zw, and not each by itself
  int16_t sharingLanes;     // that find registers of their own among the shared ones; 0: there are none

  int column;            // among the PD family's, in the tables of operations
  bool newCompares;      // they have other numbers than Vessa's
  bool onchipGeometry;   // vertices for geometry programs may stay on the chip
  bool typedMemory;      // a buffer's descriptor tells how it is cached and translated
  bool wideBuffers;      // a buffer may begin at any 64-bit address
  bool recordsAreBytes;  // in a buffer's descriptor; otherwise it counts elements
  bool fractionsRound;   // as an instruction says, so that none is 1

  int totalLdsSize;      // in bytes
  int waveHwIdSeIdSize;  // bits of the shader engine in the hardware's wave id
  int log2LdsSizeUnit;
  int exportCodeSize;  // words of one variant of the colour export code

  bool bufferLoadToLDS;
  bool memWriteNeedsExpWait;
  bool scalarValuVmemInterlock;
  bool subDWordAddressing;
  bool imageD16;
  bool twoPassQSAD;
  bool saluM0toGdsOrSendDataDependency;
  bool fractBug301460;
  bool scalarMemOffsetCanBeLiteral;
  uint32_t largestScalarMemOffset;  // in bytes
  bool f16DenormModes;
  bool inlineInverseTwoPi;  // 1 / (2 pi) is an inline constant, and so are 16-bit floats

  int hazardForValuVgprToDPP;
  int hazardForValuExecToDPP;
  int hazardForHwRegToHwRegWrite;
  int hazardForValuSgprToVmem;
  int hazardForStore3x4xToVgpr;
};

// Numbers that no chip has get the row of SCCHIP_NONE.
const ChipFacts& FactsOf(TargetChip chip);
const ChipFacts& FactsOfInstructionSet(uint32_t instructionSet);

}  // namespace sc
