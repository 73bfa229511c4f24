/*
 * Builds the tree of debugging entries for a program from symbols that are handed over one at a
 * time. BeginModule creates the unit, and BeginFunction and RecordScope move two pointers that
 * decide where later parameters, variables and code ranges go. Each variable gets a reference to a
 * type entry, which the unit shares among equals, and a location block. No section bytes are made
 * until EndModule passes the finished tree to DwarfDebug.
 */
#include "sc/emit/dwarf_writer.h"

namespace sc {

namespace llvm_sc {

namespace {

// The highest byte comes first.
void AddConstantAddress(DIE& die, DwarfAttribute attribute, uint32_t address) {
  DIEBlock block;
  block.AddUInt(DW_FORM_udata, DW_OP_addr);
  // 0x12345678 is added as 0x12, 0x34, 0x56, 0x78. Each is a ULEB128 of its own, so a value from
  // 0x80 on takes two bytes in the block.
  for (int shift = 24; shift >= 0; shift -= 8) block.AddUInt(DW_FORM_udata, address >> shift & 0xff);
  die.AddBlock(attribute, std::move(block));
}

DIE CreateSubprogramDIE(const GlobalVariable& function) {
  DIE die(DW_TAG_subprogram);
  die.AddString(DW_AT_name, function.name);
  die.AddUInt(DW_AT_declaration, DW_FORM_flag, 1);
  // The fixed width keeps the entry's shape independent of the offset's value, so functions can
  // share abbreviations.
  die.AddUInt(DW_AT_HSA_brig_offset, DW_FORM_data8, function.brigOffset);
  return die;
}

DIE ConstructTypeDIE(const BasicType& type) {
  DIE die(DW_TAG_base_type);
  die.AddUInt(DW_AT_encoding, DW_FORM_data1, DW_ATE_unsigned);
  // The name counts when entries are compared, so types of one size but with different names stay
  // apart.
  if (!type.name.empty()) die.AddString(DW_AT_name, type.name);
  die.AddUInt(DW_AT_byte_size, kSmallestForm, type.bits / 8);
  return die;
}

// Equal bounds say that the length is unknown.
DIE ConstructSubrangeDIE(const SubrangeType& range, const DIE& indexType) {
  DIE die(DW_TAG_subrange_type);
  if (range.lowerBound == range.upperBound) return die;
  die.AddDIEntry(DW_AT_type, indexType);
  // Zero is the default lower bound for C, the language that the unit names, so bounds of 0 and 7
  // are written as the upper bound alone.
  if (range.lowerBound != 0) die.AddSInt(DW_AT_lower_bound, kSmallestForm, range.lowerBound);
  die.AddSInt(DW_AT_upper_bound, kSmallestForm, range.upperBound);
  return die;
}

}  // namespace

// ---- the unit and its functions ----

void DwarfWriterSC::BeginModule(uint8_t addressSize) {
  unit_.emplace(addressSize);
  ConstructCompileUnit();
}

void DwarfWriterSC::ConstructCompileUnit() {
  DIE& root = unit_->root;
  // The unit's line program starts at the beginning of .debug_line.
  root.AddUInt(DW_AT_stmt_list, DW_FORM_data4, 0);
  root.AddString(DW_AT_producer, "Shader Compiler");
  root.AddUInt(DW_AT_language, DW_FORM_data1, DW_LANG_C);  // none stands for BRIG
  root.AddString(DW_AT_name, "HSA");
  root.AddString(DW_AT_comp_dir, "mydir");
  AddConstantAddress(root, DW_AT_HSA_workitemid_offset, 0);
}

void DwarfWriterSC::BeginFunction(const GlobalVariable& function) {
  // The pointer stays good while the root gets more children. The scope isn't changed here, so
  // RecordScope must follow before variables can land in the new function.
  subprogram_ = &unit_->root.AddChild(CreateSubprogramDIE(function));
}

void DwarfWriterSC::RecordScope() {
  // Without a function there is no scope either, and variables go to the unit.
  if (subprogram_) scope_ = &subprogram_->AddChild(DIE(DW_TAG_lexical_block));
}

void DwarfWriterSC::SetLowHiPCs(uint32_t low, uint32_t high) {
  // Function and scope get the same range. Each call adds the attributes anew, so it belongs once
  // behind each function and its scope.
  for (DIE* die : {subprogram_, scope_}) {
    if (!die) continue;
    die->AddUInt(DW_AT_low_pc, DW_FORM_data4, low);
    die->AddUInt(DW_AT_high_pc, DW_FORM_data4, high);
  }
}

// ---- variables ----

void DwarfWriterSC::RecordFormalParameter(const GlobalVariable& variable, const BasicType& type) {
  // Parameters hang on the function itself, while RecordVariable puts its variables into the scope
  // within it.
  OrUnit(subprogram_).AddChild(NewDbgScopeVariable(DW_TAG_formal_parameter, variable, type));
}

void DwarfWriterSC::RecordVariable(const GlobalVariable& variable, const BasicType& type) {
  OrUnit(scope_).AddChild(NewDbgScopeVariable(DW_TAG_variable, variable, type));
}

void DwarfWriterSC::RecordGlobalVariable(const GlobalVariable& variable, const BasicType& type) {
  unit_->root.AddChild(CreateGlobalVariableDIE(variable, type));
}

void DwarfWriterSC::DumpWorkItemID() {
  uint64_t address = 0;
  for (const char* name : {"absolute workitem id(x)", "absolute workitem id(y)", "absolute workitem id(z)",
                           "absolute flat workgroup id"}) {
    // Four 32-bit values in a row, at addresses 0, 4, 8 and 12. They all refer to one shared type
    // entry.
    RecordVariable({0, name, 0, address}, {"scratch", 32});
    address += 4;
  }
}

DIE DwarfWriterSC::NewDbgScopeVariable(DwarfTag tag, const GlobalVariable& variable, const BasicType& type) {
  DIE die(tag);
  die.AddString(DW_AT_name, variable.name);
  AddType(die, type);
  AddGlobalAddress(die, variable);
  return die;
}

DIE DwarfWriterSC::CreateGlobalVariableDIE(const GlobalVariable& variable, const BasicType& type) {
  DIE die(DW_TAG_variable);
  // Unlike variables of a scope, global ones may lack a name or a type; the attribute is then left
  // out rather than written empty.
  if (!variable.name.empty()) die.AddString(DW_AT_name, variable.name);
  if (!type.name.empty()) AddType(die, type);
  AddGlobalAddress(die, variable);
  return die;
}

// ---- types ----

void DwarfWriterSC::AddType(DIE& entity, const BasicType& type) {
  // The type becomes a child of the root, not of the entity, and the entity may still be moved
  // into the tree afterwards.
  entity.AddDIEntry(DW_AT_type, unit_->AddDie(ConstructTypeDIE(type)));
}

void DwarfWriterSC::AddType(DIE& entity, const ArrayType& type) {
  entity.AddDIEntry(DW_AT_type, unit_->AddDie(ConstructArrayTypeDIE(type)));
}

DIE DwarfWriterSC::ConstructArrayTypeDIE(const ArrayType& type) {
  DIE array(DW_TAG_array_type);
  // The element's type goes into the unit before the array does, so the array's reference has a
  // target by the time AddDie compares it.
  AddType(array, type.element);
  DIE index(DW_TAG_base_type);
  index.AddUInt(DW_AT_byte_size, kSmallestForm, 4);
  index.AddUInt(DW_AT_encoding, DW_FORM_data1, DW_ATE_signed);
  // The index type is the same for each array, so AddDie gives back one entry for all of them.
  array.AddChild(ConstructSubrangeDIE(type.subrange, unit_->AddDie(std::move(index))));
  if (!type.element.name.empty()) array.AddString(DW_AT_name, type.element.name);
  return array;
}

// ---- locations ----

void DwarfWriterSC::AddGlobalAddress(DIE& die, const GlobalVariable& variable) const {
  DIEBlock block;
  block.AddUInt(DW_FORM_data1, DW_OP_addr);
  // The block has 5 bytes for an address size of 4, which keeps the low 32 bits of the address,
  // and 9 bytes otherwise.
  block.AddUInt(unit_->addressSize == 4 ? DW_FORM_data4 : DW_FORM_data8, variable.address);
  die.AddBlock(DW_AT_location, std::move(block));
  die.AddUInt(DW_AT_HSA_brig_offset, DW_FORM_data8, variable.brigOffset);
  die.AddUInt(DW_AT_HSA_isa_memory_region, DW_FORM_udata, variable.memoryRegion);
}

void DwarfWriterSC::AddAddress(DIE& die, DwarfAttribute attribute, const MachineLocation& location) {
  DIEBlock block;
  // The first 32 registers are part of the opcode: register 5 is 0x55, or 0x75 as a base for
  // memory. Register 40 needs DW_OP_regx or DW_OP_bregx with the number behind it.
  if (location.reg < 32) {
    block.AddUInt(DW_FORM_data1, (location.isRegister ? DW_OP_reg0 : DW_OP_breg0) + location.reg);
  } else {
    block.AddUInt(DW_FORM_data1, location.isRegister ? DW_OP_regx : DW_OP_bregx);
    block.AddUInt(DW_FORM_udata, location.reg);
  }
  // Widening to 64 signed bits first keeps the sign on its way through the unsigned parameter, so
  // -8 is written as the single byte 0x78.
  if (!location.isRegister) block.AddUInt(DW_FORM_sdata, static_cast<uint64_t>(int64_t{location.offset}));
  die.AddBlock(attribute, std::move(block));
}

}  // namespace llvm_sc

}  // namespace sc
