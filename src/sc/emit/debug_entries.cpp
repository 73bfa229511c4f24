/*
 * Turns a kernel's symbols into a tree of debugging entries, and that tree into the bytes of the
 * info and abbreviation sections. The DwarfWriterSC constructor drives it: it feeds the symbols
 * one by one to a builder, which remembers the latest function and its scope, then sets the code
 * range and emits the unit. A function's symbol therefore has to come before those of its
 * parameters and variables.
 */
#include <map>

#include "sc/emit/debug_info.h"
#include "sc/emit/dwarf.h"

namespace llvm_sc {

namespace {

constexpr uint8_t kLanguageC = 2;  // none stands for BRIG
constexpr uint8_t kUnsigned = 7;

// Puts the kernel's symbols in the order that debuggers expect: a unit, its functions, their scopes.
class UnitBuilder {
 public:
  explicit UnitBuilder(uint8_t addressSize);

  void Add(const KernelSymbol& symbol);
  void SetLowHiPCs(uint32_t low, uint32_t high);

  DIE unit{DW_TAG_compile_unit};

 private:
  void AddFunction(const KernelSymbol& symbol);
  void AddVariable(DIE& context, DwarfTag tag, const KernelSymbol& symbol);
  const DIE* TypeOf(const KernelSymbol& symbol);

  const uint8_t addressSize_;
  // Where parameters and variables belong: what stands before all functions belongs to the unit.
  DIE* function_ = &unit;
  // Both pointers start at this object's own unit, so a copy of the builder would write into the
  // original's tree. Later they point at children, which must stay in place while the tree grows.
  DIE* scope_ = &unit;
  // Null until a kernel comes, in which case no range is written; a later kernel replaces an
  // earlier one.
  DIE* kernel_[2] = {};  // and its scope
  std::map<std::pair<std::string_view, uint32_t>, const DIE*> types_;
};

UnitBuilder::UnitBuilder(uint8_t addressSize) : addressSize_(addressSize) {
  unit.AddUInt(DW_AT_stmt_list, DW_FORM_data4, 0);
  unit.AddString(DW_AT_producer, "Shader Compiler");
  unit.AddUInt(DW_AT_language, DW_FORM_data1, kLanguageC);
  unit.AddString(DW_AT_name, "HSA");
  unit.AddString(DW_AT_comp_dir, "mydir");
  unit.AddBlock(DW_AT_HSA_workitemid_offset, {DW_OP_addr, 0, 0, 0, 0});
}

void UnitBuilder::Add(const KernelSymbol& symbol) {
  switch (symbol.kind) {
    case KernelSymbol::Kernel:
    case KernelSymbol::Function:
      return AddFunction(symbol);
    case KernelSymbol::GlobalVariable:
      return AddVariable(unit, DW_TAG_variable, symbol);
    case KernelSymbol::FormalParameter:
      return AddVariable(*function_, DW_TAG_formal_parameter, symbol);
    case KernelSymbol::Variable:
      return AddVariable(*scope_, DW_TAG_variable, symbol);
  }
}

void UnitBuilder::AddFunction(const KernelSymbol& symbol) {
  function_ = &unit.AddChild(DW_TAG_subprogram);
  function_->AddString(DW_AT_name, symbol.name);
  function_->AddUInt(DW_AT_declaration, DW_FORM_flag, 1);
  function_->AddUInt(DW_AT_HSA_brig_offset, DW_FORM_data8, symbol.directive);
  scope_ = &function_->AddChild(DW_TAG_lexical_block);
  // Functions after the kernel move function_ and scope_ on, so SetLowHiPCs needs pointers of its
  // own.
  if (symbol.kind == KernelSymbol::Kernel) kernel_[0] = function_, kernel_[1] = scope_;
}

void UnitBuilder::AddVariable(DIE& context, DwarfTag tag, const KernelSymbol& symbol) {
  const DIE* type = TypeOf(symbol);
  DIE& variable = context.AddChild(tag);
  variable.AddString(DW_AT_name, symbol.name);
  variable.AddType(type);
  kcl::ByteWriter location;
  location.write(DW_OP_addr);
  // Copies the first 4 or 8 bytes as they lie in memory, so the host's byte order ends up in the
  // section.
  location.writeBytes(&symbol.address, addressSize_);
  variable.AddBlock(DW_AT_location, location.bytes());
  variable.AddUInt(DW_AT_HSA_brig_offset, DW_FORM_data8, symbol.directive);
  variable.AddUInt(DW_AT_HSA_isa_memory_region, DW_FORM_udata, symbol.memoryRegion);
}

// Types have the names of segments; variables of one segment and size share theirs.
const DIE* UnitBuilder::TypeOf(const KernelSymbol& symbol) {
  // A new key starts with a null pointer, which marks a type still to be made. A map doesn't move
  // its elements, so the slot can be filled through this reference at the end. Keys only view the
  // names: the symbols must outlive the builder.
  const DIE*& type = types_[{symbol.typeName, symbol.bits}];
  if (type) return type;
  DIE& newType = unit.AddChild(DW_TAG_base_type);
  newType.AddUInt(DW_AT_encoding, DW_FORM_data1, kUnsigned);
  newType.AddString(DW_AT_name, symbol.typeName);
  newType.AddUInt(DW_AT_byte_size, DW_FORM_data1, symbol.bits / 8);
  return type = &newType;
}

void UnitBuilder::SetLowHiPCs(uint32_t low, uint32_t high) {
  for (DIE* die : kernel_) {
    if (!die) continue;
    die->AddUInt(DW_AT_low_pc, DW_FORM_data4, low);
    die->AddUInt(DW_AT_high_pc, DW_FORM_data4, high);
  }
}

}  // namespace

DwarfWriterSC::DwarfWriterSC(const KernelInfo& kernel, uint32_t lowPc, uint32_t highPc) {
  const uint8_t addressSize = kernel.largeModel ? 8 : 4;
  UnitBuilder builder(addressSize);
  for (const KernelSymbol& symbol : kernel.symbols) builder.Add(symbol);
  // Has to follow the loop, which finds the kernel, and precede EmitUnit, which writes the entries
  // out.
  builder.SetLowHiPCs(lowPc, highPc);
  DwarfDebug sections;
  sections.EmitUnit(builder.unit, addressSize);
  info = sections.info.take();
  abbreviations = sections.abbreviations.take();
}

}  // namespace llvm_sc
