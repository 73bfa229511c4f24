/*
 * Renders a directive, instruction or operand as one line of text by including brig_items.def
 * under macros that print each named entry. itemText tries the classes of the item's family and
 * prints the fields of the one whose kind fits. A reference goes through referenceText: an operand
 * comes back through itemText in braces, while a directive gives a short label, so the text
 * doesn't run on from one directive to the next.
 */
#pragma once
#include <sstream>
#include <string>

#include "hsail_asm/names.h"

// Items as text, with every field that brig_items.def gives them: "OperandReg reg=$s1 type=15".
namespace HSAIL_ASM {

// The name of the directive, or its kind when it has none.
inline std::string referenceText(const Directive& directive) {
  if (!directive) return "-";
  switch (directive.kind()) {
    case BRIG_DIRECTIVE_FBARRIER:
    case BRIG_DIRECTIVE_FUNCTION:
    case BRIG_DIRECTIVE_KERNEL:
    case BRIG_DIRECTIVE_LABEL:
    case BRIG_DIRECTIVE_LABEL_TARGETS:
    case BRIG_DIRECTIVE_SIGNATURE:
    case BRIG_DIRECTIVE_VARIABLE:
      // The kinds listed above share one layout here: the 32-bit number at byte 8 is the place of
      // the name in the string section. A kind that keeps something else at byte 8 must not join
      // them.
      return std::string(directive.container()->strings().get(directive.get<uint32_t>(8)));
    default:
      return "kind" + std::to_string(directive.kind());
  }
}
inline std::string referenceText(SRef text) { return std::string(text); }
// Declared ahead of its body because it and itemText call each other.
inline std::string referenceText(const Operand& operand);

inline std::string bytesText(SRef bytes) {
  constexpr char kDigits[] = "0123456789abcdef";
  std::string text;
  // The byte must be unsigned: a negative one would index before the digits. 0xa5 gives "a5".
  for (const unsigned char byte : bytes) text += {kDigits[byte >> 4], kDigits[byte & 15]};
  return text;
}

template <class Family>
std::string itemText(const Family& any) {
  std::ostringstream out;
#define BRIG_CODE(at)
// The cast makes a one-byte field print as a number; the stream would show it as a character.
#define BRIG_NUM(type_, name, at, initial) out << " " #name "=" << uint64_t(item.name());
#define BRIG_WIDE(name, at, initial) out << " " #name "=" << int64_t(item.name());
#define BRIG_MOD(type_, name, at) out << " " #name "=" << unsigned(item.name().allBits);
#define BRIG_RSV(type_, at)
#define BRIG_PRESET(type_, at, initial)
#define BRIG_STR(name, at, initial) \
  out << " " #name "=" << (SRef(#name) == "data" ? bytesText(item.name()) : std::string(item.name()));
#define BRIG_REF(Target, name, at) out << " " #name "=" << referenceText(item.template name<>());
#define BRIG_LIST(Target, name, at, count) \
  for (unsigned i = 0; i < item.name().size(); ++i) out << " " << referenceText(item.name()[i]);
#define BRIG_REGS(name, at, count) BRIG_LIST(SRef, name, at, count)
#define BRIG_ARGS(name, at)                                                                               \
  for (unsigned i = 0; i < item.name().size(); ++i)                                                       \
    out << " (type=" << item.name()[i].type() << " align=" << unsigned(item.name()[i].align())            \
        << " modifier=" << unsigned(item.name()[i].modifier().allBits) << " dim=" << item.name()[i].dim() \
        << ")";
#define BRIG_BYTES(name, at, count) out << " " << bytesText(item.name());
// Opens two blocks that BRIG_ITEM_END closes, so the field macros between them find `item` in
// scope. A class of the right family but another kind converts to an empty item and prints
// nothing.
#define BRIG_ITEM(Class, Base, Kind, Size)                        \
  if constexpr (std::is_same_v<typename Class::Family, Family>) { \
    if (const Class item = any) {                                 \
      out << #Class;                                              \
      if constexpr (std::is_same_v<Family, Inst>)                 \
        out << " " << opcode2str(any.opcode()) << " " << typeX2str(any.type());
#define BRIG_ITEM_END(Class) \
  }                          \
  }
#include "hsail_asm/brig_items.def"
  return out.str();
}

inline std::string referenceText(const Operand& operand) { return "{" + itemText(operand) + "}"; }

}  // namespace HSAIL_ASM
