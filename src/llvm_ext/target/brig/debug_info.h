#pragma once
#include <memory>

#include "llvm/ADT/DenseMap.h"
#include "llvm/ADT/MapVector.h"
#include "llvm_ext/target/brig/dwarf.h"

// Describes a module's source to debuggers, from its debug metadata and the places that the printer gave
// things.
namespace llvm {
class DICompileUnit;
class GlobalVariable;
class MachineFunction;
class MachineInstr;
class Module;

namespace HSAIL {

// Where the printer put things: variables by the offsets of their directives.
struct BrigPlaces {
  struct Piece {
    uint32_t directive;
    unsigned bytes;
  };

  DenseMap<const GlobalVariable*, uint32_t> variables;

  // Of the function that was printed last.
  std::vector<std::vector<Piece>> arguments;
  uint32_t privateStack = 0;
  CodeRange code;
  DenseMap<const MachineInstr*, CodeRange> instructions;
};

class BRIGDwarfCompileUnit;

}  // namespace HSAIL

class BRIGDwarfDebug {
 public:
  BRIGDwarfDebug(const Module& module, bool is64Bit);
  ~BRIGDwarfDebug();

  void describe(const MachineFunction& function);
  // The ELF object.
  std::vector<uint8_t> finish(uint32_t codeSize);

  HSAIL::BrigPlaces places;

 private:
  HSAIL::BRIGDwarfCompileUnit& unitOf(const DICompileUnit& source);

  const Module& module_;
  HSAIL::DwarfObject object_;
  MapVector<const DICompileUnit*, std::unique_ptr<HSAIL::BRIGDwarfCompileUnit>> units_;
};

}  // namespace llvm
