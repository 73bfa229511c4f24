#pragma once
#include <optional>
#include <string_view>

#include "sc/emit/die.h"

namespace sc {

// .debug_info and .debug_abbrev of a kernel: its functions and variables, in the terms of the BRIG program.
namespace llvm_sc {

// A function or a variable.
struct GlobalVariable {
  uint16_t memoryRegion;  // the machine's, for the variable's segment
  std::string_view name;
  uint64_t brigOffset;  // of its directive
  uint64_t address;     // in its segment
};

// Debuggers see every type as unsigned. Types have the names of segments.
struct BasicType {
  std::string_view name;
  uint64_t bits;
};

struct SubrangeType {
  int32_t lowerBound;
  int32_t upperBound;
};

struct ArrayType {
  BasicType element;
  SubrangeType subrange;
};

// A register, or memory at an offset from what a register holds.
struct MachineLocation {
  bool isRegister;
  uint32_t reg;
  int32_t offset;
};

// Takes a program's symbols in their order:
//
//   writer.BeginModule(8);
//   writer.BeginFunction(kernel);
//   writer.RecordScope();
//   writer.RecordFormalParameter(argument, {"kernel_arg", 64});
//   writer.SetLowHiPCs(0, codeSize);
//   writer.EndModule();
class DwarfWriterSC {
 public:
  // Comes before all else.
  void BeginModule(uint8_t addressSize);
  void EndModule() { sections_.EndModule(*unit_); }

  // The function and the scope hold until the next ones begin. What comes before the first belongs to the
  // unit.
  void BeginFunction(const GlobalVariable& function);
  void RecordScope();
  // Where the code of the current function and scope lies.
  void SetLowHiPCs(uint32_t low, uint32_t high);

  void RecordFormalParameter(const GlobalVariable& variable, const BasicType& type);
  void RecordVariable(const GlobalVariable& variable, const BasicType& type);
  void RecordGlobalVariable(const GlobalVariable& variable, const BasicType& type);
  // The ids that a debuggable kernel keeps at the start of its private memory, as variables of the scope.
  void DumpWorkItemID();

  // ---- attributes of entries ----

  void AddType(DIE& entity, const BasicType& type);
  void AddType(DIE& entity, const ArrayType& type);
  static void AddAddress(DIE& die, DwarfAttribute attribute, const MachineLocation& location);

  // ---- results ----

  CompileUnit& unit() { return *unit_; }
  // Filled by EndModule.
  const std::vector<uint8_t>& info() const { return sections_.info.bytes(); }
  const std::vector<uint8_t>& abbreviations() const { return sections_.abbreviations.bytes(); }

 private:
  void ConstructCompileUnit();
  DIE ConstructArrayTypeDIE(const ArrayType& type);
  DIE CreateGlobalVariableDIE(const GlobalVariable& variable, const BasicType& type);
  DIE NewDbgScopeVariable(DwarfTag tag, const GlobalVariable& variable, const BasicType& type);
  void AddGlobalAddress(DIE& die, const GlobalVariable& variable) const;
  DIE& OrUnit(DIE* context) { return context ? *context : unit_->root; }

  std::optional<CompileUnit> unit_;
  DIE* subprogram_ = nullptr;
  DIE* scope_ = nullptr;
  DwarfDebug sections_;
};

}  // namespace llvm_sc

}  // namespace sc
