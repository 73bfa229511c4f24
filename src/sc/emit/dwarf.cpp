#include "sc/emit/dwarf.h"

#include <cassert>

namespace llvm_sc {

void WriteULEB128(kcl::ByteWriter& out, uint64_t value) {
  for (; value >= 0x80; value >>= 7) out.write(static_cast<uint8_t>(value | 0x80));
  out.write(static_cast<uint8_t>(value));
}

// The last byte's upper bit, 0x40, is the sign.
void WriteSLEB128(kcl::ByteWriter& out, int64_t value) {
  for (; value < -0x40 || value >= 0x40; value >>= 7) out.write(static_cast<uint8_t>(value | 0x80));
  out.write(static_cast<uint8_t>(value & 0x7f));
}

// ---- entries ----

DIE& DIE::AddChild(DwarfTag tag) {
  abbreviation_[1] = 1;
  return children_.emplace_back(tag);
}

void DIE::AddSpecification(DwarfAttribute attribute, DwarfForm form) {
  abbreviation_.push_back(attribute);
  abbreviation_.push_back(form);
}

void DIE::AddUInt(DwarfAttribute attribute, DwarfForm form, uint64_t value) {
  AddSpecification(attribute, form);
  switch (form) {
    case DW_FORM_flag:
    case DW_FORM_data1:
      return values_.write(static_cast<uint8_t>(value));
    case DW_FORM_data4:
      return values_.write(static_cast<uint32_t>(value));
    case DW_FORM_data8:
      return values_.write(value);
    case DW_FORM_udata:
      return WriteULEB128(values_, value);
    default:
      assert(!"no form of numbers");
  }
}

void DIE::AddString(DwarfAttribute attribute, std::string_view text) {
  AddSpecification(attribute, DW_FORM_string);
  values_.writeText(text);
  values_.write(uint8_t{0});
}

void DIE::AddBlock(DwarfAttribute attribute, const std::vector<uint8_t>& block) {
  assert(block.size() < 256);
  AddSpecification(attribute, DW_FORM_block1);
  values_.write(static_cast<uint8_t>(block.size()));
  values_.writeBytes(block.data(), block.size());
}

void DIE::AddType(const DIE* type) {
  AddSpecification(DW_AT_type, DW_FORM_ref4);
  type_ = type;
  typeAt_ = values_.size();
  values_.write(uint32_t{0});
}

// ---- sections ----

void DwarfDebug::EmitUnit(DIE& unit, uint8_t addressSize) {
  info.write(uint32_t{0});  // the length of what follows
  info.write(uint16_t{2});  // the version
  info.write(uint32_t{0});  // where its abbreviations begin
  info.write(addressSize);
  EmitDIE(unit, true);
  info.write(uint32_t{0});
  info.patch(0, static_cast<uint32_t>(info.size() - 4));
  for (const Reference& reference : references_) info.patch(reference.at, reference.to->offset_);
  abbreviations.write(uint8_t{0});
}

// Entries are never deeper than variables in the scope of a function. One that others follow tells how to get
// past its children.
void DwarfDebug::EmitDIE(DIE& die, bool isLast) {
  const bool hasSibling = !isLast && !die.children_.empty();
  if (hasSibling) {
    const uint32_t sibling[] = {DW_AT_sibling, DW_FORM_ref4};
    die.abbreviation_.insert(die.abbreviation_.begin() + 2, std::begin(sibling), std::end(sibling));
  }
  die.offset_ = static_cast<uint32_t>(info.size());
  WriteULEB128(info, AssignAbbrevNumber(die.abbreviation_));
  const size_t siblingAt = info.size();
  if (hasSibling) info.write(uint32_t{0});
  if (die.type_) references_.push_back({info.size() + die.typeAt_, die.type_});
  info.writeBytes(die.values_.bytes().data(), die.values_.size());
  for (DIE& child : die.children_) EmitDIE(child, &child == &die.children_.back());
  if (!die.children_.empty()) info.write(uint8_t{0});
  if (hasSibling) info.patch(siblingAt, static_cast<uint32_t>(info.size()));
}

// Entries of one form share it.
uint32_t DwarfDebug::AssignAbbrevNumber(const std::vector<uint32_t>& abbreviation) {
  const auto next = static_cast<uint32_t>(abbreviationNumbers_.size() + 1);
  const auto [place, isNew] = abbreviationNumbers_.emplace(abbreviation, next);
  if (isNew) {
    WriteULEB128(abbreviations, next);
    for (uint32_t number : abbreviation) WriteULEB128(abbreviations, number);
    abbreviations.write(uint16_t{0});
  }
  return place->second;
}

}  // namespace llvm_sc
