/*
 * Turns a tree of debugging entries into the bytes of .debug_info and .debug_abbrev. While the
 * tree grows, each entry collects its values next to a list of attributes and forms, and
 * CompileUnit keeps equal shared entries only once. EndModule then walks the finished tree twice:
 * first to give out abbreviation numbers, offsets and sizes, then to write. Both walks use
 * EmitWithoutChildren, so the sizes match the bytes, and references can point forward because all
 * offsets are known before the second walk. The layout changes the entries, so a unit goes through
 * it once.
 */
#include "sc/emit/die.h"

#include <cassert>

namespace sc {

namespace llvm_sc {

// ---- values of attributes ----

void DIEInteger::EmitValue(kcl::ByteWriter& out, DwarfForm form) const {
  // The form alone sets the width, and higher bits are cut off: -1 held as 64 bits becomes the
  // single byte 0xff in DW_FORM_data1.
  switch (form) {
    case DW_FORM_flag:
    case DW_FORM_data1:
    case DW_FORM_ref1:
      return out.write(static_cast<uint8_t>(value));
    case DW_FORM_data2:
    case DW_FORM_ref2:
      return out.write(static_cast<uint16_t>(value));
    case DW_FORM_data4:
    case DW_FORM_ref4:
      return out.write(static_cast<uint32_t>(value));
    case DW_FORM_data8:
    case DW_FORM_ref8:
      return out.write(value);
    case DW_FORM_udata:
      return WriteULEB128(out, value);
    case DW_FORM_sdata:
      return WriteSLEB128(out, static_cast<int64_t>(value));
    default:
      assert(!"no form of numbers");
  }
}

void DIEString::EmitValue(kcl::ByteWriter& out, DwarfForm) const { WriteCString(out, text); }

// Four bytes whatever the form, to match the DW_FORM_ref4 that AddDIEntry sets. During layout the
// offset may still be 0, but the width is already right.
void DIEntry::EmitValue(kcl::ByteWriter& out, DwarfForm) const { out.write(target->offset()); }

void DIEBlock::EmitValue(kcl::ByteWriter& out, DwarfForm form) const {
  // The size in front must have the width that the block's form promises: 9 bytes in
  // DW_FORM_block1 are written as one byte 9 and then the contents.
  const DwarfForm sizeForm = form == DW_FORM_block1   ? DW_FORM_data1
                             : form == DW_FORM_block2 ? DW_FORM_data2
                             : form == DW_FORM_block4 ? DW_FORM_data4
                                                      : DW_FORM_udata;
  DIEInteger{ComputeSize()}.EmitValue(out, sizeForm);
  out.writeBytes(contents_.bytes().data(), contents_.size());
}

// ---- entries ----

void DIEAbbrev::Emit(kcl::ByteWriter& out) const {
  WriteULEB128(out, tag);
  WriteULEB128(out, children);
  for (const DIEAbbrevData& specification : data) {
    WriteULEB128(out, specification.attribute);
    WriteULEB128(out, specification.form);
  }
  // A pair of zeros, for attribute and form, ends the list.
  out.write(uint16_t{0});
}

DIE& DIE::AddChild(DIE child) {
  // This is part of the entry's shape, and it makes EmitDIE write the zero that ends the children.
  abbrev_.children = DW_CHILDREN_yes;
  return *children_.emplace_back(std::make_unique<DIE>(std::move(child)));
}

void DIE::AddValue(DwarfAttribute attribute, DwarfForm form, DIEValue value) {
  // Both lists grow together, since EmitWithoutChildren and Profile match values to forms by their
  // order.
  abbrev_.data.push_back({attribute, form});
  values_.push_back(std::move(value));
}

void DIE::AddUInt(DwarfAttribute attribute, DwarfForm form, uint64_t value) {
  // 200 takes one byte and 300 takes two. A form that the caller names is kept, even if the number
  // doesn't fit.
  if (form == kSmallestForm)
    form = value <= UINT8_MAX    ? DW_FORM_data1
           : value <= UINT16_MAX ? DW_FORM_data2
           : value <= UINT32_MAX ? DW_FORM_data4
                                 : DW_FORM_data8;
  AddValue(attribute, form, DIEInteger{value});
}

void DIE::AddSInt(DwarfAttribute attribute, DwarfForm form, int64_t value) {
  // The number must survive the narrower signed type, so 200 needs two bytes here while -1 needs
  // one.
  if (form == kSmallestForm)
    form = value == static_cast<int8_t>(value)    ? DW_FORM_data1
           : value == static_cast<int16_t>(value) ? DW_FORM_data2
           : value == static_cast<int32_t>(value) ? DW_FORM_data4
                                                  : DW_FORM_data8;
  AddValue(attribute, form, DIEInteger{static_cast<uint64_t>(value)});
}

void DIE::AddString(DwarfAttribute attribute, std::string_view text) {
  AddValue(attribute, DW_FORM_string, DIEString{std::string(text)});
}

void DIE::AddDIEntry(DwarfAttribute attribute, const DIE& target) {
  // Only the target's address is kept, so the target must stay in place until the unit is written.
  AddValue(attribute, DW_FORM_ref4, DIEntry{&target});
}

void DIE::AddBlock(DwarfAttribute attribute, DIEBlock block) {
  // Size and form are settled before the block is moved away.
  const uint32_t size = block.ComputeSize();
  const DwarfForm form = size <= UINT8_MAX    ? DW_FORM_block1
                         : size <= UINT16_MAX ? DW_FORM_block2
                                              : DW_FORM_block4;
  AddValue(attribute, form, std::move(block));
}

// No value is stored for it, so from here on the data is one longer than the values, and Profile
// can no longer pair them by index.
void DIE::AddSiblingOffset() { abbrev_.data.insert(abbrev_.data.begin(), {DW_AT_sibling, DW_FORM_ref4}); }

void DIE::EmitValue(kcl::ByteWriter& out, const DIEValue& value, DwarfForm form) {
  std::visit([&](const auto& held) { held.EmitValue(out, form); }, value);
}

void DIE::EmitWithoutChildren(kcl::ByteWriter& out) const {
  WriteULEB128(out, abbrev_.number);
  auto value = values_.begin();
  for (const DIEAbbrevData& specification : abbrev_.data) {
    // The end of this entry with its children is where the next sibling begins. The size isn't
    // known yet during layout, but the field takes four bytes either way.
    if (specification.attribute == DW_AT_sibling)
      out.write(offset_ + size_);
    else
      EmitValue(out, *value++, specification.form);
  }
}

void DIE::Profile(kcl::ByteWriter& profile) const {
  abbrev_.Emit(profile);
  for (size_t i = 0; i < values_.size(); ++i) {
    // A reference is replaced by the content of its target, so two entries match when their
    // targets say the same. References must not form a circle, or this would never end.
    if (const auto* entry = std::get_if<DIEntry>(&values_[i]))
      entry->target->Profile(profile);  // it has no offset yet
    else
      EmitValue(profile, values_[i], abbrev_.data[i].form);
  }
  for (const auto& child : children_) child->Profile(profile);
  profile.write(uint8_t{0});
}

const DIE& CompileUnit::AddDie(DIE buffer) {
  kcl::ByteWriter profile;
  buffer.Profile(profile);
  // A new profile gets a null pointer here, which marks it as not yet added. The entry must be
  // complete by now, because the profile isn't updated afterwards.
  const DIE*& shared = shared_[profile.take()];
  if (!shared) shared = &root.AddChild(std::move(buffer));
  return *shared;
}

// ---- layout; entries are never deeper than variables in the scope of a function ----

void DwarfDebug::EndModule(CompileUnit& unit) {
  SizeAndOffsets(unit);
  EmitDebugInfo(unit);
  EmitAbbreviations();
}

void DwarfDebug::SizeAndOffsets(CompileUnit& unit) {
  // Four bytes of length, two of version, four of abbreviation offset and one of address size, as
  // EmitDebugInfo writes them.
  constexpr uint32_t kUnitHeaderSize = 11;
  SizeAndOffsetDie(unit.root, kUnitHeaderSize, true);
}

// Gives the offset behind the entry. One that others follow tells how to get past its children.
uint32_t DwarfDebug::SizeAndOffsetDie(DIE& die, uint32_t offset, bool last) {
  // Has to come before the number is assigned, because the sibling attribute changes the shape.
  if (!last && !die.children_.empty()) die.AddSiblingOffset();
  AssignAbbrevNumber(die.abbrev_);
  die.offset_ = offset;

  kcl::ByteWriter own;
  // Written to a scratch buffer just to measure it. The abbreviation number must be set by now, as
  // its length varies.
  die.EmitWithoutChildren(own);
  offset += static_cast<uint32_t>(own.size());
  for (const auto& child : die.children_)
    offset = SizeAndOffsetDie(*child, offset, child == die.children_.back());
  // The zero byte that ends the children.
  if (!die.children_.empty()) ++offset;

  die.size_ = offset - die.offset_;
  return offset;
}

void DwarfDebug::AssignAbbrevNumber(DIEAbbrev& abbrev) {
  kcl::ByteWriter profile;
  abbrev.Emit(profile);
  // Zero means that the shape is new; numbers then run from 1 in order of first use. The list
  // points into the entry itself, which must live until the abbreviations are written.
  uint32_t& number = abbrevNumbers_[profile.take()];
  if (number == 0) {
    abbrevs_.push_back(&abbrev);
    number = static_cast<uint32_t>(abbrevs_.size());
  }
  abbrev.number = number;
}

// ---- bytes ----

void DwarfDebug::EmitDebugInfo(const CompileUnit& unit) {
  // The length leaves out its own four bytes: a root of 100 bytes gives 7 + 100 + 4 = 111.
  constexpr uint32_t kRestOfHeader = 7, kPadding = 4;
  info.write(kRestOfHeader + unit.root.size_ + kPadding);
  info.write(uint16_t{2});  // the version
  info.write(uint32_t{0});  // where its abbreviations begin
  info.write(unit.addressSize);
  EmitDIE(unit.root);
  info.write(uint32_t{0});
}

void DwarfDebug::EmitDIE(const DIE& die) {
  // Holds as long as the section was empty before the unit's header and nothing changed the tree
  // since its layout.
  assert(info.size() == die.offset_);
  die.EmitWithoutChildren(info);
  for (const auto& child : die.children_) EmitDIE(*child);
  if (die.abbrev_.children == DW_CHILDREN_yes) info.write(uint8_t{0});
}

void DwarfDebug::EmitAbbreviations() {
  for (const DIEAbbrev* abbrev : abbrevs_) {
    WriteULEB128(abbreviations, abbrev->number);
    abbrev->Emit(abbreviations);
  }
  abbreviations.write(uint8_t{0});
}

}  // namespace llvm_sc

}  // namespace sc
