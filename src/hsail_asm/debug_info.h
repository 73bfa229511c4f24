#pragma once
#include <cstdint>
#include <iosfwd>
#include <string>
#include <vector>

#include "hsail_asm/brig_io.h"

// Describes a program to debuggers, in DWARF: its kernels and functions with their arguments and variables,
// and where each instruction stands in the program's text. Code addresses are offsets into the BRIG code
// section; a variable's address is the offset of its directive.
//
//   auto debugInfo = BrigDebug::BrigDwarfGenerator::Create("assembler", directory, "copy.hsail");
//   if (debugInfo.generate(program)) debugInfo.storeInBrig(program);
namespace BrigDebug {

class BrigDwarfGenerator {
 public:
  // A source file always has a name.
  static BrigDwarfGenerator Create(std::string producerName, std::string compilationDirectory,
                                   std::string sourceFileName);

  // False, with a line on `errs`, when there is no description. What has no known place in the text is
  // described without one.
  bool generate(const HSAIL_ASM::BrigContainer& program,
                std::ostream& errs = HSAIL_ASM::BrigIO::defaultErrs());
  // Adds what was generated last to the program's debug section.
  void storeInBrig(HSAIL_ASM::BrigContainer& program) const;

 private:
  BrigDwarfGenerator() = default;

  std::string producerName_;
  std::string compilationDirectory_;
  std::string sourceFileName_;
  std::vector<uint8_t> image_;
};

}  // namespace BrigDebug
